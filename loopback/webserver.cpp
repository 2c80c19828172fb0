#include "loopback/webserver.h"

#include <cctype>
#include <utility>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>

#include "base/urlform/urlform.h"
#include "loopback/webapis.h"

namespace loopback {
namespace {

namespace asio = boost::asio;
namespace http = boost::beast::http;

constexpr std::uint64_t kLargestBody = 256u << 20;

/// Takes the text up to the next `mark` off `rest`, and the mark too; all of it when there is no mark.
std::string_view takeUntil(std::string_view& rest, std::string_view mark) {
  const auto taken = rest.substr(0, rest.find(mark));
  rest.remove_prefix(std::min(rest.size(), taken.size() + mark.size()));
  return taken;
}

Parameters readUrlEncoded(std::string_view body) {
  Parameters result;
  ovra5::urlform::read(body, [&](const std::string& name, std::string&& value) { result[name] = std::move(value); });
  return result;
}

/// The value of `; name="…"` in the headers of a part; empty when it isn't there.
std::string attribute(std::string_view headers, const std::string& name) {
  takeUntil(headers, "; " + name + "=\"");
  return std::string(takeUntil(headers, "\""));
}

Parameters readMultipart(std::string_view body, const std::string& boundary) {
  Parameters result;
  takeUntil(body, "--" + boundary);
  while (!body.empty() && !body.starts_with("--")) {  // two more dashes follow the last boundary
    auto part = takeUntil(body, "\r\n--" + boundary);
    const auto headers = takeUntil(part, "\r\n\r\n");
    const auto name = attribute(headers, "name");
    result[name] = part;
    if (const auto file = attribute(headers, "filename"); !file.empty()) result[name + ".filename"] = file;
  }
  return result;
}

Request makeRequest(http::request<http::string_body>& message) {
  Request request;
  request.method = std::string(message.method_string());
  request.path = std::string(message.target());
  request.contentType = std::string(message[http::field::content_type]);
  for (const auto& field : message) {
    std::string name(field.name_string());
    for (char& letter : name) letter = static_cast<char>(std::tolower(static_cast<unsigned char>(letter)));
    request.headers[name] = std::string(field.value());
  }
  request.body = std::move(message.body());
  std::string_view boundary = request.contentType;
  takeUntil(boundary, "boundary=");
  request.parameters =
      boundary.empty() ? readUrlEncoded(request.body) : readMultipart(request.body, std::string(boundary));
  request.action = actionOf(request.parameters);
  return request;
}

http::request<http::string_body> receive(auto& stream, boost::beast::flat_buffer& buffer) {
  http::request_parser<http::string_body> parser;
  parser.body_limit(kLargestBody);
  http::read_header(stream, buffer, parser);
  if (parser.get()[http::field::expect] == "100-continue") {
    http::write(stream, http::response<http::empty_body>(http::status::continue_, parser.get().version()));
  }
  http::read(stream, buffer, parser);
  return parser.release();
}

void send(auto& stream, const Answer& answer, const http::request<http::string_body>& question) {
  http::response<http::string_body> response(static_cast<http::status>(answer.status), question.version());
  response.set(http::field::content_type, answer.body.starts_with('<') ? "text/html" : "application/json");
  for (const auto& [name, value] : answer.headers) response.set(name, value);
  response.keep_alive(question.keep_alive());
  if (answer.isChunked) {
    response.chunked(true);
  } else {
    response.content_length(answer.body.size());
  }
  response.body() = answer.isCutOff ? answer.body.substr(0, answer.body.size() / 2) : answer.body;
  http::write(stream, response);
}

}  // namespace

WebServer::WebServer(boost::asio::ssl::context* tls, Respond respond)
    : tls_(tls),
      respond_(std::move(respond)),
      io_(std::make_unique<asio::io_context>()),
      listener_([this](int socket) { serve(socket); }) {}

WebServer::~WebServer() = default;

void WebServer::serve(int socket) {
  asio::ip::tcp::socket plain(*io_, asio::ip::tcp::v4(), socket);
  plain.set_option(asio::ip::tcp::no_delay(true));
  if (!tls_) return static_cast<void>(answerAll(plain));
  asio::ssl::stream<asio::ip::tcp::socket> stream(std::move(plain), *tls_);
  stream.handshake(asio::ssl::stream_base::server);
  if (answerAll(stream)) stream.shutdown();
}

template <class Stream>
bool WebServer::answerAll(Stream& stream) {
  boost::beast::flat_buffer buffer;
  for (bool keepAlive = true; keepAlive;) {
    auto message = receive(stream, buffer);
    keepAlive = message.keep_alive();
    const auto answer = respond_(makeRequest(message));
    if (!listener_.sleep(answer.delay)) return false;
    send(stream, answer, message);
    if (answer.isCutOff) return false;
  }
  return true;
}

}  // namespace loopback
