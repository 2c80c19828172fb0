// Shares: who publishes what, desktops that others may point at, pointers and overlay cursors.
#include <stdexcept>
#include <vector>

#include <boost/make_shared.hpp>

#include "src/conference/meeting.h"
#include "src/conference/receivedevent.h"
#include "src/conference/wirenames.h"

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

boost::shared_ptr<const RemoteDesktopInfo> readRemoteDesktop(const value& share) {
  const auto desktop = boost::make_shared<RemoteDesktopInfo>();
  json::read(*desktop, share);
  return desktop;
}

namespace {

using Sink = IConferenceClientEventSink;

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

/// Entries that this client can't read are left out; they may be of a kind that came later.
void rcvCurrentPublishList(const ReceivedEvent& event) {
  const auto& data = event.data();
  readShare(event, data.get("target"));  // must be there, though nobody needs it
  std::vector<DovanPublishSharingState_tag> shares;
  for (const auto& entry : data.get("publishList").get<picojson::array>()) {
    const auto isText = [&entry](const char* key) { return entry.get(key).is<std::string>(); };
    if (isText("participant_id") && isText("display_name") && isText("type")) shares.push_back(readShare(event, entry));
  }
  event.tell(&Sink::onCurrentPublishList, shares);
}

// ---- desktops

void rcvStartDesktopSharing(const ReceivedEvent& event) {
  const auto desktop = readRemoteDesktop(event.data());
  if (event.meeting.desktops.put(desktop) && desktop->pointingFlg)
    event.tell(&Sink::onStartDesktopSharing, desktop->sharingParticipantID, desktop);
}

void rcvStopDesktopSharing(const ReceivedEvent& event) {
  const auto& data = event.data();
  if (!data.contains("sharingParticipantID")) throw std::runtime_error("nobody shares");
  const auto& uri = data.get("sharingURI").get<std::string>();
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
