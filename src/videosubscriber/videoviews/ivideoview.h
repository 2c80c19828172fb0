// One picture of the meeting as the engine sees it: a camera or a share, from here or from a participant.
#pragma once

#include <cstdint>
#include <string>

#include "base/rxcpp/rx.hpp"
#include "ktlite/types.h"
#include "src/videosubscriber/imageprocessing/iimageprocessingmanager.h"

namespace ovra5::core::conference {

/// What a view publishes. The pixels are valid only while it does.
using TemporaryVideoViewFrame = TemporaryBgraImage;

/// Every `observe…` begins with the present value, except `observeFrame`, and leaves out repetitions. Values are
/// delivered on the thread that sets them; no lock of the view is held meanwhile.
class IVideoView {
 public:
  struct Size {
    std::uint32_t width = 0, height = 0;
    bool operator==(const Size&) const = default;
  };
  /// {0, 0, -1, -1}: not laid out yet. Four zeros: not rendered.
  using Rect = KtLayoutRect_tag;

  enum class Type { Camera, Share };
  enum class SourceType { Camera, RemoteShare, LocalMonitor, LocalWindow };
  enum class Category { LocalCamera, RemoteCamera, Share };

  virtual ~IVideoView() = default;

  // ---- fixed for the life of the view
  virtual std::string getParticipantId() const = 0;      ///< names the participant everywhere in the engine
  virtual std::string getParticipantFullId() const = 0;  ///< the conferencing stack's identifier
  virtual bool isRemote() const = 0;
  virtual Type getType() const = 0;
  virtual SourceType getSourceType() const = 0;
  virtual Category getCategory() const = 0;

  // ---- life
  virtual void start() = 0;  ///< once, when a shared pointer owns the view
  virtual void stop() = 0;   ///< the view is disposed when the last frames have passed

  /// The frames have ended for good.
  virtual bool isDisposed() const = 0;
  virtual rxcpp::observable<bool> observeDisposed() const = 0;
  /// Laid out and with a first frame; stays true.
  virtual bool isReady() const = 0;
  virtual rxcpp::observable<bool> observeReady() const = 0;
  virtual bool isFirstFrameReceived() const = 0;
  virtual rxcpp::observable<bool> observeFirstFrameReceived() const = 0;
  virtual rxcpp::observable<TemporaryVideoViewFrame> observeFrame() const = 0;

  // ---- what it is asked for
  virtual void setRequestedFrameRate(std::uint32_t frameRate) = 0;
  virtual void setRequestedResolution(std::uint32_t width, std::uint32_t height) = 0;
  virtual void setProcessingSize(Size size) = 0;  ///< pictures are shrunk to it; cameras only look at the height

  // ---- how it is shown
  virtual std::string getDisplayName() const = 0;
  virtual void setDisplayName(const std::string& name) = 0;
  virtual rxcpp::observable<std::string> observeDisplayName() const = 0;

  virtual Rect getRect() const = 0;
  virtual void setRect(const Rect& rect) = 0;
  virtual rxcpp::observable<Rect> observeRect() const = 0;

  /// Whether the application draws the view at all. Setting false also empties the rectangle.
  virtual bool isRendered() const = 0;
  virtual void setRendered(bool isRendered) = 0;
  virtual rxcpp::observable<bool> observeRendered() const = 0;

  /// The view of the local camera.
  virtual bool isSelf() const = 0;
  virtual void setSelf(bool isSelf) = 0;
  virtual rxcpp::observable<bool> observeSelf() const = 0;

  /// Fills the main area.
  virtual bool isOccupant() const = 0;
  virtual void setOccupant(bool isOccupant) = 0;
  virtual rxcpp::observable<bool> observeOccupant() const = 0;

  /// Shows the participant who is singled out among the remote cameras.
  virtual bool isMarked() const = 0;
  virtual void setMarked(bool isMarked) = 0;
  virtual rxcpp::observable<bool> observeMarked() const = 0;

  /// Kept for the application's interface; always false.
  virtual bool isSpare() const = 0;
  virtual rxcpp::observable<bool> observeSpare() const = 0;

  /// The application selects this participant, or no longer does. False when the view can't be selected.
  virtual bool postRequest(bool isSelected) = 0;
};

}  // namespace ovra5::core::conference
