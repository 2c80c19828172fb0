/*
 * Sends the stack's log records to the terminal, a file and the application, and counts warnings
 * and errors by the place in the source that logged them. Each destination is a consumer: it is
 * built without the lock, swapped in under it, and the one it replaces is destroyed after
 * unlocking. The counting consumer runs from construction until close(), and its totals stay
 * readable through fillStats() afterwards.
 */
#include "zar/deriduzuviz/endpoint/logs.h"

#include <fmt/format.h>

#include <filesystem>
#include <string_view>
#include <utility>

#include "base/zarlog/writer.h"
#include "platform/system/system.h"
#include "zar/deriduzuviz/log.h"

namespace fs = std::filesystem;

namespace {

/// The default log file. Nobody cleans up its folder, so a file of more than 10 MB is renamed, which replaces the one
/// that was renamed before.
std::string usualFile() {
  // 10 << 20 is 10,485,760 bytes; a file of exactly that size is still kept.
  constexpr std::uintmax_t kLong = 10 << 20;
  const auto folder = ovra5::platform::stateFolder(), file = folder / "DeridUzuviz.log";
  std::error_code failure;
  fs::create_directories(folder, failure);
  // A missing file sets the error too, so the first run skips the renaming. If the renaming itself
  // fails, that is ignored and the old file is used further.
  const auto size = fs::file_size(file, failure);
  if (!failure && size > kLong) fs::rename(file, folder / "DeridUzuviz.1.log", failure);
  return file;
}

/// "endpoint:120(step)".
std::string placeOf(const ZarLogRecord& record) {
  std::string_view file = record.file;
  // Without a separator, npos + 1 wraps to 0 and nothing is removed. In the same way a name
  // without a dot is kept whole below.
  file.remove_prefix(file.find_last_of("/\\") + 1);
  return fmt::format("{}:{}({})", file.substr(0, file.rfind('.')), record.line, record.function);
}

}  // namespace

// The consumer may call count() as soon as it exists, so the lock and the maps must be declared
// before counter_. Since it captures this, the object must not be moved or copied.
DarodEndpointLogs::DarodEndpointLogs()
    : counter_(ZarLogConsumerConstruct("warning", [this](const ZarLogRecord& record) { count(record); })) {}

// Replaces the terminal's present consumer; an invalid filter leaves that one running.
bool DarodEndpointLogs::enableConsole(const std::string& filter) {
  auto consumer = ZarLogConsumerConstruct(filter, ZarLogConsoleWriter());
  if (!consumer) {
    ZAR_LOG(DeridUzuvizLog, Error, "Invalid console log filter");
    return false;
  }
  const std::lock_guard guard(lock_);
  // The old consumer ends up in the local variable, which is declared before the guard and so
  // destroyed after unlocking.
  console_.swap(consumer);
  return true;
}

bool DarodEndpointLogs::enableFile(const std::string& fileName, const std::string& filter) {
  // Locks only for the look, because the error logged below may lead to count(), which takes the
  // same lock. The check is repeated before the swap, where it decides between two simultaneous
  // calls.
  const auto isEnabled = [this] {
    const std::lock_guard guard(lock_);
    return file_ != nullptr;
  };
  if (isEnabled()) {
    ZAR_LOG(DeridUzuvizLog, Error, "File Logger already enabled");
    return false;
  }
  const std::string path = fileName.empty() ? usualFile() : fileName;
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointEnableFileLogger %s", path.c_str());
  // A program that runs with another user's rights often keeps the caller's home, so the default folder isn't trusted.
  const auto writer = ZarLogFileWriter(path, fileName.empty() ? ZarLogFolder::Shared : ZarLogFolder::Chosen);
  if (!writer) {
    ZAR_LOG(DeridUzuvizLog, Warning, "Can't write to the log file %s", path.c_str());
    return false;
  }

  constexpr char kAlways[] = " info@ZarIce";
  // The leading blank separates the addition from the caller's filter: "warning" becomes "warning
  // info@ZarIce".
  auto consumer = ZarLogConsumerConstruct(filter + kAlways, writer);
  if (!consumer) {
    ZAR_LOG(DeridUzuvizLog, Error, "Invalid file log filter");
    // Unlike for the terminal, an invalid filter is no refusal: the file is enabled with the fixed
    // part alone and the result is true.
    consumer = ZarLogConsumerConstruct(kAlways, writer);
  }
  {
    const std::lock_guard guard(lock_);
    if (file_) return false;
    file_.swap(consumer);
  }
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointEnableFileLogger file:%s", path.c_str());
  return true;
}

bool DarodEndpointLogs::setListener(std::function<void(const ZarLogRecord&)> onLog, const std::string& filter) {
  // Noted before onLog is moved from, to tell a listener taken away on purpose from one whose
  // filter is invalid.
  const bool wanted = onLog != nullptr;
  auto consumer = wanted ? ZarLogConsumerConstruct(filter, std::move(onLog)) : nullptr;
  const bool valid = consumer || !wanted;
  {
    const std::lock_guard guard(lock_);
    // An empty filter leaves the terminal's filter as it is.
    if (consumer && console_ && !filter.empty()) ZarLogConsumerSetFilter(*console_, filter);
    listener_.swap(consumer);
  }
  // Ends the previous listener after unlocking and before the error below is logged, so that
  // record doesn't reach it.
  consumer.reset();
  if (!valid) ZAR_LOG(DeridUzuvizLog, Error, "Invalid console log filter");
  return valid;
}

void DarodEndpointLogs::close() {
  std::unique_lock guard(lock_);
  // Destroyed after unlocking: each waits for a record that is being written, which may need the lock.
  const auto ending = std::tuple(std::move(console_), std::move(file_), std::move(listener_), std::move(counter_));
  guard.unlock();
}

// Appends to the given lists and resets no count, so each call reports totals since construction.
void DarodEndpointLogs::fillStats(DarodEndpointStats& stats) const {
  const std::lock_guard guard(lock_);
  for (const auto& [place, count] : errors_) stats.logErrorDataStats.push_back({place, count});
  for (const auto& [place, count] : warnings_) stats.logWarningDataStats.push_back({place, count});
}

void DarodEndpointLogs::count(const ZarLogRecord& record) {
  const auto place = placeOf(record);
  const std::lock_guard guard(lock_);
  // Whatever isn't a warning counts as an error; the consumer's filter decides what arrives here.
  // A new place starts at 0.
  ++(record.level == ZarLogLevel::Warning ? warnings_ : errors_)[place];
}
