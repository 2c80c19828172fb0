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
    : m_kind(kind),
      m_participantId(participantId),
      m_participantFullId(participantFullId),
      m_device(std::move(device)),
      m_imageProcessingManager(std::move(imageProcessingManager)),
      m_sharedSetting(std::move(sharedSetting)),
      m_coordination(coordination),
      m_rxDisplayName(displayName),
      m_rxFirstFrameReceived(kind.type == Type::Share) {}  // a share is shown before its first frame

VideoView::~VideoView() { m_subscriptions.unsubscribe(); }

void VideoView::start() {
  const auto view = weak_from_this();

  m_rxFirstFrameReceived.observe()
      .combine_latest(m_coordination, m_rxLaidOut.observe())
      .subscribe(m_subscriptions, whileAlive(view, [](VideoView& self, bool isFirstFrameReceived, bool isLaidOut) {
                   if (isFirstFrameReceived && isLaidOut) self.m_rxReady.set(true);
                 }));
  m_rxRect.observe().subscribe(m_subscriptions, whileAlive(view, &VideoView::onRectChanged));
  if (m_sharedSetting) {
    m_sharedSetting->observeSize()
        .combine_latest(m_coordination, m_rxRect.observe())
        .subscribe(m_subscriptions, whileAlive(view, &VideoView::onSizeChanged));
  }

  m_device->frames().subscribe(m_subscriptions, whileAlive(view, &VideoView::onDeviceFrame),
                               whileAlive(view, &VideoView::onDeviceFramesEnded));
  m_rxRequestedFrameRate.observe().subscribe(m_subscriptions, whileAlive(view, &VideoView::applyFrameRate));
  m_rxRequestedResolution.observe().subscribe(m_subscriptions, whileAlive(view, &VideoView::applyResolution));
  setWatched(true);
}

void VideoView::stop() {
  m_isStopped = true;
  setWatched(false);  // also when the pictures ended by themselves: the device may come back
  // A device that has brought nothing yet, or isn't there any more, may not tell that it has ended.
  if (m_isAwaitingFrames.exchange(false)) m_rxDisposed.set(true);
}

/// Calls the device without a lock, and still in the order of the wishes.
void VideoView::setWatched(bool isWatched) {
  std::unique_lock lock(m_mutex);
  m_isWatchWanted = isWatched;
  if (m_isSwitching) return;  // whoever is calling the device looks again
  m_isSwitching = true;
  while (m_isWatched != m_isWatchWanted) {
    m_isWatched = m_isWatchWanted;
    const bool isWatching = m_isWatched;
    lock.unlock();
    if (isWatching) {
      m_device->watch();
    } else {
      m_device->unwatch();
    }
    lock.lock();
  }
  m_isSwitching = false;
}

// The application may keep a view that has ended, while the device serves its successor.
void VideoView::applyFrameRate(std::uint32_t frameRate) {
  if (!m_isStopped && !isDisposed()) m_device->changeFrameRate(frameRate);
}

void VideoView::applyResolution(const Size& size) {
  if (!m_isStopped && !isDisposed()) m_device->changeResolution(size.width, size.height);
}

void VideoView::setRendered(bool isRendered) {
  m_rxRendered.set(isRendered);
  if (!isRendered) setRect({0, 0, 0, 0});
}

void VideoView::setProcessingSize(Size size) {
  // The application crops cameras at the sides.
  if (m_kind.type == Type::Camera) size.width = 0;
  m_processingSize = size;
}

void VideoView::onRectChanged(const Rect& rect) {
  if (!isLaidOut(rect)) return;
  m_rxLaidOut.set(true);
  if (m_kind.type == Type::Camera && !m_sharedSetting) {
    const Size size = sizeOf(rect);
    if (m_kind.isRemote) setRequestedResolution(size.width, size.height);
    setProcessingSize(size);
  }
}

void VideoView::onSizeChanged(const Size& sharedSize, const Rect& rect) {
  const Size size = sizeOf(rect);
  const Size requested = sharedSize.width != 0 && sharedSize.height != 0 ? sharedSize : size;
  setRequestedResolution(requested.width, requested.height);
  setProcessingSize(size);
}

void VideoView::onDeviceFrame(const TemporaryLocalVideoFrame& frame) {
  if (m_imageProcesser) {
    const Size size = m_processingSize;
    m_imageProcesser->setMaximumSize(size.width, size.height);
  } else if (!m_isAwaitingFrames.exchange(false)) {
    return;
  } else if (!startProcesser(frame.format)) {
    stop();
    return;
  }
  m_imageProcesser->process(frame);  // refuses a frame while it has another one
}

bool VideoView::startProcesser(VideoFrameFormat format) {
  if (format == VideoFrameFormat::I420) m_imageProcesser = m_imageProcessingManager->createI420ImageProcesser();
  if (format == VideoFrameFormat::BGRA) m_imageProcesser = m_imageProcessingManager->createBgraImageProcesser();
  if (!m_imageProcesser) return false;
  m_imageProcesser->start();
  m_imageProcesser->rxBgraImage().subscribe(m_subscriptions, whileAlive(weak_from_this(), &VideoView::onImage),
                                            whileAlive(weak_from_this(), &VideoView::onImagesEnded));
  return true;
}

void VideoView::onImage(const TemporaryBgraImage& image) {
  m_rxFrame.on_next(image);
  if (m_isFirstImagePending.exchange(false)) {
    KT_LOG(logLevel::Debug, "%s::onFirstFrame() : The first frame was received.", m_kind.name);
    m_rxFirstFrameReceived.set(true);
  }
}

void VideoView::onDeviceFramesEnded() {
  // The last picture may still be on its way.
  if (m_imageProcesser) {
    m_imageProcesser->stop();
  } else {
    m_rxDisposed.set(true);
  }
}

void VideoView::onImagesEnded() {
  m_rxFrame.on_completed();
  m_rxDisposed.set(true);
}

}  // namespace ovra5::core::conference
