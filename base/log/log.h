// The one place through which every component writes its log.
#pragma once

#include <atomic>

namespace ovra5::core::conference {

/// The nine steps of the scale, most severe first. Lines down to Debug are in the file when the call returns; the
/// traffic and trace levels below it wait in the file's buffer.
namespace logLevel {
inline constexpr int Fatal = 0, Error = 1, Warn = 2, Info = 3, Debug = 4, Sent = 5, Received = 6, Enter = 7, Leave = 8;
}

/// Two channels with a threshold each; one log file per set-up, split by size into rotated files. Callable from any
/// thread at any time, also before `setup` and after `shutdown`, when lines are dropped. Nothing here throws.
class ConferenceLogger {
 public:
  static constexpr int kEngine = 0, kStack = 1;

  /// `function` may be a plain name or what the compiler calls __PRETTY_FUNCTION__, of which the line shows the
  /// qualified name alone.
  static void log(int channel, int level, const char* category, const char* file, int line, const char* function,
                  const char* message) noexcept;
  static void logPrintf(int channel, int level, const char* category, const char* file, int line, const char* function,
                        const char* format, ...) noexcept __attribute__((format(printf, 7, 8)));

  /// Whether a line of this level would be written; costs one relaxed load, so that dropped lines are never formatted.
  static bool passes(int channel, int level) noexcept {
    return static_cast<unsigned>(level) <= 8u && level <= thresholds_[channel].load(std::memory_order_relaxed);
  }

  static void setThreshold(int channel, int threshold) noexcept;

  /// Opens "<baseName>YYYYMMDD_HHMMSS.log" in `folder`, which must exist, and deletes the oldest such files so that
  /// `keepCount` remain with the new one (0 counts as 1), and those of applications that still run. A `maxFileSize` of
  /// 0 is no limit. Only this user can read them. False when a log is open already (it stays) or when the file cannot
  /// be created; the reason then stands on the standard error stream.
  static bool setup(const char* folder, const char* baseName, unsigned keepCount, unsigned maxFileSize,
                    unsigned maxRotatedFiles) noexcept;
  static void shutdown() noexcept;

 private:
  static std::atomic<int> thresholds_[2];
};

}  // namespace ovra5::core::conference

/// KT_LOG(logLevel::Error, "Error Code : %d", code): one line on the engine's channel.
#define KT_LOG(level, ...)                                                                                             \
  do {                                                                                                                 \
    namespace logLevel = ::ovra5::core::conference::logLevel;                                                          \
    using KtLogger_ = ::ovra5::core::conference::ConferenceLogger;                                                     \
    if (KtLogger_::passes(KtLogger_::kEngine, level))                                                                  \
      KtLogger_::logPrintf(KtLogger_::kEngine, level, "AppGui", __FILE__, __LINE__, __PRETTY_FUNCTION__, __VA_ARGS__); \
  } while (false)
