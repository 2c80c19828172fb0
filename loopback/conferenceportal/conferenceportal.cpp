/*
 * Joins the portal's state, its endpoint manager and its web server behind one lock. Web requests,
 * manager events and the public calls that touch the state go through Parts::with, which runs a
 * function on PortalState and then posts the commands it left in the outbox. The manager's answers
 * to these commands come back through the gate and into with again. Scripts and the recording
 * callback run outside with, so they may call the portal themselves.
 */
#include "loopback/conferenceportal/conferenceportal.h"

#include <mutex>
#include <utility>

#include <boost/asio/ssl/context.hpp>

#include "base/zartask/callbackgate.h"
#include "base/zartask/notifier.h"
#include "loopback/conferenceportal/portalstate.h"
#include "loopback/journal.h"
#include "loopback/webserver.h"

namespace loopback {

using conferenceportal::PortalState;

struct ConferencePortal::Parts {
  // Members are initialised in the order of their declaration, and the initialisers count on it:
  // the certificate reads the authority, the TLS context reads the certificate, and the manager's
  // options read both. The web server comes last, when what its handler uses exists.
  explicit Parts(Options given)
      : options(std::move(given)),
        authority(options.certificate ? nullptr : std::make_unique<Authority>()),
        certificate(authority ? authority->issue() : *options.certificate),
        tls(makeTls(certificate)),
        manager(managerOptions()),
        web(options.isWebPlain ? nullptr : &tls, [this](const Request& request) { return respond(request); }) {
    with([&](PortalState& all) {
      all.host = host() + ':' + std::to_string(web.listener().port());
      all.ownManager = manager.address();
      all.isManagerPlain = options.isManagerPlain;
    });
  }

  // Closed before the members go, so that a late event or answer from the manager gets no pass and
  // leaves the state alone.
  ~Parts() { gate.close(); }

  /// Runs `use` under the lock, and afterwards sends what it has left in the outbox.
  template <class Use>
  std::invoke_result_t<Use, PortalState&> with(Use use) {
    // Declared before post and therefore destroyed after it: the outbox is still emptied under the
    // lock. As post works from its destructor, commands queued before an exception in `use` go out
    // too. `use` must not call with again, since the mutex is not recursive.
    const ZarNotifier::Lock guard(notifier, lock);
    struct Post {
      ~Post() { parts.postOutbox(); }
      Parts& parts;
    } const post{*this};
    return use(state);
  }

  void postOutbox() {
    // Swapping in an empty list first means that a command is posted once, however often with
    // runs.
    for (auto& outgoing : std::exchange(state.outbox, {})) {
      notifier.post([this, outgoing] {
        manager.command(outgoing.endpoint, outgoing.command, [this, answered = outgoing.answered](const auto* answer) {
          // A null answer is dropped. `answered` runs through with, so it may queue more commands,
          // as the join's does for a lecture.
          if (const auto pass = gate.enter(); pass && answer && answered) with(answered);
        });
      });
    }
    for (const auto& id : std::exchange(state.changedRecordings, {})) {
      if (!options.recordingChanged) continue;
      // Conference id and room are copied now, under the lock, because the callback runs without
      // it. The id must name an existing room: at() would throw inside the destructor of Post, and
      // that ends the program.
      notifier.post([this, conference = state.conferenceIdOf(id), room = state.rooms.at(id)] {
        options.recordingChanged(conference, room);
      });
    }
  }

  EndpointManager::Options managerOptions() {
    // Makes an event handler out of a PortalState method: it passes the gate, takes the lock and
    // hands the arguments on.
    const auto forward = [this](auto member) {
      return [this, member](const auto&... arguments) {
        if (const auto pass = gate.enter()) with([&](PortalState& all) { (all.*member)(arguments...); });
      };
    };
    EndpointManager::Options result;
    if (!options.isManagerPlain)
      result.tls = {.authorityFile = authority ? authority->file() : "",
                    .certificateFile = certificate.certificateFile,
                    .privateKeyFile = certificate.keyFile};
    // The event brings only the endpoint's name, so its participantId is asked of the manager,
    // before the portal's lock is taken. An endpoint that the manager no longer knows is passed
    // over.
    result.events.running = [this, running = forward(&PortalState::onRunning)](const std::string& endpoint) {
      const auto pass = gate.enter();
      if (const auto known = pass ? manager.endpoint(endpoint) : std::nullopt) running(endpoint, known->participantId);
    };
    result.events.changed = forward(&PortalState::onChanged);
    result.events.appEvent = forward(&PortalState::onAppEvent);
    result.events.exited = forward(&PortalState::onExit);
    return result;
  }

  // Refusals are thrown from deep inside the state and become HTTP answers here, after with has
  // released the lock. Other exceptions, such as std::out_of_range, go on to the web server.
  Answer answer(const Request& request) try {
    const bool isSoap = request.path.find("/services/") != std::string::npos;
    return with([&](PortalState& all) { return isSoap ? answerSoap(all, request) : answerJson(all, request); });
  } catch (const conferenceportal::Fault& refusal) {
    return fault(refusal.kind, refusal.text, request.path.ends_with("GuestService"));
  } catch (const conferenceportal::Unauthorized&) {
    return {.status = 401, .body = "<html>unauthorized</html>"};
  }

  // Takes the request by value, since it fills in the action: the SOAPAction header, or else the
  // resource.
  Answer respond(Request request) {
    request.action = request.headers.contains("soapaction") ? request.header("soapaction") : request.resource();
    // The script is copied under the lock but called without it, because `own` leads to answer,
    // which locks again. An empty function counts as no script.
    const Script script = with([&](PortalState&) {
      record(requests, request);
      return scripts.contains(request.action) ? scripts.at(request.action) : nullptr;
    });
    return script ? script(request, [&] { return answer(request); }) : answer(request);
  }

  const Options options;
  const std::unique_ptr<Authority> authority;
  const Credentials certificate;
  boost::asio::ssl::context tls;

  std::mutex lock;
  ZarNotifier notifier;
  PortalState state;
  // Not part of PortalState, yet guarded by the same lock: reach requests and scripts only inside
  // with.
  std::vector<Request> requests;
  std::map<std::string, Script> scripts;

  ZarCallbackGate gate;  ///< around what the manager reports
  EndpointManager manager;
  WebServer web;
};

ConferencePortal::ConferencePortal(Options options) : parts_(std::make_unique<Parts>(std::move(options))) {}
// Defined here because unique_ptr can delete Parts only where the type is complete.
ConferencePortal::~ConferencePortal() = default;

std::string ConferencePortal::address() const {
  return parts_->with([](PortalState& state) { return state.host; });
}
std::string ConferencePortal::authorityFile() const { return parts_->authority ? parts_->authority->file() : ""; }
const Credentials& ConferencePortal::certificate() const { return parts_->certificate; }
EndpointManager& ConferencePortal::manager() { return parts_->manager; }
int ConferencePortal::connections() const { return parts_->web.listener().accepted(); }

void ConferencePortal::change(const std::function<void(Conduct&)>& edit) {
  parts_->with([&](PortalState& state) { edit(state.conduct); });
}

std::string ConferencePortal::addAccount(Account account) {
  if (account.displayName.empty()) account.displayName = account.name;
  return parts_->with([&](PortalState& state) { return state.addAccount(account); });
}

std::string ConferencePortal::addRoom(Room room) {
  return parts_->with([&](PortalState& state) { return state.addRoom(room); });
}

// `edit` runs under the lock, so it must not call the portal.
void ConferencePortal::changeAccount(const std::string& id, const std::function<void(Account&)>& edit) {
  parts_->with([&](PortalState& state) { edit(state.accounts.at(id)); });
}

void ConferencePortal::changeRoom(const std::string& id, const std::function<void(Room&)>& edit) {
  parts_->with([&](PortalState& state) { edit(state.rooms.at(id)); });
}

ConferencePortal::Room ConferencePortal::room(const std::string& id) const {
  return parts_->with([&](PortalState& state) { return state.rooms.at(id); });
}

std::string ConferencePortal::samlKey(const std::string& accountId) {
  return parts_->with([&](PortalState& state) { return makeSamlKey(state, accountId); });
}

// Gives copies, as the pointers from seatsIn lead into state that may change once the lock is
// released.
std::vector<ConferencePortal::Seat> ConferencePortal::seats(const std::string& roomId) const {
  return parts_->with([&](PortalState& state) {
    std::vector<Seat> seats;
    for (const Seat* seat : state.seatsIn(roomId)) seats.push_back(*seat);
    return seats;
  });
}

std::optional<ConferencePortal::Seat> ConferencePortal::seatAt(const std::string& address) const {
  auto bare = address.substr(0, address.find(';'));
  if (constexpr std::string_view kScheme = "scip:"; bare.starts_with(kScheme)) bare.erase(0, kScheme.size());
  return parts_->with([&](PortalState& state) -> std::optional<Seat> {
    for (const auto& [endpoint, place] : state.places) {
      if (place.seat.address == bare) return place.seat;
    }
    return std::nullopt;
  });
}

bool ConferencePortal::isBound(const std::string& endpoint) const {
  return parts_->with([&](PortalState& state) { return state.loginAt(endpoint) && state.loginAt(endpoint)->isBound; });
}

std::vector<ZarCsEmcpParserEndpointStatusType> ConferencePortal::announcements(const std::string& endpoint) const {
  return parts_->with([&](PortalState& state) {
    std::vector<ZarCsEmcpParserEndpointStatusType> its;
    for (const auto& [announcer, status] : state.announcements) {
      if (announcer == endpoint) its.push_back(status);
    }
    return its;
  });
}

void ConferencePortal::sendJoin(const std::string& endpoint) {
  parts_->with([&](PortalState& state) { state.sendJoin(endpoint); });
}

void ConferencePortal::remove(const std::string& endpoint) {
  parts_->with([&](PortalState& state) { state.remove(endpoint); });
}

void ConferencePortal::unbind(const std::string& endpoint) {
  parts_->with([&](PortalState& state) { state.send(endpoint, VCAP20UnbindUserRequest()); });
}

// An endpoint without a login isn't rung, and the caller isn't told.
void ConferencePortal::ring(const std::string& endpoint, const std::string& source, const std::string& roomId,
                            const std::string& inviterId) {
  parts_->with([&](PortalState& state) {
    if (auto* const login = state.loginAt(endpoint)) state.ring(*login, source, roomId, inviterId);
  });
}

void ConferencePortal::script(const std::string& actionOrPath, Script script) {
  parts_->with([&](PortalState&) { parts_->scripts[actionOrPath] = std::move(script); });
}

std::vector<Request> ConferencePortal::requests() const {
  return parts_->with([&](PortalState&) { return parts_->requests; });
}

}  // namespace loopback
