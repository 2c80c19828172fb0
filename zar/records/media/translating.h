// What the translations between these records and a language of session descriptions have in common.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "zar/records/media/connectiondescription.h"

namespace translating {

/// For a description that names none: 0 would stop all sending.
inline constexpr std::uint32_t kUnlimitedBandwidth = 100'000'000;
/// Host and port as a text; a longer address isn't written.
inline constexpr std::size_t kLongestAddress = 255;

/// A row of a vocabulary. Where two rows have one value, the first is written.
template <class Wire, class Value>
struct Word {
  Wire wire;
  Value value;
};

template <class Wire, class Value, std::size_t size>
std::optional<Value> valueOf(const Word<Wire, Value> (&words)[size], const std::type_identity_t<Wire>& wire) {
  for (const auto& word : words)
    if (word.wire == wire) return word.value;
  return std::nullopt;
}

template <class Wire, class Value, std::size_t size>
Wire wireOf(const Word<Wire, Value> (&words)[size], Value value) {
  for (const auto& word : words)
    if (word.value == value) return word.wire;
  return words[0].wire;
}

inline constexpr Word<std::string_view, ZarCandidate::Type> kCandidateTypes[] = {
    {"host", ZarCandidate::Type::Host},
    {"srflx", ZarCandidate::Type::ServerReflexive},
    {"prflx", ZarCandidate::Type::PeerReflexive},
    {"relay", ZarCandidate::Type::Relayed}};

bool isIpAddress(const std::string& host);

/// Zero, false and the empty text are not written.
template <class Value>
std::optional<Value> ifSet(const Value& value) {
  return value == Value() ? std::nullopt : std::optional(value);
}

template <class From, class Convert>
auto convertAll(const std::vector<From>& items, Convert convert) {
  std::vector<decltype(convert(items.front()))> converted;
  for (const auto& item : items) converted.push_back(convert(item));
  return converted;
}

/// A format as it arrives: it names those that it is bound to by their payload types.
struct UnboundFormat {
  std::uint32_t payloadType{};
  ZarCodec codec{};
  std::vector<std::uint32_t> bindings{};
};

/// A binding names the first format of its payload type, wherever that stands in the list. Left out are bindings that
/// name no format or would close a cycle, and those beyond the number that real formats have.
std::vector<ZarStreamEntry> bindFormats(std::vector<UnboundFormat> formats);

/// The payload type of a codec that another one of `streams` is bound to.
std::optional<std::uint32_t> payloadTypeOf(const ZarCodec& bound, const std::vector<ZarStreamEntry>& streams);

}  // namespace translating
