// What a far end that has the keys can send. The input is a list of datagrams, each behind two bytes: the first chooses
// the connection and whether it is RTCP, the second is its length. The room sends a camera and a microphone (SSRCs 1 to
// 4), and expects a camera on 10 and 11 and a microphone on 20 and 21.
#include "tests/zar/client/kit/meeting.h"
#include "tests/zar/client/kit/scriptedmembership.h"

namespace {

struct Membership : test::ScriptedMembership {
  bool startMedia(const ZarSessionCapabilities& capabilities) override { return offer = capabilities, true; }
  ZarSessionCapabilities offer;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto clock = std::make_shared<test::ManualClock>();
  const auto network = std::make_shared<test::Network>();
  const auto membership = std::make_shared<Membership>();
  test::Person ann({"ann", {.clock = clock, .transports = network->transports()}});
  const auto room = ZarRoomConstruct(ann.endpoint, membership, test::roomCallbacksOf(ann));
  auto& far = *membership->room();

  far.joined();
  ZarRoomEnableMedia(*room, ann.connections);
  for (const char* device : {"camera", "microphone"})
    ann.share(std::bind_front(ZarRoomCreateLocalSource, std::ref(*room)), device);
  far.reflectorAcquired({});
  far.remoteCapabilities(membership->offer);
  far.mediaEnabled();
  far.participantsChanged({{"bob"}}, {}, {});
  far.rosterChanged(
      {{.participantId = "bob",
        .sources = {{.id = "10", .name = "camera", .type = ZAR_SOURCETYPE_InteractiveVideo, .streams = {{10, 11}}},
                    {.id = "20", .name = "microphone", .streams = {{20, 21}}}}}},
      {}, {});
  far.showSource("1", std::nullopt);

  int tick = 0;
  for (ZarByteView rest(data, size); rest.size() >= 2; ++tick) {
    const ZarByteView datagram = rest.subspan(2).first(std::min<std::size_t>(rest[1], rest.size() - 2));
    network->inject(1 + (rest[0] >> 1) % 3, datagram, rest[0] & 1);
    rest = rest.subspan(2 + datagram.size());
    if (tick < 8) ann.capture(tick);
    clock->advance(test::kSoundInterval);
  }
  return 0;
}
