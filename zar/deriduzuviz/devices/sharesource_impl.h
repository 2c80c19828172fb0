// What monitors, windows and the virtual sources have in common: constraints that follow the size of their pictures,
// and a rate that follows their encoders.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "zar/deriduzuviz/devices/shares.h"
#include "zar/deriduzuviz/devices/videosource_impl.h"

inline constexpr std::chrono::nanoseconds kDarodShareInterval{333'333'333};

struct DarodShareKind {
  const char* type;
  const char* discreteSetter;     ///< in log lines, after the type
  const char* frameHandler;       ///< likewise
  const char* beforeColon = " ";  ///< in the line of the discrete setter
  ZarSourceType sourceType = ZAR_SOURCETYPE_NoninteractiveVideo;
  std::uint32_t preference = 9;
  std::chrono::nanoseconds longestInterval = std::chrono::seconds(5);
  std::chrono::nanoseconds usualInterval = kDarodShareInterval;  ///< until an encoder says otherwise
  std::chrono::nanoseconds firstInterval = kDarodShareInterval;  ///< of a preview before any remote stream
  bool offersLadder = false;                                     ///< within bounds, in place of one size
  bool setsLowLatency = true;
  bool isVirtual = false;  ///< takes rates for intervals, never scales, and its first frame makes it discrete
};

struct DarodShareSource : DarodVideoSource {
  DarodShareSource(const DarodShareKind& kind, std::weak_ptr<DarodDeviceHost> host, std::string id, std::string name);

  bool setBounds(DarodFrameBounds bounds);
  bool setDiscrete(DarodDiscreteFrames frames);
  bool setFrameInterval(std::chrono::nanoseconds interval);

 protected:
  /// Without the lock: the size that a new remote stream is offered before there is a frame.
  virtual ZarVideoSize expectedSize() { return {}; }
  /// On the worker. It is to run at this interval from now on; nothing: it is to rest.
  virtual void retune(std::optional<std::chrono::nanoseconds> interval) = 0;

  Offer offer() override;
  bool describe(DarodLocalVideoSourceStats& stats) const override;
  /// An I420 frame.
  void deliver(const ZarVideoFrame& frame);

  const DarodShareKind& kind_;
  ZarBufferPool pool_;
  std::chrono::nanoseconds captureInterval_;

 private:
  enum class Mode { Default, Bounds, Discrete };

  void reconfigure() final;
  // These under the lock.
  ZarVideoSourceConstraints constraints() const;
  bool wantsLowLatency() const;
  void apply();

  Mode mode_ = Mode::Default;
  DarodFrameBounds bounds_;
  DarodDiscreteFrames discrete_;
  ZarVideoSize size_;  // of the last frame; none after a new remote stream, so that the next one counts as a change
  std::uint32_t frames_ = 0;
};
