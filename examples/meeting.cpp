// Joins a meeting with this computer's camera, microphone and speaker, shows it in a window if there is a display,
// tells what happens there, and leaves on Ctrl-C.
#include <getopt.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <iomanip>
#include <iostream>
#include <mutex>
#include <optional>
#include <sstream>

#include <boost/make_shared.hpp>

#include "figures.h"
#include "ktlite/ktlite.h"
#include "mainloop.h"
#include "wall.h"
#include "whiteboard.h"
#include "window.h"

using ovra5::KtClient;

namespace {

// About 33 ms. It is the timeout of the wait for signals in `attend`, and so sets the pace of
// drawing.
constexpr timespec kFrameTime{.tv_sec = 0, .tv_nsec = 1'000'000'000 / 30};
constexpr int kStatisticsIntervalMs = 1000;
constexpr char kLogName[] = "ktlite-meeting";

constexpr char kUsage[] = R"(ktlite-meeting [OPTION]... SERVICE INVITATION NAME

  --screen           shares the first screen
  --whiteboard TEXT  shares a board with this text
  --picture FILE     leaves a PNG picture of the meeting as it was at the end
  --tcp              lets sound and pictures take TCP only, through the relay
  --log FILTER       what the conferencing stack writes to the log, such as "info" or "warning debug@ZarSignaling"
)";

// The pointers lead into argv or to literals and own nothing; those not given stay null.
struct Options {
  const char *service{}, *invitation{}, *name{};
  const char *whiteboard{}, *pictureFile{};
  const char* logFilter = "warning";
  bool sharesScreen = false, forcesTcp = false;
};

// Gives nothing for an unknown option, a missing argument or any number of plain arguments but
// three; main then prints the usage.
std::optional<Options> readOptions(int argc, char** argv) {
  constexpr option kOptions[] = {
      {"screen", no_argument, nullptr, 's'},        {"whiteboard", required_argument, nullptr, 'w'},
      {"picture", required_argument, nullptr, 'p'}, {"tcp", no_argument, nullptr, 't'},
      {"log", required_argument, nullptr, 'l'},     {}};
  Options options;
  for (int letter; (letter = getopt_long(argc, argv, "", kOptions, nullptr)) != -1;) {
    switch (letter) {
      case 's':
        options.sharesScreen = true;
        break;
      case 'w':
        options.whiteboard = optarg;
        break;
      case 'p':
        options.pictureFile = optarg;
        break;
      case 't':
        options.forcesTcp = true;
        break;
      case 'l':
        options.logFilter = optarg;
        break;
      default:
        return std::nullopt;
    }
  }
  // getopt_long leaves optind at the first argument that is no option.
  if (argc - optind != 3) return std::nullopt;
  options.service = argv[optind];
  options.invitation = argv[optind + 1];
  options.name = argv[optind + 2];
  return options;
}

// Set before main runs; the times that `say` prints count from here.
const auto begin = std::chrono::steady_clock::now();

/// One line with the time, also when several threads have something to say.
template <class... Parts>
void say(const Parts&... parts) {
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
  // The line is put together in a stream of its own and reaches std::cout in one piece, so that
  // the parts of two threads' lines don't mix.
  std::ostringstream line;
  line << std::fixed << std::setprecision(3) << std::setw(7) << time.count() << " s  ";
  (line << ... << parts) << '\n';
  std::cout << line.str() << std::flush;
}

// Gives "description [category/number additional]", without the last part when it is empty. The
// hint about certificates needs both the number and the additional code to match.
std::string describe(const KtErrorInfo_tag& error) {
  constexpr char kUnknownAuthority[] = "60";  // libcurl's code
  std::ostringstream text;
  text << error.description << " [" << error.category << '/' << error.errorNumber;
  if (!error.additional.empty()) text << ' ' << error.additional;
  text << ']';
  if (error.errorNumber == 140000 && error.additional == kUnknownAuthority)
    text << ". SSL_CERT_FILE names a further authority";
  return text.str();
}

/// Hears what happens. The engine calls from its own threads.
class Host final : public IClientEventSink, public IChatEventSink {
 public:
  // The client, loop and wall are only referred to and must outlive the host; the options are
  // copied.
  Host(KtClient& client, const Options& options, MainLoop& loop, Wall& wall)
      : client_(client), options_(options), loop_(loop), wall_(wall) {}

  bool hasFailed() const { return hasFailed_; }
  // Returns a copy, because an engine thread may replace the lines as soon as the lock is
  // released.
  std::vector<std::string> figures() const {
    const std::lock_guard lock(mutex_);
    return figures_;
  }

 private:
  // The second step of joining: `attend` begins the session, this asks for the meeting, and
  // onJoinedConference starts the shares and the statistics.
  void onBeginSessionSuccess(const KtSessionInfo_tag&, const KtLogoInfo&) override {
    client_.joinConference(options_.name, {});
  }
  // With Ann and Ben there, `others` becomes " with Ann, Ben"; with nobody it stays empty.
  void onJoinedConference(const KtJoinedConferenceInfo_tag& meeting) override {
    std::string others;
    for (std::uint32_t i = 0; i < meeting.participantCount; ++i)
      others += std::string(i == 0 ? " with " : ", ") + meeting.participants[i]->displayName;
    say("You are in \"", meeting.conferenceStatus->conferenceName, '"', others);
    showPeople();
    if (options_.sharesScreen) shareScreen();
    if (options_.whiteboard) shareWhiteboard(client_);
    client_.startStatisticsInfo(kStatisticsIntervalMs);
  }
  // Takes the first desktop in the list. Without one the meeting goes on, and only a line tells of
  // it.
  void shareScreen() {
    const auto shareable = client_.getWindowsAndDesktops();
    if (!shareable || shareable->desktops.empty()) return say("There is no screen to share");
    client_.shareSysDesktop(shareable->desktops.front().id, false);
    client_.willStartSharingRequest({}, SharingType::Desktop, false);
  }
  void onConferenceStatisticsNotice(const KtConferenceStatisticsNotice& notice) override {
    // Drawn before the lock is taken, so that figures() needn't wait for it. It happens with each
    // notice.
    if (options_.whiteboard) drawWhiteboard(client_, options_.whiteboard);  // repeated for those who join later
    const std::lock_guard lock(mutex_);
    // Only the newest figures are kept, for `attend` to print at the end.
    figures_ = describe(notice.statistics);
  }
  void onParticipantJoined(const KtParticipantInfo_tag& who) override {
    say(who.displayName, " joins");
    showPeople();
  }
  void onParticipantLeft(const KtParticipantInfo_tag& who) override {
    say(who.displayName, " leaves");
    showPeople();
  }
  void onReconnectConference(const KtJoinedConferenceInfo_tag&) override { showPeople(); }
  /// Only cameras and shares have views. Who else is there stands in the list of participants.
  void showPeople() {
    // The list is fetched when the task runs, not when it is posted, so several posted updates all
    // end with the newest state. The bare `this` holds because `attend` runs the tasks only while
    // it has the host.
    loop_.post([this] { wall_.setPeople(*client_.getParticipantList()); });
  }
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
  void onMaintenanceNotice(long long, long long) override { fail("The service is under ", "maintenance"); }
  void onBeginSessionFailed(const KtErrorInfo_tag& why) override { fail("There is no session: ", describe(why)); }
  void onJoinConferenceFailed(const KtErrorInfo_tag& why) override { end("You can't join: ", why); }
  void onLeavedConference(const KtErrorInfo_tag& why) override { end("The meeting is over for you: ", why); }
  // Leaving at one's own wish arrives here as KT_ERROR_LEFT and is no failure; any other number
  // ends the program with an error.
  void end(const char* what, const KtErrorInfo_tag& why) {
    if (why.errorNumber != KT_ERROR_LEFT) return fail(what, describe(why));
    say("You have left");
  }
  void fail(const char* what, const std::string& reason) {
    say(what, reason);
    say("The log tells more: the newest ", kLogName, "*.log in this folder");
    // Set before the signal is sent, so that `attend` sees it once the signal has woken it.
    hasFailed_ = true;
    // The signal is blocked in the threads, so it doesn't kill the process but stays pending until
    // sigtimedwait takes it, even if that isn't waiting just now.
    kill(getpid(), SIGTERM);  // one of the signals that `attend` waits for
  }

  KtClient& client_;
  const Options options_;
  MainLoop& loop_;
  Wall& wall_;
  // Written on the engine's threads and read on the main one.
  std::atomic<bool> hasFailed_ = false;
  mutable std::mutex mutex_;
  std::vector<std::string> figures_;
};

/// Takes part until one of `signals` comes or the window is closed. False when something went wrong.
bool attend(const Options& options, const sigset_t& signals) {
  // The loop and the wall are declared before the client and the host, and so are destroyed after
  // them: handlers that still run meanwhile find both.
  MainLoop loop;
  Wall wall;
  const auto client = KtClient::createInstance();
  const auto host = boost::make_shared<Host>(*client, options, loop, wall);
  // The sinks and the signal for new views are connected before startLogic, so that no early event
  // is missed.
  client->setClientEventSink(host);
  client->setChatEventSink(host);
  const auto views = client->getVideoSubscriber();
  views->connectRendererAddedSignal([&](const boost::shared_ptr<ovra5::IVideoRenderer>& view) {
    wall.add(view);
    const auto title = view->getDisplayName() + (view->isContent() ? "'s screen" : "");
    // A once_flag can be neither copied nor moved, but a handler must be copyable, so the copies
    // share one flag. Each view has its own, and gets its line at the first frame only. The title
    // stays as it was when the view was added.
    view->connectRawFrameSignal([title, first = std::make_shared<std::once_flag>()](const VideoRawFrame_tag&) {
      std::call_once(*first, [&] { say("There is a picture of ", title); });
    });
  });
  if (client->startLogic() != KT_SUCCESS) {
    say("The engine doesn't start; its log in this folder tells why");
    return false;
  }

  // Remembers the latest size, which the saved picture takes too.
  KtLayoutRect_tag area;
  const auto resize = [&](double width, double height) {
    area = {0, 0, width, height};
    views->setLayoutArea(area);
  };
  // The layout gets an area even when no window opens, so that places and a saved picture work
  // without a display.
  resize(1280, 720);
  const auto window = Window::open("ktlite", area.width, area.height);

  say("Joining");
  client->setTcpConnectionForced(options.forcesTcp);
  client->setVoiceProcessing({.echoCancellation = true, .automaticGainControl = true});
  client->beginSession(options.service, options.invitation, "1.0");
  // A timeout gives -1 and leads to one more round; a signal gives its number and ends the loop.
  // As drawing adds to the wait, there are somewhat fewer than 30 rounds a second.
  while (sigtimedwait(&signals, nullptr, &kFrameTime) < 0) {
    // Comes before the check for a window, as tasks are posted without one too and would pile up.
    loop.run();
    if (!window) continue;
    // May call `resize`, so the painting after it already uses the new area. False means that the
    // window was closed.
    if (!window->poll(resize)) break;
    window->paint([&](cairo_t* to) { wall.draw(to); });
  }

  // Places, figures and picture are taken before leaving, while the views are still on the wall.
  for (const auto& place : wall.places()) say("  ", place);
  for (const auto& line : host->figures()) say("  ", line);
  // With no file asked for, nothing is drawn and this counts as saved.
  const bool isSaved = !options.pictureFile || wall.save(options.pictureFile, area.width, area.height);
  if (!isSaved) say("Can't write ", options.pictureFile);
  client->leaveConferenceSync();
  client->stopLogic();
  // The flag is read last, so that a failure during the leaving counts as well.
  return isSaved && !host->hasFailed();
}

}  // namespace

// Exits with 0 when all went well, 1 when something failed and 2 after wrong arguments.
int main(int argc, char** argv) {
  const auto options = readOptions(argc, argv);
  if (!options) {
    std::cerr << kUsage;
    return 2;
  }
  // Blocked here, and so in the engine's threads as well: `attend` waits for these signals.
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  sigprocmask(SIG_BLOCK, &signals, nullptr);

  constexpr unsigned kKeptLogs = 5, kLogSize = 1 << 20, kRotatedLogs = 3;
  KtClient::logBaseFileNameChange(kLogName);
  KtClient::initialize(".", KT_LOG_INFO, options->logFilter, kKeptLogs, kLogSize, kRotatedLogs, KT_PLATFORM_DEFAULT);
  const bool wentWell = attend(*options, signals);
  // By now `attend` has returned and let go of its client, host and views, so none of them is used
  // after this.
  KtClient::finalize();
  return wentWell ? 0 : 1;
}
