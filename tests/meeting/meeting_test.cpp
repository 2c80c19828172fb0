// Applications meet through the shared library, over sockets, and see and hear each other.
#include <fcntl.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "tests/meeting/attendees.h"

namespace {

using namespace std::chrono_literals;
using test::Attendee, test::eventually, test::kHasFigures;
using testing::ElementsAre, testing::IsEmpty;

// The two kinds of media that the tests tell apart. They are the keys of the router's counts and
// of `Rates`.
constexpr auto kCamera = ZAR_SOURCETYPE_InteractiveVideo, kMicrophone = ZAR_SOURCETYPE_InteractiveAudio;
// A level below this counts as silence. Tests of muting, of leaving and of one's own voice compare
// `levelOf` with it.
constexpr double kInaudible = -45;

// Adds to the shared fixture a way to turn the router's running totals into rates, so that a test
// can say what is on the wire at present and not only what has ever been there.
class Meeting : public test::MeetingTest {
 protected:
  /// Bits of payload in a second, as the router counts them.
  struct Rates {
    // Directions are the attendee's: `from` is computed from what the router received, `to` from
    // what it sent to them.
    std::map<ZarSourceType, double> from, to;
  };
  // Blocks for the whole of `time`, then divides the growth of the totals by it. If 25,000 bytes
  // arrive in 2 s, the rate is 8 * 25,000 / 2 = 100,000 bits per second. Inside `eventually`, each
  // attempt therefore takes at least this long.
  Rates measure(const Attendee& who, std::chrono::duration<double> time = 1s) {
    auto before = counts(who);
    std::this_thread::sleep_for(time);
    auto after = counts(who);
    Rates rates;
    for (const auto type : {kCamera, kMicrophone}) {
      rates.from[type] = 8.0 * (after.received[type].bytes - before.received[type].bytes) / time.count();
      rates.to[type] = 8.0 * (after.sent[type].bytes - before.sent[type].bytes) / time.count();
    }
    return rates;
  }
};

// One setting of the portal's features and the codecs expected of it. The two names are only
// searched for within the reported codec, so that may say more. `video` also becomes the test's
// name, so it must be unique and fit for an identifier.
struct Tenant {
  bool isModern;
  const char *video, *audio;
};
class MeetingOfThree : public Meeting, public testing::WithParamInterface<Tenant> {};
INSTANTIATE_TEST_SUITE_P(Codecs, MeetingOfThree,
                         testing::Values(Tenant{false, "H264", "SPEEX"}, Tenant{true, "VP9", "OPUS"}),
                         [](const auto& info) { return info.param.video; });

TEST_P(MeetingOfThree, EachSeesAndHearsTheOthersOnceLetInFromTheLobby) {
  // The features are set before anybody joins, so that all three attendees meet under the same
  // ones.
  conferencing.portal().change(
      [&](auto& conduct) { conduct.features["VP9"] = conduct.features["OpusAudio"] = GetParam().isModern; });
  auto& ada = join("Ada");
  auto& ben = start("Ben");  // his media take TCP, through the relay
  startJoin(ben);
  awaitState(ben, "joined");
  // Shows that Ben really goes through the relay; otherwise the pairs below would not cover that
  // path.
  EXPECT_GT(conferencing.relay().counts().sockets, 0);

  // The lobby opens only after Ada and Ben are in, so Eve alone has to wait and Ada can let her
  // in.
  service.meetings().with([](loopback::State& state) { state.rooms["room-1"].hasLobby = true; });
  auto& eve = start("Eve");
  startJoin(eve);
  awaitState(eve, "lobby");
  ASSERT_TRUE(eventually([&] { return ada.look().waiting == 1; }));
  // Those who are in the meeting must see each other while somebody waits outside.
  ASSERT_TRUE(ada.sees(ben));
  EXPECT_EQ(conferencing.seats("room-1").size(), 2u);  // Eve has no seat yet, without which the router gives no session
  EXPECT_THAT(eve.look().views, IsEmpty());
  ada.tell("admit");
  awaitState(eve, "joined");

  // Goes through the ordered pairs, six for three attendees, since one direction may work without
  // the other.
  for (auto& one : attendees) {
    for (auto& other : attendees) {
      if (&one == &other) continue;
      EXPECT_TRUE(one.sees(other));
      EXPECT_TRUE(one.hears(other));
      test::AttendeeStatus status;
      const auto hasCodec = [&](const char* device) { return !status.streams[other.name + device].codec.empty(); };
      // The comma takes a fresh status and then tests it. The last one stays in `status`, and the
      // two checks below read it, so they judge the very figures that ended the wait.
      EXPECT_TRUE(eventually([&] { return status = one.look(), hasCodec("'s microphone") && hasCodec("'s camera"); }));
      EXPECT_THAT(status.streams[other.name + "'s camera"].codec, testing::HasSubstr(GetParam().video));
      EXPECT_THAT(status.streams[other.name + "'s microphone"].codec, testing::HasSubstr(GetParam().audio));
    }
    // Nobody may get their own sound back. The wait allows for a level that is still falling.
    EXPECT_TRUE(eventually([&] { return one.levelOf(one) < kInaudible; })) << one.name << ' ' << one.levelOf(one);
  }
}

TEST_F(Meeting, MutingStopsTheMediaOnTheWire) {
  auto &ada = join("Ada"), &ben = join("Ben");
  // Each row has the word for the command, the kind of media that has to stop and the kind that
  // has to go on meanwhile.
  for (const auto& [device, type, other] :
       {std::tuple("camera", kCamera, kMicrophone), std::tuple("microphone", kMicrophone, kCamera)}) {
    SCOPED_TRACE(device);
    // These checks at the top of a round also prove, in the second one, that the camera came back
    // after "camera on". The check behind the loop does the same for the microphone.
    ASSERT_TRUE(ben.sees(ada));
    ASSERT_TRUE(ben.hears(ada));
    ada.tell(device + std::string(" off"));
    // Gives the command time to take effect and packets under way time to arrive, because the next
    // measurement has to be exactly zero.
    std::this_thread::sleep_for(1s);
    // Without dependable figures the stop may take longer than that second. The result is ignored
    // here: the measurement that follows decides.
    if (!kHasFigures) eventually([&] { return measure(ada).from[type] == 0; });
    auto rates = measure(ada);
    EXPECT_EQ(rates.from[type], 0);
    EXPECT_TRUE(eventually([&] { return measure(ada).from[other] > 0; }));
    // Silence has to reach Ben's ears as well, not only the router's counters.
    if (type == kMicrophone) {
      if (!kHasFigures) eventually([&] { return ben.levelOf(ada) < kInaudible; });
      EXPECT_LT(ben.levelOf(ada), kInaudible);
    }
    ada.tell(device + std::string(" on"));
  }
  EXPECT_TRUE(ben.hears(ada));
}

TEST_F(Meeting, WhoJoinsMutedNeverSendsAFrame) {
  auto &ada = join("Ada"), &muted = start("Muted"), &supervisor = start("Supervisor");
  // Both commands come before the join. Sent afterwards, they would leave time for a first frame
  // to get out.
  muted.tell("camera off");
  muted.tell("microphone off");
  startJoin(muted);
  startJoin(supervisor, "room-1", "SuperVisor");
  for (auto* const who : {&muted, &supervisor}) {
    awaitState(*who, "joined");
    EXPECT_TRUE(who->sees(ada));
    EXPECT_TRUE(who->hears(ada));
    // An empty map is stricter than a rate of zero: the router has not counted media of any kind
    // from this attendee, not even at the start. Seeing and hearing Ada first gives a stray frame
    // the time to show up.
    EXPECT_THAT(counts(*who).received, IsEmpty()) << who->name;
    EXPECT_THAT(counts(*who).sent, testing::SizeIs(2)) << "the router's counts belong to another attendee";
  }
}

/// What a program that this process starts would get of its log files, and of its sockets that reach others.
std::vector<std::string> inheritedFrom(pid_t process) {
  // The kernel's tables of TCP and UDP sockets in one string. A socket whose number is missing
  // there, such as a Unix one, doesn't reach others.
  std::string reaching;
  for (const char* kind : {"tcp", "tcp6", "udp", "udp6"}) reaching += test::readFile(std::string("/proc/net/") + kind);
  const std::filesystem::path folder = "/proc/" + std::to_string(process);
  std::vector<std::string> inherited;
  for (const auto& entry : std::filesystem::directory_iterator(folder / "fd")) {
    // A descriptor may be closed between the listing and this call. With the error code, the link
    // then reads as empty instead of throwing.
    std::error_code closedMeanwhile;
    const std::string target = std::filesystem::read_symlink(entry.path(), closedMeanwhile);  // "socket:[4711]"
    // Cuts "socket:[4711]" to "socket:[4711" and then to "4711". A target without brackets stays
    // whole, because `npos + 1` is 0.
    const auto number = target.substr(0, target.find(']')).substr(target.find('[') + 1);
    // The spaces around the number keep 4711 from matching 14711 or 47110.
    if (!target.ends_with(".log") && reaching.find(' ' + number + ' ') == reaching.npos) continue;
    std::ifstream information(folder / "fdinfo" / entry.path().filename());
    // Starts as if the descriptor were closed on exec, so one that has vanished, whose file can't
    // be read, isn't reported.
    int flags = O_CLOEXEC;
    for (std::string word; information >> word;)
      if (word == "flags:") information >> std::oct >> flags;
    if (!(flags & O_CLOEXEC)) inherited.push_back(target);
  }
  return inherited;
}

TEST_F(Meeting, ProgramsThatAnApplicationStartsGetNoneOfItsConnections) {
  auto &ada = join("Ada"), &ben = join("Ben");
  // Once pictures flow, the connections that carry them are open and get inspected too.
  ASSERT_TRUE(ada.sees(ben));
  EXPECT_THAT(inheritedFrom(ada.processId()), IsEmpty());
}

TEST_F(Meeting, AWhiteboardArrivesAndItsViewEndsWithIt) {
  constexpr int kPicture = 42;
  auto &ada = join("Ada"), &ben = join("Ben");
  ada.tell("share board");
  // Draws again in each attempt, so a drawing made before the share was ready does no harm. The
  // picture must be both the right one and close to the original.
  EXPECT_TRUE(eventually([&] {
    ada.tell("draw " + std::to_string(kPicture));
    const auto view = ben.look().views["Ada's share"];
    return view.picture == kPicture && view.psnr >= 30;
  }));
  ada.tell("share nothing");
  EXPECT_TRUE(eventually([&] { return !ben.look().views.contains("Ada's share"); }));
  EXPECT_TRUE(ben.sees(ada));
}

TEST_F(Meeting, TheLoudestMovesToTheFrontAndOnlyWhatIsShownIsSent) {
  auto &ada = join("Ada", "tone=0"), &ben = join("Ben"), &eve = join("Eve");
  // In the second round the two change places, so the order has to follow the loudness and can't
  // pass by the order of joining.
  for (const auto& [loud, quiet] : {std::pair(&ben, &eve), std::pair(&eve, &ben)}) {
    quiet->tell("microphone off");
    loud->tell("microphone on");
    EXPECT_TRUE(eventually([&] {
      auto views = ada.look().views;
      return views[quiet->name].area > 0 && views[loud->name].area > 2 * views[quiet->name].area;
    })) << loud->name;
  }

  ada.tell("views 2");  // her own and one more
  EXPECT_TRUE(eventually([&] { return ada.look().views.size() == 1; }));
  // Eve was the loudest last, so the only view left for another attendee must be hers.
  EXPECT_TRUE(ada.sees(eve));
  ada.tell("views 1");
  // With room for Ada's own view alone, the router has to stop sending her pictures, not just the
  // application showing them.
  EXPECT_TRUE(eventually([&] { return measure(ada).to[kCamera] == 0; }));
  ada.tell("views 3");
  EXPECT_TRUE(ada.sees(ben));
}

TEST_F(Meeting, SizesAndLimitsChangeWhatTravelsAndTheStatisticsAgreeWithTheRouter) {
  if (!kHasFigures) GTEST_SKIP() << "This is nothing but figures.";
  auto &ada = join("Ada"), &ben = join("Ben");
  const auto height = [&] { return ben.look().streams["Ada's camera"].height; };
  EXPECT_TRUE(eventually([&] { return height() == 360; })) << height();

  // Both count over windows of their own, so they are compared while the rate is steady.
  double counted = 0, sent = 0, received = 0;
  // Both reported rates must lie within a tenth of the router's: for 500,000 counted, between
  // 450,000 and 550,000.
  EXPECT_TRUE(eventually([&] {
    counted = measure(ada, 2s).from[kCamera];
    sent = ada.look().streams["camera"].bitRate;
    received = ben.look().streams["Ada's camera"].bitRate;
    return counted > 0 && std::abs(sent - counted) < counted / 10 && std::abs(received - counted) < counted / 10;
  })) << counted
      << " counted, " << sent << " sent, " << received << " received";

  constexpr int kLowKbps = 128;
  // Unless the free rate is above the limit, falling below it would prove nothing.
  ASSERT_GT(counted, kLowKbps * 1000);
  // First the sender is limited, then the receiver. Both rounds measure what the router sends to
  // Ben, where either limit has to show.
  for (const auto& [who, limit] : {std::pair(&ada, "send "), std::pair(&ben, "receive ")}) {
    who->tell(limit + std::to_string(kLowKbps));
    EXPECT_TRUE(eventually([&] {
      auto rates = measure(ben, 2s);
      return (counted = rates.to[kCamera] + rates.to[kMicrophone]) < kLowKbps * 1000;
    })) << limit
        << counted;
    // Only in the last round: the picture must have shrunk before the limit is lifted, or the wait
    // for 360 lines below could pass without any growth.
    if (who == &ben) {
      EXPECT_TRUE(eventually([&] { return height() < 360; }, test::kSizePatience)) << "so that it has to grow again";
    }
    who->tell(limit + std::string("2048"));
    EXPECT_TRUE(eventually([&] { return (counted = measure(ben, 2s).to[kCamera]) > kLowKbps * 1000; }))
        << limit << counted;
  }

  EXPECT_TRUE(eventually([&] { return height() == 360; }, test::kSizePatience)) << height();
  ben.tell("area 320 180");
  // Zero is ruled out, since a stream without figures would otherwise count as small enough.
  EXPECT_TRUE(eventually([&] { return height() > 0 && height() <= 180; })) << height();
}

TEST_F(Meeting, TheOthersSeeOneGoAndComeAgain) {
  auto &ada = join("Ada"), &ben = join("Ben");
  ASSERT_TRUE(ada.sees(ben));
  ben.tell("leave");
  awaitState(ben, "left");
  // Ben has to vanish from the list of people, from the views and from the sound, all in the same
  // attempt.
  EXPECT_TRUE(eventually([&] {
    const auto status = ada.look();
    return status.people.empty() && status.views.empty() && ada.levelOf(ben) < kInaudible;
  }));
  startJoin(ben);
  awaitState(ben, "joined");
  EXPECT_TRUE(ada.sees(ben));
  EXPECT_TRUE(ben.sees(ada));
  EXPECT_TRUE(ada.hears(ben));

  // No farewell is sent this time, unlike with "leave", so the others can learn of it only from
  // the servers.
  ben.kill();
  auto& reborn = join("Ben");
  // The signalling service drops a vanished client only after some unanswered pings. Another meeting on this machine
  // may have taken the endpoint id meanwhile; then the router keeps the old member for a minute.
  EXPECT_TRUE(eventually(
      [&] {
        // Pings at each attempt, which brings the unanswered ones together sooner.
        signalling.ping();
        const auto status = ada.look();
        // Old and new Ben share a name. Only the number in the picture tells that the view shows
        // the new one and not a last frame of the old.
        return status.people.size() == 1 && status.views.contains("Ben") &&
               status.views.at("Ben").picture == reborn.number;
      },
      120s));
  EXPECT_THAT(ada.look().people, ElementsAre("Ben"));
  EXPECT_TRUE(ada.hears(reborn));
  EXPECT_TRUE(reborn.sees(ada));
}

}  // namespace
