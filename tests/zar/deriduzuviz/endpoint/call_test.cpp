#include "zar/deriduzuviz/endpoint/call.h"

#include "tests/zar/deriduzuviz/endpoint/common.h"
#include "zar/deriduzuviz/endpoint/options.h"

namespace {

TEST(Call, GetsItsPeerSendsTheSelectionAndLeavesNothingBehind) {
  for (const bool farEndHangsUp : {true, false}) {
    SCOPED_TRACE(farEndHangsUp);
    Desk desk;
    desk.listen();
    desk.add(Type::LocalCamera, "before");
    const auto farEnd = ScriptedCall::make(desk.clock);
    auto call = DarodCallConstruct(desk.endpoint, farEnd->media, farEnd);
    ASSERT_TRUE(call && DarodCallPrepareMedia(*call, [&] { return farEnd->connections; }));
    EXPECT_EQ(DarodCallGetId(*call), "bob@example.org");
    EXPECT_EQ(DarodCallGetPeer(*call), nullptr);
    EXPECT_THAT(farEnd->offered(), IsEmpty());

    auto camera = sourceOf(ZAR_SOURCETYPE_InteractiveVideo, 1001, "camera");
    farEnd->offer({camera});
    farEnd->answer();
    EXPECT_EQ(DarodCallGetState(*call), DarodCallState::Entered);
    EXPECT_THAT(desk.reports(1), ElementsAre("+Bob (camera)"));
    const std::weak_ptr peer = DarodCallGetPeer(*call);
    ASSERT_FALSE(peer.expired());
    desk.select(desk.add(Type::LocalMicrophone, "after"));
    EXPECT_TRUE(waitFor([&] {
      return farEnd->offered() == Lines{"after", "before"} &&
             farEnd->encoded(ZAR_SOURCETYPE_InteractiveVideo).frames > 0 &&
             farEnd->encoded(ZAR_SOURCETYPE_InteractiveAudio).frames > 0;
    }));

    camera.cameraControl = {.id = "lens", .parameters = {{"zoom", {{"nudge", std::nullopt}}}}};
    farEnd->offer({camera, sourceOf(ZAR_SOURCETYPE_NoninteractiveVideo, 1002, "slides")});
    EXPECT_THAT(desk.reports(3), testing::UnorderedElementsAre("=after", "Bob (camera) Controllable", "+Bob (slides)"));
    ASSERT_TRUE(DarodEndpointRegisterRemoteFrameListener<DarodRemoteWindowShare>(
        *desk.endpoint, nullptr, desk.get<DarodRemoteWindowShare>("Bob (slides)"), 0, 0, 0ns));
    EXPECT_THAT(farEnd->requests.take(1), ElementsAre("on 1002"));
    EXPECT_EQ(DarodCallGetStaticSourceCount(*call), 1u);

    if (farEndHangsUp) {
      farEnd->hangUp();
      EXPECT_TRUE(waitFor([&] { return DarodCallGetState(*call) == DarodCallState::Ended; }));
      EXPECT_EQ(DarodCallGetStaticSourceCount(*call), 0u);
    } else {
      call.reset();
    }
    EXPECT_THAT(desk.reports(2), ElementsAre("-Bob (slides)", "-Bob (camera)"));
    EXPECT_TRUE(waitFor([&] { return peer.expired() && !desk.cameras["before"]->isRunning(); }));
    call.reset();
    EXPECT_TRUE(waitFor([&] { return farEnd.use_count() == 1 && farEnd->network->countOpen() == 0; }));
  }
}

TEST(Call, AsksItsPeerForWhatIsPlayedAndShown) {
  Desk desk;
  desk.listen();
  const auto farEnd = ScriptedCall::make(desk.clock);
  const auto call = DarodCallConstruct(desk.endpoint, farEnd->media, farEnd);
  ASSERT_TRUE(DarodCallPrepareMedia(*call, [&] { return farEnd->connections; }));
  farEnd->offer({sourceOf(ZAR_SOURCETYPE_InteractiveAudio, 1001, "voice"),
                 sourceOf(ZAR_SOURCETYPE_InteractiveVideo, 1002, "camera")});
  farEnd->answer();
  EXPECT_THAT(desk.reports(1), ElementsAre("+Bob (camera)"));
  EXPECT_THAT(farEnd->requests.take(), IsEmpty());

  desk.select(desk.add(Type::LocalSpeaker, "A"));
  EXPECT_THAT(farEnd->requests.take(1), ElementsAre("on 1001"));
  desk.select(desk.add(Type::LocalSpeaker, "B"));
  EXPECT_THAT(farEnd->requests.take(2), ElementsAre("off 1001", "on 1001"));

  const auto camera = desk.get<DarodRemoteCamera>("Bob (camera)");
  DarodEndpointRegisterRemoteFrameListener<DarodRemoteCamera>(*desk.endpoint, nullptr, camera, 320, 180, 33ms);
  EXPECT_THAT(farEnd->requests.take(2), ElementsAre("on 1002", "on 1002 320x180@30"));
  DarodEndpointUnregisterFrameListener(*desk.endpoint, camera);
  EXPECT_THAT(farEnd->requests.take(1), ElementsAre("off 1002"));
}

TEST(Call, TakesThePreferredCodecAndFollowsAChangeOfNetwork) {
  Desk desk;
  desk.listen();
  ASSERT_TRUE(DeridUzuvizSetExperimentalOptions(R"({"preferredAudioCodec":"OPUS"})"));
  const auto farEnd = ScriptedCall::make(desk.clock);
  auto& offered = farEnd->connections.at(1).description.streams;
  offered.insert(offered.begin(), {0, std::make_shared<ZarCodec>(ZarCodec{ZarMediaKind::Audio, "PCMU", 8000})});
  std::string host = "127.0.0.1";
  const auto call = DarodCallConstruct(desk.endpoint, farEnd->media, farEnd);
  ASSERT_TRUE(DarodCallPrepareMedia(*call, [&] {
    auto connections = farEnd->connections;
    for (auto& connection : connections) connection.addresses = {{{nullptr, host, 0, nullptr}}};
    return connections;
  }));
  farEnd->answer();
  desk.select(desk.add(Type::LocalMicrophone, "voice"));
  EXPECT_TRUE(waitFor([&] { return farEnd->encoded(ZAR_SOURCETYPE_InteractiveAudio).frames > 0; }));

  const std::string before = farEnd->iceUfrag();
  host = "127.0.0.2";
  farEnd->changeInterfaces({});
  desk.clock->advance(1s);
  EXPECT_NE(farEnd->iceUfrag(), before);
}

}  // namespace
