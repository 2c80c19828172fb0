#include "base/http/session.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <new>

#include "base/tls/trust.h"
#include "platform/network/keepalive.h"
#include "platform/network/url.h"
#include "platform/process/closeonexec.h"
#include "platform/text/neutrallocale.h"

namespace ovra5::http {
namespace {

void freeHeaders(curl_slist* list) {
  for (const curl_slist* line = list; line; line = line->next) explicit_bzero(line->data, std::strlen(line->data));
  curl_slist_free_all(list);
}

using HeaderList = Owned<curl_slist, freeHeaders>;
using Form = Owned<curl_mime, curl_mime_free>;

constexpr int kLongestPollMs = 1000;  // libcurl wakes earlier for its own time-outs

/// Collects the body of a reply, up to the request's limit.
struct Receiver {
  static std::size_t write(char* data, std::size_t /*always 1*/, std::size_t size, void* self) {
    auto& receiver = *static_cast<Receiver*>(self);
    receiver.isFull = !receiver.take({data, size});
    return receiver.isFull ? 0 : size;
  }

  bool take(std::string_view block) try {
    if (block.size() > request.limits.replySize - body.size()) return false;
    body += block;
    if (request.onReceived) request.onReceived(block.size(), body.size());
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }

  const Request& request;
  std::string& body;
  bool isFull = false;
};

/// A file as it was when the request began: a log may grow while it is sent, but its length has been announced.
struct FilePart {
  explicit FilePart(const std::string& path) : stream(path, std::ios::binary | std::ios::ate), size(stream.tellg()) {
    stream.seekg(0);
  }

  static std::size_t read(char* to, std::size_t /*always 1*/, std::size_t room, void* self) {
    auto& file = *static_cast<FilePart*>(self);
    const auto length = std::min(file.size - file.offset, static_cast<curl_off_t>(room));
    if (!file.stream.read(to, length)) return CURL_READFUNC_ABORT;  // it has become shorter
    file.offset += length;
    return static_cast<std::size_t>(length);
  }

  /// For a body that is sent again, after a proxy has asked for credentials for instance.
  static int seek(void* self, curl_off_t offset, int /*always from the beginning*/) {
    auto& file = *static_cast<FilePart*>(self);
    file.offset = offset;
    file.stream.clear();
    return file.stream.seekg(offset) ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
  }

  static void destroy(void* self) { delete static_cast<FilePart*>(self); }

  std::ifstream stream;
  const curl_off_t size;
  curl_off_t offset = 0;
};

/// libcurl asks for an SSL context for each handshake without saying whether that is with the proxy or the server.
/// Behind a TLS proxy, the handshake with the server is the one after the tunnel has opened.
struct Trust {
  tls::Authorities next() {
    long tunnel = 0;
    curl_easy_getinfo(easy, CURLINFO_HTTP_CONNECTCODE, &tunnel);
    return proxy.usesTls && tunnel / 100 != 2 ? tls::Authorities{} : servers;
  }

  CURL* const easy;
  const Proxy& proxy;
  const tls::Authorities& servers;
};

CURLcode applyTrust(CURL*, void* sslContext, void* trust) {
  SSL_CTX* const context = static_cast<SSL_CTX*>(sslContext);
  // Many servers close the connection without a close_notify. Whether a reply is complete, libcurl knows by its length.
  SSL_CTX_set_options(context, SSL_OP_IGNORE_UNEXPECTED_EOF);
  try {
    const bool isLoaded = tls::applyTrust(context, static_cast<Trust*>(trust)->next());
    return isLoaded ? CURLE_OK : CURLE_SSL_CACERT_BADFILE;
  } catch (const std::exception&) {
    return CURLE_SSL_CACERT_BADFILE;
  }
}

int prepareSocket(void*, curl_socket_t socket, curlsocktype) {
  ovra5::platform::setCloseOnExec(socket);
  ovra5::platform::limitSegments(socket);
  return CURL_SOCKOPT_OK;
}

void setVerification(CURL* easy, Trust& trust) {
  curl_easy_setopt(easy, CURLOPT_SSL_VERIFYPEER, 1L);
  curl_easy_setopt(easy, CURLOPT_SSL_VERIFYHOST, 2L);
  // The authorities come from the shared store; libcurl would read its own for every connection.
  curl_easy_setopt(easy, CURLOPT_CAINFO, nullptr);
  curl_easy_setopt(easy, CURLOPT_CAPATH, nullptr);
  curl_easy_setopt(easy, CURLOPT_SSL_CTX_FUNCTION, applyTrust);
  curl_easy_setopt(easy, CURLOPT_SSL_CTX_DATA, &trust);
  curl_easy_setopt(easy, CURLOPT_CA_CACHE_TIMEOUT, 0L);  // or the server would be verified with the proxy's CA store
  curl_easy_setopt(easy, CURLOPT_PROXY_CAINFO, nullptr);
  curl_easy_setopt(easy, CURLOPT_PROXY_CAPATH, nullptr);
}

void setProxy(CURL* easy, const Proxy& proxy) {
  // Set even when empty: that overrides the environment.
  curl_easy_setopt(easy, CURLOPT_PROXY, ZarUrlHost(proxy.host).c_str());
  if (proxy.host.empty()) return;
  curl_easy_setopt(easy, CURLOPT_NOPROXY, "");  // or $no_proxy would lead requests past the proxy
  curl_easy_setopt(easy, CURLOPT_PROXYPORT, static_cast<long>(proxy.port));
  if (proxy.usesTls) curl_easy_setopt(easy, CURLOPT_PROXYTYPE, CURLPROXY_HTTPS);
  if (proxy.alwaysTunnels) curl_easy_setopt(easy, CURLOPT_HTTPPROXYTUNNEL, 1L);
  // With Negotiate libcurl never uses the password, only a Kerberos ticket, and it would prefer that to other schemes.
  const unsigned long schemes = proxy.user.empty() ? CURLAUTH_ANY : CURLAUTH_ANY & ~CURLAUTH_NEGOTIATE;
  curl_easy_setopt(easy, CURLOPT_PROXYAUTH, schemes);
  curl_easy_setopt(easy, CURLOPT_PROXYUSERNAME, proxy.user.c_str());
  curl_easy_setopt(easy, CURLOPT_PROXYPASSWORD, proxy.password.c_str());
}

/// Whether the proxy offers nothing but Negotiate, which takes a Kerberos ticket and no password.
bool offersOnlyNegotiate(CURL* easy) {
  long offered = 0;
  curl_easy_getinfo(easy, CURLINFO_PROXYAUTH_AVAIL, &offered);
  return offered == CURLAUTH_NEGOTIATE;
}

/// Whether a kept connection ended just as the request went out. libcurl repeats the request itself when an HTTP/1.1
/// connection was closed, but not with HTTP/2, and not when the server took its leave with a 408: that was sent before
/// the request, and isn't its answer.
bool wasLeftBefore(CURL* easy, CURLcode result) {
  constexpr long kRequestTimeout = 408;
  long status = 0, newConnections = 0;
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
  curl_easy_getinfo(easy, CURLINFO_NUM_CONNECTS, &newConnections);
  return newConnections == 0 && (result == CURLE_HTTP2 || status == kRequestTimeout);
}

/// From 8.8 on libcurl drops the "?" of an empty query, and so asks for another URL.
void keepEmptyQuery(CURL* easy, const Request& request) {
  auto url = ZarUrlParse(request.url);
  if (!url || !url->path.ends_with('?') || url->path.find('#') != url->path.npos) return;
  if (url->path.starts_with('?')) url->path.insert(0, 1, '/');
  const bool isForProxy = url->scheme == "http" && !request.proxy.host.empty() && !request.proxy.alwaysTunnels;
  curl_easy_setopt(easy, CURLOPT_REQUEST_TARGET, (isForProxy ? ZarUrlFormat(*url) : url->path).c_str());
}

void setLimits(CURL* easy, const Limits& limits) {
  const auto silence = std::chrono::ceil<std::chrono::seconds>(limits.silence);
  curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(limits.connect.count()));
  curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);  // byte per second
  curl_easy_setopt(easy, CURLOPT_LOW_SPEED_TIME, static_cast<long>(silence.count()));
  curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS, static_cast<long>(limits.total.count()));
  curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // don't wait for a name server that no longer matters
  curl_easy_setopt(easy, CURLOPT_MAXFILESIZE_LARGE, static_cast<curl_off_t>(limits.replySize));  // where announced
}

HeaderList makeHeaders(const std::vector<std::string>& lines) {
  HeaderList list(curl_slist_append(nullptr, "Expect:"));  // a body goes out without asking whether it is welcome
  if (!list) throw std::bad_alloc();
  for (const auto& line : lines) {
    if (!curl_slist_append(list.get(), line.c_str())) throw std::bad_alloc();
  }
  return list;
}

/// Null when a file can't be opened.
Form makeForm(CURL* easy, const Multipart& content) {
  Form form(curl_mime_init(easy));
  const auto addPart = [&form](const std::string& name) {
    curl_mimepart* const part = curl_mime_addpart(form.get());
    if (!part || curl_mime_name(part, name.c_str()) != CURLE_OK) throw std::bad_alloc();
    return part;
  };
  for (const auto& [name, text] : content.fields) curl_mime_data(addPart(name), text.data(), text.size());
  for (const auto& [name, path] : content.files) {
    auto file = std::make_unique<FilePart>(path);
    if (!file->stream || std::filesystem::is_directory(path)) return nullptr;  // which opens like a file
    curl_mimepart* const part = addPart(name);
    const curl_off_t size = file->size;
    curl_mime_filename(part, path.c_str());
    curl_mime_data_cb(part, size, FilePart::read, FilePart::seek, FilePart::destroy, file.release());
  }
  return form;
}

Failure causeOf(CURL* easy, CURLcode result) {
  long tunnel = 0, schemes = 0;
  curl_easy_getinfo(easy, CURLINFO_HTTP_CONNECTCODE, &tunnel);
  curl_easy_getinfo(easy, CURLINFO_PROXYAUTH_AVAIL, &schemes);
  if (result == CURLE_OPERATION_TIMEDOUT) return Failure::TimedOut;
  if (result == CURLE_AUTH_ERROR) return Failure::ProxyAuthentication;
  if (tunnel == 401) return Failure::ProxyCredentials;  // with which some proxies answer a wrong password
  if (tunnel == 407) return schemes != 0 ? Failure::ProxyCredentials : Failure::ProxyScheme;
  if (result == CURLE_SSL_CONNECT_ERROR) return Failure::Handshake;
  if (result == CURLE_PEER_FAILED_VERIFICATION || result == CURLE_SSL_CACERT_BADFILE) return Failure::Certificate;
  return Failure::Other;
}

/// Nothing tells us that the network has changed while a connection was idle. From now on the connection breaks when
/// sent data isn't acknowledged within 4 s, and libcurl then repeats the request on a new one.
void setTcpUserTimeout(CURL* easy) {
  constexpr int kUnacknowledgedMs = 4'000;
  curl_socket_t socket = CURL_SOCKET_BAD;
  if (curl_easy_getinfo(easy, CURLINFO_ACTIVESOCKET, &socket) != CURLE_OK || socket == CURL_SOCKET_BAD) return;
  setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &kUnacknowledgedMs, sizeof kUnacknowledgedMs);
}

bool hasLineEnd(const std::string& text) { return text.find_first_of("\r\n") != text.npos; }

}  // namespace

Session::Session(const tls::Authorities& authorities) : authorities_(authorities) {
  // Never undone: a detached transfer may outlive the statics of the process.
  [[maybe_unused]] static const CURLcode setUp = curl_global_init(CURL_GLOBAL_ALL);
  multi_.reset(curl_multi_init());
  easy_.reset(curl_easy_init());
  if (!multi_ || !easy_) throw std::bad_alloc();
}

Reply Session::run(const Request& request) {
  CURL* const easy = easy_.get();
  if (hasLineEnd(request.method) || std::ranges::any_of(request.headers, hasLineEnd)) {
    return Reply::failure(CURLE_BAD_FUNCTION_ARGUMENT, "A header has a line end in it");  // libcurl would pass it on
  }
  const HeaderList headers = makeHeaders(request.headers);
  Form form;
  if (const auto* const multipart = std::get_if<Multipart>(&request.body)) {
    form = makeForm(easy, *multipart);
    if (!form) return Reply::failure(CURLE_READ_ERROR);
    curl_easy_setopt(easy, CURLOPT_MIMEPOST, form.get());
  } else if (const auto* const text = std::get_if<std::string>(&request.body)) {
    curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(text->size()));
    curl_easy_setopt(easy, CURLOPT_POSTFIELDS, text->data());
  }

  Reply reply;
  Receiver receiver{request, reply.body};
  char error[CURL_ERROR_SIZE] = "";
  curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, prepareSocket);
  curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(easy, CURLOPT_DEFAULT_PROTOCOL, "https");  // or a URL without a scheme would go over plain HTTP
  curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());
  curl_easy_setopt(easy, CURLOPT_HTTPHEADER, headers.get());
  curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, Receiver::write);
  curl_easy_setopt(easy, CURLOPT_WRITEDATA, &receiver);
  curl_easy_setopt(easy, CURLOPT_ERRORBUFFER, error);
  if (request.method == "HEAD") {
    curl_easy_setopt(easy, CURLOPT_NOBODY, 1L);
  } else if (!request.method.empty()) {
    curl_easy_setopt(easy, CURLOPT_CUSTOMREQUEST, request.method.c_str());
  }
  Trust trust{easy, request.proxy, authorities_};
  setVerification(easy, trust);
  setProxy(easy, request.proxy);
  keepEmptyQuery(easy, request);
  setLimits(easy, request.limits);

  CURLcode result = transfer();
  const auto repeatWith = [&](CURLoption option, long value) {
    reply.body.clear();
    receiver.isFull = false;
    curl_easy_setopt(easy, option, value);
    result = transfer();
  };
  if (wasLeftBefore(easy, result)) repeatWith(CURLOPT_FRESH_CONNECT, 1L);
  if (!request.proxy.user.empty() && offersOnlyNegotiate(easy)) repeatWith(CURLOPT_PROXYAUTH, CURLAUTH_NEGOTIATE);
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &reply.status);
  const char* location = nullptr;
  if (curl_easy_getinfo(easy, CURLINFO_REDIRECT_URL, &location) == CURLE_OK && location) reply.location = location;
  for (curl_header* one = nullptr; (one = curl_easy_nextheader(easy, CURLH_HEADER, -1, one));)
    reply.headers.emplace_back(one->name, one->value);
  const Failure cause = causeOf(easy, result);
  curl_easy_reset(easy);  // no option of this request, and no pointer into it, reaches the next one

  if (receiver.isFull) return Reply::failure(CURLE_FILESIZE_EXCEEDED);
  if (result == CURLE_OK) return reply;
  auto failed = Reply::failure(result, error);
  failed.cause = cause;
  return failed;
}

void Session::abort() {
  isAborted_ = true;
  curl_multi_wakeup(multi_.get());
}

CURLcode Session::transfer() {
  const platform::NeutralLocale locale;  // libcurl decodes host names by the locale
  if (curl_multi_add_handle(multi_.get(), easy_.get()) != CURLM_OK) return CURLE_OUT_OF_MEMORY;
  CURLcode result = CURLE_ABORTED_BY_CALLBACK;
  while (!isAborted_) {
    int running = 0;
    if (curl_multi_perform(multi_.get(), &running) != CURLM_OK) break;
    int furtherMessages = 0;
    if (const CURLMsg* const end = curl_multi_info_read(multi_.get(), &furtherMessages)) {
      result = end->data.result;
      break;
    }
    if (curl_multi_poll(multi_.get(), nullptr, 0, kLongestPollMs, nullptr) != CURLM_OK) break;
  }
  if (result == CURLE_OK) setTcpUserTimeout(easy_.get());
  curl_multi_remove_handle(multi_.get(), easy_.get());
  return result;
}

}  // namespace ovra5::http
