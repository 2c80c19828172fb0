#include "src/translation/line.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <utility>

#include <boost/system/system_error.hpp>

#include "base/log/log.h"
#include "src/network/proxy.h"

namespace ovra5::translation {
namespace {

using boost::system::system_error;

constexpr int kNormalClosure = 1000;
constexpr std::size_t kMostNews = 1000;  // unread messages; each further one replaces the last

}  // namespace

struct Line::Inbox {
  Inbox(const Protocol& protocol, std::shared_ptr<CanWaitEvent> changed)
      : protocol(protocol), changed(std::move(changed)) {}

  void put(Heard heard) {
    if (heard.kind == Heard::Nothing) return;
    const std::lock_guard lock(mutex);
    if (news.size() >= kMostNews) news.pop_back();
    news.push_back(std::move(heard));
    changed->notify();
  }

  const Protocol& protocol;
  const std::shared_ptr<CanWaitEvent> changed;
  std::atomic<bool> hasOpened = false;
  std::mutex mutex;
  std::deque<Heard> news;
};

Line::Line(const Protocol& protocol, std::shared_ptr<CanWaitEvent> changed)
    : inbox_(std::make_shared<Inbox>(protocol, std::move(changed))) {}

Line::~Line() {
  try {
    if (hasOpened()) connection_->close(kNormalClosure, "");
  } catch (const system_error&) {  // the service has closed the connection already
  }
}

bool Line::connect(WebsocketClient& client, const Dialogue& dialogue, const http::Proxy& proxy) try {
  connection_ = client.createConnection(dialogue.address);
  for (const auto& [name, value] : dialogue.headers) connection_->appendHeader(name, value);

  auto tunnel = proxy;
  if (const auto scheme = tunnel.host.find("://"); scheme != std::string::npos) tunnel.host.erase(0, scheme + 3);
  if (const auto refusal = applyProxy(*connection_, tunnel)) {
    KT_LOG(logLevel::Error, "[translation] %s %s", refusal->text, refusal->error.message().c_str());
    return false;
  }

  const auto onEnd = [inbox = inbox_](const auto& connection) {
    inbox->put({Heard::Broken, connection->getErrorCode().message() + ", close code " +
                                   std::to_string(connection->getCloseCode()) + " " + connection->getCloseReason()});
  };
  connection_->setFailHandler(onEnd);
  connection_->setCloseHandler(onEnd);
  connection_->setOpenHandler([inbox = inbox_](const auto&) {
    inbox->hasOpened = true;
    inbox->changed->notify();
  });
  connection_->setMessageHandler([inbox = inbox_](const auto&, const auto& message) {
    if (message->getOpcode() == Frame::Text) inbox->put(inbox->protocol.read(message->getPayload()));
  });
  client.connect(connection_);
  return true;
} catch (const std::exception& e) {
  inbox_->put({Heard::Broken, e.what()});
  return true;
}

bool Line::hasOpened() const { return inbox_->hasOpened; }

bool Line::hasNews() const {
  const std::lock_guard lock(inbox_->mutex);
  return !inbox_->news.empty();
}

std::optional<Heard> Line::take() {
  const std::lock_guard lock(inbox_->mutex);
  if (inbox_->news.empty()) return std::nullopt;
  auto heard = std::move(inbox_->news.front());
  inbox_->news.pop_front();
  return heard;
}

void Line::send(const Frame& frame) try {
  connection_->send(frame.payload.data(), frame.payload.size(), frame.opcode);
} catch (const system_error& e) {
  inbox_->put({Heard::Broken, e.what()});
}

}  // namespace ovra5::translation
