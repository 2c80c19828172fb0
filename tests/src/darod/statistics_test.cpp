#include <picojson.h>

#include "ktlite/statistics.h"
#include "src/darod/statisticsparser.h"
#include "tests/src/darod/fixture.h"
#include "zar/deriduzuviz/localdevices.h"

namespace ovra5::core::conference {
namespace {

class StatisticsTest : public AdapterTest {};

TEST_F(StatisticsTest, TellsOfDevicesAndPeople) {
  KtDarodStatisticsInfo info;
  EXPECT_FALSE(adapter->readStatisticsInformation(info));
  noteConnection();
  ASSERT_TRUE(startWithDevices());
  conference.join("ada", "Ada");
  conference.setCamera("ada", true);
  ASSERT_TRUE(joinMeeting());
  EXPECT_TRUE(adapter->changeMaxSendBitRateKbps(1000));
  ASSERT_TRUE(adapter->readStatisticsInformation(info));
  ASSERT_EQ(info.localCameraStats.size(), 1u);
  EXPECT_EQ(info.localCameraStats[0].format, "I420");
  EXPECT_EQ(info.localCameraStats[0].remoteRendererStreams.at(0).fps, 30u);
  EXPECT_EQ(info.maxBitRate, 1024000u);
  const KtDarodRoomStats& room = info.userStats.at(0).roomStats.at(0);
  EXPECT_EQ(room.reflectorId, "router.simulated");
  EXPECT_EQ(room.participantStats.at(0).userId, "ada@simulated");
  EXPECT_EQ(room.participantStats.at(0).resolvedName, "");
  conference.refuse("VirezIzidiziraGetStatsJson");
  EXPECT_FALSE(adapter->readStatisticsInformation(info));
}

/// Has a snapshot of a meeting with somebody in it.
class StatisticsReaderTest : public AdapterTest {
 protected:
  void SetUp() override {
    conference.join("ada", "Ada");
    conference.setCamera("ada", true);
    const auto connector = VirezIzidiziraConstruct(1, "", "");
    VirezIzidiziraSelectDefaultMicrophone(*connector);
    VirezIzidiziraSelectDefaultSpeaker(*connector);
    const auto ignore = [](auto) {};
    VirezIzidiziraConnectToRoomAsGuest(*connector, "host", "me", "room", "",
                                       {[this] { events.note("connected"); }, ignore, ignore});
    ASSERT_TRUE(events.gets("connected"));
    ASSERT_EQ(picojson::parse(snapshot, *VirezIzidiziraGetStatsJson(*connector)), "");
  }

  bool parse() { return DarodStatisticsInfoParser::parse(info, snapshot.serialize()); }

  /// Spoils every key at and below `value`, one at a time: absent, null, and of another type.
  void expectEveryKeyIsNeeded(picojson::value& value, const std::string& path) {
    if (value.is<picojson::array>()) {
      for (auto& element : value.get<picojson::array>()) expectEveryKeyIsNeeded(element, path);
    }
    if (!value.is<picojson::object>()) return;
    auto& object = value.get<picojson::object>();
    for (const auto& [key, right] : picojson::object(object)) {
      const auto otherType = right.is<double>() ? picojson::value("30") : picojson::value(30.0);
      for (const auto& wrong : {picojson::value(), otherType}) {
        object[key] = wrong;
        EXPECT_FALSE(parse()) << path << key;
      }
      object.erase(key);
      EXPECT_FALSE(parse()) << path << key;
      object[key] = right;
      expectEveryKeyIsNeeded(object[key], path + key + "/");
    }
  }

  static picojson::value& first(picojson::value& object, const char* key) { return object.get(key).get(0); }

  picojson::value snapshot;
  KtDarodStatisticsInfo info;
};

TEST_F(StatisticsReaderTest, InsistsOnEveryKeyAtEveryDepth) {
  ASSERT_TRUE(parse());
  ASSERT_EQ(info.userStats.at(0).roomStats.at(0).participantStats.at(0).remoteCameraStats.size(), 1u);
  expectEveryKeyIsNeeded(snapshot, "/");
  EXPECT_TRUE(parse());
}

TEST_F(StatisticsReaderTest, ConvertsWhatItKnowsAndIgnoresTheRest) {
  auto& ada = first(first(first(snapshot, "userStats"), "roomStats"), "participantStats");
  ada.get<picojson::object>()["resolvedName"] = picojson::value("not the stack's to say");
  first(ada, "remoteCameraStats").get("lastFrameMs") = picojson::value(-2.5);
  snapshot.get("processorSpeed") = picojson::value(29.97);
  info.userStats.resize(3);
  ASSERT_TRUE(DarodStatisticsInfoParser::parse(info, snapshot.serialize() + " and more"));
  EXPECT_EQ(info.processorSpeed, 29u);
  ASSERT_EQ(info.userStats.size(), 1u);
  const auto& participant = info.userStats[0].roomStats.at(0).participantStats.at(0);
  EXPECT_EQ(participant.resolvedName, "");
  EXPECT_EQ(participant.remoteCameraStats.at(0).lastFrameMs, -2);

  for (const auto& [text, format] : {std::pair("DAROD_MEDIAFORMAT_NV12", "NV12"),
                                     {"NV12", "NV12"},
                                     {"DAROD_MEDIAFORMAT_", ""},
                                     {"x DAROD_MEDIAFORMAT_NV12", "x DAROD_MEDIAFORMAT_NV12"}}) {
    first(snapshot, "localSpeakerStats").get("format") = picojson::value(text);
    ASSERT_TRUE(parse());
    EXPECT_EQ(info.localSpeakerStats.at(0).format, format);
  }
}

TEST_F(StatisticsReaderTest, SaysWhetherTheTextOrItsContentIsWrong) {
  for (const auto& [text, what] : {std::pair("", "string"), {"{", "string"}, {"12", "object"}, {"{}", "object"}}) {
    const std::string json = text;
    EXPECT_THAT(messagesOf([&] { EXPECT_FALSE(DarodStatisticsInfoParser::parse(info, json)); }),
                testing::ElementsAre(std::string("Failed to parse a json ") + what +
                                     " of endpoint statistics informaion : " + json));
  }
}

TEST_F(StatisticsTest, BitRatesAndTransports) {
  EXPECT_FALSE(adapter->changeTcpTransportEnable(true));
  noteConnection();
  ASSERT_TRUE(adapter->start(16));
  std::uint32_t kbps = 0;
  EXPECT_FALSE(adapter->changeMaxReceiveBitRateKbps(-1));
  EXPECT_TRUE(adapter->changeMaxReceiveBitRateKbps(1000));
  EXPECT_TRUE(adapter->getMaxReceiveBitRateKbps(kbps));
  EXPECT_EQ(kbps, 1000u);
  EXPECT_TRUE(adapter->changeMaxSendBitRateKbps(0x7fffffff));  // more than fits
  EXPECT_TRUE(adapter->getMaxSendBitRateKbps(kbps));
  EXPECT_EQ(kbps, 0x3fffffu);

  EXPECT_TRUE(adapter->changeTcpTransportEnable(false));
  EXPECT_EQ(conference.count("VirezIzidiziraSetTCPTransport false"), 1);
  adapter->changeWebProxyAddress("proxy", 8080, "user", "secret");
  EXPECT_EQ(conference.count("VirezIzidiziraSetWebProxyAddressCredentials proxy user ******"), 1);
  adapter->changeWebProxyAddress("::1", 443, "", "");
  EXPECT_EQ(conference.count("VirezIzidiziraSetWebProxyTransportAddress http://[::1]:443"), 1) << "without TLS";
  ASSERT_TRUE(joinMeeting());
  EXPECT_FALSE(adapter->changeUdpTransportEnable(false));
  adapter->changeWebProxyAddress("proxy", 8080, "user", "secret");  // not during a meeting
  EXPECT_EQ(conference.count("VirezIzidiziraSetWebProxyAddressCredentials"), 2);
}

}  // namespace
}  // namespace ovra5::core::conference
