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
    virtual void setSize(std::uint32_t width, std::uint32_t height) { m_rxSize.set({width, height}); }
    virtual rxcpp::observable<Size> observeSize() const { return m_rxSize.observe(); }

   private:
    State<Size> m_rxSize{{}};
  };

  ~VideoView() override;

  std::string getParticipantId() const override { return m_participantId; }
  std::string getParticipantFullId() const override { return m_participantFullId; }
  bool isRemote() const override { return m_kind.isRemote; }
  Type getType() const override { return m_kind.type; }
  SourceType getSourceType() const override { return m_kind.sourceType; }
  Category getCategory() const override { return m_kind.category; }

  void start() override;
  void stop() override;

  bool isDisposed() const override { return m_rxDisposed.get(); }
  rxcpp::observable<bool> observeDisposed() const override { return m_rxDisposed.observe(); }
  bool isReady() const override { return m_rxReady.get(); }
  rxcpp::observable<bool> observeReady() const override { return m_rxReady.observe(); }
  bool isFirstFrameReceived() const override { return m_rxFirstFrameReceived.get(); }
  rxcpp::observable<bool> observeFirstFrameReceived() const override { return m_rxFirstFrameReceived.observe(); }
  rxcpp::observable<TemporaryVideoViewFrame> observeFrame() const override { return m_rxFrame.get_observable(); }

  void setRequestedFrameRate(std::uint32_t frameRate) override { m_rxRequestedFrameRate.set(frameRate); }
  void setRequestedResolution(std::uint32_t width, std::uint32_t height) override {
    m_rxRequestedResolution.set({width, height});
  }
  void setProcessingSize(Size size) override;

  std::string getDisplayName() const override { return m_rxDisplayName.get(); }
  void setDisplayName(const std::string& name) override { m_rxDisplayName.set(name); }
  rxcpp::observable<std::string> observeDisplayName() const override { return m_rxDisplayName.observe(); }

  Rect getRect() const override { return m_rxRect.get(); }
  void setRect(const Rect& rect) override { m_rxRect.set(rect); }
  rxcpp::observable<Rect> observeRect() const override { return m_rxRect.observe(); }
  void setLayoutRect(const KtLayoutRect_tag& rect) override { setRect(rect); }

  bool isRendered() const override { return m_rxRendered.get(); }
  void setRendered(bool isRendered) override;
  rxcpp::observable<bool> observeRendered() const override { return m_rxRendered.observe(); }

  bool isSelf() const override { return m_rxSelf.get(); }
  void setSelf(bool isSelf) override { m_rxSelf.set(isSelf); }
  rxcpp::observable<bool> observeSelf() const override { return m_rxSelf.observe(); }

  bool isOccupant() const override { return m_rxOccupant.get(); }
  void setOccupant(bool isOccupant) override { m_rxOccupant.set(isOccupant); }
  rxcpp::observable<bool> observeOccupant() const override { return m_rxOccupant.observe(); }

  bool isMarked() const override { return m_rxMarked.get(); }
  void setMarked(bool isMarked) override { m_rxMarked.set(isMarked); }
  rxcpp::observable<bool> observeMarked() const override { return m_rxMarked.observe(); }

  bool isSpare() const override { return m_rxSpare.get(); }
  rxcpp::observable<bool> observeSpare() const override { return m_rxSpare.observe(); }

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

  const VideoViewKind m_kind;
  const std::string m_participantId, m_participantFullId;
  const std::unique_ptr<IViewDevice> m_device;
  const boost::shared_ptr<ImageProcessingManager> m_imageProcessingManager;
  const boost::shared_ptr<SharedSetting> m_sharedSetting;  // remote cameras only
  const rxcpp::observe_on_one_worker m_coordination;
  const rxcpp::composite_subscription m_subscriptions;

  State<std::string> m_rxDisplayName;
  State<bool> m_rxFirstFrameReceived;
  State<bool> m_rxDisposed{false}, m_rxReady{false}, m_rxLaidOut{false}, m_rxRendered{true}, m_rxSelf{false},
      m_rxOccupant{false}, m_rxMarked{false}, m_rxSpare{false};
  State<Rect> m_rxRect{{0, 0, -1, -1}};
  State<std::uint32_t> m_rxRequestedFrameRate{0};
  State<Size> m_rxRequestedResolution{{}};
  const rxcpp::subjects::subject<TemporaryVideoViewFrame> m_rxFrame;
  std::atomic<Size> m_processingSize{Size{}};  // set by the layout, read for every frame

  boost::shared_ptr<ImageProcesser> m_imageProcesser;  // belongs to the stream of frames, which calls one at a time
  std::atomic<bool> m_isAwaitingFrames{true}, m_isFirstImagePending{true}, m_isStopped{false};

  std::mutex m_mutex;  // guards the rest
  bool m_isWatchWanted = false, m_isWatched = false, m_isSwitching = false;
};

}  // namespace ovra5::core::conference
