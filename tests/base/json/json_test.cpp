#include <gtest/gtest.h>

#include "base/json/binding.h"

using namespace ovra5;

namespace {

struct Person {
  std::string name;
  std::int32_t age = 0;
};

struct Everything {
  std::string name, words;
  std::int32_t count = -7, seats = -7, either = -7, role = -7;
  std::int64_t past = -7, left = -7;
  std::uint32_t bits = 7;
  bool isOpen = false;
  std::optional<std::string> pin;
  std::vector<Person> people;
  std::string address;
  std::string inside;
};

}  // namespace

template <>
constexpr auto ovra5::json::rows<Person> = std::tuple(row(&Person::name, "name"), row(&Person::age, "age"));

template <>
constexpr auto ovra5::json::rows<Everything> = std::tuple(
    row(&Everything::name, "name", ifPresent()), row(&Everything::words, "words", ifPresent(text)),
    row(&Everything::count, "count", ifPresent()), row(&Everything::seats, "seats", ifPresent(numericText)),
    row(&Everything::either, "either", ifPresent(numberOrText)),
    row(&Everything::role, "role", ifFits(words({{"Staff", 1}, {"User", 2}}, 9))),
    row(&Everything::past, "past", ifPresent(digits)), row(&Everything::left, "left", ifPresent(signedDigits)),
    row(&Everything::bits, "bits", ifFits(hexBits)), row(&Everything::isOpen, "isOpen", truth),
    row(&Everything::pin, "pin", optional), row(&Everything::people, "people", ifPresent(listOf("person"))),
    row(&Everything::address, "legacy?/sip/address", ifPresent()), custom([](Everything& to, const json::value& from) {
      if (to.count == 1) json::Plain::convert(to.inside, from.get("inside"));
    }));

namespace {

std::string mismatch(const std::string& type) {
  return "\"type mismatch! call is<type>() before get<type>()\" && is<" + type + ">()";
}

/// What the record holds after reading, or the exception's text.
std::string outcome(const char* json) {
  json::value from;
  std::string error;
  if (!json::parse(json, from, error)) return error;
  Everything to;
  try {
    json::read(to, from);
  } catch (const std::exception& e) {
    return e.what();
  }
  std::string result;
  const auto add = [&](const char* key, const auto& is, const auto& was) {
    if (is == was) return;
    result += (result.empty() ? "" : " ") + std::string(key) + "=";
    if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(is)>>)
      result += std::to_string(is);
    else
      result += is;
  };
  const Everything was;
  add("name", to.name, was.name);
  add("words", to.words, was.words);
  add("count", to.count, was.count);
  add("seats", to.seats, was.seats);
  add("either", to.either, was.either);
  add("role", to.role, was.role);
  add("past", to.past, was.past);
  add("left", to.left, was.left);
  add("bits", to.bits, was.bits);
  add("isOpen", to.isOpen, was.isOpen);
  add("pin", to.pin.value_or("none"), "none");
  for (const auto& person : to.people) result += "[" + person.name + " " + std::to_string(person.age) + "]";
  add("address", to.address, was.address);
  add("inside", to.inside, was.inside);
  return result;
}

}  // namespace

TEST(JsonBinding, ReadersTakeWhatTheyShouldAndNothingElse) {
  const std::pair<const char*, std::string> cases[] = {
      {R"({})", ""},
      {R"({"name":"ab"})", "name=ab"},
      {R"({"name":null})", mismatch("std::string")},
      {R"({"words":true})", "words=true"},
      {R"({"words":12.0})", "words=12"},
      {R"({"words":{}})", "words=object"},
      {R"({"count":2.9})", "count=2"},
      {R"({"count":-2.9})", "count=-2"},
      {R"({"count":1e300})", "count=2147483647"},
      {R"({"count":"2"})", mismatch("double")},
      {R"({"seats":"+10"})", "seats=10"},
      {R"({"seats":"2147483648"})", "std::bad_cast"},
      {R"({"seats":" 1"})", "std::bad_cast"},
      {R"({"seats":"+-1"})", "std::bad_cast"},
      {R"({"seats":""})", "std::bad_cast"},
      {R"({"seats":10})", mismatch("std::string")},
      {R"({"either":1.9})", "either=1"},
      {R"({"either":"-2.5"})", "either=-2"},
      {R"({"either":"nan"})", "std::bad_cast"},
      {R"({"either":"yes"})", "std::bad_cast"},
      {R"({"either":true})", mismatch("double")},
      {R"({"role":"Staff"})", "role=1"},
      {R"({"role":"staff"})", "role=9"},
      {R"({"role":1})", ""},
      {R"({"past":"120"})", "past=120"},
      {R"({"past":"12a"})", "past=0"},
      {R"({"past":"-5"})", "past=0"},
      {R"({"past":"99999999999999999999"})", "past=9223372036854775807"},
      {R"({"left":" -30 s"})", "left=-30"},
      {R"({"left":"1-2"})", "left=1"},
      {R"({"left":"soon"})", "left=0"},
      {R"({"bits":"0x1F"})", "bits=31"},
      {R"({"bits":"123456789"})", "bits=591751049"},
      {R"({"bits":" 1"})", "std::bad_cast"},
      {R"({"bits":3})", ""},
      {R"({"isOpen":"true"})", "isOpen=1"},
      {R"({"isOpen":true})", ""},
      {R"({"pin":"1"})", "pin=1"},
      {R"({"pin":null})", ""},
      {R"({"pin":1})", mismatch("std::string")},
      {R"({"people":[{"name":"a","age":1},{"name":"b","age":2}]})", "[a 1][b 2]"},
      {R"({"people":{"person":[{"name":"a","age":1}]}})", "[a 1]"},
      {R"({"people":{"person":{"name":"a","age":1}}})", mismatch("array")},
      {R"({"people":[{"name":"a"}]})", mismatch("double")},
      {R"({"legacy":{"sip":{"address":"x"}}})", "address=x"},
      {R"({"legacy":{}})", "is<object>()"},
      {R"({"legacy":"x"})", "is<object>()"},
      {R"({"count":1,"inside":"x"})", "count=1 inside=x"},
      {R"([])", "is<object>()"},
  };
  for (const auto& [json, expected] : cases) EXPECT_EQ(outcome(json), expected) << json;
}

TEST(JsonParse, RefusesWhatIsNoValueAndBoundsWhatIsTooMuch) {
  const auto repeat = [](std::string_view part, std::size_t times) {
    std::string result;
    for (; times > 0; --times) result += part;
    return result;
  };
  const std::pair<std::string, std::string> cases[] = {
      {"{\"a\":1} trailing", ""},
      {"\"\xff\xfe\"", ""},
      {"[" + repeat("[", 5'000'000) + R"("]\"]",{},1)" + repeat("]", 5'000'000) + ",1]", ""},
      {repeat("[", 100) + R"({"a":{"b":[]},"c":1})" + repeat("]", 100), ""},
      {repeat("[", 101) + "1}" + repeat("]", 100), "syntax error at line 1 near: }]"},
      {"", "syntax error at line 1 near: "},
      {"{\"a\":\n 1, b}", "syntax error at line 2 near: b}"},
      {"{\"a\":\"cut of", "syntax error at line 1 near: "},
      {R"([b"\ud83d"])", R"(syntax error at line 1 near: b"\ud83d"])"},
      {R"("\ud83)", "syntax error at line 1 near: "},
      {R"("\)", "syntax error at line 1 near: "},
      {"[1e999,-1e999]", ""},
      {"[" + repeat("[],", json::kMaxValues) + "1]", "syntax error at line 1 near: "},
      {repeat("[", 5'000'000), "syntax error at line 1 near: "},
      {repeat("{\"a\":", 5'000'000), "syntax error at line 1 near: "},
      {std::string(json::kMaxLength + 1, ' '), "the text is too long (67108865 bytes)"},
  };
  for (const auto& [text, expected] : cases) {
    json::value value;
    std::string error;
    EXPECT_EQ(json::parse(text, value, error), expected.empty()) << text.substr(0, 40);
    EXPECT_EQ(error.substr(0, expected.empty() ? error.npos : expected.size()), expected) << text.substr(0, 40);
    EXPECT_LE(error.size(), 500u);
    EXPECT_EQ(value.is<picojson::null>(), !expected.empty());
  }
}

TEST(JsonParse, ReadsHalfASurrogatePairAsTheReplacementCharacter) {
  const std::pair<std::string, std::string> cases[] = {
      {R"(cut \ud83d)", "cut \ufffd"},
      {R"(\uDE00 rest)", "\ufffd rest"},
      {R"(\ud83d\ude00)", "\U0001f600"},
      {R"(\ud83d\ud83d\ude00\ude00)", "\ufffd\U0001f600\ufffd"},
      {R"(\ud83d\u0041\ud83d\n)", "\ufffdA\ufffd\n"},
      {R"(\\ud83d)", R"(\ud83d)"},
  };
  for (const auto& [written, expected] : cases) {
    json::value value;
    std::string error;
    ASSERT_TRUE(json::parse("{\"" + written + "\":\"" + written + "\"}", value, error)) << written;
    EXPECT_EQ(value.get(expected), json::value(expected)) << written;
  }
}
