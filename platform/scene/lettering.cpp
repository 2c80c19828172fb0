/*
 * Measures, shortens and shows a line of text, taking each letter from the first font family that
 * has it. The line is split into runs of one family, and measuring and showing share that split,
 * so their widths agree. The constructor sets the font size in the context, and the other methods
 * rely on it staying so; they may leave a different family selected. The families are looked up
 * once, at the first letter, and kept until the process ends.
 */
#include "platform/scene/lettering.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/text/text.h"

namespace {

constexpr char kUsualFamily[] = "DejaVu Sans";
constexpr double kLetterShare = 0.72;  // of a line's height
// Counts bytes and not letters, so the cut may fall inside a character.
constexpr std::size_t kMostBytes = 1024;

/// A family of fonts, and the letters that it has.
struct Family {
  std::string name;
  const FcCharSet* letters;
};

/// The usual one, and then those that have what it lacks.
std::vector<Family> findFamilies() {
  FcPattern* const usual = FcNameParse(reinterpret_cast<const FcChar8*>(kUsualFamily));
  FcConfigSubstitute(nullptr, usual, FcMatchPattern);
  FcDefaultSubstitute(usual);
  FcResult result;
  FcFontSet* const fonts = FcFontSort(nullptr, usual, FcTrue, nullptr, &result);
  std::vector<Family> families;
  for (int i = 0; fonts && i < fonts->nfont; ++i) {
    FcChar8* name = nullptr;
    FcCharSet* letters = nullptr;
    // Name and letters belong to the font set, which is destroyed below. So the name is copied,
    // and the letters get a reference of their own.
    if (FcPatternGetString(fonts->fonts[i], FC_FAMILY, 0, &name) == FcResultMatch &&
        FcPatternGetCharSet(fonts->fonts[i], FC_CHARSET, 0, &letters) == FcResultMatch)
      families.push_back({reinterpret_cast<const char*>(name), FcCharSetCopy(letters)});
  }
  if (fonts) FcFontSetDestroy(fonts);
  FcPatternDestroy(usual);
  return families;
}

// The result stays valid, and letters found in the same entry get the same pointer, so forEachRun
// can compare pointers. A letter that no family has goes to the usual one.
const char* familyOf(wchar_t letter) {
  static const auto& families = *new auto(findFamilies());
  for (const Family& family : families)
    if (FcCharSetHasChar(family.letters, letter)) return family.name.c_str();
  return kUsualFamily;
}

void select(cairo_t* to, const char* family) {
  cairo_select_font_face(to, family, CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
}

}  // namespace

/// One bad character would put the context into an error state, in which it draws nothing more.
std::wstring ZarLettersOf(std::string_view text) {
  std::wstring letters = ovra5::platform::toWide(text.substr(0, kMostBytes));
  for (wchar_t& letter : letters) {
    if (letter < L' ') letter = L' ';
    // The mask finds the last two codes of each plane, which are no characters: 0x1FFFF & 0xFFFE
    // is 0xFFFE.
    if ((letter & 0xFFFE) == 0xFFFE || (letter >= 0xFDD0 && letter <= 0xFDEF)) letter = 0xFFFD;
  }
  return letters;
}

ZarLettering::ZarLettering(cairo_t* to, double lineHeight) : to_(to) {
  select(to, kUsualFamily);
  cairo_set_font_size(to, std::max(std::round(lineHeight * kLetterShare), 1.));  // each size fills a cache of its own
  cairo_font_extents_t font;
  cairo_font_extents(to, &font);
  ascent_ = font.ascent;
  descent_ = font.descent;
}

double ZarLettering::widthOf(std::wstring_view letters) const {
  double width = 0;
  forEachRun(letters, [&](const char* text) {
    cairo_text_extents_t extents;
    cairo_text_extents(to_, text, &extents);
    // Adds up advances and not ink, so blanks at the end count too.
    width += extents.x_advance;
  });
  return width;
}

std::wstring ZarLettering::shortened(const std::wstring& letters, double width) const {
  if (widthOf(letters) <= width) return letters;
  const auto first = [&](std::size_t count) { return letters.substr(0, count) + L'\u2026'; };
  std::size_t fitting = 0;
  // Halves the range between a count that fits and one that doesn't. If 6 of 10 letters fit with
  // the ellipsis, it tries 5, 7 and 6. The count 0 is never measured, so the ellipsis alone may
  // still be wider than asked for.
  for (std::size_t tooMany = letters.size(); fitting + 1 < tooMany;) {
    const std::size_t middle = (fitting + tooMany) / 2;
    (widthOf(first(middle)) <= width ? fitting : tooMany) = middle;
  }
  return first(fitting);
}

void ZarLettering::show(std::wstring_view letters) const {
  // cairo_show_text moves the current point on by the advance, which is where the next run starts.
  forEachRun(letters, [&](const char* text) { cairo_show_text(to_, text); });
}

/// Letters that come one after another from the same family.
void ZarLettering::forEachRun(std::wstring_view letters, const std::function<void(const char*)>& visit) const {
  while (!letters.empty()) {
    const char* const family = familyOf(letters[0]);
    std::size_t length = 1;
    while (length < letters.size() && familyOf(letters[length]) == family) ++length;
    select(to_, family);
    visit(ovra5::platform::toUtf8(letters.substr(0, length)).c_str());
    letters.remove_prefix(length);
  }
}
