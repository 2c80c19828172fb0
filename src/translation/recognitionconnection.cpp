#include "src/translation/recognitionconnection.h"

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
constexpr std::size_t kMostEvents = 1000;  // unread messages; each further one replaces the last

}  // namespace

struct RecognitionConnection::Inbox {
  Inbox(const Protocol& protocol, std::shared_ptr<CanWaitEvent> changed)
      : protocol(protocol), changed(std::move(changed)) {}

  void put(RecognitionEvent event) {
    if (event.kind == RecognitionEvent::Nothing) return;
    const std::lock_guard lock(mutex);
    if (events.size() >= kMostEvents) events.pop_back();
    events.push_back(std::move(event));
    changed->notify();
  }

  const Protocol& protocol;
  const std::shared_ptr<CanWaitEvent> changed;
  std::atomic<bool> hasOpened = false;
  std::mutex mutex;
  std::deque<RecognitionEvent> events;
};

RecognitionConnection::RecognitionConnection(const Protocol& protocol, std::shared_ptr<CanWaitEvent> changed)
    : inbox_(std::make_shared<Inbox>(protocol, std::move(changed))) {}

RecognitionConnection::~RecognitionConnection() {
  try {
    if (hasOpened()) connection_->close(kNormalClosure, "");
  } catch (const system_error&) {  // the service has closed the connection already
  }
}

bool RecognitionConnection::connect(WebsocketClient& client, const ConnectionSetup& setup,
                                    const http::Proxy& proxy) try {
  connection_ = client.createConnection(setup.address);
  for (const auto& [name, value] : setup.headers) connection_->appendHeader(name, value);

  auto tunnel = proxy;
  if (const auto scheme = tunnel.host.find("://"); scheme != std::string::npos) tunnel.host.erase(0, scheme + 3);
  if (const auto refusal = applyProxy(*connection_, tunnel)) {
    KT_LOG(logLevel::Error, "[translation] %s %s", refusal->text, refusal->error.message().c_str());
    return false;
  }

  const auto onEnd = [inbox = inbox_](const auto& connection) {
    inbox->put({RecognitionEvent::Broken, connection->getErrorCode().message() + ", close code " +
                                              std::to_string(connection->getCloseCode()) + " " +
                                              connection->getCloseReason()});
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
  inbox_->put({RecognitionEvent::Broken, e.what()});
  return true;
}

bool RecognitionConnection::hasOpened() const { return inbox_->hasOpened; }

bool RecognitionConnection::hasEvent() const {
  const std::lock_guard lock(inbox_->mutex);
  return !inbox_->events.empty();
}

std::optional<RecognitionEvent> RecognitionConnection::take() {
  const std::lock_guard lock(inbox_->mutex);
  if (inbox_->events.empty()) return std::nullopt;
  auto event = std::move(inbox_->events.front());
  inbox_->events.pop_front();
  return event;
}

void RecognitionConnection::send(const Frame& frame) try {
  connection_->send(frame.payload.data(), frame.payload.size(), frame.opcode);
} catch (const system_error& e) {
  inbox_->put({RecognitionEvent::Broken, e.what()});
}

}  // namespace ovra5::translation
