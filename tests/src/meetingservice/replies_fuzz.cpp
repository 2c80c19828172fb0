// Any reply fills any request or leaves it unfilled, and is masked for the log: its secrets and nothing else.
#include <picojson.h>

#include <cstdlib>

#include "base/json/parse.h"
#include "src/meetingservice/masking.h"
#include "src/meetingservice/requests.h"

namespace {

/// What masking does to the text, done to the value.
void mask(picojson::value& value) {
  if (value.is<picojson::array>()) {
    for (auto& element : value.get<picojson::array>()) mask(element);
  } else if (value.is<picojson::object>()) {
    for (auto& [name, member] : value.get<picojson::object>()) {
      if (ovra5::isSecretName(name) && (member.is<std::string>() || member.is<double>()))
        member = picojson::value(ovra5::kMask);
      mask(member);
    }
  }
}

void checkMasking(picojson::value value) {
  constexpr std::size_t kShownInFull = 10'000;
  const auto text = value.serialize();
  mask(value);
  if (text.size() <= kShownInFull && ovra5::maskedReply(text) != value.serialize()) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace ovra5;
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  maskedReply(text);
  picojson::value value;
  std::string error;
  if (!json::parse(text, value, error)) {
    maskedParseError(error, text);
    return 0;
  }
  checkMasking(value);
  const auto fill = [&](auto&& request) { request.fill(value); };
  fill(KtStartConferenceSession("", "", "", KT_PLATFORM_DEFAULT, ""));
  fill(KtPrepareJoinConference("", false, {}, nullptr));
  fill(DovanJoinToLobby("", false, {}, nullptr));
  fill(KtCreateQuickEnquete("", {}, 0, {}, false));
  fill(KtGetQuickEnqueteDetail("", ""));
  fill(KtGetQuickEnqueteList("", {}));
  fill(KtGetSpeechLang("", ""));
  fill(KtCounryCodesList("", ""));
  fill(KtVideoAddressList("", "", ""));
  return 0;
}
