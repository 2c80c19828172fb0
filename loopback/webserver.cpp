#include "loopback/webserver.h"

#include <charconv>
#include <utility>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>

#include "loopback/webapis.h"

namespace loopback {
namespace {

namespace asio = boost::asio;
namespace http = boost::beast::http;

using Stream = asio::ssl::stream<asio::ip::tcp::socket>;

constexpr std::uint64_t kLargestBody = 256u << 20;

/// Takes the text up to the next `mark` off `rest`, and the mark too; all of it when there is no mark.
std::string_view takeUntil(std::string_view& rest, std::string_view mark) {
  const auto taken = rest.substr(0, rest.find(mark));
  rest.remove_prefix(std::min(rest.size(), taken.size() + mark.size()));
  return taken;
}

/// Undoes the escapes of a form. A "%" that begins none stands for itself.
std::string decode(std::string_view text) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto digits = text.substr(i + 1, 2);
    unsigned char byte = 0;
    const auto parsed = std::from_chars(digits.data(), digits.data() + digits.size(), byte, 16);
    if (text[i] == '%' && parsed.ptr - digits.data() == 2) {
      result += static_cast<char>(byte);
      i += digits.size();
    } else {
      result += text[i] == '+' ? ' ' : text[i];
    }
  }
  return result;
}

Parameters readUrlEncoded(std::string_view body) {
  Parameters result;
  while (!body.empty()) {
    auto field = takeUntil(body, "&");
    const auto name = decode(takeUntil(field, "="));
    result[name] = decode(field);
  }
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
  request.body = std::move(message.body());
  std::string_view boundary = request.contentType;
  takeUntil(boundary, "boundary=");
  request.parameters =
      boundary.empty() ? readUrlEncoded(request.body) : readMultipart(request.body, std::string(boundary));
  request.action = actionOf(request.parameters);
  return request;
}

http::request<http::string_body> receive(Stream& stream, boost::beast::flat_buffer& buffer) {
  http::request_parser<http::string_body> parser;
  parser.body_limit(kLargestBody);
  http::read_header(stream, buffer, parser);
  if (parser.get()[http::field::expect] == "100-continue") {
    http::write(stream, http::response<http::empty_body>(http::status::continue_, parser.get().version()));
  }
  http::read(stream, buffer, parser);
  return parser.release();
}

void send(Stream& stream, const Answer& answer, const http::request<http::string_body>& question) {
  http::response<http::string_body> response(static_cast<http::status>(answer.status), question.version());
  response.set(http::field::content_type, answer.body.starts_with('<') ? "text/html" : "application/json");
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

WebServer::WebServer(boost::asio::ssl::context& tls, Respond respond)
    : tls_(tls),
      respond_(std::move(respond)),
      io_(std::make_unique<asio::io_context>()),
      listener_([this](int socket) { serve(socket); }) {}

WebServer::~WebServer() = default;

void WebServer::serve(int socket) {
  Stream stream(asio::ip::tcp::socket(*io_, asio::ip::tcp::v4(), socket), tls_);
  stream.next_layer().set_option(asio::ip::tcp::no_delay(true));
  stream.handshake(asio::ssl::stream_base::server);
  boost::beast::flat_buffer buffer;
  for (bool keepAlive = true; keepAlive;) {
    auto message = receive(stream, buffer);
    keepAlive = message.keep_alive();
    const auto answer = respond_(makeRequest(message));
    if (!listener_.sleep(answer.delay)) return;
    send(stream, answer, message);
    if (answer.isCutOff) return;
  }
  stream.shutdown();
}

}  // namespace loopback
