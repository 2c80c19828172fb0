#include "src/videosubscriber/videorenderer.h"

#include <utility>

#include <boost/signals2/signal.hpp>
#include <boost/weak_ptr.hpp>

#include "base/log/log.h"
#include "src/videosubscriber/applicationcallqueue.h"

namespace ovra5 {

struct VideoRenderer::Signals {
  template <class... Arguments>
  using Signal = boost::signals2::signal<void(Arguments...)>;

  Signal<> dispose;
  Signal<const KtLayoutRect_tag&> rect;
  Signal<const VideoRawFrame_tag&> rawFrame;
  Signal<const std::string&> displayName;
  Signal<bool> spare, occupant, marked;
};

VideoRenderer::VideoRenderer(boost::shared_ptr<View> view)
    : view_(std::move(view)), participantId_(view_->getParticipantId()), signals_(std::make_unique<Signals>()) {}

VideoRenderer::~VideoRenderer() { subscriptions_.unsubscribe(); }

void VideoRenderer::start(const std::shared_ptr<ApplicationCallQueue>& calls) {
  // The view lives as long as the renderer, never the other way round.
  const boost::weak_ptr<VideoRenderer> weak = shared_from_this();
  const auto later = [&](auto handler) {
    return [calls, weak, handler](const auto& value) {
      calls->post([weak, handler, value] {
        if (const auto self = weak.lock()) handler(*self, value);
      });
    };
  };
  const auto bind = [&](const auto& changes, auto signal) {
    changes.subscribe(subscriptions_,
                      later([signal](VideoRenderer& self, const auto& value) { ((*self.signals_).*signal)(value); }));
  };

  isActive_ = !isOver_;
  view_->observeDisposed().subscribe(subscriptions_, later([](VideoRenderer& self, bool isDisposed) {
                                       if (isDisposed) self.dispose();
                                     }));
  // While the application's window is dragged, they come faster than a slow handler takes them. Only the latest counts.
  const auto isRectWaiting = std::make_shared<std::atomic<bool>>(false);
  const auto tellRect = later([isRectWaiting](VideoRenderer& self, const KtLayoutRect_tag&) {
    *isRectWaiting = false;
    self.signals_->rect(self.getRect());
  });
  view_->observeRect().subscribe(subscriptions_, [isRectWaiting, tellRect](const KtLayoutRect_tag& rect) {
    if (!isRectWaiting->exchange(true)) tellRect(rect);
  });
  view_->observeFrame().subscribe(subscriptions_, [calls, weak](const Image& image) {
    calls->callNow([&] {  // the pixels can't wait
      if (const auto self = weak.lock()) self->handOver(image);
    });
  });
  bind(view_->observeDisplayName(), &Signals::displayName);
  bind(view_->observeSpare(), &Signals::spare);
  bind(view_->observeOccupant(), &Signals::occupant);
  bind(view_->observeMarked(), &Signals::marked);
}

void VideoRenderer::handOver(const Image& image) const {
  signals_->rawFrame({.width = image.width,
                      .height = image.height,
                      .pitch = image.pitch,
                      .dataSize = image.pitch * image.height,
                      .pixels = image.pixels,
                      .participantId = participantId_.c_str(),
                      .type = getType()});
}

void VideoRenderer::dispose() {
  if (isOver_.exchange(true)) return;
  isActive_ = false;
  KT_LOG(logLevel::Info, "[VideoRenderer] DisposeSignal - %s(%s): type=%d", getParticipantFullId().c_str(),
         getDisplayName().c_str(), getType());
  signals_->dispose();
}

signals::Connection VideoRenderer::connectDisposeSignal(const std::function<void()>& handler) {
  return signals_->dispose.connect(handler);
}
signals::Connection VideoRenderer::connectRectSignal(const std::function<void(const KtLayoutRect_tag&)>& handler) {
  return signals_->rect.connect(handler);
}
signals::Connection VideoRenderer::connectRawFrameSignal(const std::function<void(const VideoRawFrame_tag&)>& handler) {
  return signals_->rawFrame.connect(handler);
}
signals::Connection VideoRenderer::connectDisplayNameSignal(const std::function<void(const std::string&)>& handler) {
  return signals_->displayName.connect(handler);
}
signals::Connection VideoRenderer::connectSpareSignal(const std::function<void(bool)>& handler) {
  return signals_->spare.connect(handler);
}
signals::Connection VideoRenderer::connectOccupantSignal(const std::function<void(bool)>& handler) {
  return signals_->occupant.connect(handler);
}
signals::Connection VideoRenderer::connectMarkedSignal(const std::function<void(bool)>& handler) {
  return signals_->marked.connect(handler);
}

}  // namespace ovra5
