/*
 * Checks the media records: merging lists of sources and connections, looking up codecs and source
 * types, and converting to and from the protocol's elements. The list tests share a few constants,
 * some with equal ids but different contents, to show what is matched and whose contents survive.
 * The conversion tests compare whole records in both directions, so a member lost on the way shows
 * up.
 */
#include <gmock/gmock.h>

#include "zar/records/media/capabilities.h"
#include "zar/records/media/conversion.h"

namespace {

using namespace testing;
using Sources = std::vector<ZarSourceDescription>;
using Connections = std::vector<ZarMediaConnectionDescription>;

// b and newB share an id but not a name, so a test can tell a match by id from a match by
// contents. two and newTwo do the same for connections.
const ZarSourceDescription a{"a"}, b{"b"}, newB{"b", "renamed"}, c{"c"};
const ZarMediaConnectionDescription one{1}, two{2}, newTwo{2, ZarMediaType::Video}, three{3};

std::shared_ptr<const ZarCodec> video(const char* name) {
  return std::make_shared<const ZarCodec>(ZarCodec{ZarMediaKind::Video, name, 90000});
}

TEST(Capabilities, AnUpdateComesFirstAndLeavesTheRest) {
  ZarSessionCapabilities capabilities{.sources = Sources{a, b}, .bandwidth = 5};
  ZarSessionCapabilitiesUpdate(capabilities, {.sources = Sources{newB, c}, .connections = Connections{one}});
  ZarSessionCapabilitiesUpdate(capabilities, {.bandwidth = 9});
  // newB takes the place of b, and a, which the update doesn't mention, moves behind the new
  // entries. The second update carries only a bandwidth, which is not taken over: it stays 5.
  EXPECT_EQ(capabilities, (ZarSessionCapabilities{Sources{newB, c, a}, Connections{one}, {}, 5}));
}

TEST(Capabilities, AddingAndRemovingGoByIds) {
  ZarSessionCapabilities capabilities;
  // False does not mean that nothing was stored: a comes from this call and is in the list at the
  // end.
  EXPECT_FALSE(ZarSessionCapabilitiesAdd(capabilities, {Sources{a, b}}));
  EXPECT_FALSE(ZarSessionCapabilitiesAdd(capabilities, {Sources{newB}}));
  EXPECT_TRUE(ZarSessionCapabilitiesAdd(capabilities, {Sources{c}, Connections{one, two}}));
  EXPECT_FALSE(ZarSessionCapabilitiesRemove(capabilities, {{}, Connections{three}}));
  // The entries given differ in content from the stored ones, yet b and two are removed, because
  // only the ids are compared.
  EXPECT_TRUE(ZarSessionCapabilitiesRemove(capabilities, {Sources{newB}, Connections{newTwo}}));
  EXPECT_EQ(capabilities, (ZarSessionCapabilities{Sources{a, c}, Connections{one}}));
}

TEST(Capabilities, AReplacementTellsWhatCameWentAndStayed) {
  ZarSessionCapabilities capabilities{Sources{a}, Connections{one, two}};
  const auto changes = ZarSessionCapabilitiesReplace(capabilities, {.connections = Connections{newTwo, three}});
  EXPECT_TRUE(changes.any);
  EXPECT_THAT(changes.sources.removed, ElementsAre(a));
  // The fields are what came, what went and what stayed. Connection 2 counts as having stayed
  // although its type changed, and it is reported with its new contents.
  EXPECT_THAT(changes.connections, FieldsAre(ElementsAre(three), ElementsAre(one), ElementsAre(newTwo)));
  // The replacement has no list of sources, so the old list is gone altogether, not merely empty.
  EXPECT_EQ(capabilities, (ZarSessionCapabilities{std::nullopt, Connections{newTwo, three}}));

  ZarSessionCapabilities nothing;
  EXPECT_FALSE(ZarSessionCapabilitiesReplace(nothing, {}).any);
}

TEST(ConnectionDescription, TheFirstEntryDecidesAndEqualCodecsAreRefused) {
  ZarMediaConnectionDescription description{.streams = {{300, video("H264")}, {96, video("VP8")}, {97, video("VP8")}}};
  // VP8 is listed under 96 and 97, and the first entry wins. Names are compared without regard to
  // case.
  EXPECT_EQ(ZarMediaConnectionDescriptionFindNumber(description, *video("vp8")), 96);
  EXPECT_EQ(ZarMediaConnectionDescriptionFindNumber(description, *video("H264")), std::nullopt) << "300 fits no packet";
  EXPECT_EQ(ZarMediaConnectionDescriptionFindCodec(description, 97)->name, "VP8");

  EXPECT_FALSE(ZarMediaConnectionDescriptionSetCodecs(description, {video("VP8"), video("H264"), video("vp8")}));
  // A refusal leaves no streams at all: neither the old ones nor the codecs that came before the
  // duplicate.
  EXPECT_THAT(description.streams, IsEmpty());
}

TEST(Source, TheFirstAttributeThatSpeaksOfAPauseDecides) {
  // "x" says nothing about a pause and is passed over. "mute" then settles it, and "paused" behind
  // it is no longer looked at.
  EXPECT_EQ(ZarSourceDescriptionIsPaused({.attributes = {{"x", "true"}, {"mute", "false"}, {"paused", "true"}}}),
            false);
  EXPECT_EQ(ZarSourceDescriptionIsPaused({.attributes = {{"mute", "true"}}}), true);
  // Without such an attribute the answer is unknown, which callers can tell apart from not paused.
  EXPECT_EQ(ZarSourceDescriptionIsPaused({}), std::nullopt);
}

TEST(Source, TypesAreFoundByEachOfTheirNamesInAnyCase) {
  EXPECT_EQ(ZarSourceTypeFromScelName("STREAMING AUDIO"), ZAR_SOURCETYPE_NoninteractiveAudio);
  EXPECT_EQ(ZarSourceTypeFromName("Interactive Video"), ZAR_SOURCETYPE_InteractiveVideo);
  EXPECT_EQ(ZarSourceTypeFromEnumName(ZarSourceTypeGetEnumName(ZAR_SOURCETYPE_InteractiveOther)),
            ZAR_SOURCETYPE_InteractiveOther);
  EXPECT_EQ(ZarSourceTypeFromScelName("vide"), std::nullopt);
}

TEST(Conversion, EachWishHasItsOwnMember) {
  // The numbers all differ, so two members swapped in the conversion would show. The order differs
  // between the types: the 1 that comes first here is fourth in the element.
  const ZarShowRequest request{1, {{2, 3}}, 4, 5, 6, {{7, 8}}, 9, 10, 11, 12, 13};
  const ZarProtocolShowParameters element{{{2, 3}}, 4, 5, 1, 6, {{7, 8}}, 9, 10, 11, 12, 13};
  EXPECT_EQ(ZarShowRequestToProtocol(request), element);
  EXPECT_EQ(ZarShowRequestFromProtocol(element), request);
  EXPECT_EQ(ZarShowRequestFromProtocol(ZarShowRequestToProtocol({.preference = 3})), ZarShowRequest{.preference = 3});
}

TEST(Conversion, ASourceTravelsWhole) {
  const ZarSourceDescription source{"cam",
                                    "Desk",
                                    ZAR_SOURCETYPE_NoninteractiveVideo,
                                    "unprocessed",
                                    {{"ptz", {{"pan-tilt", {{"nudge", {}}}}, {"zoom", {{"fit", {{-2, 9}}}}}}}},
                                    {{"paused", "true"}},
                                    {{10, 11, 3}, {20, {}, 1}},
                                    false};
  // The first stream's numbers, 10 and 11, appear twice: as the element's own ids and in the map
  // under 3. The nested controls become flat rows, and one without a range has only its two names.
  const ZarProtocolSource element{10,
                                  "cam",
                                  11,
                                  "Desk",
                                  "application",
                                  "unprocessed",
                                  false,
                                  {{"paused", "true"}},
                                  {{3, {10, 11}}, {1, {20}}},
                                  {{"ptz", {{"pan-tilt", "nudge"}, {"zoom", "fit", -2, 9}}}}};
  EXPECT_EQ(ZarSourceDescriptionToProtocol(source), element);
  EXPECT_EQ(ZarSourceDescriptionFromProtocol(element), source);
}

TEST(Conversion, ASparseOrStrangeSourceIsReadSafely) {
  // A missing textual id is made from the number, 7 becoming "7". The map's entry lists no
  // numbers, so the stream is taken from the element's own two ids.
  EXPECT_EQ(ZarSourceDescriptionFromProtocol({.id = 7, .secondaryId = 8, .type = "other2", .ssrcMap = {{1, {}}}}),
            (ZarSourceDescription{.id = "7", .type = ZAR_SOURCETYPE_NoninteractiveOther, .streams = {{7, 8}}}));
  EXPECT_EQ(ZarSourceDescriptionFromProtocol({.type = "smell"}), std::nullopt);
  EXPECT_EQ(ZarSourceDescriptionToProtocol({}).dyn, std::nullopt);

  // Converting NaN or 1e300 straight to an integer is undefined in C++, so the reader has to catch
  // both: the first becomes 0 and the second a very large number.
  const auto range =
      ZarCameraControlFromProtocol({"x", {{"zoom", "fit", NAN, 1e300}}}).parameters["zoom"]["fit"].value();
  EXPECT_THAT(range, FieldsAre(0, Gt(1ll << 62)));
}

}  // namespace
