// What an application may do to its client: anything, at any time, from anywhere.
#include <cstdlib>
#include <filesystem>
#include <new>

#include "base/http/client.h"
#include "base/rxcpp/rx.hpp"
#include "tests/src/ktclientimpl/fixture.h"

namespace {
// Raised by each successful allocation and lowered by each release, from whatever thread, hence
// atomic. Under the sanitizers the operators below are left out and it stays 0.
std::atomic<long> allocations = 0;  // that live; the sanitizers need these operators themselves
}
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int kMeetings = 10;
#else
constexpr int kMeetings = 50;
// The array forms of the standard library call this one, so they are counted as well.
void* operator new(std::size_t size) {
  void* const memory = std::malloc(size);
  if (!memory) throw std::bad_alloc();
  ++allocations;
  return memory;
}
void operator delete(void* memory) noexcept {
  // Deleting null is allowed and was never counted, so it must not lower the number.
  if (memory) --allocations;
  std::free(memory);
}
// The compiler may choose the sized form; passing it on keeps the count balanced.
void operator delete(void* memory, std::size_t) noexcept { operator delete(memory); }
#endif

namespace {

using ovra5::KtClient;
using test::ClientTest;
using test::waitFor;
using Client = boost::shared_ptr<KtClient>;

/// An application whose every function tells its name first.
struct AllSinks : test::Application,
                  IChatEventSink,
                  IDeviceEventSink,
                  IShareEventSink,
                  IAudioEnergyEventSink,
                  IAsyncRequest {
  using Sample = ovra5::core::conference::LocalMicrophoneAudioEnergy;

  void onAppStreamAlarm(KtAppStreamAlarm_teg) override { hear("alarm"); }
  void onAsyncError(const KtErrorInfo_tag& error) override { hear("error" + text(error)); }
  void onSharingStateChanged(const KtSharingState_tag&) override { hear("sharing"); }
  void onPublishSharingStarted(const DovanPublishSharingState_tag&) override { hear("published"); }
  void onParticipantJoined(const KtParticipantInfo_tag&) override { hear("participant"); }
  void onConferenceStatisticsNotice(const KtConferenceStatisticsNotice&) override { hear("statistics"); }
  void onCountryCodesList(const std::vector<KtCountryCode_tag>&, std::int32_t) override { hear("countries"); }
  void onChatMessageAdded(const KtChatLog_tag*) override { hear("chat"); }
  void onCameraListChanged() override { hear("cameras"); }
  void onLocalMonitorListChanged() override { hear("monitors"); }
  void onLocalMicrophoneAudioEnergy(const Sample&, int) override { hear("energy"); }
  void onAck(const std::string&) override { hear("ack"); }
  // Left silent, so an occasion that waits for "ack" can't be met by a refusal.
  void onNack(const std::string&) override {}

  // Views arrive on the client's threads, so the list shares the mutex of the events. Holding them
  // here keeps a view alive after its client is gone.
  void keep(const boost::shared_ptr<ovra5::IVideoRenderer>& view) {
    const std::lock_guard lock(mutex);
    views.push_back(view);
  }
  std::vector<boost::shared_ptr<ovra5::IVideoRenderer>> views;
};

class ApplicationTest : public ClientTest {
 protected:
  // The slots own a share of the sinks, so an event that comes late still finds them alive.
  void connect(KtClient& to) {
    to.setClientEventSink(sinks);
    to.setChatEventSink(sinks);
    to.setDeviceEventSink(sinks);
    to.setShareEventSink(sinks);
    to.setAudioEnergyEventSink(sinks);
    to.getPermissionProperties()->sharing.connect([sink = sinks](const auto&) { sink->hear("permissions"); });
    to.getVideoSubscriber()->connectHideOverlayCursorSignal([sink = sinks](const auto&) { sink->hear("cursor"); });
    to.getVideoSubscriber()->connectRendererAddedSignal([sink = sinks](const auto& view) {
      // A strong reference here would close a circle: the sinks keep the view, and the view's
      // signal would keep the sinks. Neither would then ever be freed.
      view->connectRawFrameSignal([weak = boost::weak_ptr<AllSinks>(sink)](const VideoRawFrame_tag&) {
        if (const auto alive = weak.lock()) alive->hear("frame");
      });
      sink->keep(view);
      sink->hear("view");
    });
  }

  /// How far a client has come.
  enum Stage { Made, Started, Ready, Joined };
  // Takes a client through all the steps up to the stage, waiting for the event that ends a step
  // before it takes the next. A failed ASSERT leaves just this function, so a caller that must not
  // go on has to check for it.
  void bring(KtClient& own, Stage stage, const char* room = "room-1") {
    if (stage < Started) return;
    ASSERT_EQ(own.startLogic(), KT_SUCCESS);
    if (stage < Ready) return;
    ASSERT_EQ(own.beginSession(service.meetingUrl().c_str(), service.invite(room).c_str(), "1.0"), KT_SUCCESS);
    ASSERT_TRUE(sinks->waitFor("ready"));
    if (stage < Joined) return;
    ASSERT_EQ(own.joinConference("Ada", {}), KT_SUCCESS);
    ASSERT_TRUE(sinks->waitFor("joined"));
  }

  // What the test's thread and a handler share during one round. It is held by shared_ptr because
  // a handler may still use it after the round has ended.
  struct HandlerCall {
    std::atomic<bool> isOn = false;
    std::promise<Client> handOver;  // the last reference
    std::promise<void> done;
  };

  // Taken when the fixture is made, on the thread that runs the tests; handlers compare with it to
  // learn whether they were called from inside the test's own call.
  const std::thread::id main = std::this_thread::get_id();
  const boost::shared_ptr<AllSinks> sinks = boost::make_shared<AllSinks>();
};

TEST_F(ApplicationTest, MayDoAnythingFromInsideItsSinks) {
  // Numbers the devices and the participants alike, for example "device-1" and then "bob-2", so a
  // repeated occasion brings something new and not a known id.
  int plugged = 0;
  const auto plugIn = [&](simulation::DeviceKind kind) {
    return [&, kind](KtClient&) { conference.plugIn(kind, "device-" + std::to_string(++plugged), "Another"); };
  };
  const auto begin = [&](std::string token) {
    // The token is copied into the inner function, which is called long after `begin` has
    // returned; the fixture may be captured by reference.
    return [&, token](KtClient& own) { own.beginSession(service.meetingUrl().c_str(), token.c_str(), "1.0"); };
  };
  const auto join = [](KtClient& own) { own.joinConference("Ada", {}); };
  const auto layOut = [](KtClient& own) { own.getVideoSubscriber()->setLayoutArea({0, 0, 640, 360}); };
  const auto bobDoes = [&](const char* event, loopback::Json data) {
    return [&, event, data](KtClient& own) {
      signalling.act(own.getConferenceId(), "bob-" + std::to_string(++plugged), "Bob", event, data);
    };
  };
  const auto tell = [&](std::string message) {
    return [&, message](KtClient& own) { signalling.tell(own.getSelfParticipantId(), message); };
  };

  // An event of every sink and signal, and of every kind of thread that delivers events; in a meeting where possible.
  const struct {
    // Matched as a beginning, like in heard(). It also names the round in the trace, and the stage
    // says how far the client is brought before `provoke` is called.
    const char* event;
    Stage stage;
    std::function<void(KtClient&)> provoke;
    const char* room = "room-1";
  } occasions[] = {
      {"alarm", Made, [](KtClient& own) { own.startLogic(); }},
      {"ready", Started, begin(service.invite("room-1"))},
      {"permissions", Started, begin(service.invite("room-1"))},
      {"no session", Started, begin("unknown")},
      {"joined", Ready, join},
      {"in lobby", Ready, join, "room-3"},
      {"not joined", Ready, join, "room-2"},
      {"left", Joined, [](KtClient& own) { own.leaveConferenceAsync(); }},
      {"reconnecting", Joined, [&](KtClient& own) { signalling.cut(own.getSelfParticipantId()); }},
      {"over time", Joined,
       tell(R"({"event":"ConferenceStatusUpdate","data":{"conferenceEndTime":"1","remainTime":"-300"}})")},
      {"participant", Joined,
       bobDoes("JoinConference", loopback::object({{"participantStatus", loopback::object({})}}))},
      {"published", Joined, [](KtClient& own) { own.willStartSharingRequest({}, SharingType::Desktop, false); }},
      {"sharing", Joined, [](KtClient& own) { own.shareAppWindow("1001"); }},
      {"error 11000/3/1120100", Joined,
       [&](KtClient& own) {
         // Work still queued from joining could otherwise run into the refusal that is meant for
         // muteCamera().
         ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
         conference.refuse("VirezIzidiziraSetCameraPrivacy");
         own.muteCamera(true);
       }},
      {"energy", Joined, [](KtClient& own) { own.changeIsSelfMicrophoneAudioEnergyEnabled(true); }},
      {"statistics", Joined, [](KtClient& own) { own.startStatisticsInfo(); }},
      {"countries", Joined, [](KtClient& own) { own.getCountryCodesListRequest("en"); }},
      {"chat", Joined, [](KtClient& own) { own.sendMessage("hello"); }},
      {"ack", Joined, [&](KtClient& own) { own.requestStartRecord(sinks); }},
      {"ack", Joined,
       [&](KtClient& own) {  // the views learn of the meeting after the application
         // Asks again until the call returns 0, since an early request may find the views without
         // a meeting.
         waitFor([&] { return own.getVideoSubscriber()->showOverlayCursor(sinks, {0.5, 0.5}) == 0; });
       }},
      {"cursor", Joined, tell(R"({"event":"HideOverlayCursor","from":"bob","data":{}})")},
      {"cameras", Joined, plugIn(simulation::DeviceKind::Camera)},
      {"monitors", Joined, plugIn(simulation::DeviceKind::Monitor)},
      {"view", Joined, layOut},
      {"frame", Joined, layOut},
  };
  const struct {
    const char* name;
    // Receives the last reference itself, so an action can end the client by resetting it.
    std::function<void(Client&)> act;
  } actions[] = {
      {"uses it and leaves",
       [&](Client& own) {
         own->muteMicrophone(true);
         own->setSendMaxKBPS(512);
         own->sendMessage("from inside");
         own->getParticipantList();
         own->getDeviceConfiguration()->getDeviceList(KT_DEVICE_CAMERA);
         own->getWindowsAndDesktops();
         own->getVideoSubscriber()->setLayoutArea({0, 0, 320, 180});
         own->stopStatisticsInfo();
         own->setChatEventSink(sinks);
         own->leaveConferenceSync();
       }},
      {"stops", [](Client& own) { own->stopLogic(); }},
      {"lets go", [](Client& own) { own.reset(); }},
  };
  // Every occasion meets every action with a client of its own, so one round can't spoil the next.
  for (const auto& occasion : occasions) {
    for (const auto& action : actions) {
      SCOPED_TRACE(std::string(action.name) + " when it hears of " + occasion.event);
      sinks->clear();
      auto own = KtClient::createInstance();
      connect(*own);
      ASSERT_NO_FATAL_FAILURE(bring(*own, occasion.stage, occasion.room));

      const auto handlerCall = std::make_shared<HandlerCall>();
      sinks->reactWith([=, this, &own](const std::string& heard) {
        // Events go on coming while the action runs, some of them caused by it. exchange() lets
        // the first matching one through and turns the others away.
        if (!heard.starts_with(occasion.event) || handlerCall->isOn.exchange(true)) return;
        // Some events come on the main thread, from inside the application's own call.
        auto last = std::this_thread::get_id() == main ? std::move(own) : handlerCall->handOver.get_future().get();
        action.act(last);
        // The client is destroyed here, inside its own callback, before the test is told that the
        // handler is done.
        last.reset();
        handlerCall->done.set_value();
      });
      // Returns before the client is handed over to another thread, so the client isn't destroyed
      // during this call.
      occasion.provoke(*own);
      waitFor([&] { return handlerCall->isOn.load(); });
      // Sets the flag in any case: if the event hasn't come by now, a late one turns back before
      // it touches `own`, which is gone once the assertion has left the test.
      ASSERT_TRUE(handlerCall->isOn.exchange(true)) << "it never came";
      // A handler on another thread is waiting for this. If the event came on the main thread, the
      // handler has already moved the client out, and the empty pointer set here is read by
      // nobody.
      handlerCall->handOver.set_value(std::move(own));
      ASSERT_EQ(handlerCall->done.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
      // The next round counts connectors as well, so this client's must be gone first.
      ASSERT_TRUE(waitFor([&] { return conference.connectors() == 0; }));
      sinks->reactWith(nullptr);
    }
  }
}

TEST_F(ApplicationTest, AStartThatFailsOrIsStoppedLeavesNothingRunning) {
  connect(*client);
  conference.refuse("VirezIzidiziraConstruct");
  EXPECT_EQ(client->startLogic(), KT_FAILED);
  // Stopping after a failed start is allowed and succeeds.
  EXPECT_EQ(client->stopLogic(), KT_SUCCESS);
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());

  // The first alarm comes before the start is done, as a rule.
  for (int i = 0; i < 10; ++i) {
    const auto handlerCall = std::make_shared<HandlerCall>();
    sinks->reactWith([=, this](const std::string& heard) {
      // Stops once per round, from inside the alarm. Alarms that arrive during the stop are
      // ignored.
      if (heard != "alarm" || handlerCall->isOn.exchange(true)) return;
      client->stopLogic();
      handlerCall->done.set_value();
    });
    // The result isn't checked, because the stop from the handler may overtake the start.
    client->startLogic();
    ASSERT_EQ(handlerCall->done.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
    ASSERT_TRUE(waitFor([&] { return conference.connectors() == 0; }));
  }
  sinks->reactWith(nullptr);
  bring(*client, Joined);
  // A second start is refused and must not disturb the meeting that is under way.
  EXPECT_EQ(client->startLogic(), KT_FAILED);
  EXPECT_TRUE(client->isBusy()) << "and the first start holds";
}

TEST_F(ApplicationTest, ASecondStopWaitsForTheFirst) {
  const char kDuringTheStop[] = "VirezIzidiziraSetSpeakerPrivacy";
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  // Makes the first stop hang in the middle, at a call to the engine, until release() lets it go
  // on.
  conference.hold(kDuringTheStop);
  const auto first = std::async(std::launch::async, [&] { client->stopLogic(); });
  ASSERT_TRUE(waitFor([&] { return conference.isHolding(kDuringTheStop); }));
  const auto begin = std::chrono::steady_clock::now();
  client->stopLogic();
  // The first stop is still held at this point, so the second can't have returned because the work
  // was done; it must have waited for at least two seconds.
  EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::seconds(2)) << "and then it gives up";
  // Needed before the end of the test: the future from std::async waits for its thread when it is
  // destroyed, and that thread is held until now.
  conference.release(kDuringTheStop);
}

TEST_F(ApplicationTest, NeitherOfTwoStopsReturnsBeforeTheEndOfAShareIsTold) {
  connect(*client);
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  client->shareImageData(4, 2);
  ASSERT_TRUE(sinks->waitFor("sharing"));
  std::atomic<bool> isTold = false;
  // Set after the start of the share has been heard. hear() picks its reaction under the same lock
  // as it writes the event, so that first event can't set the flag, and the next one is the end of
  // the share.
  sinks->reactWith([&](const std::string& heard) {
    if (heard != "sharing") return;
    // Makes the telling last long enough for a stop that doesn't wait to return while `isTold` is
    // still false.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    isTold = true;
  });
  const auto stop = [&] {
    client->stopLogic();
    EXPECT_TRUE(isTold);
  };
  const auto other = std::async(std::launch::async, stop);
  // Both threads run the same check. Whichever stop comes second may not return early just because
  // another is at work.
  stop();
}

TEST_F(ApplicationTest, AHandlerThatThrowsEndsNothingElse) {
  connect(*client);
  // Throws at several steps on the way. hear() has already written the event down, so bring()
  // still sees it, and reaching the next step shows that the client carried on.
  sinks->reactWith([](const std::string& heard) {
    for (const char* const event : {"permissions", "ready", "joined", "left"}) {
      if (heard.starts_with(event)) throw std::runtime_error("the application's own fault");
    }
  });
  bring(*client, Joined);
  client->stopLogic();
  EXPECT_TRUE(sinks->heard("left"));
  EXPECT_FALSE(client->isBusy());
}

TEST_F(ApplicationTest, WhatItKeepsOutlivesTheClient) {
  connect(*client);
  bring(*client, Joined);
  // These three are held beyond the client on purpose, and used again once its engine has gone.
  const auto views = client->getVideoSubscriber();
  const auto devices = client->getDeviceConfiguration();
  const auto permissions = client->getPermissionProperties();
  client.reset();
  ASSERT_TRUE(waitFor([&] { return conference.connectors() == 0; }));
  // The two calls have nothing left to act on and just need to return.
  views->setLayoutArea({0, 0, 640, 360});
  views->hideOverlayCursorRequest({});
  EXPECT_THAT(devices->getDeviceList(KT_DEVICE_CAMERA), testing::IsEmpty());
  // The last known permission remains readable.
  EXPECT_TRUE(permissions->sharing[0]);
  EXPECT_FALSE(sinks->heard("left")) << "whoever has let go hears nothing more";
}

TEST_F(ApplicationTest, WhoeverIsLetGoInAMeetingLeavesIt) {
  // Counts the messages with which participants have left, over the whole test and not per round.
  const auto farewells = [&] {
    const auto all = signalling.received();
    return std::count_if(all.begin(), all.end(),
                         [](const auto& text) { return text.find("RemoveFromConference") != text.npos; });
  };
  // Lets go of the client first from the test itself, then from inside a handler.
  for (const bool isInside : {false, true}) {
    client = ovra5::createClient(clock);
    client->setClientEventSink(application);
    ASSERT_EQ(client->startLogic(), KT_SUCCESS);
    const auto handlerCall = std::make_shared<HandlerCall>();
    if (isInside) {
      application->reactWith([=](const std::string& event) {
        // Blocks the handler until the test has seen "joined" and handed the client over, then
        // destroys it right there. The event is written down before the reaction starts, so the
        // test isn't kept waiting.
        if (event == "joined") handlerCall->handOver.get_future().get().reset();
      });
    }
    join();
    ASSERT_TRUE(application->waitFor("joined"));
    if (isInside) {
      handlerCall->handOver.set_value(std::move(client));
    } else {
      client.reset();
    }
    // The count runs on: the first round expects 1 + 0 farewells, the second 1 + 1.
    EXPECT_TRUE(waitFor([&] { return farewells() == 1 + isInside; }));
    // The client was given the clock, so a count of one means that no part of it still holds a
    // reference and the fixture's own is the last.
    EXPECT_TRUE(waitFor([&] { return clock.use_count() == 1; })) << "and then nothing of it remains";
    EXPECT_TRUE(waitFor([&] { return conference.connectors() == 0; }));
  }
}

/// A handler may even wait for the thread that stops the engine, as one does that calls into a user interface.
TEST_F(ApplicationTest, AHandlerThatWaitsHoldsUpTheEndOnlyForAWhile) {
  connect(*client);
  for (const char* const event : {"joined", "alarm", "sharing", "left"}) {
    SCOPED_TRACE(event);
    sinks->clear();
    const auto handlerCall = std::make_shared<HandlerCall>();
    // A shared future, because several events may match and all their handlers wait for the same
    // release.
    sinks->reactWith([=, this, until = handlerCall->done.get_future().share()](const std::string& heard) {
      // Waiting on the main thread would block the very code that releases the handlers.
      if (!heard.starts_with(event) || std::this_thread::get_id() == main) return;
      handlerCall->isOn = true;
      until.wait();
    });
    ASSERT_EQ(client->startLogic(), KT_SUCCESS);
    ASSERT_TRUE(beginSession());
    ASSERT_TRUE(sinks->waitFor("ready"));
    ASSERT_EQ(client->joinConference("Ada", {}), KT_SUCCESS);
    ASSERT_TRUE(sinks->waitFor("joined"));
    client->shareAppWindow("1001");
    client->stopSharing();
    // Leaves first, so that the handler for "left" is already waiting when the stop begins.
    if (std::string_view(event) == "left") client->leaveConferenceAsync();
    ASSERT_TRUE(waitFor([&] { return handlerCall->isOn.load(); }));
    const auto begin = std::chrono::steady_clock::now();
    client->stopLogic();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(8));
    // Turned off before the waiting handlers are released, so the events that follow don't start
    // new ones.
    sinks->reactWith(nullptr);
    handlerCall->done.set_value();
    // Whatever was held up, the ending is still written down with its full code.
    EXPECT_TRUE(sinks->waitFor("left 12000/6/600000"));
    EXPECT_TRUE(waitFor([&] { return !client->isBusy(); }));
  }
}

TEST_F(ApplicationTest, FiftyMeetingsLeaveNothingBehind) {
  // Linux lists one folder per thread of the process here.
  const auto threads = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), std::filesystem::directory_iterator());
  };
  /// Both ends of the last meeting's requests and connections go on for a moment, and hold memory meanwhile.
  const auto allocationsAtRest = [&] {
    ovra5::http::drain(std::chrono::seconds(10));
    EXPECT_TRUE(waitFor([&] { return service.openConnections() == 0 && conference.connections() == 0; }));
    long before = 0;
    // Looks every 100 ms until the count no longer falls. With 900, then 850, then 850 again it
    // goes round twice and returns 850.
    do {
      before = allocations;
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      EXPECT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
    } while (allocations < before);
    return before;
  };
  struct Footprint {
    long threads, allocations;
  };
  /// What a client has after so many meetings.
  const auto footprint = [&](int meetings) -> Footprint {
    client = ovra5::createClient(clock);
    client->setClientEventSink(application);
    EXPECT_EQ(client->startLogic(), KT_SUCCESS);
    for (int i = 0; i < meetings; ++i) {
      join();
      EXPECT_TRUE(application->waitFor("joined"));
      client->leaveConferenceSync();
    }
    // Both figures are taken before the stop, while the client and its threads still exist.
    const long live = allocationsAtRest(), running = threads();
    client->stopLogic();
    client.reset();
    EXPECT_TRUE(waitFor([&] { return conference.connectors() == 0; }));
    return {running, live - allocationsAtRest()};
  };
  // Three equal runs are sorted and the middle one is used, so a single odd run doesn't set the
  // standard.
  std::array samples = {footprint(5), footprint(5), footprint(5)};
  std::ranges::sort(samples, {}, &Footprint::allocations);
  // Both clients have held five meetings, so what differs comes from the further kMeetings.
  const auto few = samples[1], many = footprint(5 + kMeetings);
  // The event loop and the web service add a thread when they are pressed; a thread per meeting would be many more.
  EXPECT_LT(many.threads, few.threads + 10);
  // The token and the own id of each meeting stay, since the application may hold them by reference: three
  // allocations. The rest of the allowance is because a client at rest varies by a hundred either way.
  EXPECT_LE(many.allocations, few.allocations + kMeetings * 7);
}

}  // namespace
