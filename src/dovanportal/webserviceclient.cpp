#include "src/dovanportal/webserviceclient.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <new>
#include <thread>
#include <vector>

#include "src/dovanportal/request.h"

namespace ovra5::core::network {
namespace {

using utilities::WebServiceRequest;

constexpr int kRetryCount = 4;

std::string withoutLastSlash(std::string url) {
  if (url.ends_with('/')) url.pop_back();
  return url;
}

/// What the worker threads share. It outlives the client when a slot destroys the client or doesn't return in time.
class BackgroundTask final : public IWebServiceClient {
 public:
  BackgroundTask(std::string baseUrl, unsigned threadCount, const WebServiceClientOptions& options)
      : baseUrl_(withoutLastSlash(std::move(baseUrl))),
        options_(options),
        connections_({.fewConnections = threadCount, .isDrained = false}) {}

  ~BackgroundTask() {
    for (; !queue_.empty(); queue_.pop_front()) queue_.front().request->onCancel();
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

  /// The body of a worker thread.
  void work() {
    while (runNext()) {
    }
  }

  /// Lets the running requests finish, retries included. The limits of each attempt bound this wait.
  void awaitTransfers() {
    std::unique_lock lock(mutex_);
    transferEnded_.wait(lock, [this] { return transfers_ == 0; });
  }

 private:
  struct Job {
    std::unique_ptr<WebServiceRequest> request;
    http::Proxy proxy;  ///< the client's when the request was executed
  };

  /// False when the client has been stopped.
  bool runNext() {
    const Job job = takeNext();
    if (!job.request) return false;
    const auto reply = transfer(job);
    {
      const std::lock_guard lock(mutex_);
      --transfers_;
      transferEnded_.notify_all();
    }
    if (reply) {
      job.request->onResponse(*this, reply.status, reply.body);
    } else {
      job.request->onIoError(*this, reply.resultText());
    }
    return true;
  }

  /// Waits for the next request. Empty when the client has been stopped.
  Job takeNext() {
    std::unique_lock lock(mutex_);
    wakeUp_.wait(lock, [this] { return isStopping_ || !queue_.empty(); });
    if (isStopping_) return {};
    Job job = std::move(queue_.front());
    queue_.pop_front();
    ++transfers_;
    return job;
  }

  http::Reply transfer(const Job& job) {
    auto reply = attempt(job);
    auto delay = options_.firstRetryDelay;
    for (int retry = 0; !reply && retry < kRetryCount; ++retry) {
      std::this_thread::sleep_for(delay);
      delay *= 2;
      reply = attempt(job);
    }
    return reply;
  }

  http::Reply attempt(const Job& job) try {
    return connections_.perform({.url = baseUrl_ + job.request->path + "?",
                                 .body = job.request->createContent(),
                                 .proxy = job.proxy,
                                 .limits = options_.limits});
  } catch (const std::bad_alloc&) {
    return http::Reply::outOfMemory();
  }

  const std::string baseUrl_;
  const WebServiceClientOptions options_;
  http::Client connections_;
  http::ProxySetting proxy_;

  std::mutex mutex_;  ///< guards what follows
  std::condition_variable wakeUp_, transferEnded_;
  std::deque<Job> queue_;
  int transfers_ = 0;  ///< jobs that have been taken and have no outcome yet
  bool isStopping_ = false;
};

/// Owns the worker threads; all else is the task's.
class ClientImpl final : public WebServiceClient {
 public:
  ClientImpl(std::string baseUrl, unsigned threadCount, const WebServiceClientOptions& options)
      : task_(std::make_shared<BackgroundTask>(std::move(baseUrl), threadCount, options)),
        lastSlots_(options.lastSlots) {}

  ~ClientImpl() override {
    task_->stop();
    task_->awaitTransfers();
    if (!ZarThread::end(workers_, lastSlots_)) KT_LOG(logLevel::Error, "A slot of a web request outlasts its client");
  }

  /// Apart from the constructor, so that the destructor ends the first threads when a later one fails to start.
  void start(unsigned threadCount) {
    for (; threadCount > 0; --threadCount)
      workers_.emplace_back("kt-web", task_, [](BackgroundTask& task) { task.work(); });
  }

  void setIdleConnectionTimeout(std::chrono::milliseconds timeout) override {
    task_->setIdleConnectionTimeout(timeout);
  }
  void setProxySetting(ProxySetting proxy) override { task_->setProxySetting(std::move(proxy)); }
  void execute(std::unique_ptr<WebServiceRequestBase> request) override { task_->execute(std::move(request)); }
  void stop() override { task_->stop(); }

 private:
  const std::shared_ptr<BackgroundTask> task_;
  const std::chrono::milliseconds lastSlots_;
  std::vector<ZarThread> workers_;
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
