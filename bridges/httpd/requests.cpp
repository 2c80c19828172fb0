/*
 * Turns the bytes of one HTTP request into the bytes of its response. respond() parses from the
 * start each time and keeps nothing between calls, so the caller passes everything received so
 * far. A complete request goes through answer(), which checks the host, path and method in that
 * order, then to a handler from kRoutes that may ask the sink. write() makes the text of successes
 * and refusals alike.
 */
#include "bridges/httpd/requests.h"

#include <algorithm>
#include <array>
#include <utility>

#include <boost/beast/core/string.hpp>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>

#include "base/bytes/secret.h"
#include "base/urlform/urlform.h"

namespace libktlitehttpd {
namespace {

namespace http = boost::beast::http;
using Request = http::request<http::string_body>;
using Text = boost::beast::string_view;

struct Answer {
  http::status status;
  std::string text = {};
};

Answer answerAlive(const Request&, IKtHttpdEventSink* sink) {
  return {http::status::ok, std::to_string(sink ? sink->onAliveResponse() : 0)};
}

Answer answerJoin(const Request& request, IKtHttpdEventSink* sink) {
  const Text type = request[http::field::content_type];
  // Parameters are cut off first: "application/x-www-form-urlencoded; charset=UTF-8" passes. A
  // missing header reads as empty and is refused.
  if (!boost::beast::iequals(type.substr(0, type.find_first_of("; ")), "application/x-www-form-urlencoded"))
    return {http::status::unsupported_media_type};

  // The order is that of fields[0] to fields[4] below; change both together.
  static constexpr std::array kNames{"token", "portalURI", "entryMethod", "defaultDisplayName", "password"};
  std::array<ZarSecretText, kNames.size()> fields;
  // Unknown names are dropped, a repeated one overwrites the earlier value, and an absent one
  // stays empty.
  ovra5::urlform::read(request.body(), [&](const std::string& name, ZarSecretText value) {
    const auto known = std::ranges::find(kNames, name);
    if (known != kNames.end()) fields[known - kNames.begin()] = std::move(value);
  });
  // The sink gets C strings, so it would see such a field cut short.
  if (std::ranges::any_of(fields, [](const auto& field) { return field.find('\0') != std::string::npos; }))
    return {http::status::bad_request};

  const JoinConferenceInfo info{fields[0].c_str(), fields[1].c_str(), fields[2].c_str(), fields[3].c_str(),
                                fields[4].c_str()};
  return {http::status::ok, sink && sink->onRequestJoinConfernce(info) ? "yes" : "no"};
}

// The first row with the path decides, so a second method for the same path would get 405.
constexpr struct Route {
  const char* path;
  http::verb method;
  Answer (*answer)(const Request&, IKtHttpdEventSink*);
} kRoutes[] = {{"/alive", http::verb::get, answerAlive}, {"/join", http::verb::post, answerJoin}};

/// Checks the Host header. Any other name is that of a web site whose DNS record points to this computer.
bool isThisComputer(Text host) {
  // "localhost:8080" has its last non-digit at the colon and becomes "localhost"; "[::1]" ends in
  // a bracket and stays whole.
  const auto beforePort = host.find_last_not_of("0123456789");
  if (beforePort != Text::npos && host[beforePort] == ':') host = host.substr(0, beforePort);
  return boost::beast::iequals(host, "localhost") || host == "127.0.0.1" || host == "[::1]";
}

Answer answer(const Request& request, IKtHttpdEventSink* sink) {
  if (request.count(http::field::host) != 1 || !isThisComputer(request[http::field::host]))
    return {http::status::forbidden};
  const Text path = request.target().substr(0, request.target().find('?'));
  const auto route = std::ranges::find_if(kRoutes, [&](const Route& row) { return path == row.path; });
  if (route == std::end(kRoutes)) return {http::status::not_found};
  if (route->method != request.method()) return {http::status::method_not_allowed};
  // Whatever the sink throws becomes a 500 here and doesn't reach the caller.
  try {
    return route->answer(request, sink);
  } catch (...) {
    return {http::status::internal_server_error};
  }
}

/// The page that asks has another origin, the meeting service's, so it needs the CORS header to read the answer.
std::string write(const Answer& answer) {
  return "HTTP/1.1 " + std::to_string(static_cast<int>(answer.status)) + " " +
         std::string(http::obsolete_reason(answer.status)) +
         "\r\nAccess-Control-Allow-Origin: *\r\nCache-Control: no-store\r\nConnection: close"
         "\r\nContent-Type: text/plain\r\nContent-Length: " +
         std::to_string(answer.text.size()) + "\r\n\r\n" + answer.text;
}

}  // namespace

std::optional<std::string> respond(std::string_view received, IKtHttpdEventSink* sink) {
  // From here on, a size equal to kLargestRequest means that the limit is reached.
  received = received.substr(0, kLargestRequest);
  http::request_parser<http::string_body> parser;
  parser.header_limit(kLargestRequest);
  parser.body_limit(kLargestRequest);

  boost::system::error_code error;
  // One put() may stop after the head, so the loop hands over what is left until the parser is
  // done or reports an error.
  for (auto rest = received; !rest.empty() && !error && !parser.is_done();)
    rest.remove_prefix(parser.put(boost::asio::buffer(rest.data(), rest.size()), error));

  const bool isUnfinished = !error || error == http::error::need_more;
  std::optional<std::string> response;
  if (!error && parser.is_done()) {
    response = write(answer(parser.get(), sink));
  } else if (error == http::error::body_limit || received.size() == kLargestRequest) {
    // Further bytes would be cut off above, so waiting for them could never complete the request.
    response = write({http::status::payload_too_large});
  } else if (!isUnfinished) {
    response = write({http::status::bad_request});
  }
  // The parser has its own copy of the form, with token and password. The response no longer needs
  // it.
  ZarWipe(parser.get().body());
  return response;
}

}  // namespace libktlitehttpd
