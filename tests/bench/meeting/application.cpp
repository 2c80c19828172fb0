// bench-application FOLDER   the least that an application does, so that what its process costs is the library's. It
// keeps an ordinary log in the folder, and answers each command on its standard input with a line of numbers.
#include <algorithm>
#include <condition_variable>
#include <iostream>
#include <map>
#include <mutex>
#include <sstream>

#include <boost/make_shared.hpp>

#include "ktlite/ktlite.h"
#include "platform/synthetic/picture.h"

namespace {

using namespace std::chrono_literals;
using ovra5::IVideoRenderer, ovra5::KtClient, std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr int k720p30 = 1;

// Commands run on the main thread, while the library reports events and frames through callbacks.
// The two sides meet in the fields under `mutex_`: callbacks alter them through `change` or
// `take`, and a command that needs a result blocks in `await`.
class Application final : public IClientEventSink {
 public:
  explicit Application(KtClient& client) : client_(client) {}

  void show(const boost::shared_ptr<IVideoRenderer>& renderer) {
    // The slot keeps this raw pointer only as a key. A shared pointer in there would let the
    // renderer own itself through its own signal.
    const auto* const key = renderer.get();
    change([&] { views_[key] = renderer; });
    renderer->connectDisposeSignal([this, key] { change([&] { views_.erase(key); }); });
    renderer->connectRawFrameSignal([this, isOwn = renderer->isLocal()](auto& frame) { take(frame, isOwn); });
  }

  std::vector<double> run(const std::string& command, std::istream& arguments) {
    // The type of the default decides what is read: `next()` a word, `next(0)` an integer,
    // `next(0.0)` a double. When the line has no more words, the default is returned.
    const auto next = [&]<class Value = std::string>(Value value = {}) { return arguments >> value, value; };
    const auto views = client_.getVideoSubscriber();
    if (command == "join") {
      // Declarators are evaluated from left to right, so the words are read in order. As arguments
      // of `join` directly, their order would be unspecified.
      const auto url = next(), invitation = next(), name = next();
      join(url, invitation, name);
    } else if (command == "leave") {
      client_.leaveConferenceSync();
    } else if (command == "tcp") {
      client_.setTcpConnectionForced(true);
    } else if (command == "mute") {
      client_.muteCamera(true);
      client_.muteMicrophone(true);
    } else if (command == "views") {
      const auto count = next(0);
      const auto width = next(0.0), height = next(0.0);
      client_.setMaxParticipants(count);
      views->setLayoutArea({0, 0, width, height});
    } else if (command == "time") {
      change([&] { readsLabels_ = true; });
    } else if (command == "first") {
      await([&] { return firstPicture_.has_value(); });
      // Needs no lock: `take` sets the value only while it is empty, and `join`, which empties it,
      // runs on this same thread.
      return {Milliseconds(*firstPicture_ - joinCalled_).count()};
    } else if (command == "people") {
      return {static_cast<double>(client_.getParticipantList()->size())};
    } else if (command == "seen") {
      return report();
    }
    // Commands without figures give an empty list, for which `main` still prints a line, so the
    // other side can wait for one answer to each command.
    return {};
  }

 private:
  struct Seen {
    double frames = 0, lines = 0;
  };

  template <class Change>
  void change(Change apply) {
    // `apply` runs under the lock, which isn't recursive, so it must not call `change` or `await`
    // itself.
    const std::lock_guard lock(mutex_);
    apply();
    changed_.notify_all();
  }

  template <class Condition>
  void await(Condition holds) {
    std::unique_lock lock(mutex_);
    // The condition is checked under the lock, first before any waiting, so an event that came
    // early isn't missed. The exception isn't caught in `main` and ends the process.
    if (!changed_.wait_for(lock, 60s, holds)) throw std::runtime_error("waited in vain");
  }

  void join(const std::string& url, const std::string& invitation, const std::string& name) {
    // Cleared before the calls that set them again. Otherwise a second join would find the flags
    // of the first and wouldn't wait.
    change([&] { hasSession_ = isJoined_ = false, firstPicture_.reset(); });
    client_.beginSession(url.c_str(), invitation.c_str(), "1.0");
    await([&] { return hasSession_; });
    // Taken once the session exists, so the time to the first picture leaves out the setting up of
    // the session.
    joinCalled_ = steady_clock::now();
    client_.joinConference(name.c_str(), {});
    await([&] { return isJoined_; });
  }

  void take(const VideoRawFrame_tag& frame, bool isOwn) {
    // Read before the lock, so that waiting for it doesn't make the picture look older.
    const auto now = steady_clock::now();
    const std::lock_guard lock(mutex_);
    Seen& seen = isOwn ? own_ : others_;
    ++seen.frames;
    // Heights are summed here and divided in `report`: two frames of 360 lines and one of 720 give
    // a mean of 480.
    seen.lines += frame.height;
    if (isOwn) return;
    if (!firstPicture_) {
      firstPicture_ = now;
      changed_.notify_all();
    }
    // Reading labels costs processor time, so it is off until the command "time", and then stays
    // on.
    if (!readsLabels_) return;
    const auto picture =
        ZarVideoFrameWrap(kZarBGRA, {frame.width, frame.height}, {frame.pixels, frame.dataSize}, nullptr, frame.pitch);
    if (const auto label = ZarPictureRead(*picture)) ages_.push_back(Milliseconds(ZarPictureAge(*label, now)).count());
  }

  /// Since the last time: the others' frames and their mean height, the same of the own, and the median age.
  std::vector<double> report() {
    // Taking the values also resets them, so a caller can start a period by asking once and
    // ignoring the answer.
    const std::lock_guard lock(mutex_);
    const Seen others = std::exchange(others_, {}), own = std::exchange(own_, {});
    auto ages = std::exchange(ages_, {});
    std::ranges::sort(ages);
    // The divisor of at least 1 gives a mean of 0 when no frame came. With four ages the median is
    // the third, the upper of the middle two.
    return {others.frames, others.lines / std::max(others.frames, 1.0), own.frames,
            own.lines / std::max(own.frames, 1.0), ages.empty() ? 0 : ages[ages.size() / 2]};
  }

  void onBeginSessionSuccess(const KtSessionInfo_tag&, const KtLogoInfo&) override {
    change([&] { hasSession_ = true; });
  }
  void onJoinedConference(const KtJoinedConferenceInfo_tag&) override {
    change([&] { isJoined_ = true; });
  }

  // Only a reference: the client must outlive this object, which `main` ensures by creating it
  // first.
  KtClient& client_;
  steady_clock::time_point joinCalled_;

  // Guards the fields below. `joinCalled_` needs no lock, since only the command thread uses it.
  std::mutex mutex_;
  std::condition_variable changed_;
  bool hasSession_ = false, isJoined_ = false, readsLabels_ = false;
  std::optional<steady_clock::time_point> firstPicture_;
  std::map<const IVideoRenderer*, boost::shared_ptr<IVideoRenderer>> views_;
  Seen own_, others_;
  std::vector<double> ages_;
};

}  // namespace

int main(int, char** argv) {
  KtClient::initialize(argv[1], KT_LOG_INFO, "", 1, 1 << 26, 1, KT_PLATFORM_DEFAULT);
  {
    const auto client = KtClient::createInstance();
    const auto application = boost::make_shared<Application>(*client);
    const auto views = client->getVideoSubscriber();
    // The sink and the renderer signal are connected before the logic starts, so that no early
    // event is lost.
    client->setClientEventSink(application);
    views->connectRendererAddedSignal([&](const auto& view) { application->show(view); });
    client->startLogic();
    client->changeIsLocalCameraQualityCpuUsageAutomaticLimitterEnabled(false);  // the load is the other applications'
    client->setTcpConnectionForced(false);
    client->setVideoPreferences(k720p30);
    views->setLayoutPolicy(ovra5::IVideoSubscriber::FULL_FLAT_LAYOUT_POLICY);
    views->setLayoutArea({0, 0, 1280, 720});
    for (std::string line, command; std::getline(std::cin, line);) {
      std::istringstream words(line);
      words >> command;
      for (const double number : application->run(command, words)) std::cout << number << ' ';
      // Must flush, not just end the line: standard output to a pipe is buffered, and the other
      // side would wait for the answer.
      std::cout << std::endl;
    }
    // Stopped while the application and client still exist; both are gone before `finalize`.
    client->stopLogic();
  }
  KtClient::finalize();
}
