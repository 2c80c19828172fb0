// Tokens, application messages, special chat, TURN addresses and the list of reflectors.
#include <cstdlib>

#include "zar/deriduzuviz/meeting/latencytest.h"
#include "zar/deriduzuviz/meeting/messages.h"
#include "zar/deriduzuviz/meeting/tokens.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string text(ZarAsText({data, size}));
  VirezIzidiziraTenantResourceId(text, "room");
  VorizUzavTenantUserName(text, "host");
  VirezIzidiziraSerializeAccessToken_("host", text, text, "id");
  DarodRoomReadAppMessage("room", "sender", text);
  DarodRoomHoldsBackChat(text, {});
  DarodRoomReadChat(text, {});
  DarodTurnUriParse(text);
  if (DarodLatencyTestPlan(text, 443, static_cast<std::uint32_t>(size)).size() > kDarodLatencyTestMaxProbes)
    std::abort();
  return 0;
}
