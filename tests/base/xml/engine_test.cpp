// Values, recovery and log lines, on a schema of the tests' own.
#include <gmock/gmock.h>

#include "base/xml/value.h"
#include "base/xml/xml.h"
#include "base/zarlog/log.h"
#include "tests/base/xml/sample.xsd.h"

namespace {

using testing::ElementsAre;

std::string drawing(std::string_view inside) {
  return "<drawing xmlns=\"urn:sample\">" + std::string(inside) + "</drawing>";
}

std::string again(std::string_view text) {
  const auto record = xml::parse<SampleDrawing>(text);
  return record ? xml::write(*record) : "refused";
}

TEST(Engine, ReadsWhatItCanAndWritesItInOneForm) {
  const struct {
    std::string_view why, text, result;
  } cases[] = {
      {"one byte", "<picture>Zg==</picture>", "<picture>Zg==</picture>"},
      {"two bytes", "<picture>+/8=</picture>", "<picture>+/8=</picture>"},
      {"base64 in lines", "<picture> Zm9v\n YmFy\n</picture>", "<picture>Zm9vYmFy</picture>"},
      {"base64 cut short", "<picture>Zm9vY</picture>", "<picture></picture>"},
      {"digits after the padding", "<picture>Zg==Zg==</picture>", "<picture></picture>"},
      {"nothing but padding", "<picture>====</picture>", "<picture></picture>"},
      {"a foreign letter", "<picture>Zm\xc3\xa9</picture>", "<picture></picture>"},
      {"six decimals", "<scale> +1.5e1x</scale>", "<scale>15.000000</scale>"},
      {"the largest number", "<layer>2147483648</layer>", "<layer>2147483647</layer>"},
      {"the smallest", "<layer>-0x80000001</layer>", "<layer>-2147483648</layer>"},
      {"an octal one ends at an 8", "<layer>-0178</layer>", "<layer>-15</layer>"},
      {"the default namespace comes between attributes and prefixes", R"(<x xmlns:p="urn:p" xmlns="urn:x" p:a="1"/>)",
       R"(<x p:a="1" xmlns="urn:x" xmlns:p="urn:p"></x>)"},
      {"a list that is too short is dropped", "<line><point>a</point></line><layer>1</layer>",
       "<line></line><layer>1</layer>"},
      {"and what follows it in its element", "<line><point>a</point><label>b</label></line>", "<line></line>"},
      {"one that never began is not missed", "<line><label>b</label></line>", "<line><label>b</label></line>"},
  };
  for (const auto& one : cases) EXPECT_EQ(again(drawing(one.text)), drawing(one.result)) << one.why;
}

TEST(Engine, WritesAReplacementForWhatXmlForbids) {
  const struct {
    std::string_view text, written;  // "?" stands for U+FFFD
  } cases[] = {
      {"a\tb\n\x7f \xc3\xa9 \xe2\x82\xac \xf0\x9f\x98\x80", "a\tb\n\x7f \xc3\xa9 \xe2\x82\xac \xf0\x9f\x98\x80"},
      {{"a\0\x1b<", 4}, "a??&lt;"},
      {"cut \xe2\x82", "cut ??"},
      {"\xc3<", "?&lt;"},
      {"too long \xc0\xaf", "too long ??"},
      {"surrogate \xed\xa0\x80", "surrogate ???"},
      {"no character \xef\xbf\xbf", "no character ???"},
      {"beyond \xf4\x90\x80\x80", "beyond ????"},
  };
  for (const auto& one : cases) {
    std::string written, expected;
    xml::detail::appendEscaped(written, one.text);
    for (const char c : one.written) expected += c == '?' ? "\xef\xbf\xbd" : std::string(1, c);
    EXPECT_EQ(written, expected);
    EXPECT_TRUE(xml::isContent(written));
  }
}

TEST(Engine, KnowsWhatCanStandInsideAnElement) {
  for (const char* good : {"", "text &amp; more", "<a x='1'><b/></a><c/>"}) EXPECT_TRUE(xml::isContent(good)) << good;
  for (const char* bad : {"a<b", "&", "<a>", "</a><a>", "</a><!--", "\x01", "<?xml version='1.0'?><a/>"})
    EXPECT_FALSE(xml::isContent(bad)) << bad;
  std::string deep;
  for (std::size_t i = 5; i < xml::kMaxDepth; ++i) deep = "<a>" + deep + "</a>";
  EXPECT_FALSE(xml::isContent(deep)) << "it would be refused inside a packet";
}

class EngineLog : public testing::Test {
 protected:
  std::vector<std::string> logOf(std::string_view text) {
    std::vector<std::string> lines;
    const auto consumer =
        ZarLogConsumerConstruct("warning", [&](const ZarLogRecord& record) { lines.push_back(record.message); });
    xml::parse<SampleDrawing>(text);
    return lines;
  }
};

TEST_F(EngineLog, SaysWhatDidNotFit) {
  EXPECT_THAT(logOf(drawing("<layer>1</layer>")), ElementsAre());
  EXPECT_THAT(logOf(drawing("\n <x><y/></x>")), ElementsAre("Matched xs:any to element \"x\" at line 2 column 1"));
  EXPECT_THAT(logOf(drawing("<line>\n<x/><y/></line>")),
              ElementsAre("Parsing failed on <x> at line 2 column 0", "Recovering from parsing failure...",
                          "Recovery complete, ready to parse elements"));
  EXPECT_THAT(logOf(drawing("<line><point/>\n</line>")),
              ElementsAre("Count mismatch.", "Parsing failed on </line> at line 2 column 0",
                          "Recovering from parsing failure...", "Recovery complete, ready to parse elements"));
  EXPECT_THAT(logOf("<painting/>"),
              ElementsAre("Error processing painting.", "Parsing failed on <painting> at line 1 column 0",
                          "Recovering from parsing failure...", "Cannot recover parser from error"));
  EXPECT_THAT(logOf("<drawing><layer/></drawing>"),
              ElementsAre("Can't resolve the default NS for drawing from the parser"));
  EXPECT_THAT(logOf(drawing("<p:layer/>")), ElementsAre("Can't resolve the prefix p from the parser"));
}

TEST_F(EngineLog, IsNotFloodedByOneDocument) {
  std::string lines, unknown;
  for (int i = 0; i < 1000; ++i) {
    lines += "<line><x/></line>";
    unknown += "<x/>";
  }
  EXPECT_LT(logOf(drawing(lines + unknown)).size(), 50u);
}

}  // namespace
