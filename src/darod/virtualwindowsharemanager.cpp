#include "src/darod/virtualwindowsharemanager.h"

#include "src/darod/virtualsourceframestream.h"

namespace ovra5::core::conference {

void DarodVirtualWindowShareManager::onRemoved(DarodRun& run, const std::shared_ptr<DarodVirtualVideoSource>& source) {
  DarodLocalDeviceManager::onRemoved(run, source);
  endFeed(run, VirtualWindowShareKind::getDeviceId(*source));
}

void DarodVirtualWindowShareManager::onStateUpdated(DarodRun& run,
                                                    const std::shared_ptr<DarodVirtualVideoSource>& source,
                                                    DarodDeviceState state) {
  const std::string id = VirtualWindowShareKind::getDeviceId(*source);
  if (state == DarodDeviceState::Stopped) endFeed(run, id);
  if (state != DarodDeviceState::Started) return;
  const auto handle = find(id);
  auto feed = handle ? std::make_shared<DarodVirtualVideoSourceFrameStream>(handle, clock_) : nullptr;
  {
    const std::lock_guard lock(feedMutex_);
    feed_.swap(feed);
    feedId_ = id;
  }
  if (handle) onSelected(run, handle);
}

void DarodVirtualWindowShareManager::endFeed(DarodRun& run, const std::string& id) {
  std::shared_ptr<DarodVirtualVideoSourceFrameStream> ending;
  {
    const std::lock_guard lock(feedMutex_);
    if (feedId_ == id) feed_.swap(ending);
  }
  const bool wasFed = ending != nullptr;
  ending.reset();  // nothing more is sent once the application has been told
  if (wasFed) onSelected(run, nullptr);
}

bool DarodVirtualWindowShareManager::putImage(DarodRun& run, const std::string& id, const void* bgra,
                                              std::uint32_t size, std::uint32_t width, std::uint32_t height) {
  std::shared_ptr<DarodVirtualVideoSourceFrameStream> feed;
  {
    const std::lock_guard lock(feedMutex_);
    if (feedId_ == id) feed = feed_;
  }
  return feed && feed->putImage(run, bgra, size, width, height);
}

void DarodVirtualWindowShareManager::stop(VirezIzidizira& connector) {
  std::shared_ptr<DarodVirtualVideoSourceFrameStream> ending;
  {
    const std::lock_guard lock(feedMutex_);
    feed_.swap(ending);
  }
  DarodLocalDeviceManager::stop(connector);
}

}  // namespace ovra5::core::conference
