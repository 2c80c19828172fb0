#include "tests/simulation/conference.h"
#include "tests/zar/deriduzuviz/door/meeting.h"

namespace {

class SimulatedMeeting final : public test::DoorMeeting {
 public:
  SimulatedMeeting() { conference_.reset(); }

  bool connect(VirezIzidizira& connector, VirezIzidiziraConnectionEvents events) override {
    return VirezIzidiziraConnectToRoomWithKey(connector, "portal", "user", "password", "key", "", std::move(events));
  }
  bool connectInVain(VirezIzidizira& connector, VirezIzidiziraConnectionEvents events) override {
    conference_.failNextConnect(VirezIzidiziraFailReason::ConnectionFailed);
    return connect(connector, std::move(events));
  }

  void otherComes(const std::string& name) override {
    conference_.join("other", name);
    conference_.setCamera("other", true);
  }
  void otherGoes() override { conference_.leave("other"); }

 private:
  simulation::Conference& conference_ = simulation::Conference::instance();
};

}  // namespace

std::unique_ptr<test::DoorMeeting> test::DoorMeeting::make() { return std::make_unique<SimulatedMeeting>(); }
