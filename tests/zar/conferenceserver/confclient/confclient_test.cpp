#include "zar/conferenceserver/confclient/confclient.h"

#include "base/xml/xml.h"

using testing::HasSubstr;
using enum ZarCsConfDataParserItemType;

namespace {

struct ConfClient : testing::Test {
  template <class Value>
  static std::string word(const std::optional<Value>& value) {
    return value ? std::string(xml::text(*value)) : "-";
  }

  auto move(std::string name) {
    return [this, name](const ZarCsParty& from, const ZarCsCameraMove& move) {
      const auto& [pan, tilt, zoom, focus] = move.directions;
      note(from, name + ' ' + move.cameraId + ' ' + word(pan) + word(tilt) + word(zoom) + word(focus) + ' ' +
                     std::to_string(move.timeout));
    };
  }
  auto plain(std::string name) {
    return [this, name](const ZarCsParty& from, const std::string& what, auto&&...) { note(from, name + ' ' + what); };
  }
  auto list(std::string name) {
    return [this, name](bool full, const auto& updates) {
      story += name + (full ? "=" : ":");
      for (const auto& update : updates) story += xml::text(update.InfoType).front();
      story += ' ';
    };
  }
  void note(const ZarCsParty& from, const std::string& text) { story += from.value_or("server") + ' ' + text; }

  std::string receive(const ZarCsParty& from, const std::string& id, const std::string& data) {
    story.clear();
    ZarCsConfClientGenericDataReceived(*client, from, id, data);
    return story;
  }
  std::string notify(ZarCsConfDataMessage message, const ZarCsParty& from = {}) {
    message.MessageType = ZarCsConfDataParserMessageTypes::Notify;
    return receive(from, "ConfData", xml::write(message));
  }

  std::string story, sent;
  std::shared_ptr<ZarCsConfClient> client;

  void SetUp() override {
    client = ZarCsConfClientConstruct(
        "SCIP:ann@host",
        {.sendGenericData =
             [this](const ZarCsParty& to, const std::string& id, const std::string& document) {
               sent = to.value_or("all") + ' ' + id + ' ' + document;
               return to != "deaf";
             },
         .genericDataReceived = plain("other"),
         .cameraListChanged = list("cameras"),
         .recorderListChanged = list("recorders"),
         .routerListChanged = list("routers"),
         .participantListChanged = list("participants"),
         .cameraControlStart = move("start"),
         .cameraControlContinue = plain("continue"),
         .cameraControlStop = plain("stop"),
         .camera2ControlNudge = move("nudge2"),
         .camera2ControlStart = move("start2"),
         .camera2ControlStop = plain("stop2"),
         .viscaCommandReceived = [this](auto from, auto id,
                                        auto bytes) { note(from, "visca " + id + std::to_string(bytes.at(1))); },
         .viscaResponseReceived = plain("response"),
         .textMessageReceived = [this](auto from, auto text,
                                       bool all) { note(from, (all ? "says " : "whispers ") + text); },
         .mediaOffReceived = [this](
                                 auto from, auto stream,
                                 bool off) { note(from, std::string(xml::text(stream)) + (off ? " off" : " on")); }});
  }
};

ZarCsCamera camera(std::string altId, std::string id) {
  return {Add, altId, id, "name", "type", "Camera", "source", "Ready", "scip:bob"};
}
ZarCsRecorder recorder(std::string id, std::string status) {
  return {Add, "alt", id, "name", "type", "", "source", status, "scip:recorder"};
}
ZarCsParticipant participant(std::string altId, std::string endpoint, std::string uri) {
  return {Add, altId, endpoint, uri, {}, "Guest", "None", "None", false, false, false};
}

ZarCsConfDataMessage cameras(bool full, std::vector<ZarCsCamera> items) { return {.CameraTable = {{full, {items}}}}; }
ZarCsConfDataMessage recorders(bool full, std::vector<ZarCsRecorder> items) {
  return {.RecorderTable = {{full, {items}}}};
}
ZarCsConfDataMessage participants(std::vector<ZarCsParticipant> items) {
  return {.ParticipantTable = {{false, {items}}}};
}

}  // namespace

TEST_F(ConfClient, DeliversTheMessagesThatKeepTheRules) {
  const auto command = [](std::string name, std::string rest = "") {
    return "<Camera><CameraId>c</CameraId><Command>" + name + "</Command>" + rest + "</Camera>";
  };
  const std::string left = "<Pan>Left</Pan>";
  const struct {
    std::string version, body, story;
  } cases[] = {
      {"1.0.2", command("Start", left + "<Tilt>Down</Tilt><Zoom>In</Zoom><Focus>Out</Focus><Timeout>800</Timeout>"),
       "bob start c LeftDownInOut 800"},
      {"1.0.2", command("Start", left + "<Timeout>801</Timeout>"), ""},
      {"1.0.2", command("Start", left + "<Timeout>0</Timeout>"), ""},
      {"1.0.2", command("Start", "<Timeout>5</Timeout>"), ""},
      {"1.0.2", command("Nudge", left), ""},
      {"1.0.2", command("Continue"), "bob continue c"},
      {"1.0.2", command("Stop"), "bob stop c"},
      {"1.0.2", command("StorePreset"), ""},
      {"2.0.0", command("Start", left + "<Timeout>900</Timeout>"), "bob start2 c Left--- 900"},
      {"2.0.0", command("Start", left), ""},
      {"1.0.3", command("Nudge", left + "<Timeout>9</Timeout>"), "bob nudge2 c Left--- 0"},
      {"2.0.0", command("Nudge", left + "<Tilt>Sideways</Tilt>"), ""},
      {"2.0.0", command("Continue"), ""},
      {"2.0.0", command("Dance", left), ""},
      {"2.0.0", command("Stop"), "bob stop2 c"},
      {"1.0.2", "<Visca><CameraId>c</CameraId><MsgType>Command</MsgType><Msg>AQI=</Msg></Visca>", "bob visca c2"},
      {"1.0.2", "<Visca><CameraId>c</CameraId><MsgType>Response</MsgType><Msg/></Visca>", "bob response c"},
      {"1.0.2", "<Visca><CameraId>c</CameraId><MsgType>Custom</MsgType><Msg/></Visca>", ""},
      {"1.0.2", "<TextMsg><Text>a&lt;b</Text><Broadcast>true</Broadcast></TextMsg>", "bob says a<b"},
      {"1.0.2", "<TextMsg><Text>hi</Text></TextMsg>", "bob whispers hi"},
      {"1.0.2", "<TextMsg/>", ""},
      {"1.0.2", "<MediaOff><Stream>Audio</Stream><Off>true</Off></MediaOff>", "bob Audio off"},
      {"1.0.2", "<MediaOff><Stream>Smell</Stream><Off>true</Off></MediaOff>", ""},
      {"1.0.2", "<BlockMedia><Stream>Audio</Stream><Block>true</Block></BlockMedia>", ""},
  };
  for (const auto& c : cases)
    EXPECT_EQ(receive("bob", "ConfMsg",
                      "<ConfMsgMessage><Version>" + c.version + "</Version><MessageId>1</MessageId>" + c.body +
                          "</ConfMsgMessage>"),
              c.story)
        << c.version << c.body;
  EXPECT_EQ(receive("bob", "ConfMsg",
                    "&lt;ConfMsgMessage>&lt;Version/>&lt;MessageId/>&lt;TextMsg>&lt;Text>a&amp;lt;b&lt;/Text>"
                    "&lt;/TextMsg>&lt;/ConfMsgMessage>"),
            "bob whispers a<b")
      << "a sender may put it as a text into the packet around it";
  EXPECT_EQ(receive({}, "confmsg", "data"), "server other confmsg");
}

TEST_F(ConfClient, SpeaksTheseTexts) {
  const ZarCsCameraDirections up{.tilt = ZarCsConfMsgParserCameraTiltType::Up};
  EXPECT_TRUE(ZarCsConfClientTextMessageSend(*client, {}, "a<b"));
  EXPECT_EQ(
      sent,
      "all ConfMsg <ConfMsgMessage xmlns=\"http://ktlite.local/ns/ZarCsConfMsgParser.xsd\"><Version>1.0.2</Version>"
      "<MessageId>0</MessageId><TextMsg><Text>a&lt;b</Text><Broadcast>true</Broadcast></TextMsg></ConfMsgMessage>");
  EXPECT_FALSE(ZarCsConfClientTextMessageSend(*client, "deaf", "hi"));
  EXPECT_THAT(sent, HasSubstr("<Text>hi</Text></TextMsg>"));
  EXPECT_FALSE(ZarCsConfClientCameraDefaultControlStart(*client, "bob", {"c", up, 801}));
  EXPECT_FALSE(ZarCsConfClientCamera2DefaultControlNudge(*client, "bob", {"c"}));

  const auto expect = [&](bool taken, std::string version, int number, std::string command) {
    EXPECT_TRUE(taken);
    EXPECT_THAT(sent, HasSubstr(version + "</Version><MessageId>" + std::to_string(number) +
                                "</MessageId><Camera><CameraId>c</CameraId><Command>" + command + "</Camera>"));
  };
  expect(ZarCsConfClientCameraDefaultControlStart(*client, "bob", {"c", up, 0}), "1.0.2", 4,
         "Start</Command><Tilt>Up</Tilt><Timeout>800</Timeout>");
  expect(ZarCsConfClientCamera2DefaultControlStart(*client, "bob", {"c", up, 5000}), "2.0.0", 5,
         "Start</Command><Tilt>Up</Tilt><Timeout>5000</Timeout>");
  expect(ZarCsConfClientCamera2DefaultControlNudge(*client, "bob", {"c", up, 9}), "2.0.0", 6,
         "Nudge</Command><Tilt>Up</Tilt><Timeout>0</Timeout>");
  expect(ZarCsConfClientCamera2DefaultControlStop(*client, "bob", "c"), "2.0.0", 7, "Stop</Command>");

  EXPECT_TRUE(ZarCsConfClientCameraPublish(*client, true, {"c", "Front", "t", 0x25, "s"}));
  EXPECT_EQ(sent,
            "all ConfData <ConfDataMessage "
            "xmlns=\"http://ktlite.local/ns/ZarCsConfDataParser.xsd\"><Version>1.0.1.0</Version>"
            "<MessageId>0</MessageId><MessageType>Pub</MessageType><CameraTable><Full>true</Full><Updates><Cameras>"
            "<InfoType>Add</InfoType><AltId>ann</AltId><CameraId>c</CameraId><CameraName>Front</CameraName>"
            "<CameraType>t</CameraType><CameraControl>Camera PanTiltNudge "
            "ZoomNudge</CameraControl><CameraSource>s</CameraSource>"
            "<CameraStatus>Ready</CameraStatus><ParticipantUri>SCIP:ann@host</ParticipantUri></Cameras></Updates></"
            "CameraTable></ConfDataMessage>");
  EXPECT_EQ(receive({}, "ConfData", sent.substr(sent.find('<'))), "") << "it is no Notify";
}

TEST_F(ConfClient, KeepsTheServersTablesAndReportsWhatTookEffect) {
  EXPECT_EQ(notify(cameras(true, {camera("a", "1")}), "bob"), "") << "not from a participant";
  EXPECT_TRUE(ZarCsConfClientGetCameras(*client).empty());

  auto nameless = camera("a", "2");
  nameless.CameraName.reset();
  EXPECT_EQ(notify(cameras(false, {camera("a-b", "c"), camera("a", "b-c"), camera("a", "b-c"), nameless})),
            "cameras:AAA ");
  EXPECT_EQ(notify(cameras(false, {{Remove, "x", "y"}, {Change, "x", "y", "new"}, {Other, "a", "b-c"}})), "");
  EXPECT_EQ(notify(cameras(false, {{Remove, "a-b", "c"},
                                   {.InfoType = Change,
                                    .AltId = "a",
                                    .CameraId = "b-c",
                                    .CameraStatus = "Locked",
                                    .ParticipantUri = "scip:thief"}})),
            "cameras:RC ");
  auto changed = camera("a", "b-c");
  changed.CameraStatus = "Locked";
  EXPECT_EQ(ZarCsConfClientGetCameras(*client), std::vector{changed});
  ZarCsConfClientResetConfData(*client);
  EXPECT_TRUE(ZarCsConfClientGetCameras(*client).empty());

  EXPECT_EQ(
      notify(participants({participant("a", "e1", "u1"), participant("b", "e1", "u2"), participant("b", "e2", "u1")})),
      "participants:A ");
  EXPECT_EQ(notify(participants({participant("a", "e3", "u1"), participant("b", "e1", "u2")})), "participants:AA ");
  EXPECT_EQ(notify(participants({{Remove, "a"}, participant("c", "e3", "u1")})), "participants:RA ");
  EXPECT_EQ(notify(participants({participant("back", "e3", "u3")})), "") << "it is still there under its old name";
  EXPECT_EQ(notify(participants({{Remove, "c"}})), "participants:RA ");

  const ZarCsConfDataParserOnJoinRequestType on{};
  auto all = participants({participant("d", "e4", "u4")});
  all.RouterTable = {false, {{{Add, "r", on, on, on, on, on}, {Add, "s", on, on, {}, on, on}}}};
  all.RecorderTable = {true};
  all.CameraTable = {true};
  EXPECT_EQ(notify(all), "cameras= recorders= routers:A participants:A ");
}

TEST(ConfDataTable, AParticipantChangesItsRightsButNotWhoItIs) {
  ZarCsConfDataTable<ZarCsParticipant> table;
  table.apply({participant("a", "e1", "u1")}, false);
  table.apply({{Change, "a", "e2", "u2", "user", "Legacy", "Owner", "Lecturer", true, true, true}}, false);
  EXPECT_EQ(table.list().at(0),
            (ZarCsParticipant{Add, "a", "e1", "u1", {}, "Guest", "Owner", "Lecturer", true, true, true}));
  EXPECT_EQ(table.apply({participant("b", "e1", "u1")}, true).size(), 1u) << "a full table frees what was taken";
}

TEST(ConfDataTable, AFocusChangesAndReplacesOnlyWhatCameFromIt) {
  ZarCsConfData data;
  const auto keys = [](const auto& items) {
    std::string all;
    for (const auto& item : items) all += std::string(item.InfoType == Remove ? "-" : "+") + item.AltId + ' ';
    return all;
  };
  auto& people = data.participants;
  people.apply({participant("a", "e1", "u")}, false);
  EXPECT_EQ(keys(people.apply({participant("b", "e2", "u"), participant("c", "e3", "u"), participant("d", "e1", "u")},
                              false, "f1")),
            "+b +c ")
      << "through a focus several may have one address, but not one endpoint";
  people.apply({participant("d", "e4", "u")}, false, "f2");
  EXPECT_EQ(keys(people.apply({{Remove, "b"}, {Change, "b"}}, false)), "");
  EXPECT_EQ(keys(people.apply({{Remove, "a"}, {Remove, "d"}, {Remove, "b"}}, false, "f1")), "-b ");
  EXPECT_EQ(keys(people.collect("", "u")), "+a ");

  const auto result = ZarCsConfDataRecvdNotify(data, participants({participant("e", "e5", "u")}), "f1");
  EXPECT_EQ(keys(result.ParticipantTable->Updates.Participants), "+e ");
  auto full = participants({participant("b", "e2", "u")});
  full.ParticipantTable->Full = true;
  const auto replaced = ZarCsConfDataRecvdNotify(data, full, "f1");
  EXPECT_FALSE(replaced.ParticipantTable->Full);
  EXPECT_EQ(keys(replaced.ParticipantTable->Updates.Participants), "-c -e +b ");
  EXPECT_EQ(keys(people.clear("f2")), "-d ");
  EXPECT_EQ(keys(people.list()), "+b ");

  data.cameras.apply({camera("a", "1"), camera("b", "1")}, false);
  data.cameras.apply({camera("c", "1")}, false, "f1");
  const auto owner = *camera("a", "1").ParticipantUri;
  EXPECT_EQ(keys(data.cameras.clear("", owner)), "-a -b ");
  EXPECT_EQ(keys(data.cameras.apply({{Remove, "c", "1"}}, false)), "-c ");
}

TEST(ConfDataTable, TheRouterThatChangedASettingLastComesFirst) {
  using enum ZarCsConfDataParserOnJoinType;
  constexpr std::int64_t kHour = 3'600'000'000'000;
  ZarCsConfDataTable<ZarCsRouter> table;
  const ZarCsConfDataParserOnJoinRequestType old{Active, 2 * kHour}, recent{Cleared, kHour}, none{DC, 0};
  table.apply({{Add, "a", old, recent, none, none, none}, {Add, "b", recent, old, none, none, none}}, false);
  EXPECT_THAT(table.latest(&ZarCsRouter::VideoBlockOnJoin), testing::ElementsAre("b", "a"));
  EXPECT_THAT(table.latest(&ZarCsRouter::AudioBlockOnJoin), testing::ElementsAre("a", "b"));
  table.apply({{.InfoType = Change, .RouterId = "a", .VideoBlockOnJoin = {{Active, 0}}, .AudioBlockOnJoin = none}},
              false);
  EXPECT_THAT(table.latest(&ZarCsRouter::VideoBlockOnJoin), testing::ElementsAre("a", "b"));
  EXPECT_THAT(table.latest(&ZarCsRouter::AudioBlockOnJoin), testing::ElementsAre("b"));
}

TEST_F(ConfClient, KnowsWhetherAnybodyRecords) {
  const auto after = [&](bool full, std::vector<ZarCsRecorder> items) {
    notify(recorders(full, items));
    const auto state = ZarCsConfClientGetRecordingState(*client);
    return std::string(state.recording ? "R" : "") + (state.webcasting ? "W" : "") + (state.paused ? "P" : "");
  };
  EXPECT_EQ(after(false, {recorder("1", "Rec"), recorder("2", "Paused  WebCasting")}), "RWP");
  EXPECT_EQ(after(false, {{.InfoType = Change, .AltId = "alt", .RecorderId = "1", .RecorderStatus = "Stopped"}}), "WP");
  EXPECT_EQ(after(false, {recorder("2", "Recording")}), "R");
  EXPECT_EQ(after(true, {}), "");
}

TEST(ConfDataVocabulary, WordsAndValues) {
  EXPECT_EQ(ZarCsConfClientCameraControlConstructString(0), "");
  EXPECT_EQ(ZarCsConfClientCameraControlConstructString(0x304), "Unknown PanTiltNudge PhotoCapture");
  EXPECT_EQ(ZarCsConfClientCameraControlParseString(" Camera  Zoom"), 0x21u);
  EXPECT_EQ(ZarCsConfClientCameraControlParseString("Unknown"), 0xFFFFFFFCu);
  EXPECT_EQ(ZarCsConfDataRecorderStatusGetFlags("Error Recordings"), 0xFFFFFFF1u);
  EXPECT_EQ(ZarCsConfDataCameraStatusFromString(ZarCsConfDataCameraStatusGetName(static_cast<ZarCsCameraStatus>(9))),
            ZarCsCameraStatus::Unknown);
  EXPECT_EQ(ZarCsConfDataClientTypeFromString("Legacy"), ZarCsClientType::Legacy);
  EXPECT_EQ(ZarCsConfDataClearanceFromString("owner"), ZarCsClearance::None);
  EXPECT_EQ(ZarCsConfDataJobFromString("Lecturer"), ZarCsJob::Lecturer);
  for (const char* uri : {"scip:ann:5060", "scip:ann;transport=TLS", "ann"})
    EXPECT_EQ(ZarCsConfDataAltIdFromUri(uri), "ann");
  EXPECT_FALSE(ZarCsConfClientConstruct("scip:@host", {.sendGenericData = [](auto&&...) { return true; }}));
}
