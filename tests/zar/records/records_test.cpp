/*
 * Checks contacts and room properties. The contact test merges the presences of two records and
 * looks at their ranking. The room tests cover partial updates, and clearances and permissions
 * that are stored only where they differ from a default or were set for a user. Lookups by user
 * and by value have to agree on what counts as unset.
 */
#include <gmock/gmock.h>

#include "zar/records/contact.h"
#include "zar/records/roomproperties.h"

namespace {

using testing::ElementsAre;

TEST(Contact, ItsPresenceIsTheMostAvailableAndAmongEqualsTheLatest) {
  using enum ZarPresenceState;
  // A contact can't be made without a name, so the result is optional and the next line unwraps
  // it.
  EXPECT_FALSE(ZarContactConstruct(""));
  ZarContact contact = ZarContactConstruct("User_1").value(), other;
  EXPECT_EQ(ZarContactGetPresenceTime(contact), kZarNoPresenceTime);
  ZarContactAddPresence(contact, "replaced", {InterestedInChat}, 1);
  ZarContactAddPresence(contact, "early", {Available}, 1);
  ZarContactAddPresence(contact, "late", {Available}, 2);
  ZarContactAddPresence(contact, "as late", {Available}, 2);
  // The same resource as in `contact`, with a less available state. After the merge this one
  // counts; the old state would have outranked the others.
  ZarContactAddPresence(other, "replaced", {Away}, 9);
  ZarContactMergePresences(contact, other);
  std::vector<std::string> order;
  for (const auto& entry : other.presences) order.push_back(entry.resource);
  // Availability comes before time, so Away at 9 is behind Available at 1. The two entries of time
  // 2 keep the order in which they were added.
  EXPECT_THAT(order, ElementsAre("late", "as late", "early", "replaced"));
  EXPECT_EQ(*ZarContactGetPresenceResource(contact), "late");
}

TEST(RoomProperties, AnUpdateTakesWhatIsGivenButForSixMembers) {
  ZarRoomProperties room{.name = "old", .description = "kept", .membersOnly = true, .invitation = {{"a", "b", "c"}}};
  // An empty name and a false flag count as given and overwrite the old values, while the
  // description is left out and stays. The invitation is replaced as a whole, not merged.
  ZarRoomPropertiesUpdate(room, {.name = "",
                                 .membersOnly = false,
                                 .directCall = true,
                                 .lectureMode = true,
                                 .presenter = "p",
                                 .creationTime = 1,
                                 .version = "v",
                                 .roomUrl = "u",
                                 .invitation = {{"d"}}});
  EXPECT_EQ(room, (ZarRoomProperties{.name = "", .description = "kept", .membersOnly = false, .invitation = {{"d"}}}));
}

TEST(RoomProperties, WhatIsNotListedHasTheDefault) {
  ZarRoomProperties room;
  // NonMember is the default, so setting it on a room without a list doesn't create one.
  ZarRoomPropertiesSetClearance(room, "a", ZarRoomClearance::NonMember);
  EXPECT_FALSE(room.clearances);
  ZarRoomPropertiesSetClearanceEntries(
      room, {{"a", ZarRoomClearance::Owner}, {"b", ZarRoomClearance::Owner}, {"a", ZarRoomClearance::NonMember}});
  // "a" is listed twice, and its later entry holds, so it is no longer an owner.
  EXPECT_THAT(ZarRoomPropertiesGetUsersByClearance(room, ZarRoomClearance::Owner), ElementsAre("b"));
  EXPECT_EQ(ZarRoomPropertiesGetClearance(room, "a"), ZarRoomClearance::NonMember);

  ZarRoomProfiles profiles;
  profiles.defaults.fill(ZarRoomPermission::Disabled);
  ZarRoomProfilesSetValue(profiles, "a", kZarRoomInteractiveVideo, ZarRoomPermission::Enabled);
  EXPECT_EQ(ZarRoomProfilesGetEffective(profiles, "a", kZarRoomInteractiveVideo), ZarRoomPermission::Enabled);
  // Only video was set for "a"; audio falls back to the default for the room.
  EXPECT_EQ(ZarRoomProfilesGetEffective(profiles, "a", kZarRoomInteractiveAudio), ZarRoomPermission::Disabled);

  ZarRoomProfilesSetChat(profiles, "b", ZarRoomPermission::Disabled);
  const auto byVideo = [&](ZarRoomPermission value) {
    return ZarRoomProfilesGetUsersByValue(profiles, kZarRoomInteractiveVideo, value);
  };
  EXPECT_THAT(byVideo(ZarRoomPermission::Enabled), ElementsAre("a"));
  // The search goes by what is stored for a user, not by what is in effect. "b" has an entry only
  // because of chat, so its video counts as not set, although the default would disable it.
  EXPECT_THAT(byVideo(ZarRoomPermission::NotSet), ElementsAre("b"));
  EXPECT_THAT(ZarRoomProfilesGetUsersByChat(profiles, ZarRoomPermission::NotSet), ElementsAre("a"));
  EXPECT_THAT(ZarRoomProfilesGetUsersByChat(profiles, ZarRoomPermission::Disabled), ElementsAre("b"));

  EXPECT_EQ(ZarRoomTypeFromString("topic"), ZarRoomType::Topic);
  EXPECT_STREQ(ZarRoomTypeToString(ZarRoomType::Topic), "TOPIC");
  // The whole word has to match, though its case doesn't matter, as "topic" shows.
  EXPECT_FALSE(ZarRoomTypeFromString("TOPICS"));
}

}  // namespace
