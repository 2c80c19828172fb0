#include "platform/screen/screencast.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <utility>
#include <vector>

#include "platform/network/url.h"
#include "platform/screen/desktopportal.h"
#include "platform/screen/pipewirestream.h"
#include "platform/system/system.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

// To change a capture's rate, its user ends it and starts another. The person must not be asked again for that.
constexpr auto kTimeBetweenCaptures = 3s;

/// Where the token lies with which the desktop recognises this program's last choice of a screen, also in another run.
std::filesystem::path tokenFile() {
  const auto isPlain = [](char letter) { return letter != '/' && letter != '%'; };
  return ovra5::platform::stateFolder() / "screens" / ZarUrlEscape(ovra5::platform::programPath().native(), isPlain);
}

std::string readToken() {
  std::string token;
  std::getline(std::ifstream(tokenFile()), token);
  return token;
}

/// Replaces the stored token; an empty one only deletes it. If it can't be stored, the person is asked each time.
void writeToken(const std::string& token) {
  const auto file = tokenFile();
  std::error_code failure;
  std::filesystem::remove(file, failure);
  if (token.empty()) return;
  std::filesystem::create_directories(file.parent_path(), failure);
  // The token gives access to the screen, so only this user may read it.
  const int to = open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (to < 0) return;
  const bool isWhole = write(to, token.data(), token.size()) == std::ssize(token);
  close(to);
  if (!isWhole) std::filesystem::remove(file, failure);
}

}  // namespace

/// From the question to the end of the sharing.
struct ZarScreenCast::Session {
  Session(bool isWindow, std::string windowToken, std::function<void()> onChange)
      : isWindow(isWindow), onChange(std::move(onChange)), windowToken(std::move(windowToken)) {}

  /// For one capture; null when this session is over.
  static std::shared_ptr<Session> join(const std::shared_ptr<Session>& session,
                                       const std::shared_ptr<ZarWaiter>& reader) {
    const std::lock_guard guard(session->lock);
    if (session->isOver) return nullptr;
    ++session->captures;
    if (!session->picture) session->readers.push_back(reader);
    return {session.get(), [session](Session*) { session->leave(); }};
  }

  void leave() {
    const std::lock_guard guard(lock);
    --captures;
    unusedSince = steady_clock::now();
    waiter->wake();
  }

  /// The latest; nothing before the first. Throws when the sharing has ended.
  std::optional<ZarVideoFrame> look() {
    const std::lock_guard guard(lock);
    if (!failure.empty()) throw std::runtime_error(failure);
    return picture;
  }

  void run() {
    try {
      ZarDesktopPortal portal([this](ZarWaiter::Time until, int descriptor) { return wait(until, descriptor); });
      const auto choice = portal.ask(isWindow, isWindow ? lastWindow() : readToken());
      isWindow ? rememberWindow(choice.token) : writeToken(choice.token);
      const auto stream = ZarPipeWireStream::open(portal.openPipeWire(), choice.node,
                                                  [this](const ZarVideoFrame& frame) { take(frame); });
      stream->include(portal.descriptor());
      do {
        stream->process();
        portal.process();
      } while (wait(ZarWaiter::Time::max(), stream->descriptor()));
    } catch (const std::exception& ending) {
      end(ending.what());
    }
  }

  /// The token with which the desktop recognises the last choice of a window.
  std::string lastWindow() {
    const std::lock_guard guard(lock);
    return windowToken;
  }

  /// The desktop has ended it, so nobody is to be asked again.
  bool hasFailed() {
    const std::lock_guard guard(lock);
    return !failure.empty();
  }

  const bool isWindow;
  const std::function<void()> onChange;
  const std::shared_ptr<ZarWaiter> waiter = std::make_shared<ZarWaiter>();  ///< of its thread

  std::mutex lock;                                // guards the rest
  std::vector<std::weak_ptr<ZarWaiter>> readers;  ///< who wait for the first picture
  int captures = 0;
  steady_clock::time_point unusedSince;
  bool isOver = false;
  std::string failure, windowToken;
  std::optional<ZarVideoFrame> picture;

 private:
  void rememberWindow(const std::string& token) {
    const std::lock_guard guard(lock);
    windowToken = token;
  }

  /// False when there has been no capture for a while.
  bool wait(ZarWaiter::Time until, int descriptor) {
    {
      const std::lock_guard guard(lock);
      if (captures == 0) {
        until = std::min(until, unusedSince + kTimeBetweenCaptures);
        isOver = steady_clock::now() >= unusedSince + kTimeBetweenCaptures;
        if (isOver) {
          picture.reset();  // the entry in the list may keep this session for long
          return false;
        }
      }
    }
    return waiter->wait(until, descriptor);
  }

  void take(const ZarVideoFrame& frame) {
    std::unique_lock guard(lock);
    const bool hasNewSize = !picture || picture->size() != frame.size();
    picture = frame;
    wakeReaders();
    guard.unlock();
    if (hasNewSize) onChange();
  }

  void end(const std::string& why) {
    std::unique_lock guard(lock);
    if (std::exchange(isOver, true) || waiter->isStopped()) return;
    failure = why;
    picture.reset();
    wakeReaders();
    guard.unlock();
    // Who ends it there may want to share something else the next time.
    if (!isWindow) writeToken("");
    onChange();
  }

  void wakeReaders() {
    for (const auto& reader : std::exchange(readers, {}))
      if (const auto waiting = reader.lock()) waiting->wake();
  }
};

ZarStarted<> ZarScreenCast::start(const std::string& threadName, std::chrono::nanoseconds interval,
                                  ZarScreen::FrameCallback onFrame, ZarFailureCallback onFailure) {
  const auto reader = std::make_shared<ZarWaiter>();
  std::unique_ptr<ZarActivity> ended;
  std::unique_lock guard(lock_);
  auto session = session_ ? Session::join(session_, reader) : nullptr;
  if (!session) {
    if (session_ && session_->hasFailed()) return {.error = "the desktop has ended the sharing"};
    session_ = std::make_shared<Session>(isWindow_, session_ ? session_->lastWindow() : "", onChange_);
    session = Session::join(session_, reader);
    ended =
        std::exchange(thread_, ZarStartThread(
                                   "ScreenCast", [now = session_](ZarWaiter&) { now->run(); }, {}, session_->waiter));
  }
  guard.unlock();
  const auto body = [session, interval, onFrame = std::move(onFrame)](ZarWaiter& waiter) {
    while (!session->look())
      if (!waiter.wait()) return;
    auto tick = steady_clock::now();
    do {
      auto picture = *session->look();
      picture.times = ZarFrameTimes::now();
      if (!waiter.isStopped()) onFrame(picture);
    } while (waiter.sleepToNextTick(tick, interval));
  };
  return {ZarStartThread(threadName, body, std::move(onFailure), reader)};
}

std::shared_ptr<ZarScreenCast::Session> ZarScreenCast::session() const {
  const std::lock_guard guard(lock_);
  return session_;
}

std::optional<ZarVideoSize> ZarScreenCast::size() const {
  const auto now = session();
  if (!now) return std::nullopt;
  const std::lock_guard guard(now->lock);
  return now->picture ? std::optional(now->picture->size()) : std::nullopt;
}

bool ZarScreenCast::hasEnded() const {
  const auto now = session();
  return now && now->hasFailed();
}
