#include "tests/simulation/roster.h"

#include <arpa/inet.h>
#include <picojson.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "tests/simulation/conference.h"

namespace simulation {
namespace {

constexpr char kThisMachine[] = "127.0.0.1";

/// `list` holds everybody who is there, whoever spoke last first.
void show(const picojson::array& list) {
  auto& conference = Conference::instance();
  std::vector<std::string> order;
  for (const auto& each : list) order.push_back(each.get("id").to_str());
  for (const auto& key : conference.people()) {
    if (std::find(order.begin(), order.end(), key) == order.end()) conference.leave(key);
  }
  for (const auto& each : list) {
    const auto key = each.get("id").to_str();
    conference.join(key, each.get("name").to_str());
    conference.setCamera(key, each.get("camera").evaluate_as_boolean());
    conference.setShare(key, each.get("share").evaluate_as_boolean());
  }
  conference.setDynamicParticipants(order);
}

}  // namespace

Roster::Roster(const std::string& host) {
  const auto colon = host.find(':');
  if (host.substr(0, colon) != kThisMachine || colon == host.npos) return;
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(std::atoi(host.c_str() + colon + 1)));
  inet_pton(AF_INET, kThisMachine, &address.sin_addr);
  socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
    close(socket_);
    socket_ = -1;
  }
}

Roster::~Roster() {
  if (socket_ >= 0) close(socket_);
}

bool Roster::update() {
  if (socket_ < 0) return false;
  char buffer[4096];
  ssize_t size = 0;
  while ((size = recv(socket_, buffer, sizeof buffer, MSG_DONTWAIT)) > 0) {
    received_.append(buffer, static_cast<std::size_t>(size));
  }
  const bool isOver = size == 0 || (errno != EAGAIN && errno != EINTR);
  for (auto end = received_.find('\n'); end != received_.npos; end = received_.find('\n')) {
    picojson::value list;
    picojson::parse(list, received_.substr(0, end));
    if (list.is<picojson::array>()) show(list.get<picojson::array>());
    received_.erase(0, end + 1);
  }
  return !isOver;
}

}  // namespace simulation
