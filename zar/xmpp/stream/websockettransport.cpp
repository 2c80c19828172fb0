#include "zar/xmpp/stream/websockettransport.h"

#include <deque>
#include <utility>

#include "base/zarnet/layer.h"
#include "zar/xmpp/stream/log.h"
#include "zar/xmpp/stream/websocket/websocketclient.h"

namespace {

using Client = ZarXmppWebSocketClient;

class Layer final : public ZarLayer {
 public:
  Layer(const std::string& uri, const std::string& subprotocol) : client_(uri, subprotocol, outgoing_) {}

 private:
  ZarLayerStep begin(ZarConnection& below) override {
    return client_.begin() && flush(below) ? ZarLayerStep{} : ZarLayerStep{.failure = kZarXmppWebSocketSendFailed};
  }

  ZarLayerStep received(ZarConnection& below, std::string_view data) override {
    if (!data.empty()) client_.received(data.data(), data.size());
    for (auto& message : client_.takeMessages()) waiting_.push_back(std::move(message));
    const bool isSent = flush(below);  // the answers to pings and to the end
    ZarLayerStep step{.opens = client_.state() != Client::State::Opening && !std::exchange(isOpen_, true)};
    if (client_.state() == Client::State::Closed && step.opens) return fail(kZarXmppWebSocketRefused);
    if (!waiting_.empty()) {
      message_ = std::move(waiting_.front());
      waiting_.pop_front();
      step.upward = message_;
    }
    step.hasMore = !waiting_.empty();
    if (step.hasMore) return step;
    if (client_.state() == Client::State::Closed) step.failure = kZarXmppWebSocketClosed;
    if (!isSent) step.failure = kZarXmppWebSocketSendFailed;
    return step;
  }

  int send(ZarConnection& below, std::span<const std::string_view> parts) override {
    std::string message;
    for (const auto part : parts) message += part;
    return client_.send(message) && flush(below) ? 0 : kZarXmppWebSocketSendFailed;
  }

  ZarLayerStep fail(int status) {
    ZAR_LOG(ZarXmppStreamLog, Warning, "No WebSocket: %s", client_.reason().c_str());
    return {.failure = status};
  }

  bool flush(ZarConnection& below) {
    const bool isSent = outgoing_.empty() || below.send(outgoing_);
    outgoing_.clear();
    return isSent;
  }

  std::string outgoing_;  // outlives the client, which writes to it
  Client client_;
  std::deque<std::string> waiting_;
  std::string message_;
  bool isOpen_ = false;
};

}  // namespace

std::shared_ptr<ZarTransport> ZarXmppWebSocketTransportConstruct(std::shared_ptr<ZarTransport> lower,
                                                                 ZarXmppWebSocketTarget target,
                                                                 std::shared_ptr<ovra5::Clock> clock) {
  if (!lower) return nullptr;
  const std::string name = "WS/" + lower->name();
  const bool isSecure = target.isSecure;
  const auto plan = [target = std::move(target)](const ZarTransportAddress& local) {
    return ZarLayerSocketPlan{.lowerSettings = local.settings, .outgoing = [target](const ZarTransportAddress& remote) {
                                const std::string scheme = target.isSecure ? "wss://" : "ws://";
                                return std::make_unique<Layer>(scheme + ZarTransportAddressFormat(remote) + target.path,
                                                               target.subprotocol);
                              }};
  };
  return ZarLayerTransportConstruct({.name = name,
                                     .plugIn = "WebSocket",
                                     .log = ZarXmppStreamLog,
                                     .title = "WebSocket",
                                     .plan = plan,
                                     .keepsMessages = true,
                                     .isSecure = isSecure},
                                    std::move(lower), std::move(clock));
}
