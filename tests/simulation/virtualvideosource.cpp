// Pictures that the engine supplies.
#include "zar/deriduzuviz/virtualvideosource.h"

#include <cstring>

#include "tests/simulation/state.h"
#include "tests/simulation/videoframe.h"

using simulation::accept;
using simulation::world;
using Lock = std::lock_guard<std::mutex>;

namespace {

constexpr std::size_t kMostSources = 10;

}  // namespace

/// Its pictures are wanted while it is selected in a meeting. Like the stack, this looks only later: a source that is
/// unselected by then isn't started, and nothing is reported.
void VirezIzidizira::updateVirtualSource() {
  later([](VirezIzidizira& self) {
    std::unique_lock lock(world().mutex);
    simulation::waitWhileHeld(simulation::Conference::kStartingPictures);
    const auto wanted = self.state == ConnectorState::Connected ? self.selectedVirtual : nullptr;
    const auto stopped = std::exchange(self.startedVirtual, wanted);
    const auto onStateUpdated = self.virtualEvents.onStateUpdated;
    lock.unlock();
    if (wanted == stopped || !onStateUpdated) return;
    if (stopped) onStateUpdated(stopped, DarodDeviceState::Stopped);
    if (wanted) onStateUpdated(wanted, DarodDeviceState::Started);
  });
}

bool VirezIzidiziraRegisterVirtualVideoSourceEventListener(VirezIzidizira& connector,
                                                           DarodVirtualVideoSourceEvents events) {
  const Lock lock(world().mutex);
  if (!accept(__func__)) return false;
  connector.virtualEvents = std::move(events);
  return true;
}

bool VirezIzidiziraCreateVirtualVideoSource(VirezIzidizira& connector, DarodVirtualVideoSourceType type,
                                            const std::string& id, const std::string& name) {
  const auto source = std::make_shared<DarodVirtualVideoSource>();
  source->id = id;
  source->name = name;
  source->type = type;
  std::function<void(const std::shared_ptr<DarodVirtualVideoSource>&)> onAdded;
  {
    const Lock lock(world().mutex);
    if (!accept(__func__, id) || connector.virtualSources.size() >= kMostSources) return false;
    connector.virtualSources.push_back(source);
    onAdded = connector.virtualEvents.onAdded;
  }
  if (onAdded) onAdded(source);
  return true;
}

bool VirezIzidiziraDestroyVirtualVideoSource(VirezIzidizira& connector,
                                             const std::shared_ptr<DarodVirtualVideoSource>& source) {
  std::function<void(const std::shared_ptr<DarodVirtualVideoSource>&)> onRemoved;
  {
    const Lock lock(world().mutex);
    if (!accept(__func__, source->id)) return false;
    if (connector.selectedVirtual == source) connector.selectedVirtual = nullptr;
    connector.updateVirtualSource();
    std::erase(connector.virtualSources, source);
    onRemoved = connector.virtualEvents.onRemoved;
  }
  if (onRemoved) onRemoved(source);
  return true;
}

bool VirezIzidiziraSelectVirtualSourceWindowShare(VirezIzidizira& connector,
                                                  const std::shared_ptr<DarodVirtualVideoSource>& source) {
  const Lock lock(world().mutex);
  if (!accept(__func__, source ? source->id : "none")) return false;
  if (source && (source->type != DarodVirtualVideoSourceType::Share || source == connector.selectedVirtual))
    return false;
  connector.selectedVirtual = source;
  connector.updateVirtualSource();
  auto& windows = connector.of<DarodLocalWindowShare>();
  if (source && std::exchange(windows.selected, nullptr)) {
    connector.report([](auto& self) { return self.template of<DarodLocalWindowShare>().events.onSelected; },
                     std::shared_ptr<DarodLocalWindowShare>());
  }
  return true;
}

std::string DarodVirtualVideoSourceGetId(const DarodVirtualVideoSource& source) { return source.id; }
std::string DarodVirtualVideoSourceGetName(const DarodVirtualVideoSource& source) { return source.name; }
DarodVirtualVideoSourceType DarodVirtualVideoSourceGetType(const DarodVirtualVideoSource& source) {
  return source.type;
}

bool DarodVirtualVideoSourceSetBoundsConstraints(DarodVirtualVideoSource& source, const DarodFrameBounds& bounds) {
  const Lock lock(world().mutex);
  return accept(__func__, source.id + " " + std::to_string(bounds.maxWidth) + "x" + std::to_string(bounds.maxHeight));
}

void DarodVirtualVideoSourceOnFrame(DarodVirtualVideoSource& source, const std::shared_ptr<DarodVideoFrame>& frame) {
  const Lock lock(world().mutex);
  auto& image = world().receivedImage;
  image.sourceId = source.id;
  image.width = frame->width;
  image.height = frame->height;
  std::memcpy(image.firstPixel.data(), frame->data, image.firstPixel.size());
  ++image.number;
}
