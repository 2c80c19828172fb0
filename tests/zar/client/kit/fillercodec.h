// A video codec that costs nothing: it fills its target rate with empty VP8 frames, and its decoder gives a frame
// without pixels for each that ends, at once.
#pragma once

#include "zar/client/codecplugintable.h"

namespace test {

/// For 25 frames a second and 50 kbit/s to 2 Mbit/s, under the name "VP8".
void useFillerCodec(ZarCodecPlugInTable& table);

}  // namespace test
