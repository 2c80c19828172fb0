#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "base/zarlog/writer.h"
#include "platform/system/system.h"
#include "tests/kit/files.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/zar/client/resourcemanager/machine.h"
#include "tests/zar/deriduzuviz/endpoint/common.h"
#include "tests/zar/deriduzuviz/kit/notingmotors.h"
#include "tests/zar/deriduzuviz/kit/recordingwindow.h"
#include "zar/client/resourcemanager/ideal.h"
#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/endpoint/cameranudges.h"
#include "zar/deriduzuviz/endpoint/package.h"
#include "zar/deriduzuviz/endpoint/tradeoff.h"
#include "zar/deriduzuviz/log.h"
#include "zar/xmpp/fecc.xsd.h"

using testing::HasSubstr;
using testing::Not;

namespace {

TEST(Options, AWrongTypeFailsTheCallAndTheOthersAreStored) {
  const struct {
    const char* text;
    bool result;
    bool (*holds)(const DarodOptions&);
  } cases[] = {
      {R"({"PTZ":true,"unknown":1})", true, [](auto& now) { return now.ptz == true; }},
      {R"({"endpointId":"e","PTZ":"yes","VP9":true})", false,
       [](auto& now) { return now.endpointId == "e" && !now.ptz && now.vp9Only; }},
      {R"({"AudioPacketInterval":"20"})", false, [](auto& now) { return now.audioPacketInterval == 40; }},
      {R"({"AudioPacketInterval":20,"AudioPacketLossPercentage":5,"AudioBitrateMultiplier":3})", true,
       [](auto&) {
         return DarodEndpointGetAudioPacketInterval() == 20 && DarodEndpointGetAudioPacketLossPercentage() == 5 &&
                DarodEndpointGetAudioBitrateMultiplier() == 3;
       }},
      {R"({"maxReconnectAttempts":1e30,"reconnectBackoff":-1})", true,
       [](auto& now) { return now.maxReconnectAttempts == 0xFFFFFFFF && now.reconnectBackoff == 0u; }},
      {R"({"disableVideoOnLowBwAudioStreams":4})", true, [](auto& now) { return now.lowBandwidth.audioStreams == 3; }},
      {R"({"cpuTradeOffProfile":"LowAlt"})", true,
       [](auto& now) { return now.cpuTradeOffProfile == DarodTradeOffProfile::LowAlt; }},
      {R"({"cpuTradeOffProfile":"Fast"})", false,
       [](auto& now) { return now.cpuTradeOffProfile == DarodTradeOffProfile::Medium; }},
      {R"({"extDataType":7})", true, [](auto& now) { return now.extDataType == 7; }},
      {R"({"extDataType":"8"})", true, [](auto& now) { return now.extDataType == 8; }},
      {R"({"extDataType":"8x"})", false, [](auto& now) { return !now.extDataType; }},
      {R"({"unknown":true})", false, nullptr},
      {R"(["PTZ"])", false, nullptr},
      {R"({"PTZ":true)", false, [](auto& now) { return !now.ptz; }},
      {"", false, nullptr},
  };
  for (const auto& [text, result, holds] : cases) {
    DeridUzuvizPackageInitialize();
    EXPECT_EQ(DeridUzuvizSetExperimentalOptions(text), result) << text;
    EXPECT_TRUE(!holds || holds(DeridUzuvizGetOptions())) << text;
    DeridUzuvizPackageUninitialize();
  }
}

TEST(Options, ExistFromTheFirstStartToTheLastEnd) {
  DeridUzuvizPackageUninitialize();
  EXPECT_FALSE(DeridUzuvizSetExperimentalOptions(R"({"VP9":true})"));
  EXPECT_TRUE(DeridUzuvizSetExperimentalOptions(R"({"disableCrashHandler": true})"));
  Desk desk;
  DeridUzuvizPackageInitialize();
  ASSERT_TRUE(DeridUzuvizSetExperimentalOptions(R"({"VP9":true})"));
  DeridUzuvizPackageUninitialize();
  const auto codecs = DarodEndpointGetAudioVideoCodecPreference(*desk.endpoint);
  ASSERT_EQ(codecs.audio.size() + codecs.video.size(), 2u);
  EXPECT_EQ(codecs.video[0].name, "preVP9");
  EXPECT_EQ(DarodAudioCodecEntryGetKey(codecs.audio[0]), "OPUS_48000_2_");
  EXPECT_EQ(DarodAudioCodecEntryGetDescription(DarodCodecPreferenceBuild(false, false).audio[0]),
            "SPEEX 32000Hz 1ch with RED");
  desk.endpoint.reset();
  EXPECT_FALSE(DeridUzuvizGetOptions().vp9Only);
}

TEST(Options, ReachRoomsAndTheOwnerAndTheCredentialNoLog) {
  const StackLog log;
  std::optional<DarodOptions> told;
  DarodProductInfo info;
  Desk desk({.owner = {.onOptionsChanged = [&](const auto& now) { told = now; },
                       .onProductInfoChanged = [&](const auto& now) { info = now; }}});
  auto& endpoint = *desk.endpoint;
  const auto early = ScriptedRoom::join(desk);
  DarodEndpointSetProductInfo(endpoint, {{{"ApplicationName", "Meet "}, {"ApplicationOS", "Linux"}, {"Other", "x"}}});
  DarodEndpointSetMaxSendBitRate(endpoint, 500'000);

  EXPECT_FALSE(DarodEndpointSetAdvancedOptions(endpoint, R"({"extData":"first-secret","PTZ":1})"));
  EXPECT_FALSE(DarodEndpointSetAdvancedOptions(endpoint, R"({"extData" "broken-secret"})"));
  EXPECT_FALSE(told);
  EXPECT_TRUE(DarodEndpointSetAdvancedOptions(endpoint, R"({"extDataType":1})"));
  EXPECT_TRUE(DarodEndpointSetAdvancedOptions(endpoint, R"({"extData":"second-secret","enableAutoReconnect":true,
      "DropWhiteboardMessages":true,"disableVideoOnLowBw":true,"disableVideoOnLowBwResponseTime":11,
      "disableVideoOnLowBwSampleTime":12,"disableVideoOnLowBwRecoveryTime":13,
      "disableVideoOnLowBwBandwidthThreshold":14,"disableVideoOnLowBwAudioStreams":2})"));
  EXPECT_THAT(log.text(), HasSubstr("PTZ set option value is not bool"));
  EXPECT_THAT(log.text(), Not(HasSubstr("secret")));

  ASSERT_TRUE(told);
  EXPECT_EQ(told->enableAutoReconnect, true);
  const auto architecture = ovra5::platform::machineArchitecture();
  EXPECT_EQ(info, (DarodProductInfo{{{"ApplicationName", "Meet " + architecture},
                                     {"ApplicationOS", "Linux " + architecture},
                                     {"Other", "x"},
                                     {"extDataType", "1"},
                                     {"extData", "second-secret"}},
                                    {{"LectureMode", "Enable"}}}));
  const DarodConferenceSettings expected{
      .maxSendBitRate = 500'000, .dropWhiteboardMessages = true, .lowBandwidth = {true, 11, 12, 13, 14, 2}};
  EXPECT_EQ(early->settings(), expected);
  EXPECT_EQ(ScriptedRoom::join(desk)->settings(), expected);
  EXPECT_EQ(DarodEndpointGetMaxReceiveBitRate(endpoint), kDarodNoBitRateLimit);

  const auto bob = early->admit("Bob");
  bob.add(ZAR_SOURCETYPE_InteractiveAudio, "microphone");
  bob.add(ZAR_SOURCETYPE_NoninteractiveVideo, "share");
  const auto camera = bob.add(ZAR_SOURCETYPE_InteractiveVideo, "camera");
  EXPECT_EQ(early->countedSources, 2);
  bob.remove(*camera);
  EXPECT_EQ(early->countedSources, 1);
}

TEST(Options, ANewCameraIsSteeredFromAfarOnlyWhenThatIsAllowed) {
  for (const bool allowed : {false, true}) {
    Desk desk;
    desk.listen();
    DarodEndpointSetAdvancedOptions(*desk.endpoint,
                                    std::string(R"({"ForceDigitalPTZ":true,"PTZ":)") + (allowed ? "true}" : "false}"));
    const auto room = ScriptedRoom::join(desk);
    desk.add(DarodDeviceType::LocalCamera, "A");
    ASSERT_TRUE(waitFor([&] { return !room->offered().empty(); }));
    const auto control = room->farEnd->sources().front().cameraControl;
    ASSERT_TRUE(control);
    EXPECT_EQ(control->parameters.contains("zoom"), allowed);

    const StackLog log;
    ZarXmppFeccCommands commands;
    commands.source = control->id;
    DarodEndpointProcessRemoteFecc_(*desk.endpoint, commands, "Bob");
    EXPECT_EQ(log.text().find("for unknown camera") == std::string::npos, allowed);
  }
}

TEST(Options, TheTradeOffProfileSaysWhatTheProcessorMayDo) {
  const struct {
    const char* name;
    std::uint64_t pixelRate;
    std::uint32_t high, low;
    const char* line;
  } profiles[] = {{"High", 32'076'000 * 8, 99, 85, "use High CPU Profile"},
                  {"Medium", 32'076'000, 90, 70, "use default CPU Profile"},
                  {"Low", 32'076'000 / 4, 75, 60, "use Low CPU Profile\n"},
                  {"LowAlt", 32'076'000 / 4, 60, 45, "setting cpuFactors to 60 and 45 CPU Profile- Done"}};
  for (const auto& [name, pixelRate, high, low, line] : profiles) {
    const StackLog log;
    Desk desk;
    desk.listen();
    DarodEndpointSetAdvancedOptions(*desk.endpoint, std::string(R"({"cpuTradeOffProfile":")") + name + "\"}");
    desk.add(Type::LocalCamera, "A");
    EXPECT_THAT(log.text(), HasSubstr(std::string("DarodLocalCameraConstruct ") + line));
    const auto config = DarodTradeOffProfileGetConfig(DarodEndpointGetCpuTradeOffProfile(*desk.endpoint));
    EXPECT_EQ(ZarResourceManagerComputeIdealVideoSourceConfiguration({}, 100, config, kMachine).pixelRate, pixelRate);
    EXPECT_EQ(std::pair(config.utilizationParams.cpuHigh, config.utilizationParams.cpuLow), std::pair(high, low));
  }
}

TEST(CameraNudges, LastAsLongAsTheListSaysForThisCameraAndSystem) {
  const ovra5::platform::OsVersion system{"Debian GNU/Linux 12", 6, 1};
  const struct {
    const char* entry;
    bool fits;
  } cases[] = {{R"("OS":"Debian","Camera Name":"C")", true},
               {R"("OS":"Debian","Camera Name":"C","Major Version":6,"Minor Version":1)", true},
               {R"("OS":"Debian","Camera Name":"C","Minor Version":2)", true},
               {R"("OS":"Debian","Camera Name":"C","Major Version":6,"Minor Version":2)", false},
               {R"("OS":"Debian","Camera Name":"C","Major Version":5)", false},
               {R"("OS":"Fedora","Camera Name":"C")", false},
               {R"("OS":"Debian","Camera Name":"C1")", false},
               {R"("OS":"Debian")", false},
               {R"("Camera Name":"C")", false}};
  for (const auto& [entry, fits] : cases) {
    const std::string list = "[7,{" + std::string(entry) + R"(,"Pan":50,"Zoom":70},{"OS":""}])";
    const auto found = DarodCameraNudgesFind(list, "C", system);
    EXPECT_EQ(found, fits ? std::optional(DarodCameraNudges{50ms, 0ms, 70ms}) : std::nullopt) << entry;
  }

  for (const std::string list : {"", R"([{"OS":"","Camera Name":"Synthetic camera","Pan":5}])"}) {
    const auto motors = std::make_shared<NotingMotors>();
    Desk desk({.cameraNudges = list});
    desk.managers.cameras->list().add(
        std::make_shared<ZarSyntheticCamera>(ZarSyntheticCameraSettings{.motors = motors}));
    desk.listen();
    EXPECT_THAT(motors->journal.take(1), ElementsAre(list.empty() ? "times 100 100 100" : "times 5 0 0"));
  }
}

TEST(LowBandwidth, ARoomShowsNoPictureUntilItEnds) {
  std::vector<bool> told;
  Desk desk({.owner = {.onDisableVideoOnLowBw = [&](bool started) { told.push_back(started); }},
             .view = {.remoteParticipants = 6}});
  EXPECT_EQ(DarodEndpointOnDisableVideoOnLowBw(*desk.endpoint, true), 0u);
  EXPECT_EQ(DarodEndpointOnDisableVideoOnLowBw(*desk.endpoint, false), 6u);
  EXPECT_THAT(told, ElementsAre(true, false));
}

bool comesTo(const StackLog& log, const std::string& text) {
  return waitFor([&] { return log.text().find(text) != std::string::npos; });
}

TEST(Sound, AMeetingControlsTheGainAndCancelsTheEchoUnlessAHeadsetDoes) {
  for (const auto& [speaker, outcome] : {std::pair("Desk", "enabled"), std::pair("Chat 60 out", "cannot be enabled")}) {
    const StackLog log;
    Desk desk;
    desk.listen();
    desk.select(desk.add(Type::LocalSpeaker, speaker));
    desk.select(desk.add(Type::LocalMicrophone, "Chat 60 in"));
    ASSERT_TRUE(comesTo(log, "Chat 60 in Started"));
    // The gain is all that this changes in a microphone's processing.
    DarodEndpointSetMediaLive(*desk.endpoint);
    EXPECT_TRUE(comesTo(log, "Chat 60 in force reconfigure is done"));
    const auto room = ScriptedRoom::join(desk);
    EXPECT_TRUE(comesTo(log, std::string("Chat 60 in echo cancellation ") + outcome)) << speaker;
  }
}

TEST(Sound, ANewMicrophoneBringsTheLeastVolumeToTheOthersToo) {
  Desk desk;
  desk.listen();
  desk.select(desk.add(Type::LocalMicrophone, "old"));
  desk.microphones["old"]->setVolume(30);
  ASSERT_TRUE(DarodEndpointSetAdvancedOptions(*desk.endpoint, R"({"minMicrophoneVolume":70})"));
  desk.add(Type::LocalMicrophone, "new");
  DarodEndpointSetMediaLive(*desk.endpoint);
  EXPECT_TRUE(waitFor([&] { return desk.microphones["old"]->volume() == 70u; }));
}

TEST(Sound, ThatWasOnItsWayWhenTheMediaEndedIsDropped) {
  const StackLog log;
  Desk desk;
  desk.listen();
  std::atomic<int> recorded = 0;
  DarodEndpointRegisterLocalMicrophoneEnergyListener(*desk.endpoint, [&](const auto&...) { ++recorded; });
  const auto speaker = DarodDeviceAs<DarodLocalSpeaker>(desk.add(Type::LocalSpeaker, "speaker"));
  desk.add(Type::LocalMicrophone, "microphone");
  auto& player = *desk.speakers["speaker"];
  auto& capturer = *desk.microphones["microphone"];
  player.setRealRate(0);
  capturer.setRealRate(0);
  desk.select(speaker);
  desk.select(desk.device("microphone"));
  ASSERT_TRUE(comesTo(log, "DarodLocalSpeaker speaker started") && comesTo(log, "microphone Started"));

  const auto stream = DarodLocalSpeakerAddStream_(speaker, std::nullopt, "tone", 1);
  DarodLocalSpeakerStreamPlayFrame(*stream, ZarAudioFrameOf(std::vector<float>(4800, 0.25f), 48000, 1));
  capturer.step();  // half a frame
  DarodEndpointResetAudioDevices_(*desk.endpoint);
  player.step(5);
  EXPECT_EQ(ZarAudioEnergy(player.heard(50ms).samples), kZarSilentEnergy);
  capturer.step();
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(recorded, 0);
  capturer.step();
  EXPECT_TRUE(waitFor([&] { return recorded == 1; }));
}

TEST(Sound, OfTheComputerIsSharedWithoutTheMeetingsOwnAndOnlyWithItsShare) {
  const StackLog log;
  Desk desk;
  desk.listen();
  desk.select(desk.add(Type::LocalSpeaker, "Desk"));
  const auto loud = DarodDeviceAs<DarodLocalMonitor>(desk.add(Type::LocalMonitor, "loud"));
  ASSERT_TRUE(DarodEndpointSelectLocalMonitorAdvanced(*desk.endpoint, loud, {.enableAudio = true}));
  EXPECT_TRUE(comesTo(log, "For virtual loopback the echo cancellation enabled with the speaker Desk"));
  for (const auto& silent : {DarodDevice(loud), desk.add(Type::LocalMonitor, "silent")}) {
    ASSERT_TRUE(DarodEndpointSelectLocalMonitorAdvanced(*desk.endpoint, loud, {.enableAudio = true}));
    EXPECT_TRUE(desk.loopback->isRunning());
    desk.select(silent);
    EXPECT_TRUE(waitFor([&] { return !desk.loopback->isRunning(); })) << DarodDeviceGetName(silent);
  }
}

TEST(Identity, StaysTheSameAndDoesNotGiveTheMachineAway) {
  Desk one, other;
  const auto id = DarodEndpointGetId(*one.endpoint);
  EXPECT_THAT(id, testing::MatchesRegex("[0-9a-f]{32}"));
  EXPECT_EQ(id, DarodEndpointGetId(*other.endpoint));
  EXPECT_NE(id, ovra5::platform::machineId());
  DeridUzuvizSetExperimentalOptions(R"({"endpointId":"chosen"})");
  EXPECT_EQ(DarodEndpointGetId(*other.endpoint), "chosen");
}

TEST(Logs, TheFileIsAppendedToAndAlwaysTakesIce) {
  static constinit ZarLogCategory ice{"ZarIce", ""};
  const ScratchFolder folder;
  const auto file = folder.path() / "stack.log";
  writeFile(file, "before\n");
  Journal heard;
  testing::internal::CaptureStderr();
  {
    Desk desk({.fileLogFilter = "error", .fileLogName = file});
    EXPECT_FALSE(DarodEndpointEnableFileLogger(*desk.endpoint, folder.path() / "second.log", "error"));
    const auto listener = [&](const ZarLogRecord& record) { heard.note(record.message); };
    EXPECT_TRUE(
        DarodEndpointRegisterLogEventListener(*desk.endpoint, listener, "none warning@ZarIce info@Application"));
    ZAR_LOG(ice, Info, "a check\nof two lines");
    ZAR_LOG(ice, Warning, "a doubt");
    ZAR_LOG(ApplicationLog, Info, "a click");
    ZAR_LOG(DeridUzuvizLog, Warning, "too mild");
    EXPECT_FALSE(DarodEndpointRegisterLogEventListener(*desk.endpoint, listener, "loud"));
    ZAR_LOG(ice, Warning, "unheard");
  }
  ZAR_LOG(ice, Error, "too late");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_THAT(heard.take(), ElementsAre("a doubt", "a click"));
  EXPECT_THAT(readFile(file), testing::AllOf(testing::StartsWith("before\n"), HasSubstr("File Logger already enabled"),
                                             HasSubstr("a check\n\tof two lines\n"), Not(HasSubstr("too "))));

  EXPECT_EQ(Desk({.consoleLogFilter = "loud"}).endpoint, nullptr);
  EXPECT_EQ(Desk({.fileLogFilter = "error", .fileLogName = folder.path() / "no" / "such"}).endpoint, nullptr);
}

TEST(Logs, WithoutANameLieInTheUsersOwnFolderAndNeverPreventTheStart) {
  const ScratchFolder home;
  ASSERT_EQ(setenv("XDG_STATE_HOME", home.path().c_str(), 1), 0);
  const auto file = home / "ktlite/DeridUzuviz.log", older = home / "ktlite/DeridUzuviz.1.log";
  const auto write = [](const char* line) {
    const Desk desk({.fileLogFilter = "warning"});
    EXPECT_TRUE(desk.endpoint);
    ZAR_LOG(DeridUzuvizLog, Warning, "%s", line);
  };
  write("first");
  write("second");
  EXPECT_THAT(readFile(file), testing::AllOf(HasSubstr("first\n"), HasSubstr("second\n")));
  std::filesystem::resize_file(file, 11 << 20);
  write("third");
  EXPECT_THAT(readFile(file), testing::AllOf(Not(HasSubstr("second\n")), HasSubstr("third\n")));
  EXPECT_THAT(readFile(older), HasSubstr("second\n"));

  // A symbolic link in the log's place isn't followed, or a program with more rights could be led to overwrite other
  // files.
  std::filesystem::remove(file);
  std::filesystem::create_symlink(home / "victim", file);
  write("nowhere");
  EXPECT_FALSE(std::filesystem::exists(home / "victim"));
  unsetenv("XDG_STATE_HOME");
}

TEST(Logs, TellWhereDevicesGoAndWhenThatIsPaused) {
  const StackLog log;
  Desk desk;
  desk.listen();
  desk.add(DarodDeviceType::LocalCamera, "A");
  auto room = ScriptedRoom::join(desk);
  for (const bool mute : {true, false}) {
    DarodEndpointProcessModerationCameraMute(*desk.endpoint, *room->renderer, true, mute);
    DarodEndpointProcessModerationMicrophoneMute(*desk.endpoint, *room->speaker, true, mute);
  }
  room.reset();
  // The camera is switched off by the thread that is busy with selections, which may be another.
  const auto unselected = HasSubstr("DarodEndpointLocalCameraUnselectAdvanced: A\n");
  EXPECT_TRUE(waitFor([&] { return testing::Matches(unselected)(log.text()); }));
  const std::string text = log.text();
  std::size_t place = 0;
  for (const char* line : {"DarodEndpointRemoteRendererAdded\n", "DarodEndpointRemoteSpeakerAdded\n",
                           "DarodEndpointRemoteRendererPaused\n", "DarodEndpointOnRemoteSpeakerPaused\n",
                           "DarodEndpointRemoteRendererResumed\n", "DarodEndpointRemoteSpeakerResumed\n",
                           "DarodEndpointRemoteRendererRemoved\n", "DarodEndpointRemoteSpeakerRemoved\n"}) {
    const auto next = text.find(line, place);
    ASSERT_NE(next, text.npos) << line;
    place = next;
  }
}

TEST(Logs, HaveNoWindowsTitle) {
  const ScratchFolder folder;
  const auto window = std::make_shared<RecordingWindow>();
  for (auto setup : {DarodEndpointSetup(), window->setup()}) {
    setup.fileLogFilter = "warning info@DeridUzuviz";
    setup.fileLogName = folder.path() / "stack.log";
    Desk desk(std::move(setup));
    desk.listen();
    const auto room = ScriptedRoom::join(desk);
    const auto share = DarodDeviceAs<DarodLocalWindowShare>(desk.add(DarodDeviceType::LocalWindowShare, "Dear Ann"));
    DarodEndpointRegisterLocalFrameListener<DarodLocalWindowShare>(
        *desk.endpoint, [](auto&&...) {}, share, 0, 0, 0ns);
    DarodEndpointSetPreviews(*desk.endpoint, {.windowWhenLive = true});
    desk.select(share);
    EXPECT_TRUE(waitFor([&] { return room->farEnd->encoded(ZAR_SOURCETYPE_NoninteractiveVideo).frames > 0; }));
    desk.unplug("Dear Ann");
    desk.reports(1);
  }
  const std::string log = readFile(folder.path() / "stack.log");
  EXPECT_THAT(log, HasSubstr("WindowShare"));
  EXPECT_THAT(log, Not(HasSubstr("Dear Ann")));
}

/// Why a process ended that died in this way, and what it left in its log.
void dieWith(const std::string& option, void (*handler)(int)) {
  if (!option.empty()) DeridUzuvizSetExperimentalOptions(option);
  if (handler) std::signal(SIGSEGV, handler);
  const Desk desk({.fileLogFilter = "error", .fileLogName = "/dev/stderr"});
  raise(SIGSEGV);
}

TEST(CrashHandler, WritesTheStackAndLeavesTheRestAsItWas) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizer has handlers of its own";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto isKilled = testing::KilledBySignal(SIGSEGV);
  EXPECT_EXIT(dieWith("", nullptr), isKilled, HasSubstr("CrashHandler: \n"));
  EXPECT_EXIT(dieWith(R"({"disableCrashHandler": true})", nullptr), isKilled, Not(HasSubstr("CrashHandler")));
  EXPECT_EXIT(dieWith("", [](int) { _exit(7); }), testing::ExitedWithCode(7), Not(HasSubstr("CrashHandler")));
}

TEST(Logs, AFileInASharedFolderIsPrivateAndLeadsNowhereElse) {
  namespace fs = std::filesystem;
  const ScratchFolder folder;
  const auto at = [&](const char* name) { return folder.path() / name; };
  writeFile(at("victim"), "");
  fs::create_symlink(at("victim"), at("link"));
  fs::create_hard_link(at("victim"), at("hard link"));
  ASSERT_EQ(mkfifo(at("pipe").c_str(), 0600), 0);
  for (const char* name : {"link", "hard link", "pipe"})
    EXPECT_FALSE(ZarLogFileWriter(at(name), ZarLogFolder::Shared)) << name;
  EXPECT_TRUE(ZarLogFileWriter(at("link"), ZarLogFolder::Chosen));

  writeFile(at("old"), "");
  fs::permissions(at("old"), fs::perms::all);
  for (const char* name : {"old", "new"}) {
    EXPECT_TRUE(ZarLogFileWriter(at(name), ZarLogFolder::Shared));
    EXPECT_EQ(fs::status(at(name)).permissions(), fs::perms::owner_read | fs::perms::owner_write) << name;
  }
  // Only the superuser can give a file away.
  if (chown(at("old").c_str(), geteuid() + 1, -1) == 0) {
    EXPECT_FALSE(ZarLogFileWriter(at("old"), ZarLogFolder::Shared));
  }
}

TEST(Interfaces, MediaUsesThoseThatLeadSomewhere) {
  using enum ZarNetworkInterfaceType;
  const std::vector<ZarNetworkInterface> all{
      {"lo", Loopback, "127.0.0.1", false, true}, {"down", Wired, "192.0.2.1", false, false},
      {"v4", Wired, "192.0.2.2", false, true},    {"near4", WiFi, "169.254.1.1", false, true},
      {"v6", WiFi, "2001:db8::1", true, true},    {"near6", Wired, "febf::1%near6", true, true}};
  const auto names = [&](bool serverIsLoopback) {
    Lines chosen;
    for (const auto& one : DarodEndpointGetMediaNetworkInterfaces_(serverIsLoopback, all)) chosen.push_back(one.name);
    return chosen;
  };
  EXPECT_THAT(names(false), ElementsAre("v4", "v6"));
  EXPECT_THAT(names(true), ElementsAre("lo", "v4", "v6"));
}

}  // namespace
