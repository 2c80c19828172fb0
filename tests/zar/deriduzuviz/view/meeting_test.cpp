// A connector with a view in a real meeting, and its statistics window.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/timer/timerservice.h"
#include "base/tls/trust.h"
#include "loopback/conferencing/conferencing.h"
#include "platform/synthetic/audio.h"
#include "platform/synthetic/video.h"
#include "tests/kit/desktop.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "zar/client/statisticswindow/page.h"
#include "zar/client/statisticswindow/statisticswindow.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using Row = ZarStatisticsTable::Row;
using Rows = std::vector<Row>;

constexpr ZarColor kRed{200, 40, 40}, kGreen{40, 160, 60}, kBlue{40, 80, 200};
constexpr char kTitle[] = "Client Statistics";

/// Looking costs the server a copy of the screen.
bool inTime(const std::function<bool()>& isSo) {
  return waitFor([&] { return std::this_thread::sleep_for(100ms), isSo(); }, 60s);
}

class ViewInAMeeting : public testing::Test {
 protected:
  ViewInAMeeting() {
    VirezIzidiziraInitialize();
    ovra5::tls::trustAlso(authority.file());
  }
  ~ViewInAMeeting() override { VirezIzidiziraUninitialize(); }

  std::shared_ptr<VirezIzidizira> join(const std::string& name, ZarColor color, std::uintptr_t window = 0) {
    VirezIzidiziraSetup setup{
        .view = {window, 0, 4}, .logFileFilter = "none", .clock = std::make_shared<ovra5::TimerService>()};
    setup.managers.cameras->list().add(std::make_shared<ZarSyntheticCamera>(ZarSyntheticCameraSettings{
        .capabilities = ZarSyntheticCameraCapabilities(180),
        .draw = [picture = plainPicture(color)](const auto&, std::uint32_t) { return picture; }}));
    setup.managers.microphones->list().add(std::make_shared<ZarSyntheticMicrophone>());
    setup.managers.speakers->list().add(std::make_shared<ZarSyntheticSpeaker>());
    const auto connector = VirezIzidiziraConstruct(setup);
    const auto selecting = [weak = std::weak_ptr(connector)](auto select) {
      return [=](const auto& device) {
        if (const auto alive = weak.lock()) select(*alive, device);
      };
    };
    VirezIzidiziraRegisterLocalCameraEventListener(*connector,
                                                   {selecting(VirezIzidiziraSelectLocalCamera), {}, {}, {}});
    VirezIzidiziraRegisterLocalMicrophoneEventListener(*connector,
                                                       {selecting(VirezIzidiziraSelectLocalMicrophone), {}, {}, {}});
    VirezIzidiziraRegisterLocalSpeakerEventListener(*connector,
                                                    {selecting(VirezIzidiziraSelectLocalSpeaker), {}, {}, {}});

    const auto access = conferencing.grant(name, "room");
    const auto joined = std::make_shared<std::atomic<bool>>();
    VirezIzidiziraConnectToRoomWithKey(*connector, conferencing.portal().address(), access.user, access.password,
                                       access.roomKey, "", {[joined] { *joined = true; }, [](auto) {}, [](auto) {}});
    EXPECT_TRUE(inTime([&] { return joined->load(); })) << name;
    return connector;
  }

  static std::shared_ptr<ZarStatisticsWindow> statisticsWindowOf(VirezIzidizira& connector) {
    std::unique_lock guard(connector.core->lock);
    const auto room = connector.core->attempt ? connector.core->attempt->room : nullptr;
    guard.unlock();
    return room ? DarodRoomGetStatisticsWindow(*room) : nullptr;
  }

  Desktop desktop{{960, 540}};
  loopback::Authority authority;
  loopback::Conferencing conferencing{authority.issue()};
};

TEST_F(ViewInAMeeting, ShowsTheOthersAndItselfAndTheirFigures) {
  auto bob = join("Bob", kGreen);
  const auto me = join("Me", kBlue, desktop.window());
  const auto ann = join("Ann", kRed);
  // Nothing is sent that nobody watches.
  const auto watch = [weak = std::weak_ptr(ann)](const auto& camera, const auto&) {
    if (const auto alive = weak.lock())
      VirezIzidiziraRegisterRemoteCameraFrameListener(
          *alive, [](auto&...) {}, camera, 320, 180, 33ms);
  };
  VirezIzidiziraRegisterRemoteCameraEventListener(*ann, {watch});
  EXPECT_TRUE(inTime([&] {
    const Screenshot seen = desktop.look();
    const bool isAtRest = !seen.shows(480, 4, {}) && seen.shows(480, 270, {});
    return isAtRest && std::min({seen.share(kRed), seen.share(kGreen), seen.share(kBlue)}) > 0.16;
  }));
  desktop.look().save("meeting");

  const auto window = statisticsWindowOf(*me);
  ASSERT_TRUE(window);
  EXPECT_FALSE(desktop.find(kTitle));
  ASSERT_TRUE(ZarStatisticsWindowShow(*window));
  /// The first cell of each row whose rate is above 0.
  const auto flowing = [](const ZarStatisticsTable& table, const char* rate = "Bitrate") {
    const auto column = std::ranges::find(table.columns, rate) - table.columns.begin();
    Row names;
    for (const Row& row : table.rows)
      if (row[column] != "0") names.push_back(row[0]);
    return names;
  };
  EXPECT_TRUE(inTime([&] {
    const auto [send, receive] = ZarStatisticsWindowGetCells(*window);
    const Row both{"Ann", "Bob"}, kinds{"Video", "Audio", "Total"};
    return flowing(receive.lists[0]) == both && flowing(receive.lists[1]) == both &&
           flowing(send.lists[0]) == Row{"Synthetic camera"} && flowing(send.lists[1]).size() == 1 &&
           flowing(send.bandwidth, "Actual") == kinds && flowing(receive.bandwidth, "Actual") == kinds;
  }));
  std::optional<std::uint32_t> id;
  ASSERT_TRUE(inTime([&] { return (id = desktop.find(kTitle)) && !desktop.look(*id).shows(2, 2, {}); }));
  desktop.look(*id).save("statistics");

  bob.reset();
  EXPECT_TRUE(inTime([&] {
    const Rows rows = ZarStatisticsWindowGetCells(*window).receive.lists[0].rows;
    return rows.size() == 1 && rows[0][0] == "Ann";
  }));
  desktop.close(*id);
  ASSERT_TRUE(inTime([&] { return !desktop.find(kTitle); }));
  EXPECT_TRUE(inTime([&] {
    const Screenshot seen = desktop.look();
    return seen.shows(20, 20, kRed) && seen.shows(900, 420, kBlue) && seen.share(kGreen) == 0;
  }));

  ASSERT_TRUE(ZarStatisticsWindowShow(*window) && inTime([&] { return desktop.find(kTitle) == id; }));
  ASSERT_TRUE(VirezIzidiziraDisconnect(*me));
  EXPECT_TRUE(inTime([&] { return !desktop.find(kTitle) && desktop.look().shows(20, 20, kBlue); }));
  EXPECT_FALSE(ZarStatisticsWindowShow(*window));
}

TEST(StatisticsWindow, ReadsOnceASecondAndOnlyWhileItIsShown) {
  const auto clock = std::make_shared<ManualClock>();
  const auto reads = std::make_shared<std::atomic<int>>();
  const auto start = [&] {
    return ZarStatisticsWindowStart([reads] { return ++*reads, ZarStatisticsFigures{}; }, clock);
  };
  Desktop desktop;
  ZarStatisticsWindowStop(*start());

  desktop.setDpi(120);
  const auto window = start();
  ASSERT_TRUE(ZarStatisticsWindowShow(*window));
  std::optional<std::uint32_t> id;
  ASSERT_TRUE(inTime([&] { return (id = desktop.find(kTitle)) && *reads > 0; }));
  EXPECT_EQ(desktop.look(*id).frame.height, 775u) << "it has grown with its letters";
  clock->advance(999ms);
  std::this_thread::sleep_for(150ms);
  EXPECT_EQ(*reads, 1);
  clock->advance(1ms);
  EXPECT_TRUE(inTime([&] { return *reads == 2; }));
  ZarStatisticsWindowHide(*window);
  ASSERT_TRUE(inTime([&] { return !desktop.find(kTitle); }));
  clock->advance(5s);
  std::this_thread::sleep_for(150ms);
  EXPECT_EQ(*reads, 2);

  desktop.killServer();
  EXPECT_TRUE(inTime([&] { return !ZarStatisticsWindowShow(*window); }));
  EXPECT_FALSE(ZarStatisticsWindowShow(*start()));
  ZarStatisticsWindowStop(*window);
  EXPECT_EQ(reads.use_count(), 1);
}

TEST(StatisticsWindow, EveryFigureHasItsCell) {
  const ZarCodec vp8{ZarMediaKind::Video, "VP8", 90000}, opus{ZarMediaKind::Audio, "OPUS", 48000, 2};
  const ZarClientSenderStatistics sent{.inputFrameRate = 30,
                                       .sentFrameRate = 29,
                                       .sendBitRate = 512'999,
                                       .firsAnswered = 3,
                                       .nacksReceived = 4,
                                       .intraStartsSent = 5,
                                       .roundTripTime = 42ms,
                                       .width = 640,
                                       .height = 360,
                                       .spatialLayers = 2,
                                       .temporalLayers = 1};
  const ZarClientReceiverStatistics received{.framesConcealed = 6,
                                             .intraRequestsSent = 7,
                                             .nackRequestsSent = 8,
                                             .newNackRequests = 20,
                                             .nacksSent = 11,
                                             .frameRate = 15,
                                             .decodedFrameRate = 14,
                                             .deliveredFrameRate = 13,
                                             .bitRate = 300'000,
                                             .width = 320,
                                             .height = 180,
                                             .packetsRestored = 10,
                                             .fractionLost = 32};
  const auto cells =
      ZarStatisticsCellsOf({.send = {1000, 2000, 3000, 6000, 9000},
                            .encoders = {{ZAR_SOURCETYPE_NoninteractiveVideo, "slides", vp8, sent},
                                         {ZAR_SOURCETYPE_InteractiveAudio, "voice", opus, sent},
                                         {ZAR_SOURCETYPE_InteractiveOther, "data"}},
                            .decoders = {{ZAR_SOURCETYPE_InteractiveVideo, "Bob", "front", vp8, received},
                                         {ZAR_SOURCETYPE_InteractiveVideo, "Bob", "desk", {}, {.nacksSent = 3}},
                                         {ZAR_SOURCETYPE_InteractiveAudio, "Bob", "voice", opus, received},
                                         {ZAR_SOURCETYPE_InteractiveVideo, "Ann", std::string(60, 'c')}}});
  EXPECT_EQ(cells.send.bandwidth.rows,
            (Rows{{"Video", "", "1"}, {"Audio", "", "2"}, {"Application", "", "3"}, {"Total", "9", "6"}}));
  EXPECT_EQ(cells.send.lists[0].rows, Rows{});
  EXPECT_EQ(cells.send.lists[1].rows, (Rows{{"voice", "OPUS", "48000/2", "512"}}));
  EXPECT_EQ(cells.send.lists[2].rows, (Rows{{"slides", "VP8", "640 x 360", "30/29", "3/4", "5", "42", "512", "2/1"}}));
  EXPECT_EQ(cells.receive.lists[0].rows,
            (Rows{{"Ann", std::string(50, 'c'), "", "0 x 0", "0/0/0", "0/0", "0.0/0", "0", "0", "0"},
                  {"Bob", "front", "VP8", "320 x 180", "15/14/13", "7/8", "12.5/6", "9", "300", "10"},
                  {"Bob", "desk", "", "0 x 0", "0/0/0", "0/0", "0.0/0", "0", "0", "0"}}));
  EXPECT_EQ(cells.receive.lists[1].rows, (Rows{{"Bob", "voice", "OPUS", "48000/2", "12.5/6", "9", "300"}}));

  for (const std::uint32_t scale : {1, 2}) {
    ZarStatisticsScrolling scrolling{9, 9, 9, 9, 9, 9};
    ZarStatisticsWindowLayout(cells, {655 * scale, 360 * scale}, scale, scrolling);
    EXPECT_EQ(scrolling, (ZarStatisticsScrolling{0, 0, 0, 1, 0, 0})) << "two of the three rows fit";
  }
}

}  // namespace
}  // namespace test
