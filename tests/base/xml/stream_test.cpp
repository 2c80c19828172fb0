#include <gtest/gtest.h>

#include "base/xml/stepwise.h"
#include "base/xml/xml.h"
#include "zar/scip/scip.xsd.h"

namespace {

class Stream : public testing::Test {
 protected:
  static std::string packet(std::string_view source, std::string_view inside = "") {
    return "<packet srcUri=\"" + std::string(source) + "\">" + std::string(inside) + "</packet>";
  }

  std::vector<std::string> sources;
  xml::StreamParser<ZarScipPacket> parser{[this](ZarScipPacket&& packet) { sources.push_back(packet.srcUri); }};
};

TEST_F(Stream, HandsOverEachDocumentOnceHoweverItIsCut) {
  const std::string text = packet("a", "<request transactionId=\"1\"><new b=\"c\">d</new></request>");
  for (std::size_t size = 1; size <= text.size(); ++size)
    for (std::size_t at = 0; at < text.size(); at += size)
      ASSERT_TRUE(parser.feed(std::string_view(text).substr(at, size), at + size >= text.size()));
  EXPECT_EQ(sources, std::vector<std::string>(text.size(), "a"));
}

TEST_F(Stream, HandsOverBeforeTheLastPieceWhenTheDocumentIsComplete) {
  EXPECT_TRUE(parser.feed(packet("a") + "\n", false));
  EXPECT_EQ(sources, std::vector<std::string>{"a"});
  EXPECT_TRUE(parser.feed("\n", true));
  EXPECT_TRUE(parser.feed(packet("b"), true));
  EXPECT_EQ(sources, (std::vector<std::string>{"a", "b"}));
}

TEST_F(Stream, SkipsTheRestOfABrokenDocumentOnly) {
  EXPECT_FALSE(parser.feed("<packet srcUri=\"a\">\n <request</packet>", false));
  EXPECT_EQ(parser.error().line, 2u);
  EXPECT_TRUE(parser.feed(packet("b"), false));
  EXPECT_TRUE(parser.feed("", true));
  EXPECT_TRUE(parser.feed(packet("c"), true));
  EXPECT_EQ(sources, std::vector<std::string>{"c"});
}

TEST_F(Stream, KeepsNothingOfADocumentThatBrokeOff) {
  std::string namespaces;  // more than half of those that a document may have
  for (int i = 0; i < 60; ++i) namespaces += " xmlns:a" + std::to_string(i) + "='b'";
  for (const auto& begun : {"<packet" + namespaces + ">", std::string("<packet><request><commands><misfit><a>")}) {
    EXPECT_FALSE(parser.feed(begun, true));
    EXPECT_TRUE(parser.feed("<packet srcUri='a'" + namespaces + "/>", true));
  }
  EXPECT_EQ(sources, (std::vector<std::string>{"a", "a"}));
}

TEST_F(Stream, RefusesWhatGrowsWithoutEnd) {
  std::string deep;
  for (std::size_t i = 0; i < xml::kMaxDepth; ++i) deep += "<a>";
  EXPECT_FALSE(parser.feed("<packet>" + deep, false));
  EXPECT_EQ(parser.error().text, "nested too deeply");
  EXPECT_TRUE(parser.feed("", true));

  const std::string megabyte(1 << 20, ' ');
  std::size_t taken = 0;
  EXPECT_TRUE(parser.feed("<packet>", false));
  while (taken <= xml::kMaxDocumentSize && parser.feed(megabyte, false)) taken += megabyte.size();
  EXPECT_LT(taken, xml::kMaxDocumentSize);
  EXPECT_EQ(parser.error().text, "too large");
  EXPECT_TRUE(parser.feed("", true));

  std::string elements = "<packet><request><commands><from/>";
  for (int i = 0; i < 1'000'000; ++i) elements += "<command/>";
  EXPECT_FALSE(parser.feed(elements, false));
  EXPECT_EQ(parser.error().text, "too many elements");
  EXPECT_TRUE(parser.feed("", true));

  std::string namespaces = "<packet";
  for (int i = 0; i < 1000; ++i) namespaces += " xmlns:a" + std::to_string(i) + "=\"b\"";
  EXPECT_FALSE(parser.feed(namespaces + "/>", true));
  EXPECT_EQ(parser.error().text, "too many namespaces");
  EXPECT_TRUE(sources.empty());
}

// Were the tag read anew with every piece, this would run into the time limit of the test.
TEST_F(Stream, TakesALongTagInSmallPiecesInLinearTime) {
  const std::string source(8 << 20, 'a'), text = packet(source);
  constexpr std::size_t kPiece = 16;
  bool taken = true;
  for (std::size_t at = 0; at < text.size(); at += kPiece)
    taken &= parser.feed(std::string_view(text).substr(at, kPiece), at + kPiece >= text.size());
  EXPECT_TRUE(taken);
  EXPECT_TRUE(sources == std::vector{source});
}

TEST(Markup, KeepsItsTagsAsTheyWereWrittenHoweverItIsCut) {
  std::string large;
  for (int i = 0; i < 5000; ++i) large += "<p n='" + std::to_string(i) + "'>\xc3\xa4&amp;</p>";
  const struct {
    std::string prolog, written, kept;
  } cases[] = {
      {"", "<a b='&#10;' ><c/>t</a >", "<a b='&#10;' ><c/>t</a >"},
      {"", "<!-- no --><?no?><![CDATA[<a>]]>", "&lt;a>"},
      {"<?xml version='1.0' encoding='ISO-8859-1'?>", "<a b='\xc3\xa4'/>\xc3\xa4", "<a b='\xc3\xa4'/>\xc3\xa4"},
      {"", large, large},
  };
  for (const auto& c : cases) {
    const auto text = c.prolog + "<genCmd><cnt>" + c.written + "</cnt>" + std::string(1 << 20, ' ') + "</genCmd>";
    for (const std::size_t piece : {std::size_t{7}, std::size_t{40'000}, text.size()}) {
      std::string kept;
      xml::StreamParser<ZarScipGenericCommand> parser([&](auto&& command) { kept = std::move(command.content); });
      for (std::size_t at = 0; at < text.size(); at += piece)
        parser.feed(std::string_view(text).substr(at, piece), at + piece >= text.size());
      EXPECT_TRUE(kept == c.kept) << piece << ": " << kept.substr(0, 100);
      EXPECT_LT(kept.capacity(), text.size() / 2) << "many of them would each hold the room of a whole document";
    }
  }
}

TEST(Stepwise, HandsOverEachItemWholeAndKeepsTheRest) {
  std::string text = "<commands version='3'><from>ann</from>";
  for (int i = 1; i <= 3; ++i)
    text += "<command><dialogId><local>" + std::to_string(i) + "</local></dialogId><sAcc/></command>";
  std::string taken;
  const auto take = [&](ZarScipCommand&& command) {
    taken += std::to_string(command.dialogId.local).append(xml::chosenName(command));
  };
  const auto rest = xml::parseStepwise(text + "</commands>", &ZarScipCommands::command, take).value();
  EXPECT_EQ(std::tuple(rest.version, rest.from, rest.command.size()), std::tuple(3u, "ann", 0u));
  EXPECT_EQ(taken, "1sessionAccept2sessionAccept3sessionAccept");
  EXPECT_FALSE(xml::parseStepwise(text, &ZarScipCommands::command, take));
}

TEST(Names, OfTheElementThatAChoiceHolds) {
  ZarScipCommand command;
  EXPECT_EQ(xml::chosenName(command), "");
  command.payload = ZarScipSessionInitiate{};
  EXPECT_EQ(xml::chosenName(command), "sessionInitiate");
  command.payload = "<new></new>";
  EXPECT_EQ(xml::chosenName(command), "unparsed");
}

TEST(Names, OfEnumerations) {
  EXPECT_EQ(xml::text(ZarScelConnectionMode::SimultaneousOpen), "Simultaneous Open");
  EXPECT_EQ(xml::text(static_cast<ZarScelConnectionMode>(3)), "ERROR!");
  EXPECT_EQ(xml::fromText<ZarScelConnectionMode>("Passive"), ZarScelConnectionMode::Passive);
  EXPECT_EQ(xml::fromText<ZarScelConnectionMode>("passive"), std::nullopt);
}

}  // namespace
