#include "src/translation/plan.h"

#include <boost/algorithm/string/predicate.hpp>

namespace ovra5::translation {
namespace {

constexpr char kPivotLanguage[] = "en";

bool is(const TranslationLanguage& language, const char* code) {
  return boost::iequals(language.vCode, code, std::locale::classic());
}

}  // namespace

Plan plan(const TranslationLanguage& from, const TranslationLanguage& to) {
  const bool isFromJapanese = is(from, "ja");
  const auto recognizer = isFromJapanese ? RecognitionService::AmiVoice : RecognitionService::Speech;
  if (to.mCode.empty()) return {recognizer};

  // A code of the speech service, such as "fr-FR", need not be one of the text service.
  const std::string source = isFromJapanese ? from.mCode : "";
  const bool needsPivot = isFromJapanese ? !is(to, "en") : is(to, "ja") && !is(from, "en");
  if (needsPivot) return {recognizer, {{source, kPivotLanguage}, {kPivotLanguage, to.mCode}}};
  return {recognizer, {{source, to.mCode}}};
}

}  // namespace ovra5::translation
