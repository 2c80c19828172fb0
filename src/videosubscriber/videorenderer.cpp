#include "src/videosubscriber/videorenderer.h"

#include <utility>

#include <boost/exception/diagnostic_information.hpp>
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
  const auto whileAlive = [weak = boost::weak_ptr<VideoRenderer>(shared_from_this())](auto handler) {
    return [weak, handler](const auto& value) {
      const auto alive = weak.lock();
      if (!alive) return;
      try {
        handler(*alive, value);
      } catch (...) {  // one bad frame of the application must not be the last
        KT_LOG(logLevel::Error, "[VideoRenderer] A handler of the application failed : %s",
               boost::current_exception_diagnostic_information(false).c_str());
      }
    };
  };
  const auto later = [&](auto handler) {
    return [calls, call = whileAlive(handler)](const auto& value) {
      if (!calls) return call(value);
      calls->post([call, value] { call(value); });
    };
  };
  const auto atOnce = [&](auto handler) {  // the pixels can't wait
    return [calls, call = whileAlive(handler)](const auto& value) {
      if (!calls) return call(value);
      calls->callNow([&] { call(value); });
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
  m_view->observeFrame().subscribe(
      m_subscriptions,
      atOnce([type = getType()](VideoRenderer& self, const core::conference::TemporaryVideoViewFrame& image) {
        VideoRawFrame_tag frame;
        frame.width = image.width;
        frame.height = image.height;
        frame.pitch = image.pitch;
        frame.dataSize = image.pitch * image.height;
        frame.pixels = image.pixels;
        frame.participantId = self.m_participantId.c_str();
        frame.type = type;
        self.m_signals->rawFrame(frame);
      }));
  bind(m_view->observeDisplayName(), &Signals::displayName);
  bind(m_view->observeSpare(), &Signals::spare);
  bind(m_view->observeOccupant(), &Signals::occupant);
  bind(m_view->observeMarked(), &Signals::marked);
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
