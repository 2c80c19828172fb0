#include <cstdlib>

#include "zar/deriduzuviz/endpoint/options.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  DarodOptions options;
  const auto reading = DarodOptionsRead(options, {reinterpret_cast<const char*>(data), size});
  const auto streams = options.lowBandwidth.audioStreams;
  if (streams < 1 || streams > 3 || (reading.succeeded() && !reading.isJson)) std::abort();
  return 0;
}
