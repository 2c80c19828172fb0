// Applies the results of quality control to the conferencing adapter and the video subscriber.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include <boost/shared_ptr.hpp>

#include "src/adjust/iktclientadjustable.h"
#include "src/darod/irxderiduzuviz.h"

namespace ovra5::core::conference {

/// `Subscriber` is VideoSubscriber, or what stands in for it.
template <class Subscriber>
class KtClientAdjustable final : public IKtClientAdjustable {
 public:
  KtClientAdjustable(boost::shared_ptr<IRxDeridUzuviz> adapter, boost::shared_ptr<Subscriber> subscriber)
      : adapter_(std::move(adapter)), subscriber_(std::move(subscriber)) {}

  bool changeLocalCameraVideoQuality(std::uint32_t width, std::uint32_t height, std::uint32_t frameRate) override {
    return adapter_->changeLocalCameraVideoQuality(width, height, frameRate);
  }
  bool changeMaxSendBitRateKbps(std::uint32_t kbps) override {
    return adapter_->changeMaxSendBitRateKbps(positive(kbps));
  }
  bool changeMaxReceiveBitRateKbps(std::uint32_t kbps) override {
    return adapter_->changeMaxReceiveBitRateKbps(positive(kbps));
  }
  void changeMaxRemoteCameraViewCount(std::uint32_t count) override { subscriber_->setMaxRemoteCameraViewCount(count); }
  rxcpp::observable<std::uint32_t> rxLocalCameraViewCount() override {
    return subscriber_->getLocalCameraWatchObservable();
  }
  rxcpp::observable<std::uint32_t> rxRemoteCameraCount() override {
    return subscriber_->getRemoteCameraWatchObservable();
  }
  rxcpp::observable<std::uint32_t> rxSharingViewCount() override { return subscriber_->getSharingWatchObservable(); }

 private:
  /// The adapter takes a signed number and refuses a negative one.
  static std::int32_t positive(std::uint32_t kbps) {
    return static_cast<std::int32_t>(std::min<std::uint32_t>(kbps, std::numeric_limits<std::int32_t>::max()));
  }

  const boost::shared_ptr<IRxDeridUzuviz> adapter_;
  const boost::shared_ptr<Subscriber> subscriber_;
};

}  // namespace ovra5::core::conference
