/*
 * Makes video traffic without coding anything: the encoder sends filler bytes sized by the target
 * bit rate as VP8 payloads, and the decoder reports an empty picture when the last packet of a
 * frame arrives. Requests and limits reach the encoder through setters that store atomics, which
 * the next encode() or state() reads. Both classes hold their other side weakly and send or report
 * nothing once it has gone.
 */
#include "tests/zar/client/kit/fillercodec.h"

#include <atomic>

#include "zar/codecs/payload/videoformat.h"

namespace test {
namespace {

constexpr std::uint32_t kFrameRate = 25;
constexpr std::uint32_t kFillerMinimum = 50'000, kFillerMaximum = 2'000'000;

class Encoder final : public ZarEncoder {
 public:
  Encoder(ZarCodec codec, std::weak_ptr<ZarEncoderSink> sink) : codec_(std::move(codec)), sink_(std::move(sink)) {}

  const ZarCodec& codec() const override { return codec_; }
  State state() const override {
    // A show request changes the third value alone, capped at the maximum: 5,000,000 is reported
    // as 2,000,000. The frame size follows target_.
    return {kFillerMinimum, kFillerMaximum, std::min(shown_.load(), kFillerMaximum), target_, 5, 1, 1, 2048};
  }

  bool encode(const ZarMediaFrame&) override {
    const auto sink = sink_.lock();
    if (!sink || congested_) return true;
    // Taken after the checks above, so a key frame requested during congestion waits for the next
    // frame that is sent.
    const bool key = wantsKey_.exchange(false);
    // At 50,000 bit/s: 50,000 / 8 / 25 = 250, and 94 % of that is 235 bytes. The filler is 0 for a
    // key frame because VP8 marks one by a clear lowest bit in its first byte.
    const ZarBytes frame(target_ / 8 / kFrameRate * 94 / 100, key ? 0 : 1);
    auto payloads = kZarVp8Payload.split({frame, key, {16, 16}, pictureId_++}, kZarLargestPayload);
    // The first packet moves the timestamp by 90000 / 25 = 3600 and the rest by 0, so all packets
    // of a frame share one timestamp.
    for (std::size_t i = 0; i < payloads.size(); ++i)
      sink->send({.payload = ZarPayloadConstruct(std::move(payloads[i])),
                  .timestampStep = i == 0 ? 90000 / kFrameRate : 0,
                  .firstOfFrame = i == 0,
                  .marker = i + 1 == payloads.size(),
                  .cacheable = true,
                  .intra = key,
                  .intraStart = key && i == 0,
                  .protect = lossy_,
                  .fecGroup = 4,
                  .dropCategory = !key,
                  .packetClass = !key,
                  .captured = std::chrono::system_clock::now()});
    return true;
  }

  void reset() override { wantsKey_ = true; }
  void requestIntra() override { wantsKey_ = true; }
  void setTargetBitRate(std::uint32_t rate) override {
    if (rate > 0) target_ = rate;
  }
  void setShowRequest(const ZarShowRequest& request) override { shown_ = request.bandwidth.value_or(kFillerMaximum); }
  void setCongested(bool congested) override { congested_ = congested; }
  void setLoss(std::uint8_t fraction) override { lossy_ = fraction > 0; }
  void configure(const ZarEncoderConfiguration&) override {}
  void setOpus(unsigned, unsigned, unsigned) override {}
  std::uint32_t estimateKbps(unsigned, unsigned, double) const override { return kFillerMinimum / 1000; }
  void setUpPace(const ZarPaceSetUp&) override {}

 private:
  const ZarCodec codec_;
  const std::weak_ptr<ZarEncoderSink> sink_;
  std::atomic<std::uint32_t> target_ = kFillerMinimum, shown_ = kFillerMaximum;
  std::atomic<bool> wantsKey_ = true, congested_ = false, lossy_ = false;
  // Not atomic, since encode() alone touches it; calls to encode() must therefore not overlap. It
  // wraps to 0 after 65,535.
  std::uint16_t pictureId_ = 0;
};

class Decoder final : public ZarDecoder {
 public:
  explicit Decoder(std::weak_ptr<ZarDecoderContext> context) : context_(std::move(context)) {}

  void receive(const ZarRtpPacket& packet) override {
    // The marker packet alone decides: a frame is reported even if its earlier packets were lost,
    // and is missed if this one is.
    if (const auto context = context_.lock(); context && packet.header.marker)
      context->frame(ZarVideoFrame{.times = {context->elapsedTime(packet.header.timestamp, 90000),
                                             context->presentationTime(packet.header.timestamp)}});
  }
  std::size_t nackWindow() const override { return 0; }

 private:
  const std::weak_ptr<ZarDecoderContext> context_;
};

}  // namespace

void useFillerCodec(ZarCodecPlugInTable& table) {
  table.setEncoder("VP8",
                   [](const ZarCodec& codec, bool, auto sink) { return std::make_shared<Encoder>(codec, sink); });
  table.setDecoder("VP8", [](const ZarCodec&, auto context) { return std::make_shared<Decoder>(context); });
}

}  // namespace test
