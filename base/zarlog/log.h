// The conferencing stack's log: categories write records, consumers receive those that their filter lets through.
//
//   inline constinit ZarLogCategory ZarSignalingLog{"ZarSignaling", "Signaling"};   // once, in a module's header
//   ZAR_LOG(ZarSignalingLog, Warning, "Request %u took %s", id, text.c_str());
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

/// From the most to the least severe; the numbers are those of the engine's log.
enum class ZarLogLevel : int { Fatal, Error, Warning, Info, Debug, Sent, Received, Enter, Leave };

class ZarLogCategory {
 public:
  constexpr ZarLogCategory(const char* name, const char* description) : name(name), description(description) {}
  ZarLogCategory(const ZarLogCategory&) = delete;
  ZarLogCategory& operator=(const ZarLogCategory&) = delete;

  /// Whether any consumer wants records of this level. Costs one relaxed load, so that unwanted texts are never built.
  bool passes(ZarLogLevel level) noexcept {
    const int threshold = threshold_.load(std::memory_order_relaxed);
    return static_cast<int>(level) <= (threshold == kUnregistered ? registerNow() : threshold);
  }

  const char* const name;
  const char* const description;

 private:
  friend struct ZarLogRegistry;
  static constexpr int kUnregistered = -2;
  int registerNow() noexcept;

  std::atomic<int> threshold_{kUnregistered};
};

struct ZarLogRecord {
  ZarLogLevel level;
  const ZarLogCategory& category;
  const char* file;
  int line;
  const char* function;
  const std::string& message;
};

void ZarLogWrite(ZarLogCategory& category, ZarLogLevel level, const char* file, int line, const char* function,
                 const char* format, ...) noexcept __attribute__((format(printf, 6, 7)));

#define ZAR_LOG(category, level, ...)                                                       \
  do {                                                                                      \
    if ((category).passes(ZarLogLevel::level))                                              \
      ZarLogWrite(category, ZarLogLevel::level, __FILE__, __LINE__, __func__, __VA_ARGS__); \
  } while (false)

/// Receives records, on the thread that writes them, until its last reference is dropped; that waits for a call that
/// is running on another thread. What a consumer itself logs is dropped.
struct ZarLogConsumer;

/// A filter is a list of levels, each for every category or for the one named after an "@": "warning" or
/// "info debug@ZarSignaling". The last entry that fits a category holds; an empty filter lets errors through, and
/// "none" nothing. Null when the filter names an unknown level.
std::shared_ptr<ZarLogConsumer> ZarLogConsumerConstruct(const std::string& filter,
                                                        std::function<void(const ZarLogRecord&)> consume);

/// False, with the old filter still in place, when the new one names an unknown level.
bool ZarLogConsumerSetFilter(ZarLogConsumer& consumer, const std::string& filter);
