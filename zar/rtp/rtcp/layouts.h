// What follows the header in each kind of RTCP subpacket, and in feedback of the stack's own what follows its
// identifier. A reading fails when it leaves bytes over. Only packet.cpp includes this.
#pragma once

#include <bit>

#include "base/zarlog/pacedlog.h"
#include "zar/rtp/rtcp/log.h"
#include "zar/rtp/rtcp/packet.h"
#include "zar/rtp/rtcp/wire.h"

namespace rtcpwire {

constexpr std::uint16_t kOwnIdentifier = 0x5679;
enum class OwnCode : std::uint16_t { Abafb = 1, Albr, Show, ShowAck, Lir };

template <class Io, class Feedback>
void ownHead(Io& io, Feedback& feedback, OwnCode code) {
  io(feedback.senderSsrc, feedback.mediaSsrc);
  if constexpr (Io::kReads)
    io.reserved(4);  // the identifier and the code, which have chosen this kind
  else
    io(kOwnIdentifier, static_cast<std::uint16_t>(code));
}

/// For the requests that name their sources in their entries.
template <class Io, class Feedback>
void headWithoutMedia(Io& io, Feedback& feedback, ZarLogCategory& log, const char* name) {
  if constexpr (Io::kReads) {
    io(feedback.senderSsrc, feedback.mediaSsrc);
    if (feedback.mediaSsrc != 0) ZAR_LOG_PACED(log, Warning, "Non-zero SSRC of media source in RTCP %s message", name);
  } else {
    io(feedback.senderSsrc, std::uint32_t{0});
  }
}

template <class Io, class List>
void atLeastOne(Io& io, List& entries) {
  io.entries(entries);
  io.require(!entries.empty());
}

// Reports and descriptions.

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpReportBlock> block) {
  io(block.ssrc, block.fractionLost);
  io.u24(block.cumulativeLost);
  io(block.highestSequence, block.jitter, block.lastSr, block.delaySinceLastSr);
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpSr> report) {
  io(report.ssrc, report.ntpTimestamp, report.rtpTimestamp, report.packetCount, report.octetCount);
  io.counted(report.blocks);
  io.rest(report.extension);
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpRr> report) {
  io(report.ssrc);
  io.counted(report.blocks);
  io.rest(report.extension);
}

inline void shortText(Reader& io, std::string& text) {
  std::uint8_t size;
  io(size);
  io.take(text, size);
}

inline void shortText(Writer& io, const std::string& text) {
  io.require(text.size() <= UINT8_MAX);
  io(static_cast<std::uint8_t>(text.size()));
  io.rest(ZarAsBytes(text));
}

inline bool isKnown(ZarRtcpSdesType type) { return type >= ZarRtcpSdesType::Cname && type <= ZarRtcpSdesType::Priv; }

inline void fields(Reader& io, ZarRtcpSdesChunk& chunk) {
  io(chunk.ssrc);
  std::size_t count = 0;
  while (io.left() > 0 && io.peek().front() != 0) {
    ZarRtcpSdesItem& item = Reader::slot(chunk.items, count);
    std::uint8_t type;
    io(type);
    item.type = ZarRtcpSdesType{type};
    shortText(io, item.value);
    count += isKnown(item.type);  // others are passed over
  }
  chunk.items.resize(count);
  io.reserved(1);
  io.reserved(io.left() % 4);
}

inline void fields(Writer& io, const ZarRtcpSdesChunk& chunk) {
  io(chunk.ssrc);
  for (const ZarRtcpSdesItem& item : chunk.items) {
    io.require(isKnown(item.type));
    io(static_cast<std::uint8_t>(item.type));
    shortText(io, item.value);
  }
  io.reserved(1);
  io.padToWord();
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpSdes> description) {
  io.counted(description.chunks);
}

inline void fields(Reader& io, ZarRtcpBye& bye) {
  std::uint8_t count;
  io.subtype(count);
  bye.sources.resize(count);
  for (std::uint32_t& source : bye.sources) io(source);
  bye.reason.clear();
  if (io.left() > 0) shortText(io, bye.reason);
  io.reserved(io.left() % 4);
}

inline void fields(Writer& io, const ZarRtcpBye& bye) {
  if (bye.sources.empty() || bye.sources.size() > 31) {
    ZAR_LOG(ZarRtcpLog, Error, "Number of sources for bye subpacket is not in the range 1 -- 31.");
    return io.require(false);
  }
  io.subtype(bye.sources.size());
  for (const std::uint32_t source : bye.sources) io(source);
  if (!bye.reason.empty()) shortText(io, bye.reason);
  io.padToWord();
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpApp> app) {
  io(app.ssrc, app.name[0], app.name[1], app.name[2], app.name[3]);
  io.rest(app.data);
  io.ignoreRest();
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpUnknown> unknown) {
  io.subtype(unknown.subtype);
  io.rest(unknown.payload);
}

// Feedback.

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpRtpfbNack> nack) {
  io(nack.senderSsrc, nack.mediaSsrc, nack.pid, nack.blp);
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpTmmbrEntry> entry) {
  io(entry.ssrc, entry.request);
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpRtpfbTmmbr> tmmbr) {
  headWithoutMedia(io, tmmbr, ZarRtcpLog, "TMMBR");
  io.entries(tmmbr.entries);
  io.require(Io::kReads || !tmmbr.entries.empty());
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpRtpfbFmt3> feedback) {
  io(feedback.senderSsrc, feedback.mediaSsrc, feedback.value);
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpAbaValues> values) {
  io(values.timestamp, values.delay, values.rate, values.loss, values.abaRate);
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpRtpfbOldAbafb> feedback) {
  io(feedback.senderSsrc, feedback.mediaSsrc);
  fields(io, feedback.values);
}

/// The kinds that keep their control information as it came.
template <class Io, class Feedback>
requires requires(Feedback feedback) { feedback.fci; }
void fields(Io& io, Feedback& feedback) {
  if constexpr (requires { feedback.format; }) io.subtype(feedback.format);
  io(feedback.senderSsrc, feedback.mediaSsrc);
  io.rest(feedback.fci);
}

inline void fields(Reader& io, ZarRtcpSliEntry& entry) {
  std::uint32_t word;
  io(word);
  entry = {static_cast<std::uint16_t>(word >> 19), static_cast<std::uint16_t>(word >> 6 & 0x1FFF),
           static_cast<std::uint8_t>(word & 0x3F)};
}

inline void fields(Writer& io, const ZarRtcpSliEntry& entry) {
  io(std::uint32_t{entry.first} << 19 | (entry.number & 0x1FFFu) << 6 | (entry.pictureId & 0x3Fu));
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpPsfbSli> sli) {
  io(sli.senderSsrc, sli.mediaSsrc);
  io.entries(sli.entries);
}

inline void fields(Reader& io, ZarRtcpPsfbRpsi& rpsi) {
  std::uint8_t paddingBits;
  io(rpsi.senderSsrc, rpsi.mediaSsrc, paddingBits, rpsi.payloadType);
  rpsi.payloadType &= 0x7F;
  const std::size_t padding = paddingBits / 8;
  io.take(rpsi.bits, io.left() - std::min(padding, io.left()));
  io.reserved(padding);
  rpsi.unusedBits = rpsi.bits.empty() ? paddingBits : paddingBits % 8;
}

inline void fields(Writer& io, const ZarRtcpPsfbRpsi& rpsi) {
  const std::size_t padding = rpsi.bits.empty() ? 0 : -(rpsi.bits.size() + 2) % 4;
  io(rpsi.senderSsrc, rpsi.mediaSsrc, static_cast<std::uint8_t>(8 * padding + rpsi.unusedBits),
     static_cast<std::uint8_t>(rpsi.payloadType & 0x7F));
  io.rest(rpsi.bits);
  if (rpsi.bits.empty()) io.reserved(rpsi.unusedBits / 8);  // all of it is padding, which may be more than a word
  io.padToWord();
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpFirEntry> entry) {
  io(entry.ssrc, entry.sequence);
  io.reserved(3);
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpPsfbFir> fir) {
  io(fir.senderSsrc, fir.mediaSsrc);
  atLeastOne(io, fir.entries);
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpTstEntry> entry) {
  io(entry.ssrc, entry.sequence);
  io.reserved(2);
  io(entry.index);
  if constexpr (Io::kReads) entry.index &= 0x1F;
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpPsfbTstr> tstr) {
  headWithoutMedia(io, tstr, ZarRtcpFeedbackLog, "TSTR");
  atLeastOne(io, tstr.entries);
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpPsfbTstn> tstn) {
  io(tstn.senderSsrc, tstn.mediaSsrc);
  atLeastOne(io, tstn.entries);
}

// The stack's own. Those of a fixed size may grow at their end.

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpPsfbAfbAbafb> feedback) {
  if constexpr (!Io::kReads)
    if (!io.measuring() && feedback.averageArrivalDifference == 0)
      ZAR_LOG(ZarRtcpFeedbackLog, Warning, "Average arrival difference is 0 when encoding a PSFB AFB ABAFB packet.");
  ownHead(io, feedback, OwnCode::Abafb);
  fields(io, feedback.values);
  io(feedback.averageDelayDifference, feedback.averageArrivalDifference);
  io.ignoreRest();
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpPsfbAfbAlbr> albr) {
  ownHead(io, albr, OwnCode::Albr);
  io(albr.bitrate);
  io.ignoreRest();
}

// An entry is its id and its size less one in a byte, then the value. A byte of 0 begins the padding.
inline void fields(Reader& io, ZarRtcpPsfbAfbShow& show) {
  ownHead(io, show, OwnCode::Show);
  io(show.sequence);
  show.entries.clear();
  while (io.left() > 0 && io.peek().front() != 0) {
    std::uint8_t head, byte;
    io(head);
    ZarRtcpShowEntry& entry = show.entries.emplace_back();
    entry.id = head >> 3;
    for (int i = 0; i <= head % 8; ++i) {
      io(byte);
      entry.value = entry.value << 8 | byte;
    }
  }
  io.require(std::ranges::all_of(io.peek(), [](std::uint8_t byte) { return byte == 0; }));
  io.ignoreRest();
}

inline void fields(Writer& io, const ZarRtcpPsfbAfbShow& show) {
  ownHead(io, show, OwnCode::Show);
  io(show.sequence);
  for (const auto& [id, value] : show.entries) {
    const std::size_t size = std::max<std::size_t>(1, (std::bit_width(value) + 7) / 8);
    const auto head = static_cast<std::uint8_t>(id << 3 | (size - 1));
    io.require(id < 32 && head != 0);
    io(head);
    io.put(value, size);
  }
  io.padToWord();
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpPsfbAfbShowAck> ack) {
  ownHead(io, ack, OwnCode::ShowAck);
  io(ack.showSenderSsrc, ack.sequence);
  io.ignoreRest();
}

inline void fields(Reader& io, ZarRtcpLirEntry& entry) {
  std::uint16_t size;
  io(entry.ssrc, entry.layer, entry.payloadType, size);
  io.require(entry.payloadType < 128);
  io.take(entry.data, size);
  io.reserved(io.left() % 4);
}

inline void fields(Writer& io, const ZarRtcpLirEntry& entry) {
  io.require(entry.payloadType < 128 && entry.data.size() <= UINT16_MAX);
  io(entry.ssrc, entry.layer, entry.payloadType, static_cast<std::uint16_t>(entry.data.size()));
  io.rest(entry.data);
  io.padToWord();
}

template <class Io>
void fields(Io& io, Of<Io, ZarRtcpPsfbAfbLir> lir) {
  ownHead(io, lir, OwnCode::Lir);
  atLeastOne(io, lir.entries);
}

}  // namespace rtcpwire
