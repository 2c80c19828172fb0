#pragma once

#include <functional>
#include <string>
#include <utility>

#include <boost/shared_ptr.hpp>

#include "ktlite/asyncrequest.h"

namespace ovra5 {

/// Listens in on the answer to a request: its own functions run first, then those of the wrapped request. Each of the
/// three may be empty.
class AsyncRequestHook final : public IAsyncRequest {
 public:
  using Answer = std::function<void(const std::string& json)>;

  AsyncRequestHook(boost::shared_ptr<IAsyncRequest> request, Answer acknowledged, Answer refused = {})
      : request_(std::move(request)), acknowledged_(std::move(acknowledged)), refused_(std::move(refused)) {}

  void onAck(const std::string& json) override {
    if (acknowledged_) acknowledged_(json);
    if (request_) request_->onAck(json);
  }
  void onNack(const std::string& json) override {
    if (refused_) refused_(json);
    if (request_) request_->onNack(json);
  }

 private:
  const boost::shared_ptr<IAsyncRequest> request_;
  const Answer acknowledged_, refused_;
};

}  // namespace ovra5
