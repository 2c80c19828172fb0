#include "loopback/router/conference.h"

#include <algorithm>
#include <utility>

#include "base/xml/xml.h"
#include "zar/conferenceserver/confclient/confclient.h"

using ItemType = ZarCsConfDataParserItemType;

namespace loopback {
namespace {

ZarCsConfDataMessage about(ZarCsParticipant participant) {
  ZarCsConfDataMessage message;
  message.ParticipantTable.emplace().Updates.Participants.push_back(std::move(participant));
  return message;
}

}  // namespace

// ---- Coming and going ----

void RouterConference::join(RouterSeat& seat, const Admission& admission) {
  // The tables before the roster: an endpoint learns from them who stands behind an address.
  publish(about({.InfoType = ItemType::Add,
                 .AltId = ZarCsConfDataAltIdFromUri(seat.address),
                 .EndpointId = admission.endpointId.empty() ? seat.address : admission.endpointId,
                 .ParticipantUri = seat.address,
                 .UserId = admission.userId,
                 .ClientType = ZarCsConfDataClientTypeGetName(admission.clientType),
                 .Clearance = ZarCsConfDataClearanceGetName(admission.clearance),
                 .Job = ZarCsConfDataJobGetName(admission.job),
                 .VideoBlocked = false,
                 .AudioBlocked = false,
                 .ShareBlocked = false}));
  send(seat, numbered(ZarCsConfDataGetAll(data_)));
  tell({.added = {seat.entry}});
  seats_.push_back(&seat);
  select();
}

void RouterConference::leave(RouterSeat& seat) {
  std::erase(seats_, &seat);
  seat.hasRoster = false;
  seat.viewers.clear();
  for (auto* other : seats_)
    for (const auto& source : other->entry.sources) dropViewer(*other, source.id, seat.address);
  tell({.removed = {seat.entry}});
  select();
  publishCameras(seat, {.Full = true});
  publish(about({.InfoType = ItemType::Remove, .AltId = ZarCsConfDataAltIdFromUri(seat.address)}));
}

std::vector<std::string> RouterConference::addresses() const {
  std::vector<std::string> all;
  for (const auto* seat : seats_) all.push_back(seat->address);
  return all;
}

bool RouterConference::isBlank() const {
  return seats_.empty() && ZarCsConfDataGetAll(data_) == ZarCsConfDataGetAll({});
}

// ---- Roster and selection ----

void RouterConference::update(const RouterSeat& seat) {
  tell({.updated = {seat.entry}});
  select();
}

void RouterConference::sendRoster(RouterSeat& seat) {
  std::vector<ZarRosterEntry> roster;
  for (const auto* present : seats_) roster.push_back(present->entry);
  seat.hasRoster = true;
  outbox_.post(
      [member = seat.member, roster = std::move(roster)] { ZarCmcpServerMemberNotifyRoster(*member, roster); });
}

void RouterConference::catchUp(RouterSeat& seat) {
  send(seat, numbered(ZarCsConfDataGetAll(data_)));
  if (seat.hasRoster) sendRoster(seat);
  sendSelection(seat);
}

void RouterConference::tell(const ZarCmcpRosterChange& change) {
  for (const auto* seat : seats_)
    if (seat->hasRoster)
      outbox_.post([member = seat->member, change] { ZarCmcpServerMemberNotifyRosterChange(*member, change); });
}

void RouterConference::select() {
  if (!selects_) return;
  for (auto* seat : seats_) {
    std::vector<std::string> selection;
    for (const auto* other : seats_)
      if (other != seat && other->entry.flags.selectable && !other->entry.flags.hidden)
        selection.push_back(other->address);
    if (std::exchange(seat->selection, selection) != selection) sendSelection(*seat);
  }
}

void RouterConference::sendSelection(const RouterSeat& seat) {
  std::vector<ZarRosterEntry> selected;
  for (const auto& address : seat.selection) selected.push_back({.participantId = address});
  outbox_.post([member = seat.member, selected = std::move(selected)] {
    ZarCmcpServerMemberNotifySelectedParticipants(*member, selected);
  });
}

// ---- Showing ----

bool RouterConference::show(const RouterSeat& viewer, const std::string& sourceId, bool on,
                            const std::optional<ZarShowRequest>& request) {
  const auto owner = std::find_if(seats_.begin(), seats_.end(), [&](const RouterSeat* seat) {
    const auto& sources = seat->entry.sources;
    return seat != &viewer &&
           std::any_of(sources.begin(), sources.end(), [&](const auto& source) { return source.id == sourceId; });
  });
  if (owner == seats_.end()) return false;
  if (on) {
    (*owner)->viewers[sourceId].insert(viewer.address);
    outbox_.post(
        [session = (*owner)->session, sourceId, request] { ZarScipSessionShowSource(*session, sourceId, request); });
  } else {
    dropViewer(**owner, sourceId, viewer.address);
  }
  return true;
}

void RouterConference::dropViewer(RouterSeat& owner, const std::string& sourceId, const std::string& viewer) {
  auto& viewers = owner.viewers[sourceId];
  if (viewers.erase(viewer) && viewers.empty())
    outbox_.post([session = owner.session, sourceId] { ZarScipSessionHideSource(*session, sourceId); });
}

// ---- Generic data ----

void RouterConference::receive(const RouterSeat& sender, ZarCmcpGenericCommand command) {
  if (command.protocol == kZarCsConfDataId) {
    const auto message = xml::parse<ZarCsConfDataMessage>(command.content);
    if (message && message->MessageType == ZarCsConfDataParserMessageTypes::Pub && message->CameraTable)
      publishCameras(sender, *message->CameraTable);
    return;
  }
  command.source = sender.address;
  if (command.destination == "") command.destination.reset();
  for (const auto* seat : seats_)
    if (command.destination ? command.destination == seat->address : seat != &sender) send(*seat, command);
}

/// A member speaks for its own cameras only, whatever names it writes.
void RouterConference::publishCameras(const RouterSeat& owner, const ZarCsConfDataParserCameraTableType& table) {
  const auto altId = ZarCsConfDataAltIdFromUri(owner.address);
  const auto& published = table.Updates.Cameras;
  ZarCsConfDataMessage message;
  auto& updates = message.CameraTable.emplace().Updates.Cameras;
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
  if (!ZarCsConfDataMessageHasTables(changes)) return;
  const auto command = numbered(std::move(changes));
  for (const auto* seat : seats_) send(*seat, command);
}

/// It has no source: endpoints take the tables from nobody but the server.
ZarCmcpGenericCommand RouterConference::numbered(ZarCsConfDataMessage message) {
  message.MessageId = nextNumber_++;
  return {.protocol = kZarCsConfDataId, .content = xml::write(message)};
}

void RouterConference::send(const RouterSeat& seat, ZarCmcpGenericCommand command) {
  outbox_.post(
      [member = seat.member, command = std::move(command)] { ZarCmcpServerMemberSendGenericData(*member, command); });
}

}  // namespace loopback
