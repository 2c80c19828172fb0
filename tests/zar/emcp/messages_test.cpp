#include "zar/emcp/messages.h"

TEST(EmcpMessages, VersionsFitByTheirFirstTwoNumbers) {
  for (const char* version : {"1.6", "1.6.0", "1.06.5", "1.6.9", "1.6abc", " +1.6"})
    EXPECT_TRUE(ZarCsEmcpVersionIsCompatible(version)) << version;
  for (const char* version : {"1.7", "1.60", "2.6.2", "1", "1.", "1..6", "", ".6"})
    EXPECT_FALSE(ZarCsEmcpVersionIsCompatible(version)) << version;
}

TEST(EmcpMessages, LeaveOutWhatSaysNothing) {
  using Code = ZarCsEmcpParserResultCodeType;
  using Notifications = ZarCsEmcpParserNotifications;
  using Responses = ZarCsEmcpParserResponses;
  const ZarCsEmcpParserEndpointStatusType status{
      "", "r", false, ZarCsEmcpParserLastRingReasonType::None, true, ZarCsEmcpParserLastAlertReasonType::Canceled};
  const std::string written =
      "<RouterId>r</RouterId><Ringing>false</Ringing><Alerting>true</Alerting><LastAlert>Canceled</LastAlert>";
  const std::pair<ZarCsEmcpParserMessage::Body, std::string> cases[] = {
      {Responses{ZarCsEmcpParserJoinConfResp{Code::OK}}, "<JoinConf></JoinConf>"},
      {Responses{ZarCsEmcpParserJoinConfResp{Code::unknown}}, "<JoinConf><ResultCode>unknown</ResultCode></JoinConf>"},
      {Responses{ZarCsEmcpParserAppMsgResp{Code::OK, std::vector<std::uint8_t>()}}, "<AppMsg></AppMsg>"},
      {Responses{ZarCsEmcpParserEndpointStatusResp{status}}, "<status>" + written + "</status>"},
      {Notifications{ZarCsEmcpParserEndpointChangedNot{status}}, "<EndpointStatus>" + written + "</EndpointStatus>"},
      {Notifications{ZarCsEmcpParserJoinNot{"9", "", "", "", "", "", 0}}, "<Join><Version>9</Version></Join>"},
      {Notifications{ZarCsEmcpParserJoinNot{.HeartbeatTimeout = 5}}, "<HeartbeatTimeout>20<"},
      {Notifications{ZarCsEmcpParserJoinNot{.HeartbeatTimeout = 45}}, "<HeartbeatTimeout>45<"},
  };
  for (const auto& [body, text] : cases) EXPECT_THAT(ZarCsEmcpMessageWrite(1, "me", body), testing::HasSubstr(text));
}
