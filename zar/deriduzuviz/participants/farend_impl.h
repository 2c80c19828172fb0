#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/zartask/callbackgate.h"
#include "zar/deriduzuviz/participants/farend.h"

/// What the log says of one kind.
struct DarodFarEndKind {
  const char *type, *added, *removed, *paused, *resumed;
};

struct DarodFarEnd {
  DarodFarEnd(const DarodFarEndKind& kind, std::string id, std::weak_ptr<DarodRoomOrCall> owner);
  ~DarodFarEnd();

  const DarodFarEndKind& kind;
  const std::string id;
  const std::weak_ptr<DarodRoomOrCall> owner;

  /// Entered for each share and each frame, with no lock held: both may call back with an encoder configuration.
  ZarCallbackGate enabled;

  mutable std::mutex lock;
  std::atomic<bool> paused = false;  ///< written under the lock; frames read it without
  bool clientCanResume = true;
  std::function<void()> pauseListener;
};

/// The local source of one stream, and whether the far end has been offered it.
class DarodOfferedSource {
 public:
  DarodOfferedSource(std::shared_ptr<DarodFarEnd> farEnd, std::shared_ptr<ZarLocalSource> source)
      : farEnd_(std::move(farEnd)), source_(std::move(source)) {}
  DarodOfferedSource(const DarodOfferedSource&) = delete;
  DarodOfferedSource& operator=(const DarodOfferedSource&) = delete;
  ~DarodOfferedSource() { unshare(); }

  /// Whether it is shared afterwards.
  bool share();
  void unshare();
  void send(const ZarMediaFrame& frame);

  DarodFarEnd& farEnd() const { return *farEnd_; }
  ZarLocalSource& source() const { return *source_; }
  /// For the log. A window's title is private, so a share has none.
  std::string logName() const;
  /// Empty until a codec has been chosen.
  std::string codecName() const;

 private:
  const std::shared_ptr<DarodFarEnd> farEnd_;
  const std::shared_ptr<ZarLocalSource> source_;
  std::mutex lock_;
  bool wanted_ = false, shared_ = false;
};
