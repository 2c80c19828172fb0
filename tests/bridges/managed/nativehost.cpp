// The native half of the application that CallbackHoldersTest.cs plays.
#include <atomic>
#include <future>
#include <memory>
#include <stdexcept>
#include <thread>

#include "bridges/callbacks/callbackholders.h"

using namespace ovra5::core::platform;

namespace {

enum Kind { Empty = -1, Throwing = -2, ThrowingAnything = -3 };  // from 0 on: the number of a counting function

struct {
  std::atomic<int> calls, copies;
} counters[8];

struct Counting {
  explicit Counting(int number) : number(number) { ++counters[number].copies; }
  Counting(const Counting& other) : Counting(other.number) {}
  ~Counting() { --counters[number].copies; }
  void operator()() const { ++counters[number].calls; }
  int number;
};

std::function<void()> makeFunction(int kind) {
  if (kind == Empty) return {};
  if (kind == Throwing) return [] { throw std::runtime_error("no caméra"); };
  if (kind == ThrowingAnything) return [] { throw 1; };
  return Counting(kind);
}

/// On a new thread, which then sleeps in native code until the process ends, as an application's workers do.
template <class Work>
auto onNativeThread(Work work) {
  std::packaged_task<decltype(work())()> task(work);
  auto result = task.get_future();
  std::thread([task = std::move(task)]() mutable {
    task();
    std::this_thread::sleep_for(std::chrono::hours(1));
  }).detach();
  return result.get();
}

}  // namespace

#pragma GCC visibility push(default)
extern "C" {

int calls(int number) { return counters[number].calls; }
int copies(int number) { return counters[number].copies; }

void* newAction(int kind) {
  return onNativeThread([=] { return new Action(makeFunction(kind)); });
}
void assignAction(Action* action, int kind) { *action = makeFunction(kind); }
void deleteAction(Action* action) {
  onNativeThread([=] { delete action; });
}
const void* pointerOf(const Action* action) { return &action->pointer(); }

void* newPointer() { return new GCPointer; }
void* newPointerLike(std::intptr_t handle) {
  return onNativeThread([=] { return new GCPointer(handle); });
}
void* copyPointer(const GCPointer* other) { return new GCPointer(*other); }
void assignPointer(GCPointer* pointer, const GCPointer* other) { *pointer = *other; }
void deletePointer(GCPointer* pointer) { delete pointer; }
std::intptr_t handleOf(const GCPointer* pointer) { return pointer->getGCHandle(); }
int isObject(const GCPointer* pointer) {
  return onNativeThread([=] { return static_cast<bool>(Object(*pointer)); });
}

/// Creates and drops handles on three native threads. Returns how many of the handles had no target.
int churn(int number) {
  std::atomic<int> lost = 0;
  const auto work = [&] {
    for (int i = 0; i < 50; ++i) lost += !Object(Action(Counting(number)).pointer());
  };
  { const std::jthread first(work), second(work), third(work); }
  return lost;
}

void keepUntilExit() {
  static const Action action([inner = Action([] {})] {});
}
}
#pragma GCC visibility pop
