// How a sender answers requests for a lost packet (NACK) and for a key frame (FIR).
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "zar/packetcache/packetcache.h"

/// A packet that was first sent longer ago is of no use to a receiver any more.
inline constexpr std::chrono::seconds kZarMaxPacketCacheTime{5};

/// The estimate as these rules take it: from 50 ms to 1 s.
std::chrono::nanoseconds ZarFeedbackRoundTrip(std::chrono::nanoseconds estimate);

enum class ZarNackVerdict {
  Retransmit,
  RetransmitAgain,
  // The packet can't be repeated, so the encoder is asked for a key frame.
  NotTracked,
  TooOld,
  // Nothing is done.
  BeforeStart,  ///< a later key frame has made it needless
  Queued,       ///< it, or its retransmission, is yet to leave
  NotKept,
  Declined,
  TooSoon,  ///< the last retransmission may still be on its way
};

/// `isWanted` is the encoder's opinion.
ZarNackVerdict ZarJudgeNack(ZarRtpPacketCache& cache, std::uint16_t sequence, ovra5::Clock::Time now,
                            std::chrono::nanoseconds roundTrip, bool isWanted = true);

struct ZarIntraHistory {
  std::optional<std::uint8_t> answeredFir{};  ///< the command number of the last one
  ovra5::Clock::Time lastIntra{};             ///< when a request was answered, or a key frame's packet left since
  std::size_t queuedPackets{};                ///< of key frames, in the shaper
};

enum class ZarFirVerdict { Answer, Queued, Repeated };

/// Without a number for a PLI, which asks for the same: only the time tells whether it is a new one.
ZarFirVerdict ZarJudgeFir(const ZarIntraHistory& history, std::optional<std::uint8_t> sequence, ovra5::Clock::Time now,
                          std::chrono::nanoseconds roundTrip);
