#include <picojson.h>

#include "ktlite/statistics.h"
#include "src/darod/statisticsparser.h"
#include "tests/src/darod/fixture.h"
#include "zar/deriduzuviz/connector.h"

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

TEST_F(StatisticsTest, ReaderInsistsOnEveryKey) {
  noteConnection();
  RxDeridUzuviz::initializeSdk("none");
  const auto connector = VirezIzidiziraConstruct(1, "", "");
  picojson::value whole;
  ASSERT_EQ(picojson::parse(whole, *VirezIzidiziraGetStatsJson(*connector)), "");
  const auto parse = [](const picojson::value& value, KtDarodStatisticsInfo& info) {
    return DarodStatisticsInfoParser::parse(info, value.serialize());
  };
  KtDarodStatisticsInfo info;
  ASSERT_TRUE(parse(whole, info));

  // Every key of the snapshot, one after another: absent, null, and of another type.
  for (const auto& [key, value] : whole.get<picojson::object>()) {
    for (const auto& wrong : {picojson::value(), picojson::value(true)}) {
      auto changed = whole;
      changed.get<picojson::object>()[key] = wrong;
      EXPECT_FALSE(parse(changed, info)) << key;
    }
    auto changed = whole;
    changed.get<picojson::object>().erase(key);
    EXPECT_FALSE(parse(changed, info)) << key;
  }

  auto changed = whole;
  auto& fields = changed.get<picojson::object>();
  fields["more"] = picojson::value(1.0);
  fields["processorSpeed"] = picojson::value(29.97);
  info.userStats.resize(3);
  EXPECT_TRUE(parse(changed, info));
  EXPECT_EQ(info.processorSpeed, 29u);
  EXPECT_TRUE(info.userStats.empty());
  fields["userStats"] = picojson::value(picojson::array{picojson::value(picojson::object())});
  EXPECT_FALSE(parse(changed, info));

  for (const char* text : {"", "[]", "12", "{", "{}"})
    EXPECT_FALSE(DarodStatisticsInfoParser::parse(info, text)) << text;
  RxDeridUzuviz::uninitializeSdk();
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
  EXPECT_EQ(conference.count("VirezIzidiziraSetWebProxyAddressCredentials proxy user secret"), 1);
  ASSERT_TRUE(joinMeeting());
  EXPECT_FALSE(adapter->changeUdpTransportEnable(false));
  adapter->changeWebProxyAddress("proxy", 8080, "user", "secret");  // not during a meeting
  EXPECT_EQ(conference.count("VirezIzidiziraSetWebProxyAddressCredentials"), 1);
}

}  // namespace
}  // namespace ovra5::core::conference
