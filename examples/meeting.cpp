// Joins a meeting, tells what happens there, and leaves on Ctrl-C.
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

using ovra5::KtClient;

namespace {

constexpr int kWidth = 1280, kHeight = 720;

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
    constexpr int kAsYouWished = 600000;
    why.errorNumber == kAsYouWished ? say("You have left") : fail("The meeting is over for you: ", why.errorNumber);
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

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) {
    std::cerr << "ktlite-meeting SERVICE INVITATION NAME [PICTURE.png]\n";
    return 2;
  }
  // Ctrl-C is waited for below, so no thread may take it; the engine's threads inherit this.
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  sigprocmask(SIG_BLOCK, &signals, nullptr);

  KtClient::initialize(".", KT_LOG_INFO, "", 5, 1 << 20, 3, KT_PLATFORM_DEFAULT);
  Wall wall(kWidth, kHeight);
  bool hasFailed = false;
  {
    const auto client = KtClient::createInstance();
    const auto host = boost::make_shared<Host>(*client, argv[3]);
    client->setClientEventSink(host);
    client->setChatEventSink(host);

    const auto views = client->getVideoSubscriber();
    views->connectRendererAddedSignal([&](const boost::shared_ptr<ovra5::IVideoRenderer>& view) {
      wall.add(view);
      say("There is a picture of ", view->getDisplayName(), view->isContent() ? "'s screen" : "");
    });

    client->startLogic();
    views->setLayoutArea({0, 0, kWidth, kHeight});
    say("Joining");
    client->beginSession(argv[1], argv[2], "1.0");
    int signal = 0;
    sigwait(&signals, &signal);

    for (const auto& place : wall.places()) say("  ", place);
    if (argc > 4 && !wall.save(argv[4])) say("Can't write ", argv[4]);
    client->leaveConferenceSync();
    client->stopLogic();
    hasFailed = host->hasFailed();
  }
  KtClient::finalize();
  return hasFailed;
}
