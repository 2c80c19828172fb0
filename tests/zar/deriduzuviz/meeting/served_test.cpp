// What a connector shows only with real servers and real media: Ann watches and listens, Bob sends.
#include <gmock/gmock.h>

#include "base/timer/timerservice.h"
#include "base/tls/trust.h"
#include "loopback/conferencing/conferencing.h"
#include "platform/synthetic/audio.h"
#include "platform/synthetic/video.h"
#include "tests/kit/impairedudp.h"
#include "tests/kit/journal.h"
#include "tests/kit/recordingreceiver.h"
#include "zar/deriduzuviz/meeting/setup.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using Participant = std::shared_ptr<DarodParticipant>;

class Served : public testing::Test {
 protected:
  Served() {
    VirezIzidiziraInitialize();
    ovra5::tls::trustAlso(authority.file());
    VirezIzidiziraSetup listens{.view = {.remoteParticipants = 4}, .clock = ovra5::TimerService::instance()};
    listens.managers.speakers->list().add(std::make_shared<ZarSyntheticSpeaker>());
    ann = VirezIzidiziraConstruct(listens);

    VirezIzidiziraSetup sends{.clock = listens.clock};
    sends.managers.microphones->list().add(std::make_shared<ZarSyntheticMicrophone>());
    sends.managers.cameras->list().add(std::make_shared<ZarSyntheticCamera>(
        ZarSyntheticCameraSettings{"camera", "camera", 0, ZarSyntheticCameraCapabilities(180)}));
    bob = VirezIzidiziraConstruct(sends);
    VirezIzidiziraRegisterLocalSpeakerEventListener(*ann, selecting(ann, VirezIzidiziraSelectLocalSpeaker));
    VirezIzidiziraRegisterLocalMicrophoneEventListener(*bob, selecting(bob, VirezIzidiziraSelectLocalMicrophone));
  }
  ~Served() override {
    bob = ann = nullptr;
    VirezIzidiziraUninitialize();
  }

  /// A listener that selects the devices as they are found.
  template <class Device>
  static DarodLocalDeviceEvents<Device> selecting(const std::shared_ptr<VirezIzidizira>& connector,
                                                  bool (*select)(VirezIzidizira&, const std::shared_ptr<Device>&)) {
    const auto onAdded = [weak = std::weak_ptr(connector), select](const std::shared_ptr<Device>& device) {
      if (const auto alive = weak.lock()) select(*alive, device);
    };
    return {onAdded, {}, {}, {}};
  }

  /// Joins, and gives the simulated line between this client and the router. Without UDP the relay carries the media.
  std::shared_ptr<ImpairedUdp::Line> join(VirezIzidizira& connector, const std::string& name, bool hasUdp = true) {
    const auto line = udp->newLine();
    const auto access = conferencing.grant(name, "room");
    VirezIzidiziraSetUDPTransport(connector, hasUdp);
    VirezIzidiziraSetTCPTransport(connector, false);
    const auto connected = [heard = heard, name] { heard->note(name + " connected"); };
    EXPECT_TRUE(VirezIzidiziraConnectToRoomWithKey(connector, conferencing.portal().address(), access.user,
                                                   access.password, access.roomKey, "",
                                                   {connected, [](auto) {}, [](auto) {}}));
    EXPECT_TRUE(heard->gets(name + " connected"));
    return line;
  }

  const std::shared_ptr<ImpairedUdp> udp = std::make_shared<ImpairedUdp>();
  loopback::Authority authority;
  loopback::Conferencing conferencing{authority.issue(), udp};
  const std::shared_ptr<Journal> heard = std::make_shared<Journal>();
  std::shared_ptr<VirezIzidizira> ann, bob;
};

TEST_F(Served, AnotherIsKnownByHisAddressAtTheRouterAndReportedAsTheLoudest) {
  const StackLog log;
  const auto noting = [this](std::string event) {
    return [heard = heard, event](const Participant& who) { heard->note(event + DarodParticipantGetId(*who)); };
  };
  VirezIzidiziraRegisterParticipantEventListener(
      *ann, {.onJoined = noting("joined "), .onLoudestParticipantChanged = noting("loudest ")});
  join(*ann, "Ann");
  join(*bob, "Bob", false);

  const auto seats = conferencing.seats("room");
  const auto seat = std::ranges::find(seats, "Bob", &loopback::ConferencePortal::Seat::displayName);
  ASSERT_NE(seat, seats.end());
  const std::string id = heard->await("joined ").substr(sizeof "joined");
  EXPECT_THAT(id, testing::HasSubstr(seat->address));
  EXPECT_TRUE(heard->gets("loudest " + id));
  EXPECT_THAT(log.text(), testing::HasSubstr("VirezIzidiziraOnLoudestParticipantChanged Bob"));

  for (const auto& [connector, plugIn] :
       {std::pair(ann, R"("transportPlugIn":"UDP")"), {bob, R"("transportPlugIn":"ZarCsReravEdazaUdp)"}}) {
    const std::string stats = VirezIzidiziraGetStatsJson(*connector).value();
    for (const char* way : {R"("interfaceType":"loopback")", R"("addressType":"UDP")", plugIn})
      EXPECT_THAT(stats, testing::HasSubstr(way));
  }
}

TEST_F(Served, ALineThatTurnsNarrowStartsTheModeForAPoorLink) {
  const StackLog log;
  ASSERT_TRUE(VirezIzidiziraSetAdvancedOptions(*ann, R"({"disableVideoOnLowBw":true,
      "disableVideoOnLowBwBandwidthThreshold":500,"disableVideoOnLowBwSampleTime":1,
      "disableVideoOnLowBwResponseTime":2})"));
  const auto watch = [weak = std::weak_ptr(ann), heard = heard](const auto& camera, const Participant&) {
    const auto onFrame = [heard](auto&&...) { heard->note("picture"); };
    if (const auto alive = weak.lock())
      VirezIzidiziraRegisterRemoteCameraFrameListener(*alive, onFrame, camera, 320, 180, 33ms);
  };
  VirezIzidiziraRegisterRemoteCameraEventListener(*ann, {watch});
  VirezIzidiziraRegisterLocalCameraEventListener(*bob, selecting(bob, VirezIzidiziraSelectLocalCamera));
  const auto line = join(*ann, "Ann");
  join(*bob, "Bob");
  ASSERT_TRUE(heard->gets("picture"));

  line->down.change({.bitsPerSecond = 40'000, .queueBytes = 5'000});
  const auto hasStarted = [&] {
    return log.text().find("Setting max remote videos to zero on low bw started") != std::string::npos;
  };
  EXPECT_TRUE(waitFor(hasStarted, 60s));
}

}  // namespace
}  // namespace test
