// Any bytes give a value or an error, and any value can be read into a record.
#include <cstdlib>

#include "base/json/binding.h"

namespace {
struct Entry {
  std::string id;
  std::int32_t seats = 0, level = 0;
  std::uint32_t bits = 0;
  std::optional<std::string> pin;
};
struct Reply {
  std::string status;
  std::int64_t time = 0, left = 0;
  std::vector<Entry> entries;
};
}  // namespace

template <>
constexpr auto ovra5::json::rows<Entry> = std::tuple(row(&Entry::id, "info/id", text),
                                                     row(&Entry::seats, "seats", ifFits(numericText)),
                                                     row(&Entry::level, "level", ifFits(numberOrText)),
                                                     row(&Entry::bits, "bits", ifFits(hexBits)),
                                                     row(&Entry::pin, "pin", optional));
template <>
constexpr auto ovra5::json::rows<Reply> = std::tuple(row(&Reply::status, "detail?/status", text),
                                                     row(&Reply::time, "time", ifFits(digits)),
                                                     row(&Reply::left, "left", ifFits(signedDigits)),
                                                     row(&Reply::entries, "entries", listOf("entry")));

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace ovra5;
  json::value value;
  std::string error;
  if (!json::parse({reinterpret_cast<const char*>(data), size}, value, error)) {
    if (error.empty()) std::abort();
    return 0;
  }
  json::value again;
  if (!json::parse(value.serialize(), again, error)) std::abort();
  try {
    Reply reply;
    json::read(reply, value);
  } catch (const std::runtime_error&) {
  } catch (const std::bad_cast&) {
  }
  return 0;
}
