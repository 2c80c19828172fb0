#include "zar/deriduzuviz/endpoint/call.h"

#include "tests/zar/deriduzuviz/endpoint/common.h"

namespace {

TEST(Call, GetsItsPeerSendsTheSelectionAndLeavesNothingBehind) {
  for (const bool farEndHangsUp : {true, false}) {
    SCOPED_TRACE(farEndHangsUp);
    Desk desk;
    desk.listen();
    desk.add(Type::LocalCamera, "before");
    const auto farEnd = ScriptedCall::make(desk.clock);
    auto call = DarodCallConstruct(desk.endpoint, farEnd->media, farEnd);
    ASSERT_TRUE(call && ZarCallPrepareMedia(DarodCallGetMediaCall(*call), farEnd->connections));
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

}  // namespace
