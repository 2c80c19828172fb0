#include <cstdint>
#include <cstdlib>

#include "zar/conferenceserver/webproxy/ntlm.h"

// Nothing that a challenge claims changes the size of the answer.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto answer =
      ZarCsWebProxyNtlmConstructAuthenticate({data, size}, {"dom", "user", "password"}, {1, 2, 3, 4, 5, 6, 7, 8});
  if (answer && (size < 48 || answer->size() != 126)) std::abort();
  return 0;
}
