// The signalling of one endpoint, put together as a room puts it: service, session, member and conference client.
#pragma once

#include <algorithm>
#include <map>
#include <mutex>

#include "base/timer/timerservice.h"
#include "base/xml/xml.h"
#include "zar/conferenceserver/confclient/confclient.h"
#include "zar/scip/scipservice.h"

namespace test {

// Runs the signalling of one participant against a router and records what it is told. The
// constructor starts a service on the given transport and logs in; enter then opens a session, and
// its acceptance leads to join, which creates the member and joins the conference. Generic
// commands travel between the member and the conference client in both directions. The callbacks
// write events, roster, selection and participants into one View under `lock_`, of which tests
// take copies. `sources` and `onEvent` belong in place before enter, which begins to use them.
class Endpoint {
 public:
  /// What it has been told so far.
  struct View {
    std::vector<std::string> events;
    std::map<std::string, ZarRosterEntry> roster;
    std::vector<std::string> selected;
    std::map<std::string, ZarCsParticipant> participants;
  };

  // With the name ann and a transport that calls itself udp, the address becomes
  // "scip:ann;transport=udp".
  Endpoint(const std::string& name, const ZarTransportAddress& local,
           std::shared_ptr<ovra5::Clock> clock = std::make_shared<ovra5::TimerService>())
      : name(name), address("scip:" + name + ";transport=" + local.transport->name()) {
    const auto transports = std::make_shared<ZarTransportManager>();
    transports->registerTransport(local.transport);
    service = ZarScipServiceConstruct(address, std::move(clock), transports);
    // The listener is in place before the service starts, and the login follows the start.
    ZarScipServiceAddListener(*service, *ZarScipUriParse(address), local);
    ZarServiceStart(*service);
    ZarScipSignalingConnectionLogin(ZarServiceGetSignalingConnection(*service));
  }

  ~Endpoint() {
    if (session) ZarScipSessionStop(*session);
    // member() releases the lock before the abort begins, so a callback during the abort can take
    // it again.
    if (const auto joined = member()) ZarCmcpClientMemberAbort(*joined);
    // Let go of here, while the whole object still exists. The callbacks hold `this`, and members
    // declared after `service`, such as `lock_` and `view_`, would otherwise be destroyed before
    // it.
    service.reset();
  }

  /// Initiates a session, and joins the conference, if it names one, when that is accepted.
  bool enter(const std::string& router, const std::string& conference = "room") {
    session = ZarServiceCreateSession(*service, router);
    ZarScipSessionSetDisplayText(*session, name);
    // The capabilities are set before the session is initiated, so that the first offer contains
    // the sources. The result of enter tells only about sending; the acceptance comes later, as
    // the event "accepted".
    offer(sources);
    return ZarScipSessionSendInitiate(
        *session,
        {.accepted =
             [this, conference] {
               note("accepted");
               if (!conference.empty()) join(conference);
             },
         .terminated = [this](auto reason) { note(std::string("terminated: ") + ZarSessionEndReasonGetName(reason)); },
         .terminateCompleted = [this] { note("terminate completed"); },
         .remoteUpdated =
             [this](bool isOffer) {
               // Only an offer from the other side needs an answer.
               if (!isOffer) return;
               // Reads `sources` afresh, so a test that changes them beforehand changes the answer
               // to the next offer.
               offer(sources);
               ZarScipSessionAcceptUpdate(*session, true);
               note("offered");
             },
         .updateCompleted = [this](bool accepted) { note(accepted ? "update accepted" : "update rejected"); },
         .showSource =
             [this](std::string id, ZarShowRequest show) {
               note("show " + id + " at " + std::to_string(show.frameRate.value_or(0)));
             },
         .hideSource = [this](std::string id) { note("hide " + id); },
         .peerAlive = [this] { ++signsOfLife; },
         .getExpiry = [] { return std::chrono::nanoseconds(std::chrono::seconds(30)); }});
  }

  // Replaces the sources for this session only and leaves the member `sources` as it is, so the
  // next answer to an offer goes back to that. Needs the session which enter creates.
  bool offer(std::vector<ZarSourceDescription> all) {
    return ZarScipSessionSetLocalCapabilities(*session, {.sources = std::move(all), .bandwidth = 1000});
  }

  // Null until the router has accepted the session and join has created the member. The copy keeps
  // the member alive after the lock is released.
  std::shared_ptr<ZarCmcpClientMember> member() const {
    const std::lock_guard guard(lock_);
    return member_;
  }
  View view() const {
    const std::lock_guard guard(lock_);
    return view_;
  }
  // Counts exact matches: "show 3" does not count an event that goes on with a frame rate.
  int count(const std::string& event) const {
    const std::lock_guard guard(lock_);
    return static_cast<int>(std::count(view_.events.begin(), view_.events.end(), event));
  }

  // Declared ahead of `client`, whose initialiser reads the address, because members are
  // initialised in the order of their declaration.
  const std::string name, address;
  std::vector<ZarSourceDescription> sources;        ///< of its first offer, and of its answers
  // Runs before the event is added to the view and without `lock_`, so it may call view or count,
  // but won't find its own event there yet.
  std::function<void(const std::string&)> onEvent;  ///< from inside the callback
  std::shared_ptr<ZarScipService> service;
  std::shared_ptr<ZarScipSession> session;
  // Atomic because the callback counts without taking `lock_`.
  std::atomic<int> signsOfLife{0};
  const std::shared_ptr<ZarCsConfClient> client = ZarCsConfClientConstruct(
      address,
      {.sendGenericData =
           [this](const ZarCsParty& to, const std::string& id, const std::string& document) {
             // Dereferences the member, so the client can send only once join has stored one.
             return ZarCmcpClientMemberSendGenericCommand(*member(),
                                                          {.protocol = id, .destination = to, .content = document});
           },
       .participantListChanged =
           [this](bool, const std::vector<ZarCsParticipant>& updates) {
             const std::lock_guard guard(lock_);
             for (const auto& update : updates) {
               view_.participants[update.AltId] = update;
               // A removal is first stored like any other update and then erased again by the same
               // key, so it leaves nothing behind even for an unknown participant.
               if (update.InfoType == ZarCsConfDataParserItemType::Remove) view_.participants.erase(update.AltId);
             }
           },
       .camera2ControlNudge =
           [this](const ZarCsParty& from, const ZarCsCameraMove& move) {
             note(from.value_or("") + " nudges " + move.cameraId + ' ' + std::string(xml::text(*move.directions.pan)));
           },
       .textMessageReceived = [this](const ZarCsParty& from, const std::string& text,
                                     bool all) { note(from.value_or("") + (all ? " says " : " whispers ") + text); }});

 private:
  void join(const std::string& conference) {
    const auto joining = ZarServiceCreateMember(*service, *session, conference);
    if (!joining) return;
    {
      const std::lock_guard guard(lock_);
      // Stored before the join begins, so that callbacks during the join already find the member,
      // for instance when the client sends something.
      member_ = joining;
    }
    // A new roster is put into the view before "roster" is noted, so whoever waits for that event
    // finds the entries. Later modifications and changes of the selection make no event; a test
    // has to look at the view for them.
    ZarCmcpClientMemberJoin(
        *joining, {.joinCompleted = [this](auto result) { note("join " + std::to_string(static_cast<int>(result))); },
                   .leaveCompleted = [this](bool cleanly) { note(cleanly ? "left cleanly" : "left"); },
                   .removed = [this](auto cause) { note("removed " + std::to_string(static_cast<int>(cause))); },
                   .rosterSet = [this](auto entries) { change({.added = std::move(entries)}), note("roster"); },
                   .rosterModified = [this](auto difference) { change(std::move(difference)); },
                   .selectedParticipantsChanged =
                       [this](auto ids) {
                         const std::lock_guard guard(lock_);
                         view_.selected = ids;
                       },
                   .genericCommandReceived =
                       [this](const auto& command) {
                         ZarCsConfClientGenericDataReceived(*client, command.source, command.protocol, command.content);
                       }});
  }

  void change(ZarCmcpRosterChange difference) {
    const std::lock_guard guard(lock_);
    // Added and updated entries are treated alike: each replaces what is stored under its id.
    // Removals come last, so an id that is in both lists ends up absent.
    for (auto* entries : {&difference.added, &difference.updated})
      for (auto& entry : *entries) view_.roster[entry.participantId] = std::move(entry);
    for (const auto& entry : difference.removed) view_.roster.erase(entry.participantId);
  }

  void note(const std::string& event) {
    // Called before the lock is taken, since the mutex is not recursive and a handler that looks
    // at the view would lock it a second time.
    if (onEvent) onEvent(event);
    const std::lock_guard guard(lock_);
    view_.events.push_back(event);
  }

  // Guards `view_` and `member_`, and is mutable so that the const readers can lock it.
  mutable std::mutex lock_;
  View view_;
  std::shared_ptr<ZarCmcpClientMember> member_;
};

}  // namespace test
