// Window shares whose pictures the application supplies.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "base/timer/clock.h"
#include "src/darod/localdevicemanager.h"

namespace ovra5::core::conference {

class DarodVirtualVideoSourceFrameStream;

/// A share counts as selected while the stack wants its pictures; only then can it be fed.
class DarodVirtualWindowShareManager : public DarodLocalDeviceManager<VirtualWindowShareKind> {
 public:
  explicit DarodVirtualWindowShareManager(std::shared_ptr<Clock> clock) : clock_(std::move(clock)) {}

  void onRemoved(DarodRun& run, const std::shared_ptr<DarodVirtualVideoSource>& source);
  void onStateUpdated(DarodRun& run, const std::shared_ptr<DarodVirtualVideoSource>& source, DarodDeviceState state);

  /// Copies the picture and sends it three times a second until another one comes. False unless `id` is the share that
  /// is fed and `size` bytes hold the whole picture.
  bool putImage(DarodRun& run, const std::string& id, const void* bgra, std::uint32_t size, std::uint32_t width,
                std::uint32_t height);

  void stop(VirezIzidizira& connector);

 private:
  void endFeed(DarodRun& run, const std::string& id);

  const std::shared_ptr<Clock> clock_;
  std::mutex feedMutex_;
  std::string feedId_;
  std::shared_ptr<DarodVirtualVideoSourceFrameStream> feed_;
};

}  // namespace ovra5::core::conference
