// The storm over the simulated conference, where everything is quick.
#include "tests/storm/storm.h"

#include <gtest/gtest.h>

#include <set>

#include "tests/simulation/conference.h"
#include "tests/simulation/extras/extras.h"

namespace {

using simulation::DeviceKind;
using std::chrono::milliseconds;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int kRounds = 2;
#else
constexpr int kRounds = 4;
#endif

struct Servers {
  loopback::Service web;
  loopback::Signalling sockets{web.meetings(), web.tls()};
};

class SimulatedWorld final : Servers, public storm::World {
 public:
  SimulatedWorld() : World(web, sockets, {"ada", "bob", "cy", "dee"}, milliseconds(1)) { conference_.reset(); }

  void arrive(const std::string& person) override {
    if (!present_.insert(person).second) return;
    extras_.join(person, person);
    extras_.setCamera(person, true);
  }
  void depart(const std::string& person) override {
    if (present_.erase(person) != 0) extras_.leave(person);
  }
  void perform(const std::string& person, bool hasCamera, bool shares) override {
    extras_.setCamera(person, hasCamera);
    extras_.setShare(person, shares);
    extras_.speak(person);
  }

  void changeDevices(storm::Dice& dice) override {
    conference_.setDurations(milliseconds(dice.below(20)), milliseconds(dice.below(20)));
    if (dice.flag())
      conference_.plugIn(DeviceKind(dice.below(5)), "1003", "Another");
    else
      conference_.unplug(DeviceKind(dice.below(5)), dice.of({"1003", "camera-1", "microphone-1"}));
  }
  std::string plugInCamera() override {
    conference_.plugIn(DeviceKind::Camera, "camera-1", "Camera");
    return "camera-1";
  }
  void troubleMedia(storm::Dice&) override {
    conference_.dropConnection(VirezIzidiziraDisconnectReason::ConnectionLost);
  }

  bool hasConnections() override { return conference_.connections() > 0; }
  bool hasConnectors() override { return conference_.connectors() > 0; }

 private:
  simulation::Extras extras_{web.meetings(), sockets, "room-1"};
  simulation::Conference& conference_ = simulation::Conference::instance();
  std::set<std::string> present_;
};

TEST(StormTest, TheEngineKeepsItsPromises) {
  setenv("KTLITE_SYNTHETIC_DEVICES", "1", true);  // the microphone of live translation
  storm::run(kRounds, [] { return std::make_unique<SimulatedWorld>(); });
}

}  // namespace
