// One sentence through the text translation service.
#pragma once

#include <string>

#include "base/http/client.h"
#include "src/translation/plan.h"

namespace ovra5 {
struct MSTranslatorInfo;
}

namespace ovra5::translation {

// Both throw TranslationFailure.

/// Blocks until the service has answered, or `web` is aborted. Takes the source language off the step when the service
/// doesn't know it, as it needn't know every code of the speech service; it then finds the language out itself.
std::string translateText(const std::string& text, TextStep& step, const MSTranslatorInfo& info,
                          const http::Proxy& proxy, http::Client& web);

/// The translation in the service's reply, whatever its HTTP status was.
std::string analyzeResponseBody(const std::string& response);

}  // namespace ovra5::translation
