// The streams of a video source, for the kinds that derive from it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "zar/deriduzuviz/devices/device_impl.h"
#include "zar/deriduzuviz/devices/links.h"
#include "zar/deriduzuviz/devices/videosource.h"

inline constexpr char kDarodPreviewLabel[] = "Preview";

struct DarodVideoSource : DarodDeviceObject {
  struct Streams {
    DarodLinks<DarodRemoteVideoSink, DarodRemoteVideoStream> remote;
    DarodLinks<DarodLocalVideoSink, DarodLocalVideoStream> local;
  };

  using DarodDeviceObject::DarodDeviceObject;
  ~DarodVideoSource() override;

  bool addRemote(const std::shared_ptr<DarodRemoteVideoSink>& renderer);
  bool removeRemote(const DarodRemoteVideoSink& renderer);
  bool addLocal(const std::shared_ptr<DarodLocalVideoSink>& renderer);
  bool removeLocal(const DarodLocalVideoSink& renderer);
  /// Under the lock; the calls follow when the notifier is flushed.
  void tellRemoteStreams(std::function<void(DarodRemoteVideoStream&)> tell);
  /// What its tile in a view says.
  virtual std::string previewLabel() const;
  void setPreviewLabel(const std::string& label);
  virtual void disable();
  std::optional<DarodLocalVideoSourceStats> stats();
  Streams streams() const;
  /// What log lines call it.
  virtual std::string subject() const { return name(); }

  std::atomic<bool> withheld = false;

 protected:
  /// How a new remote stream begins.
  struct Offer {
    std::string name{};
    ZarSourceType type = ZAR_SOURCETYPE_NoninteractiveVideo;
    ZarVideoSourceConstraints constraints{};
    bool lowLatency = false;
    std::optional<std::uint32_t> targetBitRate{};
    std::optional<std::pair<std::string, DarodCameraControlCapabilities>> control{};
    bool waitsWhilePaused = false;
  };

  // These are called without the lock.
  virtual Offer offer() = 0;
  virtual void onLocalStreamAdded(const std::shared_ptr<DarodLocalVideoStream>& /*stream*/) {}
  /// Under the lock: its own part of the statistics. False while it doesn't capture.
  virtual bool describe(DarodLocalVideoSourceStats& stats) const = 0;

  /// Under the lock, as `tellRemoteStreams`. Previews have no encoder whose answer would lead to a reconfiguration, so
  /// where there are only those, one is asked for.
  void applyConstraints(const ZarVideoSourceConstraints& constraints);
  // Both under the lock. The label is that of the stream, or of the user whose preview it is.
  void labelPreviews(const std::string& label, bool isStreamLabel);
  void labelPreview(const std::shared_ptr<DarodLocalVideoStream>& stream, const std::string& label, bool isStreamLabel);
  /// Without the lock.
  void send(const ZarVideoFrame& frame);

  Streams streams_;
  std::string previewLabel_ = kDarodPreviewLabel;

 private:
  /// Those of `tellRemoteStreams` while a new stream was being made from its offer. The new one then gets them too.
  using StreamCalls = std::vector<std::function<void(DarodRemoteVideoStream&)>>;
  std::vector<std::weak_ptr<StreamCalls>> missed_;
};
