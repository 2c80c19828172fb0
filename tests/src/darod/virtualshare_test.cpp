#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

class VirtualWindowShareTest : public AdapterTest {
 protected:
  bool put(const std::string& id, std::uint8_t colour, std::uint32_t width, std::uint32_t height, int missing = 0) {
    const std::vector<std::uint8_t> pixels(width * height * 4 - missing, colour);
    return adapter->putVirtualWindowShareImageWithBgra(id, pixels.data(), static_cast<std::uint32_t>(pixels.size()),
                                                       width, height);
  }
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
  EXPECT_TRUE(events.wait("error 11"));
  EXPECT_TRUE(adapter->createVirtualWindowShare("board", ""));
  EXPECT_TRUE(adapter->createVirtualWindowShare("other", "Other"));
  EXPECT_FALSE(put("board", 1, 8, 4));  // nobody wants it yet
  EXPECT_TRUE(adapter->selectVirtualWindowShare("board"));
  EXPECT_TRUE(events.wait("selected board"));

  EXPECT_FALSE(put("other", 1, 8, 4));
  EXPECT_FALSE(put("board", 1, 8, 4, 1));  // a byte too few
  EXPECT_FALSE(adapter->putVirtualWindowShareImageWithBgra("board", "", 4, 0x10000, 0x10000));
  EXPECT_FALSE(adapter->putVirtualWindowShareImageWithBgra("board", nullptr, 4, 1, 1));
  EXPECT_EQ(conference.receivedImage().number, 0);

  EXPECT_TRUE(put("board", 1, 8, 4));
  EXPECT_TRUE(put("board", 2, 8, 4));
  EXPECT_TRUE(test::waitFor([&] { return conference.receivedImage().number >= 2; }));
  EXPECT_EQ(conference.receivedImage().firstPixel[0], 2);
  EXPECT_TRUE(put("board", 3, 16, 2));
  EXPECT_TRUE(test::waitFor([&] { return conference.receivedImage().width == 16; }));
  EXPECT_EQ(conference.receivedImage().firstPixel[0], 3);
  EXPECT_EQ(conference.count("DarodVirtualVideoSourceSetBoundsConstraints board 8x4"), 1);
  EXPECT_EQ(conference.count("DarodVirtualVideoSourceSetBoundsConstraints board 16x2"), 1);

  EXPECT_TRUE(adapter->selectVirtualWindowShare("other"));
  EXPECT_TRUE(events.wait("selected other"));
  EXPECT_FALSE(put("board", 1, 8, 4));
  EXPECT_TRUE(put("other", 1, 8, 4));
  EXPECT_TRUE(adapter->unselectVirtualWindowShare());
  EXPECT_TRUE(test::waitFor([&] { return !put("other", 1, 8, 4); }));
  EXPECT_TRUE(adapter->destroyVirtualWindowShare("board"));
  EXPECT_FALSE(adapter->destroyVirtualWindowShare("board"));
  EXPECT_TRUE(events.wait("removed board"));
  EXPECT_EQ(events.all().back(), "removed board");
}

}  // namespace
}  // namespace ovra5::core::conference
