// Shares: who publishes what, desktops that others may point at, pointers and overlay cursors.
#include <algorithm>
#include <stdexcept>
#include <vector>

#include <boost/make_shared.hpp>

#include "src/conference/meeting.h"
#include "src/conference/readeach.h"
#include "src/conference/receivedevent.h"
#include "src/conference/wirenames.h"
#include "src/darod/participant.h"

namespace json = ovra5::json;
using picojson::value;

template <>
constexpr auto json::rows<RemoteDesktopInfo> =
    std::tuple(json::row(&RemoteDesktopInfo::sharingParticipantID, "sharingParticipantID"),
               json::row(&RemoteDesktopInfo::sharingURI, "sharingURI"),
               json::row(&RemoteDesktopInfo::pointingFlg, "pointingFlg", ovra5::flagText),
               json::row(&RemoteDesktopInfo::width, "width"), json::row(&RemoteDesktopInfo::height, "height"));

template <>
constexpr auto json::rows<DovanPublishSharingState_tag> =
    std::tuple(json::row(&DovanPublishSharingState_tag::displayName, "display_name"),
               json::row(&DovanPublishSharingState_tag::participantId, "participant_id"),
               json::row(&DovanPublishSharingState_tag::type, "type",
                         json::words(ovra5::sharingTypeNames, static_cast<int>(SharingType::Application))));

template <>
constexpr auto json::rows<DovanRcvOverlayCursor_tag> = std::tuple(json::row(&DovanRcvOverlayCursor_tag::participantId,
                                                                            "from"),
                                                                  json::row(&DovanRcvOverlayCursor_tag::x, "data/x"),
                                                                  json::row(&DovanRcvOverlayCursor_tag::y, "data/y"));

namespace ovra5 {

using Sink = IConferenceClientEventSink;

boost::shared_ptr<const RemoteDesktopInfo> readRemoteDesktop(const value& share) {
  const auto desktop = boost::make_shared<RemoteDesktopInfo>();
  json::read(*desktop, share);
  return desktop;
}

namespace {

bool isParticipant(const ReceivedEvent& event, const std::string& id) {
  const std::lock_guard lock(event.meeting.mutex);
  return event.meeting.participants && event.meeting.participants->find(id);
}

/// Whether `id` is that of another participant than the sharer.
bool isAnother(const ReceivedEvent& event, const std::string& id, const std::string& sharer) {
  return id != sharer && isParticipant(event, id);
}

}  // namespace

void announceDesktop(const ReceivedEvent& event, const boost::shared_ptr<const RemoteDesktopInfo>& desktop) {
  // The address is the conferencing stack's identifier of the sharer.
  const std::string sharer = core::conference::Participant::keyOf(desktop->sharingURI);
  if (isAnother(event, sharer, desktop->sharingParticipantID)) {
    KT_LOG(logLevel::Error, "A shared desktop is left out: its address is another participant's.");
    return;
  }
  constexpr int kMostOfOneSharer = 32;  // one is usual, but a client may fail to withdraw its earlier ones
  auto known = event.meeting.desktops.all();
  const auto before = known.extract(desktop->sharingURI);
  // Anybody can make up sharers who aren't in the meeting, so these count as one.
  const bool isPresent = isParticipant(event, desktop->sharingParticipantID);
  const auto isOfThisSharer = [&](const auto& other) {
    const std::string& id = other.second->sharingParticipantID;
    return isPresent ? id == desktop->sharingParticipantID : !isParticipant(event, id);
  };
  if (std::ranges::count_if(known, isOfThisSharer) >= kMostOfOneSharer) {
    KT_LOG(logLevel::Error, "A shared desktop is left out: its sharer has too many.");
    return;
  }
  if (!event.meeting.desktops.put(desktop)) return;
  if (desktop->pointingFlg) {
    event.tell(&Sink::onStartDesktopSharing, desktop->sharingParticipantID, desktop);
  } else if (before && before.mapped()->pointingFlg) {
    event.tell(&Sink::onStopDesktopSharing, desktop->sharingURI);
  }
}

void withdrawDesktopsOf(const ReceivedEvent& event, const std::string& sharer) {
  for (const auto& [uri, desktop] : event.meeting.desktops.all()) {
    if (desktop->sharingParticipantID != sharer) continue;
    event.meeting.desktops.remove(uri);
    event.tell(&Sink::onStopDesktopSharing, uri);
  }
}

namespace {

DovanPublishSharingState_tag readShare(const ReceivedEvent& event, const value& from) {
  DovanPublishSharingState_tag share;
  json::read(share, from);
  share.isSelf = share.participantId == event.meeting.identity.participantId;
  return share;
}

template <auto operation>
void rcvShare(const ReceivedEvent& event) {
  auto share = readShare(event, event.data());
  share.isFromStartSharing = true;
  event.tell(operation, share);
}

void rcvCurrentPublishList(const ReceivedEvent& event) {
  const auto& data = event.data();
  readShare(event, data.get("target"));  // unused, but a message without it is malformed
  std::vector<DovanPublishSharingState_tag> shares;
  readEach("publishList", data.get("publishList"),
           [&](const value& entry) { shares.push_back(readShare(event, entry)); });
  event.tell(&Sink::onCurrentPublishList, shares);
}

// ---- desktops

/// Only the sharer or the service may announce or withdraw a desktop. The message may lack a sender.
void checkSender(const ReceivedEvent& event, const std::string& sharer) {
  const auto& from = event.message.get("from");
  if (from.is<std::string>() && isAnother(event, from.get<std::string>(), sharer))
    throw Unexpected("A participant speaks for another's desktop.");
}

void rcvStartDesktopSharing(const ReceivedEvent& event) {
  const auto desktop = readRemoteDesktop(event.data());
  checkSender(event, desktop->sharingParticipantID);
  announceDesktop(event, desktop);
}

void rcvStopDesktopSharing(const ReceivedEvent& event) {
  const auto& data = event.data();
  if (!data.contains("sharingParticipantID")) throw std::runtime_error("nobody shares");
  const auto& uri = data.get("sharingURI").get<std::string>();
  if (const auto known = event.meeting.desktops.find(uri)) checkSender(event, known->sharingParticipantID);
  event.meeting.desktops.remove(uri);
  event.tell(&Sink::onStopDesktopSharing, uri);
}

void rcvRequestRemotePointing(const ReceivedEvent& event) {
  const auto& from = event.from();
  std::unique_lock lock(event.meeting.mutex);
  const auto& participants = event.meeting.participants;
  const auto participant = participants ? participants->find(from) : nullptr;
  lock.unlock();
  if (!participant) throw Unexpected("An unknown participant wants to point.");
  event.tell(&Sink::onRequestRemotePointing, from, participant->ownDisplayName);
}

void rcvReleaseRemotePointing(const ReceivedEvent& event) { event.tell(&Sink::onReleaseRemotePointing, event.from()); }

void rcvRemotePointing(const ReceivedEvent& event) {
  const auto read = [&data = event.data()](const char* key) { return json::get<std::int32_t>(data, key); };
  const KtPoint_tag position{read("xPos"), read("yPos")};
  const KtSize_tag size{read("width"), read("height")};
  if (size.width <= 0 || size.height <= 0) throw std::runtime_error("a position on a desktop without a size");
  event.tell(&Sink::onRemotePointing, event.from(), size, position);
}

// ---- overlay cursors

template <auto operation>
void rcvOverlayCursor(const ReceivedEvent& event) {
  DovanRcvOverlayCursor_tag cursor;
  json::read(cursor, event.message);
  event.tell(operation, cursor);
}

void rcvHideOverlayCursor(const ReceivedEvent& event) {
  if (!event.message.contains("data")) throw std::runtime_error("no data");
  event.tell(&Sink::onHideOverlayCursor, event.from());
}

constexpr Complaint kNothing{"Event Paramater Nothing."};  // here with a full stop

constexpr EventHandler kEvents[] = {
    {"CurrentPublishList", rcvCurrentPublishList, "rcvCurrentPublishList", kParameterNg},
    {"HideOverlayCursor", rcvHideOverlayCursor, nullptr, kParameterNg},
    {"MoveOverlayCursor", rcvOverlayCursor<&Sink::onMoveOverlayCursor>, nullptr, kParameterNg},
    {"ReleaseRemotePointing", rcvReleaseRemotePointing, "rcvReleaseRemotePointing", kNothing},
    {"RemotePointing", rcvRemotePointing, "rcvRemotePointing", kNothing},
    {"RequestRemotePointing", rcvRequestRemotePointing, "rcvRequestRemotePointing"},
    {"ShowOverlayCursor", rcvOverlayCursor<&Sink::onShowOverlayCursor>, "rcvShowOverlayCursor", kParameterNg},
    {"StartDesktopSharing", rcvStartDesktopSharing, "rcvStartDesktopSharing", kNothing},
    {"StartSharing", rcvShare<&Sink::onStartSharing>, "rcvStartSharing", kParameterNg},
    {"StopDesktopSharing", rcvStopDesktopSharing, "rcvStopDesktopSharing", kNothing},
    {"StopSharing", rcvShare<&Sink::onStopSharing>, "rcvStopSharing", kParameterNg},
};

}  // namespace

const std::span<const EventHandler> shareEvents = kEvents;

}  // namespace ovra5
