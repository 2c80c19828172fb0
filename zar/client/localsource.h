// One stream of this computer's media, as it is offered in one call or room. It holds no media itself. It may outlive
// its call or room, and then does nothing.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "platform/frames/mediaframe.h"
#include "zar/client/statistics.h"
#include "zar/records/media/connectiondescription.h"
#include "zar/records/media/constraints.h"
#include "zar/records/media/source.h"

class ZarEncoder;
struct ZarClientMediaSession;

/// Any thread may call any operation, also from a callback.
struct ZarLocalSource;

/// The call or room.
class ZarLocalSourceListener {
 public:
  virtual ~ZarLocalSourceListener() = default;

  /// 1, 2, 3 …; never 0.
  virtual std::uint32_t allocateId() = 0;
  virtual void sourceShared(const std::shared_ptr<ZarLocalSource>& source) = 0;
  virtual void sourceUnshared(const std::shared_ptr<ZarLocalSource>& source) = 0;
  virtual void sourceUpdated(const std::shared_ptr<ZarLocalSource>& source) = 0;
  /// The far end isn't told of these. While somebody resizes a shared window, they change with every picture.
  virtual void constraintsUpdated(const std::shared_ptr<ZarLocalSource>& source) = 0;
  /// An index into `codecs`; one beyond them means the first.
  virtual std::size_t selectCodec(const std::shared_ptr<ZarLocalSource>& source,
                                  const std::vector<std::shared_ptr<const ZarCodec>>& codecs) = 0;
};

struct ZarLocalSourceSetUp {
  ZarSourceType type = ZAR_SOURCETYPE_InteractiveAudio;
  std::string name{};
  /// What the resource manager may make of a picture; by default it knows no capabilities. Sound has none.
  std::optional<ZarVideoSourceConstraints> constraints{};
  /// Comes back with the source's encoder configurations.
  std::weak_ptr<void> userData{};
};

std::shared_ptr<ZarLocalSource> ZarLocalSourceConstruct(ZarLocalSourceSetUp setUp,
                                                        std::weak_ptr<ZarClientMediaSession> session,
                                                        std::weak_ptr<ZarLocalSourceListener> listener);

enum class ZarShareResult {
  Ok,
  NoConnection,  ///< the session has none for this type of source
  Duplicate,
  Failed = 4,  ///< it is shared already, or its call or room has gone
};

/// Offers it to the far end, under a new id. Nothing is sent until the far end shows it.
ZarShareResult ZarLocalSourceShare(ZarLocalSource& source);
void ZarLocalSourceUnshare(ZarLocalSource& source);

enum class ZarSendResult { Sent, NotShared, NotConnected, NotShown, Paused, NoEncoder, Refused };

/// Encodes it on the calling thread. One frame of a source at a time.
ZarSendResult ZarLocalSourceSendFrame(ZarLocalSource& source, const ZarMediaFrame& frame);

// What the setters change reaches the far end with the next share, or with NotifyUpdated.

ZarSourceDescription ZarLocalSourceGetDescription(const ZarLocalSource& source);
/// Takes the place of the attribute of that name.
void ZarLocalSourceSetAttribute(ZarLocalSource& source, const std::string& name, const std::string& value);
void ZarLocalSourceSetProcessing(ZarLocalSource& source, std::string processing);
void ZarLocalSourceSetProcessed(ZarLocalSource& source, bool processed);
void ZarLocalSourceSetCameraControlCapabilities(ZarLocalSource& source,
                                                std::optional<ZarCameraControlCapabilities> capabilities);
/// With its id and its user data. Nothing for sound.
std::optional<ZarVideoSourceConstraints> ZarLocalSourceGetConstraints(const ZarLocalSource& source);
/// Tells the resource manager at once.
void ZarLocalSourceSetConstraints(ZarLocalSource& source, ZarVideoSourceConstraints constraints);
void ZarLocalSourceNotifyUpdated(ZarLocalSource& source);

/// Without one, the encoder's preferred rate is the limit.
void ZarLocalSourceSetMaxEncodeBitRate(ZarLocalSource& source, std::optional<std::uint32_t> bitsPerSecond);

/// Lets it wait in the shaper like a camera, or like a share. False unless it is shared.
bool ZarLocalSourceSetLowLatency(ZarLocalSource& source, bool on);

/// Nothing unless it is shared.
std::optional<ZarClientSenderStatistics> ZarLocalSourceGetSenderStatistics(const ZarLocalSource& source);
/// Null until a codec has been chosen.
std::shared_ptr<ZarEncoder> ZarLocalSourceGetEncoder(const ZarLocalSource& source);

std::shared_ptr<void> ZarLocalSourceGetUserData(const ZarLocalSource& source);
void ZarLocalSourceSetUserData(ZarLocalSource& source, std::weak_ptr<void> userData);

/// For its call or room: chooses a codec among those that the far end receives on the source's connection.
void ZarLocalSourceSetRemoteCodecs(ZarLocalSource& source, const std::vector<ZarMediaConnectionDescription>& remote);

// ---- Called by tests alone ----

/// In place of all that it has. The far end hears of them with the next share, or with NotifyUpdated.
void ZarLocalSourceSetAttributes(ZarLocalSource& source, ZarNameValuePairs attributes);
