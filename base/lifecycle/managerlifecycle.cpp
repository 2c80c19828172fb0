#include "base/lifecycle/managerlifecycle.h"

namespace ovra5 {

namespace {

std::string nameOf(const std::string& component, const char* operation) {
  return component.empty() ? component : component + operation;
}

}  // namespace

ManagerLifecycle::ManagerLifecycle(const std::string& component, int levelOfNotRunning, const char* notRunning)
    : names_{nameOf(component, "::start() :"), nameOf(component, "::unsubscribe() :"), nameOf(component, "::stop() :")},
      levelOfNotRunning_(levelOfNotRunning),
      notRunning_(notRunning) {}

std::optional<ManagerLifecycle::Run> ManagerLifecycle::begin(const Trace& trace) {
  {
    const std::lock_guard held(mutex_);
    if (state_ == State::Stopped) {
      state_ = State::Running;
      run_ = Run();
      return run_;
    }
  }
  trace.log(logLevel::Error, "Already running");
  return std::nullopt;
}

bool ManagerLifecycle::finishStart(const Trace& trace, const Run& begun, const std::function<bool()>& wire) {
  try {
    if (wire()) return true;
  } catch (const std::exception& error) {
    trace.log(logLevel::Error, "%s", error.what());
  }
  begun.lifetime.unsubscribe();
  const std::lock_guard held(mutex_);
  if (run_.lifetime == begun.lifetime && state_ == State::Running) state_ = State::Stopped;
  return false;
}

bool ManagerLifecycle::beginStop(const Trace& trace) {
  std::optional<Run> ended;
  {
    const std::lock_guard held(mutex_);
    if (state_ == State::Running) {
      state_ = State::Stopping;
      ended = run_;
    }
  }
  if (!ended) {
    trace.refuse(levelOfNotRunning_, notRunning_);
    return false;
  }
  ended->lifetime.unsubscribe();
  if (!ended->gate->close(ZarThread::kPatience))  // also worth a line for a component that writes no others
    KT_LOG(logLevel::Warn, "%s a handler is still running; going on without it", names_.stop.c_str());
  return true;
}

void ManagerLifecycle::setStopped() {
  const std::lock_guard held(mutex_);
  state_ = State::Stopped;
  stopped_.notify_all();
}

void ManagerLifecycle::awaitStop() const {
  if (ZarCallbackGate::isInsideAny()) return;
  std::unique_lock held(mutex_);
  if (!stopped_.wait_for(held, ZarThread::kPatience, [this] { return state_ != State::Stopping; }))
    KT_LOG(logLevel::Warn, "%s another thread is still stopping it; going on without it", names_.stop.c_str());
}

bool ManagerLifecycle::isRunning() const {
  const std::lock_guard held(mutex_);
  return state_ == State::Running;
}

ManagerLifecycle::Run ManagerLifecycle::run() const {
  const std::lock_guard held(mutex_);
  return run_;
}

void Pipeline::runIfMet(bool isInConference, const std::function<void()>& body) const {
  const auto pass = run.gate->enter();
  Trace trace(name);
  for (const Need need : needs) {
    if (need == Need::Running && !pass) return trace.log(levelOfRefusal, "Not running");
    if (need == Need::InConference && !isInConference) return trace.log(levelOfRefusal, "Not in conference");
  }
  if (!pass) return;
  if (exitName) trace.exitAs(exitName);
  body();
}

}  // namespace ovra5
