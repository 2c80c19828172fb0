#include "zar/records/media/translating.h"

#include <arpa/inet.h>

#include <algorithm>
#include <map>
#include <utility>

namespace translating {
namespace {

/// Makes the codecs of one connection, each after those that it is bound to.
class Binder {
 public:
  explicit Binder(std::vector<UnboundFormat> unbound) : unbound_(std::move(unbound)), formats_(unbound_.size()) {
    for (std::size_t i = 0; i < unbound_.size(); ++i) positions_.emplace(unbound_[i].payloadType, i);
  }

  std::vector<ZarStreamEntry> bindAll() {
    std::vector<ZarStreamEntry> streams;
    for (std::size_t i = 0; i < unbound_.size(); ++i) streams.push_back({unbound_[i].payloadType, bind(i, 0).codec});
    return streams;
  }

 private:
  /// Comparing two formats compares all that they are bound to, recursively, so a hostile description could make that
  /// take very long. Real formats are bound to two or three.
  static constexpr std::size_t kMostBound = 32;

  struct Format {
    bool begun = false;
    std::shared_ptr<const ZarCodec> codec;  // null while it is being made
    std::size_t bound = 0;                  // directly and through others
  };

  const Format& bind(std::size_t position, std::size_t depth) {
    Format& format = formats_[position];
    if (depth > kMostBound || std::exchange(format.begun, true)) return format;
    ZarCodec& codec = unbound_[position].codec;
    for (const auto payloadType : unbound_[position].bindings) {
      const auto found = positions_.find(payloadType);
      if (found == positions_.end()) continue;
      const Format& other = bind(found->second, depth + 1);
      if (other.codec && format.bound + other.bound < kMostBound) {  // without a codec it would close a ring
        codec.bound.push_back(other.codec);
        format.bound += other.bound + 1;
      }
    }
    format.codec = std::make_shared<const ZarCodec>(std::move(codec));
    return format;
  }

  std::vector<UnboundFormat> unbound_;
  std::vector<Format> formats_;
  std::map<std::uint32_t, std::size_t> positions_;
};

}  // namespace

bool isIpAddress(const std::string& host) {
  in6_addr room;
  return inet_pton(AF_INET, host.c_str(), &room) == 1 || inet_pton(AF_INET6, host.c_str(), &room) == 1;
}

std::vector<ZarStreamEntry> bindFormats(std::vector<UnboundFormat> formats) {
  return Binder(std::move(formats)).bindAll();
}

std::optional<std::uint32_t> payloadTypeOf(const ZarCodec& bound, const std::vector<ZarStreamEntry>& streams) {
  // The very same first: equal formats may differ in their parameters.
  auto found = std::ranges::find_if(streams, [&](const auto& entry) { return entry.codec.get() == &bound; });
  if (found == streams.end())
    found = std::ranges::find_if(streams, [&](const auto& entry) { return *entry.codec == bound; });
  return found == streams.end() ? std::nullopt : std::optional(found->payloadType);
}

}  // namespace translating
