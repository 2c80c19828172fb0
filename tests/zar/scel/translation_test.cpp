#include "zar/scel/translation.h"

#include "base/xml/xml.h"

namespace {

const std::string kDescription = R"(<capabilities>
  <con id="2" type="audio" profile="AVPF" optional="true">
    <comp type="RTP">
      <addr foundation="f1" transport="UDP" priority="11" type="srflx" related="[::1]:5" defaultAddr="true"><val>192.0.2.1:5000</val></addr>
      <addr transport="TCP" type="host" connectionMode="Simultaneous Open"><val>[2001:db8::1]:9</val></addr>
      <enc><meth>AES</meth><mode>CM</mode><kl>256</kl></enc>
      <auth><meth>SHA-1</meth><mode>HMAC</mode><kl>160</kl><tl>80</tl></auth>
    </comp>
    <comp type="RTCP/AVPF"/>
    <un>user</un><pw>secret</pw>
    <rcv id="100" name="RED" type="audio"><cr>48000</cr><bnds>96</bnds><bnds>0</bnds></rcv>
    <rcv id="101" name="rtx" type="audio"><cr>48000</cr><apt>100</apt></rcv>
    <rcv id="96" name="OPUS" type="audio"><cr>48000</cr><prop><nm>fec</nm><val>1</val></prop>
      <fbmsg><nm>nack</nm></fbmsg><chns>2</chns></rcv>
    <rcv id="0" name="PCMU" type="audio"><cr>8000</cr></rcv>
    <srtp><keys><salt>AQID</salt><k>BAUGBw==</k><lt>21</lt><mki>m</mki><len>4</len><kdr>22</kdr><rws>23</rws></keys></srtp>
    <fbmsg><nm>abafb</nm><atts><nm>app</nm><val>urn:app</val></atts></fbmsg>
    <eh direction="recvonly"><uri>urn:energy</uri><id>3</id></eh>
    <rtcpMux>true</rtcpMux>
  </con>
  <con id="1" type="video" profile="AVP"/>
  <src id="7" idStr="7" type="video"><ssrcMap connId="1"><ssrc>7</ssrc></ssrcMap></src>
  <ext><body id="info"><command>one</command></body><body id="info"><command>two</command></body></ext>
  <bw>2000000</bw><ir>true</ir>
</capabilities>)";

std::optional<ZarSessionCapabilities> read(const std::string& text) {
  return ZarSessionCapabilitiesConstructFromScel(xml::parse<ZarScelCapabilities>(text).value());
}

std::vector<ZarStreamEntry> formats(const std::string& media) {
  return read("<capabilities><con type=\"Application\">" + media + "</con></capabilities>")
      .value()
      .connections->at(0)
      .streams;
}

std::size_t weight(const ZarCodec& codec) {
  std::size_t sum = 1;
  for (const auto& bound : codec.bound) sum += weight(*bound);
  return sum;
}

}  // namespace

TEST(ScelTranslation, ADescriptionIsReadAndWrittenBackEqual) {
  const auto capabilities = read(kDescription).value();
  auto literal = xml::parse<ZarScelCapabilities>(kDescription).value();
  literal.connections.at(1).optional.reset();  // the parser fills in the default
  EXPECT_EQ(xml::write(ZarScelCapabilitiesConstructFromGeneric(capabilities)), xml::write(literal));

  const auto& audio = capabilities.connections->at(0);
  using Type = ZarCandidate::Type;
  const ZarComponent rtp{kZarRtpComponent,
                         {{"UDP", "192.0.2.1", 5000, "f1", 11, Type::ServerReflexive, {{"::1", 5}}, {}, true},
                          {"TCP", "2001:db8::1", 9, "", 0, Type::Host, {}, ZarCandidate::TcpMode::SimultaneousOpen}},
                         {{"SHA-1", "HMAC", 160, 80}},
                         {{"AES", "CM", 256}}};
  EXPECT_EQ(audio.components, (std::vector{rtp, ZarComponent{kZarRtcpComponent}}));
  EXPECT_EQ(audio.masterKeys.at(0), (ZarMasterKey{{4, 5, 6, 7}, {1, 2, 3}, 22, "m", 4, 23, 21}));
  EXPECT_EQ(audio.iceUfrag, "user");
  EXPECT_EQ(audio.profile, ZarRtpProfile::Avpf);
  EXPECT_EQ(audio.headerExtensions->at(0).direction, ZarRtpExtensionHeaderDescription::Direction::ReceiveOnly);
  EXPECT_EQ(audio.streams.at(0).codec->bound, (std::vector{audio.streams.at(2).codec, audio.streams.at(3).codec}));
  EXPECT_EQ(audio.streams[1].codec->bound, std::vector{audio.streams[0].codec});
  EXPECT_EQ(capabilities.connections->at(1).mediaType, ZarMediaType::Video);
  EXPECT_FALSE(capabilities.connections->at(1).rtcpMux);
  EXPECT_THAT(*capabilities.extensions, testing::ElementsAre("one", "two"));
}

TEST(ScelTranslation, EachWordHasItsOwnValue) {
  const auto connectionWith = [](const std::string& from, const std::string& to) {
    auto text = kDescription;
    return read(text.replace(text.find(from), from.size(), to)).value().connections->at(0);
  };
  using enum ZarRtpExtensionHeaderDescription::Direction;
  for (const auto& [word, direction] :
       {std::pair("sendonly", SendOnly), {"inactive", Inactive}, {"sendrecv", SendReceive}})
    EXPECT_EQ(connectionWith("recvonly", word).headerExtensions->at(0).direction, direction) << word;
  using enum ZarCandidate::TcpMode;
  for (const auto& [word, mode] : {std::pair("Active", Active), {"Passive", Passive}})
    EXPECT_EQ(connectionWith("Simultaneous Open", word).components.at(0).addresses.at(1).mode, mode) << word;
  using enum ZarCandidate::Type;
  for (const auto& [word, type] : {std::pair("prflx", PeerReflexive), {"relay", Relayed}})
    EXPECT_EQ(connectionWith("srflx", word).components.at(0).addresses.at(0).type, type) << word;
}

TEST(ScelTranslation, AnEmptyDescriptionHasNoSourcesAndNoLimit) {
  EXPECT_EQ(read("<capabilities/>"), (ZarSessionCapabilities{.sources = std::vector<ZarSourceDescription>(),
                                                             .bandwidth = 100'000'000,
                                                             .reservedValue = -1,
                                                             .fromDescription = true,
                                                             .iceRestartSupported = false}));
}

TEST(ScelTranslation, OneThingThatCannotBeUsedFailsTheWhole) {
  const struct {
    std::string from, to;
    bool usable = false;
  } cases[] = {
      {"\"TCP\"", "\"SCTP\""},
      {"\"TCP\"", "\"TLS\"", true},
      {"\"TCP\"", "\"tls\"", true},
      {"\"UDP\"", "\"udp\"", true},
      {"transport=\"TCP\"", ""},
      {":5000", ":70000"},
      {"srflx", "other"},
      {"srflx", "SRFLX", true},
      {"[::1]:5", "name:5"},
      {"RTCP/AVPF", "RTCP"},
      {"type=\"audio\" profile", "type=\"other\" profile"},
      {"type=\"audio\" profile", "type=\"Streaming Audio\" profile", true},
      {"\"PCMU\" type=\"audio\"", "\"PCMU\" type=\"smell\""},
      {"BAUGBw==", "BAUGB"},
      {"idStr=\"7\" type=\"video\"", "type=\"smell\""},
      {"<apt>100", "<apt>120", true},
  };
  for (const auto& c : cases) {
    auto text = kDescription;
    EXPECT_EQ(read(text.replace(text.find(c.from), c.from.size(), c.to)).has_value(), c.usable) << c.to;
  }
}

TEST(ScelTranslation, WhereTheSignallingIsIsNoAddressOfTheMedia) {
  for (const std::string transport : {"TLS", "WS/TLS"}) {
    auto text = kDescription;
    const auto audio = read(text.replace(text.find("TCP"), 3, transport)).value().connections->at(0);
    ASSERT_EQ(audio.components.at(0).addresses.size(), 1u);
    EXPECT_EQ(audio.components[0].addresses[0].transport, "UDP");
  }
}

TEST(ScelTranslation, AnOverlongAddressIsNotWritten) {
  auto capabilities = read(kDescription).value();
  capabilities.connections->at(0).components.at(0).addresses.at(0).host.assign(300, 'h');
  const auto scel = ZarScelCapabilitiesConstructFromGeneric(capabilities);
  ASSERT_EQ(scel.connections.at(0).component.at(0).address.size(), 1u);
  EXPECT_EQ(scel.connections[0].component[0].address[0].value, "[2001:db8::1]:9");
}

TEST(ScelTranslation, BindingsMakeNoRingsAndNoEndlessComparisons) {
  const auto ring = formats(
      R"(<rcv id="1" name="a"><bnds>1</bnds><bnds>2</bnds><bnds>9</bnds></rcv><rcv id="2" name="b"><apt>1</apt></rcv>)");
  EXPECT_EQ(ring.at(0).codec->bound, std::vector{ring.at(1).codec});
  EXPECT_TRUE(ring[1].codec->bound.empty());
  EXPECT_EQ(ring[1].codec->kind, ZarMediaKind::Video) << "the usual kind of an application's connection";

  // Each is bound twice to the next: 2^20000 ways to the last.
  std::string chain;
  for (int i = 0; i < 20000; ++i) {
    const auto next = "<bnds>" + std::to_string(i + 1) + "</bnds>";
    chain += "<rcv id=\"" + std::to_string(i) + "\">" + next + next + "</rcv>";
  }
  for (const auto& entry : formats(chain)) ASSERT_LT(weight(*entry.codec), 50u);
}
