/*
 * Wraps the application's request objects so that each answer to them runs as a call of the shared
 * call tracker. The views get a TrackedSharingRequests instead of the signalling's own object. It
 * puts every request into a TrackedRequest and passes it on with the other arguments unchanged.
 * The answer comes back through that wrapper, which enters the tracker and only then calls the
 * application. Both wrappers share ownership of the sinks, so the tracker still exists when an
 * answer arrives after the client has gone.
 */
#include "src/ktclientimpl/sinks.h"

#include <utility>

#include "src/conference/isharingrequests.h"

namespace ovra5 {
namespace {

// Must hold a request that isn't empty, since both answers dereference it unchecked; trackRequest
// sees to that.
class TrackedRequest final : public IAsyncRequest {
 public:
  TrackedRequest(boost::shared_ptr<Sinks> sinks, boost::shared_ptr<IAsyncRequest> request)
      : sinks_(std::move(sinks)), request_(std::move(request)) {}
  void onAck(const std::string& json) override {
    // The lambda refers to `json` by reference, so it relies on being run before `call` returns
    // and must not be queued.
    sinks_->callTracker->call([&] { request_->onAck(json); });
  }
  void onNack(const std::string& json) override {
    sinks_->callTracker->call([&] { request_->onNack(json); });
  }

 private:
  const boost::shared_ptr<Sinks> sinks_;
  const boost::shared_ptr<IAsyncRequest> request_;
};

// A method added to the interface has to wrap its request here too, or its answer would reach the
// application untracked. The signalling's return values are passed back as they are.
class TrackedSharingRequests final : public ISharingRequests {
 public:
  using Request = boost::shared_ptr<IAsyncRequest>;

  TrackedSharingRequests(boost::shared_ptr<Sinks> sinks, boost::shared_ptr<ISharingRequests> signalling)
      : sinks_(std::move(sinks)), signalling_(std::move(signalling)) {}
  int requestRemotePointing(const Request& request, const std::string& uri) override {
    return signalling_->requestRemotePointing(trackRequest(sinks_, request), uri);
  }
  int remotePointing(const Request& request, const std::string& uri, const KtRemotePointing_tag& position) override {
    return signalling_->remotePointing(trackRequest(sinks_, request), uri, position);
  }
  int releaseRemotePointing(const Request& request, const std::string& uri) override {
    return signalling_->releaseRemotePointing(trackRequest(sinks_, request), uri);
  }
  int showOverlayCursorRequest(const Request& request, const KtCursorPosition_tag& position) override {
    return signalling_->showOverlayCursorRequest(trackRequest(sinks_, request), position);
  }
  int moveOverlayCursorRequest(const Request& request, const KtCursorPosition_tag& position) override {
    return signalling_->moveOverlayCursorRequest(trackRequest(sinks_, request), position);
  }
  int hideOverlayCursorRequest(const Request& request) override {
    return signalling_->hideOverlayCursorRequest(trackRequest(sinks_, request));
  }
  int getPublishListRequest(const Request& request, const std::vector<DovanPublishSharingState_tag>& shares) override {
    return signalling_->getPublishListRequest(trackRequest(sinks_, request), shares);
  }

 private:
  const boost::shared_ptr<Sinks> sinks_;
  const boost::shared_ptr<ISharingRequests> signalling_;
};

}  // namespace

boost::shared_ptr<IAsyncRequest> trackRequest(const boost::shared_ptr<Sinks>& sinks,
                                              const boost::shared_ptr<IAsyncRequest>& request) {
  // An empty request stays empty, so the signalling can still tell that no answer is wanted. A
  // wrapper around nothing would look like a real request and fail at the first answer.
  return request ? boost::make_shared<TrackedRequest>(sinks, request) : nullptr;
}

boost::shared_ptr<ISharingRequests> trackSharingRequests(const boost::shared_ptr<Sinks>& sinks,
                                                         const boost::shared_ptr<ISharingRequests>& signalling) {
  // `signalling` must not be empty: it isn't checked here, and every forwarded call goes through
  // it.
  return boost::make_shared<TrackedSharingRequests>(sinks, signalling);
}

}  // namespace ovra5
