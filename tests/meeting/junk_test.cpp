// Random bytes and mangled packets arrive at every port of a client, and a participant sends what costs the others
// most.
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <iostream>
#include <random>
#include <thread>

#include "platform/codecs/videocodec.h"
#include "tests/kit/soak.h"
#include "tests/meeting/attendees.h"
#include "tests/zar/codecs/media.h"
#include "zar/codecs/payload/videoformat.h"

namespace {

using namespace std::chrono_literals;
using test::Attendee;
using testing::IsEmpty;

std::size_t below(std::size_t limit) {
  thread_local std::mt19937 dice(std::random_device{}());
  return dice() % limit;
}

std::string randomBytes(std::size_t size) {
  std::string bytes(size, 0);
  for (auto& byte : bytes) byte = static_cast<char>(below(256));
  return bytes;
}

/// Headers are hit most: they are read before anything is authenticated.
std::string mangle(std::string packet) {
  constexpr std::size_t kHeader = 24;
  switch (below(6)) {
    case 0:
      packet[below(std::min(kHeader, packet.size()))] ^= static_cast<char>(1 << below(8));
      return packet;
    case 1:
      packet[below(packet.size())] ^= static_cast<char>(1 + below(255));
      return packet;
    case 2:
      return packet.substr(0, below(packet.size()));
    case 3:
      return packet + randomBytes(1 + below(2000));
    case 4:
      return packet.substr(0, below(kHeader)) + randomBytes(below(1500));
    default:
      return randomBytes(below(100));
  }
}

struct Port {
  int type;  ///< SOCK_DGRAM or SOCK_STREAM
  sockaddr_in address;
};

/// The ports at which a process takes datagrams or connections. Those of IPv6 sockets are tried at 127.0.0.1.
std::vector<Port> portsOf(pid_t process) {
  const std::string folder = "/proc/" + std::to_string(process);
  std::set<std::string> sockets;
  std::error_code hasGone;
  for (const auto& entry : std::filesystem::directory_iterator(folder + "/fd"))
    sockets.insert(std::filesystem::read_symlink(entry, hasGone));

  std::vector<Port> ports;
  for (const std::string table : {"udp", "udp6", "tcp", "tcp6"}) {
    std::ifstream file(folder + "/net/" + table);
    for (std::string line; std::getline(file, line);) {
      std::istringstream words(line);
      const std::vector<std::string> columns(std::istream_iterator<std::string>(words), {});
      const auto &local = columns.at(1), &state = columns.at(3), &inode = columns.at(9);
      const bool isStream = table.starts_with("tcp"), isListening = state == "0A";
      if (!sockets.contains("socket:[" + inode + ']') || (isStream && !isListening)) continue;
      const auto host = table.ends_with('6') ? 0 : static_cast<in_addr_t>(std::stoul(local, nullptr, 16));
      const auto port = static_cast<std::uint16_t>(std::stoi(local.substr(local.find(':') + 1), nullptr, 16));
      ports.push_back({isStream ? SOCK_STREAM : SOCK_DGRAM,
                       {AF_INET, htons(port), {host != 0 ? host : htonl(INADDR_LOOPBACK)}, {}}});
    }
  }
  return ports;
}

/// Each time from another port.
bool sendAsStranger(const Port& port, const std::string& bytes) {
  const int own = socket(AF_INET, port.type | SOCK_CLOEXEC, 0);
  const bool isSent = connect(own, reinterpret_cast<const sockaddr*>(&port.address), sizeof port.address) == 0 &&
                      send(own, bytes.data(), bytes.size(), MSG_NOSIGNAL) >= 0;
  close(own);
  return isSent;
}

/// Sends a mangled copy ahead of each of the router's packets, from the router's own port, and some of them again
/// later.
class Mangler {
 public:
  void tap(std::string_view bytes, ZarConnection& connection) {
    const std::string packet(bytes);
    connection.send(mangle(packet));
    if (const auto old = sample(); !old.empty() && below(4) == 0) connection.send(old);
    ++mangled;
    const bool isMedia = (packet.front() & 0xC0) == 0x80;
    const std::lock_guard lock(mutex_);
    samples_[2 * below(samples_.size() / 2) + isMedia] = packet;  // or media would crowd out the few checks of paths
  }

  /// A real packet; empty while there are few.
  std::string sample() {
    const std::lock_guard lock(mutex_);
    return samples_[below(samples_.size())];
  }

  std::atomic<int> mangled = 0;

 private:
  std::mutex mutex_;
  std::array<std::string, 64> samples_;
};

TEST(Junk, TheMeetingBeginsAndGoesOnWhateverArrivesAtAClientsPorts) {
  Mangler mangler;
  test::MeetingSetup setup;
  setup.isModest = true;
  setup.conferencing.mediaTransport().setTap(std::bind_front(&Mangler::tap, &mangler));
  auto &ada = setup.start("Ada", "rate=30"), &ben = setup.start("Ben", "rate=30");  // his media take the relay
  ada.tell("udp");

  std::atomic<int> strays = 0;
  const std::jthread strangers([&, target = ada.processId()](const std::stop_token& end) {
    for (; !end.stop_requested(); std::this_thread::sleep_for(test::kHasFigures ? 10ms : 100ms)) {
      for (const auto& port : portsOf(target)) {
        const auto real = mangler.sample();
        for (const auto& bytes : {randomBytes(below(1500)), real, real.empty() ? real : mangle(real)})
          strays += sendAsStranger(port, bytes);
      }
    }
  });
  for (auto* const who : {&ada, &ben}) {
    setup.startJoin(*who);
    setup.awaitState(*who, "joined");
  }

  const auto meet = [&] {
    ASSERT_TRUE(ada.sees(ben));
    ASSERT_TRUE(ben.sees(ada));
    ASSERT_TRUE(ada.hears(ben));
    ASSERT_TRUE(ben.hears(ada));
  };
  ASSERT_NO_FATAL_FAILURE(meet());
  for (auto* const who : {&ada, &ben}) who->tell("mark");
  const auto end = std::chrono::steady_clock::now() + (test::isSoak() ? 300s : 10s);
  do {
    ASSERT_NO_FATAL_FAILURE(meet());
  } while (std::chrono::steady_clock::now() < end);
  const auto still = std::max(ada.look().views["Ben"].longestStill, ben.look().views["Ada"].longestStill);
  EXPECT_THAT(ada.look().endings, IsEmpty());
  EXPECT_THAT(ben.look().endings, IsEmpty());
  EXPECT_GT(strays, 0);
  EXPECT_GT(mangler.mangled, 0);
  std::cout << strays << " strays, " << mangler.mangled << " mangled packets; longest still: " << still / 1ms
            << " ms\n";
  if (test::kHasFigures && test::isSoak()) {  // in CI a busy machine may stall it for longer
    EXPECT_LT(still / 1ms, 1000);
  }
}

/// Frames of H.264 that are as large as they may be, and cost the most to decode for each byte.
class CostlyPictures {
 public:
  CostlyPictures() {
    constexpr ZarVideoSize kSize{4096, 2304};
    ZarBufferPool pool;
    const auto black = ZarVideoFrameAllocate(kZarI420, kSize, pool).value();
    for (std::size_t plane = 0; plane < 3; ++plane)
      std::fill_n(black.data(plane), black.pitch(plane) * (plane == 0 ? kSize.height : kSize.height / 2), 128);
    const auto compressor = ZarH264Compressor({.size = kSize}, {2'000'000, 100, 30});
    key_ = take(*compressor, black.frame, true);
    for (int i = 0; i < 50; ++i) {
      const ZarBytes still = take(*compressor, black.frame, false);
      many_.insert(many_.end(), still.begin(), still.end());
    }
  }

  std::vector<ZarBytes> key() const { return kZarH264Payload.split({key_, true}, 1200); }
  std::vector<ZarBytes> many() const { return kZarH264Payload.split({many_}, 1200); }

 private:
  static ZarBytes take(ZarPictureCompressor& compressor, const ZarVideoFrame& frame, bool key) {
    const auto bytes = compressor.compress(frame, {}, key).value().bytes;
    return ZarBytes(bytes.begin(), bytes.end());
  }

  ZarBytes key_, many_;
};

TEST(Junk, NothingThatAParticipantSendsStopsThePicturesOfTheOthers) {
  constexpr double kBitsPerSecond = 2'000'000;
  constexpr std::size_t kHeaders = 60;
  test::MeetingSetup setup;
  auto &ada = setup.join("Ada"), &ben = setup.join("Ben"), &eve = setup.join("Eve");
  const auto meet = [&] {
    ASSERT_TRUE(ada.sees(ben));
    ASSERT_TRUE(ben.sees(ada));
  };
  ASSERT_TRUE(ada.sees(eve));
  ASSERT_NO_FATAL_FAILURE(meet());

  const std::array h264{test::media::codecNamed("H264"), test::media::codecNamed("H264-SVC")};
  const ZarCodec opus = test::media::codecNamed("OPUS");
  const CostlyPictures pictures;
  const auto seats = setup.conferencing.seats("room-1");
  const auto seat = *std::ranges::find(seats, "Eve", &loopback::ConferencePortal::Seat::displayName);
  const std::jthread attacker([&](const std::stop_token& end) {
    const auto begun = std::chrono::steady_clock::now();
    double sent = 0;
    const auto send = [&](ZarSourceType type, const ZarCodec& codec, ZarRtpHeader header, const ZarBytes& payload) {
      EXPECT_TRUE(setup.conferencing.forge(seat, type, codec, {header, ZarPayloadConstruct(payload)}));
      sent += 8.0 * (payload.size() + kHeaders);
    };
    ZarBytes sound(26, 0x55);  // six frames of 20 ms
    sound[0] = 0x0B, sound[1] = 6;
    for (std::uint32_t round = 0; !end.stop_requested(); ++round) {
      // The codecs by turns, each with numbers left out before it.
      std::uint16_t step = 120;
      for (const auto& frame : {pictures.key(), pictures.many()}) {
        for (const ZarBytes& payload : frame)
          send(ZAR_SOURCETYPE_InteractiveVideo, h264[round % 2],
               {.marker = &payload == &frame.back(), .sequence = std::exchange(step, 1), .timestamp = 3000 * round},
               payload);
      }
      for (std::uint32_t i = 0; i < 20; ++i)
        send(ZAR_SOURCETYPE_InteractiveAudio, opus, {.sequence = 1, .timestamp = 5760 * (20 * round + i)}, sound);
      std::this_thread::sleep_until(begun + std::chrono::duration<double>(sent / kBitsPerSecond));
    }
  });
  std::this_thread::sleep_for(1s);
  for (auto* const who : {&ada, &ben}) who->tell("mark");
  std::chrono::milliseconds still{}, stall{};
  for (const auto end = std::chrono::steady_clock::now() + 10s; std::chrono::steady_clock::now() < end;) {
    for (auto* const who : {&ada, &ben}) {
      auto status = who->look();
      stall = std::max(stall, status.stall);
      still = std::max(still, status.views[who == &ada ? "Ben" : "Ada"].longestStill);
    }
    std::this_thread::sleep_for(100ms);
  }
  std::cout << "longest still: " << still / 1ms << " ms, stall of the machine: " << stall / 1ms << " ms\n";
  if (test::kHasFigures) {
    EXPECT_LT(still / 1ms, (1s + stall) / 1ms);
  }
  ASSERT_NO_FATAL_FAILURE(meet());
}

}  // namespace
