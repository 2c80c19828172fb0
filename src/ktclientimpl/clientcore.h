// Everything a client consists of. The parts refer to each other through it; what happens later (timers, replies,
// events of the conferencing stack) refers to it weakly.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>

#include <boost/shared_ptr.hpp>

#include "base/http/proxy.h"
#include "base/rxcpp/rx.hpp"
#include "base/timer/clock.h"
#include "src/ktclientimpl/endtimenotices.h"
#include "src/ktclientimpl/joining.h"
#include "src/ktclientimpl/logic.h"
#include "src/ktclientimpl/mediasettings.h"
#include "src/ktclientimpl/meetingrequests.h"
#include "src/ktclientimpl/notices.h"
#include "src/ktclientimpl/qualitysettings.h"
#include "src/ktclientimpl/sessionstate.h"
#include "src/ktclientimpl/sessionvalues.h"
#include "src/ktclientimpl/sharingcontrols.h"
#include "src/ktclientimpl/sinks.h"

class ZarAudioPlaybackDevice;

namespace ovra5 {

class ConferenceClient;
class VideoSubscriber;
namespace core::conference {
class KtDeviceConfigurationImpl;
class LocalSharingSelector;
namespace adjust {
class KtClientAdjuster;
}
namespace alarm {
class KtClientAlarm;
}
}  // namespace core::conference
namespace translation {
class IMicrophones;
class VoiceTranslationFrontDesk;
}  // namespace translation

struct ClientCore : std::enable_shared_from_this<ClientCore> {
  using Task = std::function<void(ClientCore&)>;

  ClientCore(std::shared_ptr<Clock> clock, std::shared_ptr<translation::IMicrophones> microphones);
  ~ClientCore();

  /// Runs the task on a thread of the event loop, on which it may take its time, if the client is still there.
  void post(Task task);
  /// The same when the time has come.
  Clock::TaskId after(std::chrono::milliseconds delay, Task task);

  /// Leaves, and stops the logic when the meeting is closed.
  void stopLogic();
  /// The application has released the client: leaves, stops, and reports nothing more.
  void retire();

  const std::shared_ptr<Clock> clock;
  const rxcpp::observe_on_one_worker coordination = rxcpp::observe_on_event_loop();
  const boost::shared_ptr<Sinks> sinks;
  const boost::shared_ptr<http::ProxySetting> proxy;
  /// Keeps a client that was released in a meeting alive until the signalling is closed.
  Guarded<std::shared_ptr<ClientCore>> lingering;
  std::atomic<bool> isTcpForced = true;  ///< the media may use nothing else
  SessionTracker session;
  SessionValues values;
  const rxcpp::subjects::behavior<std::weak_ptr<ZarAudioPlaybackDevice>> speaker{{}};  ///< plays the others' voices

  const boost::shared_ptr<ConferenceClient> signalling;
  const boost::shared_ptr<VideoSubscriber> views;
  const boost::shared_ptr<core::conference::KtDeviceConfigurationImpl> devices;
  const boost::shared_ptr<core::conference::LocalSharingSelector> sharingSelector;
  const boost::shared_ptr<core::conference::alarm::KtClientAlarm> alarm;
  const boost::shared_ptr<core::conference::adjust::KtClientAdjuster> adjuster;
  const std::unique_ptr<translation::VoiceTranslationFrontDesk> frontDesk;

  Notices notices{*this};
  MediaSettings media{*this};
  QualitySettings quality{*this};
  SharingControls sharing{*this};
  MeetingRequests requests{*this};
  EndTimeNotices endTime{*this};
  Joining joining{*this};
  Logic logic{*this};
};

}  // namespace ovra5
