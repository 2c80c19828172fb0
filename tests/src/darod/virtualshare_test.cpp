#include <future>

#include "tests/kit/manualclock.h"
#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class VirtualWindowShareTest : public AdapterTest {
 protected:
  VirtualWindowShareTest() { adapter = boost::make_shared<RxDeridUzuviz>(rxcpp::observe_on_event_loop(), clock); }

  /// Lets the time of so many pictures go by, and waits until each has been sent.
  void tick(int times = 1) const {
    for (; times > 0; --times) {
      clock->advance(std::chrono::milliseconds(333));
      EXPECT_TRUE(settle());
    }
  }

  bool put(const std::string& id, std::uint8_t colour, std::uint32_t width, std::uint32_t height, int missing = 0) {
    const std::vector<std::uint8_t> pixels(width * height * 4 - missing, colour);
    return adapter->putVirtualWindowShareImageWithBgra(id, pixels.data(), static_cast<std::uint32_t>(pixels.size()),
                                                       width, height);
  }

  /// Joins a meeting and gives the share "board" a first picture, of colour 1.
  bool feedBoard() {
    noteConnection();
    note("selected", adapter->rxVirtualWindowShareSelected());
    return adapter->start(16) && joinMeeting() && adapter->createVirtualWindowShare("board", "") &&
           adapter->selectVirtualWindowShare("board") && events.gets("selected board") && put("board", 1, 8, 4);
  }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
};

TEST_F(VirtualWindowShareTest, SendsTheLatestPictureOfTheSelectedShare) {
  noteConnection();
  noteErrors();
  note("added", adapter->rxVirtualWindowShareAdded());
  note("removed", adapter->rxVirtualWindowShareRemoved());
  note("selected", adapter->rxVirtualWindowShareSelected());
  EXPECT_FALSE(adapter->createVirtualWindowShare("board", ""));
  ASSERT_TRUE(adapter->start(16));
  ASSERT_TRUE(joinMeeting());
  EXPECT_FALSE(adapter->selectVirtualWindowShare("board"));
  EXPECT_TRUE(events.gets("error 11"));
  EXPECT_TRUE(adapter->createVirtualWindowShare("board", ""));
  EXPECT_TRUE(adapter->createVirtualWindowShare("other", "Other"));
  EXPECT_FALSE(put("board", 1, 8, 4));  // nobody wants it yet
  EXPECT_TRUE(adapter->selectVirtualWindowShare("board"));
  EXPECT_TRUE(events.gets("selected board"));

  EXPECT_FALSE(put("other", 1, 8, 4));
  EXPECT_FALSE(put("board", 1, 8, 4, 1));  // a byte too few
  EXPECT_FALSE(adapter->putVirtualWindowShareImageWithBgra("board", "", 4, 0x10000, 0x10000));
  EXPECT_FALSE(adapter->putVirtualWindowShareImageWithBgra("board", nullptr, 4, 1, 1));
  tick();
  EXPECT_EQ(conference.receivedImage().number, 0);

  EXPECT_TRUE(put("board", 1, 8, 4));
  EXPECT_TRUE(put("board", 2, 8, 4));
  EXPECT_FALSE(put("board", 9, 8, 4, 1));  // refused, so the picture before it stays
  tick(3);
  EXPECT_EQ(conference.receivedImage().number, 3);
  EXPECT_EQ(conference.receivedImage().firstPixel[0], 2);
  EXPECT_TRUE(put("board", 3, 16, 2));
  tick();
  EXPECT_EQ(conference.receivedImage().width, 16u);
  EXPECT_EQ(conference.receivedImage().firstPixel[0], 3);
  EXPECT_EQ(conference.count("DarodVirtualVideoSourceSetBoundsConstraints board 8x4"), 1);
  EXPECT_EQ(conference.count("DarodVirtualVideoSourceSetBoundsConstraints board 16x2"), 1);

  EXPECT_TRUE(adapter->selectVirtualWindowShare("other"));
  EXPECT_TRUE(events.gets("selected other"));
  EXPECT_FALSE(put("board", 1, 8, 4));
  EXPECT_TRUE(put("other", 1, 8, 4));
  EXPECT_TRUE(adapter->unselectVirtualWindowShare());
  EXPECT_TRUE(test::waitFor([&] { return !put("other", 1, 8, 4); }));
  EXPECT_TRUE(events.gets("selected none", 3));
  tick(3);
  EXPECT_EQ(conference.receivedImage().number, 4);
  EXPECT_TRUE(adapter->destroyVirtualWindowShare("board"));
  EXPECT_FALSE(adapter->destroyVirtualWindowShare("board"));
  EXPECT_TRUE(events.gets("removed board"));
  EXPECT_EQ(events.lines().back(), "removed board");
}

TEST_F(VirtualWindowShareTest, APictureOnItsWayToTheStackIsNotOverwritten) {
  const std::string announceSize = "DarodVirtualVideoSourceSetBoundsConstraints";
  ASSERT_TRUE(feedBoard());
  conference.hold(announceSize);
  auto sending = std::async(std::launch::async, [this] { tick(); });
  ASSERT_TRUE(waitForHold(announceSize));
  EXPECT_TRUE(put("board", 2, 64, 64));
  conference.release(announceSize);
  sending.get();
  EXPECT_EQ(conference.receivedImage().firstPixel[0], 1);
  tick();
  EXPECT_EQ(conference.receivedImage().firstPixel[0], 2);
}

// The stack encodes a picture within the call that hands it over, and the clock also runs the timers of sound and
// network.
TEST_F(VirtualWindowShareTest, HoldsUpNoTimerWhileAPictureIsBeingSent) {
  const std::string announceSize = "DarodVirtualVideoSourceSetBoundsConstraints";
  ASSERT_TRUE(feedBoard());
  conference.hold(announceSize);
  auto time = std::async(std::launch::async, [this] {
    for (int i = 0; i < 5; ++i) clock->advance(std::chrono::milliseconds(333));
  });
  ASSERT_TRUE(waitForHold(announceSize));
  EXPECT_EQ(time.wait_for(std::chrono::seconds(5)), std::future_status::ready);
  conference.release(announceSize);
  time.get();
  EXPECT_TRUE(settle());
  EXPECT_LE(conference.receivedImage().number, 2) << "what was missed is not made up for";
}

TEST_F(VirtualWindowShareTest, EndsWithTheAdapter) {
  noteErrors();
  ASSERT_TRUE(feedBoard());
  adapter->stop();
  tick(3);
  EXPECT_EQ(conference.receivedImage().number, 0);
  EXPECT_FALSE(put("board", 1, 8, 4));
  EXPECT_FALSE(adapter->selectVirtualWindowShare("board"));
  EXPECT_FALSE(adapter->unselectVirtualWindowShare());
  EXPECT_EQ(events.count("error 11"), 2);
}

}  // namespace
}  // namespace ovra5::core::conference
