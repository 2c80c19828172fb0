/*
 * Checks how XMPP addresses are written, read and folded, and what the registry of components
 * tells its listener. The tests need no server.
 */
#include "zar/xmpp/address.h"
#include "zar/xmpp/agentaddress.h"
#include "zar/xmpp/componentmanagement.h"

TEST(XmppAgentAddress, IsWrittenAndRead) {
  // Port 0 is left out when writing; reading an address without a port gives 5222.
  EXPECT_EQ(ZarXmppAgentAddressFormat({"ann", "host", 0, "/desk"}), "xmpp:ann@host/desk");
  EXPECT_EQ(ZarXmppAgentAddressFormat({"", "host", 5223, "/a/b"}), "xmpp:host:5223/a/b");
  // Only what precedes the first slash is split at "@" and ":", so both may occur in the path.
  EXPECT_EQ(ZarXmppAgentAddressParse("xmpp:ann@host/a@b:c"), (ZarXmppAgentAddress{"ann", "host", 5222, "/a@b:c"}));
  EXPECT_EQ(ZarXmppAgentAddressParse("xmpp:host:5223"), (ZarXmppAgentAddress{"", "host", 5223, ""}));
  // Another scheme, a colon without a port, and a port above 65535.
  for (const char* text : {"scip:host", "xmpp:host:", "xmpp:host:70000"})
    EXPECT_FALSE(ZarXmppAgentAddressParse(text)) << text;
}

TEST(XmppAddress, IsFoldedAsServersDo) {
  // Case is folded before the slash only, beyond ASCII too, and full-width letters become plain
  // ones. A space makes the local part invalid, and the text stays as typed.
  for (const auto& [typed, known] : {std::pair("ÉCOLE_Acme@MUC.Host/Ann É", "école_acme@muc.host/Ann É"),
                                     {"ＣＡＶＥ＿acme@host", "cave_acme@host"},
                                     {"MUC.host/Focus@Home", "muc.host/Focus@Home"},
                                     {"Two words@host", "Two words@host"},
                                     {"", ""}})
    EXPECT_EQ(ZarXmppAddressNormalize(typed), known);
}

TEST(XmppComponents, OnlyNewsIsReported) {
  const auto registry = ZarXmppComponentManagement2Construct({.name = "me", .features = {"ping"}});
  std::string story;
  ZarXmppComponentManagement2SetListener(
      *registry,
      {[&](const auto& component) {
         // Looks the component up from within the callback, so it must be stored before the news
         // goes out.
         story += ZarXmppComponentManagement2FindComponent(*registry, component->name)->features.at(0) + ' ';
       },
       [&](const auto& component, bool connected) { story += component->name + (connected ? ":up " : ":down "); }});
  // The second "chat" changes nothing and must stay silent.
  for (const char* feature : {"chat", "chat", "video"})
    ZarXmppComponentManagement2AddComponent(*registry, {"rooms", {feature}});
  ZarXmppComponentManagement2ConnectivityChanged(*registry, "unknown", true);
  ZarXmppComponentManagement2ConnectivityChanged(*registry, "rooms", false);
  // From here on nobody listens, so "search" must not appear in the story.
  ZarXmppComponentManagement2SetListener(*registry, {});
  ZarXmppComponentManagement2AddComponent(*registry, {"search", {"names"}});
  EXPECT_EQ(story, "chat video rooms:down ");
  EXPECT_THAT(ZarXmppComponentManagement2GetLocal(*registry).features, testing::ElementsAre("ping"));
}
