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

  const bool needsPivot = isFromJapanese ? !is(to, "en") : is(to, "ja") && !is(from, "en");
  if (needsPivot) return {recognizer, {{from.mCode, kPivotLanguage}, {kPivotLanguage, to.mCode}}};
  return {recognizer, {{from.mCode, to.mCode}}};
}

}  // namespace ovra5::translation
