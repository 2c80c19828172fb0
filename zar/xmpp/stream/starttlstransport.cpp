#include "zar/xmpp/stream/starttlstransport.h"

#include <utility>

#include "base/zarnet/layer.h"
#include "zar/xmpp/stream/framing.h"
#include "zar/xmpp/stream/log.h"

namespace {

class Layer final : public ZarLayer {
 public:
  explicit Layer(std::string domain) : domain_(std::move(domain)) {}

 private:
  ZarLayerStep begin(ZarConnection& below) override { return say(below, ZarXmppOpeningTag(domain_, "jabber:client")); }

  ZarLayerStep received(ZarConnection& below, std::string_view data) override {
    if (isOpen_) return {.upward = data};
    if (reader_.feed(data) && !isRefused_) {
      // Drops plain text that follows the server's <proceed/>: TLS begins with our message, so it can't be genuine.
      if (isOpen_) return {.opens = true};
      return std::exchange(isOffered_, false) ? say(below, "<starttls xmlns='urn:ietf:params:xml:ns:xmpp-tls'/>")
                                              : ZarLayerStep{};
    }
    ZAR_LOG(ZarXmppStreamLog, Warning, "The server of %s doesn't take TLS", domain_.c_str());
    return {.failure = kZarXmppStartTlsRefused};
  }

  int send(ZarConnection& below, std::span<const std::string_view> parts) override {
    return below.send(parts) ? 0 : kZarXmppStartTlsSendFailed;
  }

  void take(const ZarXmppStreamPart* part) {
    if (!part || isRefused_ || isOpen_) return;
    const auto* features = std::get_if<ZarXmppStreamPart::kFeatures>(&part->content);
    isOffered_ = features && features->starttls;
    isOpen_ = part->content.index() == ZarXmppStreamPart::kProceed;
    isRefused_ = !isOffered_ && !isOpen_ && part->content.index() != 0;
  }

  static ZarLayerStep say(ZarConnection& below, std::string_view text) {
    return below.send(text) ? ZarLayerStep{} : ZarLayerStep{.failure = kZarXmppStartTlsSendFailed};
  }

  const std::string domain_;
  ZarXmppStreamReader reader_{[this](const ZarXmppStreamPart* part, bool) { take(part); }};
  bool isOffered_ = false, isOpen_ = false, isRefused_ = false;
};

}  // namespace

std::shared_ptr<ZarTransport> ZarXmppStartTlsTransportConstruct(std::shared_ptr<ZarTransport> lower, std::string domain,
                                                                std::shared_ptr<ovra5::Clock> clock) {
  const auto plan = [domain = std::move(domain)](const ZarTransportAddress& local) {
    return ZarLayerSocketPlan{.lowerSettings = local.settings,
                              .outgoing = [domain](const auto&) { return std::make_unique<Layer>(domain); }};
  };
  return ZarLayerTransportConstruct({"StartTLS", "StartTLS", ZarXmppStreamLog, "StartTLS", plan}, std::move(lower),
                                    std::move(clock));
}
