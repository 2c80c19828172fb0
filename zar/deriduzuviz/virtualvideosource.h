// Video sources whose pictures the engine draws itself.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "zar/deriduzuviz/connector.h"
#include "zar/deriduzuviz/localdevices.h"
#include "zar/deriduzuviz/videoframe.h"

struct DarodVirtualVideoSource;

enum class DarodVirtualVideoSourceType : int { Share, Camera };

struct DarodVirtualVideoSourceEvents {
  std::function<void(const std::shared_ptr<DarodVirtualVideoSource>&)> onAdded;
  std::function<void(const std::shared_ptr<DarodVirtualVideoSource>&)> onRemoved;
  /// Started: somebody wants its pictures. Stopped: nobody does any more.
  std::function<void(const std::shared_ptr<DarodVirtualVideoSource>&, DarodDeviceState)> onStateUpdated;
  /// The stack has let go of the pixels over which a frame was made.
  std::function<void(const std::shared_ptr<DarodVirtualVideoSource>&, const std::uint8_t* buffer, std::size_t size)>
      onBufferReleased{};
};
bool VirezIzidiziraRegisterVirtualVideoSourceEventListener(VirezIzidizira& connector,
                                                           DarodVirtualVideoSourceEvents events);

/// At most ten exist at a time. The listener hears of a new or destroyed source on the calling thread, before these
/// return.
bool VirezIzidiziraCreateVirtualVideoSource(VirezIzidizira& connector, DarodVirtualVideoSourceType type,
                                            const std::string& id, const std::string& name);
bool VirezIzidiziraDestroyVirtualVideoSource(VirezIzidizira& connector,
                                             const std::shared_ptr<DarodVirtualVideoSource>& source);
/// Sends the source as this computer's shared window; null ends that. False when the source is being sent already, is
/// no share, or only the presenter may share.
bool VirezIzidiziraSelectVirtualSourceWindowShare(VirezIzidizira& connector,
                                                  const std::shared_ptr<DarodVirtualVideoSource>& source);

std::string DarodVirtualVideoSourceGetId(const DarodVirtualVideoSource& source);
std::string DarodVirtualVideoSourceGetName(const DarodVirtualVideoSource& source);
DarodVirtualVideoSourceType DarodVirtualVideoSourceGetType(const DarodVirtualVideoSource& source);

struct DarodFrameBounds {
  std::chrono::nanoseconds maxFrameInterval{}, minFrameInterval{};
  std::uint32_t maxWidth = 0, minWidth = 0, maxHeight = 0, minHeight = 0;
};
bool DarodVirtualVideoSourceSetBoundsConstraints(DarodVirtualVideoSource& source, const DarodFrameBounds& bounds);
/// Hands over one picture, which is converted before this returns.
void DarodVirtualVideoSourceOnFrame(DarodVirtualVideoSource& source, const std::shared_ptr<DarodVideoFrame>& frame);
