// Everything at once and at random; the sanitizers are the other half of these tests.

#include <atomic>
#include <random>
#include <set>
#include <thread>

#include "tests/zar/deriduzuviz/endpoint/common.h"

namespace {

using Dice = std::minstd_rand;

/// Runs each job on a thread of its own, this many times.
void together(int rounds, std::vector<std::function<void(Dice&)>> jobs) {
  std::vector<std::jthread> threads;
  for (std::size_t i = 0; i < jobs.size(); ++i) {
    threads.emplace_back([&job = jobs[i], rounds, dice = Dice(i + 1)]() mutable {
      for (int round = 0; round < rounds; ++round) {
        job(dice);
        std::this_thread::sleep_for(std::chrono::microseconds(dice() % 2000));
      }
    });
  }
}

/// What a listener believes; every report must fit it.
struct Belief {
  void take(char what, const std::string& name) {
    const std::lock_guard guard(lock);
    if (what == '+') {
      EXPECT_TRUE(present.insert(name).second) << name << " came twice";
    } else if (what == '-') {
      EXPECT_EQ(present.erase(name), 1u) << name << " went without having come";
    } else {
      EXPECT_TRUE(name.empty() || present.contains(name)) << name << " is selected, but isn't there";
      EXPECT_NE(std::exchange(selected, name), name);
    }
  }

  bool is(const std::set<std::string>& names) {
    const std::lock_guard guard(lock);
    return present == names;
  }

  std::mutex lock;
  std::set<std::string> present;
  std::string selected;
};

TEST(Races, PluggingSelectingAndRegisteringLoseNoReport) {
  std::mutex lock;
  std::shared_ptr<DarodLocalCamera> latest;
  std::shared_ptr<Belief> belief;
  Desk desk;
  auto& endpoint = *desk.endpoint;
  desk.listen();
  auto room = ScriptedRoom::join(desk);

  const auto listenAnew = [&] {
    const auto fresh = belief = std::make_shared<Belief>();
    DarodEndpointRegisterEventListener<DarodLocalCamera>(
        endpoint, {[&, fresh](const auto& camera) {
                     fresh->take('+', DarodDeviceGetName(camera));
                     DarodEndpointSelectLocalCamera(endpoint, camera);
                     const std::lock_guard guard(lock);
                     latest = camera;
                   },
                   [fresh](const auto& camera) { fresh->take('-', DarodDeviceGetName(camera)); },
                   [fresh](const auto& camera) { fresh->take('=', DarodDeviceGetName(camera)); }, nullptr});
  };
  const auto someCamera = [&] {
    const std::lock_guard guard(lock);
    return latest;
  };
  listenAnew();

  std::set<std::string> plugged;
  const auto plugging = [&](Dice& dice) {
    const Type type = static_cast<Type>(dice() % 5);
    const auto name = std::to_string(static_cast<int>(type)) + std::to_string(dice() % 2);
    plugged.insert(name).second ? desk.plug(type, name) : (plugged.erase(name), desk.unplug(name));
  };
  const auto selecting = [&](Dice& dice) {
    desk.select(desk.device(std::to_string(dice() % 4 + 1) + std::to_string(dice() % 2)));
    DarodEndpointSelectLocalMonitorAdvanced(endpoint, desk.get<DarodLocalMonitor>("20"),
                                            {.enableAudio = dice() % 2 == 0});
    DarodEndpointSelectLocalCamera(endpoint, dice() % 3 ? someCamera() : nullptr);
    DarodEndpointSetCameraPrivacy(endpoint, dice() % 3 == 0);
    DarodEndpointSetMicrophonePrivacy(endpoint, dice() % 3 == 0);
  };
  const auto registering = [&](Dice& dice) {
    if (dice() % 16 == 0) listenAnew();
    const auto leave = [&](const auto& camera, const auto&) { DarodEndpointUnregisterFrameListener(endpoint, camera); };
    DarodEndpointRegisterLocalFrameListener<DarodLocalCamera>(endpoint, leave, someCamera(), 0, 0, 0ns);
    if (dice() % 8 == 0) DarodEndpointGetStatsJson(endpoint);
  };
  const auto meeting = [&](Dice& dice) {
    DarodEndpointProcessModerationCameraMute(endpoint, *room->renderer, dice() % 2, dice() % 2);
    DarodEndpointProcessModerationMicrophoneMute(endpoint, *room->speaker, dice() % 2, dice() % 2);
    if (dice() % 32 == 0) room = ScriptedRoom::join(desk);
  };
  together(300, {plugging, selecting, selecting, registering, meeting});

  desk.plug(Type::LocalCamera, "0 last");
  plugged.insert("0 last");
  std::erase_if(plugged, [](const std::string& name) { return name[0] != '0'; });
  EXPECT_TRUE(waitFor([&] { return belief->is(plugged); }));

  // The endpoint ends while devices still come and go.
  std::jthread restless([&] { together(50, {plugging}); });
  desk.endpoint.reset();
  restless.join();
  EXPECT_TRUE(waitFor([&] { return room->offered().empty() && !desk.loopback->isRunning(); }));
  for (const auto& [name, camera] : desk.cameras) EXPECT_TRUE(waitFor([&] { return !camera->isRunning(); })) << name;
}

TEST(Races, RemoteSourcesComeAndGoUnderTheirListeners) {
  std::mutex lock;
  std::shared_ptr<ZarRemoteSource> sources[3];
  std::atomic<int> frames = 0;
  Desk desk;
  auto& endpoint = *desk.endpoint;
  desk.listen();
  const auto speaker = desk.add(Type::LocalSpeaker, "speaker");
  const auto room = ScriptedRoom::join(desk);
  const auto bob = room->admit("Bob");
  const ZarSourceType types[] = {ZAR_SOURCETYPE_InteractiveVideo, ZAR_SOURCETYPE_NoninteractiveVideo,
                                 ZAR_SOURCETYPE_InteractiveAudio};
  const ZarMediaFrame picture = pictureOf({64, 36}), sound = ZarAudioFrameOf(std::vector<float>(960, 0.1f), 48000, 1);

  const auto sourceAt = [&](std::size_t index) {
    const std::lock_guard guard(lock);
    return sources[index];
  };
  const auto replace = [&](std::size_t index, std::shared_ptr<ZarRemoteSource> source) {
    std::unique_lock guard(lock);
    sources[index].swap(source);
    guard.unlock();
    if (source) bob.remove(*source);
  };
  const auto changing = [&](Dice& dice) {
    const auto index = dice() % 3;
    if (dice() % 4 == 0) replace(index, bob.add(types[index], std::to_string(index)));
  };
  const auto sending = [&](Dice&) {
    for (std::size_t index = 0; index < 3; ++index)
      if (const auto source = sourceAt(index)) bob.send(*source, index == 2 ? sound : picture);
  };
  const auto listen = [&]<class Device>(const std::shared_ptr<Device>& device, std::size_t index, Dice& dice) {
    const auto listener = [&, index, action = dice() % 6](const auto& from, const auto&, const auto&) {
      ++frames;
      if (action == 0) DarodEndpointUnregisterFrameListener(endpoint, from);
      if (action == 1) replace(index, nullptr);
      if (action == 2) DarodParticipantGetStats(*bob.participant);
      if (action == 3) DarodEndpointRegisterRemoteFrameListener<Device>(endpoint, nullptr, from, 320, 180, 0ns);
    };
    DarodEndpointRegisterRemoteFrameListener<Device>(endpoint, listener, device, dice() % 3 * 320, 360, 0ns);
    if (dice() % 4 == 0) DarodEndpointUnregisterFrameListener(endpoint, device);
  };
  const auto listening = [&](Dice& dice) {
    listen(desk.get<DarodRemoteCamera>("Bob (0)"), 0, dice);
    listen(desk.get<DarodRemoteWindowShare>("Bob (1)"), 1, dice);
  };
  const auto watching = [&](Dice& dice) {
    desk.clock->stall(1s);  // for the lip sync
    desk.select(dice() % 2 ? speaker : std::shared_ptr<DarodLocalSpeaker>());
    DarodParticipantGetStats(*bob.participant);
  };
  together(600, {changing, sending, sending, listening, listening, watching});

  EXPECT_GT(frames, 0);
  for (std::size_t index = 0; index < 3; ++index) replace(index, nullptr);
  EXPECT_TRUE(waitFor([&] { return room->staticSources == 0; })) << room->staticSources;
  int present = 0;
  for (const auto& report : desk.reports()) present += report.starts_with("+Bob") - report.starts_with("-Bob");
  EXPECT_EQ(present, 0);
}

}  // namespace
