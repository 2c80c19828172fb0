// What an application may do to its client: anything, at any time, from anywhere.
#include <cstdlib>
#include <filesystem>
#include <new>

#include "tests/src/ktclientimpl/fixture.h"

namespace {
std::atomic<long> allocations = 0;  // that live; the sanitizers need these operators themselves
}
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int kMeetings = 10;
#else
constexpr int kMeetings = 50;
void* operator new(std::size_t size) {
  void* const memory = std::malloc(size);
  if (!memory) throw std::bad_alloc();
  ++allocations;
  return memory;
}
void operator delete(void* memory) noexcept {
  if (memory) --allocations;
  std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept { operator delete(memory); }
#endif

namespace {

using test::ClientTest;
using test::waitFor;
using Client = boost::shared_ptr<ovra5::KtClient>;

/// An application whose every function tells its name first.
struct Everywhere : test::Application,
                    IChatEventSink,
                    IDeviceEventSink,
                    IShareEventSink,
                    IAudioEnergyEventSink,
                    IAsyncRequest {
  void onAppStreamAlarm(KtAppStreamAlarm_teg) override { hear("alarm"); }
  void onSharingStateChanged(const KtSharingState_tag&) override { hear("sharing"); }
  void onConferenceStatisticsNotice(const KtConferenceStatisticsNotice&) override { hear("statistics"); }
  void onCountryCodesList(const std::vector<KtCountryCode_tag>&, std::int32_t) override { hear("countries"); }
  void onChatMessageAdded(const KtChatLog_tag*) override { hear("chat"); }
  void onCameraListChanged() override { hear("cameras"); }
  void onLocalMonitorListChanged() override { hear("monitors"); }
  void onLocalMicrophoneAudioEnergy(const KtAudioEnergy_tag&, int) override { hear("energy"); }
  void onAck(const std::string&) override { hear("ack"); }
  void onNack(const std::string&) override {}
};

class ApplicationTest : public ClientTest {
 protected:
  /// Makes everything happen that the application can hear of.
  void provoke(const Client& client) {
    const std::function<void()> steps[] = {
        [&] { client->sendMessage("hello"); },
        [&] { client->changeIsSelfMicrophoneAudioEnergyEnabled(true); },
        [&] { client->startStatisticsInfo(); },
        [&] { client->getCountryCodesListRequest("en"); },
        [&] { client->requestStartRecord(everywhere); },
        [&] { client->shareAppWindow("1001"); },
        [&] { client->leaveConferenceAsync(); },
    };
    for (const auto& step : steps) {
      if (client) step();
    }
  }

  void connect(const Client& to) {
    to->setClientEventSink(everywhere);
    to->setChatEventSink(everywhere);
    to->setDeviceEventSink(everywhere);
    to->setShareEventSink(everywhere);
    to->setAudioEnergyEventSink(everywhere);
  }

  struct Visit {
    std::atomic<bool> isOn = false;
    std::promise<Client> handOver;  // the last reference
    std::promise<void> done;
  };

  const std::thread::id main = std::this_thread::get_id();
  const boost::shared_ptr<Everywhere> everywhere = boost::make_shared<Everywhere>();
};

TEST_F(ApplicationTest, MayDoAnythingFromInsideItsSinks) {
  // One for each sink, and for each kind of thread that comes with news.
  const char* const events[] = {"ready",      "joined",    "left", "alarm",   "sharing",  "energy",
                                "statistics", "countries", "chat", "cameras", "monitors", "ack"};
  const struct {
    const char* name;
    std::function<void(Client&)> act;
  } deeds[] = {
      {"leaves", [](Client& client) { client->leaveConferenceSync(); }},
      {"stops", [](Client& client) { client->stopLogic(); }},
      {"lets go", [](Client& client) { client.reset(); }},
  };
  for (const char* const event : events) {
    for (const auto& deed : deeds) {
      SCOPED_TRACE(std::string(deed.name) + " when it hears of " + event);
      everywhere->clear();
      auto own = ovra5::KtClient::createInstance();
      const auto visit = std::make_shared<Visit>();
      everywhere->reactWith([=, this, &own](const std::string& heard) {
        if (!heard.starts_with(event) || visit->isOn.exchange(true)) return;
        // Some events come while the application calls.
        auto last = std::this_thread::get_id() == main ? std::move(own) : visit->handOver.get_future().get();
        deed.act(last);
        last.reset();
        visit->done.set_value();
      });
      const auto go = [&](auto step) {
        if (!visit->isOn) step();
      };
      connect(own);
      own->startLogic();
      go([&] { own->beginSession(service.meetingUrl().c_str(), service.invite("room-1").c_str(), "1.0"); });
      go([&] { waitFor([&] { return visit->isOn || everywhere->heard("ready"); }); });
      go([&] { own->joinConference("Ada", {}); });
      go([&] { waitFor([&] { return visit->isOn || everywhere->heard("joined"); }); });
      if (own) provoke(own);
      EXPECT_TRUE(waitFor([&] { return visit->isOn.load(); }));
      visit->handOver.set_value(std::move(own));
      ASSERT_EQ(visit->done.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
      ASSERT_TRUE(waitFor([&] { return conference.connectors() == 0; }));
      everywhere->reactWith(nullptr);
    }
  }
}

TEST_F(ApplicationTest, WhoeverIsLetGoInAMeetingLeavesIt) {
  const auto farewells = [&] {
    const auto all = signalling.received();
    return std::count_if(all.begin(), all.end(),
                         [](const auto& text) { return text.find("RemoveFromConference") != text.npos; });
  };
  for (const bool isInside : {false, true}) {
    client = ovra5::createClient(clock);
    client->setClientEventSink(application);
    ASSERT_EQ(client->startLogic(), KT_SUCCESS);
    const auto visit = std::make_shared<Visit>();
    if (isInside) {
      application->reactWith([=](const std::string& event) {
        if (event == "joined") visit->handOver.get_future().get().reset();
      });
    }
    join();
    ASSERT_TRUE(application->waitFor("joined"));
    if (isInside) {
      visit->handOver.set_value(std::move(client));
    } else {
      client.reset();
    }
    EXPECT_TRUE(waitFor([&] { return farewells() == 1 + isInside; }));
    EXPECT_TRUE(waitFor([&] { return conference.connectors() == 0; }));
  }
}

/// A handler may even wait for the thread that stops the engine, as one does that calls into a user interface.
TEST_F(ApplicationTest, AHandlerThatWaitsHoldsUpTheEndOnlyForAWhile) {
  connect(client);
  for (const char* const event : {"joined", "alarm", "sharing"}) {
    SCOPED_TRACE(event);
    everywhere->clear();
    const auto visit = std::make_shared<Visit>();
    everywhere->reactWith([=, this, until = visit->done.get_future().share()](const std::string& heard) {
      if (!heard.starts_with(event) || std::this_thread::get_id() == main) return;
      visit->isOn = true;
      until.wait();
    });
    ASSERT_EQ(client->startLogic(), KT_SUCCESS);
    ASSERT_TRUE(beginSession());
    ASSERT_TRUE(everywhere->waitFor("ready"));
    ASSERT_EQ(client->joinConference("Ada", {}), KT_SUCCESS);
    ASSERT_TRUE(everywhere->waitFor("joined"));
    client->shareAppWindow("1001");
    client->stopSharing();
    ASSERT_TRUE(waitFor([&] { return visit->isOn.load(); }));
    const auto begin = std::chrono::steady_clock::now();
    client->stopLogic();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(8));
    everywhere->reactWith(nullptr);
    visit->done.set_value();
    EXPECT_TRUE(everywhere->waitFor("left 12000/6/600000"));
    EXPECT_TRUE(waitFor([&] { return !client->isBusy(); }));
  }
}

TEST_F(ApplicationTest, FiftyMeetingsLeaveNothingBehind) {
  const auto threads = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), std::filesystem::directory_iterator());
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
    const long running = threads(), live = allocations;
    client->stopLogic();
    client.reset();
    EXPECT_TRUE(waitFor([&] { return conference.connectors() == 0; }));
    return {running, live - allocations};
  };
  const auto few = footprint(5), many = footprint(5 + kMeetings);
  EXPECT_LE(many.threads, few.threads + 4);
  EXPECT_LE(many.allocations, few.allocations + kMeetings * 10);
}

}  // namespace
