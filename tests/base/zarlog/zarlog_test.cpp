#include "base/zarlog/pacedlog.h"

namespace {

constinit ZarLogCategory signaling{"Signaling", "for this test"};
constinit ZarLogCategory media{"Media", "for this test"};

}  // namespace

TEST(Log, FiltersChooseLevelsByCategory) {
  struct Case {
    const char* filter;
    ZarLogLevel signaling, media;  // the least severe level that passes
  };
  const auto none = static_cast<ZarLogLevel>(-1);
  for (const Case& c :
       {Case{"", ZarLogLevel::Error, ZarLogLevel::Error}, Case{"warning", ZarLogLevel::Warning, ZarLogLevel::Warning},
        Case{"info received@Signaling", ZarLogLevel::Received, ZarLogLevel::Info},
        Case{"debug@Media, none@Signaling", none, ZarLogLevel::Debug}, Case{"debug@Media none", none, none}}) {
    const auto consumer = ZarLogConsumerConstruct(c.filter, [](const ZarLogRecord&) {});
    ASSERT_TRUE(consumer) << c.filter;
    for (int level = 0; level <= static_cast<int>(ZarLogLevel::Leave); ++level) {
      EXPECT_EQ(signaling.passes(static_cast<ZarLogLevel>(level)), level <= static_cast<int>(c.signaling)) << c.filter;
      EXPECT_EQ(media.passes(static_cast<ZarLogLevel>(level)), level <= static_cast<int>(c.media)) << c.filter;
    }
  }
  EXPECT_FALSE(signaling.passes(ZarLogLevel::Fatal)) << "nobody listens any more";
  EXPECT_EQ(ZarLogConsumerConstruct("loud", [](const ZarLogRecord&) {}), nullptr);
}

TEST(Log, EachConsumerGetsWhatItsOwnFilterLetsThrough) {
  std::vector<std::string> everything, errors;
  const auto all = ZarLogConsumerConstruct("debug", [&](const ZarLogRecord& record) {
    everything.push_back(std::string(record.category.name) + ' ' + record.function + ' ' + record.message);
    ZAR_LOG(signaling, Error, "A consumer that logs does not call itself");
  });
  const auto few =
      ZarLogConsumerConstruct("error", [&](const ZarLogRecord& record) { errors.push_back(record.message); });
  const std::string longText(5000, 'x');
  ZAR_LOG(signaling, Info, "%s %d", longText.c_str(), 7);
  ZAR_LOG(signaling, Sent, "dropped");
  EXPECT_EQ(everything, std::vector{"Signaling TestBody " + longText + " 7"});
  EXPECT_TRUE(errors.empty());
  EXPECT_FALSE(ZarLogConsumerSetFilter(*few, "nonsense"));
  ZAR_LOG(media, Error, "broken");
  EXPECT_EQ(errors, std::vector<std::string>{"broken"});
}

TEST(Log, WhatTheFarEndCanRepeatIsWrittenOnceInASecondWithItsCount) {
  std::vector<std::string> lines;
  const auto consumer =
      ZarLogConsumerConstruct("warning", [&](const ZarLogRecord& record) { lines.push_back(record.message); });
  const auto write = [](int number) { ZAR_LOG_PACED(media, Warning, "Packet %d", number); };
  for (int i = 0; i < 1000; ++i) {
    write(i);
    ZAR_LOG_PACED(media, Info, "unwanted");
  }
  ASSERT_LT(lines.size(), 10u);  // one for each second that this has taken
  EXPECT_EQ(lines.front(), "Packet 0");
  const auto before = lines.size();
  std::this_thread::sleep_for(std::chrono::milliseconds(1010));
  write(7);
  ASSERT_EQ(lines.size(), before + 1);
  if (before == 1) {
    EXPECT_EQ(lines.back(), "Packet 7 (and 999 more)");
  }
}

TEST(Log, DroppingAConsumerWaitsForItsLastCall) {
  std::atomic<bool> stop{false};
  std::thread writer([&] {
    while (!stop) ZAR_LOG(signaling, Error, "line");
  });
  for (int i = 0; i < 200; ++i) {
    auto alive = std::make_unique<int>(0);
    auto consumer = ZarLogConsumerConstruct("error", [&](const ZarLogRecord&) { ++*alive; });
    consumer.reset();
    alive.reset();  // a sanitizer sees a call that comes too late
  }
  stop = true;
  writer.join();
}
