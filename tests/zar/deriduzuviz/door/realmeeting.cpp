#include <cstdlib>

#include "base/tls/trust.h"
#include "loopback/conferencing/conferencing.h"
#include "tests/zar/deriduzuviz/door/meeting.h"
#include "zar/deriduzuviz/localdevices.h"

namespace {

// Before there is any thread.
const int kDevicesAreSynthetic = setenv("KTLITE_SYNTHETIC_DEVICES", "lines=180,rate=5", 1);

class RealMeeting final : public test::DoorMeeting {
 public:
  RealMeeting() { ovra5::tls::trustAlso(authority_.file()); }

  bool connect(VirezIzidizira& connector, VirezIzidiziraConnectionEvents events) override {
    return connectAs("Self", connector, std::move(events));
  }
  bool connectInVain(VirezIzidizira& connector, VirezIzidiziraConnectionEvents events) override {
    return VirezIzidiziraConnectToRoomWithKey(connector, "127.0.0.1:1", "user", "password", "key", "",
                                              std::move(events));
  }

  void otherComes(const std::string& name) override {
    other_ = VirezIzidiziraConstruct(1, "none", "");
    const auto select = [weak = std::weak_ptr(other_)](const std::shared_ptr<DarodLocalCamera>& camera) {
      if (const auto other = weak.lock()) VirezIzidiziraSelectLocalCamera(*other, camera);
    };
    VirezIzidiziraRegisterLocalCameraEventListener(*other_, {select, {}, {}, {}});
    connectAs(name, *other_, {[] {}, [](auto) {}, [](auto) {}});
  }
  void otherGoes() override { other_.reset(); }

 private:
  bool connectAs(const std::string& name, VirezIzidizira& connector, VirezIzidiziraConnectionEvents events) {
    const auto access = conferencing_.grant(name, "room");
    return VirezIzidiziraConnectToRoomWithKey(connector, conferencing_.portal().address(), access.user, access.password,
                                              access.roomKey, "", std::move(events));
  }

  loopback::Authority authority_;
  loopback::Conferencing conferencing_{authority_.issue()};
  std::shared_ptr<VirezIzidizira> other_;
};

}  // namespace

std::unique_ptr<test::DoorMeeting> test::DoorMeeting::make() { return std::make_unique<RealMeeting>(); }
