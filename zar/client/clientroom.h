// The media side of one conference room. Its membership carries the signalling; the room keeps the participants, their
// sources and its own, and the media session.
//
//   Enter … entered -> GetReflector … reflectorAcquired -> StartGathering -> EnableMedia … mediaEnabled
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/client/callbacks.h"
#include "zar/client/mediasession.h"
#include "zar/service/membership.h"

struct ZarUserMediaEndpoint;

/// Any thread may call any operation, also from a callback. Dropping the last reference ends it without a report.
struct ZarRoom;

struct ZarSelectionChange {
  std::shared_ptr<ZarRemoteParticipant> participant{};
  std::optional<std::size_t> previousPosition{};  ///< nothing: has come
  std::optional<std::size_t> position{};          ///< nothing: has gone
};

/// All of these come one after another, in the order of their causes, perhaps before the request has returned.
struct ZarRoomCallbacks : ZarMediaCallbacks {
  std::function<void(ZarRoomCreateResult)> created{};
  std::function<void()> entered{};
  std::function<void(ZarRoomEnterFailure)> enterFailed{};
  std::function<void(ZarRoomExitReason)> exited{};

  std::function<void(const ZarReflectorContext&)> reflectorAcquired{};
  std::function<void()> mediaEnabled{};
  /// After either of these the media may be enabled again, beginning with the reflector.
  std::function<void(ZarRoomMediaFailReason)> mediaEnableFailed{};
  std::function<void(ZarRoomMediaDisableReason)> mediaDisabled{};

  std::function<void(Participant)> participantUpdated{}, participantFlagsChanged{};
  std::function<void(Participant)> participantMediaEnabled{}, participantMediaDisabled{};
  /// Ordered by the participants' ids; `count` is how many are selected now.
  std::function<void(const std::vector<ZarSelectionChange>&, std::size_t count)> selectionChanged{};
  std::function<void(Participant)> loudestParticipantChanged{};

  std::function<void(const ZarChatMessage&)> chatMessage{};
  std::function<void(const std::string& participantId, std::int64_t messageId)> messageRead{};
  std::function<void(const std::string& participantId, ZarChatActivity)> chatActivity{};
  std::function<void(const std::string&)> subjectChanged{};
  std::function<void(const std::string& sender, const std::string& text)> appMessage{};
  std::function<void(const ZarRoomProperties&)> propertiesChanged{};
  std::function<void(const std::string& participantId)> ownerKnown{};
  std::function<void()> presenterChanged{};
  std::function<void(const std::vector<std::string>& participantIds)> handsRaised{};
  std::function<void(bool added, ZarRoomChangeResult)> favoriteResult{};
  std::function<void(ZarRoomDeleteResult)> deleteResult{};
  std::function<void(const std::string& invitee, ZarRoomInviteResult)> inviteResult{};
};

/// Null without a membership, and when the media session can't be made.
std::shared_ptr<ZarRoom> ZarRoomConstruct(std::shared_ptr<ZarUserMediaEndpoint> endpoint,
                                          std::shared_ptr<ZarRoomMembership> membership, ZarRoomCallbacks callbacks);

/// For limits, settings and figures, and for its resource manager.
ZarClientMediaSession& ZarRoomGetMediaSession(ZarRoom& room);

// A request answers whether it was taken. One that was has exactly one of its callbacks; after a refusal all is as it
// was before.

bool ZarRoomEnter(ZarRoom& room, const std::optional<ZarSecretText>& pin);
bool ZarRoomGetReflector(ZarRoom& room);
/// Opens the connections and gathers their candidates. Without any, it takes the endpoint's.
bool ZarRoomStartGathering(ZarRoom& room, const std::vector<ZarLocalConnection>& connections = {});
/// Does first whichever of the two steps above hasn't been begun.
bool ZarRoomEnableMedia(ZarRoom& room, const std::vector<ZarLocalConnection>& connections = {});
bool ZarRoomDisableMedia(ZarRoom& room);

/// Local addresses after a change of network. The media moves there without a break, as soon as the router agrees.
void ZarRoomSetLocalAddresses(ZarRoom& room, std::vector<ZarLocalAddress> addresses);

/// Ends media and membership at once, for good. What is running is reported as ended.
void ZarRoomTerminate(ZarRoom& room);

std::shared_ptr<ZarLocalSource> ZarRoomCreateLocalSource(ZarRoom& room, ZarLocalSourceSetUp setUp);
/// Those that are shared.
std::vector<std::shared_ptr<ZarLocalSource>> ZarRoomGetLocalSources(const ZarRoom& room);
/// Ordered by id.
std::vector<std::shared_ptr<ZarRemoteParticipant>> ZarRoomGetParticipants(const ZarRoom& room);

/// How many of the router's selection are reported. At first 0.
void ZarRoomSetSelectionLimit(ZarRoom& room, std::size_t count);
/// Kept until the room is entered.
bool ZarRoomSetMaxAudioSources(ZarRoom& room, std::uint32_t count);
/// Tells the router, too.
void ZarRoomSetMaxReceiveBandwidth(ZarRoom& room, std::uint32_t bitsPerSecond);

// ---- Called by tests alone ----

/// For all that is only signalling: leaving, the room's key, properties, generations, the count of audio sources,
/// chat, moderation, invitations.
ZarRoomMembership& ZarRoomGetMembership(ZarRoom& room);
