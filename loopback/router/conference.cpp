/*
 * Keeps one conference: its members, whose sources they watch, and the tables of participants and
 * cameras. Endpoints come in through join and go through leave; in between, calls on behalf of one
 * endpoint are turned into messages to the others. Every message is posted to outbox_ with its own
 * copy of the content, so later changes don't reach what is already posted. Table changes go
 * through publish, which merges them into data_, has them numbered and sends them to all members.
 * Members are bare pointers, so an endpoint must leave before it is destroyed.
 */
#include "loopback/router/conference.h"

#include <algorithm>
#include <utility>

#include "base/xml/xml.h"
#include "zar/conferenceserver/confclient/confclient.h"

using ItemType = ZarCsConfDataParserItemType;

namespace loopback {
namespace {

// Wraps a single participant into a message, the form in which publish takes both arrivals and
// departures.
ZarCsConfDataMessage about(ZarCsParticipant participant) {
  ZarCsConfDataMessage message;
  message.ParticipantTable.emplace().Updates.Participants.push_back(std::move(participant));
  return message;
}

}  // namespace

// ---- Coming and going ----

void RouterConference::join(RouterEndpoint& endpoint, const Admission& admission) {
  // The tables before the roster: an endpoint learns from them who stands behind an address.
  publish(about({.InfoType = ItemType::Add,
                 .AltId = ZarCsConfDataAltIdFromUri(endpoint.address),
                 .EndpointId = admission.endpointId.empty() ? endpoint.address : admission.endpointId,
                 .ParticipantUri = endpoint.address,
                 .UserId = admission.userId,
                 .ClientType = ZarCsConfDataClientTypeGetName(admission.clientType),
                 .Clearance = ZarCsConfDataClearanceGetName(admission.clearance),
                 .Job = ZarCsConfDataJobGetName(admission.job),
                 .VideoBlocked = false,
                 .AudioBlocked = false,
                 .ShareBlocked = false}));
  // The newcomer isn't a member yet, so it missed the change just published and gets the complete
  // tables instead, itself included.
  send(endpoint, numbered(ZarCsConfDataGetAll(data_)));
  // Told before the newcomer joins the list, so that it doesn't hear of its own arrival. The
  // selection comes after that, because it has to count the newcomer.
  tell({.added = {endpoint.entry}});
  members_.push_back(&endpoint);
  select();
}

void RouterConference::leave(RouterEndpoint& endpoint) {
  // First of all, so that none of the messages below go to the endpoint that leaves.
  std::erase(members_, &endpoint);
  endpoint.hasRoster = false;
  endpoint.viewers.clear();
  // It may have been watching the others; a source that loses its last viewer by this is told to
  // hide.
  for (auto* other : members_)
    for (const auto& source : other->entry.sources) dropViewer(*other, source.id, endpoint.address);
  tell({.removed = {endpoint.entry}});
  select();
  // A full table without cameras means that none of them stay, so publishCameras removes each one
  // it had.
  publishCameras(endpoint, {.Full = true});
  publish(about({.InfoType = ItemType::Remove, .AltId = ZarCsConfDataAltIdFromUri(endpoint.address)}));
}

std::vector<std::string> RouterConference::addresses() const {
  std::vector<std::string> all;
  for (const auto* endpoint : members_) all.push_back(endpoint->address);
  return all;
}

// Tables that still hold something keep a conference without members from being blank.
bool RouterConference::isBlank() const {
  return members_.empty() && ZarCsConfDataGetAll(data_) == ZarCsConfDataGetAll({});
}

// ---- Roster and selection ----

void RouterConference::update(const RouterEndpoint& endpoint) {
  // The entry's flags may have changed, and they decide who can be selected, so the selection is
  // made anew.
  tell({.updated = {endpoint.entry}});
  select();
}

void RouterConference::sendRoster(RouterEndpoint& endpoint) {
  std::vector<ZarRosterEntry> roster;
  for (const auto* present : members_) roster.push_back(present->entry);
  // Set together with the snapshot, so that each later change goes out as a roster change and none
  // falls between the two.
  endpoint.hasRoster = true;
  outbox_.post(
      [member = endpoint.member, roster = std::move(roster)] { ZarCmcpServerMemberNotifyRoster(*member, roster); });
}

// Sends the present state again in full. The roster goes only to an endpoint that has had one
// before, the selection even when it is unchanged.
void RouterConference::catchUp(RouterEndpoint& endpoint) {
  send(endpoint, numbered(ZarCsConfDataGetAll(data_)));
  if (endpoint.hasRoster) sendRoster(endpoint);
  sendSelection(endpoint);
}

void RouterConference::tell(const ZarCmcpRosterChange& change) {
  for (const auto* endpoint : members_)
    if (endpoint->hasRoster)
      outbox_.post([member = endpoint->member, change] { ZarCmcpServerMemberNotifyRosterChange(*member, change); });
}

void RouterConference::select() {
  if (!selects_) return;
  for (auto* endpoint : members_) {
    std::vector<std::string> selection;
    for (const auto* other : members_)
      if (other != endpoint && other->entry.flags.selectable && !other->entry.flags.hidden)
        selection.push_back(other->address);
    // Stores the new selection and compares the old one with it, so only real changes are sent.
    // With A, B and C selectable, A has B and C; when B becomes hidden, A and C get a new
    // selection, but B keeps A and C and hears nothing.
    if (std::exchange(endpoint->selection, selection) != selection) sendSelection(*endpoint);
  }
}

void RouterConference::sendSelection(const RouterEndpoint& endpoint) {
  std::vector<ZarRosterEntry> selected;
  for (const auto& address : endpoint.selection) selected.push_back({.participantId = address});
  outbox_.post([member = endpoint.member, selected = std::move(selected)] {
    ZarCmcpServerMemberNotifySelectedParticipants(*member, selected);
  });
}

// ---- Showing ----

bool RouterConference::show(const RouterEndpoint& viewer, const std::string& sourceId, bool on,
                            const std::optional<ZarShowRequest>& request) {
  // The viewer itself is left out of the search, so asking for one's own source returns false,
  // like asking for an unknown one.
  const auto owner = std::find_if(members_.begin(), members_.end(), [&](const RouterEndpoint* endpoint) {
    const auto& sources = endpoint->entry.sources;
    return endpoint != &viewer &&
           std::any_of(sources.begin(), sources.end(), [&](const auto& source) { return source.id == sourceId; });
  });
  if (owner == members_.end()) return false;
  if (on) {
    (*owner)->viewers[sourceId].insert(viewer.address);
    // Sent on every request, also when the viewer was there already, because the request may
    // differ from the last one.
    outbox_.post(
        [session = (*owner)->session, sourceId, request] { ZarScipSessionShowSource(*session, sourceId, request); });
  } else {
    dropViewer(**owner, sourceId, viewer.address);
  }
  return true;
}

void RouterConference::dropViewer(RouterEndpoint& owner, const std::string& sourceId, const std::string& viewer) {
  auto& viewers = owner.viewers[sourceId];
  // Hides only when the last viewer goes. With A and B watching, A's departure sends nothing and
  // B's sends the hide; a name that wasn't watching changes nothing.
  if (viewers.erase(viewer) && viewers.empty())
    outbox_.post([session = owner.session, sourceId] { ZarScipSessionHideSource(*session, sourceId); });
}

// ---- Generic data ----

void RouterConference::receive(const RouterEndpoint& sender, ZarCmcpGenericCommand command) {
  // Of the conference tables, only published cameras are accepted from a member; everything else
  // under this protocol ends here.
  if (command.protocol == kZarCsConfDataId) {
    const auto message = xml::parse<ZarCsConfDataMessage>(command.content);
    if (message && message->MessageType == ZarCsConfDataParserMessageTypes::Pub && message->CameraTable)
      publishCameras(sender, *message->CameraTable);
    return;
  }
  // Replaces whatever source the sender wrote.
  command.source = sender.address;
  // An empty destination counts as none: the command goes to everyone but the sender. A named
  // destination gets it alone, and a name that nobody has reaches nobody.
  if (command.destination == "") command.destination.reset();
  for (const auto* endpoint : members_)
    if (command.destination ? command.destination == endpoint->address : endpoint != &sender) send(*endpoint, command);
}

/// A member speaks for its own cameras only, whatever names it writes.
void RouterConference::publishCameras(const RouterEndpoint& owner, const ZarCsConfDataParserCameraTableType& table) {
  const auto altId = ZarCsConfDataAltIdFromUri(owner.address);
  const auto& published = table.Updates.Cameras;
  ZarCsConfDataMessage message;
  auto& updates = message.CameraTable.emplace().Updates.Cameras;
  // A full table replaces the owner's list: with cameras 1 and 2 known and only 2 published, 1 is
  // removed. A table that isn't full removes nothing by omission.
  for (const auto& known : data_.cameras.list()) {
    const bool stays = std::any_of(published.begin(), published.end(),
                                   [&](const auto& camera) { return camera.CameraId == known.CameraId; });
    if (table.Full && known.AltId == altId && !stays)
      updates.push_back({.InfoType = ItemType::Remove, .AltId = altId, .CameraId = known.CameraId});
  }
  for (const auto& camera : published) {
    updates.push_back(camera);
    updates.back().AltId = altId;
    updates.back().ParticipantUri = owner.address;
  }
  publish(message);
}

void RouterConference::publish(const ZarCsConfDataMessage& updates) {
  auto changes = ZarCsConfDataRecvdNotify(data_, updates);
  // When nothing has changed, no message goes out and no number is used up.
  if (!ZarCsConfDataMessageHasTables(changes)) return;
  // Numbered once, outside the loop, so that all members get the change under the same number.
  const auto command = numbered(std::move(changes));
  for (const auto* endpoint : members_) send(*endpoint, command);
}

/// It has no source: endpoints take the tables from nobody but the server.
ZarCmcpGenericCommand RouterConference::numbered(ZarCsConfDataMessage message) {
  // One sequence serves the whole conference. Full tables for a single endpoint take a number too,
  // so the others may see gaps.
  message.MessageId = nextNumber_++;
  return {.protocol = kZarCsConfDataId, .content = xml::write(message)};
}

void RouterConference::send(const RouterEndpoint& endpoint, ZarCmcpGenericCommand command) {
  outbox_.post([member = endpoint.member, command = std::move(command)] {
    ZarCmcpServerMemberSendGenericData(*member, command);
  });
}

}  // namespace loopback
