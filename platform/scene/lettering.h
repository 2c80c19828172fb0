// A line of text in a cairo context. cairo by itself takes all of it from one font, and shows a box for each letter
// that this lacks.
#pragma once

#include <cairo/cairo.h>

#include <functional>
#include <string>
#include <string_view>

/// The letters of any bytes, with those replaced that cairo can't draw.
std::wstring ZarLettersOf(std::string_view text);

class ZarLettering {
 public:
  /// Lines are this high, in pixels.
  ZarLettering(cairo_t* to, double lineHeight);

  double widthOf(std::wstring_view letters) const;
  /// Ends in an ellipsis when all of it is too wide.
  std::wstring shortened(const std::wstring& letters, double width) const;
  /// The context's current point is where the first letter stands.
  void show(std::wstring_view letters) const;

  double ascent() const { return ascent_; }
  double descent() const { return descent_; }

 private:
  void forEachRun(std::wstring_view letters, const std::function<void(const char* text)>& visit) const;

  cairo_t* const to_;
  double ascent_, descent_;
};
