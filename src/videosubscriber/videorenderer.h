// What the application holds of a view.
#pragma once

#include <atomic>
#include <memory>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "ktlite/videorenderer.h"
#include "src/videosubscriber/videoviews/ivideoview.h"

namespace ovra5 {

class ApplicationCalls;

/// Keeps its view alive, answers from the view's present state and passes its changes on as signals.
class VideoRenderer final : public IVideoRenderer, public boost::enable_shared_from_this<VideoRenderer> {
 public:
  using View = core::conference::IVideoView;

  explicit VideoRenderer(boost::shared_ptr<View> view);
  ~VideoRenderer() override;

  /// Binds the signals to the view: once, after the application has had the chance to connect its handlers. They
  /// receive the present rectangle, name and states first.
  void start(const std::shared_ptr<ApplicationCalls>& calls);
  /// The client stops before the view has ended: says now that it is over.
  void dispose();
  const boost::shared_ptr<View>& getView() const { return m_view; }

  bool isActive() const override { return m_isActive; }
  void setRendered(bool isRendered) override { m_view->setRendered(isRendered); }
  bool isRendered() const override { return m_view->isRendered(); }
  std::string getDisplayName() const override { return m_view->getDisplayName(); }
  std::string getParticipantFullId() const override { return m_view->getParticipantFullId(); }
  KtLayoutRect_tag getRect() const override { return m_view->getRect(); }
  bool isContent() const override { return m_view->getType() == View::Type::Share; }
  int getType() const override { return isContent() ? 1 : 0; }
  bool isSelf() const override { return m_view->isSelf(); }
  bool isSpare() const override { return m_view->isSpare(); }
  bool isOccupant() const override { return m_view->isOccupant(); }
  bool postRequest(bool isSelected) override { return m_view->postRequest(isSelected); }
  bool isMarked() const override { return m_view->isMarked(); }
  bool isLocal() const override { return !m_view->isRemote(); }
  bool reservedFlag() const override { return false; }
  bool isDisposed() const override { return m_isOver || m_view->isDisposed(); }

  signals::Connection connectDisposeSignal(const std::function<void()>& handler) override;
  signals::Connection connectRectSignal(const std::function<void(const KtLayoutRect_tag&)>& handler) override;
  signals::Connection connectRawFrameSignal(const std::function<void(const VideoRawFrame_tag&)>& handler) override;
  signals::Connection connectDisplayNameSignal(const std::function<void(const std::string&)>& handler) override;
  signals::Connection connectSpareSignal(const std::function<void(bool)>& handler) override;
  signals::Connection connectOccupantSignal(const std::function<void(bool)>& handler) override;
  signals::Connection connectMarkedSignal(const std::function<void(bool)>& handler) override;

 private:
  struct Signals;
  using Image = core::conference::TemporaryVideoViewFrame;

  void handOver(const Image& image) const;

  const boost::shared_ptr<View> m_view;
  const std::string m_participantId;  // frames point at it
  const std::unique_ptr<Signals> m_signals;
  const rxcpp::composite_subscription m_subscriptions;
  std::atomic<bool> m_isActive{false}, m_isOver{false};
};

}  // namespace ovra5
