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
#include "ktlite/signals.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/types.h"
#include "ktlite/videorenderer.h"

/// Where the own pointer is over a remote desktop, and how large that desktop is drawn.
struct KtRemotePointing_tag {
  KtPoint_tag point;
  KtSize_tag remoteDesktopSize;
};

struct KtCursorPosition_tag {
  double x = 0, y = 0;
};

namespace ovra5 {

/// Frame rate of remote camera views, one entry for each number of views shown.
struct VideoFrameRateSettings {
  std::uint32_t frameRate = 0;
  std::uint32_t secondFrameRate = 0;
  bool operator==(const VideoFrameRateSettings&) const = default;
};

/// The application sets an area, a layout policy and its choices; the views follow the meeting by themselves and arrive
/// as renderers through the renderer-added signal.
class KTLITE_API IVideoSubscriber {
 public:
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& ACTIVE_SPEAKER_LAYOUT_POLICY;
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& FLAT_LAYOUT_POLICY;
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& FULL_FLAT_LAYOUT_POLICY;
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& Mobile_FLAT_LAYOUT_POLICY;
  static const boost::shared_ptr<videoLayout::LayoutPolicy>& Mobile_FULL_FLAT_LAYOUT_POLICY;

  virtual ~IVideoSubscriber() = default;

  virtual void reserved(std::uint32_t) = 0;
  virtual void setSelfDisplayName(const char* name) = 0;
  /// Nothing is laid out before this is called; each `KtClient::startLogic` needs it anew.
  virtual void setLayoutArea(const KtLayoutRect_tag& area) = 0;
  virtual void setMaxRemoteCameraViewCount(std::uint32_t count) = 0;
  virtual std::uint32_t getMaxRemoteCameraViewCount() const = 0;
  virtual void setVideoFrameRateSettings(const std::array<VideoFrameRateSettings, 16>& settings) = 0;
  virtual void setSharingViewSize(std::uint32_t width, std::uint32_t height, std::uint32_t = 0, std::uint32_t = 0) = 0;
  virtual void setLayoutPolicy(const boost::shared_ptr<videoLayout::LayoutPolicy>& policy) = 0;
  virtual void setOccupant(const boost::shared_ptr<IVideoRenderer>& renderer) = 0;
  virtual void setLocalSharePointable(bool pointable) = 0;
  virtual bool isLocalSharePointable() const = 0;
  virtual void setShareStateCheckDisabled(bool disabled) = 0;

  virtual void requestRemotePointing(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  virtual void releaseRemotePointing(const boost::shared_ptr<IAsyncRequest>& request) = 0;
  virtual void remotePointing(const boost::shared_ptr<IAsyncRequest>& request, const KtRemotePointing_tag& position) = 0;
  virtual void remotePointing(const KtRemotePointing_tag& position) = 0;
  virtual int showOverlayCursor(const boost::shared_ptr<IAsyncRequest>& request, const KtCursorPosition_tag& position) = 0;
  virtual void moveOverlayCursor(const boost::shared_ptr<IAsyncRequest>& request, const KtCursorPosition_tag& position) = 0;
  virtual void hideOverlayCursorRequest(const boost::shared_ptr<IAsyncRequest>& request) = 0;

  virtual signals::Connection connectRendererAddedSignal(
      const std::function<void(const boost::shared_ptr<IVideoRenderer>&)>& handler) = 0;
  virtual signals::Connection connectStringSignal(const std::function<void(const std::string&)>& handler) = 0;
  virtual signals::Connection connectVoidSignal(const std::function<void()>& handler) = 0;
  virtual signals::Connection connectPointableShareSignal(
      const std::function<void(const std::string&, const KtSize_tag&)>& handler) = 0;
  virtual signals::Connection connectNonPointableShareSignal(const std::function<void(const std::string&)>& handler) = 0;
  virtual signals::Connection connectShowOverlayCursorSignal(
      const std::function<void(const DovanRcvOverlayCursor_tag&)>& handler) = 0;
  virtual signals::Connection connectMoveOverlayCursorSignal(
      const std::function<void(const DovanRcvOverlayCursor_tag&)>& handler) = 0;
  virtual signals::Connection connectHideOverlayCursorSignal(const std::function<void(const std::string&)>& handler) = 0;

  virtual boost::shared_ptr<IVideoSubscriber> getSharedSelf() = 0;
  virtual boost::shared_ptr<const IVideoSubscriber> getSharedSelf() const = 0;
};

}  // namespace ovra5
