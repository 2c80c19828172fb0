#include "base/http/client.h"

#include <algorithm>
#include <condition_variable>
#include <list>
#include <mutex>
#include <set>
#include <utility>

#include "base/http/session.h"
#include "base/timer/timerservice.h"
#include "platform/network/url.h"

namespace ovra5::http {

using std::chrono::steady_clock;

/// Lends a client's sessions to its requests, keeps them in between, and closes those that nobody needs any more.
class SessionPool : public std::enable_shared_from_this<SessionPool> {
 public:
  explicit SessionPool(const ClientOptions& options) : options_(options), allowed_(options.fewConnections) {}

  /// The most recently used session of this origin, or a new one. Waits while too many are in use.
  std::unique_ptr<Session> take(const std::string& origin, bool mayBeKept) {
    std::unique_lock lock(mutex_);
    waitForTurn(lock);
    std::unique_ptr<Session> session;
    if (const auto kept = std::ranges::find(idle_, origin, &Idle::origin); mayBeKept && kept != idle_.end()) {
      session = std::move(kept->session);
      idle_.erase(kept);
    } else {
      session = std::make_unique<Session>(options_.authorities);
    }
    busy_.insert(session.get());
    if (isAborting_) session->abort();
    return session;
  }

  void giveBack(const std::string& origin, std::unique_ptr<Session> session, bool isToBeKept) {
    const std::lock_guard lock(mutex_);
    busy_.erase(session.get());
    if (busy_.size() < options_.fewConnections) allowed_ = options_.fewConnections;
    lastProgress_ = steady_clock::now();
    turn_.notify_all();
    if (!isToBeKept || isAborting_) return;
    idle_.push_front({origin, std::move(session), lastProgress_ + idleTimeout_});
    closeInTime();
  }

  /// Until `resume`, what is under way fails at once, and so does every further request.
  void abort(bool isForGood = false) {
    const std::lock_guard lock(mutex_);
    isAbortedForGood_ |= isForGood;
    isAborting_ = true;
    for (Session* const session : busy_) session->abort();
    turn_.notify_all();
  }

  void resume() {
    const std::lock_guard lock(mutex_);
    isAborting_ = isAbortedForGood_;
  }

  void setIdleTimeout(milliseconds timeout) {
    constexpr milliseconds kForEver = std::chrono::years(1);  // much more would overflow the clock
    const std::lock_guard lock(mutex_);
    idleTimeout_ = std::clamp(timeout, milliseconds::zero(), kForEver);
  }

  void closeExpired(steady_clock::time_point now) {
    std::vector<std::unique_ptr<Session>> expired;  // closed after the lock is released: that talks to the peer
    const std::lock_guard lock(mutex_);
    if (nextClosing_ <= now) nextClosing_ = steady_clock::time_point::max();
    for (auto& idle : idle_) {
      if (idle.expiry <= now) expired.push_back(std::move(idle.session));
    }
    idle_.remove_if([](const Idle& idle) { return !idle.session; });
    closeInTime();
  }

 private:
  struct Idle {
    std::string origin;
    std::unique_ptr<Session> session;
    steady_clock::time_point expiry;
  };

  /// Under the lock. Sets a timer for the next session that expires, since no further request may come for hours.
  void closeInTime() {
    if (idle_.empty()) return;
    const auto due = std::ranges::min_element(idle_, {}, &Idle::expiry)->expiry;
    if (due >= nextClosing_) return;
    nextClosing_ = due;
    TimerService::instance()->callAt(due, [weak = weak_from_this(), due] {
      if (const auto self = weak.lock()) self->closeExpired(due);
    });
  }

  /// Requests that hang must not block the others for long, but a server that is slow for a moment shouldn't get a
  /// connection for every waiting request. So the limit doubles whenever no request has ended for `patience`.
  void waitForTurn(std::unique_lock<std::mutex>& lock) {
    const auto arrival = steady_clock::now();
    while (!isAborting_ && busy_.size() >= allowed_) {
      const auto deadline = std::max(arrival, lastProgress_) + options_.patience;
      if (steady_clock::now() < deadline) {
        turn_.wait_until(lock, deadline);
      } else {
        allowed_ = std::max<std::size_t>(2 * allowed_, 1);
        lastProgress_ = steady_clock::now();
        turn_.notify_all();
      }
    }
  }

  const ClientOptions options_;
  std::mutex mutex_;
  std::condition_variable turn_;
  std::list<Idle> idle_;  ///< newest first
  std::set<Session*> busy_;
  std::size_t allowed_;  ///< sessions in use at a time
  steady_clock::time_point lastProgress_;
  milliseconds idleTimeout_ = std::chrono::seconds(60);
  steady_clock::time_point nextClosing_ = steady_clock::time_point::max();  ///< for which a timer runs
  bool isAborting_ = false, isAbortedForGood_ = false;
};

namespace {

/// What `drain` waits for and aborts. Never destroyed: detached transfers may outlive the statics of the process.
struct Registry {
  std::mutex mutex;  ///< taken before a pool's
  std::condition_variable changed;
  int pendingRequests = 0;
  std::set<SessionPool*> pools;
};

Registry& registry() {
  static Registry& instance = *new Registry;
  return instance;
}

/// Scheme, host and port.
std::string originOf(const std::string& url) {
  constexpr std::string_view kAfterScheme = "://";
  const auto scheme = url.find(kAfterScheme);
  const auto host = scheme == url.npos ? 0 : scheme + kAfterScheme.size();
  return url.substr(0, url.find_first_of("/?#", host));
}

}  // namespace

Reply Reply::failure(int result, std::string_view details) {
  Reply reply;
  reply.result = result;
  reply.cause = Failure::Other;
  reply.error = details.empty() ? reply.resultText() : details;
  return reply;
}

Reply Reply::outOfMemory() { return failure(CURLE_OUT_OF_MEMORY); }

const char* Reply::resultText() const { return curl_easy_strerror(static_cast<CURLcode>(result)); }
bool Reply::isTooLarge() const { return result == CURLE_FILESIZE_EXCEEDED; }

Client::Client(const ClientOptions& options)
    : isDrained_(options.isDrained), pool_(std::make_shared<SessionPool>(options)) {
  const std::lock_guard lock(registry().mutex);
  if (isDrained_) registry().pools.insert(pool_.get());
}

Client::~Client() {
  const std::lock_guard lock(registry().mutex);
  registry().pools.erase(pool_.get());
}

Reply Client::perform(const Request& request) {
  std::optional<PendingRequest> counted;
  if (isDrained_) counted.emplace();
  const auto origin = originOf(request.url);
  const bool isSharing = request.isRepeatable && !std::holds_alternative<Multipart>(request.body);
  std::unique_ptr<Session> session;
  Reply reply;
  try {
    session = pool_->take(origin, isSharing);
    reply = session->run(request);
  } catch (const std::bad_alloc&) {
    reply = Reply::outOfMemory();
  }
  // After a failure the next attempt gets a fresh connection.
  if (session) pool_->giveBack(origin, std::move(session), isSharing && reply);
  return reply;
}

void Client::abort() { pool_->abort(true); }
void Client::setIdleTimeout(milliseconds timeout) { pool_->setIdleTimeout(timeout); }

std::string escape(std::string_view text) {
  return ZarUrlEscape(text, [](char letter) {
    constexpr std::string_view kUnreserved = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-._~";
    return kUnreserved.find(letter) != kUnreserved.npos;
  });
}

std::string encodeForm(const std::map<std::string, std::string>& fields) {
  std::string result;
  for (const auto& [name, content] : fields) {
    if (!result.empty()) result += '&';
    result += escape(name) + '=' + escape(content);
  }
  return result;
}

PendingRequest::PendingRequest() {
  const std::lock_guard lock(registry().mutex);
  ++registry().pendingRequests;
}

PendingRequest::~PendingRequest() {
  const std::lock_guard lock(registry().mutex);
  --registry().pendingRequests;
  registry().changed.notify_all();
}

void drain(milliseconds grace) {
  constexpr std::chrono::seconds kAbortLimit(5);  // an aborted transfer needs no more than its turn on a processor
  Registry& all = registry();
  const auto isDone = [&all] { return all.pendingRequests == 0; };
  std::unique_lock lock(all.mutex);
  if (!all.changed.wait_for(lock, grace, isDone)) {
    for (SessionPool* const pool : all.pools) pool->abort();
    all.changed.wait_for(lock, kAbortLimit, isDone);
    for (SessionPool* const pool : all.pools) pool->resume();
  }
  for (SessionPool* const pool : all.pools) pool->closeExpired(steady_clock::time_point::max());
}

}  // namespace ovra5::http
