#include "src/ktclientimpl/clientcore.h"

#include <boost/make_shared.hpp>

#include "src/adjust/ktclientadjuster.h"
#include "src/alarm/ktclientalarm.h"
#include "src/conference/conferenceclient.h"
#include "src/deviceconfigurationimpl/deviceconfigurationimpl.h"
#include "src/localsharingselector/localsharingselector.h"
#include "src/network/websocket.h"
#include "src/translation/frontdesk.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {

using core::network::utilities::WebsocketClient;
using std::chrono::steady_clock;

namespace {

constexpr std::chrono::seconds kFarewell{2};  // how long releasing a client in a meeting may block the caller

auto makeFrontDesk(const ClientCore& core, std::shared_ptr<translation::IMicrophones> microphones) {
  if (!microphones) microphones = translation::systemMicrophones(core.speaker.get_observable());
  const auto isThere = [](int result) {
    return result != signalling::NoConnection && result != signalling::WrongStatus;
  };
  const auto sendMessage = [to = core.signalling, isThere](const auto& message) {
    return isThere(to->transcribeMessageRequest(message));
  };
  const auto sendOperation = [to = core.signalling, isThere](const auto& stop) {
    return isThere(to->transcribeOperateRequest({}, stop));
  };
  const auto reportError = [to = core.sinks](const KtErrorInfo_tag& error) {
    to->translation.notify(&ITranslationEventSink::onTranslationError, error);
  };
  using FrontDesk = translation::VoiceTranslationFrontDesk;
  return std::make_unique<FrontDesk>(
      translation::TranslatorContext{core.clock, std::move(microphones), core.proxy, sendMessage},
      FrontDesk::Callbacks{sendOperation, reportError});
}

}  // namespace

ClientCore::ClientCore(std::shared_ptr<Clock> clock_, std::shared_ptr<translation::IMicrophones> microphones)
    : clock(std::move(clock_)),
      sinks(boost::make_shared<Sinks>()),
      proxy(boost::make_shared<http::ProxySetting>()),
      signalling(boost::make_shared<ConferenceClient>(
          [](bool logsInAtProxy) { return std::make_shared<WebsocketClient>(logsInAtProxy); }, clock)),
      views(boost::make_shared<VideoSubscriber>(coordination, clock)),
      devices(boost::make_shared<core::conference::KtDeviceConfigurationImpl>(coordination, sinks->callTracker)),
      sharingSelector(boost::make_shared<core::conference::LocalSharingSelector>(coordination, sinks->callTracker)),
      alarm(boost::make_shared<core::conference::alarm::KtClientAlarm>(coordination)),
      adjuster(boost::make_shared<core::conference::adjust::KtClientAdjuster>(coordination)),
      frontDesk(makeFrontDesk(*this, std::move(microphones))) {
  signalling->setChatEventSink(boost::weak_ptr<IChatEventSink>(sinks));

  // Refers to the sinks, not to the client, since the application may keep the subscriber longer than that.
  const auto relay = [this](auto event) {
    return [to = sinks, event](const auto&... arguments) { to->client.notify(event, arguments...); };
  };
  views->connectStringSignal(relay(&IClientEventSink::onVideoSubscriberTextSignal));
  views->connectVoidSignal(relay(&IClientEventSink::onVideoSubscriberSignal));
  views->connectPointableShareSignal(relay(&IClientEventSink::onRemoteWindowSharePointable));
  views->connectNonPointableShareSignal(relay(&IClientEventSink::onRemoteWindowShareNotPointable));
  views->connectShowOverlayCursorSignal(relay(&IClientEventSink::onOverlayCursorShown));
  views->connectMoveOverlayCursorSignal(relay(&IClientEventSink::onOverlayCursorMoved));
  views->connectHideOverlayCursorSignal(relay(&IClientEventSink::onOverlayCursorHidden));

  media.setJoinExtension(0);
}

ClientCore::~ClientCore() = default;

void ClientCore::post(Task task) {
  coordination.create_worker().schedule([weak = weak_from_this(), task = std::move(task)] {
    if (const auto self = weak.lock()) task(*self);
  });
}

Clock::TaskId ClientCore::after(std::chrono::milliseconds delay, Task task) {
  return clock->callAt(clock->now() + delay, [weak = weak_from_this(), task = std::move(task)] {
    if (const auto self = weak.lock()) self->post(task);
  });
}

void ClientCore::stopLogic() {
  KT_LOG(logLevel::Error, "KtClientImpl::stopLogic()");
  joining.leaveAndWait();
  // The application may release the client next, and would then miss `onLeavedConference`.
  if (!sinks->callTracker->isInside() && !session.waitUntilNotified(steady_clock::now() + ZarThread::kPatience))
    KT_LOG(logLevel::Warn, "The application is still being told of the meeting's end; going on without it");
  logic.stop();
  joining.onMediaStopped();
}

void ClientCore::retire() {
  KT_LOG(logLevel::Info, "KtClientImpl::~KtClientImpl() : Enter");
  sinks->clear();
  views->setEventSink({});
  devices->setDeviceEventSink({});
  sharingSelector->setShareEventSink({});
  frontDesk->shutDown();

  // Keeps this object alive until the meeting is closed. Cleared below, or in `Joining::completeEnding`.
  lingering.set(shared_from_this());
  if (session.isBusy()) joining.leave();
  if (!sinks->callTracker->isInside()) session.waitUntilOver(steady_clock::now() + kFarewell);
  logic.stop();
  joining.onMediaStopped();
  views->onLeftConference();  // they would keep the signalling alive otherwise
  if (!session.isBusy()) lingering.set({});
  KT_LOG(logLevel::Info, "KtClientImpl::~KtClientImpl() : Exit");
}

}  // namespace ovra5
