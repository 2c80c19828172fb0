#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <map>
#include <regex>
#include <set>
#include <thread>

#include "base/log/log.h"
#include "tests/kit/commalocale.h"
#include "tests/kit/files.h"
#include "tests/kit/logcapture.h"

namespace fs = std::filesystem;
using ovra5::core::conference::ConferenceLogger;
namespace logLevel = ovra5::core::conference::logLevel;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

std::set<std::string> names(const fs::path& folder) {
  std::set<std::string> found;
  for (const auto& entry : fs::directory_iterator(folder)) found.insert(entry.path().filename());
  return found;
}

/// The text between the two tabs and the source, without the prefix that differs from run to run.
std::string messageOf(const std::string& line) {
  const auto begin = line.find("\t\t") + 2;
  return line.substr(begin, line.rfind(" [") - begin);
}

struct Speaker {
  template <typename T>
  static const char* say(std::function<void(int)>, T what) {
    [&] { KT_LOG(logLevel::Info, "%s", what); }();
    return what;
  }
};

class Log : public testing::Test {
 protected:
  void SetUp() override {
    ConferenceLogger::setThreshold(ConferenceLogger::kEngine, logLevel::Info);
    ConferenceLogger::setThreshold(ConferenceLogger::kStack, 9);
  }
  void TearDown() override { ConferenceLogger::shutdown(); }

  bool setup(const std::string& baseName = "KtLite_", unsigned keep = 5, unsigned size = 1 << 20, unsigned files = 3) {
    return ConferenceLogger::setup(folder.path().c_str(), baseName.c_str(), keep, size, files);
  }

  test::ScratchFolder folder;
};

TEST_F(Log, LinesShowWhenWhoWhatAndWhere) {
  KT_LOG(logLevel::Error, "before the set-up");
  ASSERT_TRUE(setup());
  const fs::path file = *fs::directory_iterator(folder.path());
  const std::string longText(3000, 'x');

  KT_LOG(logLevel::Info, "Error Code : %d", 7);
  Speaker::say({}, "caf\u00e9");
  KT_LOG(logLevel::Debug, "above the engine's threshold");
  ConferenceLogger::log(ConferenceLogger::kStack, logLevel::Debug, "Media", "a.c", 12, "Open", longText.c_str());
  for (const int level : {-1, 9})
    ConferenceLogger::log(ConferenceLogger::kStack, level, "", "", 0, "", "no such level");

  const auto lines = test::readLog(file);  // without a shutdown: these levels are in the file at once
  ASSERT_EQ(lines.size(), 3u);
  EXPECT_TRUE(std::regex_match(
      lines[0],
      std::regex(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3} \d+ INFO AppGui\t\tError Code : 7 )"
                 R"(\[.*Log_LinesShowWhenWhoWhatAndWhere_Test::TestBody, .*tests/base/log/log_test.cpp:\d+\])")))
      << lines[0];
  EXPECT_THAT(lines[1], HasSubstr("\t\tcaf\u00e9 [{anonymous}::Speaker::say<const char*>, "));
  EXPECT_THAT(lines[2], HasSubstr(" DEBUG Media\t\t" + longText + " [Open, a.c:12]"));
  EXPECT_THAT(test::readFile(file), testing::EndsWith("]\r\n"));
}

TEST_F(Log, WritesNumbersAlikeInEveryLocale) {
  ASSERT_TRUE(setup());
  const test::CommaLocale locale;
  KT_LOG(logLevel::Error, "after %1.3lf[sec]", 8443.5);
  const auto lines = test::readLog(*fs::directory_iterator(folder.path()));
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_EQ(messageOf(lines[0]), "after 8443.500[sec]");
}

TEST_F(Log, MessagesCannotPoseAsOtherLines) {
  const std::pair<const char*, const char*> cases[] = {
      {"Ada\n2026 FATAL", "Ada\n\t2026 FATAL"},
      {"one\r\n\ntwo\n", "one\r\n\t\n\ttwo\n"},
      {"\rover\x1b[2J\x7f\u0085\u009b", "?over?[2J???"},
      {"tab\tcaf\u00e9 \u00a0", "tab\tcaf\u00e9 \u00a0"},
  };
  ASSERT_TRUE(setup());
  const fs::path file = *fs::directory_iterator(folder.path());
  for (const auto& [message, written] : cases) {
    KT_LOG(logLevel::Info, "%s", message);
    EXPECT_THAT(test::readFile(file), HasSubstr("\t\t" + std::string(written) + " ["));
  }
}

TEST_F(Log, InASharedFolderItIsPrivateAndLeadsNowhereElse) {
  const auto now = std::time(nullptr);
  for (const auto second : {now, now + 1}) {
    char name[40];
    std::strftime(name, sizeof name, "KtLite_%Y%m%d_%H%M%S.log", std::localtime(&second));
    fs::create_symlink(folder / "victim", folder / name);
  }
  for (const char* old : {"KtLite_20240101_000000.log", "KtLite_20240101_000000.1.log"}) {
    test::writeFile(folder / old, "");
    fs::permissions(folder / old, fs::perms(0644));
  }
  for (const unsigned files : {0, 2}) {
    ASSERT_TRUE(setup("KtLite_", 9, 1000, files));
    for (int i = 0; i < 30; ++i) KT_LOG(logLevel::Info, "line %d", i);
    ConferenceLogger::shutdown();
  }
  EXPECT_FALSE(fs::exists(folder / "victim"));
  int logs = 0;
  for (const auto& entry : fs::directory_iterator(folder.path())) {
    if (entry.is_symlink()) continue;
    EXPECT_EQ(entry.status().permissions(), fs::perms::owner_read | fs::perms::owner_write) << entry.path();
    ++logs;
  }
  EXPECT_EQ(logs, 6);
}

TEST_F(Log, EndsWhenItsNextFileCannotBeOpened) {
  const fs::path place = folder / "logs";
  fs::create_directory(place);
  ASSERT_TRUE(ConferenceLogger::setup(place.c_str(), "KtLite_", 1, 2000, 1));
  const auto write = [](int length) { KT_LOG(logLevel::Info, "%s", std::string(length, 'x').c_str()); };
  fs::rename(place, folder / "moved");
  for (const int length : {1, 1900, 1}) write(length);
  EXPECT_TRUE(fs::is_directory(place)) << "a folder that has gone comes back";

  fs::remove_all(place);
  test::writeFile(place, "in the way");
  for (const int length : {1900, 1}) write(length);
  EXPECT_EQ(test::readFile(place), "in the way");
}

TEST_F(Log, SetUpKeepsTheNewestFilesOfItsOwnName) {
  const std::string own[] = {"Kt+20240101_000000", "Kt+20240102_000000", "Kt+20240102_000001", "Kt+20250101_000000"};
  const std::set<std::string> foreign = {"Kt+20230101_000000xlog",   "Kt+2023.log",
                                         "KtKt20230101_000000.log",  "KtLite_20230101_000000.log",
                                         "Kt+20230101_000000.1.log", "notes.txt"};
  struct {
    unsigned keep;
    std::size_t remaining;  // how many of the four old log files are kept
  } const cases[] = {{6, 4}, {5, 4}, {3, 2}, {1, 0}, {0, 0}};

  for (const auto& c : cases) {
    SCOPED_TRACE(c.keep);
    for (const auto& name : foreign) test::writeFile(folder / name, "");
    std::set<std::string> expected = foreign;
    for (std::size_t i = 0; i < std::size(own); ++i)
      for (const char* end : {".log", ".1.log", ".12.log"}) {
        test::writeFile(folder / (own[i] + end), "");
        if (i >= std::size(own) - c.remaining) expected.insert(own[i] + end);
      }
    ASSERT_TRUE(setup("Kt+", c.keep));
    EXPECT_FALSE(setup("Kt+", 1));  // the open log stays, and no file is deleted
    ConferenceLogger::shutdown();

    auto found = names(folder.path());
    std::erase_if(found, [&](const std::string& name) {
      return name > "Kt+20250102" && std::regex_match(name, std::regex(R"(Kt\+\d{8}_\d{6}\.log)"));
    });
    EXPECT_EQ(found, expected);
    for (const auto& entry : fs::directory_iterator(folder.path())) fs::remove(entry);
  }
}

TEST_F(Log, ASecondSetUpWithinTheSameSecondOpensAFileOfItsOwn) {
  ASSERT_TRUE(setup());
  ConferenceLogger::shutdown();
  const fs::path first = *fs::directory_iterator(folder.path());
  std::thread rotation([&] {  // as if another process still used the file, and then rotated it
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    fs::rename(first, folder / "aside");
  });
  EXPECT_TRUE(setup());
  rotation.join();
  EXPECT_FALSE(fs::exists(first));
  EXPECT_EQ(names(folder.path()).size(), 2u);
}

TEST_F(Log, LeavesTheLogOfAnApplicationThatStillRuns) {
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t other = fork();
  if (other == 0) {
    setup("KtLite_", 1);
    KT_LOG(logLevel::Info, "what the other one does");
    (void)!write(ready[1], "", 1);
    for (;;) pause();
  }
  char sign;
  ASSERT_EQ(read(ready[0], &sign, 1), 1);
  const fs::path othersLog = *fs::directory_iterator(folder.path());
  ASSERT_TRUE(setup("KtLite_", 1));
  EXPECT_TRUE(fs::exists(othersLog));
  ConferenceLogger::shutdown();

  kill(other, SIGKILL);
  waitpid(other, nullptr, 0);
  ASSERT_TRUE(setup("KtLite_", 1));
  EXPECT_FALSE(fs::exists(othersLog));
  for (const int end : ready) close(end);
}

TEST_F(Log, OddBaseNamesAreTakenLiterallyOrRefused) {
  const struct {
    std::string baseName;
    bool taken;
  } cases[] = {{"a.*[(+\\ %s{}_", true},
               {"", true},
               {"\u4f1a\u8b70_", true},
               {"../escaped_", false},
               {std::string(300, 'n'), false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.baseName);
    EXPECT_EQ(setup(c.baseName), c.taken);
    KT_LOG(logLevel::Info, "text");
    ConferenceLogger::shutdown();
    const auto found = names(folder.path());
    ASSERT_EQ(found.size(), c.taken ? 1u : 0u);
    if (c.taken) {
      EXPECT_THAT(*found.begin(), testing::StartsWith(c.baseName));
      fs::remove(folder / *found.begin());
    }
  }
}

TEST_F(Log, StaysInItsFolderWhenTheProgramGoesToAnother) {
  const fs::path before = fs::current_path();
  fs::create_directory(folder / "other");
  fs::current_path(folder.path());
  EXPECT_TRUE(ConferenceLogger::setup(".", "KtLite_", 1, 1000, 1));
  fs::current_path(folder / "other");
  for (int i = 0; i < 30; ++i) KT_LOG(logLevel::Info, "line %d", i);
  fs::current_path(before);
  EXPECT_TRUE(fs::is_empty(folder / "other"));
  EXPECT_EQ(names(folder.path()).size(), 3u);
}

TEST_F(Log, AnyLimitsWillDo) {
  for (const unsigned limit : {0u, UINT_MAX}) {
    EXPECT_TRUE(setup("KtLite_", limit, limit, limit));
    ConferenceLogger::shutdown();
  }
}

TEST_F(Log, PlacesThatCannotHoldALogAreReported) {
  test::writeFile(folder / "file", "");
  for (const char* place : {"missing", "file"})
    EXPECT_FALSE(ConferenceLogger::setup((folder / place).c_str(), "KtLite_", 1, 1000, 1)) << place;
  EXPECT_FALSE(ConferenceLogger::setup("/proc/self", "KtLite_", 1, 1000, 1));  // can be read, not written
  KT_LOG(logLevel::Error, "goes nowhere");
  EXPECT_TRUE(setup());  // a failed set-up leaves the way free
}

TEST_F(Log, GoesOnWhenAFullDiskHasRoomAgain) {
  ASSERT_TRUE(setup("KtLite_", 1, 1 << 20, 0));
  const fs::path file = *fs::directory_iterator(folder.path());
  rlimit before{};
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
  const auto previous = signal(SIGXFSZ, SIG_IGN);
  const rlimit full{4096, before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &full), 0);
  for (int i = 0; i < 200; ++i) KT_LOG(logLevel::Info, "line %d", i);
  setrlimit(RLIMIT_FSIZE, &before);
  signal(SIGXFSZ, previous);
  EXPECT_EQ(fs::file_size(file), 4096u);
  KT_LOG(logLevel::Info, "room again");
  EXPECT_THAT(test::readLog(file).back(), HasSubstr("room again"));
}

// Sixteen threads write while files rotate and the log is shut down under them: of every thread the first lines are
// there, whole, in order and without a gap, and nothing comes after the shutdown.
TEST_F(Log, ThreadsLoseNothingWhileFilesRotateAndTheLogEnds) {
  constexpr int kThreads = 16, kFiles = 500;
  constexpr int kLinesThatFit = 100'000;  // the threads wait there for a shutdown that is late
  ASSERT_TRUE(setup("KtLite_", 1, 20000, kFiles));
  std::atomic<bool> isShutDown = false, stop = false;
  std::atomic<int> written = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t)
    threads.emplace_back([&, t] {
      for (int i = 0; !stop; ++i, ++written) {
        if (written > kLinesThatFit) isShutDown.wait(false);
        // The traffic levels stay in the buffer until something flushes them.
        ConferenceLogger::logPrintf(ConferenceLogger::kStack, i % 2 ? logLevel::Sent : logLevel::Info, "T", "f", 1, "g",
                                    "%d %d end", t, i);
      }
    });
  while (written < 20000) std::this_thread::yield();
  ConferenceLogger::shutdown();
  isShutDown = true;
  isShutDown.notify_all();

  const auto read = [&] {
    std::map<int, std::string> byAge;  // the number in a rotated file's name grows with its age
    for (const auto& name : names(folder.path())) {
      const std::string rest = name.substr(name.find('.') + 1);
      byAge[rest == "log" ? 0 : -std::stoi(rest)] = test::readFile(folder / name);
    }
    return byAge;
  };
  const auto atShutdown = read();
  const int writtenThen = written;
  while (written < writtenThen + 10000) std::this_thread::yield();
  stop = true;
  for (auto& thread : threads) thread.join();
  const auto files = read();
  EXPECT_EQ(files, atShutdown);
  ASSERT_GT(files.size(), 10u);
  ASSERT_LT(files.size(), kFiles);

  std::vector<int> next(kThreads);
  int lines = 0;
  for (const auto& [age, text] : files) {
    ASSERT_TRUE(text.ends_with("\r\n"));
    for (std::size_t begin = 0, end; (end = text.find("\r\n", begin)) != std::string::npos; begin = end + 2, ++lines) {
      int t = -1, i = -1, length = 0;
      const std::string message = messageOf(text.substr(begin, end - begin));
      std::sscanf(message.c_str(), "%d %d end%n", &t, &i, &length);
      ASSERT_EQ(static_cast<std::size_t>(length), message.size()) << message;
      ASSERT_EQ(i, next.at(t)++) << "thread " << t;
    }
  }
  EXPECT_GE(lines, 20000);
}

}  // namespace
