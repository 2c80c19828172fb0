#include "base/http/client.h"

#include <curl/curl.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <fstream>
#include <iterator>
#include <mutex>
#include <set>

#include "base/tls/trust.h"

namespace ovra5::http {
namespace {

using std::chrono::steady_clock;

template <class T, auto release>
using Owned = std::unique_ptr<T, decltype([](T* object) { release(object); })>;

class Session;

// Everything under way in this process. It is never destroyed, and libcurl's global state never cleaned up: detached
// transfers may outlive the statics.
struct Registry {
  Registry() { curl_global_init(CURL_GLOBAL_ALL); }

  std::mutex mutex;
  std::condition_variable changed;
  int count = 0;
  std::set<Session*> running;
  bool isClosing = false;
};
Registry& registry() {
  static Registry& instance = *new Registry;
  return instance;
}

std::size_t receive(char* data, std::size_t, std::size_t size, void* target);
CURLcode trust(CURL*, void* context, void*) {
  try {
    tls::applyTrust(static_cast<ssl_ctx_st*>(context));
    return CURLE_OK;
  } catch (const std::exception&) {
    return CURLE_SSL_CACERT_BADFILE;
  }
}

/// A file as it was when the request began: a log may grow while it is sent, but its length has been announced.
struct FilePart {
  explicit FilePart(const std::string& path) : stream(path, std::ios::binary | std::ios::ate), size(stream.tellg()) {}

  static std::size_t read(char* to, std::size_t, std::size_t room, void* from) {
    auto& file = *static_cast<FilePart*>(from);
    const auto length = std::min(file.size - file.offset, static_cast<curl_off_t>(room));
    if (!file.stream.read(to, length)) return CURL_READFUNC_ABORT;  // it has become shorter
    file.offset += length;
    return static_cast<std::size_t>(length);
  }
  static int seek(void* from, curl_off_t offset, int) {  // always counted from the beginning
    auto& file = *static_cast<FilePart*>(from);
    file.stream.clear();
    file.stream.seekg(file.offset = offset);
    return file.stream ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
  }

  std::ifstream stream;
  const curl_off_t size;
  curl_off_t offset = 0;
};

/// A transfer handle with its open connections. The multi interface is there for its wake-up: an easy transfer would
/// notice an abort only after up to a second.
class Session {
 public:
  explicit Session(std::string origin) : origin(std::move(origin)), multi_(curl_multi_init()), easy_(curl_easy_init()) {
    if (!multi_ || !easy_) throw std::bad_alloc();
  }

  Reply run(const Request& request) {
    Reply reply;
    char error[CURL_ERROR_SIZE] = "";
    Receiver receiver{reply.body, request.limits.replySize};
    List headers;
    Form form;
    reply.result = prepare(request, receiver, headers, form);
    if (reply.result == CURLE_OK) {
      curl_easy_setopt(easy_.get(), CURLOPT_ERRORBUFFER, error);
      reply.result = transfer();
      curl_easy_getinfo(easy_.get(), CURLINFO_RESPONSE_CODE, &reply.status);
    }
    if (receiver.isFull) reply.result = CURLE_FILESIZE_EXCEEDED;
    if (reply.result != CURLE_OK) {
      reply.error = *error && !receiver.isFull ? error : curl_easy_strerror(static_cast<CURLcode>(reply.result));
      reply.body.clear();
    }
    curl_easy_reset(easy_.get());  // no option of this request, and no pointer into it, reaches the next one
    return reply;
  }

  void abort() {
    isAborted_ = true;
    curl_multi_wakeup(multi_.get());
  }
  bool isAborted() const { return isAborted_; }

  const std::string origin;
  steady_clock::time_point expiry;

 private:
  struct Receiver {
    std::string& body;
    std::size_t limit;
    bool isFull = false;
  };
  friend std::size_t receive(char*, std::size_t, std::size_t, void*);
  using List = Owned<curl_slist, curl_slist_free_all>;
  using Form = Owned<curl_mime, curl_mime_free>;

  CURLcode prepare(const Request& request, Receiver& receiver, List& headers, Form& form) {
    CURL* const easy = easy_.get();
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());

    curl_easy_setopt(easy, CURLOPT_SSL_VERIFYPEER, 1L);
    curl_easy_setopt(easy, CURLOPT_SSL_VERIFYHOST, 2L);
    curl_easy_setopt(easy, CURLOPT_CAINFO, nullptr);
    curl_easy_setopt(easy, CURLOPT_CAPATH, nullptr);
    curl_easy_setopt(easy, CURLOPT_SSL_CTX_FUNCTION, trust);

    const auto& [host, port, user, password] = request.proxy;
    curl_easy_setopt(easy, CURLOPT_PROXY, host.c_str());
    if (!host.empty()) {
      curl_easy_setopt(easy, CURLOPT_PROXYPORT, static_cast<long>(port));
      curl_easy_setopt(easy, CURLOPT_PROXYAUTH, CURLAUTH_ANY);
      curl_easy_setopt(easy, CURLOPT_PROXYUSERNAME, user.c_str());
      curl_easy_setopt(easy, CURLOPT_PROXYPASSWORD, password.c_str());
    }

    const auto seconds = std::chrono::ceil<std::chrono::seconds>(request.limits.silence);
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request.limits.connect.count()));
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_TIME, static_cast<long>(seconds.count()));
    curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS, static_cast<long>(request.limits.total.count()));
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // don't wait for a name server that no longer matters

    curl_easy_setopt(easy, CURLOPT_MAXFILESIZE_LARGE, static_cast<curl_off_t>(receiver.limit));  // if announced
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, &receiver);

    const auto addHeader = [&headers](const char* line) {
      if (curl_slist* const longer = curl_slist_append(headers.get(), line)) {
        (void)headers.release();
        headers.reset(longer);
      }
    };
    addHeader("Expect:");  // a body goes out at once, without asking whether it is welcome
    for (const auto& header : request.headers) addHeader(header.c_str());
    curl_easy_setopt(easy, CURLOPT_HTTPHEADER, headers.get());

    if (const auto* text = std::get_if<std::string>(&request.body)) {
      curl_easy_setopt(easy, CURLOPT_POST, 1L);
      curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(text->size()));
      curl_easy_setopt(easy, CURLOPT_POSTFIELDS, text->data());
    } else if (const auto* multipart = std::get_if<Multipart>(&request.body)) {
      form.reset(curl_mime_init(easy));
      for (const auto& [name, content] : multipart->fields) {
        curl_mimepart* const part = curl_mime_addpart(form.get());
        curl_mime_name(part, name.c_str());
        curl_mime_data(part, content.data(), content.size());
      }
      for (const auto& [name, path] : multipart->files) {
        curl_mimepart* const part = curl_mime_addpart(form.get());
        curl_mime_name(part, name.c_str());
        curl_mime_filename(part, path.c_str());
        auto file = std::make_unique<FilePart>(path);
        if (FilePart::seek(file.get(), 0, SEEK_SET) != CURL_SEEKFUNC_OK) return CURLE_READ_ERROR;
        const auto release = [](void* sent) { delete static_cast<FilePart*>(sent); };
        curl_mime_data_cb(part, file->size, FilePart::read, FilePart::seek, release, file.get());
        (void)file.release();
      }
      curl_easy_setopt(easy, CURLOPT_MIMEPOST, form.get());
    }
    return CURLE_OK;
  }

  int transfer() {
    auto& [mutex, changed, count, running, isClosing] = registry();
    {
      const std::lock_guard lock(mutex);
      if (isClosing) return CURLE_ABORTED_BY_CALLBACK;
      running.insert(this);
    }
    int result = CURLE_ABORTED_BY_CALLBACK;
    curl_multi_add_handle(multi_.get(), easy_.get());
    while (!isAborted_) {
      int active = 0, queued = 0;
      if (curl_multi_perform(multi_.get(), &active) != CURLM_OK) break;
      if (const CURLMsg* const message = curl_multi_info_read(multi_.get(), &queued)) {
        result = message->data.result;
        break;
      }
      curl_multi_poll(multi_.get(), nullptr, 0, 1000, nullptr);
    }
    curl_multi_remove_handle(multi_.get(), easy_.get());
    const std::lock_guard lock(mutex);
    running.erase(this);
    return result;
  }

  const Owned<CURLM, curl_multi_cleanup> multi_;
  const Owned<CURL, curl_easy_cleanup> easy_;
  std::atomic<bool> isAborted_ = false;
};

std::size_t receive(char* data, std::size_t, std::size_t size, void* target) {
  auto& receiver = *static_cast<Session::Receiver*>(target);
  try {
    receiver.isFull = size > receiver.limit - receiver.body.size();
    if (!receiver.isFull) receiver.body.append(data, size);
  } catch (const std::exception&) {
    receiver.isFull = true;
  }
  return receiver.isFull ? 0 : size;
}

std::string originOf(const std::string& url) {
  const auto host = url.find("://");
  return url.substr(0, host == url.npos ? host : url.find_first_of("/?#", host + 3));
}

}  // namespace

/// Sessions between two requests, oldest first.
class Client::Pool {
 public:
  explicit Pool(unsigned fewConnections) : fewConnections_(fewConnections) {}

  std::unique_ptr<Session> take(std::string origin) {
    closeExpired();
    std::unique_lock lock(mutex_);
    const auto find = [&] {
      return std::find_if(idle_.rbegin(), idle_.rend(), [&](const auto& session) { return session->origin == origin; });
    };
    const auto start = steady_clock::now();
    while (busy_.size() >= fewConnections_ && find() == idle_.rend()) {
      const auto patience = std::max(start, lastReply_) + kPatience;
      if (steady_clock::now() >= patience) break;
      returned_.wait_until(lock, patience);
    }
    std::unique_ptr<Session> session;
    if (const auto found = find(); found != idle_.rend()) {
      session = std::move(*found);
      idle_.erase(std::next(found).base());
    } else {
      session = std::make_unique<Session>(std::move(origin));
    }
    busy_.insert(session.get());
    if (isAborted_) session->abort();
    return session;
  }

  /// After a failure the next attempt gets a fresh connection.
  void giveBack(std::unique_ptr<Session> session, bool isReusable) {
    const std::lock_guard lock(mutex_);
    busy_.erase(session.get());
    returned_.notify_all();
    if (!isReusable || session->isAborted()) return;
    lastReply_ = steady_clock::now();
    session->expiry = lastReply_ + idleTimeout_;
    idle_.push_back(std::move(session));
  }

  void abort() {
    const std::lock_guard lock(mutex_);
    isAborted_ = true;
    for (Session* const session : busy_) session->abort();
  }

  void setIdleTimeout(milliseconds timeout) {
    const std::lock_guard lock(mutex_);
    idleTimeout_ = timeout;
  }

  std::optional<steady_clock::time_point> closeExpired() {
    std::vector<std::unique_ptr<Session>> expired;  // closed after the lock is released: that talks to the peer
    const std::lock_guard lock(mutex_);
    const auto firstExpired = std::stable_partition(
        idle_.begin(), idle_.end(), [now = steady_clock::now()](const auto& session) { return session->expiry > now; });
    std::move(firstExpired, idle_.end(), std::back_inserter(expired));
    idle_.erase(firstExpired, idle_.end());
    if (idle_.empty()) return std::nullopt;
    const auto isEarlier = [](const auto& one, const auto& other) { return one->expiry < other->expiry; };
    return (*std::min_element(idle_.begin(), idle_.end(), isEarlier))->expiry;
  }

 private:
  static constexpr milliseconds kPatience{250};

  const unsigned fewConnections_;
  std::mutex mutex_;
  std::condition_variable returned_;
  std::vector<std::unique_ptr<Session>> idle_;
  std::set<Session*> busy_;
  bool isAborted_ = false;
  steady_clock::time_point lastReply_;
  milliseconds idleTimeout_{60'000};
};

Client::Client(unsigned fewConnections) : pool_(std::make_unique<Pool>(fewConnections)) {}
Client::~Client() = default;

Reply Client::perform(const Request& request) {
  const UnderWay counted;
  std::unique_ptr<Session> session;
  Reply reply;
  try {
    session = pool_->take(originOf(request.url));
    reply = session->run(request);
  } catch (const std::exception& e) {
    reply.result = CURLE_OUT_OF_MEMORY;
    reply.error = e.what();
  }
  if (session) pool_->giveBack(std::move(session), reply.result == CURLE_OK);
  return reply;
}

void Client::abort() { pool_->abort(); }
void Client::setIdleTimeout(milliseconds timeout) { pool_->setIdleTimeout(timeout); }
std::optional<steady_clock::time_point> Client::closeExpired() { return pool_->closeExpired(); }

std::string escape(std::string_view text) {
  constexpr std::string_view kPlain = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-._~";
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string result;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (kPlain.find(c) != kPlain.npos)
      result += c;
    else
      result += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return result;
}

std::string encodeForm(const std::map<std::string, std::string>& fields) {
  std::string result;
  for (const auto& [name, content] : fields) {
    result += (result.empty() ? "" : "&") + escape(name) + "=" + escape(content);
  }
  return result;
}

UnderWay::UnderWay() {
  const std::lock_guard lock(registry().mutex);
  ++registry().count;
}

UnderWay::~UnderWay() {
  const std::lock_guard lock(registry().mutex);
  --registry().count;
  registry().changed.notify_all();
}

void drain(milliseconds grace) {
  auto& [mutex, changed, count, running, isClosing] = registry();
  const auto isDone = [&count = count] { return count == 0; };
  std::unique_lock lock(mutex);
  if (changed.wait_for(lock, grace, isDone)) return;
  isClosing = true;  // refuses what would start now, so that this ends
  for (Session* const session : running) session->abort();
  changed.wait_for(lock, std::chrono::seconds(5), isDone);
  isClosing = false;
}

}  // namespace ovra5::http
