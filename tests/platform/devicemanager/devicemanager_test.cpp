#include <gmock/gmock.h>

#include <atomic>

#include "tests/kit/journal.h"
#include "tests/platform/devicemanager/events.h"

namespace {

using testing::ElementsAre;

auto device(std::string name) { return std::make_shared<std::string>(std::move(name)); }

TEST(DeviceManager, TellsWhatIsThereAndThenEveryChange) {
  ZarDeviceManager<std::string> manager;
  auto& list = manager.list();
  const auto a = device("a"), b = device("b"), c = device("c");
  list.replace({a, b});
  list.setDefault(b);
  test::DeviceEvents events(manager, std::identity());
  list.setDefault(b);
  list.setDefault(c);
  list.add(c);
  list.remove(c);
  list.report(ZarDeviceEvent::Changed, c);
  list.replace({c, a});
  list.add(b);
  list.setDefault(b);
  EXPECT_THAT(events.next(9), ElementsAre("added a", "added b", "default b", "added c", "removed c", "removed b",
                                          "added c", "added b", "default b"));
}

TEST(DeviceManager, TellsOnceWhenTheFirstLookHasEnded) {
  for (const bool isWatched : {false, true}) {
    test::Journal told;
    ZarDeviceManager<std::string>::Watcher watch = [](const auto& list) {
      return ZarStartThread("watcher", [list](ZarWaiter& waiter) {
        for (const char* name : {"a", "b", "c"}) {
          list->add(device(name));
          if (*name != 'a') list->finishListing();
        }
        while (waiter.wait()) {
        }
      });
    };
    ZarDeviceManager<std::string> manager(isWatched ? watch : nullptr);
    if (!isWatched) manager.list().replace({device("a"), device("b")});
    manager.start([&](ZarDeviceEvent, const auto& name) { told.note(*name); }, [&] { told.note("listed"); });
    if (!isWatched) manager.list().add(device("c"));
    EXPECT_THAT(told.take(4), ElementsAre("a", "b", "listed", "c"));
  }
}

TEST(DeviceManager, ItsListenerMayStopAndDropIt) {
  auto manager = std::make_shared<ZarDeviceManager<std::string>>();
  manager->list().replace({device("a"), device("b")});
  const auto calls = std::make_shared<std::atomic<int>>(0);
  const std::weak_ptr watched = manager;
  manager->start([held = std::make_shared<decltype(manager)>(manager), calls](auto&&...) {
    ++*calls;
    (*held)->stop();
    *held = nullptr;
  });
  manager = nullptr;
  EXPECT_TRUE(test::waitFor([&] { return watched.expired() && calls.use_count() == 1; }));
  EXPECT_EQ(*calls, 1);
}

}  // namespace
