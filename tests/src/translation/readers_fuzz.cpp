// One message, as either recognition service and as the text service might have sent it.
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "src/translation/protocol.h"
#include "src/translation/texttranslator.h"

using namespace ovra5::translation;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view message(reinterpret_cast<const char*>(data), size);
  for (const Protocol* protocol : {&kSpeechProtocol, &kAmiVoiceProtocol}) {
    const auto event = protocol->read(message);
    if (event.kind == RecognitionEvent::Sentence && event.text.empty()) std::abort();
  }
  try {
    analyzeResponseBody(std::string(message));
  } catch (const TranslationFailure&) {  // and no other
  }
  return 0;
}
