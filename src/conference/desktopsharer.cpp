#include "src/conference/desktopsharer.h"

#include <algorithm>
#include <exception>
#include <functional>
#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "src/conference/conferenceclient.h"

namespace ovra5 {

/// Calls its handlers without holding its lock, so they may use it.
class RemotePointer final : public IRemotePointer {
 public:
  ~RemotePointer() override {
    try {
      if (disposed_) disposed_();
    } catch (const std::exception& e) {  // out of a destructor it would end the process
      KT_LOG(logLevel::Error, "A pointer's dispose handler failed: %s", e.what());
    } catch (...) {
      KT_LOG(logLevel::Error, "A pointer's dispose handler failed");
    }
  }

  void setPositionHandler(std::function<void(KtPoint_tag)> handler) override { set(moved_, std::move(handler)); }
  void setVisibleHandler(std::function<void(bool)> handler) override { set(shown_, std::move(handler)); }
  void setDisposeHandler(std::function<void()> handler) override { set(disposed_, std::move(handler)); }

  void move(KtPoint_tag position) {
    std::unique_lock lock(mutex_);
    const auto moved = moved_;
    const auto shown = std::exchange(isVisible_, true) ? nullptr : shown_;
    lock.unlock();
    if (shown) shown(true);
    if (moved) moved(position);
  }

 private:
  template <class Handler>
  void set(Handler& member, Handler handler) {
    const std::lock_guard lock(mutex_);
    member.swap(handler);
  }

  std::mutex mutex_;
  std::function<void(KtPoint_tag)> moved_;
  std::function<void(bool)> shown_;
  std::function<void()> disposed_;
  bool isVisible_ = false;  // from its first position on
};

DesktopSharer::DesktopSharer(std::string sharingURI, boost::shared_ptr<const LocalDesktopInfo> desktop)
    : sharingURI_(std::move(sharingURI)), desktop_(std::move(desktop)) {}

DesktopSharer::~DesktopSharer() = default;

void DesktopSharer::startDesktopShare(ConferenceClient& client) {
  const int result = client.startDesktopSharing(sharingURI_, desktop_->width, desktop_->height, desktop_->pointable);
  if (result != signalling::Done) KT_LOG(logLevel::Error, "startDesktopSharing Failed. error : %d\n", result);
}

void DesktopSharer::stopDesktopShare(ConferenceClient& client) {
  std::unique_lock lock(mutex_);
  auto released = std::exchange(pointers_, {});
  lock.unlock();
  released.clear();
  const int result = client.stopDesktopSharing(sharingURI_);
  if (result != signalling::Done) KT_LOG(logLevel::Error, "stopDesktopSharing Failed. error : %d\n", result);
}

boost::shared_ptr<IRemotePointer> DesktopSharer::addRemotePointer(const std::string& participantId) {
  if (!desktop_->pointable) return nullptr;
  const std::lock_guard lock(mutex_);
  const auto [place, isNew] = pointers_.try_emplace(participantId);
  if (!isNew) return nullptr;
  place->second = boost::make_shared<RemotePointer>();
  return place->second;
}

void DesktopSharer::removeRemotePointer(const std::string& participantId) {
  std::unique_lock lock(mutex_);
  const auto removed = pointers_.extract(participantId);
  lock.unlock();  // the last reference may go here, which calls the dispose handler
}

void DesktopSharer::moveRemotePointer(const std::string& participantId, const KtSize_tag& size,
                                      const KtPoint_tag& position) {
  if (size.width <= 0 || size.height <= 0) return;
  std::unique_lock lock(mutex_);
  const auto found = pointers_.find(participantId);
  if (found == pointers_.end()) return;
  const auto pointer = found->second;
  lock.unlock();
  const auto onScreen = [](double origin, double extent, double of, double at) {
    constexpr double kFarthest = 1 << 30;  // keeps the values of a broken peer within 32 bits
    return static_cast<std::int32_t>(std::clamp(origin + extent / of * at, -kFarthest, kFarthest));
  };
  pointer->move({onScreen(desktop_->x, desktop_->width, size.width, position.x),
                 onScreen(desktop_->y, desktop_->height, size.height, position.y)});
}

}  // namespace ovra5
