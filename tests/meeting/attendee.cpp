// meeting-attendee FOLDER   an application that is steered through its standard input, and logs into the folder.
//
// Each command is answered with one line: "= " and what the application now sees, as JSON.
#include <fcntl.h>
#include <malloc.h>
#include <picojson.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <fstream>
#include <iostream>
#include <map>
#include <mutex>
#include <sstream>

#include <boost/make_shared.hpp>

#include "ktlite/ktlite.h"
#include "platform/synthetic/picture.h"
#include "tests/kit/soak.h"
#include "tests/meeting/frametiming.h"
#include "tests/meeting/stallwatch.h"

namespace {

using ovra5::IVideoRenderer, ovra5::KtClient;
using Json = picojson::value;

constexpr int kStatisticsIntervalMs = 500;
// Shared by share and draw, so the pictures drawn have the size that the board was announced with.
constexpr ZarVideoSize kBoardSize{640, 360};

Json number(double value) { return Json(value); }

// Commands come in through run, and status reports the result. In between, the client's callbacks
// record what happens, so the state that both sides touch is reached through change(). A command
// doesn't wait for its outcome: whoever steers the program has to ask again until the status shows
// it.
class Attendee final : public IClientEventSink {
 public:
  explicit Attendee(KtClient& client) : client_(client) {}

  void show(const boost::shared_ptr<IVideoRenderer>& renderer) {
    // The handlers below hold only the address. A shared pointer in them would let the renderer
    // keep itself alive through its own signals.
    const auto* const key = renderer.get();
    // The entry must exist before the frame signal is connected, because the frame handler ignores
    // renderers it doesn't find.
    change([&] { views_[key].renderer = renderer; });
    renderer->connectRawFrameSignal([this, key](const VideoRawFrame_tag& frame) {
      // The frame is kept for later status calls, so its pixels are copied. This happens before
      // the lock is taken, which keeps the locked part short.
      const auto pixels = std::make_shared<std::vector<std::uint8_t>>(frame.pixels, frame.pixels + frame.dataSize);
      change([&] {
        // Without this check, a frame arriving after the disposal would create a new entry through
        // operator[], with a null renderer that describe would then dereference.
        if (!views_.contains(key)) return;
        views_[key].frame = ZarVideoFrameWrap(kZarBGRA, {frame.width, frame.height}, *pixels, pixels, frame.pitch);
        ++views_[key].frames;
        views_[key].timing.add(*views_[key].frame);
      });
    });
    // The extracted entry is returned out of change(), so the view, and perhaps the last reference
    // to its renderer, is destroyed after the mutex is released.
    renderer->connectDisposeSignal([this, key] { change([&] { return views_.extract(key); }); });
  }

  void run(const std::string& command, std::istream& arguments) {
    // Reads the next word as the type of its default: next() gives a string, next(0) an int,
    // next(0.0) a double. A missing or unreadable number gives 0, a missing word an empty string.
    const auto next = [&]<class Value = std::string>(Value value = {}) { return arguments >> value, value; };
    if (command == "join") {
      // Declarators are evaluated from left to right, unlike function arguments, so the words are
      // read in the order URL, invitation, name.
      const auto url = next(), invitation = next();
      // The name must be stored before beginSession, since onBeginSessionSuccess joins with it.
      change([&] { name_ = next(), state_ = "joining"; });
      client_.beginSession(url.c_str(), invitation.c_str(), "1.0");
    } else if (command == "leave") {
      client_.leaveConferenceSync();
    } else if (command == "go") {
      client_.leaveConferenceAsync();
    } else if (command == "forget") {
      change([&] { endings_.clear(); });
    } else if (command == "admit") {
      // The list is taken and emptied in one step. The client is then called without the lock, and
      // a request that arrives meanwhile waits for the next "admit".
      for (const auto& who : change([&] { return std::exchange(waiting_, {}); }))
        client_.acceptJoinConference({}, {who.displayName, who.token, KT_JOIN_ALLOWED});
    } else if (command == "camera") {
      // Only "off" mutes; any other word, or none, unmutes. The microphone works the same way.
      client_.muteCamera(next() == "off");
    } else if (command == "microphone") {
      client_.muteMicrophone(next() == "off");
    } else if (command == "translate") {
      client_.startTranslation({"", "ja", "ja"}, {}, "", "", false);
    } else if (command == "udp" || command == "tcp") {
      // "udp" merely stops forcing TCP.
      client_.setTcpConnectionForced(command == "tcp");
    } else if (command == "proxy") {
      const auto port = next(0);
      const auto user = next(), password = next();
      client_.setProxySetting("127.0.0.1", port, user, password);
    } else if (command == "area") {
      const auto width = next(0.0), height = next(0.0);
      client_.getVideoSubscriber()->setLayoutArea({0, 0, width, height});
    } else if (command == "views") {
      client_.setMaxParticipants(next(0));
    } else if (command == "preset") {
      client_.setVideoPreferences(next(0));
    } else if (command == "send") {
      client_.setSendMaxKBPS(next(0u));
    } else if (command == "receive") {
      client_.setRecvMaxKBPS(next(0u));
    } else if (command == "mark") {
      change([&] {
        for (auto& [key, view] : views_) view.timing.mark();
      });
    } else if (command == "share") {
      share(next());
    } else if (command == "draw") {
      draw(next(0u));
    } else if (command == "save") {
      saveShare(next());
    }
  }

  // Questions to the client and the costly look at the pictures come first, without the lock. The
  // state recorded by the callbacks is then read under a single lock, so its parts fit together.
  Json status() {
    picojson::array people, views;
    const auto others = client_.getParticipantList();
    for (const auto& who : *others) people.emplace_back(who->displayName);
    // Works on a copy of the views, so frames can go on arriving while the pictures are being
    // compared.
    for (const auto& [key, view] : change([&] { return views_; })) views.push_back(describe(view));
    const auto devices = selectedDevices();
    // uordblks counts the bytes in use within malloc's arenas, hblkhd those in blocks mapped
    // separately. Large buffers such as frames may appear only in the second, so both are added.
    const auto heap = mallinfo2();
    return change([&] {
      return Json(picojson::object{{"state", Json(state_)},
                                   {"heap", number(heap.uordblks + heap.hblkhd)},
                                   {"stall", number(stalls_.take().count())},
                                   {"endings", Json(endings_)},
                                   {"devices", Json(devices)},
                                   {"waiting", number(waiting_.size())},
                                   {"people", Json(people)},
                                   {"captions", Json(captions_)},
                                   {"views", Json(views)},
                                   {"streams", Json(streams_)}});
    });
  }

 private:
  struct View {
    boost::shared_ptr<IVideoRenderer> renderer;
    std::optional<ZarVideoFrame> frame;
    int frames = 0;
    test::FrameTiming timing;
  };

  // Runs apply under the mutex and returns its result by value. The mutex isn't recursive, so
  // apply must not call change() again, nor call the client where that could lead to a callback
  // here.
  template <class Change>
  std::invoke_result_t<Change> change(Change apply) {
    const std::lock_guard lock(mutex_);
    return apply();
  }

  static Json describe(const View& view) {
    const auto rect = view.renderer->getRect();
    // The label is empty if no frame has come yet or no picture can be read from it. The picture
    // is then reported as -1, which draw can't produce from its unsigned number, and the psnr as
    // 0.
    const auto label = view.frame ? ZarPictureRead(*view.frame) : std::nullopt;
    return Json(picojson::object{{"name", Json(view.renderer->getDisplayName())},
                                 {"isShare", Json(view.renderer->isContent())},
                                 {"isLocal", Json(view.renderer->isLocal())},
                                 {"area", number(rect.width * rect.height)},
                                 {"frames", number(view.frames)},
                                 {"longestStill", number(view.timing.longestStill().count())},
                                 {"delay", number(view.timing.meanDelay().count())},
                                 {"picture", number(label ? label->picture : -1.0)},
                                 {"psnr", number(label ? ZarPicturePsnr(*view.frame).value_or(0) : 0)}});
  }

  picojson::array selectedDevices() const {
    picojson::array kinds;
    for (const auto& [type, kind] :
         {std::pair(KT_DEVICE_CAMERA, "camera"), std::pair(KT_DEVICE_MICROPHONE, "microphone"),
          std::pair(KT_DEVICE_SPEAKER, "speaker")}) {
      // The id itself isn't reported; only the success of the call decides whether the kind is
      // listed.
      if (std::string id; client_.getDeviceConfiguration()->getCurrentDeviceId(type, id)) kinds.emplace_back(kind);
    }
    return kinds;
  }

  /// "screen", "board", "nothing", or the title of a window.
  void share(const std::string& what) {
    if (what == "nothing") {
      client_.stopSharing();
      client_.willStopSharingRequest({}, sharingType_);
      return;
    }
    const auto shareable = client_.getWindowsAndDesktops();
    if (what == "board") client_.shareImageData(kBoardSize.width, kBoardSize.height);
    // Returns before the request below, so no screen share is announced when there is no screen.
    if (what == "screen" && shareable->desktops.empty()) return;
    if (what == "screen") client_.shareSysDesktop(shareable->desktops.front().id, false);
    for (const auto& window : shareable->windows) {
      if (window.name == what) client_.shareAppWindow(window.id);
    }
    // A board counts as an application here. The type is remembered because "nothing" has to name
    // it again when stopping.
    sharingType_ = what == "screen" ? SharingType::Desktop : SharingType::Application;
    client_.willStartSharingRequest({}, sharingType_, false);
  }

  void draw(std::uint32_t picture) {
    const auto frame = ZarVideoFrameToBGRA(*ZarPictureDraw({picture, 0}, kBoardSize, pool_), pool_);
    // The length is 640 * 360 * 4 = 921600 bytes, which requires rows that follow one another
    // without padding, 2560 bytes each.
    client_.putLegacyWhiteboardImage(frame->planes[0].data, kBoardSize.width, kBoardSize.height,
                                     kBoardSize.width * kBoardSize.height * 4);
  }

  /// Width and height as a line of text, and then the green of each pixel.
  void saveShare(const std::string& path) {
    std::ofstream file(path);
    // Without a share that has a frame the file stays empty; several shares are written one after
    // another.
    for (const auto& [key, view] : change([&] { return views_; })) {
      if (!view.frame || !view.renderer->isContent()) continue;
      const auto& plane = view.frame->planes[0];
      file << view.frame->width << ' ' << view.frame->height << '\n';
      for (std::size_t y = 0; y < view.frame->height; ++y) {
        // In BGRA the green is the second byte of four. With a pitch of 2560, the pixel at x = 2,
        // y = 1 has it at 2560 + 8 + 1 = 2569. Using the pitch skips any padding at the end of a
        // row.
        for (std::size_t x = 0; x < view.frame->width; ++x) file << plane.data[y * plane.pitch + 4 * x + 1];
      }
    }
  }

  void onBeginSessionSuccess(const KtSessionInfo_tag&, const KtLogoInfo&) override {
    // The name is copied out under the lock, and the temporary string lives until joinConference
    // returns, so the pointer stays valid during the call.
    client_.joinConference(change([&] { return name_; }).c_str(), {});
  }
  void onJoinToLobbySuccess() override { become("lobby"); }
  void onJoinedConference(const KtJoinedConferenceInfo_tag&) override {
    client_.startStatisticsInfo(kStatisticsIntervalMs);
    become("joined");
  }
  void onBeginSessionFailed(const KtErrorInfo_tag& why) override { end(why); }
  void onJoinConferenceFailed(const KtErrorInfo_tag& why) override { end(why); }
  void onLeavedConference(const KtErrorInfo_tag& why) override { end(why); }
  void onConfirmJoinParticipant(const KtJoinParticipantRequest_tag& who) override {
    change([&] { waiting_.push_back(who); });
  }

  void onTranscribeRelatedInfo(const KtTranscribeRelatedInfo& info) override {
    for (const auto& entry : info) {
      // An entry can be of several kinds, and only speech is kept. The variant holds a pointer, so
      // get_if yields a pointer to a pointer.
      if (const auto* const* speech = std::get_if<const KtTranscribeSpeech_tag*>(&entry))
        change([&] { captions_.emplace_back((*speech)->fromMessage); });
    }
  }

  // The table is built anew from each notice and replaces the old one, so a stream that has ended
  // disappears. Streams of the same name overwrite each other: if the camera sends several, the
  // last one listed remains.
  void onConferenceStatisticsNotice(const KtConferenceStatisticsNotice& notice) override {
    picojson::object streams;
    const auto add = [&](const std::string& name, const std::string& codec, double bitRate, double height = 0) {
      streams[name] =
          Json(picojson::object{{"codec", Json(codec)}, {"bitRate", Json(bitRate)}, {"height", Json(height)}});
    };
    for (const auto& camera : notice.statistics.localCameraStats) {
      for (const auto& sent : camera.remoteRendererStreams)
        add("camera", sent.codecName, sent.sendNetworkBitRate, sent.height);
    }
    for (const auto& user : notice.statistics.userStats) {
      for (const auto& room : user.roomStats) {
        for (const auto& who : room.participantStats) {
          for (const auto& source : who.remoteCameraStats)
            add(who.name + "'s camera", source.codecName, source.receiveNetworkBitRate, source.height);
          // No height is passed for sound, so it is reported as 0.
          for (const auto& source : who.remoteMicrophoneStats)
            add(who.name + "'s microphone", source.codecName, source.receiveNetworkBitRate);
        }
      }
    }
    change([&] { streams_ = streams; });
  }

  void become(const std::string& state) {
    change([&] { state_ = state; });
  }
  // Category 3 with error number 7 adds the ending "3/7" and gives the state "failed with 7". The
  // ending is added first, so a status that shows the new state also contains its ending.
  void end(const KtErrorInfo_tag& why) {
    change([&] { endings_.emplace_back(std::to_string(why.category) + '/' + std::to_string(why.errorNumber)); });
    become(why.errorNumber == KT_ERROR_LEFT ? "left" : "failed with " + std::to_string(why.errorNumber));
  }

  // Only a reference: main declares the client before the attendee, so its own pointer to the
  // client is released last.
  KtClient& client_;
  ZarBufferPool pool_;
  test::StallWatch stalls_;
  // Used only by commands, which run one at a time, and therefore not guarded by the mutex.
  SharingType sharingType_ = SharingType::Application;

  // Guards the members declared below it.
  std::mutex mutex_;
  std::string name_, state_ = "idle";
  std::vector<KtJoinParticipantRequest_tag> waiting_;
  std::map<const IVideoRenderer*, View> views_;
  picojson::object streams_;
  picojson::array endings_, captions_;
};

/// Hides /proc/stat: the stack shrinks the camera when the machine is busy, and here other attendees and tests are the
/// load. Where the system allows no namespace of its own, the load stays visible.
void hideProcessorLoad() {
  // With enough privilege a mount namespace alone will do. Otherwise a user namespace is created
  // along with it, in which the process may mount.
  if (unshare(CLONE_NEWNS) != 0) {
    // Read beforehand, because in the new user namespace the ids are unmapped until the files
    // below are written.
    const auto user = getuid(), group = getgid();
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return;
    std::ofstream("/proc/self/uid_map") << user << ' ' << user << " 1";
    // The kernel lets an unprivileged process write gid_map only after setgroups has been denied,
    // so this order matters.
    std::ofstream("/proc/self/setgroups") << "deny";
    std::ofstream("/proc/self/gid_map") << group << ' ' << group << " 1";
  }
  // /proc is made private first, so the mount over /proc/stat doesn't spread to other namespaces.
  // Readers of /proc/stat then find it empty.
  if (mount(nullptr, "/proc", nullptr, MS_PRIVATE, nullptr) == 0)
    mount("/dev/null", "/proc/stat", nullptr, MS_BIND, nullptr);
}

/// Into the network namespace of this file, if the test has given one.
bool enterNetwork(const char* file) { return !file || setns(open(file, O_RDONLY | O_CLOEXEC), CLONE_NEWNET) == 0; }

}  // namespace

int main(int, char** argv) {
  // Both namespace changes come before initialize: setns moves only the calling thread, and
  // threads started later inherit its namespace. The network goes first, since a new user
  // namespace could take away the right to enter it.
  if (!enterNetwork(std::getenv("ATTENDEE_NETWORK"))) return EXIT_FAILURE;
  // Not for programs in a chroot: in another mount namespace they could no longer find out their own path.
  if (!std::getenv("ATTENDEE_SEES_LOAD")) hideProcessorLoad();
  // A line for each packet would fill the disk in a long meeting.
  const char* const stackLog = test::isSoak() && !std::getenv("KEEP_LOGS") ? "warning" : "leave";
  KtClient::initialize(argv[1], KT_LOG_LEAVE, stackLog, 1, 1 << 30, 1, KT_PLATFORM_DEFAULT);
  {
    // The block makes sure that both local pointers are released before finalize.
    const auto client = KtClient::createInstance();
    const auto attendee = boost::make_shared<Attendee>(*client);
    client->setClientEventSink(attendee);
    client->getVideoSubscriber()->connectRendererAddedSignal([&](const auto& view) { attendee->show(view); });
    client->startLogic();
    client->changeIsLocalCameraQualityCpuUsageAutomaticLimitterEnabled(false);  // the load is the other attendees'
    client->getVideoSubscriber()->setLayoutArea({0, 0, 1280, 720});
    for (std::string line, command; std::getline(std::cin, line);) {
      std::istringstream words(line);
      words >> command;
      attendee->run(command, words);
      // One answer follows each line, even for an unknown command. endl flushes it, or a program
      // waiting at the other end of a pipe might never see it.
      std::cout << "= " << attendee->status().serialize() << std::endl;
    }
    client->stopLogic();
  }
  KtClient::finalize();
}
