#include "platform/camera/v4l2.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <system_error>

#include "platform/camera/v4l2node.h"

using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

// Nothing tells when another program gives a camera back.
constexpr auto kLookAgainAfter = 1s;

constexpr std::uint32_t kCamera = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
// Codecs capture only what they are fed. The image processor of a laptop has dozens of nodes, none of which gives a
// picture until somebody has wired it to the sensor through the media controller.
constexpr std::uint32_t kNoCamera = V4L2_CAP_VIDEO_M2M | V4L2_CAP_IO_MC;

template <std::size_t size>
std::string textOf(const std::uint8_t (&field)[size]) {
  const auto* const text = reinterpret_cast<const char*>(field);
  return {text, strnlen(text, size)};
}

class Camera final : public ZarVideoCapturer {
 public:
  Camera(fs::path path, const ZarV4l2Node& node, std::string id, std::string name, std::weak_ptr<ZarWaiter> watcher)
      : path_(std::move(path)),
        id_(std::move(id)),
        name_(std::move(name)),
        capabilities_(ZarV4l2ListCapabilities(node)),
        motors_(ZarV4l2FindMotors(path_, node)),
        position_(ZarV4l2FindPosition(node)),
        rotation_(ZarV4l2FindRotation(node)),
        watcher_(std::move(watcher)) {}

  std::string id() const override { return id_; }
  std::string name() const override { return name_; }
  std::vector<ZarVideoCapturerCapability> capabilities() const override { return capabilities_; }
  std::shared_ptr<ZarCameraMotors> motors() const override { return motors_; }
  ZarCameraPosition position() const override { return position_; }
  unsigned rotation() const override { return rotation_; }

  ZarVideoCapture start(const ZarVideoCaptureFormat& wanted, FrameCallback onFrame,
                        ZarFailureCallback onFailure) override {
    const auto format = ZarVideoCaptureFormatChoose(capabilities_, wanted);
    if (!format) return {{.error = "the camera doesn't offer this size"}};
    try {
      auto capture = ZarV4l2Capture(path_, *format, std::move(onFrame), std::move(onFailure));
      setTaken(false);
      return capture;
    } catch (const std::system_error& failure) {
      if (failure.code() == std::errc::device_or_resource_busy) setTaken(true);
      return {{.error = failure.what()}};
    }
  }

  /// `InUse` or `Available`, if that has changed since the last call. For the watcher.
  std::optional<ZarDeviceEvent> checkUse() {
    if (isReportedTaken && isTaken_) {
      // Requesting no buffers has no effect, but fails with EBUSY while another program has some.
      v4l2_requestbuffers none{};
      none.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
      none.memory = V4L2_MEMORY_MMAP;
      if (ZarV4l2Node(path_).call(VIDIOC_REQBUFS, &none) != EBUSY) isTaken_ = false;
    }
    const bool isTaken = isTaken_;
    if (std::exchange(isReportedTaken, isTaken) == isTaken) return std::nullopt;
    return isTaken ? ZarDeviceEvent::InUse : ZarDeviceEvent::Available;
  }

  bool isReportedTaken = false;

 private:
  void setTaken(bool isTaken) {
    if (isTaken_.exchange(isTaken) == isTaken) return;
    if (const auto watcher = watcher_.lock()) watcher->wake();
  }

  const fs::path path_;
  const std::string id_, name_;
  const std::vector<ZarVideoCapturerCapability> capabilities_;
  const std::shared_ptr<ZarCameraMotors> motors_;
  const ZarCameraPosition position_;
  const unsigned rotation_;
  const std::weak_ptr<ZarWaiter> watcher_;
  std::atomic<bool> isTaken_ = false;
};

class Watcher {
 public:
  Watcher(fs::path folder, std::shared_ptr<ZarVideoCapturerManager::List> list)
      : folder_(std::move(folder)), list_(std::move(list)), changes_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {
    // A new node belongs to the administrator at first; that it becomes ours shows as a change of its attributes.
    isTold_ = inotify_add_watch(changes_, folder_.c_str(), IN_CREATE | IN_DELETE | IN_MOVE | IN_ATTRIB) >= 0;
  }
  Watcher(const Watcher&) = delete;
  Watcher& operator=(const Watcher&) = delete;
  ~Watcher() {
    if (changes_ >= 0) close(changes_);
  }

  void run() {
    for (bool goesOn = true; goesOn;) {
      if (isTold_) forgetDeleted();
      scan();
      list_->finishListing();
      bool mustLookAgain = !isTold_ || lacksSource_;
      for (const auto& [path, camera] : nodes_) {
        if (!camera) continue;
        if (const auto event = camera->checkUse()) list_->report(*event, camera);
        mustLookAgain |= camera->isReportedTaken;
      }
      goesOn = waiter->wait(mustLookAgain ? std::chrono::steady_clock::now() + kLookAgainAfter : ZarWaiter::Time::max(),
                            changes_);
    }
    list_->replace({});
  }

  const std::shared_ptr<ZarWaiter> waiter = std::make_shared<ZarWaiter>();

 private:
  void forget(const fs::path& path) {
    if (const auto node = nodes_.extract(path)) list_->remove(node.mapped());
  }

  /// Comes before each scan, which may find another camera under a deleted node's name.
  void forgetDeleted() {
    alignas(inotify_event) char events[4096];
    for (ssize_t size; (size = read(changes_, events, sizeof events)) > 0;) {
      for (const char* at = events; at < events + size;) {
        const auto* const event = reinterpret_cast<const inotify_event*>(at);
        if (event->len > 0 && event->mask & (IN_DELETE | IN_MOVE)) forget(folder_ / event->name);
        at += sizeof(inotify_event) + event->len;
      }
    }
  }

  void scan() {
    std::vector<fs::path> paths;
    std::error_code error;
    for (fs::directory_iterator entry(folder_, error); !error && entry != fs::directory_iterator();
         entry.increment(error))
      if (entry->path().filename().string().starts_with("video")) paths.push_back(entry->path());
    std::ranges::sort(paths, {}, [](const fs::path& path) { return std::pair(path.native().size(), path); });

    for (const auto& [path, node] : decltype(nodes_)(nodes_))
      if (std::ranges::find(paths, path) == paths.end()) forget(path);
    lacksSource_ = false;
    for (const fs::path& path : paths)
      if (!nodes_.contains(path)) examine(path);
  }

  /// A node that doesn't answer is not noted, so it is tried again at the next change.
  void examine(const fs::path& path) {
    const ZarV4l2Node node(path);
    v4l2_capability device{};
    if (node.call(VIDIOC_QUERYCAP, &device) != 0) return;
    // A USB camera has a second node for its metadata; only `device_caps` tells the two apart.
    const std::uint32_t can = device.capabilities & V4L2_CAP_DEVICE_CAPS ? device.device_caps : device.capabilities;
    std::shared_ptr<Camera> camera;
    if ((can & (kCamera | kNoCamera)) == kCamera) {
      std::string id = textOf(device.bus_info) + "/" + textOf(device.card);
      while (list_->find([&](const ZarVideoCapturer& other) { return other.id() == id; })) id += '+';
      camera = std::make_shared<Camera>(path, node, id, textOf(device.card), waiter);
      if (camera->capabilities().empty()) camera = nullptr;
    }
    // Without a change in its folder, a virtual camera becomes one as soon as a program sends pictures to it.
    if (!camera && (can & (V4L2_CAP_VIDEO_OUTPUT | kNoCamera)) == V4L2_CAP_VIDEO_OUTPUT) {
      lacksSource_ = true;
      return;
    }
    nodes_[path] = camera;
    if (camera) list_->add(camera);
  }

  const fs::path folder_;
  const std::shared_ptr<ZarVideoCapturerManager::List> list_;
  const int changes_;
  bool isTold_, lacksSource_ = false;
  std::map<fs::path, std::shared_ptr<Camera>> nodes_;  // null for a node that is no camera
};

}  // namespace

std::unique_ptr<ZarActivity> ZarV4l2WatchCameras(const fs::path& folder,
                                                 std::shared_ptr<ZarVideoCapturerManager::List> list) {
  const auto watcher = std::make_shared<Watcher>(folder, std::move(list));
  return ZarStartThread(
      "CameraWatcher", [watcher](ZarWaiter&) { watcher->run(); }, {}, watcher->waiter);
}
