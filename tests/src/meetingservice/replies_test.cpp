// What the request objects make of a reply: the good ones, and those that lack something.
#include <gmock/gmock.h>
#include <picojson.h>

#include "src/meetingservice/masking.h"
#include "src/meetingservice/requests.h"
#include "tests/kit/logcapture.h"

using namespace ovra5;

namespace {

void fill(KtAPIsObject& request, std::string json) {
  // {…} stands for a good header
  const std::string header = R"({"result":"OK","detail":{"status":"200","description":""})";
  if (json.starts_with("{…")) json.replace(0, std::string("{…").size(), header);
  picojson::value value;
  ASSERT_EQ(picojson::parse(value, json), "") << json;
  request.fill(value);
}

/// The object after the reply, or "unfilled".
template <class Request>
std::string outcome(Request request, const char* json, std::string (*describe)(const Request&)) {
  fill(request, json);
  return request.filled ? describe(request) : "unfilled";
}

std::string joined(std::initializer_list<std::string> parts) {
  std::string result;
  for (const auto& part : parts) result += (result.empty() ? "" : "|") + part;
  return result;
}

}  // namespace

TEST(MeetingReplies, BeginSession) {
  const auto begin = [](KtStartConferenceSession& request, const std::string& json) {
    fill(request, json);
    return request.filled;
  };
  {
    KtStartConferenceSession it("t", "1", "", KT_PLATFORM_DEFAULT, "1.2.3");
    ASSERT_TRUE(begin(it, R"({…,"displayName":"n","token":"T"})"));
    EXPECT_TRUE(it.isSuccess());
    EXPECT_EQ(it.token, "T");
    EXPECT_STREQ(it.session.displayName, "n");
    EXPECT_EQ(it.session.userRole, 2);
    EXPECT_EQ(it.session.cameraMute, 2);
    EXPECT_TRUE(it.session.requireNameInput);
    EXPECT_STREQ(it.session.anonymousLabel, "");
    EXPECT_EQ(it.logo.applicationName, nullptr);
    EXPECT_EQ(it.logo.layoutMode, 3);
    EXPECT_EQ(it.permissions.conferenceOperation, 0xfff0f78fu);
  }
  {
    KtStartConferenceSession it("t", "1", "", KT_PLATFORM_DEFAULT, "1.2.3");
    ASSERT_TRUE(begin(it, R"({…,"displayName":"n","token":7,"userRole":"SuperVisor","requireNameInput":"false",
        "connectionType":"Lobby","layoutMode":"Mobile","selfViewConfiguration":"auto","applicationName":"app",
        "anonymousLabel":{"key":"k","label":"l"},"logoUrl":{"top":"u"},"enableWhiteboardExtension":["png","pdf"],
        "deviceMuteConfiguration":{"camera":"off","speaker":true},"permission":{"sharing":"0x1F","feature":5},
        "is_dr_mode":true,"enable_update_client_data":true})"));
    EXPECT_EQ(it.token, "7");
    EXPECT_EQ(it.session.userRole, 0);
    EXPECT_FALSE(it.session.requireNameInput);
    EXPECT_EQ(it.session.selfViewConfiguration, 3);
    EXPECT_EQ(it.session.cameraMute, 1);
    EXPECT_EQ(it.session.speakerMute, 2);
    EXPECT_STREQ(it.session.anonymousLabelKey, "k");
    EXPECT_STREQ(it.logo.applicationName, "app");
    EXPECT_EQ(it.logo.logoUrl.at("top"), "u");
    EXPECT_EQ(it.logo.whiteboardExtensions.size(), 2u);
    EXPECT_EQ(it.logo.connectionType, 1);
    EXPECT_EQ(it.logo.layoutMode, 1);
    EXPECT_TRUE(it.logo.isDrMode && it.enableUpdateClientData);
    EXPECT_EQ(it.permissions.sharing, 31u);
    EXPECT_EQ(it.permissions.conferenceOperation, 0u);
    EXPECT_EQ(it.permissions.feature, 0xfffffffcu);
  }
  const std::pair<const char*, bool> cases[] = {
      {R"({…,"token":"T"})", false},
      {R"({…,"displayName":"n"})", false},
      {R"({"result":"OK","detail":{"status":"200"},"displayName":"n","token":"T"})", false},
      {R"({…,"displayName":"n","token":"T","deviceMuteConfiguration":"off"})", false},
      {R"({…,"displayName":"n","token":"T","permission":{"sharing":"0xG"}})", false},
      {R"({…,"displayName":"n","token":"T","permission":"all"})", true},
      {R"({…,"displayName":"n","token":"T","logoUrl":{"top":1}})", false},
      {R"({…,"displayName":"n","token":"T","userRole":"supervisor","requireNameInput":false})", true},
      {R"({"result":"NG","detail":{"status":"308","description":""},"requireVersion":"9"})", true},
      {R"({"result":"NG","detail":{"status":"308","description":""}})", false},
      {R"({"result":"NG","detail":{"status":"309","description":""},"maintenanceStartTime":"1"})", false},
      {R"([1])", false},
  };
  for (const auto& [json, isFilled] : cases) {
    KtStartConferenceSession it("t", "1", "", KT_PLATFORM_DEFAULT, "1.2.3");
    EXPECT_EQ(begin(it, json), isFilled) << json;
    EXPECT_EQ(it.session.userRole, 2) << json;
  }
}

TEST(MeetingReplies, TheLogShowsThePermissionsBeforeAndAfterTheReply) {
  const test::LogCapture log;
  KtStartConferenceSession it("t", "1", "", KT_PLATFORM_DEFAULT, "1.2.3");
  fill(it, R"({…,"displayName":"n","token":"T","permission":{"sharing":"1f"},"requireNameInput":false})");
  const auto lines = log.lines();
  ASSERT_EQ(lines.size(), 23u);
  const std::pair<std::size_t, const char*> expected[] = {
      {0, "[Permissions Bit]"},
      {3, "sharing bits             : ffffff8f"},
      {10, "[Permissions Bit]"},
      {11, "conferenceOperation bits : 00000000"},
      {13, "sharing bits             : 0000001f"},
      {20, "[StartConferenceSession setRequireNameInput]"},
      {21, "data : false"},
      {22, "data : true"},
  };
  for (const auto& [index, text] : expected) EXPECT_THAT(lines[index], testing::HasSubstr(text));
}

TEST(MeetingReplies, JoinDirectlyOrThroughTheLobby) {
  const char* const whole = R"({…,"conferenceAddress":"a","displayName":"n","un":"u","pw":"p","darodRoomKey":"k",
      "portalAddress":"o","conferenceID":"c","locationTag":"l","isGuest":true})";
  const auto describe = [](const JoinRequest& it) {
    return joined({it.status, it.conferenceAddress, it.isGuest, it.liveServerAddress, it.conferencePassword,
                   it.requireDisplayName});
  };
  struct Case {
    const char *json, *direct, *lobby;
  };
  const Case cases[] = {
      {whole, "200|a|true|null||", "200|a|true|||"},
      {R"({…,"conferenceAddress":"a"})", "unfilled", "unfilled"},
      {R"({"result":"NG","detail":{"status":"100","description":""},"conferencePassword":"REQUIRED"})",
       "100||||REQUIRED|", "100||||REQUIRED|"},
      {R"({"result":"NG","detail":{"status":"100","description":""}})", "100|||||", "100|||||"},
      {R"({"result":"NG","detail":{"status":312,"description":null}})", "312|||||", "312|||||"},
      {R"({"result":1,"detail":{"status":"312","description":""}})", "312|||||", "unfilled"},
      {R"({"detail":{"status":"200","description":""}})", "unfilled", "unfilled"},
  };
  for (const auto& [json, direct, lobby] : cases) {
    KtPrepareJoinConference one("t", false, {}, nullptr);
    fill(one, json);
    EXPECT_EQ(one.filled ? describe(one) : "unfilled", direct) << json;
    DovanJoinToLobby other("t", false, {}, nullptr);
    fill(other, json);
    EXPECT_EQ(other.filled ? describe(other) : "unfilled", lobby) << json;
  }
}

TEST(MeetingReplies, Lists) {
  const auto surveys = [](const char* json) {
    return outcome<KtGetQuickEnqueteList>({"t", {}}, json, [](const KtGetQuickEnqueteList& it) {
      std::string result;
      for (const auto& e : it.enquetes) {
        result +=
            joined({e.quickEnqueteID, e.title, std::to_string(e.ownership), std::to_string(e.questionType)}) + ";";
      }
      return result;
    });
  };
  EXPECT_EQ(surveys(R"({…,"quickEnqueteListCount":1,"quickEnqueteList":[
      {"quickEnqueteID":"1","title":"a","quickEnqueteQuestion":"","quickEnqueteQuestionType":0,"ownership":7},
      {"quickEnqueteID":"2","title":"b","quickEnqueteQuestion":"","quickEnqueteQuestionType":3,"ownership":2.5}]})"),
            "1|a|0|1;2|b|2|3;");
  EXPECT_EQ(surveys(R"({…,"quickEnqueteListCount":0,"quickEnqueteList":5})"), "");
  EXPECT_EQ(surveys(R"({…,"quickEnqueteListCount":1})"), "unfilled");
  EXPECT_EQ(surveys(R"({"result":1,"detail":{"status":"200","description":""},"quickEnqueteListCount":0,
      "quickEnqueteList":[]})"),
            "unfilled");

  const auto survey = [](const char* json) {
    return outcome<KtGetQuickEnqueteDetail>({"t", "1"}, json, [](const KtGetQuickEnqueteDetail& it) {
      std::string result = it.enquete.question + std::to_string(it.enquete.attributeCount);
      for (const auto& choice : it.attributes) result += ";" + joined({choice.attributeID, choice.label, choice.sort});
      return result;
    });
  };
  const std::string detail = R"({…,"quickEnqueteID":"1","title":"a","quickEnqueteQuestion":"q","ownership":1,
      "quickEnqueteQuestionType":2,"quickEnqueteAttributeList":[{"quickEnqueteAttributeID":"7",
      "quickEnqueteAttributeLabel":"yes","quickEnqueteAttributeSort":2.5}],"quickEnqueteAttributeCount":)";
  EXPECT_EQ(survey((detail + "1}").c_str()), "q1;7|yes|2");
  EXPECT_EQ(survey((detail + "0}").c_str()), "q0");
  EXPECT_EQ(survey((detail + "\"1\"}").c_str()), "unfilled");

  const auto languages = [](const char* json) {
    return outcome<KtGetSpeechLang>({"t", "source"}, json, [](const KtGetSpeechLang& it) {
      std::string result = std::to_string(it.speechLangType);
      for (const auto& entry : it.sourceLanguages) {
        result += ";" + joined({entry.label, entry.vCode, entry.isWritingDirectionRightToLeft ? "left" : "right"});
      }
      return result + ";" + std::to_string(it.translationLanguages.size());
    });
  };
  EXPECT_EQ(languages(R"({…,"type":"trans","speechSourceLangList":[
      {"label":"a","v-code":"x","isWritingDirectionRightToLeft":true},{"label":"b","v-code":5}],
      "speechTransLangList":[null]})"),
            "2;a|x|left;b||right;1");
  EXPECT_EQ(languages(R"({…,"speechTransLangList":{}})"), "unfilled");
  EXPECT_EQ(languages(R"({"result":"NG","detail":{"status":"500","description":""},"type":5})"), "0;0");

  const auto countries = [](const char* json) {
    return outcome<KtCounryCodesList>({"t", "en"}, json, [](const KtCounryCodesList& it) {
      return std::to_string(it.yourCountryIndex) + ";" + std::to_string(it.countries.size());
    });
  };
  EXPECT_EQ(countries(R"({…,"your_country":{"index":3.9},"countries":{"country":[{"id":"1"},{},7]}})"), "3;3");
  for (const char* const none : {"", R"(,"countries":null)", R"(,"countries":[])", R"(,"countries":{})"}) {
    EXPECT_EQ(countries((R"({…,"your_country":{"index":0})" + std::string(none) + "}").c_str()), "0;0") << none;
  }
  EXPECT_EQ(countries(R"({…,"your_country":{"index":-1}})"), "unfilled");
  EXPECT_EQ(countries(R"({…})"), "unfilled");

  const auto addresses = [](const char* json) {
    return outcome<KtVideoAddressList>(
        {"t", "", ""}, json, [](const KtVideoAddressList& it) { return std::to_string(it.addresses.size()); });
  };
  EXPECT_EQ(addresses(R"({…,"count":5,"addresses":{"address":[{"name":"a"},{"name":"b"}]}})"), "2");
  EXPECT_EQ(addresses(R"({…,"count":0,"addresses":{"address":[{"name":"a"}]}})"), "0");
  EXPECT_EQ(addresses(R"({…,"count":5,"addresses":[]})"), "0");
  EXPECT_EQ(addresses(R"({…,"count":"2"})"), "unfilled");
  EXPECT_EQ(addresses(R"({…,"count":2,"addresses":{"address":[null,"a"]}})"), "2");
  EXPECT_EQ(addresses(R"({…,"count":-1})"), "0");
  EXPECT_EQ(addresses(R"({…,"count":-1,"addresses":{"address":[]}})"), "unfilled");
}

TEST(MeetingReplies, SecretsAreMaskedInWholeAndBrokenTexts) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"token":"abc","a":"b"})", R"({"token":"***","a":"b"})"},
      {R"({"x":[{"pw" : "a\"b","darodRoomKey":"k"}]})", R"({"x":[{"pw" : "***","darodRoomKey":"***"}]})"},
      {R"({"a":"token","b":"c"})", R"({"a":"token","b":"c"})"},
      {R"({"pw":1234,"x":[{"token": -1.5e3}],"a":5})", R"({"pw":"***","x":[{"token": "***"}],"a":5})"},
      {R"([{"pw":12],"pw":34)", R"([{"pw":"***"],"pw":"***")"},
      {R"({"token":"cut o)", R"({"token":"***)"},
      {R"({"token":"cut\)", R"({"token":"***)"},
      {"<html>busy</html>", "<html>busy</html>"},
  };
  for (const auto& [reply, expected] : cases) EXPECT_EQ(maskedReply(reply), expected);
  EXPECT_LT(maskedReply('"' + std::string(1'000'000, 'x')).size(), 20'000u);
  EXPECT_EQ(maskedReply(R"({"pw":")" + std::string(1'000'000, 'x')), R"({"pw":"*** … (1000007 bytes))");
}
