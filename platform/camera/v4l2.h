// The cameras that the kernel offers through Video for Linux.
#pragma once

#include <filesystem>
#include <memory>

#include "platform/camera/videocapturer.h"

/// A watcher for the manager, of the nodes named "video…" in `folder`. Those that can't be opened, or that capture
/// nothing that we can read, are left out. A camera is reported as in use when a start finds it taken, and as available
/// when it has been given back.
std::unique_ptr<ZarActivity> ZarV4l2WatchCameras(const std::filesystem::path& folder,
                                                 std::shared_ptr<ZarVideoCapturerManager::List> list);
