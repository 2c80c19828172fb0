#include <gmock/gmock.h>

#include "tests/kit/commalocale.h"
#include "tests/kit/recordof.h"
#include "zar/xmpp/datetime.h"
#include "zar/xmpp/plugin/joinstate.h"
#include "zar/xmpp/plugin/reflector.h"
#include "zar/xmpp/plugin/roomform.h"
#include "zar/xmpp/plugin/search.h"

namespace {

using test::recordOf;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

TEST(XmppDateTime, IsReadInEveryFormAndWrittenInOne) {
  constexpr std::int64_t kSecond = 1'000'000'000;
  const struct {
    const char* text;
    std::optional<std::int64_t> time;
  } rows[] = {
      {"1970-01-01T00:00:00Z", 0},
      {"1969-07-21T02:56:15Z", -14159025 * kSecond},
      {"1969-07-20T21:56:15-05:00", -14159025 * kSecond},
      {"2000-02-29T00:00:01.25+01:30", 951777001 * kSecond + kSecond / 4},
      {"1970-01-01T00:00:00.1234567891Z", 123456789},
      {"1970-01-01T00:00:00", {}},
      {"1970-01-01 00:00:00Z", {}},
      {"2001-02-29T00:00:00Z", {}},
      {"9999-01-01T00:00:00Z", {}},
      {"1970-1-01T00:00:00Z", {}},
      {"1970-01-01T00:61:00Z", {}},
      {"1970-01-01T00:00:00+0100", {}},
      {"-970-01-01T00:00:00Z", {}},
      {"", {}},
  };
  for (const auto& [text, time] : rows) EXPECT_EQ(ZarXmppDateTimeRead(text), time) << text;
  EXPECT_EQ(ZarXmppDateTimeFormat(0), "1970-01-01T00:00:00Z");
  EXPECT_EQ(ZarXmppDateTimeFormat(-1), "1969-12-31T23:59:59Z");
  EXPECT_EQ(ZarXmppDateTimeFormat(951782399 * kSecond + 999), "2000-02-28T23:59:59Z");
}

/// However far a join has come, the end of each of its steps is reported once. The end of the sign-in, `Die`, reports
/// none of them.
TEST(XmppJoinState, EveryWayEndsWithWhatItBegan) {
  using enum ZarXmppMembershipState;
  using Event = ZarXmppJoinEvent;
  using Action = ZarXmppJoinAction;
  const std::vector<Event> way{Event::Enter,      Event::Entered,         Event::GetReflector, Event::ReflectorAcquired,
                               Event::StartMedia, Event::SessionAccepted, Event::MemberJoined};
  for (std::size_t reached = 0; reached <= way.size(); ++reached) {
    for (const Event end : {Event::StopMedia, Event::MediaEnded, Event::Expelled, Event::Leave, Event::Die}) {
      ZarXmppMembershipState state = Idle;
      std::vector<Action> all;
      const auto take = [&](Event event) {
        const auto step = ZarXmppJoinStepOn(state, event);
        if (!step) return false;
        state = step->next;
        all.insert(all.end(), step->actions.begin(), step->actions.end());
        return true;
      };
      for (std::size_t i = 0; i < reached; ++i) ASSERT_TRUE(take(way[i]));
      const bool wasTaken = take(end);
      if (end == Event::StopMedia && state == LeavingConference) {
        ASSERT_TRUE(take(Event::MemberLeft));
      }
      const bool askedForReflector = reached >= 3, hadMedia = reached == way.size(), wasIn = reached >= 2;
      const auto count = [&](Action action) { return std::ranges::count(all, action); };
      SCOPED_TRACE(testing::Message() << reached << " steps, then event " << static_cast<int>(end));
      EXPECT_EQ(wasTaken, end == Event::MediaEnded ? askedForReflector : end == Event::Expelled ? wasIn : true);
      if (!wasTaken) continue;
      if (askedForReflector) {
        EXPECT_EQ(count(Action::EndMedia), 1);
      }
      if (end == Event::Die) {
        EXPECT_EQ(state, Dead);
        EXPECT_EQ(count(Action::ReportFailed) + count(Action::ReportDisabled) + count(Action::ReportNotJoined), 0);
        continue;
      }
      if (askedForReflector) {
        EXPECT_EQ(count(Action::ReportFailed) + count(Action::ReportDisabled), 1);
      }
      if (hadMedia) {
        EXPECT_EQ(count(Action::ReportDisabled), 1);
      }
      const bool leaves = end == Event::Expelled || end == Event::Leave;
      EXPECT_EQ(count(Action::ReportLeft), leaves);
      EXPECT_EQ(count(Action::SendExit), end == Event::Leave && reached > 0);
      if (reached == 1 && end != Event::StopMedia) {
        EXPECT_EQ(count(Action::ReportNotJoined), 1);
      }
      EXPECT_EQ(state, leaves || reached == 0 ? Idle : reached == 1 ? Entering : InRoom);
    }
  }
}

TEST(XmppRoomForm, CarriesEveryPropertyBothWays) {
  ZarRoomProperties all{.name = "Standup",
                        .description = "Daily",
                        .language = "en",
                        .clearances = {{{"ann@x", ZarRoomClearance::Owner}, {"mal@x", ZarRoomClearance::Outcast}}},
                        .membersOnly = true,
                        .allowVisitors = false,
                        .persistent = true,
                        .moderated = false,
                        .isPublic = true,
                        .whoisAnyone = true,
                        .allowPrivateMessages = false,
                        .allowInvites = true,
                        .allowSubjectChange = false,
                        .recording = true,
                        .passwordProtected = true,
                        .roomPin = "1234",
                        .memberListRole = ZarRoomRole::Participant,
                        .presenceBroadcastRole = ZarRoomRole::Moderator,
                        .pubsubNode = "xmpp:node",
                        .maxUsers = 30,
                        .maxHistoryFetch = 50,
                        .schedule = ZarRoomSchedule{.startTime = "9", .weekStartDay = "MO"},
                        .version = "3",
                        .type = ZarRoomType::Scheduled};
  all.profiles.emplace().defaults.fill(ZarRoomPermission::Enabled);
  all.profiles->defaults[kZarRoomInteractiveVideo] = ZarRoomPermission::Disabled;
  all.profiles->chatDefault = ZarRoomPermission::Enabled;
  ZarRoomProfilesSetValue(*all.profiles, "bob@x", kZarRoomNonInteractiveOther, ZarRoomPermission::Disabled);
  ZarRoomProfilesSetChat(*all.profiles, "bob@x", ZarRoomPermission::Disabled);

  const ZarXmppDataForm form = ZarRoomPropertiesWriteForm(all);
  ZarRoomProperties back;
  ZarRoomPropertiesReadForm(back, recordOf<ZarXmppDataForm>(xml::write(form)));
  EXPECT_EQ(back, all);
  EXPECT_EQ(ZarRoomPropertiesWriteForm({.membersOnly = false}).field.size(), 2u) << "only what is to change";
}

TEST(XmppRoomForm, IsReadAsServersWriteIt) {
  ZarRoomProperties properties{.creationTime = 5};
  ZarRoomPropertiesReadForm(properties, recordOf<ZarXmppDataForm>(R"(<x xmlns="jabber:x:data" type="form">
    <title>Configuration</title>
    <field var="muc#roomconfig_roomname" type="text-single"><value>Cave</value></field>
    <field var="muc#roomconfig_membersonly" type="boolean"><value>true</value></field>
    <field var="muc#roomconfig_publicroom" type="boolean"><value>0</value></field>
    <field var="muc#roomconfig_allowpm" type="list-single"><value>anyone</value></field>
    <field var="muc#roomconfig_whois"><value>moderators</value></field>
    <field var="muc#roomconfig_maxusers"><value>none</value></field>
    <field var="muc#roomconfig_presencebroadcast"><value>moderator</value><value>participant</value></field>
    <field var="muc#roomconfig_creationtime"><value>2002-09-10T23:08:25Z</value></field>
    <field type="fixed"><value>Lists</value></field>
    <field var="muc#roomconfig_roomadmins"><value>a@x</value><value>b@x</value></field></x>)"));
  EXPECT_EQ(properties.name, "Cave");
  EXPECT_EQ(properties.membersOnly, true);
  EXPECT_EQ(properties.isPublic, false);
  EXPECT_EQ(properties.allowPrivateMessages, true);
  EXPECT_EQ(properties.whoisAnyone, false);
  EXPECT_EQ(properties.maxUsers, std::nullopt);
  EXPECT_EQ(properties.presenceBroadcastRole, ZarRoomRole::Participant) << "the lowest that is named";
  EXPECT_EQ(properties.creationTime, 5);
  EXPECT_EQ(ZarRoomPropertiesGetClearance(properties, "b@x"), ZarRoomClearance::Admin);

  const auto told = ZarRoomPropertiesReadInfo(recordOf<ZarXmppDiscoInfoQuery>(
      R"(<query xmlns="http://jabber.org/protocol/disco#info"><identity category="conference" type="text" name="Cave"/>
      <feature var="muc_passwordprotected"/><feature var="muc_nonanonymous"/><x xmlns="jabber:x:data" type="result">
      <field var="muc#roominfo_description"><value>Dark</value></field></x></query>)"));
  EXPECT_EQ(told.name, "Cave");
  EXPECT_EQ(told.description, "Dark");
  EXPECT_EQ(told.passwordProtected, true);
  EXPECT_EQ(told.membersOnly, false);
  EXPECT_EQ(told.whoisAnyone, true);
}

TEST(XmppReflector, NamesItsProxiesPortsAndRelays) {
  const auto reflector = ZarReflectorContextRead(recordOf<ZarXmppMucMediaConference>(
      R"(<conf xmlns="http://ktlite.local/ns/ZarXmppMucMedia.xsd" reflector="focus@muc.x" id="c1">
      <prop name="PROXY_ADDR" value="relay.x" type="string"/><prop name="PROXY_PORT" value="443" type="int"/>
      <prop name="PROXY_ONTLS" value="true" type="bool"/><prop name="WEBPROXY_ADDR" value="web.x" type="string"/>
      <prop name="WEBPROXY_PORT" value="70000" type="int"/><prop name="turn" value="turn:a" type="string"/>
      <prop name="turn" value="turns:b" type="string"/><prop name="MEDIA_LOW_PORT" value="5000" type="int"/>
      <prop name="MEDIA_HIGH_PORT" value="5100" type="int"/></conf>)"));
  EXPECT_EQ(reflector.address, "focus@muc.x");
  EXPECT_EQ(reflector.conferenceId, "c1");
  ASSERT_TRUE(reflector.relay);
  EXPECT_EQ(reflector.relay->address, "relay.x");
  EXPECT_EQ(reflector.relay->port, 443);
  EXPECT_TRUE(reflector.relay->onTls);
  EXPECT_FALSE(reflector.relay->onTls12);
  EXPECT_FALSE(reflector.webProxy) << "it has no such port";
  EXPECT_THAT(reflector.turn, ElementsAre("turn:a", "turns:b"));
  ASSERT_TRUE(reflector.mediaPorts);
  EXPECT_EQ(reflector.mediaPorts->high, 5100u);
}

TEST(XmppReflector, HasOnlyProxiesThatSayHowToSpeakToThem) {
  constexpr char kWebTls[] = R"(<prop name="WEBPROXY_ONTLS" value="false" type="bool"/>)";
  const struct {
    std::string more;
    bool hasRelay, hasWebProxy;
  } rows[] = {
      {"", false, false},
      {R"(<prop name="PROXY_ONTLS12" value="false" type="bool"/>)", true, false},
      {kWebTls, false, false},
      {R"(<prop name="WEBPROXY_AUTH" value="" type="string"/>)", false, false},
      {std::string(kWebTls) + R"(<prop name="WEBPROXY_AUTH" value="" type="string"/>)", false, true},
  };
  for (const auto& [more, hasRelay, hasWebProxy] : rows) {
    const auto reflector = ZarReflectorContextRead(recordOf<ZarXmppMucMediaConference>(
        R"(<conf xmlns="http://ktlite.local/ns/ZarXmppMucMedia.xsd" reflector="focus@muc.x" id="c1">
        <prop name="PROXY_ADDR" value="relay.x" type="string"/><prop name="PROXY_PORT" value="443" type="int"/>
        <prop name="WEBPROXY_ADDR" value="web.x" type="string"/><prop name="WEBPROXY_PORT" value="80" type="int"/>)" +
        more + "</conf>"));
    EXPECT_EQ(reflector.relay.has_value(), hasRelay) << more;
    EXPECT_EQ(reflector.webProxy.has_value(), hasWebProxy) << more;
  }
}

TEST(XmppReflector, IsToldAlikeInEveryLocale) {
  const test::CommaLocale locale;
  const auto written =
      ZarXmppConferencePropertiesWrite({{"limits", std::vector<ZarXmppConferenceProperty>{{"share", 1234.5}}}});
  ASSERT_EQ(written.size(), 1u);
  EXPECT_EQ(written[0].name, "limits.share");
  EXPECT_EQ(written[0].value, "1234.5000000000");
}

TEST(XmppSearch, TakesFormsWhereTheDirectoryHasOne) {
  const auto form = recordOf<ZarXmppSearchQuery>(
      R"(<query xmlns="jabber:iq:search"><x xmlns="jabber:x:data" type="form"><field type="hidden" var="FORM_TYPE">
      <value>jabber:iq:search</value></field><field type="list-single" label="Sex" var="x-gender"><option label="Male">
      <value>male</value></option></field></x></query>)");
  EXPECT_THAT(ZarSimpleSearchFieldsRead(form), ElementsAre(ZarSearchFieldDescription{"x-gender", "Sex", {"male"}}));
  const std::string question = xml::write(ZarSimpleSearchWrite({{"x-gender", "male"}}, true));
  EXPECT_THAT(question, testing::HasSubstr(R"(type="submit")"));
  EXPECT_THAT(question, testing::HasSubstr(R"(<field var="x-gender"><value>male</value>)"));

  const auto found = ZarSimpleSearchRead(
      recordOf<ZarXmppSearchQuery>(
          R"(<query xmlns="jabber:iq:search"><x xmlns="jabber:x:data" type="result"><reported><field var="first"
          label="Given Name" type="text-single"/></reported><item><field var="first"><value>Benvolio</value></field>
          <field var="jid"><value>benvolio@x</value></field></item></x></query>)"),
      {0, 10});
  ASSERT_EQ(found.records.size(), 1u);
  EXPECT_EQ(ZarSearchRecordGet(found.records[0], "first"), "Benvolio");
  EXPECT_EQ(found.reported.at(0).desc, "Given Name");
}

}  // namespace
