#include "zar/conferenceserver/reravedaza/tcptransport.h"

#include <utility>
#include <vector>

#include "base/zarnet/layer.h"
#include "zar/conferenceserver/reravedaza/command.h"

using Code = ZarCsReravEdazaCode;

namespace {

class RelayedStream final : public ZarLayer {
 public:
  explicit RelayedStream(std::string target) : target_(std::move(target)) {}

  ZarLayerStep begin(ZarConnection& below) override {
    return {.failure = ZarCsReravEdazaSend(below, {Code::OpenTcp, 0, target_}) ? 0 : kZarCsReravEdazaTcpSendFailed};
  }

  ZarLayerStep received(ZarConnection&, std::string_view data) override {
    const bool wasOpen = isOpen_;
    int failure = 0;
    upward_.clear();
    const bool isFramed = commands_.feed(data, [&](std::string_view packet) {
      if (!failure) failure = handle(ZarCsReravEdazaCommandRead(packet));
    });
    if (!isFramed && !failure) {
      ZAR_LOG(ZarCsReravEdazaLog, Warning,
              "ReravEdazaReceiverProcessData StreamFramer error, data probably invalid or corrupted.");
      failure = kZarCsReravEdazaTcpBadCommand;
    }
    return {.upward = upward_, .opens = isOpen_ && !wasOpen, .failure = failure};
  }

  // Each part is a command of its own; they go below as one piece.
  int send(ZarConnection& below, std::span<const std::string_view> parts) override {
    heads_.clear();
    heads_.reserve(parts.size());
    pieces_.clear();
    for (const auto part : parts) {
      if (part.empty()) continue;
      const auto& head = heads_.emplace_back(ZarCsReravEdazaHeadConstruct(Code::TcpData, 0, part.size()));
      pieces_.insert(pieces_.end(), {{head.data(), head.size()}, part});
    }
    return below.send(pieces_) ? 0 : kZarCsReravEdazaTcpSendFailed;
  }

 private:
  int handle(const ZarCsReravEdazaCommand& command) {
    if (!isOpen_ && command.code == Code::OpenTcpSuccess) {
      isOpen_ = true;
      return 0;
    }
    if (!isOpen_ && command.code == Code::OpenTcpFailure) return kZarCsReravEdazaTcpRefused;
    if (isOpen_ && command.code == Code::TcpClosed) return kZarCsReravEdazaTcpClosed;
    if (isOpen_ && command.code == Code::TcpDataReceived && !command.payload.empty()) {
      upward_ += command.payload;
      return 0;
    }
    ZAR_LOG(ZarCsReravEdazaLog, Warning,
            "FramerRecv: Unexpected Message Type (%u) received from ReravEdaza, closing connection to %s",
            static_cast<unsigned>(command.code), target_.c_str());
    return kZarCsReravEdazaTcpBadCommand;
  }

  const std::string target_;
  ZarPacketCollector commands_ = ZarCsReravEdazaCollectorConstruct();
  bool isOpen_ = false;
  // Kept for their capacity.
  std::string upward_;
  std::vector<ZarCsReravEdazaHead> heads_;
  std::vector<std::string_view> pieces_;
};

}  // namespace

std::shared_ptr<ZarTransport> ZarCsReravEdazaTcpTransportConstruct(std::shared_ptr<ZarTransport> base,
                                                                   const ZarCsProxyServer& relay,
                                                                   const std::string& addressType,
                                                                   std::shared_ptr<ovra5::Clock> clock) {
  if (!base || relay.host.empty()) return nullptr;
  const auto leg = ZarCsProxyLegConstruct(std::move(base), relay, clock, "HIGH+AES:!aNULL:!eNULL");
  const ZarLayerSocketPlan plan{
      .lowerSettings = leg.settings, .via = leg.server, .outgoing = [](const ZarTransportAddress& remote) {
        return std::make_unique<RelayedStream>(ZarTransportAddressFormat(remote));
      }};
  const std::string name = addressType.empty() ? "ReravEdazaTCP" : addressType;
  auto transport = ZarLayerTransportConstruct(
      {name, "ZarCsReravEdazaTcp", ZarCsReravEdazaLog, "Darod Proxy", [plan](const auto&) { return plan; }},
      leg.server.transport, std::move(clock));
  ZAR_LOG(ZarCsReravEdazaLog, Info, "Darod Proxy TCP Client transport %p constructed (addressType:%s, %s)",
          static_cast<void*>(transport.get()), name.c_str(), ZarCsProxyServerDescribe(relay).c_str());
  return transport;
}
