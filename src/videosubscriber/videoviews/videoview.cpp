#include "src/videosubscriber/videoviews/videoview.h"

#include <algorithm>
#include <concepts>
#include <utility>

#include <boost/weak_ptr.hpp>

#include "base/log/log.h"
#include "src/videosubscriber/videoviews/viewdevice.h"

namespace ovra5::core::conference {
namespace {

bool isLaidOut(const IVideoView::Rect& rect) { return rect.width >= 0 && rect.height >= 0; }

/// Whole units; none for a view that isn't laid out.
IVideoView::Size sizeOf(const IVideoView::Rect& rect) {
  if (!isLaidOut(rect)) return {};
  const auto whole = [](double side) { return static_cast<std::uint32_t>(std::min<double>(side, UINT32_MAX)); };
  return {whole(rect.width), whole(rect.height)};
}

bool hasArea(const IVideoView::Size& size) { return size.width != 0 && size.height != 0; }

/// A handler that does nothing once its view is gone.
template <class Handler>
auto whileAlive(const boost::weak_ptr<VideoView>& view, Handler handler) {
  return [=](const auto&... values) requires std::invocable<const Handler&, VideoView&, decltype(values)...> {
    if (const auto alive = view.lock()) std::invoke(handler, *alive, values...);
  };
}

}  // namespace

VideoView::VideoView(const VideoViewKind& kind, std::unique_ptr<IViewDevice> device,
                     boost::shared_ptr<ImageProcessingManager> imageProcessingManager, const std::string& participantId,
                     const std::string& participantFullId, const std::string& displayName,
                     const rxcpp::observe_on_one_worker& coordination, boost::shared_ptr<SharedSetting> sharedSetting)
    : kind_(kind),
      participantId_(participantId),
      participantFullId_(participantFullId),
      device_(std::move(device)),
      imageProcessingManager_(std::move(imageProcessingManager)),
      sharedSetting_(std::move(sharedSetting)),
      coordination_(coordination),
      rxDisplayName_(displayName),
      rxFirstFrameReceived_(kind.type == Type::Share) {}  // a share is shown before its first frame

VideoView::~VideoView() { subscriptions_.unsubscribe(); }

void VideoView::start() {
  const auto view = weak_from_this();

  rxFirstFrameReceived_.observe()
      .combine_latest(coordination_, rxLaidOut_.observe())
      .subscribe(subscriptions_, whileAlive(view, [](VideoView& self, bool isFirstFrameReceived, bool isLaidOut) {
                   if (isFirstFrameReceived && isLaidOut) self.rxReady_.set(true);
                 }));
  rxRect_.observe().subscribe(subscriptions_, whileAlive(view, &VideoView::onRectChanged));
  if (sharedSetting_) {
    sharedSetting_->observeSize()
        .combine_latest(coordination_, rxRect_.observe())
        .subscribe(subscriptions_, whileAlive(view, &VideoView::onSizeChanged));
  }

  device_->frames().subscribe(subscriptions_, whileAlive(view, &VideoView::onDeviceFrame),
                              whileAlive(view, &VideoView::onDeviceFramesEnded));
  rxRequestedFrameRate_.observe().subscribe(subscriptions_, whileAlive(view, &VideoView::applyFrameRate));
  rxRequestedResolution_.observe().subscribe(subscriptions_, whileAlive(view, &VideoView::applyResolution));
  setWatched(true);
}

void VideoView::stop() {
  isStopped_ = true;
  setWatched(false);  // also when the pictures ended by themselves: the device may come back
  // A device that hasn't delivered a frame yet, or is gone, may not report the end of its frames.
  if (isAwaitingFrames_.exchange(false)) rxDisposed_.set(true);
}

/// Calls the device without a lock. One thread does so at a time, until the device has the latest wish.
void VideoView::setWatched(bool isWatched) {
  std::unique_lock lock(mutex_);
  isWatchWanted_ = isWatched;
  if (isSwitching_) return;  // the thread that is calling the device looks again
  isSwitching_ = true;
  while (isWatched_ != isWatchWanted_) {
    isWatched_ = isWatchWanted_;
    const bool isWatching = isWatched_;
    lock.unlock();
    if (isWatching) {
      device_->watch();
    } else {
      device_->unwatch();
    }
    lock.lock();
  }
  isSwitching_ = false;
}

// The application may keep a view that has ended, while the device serves its successor.
void VideoView::applyFrameRate(std::uint32_t frameRate) {
  if (!isStopped_ && !isDisposed()) device_->changeFrameRate(frameRate);
}

void VideoView::applyResolution(const Size& size) {
  if (!isStopped_ && !isDisposed()) device_->changeResolution(size.width, size.height);
}

void VideoView::setRendered(bool isRendered) {
  rxRendered_.set(isRendered);
  if (!isRendered) setRect({0, 0, 0, 0});
}

void VideoView::setLayoutRect(const KtLayoutRect_tag& rect) {
  // The layout learns a little later what the application hides, which it may also do between these two lines.
  if (isRendered()) setRect(rect);
  if (!isRendered()) setRect({0, 0, 0, 0});
}

void VideoView::setProcessingSize(Size size) {
  // The application crops cameras at the sides.
  if (kind_.type == Type::Camera) size.width = 0;
  processingSize_ = size;
}

void VideoView::onRectChanged(const Rect& rect) {
  if (!isLaidOut(rect)) return;
  rxLaidOut_.set(true);
  if (kind_.type == Type::Camera && !sharedSetting_) onSizeChanged({}, rect);
}

void VideoView::onSizeChanged(const Size& sharedSize, const Rect& rect) {
  // Without a rectangle to fill, as while it isn't drawn, a view keeps its last size: its pictures go on, and no size
  // would mean as large as they come.
  if (!isLaidOut(rect) || hasArea(sizeOf(rect))) size_ = sizeOf(rect);
  const Size requested = hasArea(sharedSize) ? sharedSize : size_;
  if (kind_.isRemote) setRequestedResolution(requested.width, requested.height);
  setProcessingSize(size_);
}

void VideoView::onDeviceFrame(const TemporaryLocalVideoFrame& frame) {
  if (imageProcesser_) {
    const Size size = processingSize_;
    imageProcesser_->setMaximumSize(size.width, size.height);
  } else if (!isAwaitingFrames_.exchange(false)) {
    return;
  } else if (!startProcesser(frame.format)) {
    stop();
    return;
  }
  imageProcesser_->process(frame);  // refuses a frame while it has another one
}

bool VideoView::startProcesser(VideoFrameFormat format) {
  if (format == VideoFrameFormat::I420) imageProcesser_ = imageProcessingManager_->createI420ImageProcesser();
  if (format == VideoFrameFormat::BGRA) imageProcesser_ = imageProcessingManager_->createBgraImageProcesser();
  if (!imageProcesser_) return false;
  imageProcesser_->start();
  imageProcesser_->rxBgraImage().subscribe(subscriptions_, whileAlive(weak_from_this(), &VideoView::onImage),
                                           whileAlive(weak_from_this(), &VideoView::onImagesEnded));
  return true;
}

void VideoView::onImage(const TemporaryBgraImage& image) {
  rxFrame_.on_next(image);
  if (isFirstImagePending_.exchange(false)) {
    KT_LOG(logLevel::Debug, "%s::onFirstFrame() : The first frame was received.", kind_.name);
    rxFirstFrameReceived_.set(true);
  }
}

void VideoView::onDeviceFramesEnded() {
  // The last picture may still be in conversion; `onImagesEnded` follows it.
  if (imageProcesser_) {
    imageProcesser_->stop();
  } else {
    rxDisposed_.set(true);
  }
}

void VideoView::onImagesEnded() {
  rxFrame_.on_completed();
  rxDisposed_.set(true);
}

}  // namespace ovra5::core::conference
