/*
 * Checks which width, height and frame rate a preference code stands for, how qualities compare,
 * and that two threads can assign them to each other.
 */
#include "src/types/videoquality.h"

#include <gtest/gtest.h>

#include <thread>

using ovra5::core::conference::types::VideoQuality;
using ovra5::core::conference::types::videoQualityOfPreference;

TEST(VideoQuality, PreferencesStandForTheirValues) {
  const struct {
    std::uint32_t code;
    VideoQuality quality;
  } cases[] = {{0, {800, 600, 15}},   {1, {1280, 720, 30}},   {2, {1280, 720, 15}},
               {3, {352, 288, 30}},   {10, {800, 450, 30}},   {11, {1280, 720, 15}},
               {12, {1280, 720, 30}}, {20, {1920, 1080, 30}}, {7, {640, 360, 30}}};
  for (const auto& c : cases) EXPECT_TRUE(videoQualityOfPreference(c.code) == c.quality) << c.code;
  EXPECT_TRUE(VideoQuality() == VideoQuality(0, 0, 1));
  EXPECT_TRUE(VideoQuality(1, 2, 3) != VideoQuality(1, 2, 4));
}

// Assigning and comparing in opposite directions neither locks up nor tears a value.
TEST(VideoQuality, CrossesOverBetweenThreads) {
  // The three numbers of a value are equal, so a copy that mixes old and new fields, such as 1, 2,
  // 2, gives itself away.
  VideoQuality a(1, 1, 1), b(2, 2, 2);
  const auto run = [](VideoQuality& to, const VideoQuality& from) {
    for (int i = 0; i < 20000; ++i) {
      to = from;
      const VideoQuality copy(to);
      std::uint32_t width, height, frameRate;
      copy.get(width, height, frameRate);
      ASSERT_TRUE(width == height && height == frameRate);
      (void)(to == from);
    }
  };
  // The two threads take the objects in opposite order. A deadlock would show as a test that never
  // ends, since join() has no time limit.
  std::thread other([&] { run(a, b); });
  run(b, a);
  other.join();
}
