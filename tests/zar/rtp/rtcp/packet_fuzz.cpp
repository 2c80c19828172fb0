// Whatever is read can be written, and reads the same again. A session takes it too, and answers.
#include "tests/kit/manualclock.h"
#include "tests/kit/require.h"
#include "zar/rtp/rtcp/session.h"

using test::require;

namespace {

// These two lose a media SSRC as they are written, and the first may be read without entries.
bool isRequest(const ZarRtcpSubpacket& subpacket) {
  return holds_alternative<ZarRtcpRtpfbTmmbr>(subpacket) || holds_alternative<ZarRtcpPsfbTstr>(subpacket);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static ZarRtcpPacket packet;
  if (!ZarRtcpPacketAssignFromBuffer(packet, {data, size})) return 0;
  for (const ZarRtcpSubpacket& subpacket : packet) {
    ZarBytes written;
    ZarRtcpPacket again;
    if (!ZarRtcpSubpacketWritePacket(subpacket, written)) {
      require(isRequest(subpacket) || holds_alternative<ZarRtcpPsfbAfbShow>(subpacket) ||  // a small value for id 0
              holds_alternative<ZarRtcpBye>(subpacket));                                   // without sources
      continue;
    }
    require(ZarRtcpPacketAssignFromBuffer(again, written));
    require(isRequest(subpacket) || again == ZarRtcpPacket{subpacket});
  }

  const auto clock = std::make_shared<test::ManualClock>();
  const auto readable = [](ZarByteView datagram) {
    ZarRtcpPacket answer;
    require(ZarRtcpPacketAssignFromBuffer(answer, datagram));
  };
  const auto session = ZarRtcpSessionConstruct(clock, {}, {.sendPacket = readable});
  ZarRtcpSessionSetLocalMemberSdesItem(*session, 7, ZarRtcpSdesType::Cname, "fuzz");
  ZarRtcpSessionStartRtcp(*session);
  require(ZarRtcpSessionRtcpReceived(*session, {data, size}, clock->now()));
  clock->advance(std::chrono::seconds(1));
  return 0;
}
