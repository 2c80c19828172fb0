// Statistics as the engine reads them, written from the same rows.
#include <picojson.h>

#include "ktlite/statistics.h"
#include "tests/simulation/state.h"

namespace {

namespace writer {

picojson::value toJson(const std::string& text) { return picojson::value(text); }
template <class Number>
requires std::is_arithmetic_v<Number> picojson::value toJson(Number number) {
  return picojson::value(static_cast<double>(number));
}

#define DECLARE_WRITER(type, FIELDS) picojson::value toJson(const type& record);
KT_STATISTICS_RECORDS(DECLARE_WRITER)
#undef DECLARE_WRITER

template <class Record>
picojson::value toJson(const std::vector<Record>& list) {
  picojson::array elements;
  for (const auto& record : list) elements.push_back(toJson(record));
  return picojson::value(elements);
}

#define WRITE_FIELD(kind, name) \
  if (std::string_view(#kind) != "Resolved") object[#name] = toJson(record.name);
#define DEFINE_WRITER(type, FIELDS)            \
  picojson::value toJson(const type& record) { \
    picojson::object object;                   \
    FIELDS(WRITE_FIELD)                        \
    return picojson::value(object);            \
  }
KT_STATISTICS_RECORDS(DEFINE_WRITER)
#undef DEFINE_WRITER
#undef WRITE_FIELD

}  // namespace writer

template <class Stats, class Device>
std::vector<Stats> describe(const std::shared_ptr<Device>& device) {
  if (!device) return {};
  Stats stats;
  stats.id = device->id;
  stats.name = device->name;
  return {stats};
}

}  // namespace

std::optional<std::string> VirezIzidiziraGetStatsJson(VirezIzidizira& connector) {
  const std::lock_guard lock(simulation::world().mutex);
  if (!simulation::accept(__func__)) return std::nullopt;
  KtDarodStatisticsInfo info;
  info.applicationTag = "simulation";
  info.maxBitRate = connector.maxSendBitRate;
  info.processorLogicalCores = 4;
  info.localCameraStats = describe<KtDarodLocalVideoSourceStats>(connector.of<DarodLocalCamera>().selected);
  for (auto& camera : info.localCameraStats) {
    camera.format = "DAROD_MEDIAFORMAT_I420";
    camera.width = 1280;
    camera.height = 720;
    camera.frameIntervalSet = 33333333;
    camera.remoteRendererStreams.resize(1);
    camera.remoteRendererStreams[0].fps = 30;
    camera.remoteRendererStreams[0].codecName = "VP8";
  }
  info.localMicrophoneStats = describe<KtDarodLocalMicrophoneStats>(connector.of<DarodLocalMicrophone>().selected);
  for (auto& microphone : info.localMicrophoneStats) microphone.remoteSpeakerStreams.emplace_back().codecName = "Opus";
  info.localSpeakerStats = describe<KtDarodLocalSpeakerStats>(connector.of<DarodLocalSpeaker>().selected);
  if (connector.isInRoom()) {
    KtVorizUzavStats& user = info.userStats.emplace_back();
    KtDarodRoomStats& room = user.roomStats.emplace_back();
    room.reflectorId = "router.simulated";
    room.sendBitRateTotal = 1200000;
    room.receiveBitRateTotal = 2400000;
    for (const auto& [key, person] : simulation::world().people) {
      KtDarodParticipantStats& participant = room.participantStats.emplace_back();
      participant.id = person.participant->id;
      participant.name = person.participant->name;
      participant.userId = person.participant->userId;
      participant.remoteCameraStats = describe<KtDarodRemoteVideoSourceStats>(person.camera);
      participant.remoteWindowShareStats = describe<KtDarodRemoteVideoSourceStats>(person.share);
    }
  }
  return writer::toJson(info).serialize();
}
