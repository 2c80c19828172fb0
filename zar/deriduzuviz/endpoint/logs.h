// Where the stack's log goes while an endpoint lives: terminal, file, the application, and the counts of its
// statistics.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/zarlog/log.h"
#include "zar/deriduzuviz/statistics/statistics.h"

class DarodEndpointLogs {
 public:
  DarodEndpointLogs();

  bool enableConsole(const std::string& filter);
  bool enableFile(const std::string& fileName, const std::string& filter);
  /// The filter becomes the terminal's too. An empty listener, like an invalid filter, ends the one before.
  bool setListener(std::function<void(const ZarLogRecord&)> onLog, const std::string& filter);
  void close();

  void fillStats(DarodEndpointStats& stats) const;

 private:
  void count(const ZarLogRecord& record);

  mutable std::mutex lock_;
  std::map<std::string, std::uint32_t> errors_, warnings_;
  std::shared_ptr<ZarLogConsumer> console_, file_, listener_, counter_;
};
