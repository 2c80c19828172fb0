#include "zar/protocolstack/packetstream.h"

#include <utility>

#include "zar/protocolstack/log.h"
#include "zar/protocolstack/packettext.h"

namespace {

constexpr std::size_t kLoggedSize = 1 << 20;  // of a packet, so that the log too needs only bounded memory

}  // namespace

bool ZarUriIsAcceptable(std::string_view uri) {
  constexpr std::size_t kLongest = 2048;
  if (uri.size() > kLongest) ZAR_LOG(ZarSignalingLog, Error, "Refusing a URI of %zu bytes.", uri.size());
  return uri.size() <= kLongest;
}

DorUdavoZedirezuStream::DorUdavoZedirezuStream(const ZarProtocol& protocol, bool framed,
                                               std::function<void(ZarPacket&)> onPacket)
    : onPacket_(std::move(onPacket)), framed_(framed), parser_(protocol.createParser([this](ZarPacket& packet) {
        if (!text_.empty()) ZAR_LOG(ZarSignalingLog, Received, "%s", ZarPacketTextForLog(text_).c_str());
        if (ZarUriIsAcceptable(packet.sourceUri())) onPacket_(packet);
      })) {}

void DorUdavoZedirezuStream::feed(std::string_view data) {
  if (!framed_) return parse(data, true);
  if (broken_) return;
  broken_ = !framer_.feed(data, [this](std::string_view run, bool last) { parse(run, last); });
  if (broken_) ZAR_LOG(ZarSignalingLog, Error, "Framing error. Protocol stream is hosed");
}

void DorUdavoZedirezuStream::parse(std::string_view piece, bool last) {
  if (ZarSignalingLog.passes(ZarLogLevel::Received) && text_.size() < kLoggedSize) text_ += piece;
  if (!parser_->feed(piece, last)) {
    const auto& error = parser_->error();
    ZAR_LOG(ZarSignalingLog, Error, "Could not parse received message. Line %zu, Column %zu. %s", error.line,
            error.column, error.text.c_str());
  }
  if (last) text_.clear();
}
