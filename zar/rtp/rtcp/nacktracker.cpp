#include "zar/rtp/rtcp/nacktracker.h"

#include "zar/rtp/rtcp/log.h"

std::uint32_t ZarBinaryFraction(std::uint64_t part, std::uint64_t whole) {
  if (whole == 0) return 0;
  return part >= whole ? UINT32_MAX : static_cast<std::uint32_t>((part << 32) / whole);
}

void ZarNackTracker::setWindow(std::size_t size) {
  if (std::min(size, window_.kMaxSize) == window_.size()) return;
  window_.resize(size);
  if (size == 0) return reset();
  received_ = requested_ = 0;
  earliestReceived_.reset();
  for (std::int64_t number = window_.latest(); const State* slot = window_.find(number); --number) {
    requested_ += isRequested(*slot);
    received_ += *slot == State::Received;
    if (*slot == State::Received) earliestReceived_ = number;
  }
}

void ZarNackTracker::reset() {
  window_.clear();
  earliestReceived_.reset();
  received_ = requested_ = nacksSent_ = 0;
}

void ZarNackTracker::set(State& slot, State state) {
  received_ = received_ - (slot == State::Received) + (state == State::Received);
  requested_ = requested_ - isRequested(slot) + isRequested(state);
  slot = state;
}

// The slot of a number, after the window has moved on to it. Null for one that is too old.
ZarNackTracker::State* ZarNackTracker::reach(std::uint16_t sequence) {
  if (window_.started() && window_.extend(sequence) - window_.latest() >= static_cast<std::int64_t>(window_.size()))
    reset();
  const std::int64_t number = window_.extend(sequence);
  window_.advance(number, [&](State& leaving) { set(leaving, State::Unknown); });
  if (earliestReceived_) earliestReceived_ = std::max(*earliestReceived_, window_.oldest());
  return window_.find(number);
}

void ZarNackTracker::received(std::uint16_t sequence) {
  if (!enabled()) return;
  State* slot = reach(sequence);
  if (!slot) {
    ZAR_LOG(ZarRtpNackLog, Debug, "Not tracking packet, s=%p, seq=%d: not in range (latest seen=%d)",
            static_cast<void*>(this), sequence, latest());
    return;
  }
  set(*slot, State::Received);
  const std::int64_t number = window_.extend(sequence);
  earliestReceived_ = std::min(earliestReceived_.value_or(number), number);
}

bool ZarNackTracker::request(std::uint16_t sequence) {
  if (!enabled()) return false;
  State* slot = reach(sequence);
  void* const self = this;
  if (!slot)
    ZAR_LOG(ZarRtpNackLog, Debug, "Not sending NACK for packet, s=%p, seq=%d: not in range (latest seen=%d)", self,
            sequence, latest());
  else if (*slot == State::Received)
    ZAR_LOG(ZarRtpNackLog, Debug, "Packet was already received, s=%p, seq=%d", self, sequence);
  else if (isRequested(*slot))
    ZAR_LOG(ZarRtpNackLog, Debug, "Packet was already being NACKed, s=%p, seq=%d", self, sequence);
  else
    set(*slot, State::Requested);
  return slot != nullptr;
}

bool ZarNackTracker::clear(std::uint16_t sequence) {
  State* slot = window_.find(window_.extend(sequence));
  if (!slot)
    ZAR_LOG(ZarRtpNackLog, Debug, "Ignoring clear nack, s=%p, seq=%d: not in range (latest seen=%d)",
            static_cast<void*>(this), sequence, latest());
  else if (isRequested(*slot))
    set(*slot, State::Unknown);
  return slot != nullptr;
}

bool ZarNackTracker::isPending(std::uint16_t sequence) const {
  const State* slot = window_.find(window_.extend(sequence));
  return slot && isRequested(*slot);
}

void ZarNackTracker::appendNackPackets(std::uint32_t senderSsrc, std::uint32_t mediaSsrc, bool repeats,
                                       ZarRtcpPacket& packet) {
  std::size_t taken = 0;
  const auto take = [&](std::int64_t number) {
    State* slot = window_.find(number);
    if (!slot || !isRequested(*slot)) return false;
    ++taken;
    const bool isNew = std::exchange(*slot, State::Sent) == State::Requested;
    nacksSent_ += isNew;
    return isNew || repeats;
  };
  for (std::int64_t number = window_.oldest(); taken < requested_; ++number) {
    if (!take(number)) continue;
    ZarRtcpRtpfbNack nack{senderSsrc, mediaSsrc, static_cast<std::uint16_t>(number)};
    for (int bit = 0; bit < 16; ++bit) nack.blp |= static_cast<std::uint16_t>(take(++number) << bit);
    ZAR_LOG(ZarRtpNackLog, Debug, "Inserted NACK feedback packet: sender %u source %u seq %d subsequent 0x%04x.",
            senderSsrc, mediaSsrc, nack.pid, nack.blp);
    packet.emplace_back(nack);
  }
}

std::uint32_t ZarNackTracker::lossFraction() const {
  if (!earliestReceived_) return 0;
  const auto span = static_cast<std::uint64_t>(window_.latest() - *earliestReceived_ + 1);
  return ZarBinaryFraction(span - received_, span);
}
