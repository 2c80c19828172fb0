// The view that all kinds share: its states, and the way of a frame from its device to whoever shows it.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "src/videosubscriber/layout/layout.h"
#include "src/videosubscriber/videoviews/ivideoview.h"
#include "src/videosubscriber/videoviews/state.h"

namespace ovra5::core::conference {

class IViewDevice;

/// What tells one kind of view from another, besides its device.
struct VideoViewKind {
  const char* name;
  bool isRemote;
  IVideoView::Type type;
  IVideoView::SourceType sourceType;
  IVideoView::Category category;
};

class VideoView : public IVideoView,
                  public videoLayout::Layout::ILayoutTarget,
                  public boost::enable_shared_from_this<VideoView> {
 public:
  using ImageProcessingManager = videoSubscriber::imageProcessing::IImageProcessingManager;

  /// What the remote camera views of one watcher have in common: the largest resolution they may ask for. {0, 0} means
  /// that each asks for the size of its rectangle.
  class SharedSetting {
   public:
    virtual ~SharedSetting() = default;
    virtual void setSize(std::uint32_t width, std::uint32_t height) { rxSize_.set({width, height}); }
    virtual rxcpp::observable<Size> observeSize() const { return rxSize_.observe(); }

   private:
    State<Size> rxSize_{{}};
  };

  ~VideoView() override;

  std::string getParticipantId() const override { return participantId_; }
  std::string getParticipantFullId() const override { return participantFullId_; }
  bool isRemote() const override { return kind_.isRemote; }
  Type getType() const override { return kind_.type; }
  SourceType getSourceType() const override { return kind_.sourceType; }
  Category getCategory() const override { return kind_.category; }

  void start() override;
  void stop() override;

  bool isDisposed() const override { return rxDisposed_.get(); }
  rxcpp::observable<bool> observeDisposed() const override { return rxDisposed_.observe(); }
  bool isReady() const override { return rxReady_.get(); }
  rxcpp::observable<bool> observeReady() const override { return rxReady_.observe(); }
  bool isFirstFrameReceived() const override { return rxFirstFrameReceived_.get(); }
  rxcpp::observable<bool> observeFirstFrameReceived() const override { return rxFirstFrameReceived_.observe(); }
  rxcpp::observable<TemporaryVideoViewFrame> observeFrame() const override { return rxFrame_.get_observable(); }

  void setRequestedFrameRate(std::uint32_t frameRate) override { rxRequestedFrameRate_.set(frameRate); }
  void setRequestedResolution(std::uint32_t width, std::uint32_t height) override {
    rxRequestedResolution_.set({width, height});
  }
  void setProcessingSize(Size size) override;

  std::string getDisplayName() const override { return rxDisplayName_.get(); }
  void setDisplayName(const std::string& name) override { rxDisplayName_.set(name); }
  rxcpp::observable<std::string> observeDisplayName() const override { return rxDisplayName_.observe(); }

  Rect getRect() const override { return rxRect_.get(); }
  void setRect(const Rect& rect) override { rxRect_.set(rect); }
  rxcpp::observable<Rect> observeRect() const override { return rxRect_.observe(); }
  void setLayoutRect(const KtLayoutRect_tag& rect) override;

  bool isRendered() const override { return rxRendered_.get(); }
  void setRendered(bool isRendered) override;
  rxcpp::observable<bool> observeRendered() const override { return rxRendered_.observe(); }

  bool isSelf() const override { return rxSelf_.get(); }
  void setSelf(bool isSelf) override { rxSelf_.set(isSelf); }
  rxcpp::observable<bool> observeSelf() const override { return rxSelf_.observe(); }

  bool isOccupant() const override { return rxOccupant_.get(); }
  void setOccupant(bool isOccupant) override { rxOccupant_.set(isOccupant); }
  rxcpp::observable<bool> observeOccupant() const override { return rxOccupant_.observe(); }

  bool isMarked() const override { return rxMarked_.get(); }
  void setMarked(bool isMarked) override { rxMarked_.set(isMarked); }
  rxcpp::observable<bool> observeMarked() const override { return rxMarked_.observe(); }

  bool isSpare() const override { return rxSpare_.get(); }
  rxcpp::observable<bool> observeSpare() const override { return rxSpare_.observe(); }

  bool postRequest(bool) override { return false; }

 protected:
  VideoView(const VideoViewKind& kind, std::unique_ptr<IViewDevice> device,
            boost::shared_ptr<ImageProcessingManager> imageProcessingManager, const std::string& participantId,
            const std::string& participantFullId, const std::string& displayName,
            const rxcpp::observe_on_one_worker& coordination, boost::shared_ptr<SharedSetting> sharedSetting = nullptr);

 private:
  using ImageProcesser = videoSubscriber::imageProcessing::IImageProcesser;

  void setWatched(bool isWatched);
  void applyFrameRate(std::uint32_t frameRate);
  void applyResolution(const Size& size);
  void onRectChanged(const Rect& rect);
  void onSizeChanged(const Size& sharedSize, const Rect& rect);
  void onDeviceFrame(const TemporaryLocalVideoFrame& frame);
  void onDeviceFramesEnded();
  void onImage(const TemporaryBgraImage& image);
  void onImagesEnded();
  bool startProcesser(VideoFrameFormat format);

  const VideoViewKind kind_;
  const std::string participantId_, participantFullId_;
  const std::unique_ptr<IViewDevice> device_;
  const boost::shared_ptr<ImageProcessingManager> imageProcessingManager_;
  const boost::shared_ptr<SharedSetting> sharedSetting_;  // remote cameras only
  const rxcpp::observe_on_one_worker coordination_;
  const rxcpp::composite_subscription subscriptions_;

  State<std::string> rxDisplayName_;
  State<bool> rxFirstFrameReceived_;
  State<bool> rxDisposed_{false}, rxReady_{false}, rxLaidOut_{false}, rxRendered_{true}, rxSelf_{false},
      rxOccupant_{false}, rxMarked_{false}, rxSpare_{false};
  State<Rect> rxRect_{{0, 0, -1, -1}};
  State<std::uint32_t> rxRequestedFrameRate_{0};
  State<Size> rxRequestedResolution_{{}};
  const rxcpp::subjects::subject<TemporaryVideoViewFrame> rxFrame_;
  Size size_;                                 // belongs to the stream of rectangles
  std::atomic<Size> processingSize_{Size{}};  // set by the layout, read for every frame

  boost::shared_ptr<ImageProcesser> imageProcesser_;  // belongs to the stream of frames, which calls one at a time
  std::atomic<bool> isAwaitingFrames_{true}, isFirstImagePending_{true}, isStopped_{false};

  std::mutex mutex_;  // guards the rest
  bool isWatchWanted_ = false, isWatched_ = false, isSwitching_ = false;
};

}  // namespace ovra5::core::conference
