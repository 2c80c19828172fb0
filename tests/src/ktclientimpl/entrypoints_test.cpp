#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "base/http/client.h"
#include "ktlite/ktclient.h"
#include "src/ktclientimpl/processstate.h"
#include "tests/kit/logcapture.h"
#include "tests/simulation/conference.h"

namespace fs = std::filesystem;
using ovra5::KtClient;

namespace {

class EntryPoints : public testing::Test {
 protected:
  void SetUp() override { conference.reset(); }
  void TearDown() override {
    KtClient::finalize();
    KtClient::logBaseFileNameChange(nullptr);
  }
  KtCODE_tag initialize(const fs::path& where, KtPlatformType platform = KT_PLATFORM_DEFAULT) {
    return KtClient::initialize(where.c_str(), KT_LOG_INFO, "error", 9, 1 << 20, 1, platform);
  }
  int countOf(const std::string& baseName) const {
    int count = 0;
    for (const auto& entry : fs::directory_iterator(folder.path()))
      count += entry.path().filename().native().starts_with(baseName + "20");
    return count;
  }

  test::ScratchFolder folder;
  simulation::Conference& conference = simulation::Conference::instance();
};

TEST_F(EntryPoints, TheBaseNameCountsFromTheNextStart) {
  EXPECT_EQ(ovra5::platformType(), 701);
  initialize(folder.path(), KtPlatformType(42));
  EXPECT_EQ(ovra5::platformType(), 42);
  KtClient::logBaseFileNameChange("Other_");
  EXPECT_EQ(countOf("KtLite_"), 1);
  initialize(folder.path());  // the open log stays
  EXPECT_EQ(countOf("Other_"), 0);
  KtClient::finalize();
  initialize(folder.path());
  KtClient::finalize();
  KtClient::logBaseFileNameChange(nullptr);
  initialize(folder.path());
  EXPECT_EQ(countOf("Other_"), 1);
  EXPECT_EQ(countOf("KtLite_"), 2);
}

TEST_F(EntryPoints, StartsWithoutALog) {
  EXPECT_EQ(initialize(folder / "missing"), KT_SUCCESS);
  EXPECT_EQ(KtClient::initialize(nullptr, KT_LOG_INFO, nullptr, 0, 0, 0, KT_PLATFORM_DEFAULT), KT_SUCCESS);
}

TEST_F(EntryPoints, TheLogFramesWhatStartsAndEndsWithTheProcess) {
  conference.refuse("VirezIzidiziraInitialize");
  initialize(folder.path());
  // A transfer that is still under way ends before anything is taken down.
  std::thread transfer([this, pending = std::make_unique<ovra5::http::PendingRequest>()]() mutable {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(conference.count("VirezIzidiziraUninitialize"), 0);
    pending.reset();
  });
  KtClient::finalize();
  transfer.join();
  EXPECT_EQ(conference.count("VirezIzidiziraUninitialize"), 1);

  const auto lines = test::readLog(*fs::directory_iterator(folder.path()));
  EXPECT_THAT(lines.front(), testing::HasSubstr("OS Version : "));
  EXPECT_THAT(lines.back(), testing::HasSubstr("The conferencing stack did not start"));
}

}  // namespace
