#include "base/lifecycle/managerlifecycle.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <boost/enable_shared_from_this.hpp>
#include <boost/make_shared.hpp>
#include <future>
#include <thread>

#include "tests/kit/logcapture.h"
#include "tests/kit/wait.h"

namespace {

using ovra5::ManagerLifecycle;
using ovra5::Need;
using ovra5::Trace;
using testing::ElementsAre;
namespace logLevel = ovra5::logLevel;

/// A component as the engine has them: a stream to follow, something to reset.
struct Component : boost::enable_shared_from_this<Component> {
  bool start(bool hasHandles = true, bool succeeds = true) {
    return lifecycle.start(hasHandles, "adapter is nullptr", [&](const auto& run) {
      ovra5::pipeline({"rxSize().subscribe() :", run, {Need::InConference, Need::Running}}, input.get_observable(),
                      weak_from_this(), [](Component& self, bool, int size) { self.seen.push_back(size); });
      return succeeds;
    });
  }
  void stop() {
    lifecycle.stop([&] { wasRunningInReset = lifecycle.isRunning(); });
  }
  bool isRunning() const { return lifecycle.isRunning(); }
  int select(int id) {
    return lifecycle.command({{"Component::select()"}, ": id = %d", id}, -1, [&] { return id; });
  }

  ManagerLifecycle lifecycle{"Component"};
  rxcpp::subjects::subject<std::tuple<bool, int>> input;
  std::vector<int> seen;
  bool wasRunningInReset = true;
};

/// The messages alone, without time, level and source.
std::vector<std::string> messages(const test::LogCapture& log) {
  std::vector<std::string> result;
  for (const auto& line : log.lines()) {
    if (const auto begin = line.find("\t\t"); begin != std::string::npos) {
      result.push_back(line.substr(begin + 2, line.rfind(" [") - begin - 2));
    }
  }
  return result;
}

TEST(ManagerLifecycle, EachRunHasItsOwnSubscriptions) {
  const auto component = boost::make_shared<Component>();
  EXPECT_EQ(component->select(1), -1);
  ASSERT_TRUE(component->start());
  EXPECT_FALSE(component->start()) << "a second start must leave the running one alone";
  component->input.on_next({true, 1});
  EXPECT_EQ(component->select(1), 1);
  component->stop();
  EXPECT_FALSE(component->wasRunningInReset);
  component->input.on_next({true, 2});
  ASSERT_TRUE(component->start());
  component->input.on_next({false, 3});
  component->input.on_next({true, 4});
  component->lifecycle.unsubscribe();
  component->input.on_next({true, 5});
  EXPECT_TRUE(component->isRunning());
  EXPECT_THAT(component->seen, ElementsAre(1, 4));
}

TEST(ManagerLifecycle, ARefusedStartLeavesNothingBehind) {
  const auto component = boost::make_shared<Component>();
  EXPECT_FALSE(component->start(false));
  EXPECT_FALSE(component->start(true, false));
  EXPECT_FALSE(component->lifecycle.start([](const auto&) -> bool { throw std::runtime_error("no device"); }));
  EXPECT_FALSE(component->isRunning());
  EXPECT_FALSE(component->input.has_observers());
  EXPECT_TRUE(component->start());
}

TEST(ManagerLifecycle, SaysWhatItDoes) {
  const auto component = boost::make_shared<Component>();
  const test::LogCapture log;
  component->start(false);
  component->stop();
  component->select(7);
  component->start();
  component->input.on_next({false, 1});
  component->lifecycle.command({"Component::size()"}, [] {});
  {
    Trace trace("Component::read()");
    trace.exit(". return = %d", 3);
  }
  EXPECT_THAT(
      messages(log),
      ElementsAre("Component::start() : Enter", "Component::start() : adapter is nullptr", "Component::start() : Exit",
                  "Component::stop() : Enter", "Component::stop() : Not running", "Component::stop() : Exit",
                  "Component::select() Enter: id = 7", "Component::select() Not running", "Component::select() Exit",
                  "Component::start() : Enter", "Component::start() : Exit", "rxSize().subscribe() : Enter",
                  "rxSize().subscribe() : Not in conference", "rxSize().subscribe() : Exit", "Component::size() Enter",
                  "Component::size() Exit", "Component::read() Enter", "Component::read() Exit. return = 3"));
  EXPECT_THAT(log.lines().front(), testing::HasSubstr("managerlifecycle"));
}

TEST(ManagerLifecycle, StopWaitsForTheHandlerThatRuns) {
  const auto component = boost::make_shared<Component>();
  std::promise<void> entered, release;
  std::atomic<bool> hasLeft = false;
  component->lifecycle.start([&](const auto& run) {
    ovra5::pipeline({"slow :", run}, component->input.get_observable(), component->weak_from_this(),
                    [&](Component&, const auto&) {
                      entered.set_value();
                      release.get_future().wait();
                      hasLeft = true;
                    });
    return true;
  });
  std::thread emitter([&] { component->input.on_next({false, 0}); });
  entered.get_future().wait();
  std::thread stopper([&] {
    component->stop();
    EXPECT_TRUE(hasLeft);
  });
  EXPECT_TRUE(test::waitFor([&] { return !component->isRunning(); }));
  release.set_value();
  emitter.join();
  stopper.join();

  component->lifecycle.start([&](const auto& run) {
    ovra5::pipeline({"own :", run}, component->input.get_observable(), component->weak_from_this(),
                    [](Component& self, const auto&) { self.stop(); });
    return true;
  });
  component->input.on_next({true, 0});  // would wait for itself
  EXPECT_FALSE(component->isRunning());
}

TEST(ManagerLifecycle, PipelinesDoNotKeepTheirOwner) {
  rxcpp::subjects::subject<std::tuple<bool, int>> input;
  {
    const auto component = boost::make_shared<Component>();
    component->input = input;
    component->start();
    EXPECT_EQ(component.use_count(), 1);
  }
  EXPECT_FALSE(input.has_observers());
  input.on_next({true, 1});
}

}  // namespace
