// Whole meetings on loopback. Each participant is a process with the shared library; the servers are in this one. The
// figures are the counters, and they want a machine that does nothing else.
#include <sched.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <future>
#include <iterator>
#include <list>
#include <map>
#include <sstream>
#include <thread>

#include <benchmark/benchmark.h>

#include "loopback/conferencing/conferencing.h"
#include "loopback/signalling/signalling.h"
#include "platform/synthetic/sound.h"
#include "tests/bench/meeting/bare.h"
#include "tests/kit/files.h"
#include "tests/kit/impairedudp.h"
#include "tests/kit/process.h"

namespace {

using namespace std::chrono_literals;
using std::this_thread::sleep_for;

constexpr auto kSettling = 12s, kMeasuring = 10s;  // the estimate needs some seconds to find the link's rate

/// See application.cpp.
class Application {
 public:
  Application(const std::string& authorityFile, const std::string& devices)
      : process_({APPLICATION_PROGRAM, folder.path()},
                 {"SSL_CERT_FILE=" + authorityFile, "KTLITE_SYNTHETIC_DEVICES=" + devices}) {}

  std::vector<double> tell(const std::string& command) {
    process_.write(command + '\n');
    const auto line = process_.readLine(90s);
    if (!line) throw std::runtime_error(command + ": " + process_.errors());
    std::istringstream numbers(*line);
    return {std::istream_iterator<double>(numbers), {}};
  }

  /// Seconds of processor time while `work` runs.
  template <class Work>
  double costOf(Work work) const {
    const double before = processorSeconds();
    work();
    return processorSeconds() - before;
  }

  double loadOver(std::chrono::seconds time) const {
    return costOf([&] { sleep_for(time); }) / static_cast<double>(time.count());
  }

  /// Keeps each kind of thread on one core, the busiest kinds on cores of their own.
  void holdThreads() const {
    struct Kind {
      std::uint64_t time = 0;
      std::vector<pid_t> threads;
    };
    std::map<std::string, Kind> byName;
    for (const auto& thread : std::filesystem::directory_iterator(folderOfProcess() + "/task")) {
      Kind& kind = byName[test::readFile(thread.path() / "comm")];
      std::uint64_t time = 0;
      std::istringstream(test::readFile(thread.path() / "schedstat")) >> time;
      kind.time += time;
      kind.threads.push_back(std::stoi(thread.path().filename()));
    }
    std::vector<Kind> kinds;
    for (auto& [name, kind] : byName) kinds.push_back(std::move(kind));
    std::ranges::sort(kinds, std::greater(), &Kind::time);

    for (unsigned i = 0; i < kinds.size(); ++i) {
      cpu_set_t core;
      CPU_ZERO(&core);
      CPU_SET(i % std::thread::hardware_concurrency(), &core);
      for (const pid_t thread : kinds[i].threads) sched_setaffinity(thread, sizeof core, &core);
    }
  }

  double peakResidentMegabytes() const {
    const std::string status = test::readFile(folderOfProcess() + "/status");
    return std::stod(status.substr(status.find("VmHWM:") + 6)) / 1024;
  }

  const test::ScratchFolder folder;

 private:
  std::string folderOfProcess() const { return "/proc/" + std::to_string(process_.id()); }

  double processorSeconds() const {
    clockid_t clock{};
    timespec time{};
    if (clock_getcpuclockid(process_.id(), &clock) != 0 || clock_gettime(clock, &time) != 0)
      throw std::runtime_error("the application has gone: " + process_.errors());
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
  }

  test::Process process_;
};

class World {
 public:
  /// With a round trip of that length to the router; almost none on loopback itself.
  explicit World(bool isModern = false, std::chrono::milliseconds roundTrip = 0ms)
      : conferencing_(service_.certificate(), mediaUdpOver(roundTrip)) {
    service_.meetings().with([&](loopback::State& state) { state.conferenceAddress = signalling_.secureAddress(); });
    conferencing_.serve(service_.meetings());
    conferencing_.portal().change(
        [&](auto& conduct) { conduct.features["VP9"] = conduct.features["OpusAudio"] = isModern; });
  }

  Application& start(const std::string& devices, const std::vector<std::string>& commands = {}) {
    auto& application = applications_.emplace_back(service_.authorityFile(),
                                                   devices + ",picture=" + std::to_string(applications_.size() % 64));
    for (const auto& command : commands) application.tell(command);
    return application;
  }

  Application& join(Application& who) {
    who.tell("join " + service_.meetingUrl() + ' ' + service_.invite("room-1") + " P" + std::to_string(++joins_));
    return who;
  }

 private:
  static std::shared_ptr<ZarTransport> mediaUdpOver(std::chrono::milliseconds roundTrip) {
    if (roundTrip == 0ms) return nullptr;
    auto udp = std::make_shared<test::ImpairedUdp>();
    udp->newLine()->changeBothWays({.delay = roundTrip / 2});
    return udp;
  }

  loopback::Service service_;
  loopback::Signalling signalling_{service_.meetings(), service_.tls()};
  loopback::Conferencing conferencing_;
  std::list<Application> applications_;
  int joins_ = 0;
};

template <class Value>
Value median(std::vector<Value> values) {
  std::ranges::sort(values);
  return values.at(values.size() / 2);
}

void once(benchmark::internal::Benchmark* run) { run->Iterations(1)->Unit(benchmark::kSecond); }

/// From `joinConference`, in a process that has never joined, to the first picture of one who is there already.
void FirstPicture(benchmark::State& state) {
  World world;
  world.join(world.start("lines=720"));
  std::vector<double> times;
  for (auto _ : state) {
    for (int i = 0; i < 9; ++i) {
      auto& newcomer = world.start("lines=720");
      if (state.range(0)) newcomer.tell("tcp");
      sleep_for(1s);
      times.push_back(world.join(newcomer).tell("first").at(0));
      newcomer.tell("leave");
    }
  }
  state.counters = {{"median_ms", median(times)},
                    {"worst_ms", std::ranges::max(times)},
                    {"bare_codecs_ms", 1000 * measureBareFirstPicture().count()}};
}
BENCHMARK(FirstPicture)->ArgName("relayed")->Arg(0)->Arg(1)->Apply(once);

/// From the camera to the other's renderer, and from the microphone to the other's speaker.
void Delay(benchmark::State& state) {
  constexpr int kTone = 530;
  World world(state.range(0));
  const test::ScratchFolder folder;
  world.join(world.start("clocked=1,lines=720,tone=" + std::to_string(kTone)));
  auto& far = world.join(
      world.start("clocked=1,lines=720,tone=0,wav=" + (folder / "heard.wav").string(), {"views 2 2560 1440", "time"}));
  sleep_for(kSettling);
  far.tell("seen");
  for (auto _ : state) sleep_for(kMeasuring);
  const auto seen = far.tell("seen");
  state.counters = {{"picture_ms", seen.at(4)},
                    {"lines", seen.at(1)},
                    {"fps", seen.at(0) / kMeasuring.count()},
                    {"sound_ms", double(median(ZarWavRead(folder / "heard.wav")->beepDelays(kTone)).count())}};
}
BENCHMARK(Delay)->ArgName("vp9")->Arg(0)->Arg(1)->Apply(once);

/// A client that sends 720p30 and sound, and receives so many pictures of 360p and three sounds, which is as many as
/// the router lets through. In percent of a core, first as it is, and then with its threads held on their cores: what
/// lies between the two is the kernel's doing, which moves threads about. Feedback follows the round trip, so there is
/// one as to a router nearby.
void Load(benchmark::State& state) {
  constexpr int kSounds = 3;
  constexpr auto kRoundTrip = 30ms;
  const int pictures = static_cast<int>(state.range(1));
  BareMeeting meeting{.isModern = state.range(0) != 0, .pictures = pictures, .sounds = kSounds};
  struct Figures {
    double client = 0;
    BareCosts bare{};
  } free, held;
  {
    World world(meeting.isModern, kRoundTrip);
    auto& measured = world.join(world.start("processed=1,lines=720,level=-6", {"views 16 3840 2160"}));
    // The first of the others wants the measured one's picture at its full size, and the rest want none.
    for (int i = 0; i < pictures; ++i) {
      world.join(world.start("lines=360,tone=" + std::to_string(i < kSounds ? 400 + 130 * i : 0),
                             {i == 0 ? "views 2 2560 1440" : "views 1 64 36"}));
    }
    sleep_for(kSettling);
    measured.tell("seen");
    sleep_for(1s);
    const auto shown = measured.tell("seen");
    meeting.shownLines = static_cast<std::uint32_t>(shown.at(1));
    meeting.ownShownLines = static_cast<std::uint32_t>(shown.at(3));
    // At the same time, since the same work takes longer while the other cores are busy.
    const auto measure = [&] {
      auto beside = std::async(std::launch::async, measureBare, meeting, kMeasuring);
      const double client = measured.loadOver(kMeasuring);
      return Figures{client, beside.get()};
    };
    for (auto _ : state) free = measure();
    const auto seen = measured.tell("seen");
    state.counters = {{"fps", seen.at(0) / pictures / kMeasuring.count()},
                      {"lines", seen.at(1)},
                      {"resident_MB", measured.peakResidentMegabytes()}};
    measured.holdThreads();
    sleep_for(1s);
    held = measure();
  }
  const double devices = measureDevices(kMeasuring / 2);
  state.counters["synthetic_devices"] = 100 * devices;
  for (const auto& [suffix, figures] : {std::pair("", free), {"_held", held}}) {
    const auto& [client, bare] = figures;
    const auto set = [&](const char* name, double value) { state.counters[std::string(name) + suffix] = value; };
    set("client_without_them", 100 * (client - devices));
    set("bare_sending", 100 * bare.sending);
    set("bare_receiving", 100 * bare.receiving);
    set("ratio", (client - devices) / (bare.sending + bare.receiving));
  }
}
BENCHMARK(Load)->ArgNames({"vp9", "pictures"})->ArgsProduct({{0, 1}, {4, 15}})->Apply(once);

/// What one more, unseen and silent, costs another in a meeting of so many: to come and go, and to stay.
void OneMore(benchmark::State& state) {
  constexpr int kVisits = 20;
  const std::vector<std::string> unseen{"mute", "views 1 64 36"};
  World world;
  auto& measured = world.join(world.start("lines=180", {"mute"}));
  const auto awaitPeople = [&](double others) {
    while (measured.tell("people").at(0) != others) sleep_for(200ms);
  };
  for (int i = 1; i < state.range(0); ++i) world.join(world.start("lines=180", unseen));
  awaitPeople(double(state.range(0) - 1));
  auto& visitor = world.start("lines=180", unseen);
  sleep_for(3s);

  const double staying = measured.loadOver(kMeasuring);
  std::vector<double> visits;
  for (auto _ : state) {
    for (int i = 0; i < kVisits; ++i) {
      const auto begin = std::chrono::steady_clock::now();
      const double cost = measured.costOf([&] {
        world.join(visitor);
        sleep_for(300ms);
        visitor.tell("leave");
        sleep_for(300ms);
      });
      visits.push_back(cost -
                       staying * std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }
  }
  state.counters = {{"visit_ms", 1000 * median(visits)}, {"staying", 100 * staying}};
}
BENCHMARK(OneMore)->ArgName("at")->Arg(5)->Arg(100)->Apply(once);

/// Started, and in no meeting; in percent of a core.
void Idle(benchmark::State& state) {
  World world;
  auto& application = world.start("lines=720");
  sleep_for(2s);
  for (auto _ : state) state.counters["before_a_meeting"] = 100 * application.loadOver(kMeasuring);
  world.join(application).tell("leave");
  sleep_for(2s);
  state.counters["after_one"] = 100 * application.loadOver(kMeasuring);
}
BENCHMARK(Idle)->Apply(once);

}  // namespace
