// A video subscriber in a meeting that the test steps by hand: nothing happens on other threads, and no time passes by
// itself. The application behaves as it should: it keeps every renderer until the dispose signal.
#pragma once

#include <algorithm>
#include <array>
#include <future>
#include <map>
#include <set>
#include <string>
#include <vector>

#include <boost/make_shared.hpp>

#include "src/conference/isharingrequests.h"
#include "src/conference/remotedesktopinfo.h"
#include "src/videosubscriber/imageprocessing/iimageprocessingmanager.h"
#include "src/videosubscriber/videosubscriber.h"
#include "tests/kit/fakeadapter.h"
#include "tests/kit/manualclock.h"

namespace test {

namespace imageProcessing = ovra5::core::conference::videoSubscriber::imageProcessing;

/// Converts at once and without looking at a pixel. Like the real one, it shrinks pictures to whole pixels.
class InstantImages final : public imageProcessing::IImageProcessingManager {
 public:
  bool start() override { return true; }
  void unsubscribe() override {}
  void stop() override {}
  boost::shared_ptr<imageProcessing::IImageProcesser> createI420ImageProcesser() override {
    return boost::make_shared<Processer>();
  }
  boost::shared_ptr<imageProcessing::IImageProcesser> createBgraImageProcesser() override {
    return boost::make_shared<Processer>();
  }

 private:
  // Emits from inside process(), so the picture has reached its subscribers when the call returns.
  // Only the size of the image means anything: its pixels point at the frame's first plane as it
  // is.
  struct Processer final : imageProcessing::IImageProcesser {
    bool start() override { return true; }
    void setMaximumSize(std::uint32_t, std::uint32_t height) override { maxHeight = height; }
    bool process(const ovra5::core::conference::TemporaryLocalVideoFrame& frame) override {
      // Zero stands for no limit, and a smaller picture is never enlarged. The maximum width is
      // ignored.
      const bool isShrunk = maxHeight != 0 && maxHeight < frame.height;
      // Integer division cuts the width down: 16 x 9 at a maximum height of 4 becomes 16 * 4 / 9 =
      // 7 wide.
      const std::uint32_t width = isShrunk ? frame.width * maxHeight / frame.height : frame.width;
      images.on_next({width, isShrunk ? maxHeight : frame.height, frame.plane0, std::int32_t(width) * 4});
      return true;
    }
    void stop() override { images.on_completed(); }
    rxcpp::observable<ovra5::core::conference::TemporaryBgraImage> rxBgraImage() override {
      return images.get_observable();
    }
    rxcpp::subjects::subject<ovra5::core::conference::TemporaryBgraImage> images;
    std::uint32_t maxHeight = 0;
  };
};

/// What goes to the meeting's signalling, one line each.
class RecordedRequests final : public ovra5::ISharingRequests {
 public:
  using Request = boost::shared_ptr<IAsyncRequest>;
  using Text = std::string;

  int requestRemotePointing(const Request& request, const Text& uri) override {
    // Kept so that a test can get at the request after the call has returned.
    last = request;
    return note("request " + uri);
  }
  int remotePointing(const Request& request, const Text& uri, const KtRemotePointing_tag& position) override {
    return note("point " + uri + " " + std::to_string(position.point.x) + (request ? "" : " without request"));
  }
  int releaseRemotePointing(const Request&, const Text& uri) override { return note("release " + uri); }
  int showOverlayCursorRequest(const Request&, const KtCursorPosition_tag&) override { return note("show"); }
  int moveOverlayCursorRequest(const Request&, const KtCursorPosition_tag& position) override {
    return note("move " + std::to_string(int(position.x)));
  }
  int hideOverlayCursorRequest(const Request&) override { return note("hide"); }
  int getPublishListRequest(const Request&, const std::vector<DovanPublishSharingState_tag>& shares) override {
    Text line = "list";
    for (const auto& share : shares) line += " " + share.participantId;
    return note(line);
  }

  // Hands over the lines and empties the list, so the next check sees only what came since.
  std::vector<Text> take() { return std::exchange(lines_, {}); }
  Request last;

 private:
  int note(Text line) {
    lines_.push_back(std::move(line));
    return 0;
  }
  std::vector<Text> lines_;
};

struct Participants {
  // The infos get their full number before their addresses are taken, since a growing vector would
  // move them. A copy of this object would still point at the infos of the one it was copied from.
  explicit Participants(const std::vector<std::string>& ids) : ids_(ids), infos(ids.size()) {
    for (std::size_t i = 0; i < ids_.size(); ++i) {
      infos[i].participantId = infos[i].displayName = ids_[i].c_str();
      pointers.push_back(&infos[i]);
    }
  }
  std::vector<std::string> ids_;
  std::vector<KtParticipantInfo_tag> infos;
  std::vector<const KtParticipantInfo_tag*> pointers;
};

// Joins the subscriber, a fake adapter and a scheduler that runs only when told to. Methods such
// as enter(), share() and speak() change what the adapter reports but run nothing; call settle()
// afterwards to let the subscriber react. join(), leave() and stop() settle by themselves.
class Meeting {
 public:
  using Renderer = boost::shared_ptr<ovra5::IVideoRenderer>;

  Meeting() {
    subscriber->connectRendererAddedSignal([this](const Renderer& renderer) {
      renderers.push_back(renderer);
      // Captures the plain pointer, because a shared one held by the renderer's own signal would
      // keep the renderer alive for good.
      renderer->connectDisposeSignal([this, raw = renderer.get()] {
        std::erase_if(renderers, [&](const Renderer& each) { return each.get() == raw; });
      });
    });
  }
  ~Meeting() { stop(); }

  bool start() { return subscriber->start(adapter, boost::make_shared<InstantImages>()); }
  void stop() {
    subscriber->unsubscribe();
    // stop() runs on another thread while this one goes on stepping the scheduler. If it waited
    // for scheduled work from this thread, nobody would be left to run that work.
    auto stopping = std::async(std::launch::async, [this] { subscriber->stop(); });
    while (stopping.wait_for(std::chrono::milliseconds(0)) != std::future_status::ready) settle();
    settle();
  }

  void join(const std::string& selfId = "me") {
    adapter->joinLocally(selfId);
    const Participants self({selfId});
    KtJoinedConferenceInfo_tag info;
    info.selfParticipant = self.pointers[0];
    subscriber->onJoinedConference(requests, info);
    settle();
  }
  void leave() {
    subscriber->onLeftConference();
    subscriber->resetRemoteDesktopInfos();
    settle();
  }

  /// Lets everything happen that is due now. As in the real stack, a source that nobody watches any more ends, and one
  /// that is watched brings pictures while there is a device.
  void settle() {
    // Repeats until a round runs no work and sees no watch or unwatch, since answering one of
    // these can make more work due.
    for (bool isBusy = true; isBusy;) {
      isBusy = scheduler.run_until_idle() > 0;
      for (const std::string& call : adapter->takeCalls()) {
        calls.push_back(call);
        // "unwatch" has seven letters and "watch" five; what remains is the name used in the sets,
        // such as "RemoteCamera alice". The cut comes before the kind of call is known, so a call
        // needs at least that many characters, or substr throws.
        const std::string source = call.substr(call.starts_with("un") ? 7 : 5);
        if (call.starts_with("unwatch")) {
          watched.erase(source);
          // A source without a device has had its frames ended by setLive() already.
          if (live.contains(source)) adapter->endFrames(source);
        } else if (call.starts_with("watch")) {
          watched.insert(source);
          fresh.insert(source);
        } else {
          continue;
        }
        isBusy = true;
      }
      // Goes through a set taken out beforehand, so a source put back below waits for the next
      // round. One watched and unwatched within the same round gets no picture.
      for (const std::string& source : std::exchange(fresh, {})) {
        if (!watched.contains(source)) continue;
        if (live.contains(source)) {
          // A watch brings one picture, because the source has left the fresh set by now.
          adapter->send(source, picture);
        } else {
          fresh.insert(source);  // until the device appears
        }
      }
    }
  }
  /// The device behind a source appears or goes.
  void setLive(const std::string& source, bool isLive) {
    // Sends nothing itself: settle() delivers the picture if somebody watches. Switching off a
    // source that isn't live does nothing, so exit() needn't know what the participant had.
    if (isLive) {
      live.insert(source);
    } else if (live.erase(source) > 0) {
      adapter->endFrames(source);
    }
  }

  void enter(const std::string& key, bool hasCamera = true) {
    adapter->join(key);
    order.push_back(key);
    adapter->setDynamicParticipants(order);
    if (hasCamera) {
      // The device is there before it is announced, so a watch that follows finds it live. A
      // newcomer ranks last.
      setLive("RemoteCamera " + key, true);
      adapter->addRemoteCamera(key);
    }
  }
  void exit(const std::string& key) {
    // These checks have to come before setLive(), which takes the names out of the set they look
    // into.
    if (live.contains("RemoteCamera " + key)) adapter->removeRemoteCamera(key);
    if (live.contains("RemoteWindowShare " + key)) adapter->removeRemoteWindowShare(key);
    setLive("RemoteCamera " + key, false);
    setLive("RemoteWindowShare " + key, false);
    std::erase(order, key);
    adapter->leave(key);
    adapter->setDynamicParticipants(order);
  }
  void speak(const std::string& key) {
    // Moves the speaker to the front: with alice, bob, carol, speak("carol") gives carol, alice,
    // bob.
    std::erase(order, key);
    order.insert(order.begin(), key);
    adapter->setDynamicParticipants(order);
  }
  void share(const std::string& key) {
    setLive("RemoteWindowShare " + key, true);
    adapter->addRemoteWindowShare(key);
  }
  void unshare(const std::string& key) {
    adapter->removeRemoteWindowShare(key);
    setLive("RemoteWindowShare " + key, false);
  }
  void selectCamera(bool isSelected) {
    setLive("LocalCamera", isSelected);
    adapter->selectCamera(isSelected ? "camera" : "");
  }

  /// "alice" for a camera, "alice shares" for a share.
  static std::string nameOf(const Renderer& renderer) {
    const std::string id = renderer->getParticipantFullId();
    // Cuts "alice" out of an id like "x:alice;y". Without a colon, npos + 1 wraps to 0 and the
    // name begins at the start; without a semicolon it reaches to the end.
    const auto begin = id.find(':') + 1;
    return id.substr(begin, id.find(';') - begin) + (renderer->getType() == 1 ? " shares" : "");
  }
  std::vector<std::string> tiles() const {
    std::vector<std::string> names;
    for (const Renderer& each : renderers) names.push_back(nameOf(each));
    // Sorted, so that expectations don't depend on the order in which renderers were added.
    std::sort(names.begin(), names.end());
    return names;
  }
  Renderer tile(const std::string& name) const {
    for (const Renderer& each : renderers) {
      if (nameOf(each) == name) return each;
    }
    // Null tells a test that there is no such tile.
    return nullptr;
  }

  // The scheduler, clock and adapter come before the subscriber because members are built in this
  // order and destroyed in reverse: the subscriber is made from the first two, and the held
  // renderers go before it does.
  rxcpp::schedulers::test_scheduler scheduler;
  std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  boost::shared_ptr<FakeAdapter> adapter = boost::make_shared<FakeAdapter>();
  boost::shared_ptr<RecordedRequests> requests = boost::make_shared<RecordedRequests>();
  boost::shared_ptr<ovra5::VideoSubscriber> subscriber =
      boost::make_shared<ovra5::VideoSubscriber>(rxcpp::observe_on_one_worker(scheduler), clock);

  std::vector<Renderer> renderers;  // that the application holds
  std::vector<std::string> order;   // of the participants, as the stack ranks them
  std::vector<std::string> calls;   // to the adapter, all of them
  // Sources with a watch not yet taken back, sources with a device, and sources still waiting for
  // the picture that a watch brings.
  std::set<std::string> watched, live, fresh;
  const Picture picture{Picture::Format::I420, 16, 9};
};

}  // namespace test
