// How the client calls its owner.
#pragma once

#include <exception>
#include <functional>
#include <utility>

#include "zar/client/log.h"

/// Nothing happens for an empty callback. What it throws is logged.
template <class... Parameters, class... Arguments>
void ZarClientReport(const char* name, const std::function<void(Parameters...)>& callback, Arguments&&... arguments) {
  if (!callback) return;
  ZAR_LOG(ZarClientLog, Debug, "Enter %s callback", name);
  try {
    callback(std::forward<Arguments>(arguments)...);
  } catch (const std::exception& error) {
    ZAR_LOG(ZarClientLog, Error, "%s callback failed: %s", name, error.what());
  }
  ZAR_LOG(ZarClientLog, Debug, "Leave %s callback", name);
}

/// The same for a question. The answer is false without a callback, and when it throws.
template <class... Parameters, class... Arguments>
bool ZarClientAsk(const char* name, const std::function<bool(Parameters...)>& callback, Arguments&&... arguments) {
  bool answer = false;
  if (callback)
    ZarClientReport(name, std::function<void()>([&] { answer = callback(std::forward<Arguments>(arguments)...); }));
  return answer;
}
