// Joins a meeting, shows it in a window if there is a display, tells what happens there, and leaves on Ctrl-C.
//
//   ktlite-meeting SERVICE INVITATION NAME [PICTURE.png]
//
// The picture shows the meeting as it was at the end.
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <iomanip>
#include <iostream>
#include <sstream>

#include <boost/make_shared.hpp>

#include "ktlite/ktlite.h"
#include "wall.h"
#include "window.h"

using ovra5::KtClient;

namespace {

constexpr timespec kFrameTime{.tv_sec = 0, .tv_nsec = 1'000'000'000 / 30};

const auto begin = std::chrono::steady_clock::now();

/// One line with the time, also when several threads have something to say.
template <class... Parts>
void say(const Parts&... parts) {
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
  std::ostringstream line;
  line << std::fixed << std::setprecision(3) << std::setw(7) << time.count() << " s  ";
  (line << ... << parts) << '\n';
  std::cout << line.str() << std::flush;
}

/// Hears what happens. The engine calls from its own threads.
class Host final : public IClientEventSink, public IChatEventSink {
 public:
  Host(KtClient& client, std::string name) : client_(client), name_(std::move(name)) {}

  bool hasFailed() const { return hasFailed_; }

 private:
  void onBeginSessionSuccess(const KtSessionInfo_tag&, const KtLogoInfo&) override {
    client_.joinConference(name_.c_str(), {});
  }
  void onJoinedConference(const KtJoinedConferenceInfo_tag& meeting) override {
    std::string others;
    for (std::uint32_t i = 0; i < meeting.participantCount; ++i)
      others += std::string(i == 0 ? " with " : ", ") + meeting.participants[i]->displayName;
    say("You are in \"", meeting.conferenceStatus->conferenceName, '"', others);
  }
  void onParticipantJoined(const KtParticipantInfo_tag& who) override { say(who.displayName, " joins"); }
  void onParticipantLeft(const KtParticipantInfo_tag& who) override { say(who.displayName, " leaves"); }
  void onPublishSharingStarted(const DovanPublishSharingState_tag& share) override {
    say(share.displayName, " shares a screen");
  }
  void onPublishSharingStopped(const DovanPublishSharingState_tag& share) override {
    say(share.displayName, " shares no longer");
  }
  void onChatMessageAdded(const KtChatLog_tag* message) override {
    say(message->displayName, " writes: ", message->message);
  }
  void onJoinToLobbySuccess() override { say("You are in the lobby until somebody lets you in"); }
  void onReconnectRunning() override { say("The connection was lost; trying again"); }

  void onRequireVersionUpdate(const char* version) override { fail("The service wants version ", version); }
  void onBeginSessionFailed(const KtErrorInfo_tag& why) override {
    fail("There is no session: error ", why.errorNumber);
  }
  void onJoinConferenceFailed(const KtErrorInfo_tag& why) override { fail("You can't join: error ", why.errorNumber); }
  void onLeavedConference(const KtErrorInfo_tag& why) override {
    if (why.errorNumber != KT_ERROR_LEFT) return fail("The meeting is over for you: ", why.errorNumber);
    say("You have left");
  }
  template <class Reason>
  void fail(const char* what, const Reason& reason) {
    say(what, reason);
    hasFailed_ = true;
    kill(getpid(), SIGTERM);  // what main waits for
  }

  KtClient& client_;
  const std::string name_;
  std::atomic<bool> hasFailed_ = false;
};

/// Takes part until one of `signals` comes or the window is closed. False when something went wrong.
bool attend(const char* service, const char* invitation, const char* name, const char* pngFile,
            const sigset_t& signals) {
  Wall wall;
  const auto client = KtClient::createInstance();
  const auto host = boost::make_shared<Host>(*client, name);
  client->setClientEventSink(host);
  client->setChatEventSink(host);
  const auto views = client->getVideoSubscriber();
  views->connectRendererAddedSignal([&](const boost::shared_ptr<ovra5::IVideoRenderer>& view) {
    wall.add(view);
    say("There is a picture of ", view->getDisplayName(), view->isContent() ? "'s screen" : "");
  });
  if (client->startLogic() != KT_SUCCESS) {
    say("The engine doesn't start; its log in this folder tells why");
    return false;
  }

  KtLayoutRect_tag area;
  const auto resize = [&](double width, double height) {
    area = {0, 0, width, height};
    views->setLayoutArea(area);
  };
  resize(1280, 720);
  const auto window = Window::open("ktlite", area.width, area.height);

  say("Joining");
  client->beginSession(service, invitation, "1.0");
  while (sigtimedwait(&signals, nullptr, &kFrameTime) < 0) {
    if (!window) continue;
    if (!window->poll(resize)) break;
    window->paint([&](cairo_t* to) { wall.draw(to); });
  }

  for (const auto& place : wall.places()) say("  ", place);
  const bool isSaved = !pngFile || wall.save(pngFile, area.width, area.height);
  if (!isSaved) say("Can't write ", pngFile);
  client->leaveConferenceSync();
  client->stopLogic();
  return isSaved && !host->hasFailed();
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) {
    std::cerr << "ktlite-meeting SERVICE INVITATION NAME [PICTURE.png]\n";
    return 2;
  }
  // Ctrl-C is waited for, so no thread may take it; the engine's threads inherit this.
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  sigprocmask(SIG_BLOCK, &signals, nullptr);

  constexpr unsigned kKeptLogs = 5, kLogSize = 1 << 20, kRotatedLogs = 3;
  KtClient::initialize(".", KT_LOG_INFO, "", kKeptLogs, kLogSize, kRotatedLogs, KT_PLATFORM_DEFAULT);
  const bool wentWell = attend(argv[1], argv[2], argv[3], argc > 4 ? argv[4] : nullptr, signals);
  KtClient::finalize();
  return wentWell ? 0 : 1;
}
