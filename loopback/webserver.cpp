#include "loopback/webserver.h"

#include <utility>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>

namespace loopback {
namespace {

namespace asio = boost::asio;
namespace http = boost::beast::http;

std::string decode(std::string_view text) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '%' && i + 2 < text.size()) {
      result += static_cast<char>(std::stoi(std::string(text.substr(i + 1, 2)), nullptr, 16));
      i += 2;
    } else {
      result += text[i] == '+' ? ' ' : text[i];
    }
  }
  return result;
}

/// The text between two marks; the rest begins after the second.
std::string_view between(std::string_view& rest, std::string_view first, std::string_view second) {
  const auto begin = rest.find(first);
  if (begin == rest.npos) return rest = {};
  const auto end = rest.find(second, begin + first.size());
  if (end == rest.npos) return rest = {};
  const auto result = rest.substr(begin + first.size(), end - begin - first.size());
  rest.remove_prefix(end + second.size());
  return result;
}

void readForm(Request& request) {
  std::string_view rest = request.body;
  constexpr std::string_view kBoundary = "boundary=";
  if (const auto at = request.contentType.find(kBoundary); at != std::string::npos) {
    const auto mark = "\r\n--" + request.contentType.substr(at + kBoundary.size());
    const auto first = mark.substr(2);
    while (!rest.empty()) {
      auto head = between(rest, "name=\"", "\r\n\r\n");
      const auto name = head.substr(0, head.find('"'));
      const auto end = rest.find(mark);
      if (name.empty() || end == rest.npos) break;
      request.parameters[std::string(name)] = rest.substr(0, end);
      if (auto file = head; !between(file, "filename=\"", "\"").empty()) {
        request.parameters[std::string(name) + ".filename"] = between(head, "filename=\"", "\"");
      }
      rest.remove_prefix(end + 2);
    }
  } else {
    while (!rest.empty()) {
      const auto field = rest.substr(0, rest.find('&'));
      const auto name = field.substr(0, field.find('='));
      request.parameters[decode(name)] = name.size() < field.size() ? decode(field.substr(name.size() + 1)) : "";
      rest.remove_prefix(std::min(rest.size(), field.size() + 1));
    }
  }
  for (const auto& [name, content] : request.parameters) {
    if (name.starts_with("action_")) request.action = name;
  }
}

}  // namespace

WebServer::WebServer(boost::asio::ssl::context& tls, Respond respond)
    : tls_(tls), respond_(std::move(respond)), listener_([this](int socket) { serve(socket); }) {}

void WebServer::serve(int socket) {
  asio::io_context io;
  asio::ssl::stream<asio::ip::tcp::socket> stream(asio::ip::tcp::socket(io, asio::ip::tcp::v4(), socket), tls_);
  stream.next_layer().set_option(asio::ip::tcp::no_delay(true));
  stream.handshake(asio::ssl::stream_base::server);
  boost::beast::flat_buffer buffer;
  for (bool keepAlive = true; keepAlive;) {
    http::request_parser<http::string_body> parser;
    parser.body_limit(std::uint64_t{256} << 20);
    http::read(stream, buffer, parser);
    auto& message = parser.get();
    keepAlive = message.keep_alive();
    Request request{std::string(message.method_string()),
                    std::string(message.target()),
                    std::string(message[http::field::content_type]),
                    std::move(message.body()),
                    {},
                    {}};
    readForm(request);

    const auto answer = respond_(request);
    if (answer.delay.count() > 0 && !listener_.sleep(answer.delay)) return;
    http::response<http::string_body> response(static_cast<http::status>(answer.status), message.version());
    response.set(http::field::content_type, "application/json");
    response.keep_alive(keepAlive);
    if (answer.isChunked)
      response.chunked(true);
    else
      response.content_length(answer.body.size());
    response.body() = answer.body.substr(0, answer.isCutOff ? answer.body.size() / 2 : answer.body.npos);
    http::write(stream, response);
    if (answer.isCutOff) return;
  }
  stream.shutdown();
}

}  // namespace loopback
