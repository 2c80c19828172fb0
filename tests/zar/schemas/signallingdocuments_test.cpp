/*
 * Pins the XML of the signalling protocols: session set-up, conference commands and replies, event
 * packages and endpoint control. Most tests fill a record and give it to expectDocument with the
 * text that belongs to it, many of them with short element names, which have to be agreed with the
 * other side letter by letter. Some protocols borrow records from others, so the expected texts
 * also fix where a namespace is declared and where it is inherited. The last test goes the other
 * way and reads text: one bad item must make the whole document fail.
 */
#include "tests/zar/schemas/documents.h"
#include "zar/cmcp/cmcp.xsd.h"
#include "zar/cmcp/meshpackage.xsd.h"
#include "zar/cmcp/participantpackage.xsd.h"
#include "zar/cmcp/selectedparticipantpackage.xsd.h"
#include "zar/cmcp/version.h"
#include "zar/conferenceserver/confdata.xsd.h"
#include "zar/scip/scip.xsd.h"
#include "zar/vcap/vcap20.xsd.h"

namespace {

TEST(Documents, SessionSignalling) {
  // Filled from the inside out: the connection goes into the capabilities, these into a command,
  // that into a request and the request into the packet. Each step copies, so a part must be
  // complete before it is handed on.
  ZarScelConnection connection{.id = 1, .type = "video", .profile = ZarScelProfile::AVPF, .optional = false};
  // The enumerator SimultaneousOpen is written with a space, as "Simultaneous Open". An address
  // has attributes and one child: value becomes the val element.
  connection.component = {{.type = "rtp",
                           .address = {{.foundation = "1",
                                        .priority = 99,
                                        .connectionMode = ZarScelConnectionMode::SimultaneousOpen,
                                        .defaultAddr = true,
                                        .value = "10.0.0.1:5000"}},
                           .encryption = ZarScelEncryption{.method = "AES", .keyLength = 128}}};
  connection.username = "ice";
  // The two bindings become two bnds elements side by side, with no element around them. The names
  // and values of properties belong to another namespace than prop itself, so each of them
  // declares it.
  connection.receiveMedia = {{.id = 96,
                              .name = "H264",
                              .clockRate = 90000,
                              .properties = {{.name = "profile", .value = "42"}},
                              .bindings = {97, 98}}};
  // The mki group has no element of its own: its two members stand directly in keys, as mki and
  // len, next to the salt and the key.
  connection.srtp = ZarScelSrtp{{{.salt = "s", .key = "k", .lifeTime = 5, .mki = ZarScelMasterKeyMki{"id", 4}}}};
  connection.extHeaders = {{.direction = ZarScelDirection::sendonly, .uri = "urn:x", .id = 3}};
  // A bandwidth of 0 is a value like any other and must be written. It comes last in the text
  // although it is set first here, because the order of the elements does not follow that of the
  // assignments.
  ZarScelCapabilities capabilities{.connections = {connection}, .bandwidth = 0};
  // The attribute is expected even though it is false.
  capabilities.receiveSources = {{.enabled = false, .sourceId = 7}};
  capabilities.extensions = ZarScelExtension{{ZarScelBody{.id = "text", .command = "info"}}};

  ZarScipCommand command;
  // The dialog id comes from the shared protocol schema, so it declares that namespace inside the
  // command, and the payload after it is back in the outer one.
  command.dialogId = {.local = 3, .remote = 4};
  // The type of the payload selects the sInit element. The "&" in the display text must be
  // escaped.
  command.payload = ZarScipSessionInitiate{.displayText = "Alice & Bob",
                                           .conferenceList = {"room"},
                                           .capabilities = capabilities,
                                           .identity = {{.name = "client", .version = "1"}},
                                           .focusFlag = false,
                                           .to = "peer"};
  ZarScipRequest request{.transactionId = 7};
  // The XML has both an attribute and a child named "from", so the record needs two names:
  // fromAttribute is the "me" in the start tag and from is the "a" in the element. An enumerator
  // can't begin with a digit, hence _0 for "0".
  request.commands = {.atomic = ZarScipCommandsAttrsAtomic::_0, .version = 1, .fromAttribute = "me", .from = "a"};
  request.commands.command = {command};
  // Short names apply to elements only: displayText becomes dt, but attributes such as
  // connectionMode and transactionId stay long.
  expectDocument(ZarScipPacket{.srcUri = "scip:a", .dstUri = "scip:b", .version = 2, .items = {request}},
                 R"(<packet xmlns="http://ktlite.local/ns/ZarScip.xsd" srcUri="scip:a" dstUri="scip:b" version="2">
  <request transactionId="7">
    <commands atomic="0" version="1" from="me">
      <from>a</from>
      <command>
        <dialogId xmlns="http://ktlite.local/ns/ZarProtocol.xsd"><local>3</local><remote>4</remote></dialogId>
        <sInit>
          <dt>Alice &amp; Bob</dt>
          <conf>room</conf>
          <caps>
            <con xmlns="http://ktlite.local/ns/ZarScel.xsd" id="1" type="video" profile="AVPF" optional="false">
              <comp type="rtp">
                <addr foundation="1" priority="99" connectionMode="Simultaneous Open" defaultAddr="true">
                  <val>10.0.0.1:5000</val>
                </addr>
                <enc><meth>AES</meth><kl>128</kl></enc>
              </comp>
              <un>ice</un>
              <rcv id="96" name="H264">
                <cr>90000</cr>
                <prop>
                  <nm xmlns="http://ktlite.local/ns/ZarProtocol.xsd">profile</nm>
                  <val xmlns="http://ktlite.local/ns/ZarProtocol.xsd">42</val>
                </prop>
                <bnds>97</bnds><bnds>98</bnds>
              </rcv>
              <srtp><keys><salt>s</salt><k>k</k><lt>5</lt><mki>id</mki><len>4</len></keys></srtp>
              <eh direction="sendonly"><uri>urn:x</uri><id>3</id></eh>
            </con>
            <rxsrc xmlns="http://ktlite.local/ns/ZarScel.xsd" enabled="false"><sid>7</sid></rxsrc>
            <ext xmlns="http://ktlite.local/ns/ZarScel.xsd"><body id="text"><command>info</command></body></ext>
            <bw xmlns="http://ktlite.local/ns/ZarScel.xsd">0</bw>
          </caps>
          <id>
            <n xmlns="http://ktlite.local/ns/ZarProtocol.xsd">client</n>
            <v xmlns="http://ktlite.local/ns/ZarProtocol.xsd">1</v>
          </id>
          <ff>false</ff>
          <to>peer</to>
        </sInit>
      </command>
    </commands>
  </request>
</packet>)",
                 {.shortNames = true});
}

// Inside a packet that is written elsewhere, the item declares nothing and its child declares the namespace.
TEST(Documents, ReplyThatStandsInAPacket) {
  ZarScipResponse response{.transactionId = 8};
  response.replies = {.version = 1, .from = "b"};
  // The content is a version mismatch in place of ordinary replies. Its record comes from the
  // shared protocol schema, but verMis is expected without a namespace of its own, so it inherits
  // that of replies.
  response.replies.content = ZarProtocolVersionMismatch{.id = "SCIP", .currentVersion = 1};
  expectDocument(response,
                 R"(<response transactionId="8"><replies xmlns="http://ktlite.local/ns/ZarScip.xsd" version="1">
  <from>b</from><verMis id="SCIP" currentVersion="1"></verMis></replies></response>)",
                 {.shortNames = true, .element = "response", .xmlns = ""});
}

TEST(Documents, ConferenceManagement) {
  // Both commands belong to the same dialog, local id 1. Neither sets the remote id, so no remote
  // element may appear.
  ZarCmcpCommand join, data;
  join.dialogId.local = 1;
  // A mesh id is the text of its element, with the version as an attribute. In the parameter, min
  // is a floating-point number written with six decimals, so 0.5 becomes 0.500000; limits that are
  // not set leave no attribute.
  join.payload = ZarCmcpConferenceJoin{
      .gm = ZarCmcpGhostMode::noGen,
      .hidden = true,
      .conference = "room",
      .meshId = ZarCmcpMeshId{.value = "m", .version = 2},
      .source = {{.id = 5,
                  .type = "camera",
                  .dyn = false,
                  .ssrcMap = {{.connId = 1, .ssrc = {11, 12}}},
                  .rc = ZarProtocolRemoteControl{.id = "ptz", .parameter = {{.id = "p", .mode = "rw", .min = 0.5}}}}}};
  data.dialogId.local = 1;
  // The content is XML already and is passed through as it stands. Escaping it again would turn
  // the &lt; into &amp;lt; and the tags into plain text.
  data.payload = ZarCmcpGenericCommand{.protocol = "P", .content = "<a b=\"1\">&lt;</a>"};
  // The version comes from the code, but the expected text says 5, here and in ConferenceAnswers.
  // Whoever raises the version must change both.
  ZarCmcpCommands commands{.atomic = ZarCmcpCommandsAttrsAtomic::_2, .version = ZarCmcpGetVersion(), .from = "me"};
  commands.command = {join, data};
  // No short names are asked for, so the elements appear in full, such as conferenceJoin where
  // short names would be used between conference members.
  expectDocument(commands, R"(<commands xmlns="http://ktlite.local/ns/ZarCmcp.xsd" atomic="2" version="5">
  <from>me</from>
  <command>
    <dialogId xmlns="http://ktlite.local/ns/ZarProtocol.xsd"><local>1</local></dialogId>
    <conferenceJoin gm="noGen" hidden="true">
      <conference>room</conference>
      <meshId version="2">m</meshId>
      <source id="5" type="camera" dyn="false">
        <ssrcMap xmlns="http://ktlite.local/ns/ZarProtocol.xsd" connId="1"><ssrc>11</ssrc><ssrc>12</ssrc></ssrcMap>
        <rc xmlns="http://ktlite.local/ns/ZarProtocol.xsd" id="ptz">
          <parameter id="p" mode="rw" min="0.500000"></parameter>
        </rc>
      </source>
    </conferenceJoin>
  </command>
  <command>
    <dialogId xmlns="http://ktlite.local/ns/ZarProtocol.xsd"><local>1</local></dialogId>
    <genericCommand protocol="P"><content><a b="1">&lt;</a></content></genericCommand>
  </command>
</commands>)");
}

// On the wire a member's commands have short names. The same parameters are "p" in one place and "par" in another.
TEST(Documents, ConferenceMemberAsksForStreamsAndEvents) {
  // Puts the payload into a command with a default dialog id, so that each case below spells out
  // only its own part. The local id is expected as 0 although nothing sets it.
  const auto expectCommand = [](ZarCmcpCommand::Payload payload, std::string_view text) {
    ZarCmcpCommand command;
    command.payload = std::move(payload);
    expectDocument(command,
                   R"(<command xmlns="http://ktlite.local/ns/ZarCmcp.xsd">
  <dialogId xmlns="http://ktlite.local/ns/ZarProtocol.xsd"><local>0</local></dialogId>)" +
                       std::string(text) + "</command>",
                   {.shortNames = true, .element = "command"});
  };
  // The same parameters go into both of the next two commands, which shows that the name of their
  // element depends on where they stand and not on their type.
  const ZarProtocolShowParameters params{.windowSize = ZarProtocolResolution{.width = 640, .height = 360}};
  // The enumerator is auto_ because auto is a C++ keyword; the text says "auto".
  expectCommand(ZarCmcpConferenceShow{.sourceId = "s", .state = ZarCmcpStreamState::auto_, .params = params},
                R"(<cShow><sid>s</sid><state>auto</state>
  <p><ws xmlns="http://ktlite.local/ns/ZarProtocol.xsd"><w>640</w><h>360</h></ws></p></cShow>)");

  // The first generation leaves its state unset and is written as "on"; the second has no
  // parameters and so no par element. Both policies have names with spaces in the text.
  const ZarCmcpDynamicVideo video{
      .policy = ZarCmcpSelfViewPolicy::ShowSelfIfNoOther,
      .dynamicViewPolicy = ZarCmcpDynamicViewPolicy::ShowEvenIfStaticallyViewed,
      .generation = {{.id = 0, .params = params}, {.id = 95, .state = ZarCmcpGenerationState::off}},
      .block = {{.id = "u", .on = false}}};
  // Only the count of the audio is set, but its policy is expected too, with the default
  // loudestSpeaker.
  expectCommand(ZarCmcpConferenceShowSelected{.video = video, .audio = ZarCmcpDynamicAudio{.count = 3}},
                R"(<cShowSel><vid policy="Show Self If No Other" dynamicViewPolicy="Show Even If Statically Viewed">
  <gen id="0" state="on"><par><ws xmlns="http://ktlite.local/ns/ZarProtocol.xsd"><w>640</w><h>360</h></ws></par></gen>
  <gen id="95" state="off"></gen><block id="u" on="false"></block></vid>
  <aud><ct>3</ct><pl>loudestSpeaker</pl></aud></cShowSel>)");

  // A subscription can name several resources, one rsrc element for each, while the notification
  // below has a single one.
  expectCommand(ZarCmcpSubscribe{.resource = {"a", "b"}, .package = "participant", .duration = 3600},
                "<sub><rsrc>a</rsrc><rsrc>b</rsrc><pkg>participant</pkg><dur>3600</dur></sub>");
  // The event is a document of its own, held as text, and goes into evt without being escaped.
  expectCommand(ZarCmcpNotify{.resource = "a", .package = "mesh", .event = "<content></content>", .eTag = "t"},
                "<noti><rsrc>a</rsrc><pkg>mesh</pkg><evt><content></content></evt><et>t</et></noti>");
  // The conference is "c" here, but "conf" in the session set-up above: short names belong to a
  // schema and must not be carried over from one to another.
  expectCommand(ZarCmcpConferenceLeave{.conference = "room", .reason = 901},
                "<cLeave><c>room</c><rsn>901</rsn></cLeave>");
}

// "duration" has a short name in the acknowledgement only.
TEST(Documents, ConferenceAnswers) {
  ZarCmcpReply reply;
  reply.dialogId = {.local = 1, .remote = 2};
  reply.result = 200;
  reply.duration = 5;
  reply.payload = ZarCmcpSubscribeAck{.duration = 60};
  // The reply's own duration of 5 keeps its long name, while the 60 in the acknowledgement is
  // written as dur. The result is an attribute and stands in the start tag, although it is set
  // after the dialog id.
  expectDocument(ZarCmcpReplies{.version = ZarCmcpGetVersion(), .from = "c", .content = std::vector{reply}},
                 R"(<replies xmlns="http://ktlite.local/ns/ZarCmcp.xsd" version="5"><from>c</from><reply result="200">
  <dialogId xmlns="http://ktlite.local/ns/ZarProtocol.xsd"><local>1</local><remote>2</remote></dialogId>
  <duration>5</duration><subAck><dur>60</dur></subAck></reply></replies>)",
                 {.shortNames = true});
}

TEST(Documents, EventPackages) {
  // The duration is text in this package, not a number, so "0" goes out exactly as it was given.
  expectDocument(ZarPartPkgParticipantPackage{.version = 72,
                                              .status = ZarPartPkgParticipantPackageAttrsStatus::full,
                                              .participants = {{.participantUri = "u",
                                                                .displayText = "Ann",
                                                                .confUri = "c",
                                                                .duration = "0",
                                                                .event = ZarPartPkgParticipantEvent::join}}},
                 R"(<content xmlns="http://ktlite.local/ns/ZarParticipantPackage.xsd" version="72" status="full">
  <p><uri>u</uri><dt>Ann</dt><c>c</c><dur>0</dur><evt>join</evt></p></content>)",
                 {.shortNames = true});
  // The text of a participant is the content of the sp element itself. The first leaves generation
  // unset and is written with 0; the second leaves active unset and has no such attribute. The
  // member unparsedAttribute is written as "unparsed".
  expectDocument(
      ZarSelPartPkgSelectedParticipantPackage{
          .version = 72,
          .conference = "room",
          .selectedParticipants = {{.text = "u", .active = true},
                                   {.text = "Bob", .generation = 1, .id = "v", .unparsedAttribute = "x"}}},
      R"(<content xmlns="http://ktlite.local/ns/ZarSelectedParticipantPackage.xsd" version="72"><c>room</c>
  <sp active="true" generation="0">u</sp><sp generation="1" id="v" unparsed="x">Bob</sp></content>)",
      {.shortNames = true});
  // Three defaults and omissions are checked: the status comes out as "partial", the event of the
  // focus as "join", and the version that is not set is left out. A mesh is "p" here, as a
  // participant is in its package, and the display text of a focus is ref, not dt.
  expectDocument(ZarMeshPkgMeshPackage{.meshes = {{.id = "m",
                                                   .gateway = "g",
                                                   .foci = {{.id = "f", .displayText = "F", .contactUri = {"a", "b"}}},
                                                   .event = ZarMeshPkgMeshEvent::update}}},
                 R"(<content xmlns="http://ktlite.local/ns/ZarMeshPackage.xsd" status="partial"><p><id>m</id><gw>g</gw>
  <f><id>f</id><ref>F</ref><evt>join</evt><ct>a</ct><ct>b</ct></f><evt>update</evt></p></content>)",
                 {.shortNames = true});
}

TEST(Documents, EndpointControl) {
  // The reason code is set but empty, and must still appear as an empty element. The response code
  // is not set and is expected as OK.
  VCAP20ResponseMessage response{.RequestID = 7, .ReasonCode = "", .payload = VCAP20BindUserResponse{"answer"}};
  // The message holds either a request or a response, and the type put into it decides which
  // element stands under Root.
  expectDocument(VCAP20Message{response}, R"(<Root xmlns="http://ktlite.local/ns/VCAP20.xsd"><Response>
  <RequestID>7</RequestID><ResponseCode>OK</ResponseCode><ReasonCode></ReasonCode>
  <BindUser><ChallengeResponse>answer</ChallengeResponse></BindUser></Response></Root>)");
}

TEST(Documents, EndpointControlRequests) {
  // Every request has the same frame and the id 7, so the cases below give only the payload and
  // the text it adds. The payload is taken by value and moved into the message.
  const auto expectRequest = [](VCAP20RequestMessage::Payload payload, std::string_view text) {
    expectDocument(VCAP20Message{VCAP20RequestMessage{.RequestID = 7, .payload = std::move(payload)}},
                   R"(<Root xmlns="http://ktlite.local/ns/VCAP20.xsd"><Request><RequestID>7</RequestID>)" +
                       std::string(text) + "</Request></Root>");
  };
  // Only the source of the channel is set; its media type must appear as None.
  const VCAP20BitrateLimitType limit{.MediaChannel = {.MediaSource = VCAP20MediaSourceType::Local}, .Bitrate = 512};
  // Five different numbers, so that two members written under each other's names would be noticed.
  const VCAP20UserProfileType profile{
      .BitrateLimits = VCAP20BirrateLimitSet{.BitrateLimit = {limit}},
      .DSCPValues = VCAP20DSCPValueSet{.Signaling = 1, .MediaVideo = 2, .MediaAudio = 3, .MediaData = 4, .OAM = 5}};
  // Challenge and profile are separate elements of BindUser. The limits and the DSCP values each
  // have an element around the set.
  expectRequest(VCAP20BindUserRequest{.Challenge = "c", .UserProfile = profile},
                R"(<BindUser><Challenge>c</Challenge><UserProfile><BitrateLimits><BitrateLimit>
  <MediaChannel><MediaType>None</MediaType><MediaSource>Local</MediaSource></MediaChannel><Bitrate>512</Bitrate>
  </BitrateLimit></BitrateLimits><DSCPValues><Signaling>1</Signaling><MediaVideo>2</MediaVideo>
  <MediaAudio>3</MediaAudio><MediaData>4</MediaData><OAM>5</OAM></DSCPValues></UserProfile></BindUser>)");
  expectRequest(VCAP20BindUserAckRequest{.bindSuccess = true},
                "<BindUserAck><bindSuccess>true</bindSuccess></BindUserAck>");
  // The channels are a list without an element around it, so the one given here stands directly
  // after the command.
  expectRequest(VCAP20MediaControlRequest{.Command = VCAP20MediaControlCommandType::Mute,
                                          .MediaChannel = {{.MediaType = VCAP20MediaType::Video,
                                                            .MediaSource = VCAP20MediaSourceType::Remote}}},
                R"(<MediaControl><Command>Mute</Command>
  <MediaChannel><MediaType>Video</MediaType><MediaSource>Remote</MediaSource></MediaChannel></MediaControl>)");
  // The update has an attribute beside its elements, and the attribute is expected even though it
  // is false.
  const VCAP20LectureStatusUpdateType lecture{.muteAudio = false, .Lecture = true, .PresenterParticipantId = "p"};
  expectRequest(VCAP20LectureModeRequest{.update = lecture},
                R"(<LectureMode><LectureStatusUpdate muteAudio="false"><Lecture>true</Lecture>
  <PresenterParticipantId>p</PresenterParticipantId></LectureStatusUpdate></LectureMode>)");
}

TEST(Documents, ConferenceDataIsTakenWholeOrNotAtAll) {
  // Builds a whole document around the given items and reads it. Because the frame is the same
  // each time, a failure below can only come from the items. The empty Version is enough for a
  // document to be taken.
  const auto notify = [](std::string_view routers) {
    return xml::parse<ZarCsConfDataParserMessage>(
        R"(<ConfDataMessage xmlns="http://ktlite.local/ns/ZarCsConfDataParser.xsd"><Version/><MessageId>1</MessageId>)"
        "<MessageType>Notify</MessageType><RouterTable><Full>true</Full><Updates>" +
        std::string(routers) + "</Updates></RouterTable></ConfDataMessage>");
  };
  // The age of -5000000000 lies below the smallest 32-bit number, -2147483648, so it is only read
  // right as a 64-bit one.
  const auto data = notify(
      "<Routers><InfoType>Change</InfoType><RouterId>r</RouterId>"
      "<AudioOffOnJoin><Indication>Cleared</Indication><Age>-5000000000</Age></AudioOffOnJoin></Routers>");
  // Stops the test here, as the comparison below reaches through both the result and its table.
  ASSERT_TRUE(data && data->RouterTable);
  const ZarCsConfDataParserRouterType router{
      .InfoType = ZarCsConfDataParserItemType::Change,
      .RouterId = "r",
      .AudioOffOnJoin = {{.Indication = ZarCsConfDataParserOnJoinType::Cleared, .Age = -5'000'000'000}}};
  // Comparing whole lists also shows that nothing else was read: a second router or a member that
  // the text lacks would make them differ.
  EXPECT_TRUE(data->RouterTable->Updates.Routers == std::vector{router});

  // In turn: a router without its id, one with InfoType given twice, and a camera where only
  // routers may stand. None of them may yield a document with the bad item left out.
  for (const char* routers :
       {"<Routers><InfoType>Add</InfoType></Routers>",
        "<Routers><InfoType>Add</InfoType><InfoType>Remove</InfoType><RouterId>r</RouterId></Routers>",
        "<Cameras><InfoType>Add</InfoType><AltId>a</AltId><CameraId>c</CameraId></Cameras>"})
    EXPECT_FALSE(notify(routers)) << routers;
}

}  // namespace
