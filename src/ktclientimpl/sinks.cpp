#include "src/ktclientimpl/sinks.h"

#include <algorithm>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "src/conference/isharingrequests.h"

namespace ovra5 {

void ApplicationVisits::call(const std::function<void()>& function) {
  std::list<Visit> own{{std::this_thread::get_id(), std::chrono::steady_clock::now()}};
  const auto visit = own.begin();
  {
    const std::lock_guard lock(mutex_);
    visits_.splice(visits_.end(), own);
  }
  try {
    function();
  } catch (const std::exception& error) {
    KT_LOG(logLevel::Error, "The application's handler failed : %s", error.what());
  } catch (...) {
    KT_LOG(logLevel::Error, "The application's handler failed");
  }
  const std::lock_guard lock(mutex_);
  visits_.erase(visit);
}

bool ApplicationVisits::isInside() const {
  const std::lock_guard lock(mutex_);
  return std::any_of(visits_.begin(), visits_.end(),
                     [](const Visit& visit) { return visit.thread == std::this_thread::get_id(); });
}

std::optional<ApplicationVisits::Time> ApplicationVisits::longest() const {
  const std::lock_guard lock(mutex_);
  return visits_.empty() ? std::nullopt : std::optional(visits_.front().begin);
}

namespace {

class RequestVisit final : public IAsyncRequest {
 public:
  RequestVisit(boost::shared_ptr<Sinks> sinks, boost::shared_ptr<IAsyncRequest> request)
      : sinks_(std::move(sinks)), request_(std::move(request)) {}
  void onAck(const std::string& json) override {
    sinks_->visits.call([&] { request_->onAck(json); });
  }
  void onNack(const std::string& json) override {
    sinks_->visits.call([&] { request_->onNack(json); });
  }

 private:
  const boost::shared_ptr<Sinks> sinks_;
  const boost::shared_ptr<IAsyncRequest> request_;
};

class SharingRequestVisits final : public ISharingRequests {
 public:
  using Request = boost::shared_ptr<IAsyncRequest>;

  SharingRequestVisits(boost::shared_ptr<Sinks> sinks, boost::shared_ptr<ISharingRequests> signalling)
      : sinks_(std::move(sinks)), signalling_(std::move(signalling)) {}
  int requestRemotePointing(const Request& request, const std::string& uri) override {
    return signalling_->requestRemotePointing(asVisit(sinks_, request), uri);
  }
  int remotePointing(const Request& request, const std::string& uri, const KtRemotePointing_tag& position) override {
    return signalling_->remotePointing(asVisit(sinks_, request), uri, position);
  }
  int releaseRemotePointing(const Request& request, const std::string& uri) override {
    return signalling_->releaseRemotePointing(asVisit(sinks_, request), uri);
  }
  int showOverlayCursorRequest(const Request& request, const KtCursorPosition_tag& position) override {
    return signalling_->showOverlayCursorRequest(asVisit(sinks_, request), position);
  }
  int moveOverlayCursorRequest(const Request& request, const KtCursorPosition_tag& position) override {
    return signalling_->moveOverlayCursorRequest(asVisit(sinks_, request), position);
  }
  int hideOverlayCursorRequest(const Request& request) override {
    return signalling_->hideOverlayCursorRequest(asVisit(sinks_, request));
  }
  int getPublishListRequest(const Request& request, const std::vector<DovanPublishSharingState_tag>& shares) override {
    return signalling_->getPublishListRequest(asVisit(sinks_, request), shares);
  }

 private:
  const boost::shared_ptr<Sinks> sinks_;
  const boost::shared_ptr<ISharingRequests> signalling_;
};

}  // namespace

boost::shared_ptr<IAsyncRequest> asVisit(const boost::shared_ptr<Sinks>& sinks,
                                         const boost::shared_ptr<IAsyncRequest>& request) {
  return request ? boost::make_shared<RequestVisit>(sinks, request) : nullptr;
}

boost::shared_ptr<ISharingRequests> withVisits(const boost::shared_ptr<Sinks>& sinks,
                                               const boost::shared_ptr<ISharingRequests>& signalling) {
  return boost::make_shared<SharingRequestVisits>(sinks, signalling);
}

}  // namespace ovra5
