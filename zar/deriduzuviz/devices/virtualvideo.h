// Sources whose pictures the application makes. zar/deriduzuviz/virtualvideosource.h and videosource.h have their other
// operations. They report no state to the host; their listener hears when pictures are wanted, and how often.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "zar/deriduzuviz/devices/shares.h"
#include "zar/deriduzuviz/devices/videosource.h"

template <class Source>
struct DarodVirtualSourceListener {
  std::function<void(const std::shared_ptr<Source>&, std::chrono::nanoseconds frameInterval)> onStart{};
  std::function<void(const std::shared_ptr<Source>&, std::chrono::nanoseconds frameInterval)> onReconfigure{};
  std::function<void(const std::shared_ptr<Source>&)> onStop{};
};

std::shared_ptr<DarodVirtualVideoSource> DarodVirtualVideoSourceConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                                          DarodVirtualVideoSourceType type,
                                                                          const std::string& id,
                                                                          const std::string& name);
/// It has let go of the pixels over which a frame was made.
using DarodBufferReleasedListener =
    std::function<void(const std::shared_ptr<DarodVirtualVideoSource>&, const std::uint8_t* buffer, std::size_t size)>;
/// Both are called on the host's worker.
bool DarodVirtualVideoSourceRegisterEventListener(DarodVirtualVideoSource& source,
                                                  DarodVirtualSourceListener<DarodVirtualVideoSource> listener,
                                                  DarodBufferReleasedListener onBufferReleased = {});

// A virtual window share is simpler: it has neither host nor preview.
std::string DarodVirtualWindowShareGetId(const DarodVirtualWindowShare& share);
std::string DarodVirtualWindowShareGetName(const DarodVirtualWindowShare& share);

// ---- Called by tests alone ----

/// What its tile in a view says; "Preview" at first.
void DarodVirtualVideoSourceSetPreviewLabel(DarodVirtualVideoSource& source, const std::string& label);
/// Whether it is in a remote renderer.
bool DarodVirtualVideoSourceIsSelected(const DarodVirtualVideoSource& source);
/// The scale factor is always 1. Here and in its bounds, an "interval" below 120 ns is a frame rate.
bool DarodVirtualVideoSourceSetDiscreteConstraints_(DarodVirtualVideoSource& source, const DarodDiscreteFrames& frames);

/// Its listener is called from within the operation that causes the event.
std::shared_ptr<DarodVirtualWindowShare> DarodVirtualWindowShareConstruct(
    const std::string& id, const std::string& name, DarodVirtualSourceListener<DarodVirtualWindowShare> listener);
bool DarodVirtualWindowShareSetDiscreteConstraints(DarodVirtualWindowShare& share, const DarodDiscreteFrames& frames);
void DarodVirtualWindowShareOnFrame(DarodVirtualWindowShare& share, const DarodVideoFrame& frame);
