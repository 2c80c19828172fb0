// The receiving side of one remote source: it repairs the stream, keeps its decoder, carries the decoder's requests to
// the far end and its frames to the owner. Any thread may call any operation.
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "base/zartask/notifier.h"
#include "zar/client/loudestspeaker.h"
#include "zar/client/mediaclock.h"
#include "zar/client/sessionservices.h"
#include "zar/mediapayload/connection/mediaconnection.h"
#include "zar/mediapayload/connection/streamrepair.h"

class ZarClientReceiver final : public ZarDecoderContext, public std::enable_shared_from_this<ZarClientReceiver> {
 public:
  ZarClientReceiver(ZarSourceDescription description, std::weak_ptr<ZarRemoteSource> source,
                    std::shared_ptr<ZarSessionServices> services);

  const ZarSourceDescription& description() const { return description_; }
  void setName(std::string name);

  void receive(const std::shared_ptr<ZarMediaConnection>& connection, const ZarReceivedPacket& received);
  void processSenderReport(const ZarRtcpSr& report);

  /// Of its decoder; null while it has none.
  std::shared_ptr<const ZarCodec> codec() const;
  /// See `ZarDecoder`; 0 while it has none.
  std::uint32_t decodeFactor() const;
  /// Nothing while it has no decoder.
  std::optional<ovra5::Clock::Time> lastPacketTime() const;
  ZarClientReceiverStatistics statistics();

  /// The next packet makes a new one.
  void clearDecoder();
  /// For good: it takes no more packets and gives no more frames.
  void close();

 private:
  void frame(ZarMediaFrame frame) override;
  void decoded(bool interpolated) override;
  void count(Counter counter, unsigned amount) override;
  void sendFir() override;
  void clearFir() override;
  void sendNack(std::uint16_t sequence) override;
  void clearNack(std::uint16_t sequence) override;
  std::optional<std::chrono::system_clock::time_point> presentationTime(std::uint32_t timestamp) override;
  std::chrono::nanoseconds elapsedTime(std::uint32_t timestamp, std::uint32_t clockRate) override;

  std::shared_ptr<ZarMediaConnection> connection() const;
  void requestIntra();
  std::vector<ZarStreamRepair::Packet> admit(const ZarReceivedPacket& received,
                                             const ZarMediaConnectionDescription& local);
  bool takesChangeTo(const ZarCodec& codec, const ZarRtpPacket& packet) const;
  std::shared_ptr<ZarDecoder> decoderFor(const ZarStreamRepair::Packet& arrived,
                                         const ZarMediaConnectionDescription& local);
  void replaceDecoder(std::shared_ptr<ZarDecoder> decoder, std::shared_ptr<const ZarCodec> codec);
  void rank(ZarAudioFrame& frame, const std::shared_ptr<ZarRemoteSource>& source);

  const ZarSourceDescription description_;
  const ZarSourceStream stream_;
  const std::weak_ptr<ZarRemoteSource> source_;
  const std::shared_ptr<ZarSessionServices> services_;
  const std::shared_ptr<ZarEnergyRankerCandidate> energy_;
  ZarFrameRateTracker receivedFrames_;
  ZarNotifier announcements_;  // of decoders that come and go

  mutable std::mutex lock_;
  bool closed_ = false;
  std::weak_ptr<ZarMediaConnection> connection_;  // on which its last packet came
  ZarStreamRepair repair_;
  std::shared_ptr<ZarDecoder> decoder_;
  std::weak_ptr<ZarDecoder> retired_;
  std::shared_ptr<const ZarCodec> codec_;
  std::uint8_t payloadType_ = 0;
  ovra5::Clock::Time lastOfCodec_;  // when its last packet came
  std::optional<ovra5::Clock::Time> codecChanged_;
  bool wantsIntra_ = false;  // what the decoder has asked for last
  ovra5::Clock::Time lastPacket_;
  std::optional<ZarRtpAudioEnergy> headerEnergy_;  // of the last packet
  std::optional<std::array<std::uint8_t, 3>> selectedGeneration_;
  ZarMediaClock clock_;
  ZarLoudestSpeakerRun run_;
  ZarRateWindow decodedRate_, realDecodedRate_, deliveredRate_, realDeliveredRate_, packetRate_, bitRate_;
  ZarClientReceiverStatistics statistics_;
};
