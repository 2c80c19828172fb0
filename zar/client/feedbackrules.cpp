#include "zar/client/feedbackrules.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

bool liesBeforeStart(ZarRtpPacketCache& cache, std::uint16_t sequence) {
  const auto start = ZarRtpPacketCacheGetEarliest(cache);
  if (!start || ZarRtpSequenceDistance(sequence, *start) >= 0) return false;
  const std::size_t age = static_cast<std::uint16_t>(*ZarRtpPacketCacheGetLatest(cache) - sequence);
  const auto* first = ZarRtpPacketCacheGetEntry(cache, *start);
  return age < ZarRtpPacketCacheGetSize(cache) || (first && first->start);
}

}  // namespace

std::chrono::nanoseconds ZarFeedbackRoundTrip(std::chrono::nanoseconds estimate) {
  return std::clamp<std::chrono::nanoseconds>(estimate, 50ms, 1s);
}

ZarNackVerdict ZarJudgeNack(ZarRtpPacketCache& cache, std::uint16_t sequence, ovra5::Clock::Time now,
                            std::chrono::nanoseconds roundTrip, bool isWanted) {
  const auto* entry = ZarRtpPacketCacheGetEntry(cache, sequence);
  if (!entry) return liesBeforeStart(cache, sequence) ? ZarNackVerdict::BeforeStart : ZarNackVerdict::NotTracked;
  if (entry->queued) return ZarNackVerdict::Queued;
  if (!entry->packet.payload) return ZarNackVerdict::NotKept;
  if (!isWanted) return ZarNackVerdict::Declined;
  if (now - entry->sent > kZarMaxPacketCacheTime) return ZarNackVerdict::TooOld;
  if (!entry->lastRetransmission) return ZarNackVerdict::Retransmit;
  return *entry->lastRetransmission + ZarFeedbackRoundTrip(roundTrip) > now ? ZarNackVerdict::TooSoon
                                                                            : ZarNackVerdict::RetransmitAgain;
}

ZarFirVerdict ZarJudgeFir(const ZarIntraHistory& history, std::optional<std::uint8_t> sequence, ovra5::Clock::Time now,
                          std::chrono::nanoseconds roundTrip) {
  if (history.queuedPackets) return ZarFirVerdict::Queued;
  const bool isNew =
      (sequence && history.answeredFir != sequence) || now - history.lastIntra > 2 * ZarFeedbackRoundTrip(roundTrip);
  return isNew ? ZarFirVerdict::Answer : ZarFirVerdict::Repeated;
}
