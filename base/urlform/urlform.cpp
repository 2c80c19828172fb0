#include "base/urlform/urlform.h"

#include <algorithm>
#include <charconv>

namespace ovra5::urlform {
namespace {

std::string decode(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto digits = text.substr(i + 1, 2);
    unsigned char byte = 0;
    const auto parsed = std::from_chars(digits.data(), digits.data() + digits.size(), byte, 16);
    if (text[i] == '%' && parsed.ec == std::errc() && parsed.ptr - digits.data() == 2) {
      result += static_cast<char>(byte);
      i += digits.size();
    } else {
      result += text[i] == '+' ? ' ' : text[i];
    }
  }
  return result;
}

}  // namespace

void read(std::string_view body, const std::function<void(const std::string&, std::string&&)>& take) {
  while (!body.empty()) {
    const auto field = body.substr(0, body.find('&'));
    const auto name = field.substr(0, field.find('='));
    take(decode(name), decode(field.substr(std::min(field.size(), name.size() + 1))));
    body.remove_prefix(std::min(body.size(), field.size() + 1));
  }
}

}  // namespace ovra5::urlform
