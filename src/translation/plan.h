// Who recognises a speaker, and by which steps the text reaches the target language.
#pragma once

#include <string>
#include <vector>

#include "src/translation/records.h"

namespace ovra5::translation {

enum class RecognitionService { AmiVoice, Speech };

struct TextStep {
  std::string from;  ///< empty: the text service finds it out
  std::string to;
  bool operator==(const TextStep&) const = default;
};

struct Plan {
  RecognitionService recognizer;
  std::vector<TextStep> steps{};
};

/// The languages' `vCode` decides; their `mCode` is what the services are sent.
Plan plan(const TranslationLanguage& from, const TranslationLanguage& to);

}  // namespace ovra5::translation
