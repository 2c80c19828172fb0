#include "zar/deriduzuviz/contact/contact.h"

#include <gtest/gtest.h>

TEST(Contact, TakesEachFieldFromItsOwn) {
  ZarContact contact{"id", "name", "handle", "nick", {{"mail", {"WORK", "HOME"}}}, {{"phone", {"CELL"}}}, {"group"}};
  contact.photo = "photo";
  contact.title = "title";
  contact.department = "department";
  contact.incomingSubscription = contact.outgoingSubscription = ZarSubscriptionState::Subscribed;
  contact.incomingSubscriptionKnown = true;
  ZarContactAddPresence(contact, "desk", {ZarPresenceState::Available, "here"});

  EXPECT_EQ(DarodContactConstructFromZarContact(contact), (DarodContact{"id",
                                                                        "name",
                                                                        "handle",
                                                                        "nick",
                                                                        {{"mail", {"WORK", "HOME"}}},
                                                                        {{"phone", {"CELL"}}},
                                                                        {"group"},
                                                                        DAROD_CONTACTPRESENCESTATE_Available,
                                                                        "here",
                                                                        DAROD_CONTACTSUBSCRIPTIONSTATE_Subscribed,
                                                                        DAROD_CONTACTSUBSCRIPTIONSTATE_Unavailable,
                                                                        "photo",
                                                                        "title",
                                                                        "department"}));
  EXPECT_EQ(DarodContactConstructFromZarContact({}), std::nullopt);
}
