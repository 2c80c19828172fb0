// One view of the meeting as the application draws it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "ktlite/export.h"
#include "ktlite/signals.h"
#include "ktlite/types.h"

/// One picture of a view. The pixels are valid only during the call that hands the frame over.
struct VideoRawFrame_tag {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::int32_t pitch = 0;                ///< bytes from one row to the next
  std::uint32_t format = 0x41524742;     ///< the bytes "BGRA"
  std::uint32_t dataSize = 0;            ///< pitch times height
  const std::uint8_t* pixels = nullptr;  ///< top row first
  std::uint64_t reserved = 0;
  const char* participantId = nullptr;
  std::int32_t type = 0;  ///< 0 camera, 1 share
};

// Qt has a macro of this name.
#pragma push_macro("signals")
#undef signals

namespace ovra5 {

/// Place a surface at `getRect`, paint each frame into it, release the renderer when the dispose signal arrives. The
/// engine keeps no reference: a renderer that the application doesn't keep is gone, and its signals with it.
///
/// Handlers that are connected while the renderer is being handed over first receive the present rectangle, name and
/// states, and then every change; of rectangles that change while a handler is busy, the latest. They run on threads of
/// the engine, frames possibly at the same time as the others, and may call any operation. A slow frame handler holds
/// up the pictures of all views.
class KTLITE_API IVideoRenderer {
 public:
  virtual ~IVideoRenderer() = default;

  virtual bool isActive() const = 0;  ///< from the hand-over until the dispose signal
  /// Whether the application draws this view at all. A hidden one has no place in the layout; its frames go on, as
  /// large as before.
  virtual void setRendered(bool rendered) = 0;
  virtual bool isRendered() const = 0;
  virtual std::string getDisplayName() const = 0;
  /// The conferencing stack's id, such as "participant:ID;1". Records, frames and requests name the same person by ID
  /// alone, the part between the first colon and the next semicolon.
  virtual std::string getParticipantFullId() const = 0;
  /// In the units of the layout area. Width and height are -1 before the first layout, 0 while it isn't rendered.
  virtual KtLayoutRect_tag getRect() const = 0;
  virtual bool isContent() const = 0;           ///< a share, not a camera
  virtual int getType() const = 0;              ///< 0 camera, 1 share
  virtual bool isSelf() const = 0;              ///< the own camera
  virtual bool isSpare() const = 0;             ///< reserved: false
  virtual bool isOccupant() const = 0;          ///< fills the main area
  virtual bool postRequest(bool selected) = 0;  ///< selects this participant among the remote cameras
  virtual bool isMarked() const = 0;            ///< is the selected participant
  virtual bool isLocal() const = 0;             ///< the own camera or share
  virtual bool reservedFlag() const = 0;        ///< false
  virtual bool isDisposed() const = 0;

  virtual signals::Connection connectDisposeSignal(const std::function<void()>& handler) = 0;
  virtual signals::Connection connectRectSignal(const std::function<void(const KtLayoutRect_tag&)>& handler) = 0;
  /// Pictures of cameras are shrunk to the height of their rectangle, never enlarged; shares keep their size.
  virtual signals::Connection connectRawFrameSignal(const std::function<void(const VideoRawFrame_tag&)>& handler) = 0;
  virtual signals::Connection connectDisplayNameSignal(const std::function<void(const std::string&)>& handler) = 0;
  virtual signals::Connection connectSpareSignal(const std::function<void(bool)>& handler) = 0;
  virtual signals::Connection connectOccupantSignal(const std::function<void(bool)>& handler) = 0;
  virtual signals::Connection connectMarkedSignal(const std::function<void(bool)>& handler) = 0;
};

}  // namespace ovra5

#pragma pop_macro("signals")
