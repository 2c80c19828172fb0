// The one place through which every component writes its log.
#pragma once

#include <atomic>

namespace ovra5::core::conference {

/// The nine steps of the scale, most severe first.
namespace logLevel {
inline constexpr int Fatal = 0, Error = 1, Warn = 2, Info = 3, Debug = 4, Sent = 5, Received = 6, Enter = 7, Leave = 8;
}

/// Two channels with a threshold each; one log file per set-up. Callable from any thread at any time, also before
/// `setup` and after `shutdown`, when lines are dropped.
class ConferenceLogger {
 public:
  static constexpr int kEngine = 0, kStack = 1;

  static void log(int channel, int level, const char* category, const char* file, int line, const char* function,
                  const char* message);
  static void logPrintf(int channel, int level, const char* category, const char* file, int line, const char* function,
                        const char* format, ...) __attribute__((format(printf, 7, 8)));

  /// Whether a line of this level would be written; costs one relaxed load, so that dropped lines are never formatted.
  static bool passes(int channel, int level) noexcept {
    return static_cast<unsigned>(level) <= 8u && level <= thresholds_[channel].load(std::memory_order_relaxed);
  }

  static void setThreshold(int channel, int threshold);
  static bool setup(const char* folder, const char* baseName, unsigned keepCount, unsigned maxFileSize,
                    unsigned maxRotatedFiles);
  static void shutdown();

 private:
  static std::atomic<int> thresholds_[2];
};

}  // namespace ovra5::core::conference

/// KT_LOG(logLevel::Error, "Error Code : %d", code): one line on the engine's channel.
#define KT_LOG(level, ...)                                                                                       \
  do {                                                                                                           \
    using namespace ::ovra5::core::conference;                                                                   \
    if (ConferenceLogger::passes(ConferenceLogger::kEngine, level))                                              \
      ConferenceLogger::logPrintf(ConferenceLogger::kEngine, level, "AppGui", __FILE__, __LINE__, __func__, __VA_ARGS__); \
  } while (false)
