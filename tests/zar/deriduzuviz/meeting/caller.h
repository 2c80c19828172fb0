// Somebody who calls others over an XMPP server, and can be heard and seen.
#pragma once

#include "platform/synthetic/picture.h"
#include "platform/synthetic/video.h"
#include "tests/kit/journal.h"
#include "tests/zar/deriduzuviz/meeting/person.h"
#include "zar/deriduzuviz/devices/videoframe.h"
#include "zar/deriduzuviz/endpoint/call.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"
#include "zar/xmpp/session/jinglesession.h"

namespace test {

/// Somebody with a camera, who watches the other's.
class Filmed : public Person {
 public:
  Filmed(double pitch, std::uint32_t picture, VirezIzidiziraSetup setup = {})
      : Person(pitch, withCamera(std::move(setup), picture)) {
    VirezIzidiziraRegisterLocalCameraEventListener(
        *connector, {selecting<DarodLocalCamera>(VirezIzidiziraSelectLocalCamera), {}, {}, {}});
    const auto look = [seen = seen](const auto&, const auto&, const DarodVideoFrame& frame) {
      if (const auto label = ZarPictureRead(frame.frame)) seen->note("picture " + std::to_string(label->picture));
    };
    VirezIzidiziraRegisterRemoteCameraEventListener(
        *connector, {[weak = std::weak_ptr(connector), look](const auto& camera, const auto&) {
          // The door gives remote frames only in a meeting, so this listens at the endpoint.
          if (const auto alive = weak.lock())
            DarodEndpointRegisterRemoteFrameListener<DarodRemoteCamera>(*alive->core->endpoint, look, camera, 320, 180,
                                                                        std::chrono::milliseconds(33));
        }});
  }

  testing::AssertionResult sees(std::uint32_t picture) const {
    return seen->gets("picture " + std::to_string(picture), 10);
  }

 private:
  static VirezIzidiziraSetup withCamera(VirezIzidiziraSetup setup, std::uint32_t picture) {
    setup.managers.cameras->list().add(std::make_shared<ZarSyntheticCamera>(
        ZarSyntheticCameraSettings{"camera", "camera", picture, ZarSyntheticCameraCapabilities(180)}));
    return setup;
  }

  const std::shared_ptr<Journal> seen = std::make_shared<Journal>();
};

/// The door takes calls, but makes none.
class Caller : public Filmed, public ZarXmppStreamListener, public std::enable_shared_from_this<Caller> {
 public:
  Caller(std::shared_ptr<ZarXmppStream> given, const std::string& name, double pitch, std::uint32_t picture)
      : Filmed(pitch, picture),
        stream(std::move(given)),
        sessions({.stream = stream, .clock = clock, .displayName = name, .arrived = [this](const auto& session) {
                    rings = session;
                    heard.note("rings");
                  }}) {
    ZarCodecPlugInTableSetDefaults(ZarUserMediaEndpointGetCodecPlugIns(*media), clock);
  }
  static std::shared_ptr<Caller> make(std::shared_ptr<ZarXmppStream> stream, const std::string& name, double pitch,
                                      std::uint32_t picture) {
    const auto caller = std::make_shared<Caller>(std::move(stream), name, pitch, picture);
    caller->stream->open(caller);
    EXPECT_TRUE(caller->heard.gets("open"));
    return caller;
  }

  void call(const std::string& whom, const std::string& from = "127.0.0.1") {
    const auto session = sessions.create(whom);
    calls.push_back(DarodCallConstruct(connector->core->endpoint, media, session, false, [this](auto reason) {
      heard.note("ended " + std::to_string(static_cast<int>(reason)));
    }));
    EXPECT_TRUE(DarodCallPrepareMedia(*calls.back(), [this, from] {
      const auto addresses =
          DarodTransportGetMediaAddresses(connector->core->transport, {}, {}, {{.name = "lo", .address = from}});
      return VorizUzavCreateRoomMediaConnections(
          addresses, DarodEndpointGetAudioVideoCodecPreference(*connector->core->endpoint), {}, true);
    }));
    EXPECT_TRUE(session->initiate());
  }
  void leave() {
    calls.clear();
    connector = nullptr;
  }

  const std::shared_ptr<ZarXmppStream> stream;
  const std::shared_ptr<ZarUserMediaEndpoint> media = ZarUserMediaEndpointConstruct({.environment = {.clock = clock}});
  Journal heard;
  std::shared_ptr<ZarIncomingCall> rings;
  ZarJingleSessions sessions;
  std::vector<std::shared_ptr<DarodCall>> calls;

 private:
  void openCompleted(ZarLogInResult) override { heard.note("open"); }
  void closed(ZarLogOutReason) override {}
  bool requestReceived(const ZarXmppIq& request) override { return sessions.receive(request); }
};

}  // namespace test
