#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class LogTest : public AdapterTest {};

TEST_F(LogTest, SpeaksInTheWordsThatSupportSearchesFor) {
  conference.refuse("VirezIzidiziraRegisterLogEventListener");
  auto wrongType = room();
  wrongType.connectType = static_cast<DarodConferenceConnectType>(6);
  const struct {
    std::function<void()> act;
    std::vector<std::string> lines;
  } cases[] = {
      {[&] { adapter->selectLocalCamera("x"); },
       {"RxDeridUzuviz::selectLocalCamera() Enter", "RxDeridUzuviz::selectLocalCamera() Not running",
        "RxDeridUzuviz::selectLocalCamera() Exit"}},
      {[&] { adapter->changeMaxSendBitRateKbps(5); },
       {"RxDeridUzuviz::changeMaxSendBitRateKbps() : Enter. maxBitRate = 5 kbps",
        "RxDeridUzuviz::changeMaxSendBitRateKbps() Not running"}},
      {[&] { adapter->conferenceConnect(room()); },
       {"conferenceConnect Method in >>>", "VideoConnector is nullptr.", "conferenceConnect Method out <<<"}},
      {[&] { adapter->start(16); },
       {"Darod Client Version : simulated", "log filter = none", "failed to register a log event listener",
        "calling VirezIzidiziraRegisterLocalWindowShareEventListener()",
        "RxDeridUzuviz::onLocalCameraSelected() Exit"}},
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
