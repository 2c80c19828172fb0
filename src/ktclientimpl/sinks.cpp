#include "src/ktclientimpl/sinks.h"

#include <algorithm>

#include <boost/make_shared.hpp>

#include "base/log/log.h"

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

}  // namespace

boost::shared_ptr<IAsyncRequest> asVisit(const boost::shared_ptr<Sinks>& sinks,
                                         const boost::shared_ptr<IAsyncRequest>& request) {
  return request ? boost::make_shared<RequestVisit>(sinks, request) : nullptr;
}

}  // namespace ovra5
