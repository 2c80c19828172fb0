#include "src/localsharingselector/localsharingselector.h"

#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class LocalSharingSelectorTest : public AdapterTest, public IShareEventSink {
 protected:
  void TearDown() override { selector->stop(); }  // while the sink is whole

  void onLocalWindowShareListChanged() override { events.note("windows"); }
  void onLocalMonitorListChanged() override { events.note("monitors"); }

  const boost::shared_ptr<ovra5::ApplicationCallTracker> callTracker =
      boost::make_shared<ovra5::ApplicationCallTracker>();
  boost::shared_ptr<LocalSharingSelector> selector =
      boost::make_shared<LocalSharingSelector>(rxcpp::observe_on_event_loop(), callTracker, [] {
        return std::vector<platform::Display>{{"monitor-2", -800, 10, 800, 600}};
      });
  boost::shared_ptr<IShareEventSink> sink{this, [](auto*) {}};
};

TEST_F(LocalSharingSelectorTest, ListsWindowsAndDesktops) {
  EXPECT_TRUE(selector->getWindowsAndDesktops()->desktops.empty());
  selector->setShareEventSink(sink);
  conference.plugIn(Kind::Monitor, "monitor-2", "Second");
  conference.plugIn(Kind::Window, "-2", "Negative");
  ASSERT_TRUE(selector->start(adapter));
  ASSERT_TRUE(adapter->start(16));
  EXPECT_TRUE(events.gets("monitors", 2));
  EXPECT_TRUE(events.gets("windows", 3));

  const auto all = selector->getWindowsAndDesktops();
  ASSERT_EQ(all->windows.size(), 3u);
  EXPECT_EQ(all->windows[0].id, "1001");
  EXPECT_EQ(all->windows[0].name, "Notes (now)");
  EXPECT_EQ(all->windows[0].applicationName, "Simulation");
  EXPECT_EQ(all->windows[0].handle, 1001u);
  EXPECT_EQ(all->windows[2].handle, 0xfffffffeu);
  ASSERT_EQ(all->desktops.size(), 2u);
  // The first has the size that the stack reported, the second the place that the platform reports now.
  EXPECT_EQ(all->desktops[0].width, 1920u);
  EXPECT_EQ(all->desktops[0].height, 1080u);
  EXPECT_EQ(all->desktops[1].x, -800);
  EXPECT_EQ(all->desktops[1].width, 800u);
  conference.unplug(Kind::Window, "1001");
  EXPECT_TRUE(events.gets("windows", 4));
  EXPECT_EQ(selector->getLocalWindowShareList().size(), 2u);
}

TEST_F(LocalSharingSelectorTest, SelectsWhatIsNotSelectedYet) {
  noteConnection();
  note("monitor", adapter->rxLocalMonitorSelected());
  note("window", adapter->rxLocalWindowShareSelected());
  note("board", adapter->rxVirtualWindowShareSelected());
  const test::LogCapture log;
  const std::vector<std::uint8_t> pixels(4);
  const auto put = [&] { return selector->putVirtualWindowShareImageWithBgra("board", pixels.data(), 4, 1, 1); };
  EXPECT_FALSE(selector->selectLocalMonitor("monitor-1"));
  EXPECT_FALSE(selector->createVirtualWindowShare("board", ""));
  EXPECT_FALSE(put());
  ASSERT_TRUE(selector->start(adapter));
  ASSERT_TRUE(adapter->start(16));

  selector->unselectLocalMonitor();
  const int unselections = conference.count("VirezIzidiziraSelectLocalMonitorAdvanced none");
  EXPECT_TRUE(test::waitFor([&] { return selector->selectLocalMonitor("monitor-1"); }));
  EXPECT_TRUE(events.gets("monitor monitor-1"));
  // Once the selector knows of the selection too, selecting the same monitor again makes no call to the stack.
  EXPECT_TRUE(test::waitFor([&] {
    const int before = conference.count("VirezIzidiziraSelectLocalMonitorAdvanced monitor-1");
    return selector->selectLocalMonitor("monitor-1") &&
           conference.count("VirezIzidiziraSelectLocalMonitorAdvanced monitor-1") == before;
  }));
  // A new choice needn't wait for the stack's report of the last one.
  selector->unselectLocalMonitor();
  EXPECT_TRUE(selector->selectLocalMonitor("monitor-1"));
  EXPECT_TRUE(events.gets("monitor monitor-1", 2));
  selector->unselectLocalMonitor();
  EXPECT_TRUE(events.gets("monitor none", 3));
  EXPECT_EQ(conference.count("VirezIzidiziraSelectLocalMonitorAdvanced none"), unselections + 2);
  EXPECT_TRUE(test::waitFor([&] { return selector->selectLocalWindowShare("1002"); }));
  EXPECT_TRUE(events.gets("window 1002"));

  // The application's own pictures take the window's place.
  ASSERT_TRUE(joinMeeting());
  EXPECT_TRUE(selector->createVirtualWindowShare("board", ""));
  EXPECT_TRUE(selector->selectVirtualWindowShare("board"));
  EXPECT_TRUE(events.gets("board board"));
  EXPECT_TRUE(events.gets("window none", 2));
  EXPECT_TRUE(put());
  EXPECT_TRUE(selector->unselectVirtualWindowShare());
  EXPECT_TRUE(selector->destroyVirtualWindowShare("board"));
  selector->stop();
  EXPECT_FALSE(selector->selectLocalMonitor("monitor-1"));
  EXPECT_TRUE(selector->getLocalMonitorList().empty());
  for (const char* line : {"LocalSharingSelector::selectLocalMonitor() : Not running",
                           "LocalSharingSelector::putVirtualWindowShareImageWithBgra() : Not running",
                           "LocalSharingSelector::putVirtualWindowShareImageWithBgra() : Exit",
                           "LocalSharingSelector::createVirtualWindowShare() : Exit",
                           "LocalSharingSelector::unselectLocalMonitor() : Already unselected",
                           "LocalSharingSelector::createVirtualWindowShare() : Enter. id = \"board\", name = \"\"",
                           "LocalSharingSelector::createVirtualWindowShare() : Exit. return= true "})
    EXPECT_TRUE(waitForLine(log, line)) << line;
}

TEST_F(LocalSharingSelectorTest, TheLastShareStopsAlthoughItIsStillToBeReported) {
  const rxcpp::schedulers::test_scheduler scheduler;
  const auto worker = rxcpp::observe_on_one_worker(scheduler).pinned();
  selector =
      boost::make_shared<LocalSharingSelector>(worker, callTracker, [] { return std::vector<platform::Display>(); });
  ASSERT_TRUE(selector->start(adapter));
  note("reported", adapter->rxLocalMonitorSelected());
  note("heard", adapter->rxLocalMonitorSelected().observe_on(worker));
  const auto hears = [&](const std::string& line, long times) {
    while (events.count(line) < times && scheduler.run_one()) {
    }
    return events.count(line) == times;
  };
  ASSERT_TRUE(adapter->start(16));
  ASSERT_TRUE(test::waitFor([&] { return selector->selectLocalMonitor("monitor-1"); }));
  ASSERT_TRUE(events.gets("reported monitor-1"));
  selector->unselectLocalMonitor();
  ASSERT_TRUE(events.gets("reported none", 2));
  ASSERT_TRUE(selector->selectLocalMonitor("monitor-1"));
  ASSERT_TRUE(events.gets("reported monitor-1", 2));

  ASSERT_TRUE(hears("heard none", 2));
  ASSERT_EQ(events.count("heard monitor-1"), 1);
  selector->unselectLocalMonitor();
  EXPECT_TRUE(events.gets("reported none", 3));
}

}  // namespace
}  // namespace ovra5::core::conference
