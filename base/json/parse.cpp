#include "base/json/parse.h"

#include <picojson.h>

#include <exception>

namespace ovra5::json {
namespace {

using Input = picojson::input<std::string_view::const_iterator>;

// picojson's own context limits the depth of arrays only: nested objects would exhaust the stack.
class Context {
 public:
  Context(picojson::value& to, std::size_t depth, std::size_t& budget) : to_(to), depth_(depth), budget_(budget) {}

  bool set_null() { return set(picojson::value()); }
  bool set_bool(bool from) { return set(picojson::value(from)); }
  bool set_number(double from) { return set(picojson::value(from)); }
  bool parse_string(Input& in) {
    return set(picojson::value(picojson::string_type, false)) && _parse_string(to_.get<std::string>(), in);
  }

  bool parse_array_start() { return depth_ > 0 && set(picojson::value(picojson::array_type, false)); }
  bool parse_array_item(Input& in, std::size_t) { return inner(to_.get<picojson::array>().emplace_back(), in); }
  bool parse_array_stop(std::size_t) { return true; }

  bool parse_object_start() { return depth_ > 0 && set(picojson::value(picojson::object_type, false)); }
  bool parse_object_item(Input& in, const std::string& key) { return inner(to_.get<picojson::object>()[key], in); }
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
    Input in(text.begin(), text.end());
    if (picojson::_parse(context, in)) return true;
    error = "syntax error at line " + std::to_string(in.line()) + " near: ";
    for (int byte = in.getc(); byte != -1 && byte != '\n' && error.size() < kMaxErrorLength; byte = in.getc()) {
      if (byte >= ' ') error.push_back(static_cast<char>(byte));
    }
  } catch (const std::exception&) {  // a number beyond the range of a double, or memory that ran out
    error = "a value is too large";
  }
  return false;
}

}  // namespace ovra5::json
