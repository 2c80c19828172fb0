// What the door's headers promise, whoever stands behind them.
#include <gmock/gmock.h>

#include <atomic>

#include "tests/kit/journal.h"
#include "tests/kit/wait.h"
#include "tests/zar/deriduzuviz/door/meeting.h"
#include "zar/deriduzuviz/localdevices.h"
#include "zar/deriduzuviz/participants.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using Participant = std::shared_ptr<DarodParticipant>;

constexpr auto kPatience = 60s;

/// What the callbacks write into, which may outlast the test.
struct Events : test::Journal {
  std::shared_ptr<DarodLocalCamera> ownCamera;     ///< set before its line is added
  std::shared_ptr<DarodRemoteCamera> otherCamera;  ///< likewise
  std::atomic<int> frames = 0;
};

class Door : public testing::Test {
 protected:
  Door() {
    VirezIzidiziraInitialize();
    connector = VirezIzidiziraConstruct(4, "none", "");
  }
  ~Door() override {
    connector.reset();
    meeting.reset();
    VirezIzidiziraUninitialize();
  }

  VirezIzidiziraConnectionEvents connectionEvents() const {
    return {[events = events] { events->note("connected"); },
            [events = events](auto why) { events->note("failed " + std::to_string(static_cast<int>(why))); },
            [events = events](auto why) { events->note("disconnected " + std::to_string(static_cast<int>(why))); }};
  }

  auto naming(std::string event) const {
    return [=, events = events](const Participant& who) {
      events->note((DarodParticipantIsLocal(*who) ? "self" : DarodParticipantGetName(*who)) + event);
    };
  }

  const std::shared_ptr<Events> events = std::make_shared<Events>();
  std::unique_ptr<test::DoorMeeting> meeting = test::DoorMeeting::make();
  std::shared_ptr<VirezIzidizira> connector;
};

TEST_F(Door, AConnectorTakesOneConnectionAtATimeAndIsReadyAfterEachEnd) {
  EXPECT_FALSE(VirezIzidiziraDisconnect(*connector));
  ASSERT_TRUE(meeting->connectInVain(*connector, connectionEvents()));
  ASSERT_TRUE(test::waitFor([&] { return !events->lines().empty(); }, kPatience));
  for (int round = 1; round <= 2; ++round) {
    EXPECT_TRUE(VirezIzidiziraSetUDPTransport(*connector, true));
    ASSERT_TRUE(meeting->connect(*connector, connectionEvents()));
    ASSERT_TRUE(events->gets("connected", round));
    EXPECT_FALSE(meeting->connect(*connector, connectionEvents()));
    EXPECT_FALSE(VirezIzidiziraSetUDPTransport(*connector, false));
    ASSERT_TRUE(VirezIzidiziraDisconnect(*connector));
    ASSERT_TRUE(events->gets("disconnected 0", round));
  }
  EXPECT_THAT(events->lines(), ElementsAre("failed 0", "connected", "disconnected 0", "connected", "disconnected 0"));
}

TEST_F(Door, AnotherComesWithACameraWhosePicturesArriveAndGoesAfterIt) {
  VirezIzidiziraReportLocalParticipantOnJoined(*connector, true);
  VirezIzidiziraRegisterParticipantEventListener(*connector, {naming(" joined"), naming(" left")});
  VirezIzidiziraRegisterRemoteCameraEventListener(
      *connector, {[events = events, name = naming("'s camera added")](const auto& camera, const Participant& who) {
                     events->otherCamera = camera;
                     name(who);
                   },
                   [name = naming("'s camera removed")](const auto&, const Participant& who) { name(who); }});
  ASSERT_TRUE(meeting->connect(*connector, {[] {}, [](auto) {}, [](auto) {}}));
  ASSERT_TRUE(events->gets("self joined"));
  meeting->otherComes("Ada");
  ASSERT_TRUE(events->gets("Ada's camera added"));

  const auto count = [events = events](const auto&, const Participant&, const DarodVideoFrame& frame) {
    events->frames += DarodVideoFrameGetHeight(frame) == 180;
  };
  ASSERT_TRUE(VirezIzidiziraRegisterRemoteCameraFrameListener(*connector, count, events->otherCamera, 320, 180, 200ms));
  EXPECT_TRUE(test::waitFor([&] { return events->frames > 2; }, kPatience));

  meeting->otherGoes();
  ASSERT_TRUE(events->gets("Ada left"));
  EXPECT_THAT(events->lines(),
              ElementsAre("self joined", "Ada joined", "Ada's camera added", "Ada's camera removed", "Ada left"));
  EXPECT_NE(DarodRemoteCameraGetId(*events->otherCamera), "") << "a handle outlasts its device";
}

TEST_F(Door, TheOwnCameraIsFoundSelectedAndSeenOutsideAMeeting) {
  VirezIzidiziraRegisterLocalCameraEventListener(
      *connector, {[events = events](const auto& camera) {
                     events->ownCamera = camera;
                     events->note("added");
                   },
                   {},
                   [events = events](const auto& camera) { events->note(camera ? "selected" : "none selected"); },
                   {}});
  ASSERT_TRUE(events->gets("added"));
  ASSERT_TRUE(VirezIzidiziraSelectLocalCamera(*connector, events->ownCamera));
  ASSERT_TRUE(events->gets("selected"));

  const auto count = [events = events](const auto&, const DarodVideoFrame&) { ++events->frames; };
  ASSERT_TRUE(VirezIzidiziraRegisterLocalCameraFrameListener(*connector, count, events->ownCamera, 320, 180, 200ms));
  EXPECT_TRUE(test::waitFor([&] { return events->frames > 2; }, kPatience));

  ASSERT_TRUE(VirezIzidiziraSelectLocalCamera(*connector, nullptr));
  EXPECT_TRUE(test::waitFor([&] { return events->lines().back() == "none selected"; }, kPatience));
}

}  // namespace
