// The others in a call or room, and the sources that they offer. Both may outlive their call or room, and then refuse.
// Any thread may call any operation, also from a callback.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/client/statistics.h"
#include "zar/records/media/roster.h"
#include "zar/records/media/showrequest.h"

struct ZarClientMediaSession;
struct ZarXmppFeccCommands;  // zar/xmpp/fecc.xsd.h

struct ZarRemoteParticipant;
struct ZarRemoteSource;

/// The call or room, which passes these requests on to the far end.
class ZarRemoteSourceListener {
 public:
  virtual ~ZarRemoteSourceListener() = default;

  virtual bool showSource(const ZarRemoteSource& source, const std::optional<ZarShowRequest>& request) = 0;
  /// No longer asks for it, and leaves it to the router's selection.
  virtual bool stopSource(const ZarRemoteSource& source) = 0;
  virtual bool hideSource(const ZarRemoteSource& source) = 0;
  virtual bool controlCamera(const ZarRemoteSource& source, const ZarXmppFeccCommands& commands) = 0;
};

/// Null for an empty id. Without a name it takes the contact's, or else its id.
std::shared_ptr<ZarRemoteParticipant> ZarRemoteParticipantConstruct(ZarMembershipParticipant identity,
                                                                    std::weak_ptr<ZarClientMediaSession> session,
                                                                    std::weak_ptr<ZarRemoteSourceListener> listener);

/// Id, name, user id, contact, trust, clearance, and whether it is this endpoint itself. They never change.
const ZarMembershipParticipant& ZarRemoteParticipantGetIdentity(const ZarRemoteParticipant& participant);

ZarParticipantFlags ZarRemoteParticipantGetFlags(const ZarRemoteParticipant& participant);
/// True when they differ from before.
bool ZarRemoteParticipantSetFlags(ZarRemoteParticipant& participant, ZarParticipantFlags flags);

std::shared_ptr<void> ZarRemoteParticipantGetUserData(const ZarRemoteParticipant& participant);
void ZarRemoteParticipantSetUserData(ZarRemoteParticipant& participant, std::weak_ptr<void> userData);

using ZarRemoteSources = std::vector<std::shared_ptr<ZarRemoteSource>>;

/// In the order in which the far end listed them.
ZarRemoteSources ZarRemoteParticipantGetRemoteSources(const ZarRemoteParticipant& participant);

struct ZarRemoteSourceChanges {
  ZarRemoteSources added{}, removed{}, updated{};
};

/// For its call or room, one call at a time: these are its sources now, of which the first 64 count. New ones are
/// registered with the media session, and left out when that fails. One whose SSRCs or type have changed is removed and
/// added. Sources and their participant hold each other, so the owner ends with an empty list.
ZarRemoteSourceChanges ZarRemoteParticipantUpdateRemoteSources(ZarRemoteParticipant& participant,
                                                               const std::vector<ZarSourceDescription>& offered);

/// Not yet in its participant's list, and not registered.
std::shared_ptr<ZarRemoteSource> ZarRemoteSourceConstruct(ZarSourceDescription description,
                                                          std::shared_ptr<ZarRemoteParticipant> participant);

/// As it is now; an update leaves it as it is, and makes another.
std::shared_ptr<const ZarSourceDescription> ZarRemoteSourceGetDescription(const ZarRemoteSource& source);
const std::shared_ptr<ZarRemoteParticipant>& ZarRemoteSourceGetParticipant(const ZarRemoteSource& source);

/// They answer whether the request has left.
bool ZarRemoteSourceShow(ZarRemoteSource& source, const std::optional<ZarShowRequest>& request);
bool ZarRemoteSourceStop(ZarRemoteSource& source);
bool ZarRemoteSourceHide(ZarRemoteSource& source);
bool ZarRemoteSourceControlCamera(ZarRemoteSource& source, const ZarXmppFeccCommands& commands);

/// Nothing once it has been removed.
std::optional<ZarClientReceiverStatistics> ZarRemoteSourceGetStatistics(const ZarRemoteSource& source);
/// What its decoder reads; null while it has none.
std::shared_ptr<const ZarCodec> ZarRemoteSourceGetCodec(const ZarRemoteSource& source);

// ---- Called by tests alone ----

std::shared_ptr<void> ZarRemoteSourceGetUserData(const ZarRemoteSource& source);
void ZarRemoteSourceSetUserData(ZarRemoteSource& source, std::weak_ptr<void> userData);
