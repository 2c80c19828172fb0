// Any reply fills any request or leaves it unfilled, and can be masked for the log.
#include <picojson.h>

#include <cstdlib>

#include "base/json/parse.h"
#include "src/meetingservice/masking.h"
#include "src/meetingservice/requests.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace ovra5;
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  maskedReply(text);
  picojson::value value;
  std::string error;
  if (!json::parse(text, value, error)) return 0;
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
