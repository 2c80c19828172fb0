#include "src/deviceconfigurationimpl/deviceconfigurationimpl.h"

#include <atomic>
#include <stdexcept>

#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class DeviceConfigurationTest : public AdapterTest, public IDeviceEventSink {
 protected:
  void TearDown() override { configuration->stop(); }  // while the sink is whole

  void onMicrophoneListChanged() override { noteList("microphones", KT_DEVICE_MICROPHONE); }
  void onSpeakerListChanged() override { noteList("speakers", KT_DEVICE_SPEAKER); }
  void onCameraListChanged() override {
    noteList("cameras", KT_DEVICE_CAMERA);
    if (isFaulty) throw std::runtime_error("the application's own trouble");
  }
  void onMicrophoneSelected(const std::string& id) override { events.note("microphone " + id); }
  void onSpeakerSelected(const std::string& id) override { events.note("speaker " + id); }
  void onCameraSelected(const std::string& id) override { events.note("camera " + id); }
  void onMicrophoneUnselected() override { events.note("microphone none"); }
  void onSpeakerUnselected() override { events.note("speaker none"); }
  void onCameraUnselected() override { events.note("camera none"); }

  /// Reads the list from within the notification, as an application does.
  void noteList(std::string text, KtDeviceType type) {
    for (const auto& [id, name] : configuration->getDeviceList(type)) text += " " + id;
    events.note(text);
  }

  std::atomic<bool> isFaulty{false};
  boost::shared_ptr<KtDeviceConfigurationImpl> configuration = boost::make_shared<KtDeviceConfigurationImpl>(
      rxcpp::observe_on_event_loop(), boost::make_shared<ovra5::ApplicationCallTracker>());
  boost::shared_ptr<IDeviceEventSink> sink{this, [](auto*) {}};
};

TEST_F(DeviceConfigurationTest, MirrorsEveryKind) {
  struct Case {
    KtDeviceType type;
    Kind kind;
    std::string noun, first, selectOperation;
  };
  const std::vector<Case> cases = {
      {KT_DEVICE_SPEAKER, Kind::Speaker, "speaker", "speaker-1", "VirezIzidiziraSelectLocalSpeaker"},
      {KT_DEVICE_MICROPHONE, Kind::Microphone, "microphone", "microphone-1", "VirezIzidiziraSelectLocalMicrophone"},
      {KT_DEVICE_CAMERA, Kind::Camera, "camera", "camera-1", "VirezIzidiziraSelectLocalCamera"}};
  std::string text = "unchanged";
  const test::LogCapture log;
  EXPECT_FALSE(configuration->selectDevice(KT_DEVICE_CAMERA, "camera-1"));
  EXPECT_FALSE(configuration->start(nullptr));
  configuration->setDeviceEventSink(sink);
  ASSERT_TRUE(configuration->start(adapter));
  EXPECT_FALSE(configuration->start(adapter));
  for (const Case& c : cases) EXPECT_TRUE(events.gets(c.noun + " none"));
  ASSERT_TRUE(adapter->start(16));
  for (const Case& c : cases) {
    SCOPED_TRACE(c.noun);
    EXPECT_TRUE(events.gets(c.noun + " " + c.first));
    EXPECT_TRUE(configuration->getCurrentDeviceName(c.type, text));
    EXPECT_EQ(text, "Simulated " + c.noun);

    conference.plugIn(c.kind, "second", "Second");
    EXPECT_TRUE(events.gets(c.noun + "s " + c.first + " second"));
    const int before = conference.count(c.selectOperation);
    EXPECT_TRUE(configuration->selectDevice(c.type, c.first));  // it is selected already
    EXPECT_EQ(conference.count(c.selectOperation), before + 1);
    EXPECT_TRUE(configuration->selectDevice(c.type, "second"));
    EXPECT_FALSE(configuration->selectDevice(c.type, "third"));
    EXPECT_TRUE(events.gets(c.noun + " second"));
    EXPECT_TRUE(configuration->selectDefaultDevice(c.type));
    EXPECT_TRUE(events.gets(c.noun + " " + c.first, 2));
    EXPECT_TRUE(configuration->unselectDevice(c.type));
    EXPECT_TRUE(events.gets(c.noun + " none", 2));
    EXPECT_FALSE(configuration->getCurrentDeviceId(c.type, text));
    const int asked = conference.count(c.selectOperation);
    EXPECT_TRUE(configuration->unselectDevice(c.type));  // nothing is selected, but something could be soon
    EXPECT_EQ(conference.count(c.selectOperation), asked + 1);
    conference.refuse(c.selectOperation);
    EXPECT_FALSE(configuration->selectDevice(c.type, c.first));
    conference.unplug(c.kind, c.first);
    EXPECT_TRUE(events.gets(c.noun + "s second"));
  }
  for (const int wrong : {0, 4}) {
    const auto type = static_cast<KtDeviceType>(wrong);
    EXPECT_FALSE(configuration->selectDefaultDevice(type));
    EXPECT_TRUE(configuration->getDeviceList(type).empty());
  }
  const auto before = events.lines();
  configuration->unsubscribe();
  adapter->stop();
  EXPECT_EQ(configuration->getDeviceList(KT_DEVICE_CAMERA).size(), 1u);
  configuration->stop();
  EXPECT_TRUE(configuration->getDeviceList(KT_DEVICE_CAMERA).empty());
  EXPECT_EQ(events.lines(), before);
  configuration->stop();
  for (const char* line :
       {"KtDeviceConfigurationImpl::selectDevice() Not running", "rxLocalSpeakerAdded()::subscribe() Enter",
        "Current LocalSpeaker List : Start", "     \"Simulated speaker\" : \"speaker-1\"",
        "Selected LocalMicrophone : name = \"Second\", id = \"second\"", "Selected LocalMicrophone : none",
        "selectDevice : type = 3, deviceId = camera-1",
        "selectDevice : already selected. type = 3, deviceId = camera-1", "selectDevice : already unselected. type = 3",
        "KtDeviceConfigurationImpl::getCurrentDeviceId() Device Unselected",
        "KtDeviceConfigurationImpl::getDeviceList() Invalid type : 4", "KtDeviceConfigurationImpl::stop() Not running"})
    EXPECT_TRUE(waitForLine(log, line)) << line;
}

TEST_F(DeviceConfigurationTest, GoesOnAfterAnExceptionOfTheApplication) {
  isFaulty = true;
  configuration->setDeviceEventSink(sink);
  ASSERT_TRUE(configuration->start(adapter));
  ASSERT_TRUE(adapter->start(16));
  EXPECT_TRUE(events.gets("cameras camera-1"));
  conference.plugIn(Kind::Camera, "second", "Second");
  EXPECT_TRUE(events.gets("cameras camera-1 second"));
}

TEST_F(DeviceConfigurationTest, TheLastChoiceHoldsAlthoughTheOneBeforeIsNotReportedYet) {
  conference.plugIn(Kind::Camera, "second", "Second");
  configuration->setDeviceEventSink(sink);
  ASSERT_TRUE(configuration->start(adapter));
  ASSERT_TRUE(adapter->start(16));
  ASSERT_TRUE(events.gets("camera camera-1") && events.gets("cameras camera-1 second"));

  // The stack reports nothing while it is busy joining.
  conference.hold(simulation::Conference::kJoining);
  ASSERT_TRUE(adapter->conferenceConnect(room()));
  ASSERT_TRUE(waitForHold(simulation::Conference::kJoining));
  EXPECT_TRUE(configuration->selectDevice(KT_DEVICE_CAMERA, "second"));
  std::string id;
  EXPECT_TRUE(configuration->getCurrentDeviceId(KT_DEVICE_CAMERA, id));
  EXPECT_EQ(id, "camera-1");
  EXPECT_TRUE(configuration->selectDevice(KT_DEVICE_CAMERA, "camera-1"));
  conference.release(simulation::Conference::kJoining);
  EXPECT_TRUE(events.gets("camera camera-1", 2));
}

TEST_F(DeviceConfigurationTest, SaysNoMoreThanThatItIsNotRunning) {
  std::string id;
  const std::string name = "KtDeviceConfigurationImpl::getCurrentDeviceId() ";
  EXPECT_THAT(messagesOf([&] { EXPECT_FALSE(configuration->getCurrentDeviceId(KT_DEVICE_CAMERA, id)); }),
              testing::ElementsAre(name + "Enter", name + "Not running", name + "Exit"));
}

}  // namespace
}  // namespace ovra5::core::conference
