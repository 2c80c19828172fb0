// Extension blocks of 16 bytes, one after another: what is read can be written, and the estimator takes any timing.
#include <cstdlib>

#include "tests/kit/manualclock.h"
#include "zar/mediapayload/aba.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr ZarRtpExtensionIds kIds{6, 7, 8, 9, 10};
  const ZarByteView input(data, size);
  ZarRtpExtensionElements elements, again;
  ZarBytes block;
  ZarRtpExtensionHeaderParse(input, kIds, elements);
  if (!ZarRtpExtensionHeaderWrite(elements, kIds, block)) std::abort();
  ZarRtpExtensionHeaderParse(block, kIds, again);
  if (again != elements) std::abort();

  const auto clock = std::make_shared<test::ManualClock>();
  const auto sender = ZarAbaConstruct(clock, "", nullptr);
  const auto receiver = ZarAbaConstruct(clock, "", [&](const ZarAbaFeedback& feedback) {
    ZarAbaFeedbackReceived(*sender,
                           {0, 0, feedback.values, feedback.averageDelayDifference, feedback.averageArrivalDifference});
  });
  for (std::size_t at = 0; at + 16 <= size; at += 16) {
    ZarRtpExtensionHeaderParse(input.subspan(at, 16), kIds, elements);
    clock->advance(std::chrono::milliseconds(input[at + 15]));
    if (elements.timing)
      ZarAbaRtpPacketReceived(*receiver,
                              {*elements.timing, elements.sessionSequence, input[at + 14] % 4u, clock->now()},
                              elements.timing->sendTimestamp);
  }
  return 0;
}
