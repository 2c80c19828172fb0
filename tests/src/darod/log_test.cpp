#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class LogTest : public AdapterTest {};

TEST_F(LogTest, TellsOfCommandsToAStoppedAdapterInExactlyTheseLines) {
  std::uint32_t number = 0;
  const struct {
    std::function<void()> act;
    std::vector<std::string> lines;
  } cases[] = {
      {[&] { adapter->selectLocalCamera("x"); },
       {"RxDeridUzuviz::selectLocalCamera() Enter", "RxDeridUzuviz::selectLocalCamera() Not running",
        "RxDeridUzuviz::selectLocalCamera() Exit"}},
      {[&] { adapter->selectLocalMonitor("x"); }, {}},
      {[&] { adapter->changeLocalCameraVideoQuality(640, 360, 15); }, {}},
      {[&] { adapter->getLocalMicrophoneVolume("x", number); },
       {"RxDeridUzuviz::getLocalMicrophoneVolume() Enter : id = x",
        "RxDeridUzuviz::getLocalMicrophoneVolume() Not running", "RxDeridUzuviz::getLocalMicrophoneVolume() Exit"}},
      {[&] { adapter->changeMaxSendBitRateKbps(-1); },
       {"RxDeridUzuviz::changeMaxSendBitRateKbps() : Enter. maxBitRate = 4294967295 kbps",
        "RxDeridUzuviz::changeMaxSendBitRateKbps() Invalid argument",
        "RxDeridUzuviz::changeMaxSendBitRateKbps() Exit"}},
      {[&] { adapter->getMaxReceiveBitRateKbps(number); },
       {"RxDeridUzuviz::getMaxReceiveBitRateKbps() : Enter", "RxDeridUzuviz::getMaxReceiveBitRateKbps() Not running",
        "RxDeridUzuviz::getMaxReceiveBitRateKbps() Exit"}},
      {[&] { adapter->unselectVirtualWindowShare(); },
       {"RxDeridUzuviz::unselectVirtualWindowShare() : Enter", "Failed to unselect virtual window share.",
        "RxDeridUzuviz::unselectVirtualWindowShare() : Exit"}},
      {[&] { adapter->conferenceConnect(room()); },
       {"conferenceConnect Method in >>>", "VideoConnector is nullptr.", "conferenceConnect Method out <<<"}},
  };
  for (const auto& c : cases) EXPECT_EQ(messagesOf(c.act), c.lines);
}

TEST_F(LogTest, SpeaksInTheWordsThatSupportSearchesFor) {
  conference.refuse("VirezIzidiziraRegisterLogEventListener");
  auto wrongType = room();
  wrongType.connectType = static_cast<DarodConferenceConnectType>(6);
  const struct {
    std::function<void()> act;
    std::vector<std::string> lines;
  } cases[] = {
      {[&] { adapter->start(16); },
       {"Darod Client Version : simulated", "log filter = none", "failed to register a log event listener",
        "calling VirezIzidiziraRegisterLocalWindowShareEventListener()", "RxDeridUzuviz::onLocalCameraSelected() Exit",
        "Local Camera Video Quality Changed: 1920, 1080, 30, succeeded", "AEC Setting Changed: false, failed",
        "AGC Setting Changed: false, succeeded"}},
      {[&] { adapter->changeAecEnable(true); }, {"AEC Setting Changed: true, succeeded"}},
      {[&] { adapter->changeLocalCameraVideoQuality(640, 360, 0); },
       {"changeVideoQuality() called. maxWidth = 640, maxHeight = 360, maxFrameRate = 0",
        "Local Camera Video Quality Changed: 640, 360, 0, succeeded"}},
      {[&] { adapter->changeMaxSendBitRateKbps(5); }, {"RxDeridUzuviz::changeMaxSendBitRateKbps() : Exit"}},
      {[&] { adapter->selectLocalMonitor("x"); }, {"Failed to select local minotor."}},
      {[&] { adapter->selectDefaultLocalSpeaker(); }, {"RxDeridUzuviz::selectDefaultLocalSpeaker() Exit"}},
      {[&] { adapter->selectVirtualWindowShare("x"); },
       {"RxDeridUzuviz::selectVirtualWindowShare() : Enter. id = \"x\"", "Failed to select lvirtual window share."}},
      {[&] { adapter->changeIsLocalMicrophoneMuted(false); },
       {"RxDeridUzuviz::changeIsLocalMicrophoneMuted() Enter: isMuted = 0"}},
      {[&] { adapter->setMicrophoneVoiceProcessing("x", true, 1); },
       {"RxDeridUzuviz::setVoiceProcessing() Enter : id = x, isEnabled = true, mode = 1",
        "RxDeridUzuviz::setVoiceProcessing() Exit : return = false"}},
      {[&] {
         conference.refuse("VirezIzidiziraRegisterLocalCameraFrameListener");
         adapter->watchLocalCamera();
       },
       {"VirezIzidiziraRegisterLocalCameraFrameListener() called. id = camera-1, width = 0, height = 0, "
        "frameInterval = 0",
        "Failed to register local camera frame listener"}},
      {[&] { adapter->changeWebProxyAddress("proxy", 8080, "", "secret"); },
       {"RxDeridUzuviz::changeWebProxyAddress() \"proxy\", \"8080\", \"\", \"****\""}},
      {[&] { adapter->conferenceConnect(wrongType); },
       {"Darod Conference Connect Type NG !", "Darod Conference Connect Run Failed !"}},
      {[&] { adapter->conferenceConnect(room()); },
       {"Darod Conference Connect Run Success !", "RxDeridUzuviz::onParticipantJoined() Enter",
        "RxDeridUzuviz::onConnected() : Exit"}},
      {[&] { conference.dropConnection(VirezIzidiziraDisconnectReason::Terminated); },
       {"RxDeridUzuviz::onDisconnected() : reason = 4"}},
  };
  const test::LogCapture log;
  for (const auto& c : cases) {
    c.act();
    for (const auto& line : c.lines) EXPECT_TRUE(waitForLine(log, line)) << line;
  }
  EXPECT_FALSE(log.contains("secret"));
}

}  // namespace
}  // namespace ovra5::core::conference
