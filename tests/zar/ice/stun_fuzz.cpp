// A datagram. What can be read is also signed and given to an agent, as if the far end had sent it.

#include <cstdlib>

#include "zar/ice/agent.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const ZarIceCredentials credentials{"evtj", "VOkJxbRl1RmTxUk/WvJxBt"};
  const ZarByteView key = ZarAsBytes(credentials.password);
  ZarStunIsSignedBy({data, size}, key);
  const auto message = ZarStunRead({data, size});
  if (!message || size > 60'000) return 0;
  for (const auto& [type, value] : message->attributes) message->address(type);
  message->error();

  const ZarBytes signedAgain = ZarStunWrite(*message, key);
  const auto again = ZarStunRead(signedAgain);
  if (!again || again->attributes != message->attributes || !ZarStunIsSignedBy(signedAgain, key)) std::abort();

  const ZarCandidate candidate{.host = "127.0.0.1", .port = 1};
  ZarIceAgent agent(credentials, {{1, 0, candidate}}, 1ull << 63);
  agent.receive({1, {"127.0.0.1", 2}}, signedAgain, {});
  agent.connect({"h6vY", "theirs"}, {{candidate}}, size % 8 == 0, {});
  agent.receive({1, {"127.0.0.1", 3}}, signedAgain, {});
  agent.tick(agent.nextTick().value());
  return 0;
}
