#include "zar/protocolstack/packetstream.h"

#include <utility>

#include "zar/protocolstack/log.h"
#include "zar/protocolstack/packettext.h"

namespace {

constexpr std::size_t kLoggedSize = 1 << 20;  // of a packet, so that the log too needs only bounded memory
constexpr std::size_t kLargePacket = 64 << 10;

}  // namespace

bool ZarUriIsAcceptable(std::string_view uri) {
  constexpr std::size_t kLongest = 2048;
  if (uri.size() > kLongest) ZAR_LOG(ZarSignalingLog, Error, "Refusing a URI of %zu bytes.", uri.size());
  return uri.size() <= kLongest;
}

DorUdavoZedirezuStream::DorUdavoZedirezuStream(const ZarProtocol& protocol, bool framed,
                                               std::function<void(ZarPacket&)> onPacket)
    : protocol_(protocol), onPacket_(std::move(onPacket)), framed_(framed) {
  renewParser();
}

void DorUdavoZedirezuStream::renewParser() {
  parser_ = protocol_.createParser([this](ZarPacket& packet) {
    if (!text_.empty()) ZAR_LOG(ZarSignalingLog, Received, "%s", ZarPacketTextForLog(text_).c_str());
    if (ZarUriIsAcceptable(packet.sourceUri())) onPacket_(packet);
  });
}

void DorUdavoZedirezuStream::feed(std::string_view data) {
  if (!framed_) return parse(data, true);
  if (broken_) return;
  broken_ = !framer_.feed(data, [this](std::string_view run, bool last) { parse(run, last); });
  if (broken_) ZAR_LOG(ZarSignalingLog, Error, "Framing error. Protocol stream is hosed");
}

void DorUdavoZedirezuStream::parse(std::string_view piece, bool last) {
  if (ZarSignalingLog.passes(ZarLogLevel::Received) && text_.size() < kLoggedSize) text_ += piece;
  size_ += piece.size();
  // A parser keeps its memory after a packet, and what it has read of a malformed one. So it is replaced after a large
  // or malformed packet.
  bool isFilled = last && size_ > kLargePacket;
  if (!isSpoilt_ && !parser_->feed(piece, last)) {
    const auto& error = parser_->error();
    ZAR_LOG(ZarSignalingLog, Error, "Could not parse received message. Line %zu, Column %zu. %s", error.line,
            error.column, error.text.c_str());
    isSpoilt_ = isFilled = true;
  }
  if (isFilled) renewParser();
  if (!last) return;
  text_.clear();
  size_ = 0;
  isSpoilt_ = false;
  ++count_;
}
