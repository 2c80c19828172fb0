#include "base/log/log.h"

#include <fcntl.h>
#include <spdlog/logger.h>
#include <spdlog/pattern_formatter.h>
#include <spdlog/sinks/rotating_file_sink.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <limits>
#include <mutex>
#include <string>
#include <string_view>
#include <system_error>
#include <thread>
#include <vector>

#include "base/log/printf.h"
#include "platform/process/closeonexec.h"
#include "platform/thread/thread.h"

namespace ovra5::core::conference {
namespace {

namespace fs = std::filesystem;

constexpr const char* kLevelNames[] = {"FATAL", "ERROR", "WARN", "INFO", "DEBUG", "SENT", "RECEIVED", "ENTER", "LEAVE"};
constexpr std::size_t kUsualFrame = 256;              // what a line has besides its message
constexpr std::chrono::seconds kTimeToFindAName(10);  // the name holds the time in seconds

// The log outlives every static object: threads may still write lines while the process ends. So nothing here has a
// destructor; the C library flushes a file that was never shut down.
std::mutex setupMutex;  // held through set-up and shutdown; set-up may wait a second for a free file name
std::mutex logMutex;    // innermost lock of the process: nothing that runs under it may log
spdlog::logger* logger = nullptr;
bool isFileOpen = false;  // when it can't be opened again after a rotation, spdlog would write all the same, and crash

void endLog() {
  delete logger;
  logger = nullptr;
}

bool isDigits(std::string_view text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '9'; });
}

bool takePrefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

/// "<baseName>YYYYMMDD_HHMMSS.log"
bool isDatedName(std::string_view name, std::string_view baseName) {
  return takePrefix(name, baseName) && name.size() == 19 && isDigits(name.substr(0, 8)) && name[8] == '_' &&
         isDigits(name.substr(9, 6)) && name.substr(15) == ".log";
}

/// "<stem>.<number>.log", as the rotating sink names what it puts aside
bool isRotatedName(std::string_view name, std::string_view stem) {
  return takePrefix(name, stem) && takePrefix(name, ".") && name.ends_with(".log") &&
         isDigits(name.substr(0, name.size() - 4));
}

template <typename Test>
std::vector<fs::path> regularFiles(const fs::path& folder, Test test) {
  std::vector<fs::path> found;
  for (const auto& entry : fs::directory_iterator(folder)) {
    std::error_code ignored;
    if (test(entry.path().filename().native()) && entry.is_regular_file(ignored)) found.push_back(entry.path());
  }
  return found;
}

/// With what was put aside of it; failures are ignored.
void forWholeLog(const fs::path& dated, void (*act)(const fs::path&, std::error_code&)) {
  std::error_code ignored;
  act(dated, ignored);
  const std::string stem = dated.stem();
  for (const auto& rotated :
       regularFiles(dated.parent_path(), [&](std::string_view name) { return isRotatedName(name, stem); }))
    act(rotated, ignored);
}

void removeFile(const fs::path& file, std::error_code& failure) { fs::remove(file, failure); }

void hideFile(const fs::path& file, std::error_code& failure) {
  using enum fs::perm_options;
  fs::permissions(file, fs::perms::group_all | fs::perms::others_all, remove | nofollow, failure);
}

/// An application holds a lock on its log as long as that is open.
bool isInUse(const fs::path& dated) {
  const int file = open(dated.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  const bool isLocked = file >= 0 && flock(file, LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
  if (file >= 0) close(file);
  return isLocked;
}

std::string dateAndTime() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  char text[32];
  std::strftime(text, sizeof text, "%Y%m%d_%H%M%S", &local);
  return text;
}

/// Always a new one, for this user alone: in a shared folder anybody may have put something under its name.
bool makeFile(const fs::path& path) {
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  return file >= 0 && close(file) == 0;
}

std::system_error failure(const fs::path& path) { return {errno, std::generic_category(), path}; }

fs::path makeLogFile(const fs::path& folder, const std::string& baseName, unsigned keepCount) {
  if (baseName.find('/') != std::string::npos) throw std::invalid_argument("a base name is not a path: " + baseName);

  auto dated = regularFiles(folder, [&](std::string_view name) { return isDatedName(name, baseName); });
  std::sort(dated.begin(), dated.end());
  const std::size_t mayStay = std::max(keepCount, 1u) - 1;
  const std::size_t tooMany = dated.size() - std::min(dated.size(), mayStay);
  for (std::size_t i = 0; i < dated.size(); ++i) {
    const bool isOld = i < tooMany && !isInUse(dated[i]);
    forWholeLog(dated[i], isOld ? removeFile : hideFile);  // earlier versions let everybody read them
  }

  const auto end = std::chrono::steady_clock::now() + kTimeToFindAName;
  for (fs::path path, taken;; std::this_thread::sleep_for(std::chrono::milliseconds(20))) {
    path = folder / (baseName + dateAndTime() + ".log");
    if (path == taken) continue;  // another process has it, and frees it for a moment while it rotates its log
    if (makeFile(path)) return path;
    if (errno != EEXIST || std::chrono::steady_clock::now() > end) throw failure(path);
    taken = path;
  }
}

/// From "virtual bool ovra5::X::start(int) const" to "ovra5::X::start"; a plain name stays as it is.
std::string_view qualifiedName(std::string_view function) {
  std::size_t begin = 0;
  int depth = 0;  // inside template arguments, whose blanks and parentheses don't count
  for (std::size_t i = 0; i < function.size(); ++i) {
    switch (function[i]) {
      case '<':
        ++depth;
        break;
      case '>':
        --depth;
        break;
      case ' ':
        if (depth == 0) begin = i + 1;
        break;
      case '(':
        if (depth == 0 && !function.substr(0, i).ends_with("operator")) return function.substr(begin, i - begin);
        break;
      default:
        break;
    }
  }
  return function;
}

void logThread(const std::string& line) { KT_LOG(logLevel::Error, "%s", line.c_str()); }
[[maybe_unused]] const auto threadsLog = ZarThread::log = logThread;

}  // namespace

std::atomic<int> ConferenceLogger::thresholds_[2] = {logLevel::Info, logLevel::Info};

void ConferenceLogger::log(int channel, int level, const char* category, const char* file, int line,
                           const char* function, const char* message) noexcept try {
  if (!passes(channel, level)) return;
  std::string text;
  text.reserve(std::strlen(message) + kUsualFrame);  // or a large message would be copied again as the line grows
  fmt::format_to(std::back_inserter(text), "{} {}\t\t", kLevelNames[level], category);
  appendMessage(text, message);
  fmt::format_to(std::back_inserter(text), " [{}, {}:{}]", qualifiedName(function), file, line);

  std::lock_guard lock(logMutex);
  if (!logger) return;
  logger->log(spdlog::level::critical, spdlog::string_view_t(text.data(), text.size()));
  if (!isFileOpen) return endLog();
  if (level <= logLevel::Debug) logger->flush();
} catch (...) {
  // A line that can't be composed is lost; whoever wrote it goes on.
}

void ConferenceLogger::logPrintf(int channel, int level, const char* category, const char* file, int line,
                                 const char* function, const char* format, ...) noexcept try {
  if (!passes(channel, level)) return;
  va_list arguments;
  va_start(arguments, format);
  const std::string message = printToString(format, arguments);
  va_end(arguments);
  log(channel, level, category, file, line, function, message.c_str());
} catch (...) {
  // As above.
}

void ConferenceLogger::setThreshold(int channel, int threshold) noexcept {
  thresholds_[channel].store(threshold, std::memory_order_relaxed);
}

bool ConferenceLogger::setup(const char* folder, const char* baseName, unsigned keepCount, unsigned maxFileSize,
                             unsigned maxRotatedFiles) noexcept try {
  std::lock_guard setupLock(setupMutex);
  if (const std::lock_guard lock(logMutex); logger) return false;
  const fs::path path = makeLogFile(fs::absolute(folder), baseName, keepCount);
  spdlog::file_event_handlers events;
  events.before_open = [](const fs::path& next) {
    if (!logger) return;  // `makeLogFile` has made the first file
    isFileOpen = false;
    fs::create_directories(next.parent_path());  // it may have been deleted
    fs::remove(next);                            // the full file, if no rotated ones are kept
    if (!makeFile(next)) throw failure(next);
  };
  events.after_open = [](const std::string&, std::FILE* file) {
    platform::setCloseOnExec(fileno(file));
    flock(fileno(file), LOCK_EX | LOCK_NB);  // on NFS a file that is only written to gets no shared one
    isFileOpen = true;
  };
  const std::size_t largest = maxFileSize > 0 ? maxFileSize : std::numeric_limits<std::size_t>::max();
  const std::size_t most = std::min(maxRotatedFiles, 200'000u);  // spdlog refuses more
  auto sink = std::make_shared<spdlog::sinks::rotating_file_sink_mt>(path, largest, most, false, events);
  auto fresh = std::make_unique<spdlog::logger>("ktlite", std::move(sink));
  fresh->set_formatter(std::make_unique<spdlog::pattern_formatter>("%Y-%m-%d %H:%M:%S.%e %t %v",
                                                                   spdlog::pattern_time_type::local, "\r\n"));
  std::lock_guard lock(logMutex);
  logger = fresh.release();
  return true;
} catch (const std::exception& failure) {
  std::fprintf(stderr, "No log is written: %s\n", failure.what());
  return false;
}

void ConferenceLogger::shutdown() noexcept {
  std::lock_guard setupLock(setupMutex);
  std::lock_guard lock(logMutex);
  if (logger) logger->flush();
  endLog();
}

}  // namespace ovra5::core::conference
