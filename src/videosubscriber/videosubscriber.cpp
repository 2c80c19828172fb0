#include "src/videosubscriber/videosubscriber.h"

#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include <boost/make_shared.hpp>
#include <boost/signals2/signal.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "base/log/log.h"
#include "src/conference/isharingrequests.h"
#include "src/conference/remotedesktopinfostore.h"
#include "src/videosubscriber/applicationcallqueue.h"
#include "src/videosubscriber/pointing.h"
#include "src/videosubscriber/videorenderer.h"
#include "src/videosubscriber/videowatchingmanager.h"

namespace ovra5 {

using core::conference::IVideoView;
using core::conference::RemoteWindowShareView;
using core::conference::VideoWatchingManager;
using Share = DovanPublishSharingState_tag;

namespace {

LatestValueThrottle::Post postTo(const rxcpp::schedulers::worker& worker) {
  return [worker](std::function<void()> task) { worker.schedule(std::move(task)); };
}

}  // namespace

struct VideoSubscriber::Members {
  template <class... Arguments>
  using Signal = boost::signals2::signal<void(Arguments...)>;
  using View = boost::shared_ptr<IVideoView>;
  using ShareView = boost::shared_ptr<RemoteWindowShareView>;
  using Desktops = RemoteDesktopInfoStore::Map;

  Members(const rxcpp::observe_on_one_worker& eventLoop, const std::shared_ptr<Clock>& clock)
      : coordination(eventLoop),
        worker(eventLoop.pinned()),
        sender(eventLoop.create_worker()),
        watching(boost::make_shared<VideoWatchingManager>(worker, clock)),
        pointing(std::make_shared<RemotePointing>(
            requests, [watching = watching] { return watching->getFrontSharingVideoMediaParticipantId(); }, clock,
            postTo(sender))),
        cursor(requests, clock, postTo(sender)) {}

  void addRenderer(const View& view);
  void followPointableShare(const Desktops& desktops, const ShareView& previous, const ShareView& current);
  void setPointable(const char* which, const ShareView& view, const RemoteDesktopInfo* desktop);
  void notify(std::function<void(IClientEventSink&)> notice);
  /// Raises the signal on this thread, unless stopped: a stop may not have waited for the signalling's end.
  template <class Value>
  void raiseUnlessStopped(Signal<const Value&>& signal, const Value& value) const {
    const auto gate = lifecycle.run().gate;
    if (const auto pass = gate->enter()) signal(value);
  }

  struct Signals {
    Signal<const boost::shared_ptr<IVideoRenderer>&> rendererAdded;
    Signal<const std::string&> text;  // this one and the next are there for the application's interface only
    Signal<> plain;
    Signal<const std::string&, const KtSize_tag&> pointableShare;
    Signal<const std::string&> nonPointableShare;
    Signal<const DovanRcvOverlayCursor_tag&> cursorShown, cursorMoved;
    Signal<const std::string&> cursorHidden;
  };
  const std::shared_ptr<Signals> signals = std::make_shared<Signals>();  // a handler may outlive the subscriber

  const rxcpp::observe_on_one_worker coordination;
  const rxcpp::observe_on_one_worker worker;  // always the same one; the application is never called there
  const rxcpp::schedulers::worker sender;     // of what goes to the signalling, which may report to the application
  const std::shared_ptr<SharingRequestsHolder> requests = std::make_shared<SharingRequestsHolder>();
  const boost::shared_ptr<VideoWatchingManager> watching;
  const std::shared_ptr<RemotePointing> pointing;
  OverlayCursor cursor;

  std::atomic<bool> isInConference{false}, isLocalSharePointable{false};
  std::mutex desktopsMutex;  // the store takes one change at a time
  RemoteDesktopInfoStore desktops;
  std::mutex sinkMutex;
  boost::weak_ptr<IClientEventSink> sink;

  ManagerLifecycle lifecycle{"VideoSubscriber"};
  std::shared_ptr<ApplicationCallQueue> calls;  // of the run
  const rxcpp::subjects::behavior<ShareView> rxRemoteWindowShareView{nullptr};
  std::vector<boost::weak_ptr<VideoRenderer>> renderers;  // only used on the worker
};

VideoSubscriber::VideoSubscriber(const rxcpp::observe_on_one_worker& coordination, std::shared_ptr<Clock> clock)
    : m(std::make_unique<Members>(coordination, clock)) {}

VideoSubscriber::~VideoSubscriber() { const Trace trace("VideoSubscriber::~VideoSubscriber() :"); }

// ---- life

bool VideoSubscriber::start(boost::shared_ptr<Adapter> adapter,
                            boost::shared_ptr<ImageProcessingManager> imageProcessingManager) {
  return m->lifecycle.start([&](const ManagerLifecycle::Run& run) {
    using Self = VideoSubscriber;
    auto& watching = *m->watching;
    m->calls = std::make_shared<ApplicationCallQueue>(m->coordination);

    // Everything comes on the worker and is handed on to the application from there.
    const auto follow = [&](const auto& source, auto handle) {
      pipeline({nullptr, run}, source, weak_from_this(), [handle](Self& self, const auto& value) {
        if (self.m->isInConference) handle(*self.m, value);
      });
    };
    follow(watching.rxViewToRender(), [](Members& m, const Members::View& view) {
      if (view) m.addRenderer(view);
    });
    follow(watching.rxSharingViewToRender(), [](Members& m, const Members::View& view) {
      m.rxRemoteWindowShareView.on_next(boost::dynamic_pointer_cast<RemoteWindowShareView>(view));
    });
    follow(m->desktops.rxDesktops().combine_latest(m->worker, m->rxRemoteWindowShareView.get_observable().pairwise()),
           [](Members& m, const auto& value) {
             const auto& [desktops, views] = value;
             m.followPointableShare(desktops, std::get<0>(views), std::get<1>(views));
           });
    follow(watching.rxIsSelfSharing(), [](Members& m, bool isSelfSharing) {
      m.notify(isSelfSharing ? &IClientEventSink::onSharingActive : &IClientEventSink::onSharingInactive);
    });
    follow(watching.rxSharingStarted(), [](Members& m, const Share& share) {
      m.notify([=](IClientEventSink& sink) { sink.onPublishSharingStarted(share); });
    });
    follow(watching.rxSharingStopped(), [](Members& m, const Share& share) {
      m.notify([=](IClientEventSink& sink) { sink.onPublishSharingStopped(share); });
    });
    follow(watching.rxPublishList(), [](Members& m, const std::vector<Share>& shares) {
      m.sender.schedule([holder = m.requests, shares] {
        if (const auto requests = holder->get()) requests->getPublishListRequest(nullptr, shares);
      });
    });
    return watching.start({adapter, imageProcessingManager});
  });
}

void VideoSubscriber::unsubscribe() {
  m->lifecycle.unsubscribe([this] { m->watching->unsubscribe(); });
}

void VideoSubscriber::stop() {
  m->lifecycle.stop([this] {
    m->watching->stop();
    m->rxRemoteWindowShareView.on_next(nullptr);
    // Disposes the renderers here, since their views may end only after the last handler was called.
    m->calls->end([calls = m->calls, renderers = std::exchange(m->renderers, {})] {
      for (const auto& each : renderers) {
        if (const auto renderer = each.lock()) calls->callNow([&] { renderer->dispose(); });
      }
    });
  });
}

void VideoSubscriber::Members::addRenderer(const View& view) {
  const auto renderer = boost::make_shared<VideoRenderer>(view);
  std::erase_if(renderers, [](const auto& each) { return each.expired(); });
  renderers.push_back(renderer);
  calls->post([signals = signals, renderer] { signals->rendererAdded(renderer); });
  calls->post([renderer, calls = calls] { renderer->start(calls); });  // also after a handler that failed
}

void VideoSubscriber::Members::notify(std::function<void(IClientEventSink&)> notice) {
  boost::weak_ptr<IClientEventSink> present;
  {
    const std::lock_guard lock(sinkMutex);
    present = sink;
  }
  calls->post([present, notice = std::move(notice)] {
    if (const auto alive = present.lock()) notice(*alive);
  });
}

// ---- pointing at shared desktops

/// The share that has gone can't be pointed at any more; the one that is shown can while its desktop is announced.
void VideoSubscriber::Members::followPointableShare(const Desktops& announced, const ShareView& previous,
                                                    const ShareView& current) {
  setPointable("previousRemoteWindowShareView", previous, nullptr);
  const auto found = current ? announced.find(current->getParticipantFullId()) : announced.end();
  setPointable("currentRemoteWindowShareView", current, found == announced.end() ? nullptr : found->second.get());
}

void VideoSubscriber::Members::setPointable(const char* which, const ShareView& view,
                                            const RemoteDesktopInfo* desktop) {
  if (!view) {
    KT_LOG(logLevel::Debug, "%s is null", which);
    return;
  }
  const std::string sharer = view->getParticipantFullId();
  const bool isPointable = desktop != nullptr;
  const bool wasPointable = view->setPointable(isPointable);
  const bool isNew = isPointable != wasPointable;
  KT_LOG(logLevel::Debug, "%s is from \"%s\"", which, sharer.c_str());
  KT_LOG(logLevel::Debug, "%s %s a %s monitor", which, isNew ? "becomes" : "is already",
         isPointable ? "pointable" : "non-pointable");
  if (!isNew) return;
  if (desktop) {
    calls->post([signals = signals, sharer, size = KtSize_tag{desktop->width, desktop->height}] {
      signals->pointableShare(sharer, size);
    });
  } else {
    // Posted in order with the signals: when the application hears of the next share it may request rights on that one
    // at once, which must not be released here.
    calls->post([pointing = pointing, sharer] { pointing->release(nullptr, sharer); });
    calls->post([signals = signals, sharer] { signals->nonPointableShare(sharer); });
  }
}

void VideoSubscriber::requestRemotePointing(const boost::shared_ptr<IAsyncRequest>& request) {
  m->pointing->request(request);
}
void VideoSubscriber::releaseRemotePointing(const boost::shared_ptr<IAsyncRequest>& request) {
  m->pointing->release(request);
}
void VideoSubscriber::remotePointing(const boost::shared_ptr<IAsyncRequest>& request,
                                     const KtRemotePointing_tag& position) {
  m->pointing->point(request, position);
}
void VideoSubscriber::remotePointing(const KtRemotePointing_tag& position) { m->pointing->point(position); }

int VideoSubscriber::showOverlayCursor(const boost::shared_ptr<IAsyncRequest>& request,
                                       const KtCursorPosition_tag& position) {
  return m->cursor.show(request, position);
}
void VideoSubscriber::moveOverlayCursor(const boost::shared_ptr<IAsyncRequest>& request,
                                        const KtCursorPosition_tag& position) {
  m->cursor.move(request, position);
}
void VideoSubscriber::hideOverlayCursorRequest(const boost::shared_ptr<IAsyncRequest>& request) {
  m->cursor.hide(request);
}

// ---- what the client reports

void VideoSubscriber::setEventSink(const boost::weak_ptr<IClientEventSink>& sink) {
  const std::lock_guard lock(m->sinkMutex);
  m->sink = sink;
}

void VideoSubscriber::onJoinedConference(const boost::shared_ptr<ISharingRequests>& requests,
                                         const KtJoinedConferenceInfo_tag& info) {
  if (info.selfParticipant) m->watching->changeSelfParticipantId(info.selfParticipant->participantId);
  for (std::uint32_t i = 0; i < info.participantCount; ++i) m->watching->updateParticipantInfo(*info.participants[i]);
  m->requests->set(requests);
  m->isInConference = true;
  m->watching->changeIsInConference(true);
}

void VideoSubscriber::onLeftConference() {
  m->isInConference = false;
  m->watching->changeIsInConference(false);
  // The application isn't told that this share can't be pointed at any more, neither now nor in the next meeting.
  if (const auto share = m->rxRemoteWindowShareView.get_value()) share->setPointable(false);
  m->rxRemoteWindowShareView.on_next(nullptr);
  m->requests->set(nullptr);
  m->pointing->reset();
  m->cursor.reset();
}

void VideoSubscriber::resetRemoteDesktopInfos() {
  const std::lock_guard lock(m->desktopsMutex);
  for (const auto& [sharingURI, desktop] : m->desktops.all()) m->desktops.remove(sharingURI);
}

void VideoSubscriber::addParticipant(const KtParticipantInfo_tag& participant) {
  m->watching->updateParticipantInfo(participant);
}
void VideoSubscriber::removeParticipant(const KtParticipantInfo_tag& participant) {
  m->watching->removeParticipantInfo(participant);
  if (m->cursor.isShown(participant.participantId)) onHideOverlayCursor(participant.participantId);
}

void VideoSubscriber::repeatOverlayCursor() {
  // Posted: what is sent on the signalling's own thread may be overtaken by what the application sends after it.
  m->sender.schedule([weak = weak_from_this()] {
    if (const auto self = weak.lock()) self->m->cursor.repeat();
  });
}

void VideoSubscriber::onRemoteDesktopSharingStarted(const boost::shared_ptr<const RemoteDesktopInfo>& desktop) {
  const std::lock_guard lock(m->desktopsMutex);
  m->desktops.put(desktop);
}
void VideoSubscriber::onRemoteDesktopSharingStopped(const std::string& sharingURI) {
  const std::lock_guard lock(m->desktopsMutex);
  m->desktops.remove(sharingURI);
}

void VideoSubscriber::onSharingStarted(const Share& share) { m->watching->onSharingStarted(share); }
void VideoSubscriber::onSharingStopped(const Share& share) { m->watching->onSharingStopped(share.participantId); }
void VideoSubscriber::onCurrentPublishList(const std::vector<Share>& shares) {
  m->watching->onCurrentPublishList(shares);
}

void VideoSubscriber::onShowOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) {
  // Whoever shows one repeats that for those who join.
  const bool isNew = m->cursor.onShown(cursor.participantId);
  m->raiseUnlessStopped(isNew ? m->signals->cursorShown : m->signals->cursorMoved, cursor);
}
void VideoSubscriber::onMoveOverlayCursor(const DovanRcvOverlayCursor_tag& cursor) {
  if (m->cursor.isShown(cursor.participantId)) m->raiseUnlessStopped(m->signals->cursorMoved, cursor);
}
void VideoSubscriber::onHideOverlayCursor(const std::string& participantId) {
  m->cursor.onHidden(participantId);
  m->raiseUnlessStopped(m->signals->cursorHidden, participantId);
}

// ---- settings

void VideoSubscriber::setJoinConferenceExtention(bool isExtended) {
  m->watching->changeIsLocalMonitorViewEnabled(isExtended);
}
void VideoSubscriber::changeMaxRemoteCameraViewInputFrameResolution(std::uint32_t width, std::uint32_t height) {
  m->watching->changeMaxRemoteCameraViewInputFrameResolution(width, height);
}
void VideoSubscriber::enableLocalCameraRendering() { m->watching->changeIsLocalCameraRendered(true); }
void VideoSubscriber::disableLocalCameraRendering() { m->watching->changeIsLocalCameraRendered(false); }

rxcpp::observable<std::uint32_t> VideoSubscriber::getLocalCameraWatchObservable() const {
  return m->watching->rxLocalCameraViewCount();
}
rxcpp::observable<std::uint32_t> VideoSubscriber::getRemoteCameraWatchObservable() const {
  return m->watching->rxRemoteCameraViewCount();
}
rxcpp::observable<std::uint32_t> VideoSubscriber::getSharingWatchObservable() const {
  return m->watching->rxSharingViewCount();
}

void VideoSubscriber::setSelfDisplayName(const char* name) {
  if (name) m->watching->changeSelfDisplayName(name);
}

void VideoSubscriber::setLayoutArea(const KtLayoutRect_tag& area) {
  KT_LOG(logLevel::Info, "Layout Area : (%lf, %lf), %lf x %lf", area.x, area.y, area.width, area.height);
  m->watching->changeLayoutArea(area);
}

void VideoSubscriber::setMaxRemoteCameraViewCount(std::uint32_t count) {
  m->watching->changeMaxRemoteCameraViewCountLimit(count);
}
std::uint32_t VideoSubscriber::getMaxRemoteCameraViewCount() const {
  return m->watching->getMaxRemoteCameraViewCount();
}

void VideoSubscriber::setVideoFrameRateSettings(const std::array<VideoFrameRateSettings, 16>& settings) {
  m->watching->changeRemoteCameraFrameRateSettings(settings);
}

void VideoSubscriber::setSharingViewSize(std::uint32_t width, std::uint32_t height, std::uint32_t, std::uint32_t) {
  m->watching->changeSharingViewSize(width, height);
}

void VideoSubscriber::setLayoutPolicy(const boost::shared_ptr<videoLayout::LayoutPolicy>& policy) {
  if (policy) m->watching->changeLayout(boost::make_shared<videoLayout::Layout>(policy));
}

void VideoSubscriber::setOccupant(const boost::shared_ptr<IVideoRenderer>& renderer) {
  KT_LOG(logLevel::Info, "setOccupant : %s", renderer ? "not null" : "null");
  const auto own = boost::dynamic_pointer_cast<VideoRenderer>(renderer);
  if (renderer && !own) return;  // made by somebody else
  m->watching->changeOccupant(own ? own->getView() : nullptr);
}

void VideoSubscriber::setLocalSharePointable(bool isPointable) { m->isLocalSharePointable = isPointable; }
bool VideoSubscriber::isLocalSharePointable() const { return m->isLocalSharePointable; }
void VideoSubscriber::setShareStateCheckDisabled(bool isDisabled) {
  m->watching->changeIsPublishListCheckEnabled(!isDisabled);
}

// ---- signals

signals::Connection VideoSubscriber::connectRendererAddedSignal(
    const std::function<void(const boost::shared_ptr<IVideoRenderer>&)>& handler) {
  return m->signals->rendererAdded.connect(handler);
}
signals::Connection VideoSubscriber::connectStringSignal(const std::function<void(const std::string&)>& handler) {
  return m->signals->text.connect(handler);
}
signals::Connection VideoSubscriber::connectVoidSignal(const std::function<void()>& handler) {
  return m->signals->plain.connect(handler);
}
signals::Connection VideoSubscriber::connectPointableShareSignal(
    const std::function<void(const std::string&, const KtSize_tag&)>& handler) {
  return m->signals->pointableShare.connect(handler);
}
signals::Connection VideoSubscriber::connectNonPointableShareSignal(
    const std::function<void(const std::string&)>& handler) {
  return m->signals->nonPointableShare.connect(handler);
}
signals::Connection VideoSubscriber::connectShowOverlayCursorSignal(
    const std::function<void(const DovanRcvOverlayCursor_tag&)>& handler) {
  return m->signals->cursorShown.connect(handler);
}
signals::Connection VideoSubscriber::connectMoveOverlayCursorSignal(
    const std::function<void(const DovanRcvOverlayCursor_tag&)>& handler) {
  return m->signals->cursorMoved.connect(handler);
}
signals::Connection VideoSubscriber::connectHideOverlayCursorSignal(
    const std::function<void(const std::string&)>& handler) {
  return m->signals->cursorHidden.connect(handler);
}

}  // namespace ovra5
