#include <picojson.h>
#include <zlib.h>

#include "base/bytes/base64.h"
#include "base/zartask/whilealive.h"
#include "zar/client/statisticswindow/statisticswindow.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/deriduzuviz/meeting/room_impl.h"
#include "zar/deriduzuviz/meeting/worker.h"

namespace {

constexpr std::chrono::seconds kPeriod{10};

void fillSending(ZarClientMediaSession& session, ZarSourceType type, DarodBandwidthStats& bandwidth,
                 DarodRateShaperStats& shaper) {
  const auto sent = ZarClientMediaSessionGetSendStatistics(session, type);
  if (!sent) return;
  bandwidth = {.availableBandwidth = sent->shaperRate,
               .targetEncoderBitRate = sent->targetRate,
               .actualEncoderBitRate = sent->encodedRate,
               .retransmitBitRate = sent->retransmittedRate,
               .totalTransmitBitRate = sent->sentRate,
               .leakyBucketDelay = sent->queueDelay};
  shaper = {.delayNormal = sent->queueDelay,
            .packetsNormal = sent->queuePackets,
            .dropNormal = sent->queueDropped,
            .delayRetransmit = sent->retransmitDelay,
            .packetsRetransmit = sent->retransmitPackets};
}

std::string format(const ZarHostAndPort& address) {
  return ZarTransportAddressFormat({nullptr, address.host, address.port, nullptr});
}

DarodTransportStats transportStatsOf(const ZarMediaConnectionPath& connection, const ZarMediaPath& path) {
  constexpr const char* kInterfaceTypes[] = {
      "unknown interface type", "wired ethernet", "WiFi", "cellular", "loopback", "tunneled"};
  return {.connectionId = connection.connectionId,
          .componentType = connection.component == kZarRtcpComponent ? "RTCP" : "RTP",
          .connectionType = ZarMediaTypeGetName(connection.mediaType),
          .internalLocalAddr = format(path.localBase),
          .internalRemoteAddr = format(path.remoteBase),
          .externalLocalAddr = format(path.local),
          .externalRemoteAddr = format(path.remote),
          .interfaceName = connection.interfaceName,
          .interfaceType = connection.interfaceType ? kInterfaceTypes[static_cast<int>(*connection.interfaceType)]
                                                    : "not applicable",
          // Within the stack this name tells the relay's sockets from direct ones.
          .addressType = path.transport == "ReravEdazaUDP" ? "UDP" : path.transport,
          .transportPlugIn = path.transportPlugIn};
}

/// With its closing zero, which the server expects.
std::optional<std::string> compressed(const std::string& text) {
  uLongf size = compressBound(text.size() + 1);
  ZarBytes bytes(size);
  if (compress(bytes.data(), &size, reinterpret_cast<const Bytef*>(text.c_str()), text.size() + 1) != Z_OK)
    return std::nullopt;
  return ZarBase64Encode(std::span(bytes).first(size));
}

std::string eventDocument(const ZarReflectorContext& route, const std::string& participantId,
                          const std::string& statistics) {
  const auto quoted = [](const std::string& text) { return picojson::value(text).serialize(); };
  return R"({"streams":[{"stream":{"ClientRouterName":)" + quoted(route.address) + R"(,"ClientParticipantId":)" +
         quoted(participantId) + R"(,"ClientConferenceId":)" + quoted(route.conferenceId) +
         R"(,"EventType":"BinaryClientStats"},"values":[[)" + quoted(std::to_string(ZarWallClockNow())) + ',' +
         quoted(statistics) + "]]}]}";
}

void upload(DarodRoom& room, const ZarReflectorContext& route, const std::string& text) {
  if (const auto packed = compressed(text)) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomStatisticsAsyncRun Client Stats Compressed from %zu to %zu", text.size(),
            packed->size());
    room.user.sendStatistics(route, "client_stats_compressed", *packed);
  } else {
    ZAR_LOG(DeridUzuvizLog, Error, "DarodRoomStatisticsAsyncRun Compress Failed");
    room.user.sendStatistics(route, "client_stats", text);
  }
}

void runStatistics(DarodRoom& room) {
  if (const DarodRoomState state = room.state; state != DarodRoomState::MediaEnabled) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomStatisticsAsyncRun while state is : %s", DarodRoomStateToString(state));
    return;
  }
  const std::string text = DarodEndpointGetStatsJson(*room.endpoint);
  ZAR_LOG(DeridUzuvizLog, Info, "%s", text.c_str());

  std::unique_lock guard(room.lock);
  const ZarReflectorContext route = room.route;
  guard.unlock();
  if (room.user.sendStatistics) upload(room, route, text);

  std::string localId;
  for (const auto& participant : DarodRoomGetParticipants_(room)) {
    if (DarodParticipantIsLocal(*participant)) localId = DarodParticipantGetUserId(*participant);
  }
  room.user.sendStatisticsEvent(eventDocument(route, localId, text));
}

}  // namespace

void DarodRoomSendStatistics(DarodRoom& room) {
  if (room.state != DarodRoomState::MediaEnabled) return;
  const auto self = room.shared_from_this();
  DarodEndpointPostTask_(*room.endpoint, ZarWhileAlive(self, runStatistics));
  room.statisticsTimer.set(kPeriod, ZarWhileAlive(self, DarodRoomSendStatistics));
}

DarodRoomStats DarodRoomGetStats(DarodRoom& room) {
  constexpr std::uint32_t kUnknownRate = 0xFFFFFFFF;
  ZarClientMediaSession& session = ZarRoomGetMediaSession(*room.media);
  ZarResourceManager& manager = ZarClientMediaSessionGetResourceManager(session);
  const DarodRoomResources resources{
      ZarResourceManagerGetAvailableEncodeCpu(manager), ZarResourceManagerGetAvailableDecodeCpu(manager),
      ZarResourceManagerGetAvailableSendBandwidth(manager), ZarResourceManagerGetAvailableRecvBandwidth(manager)};
  ZAR_LOG(DeridUzuvizLog, Info, "AvailableResources CPU encode:%u decode:%u Bandwidth send:%u receive:%u",
          resources.cpuEncode, resources.cpuDecode, resources.bandwidthSend, resources.bandwidthReceive);

  DarodRoomStats stats{
      .id = room.membership->roomKey(),
      .cpuUsage = ZarResourceManagerGetAverageCpuUsage(manager),
      .maxEncodePixelRate = 100,
      .currentCpuEncodePixelRate = resources.cpuEncode,
      .currentBandwidthEncodePixelRate = resources.bandwidthSend,
      .maxDecodePixelRate = 100,
      .currentCpuDecodePixelRate = resources.cpuDecode,
      .currentBandwidthDecodePixelRate = resources.bandwidthReceive,
      .availableEncodeCpuPercent = resources.cpuEncode,
      .availableEncodeBwPercent = resources.bandwidthSend,
      .availableDecodeCpuPercent = resources.cpuDecode,
      .availableDecodeBwPercent = resources.bandwidthReceive,
      .sendBitRateTotal = ZarClientMediaSessionGetTotalSendBitRate(session),
      .sendBitRateAvailable = ZarClientMediaSessionGetAvailableSendBandwidth(session).value_or(kUnknownRate),
      .receiveBitRateTotal = ZarClientMediaSessionGetTotalReceiveBitRate(session),
      .receiveBitRateAvailable = ZarClientMediaSessionGetEstimatedReceiveBandwidth(session).value_or(kUnknownRate)};
  fillSending(session, ZAR_SOURCETYPE_InteractiveAudio, stats.bandwidthAudio, stats.rateShaperAudio);
  fillSending(session, ZAR_SOURCETYPE_InteractiveVideo, stats.bandwidthVideo, stats.rateShaperVideo);
  fillSending(session, ZAR_SOURCETYPE_NoninteractiveVideo, stats.bandwidthApp, stats.rateShaperApp);
  for (const auto& participant : DarodRoomGetParticipants_(room))
    stats.participantStats.push_back(DarodParticipantGetStats(*participant));
  for (const auto& connection : ZarClientMediaSessionGetConnectionPaths(session)) {
    if (connection.path) stats.transportInformation.push_back(transportStatsOf(connection, *connection.path));
  }

  const std::lock_guard guard(room.lock);
  stats.callId = room.callId;
  stats.maxVideoSources = room.constrainedVideoSources;
  stats.staticSources = room.staticSources;
  stats.participantGenerationStats = room.generationStats;
  stats.selectedParticipantsStats = room.selectedSourceStats;
  stats.reflectorId = room.route.address;
  stats.conferenceId = room.route.conferenceId;
  room.report(room.listener, &DarodRoomEvents::onAvailableResourcesChanged, resources);
  return stats;
}

void DarodRoomStatisticsSourceStart(DarodRoom& room) {
  const std::lock_guard guard(room.lock);
  if (!room.closed && !room.statisticsWindow)
    room.statisticsWindow =
        ZarStatisticsWindowStart([media = room.media] { return ZarStatisticsFiguresOf(*media); }, room.clock);
}

void DarodRoomStatisticsSourceStop(DarodRoom& room) {
  std::unique_lock guard(room.lock);
  const auto window = std::exchange(room.statisticsWindow, nullptr);
  guard.unlock();
  if (window) ZarStatisticsWindowStop(*window);
}

std::shared_ptr<ZarStatisticsWindow> DarodRoomGetStatisticsWindow(DarodRoom& room) {
  const std::lock_guard guard(room.lock);
  return room.statisticsWindow;
}
