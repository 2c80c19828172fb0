// The records that are built from the service's JSON.
#include <gtest/gtest.h>
#include <picojson.h>

#include <boost/make_shared.hpp>

#include "src/conference/chatlog.h"
#include "src/conference/conferencestatus.h"
#include "src/conference/desktopsharer.h"
#include "src/conference/participantlist.h"
#include "src/conference/remotedesktopinfostore.h"
#include "tests/src/conference/fixture.h"

using ovra5::ConferenceStatusStorage;
using ovra5::ParticipantListStorage;

namespace {

picojson::value json(const std::string& text) {
  picojson::value value;
  // The parser returns its error as text, empty on success. A fatal assertion isn't possible in a
  // function that returns a value, so a broken text marks the test as failed and goes on.
  EXPECT_EQ(picojson::parse(value, text), "") << text;
  return value;
}

// Turns the outcome of a call into a text to compare: the message of a standard exception, or
// "none" if nothing was thrown. Anything else that is thrown passes through.
std::string errorOf(const std::function<void()>& call) {
  try {
    call();
  } catch (const std::exception& e) {
    return e.what();
  }
  return "none";
}

// A status with its basic members in place. `more` is added behind the last of them, so it begins
// with a comma or is empty.
picojson::value status(const std::string& more) {
  return json(
      R"({"conferenceName": "N", "roomName": "", "conferenceURL": "", "conferencePinCode": "", "documentSender": "D")" +
      more + "}");
}

// What picojson's exception says when a value is read as a string but is missing or of another
// type. The tests compare the whole text.
constexpr char kNoString[] = "\"type mismatch! call is<type>() before get<type>()\" && is<std::string>()";

TEST(ConferenceStatus, ReadsWhatTheServiceWrites) {
  using S = ConferenceStatusStorage;
  // Every reader returns a 64-bit integer, so that times, modes and flags fit in one table, with
  // true as 1. The bandwidth row packs three values in one number: limited 1, quality 0 for the
  // unknown "x" and 3.9 cut to 3 make 100 + 0 + 3 = 103.
  const struct {
    const char* member;
    std::function<std::int64_t(const S&)> read;
    std::int64_t expected;
  } cases[] = {
      {R"(, "pastTime": "12")", [](const S& s) { return s.pastTime; }, 12},
      {R"(, "pastTime": "12a")", [](const S& s) { return s.pastTime; }, 0},
      {R"(, "conferenceStartTime": "-5")", [](const S& s) { return s.conferenceStartTime; }, 0},
      {R"(, "remainTime": "-30")", [](const S& s) { return s.remainTime; }, -30},
      {R"(, "remainTime": "1-2")", [](const S& s) { return s.remainTime; }, 1},
      {R"(, "remainTime": "none")", [](const S& s) { return s.remainTime; }, 0},
      {R"(, "isRecoading": "true")", [](const S& s) { return s.isRecording; }, 1},
      {R"(, "isRecoading": true)", [](const S& s) { return s.isRecording; }, 0},
      {R"(, "enqueteSaveMode": 2.7)", [](const S& s) { return s.enqueteSaveMode; }, 2},
      {R"(, "enqueteSaveMode": 7)", [](const S& s) { return s.enqueteSaveMode; }, 3},
      {"", [](const S& s) { return s.enqueteSaveMode; }, 3},
      {R"(, "autoRecord": "force")", [](const S& s) { return s.autoRecord; }, 2},
      {R"(, "autoRecord": "Auto")", [](const S& s) { return s.autoRecord; }, 0},
      {R"(, "recordStartStatus": {"operate": "auto"})", [](const S& s) { return s.recordStartOperate; }, 2},
      {R"(, "bandwidth": {"isLimited": true, "videoQuality": "x", "upStreamBandwidth": 3.9})",
       [](const S& s) { return s.bandwidthLimited * 100 + s.videoQuality * 10 + s.upStreamBandwidth; }, 103},
      {R"(, "isReserved": "true")", [](const S& s) { return s.isOverTime(); }, 1},
      {R"(, "conferenceEndTime": "9", "remainTime": "1")", [](const S& s) { return s.isOverTime(); }, 0},
      {"", [](const S& s) { return s.isOverTime(); }, 0},
  };
  // The rows also pin down differences between members: trailing letters make `pastTime` 0, while
  // `remainTime` keeps the leading number of "1-2" and may be negative. Flags such as
  // `isRecoading` count as set for the text "true", not for the JSON value true.
  for (const auto& c : cases) EXPECT_EQ(c.read(S(status(c.member))), c.expected) << c.member;

  // A number where the telephone URL belongs is tolerated, unlike the wrong types below.
  EXPECT_STREQ(S(status(R"(, "legacyAddress": {"sipAddress": "a"}, "teleConferenceURL": 5)")).sipAddress, "a");
  EXPECT_EQ(errorOf([] { S(json("{}")); }), kNoString);
  // Leaving the mode out gives 3, as the table shows, but a mode of the wrong type throws.
  EXPECT_EQ(errorOf([] { S(status(R"(, "enqueteSaveMode": "2")")); }),
            "\"type mismatch! call is<type>() before get<type>()\" && is<double>()");
  EXPECT_EQ(errorOf([] { S(status(R"(, "bandwidth": 5)")); }), "is<object>()");
}

TEST(ConferenceStatus, TellsWhatAnUpdateChanged) {
  const ConferenceStatusStorage first(
      status(R"(, "remainTime": "5", "isRecoading": "true", "recordStartStatus": {"display_name": "A"})"));
  // Without a predecessor these members count as changed, even the lock and the maintenance time,
  // which the JSON doesn't mention.
  EXPECT_TRUE(first.conferenceNameChanged && first.isLockedChanged && first.maintenanceEndTimeChanged);

  // An update names just some members, and the rest comes from the predecessor: recording stays on
  // and counts as unchanged. The empty `documentSender` doesn't replace "D".
  const ConferenceStatusStorage second(first, json(R"({"remainTime": "4", "documentSender": "", "isLocked": "true"})"));
  EXPECT_EQ(second.remainTime, 4);
  EXPECT_EQ(second.previousRemainTime, 5);
  EXPECT_TRUE(second.remainTimeChanged && second.isLockedChanged && second.isRecording);
  EXPECT_FALSE(second.conferenceNameChanged || second.documentSenderChanged || second.isRecordingChanged ||
               second.conferenceEndTimeChanged);
  EXPECT_STREQ(second.documentSender, "D");
  // The previous name is filled in even though this update left the name alone.
  EXPECT_STREQ(second.previousConferenceName, "N");
  EXPECT_STREQ(second.recordStartDisplayName, "") << "only the update that brings it reports it";

  const ConferenceStatusStorage third(
      second, json(R"({"conferenceName": "M", "remainTime": "4", "maintenanceEndTime": "-1"})"));
  EXPECT_STREQ(third.conferenceName, "M");
  EXPECT_STREQ(third.previousConferenceName, "N");
  EXPECT_TRUE(third.conferenceNameChanged);
  // The same remaining time again is no change, and neither is a maintenance end of "-1".
  EXPECT_FALSE(third.remainTimeChanged || third.maintenanceEndTimeChanged);
  EXPECT_STREQ(second.conferenceName, "N") << "records don't change";
  EXPECT_EQ(errorOf([&] { ConferenceStatusStorage(first, json("5")); }), "is<object>()");
}

// The ids are joined without a separator, which stays readable because the tests use ids of one
// letter.
std::string idsOf(const ParticipantListStorage& list) {
  std::string ids;
  for (const auto& participant : list.others()) ids += participant->participantId;
  return ids;
}

TEST(Participants, FollowTheServicesList) {
  // Holds the awkward cases together: a supervisor, a customer as the own participant, an unknown
  // role "admin", a permission of nine hexadecimal digits and the id b twice.
  const auto list = json(R"({"participants": [
      {"participant_id": "a", "userRole": "SuperVisor"}, {"participant_id": "m", "userRole": "Customer"},
      {"participant_id": "b", "display_name": "first"}, {"participant_id": "c", "userRole": "admin", "permission": {"feature": "123456789", "sharing": "0x1F"}},
      {"participant_id": "b", "display_name": "last"}]})");
  const auto statuses = json(R"({"status": {"c": {"cameraMuted": "muted", "microphoneMuted": "true"}, "x/y": {}}})");
  ParticipantListStorage people(list, &statuses, "m");
  EXPECT_EQ(idsOf(people), "bc") << "customers see no supervisors, and nobody twice";
  // The second entry for b supplies the data, but b keeps its place before c.
  EXPECT_STREQ(people.find("b")->displayName, "last");
  EXPECT_EQ(people.find("c")->status->cameraMuted, 2);
  EXPECT_EQ(people.find("c")->status->microphoneMuted, 1);
  // The digits are read as hexadecimal and the lowest 32 bits remain, so the leading 1 of
  // 123456789 is dropped.
  EXPECT_EQ(people.find("c")->permissions->feature, 0x23456789u);
  EXPECT_EQ(people.find("c")->userRole, KT_ROLE_USER);
  EXPECT_EQ(people.countRole(KT_ROLE_CUSTOMER), 1) << "the own participant counts";
  // The own participant can't be removed, and a second removal of b reports that nothing was
  // there.
  EXPECT_FALSE(people.remove("m"));
  EXPECT_TRUE(people.remove("b"));
  EXPECT_FALSE(people.remove("b"));
  EXPECT_EQ(idsOf(people), "c");
  EXPECT_EQ(people.countRole(KT_ROLE_USER), 1);

  const ParticipantListStorage strangers(list, nullptr, "nobody");
  // The own id isn't in this list, so there is no customer's view to apply: the supervisor a
  // appears, and m is one of the others.
  EXPECT_EQ(idsOf(strangers), "ambc");
  EXPECT_FALSE(strangers.self());
  const auto bad = json(R"({"participants": [{"participant_id": "a", "permission": {"roomSetting": 3}}]})");
  EXPECT_EQ(errorOf([&] { ParticipantListStorage(bad, nullptr, "m"); }), kNoString);
}

TEST(RemoteDesktops, AreObservedAsAWhole) {
  ovra5::RemoteDesktopInfoStore store;
  const auto put = [&](const char* sharer, const char* uri) {
    store.put(boost::make_shared<RemoteDesktopInfo>(RemoteDesktopInfo{sharer, uri}));
  };
  put("a", "1");
  put("b", "2");
  std::string seen;
  // A subscriber gets the present state at once, then the whole map after each change.
  store.rxDesktops().subscribe([&](const ovra5::RemoteDesktopInfoStore::Map& desktops) {
    for (const auto& [uri, desktop] : desktops) seen += desktop->sharingParticipantID;
    seen += ' ';
  });
  put("c", "1");
  EXPECT_FALSE(store.remove("3"));
  EXPECT_EQ(store.remove("2")->sharingParticipantID, "b");
  // The first "ab" is the state on subscribing. Putting c under URI 1 replaces a and gives "cb",
  // and removing URI 2 leaves "c". The failed removal of 3 adds nothing.
  EXPECT_EQ(seen, "ab cb c ");
}

TEST(RemoteDesktops, AreBounded) {
  ovra5::RemoteDesktopInfoStore store;
  const auto put = [&](const std::string& uri) {
    return store.put(boost::make_shared<RemoteDesktopInfo>(RemoteDesktopInfo{"a", uri}));
  };
  EXPECT_FALSE(put(std::string(5000, 'x')));
  // Fills the store with the URIs 0 to 1023. The next new one is refused, replacing an existing
  // one still works, and removing 7 makes room for one more.
  for (int i = 0; i < 1024; ++i) EXPECT_TRUE(put(std::to_string(i)));
  EXPECT_FALSE(put("1024"));
  EXPECT_TRUE(put("0")) << "it is there already";
  store.remove("7");
  EXPECT_TRUE(put("1024"));
}

TEST(ChatLog, ForgetsTheOldestMessagesOfALargeChat) {
  ovra5::ChatLogStorage log;
  const auto sizesAfter = [&](std::size_t megabytes) {
    auto message = json(R"({"from": "a", "data": {"message": "", "displayname": "", "timestamp": ""}})");
    // Puts the large text straight into the parsed value, which saves building and parsing
    // megabytes of JSON.
    message.get("data").get("message") = picojson::value(std::string(megabytes << 20, 'x'));
    log.addMessage(boost::make_shared<const ovra5::ChatLogCluster>(message, "me"));
    std::vector<std::size_t> sizes;
    for (const auto& kept : log.messages()) sizes.push_back(kept->ownMessage.size() >> 20);
    return sizes;
  };
  using Sizes = std::vector<std::size_t>;
  EXPECT_EQ(sizesAfter(30), (Sizes{30}));
  EXPECT_EQ(sizesAfter(20), (Sizes{30, 20}));
  // 30 + 20 = 50 megabytes were kept, but 15 more make 65, so the oldest message goes and 35
  // remain.
  EXPECT_EQ(sizesAfter(15), (Sizes{20, 15}));
  EXPECT_EQ(sizesAfter(1), (Sizes{20, 15, 1}));
  // The newest message stays even when it is too large on its own. It goes as soon as another one
  // follows.
  EXPECT_EQ(sizesAfter(65), (Sizes{65}));
  EXPECT_EQ(sizesAfter(2), (Sizes{2}));
}

TEST(DesktopSharer, MovesThePointersOfTheOthers) {
  const auto desktop = boost::make_shared<ovra5::LocalDesktopInfo>();
  desktop->x = 100;
  desktop->y = 50;
  desktop->width = 1920;
  desktop->height = 1080;
  EXPECT_FALSE(ovra5::DesktopSharer("uri", desktop).addRemotePointer("a")) << "shared with pointing off";
  desktop->pointable = true;
  ovra5::DesktopSharer sharer("uri", desktop);
  std::string heard;
  auto pointer = sharer.addRemotePointer("a");
  ASSERT_TRUE(pointer);
  EXPECT_FALSE(sharer.addRemotePointer("a"));
  pointer->setVisibleHandler([&](bool isVisible) { heard += isVisible ? "shown " : "hidden "; });
  pointer->setPositionHandler(
      [&](KtPoint_tag at) { heard += std::to_string(at.x) + ',' + std::to_string(at.y) + ' '; });
  pointer->setDisposeHandler([&] {
    heard += "gone";
    sharer.removeRemotePointer("b");  // handlers may come back
    // Not even a `std::exception`, to show that whatever a handler throws doesn't get out of
    // `stopDesktopShare`.
    throw "anything";
  });
  // The position is scaled from the sender's size to the desktop's and moved by its origin: at
  // full size, 960,540 becomes 100 + 960, 50 + 540 = 1060,590. The half-size view below doubles it
  // first, which gives 2020,1130.
  sharer.moveRemotePointer("a", {1920, 1080}, {960, 540});
  sharer.moveRemotePointer("a", {960, 540}, {960, 540});
  // A width of 0 can't be scaled and is ignored, as is the next move, for a participant without a
  // pointer.
  sharer.moveRemotePointer("a", {0, 540}, {960, 540});
  sharer.moveRemotePointer("b", {960, 540}, {1, 1});
  // Gives up the test's own reference. The sharer still holds the pointer, so "gone" isn't heard
  // until sharing stops.
  pointer.reset();
  EXPECT_EQ(heard, "shown 1060,590 2020,1130 ");
  // Stopping has to dispose of the pointers even with a client that was never connected.
  test::Fixture offline;
  sharer.stopDesktopShare(offline.client);
  EXPECT_EQ(heard, "shown 1060,590 2020,1130 gone");
}

}  // namespace
