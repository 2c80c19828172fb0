#include "tests/storm/storm.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <future>
#include <iostream>
#include <set>
#include <thread>

#include <boost/enable_shared_from_this.hpp>
#include <boost/make_shared.hpp>

#include "base/tls/trust.h"
#include "ktlite/ktlite.h"
#include "tests/kit/files.h"
#include "tests/kit/wait.h"

namespace storm {
namespace {

using loopback::object;
using ovra5::IVideoRenderer;
using ovra5::IVideoSubscriber;
using ovra5::KtClient;

constexpr int kThreadsPerApplication = 2, kStepsPerThread = 400;
constexpr std::chrono::seconds kLongestRound{300}, kPatience{90};  // a router notices a lost client after 60 s

bool waitFor(const std::function<bool()>& condition) { return test::waitFor(condition, kPatience); }

std::string meetingIn(World& world, const char* room) {
  return world.service.meetings().with([&](loopback::State& state) { return state.rooms[room].meetingID; });
}

void adaSends(World& world, const char* event, const loopback::Json& data) {
  world.signalling.act(meetingIn(world, "room-1"), "ada", "ada", event, data);
}

/// A view as its application knows it.
struct View {
  boost::shared_ptr<IVideoRenderer> renderer;
  std::atomic<int> frames = 0, disposals = 0;
};

/// Counts and checks what it hears, and while `reactsAtRandom` reacts to it with random actions.
class Application : public IClientEventSink,
                    public IChatEventSink,
                    public IDeviceEventSink,
                    public IShareEventSink,
                    public IAudioEnergyEventSink,
                    public ITranslationEventSink,
                    public IAsyncRequest,
                    public boost::enable_shared_from_this<Application> {
 public:
  Application(World& world, unsigned seed) : world(world), nextSeed_(seed) {}

  void createClient();
  /// Empty once it has been let go.
  boost::shared_ptr<KtClient> client() const { return boost::atomic_load(&client_); }
  void letGo() { boost::atomic_store(&client_, {}); }
  void doSomething(Dice& dice);
  void join(const char* name, const boost::shared_ptr<KtPassword_tag>& password = {}) {
    const auto own = client();
    if (own && own->joinConference(name, password) == KT_SUCCESS) ++acceptedJoins;
  }
  /// Ends the random reactions, and waits for those that are running.
  bool stopReacting() {
    reactsAtRandom = false;
    return waitFor([this] { return reacting_ == 0; });
  }
  std::vector<std::shared_ptr<View>> views() const {
    const std::lock_guard lock(mutex_);
    return views_;
  }
  /// The views that haven't ended, each with what is wrong with it.
  std::multiset<std::string> shown() const {
    std::multiset<std::string> names;
    for (const auto& view : views()) {
      if (view->disposals > 0) continue;
      const auto& renderer = *view->renderer;
      names.insert(renderer.getDisplayName() + (renderer.isContent() ? "'s share" : "") +
                   (renderer.getRect().width > 0 ? "" : " without a place") + (view->frames > 0 ? "" : " and blank"));
    }
    return names;
  }

  World& world;
  std::atomic<bool> reactsAtRandom = false, isStopped = false;
  std::atomic<int> sessions = 0, acceptedJoins = 0, failedJoins = 0, meetingsBegun = 0, meetingsEnded = 0;
  int actionsPerExit = 1;  ///< the greater, the longer a meeting lasts

 private:
  /// For events that come only while the logic runs.
  void hear(const char* event, int reactsOneIn = 3) {
    EXPECT_FALSE(isStopped) << "heard after stopLogic: " << event;
    react(reactsOneIn);
  }
  /// Called directly for answers of the web API, which come without the logic, too.
  void react(int oneIn = 3) {
    thread_local int depth = 0;
    Dice dice(nextSeed_.fetch_add(1, std::memory_order_relaxed));
    ++reacting_;
    if (++depth <= 2 && reactsAtRandom && dice.oneIn(oneIn)) doSomething(dice);
    --depth;
    --reacting_;
    if (reactsAtRandom && dice.oneIn(30)) throw std::runtime_error("the application's own fault");
  }
  void count(std::atomic<int>& counter, const char* event) {
    ++counter;
    hear(event);
  }
  /// For a signal of any signature.
  auto handler(const char* event) {
    return [weak = weak_from_this(), event](const auto&...) {
      if (const auto self = weak.lock()) self->hear(event);
    };
  }
  void adopt(const boost::shared_ptr<IVideoRenderer>& renderer);

  void onBeginSessionSuccess(const KtSessionInfo_tag&, const KtLogoInfo&) override {
    ++sessions;
    react();
  }
  void onBeginSessionFailed(const KtErrorInfo_tag&) override { react(); }
  void onSendInviteMailResult(const KtErrorInfo_tag&, const char*, const char*) override { react(); }
  void onCountryCodesList(const std::vector<KtCountryCode_tag>&, std::int32_t) override { react(); }
  void onAsyncError(const KtErrorInfo_tag& error) override {
    if (error.category == KT_CATEGORY_LOOKUP) return react();
    hear("error");
  }
  void onJoinConferenceFailed(const KtErrorInfo_tag&) override { count(failedJoins, "not joined"); }
  void onJoinedConference(const KtJoinedConferenceInfo_tag&) override { count(meetingsBegun, "joined"); }
  void onLeavedConference(const KtErrorInfo_tag&) override {
    EXPECT_LT(meetingsEnded, meetingsBegun) << "left before it had joined";
    count(meetingsEnded, "left");
  }
  void onJoinToLobbySuccess() override { hear("in lobby"); }
  void onReconnectRunning() override { hear("reconnecting"); }
  void onReconnectConference(const KtJoinedConferenceInfo_tag&) override { hear("reconnected"); }
  void onParticipantJoined(const KtParticipantInfo_tag&) override { hear("came"); }
  void onParticipantLeft(const KtParticipantInfo_tag&) override { hear("went"); }
  void onParticipantStatusUpdated(const KtParticipantInfo_tag&) override { hear("participant's status"); }
  void onConferenceStatusUpdated(const KtConferenceStatus_tag&) override { hear("meeting's status"); }
  void onConferenceStatisticsNotice(const KtConferenceStatisticsNotice&) override { hear("statistics", 20); }
  void onAppStreamAlarm(KtAppStreamAlarm_teg) override { hear("alarm"); }
  void onSharingStateChanged(const KtSharingState_tag&) override { hear("sharing"); }
  void onPublishSharingStarted(const DovanPublishSharingState_tag&) override { hear("published"); }
  void onSharingInactive() override { hear("sharing inactive"); }
  void onRemoteWindowSharePointable(const std::string&, const KtSize_tag&) override { hear("pointable"); }
  void onRequestRemotePointing(boost::shared_ptr<IRemotePointer> pointer, const std::string&) override {
    pointer->setPositionHandler(handler("pointer moved"));
    pointer->setDisposeHandler(handler("pointer gone"));
    hear("pointer");
  }
  void onOverlayCursorShown(const DovanRcvOverlayCursor_tag&) override { hear("cursor"); }
  void onRemoteMuteOperation(const KtRemoteMuteOperation_tag&) override { hear("muted"); }
  void onChatMessageAdded(const KtChatLog_tag*) override { hear("chat"); }
  void onCameraListChanged() override { hear("cameras"); }
  void onCameraSelected(const std::string&) override { hear("camera"); }
  void onMicrophoneUnselected() override { hear("no microphone"); }
  void onLocalWindowShareListChanged() override { hear("windows"); }
  void onLocalMicrophoneAudioEnergy(const ovra5::core::conference::LocalMicrophoneAudioEnergy&, int) override {
    hear("energy");
  }
  void onTranslationError(const KtErrorInfo_tag&) override { react(1); }  // it runs without the logic
  void onAck(const std::string&) override { hear("ack"); }
  void onNack(const std::string&) override { hear("nack"); }

  boost::shared_ptr<KtClient> client_;
  std::atomic<unsigned> nextSeed_;
  std::atomic<int> reacting_ = 0;
  mutable std::mutex mutex_;
  std::vector<std::shared_ptr<View>> views_;
};

void Application::createClient() {
  const auto self = shared_from_this();
  client_ = KtClient::createInstance();
  client_->setClientEventSink(self);
  client_->setChatEventSink(self);
  client_->setDeviceEventSink(self);
  client_->setShareEventSink(self);
  client_->setAudioEnergyEventSink(self);
  client_->setTranslationEventSink(self);
  client_->getVideoSubscriber()->connectMoveOverlayCursorSignal(handler("cursor moved"));
  client_->getVideoSubscriber()->connectRendererAddedSignal([weak = weak_from_this()](const auto& renderer) {
    if (const auto alive = weak.lock()) alive->adopt(renderer);
  });
}

void Application::adopt(const boost::shared_ptr<IVideoRenderer>& renderer) {
  const auto view = std::make_shared<View>();
  view->renderer = renderer;
  renderer->connectRawFrameSignal([weak = weak_from_this(), &frames = view->frames](const VideoRawFrame_tag& frame) {
    const auto self = weak.lock();
    if (!self) return;
    ASSERT_GT(frame.dataSize, 0u);
    [[maybe_unused]] const volatile auto last = frame.pixels[frame.dataSize - 1];  // for the sanitizers
    ++frames;
    self->hear("frame");
  });
  renderer->connectDisposeSignal([weak = weak_from_this(), &disposals = view->disposals] {
    if (const auto self = weak.lock()) self->count(disposals, "disposed");
  });
  renderer->connectRectSignal(handler("rectangle"));
  renderer->connectMarkedSignal(handler("marked"));
  {
    const std::lock_guard lock(mutex_);
    views_.push_back(view);
  }
  hear("view");
}

// ---- what can happen

/// What an action has at hand.
struct Turn : Dice {
  Turn(unsigned seed, Application& application, KtClient& client)
      : Dice(seed), application(application), client(client) {}

  boost::shared_ptr<Application> sink() { return flag() ? application.shared_from_this() : nullptr; }
  boost::shared_ptr<IAsyncRequest> request() { return sink(); }
  KtDeviceType deviceType() { return static_cast<KtDeviceType>(below(5)); }
  std::string person() { return world.people[below(world.people.size())]; }
  /// The id of one of these, or of something that may be gone.
  template <class Thing>
  std::string idAmong(const std::vector<Thing>& things, std::string Thing::*id) {
    return text(things.empty() || oneIn(4) ? "1003" : things[below(things.size())].*id);
  }
  std::string deviceId(KtDeviceType type) {
    return idAmong(devices->getDeviceList(type), &KtDeviceConfiguration::DeviceList::value_type::first);
  }
  TranslationLanguage language() {
    const std::string code = of({"ja", "en", "fr", ""});
    return {"", code, text(code), flag()};
  }
  /// One of the latest, which may have ended.
  boost::shared_ptr<IVideoRenderer> renderer() {
    const auto all = application.views();
    const std::size_t age = below(8);
    return age < all.size() ? all.rbegin()[age]->renderer : nullptr;
  }

  Application& application;
  KtClient& client;
  World& world = application.world;
  const boost::shared_ptr<IVideoSubscriber> views = client.getVideoSubscriber();
  const boost::shared_ptr<KtDeviceConfiguration> devices = client.getDeviceConfiguration();
};
using Action = void (*)(Turn&);

const Action kWaysIn[] = {
    [](Turn& t) { t.client.startLogic(); },
    [](Turn& t) {
      t.views->setLayoutArea({0, 0, 320, 180});
      t.views->setSharingViewSize(320, 180);
    },
    [](Turn& t) {
      if (t.client.isBusy() && !t.oneIn(10)) return;
      const auto token = t.world.service.invite(t.oneIn(4) ? t.of({"room-2", "room-3"}) : "room-1");
      const auto url = t.world.service.meetingUrl();
      t.client.beginSession(t.oneIn(10) ? nullptr : url.c_str(), t.textOrNull(token.c_str()), "1.0");
    },
    [](Turn& t) {
      const auto password = boost::make_shared<KtPassword_tag>(KtPassword_tag{t.text("sesame"), 0, 0, {}});
      t.application.join(t.oneIn(10) ? nullptr : "me", t.flag() ? password : nullptr);
    },
};

const Action kWaysOut[] = {
    [](Turn& t) { t.client.leaveConferenceAsync(); },
    [](Turn& t) { t.client.leaveConferenceSync(); },
    [](Turn& t) { t.client.stopLogic(); },
};

const Action kCalls[] = {
    // devices
    [](Turn& t) { t.client.muteCamera(t.flag()); },
    [](Turn& t) { t.client.muteMicrophone(t.flag()); },
    [](Turn& t) { t.client.muteSpeaker(t.flag()); },
    [](Turn& t) { t.flag() ? t.client.disableCameraControl() : t.client.enableCameraControl(); },
    [](Turn& t) {
      const auto type = t.deviceType();
      t.devices->selectDevice(type, t.deviceId(type));
    },
    [](Turn& t) { t.devices->selectDefaultDevice(t.deviceType()); },
    [](Turn& t) { t.devices->unselectDevice(t.deviceType()); },
    [](Turn& t) { t.client.setMicrophoneVolume(t.deviceId(KT_DEVICE_MICROPHONE), t.number(100)); },
    [](Turn& t) { t.client.setMicrophoneVolume(t.number(65535)); },
    [](Turn& t) { t.client.setMicrophoneVoiceProcessing(t.deviceId(KT_DEVICE_MICROPHONE), t.flag(), t.number(3)); },
    [](Turn& t) {
      t.client.setVoiceProcessing({t.flag(), t.flag()});
    },
    [](Turn& t) { t.client.changeIsSelfMicrophoneAudioEnergyEnabled(t.flag()); },
    // sharing
    [](Turn& t) { t.client.shareAppWindow(t.idAmong(t.client.getWindowsAndDesktops()->windows, &KtWindowInfo::id)); },
    [](Turn& t) {
      t.client.shareSysDesktop(t.idAmong(t.client.getWindowsAndDesktops()->desktops, &KtDesktopInfo::id), t.flag());
    },
    [](Turn& t) { t.client.shareImageData(t.number(64), t.number(64)); },
    [](Turn& t) {
      const std::vector<std::uint32_t> pixels(16 * 16);
      t.client.putLegacyWhiteboardImage(t.oneIn(5) ? nullptr : pixels.data(), t.number(20), t.number(20), 4 * 16 * 16);
    },
    [](Turn& t) { t.client.stopSharing(); },
    [](Turn& t) { t.client.willStartSharingRequest(t.request(), SharingType(t.number(3)), t.flag()); },
    [](Turn& t) { t.client.willStopSharingRequest(t.request(), SharingType(t.number(3))); },
    // quality
    [](Turn& t) { t.client.setMaxParticipants(t.number(20)); },
    [](Turn& t) { t.client.setVideoPreferences(t.number(4)); },
    [](Turn& t) { t.flag() ? t.client.setSendMaxKBPS(t.number(4000)) : t.client.setRecvMaxKBPS(t.number(4000)); },
    [](Turn& t) { t.client.setSendBandWidth(t.number(3), t.number(8)); },
    [](Turn& t) { t.client.changeIsLocalCameraQualityCpuUsageAutomaticLimitterEnabled(t.flag()); },
    [](Turn& t) { t.client.changeMaxLocalCameraResolution(t.number(640), t.number(360)); },
    [](Turn& t) { t.client.changeMaxLocalCameraFrameRate(t.number(30)); },
    [](Turn& t) { t.client.changeMaxRemoteCameraViewInputFrameResolution(t.number(640), t.number(360)); },
    [](Turn& t) { t.flag() ? t.client.startStatisticsInfo(t.number(50)) : t.client.stopStatisticsInfo(); },
    // the meeting
    [](Turn& t) { t.client.sendMessage(t.textOrNull()); },
    [](Turn& t) { t.client.updateConferenceName(t.textOrNull()); },
    [](Turn& t) { t.client.lockConference(t.flag()); },
    [](Turn& t) { t.client.rejectParticipant(t.textOrNull("nobody")); },
    [](Turn& t) { t.flag() ? t.client.requestStartRecord(t.request()) : t.client.stopRecord(t.request()); },
    [](Turn& t) { t.client.dialoutRequest(t.request(), t.text("81"), t.text("03-1234")); },
    [](Turn& t) {
      t.client.startEnquete(t.request(), t.text(), {t.text(), t.text(), t.number(4)}, t.number(3), {{}});
    },
    [](Turn& t) {
      t.client.answerEnquete(t.request(), t.text(), {t.text("1"), t.text()});
    },
    [](Turn& t) { t.client.noticeAnswerEnquete(t.request(), t.text()); },
    [](Turn& t) {
      t.client.transcribeOperateRequest(t.request(), {t.number(3), {}, {t.text(), "", ""}});
    },
    [](Turn& t) {
      t.client.acceptJoinConference(t.request(), {t.text(), t.text(), t.number(3)});
    },
    [](Turn& t) {
      t.client.participantRemoteMuteRequest(t.request(), {t.number(3), t.flag(), {t.client.getSelfParticipantId()}});
    },
    [](Turn& t) {
      t.client.createQuickEnquete({t.text(), t.text(), t.number(4)}, t.number(3), {t.text()}, t.flag());
    },
    [](Turn& t) { t.client.sendInviteMail(t.textOrNull("bob@example.org")); },
    [](Turn& t) { t.client.getCountryCodesListRequest(t.text("en")); },
    [](Turn& t) { t.client.setTcpConnectionForced(t.flag()); },
    [](Turn& t) { t.client.setNoticeStatusRequest(t.flag()); },
    [](Turn& t) { t.client.setProxySetting("", t.number(9999), t.text(), t.text()); },
    [](Turn& t) { t.client.setClientEventSink(t.application.shared_from_this()); },
    [](Turn& t) { t.client.setChatEventSink(t.sink()); },
    [](Turn& t) { t.client.setDeviceEventSink(t.sink()); },
    [](Turn& t) {
      for (const auto list = t.client.getParticipantList(); const auto& each : *list)
        t.client.getTargetParticipantData(each->participantID);
      if (const auto status = t.client.getConferenceStatus()) t.client.setDevice(status->conferenceName);
      if (const auto self = t.client.getSelfParticipant()) t.client.setOsName(self->displayName);
    },
    // views
    [](Turn& t) { t.client.setSelfDisplayName(t.textOrNull()); },
    [](Turn& t) { t.client.setSelfViewRenderingRawFrame(t.number(3)); },
    [](Turn& t) { t.client.setJoinConferenceExtention(t.flag() ? 0 : t.number(3)); },
    [](Turn& t) {
      t.views->setLayoutArea({t.real(10), t.real(10), t.real(640), t.real(360)});
    },
    [](Turn& t) {
      t.views->setLayoutPolicy(t.of({IVideoSubscriber::ACTIVE_SPEAKER_LAYOUT_POLICY,
                                     IVideoSubscriber::FLAT_LAYOUT_POLICY,
                                     IVideoSubscriber::Mobile_FULL_FLAT_LAYOUT_POLICY,
                                     {}}));
    },
    [](Turn& t) { t.views->setMaxRemoteCameraViewCount(t.number(20)); },
    [](Turn& t) {
      std::array<ovra5::VideoFrameRateSettings, 16> rates;
      for (auto& each : rates) each.frameRate = t.number(30);
      t.views->setVideoFrameRateSettings(rates);
    },
    [](Turn& t) { t.views->setSharingViewSize(t.number(640), t.number(360)); },
    [](Turn& t) { t.views->setShareStateCheckDisabled(t.flag()); },
    [](Turn& t) { t.views->setOccupant(t.flag() ? t.renderer() : nullptr); },
    [](Turn& t) {
      if (const auto renderer = t.renderer()) renderer->setRendered(t.flag());
    },
    [](Turn& t) {
      if (const auto renderer = t.renderer()) renderer->postRequest(t.flag());
    },
    [](Turn& t) {
      t.flag() ? t.views->requestRemotePointing(t.request()) : t.views->releaseRemotePointing(t.request());
    },
    [](Turn& t) {
      t.views->remotePointing(t.request(), {{t.number(99), t.number(99)}, {t.number(99), t.number(99)}});
    },
    [](Turn& t) {
      t.views->showOverlayCursor(t.request(), {t.real(99), t.real(99)});
    },
    [](Turn& t) {
      t.views->moveOverlayCursor(t.request(), {t.real(99), t.real(99)});
    },
    [](Turn& t) { t.views->hideOverlayCursorRequest(t.request()); },
};

const Action kTranslationCalls[] = {
    [](Turn& t) { t.client.startTranslation(t.language(), t.language(), t.text(), t.text(), t.oneIn(3)); },
    [](Turn& t) { t.client.stopTranslation(t.number(2)); },
    [](Turn& t) { t.client.changeTranslationMicrophone(t.text(), t.text()); },
    [](Turn& t) { t.client.muteTranslationMicrophone(t.flag()); },
    [](Turn& t) { t.client.setTranslationEventSink(t.sink()); },
};

const Action kWorldChanges[] = {
    [](Turn& t) { t.world.arrive(t.person()); },
    [](Turn& t) { t.world.depart(t.person()); },
    [](Turn& t) {
      const auto person = t.person();
      t.world.arrive(person);
      t.world.perform(person, !t.oneIn(3), t.oneIn(3));
    },
    [](Turn& t) {
      t.world.arrive("ada");
      adaSends(t.world, t.of({"ShowOverlayCursor", "MoveOverlayCursor", "HideOverlayCursor"}),
               object({{"x", 1}, {"y", 2}}));
    },
    [](Turn& t) {
      t.world.signalling.tell(t.client.getSelfParticipantId(),
                              R"({"event":"RequestRemotePointing","from":"ada","data":{"display_name":"ada"}})");
    },
    [](Turn& t) { t.world.changeDevices(t); },
    [](Turn& t) { t.world.changeDevices(t); },
    [](Turn& t) {
      const auto meeting = meetingIn(t.world, "room-3");
      if (meeting.empty()) return;
      const auto decision =
          object({{"display_name", "me"}, {"token", t.client.getSessionToken()}, {"result", "allow"}});
      t.world.signalling.act(meeting, "host", "Host", "AcceptJoinParticipant", decision);
    },
};

const Action kFailures[] = {
    [](Turn& t) { t.world.speech.cut(); },
    [](Turn& t) { t.world.service.meetings().with([](loopback::State& state) { state.speech.speechTokens.clear(); }); },
    [](Turn& t) { t.world.signalling.cut(t.client.getSelfParticipantId()); },
    [](Turn& t) { t.world.signalling.dismiss(t.client.getSelfParticipantId(), "408"); },
    [](Turn& t) { t.world.troubleMedia(t); },
};

template <std::size_t size>
void doOneOf(const Action (&actions)[size], Dice& dice, Application& application) {
  const auto client = application.client();
  if (!client) return;
  Turn turn(dice.roll(), application, *client);
  const int row = dice.below(size);
  EXPECT_NO_THROW(actions[row](turn)) << "row " << row << " of " << size;
}

void Application::doSomething(Dice& dice) {
  if (dice.oneIn(actionsPerExit)) return doOneOf(kWaysOut, dice, *this);
  if (dice.oneIn(3)) return doOneOf(kWaysIn, dice, *this);
  if (dice.oneIn(4)) return doOneOf(kTranslationCalls, dice, *this);
  doOneOf(kCalls, dice, *this);
}

// ---- one round

class Storm {
 public:
  Storm(World& world, unsigned seed) : dice_(seed), world_(world) {
    for (auto& application : applications_) {
      application = boost::make_shared<Application>(world_, dice_.roll());
      application->actionsPerExit = dice_.of({6, 40, 200});
      application->createClient();
    }
  }

  void run() {
    auto& [first, second] = applications_;
    // On a slow machine few joins complete during the storm, so half of the rounds begin with a running meeting.
    if (dice_.flag()) {
      resetMeeting();
      joinPlainly(*applications_[dice_.below(2)]);
    }
    std::jthread worldChanges([this, seed = dice_.roll()](std::stop_token end) { changeTheWorld(Dice(seed), end); });
    actAtRandom();
    std::cout << first->acceptedJoins + second->acceptedJoins << " joins, "
              << first->meetingsBegun + second->meetingsBegun << " meetings" << std::endl;
    for (const auto& application : applications_) ASSERT_TRUE(application->stopReacting());
    // The first is always stopped while the world still changes; the second may go on to the next meeting without a
    // stop.
    stop(*first);
    if (second->client() && dice_.flag()) stop(*second);
    worldChanges = {};
    if (second->client()) leave(*second);
    EXPECT_TRUE(waitFor([&] { return !world_.hasConnections(); }));

    resetMeeting();
    for (const auto& application : applications_) {
      if (!application->client()) continue;
      joinPlainly(*application);
      stop(*application);
      leave(*application);
    }
    EXPECT_TRUE(waitFor([&] { return !world_.hasConnectors(); }));
  }

 private:
  void changeTheWorld(Dice dice, const std::stop_token& end) {
    while (!end.stop_requested()) {
      auto& application = *applications_[dice.below(2)];
      if (dice.oneIn(application.actionsPerExit)) doOneOf(kFailures, dice, application);
      doOneOf(kWorldChanges, dice, application);
      std::this_thread::sleep_for(dice.below(8) * world_.pace);
    }
  }

  void actAtRandom() {
    std::vector<std::jthread> threads;
    for (const auto& application : applications_) {
      application->reactsAtRandom = true;
      for (int i = 0; i < kThreadsPerApplication; ++i) {
        // After that, whichever thread or handler is using the client has the last reference.
        const int letsGoAt = application == applications_[1] ? dice_.below(8 * kStepsPerThread) : -1;
        threads.emplace_back([=, dice = Dice(dice_.roll())]() mutable {
          for (int step = 0; step < kStepsPerThread; ++step) {
            if (step == letsGoAt) application->letGo();
            application->doSomething(dice);
            if (dice.oneIn(3)) std::this_thread::sleep_for(dice.below(5) * application->world.pace);
          }
        });
      }
    }
  }

  /// Calls `stopLogic` on two threads at once. Its promises must hold as soon as either call has returned.
  static void stop(Application& application) {
    const auto stopLogic = [&] {
      application.client()->stopLogic();
      application.isStopped = true;
      for (const auto& view : application.views()) EXPECT_EQ(view->disposals, 1);
    };
    const std::jthread other(stopLogic);
    stopLogic();
  }

  static void leave(Application& application) {
    application.client()->leaveConferenceSync();
    EXPECT_FALSE(application.client()->isBusy());
    waitFor([&] { return application.acceptedJoins == application.failedJoins + application.meetingsEnded; });
    EXPECT_EQ(application.acceptedJoins, application.failedJoins + application.meetingsEnded);
    EXPECT_EQ(application.meetingsBegun, application.meetingsEnded);
    waitFor([&] { return application.shown().empty(); });
    for (const auto& view : application.views()) EXPECT_EQ(view->disposals, 1);
  }

  /// Afterwards only Ada, who shares, and Bob are in the meeting.
  void resetMeeting() {
    for (const auto& person : world_.people) world_.depart(person);
    adaSends(world_, "LockConference", "false");
    world_.arrive("ada");
    world_.arrive("bob");
    world_.perform("ada", true, true);
    camera_ = world_.plugInCamera();
  }

  void joinPlainly(Application& application) {
    auto& client = *application.client();
    auto& views = *client.getVideoSubscriber();
    application.isStopped = false;
    client.startLogic();
    client.changeIsLocalCameraQualityCpuUsageAutomaticLimitterEnabled(false);
    client.changeMaxLocalCameraResolution(320, 180);
    client.changeMaxLocalCameraFrameRate(15);
    client.changeMaxRemoteCameraViewInputFrameResolution(320, 180);
    client.setJoinConferenceExtention(0);
    client.setSelfViewRenderingRawFrame(0);
    client.setMaxParticipants(16);
    client.setRecvMaxKBPS(10240);
    client.stopSharing();
    views.setLayoutPolicy(IVideoSubscriber::FLAT_LAYOUT_POLICY);
    views.setLayoutArea({0, 0, 320, 180});
    views.setSharingViewSize(320, 180);
    views.setShareStateCheckDisabled(true);
    std::array<ovra5::VideoFrameRateSettings, 16> rates;
    rates.fill({15, 15});
    views.setVideoFrameRateSettings(rates);
    EXPECT_TRUE(waitFor([&] { return client.getDeviceConfiguration()->selectDevice(KT_DEVICE_CAMERA, camera_); }));

    const int sessions = application.sessions, meetings = application.meetingsBegun;
    ASSERT_EQ(client.beginSession(world_.service.meetingUrl().c_str(), world_.service.invite("room-1").c_str(), "1.0"),
              KT_SUCCESS);
    ASSERT_TRUE(waitFor([&] { return application.sessions > sessions; }));
    application.join("me");
    ASSERT_TRUE(waitFor([&] { return application.meetingsBegun > meetings; }));
    client.enableCameraControl();
    client.muteCamera(false);
    const std::multiset<std::string> everybody = {"me", "ada", "ada's share", "bob"};
    waitFor([&] { return application.shown() == everybody; });
    EXPECT_EQ(application.shown(), everybody);
  }

  Dice dice_;
  World& world_;
  std::string camera_;
  std::array<boost::shared_ptr<Application>, 2> applications_;
};

unsigned setting(const char* name, unsigned otherwise) {
  const char* const text = std::getenv(name);
  return text ? std::stoul(text) : otherwise;
}

}  // namespace

World::World(loopback::Service& service, loopback::Signalling& signalling, std::vector<std::string> people,
             std::chrono::milliseconds pace)
    : service(service), signalling(signalling), people(std::move(people)), pace(pace) {
  ovra5::tls::trustAlso(service.authorityFile());
}

void run(unsigned usualRounds, const std::function<std::unique_ptr<World>()>& makeWorld) {
  const test::ScratchFolder scratch;
  const char* const log = std::getenv("STORM_LOG");
  KtClient::initialize(log ? log : scratch.path().c_str(), log ? KT_LOG_DEBUG : KT_LOG_FATAL, "none", 1, 1u << 26, 1,
                       KT_PLATFORM_DEFAULT);
  const unsigned first = setting("STORM_SEED", 1), rounds = setting("STORM_ROUNDS", usualRounds);
  for (unsigned seed = first; seed < first + rounds && !testing::Test::HasFailure(); ++seed) {
    std::cout << "STORM_SEED=" << seed << std::endl;  // beforehand, since a crash says nothing afterwards
    auto round = std::async(std::launch::async, [&] {
      const auto world = makeWorld();
      for (const auto& person : world->people) world->arrive(person);
      Storm(*world, seed).run();
    });
    if (round.wait_for(kLongestRound) == std::future_status::timeout) {
      ADD_FAILURE() << "it hangs";
      std::abort();
    }
    round.get();
  }
  KtClient::finalize();
}

}  // namespace storm
