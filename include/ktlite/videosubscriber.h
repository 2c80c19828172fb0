// The laid-out video of a meeting.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>

#include <boost/shared_ptr.hpp>

#include "ktlite/asyncrequest.h"
#include "ktlite/export.h"
#include "ktlite/layoutpolicy.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/signals.h"
#include "ktlite/types.h"
#include "ktlite/videorenderer.h"

/// Where the own pointer is over a remote desktop, and how large that desktop is drawn.
struct KtRemotePointing_tag {
  KtPoint_tag point;
  KtSize_tag remoteDesktopSize;
};

/// Where an overlay cursor is. The others receive the two numbers unchanged.
struct KtCursorPosition_tag {
  double x = 0, y = 0;
};

// Qt has a macro of this name.
#pragma push_macro("signals")
#undef signals

namespace ovra5 {

/// Frame rate of remote camera views, one entry for each number of views shown.
struct VideoFrameRateSettings {
  std::uint32_t frameRate = 0;
  std::uint32_t secondFrameRate = 0;  ///< has no effect
  bool operator==(const VideoFrameRateSettings&) const = default;
};

/// The application sets an area, a layout policy and its choices; the views follow the meeting by themselves and arrive
/// as renderers through the renderer-added signal.
///
/// Every operation may be called from any thread, also from a handler. Handlers run on threads of the library, never
/// under one of its locks. `KtClient::stopLogic` forgets the name, the area, the policy, the view count, the frame
/// rates, the sharing size and the share-state check.
class KTLITE_API IVideoSubscriber {
 public:
  // ---- the library's own layout policies; the first one is the default
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& ACTIVE_SPEAKER_LAYOUT_POLICY;
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& FLAT_LAYOUT_POLICY;
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& FULL_FLAT_LAYOUT_POLICY;
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& Mobile_FLAT_LAYOUT_POLICY;
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& Mobile_FULL_FLAT_LAYOUT_POLICY;

  virtual ~IVideoSubscriber() = default;

  /// Does nothing.
  virtual void reserved(std::uint32_t) = 0;

  // ---- what is shown, and where

  /// The name on the self view and on own shares. Null is ignored.
  virtual void setSelfDisplayName(const char* name) = 0;
  /// Nothing is laid out, and no renderer arrives, before this is called; each `KtClient::startLogic` needs it anew.
  virtual void setLayoutArea(const KtLayoutRect_tag& area) = 0;
  /// The most remote cameras to show. The library's quality control sets the same number; the last one holds.
  virtual void setMaxRemoteCameraViewCount(std::uint32_t count) = 0;
  /// That number, or fewer if the policy has no room for them beside the self view and a share. It follows a change
  /// shortly afterwards and only in a meeting; 0 before the first one.
  virtual std::uint32_t getMaxRemoteCameraViewCount() const = 0;
  /// The first entry holds while one remote camera is shown, the second for two, the last for sixteen and more.
  virtual void setVideoFrameRateSettings(const std::array<VideoFrameRateSettings, 16>& settings) = 0;
  /// The resolution in which the shown share is asked for. The last two arguments have no effect.
  virtual void setSharingViewSize(std::uint32_t width, std::uint32_t height, std::uint32_t = 0, std::uint32_t = 0) = 0;
  /// One of the constants above, or a policy of the application, which must not block. Null is ignored.
  virtual void setLayoutPolicy(const boost::shared_ptr<videoLayout::LayoutPolicy>& policy) = 0;
  /// Gives one view the whole area and ends the others, until that view ends or null is given. Ignored outside a
  /// meeting, and for a renderer that didn't come from the library.
  virtual void setOccupant(const boost::shared_ptr<IVideoRenderer>& renderer) = 0;
  /// A note for the application, which changes nothing for the others. The client sets it too, whenever an own share
  /// starts or stops: to true for a desktop, even one that `KtClient::shareSysDesktop` shares with pointing off, except
  /// on a Wayland desktop and with join extension 2.
  virtual void setLocalSharePointable(bool pointable) = 0;
  virtual bool isLocalSharePointable() const = 0;
  /// With the check, a share is shown only once the meeting service has announced it, and the service is asked again
  /// while its list disagrees with the pictures that arrive. The check is disabled at first.
  virtual void setShareStateCheckDisabled(bool disabled) = 0;

  // ---- pointing at the shown share; nothing happens, and no request is answered, while that can't be pointed at
  // `request` learns whether the meeting service accepts; it may be null, here and for the overlay cursor.

  virtual void requestRemotePointing(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  /// Sends the last position first. The library gives the rights back itself when the share is no longer pointable.
  virtual void releaseRemotePointing(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  /// May be called as often as the pointer moves: the latest position goes out every 100 milliseconds.
  virtual void remotePointing(const boost::shared_ptr<IAsyncRequest>& request,
                              const KtRemotePointing_tag& position) = 0;
  /// The same, with the request of the last call that had one.
  virtual void remotePointing(const KtRemotePointing_tag& position) = 0;

  // ---- a cursor that the others see over the share; only in a meeting

  /// 0 when the request went out, 2 without a meeting, 3 while the meeting's signalling can't send.
  virtual int showOverlayCursor(const boost::shared_ptr<IAsyncRequest>& request,
                                const KtCursorPosition_tag& position) = 0;
  /// Only while the cursor is shown. The latest position goes out every 200 milliseconds.
  virtual void moveOverlayCursor(const boost::shared_ptr<IAsyncRequest>& request,
                                 const KtCursorPosition_tag& position) = 0;
  /// Drops a move that hasn't gone out yet.
  virtual void hideOverlayCursorRequest(const boost::shared_ptr<IAsyncRequest>& request) = 0;

  // ---- signals. A handler stays connected until its connection is disconnected, also when that is dropped. It is held
  // strongly: with a strong reference to the client or a renderer in it, neither is ever released.

  /// A new view. Keep the renderer and connect to its signals within the call; it starts afterwards. Each is offered
  /// once, so connect before the meeting is joined.
  virtual signals::Connection connectRendererAddedSignal(
      const std::function<void(const boost::shared_ptr<IVideoRenderer>&)>& handler) = 0;
  /// Never raised.
  virtual signals::Connection connectStringSignal(const std::function<void(const std::string&)>& handler) = 0;
  /// Never raised.
  virtual signals::Connection connectVoidSignal(const std::function<void()>& handler) = 0;
  /// The shown share can be pointed at: the sharer's full id and the size of the shared desktop.
  virtual signals::Connection connectPointableShareSignal(
      const std::function<void(const std::string&, const KtSize_tag&)>& handler) = 0;
  /// That share can't be pointed at any more. Not raised for the end of the meeting.
  virtual signals::Connection connectNonPointableShareSignal(
      const std::function<void(const std::string&)>& handler) = 0;
  /// Another participant shows, moves or hides an overlay cursor. Moves are told only between the other two.
  virtual signals::Connection connectShowOverlayCursorSignal(
      const std::function<void(const DovanRcvOverlayCursor_tag&)>& handler) = 0;
  virtual signals::Connection connectMoveOverlayCursorSignal(
      const std::function<void(const DovanRcvOverlayCursor_tag&)>& handler) = 0;
  virtual signals::Connection connectHideOverlayCursorSignal(
      const std::function<void(const std::string&)>& handler) = 0;

  /// Another owning pointer to this object.
  virtual boost::shared_ptr<IVideoSubscriber> getSharedSelf() = 0;
  virtual boost::shared_ptr<const IVideoSubscriber> getSharedSelf() const = 0;
};

}  // namespace ovra5

#pragma pop_macro("signals")
