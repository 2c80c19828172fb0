#include "base/json/parse.h"

#include <picojson.h>

#include <algorithm>
#include <charconv>
#include <exception>
#include <limits>

namespace ovra5::json {
namespace {

using Input = picojson::input<std::string_view::const_iterator>;

/// Passes over one value within an array or an object, however deep it is.
bool skip(Input& in) {
  std::size_t open = 0;
  bool isQuoted = false;
  for (int c = in.getc(); c != -1; c = in.getc()) {
    if (c == '"') {
      isQuoted = !isQuoted;
    } else if (isQuoted) {
      if (c == '\\') in.getc();
    } else if (c == '[' || c == '{') {
      ++open;
    } else if (open > 0) {
      if (c == ']' || c == '}') --open;
    } else if (c == ',' || c == ']' || c == '}') {
      in.ungetc();
      return true;
    }
  }
  return false;
}

// picojson's own context limits the depth of arrays only: nested objects would exhaust the stack.
class Context {
 public:
  Context(picojson::value& to, std::size_t depth, std::size_t& budget) : to_(to), depth_(depth), budget_(budget) {}

  bool set_null() { return set(picojson::value()); }
  bool set_bool(bool from) { return set(picojson::value(from)); }
  bool set_number(double from) {
    constexpr double kMost = std::numeric_limits<double>::max();
    return set(picojson::value(std::clamp(from, -kMost, kMost)));  // which throws at infinity
  }
  bool parse_string(Input& in) {
    return set(picojson::value(picojson::string_type, false)) && _parse_string(to_.get<std::string>(), in);
  }

  bool parse_array_start() { return set(picojson::value(picojson::array_type, false)); }
  bool parse_array_item(Input& in, std::size_t) {
    return depth_ == 0 ? skip(in) : inner(to_.get<picojson::array>().emplace_back(), in);
  }
  bool parse_array_stop(std::size_t) { return true; }

  bool parse_object_start() { return set(picojson::value(picojson::object_type, false)); }
  bool parse_object_item(Input& in, const std::string& key) {
    return depth_ == 0 ? skip(in) : inner(to_.get<picojson::object>()[key], in);
  }
  bool parse_object_stop() { return true; }

 private:
  bool set(picojson::value from) {
    if (budget_ == 0) return false;
    --budget_;
    to_ = std::move(from);
    return true;
  }
  bool inner(picojson::value& to, Input& in) {
    Context context(to, depth_ - 1, budget_);
    return picojson::_parse(context, in);
  }

  picojson::value& to_;
  std::size_t depth_;
  std::size_t& budget_;
};

constexpr std::string_view kReplacement = "\\ufffd";

enum class Half { None, High, Low };

/// Which half of a surrogate pair the escape at the beginning of `text` stands for.
Half halfAt(std::string_view text) {
  if (text.size() < kReplacement.size() || !text.starts_with("\\u")) return Half::None;
  unsigned unit = 0;  // stays below the surrogates unless all four digits are good
  std::from_chars(text.data() + 2, text.data() + kReplacement.size(), unit, 16);
  if (unit < 0xd800 || unit > 0xdfff) return Half::None;
  return unit < 0xdc00 ? Half::High : Half::Low;
}

/// picojson refuses a whole text for half a surrogate pair, which is what remains of an emoji when a peer shortens a
/// string. Gives a copy of the same length with U+FFFD in their places, or nothing when there is none.
std::string withoutLoneSurrogates(std::string_view text) {
  std::string mended;
  for (auto at = text.find('\\'); at != text.npos; at = text.find('\\', at + 2)) {
    const Half half = halfAt(text.substr(at));
    if (half == Half::High && halfAt(text.substr(at + kReplacement.size())) == Half::Low) {
      at += kReplacement.size();
    } else if (half != Half::None) {
      if (mended.empty()) mended = text;
      mended.replace(at, kReplacement.size(), kReplacement);
    }
  }
  return mended;
}

// The error quotes the line on which parsing failed, which may be the whole text.
constexpr std::size_t kMaxErrorLength = 500;

}  // namespace

bool parse(std::string_view text, picojson::value& to, std::string& error) {
  if (parsePart(text, to, error)) return true;
  to = picojson::value();
  return false;
}

bool parsePart(std::string_view text, picojson::value& to, std::string& error) {
  error.clear();
  to = picojson::value();
  if (text.size() > kMaxLength) {
    error = "the text is too long (" + std::to_string(text.size()) + " bytes)";
    return false;
  }
  try {
    std::size_t budget = kMaxValues;
    Context context(to, kMaxDepth, budget);
    const std::string mended = withoutLoneSurrogates(text);
    const std::string_view source = mended.empty() ? text : mended;
    Input in(source.begin(), source.end());
    if (picojson::_parse(context, in)) return true;
    error = "syntax error at line " + std::to_string(in.line()) + " near: ";
    for (const char byte : text.substr(static_cast<std::size_t>(in.cur() - source.begin()))) {
      if (byte == '\n' || error.size() >= kMaxErrorLength) break;
      if (static_cast<unsigned char>(byte) >= ' ') error.push_back(byte);
    }
  } catch (const std::exception&) {  // memory that ran out
    error = "a value is too large";
  }
  return false;
}

}  // namespace ovra5::json
