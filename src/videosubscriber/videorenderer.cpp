#include "src/videosubscriber/videorenderer.h"

#include <utility>

#include <boost/signals2/signal.hpp>
#include <boost/weak_ptr.hpp>

#include "base/log/log.h"
#include "src/videosubscriber/applicationcalls.h"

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
    : m_view(std::move(view)), m_participantId(m_view->getParticipantId()), m_signals(std::make_unique<Signals>()) {}

VideoRenderer::~VideoRenderer() { m_subscriptions.unsubscribe(); }

void VideoRenderer::start(const std::shared_ptr<ApplicationCalls>& calls) {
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
    changes.subscribe(m_subscriptions,
                      later([signal](VideoRenderer& self, const auto& value) { ((*self.m_signals).*signal)(value); }));
  };

  m_isActive = !m_isOver;
  m_view->observeDisposed().subscribe(m_subscriptions, later([](VideoRenderer& self, bool isDisposed) {
                                        if (isDisposed) self.dispose();
                                      }));
  bind(m_view->observeRect(), &Signals::rect);
  m_view->observeFrame().subscribe(m_subscriptions, [calls, weak](const Image& image) {
    calls->callNow([&] {  // the pixels can't wait
      if (const auto self = weak.lock()) self->handOver(image);
    });
  });
  bind(m_view->observeDisplayName(), &Signals::displayName);
  bind(m_view->observeSpare(), &Signals::spare);
  bind(m_view->observeOccupant(), &Signals::occupant);
  bind(m_view->observeMarked(), &Signals::marked);
}

void VideoRenderer::handOver(const Image& image) const {
  m_signals->rawFrame({.width = image.width,
                       .height = image.height,
                       .pitch = image.pitch,
                       .dataSize = image.pitch * image.height,
                       .pixels = image.pixels,
                       .participantId = m_participantId.c_str(),
                       .type = getType()});
}

void VideoRenderer::dispose() {
  if (m_isOver.exchange(true)) return;
  m_isActive = false;
  KT_LOG(logLevel::Info, "[VideoRenderer] DisposeSignal - %s(%s): type=%d", getParticipantFullId().c_str(),
         getDisplayName().c_str(), getType());
  m_signals->dispose();
}

signals::Connection VideoRenderer::connectDisposeSignal(const std::function<void()>& handler) {
  return m_signals->dispose.connect(handler);
}
signals::Connection VideoRenderer::connectRectSignal(const std::function<void(const KtLayoutRect_tag&)>& handler) {
  return m_signals->rect.connect(handler);
}
signals::Connection VideoRenderer::connectRawFrameSignal(const std::function<void(const VideoRawFrame_tag&)>& handler) {
  return m_signals->rawFrame.connect(handler);
}
signals::Connection VideoRenderer::connectDisplayNameSignal(const std::function<void(const std::string&)>& handler) {
  return m_signals->displayName.connect(handler);
}
signals::Connection VideoRenderer::connectSpareSignal(const std::function<void(bool)>& handler) {
  return m_signals->spare.connect(handler);
}
signals::Connection VideoRenderer::connectOccupantSignal(const std::function<void(bool)>& handler) {
  return m_signals->occupant.connect(handler);
}
signals::Connection VideoRenderer::connectMarkedSignal(const std::function<void(bool)>& handler) {
  return m_signals->marked.connect(handler);
}

}  // namespace ovra5
