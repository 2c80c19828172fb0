// What the application holds of a view.
#pragma once

#include <atomic>
#include <memory>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "ktlite/videorenderer.h"
#include "src/videosubscriber/videoviews/ivideoview.h"

namespace ovra5 {

class ApplicationCallQueue;

/// Keeps its view alive, answers from the view's present state and passes its changes on as signals.
class VideoRenderer final : public IVideoRenderer, public boost::enable_shared_from_this<VideoRenderer> {
 public:
  using View = core::conference::IVideoView;

  explicit VideoRenderer(boost::shared_ptr<View> view);
  ~VideoRenderer() override;

  /// Binds the signals to the view: once, after the application has had the chance to connect its handlers. They
  /// receive the present rectangle, name and states first.
  void start(const std::shared_ptr<ApplicationCallQueue>& calls);
  /// Raises the dispose signal, also when the client stops before the view has ended.
  void dispose();
  const boost::shared_ptr<View>& getView() const { return view_; }

  bool isActive() const override { return isActive_; }
  void setRendered(bool isRendered) override { view_->setRendered(isRendered); }
  bool isRendered() const override { return view_->isRendered(); }
  std::string getDisplayName() const override { return view_->getDisplayName(); }
  std::string getParticipantFullId() const override { return view_->getParticipantFullId(); }
  KtLayoutRect_tag getRect() const override { return view_->getRect(); }
  bool isContent() const override { return view_->getType() == View::Type::Share; }
  int getType() const override { return isContent() ? 1 : 0; }
  bool isSelf() const override { return view_->isSelf(); }
  bool isSpare() const override { return view_->isSpare(); }
  bool isOccupant() const override { return view_->isOccupant(); }
  bool postRequest(bool isSelected) override { return view_->postRequest(isSelected); }
  bool isMarked() const override { return view_->isMarked(); }
  bool isLocal() const override { return !view_->isRemote(); }
  bool reservedFlag() const override { return false; }
  bool isDisposed() const override { return isOver_ || view_->isDisposed(); }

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

  const boost::shared_ptr<View> view_;
  const std::string participantId_;  // frames point at it
  const std::unique_ptr<Signals> signals_;
  const rxcpp::composite_subscription subscriptions_;
  std::atomic<bool> isActive_{false}, isOver_{false};
};

}  // namespace ovra5
