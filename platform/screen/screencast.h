// What a person shares from a Wayland desktop. Only this module includes it.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "platform/screen/screen.h"

/// One thing that the person is asked to choose, and its pictures. From any thread.
class ZarScreenCast {
 public:
  /// `onChange` tells, from another thread, that `size` or `hasEnded` may have changed.
  ZarScreenCast(bool isWindow, std::function<void()> onChange) : isWindow_(isWindow), onChange_(std::move(onChange)) {}

  /// Asks the person, without waiting for the answer; until there is one, no picture comes. Captures that run together
  /// or follow each other closely share one question.
  ZarStarted<> start(const std::string& threadName, std::chrono::nanoseconds interval, ZarScreen::FrameCallback onFrame,
                     ZarFailureCallback onFailure);

  /// Of the latest picture.
  std::optional<ZarVideoSize> size() const;
  /// The person has refused, or the desktop has ended it. Nothing can be started any more.
  bool hasEnded() const;

 private:
  struct Session;
  std::shared_ptr<Session> session() const;

  const bool isWindow_;
  const std::function<void()> onChange_;
  mutable std::mutex lock_;
  std::shared_ptr<Session> session_;
  std::unique_ptr<ZarActivity> thread_;
};
