#include "zar/xmpp/jingle/translation.h"

#include <regex>

#include "base/xml/xml.h"
#include "base/zarlog/log.h"
#include "zar/xmpp/jingle/keys.h"

using Connection = ZarMediaConnectionDescription;
using Direction = ZarRtpExtensionHeaderDescription::Direction;
using Type = ZarCandidate::Type;
using testing::ElementsAre;

namespace {

// Of "0123456789abcdef" and "ABCDEFGHIJKLMN".
const std::string kKeyAndSalt = "MDEyMzQ1Njc4OWFiY2RlZkFCQ0RFRkdISUpLTE1O";
const std::string kSuite = "AES_CM_128_HMAC_SHA1_80";

ZarBytes bytes(std::string_view text) { return {text.begin(), text.end()}; }

ZarMasterKey keyWith(std::uint32_t lifetime, std::optional<std::string> mki = {}, std::uint32_t mkiLength = 0) {
  return {bytes("0123456789abcdef"), bytes("ABCDEFGHIJKLMN"), 0, mki, mkiLength, 0, lifetime};
}

ZarComponent component(std::uint32_t id, std::vector<ZarCandidate> addresses, std::uint32_t keyBits = 128,
                       std::uint32_t tagBits = 80) {
  return {id, addresses, {{"SHA-1", "HMAC", 160, tagBits}}, {{"AES", "CM", keyBits}}};
}

std::vector<ZarSourceDescription> sourcesOf(std::initializer_list<int> types) {
  std::vector<ZarSourceDescription> sources;
  for (const std::uint32_t type : types)
    sources.push_back(
        {std::to_string(type), "n" + std::to_string(type), ZarSourceType(type), "", {}, {}, {{10 + type}}});
  return sources;
}

ZarSessionCapabilities offer() {
  const auto shared = [](ZarCodec codec) { return std::make_shared<const ZarCodec>(codec); };
  const auto vp8 = shared({ZarMediaKind::Video, "VP8", 90000, 1, {{"max-fr", "30"}}, {{"nack"}}});
  const auto opus = shared({ZarMediaKind::Audio, "OPUS", 48000, 2}), pcmu = shared({ZarMediaKind::Audio, "PCMU"});
  const ZarCandidate relayed{"UDP", "2001:db8::1", 6000, "f3", 13, Type::Relayed, {{"2001:db8::2", 6001}}};
  auto key = keyWith(1 << 20, "7", 4);
  key.keyDerivationRate = 24;
  key.replayWindowSize = 64;
  const Connection video{
      .id = 1,
      .mediaType = ZarMediaType::Video,
      .iceUfrag = "vu",
      .icePassword = "vp",
      .components = {component(
                         0,
                         {{"UDP", "192.0.2.1", 5000, "f1", 4'000'000'000, Type::ServerReflexive, {{"10.0.0.1", 50}}}}),
                     component(1, {{"TCP", "192.0.2.2", 5001, "f2", 12, Type::PeerReflexive}})},
      .streams = {{97, ZarCodecConstructRtx(vp8)}, {96, vp8}},
      .feedback = {{{"ccm fir"}}},
      .headerExtensions = {{{"urn:a", 1, Direction::SendReceive},
                            {"urn:b", 2, Direction::Inactive},
                            {"urn:c", 3, Direction::ReceiveOnly},
                            {"urn:d", 4, Direction::SendOnly}}},
      .masterKeys = {key},
      .rtcpMux = false};
  const Connection audio{
      .id = 2,
      .components = {{0, {relayed}}, {1, {relayed}}},
      .streams = {{100, shared({ZarMediaKind::Audio, "RED", 48000, 1, {}, {}, {opus, pcmu}})}, {111, opus}, {0, pcmu}},
      .rtcpMux = false};
  auto sources = sourcesOf({2, 3, 4, 5, 0, 1});
  sources[0].streams = {{4294967295, 77}};
  sources[0].attributes = {{"paused", "true"}};
  sources[0].cameraControl = {"cam", {{"zoom", {{"set", {{1, 9}}}}}}};
  sources[4].processing = "unprocessed";
  sources[4].processed = false;
  return {.sources = sources,
          .connections = {{video, audio}},
          .bandwidth = 100'000'000,
          .reservedValue = -1,
          .fromDescription = true};
}

const std::string kOffer = R"(
<content xmlns="urn:xmpp:jingle:1" creator="initiator" name="1">
  <description xmlns="urn:xmpp:jingle:apps:rtp:1" media="video">
    <payload-type id="97" name="rtx" clockrate="90000"><parameter name="apt" value="96"/></payload-type>
    <payload-type id="96" name="VP8" clockrate="90000">
      <parameter name="max-fr" value="30"/><rtcp-fb xmlns="urn:xmpp:jingle:apps:rtp:rtcp-fb:0" type="nack"/>
    </payload-type>
    <encryption>
      <crypto crypto-suite="AES_CM_128_HMAC_SHA1_80" key-params="inline:MDEyMzQ1Njc4OWFiY2RlZkFCQ0RFRkdISUpLTE1O|2^20|7:4"
              session-params="KDR=24 WSH=64" tag="1"/>
    </encryption>
    <source xmlns="urn:xmpp:jingle:apps:rtp:src-desc:1" name="2" cname="n2" content="interactive video">
      <ssrc id="-1"/><ssrc id="77"/><parameter name="paused" value="true"/>
      <rc id="cam">
        <parameter xmlns="http://ktlite.local/ns/ZarProtocol.xsd" id="zoom" mode="set" min="1.000000" max="9.000000"/>
      </rc>
    </source>
    <source xmlns="urn:xmpp:jingle:apps:rtp:src-desc:1" name="3" cname="n3" content="non-interactive video">
      <ssrc id="13"/></source>
    <source xmlns="urn:xmpp:jingle:apps:rtp:src-desc:1" name="4" cname="n4" content="interactive other">
      <ssrc id="14"/></source>
    <source xmlns="urn:xmpp:jingle:apps:rtp:src-desc:1" name="5" cname="n5" content="non-interactive other">
      <ssrc id="15"/></source>
    <rtp-hdrext xmlns="urn:xmpp:jingle:apps:rtp:rtp-hdrext:0" id="1" uri="urn:a" senders="both"/>
    <rtp-hdrext xmlns="urn:xmpp:jingle:apps:rtp:rtp-hdrext:0" id="2" uri="urn:b" senders="none"/>
    <rtp-hdrext xmlns="urn:xmpp:jingle:apps:rtp:rtp-hdrext:0" id="3" uri="urn:c" senders="responder"/>
    <rtp-hdrext xmlns="urn:xmpp:jingle:apps:rtp:rtp-hdrext:0" id="4" uri="urn:d" senders="initiator"/>
    <rtcp-fb xmlns="urn:xmpp:jingle:apps:rtp:rtcp-fb:0" type="ccm fir"/>
  </description>
  <transport xmlns="urn:xmpp:jingle:transports:ice-udp:1" ufrag="vu" pwd="vp" usertcpmux="false">
    <candidate component="1" foundation="f1" generation="0" id="1" ip="192.0.2.1" network="0" port="5000"
               priority="4000000000" protocol="UDP" type="srflx" rel-addr="10.0.0.1" rel-port="50"/>
    <candidate component="2" foundation="f2" generation="0" id="1" ip="192.0.2.2" network="0" port="5001"
               priority="12" protocol="TCP" type="prflx"/>
  </transport>
</content>
<content xmlns="urn:xmpp:jingle:1" creator="initiator" name="2">
  <description xmlns="urn:xmpp:jingle:apps:rtp:1" media="audio">
    <payload-type id="100" name="RED" clockrate="48000"><parameter name="bindings" value="111/0"/></payload-type>
    <payload-type id="111" name="OPUS" clockrate="48000" channels="2"/>
    <payload-type id="0" name="PCMU"/>
    <source xmlns="urn:xmpp:jingle:apps:rtp:src-desc:1" name="0" cname="n0" content="interactive audio"
            signal="unprocessed" dyn="false"><ssrc id="10"/></source>
    <source xmlns="urn:xmpp:jingle:apps:rtp:src-desc:1" name="1" cname="n1" content="non-interactive audio">
      <ssrc id="11"/></source>
  </description>
  <transport xmlns="urn:xmpp:jingle:transports:ice-udp:1" usertcpmux="false">
    <candidate component="1" foundation="f3" generation="0" id="1" ip="2001:db8::1" network="0" port="6000"
               priority="13" protocol="UDP" type="relay" rel-addr="2001:db8::2" rel-port="6001"/>
    <candidate component="2" foundation="f3" generation="0" id="1" ip="2001:db8::1" network="0" port="6000"
               priority="13" protocol="UDP" type="relay" rel-addr="2001:db8::2" rel-port="6001"/>
  </transport>
</content>)";

/// Without the blanks between tags, and with one way to write an empty element.
std::string tight(std::string text) {
  for (const auto& [pattern, replacement] :
       {std::pair(R"(\s+)", " "), {" ?<", "<"}, {R"(<([a-z-]+)([^<>]*)/>)", "<$1$2></$1>"}})
    text = std::regex_replace(text, std::regex(pattern), replacement);
  return text;
}

std::string write(const ZarSessionCapabilities& capabilities) {
  const auto contents = ZarJingleContentVectorConstructFromGeneric(capabilities);
  std::string text;
  for (const auto& content : contents.value()) xml::write(content, text);
  return tight(text);
}

ZarSessionCapabilities read(std::string_view text) {
  constexpr std::string_view kEnd = "</content>";
  std::vector<ZarJingleContent> contents;
  for (std::size_t end; (end = text.find(kEnd)) != text.npos; text.remove_prefix(end + kEnd.size()))
    contents.push_back(xml::parse<ZarJingleContent>(text.substr(0, end + kEnd.size())).value());
  return ZarSessionCapabilitiesConstructFromJingle(contents);
}

std::string replaced(std::string text, const std::string& part, const std::string& replacement) {
  return text.replace(text.find(part), part.size(), replacement);
}

struct Log {
  std::vector<std::string> lines;
  std::shared_ptr<ZarLogConsumer> consumer =
      ZarLogConsumerConstruct("leave", [this](const ZarLogRecord& record) { lines.push_back(record.message); });
};

TEST(Jingle, AnOfferIsWrittenAndReadBack) {
  EXPECT_EQ(write(offer()), tight(kOffer));
  EXPECT_EQ(read(kOffer), offer());
  EXPECT_EQ(write(read(kOffer)), tight(kOffer)) << "the text also shows what the comparison of codecs ignores";
}

TEST(Jingle, AnotherMakersContentIsRead) {
  const auto capabilities = read(R"(<content xmlns='urn:xmpp:jingle:1' creator='initiator' name='voice'>
    <transport xmlns='urn:xmpp:jingle:transports:ice-udp:1' pwd='p' ufrag='u' usertcpmux='true'>
      <fingerprint xmlns='urn:xmpp:jingle:apps:dtls:0'>00</fingerprint>
      <candidate component='1' foundation='1' ip='10.0.1.1' port='8998' priority='4294967301' protocol='udp'
                 type='srflx' rel-addr='::1'/>
      <candidate component='3' foundation='2' ip='10.0.1.1' port='9000' priority='1' protocol='udp' type='host'/>
    </transport>
    <description xmlns='urn:xmpp:jingle:apps:rtp:1' media='text'>
      <rtp-hdrext xmlns='urn:xmpp:jingle:apps:rtp:rtp-hdrext:0' uri='urn:a' id='1'/>
      <bandwidth type='AS'>64</bandwidth><rtcp-mux/>
      <payload-type id='96' name='t140' ptime='20'/>
      <source xmlns='urn:xmpp:jingle:apps:rtp:src-desc:1' name='s' cname='c' content='interactive other'/>
    </description></content>)");
  const ZarCandidate address{"UDP", "10.0.1.1", 8998, "1", 5, Type::ServerReflexive, {{"::1", 0}}};
  const Connection expected{.mediaType = ZarMediaType::Video,
                            .iceUfrag = "u",
                            .icePassword = "p",
                            .components = {{0, {address}}, {1, {address}}},
                            .streams = {{96, std::make_shared<const ZarCodec>(ZarCodec{ZarMediaKind::Text, "t140"})}},
                            .headerExtensions = {{{"urn:a", 1, Direction::Inactive}}}};
  EXPECT_THAT(capabilities.connections.value(), ElementsAre(expected));
  EXPECT_THAT(capabilities.sources.value(),
              ElementsAre(ZarSourceDescription{"s", "c", ZAR_SOURCETYPE_InteractiveOther}));
  EXPECT_THAT(write(capabilities), testing::HasSubstr("usertcpmux=\"true\""));
}

TEST(Jingle, SourcesGoWithTheConnectionsThatThereAre) {
  const Connection video{.id = 1, .mediaType = ZarMediaType::Video}, audio{.id = 2}, secondAudio{.id = 3};
  const Connection keyWithoutComponent{.id = 4, .mediaType = ZarMediaType::Video, .masterKeys = {keyWith(0)}};
  const auto all = sourcesOf({0, 2, 1, 5});
  const std::pair<ZarSessionCapabilities, const char*> cases[] = {
      {{all, {{audio, secondAudio, video}}}, "1 video 25, 2 audio 01, "},
      {{all, {{audio}}}, "2 audio 0215, "},
      {{all, {{video}}}, "1 video 0215, "},
      {{all, {{keyWithoutComponent, audio}}}, "2 audio 01, "},
      {{all}, "video video 25, audio audio 01, "},
      {{sourcesOf({1})}, "audio audio 1, "},
      {{sourcesOf({})}, ""},
      {{}, "no list"}};
  for (const auto& [capabilities, expected] : cases) {
    const auto contents = ZarJingleContentVectorConstructFromGeneric(capabilities);
    std::string shown = contents ? "" : "no list";
    for (const auto& content : contents.value_or(std::vector<ZarJingleContent>())) {
      shown += content.name + ' ' + content.description->media + ' ';
      for (const auto& source : content.description->source) shown += source.name;
      shown += ", ";
    }
    EXPECT_EQ(shown, expected);
  }
  const auto alone = write({sourcesOf({2, 0})});
  EXPECT_THAT(alone, testing::HasSubstr(tight(R"(<transport xmlns="urn:xmpp:jingle:transports:ice-udp:1"/>)")));
  EXPECT_EQ(read(alone).sources, sourcesOf({2, 0}));
  EXPECT_FALSE(read(alone).connections);
  EXPECT_FALSE(read("<content><description media='audio'/></content><content></content>").sources);
  for (const std::string credential : {"ufrag='u'", "pwd='p'"})
    EXPECT_TRUE(read("<content><description media='audio'/><transport " + credential + "/></content>").connections);
}

TEST(Jingle, KeyParameters) {
  const std::pair<std::string, std::optional<ZarMasterKey>> cases[] = {{"", keyWith(0)},
                                                                       {"AAAA|2^31", keyWith(1u << 31)},
                                                                       {"|2^40", keyWith(256)},
                                                                       {"|1000|x:2", keyWith(1000, "x", 2)},
                                                                       {"|1:4", keyWith(0, "1", 4)},
                                                                       {"|281474976710656", keyWith(4294967295)},
                                                                       {"|2^20|7", std::nullopt},
                                                                       {"|soon", std::nullopt},
                                                                       {"!", std::nullopt}};
  for (const auto& [rest, expected] : cases) {
    ZarComponent rtp, rtcp;
    EXPECT_EQ(ZarMasterKeyConstructFromJingle({kSuite, "inline:" + kKeyAndSalt + rest}, rtp, rtcp), expected) << rest;
  }
  for (const auto& [lifetime, written] : {std::pair(0u, "|2^0"), {1023, "|2^9"}, {4294967295, "|2^31"}}) {
    const auto crypto = ZarJingleRtpCryptoElementTypeConstructFromGeneric(keyWith(lifetime), component(0, {})).value();
    EXPECT_EQ(crypto.keyParams, "inline:" + kKeyAndSalt + written);
    EXPECT_EQ(crypto.sessionParams, "KDR=0 WSH=0");
  }
}

TEST(Jingle, SuitesAndSessionParametersSetTheComponents) {
  const struct {
    std::string suite, session;
    std::uint32_t keyBits, tagBits;
    bool encryptsRtp = true, encryptsRtcp = true, authenticatesRtp = true;
  } cases[] = {{"AES_CM_128_HMAC_SHA1_32", "KDR=25  WSH=63 UNENCRYPTED_SRTP", 128, 32, false},
               {"AES_192_CM_HMAC_SHA1_80", "UNENCRYPTED_SRTCP", 192, 80, true, false},
               {"AES_192_CM_HMAC_SHA1_32", "FEC_ORDER=FEC_SRTP UNAUTHENTICATED_SRTP", 192, 32, true, true, false},
               {"AES_256_CM_HMAC_SHA1_80", "", 256, 80},
               {"AES_256_CM_HMAC_SHA1_32", "", 256, 32}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.suite);
    ZarComponent rtp, rtcp, expectedRtp = component(0, {}, row.keyBits, row.tagBits), expectedRtcp = expectedRtp;
    const auto key =
        ZarMasterKeyConstructFromJingle({row.suite, "inline:" + kKeyAndSalt + kKeyAndSalt, row.session}, rtp, rtcp)
            .value();
    EXPECT_EQ(key.key.size() * 8, row.keyBits);
    EXPECT_EQ(key.keyDerivationRate + key.replayWindowSize, 0u);
    EXPECT_EQ(ZarJingleRtpCryptoElementTypeConstructFromGeneric(key, expectedRtp).value().cryptoSuite, row.suite);
    if (!row.encryptsRtp) expectedRtp.encryption.reset();
    if (!row.encryptsRtcp) expectedRtcp.encryption.reset();
    if (!row.authenticatesRtp) expectedRtp.authentication.reset();
    EXPECT_EQ(rtp, expectedRtp);
    EXPECT_EQ(rtcp, expectedRtcp);
  }
}

TEST(Jingle, BadInputLosesOnlyTheBadItem) {
  const auto crypto = [](const std::string& suite, const std::string& key, const std::string& session = "") {
    return "<crypto crypto-suite='" + suite + "' key-params='inline:" + key + "' session-params='" + session + "'/>";
  };
  const auto candidate = [](const std::string& attributes) {
    return "<candidate component='1' port='1' " + attributes + "/>";
  };
  const std::string other = "AES_CM_128_HMAC_SHA1_32", rtxEnd = R"(value="96"/>)", vp8End = R"(value="30"/>)";
  // What is put in, and behind which text of the offer.
  const std::pair<std::string, std::string> cases[] = {
      {crypto("aes_cm_128_hmac_sha1_32", kKeyAndSalt), R"(tag="1"/>)"},
      {crypto("AES_256_CM_HMAC_SHA1_32", kKeyAndSalt), R"(tag="1"/>)"},
      {crypto(other, kKeyAndSalt.substr(0, 39) + "="), R"(tag="1"/>)"},
      {crypto(other, kKeyAndSalt + std::string(1024 - 47, ' ')), R"(tag="1"/>)"},
      {crypto(other, kKeyAndSalt, std::string(1024, ' ')), R"(tag="1"/>)"},
      {candidate("protocol='sctp' type='host' ip='192.0.2.9'"), R"(rel-port="50"/>)"},
      {candidate("protocol='udp' type='other' ip='192.0.2.9'"), R"(rel-port="50"/>)"},
      {candidate("protocol='udp' type='host' ip='192.0.2'"), R"(rel-port="50"/>)"},
      {candidate("protocol='udp' type='host' ip='192.0.2.9' rel-addr='x'"), R"(rel-port="50"/>)"},
      {"<payload-type id='96'/>", R"(media="video">)"},
      {"<source xmlns='urn:xmpp:jingle:apps:rtp:src-desc:1' content='smell'/>", R"(media="video">)"},
      {"<parameter name='apt' value='97'/><parameter name='bindings' value='96/5//x'/>", vp8End},
      {"<parameter name='bindings' value='96" + std::string(126, '/') + "'/><parameter name='a' value='b'/>", rtxEnd},
      {"<content><description media='smell'><payload-type id='1' name='n'/></description></content>", "</content>"}};
  Log log;
  for (const auto& [bad, place] : cases) {
    const auto capabilities = read(replaced(kOffer, place, place + bad));
    EXPECT_EQ(capabilities, offer()) << bad;
    EXPECT_EQ(write(capabilities), tight(kOffer)) << bad;
  }
  EXPECT_THAT(log.lines, testing::Contains("Unsupported crypto suite: aes_cm_128_hmac_sha1_32"));
  EXPECT_THAT(log.lines, testing::Each(testing::Not(testing::ContainsRegex("MDEyMzQ1|0123456789"))));
}

TEST(Jingle, TheFirstKeySetsTheSuite) {
  const std::string first = R"(tag="1"/>)";
  const auto second =
      "<crypto crypto-suite='AES_CM_128_HMAC_SHA1_32' key-params='inline:" + kKeyAndSalt + "' tag='2'/>";
  const auto connection = read(replaced(kOffer, first, first + second)).connections->front();
  EXPECT_EQ(connection.masterKeys.size(), 2u);
  EXPECT_EQ(connection.components, offer().connections->front().components);
}

TEST(Jingle, WhatCannotBeWrittenIsLeftOut) {
  auto capabilities = offer();
  auto& video = capabilities.connections->front();
  video.components[0].encryption->keyLength = 64;
  video.components[0].addresses.push_back({.host = std::string(254, 'h'), .port = 1});
  video.streams[1].codec = std::make_shared<const ZarCodec>(ZarCodec{.name = "H264"});
  Log log;
  const auto text = write(capabilities);
  EXPECT_THAT(log.lines, ElementsAre("Unsupported crypto suite: AES/CM/64, SHA-1/HMAC/80"));
  EXPECT_THAT(text, testing::HasSubstr(R"(name="apt" value="255")"));
  EXPECT_THAT(text, testing::Not(testing::HasSubstr("hhh")));

  // Without its key it still asks for SRTP, however often it is translated.
  const auto withoutCandidates = std::regex_replace(text, std::regex("<candidate[^>]*></candidate>"), "");
  for (const auto& document : {text, write(read(text)), write(read(withoutCandidates))})
    EXPECT_THAT(document, testing::HasSubstr("<encryption></encryption>"));
}

}  // namespace
