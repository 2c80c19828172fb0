// What the stack tells about itself, as one tree of plain records that is filled anew for every request. The members
// are named as the statistics JSON names them. Frame intervals, delays and round trips are nanoseconds, bit rates bits
// per second, and times of day "2024-05-17 09:30:00.000" in UTC.
#pragma once

#include <cstdint>
#include <limits>
#include <string>
#include <vector>

#include "zar/deriduzuviz/videoframe.h"

// What stands for a figure that is not known yet.
inline constexpr std::int32_t kDarodUnknownMs = 999999999;
inline constexpr std::uint64_t kDarodUnknownInterval = std::numeric_limits<std::int64_t>::max();

// ---- streams

/// A source as one local renderer shows it.
struct DarodLocalRendererStreamStats {
  std::string name{}, id{};
  std::uint32_t width = 0, height = 0;
  std::uint32_t bufferSize = 0, bufferDropped = 0;
  std::uint32_t activeSpatialLayers = 0, maxSpatialLayers = 0;
};

/// A local video source as it is sent to one room or call.
struct DarodRemoteRendererStreamStats {
  std::string name{};
  std::uint32_t width = 0, height = 0, fps = 0;  ///< the encoder's limits, or the smaller size that it sends
  std::uint32_t fpsInput = 0, fpsSent = 0, framesDropped = 0;
  std::uint32_t lastWidth = 0, lastHeight = 0;
  std::string codecName{};
  std::uint32_t codecIFrames = 0, codecFir = 0, codecNacks = 0, codecLayers = 0;
  std::uint32_t sendNetworkBitRate = 0;
  std::uint64_t sendNetworkRtt = 0;
};

/// A source as one local speaker plays it.
struct DarodLocalSpeakerStreamStats {
  std::string name{};
  std::uint32_t sampleRate = 0, bitsPerSample = 0, numberOfChannels = 0;
  DarodMediaFormat format = DarodMediaFormat::Null;
  std::uint64_t delay = 0;  ///< of the playback buffer; 0 when unknown
  std::uint64_t lowestThreshold = 0, lowThreshold = 0, highThreshold = 0, highestThreshold = 0, maxThreshold = 0;
  std::uint64_t played = 0, underrun = 0, overrun = 0, lastPlayed = 0;
  std::int32_t lastEnergy = 0;
  bool isActive = false;
};

/// A local audio source as it is sent to one room or call.
struct DarodRemoteSpeakerStreamStats {
  std::string name{};
  std::uint32_t sampleRate = 0, bitsPerSample = 0, numberOfChannels = 0;
  std::string codecName{};
  std::uint32_t codecQualitySetting = 0, codecDtx = 0;
  std::uint32_t sendNetworkBitRate = 0;
  std::uint64_t sendNetworkRtt = 0;
};

// ---- devices of this computer

struct DarodCameraEffectStats {
  double averageFrameProcessingTime = 0, maxFrameProcessingTime = 0;
  double averageEffectProcessingTime = 0, maxEffectProcessingTime = 0;
  std::uint32_t framesDropped = 0;
};

/// A camera, monitor, window or virtual source.
struct DarodLocalVideoSourceStats {
  std::string name{}, id{};
  std::uint32_t width = 0, height = 0;
  std::uint64_t frameIntervalSet = 0, frameIntervalMeasured = 0;
  std::uint32_t totalFrames = 0;
  DarodMediaFormat format = DarodMediaFormat::Null;
  std::uint64_t targetBitRate = 0;
  DarodCameraEffectStats cameraEffect{};
  std::vector<DarodLocalRendererStreamStats> localRendererStreams{};
  std::vector<DarodRemoteRendererStreamStats> remoteRendererStreams{};
};

/// A microphone or virtual audio source.
struct DarodLocalMicrophoneStats {
  std::string name{}, id{};
  std::uint32_t sampleRateSet = 0, sampleRateMeasured = 0, bitsPerSample = 0, numberOfChannels = 0;
  DarodMediaFormat format = DarodMediaFormat::Null;
  std::uint32_t aecEchoCoupling = 0, agcAverageGain = 0, noiseSuppressionSnr = 0;
  std::vector<DarodLocalSpeakerStreamStats> localSpeakerStreams{};
  std::vector<DarodRemoteSpeakerStreamStats> remoteSpeakerStreams{};
};

struct DarodLocalSpeakerStats {
  std::string name{}, id{};
  std::uint32_t sampleRateSet = 0, sampleRateMeasured = 0, bitsPerSample = 0, numberOfChannels = 0;
  DarodMediaFormat format = DarodMediaFormat::Null;
};

struct DarodLocalRendererStats {
  std::string name{}, id{};
  std::uint32_t width = 0, height = 0;
  std::uint64_t frameIntervalSet = kDarodUnknownInterval, frameIntervalMeasured = kDarodUnknownInterval;
  std::uint32_t totalFrames = 0, totalPixels = 0;
  DarodMediaFormat format = DarodMediaFormat::Null;
};

// ---- participants

/// A remote camera or shared window.
struct DarodRemoteVideoSourceStats {
  std::string name{}, id{};
  std::uint32_t width = 0, height = 0;  ///< as received
  std::string showState{};
  std::uint32_t maxStreamWidth = 0, maxStreamHeight = 0, maxStreamFrameRate = 0;  ///< what its renderers want
  std::uint32_t showWidth = 0, showHeight = 0, showFrameRate = 0;                 ///< what the sender was asked for
  std::uint64_t showPixelRate = 0;
  std::uint32_t fpsDecoderInput = 0, fpsDecoded = 0, fpsRendered = 0;
  std::string codecName{};
  std::uint32_t codecIFrames = 0, codecFir = 0, codecNacks = 0, codecLayers = 0;
  std::uint32_t receiveNetworkPacketsLost = 0, receiveNetworkPacketsConcealed = 0, receiveNetworkPacketsReordered = 0;
  std::uint32_t receiveNetworkBitRate = 0, receiveNetworkRecoveredWithFec = 0;
  std::vector<DarodLocalRendererStreamStats> localRendererStreams{};
  std::int32_t lastFrameMs = kDarodUnknownMs;            ///< since the last frame
  std::int32_t videoDeltaFromAudioMs = kDarodUnknownMs;  ///< how much longer the picture travels than the sound
};

struct DarodRemoteMicrophoneStats {
  std::string name{}, id{};
  std::uint32_t sampleRateSet = 0, sampleRateMeasured = 0, bitsPerSample = 0, numberOfChannels = 0;
  std::string codecName{};
  std::uint32_t codecQualitySetting = 0, codecDtx = 0;
  std::uint32_t receiveNetworkBitRate = 0, receiveNetworkJitter = 0, receiveNetworkDroppedPackets = 0;
  std::uint32_t receiveNetworkPacketsLost = 0, receiveNetworkPacketsConcealed = 0;
  std::uint64_t receiveNetworkDelay = 0;
  std::vector<DarodLocalSpeakerStreamStats> localSpeakerStreams{};
  std::int32_t lastFrameMs = kDarodUnknownMs;
};

struct DarodParticipantStats {
  std::string name{}, id{}, userId{};
  std::vector<DarodRemoteVideoSourceStats> remoteCameraStats{};
  std::vector<DarodRemoteMicrophoneStats> remoteMicrophoneStats{};
  std::vector<DarodRemoteVideoSourceStats> remoteWindowShareStats{};
};

/// One place in a room's order of participants.
struct DarodParticipantGenerationStats {
  std::string name{}, id{}, cameraName{}, cameraId{};
  std::uint32_t width = 0, height = 0;
  std::uint64_t frameInterval = 0, pixelRate = 0;
  bool enabled = false;
};

// ---- rooms and users

struct DarodBandwidthStats {
  std::uint32_t availableBandwidth = 0, targetEncoderBitRate = 0, actualEncoderBitRate = 0;
  std::uint32_t retransmitBitRate = 0, totalTransmitBitRate = 0, leakyBucketDelay = 0;
};

struct DarodRateShaperStats {
  std::uint32_t delayNormal = 0, packetsNormal = 0, dropNormal = 0, delayRetransmit = 0, packetsRetransmit = 0;
};

struct DarodTransportStats {
  std::uint32_t connectionId = 0;
  std::string componentType{};   ///< "RTP" or "RTCP"
  std::string connectionType{};  ///< the kind of media
  std::string internalLocalAddr{}, internalRemoteAddr{}, externalLocalAddr{}, externalRemoteAddr{};
  std::string interfaceName{}, interfaceType{}, addressType{}, transportPlugIn{};
};

struct DarodRoomStats {
  std::string id{}, callId{};
  std::uint32_t cpuUsage = 0;
  // A room gives the pixel rates in percent: each maximum is 100.
  std::uint64_t maxEncodePixelRate = 0, currentCpuEncodePixelRate = 0, currentBandwidthEncodePixelRate = 0;
  std::uint64_t maxDecodePixelRate = 0, currentCpuDecodePixelRate = 0, currentBandwidthDecodePixelRate = 0;
  std::uint32_t availableEncodeCpuPercent = 0, availableEncodeBwPercent = 0;
  std::uint32_t availableDecodeCpuPercent = 0, availableDecodeBwPercent = 0;
  std::uint64_t sendBitRateTotal = 0, sendBitRateAvailable = 0, receiveBitRateTotal = 0, receiveBitRateAvailable = 0;
  std::uint32_t maxVideoSources = 0, staticSources = 0;
  DarodBandwidthStats bandwidthAudio{}, bandwidthVideo{}, bandwidthApp{};
  DarodRateShaperStats rateShaperAudio{}, rateShaperVideo{}, rateShaperApp{};
  std::vector<DarodParticipantStats> participantStats{};
  std::vector<DarodParticipantGenerationStats> participantGenerationStats{};  ///< the room's dynamic slots
  std::vector<DarodParticipantGenerationStats> selectedParticipantsStats{};   ///< the server's choice
  std::string reflectorId{}, conferenceId{};
  std::vector<DarodTransportStats> transportInformation{};
};

struct DarodLatencyTestStats {
  std::string name{}, address{};
  double latitude = 0, longitude = 0;
  std::uint32_t latencyMs = kDarodUnknownMs;
  bool responseReceived = false;
};

struct VorizUzavStats {
  std::string id{}, serviceType{}, host{};
  std::uint32_t port = 0;
  std::vector<DarodRoomStats> roomStats{};
  std::vector<DarodLatencyTestStats> latencyTestDataStats{};
};

// ---- the root

struct DarodNetworkInterfaceStats {
  std::string name{}, type{};
  bool isUp = false;
};

/// How often one place in the code has logged.
struct DarodLogDataStats {
  std::string name{};
  std::uint32_t occurances = 0;  ///< spelt as its readers expect it
};

struct DarodEndpointStats {
  std::string id{}, timeStamp{}, applicationTag{}, libraryVersion{}, buildTag{};
  std::string osName{}, osVersion{}, processorBrand{}, processorModel{};
  std::uint32_t processorSpeed = 0, processorPhysicalCores = 0, processorLogicalCores = 0;
  std::vector<DarodNetworkInterfaceStats> networkInterfaceStats{};
  std::vector<VorizUzavStats> userStats{};
  std::vector<DarodLocalVideoSourceStats> localCameraStats{};
  std::vector<DarodLocalMicrophoneStats> localMicrophoneStats{};
  std::vector<DarodLocalSpeakerStats> localSpeakerStats{};
  std::vector<DarodLocalRendererStats> localRendererStats{};
  std::vector<DarodLocalVideoSourceStats> localWindowShareStats{}, virtualVideoSourceStats{};
  std::vector<DarodLocalVideoSourceStats> localMonitorStats{}, virtualWindowShareStats{};
  std::vector<DarodLocalMicrophoneStats> virtualAudioSourceStats{};
  std::uint64_t bytesSentTcp = 0, bytesSentUdp = 0, bytesReceivedTcp = 0, bytesReceivedUdp = 0;
  std::string connectTime{};  ///< when the last connect began; each of the four steps is timed from the one before
  std::uint64_t loginTimeConsumedMs = 0, roomEnterTimeConsumedMs = 0;
  std::uint64_t mediaRouteAcquireTimeConsumedMs = 0, mediaEnableTimeConsumedMs = 0;
  std::uint64_t maxEncodePixelRateInitial = 0, maxBitRate = 0;
  std::vector<DarodLogDataStats> logErrorDataStats{}, logWarningDataStats{};
};

/// One JSON object without white space, the same in every locale.
std::string DarodEndpointStatsToJson(const DarodEndpointStats& stats);
