#include "src/dovanportal/webserviceclient.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "base/zartask/callbackgate.h"
#include "src/dovanportal/request.h"

namespace ovra5::core::network {
namespace {

using utilities::WebServiceRequest;

/// What the workers share. It outlives the client while a slot is running that destroyed the client or held up its end.
class Task final : public IWebServiceClient {
 public:
  Task(std::string baseUrl, unsigned threadCount, const WebServiceClientOptions& options)
      : baseUrl_(std::move(baseUrl)), options_(options), connections_(threadCount) {
    if (baseUrl_.ends_with('/')) baseUrl_.pop_back();
  }

  ~Task() {
    for (const auto& job : queue_) utilities::emit(job.request->cancelled);
  }

  void setIdleConnectionTimeout(std::chrono::milliseconds timeout) override { connections_.setIdleTimeout(timeout); }

  void setProxySetting(ProxySetting proxy) override {
    proxy_.set({std::move(proxy.host), proxy.port, std::move(proxy.user), std::move(proxy.password)});
  }

  void execute(std::unique_ptr<WebServiceRequestBase> handle) override {
    auto request = handle ? handle->release() : nullptr;
    if (!request) {
      KT_LOG(logLevel::Error, "A web request was executed that is empty or was executed before");
      return;
    }
    const std::lock_guard lock(mutex_);
    queue_.push_back({std::move(request), proxy_.get()});
    wakeUp_.notify_one();
  }

  void stop() override {
    const std::lock_guard lock(mutex_);
    isStopping_ = true;
    wakeUp_.notify_all();
  }

  void work() {
    const auto pass = workers_.enter();
    while (pass) {
      const Job job = next();
      if (!job.request) return;
      run(job);
    }
  }

  /// Returns when the workers have ended, the calling one excepted. False when a slot holds one of them up.
  bool end() {
    stop();
    if (!transfers_.close(options_.lastReplies)) {
      std::unique_lock lock(mutex_);
      isGivenUp_ = true;
      givenUp_.notify_all();
      lock.unlock();
      connections_.abort();
    }
    return workers_.close(options_.lastSlots);
  }

 private:
  struct Job {
    std::unique_ptr<WebServiceRequest> request;
    http::Proxy proxy;  ///< the client's when the request was executed
  };

  /// Waits for the next request and closes idle connections meanwhile. Empty when the client has been stopped.
  Job next() {
    std::unique_lock lock(mutex_);
    const auto isNeeded = [this] { return isStopping_ || !queue_.empty(); };
    while (!isNeeded()) {
      lock.unlock();
      const auto due = connections_.closeExpired();
      lock.lock();
      if (due)
        wakeUp_.wait_until(lock, *due, isNeeded);
      else
        wakeUp_.wait(lock, isNeeded);
    }
    if (isStopping_) return {};
    Job job = std::move(queue_.front());
    queue_.pop_front();
    return job;
  }

  void run(const Job& job) {
    auto& request = *job.request;
    const auto reply = transfer(job);
    if (!reply)
      utilities::emit(request.cancelled);
    else if (*reply)
      request.onResponse(*this, reply->status, reply->body);
    else
      utilities::emit(request.ioError, *this, reply->error.c_str());
  }

  /// Nothing when the client ended before it began.
  std::optional<http::Reply> transfer(const Job& job) {
    const auto pass = transfers_.enter();
    if (!pass) return std::nullopt;
    const http::Request request{
        .url = baseUrl_ + job.request->path + "?", .body = job.request->createContent(), .proxy = job.proxy};
    auto reply = connections_.perform(request);
    auto delay = options_.firstRetryDelay;
    for (int retry = 0; !reply && retry < kRetryCount && pause(delay); ++retry, delay *= 2) {
      reply = connections_.perform(request);
    }
    return reply;
  }

  /// False when no further attempt is to be made.
  bool pause(std::chrono::milliseconds time) {
    std::unique_lock lock(mutex_);
    return !givenUp_.wait_for(lock, time, [this] { return isGivenUp_; });
  }

  static constexpr int kRetryCount = 4;

  std::string baseUrl_;
  const WebServiceClientOptions options_;
  http::Client connections_;
  http::ProxySetting proxy_;
  ZarCallbackGate transfers_, workers_;
  std::mutex mutex_;
  std::condition_variable wakeUp_, givenUp_;
  bool isStopping_ = false, isGivenUp_ = false;
  std::deque<Job> queue_;
};

class ClientImpl final : public WebServiceClient {
 public:
  ClientImpl(std::string baseUrl, unsigned threadCount, const WebServiceClientOptions& options)
      : task_(std::make_shared<Task>(std::move(baseUrl), threadCount, options)) {}

  ~ClientImpl() override {
    const bool haveEnded = task_->end();
    if (!haveEnded) KT_LOG(logLevel::Error, "A slot of a web request outlasts its client");
    for (auto& worker : workers_) {
      if (haveEnded && worker.get_id() != std::this_thread::get_id())
        worker.join();
      else
        worker.detach();
    }
  }

  void start(unsigned threadCount) {
    workers_.reserve(threadCount);
    for (; threadCount > 0; --threadCount) workers_.emplace_back([task = task_] { task->work(); });
  }

  void setIdleConnectionTimeout(std::chrono::milliseconds timeout) override {
    task_->setIdleConnectionTimeout(timeout);
  }
  void setProxySetting(ProxySetting proxy) override { task_->setProxySetting(std::move(proxy)); }
  void execute(std::unique_ptr<WebServiceRequestBase> request) override { task_->execute(std::move(request)); }
  void stop() override { task_->stop(); }

 private:
  const std::shared_ptr<Task> task_;
  std::vector<std::thread> workers_;
};

}  // namespace

std::unique_ptr<WebServiceClient> createWebServiceClient(std::string baseUrl, unsigned threadCount,
                                                         const WebServiceClientOptions& options) {
  auto client = std::make_unique<ClientImpl>(std::move(baseUrl), threadCount, options);
  client->start(threadCount);
  return client;
}

std::unique_ptr<WebServiceClient> WebServiceClient::createInstance(std::string baseUrl, unsigned threadCount) {
  return createWebServiceClient(std::move(baseUrl), threadCount, {});
}

}  // namespace ovra5::core::network
