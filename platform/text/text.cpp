#include "platform/text/text.h"

#include <iterator>

#include <boost/locale/utf.hpp>

namespace ovra5::platform {
namespace {

namespace utf = boost::locale::utf;

constexpr utf::code_point kReplacement = 0xFFFD;

template <class To, class From>
std::basic_string<To> convert(std::basic_string_view<From> text) {
  text = text.substr(0, text.find(From()));
  std::basic_string<To> converted;
  converted.reserve(text.size());
  for (auto next = text.begin(); next != text.end();) {
    const auto start = next;
    auto character = utf::utf_traits<From>::decode(next, text.end());
    if (character == utf::illegal || character == utf::incomplete) {
      character = kReplacement;
      next = start + 1;  // what followed the bad unit may be good
    }
    utf::utf_traits<To>::encode(character, std::back_inserter(converted));
  }
  return converted;
}

}  // namespace

std::string toUtf8(std::wstring_view text) { return convert<char>(text); }
std::wstring toWide(std::string_view text) { return convert<wchar_t>(text); }

}  // namespace ovra5::platform
