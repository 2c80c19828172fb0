// The storm over the real stack and its servers. The two applications are in this process, the others in their own.
#include "tests/storm/storm.h"

#include <fstream>

#include "tests/kit/soak.h"
#include "tests/kit/xserver.h"
#include "tests/meeting/attendees.h"

namespace {

using namespace std::chrono_literals;

constexpr const char* kRooms[] = {"room-1", "room-2", "room-3"};

class RealWorld final : test::MeetingSetup, public storm::World {
 public:
  explicit RealWorld(std::filesystem::path unplugged)
      : World(MeetingSetup::service, MeetingSetup::signalling, {"ada", "bob"}, test::kHasFigures ? 15ms : 50ms),
        unplugged_(std::move(unplugged)) {
    isModest = true;
    for (const auto& person : people) start(person).tell("udp");
  }

  void arrive(const std::string& person) override {
    auto& who = attendee(person);
    if (who.look().state == "joined") return;
    who.tell("camera on");
    startJoin(who);
    test::eventually([&] { return who.look().state != "joining"; });  // the room may be locked
  }
  void depart(const std::string& person) override { attendee(person).tell("leave"); }
  void perform(const std::string& person, bool hasCamera, bool shares) override {
    attendee(person).tell(hasCamera ? "camera on" : "camera off");
    attendee(person).tell(shares ? "share screen" : "share nothing");
  }

  void changeDevices(storm::Dice& dice) override {
    const auto mark = unplugged_ / dice.of({"camera", "microphone", "speaker"});
    if (dice.oneIn(3))
      test::writeFile(mark, "");
    else
      remove(mark);
  }
  std::string plugInCamera() override {
    remove(unplugged_ / "camera");
    return "synthetic-camera";
  }
  void troubleMedia(storm::Dice& dice) override {
    if (dice.oneIn(4)) return conferencing.router().cutConnections();
    if (dice.oneIn(3)) return conferencing.portal().manager().cut();
    if (dice.oneIn(2)) return conferencing.relay().cut();
    for (const auto& seat : applicationsSeats()) conferencing.portal().remove(seat.endpoint);
  }

  /// Asks the router, since the portal keeps the seat of a client that lost the endpoint manager before it could leave.
  bool hasConnections() override {
    return std::ranges::any_of(applicationsSeats(),
                               [&](const auto& seat) { return conferencing.routerMember(seat).has_value(); });
  }
  /// Each connector has threads of this name, which watch the devices.
  bool hasConnectors() override {
    return std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/task"), [](const auto& thread) {
      std::string name;
      std::ifstream(thread.path() / "comm") >> name;  // the thread may have ended since
      return name.starts_with("DeviceManager");
    });
  }

 private:
  test::Attendee& attendee(const std::string& person) {
    return *std::ranges::find(attendees, person, &test::Attendee::name);
  }

  std::vector<loopback::ConferencePortal::Seat> applicationsSeats() const {
    std::vector<loopback::ConferencePortal::Seat> seats;
    for (const auto* const room : kRooms) {
      for (const auto& seat : conferencing.seats(room))
        if (std::ranges::count(people, seat.displayName) == 0) seats.push_back(seat);
    }
    return seats;
  }

  const std::filesystem::path unplugged_;
};

TEST(StormTest, TheWholeLibraryKeepsItsPromises) {
  const test::XServer display(320, 180);
  const test::ScratchFolder unplugged;
  setenv("KTLITE_SYNTHETIC_DEVICES", (test::kModestDevices + (",unplugged=" + unplugged.path().string())).c_str(),
         true);
  storm::run(test::isSoak()      ? 40
             : test::kHasFigures ? 2
                                 : 1,
             [&] { return std::make_unique<RealWorld>(unplugged.path()); });
}

}  // namespace
