// The sending side of one local source: its encoder, the numbering and protection of its packets, and its answers to
// what the far end reports. Any thread may call any operation.
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "base/zartask/notifier.h"
#include "zar/client/bandwidthplan.h"
#include "zar/client/feedbackrules.h"
#include "zar/client/sessionservices.h"
#include "zar/mediapayload/connection/mediaconnection.h"

class ZarClientSender : public std::enable_shared_from_this<ZarClientSender> {
 public:
  /// What the session decides by, as it was at one moment.
  struct Status {
    bool enabled = false;  ///< the far end shows the source
    bool paused = false;   ///< for want of bandwidth
    bool started = false;  ///< the encoder has given a packet since it was enabled
    std::optional<ZarDelayTolerance> tolerance{};
    std::uint32_t targetBitRate{};
    std::optional<std::uint32_t> maxEncodeBitRate{};
    std::shared_ptr<ZarEncoder> encoder{};
    std::shared_ptr<ZarMediaConnection> connection{};  ///< never null
  };

  ZarClientSender(ZarSourceDescription description, std::weak_ptr<ZarLocalSource> source,
                  std::shared_ptr<ZarSessionServices> services, std::shared_ptr<ZarMediaConnection> connection);

  /// The callbacks for a bandwidth manager, by which the shapers hand each packet back to its sender.
  static ZarRateShaperCallbacks shaperCallbacks();

  const ZarSourceDescription& description() const { return description_; }
  Status status() const;
  ZarClientSenderStatistics statistics();

  void setConnection(std::shared_ptr<ZarMediaConnection> connection);
  /// False when it was so already. It begins with a key frame; while it is disabled, nothing leaves the shaper.
  bool setEnabled(bool enabled);
  void setPaused(bool paused);
  /// 0 while it is paused.
  void setTargetBitRate(std::uint32_t rate);
  void setMaxEncodeBitRate(std::optional<std::uint32_t> rate);
  void setShowRequest(const ZarShowRequest& request);
  /// False for a request to hide the source that arrives behind a newer one to show it, which it must not undo. Each
  /// who asks counts for himself.
  bool takeShow(std::uint32_t asker, std::uint8_t sequence, bool enable);
  /// Sound is never shaped, so only pictures change their class.
  void setLowLatency(bool on);

  /// An encoder for the same codec stays. False when there is none for it; the old one then stays too.
  bool selectCodec(const ZarStreamEntry& entry, const ZarMediaConnectionDescription& remote);
  void clearCodec();

  ZarSendResult encode(const ZarMediaFrame& frame);

  void processNack(std::uint16_t sequence);
  /// Without a command number for a PLI, which asks for the same.
  void processFir(std::optional<std::uint8_t> command);
  void processReceiverReport(const ZarRtcpReportBlock& block);

 private:
  class Sink;
  struct Packet;

  /// The far end's numbers.
  struct PayloadTypes {
    std::uint8_t media{};
    std::optional<std::uint8_t> rtx{}, fec{};
  };

  void replaceEncoder(std::shared_ptr<ZarEncoder> encoder, std::shared_ptr<Sink> sink);
  void eraseQueued(ZarDelayTolerance tolerance);
  void noteEnergy(const ZarAudioFrame& frame);

  // The way of a packet: stamped and cached, queued unless it is sound, and then released or dropped.
  void take(const Sink& sink, const ZarEncodedPacket& encoded);
  std::shared_ptr<Packet> constructPacket(ZarOutgoingPacket outgoing, std::uint16_t sequence);
  /// Gives the parity packets that are complete with this one.
  std::vector<std::shared_ptr<Packet>> protect(ZarOutgoingPacket& outgoing, const ZarEncodedPacket& encoded);
  void submit(std::shared_ptr<Packet> packet);
  bool release(Packet& packet);
  void drop(const Packet& packet);
  void unmark(const Packet& packet);
  std::shared_ptr<Packet> constructRetransmission(ZarRtpPacketCacheEntry& entry);
  void logNack(ZarNackVerdict verdict, std::uint16_t sequence, ovra5::Clock::Time now,
               std::chrono::nanoseconds roundTrip);

  const ZarSourceDescription description_;
  const ZarSourceStream stream_;
  const bool isVideo_;
  const std::weak_ptr<ZarLocalSource> source_;
  const std::shared_ptr<ZarSessionServices> services_;
  const std::shared_ptr<ZarEnergyRankerCandidate> energy_;
  ZarFrameRateTracker sentFrames_;
  ZarNotifier announcements_;  // of encoders that come and go

  mutable std::mutex lock_;
  Status status_;
  ovra5::Clock::Time firstPacket_;  // since it was enabled
  std::shared_ptr<Sink> sink_;      // of the present encoder
  PayloadTypes payloadTypes_;
  std::optional<ZarShowRequest> showRequest_;
  struct {
    std::uint32_t asker{};
    std::uint8_t sequence{};
    ovra5::Clock::Time arrival{};
  } latestShow_;
  std::uint16_t sequence_, secondarySequence_;
  std::uint32_t timestamp_;
  bool speech_ = false;
  ZarRtpPacketCache cache_;
  ZarFecEncoder fec_;
  ZarIntraHistory intra_;
  ZarRateWindow inputRate_, sendRate_;
  ZarClientSenderStatistics statistics_;
};

/// The sink of one encoder. What an encoder gives after it has been replaced goes nowhere.
class ZarClientSender::Sink final : public ZarEncoderSink {
 public:
  explicit Sink(std::weak_ptr<ZarClientSender> sender) : sender_(std::move(sender)) {}

  void send(ZarEncodedPacket packet) override;
  std::optional<std::uint8_t> payloadType(const ZarCodec& codec) override;

 private:
  const std::weak_ptr<ZarClientSender> sender_;
};
