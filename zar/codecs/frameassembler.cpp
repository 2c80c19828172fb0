#include "zar/codecs/frameassembler.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

// Over a satellite a packet that is sent again takes 0.65 s.
constexpr auto kPacketTimeout = 1s;
constexpr std::int64_t kOvertakenAtStart = 64;  // packets before the first to arrive that may still come
constexpr std::size_t kMostPackets = 4096, kMostBytes = 8 << 20;
constexpr std::size_t kMostMissing = 128;  // to ask for more takes longer than a key frame

}  // namespace

ZarFrameAssembler::Actions ZarFrameAssembler::add(const ZarRtpPacket& packet, Time now) {
  Actions actions;
  const std::uint16_t sequence = packet.header.sequence;
  const std::int64_t number = ZarRtpSequenceExtend(sequence, newest_.value_or(sequence));
  const bool restarted = restart_.confirm(sequence, newest_ && number < *newest_ - kWindow);
  const bool begins = !newest_ || restarted || number > *newest_ + 1 + std::int64_t{kMostMissing};
  if (begins) begin(number, actions);
  if (number < next_ || packets_.contains(number)) return actions;

  const Entry& entry = packets_[number] = {packet.payload, packet.header.timestamp, packet.header.marker,
                                           format_.inspect(packet.bytes())};
  bytes_ += packet.bytes().size();
  lastArrival_ = now;
  if (begins && !entry.opensKey()) setWantsKey(true, actions);
  if (number < *newest_) ++actions.reordered;
  if (missing_.erase(number)) actions.clear.push_back(sequence);
  miss(number + 1, oldest_, now, actions);
  miss(*newest_ + 1, number, now, actions);
  oldest_ = std::min(oldest_, number);
  newest_ = std::max(*newest_, number);

  const auto key = completedKey(number);
  if (key) {
    skipTo(*key, actions);
    decodable_ = true;
    setWantsKey(false, actions);
  } else if (entry.endsFrame() && missing_.empty() && !decodable_ && !wantsKey_) {
    giveUp(number, actions);  // the first frame began like a key frame, but isn't one
  }
  drain(key.has_value(), actions);

  if (packets_.size() > kMostPackets || bytes_ > kMostBytes) giveUp(*newest_, actions);
  while (missing_.size() > kMostMissing || (!missing_.empty() && missing_.begin()->first < *newest_ - kWindow))
    giveUp(missing_.begin()->first, actions);
  return actions;
}

ZarFrameAssembler::Actions ZarFrameAssembler::tick(Time now) {
  Actions actions;
  for (auto due = nextTick(); due && *due <= now; due = nextTick())
    giveUp(missing_.empty() ? *newest_ : missing_.begin()->first, actions);
  return actions;
}

ZarFrameAssembler::Actions ZarFrameAssembler::awaitKey() {
  Actions actions;
  if (decodable_) giveUp(next_ - 1, actions);
  return actions;
}

std::optional<ZarFrameAssembler::Time> ZarFrameAssembler::nextTick() const {
  if (!missing_.empty()) return missing_.begin()->second + kPacketTimeout;
  // The end of a frame was lost, and nothing came after it to show the gap.
  if (!packets_.empty() && !wantsKey_) return lastArrival_ + kPacketTimeout;
  return std::nullopt;
}

void ZarFrameAssembler::begin(std::int64_t number, Actions& actions) {
  if (newest_) {
    skipTo(*newest_ + 1, actions);
    actions.lost += static_cast<unsigned>(std::max<std::int64_t>(number - next_, 0));
  }
  newest_ = oldest_ = number;
  next_ = scanned_ = number - kOvertakenAtStart;
  decodable_ = false;
}

void ZarFrameAssembler::miss(std::int64_t from, std::int64_t end, Time now, Actions& actions) {
  for (std::int64_t number = from; number < end; ++number) {
    missing_.emplace(number, now);
    actions.ask.push_back(static_cast<std::uint16_t>(number));
  }
}

std::optional<std::int64_t> ZarFrameAssembler::completedKey(std::int64_t number) const {
  auto at = packets_.find(number);
  while (!at->second.endsFrame())
    if (++at == packets_.end() || at->first != ++number) return std::nullopt;

  const std::uint32_t timestamp = at->second.timestamp;
  std::optional<std::int64_t> start;
  for (bool holdsKey = false;;) {
    const Entry& entry = at->second;
    if (!entry.isFiller() && entry.timestamp != timestamp) break;
    holdsKey = holdsKey || (entry.piece && entry.piece->holdsKey);
    if (holdsKey && entry.opensKey()) start = at->first;
    if (at == packets_.begin() || (--at)->first != --number || at->second.endsFrame()) break;
  }
  return start;
}

void ZarFrameAssembler::drain(bool atKey, Actions& actions) {
  while (decodable_) {
    const auto at = packets_.find(scanned_);
    if (at == packets_.end()) return;
    ++scanned_;
    if (at->second.isFiller() && at->first == next_) {
      skipTo(scanned_, actions);
    } else if (at->second.endsFrame()) {
      auto frame = take(scanned_, std::exchange(atKey, false));
      if (!frame) return giveUp(scanned_ - 1, actions);
      actions.frames.push_back(std::move(*frame));
      skipTo(scanned_, actions);
    }
  }
}

/// The frame that ends before `end`. Nothing when its packets show a loss that their sequence numbers hide: a router
/// renumbers packets after a pause, so that there is no gap.
std::optional<ZarFrameAssembler::Frame> ZarFrameAssembler::take(std::int64_t end, bool key) {
  Frame frame{.timestamp = packets_.begin()->second.timestamp, .key = key};
  for (auto at = packets_.begin(); at != packets_.end() && at->first < end; ++at) {
    const Entry& entry = at->second;
    if (entry.isFiller()) continue;
    if (!entry.piece || entry.timestamp != frame.timestamp) return std::nullopt;
    frame.payloads.push_back(entry.payload);
  }
  const auto before = std::exchange(pictureId_, packets_.begin()->second.piece->pictureId);
  if (!key && before && pictureId_ && *pictureId_ != ((*before + 1) & 0x7F)) return std::nullopt;
  return frame;
}

/// Gives up this packet and those that depend on it: all up to a later key frame that has begun to arrive.
void ZarFrameAssembler::giveUp(std::int64_t number, Actions& actions) {
  const auto key = std::find_if(packets_.upper_bound(number), packets_.end(),
                                [](const auto& packet) { return packet.second.opensKey(); });
  skipTo(key == packets_.end() ? *newest_ + 1 : key->first, actions);
  decodable_ = false;
  setWantsKey(true, actions);
}

void ZarFrameAssembler::skipTo(std::int64_t number, Actions& actions) {
  for (auto at = packets_.begin(); at != packets_.end() && at->first < number; at = packets_.erase(at))
    bytes_ -= at->second.isFiller() ? 0 : at->second.payload->size();
  // The packets that this very step asks for have consecutive numbers. Their requests aren't sent yet, so they need no
  // `clear`.
  const auto isAsked = [first = actions.ask.empty() ? 0 : actions.ask.front(), count = actions.ask.size()](
                           std::uint16_t sequence) { return static_cast<std::uint16_t>(sequence - first) < count; };
  for (auto at = missing_.begin(); at != missing_.end() && at->first < number; at = missing_.erase(at)) {
    if (const auto sequence = static_cast<std::uint16_t>(at->first); !isAsked(sequence))
      actions.clear.push_back(sequence);
    ++actions.lost;
  }
  std::erase_if(actions.ask, [&](std::uint16_t sequence) { return ZarRtpSequenceExtend(sequence, number) < number; });
  next_ = scanned_ = number;
}

void ZarFrameAssembler::setWantsKey(bool wants, Actions& actions) {
  if (std::exchange(wantsKey_, wants) || wants) actions.wantsKey = wants;
}
