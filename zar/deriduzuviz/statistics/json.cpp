#include <fmt/format.h>

#include <cmath>
#include <concepts>
#include <iterator>
#include <string_view>
#include <utility>

#include "zar/deriduzuviz/mediaformat/mediaformat.h"
#include "zar/deriduzuviz/statistics/statistics.h"

namespace {

/// One object; its destructor writes the closing brace.
class Object {
 public:
  explicit Object(std::string& text) : text_(text) { text_ += '{'; }
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;
  ~Object() { text_ += '}'; }

  template <class Value>
  void add(std::string_view name, const Value& value) {
    key(name);
    write(value);
  }

  void add(std::string_view name, DarodMediaFormat format) {
    if (const auto text = DarodMediaFormatToString(format); text != "Unknown") add(name, text);
  }

  Object nested(std::string_view name) {
    key(name);
    return Object(text_);
  }

 private:
  void key(std::string_view name) {
    if (!std::exchange(empty_, false)) text_ += ',';
    print("\"{}\":", name);
  }

  void write(bool value) { text_ += value ? "true" : "false"; }
  void write(std::integral auto value) { print("{}", value); }
  // JSON has no word for what isn't finite, and one bad figure must not cost the whole text.
  void write(double value) { print("{:f}", std::isfinite(value) ? value : 0.0); }

  void write(const std::string& value) {
    constexpr std::string_view escaped = "\"\\/\b\t\n\f\r", letters = "\"\\/btnfr";
    text_ += '"';
    for (const char byte : value) {
      if (const auto at = escaped.find(byte); at != std::string_view::npos) {
        print("\\{}", letters[at]);
      } else if (static_cast<unsigned char>(byte) < 0x20) {
        print("\\u{:04X}", static_cast<int>(byte));
      } else {
        text_ += byte;
      }
    }
    text_ += '"';
  }

  template <class Record>
  void write(const std::vector<Record>& records) {
    text_ += '[';
    for (const auto& record : records) {
      if (&record != records.data()) text_ += ',';
      write(record);
    }
    text_ += ']';
  }

  template <class Record>
  requires std::is_class_v<Record>
  void write(const Record& record) {
    Object object(text_);
    fill(object, record);
  }

  template <class... Arguments>
  void print(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    fmt::format_to(std::back_inserter(text_), format, std::forward<Arguments>(arguments)...);
  }

  std::string& text_;
  bool empty_ = true;
};

// Each record names its members once, after those of the records that it holds.
#define F(member) object.add(#member, record.member)

void fill(Object& object, const DarodLocalRendererStreamStats& record) {
  F(activeSpatialLayers), F(bufferDropped), F(bufferSize), F(height), F(id), F(maxSpatialLayers), F(name), F(width);
}

void fill(Object& object, const DarodRemoteRendererStreamStats& record) {
  F(codecFir), F(codecIFrames), F(codecLayers), F(codecNacks), F(codecName), F(fps), F(fpsInput), F(fpsSent),
      F(framesDropped), F(height), F(lastHeight), F(lastWidth), F(name), F(sendNetworkBitRate), F(sendNetworkRtt),
      F(width);
}

void fill(Object& object, const DarodLocalSpeakerStreamStats& record) {
  F(bitsPerSample), F(delay), F(format), F(highThreshold), F(highestThreshold), F(isActive), F(lastEnergy),
      F(lastPlayed), F(lowThreshold), F(lowestThreshold), F(maxThreshold), F(name), F(numberOfChannels), F(overrun),
      F(played), F(sampleRate), F(underrun);
}

void fill(Object& object, const DarodRemoteSpeakerStreamStats& record) {
  F(bitsPerSample), F(codecDtx), F(codecName), F(codecQualitySetting), F(name), F(numberOfChannels), F(sampleRate),
      F(sendNetworkBitRate), F(sendNetworkRtt);
}

void fill(Object& object, const DarodCameraEffectStats& record) {
  F(averageEffectProcessingTime), F(averageFrameProcessingTime), F(framesDropped), F(maxEffectProcessingTime),
      F(maxFrameProcessingTime);
}

void fill(Object& object, const DarodLocalVideoSourceStats& record) {
  F(cameraEffect), F(format), F(frameIntervalMeasured), F(frameIntervalSet), F(height), F(id), F(localRendererStreams),
      F(name), F(remoteRendererStreams), F(targetBitRate), F(totalFrames), F(width);
}

void fill(Object& object, const DarodLocalMicrophoneStats& record) {
  F(aecEchoCoupling), F(agcAverageGain), F(bitsPerSample), F(format), F(id), F(localSpeakerStreams), F(name),
      F(noiseSuppressionSnr), F(numberOfChannels), F(remoteSpeakerStreams), F(sampleRateMeasured), F(sampleRateSet);
}

void fill(Object& object, const DarodLocalSpeakerStats& record) {
  F(bitsPerSample), F(format), F(id), F(name), F(numberOfChannels), F(sampleRateMeasured), F(sampleRateSet);
}

void fill(Object& object, const DarodLocalRendererStats& record) {
  F(format), F(frameIntervalMeasured), F(frameIntervalSet), F(height), F(id), F(name), F(totalFrames), F(totalPixels),
      F(width);
}

void fill(Object& object, const DarodRemoteVideoSourceStats& record) {
  F(codecFir), F(codecIFrames), F(codecLayers), F(codecNacks), F(codecName), F(fpsDecoded), F(fpsDecoderInput),
      F(fpsRendered), F(height), F(id), F(lastFrameMs), F(localRendererStreams), F(maxStreamFrameRate),
      F(maxStreamHeight), F(maxStreamWidth), F(name), F(receiveNetworkBitRate), F(receiveNetworkPacketsConcealed),
      F(receiveNetworkPacketsLost), F(receiveNetworkPacketsReordered), F(receiveNetworkRecoveredWithFec),
      F(showFrameRate), F(showHeight), F(showPixelRate), F(showState), F(showWidth), F(videoDeltaFromAudioMs), F(width);
}

void fill(Object& object, const DarodRemoteMicrophoneStats& record) {
  F(bitsPerSample), F(codecDtx), F(codecName), F(codecQualitySetting), F(id), F(lastFrameMs), F(localSpeakerStreams),
      F(name), F(numberOfChannels), F(receiveNetworkBitRate), F(receiveNetworkDelay), F(receiveNetworkDroppedPackets),
      F(receiveNetworkJitter), F(receiveNetworkPacketsConcealed), F(receiveNetworkPacketsLost), F(sampleRateMeasured),
      F(sampleRateSet);
}

void fill(Object& object, const DarodParticipantStats& record) {
  F(id), F(name), F(remoteCameraStats), F(remoteMicrophoneStats), F(remoteWindowShareStats), F(userId);
}

void fill(Object& object, const DarodParticipantGenerationStats& record) {
  F(cameraId), F(cameraName), F(enabled), F(frameInterval), F(height), F(id), F(name), F(pixelRate), F(width);
}

void fill(Object& object, const DarodBandwidthStats& record) {
  F(actualEncoderBitRate), F(availableBandwidth), F(leakyBucketDelay), F(retransmitBitRate), F(targetEncoderBitRate),
      F(totalTransmitBitRate);
}

void fill(Object& object, const DarodRateShaperStats& record) {
  F(delayNormal), F(delayRetransmit), F(dropNormal), F(packetsNormal), F(packetsRetransmit);
}

void fill(Object& object, const DarodTransportStats& record) {
  F(addressType), F(componentType), F(connectionId), F(connectionType), F(externalLocalAddr), F(externalRemoteAddr),
      F(interfaceName), F(interfaceType), F(internalLocalAddr), F(internalRemoteAddr), F(transportPlugIn);
}

void fill(Object& object, const DarodRoomStats& record) {
  F(availableDecodeBwPercent), F(availableDecodeCpuPercent), F(availableEncodeBwPercent), F(availableEncodeCpuPercent),
      F(bandwidthApp), F(bandwidthAudio), F(bandwidthVideo), F(callId), F(conferenceId), F(cpuUsage),
      F(currentBandwidthDecodePixelRate), F(currentBandwidthEncodePixelRate), F(currentCpuDecodePixelRate),
      F(currentCpuEncodePixelRate), F(id), F(maxDecodePixelRate), F(maxEncodePixelRate), F(maxVideoSources),
      F(participantGenerationStats), F(participantStats), F(rateShaperApp), F(rateShaperAudio), F(rateShaperVideo),
      F(receiveBitRateAvailable), F(receiveBitRateTotal), F(reflectorId), F(selectedParticipantsStats),
      F(sendBitRateAvailable), F(sendBitRateTotal), F(staticSources), F(transportInformation);
}

void fill(Object& object, const DarodLatencyTestStats& record) {
  F(address), F(latencyMs), F(latitude), F(longitude), F(name), F(responseReceived);
}

void fill(Object& object, const VorizUzavStats& record) {
  F(host), F(id), F(port), F(roomStats), F(serviceType);
  object.nested("latencyTestStats").add("latencyTestDataStats", record.latencyTestDataStats);
}

void fill(Object& object, const DarodNetworkInterfaceStats& record) { F(isUp), F(name), F(type); }

void fill(Object& object, const DarodLogDataStats& record) { F(name), F(occurances); }

void fill(Object& object, const DarodEndpointStats& record) {
  F(applicationTag), F(buildTag), F(bytesReceivedTcp), F(bytesReceivedUdp), F(bytesSentTcp), F(bytesSentUdp),
      F(connectTime), F(id), F(libraryVersion), F(localCameraStats), F(localMicrophoneStats), F(localMonitorStats),
      F(localRendererStats), F(localSpeakerStats), F(localWindowShareStats), F(loginTimeConsumedMs), F(maxBitRate),
      F(maxEncodePixelRateInitial), F(mediaEnableTimeConsumedMs), F(mediaRouteAcquireTimeConsumedMs),
      F(networkInterfaceStats), F(osName), F(osVersion), F(processorBrand), F(processorLogicalCores), F(processorModel),
      F(processorPhysicalCores), F(processorSpeed), F(roomEnterTimeConsumedMs), F(timeStamp), F(userStats),
      F(virtualAudioSourceStats), F(virtualVideoSourceStats), F(virtualWindowShareStats);
  Object logs = object.nested("logStats");
  logs.add("logErrorDataStats", record.logErrorDataStats);
  logs.add("logWarningDataStats", record.logWarningDataStats);
}

#undef F

}  // namespace

std::string DarodEndpointStatsToJson(const DarodEndpointStats& stats) {
  std::string text;
  {
    Object root(text);
    fill(root, stats);
  }
  return text;
}
