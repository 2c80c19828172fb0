#include "base/urlform/urlform.h"

#include <algorithm>

#include "platform/network/url.h"

namespace ovra5::urlform {

void read(std::string_view body, const std::function<void(const std::string&, std::string&&)>& take) {
  while (!body.empty()) {
    const auto field = body.substr(0, body.find('&'));
    const auto name = field.substr(0, field.find('='));
    take(ZarUrlUnescape(name, ' '), ZarUrlUnescape(field.substr(std::min(field.size(), name.size() + 1)), ' '));
    body.remove_prefix(std::min(body.size(), field.size() + 1));
  }
}

}  // namespace ovra5::urlform
