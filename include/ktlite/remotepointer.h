#pragma once

#include <cstdint>
#include <functional>

#include "ktlite/export.h"
#include "ktlite/types.h"

/// Another participant who points at the desktop shared here. Set the handlers within
/// `IClientEventSink::onRequestRemotePointing` and don't keep the pointer: the dispose handler, which says that it has
/// gone from the screen, runs only when nobody holds it any more. Handlers run on the engine's threads.
class KTLITE_API IRemotePointer {
 public:
  virtual ~IRemotePointer() = default;

  virtual void setPositionHandler(std::function<void(KtPoint_tag)> handler) = 0;  ///< in screen coordinates
  virtual void setVisibleHandler(std::function<void(bool)> handler) = 0;          ///< true before the first position
  virtual void setDisposeHandler(std::function<void()> handler) = 0;              ///< the pointer has gone
};
