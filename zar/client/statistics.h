// The figures of a media session, its senders and its receivers. Rates are taken over the last second.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

struct ZarClientSenderStatistics {
  std::uint32_t inputFrameRate{}, sentFrameRate{};
  std::uint64_t packetsSent{};
  std::int32_t cumulativeLost{};  ///< from the last receiver report, as `fractionLost`
  std::uint64_t packetsCached{};
  std::uint64_t payloadBytesSent{};
  std::uint64_t bytesSent{};  ///< with RTP headers, of the packets that have left
  std::uint32_t sendBitRate{};
  std::uint64_t firsAnswered{}, nacksReceived{};
  std::uint64_t packetsNacked{}, packetsRetransmitted{};  ///< each packet counts once
  std::uint64_t intraStartsSent{};
  std::optional<std::chrono::nanoseconds> roundTripTime{};
  std::uint32_t width{}, height{};  ///< of the last picture that was encoded; 0 before the first
  std::uint8_t fractionLost{};      ///< in 256ths
  unsigned spatialLayers{}, temporalLayers{};
  std::uint32_t targetBitRate{};
};

struct ZarClientReceiverStatistics {
  std::uint64_t bytesReceived{}, payloadBytesReceived{}, packetsReceived{};
  std::uint64_t packetsLost{}, framesConcealed{}, packetsReordered{};  ///< as the decoder counts them
  std::uint64_t intraRequestsSent{}, nackRequestsSent{}, newNackRequests{};
  std::uint64_t nacksSent{};  ///< on the wire, with repetitions
  std::uint32_t frameRate{};  ///< by the packets' timestamps
  /// "Real" leaves out the frames that were made up for lost ones.
  std::uint32_t decodedFrameRate{}, realDecodedFrameRate{}, deliveredFrameRate{}, realDeliveredFrameRate{};
  std::uint32_t packetRate{}, bitRate{};
  std::uint32_t width{}, height{};
  std::uint64_t packetsRestored{};  ///< by error correction
  std::uint8_t fractionLost{};      ///< in 256ths
  std::string selectedSource{};     ///< as the far end calls the one that it has selected; empty where it doesn't say
};

/// Of audio, of cameras or of shares, in bits per second.
struct ZarClientSendStatistics {
  std::uint32_t shaperRate{}, targetRate{};
  std::uint32_t encodedRate{}, retransmittedRate{}, sentRate{};
  // Of the shaper's two queues; delays in milliseconds.
  std::uint32_t queueDelay{}, queuePackets{}, queueDropped{};
  std::uint32_t retransmitDelay{}, retransmitPackets{};
};
