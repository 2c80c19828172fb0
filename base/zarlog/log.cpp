#include "base/zarlog/log.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/log/printf.h"
#include "base/zartask/callbackgate.h"

namespace {

constexpr int kNothing = -1;

struct Rule {
  int threshold;
  std::string category;  // empty: every category
};

std::optional<std::vector<Rule>> parseFilter(std::string_view filter) {
  static constexpr std::array<std::string_view, 9> levels{"fatal", "error",    "warning", "info", "debug",
                                                          "sent",  "received", "enter",   "leave"};
  std::vector<Rule> rules{{static_cast<int>(ZarLogLevel::Error), {}}};
  while (!filter.empty()) {
    const auto end = std::min(filter.find_first_of(" ,"), filter.size());
    const auto word = filter.substr(0, end);
    filter.remove_prefix(std::min(end + 1, filter.size()));
    if (word.empty()) continue;
    const auto at = std::min(word.find('@'), word.size());
    const auto name = word.substr(0, at);
    const auto level = std::find(levels.begin(), levels.end(), name);
    if (level == levels.end() && name != "none") return std::nullopt;
    const int threshold = level == levels.end() ? kNothing : static_cast<int>(level - levels.begin());
    rules.push_back({threshold, std::string(word.substr(std::min(at + 1, word.size())))});
  }
  return rules;
}

int thresholdOf(const std::vector<Rule>& rules, std::string_view category) {
  const auto rule = std::find_if(rules.rbegin(), rules.rend(),
                                 [&](const Rule& rule) { return rule.category.empty() || rule.category == category; });
  return rule->threshold;
}

// A consumer that logs would call itself without end.
thread_local bool consuming = false;

}  // namespace

struct ZarLogConsumer {
  ZarLogConsumer(std::vector<Rule> rules, std::function<void(const ZarLogRecord&)> consume)
      : rules(std::move(rules)), consume(std::move(consume)) {}

  std::vector<Rule> rules;  // guarded by the registry's lock
  const std::function<void(const ZarLogRecord&)> consume;
  ZarCallbackGate gate;
};

struct ZarLogRegistry {
  // Never destroyed, so that whatever ends last can still log.
  static ZarLogRegistry& instance() {
    static auto* const registry = new ZarLogRegistry;
    return *registry;
  }

  void updateThreshold(ZarLogCategory& category) {
    int threshold = kNothing;
    for (const auto& consumer : consumers) threshold = std::max(threshold, thresholdOf(consumer->rules, category.name));
    category.threshold_.store(threshold, std::memory_order_relaxed);
  }

  void updateThresholds() {
    for (auto* category : categories) updateThreshold(*category);
  }

  std::mutex lock;
  std::vector<ZarLogCategory*> categories;
  std::vector<std::shared_ptr<ZarLogConsumer>> consumers;
};

int ZarLogCategory::registerNow() noexcept {
  auto& registry = ZarLogRegistry::instance();
  const std::lock_guard guard(registry.lock);
  if (threshold_.load(std::memory_order_relaxed) == kUnregistered) {
    registry.categories.push_back(this);
    registry.updateThreshold(*this);
  }
  return threshold_.load(std::memory_order_relaxed);
}

void ZarLogWrite(ZarLogCategory& category, ZarLogLevel level, const char* file, int line, const char* function,
                 const char* format, ...) noexcept {
  if (consuming) return;
  std::va_list arguments;
  va_start(arguments, format);
  const std::string message = ovra5::printToString(format, arguments);
  va_end(arguments);

  std::vector<std::shared_ptr<ZarLogConsumer>> interested;
  {
    auto& registry = ZarLogRegistry::instance();
    const std::lock_guard guard(registry.lock);
    for (const auto& consumer : registry.consumers)
      if (static_cast<int>(level) <= thresholdOf(consumer->rules, category.name)) interested.push_back(consumer);
  }
  consuming = true;
  for (const auto& consumer : interested) {
    const auto pass = consumer->gate.enter();
    try {
      if (pass) consumer->consume({level, category, file, line, function, message});
    } catch (...) {
      // The caller can't help a consumer's failure, and it can't be logged here.
    }
  }
  consuming = false;
}

std::shared_ptr<ZarLogConsumer> ZarLogConsumerConstruct(const std::string& filter,
                                                        std::function<void(const ZarLogRecord&)> consume) {
  auto rules = parseFilter(filter);
  if (!rules) return nullptr;
  auto consumer = std::make_shared<ZarLogConsumer>(std::move(*rules), std::move(consume));
  auto& registry = ZarLogRegistry::instance();
  const std::lock_guard guard(registry.lock);
  registry.consumers.push_back(consumer);
  registry.updateThresholds();
  // The registry owns the consumer. When the last copy of this pointer goes, the consumer is unregistered.
  return {consumer.get(), [consumer](ZarLogConsumer*) {
            auto& registry = ZarLogRegistry::instance();
            {
              const std::lock_guard guard(registry.lock);
              std::erase(registry.consumers, consumer);
              registry.updateThresholds();
            }
            consumer->gate.close();
          }};
}

bool ZarLogConsumerSetFilter(ZarLogConsumer& consumer, const std::string& filter) {
  auto rules = parseFilter(filter);
  if (!rules) return false;
  auto& registry = ZarLogRegistry::instance();
  const std::lock_guard guard(registry.lock);
  consumer.rules = std::move(*rules);
  registry.updateThresholds();
  return true;
}
