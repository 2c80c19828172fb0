// The first byte chooses VP8, VP9, H.264 or RED. Then come packets: a step in the sequence, flags, a length, a payload.

#include <cstdlib>

#include "base/bytes/bigendian.h"
#include "platform/codecs/h264syntax.h"
#include "tests/kit/manualclock.h"
#include "tests/zar/codecs/media.h"
#include "zar/codecs/frameassembler.h"
#include "zar/codecs/payload/red.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const ZarVideoPayloadFormat* const formats[] = {&kZarVp8Payload, &kZarVp9Payload, &kZarH264Payload, nullptr};
  ZarByteReader reader({data, size});
  const ZarVideoPayloadFormat* format = formats[reader.u8() % 4];
  ZarFrameAssembler assembler(format ? *format : kZarVp8Payload);
  ZarFrameAssembler::Time now;
  const ZarCodec red = test::media::codecNamed("OPUS RED");
  const auto receiver = std::make_shared<test::media::Receiver>();
  const auto clock = std::make_shared<test::ManualClock>();
  const auto audio = ZarCodecPlugInFind(red, clock)->decoder(red, receiver);

  ZarRtpHeader header{.sequence = 65530};
  while (!reader.rest().empty()) {
    const auto step = static_cast<std::int8_t>(reader.u8());
    const std::uint8_t flags = reader.u8();
    header.sequence += step * (flags & 0x80 ? 100 : 1);
    header.marker = flags & 1;
    header.timestamp += (flags & 0x72) * 60;
    const ZarRtpPacket packet{header, ZarPayloadCopy(reader.take(reader.u8()))};
    if (!format) {
      const auto blocks = ZarRedRead(packet.bytes());
      if (blocks && ZarRedWrite(*blocks) != *packet.payload) std::abort();
      audio->receive(packet);
      clock->advance(std::chrono::milliseconds(120));
      continue;
    }
    if (flags & 4) assembler.tick(now += std::chrono::milliseconds(300));
    if (flags & 8) assembler.awaitKey();
    for (const auto& frame : assembler.add(packet, now).frames) {
      std::vector<ZarByteView> payloads;
      for (const ZarPayload& payload : frame.payloads) payloads.emplace_back(*payload);
      if (const auto bytes = format->join(payloads))
        for (const ZarH264Unit unit : ZarH264SplitUnits(*bytes)) ZarH264CodedSize(unit), ZarH264ReadSlice(unit);
    }
  }
  return 0;
}
