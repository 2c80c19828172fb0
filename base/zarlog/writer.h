// Consumers that write each record as one line:
//
//   ZarLogConsumerConstruct("warning", ZarLogFileWriter(path, ZarLogFolder::Chosen));
#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "base/zarlog/log.h"

using ZarLogWriter = std::function<void(const ZarLogRecord&)>;

enum class ZarLogFolder {
  Chosen,
  /// Anybody can put something under the file's name, so a link, another owner's file or what is no file is refused.
  Shared,
};

/// Appends to the file; a new one is for this user alone. Empty when it can't be opened.
ZarLogWriter ZarLogFileWriter(const std::string& path, ZarLogFolder folder);

/// The descriptor of the log file that was opened last, if it is still open; else -1. For signal handlers.
int ZarLogFileDescriptor() noexcept;

/// To the standard error.
ZarLogWriter ZarLogConsoleWriter();

/// "2024-05-17 09:30:00.000", in UTC.
std::string ZarLogFormatTime(std::chrono::system_clock::time_point time);
