#include "base/zarlog/writer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <ctime>
#include <memory>
#include <string_view>

#include "base/log/printf.h"

namespace {

/// In one piece, so that the lines of several threads and processes don't mix.
void writeLine(int descriptor, const ZarLogRecord& record) {
  constexpr const char* kLevels[] = {"FATAL", "ERROR",    "WARNING", "INFO", "DEBUG",
                                     "SENT",  "RECEIVED", "ENTER",   "LEAVE"};
  std::string_view file = record.file;
  file.remove_prefix(file.rfind('/') + 1);
  std::string line = ZarLogFormatTime(std::chrono::system_clock::now()) + ' ' +
                     kLevels[static_cast<int>(record.level)] + ' ' + record.category.name + ' ' + std::string(file) +
                     ':' + std::to_string(record.line) + ' ' + record.function + ": ";
  ovra5::appendMessage(line, record.message);
  line += '\n';
  while (::write(descriptor, line.data(), line.size()) < 0 && errno == EINTR) {
  }
}

std::atomic<int> newestFile = -1;

bool makePrivate(int descriptor) {
  struct stat file {};
  return fstat(descriptor, &file) == 0 && S_ISREG(file.st_mode) && file.st_uid == geteuid() && file.st_nlink == 1 &&
         fchmod(descriptor, 0600) == 0;
}

}  // namespace

ZarLogWriter ZarLogFileWriter(const std::string& path, ZarLogFolder folder) {
  const bool isShared = folder == ZarLogFolder::Shared;
  // A pipe under that name must not keep the caller waiting for its reader.
  const int descriptor =
      ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | (isShared ? O_NOFOLLOW | O_NONBLOCK : 0), 0600);
  if (descriptor < 0) return nullptr;
  const std::shared_ptr<void> closing(nullptr, [descriptor](void*) {
    int open = descriptor;
    newestFile.compare_exchange_strong(open, -1);
    ::close(descriptor);
  });
  if (isShared && !makePrivate(descriptor)) return nullptr;
  newestFile = descriptor;
  return [descriptor, closing](const ZarLogRecord& record) { writeLine(descriptor, record); };
}

int ZarLogFileDescriptor() noexcept { return newestFile; }

ZarLogWriter ZarLogConsoleWriter() {
  return [](const ZarLogRecord& record) { writeLine(STDERR_FILENO, record); };
}

std::string ZarLogFormatTime(std::chrono::system_clock::time_point time) {
  const auto second = std::chrono::floor<std::chrono::seconds>(time);
  const std::time_t since = std::chrono::system_clock::to_time_t(second);
  std::tm parts{};
  gmtime_r(&since, &parts);
  char text[80];
  std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d.%03d", parts.tm_year + 1900, parts.tm_mon + 1,
                parts.tm_mday, parts.tm_hour, parts.tm_min, parts.tm_sec,
                static_cast<int>((time - second) / std::chrono::milliseconds(1)));
  return text;
}
