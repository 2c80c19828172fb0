// The device behind a view: one camera, monitor or window of the conferencing adapter.
#pragma once

#include <cstdint>
#include <memory>
#include <tuple>
#include <utility>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "src/darod/irxderiduzuviz.h"

namespace ovra5::core::conference {

class IViewDevice {
 public:
  virtual ~IViewDevice() = default;
  virtual rxcpp::observable<TemporaryLocalVideoFrame> frames() = 0;  ///< completes when the device stops delivering
  virtual void watch() = 0;
  virtual void unwatch() = 0;
  virtual void changeFrameRate(std::uint32_t frameRate) = 0;
  virtual void changeResolution(std::uint32_t width, std::uint32_t height) = 0;
};

/// The adapter's operations for one kind of device. `Key` is what names the device: nothing for the selected local one,
/// the participant's key for a remote one.
template <class Frame, class... Key>
struct AdapterOperations {
  using Adapter = IRxDeridUzuviz;
  rxcpp::observable<Frame> (Adapter::*frames)(const Key&...);
  void (Adapter::*watch)(const Key&...);
  void (Adapter::*unwatch)(const Key&...);
  bool (Adapter::*changeFrameRate)(const Key&..., std::uint32_t);
  bool (Adapter::*changeResolution)(const Key&..., std::uint32_t, std::uint32_t);
};

template <class Frame, class... Key>
class AdapterDevice final : public IViewDevice {
 public:
  using Operations = AdapterOperations<Frame, Key...>;
  AdapterDevice(boost::shared_ptr<IRxDeridUzuviz> adapter, const Operations& operations, const Key&... key)
      : adapter_(std::move(adapter)), operations_(operations), key_(key...) {}

  rxcpp::observable<TemporaryLocalVideoFrame> frames() override {
    return call(operations_.frames).map([](const TemporaryLocalVideoFrame& frame) { return frame; });
  }
  void watch() override { call(operations_.watch); }
  void unwatch() override { call(operations_.unwatch); }
  void changeFrameRate(std::uint32_t frameRate) override { call(operations_.changeFrameRate, frameRate); }
  void changeResolution(std::uint32_t width, std::uint32_t height) override {
    call(operations_.changeResolution, width, height);
  }

 private:
  template <class Operation, class... Arguments>
  auto call(Operation operation, Arguments... arguments) {
    return std::apply([&](const Key&... key) { return (*adapter_.*operation)(key..., arguments...); }, key_);
  }

  const boost::shared_ptr<IRxDeridUzuviz> adapter_;
  const Operations operations_;
  const std::tuple<Key...> key_;
};

}  // namespace ovra5::core::conference
