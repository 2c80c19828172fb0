#include "base/zarnet/packetframer.h"

using namespace std::string_literals;

TEST(PacketFramer, TakesPacketsApartHoweverTheyArrive) {
  struct Case {
    std::string stream, packets;  // "|" ends a packet, "!" stands for a broken stream
  };
  const auto frame = [](char continuation, const std::string& payload) {
    return "\x4C\x4D\0"s + continuation + "\0\0\0"s + static_cast<char>(payload.size()) + payload;
  };
  const auto header = ZarFrameHeader(0x01020304);
  EXPECT_EQ(std::string(header.begin(), header.end()), "\x4C\x4D\0\0\1\2\3\4"s);
  for (const Case& c :
       {Case{frame(0, "one") + frame(0, "two"), "one|two|"},
        Case{frame(1, "on") + frame(0, "") + frame(0, "e"), "one|"},
        Case{frame(0, "one") + "\x4C\x4E\0\0\0\0\0\1x"s + frame(0, "two"), "one|!"}, Case{frame(2, "one"), "!"},
        Case{"\x4C\x4D\0\0\xFF\xFF\xFF\xFF"s + "start of a long one", "start of a long one"}}) {
    for (const std::size_t step : {1000, 1, 5}) {
      ZarPacketFramer framer;
      std::string packets;
      bool whole = true;
      for (std::size_t at = 0; at < c.stream.size(); at += step)
        whole = framer.feed(std::string_view(c.stream).substr(at, step), [&](std::string_view run, bool last) {
          packets += run;
          if (last) packets += '|';
        });
      EXPECT_EQ(packets + (whole ? "" : "!"), c.packets) << "in steps of " << step;
    }
  }
}

TEST(PacketCollector, JoinsFramesUpToItsLimit) {
  const auto stream = "\x4C\x4D\0\1\0\0\0\2on"s + "\x4C\x4D\0\0\0\0\0\1e"s + "\x4C\x4D\0\0\0\0\0\4four"s +
                      "\x4C\x4D\0\1\0\0\0\3too"s + "\x4C\x4D\0\0\0\0\0\2!!"s + "\x4C\x4D\0\0\0\0\0\1x"s;
  for (const std::size_t step : {1000, 1}) {
    ZarPacketCollector collector(4);
    std::vector<std::string> packets;
    bool whole = true;
    for (std::size_t at = 0; at < stream.size(); at += step)
      whole =
          collector.feed(std::string_view(stream).substr(at, step), [&](auto packet) { packets.emplace_back(packet); });
    EXPECT_THAT(packets, testing::ElementsAre("one", "four"));
    EXPECT_FALSE(whole);
  }
}
