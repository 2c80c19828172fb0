#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/zarlog/writer.h"
#include "platform/processorload/processordescription.h"
#include "platform/system/system.h"
#include "zar/deriduzuviz/devices/audiosource.h"
#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/devices/videosource.h"
#include "zar/deriduzuviz/devices/virtualaudio.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"
#include "zar/deriduzuviz/endpoint/package.h"
#include "zar/deriduzuviz/participants/localrenderer.h"

namespace platform = ovra5::platform;

namespace {

/// What is the same in every snapshot.
DarodEndpointStats describeMachine() {
  DarodEndpointStats stats{.libraryVersion = kDeridUzuvizVersion,
                           .buildTag = platform::machineArchitecture() + " " + __VERSION__};
  if (const auto system = platform::osVersion()) {
    stats.osName = system->name;
    stats.osVersion = fmt::format("{}.{}.{}", system->major, system->minor, system->build);
  }
  const auto& processor = platform::processorDescription();
  stats.processorBrand = platform::processorBrand().value_or("Unknown");
  stats.processorModel = processor.name;
  stats.processorSpeed = processor.megahertz;
  stats.processorLogicalCores = processor.cores;
  stats.processorPhysicalCores = processor.physicalCores;
  return stats;
}

void fillTimes(DarodEndpointStats& stats, const decltype(DarodEndpoint::marks)& marks) {
  stats.timeStamp = ZarLogFormatTime(std::chrono::system_clock::now());
  stats.connectTime = ZarLogFormatTime(marks[0]);
  std::uint64_t* const durations[] = {&stats.loginTimeConsumedMs, &stats.roomEnterTimeConsumedMs,
                                      &stats.mediaRouteAcquireTimeConsumedMs, &stats.mediaEnableTimeConsumedMs};
  // A step that hasn't been reached has no mark, which is earlier than any.
  for (std::size_t step = 0; step < std::size(durations) && marks[step + 1] >= marks[step]; ++step)
    *durations[step] = std::chrono::duration_cast<std::chrono::milliseconds>(marks[step + 1] - marks[step]).count();
}

void append(auto& list, auto record) {
  if (record) list.push_back(std::move(*record));
}

void fillDevices(DarodEndpointStats& stats, const DarodSelection& selection) {
  const auto& [cameras, microphones, monitors, windows, speakers] = selection.kinds;
  const auto videoStats = [](const std::vector<DarodDevice>& devices) {
    std::vector<DarodLocalVideoSourceStats> list;
    for (const auto& device : devices) append(list, DarodVideoSourceGetStats(*DarodDeviceGetVideoSource(device)));
    return list;
  };
  stats.localCameraStats = videoStats(cameras.detected);
  stats.localMonitorStats = videoStats(monitors.detected);
  stats.localWindowShareStats = videoStats(windows.detected);
  stats.virtualVideoSourceStats = videoStats(selection.virtualSources);
  stats.virtualWindowShareStats = videoStats(selection.virtualWindows);
  if (auto* const microphone = DarodDeviceGetAudioSource(selection.virtualMicrophone))
    append(stats.virtualAudioSourceStats, DarodAudioSourceGetStats(*microphone));
  for (const auto& microphone : microphones.detected)
    append(stats.localMicrophoneStats, DarodAudioSourceGetStats(*DarodDeviceGetAudioSource(microphone)));
  for (const auto& speaker : speakers.detected)
    append(stats.localSpeakerStats, DarodLocalSpeakerGetStats(*DarodDeviceAs<DarodLocalSpeaker>(speaker)));
  if (const auto renderer = DarodDeviceAs<DarodLocalRenderer>(selection.view))
    stats.localRendererStats.push_back(DarodLocalRendererGetStats(*renderer));
}

}  // namespace

void DarodEndpointMark(DarodEndpoint& endpoint, DarodConnectMark mark, std::chrono::system_clock::time_point time) {
  const std::lock_guard guard(endpoint.lock);
  if (mark == DarodConnectMark::ConnectStart) endpoint.marks = {};
  endpoint.marks[static_cast<std::size_t>(mark)] = time;
}

DarodEndpointStats DarodEndpointCollectStats_(DarodEndpoint& endpoint) {
  static const auto* const machine = new DarodEndpointStats(describeMachine());
  DarodEndpointStats stats = *machine;
  stats.id = DarodEndpointGetId(endpoint);
  stats.maxBitRate = DarodEndpointGetMaxSendBitRate(endpoint);
  stats.maxEncodePixelRateInitial = endpoint.maxEncodePixelRateInitial;
  fillTimes(stats, endpoint.read(&DarodEndpoint::marks));
  for (const auto& interface : ZarNetworkInterfaceGetInterfaces())
    stats.networkInterfaceStats.push_back(
        {interface.name, DarodNetworkInterfaceTypeName(interface.type), interface.isUp});
  fillDevices(stats, endpoint.read(&DarodEndpoint::selection));
  if (const auto sound = DarodVirtualLoopbackGetVirtualAudioSource(*endpoint.loopback))
    append(stats.virtualAudioSourceStats, DarodAudioSourceGetStats(DarodAudioSourceOf(*sound)));
  if (const auto& addUsers = endpoint.setup.owner.onCollectStats) addUsers(stats);
  endpoint.logs.fillStats(stats);
  return stats;
}

std::string DarodEndpointGetStatsJson(DarodEndpoint& endpoint) {
  return DarodEndpointStatsToJson(DarodEndpointCollectStats_(endpoint));
}
