/*
 * Checks the user media endpoint through its free functions, from signing in and out to session
 * set-ups and codec plug-ins. A stubbed signalling service answers with results that a test has
 * set, and the test then completes the sign-in or sign-out itself through the listener the
 * endpoint registered. Time comes from a manual clock, so delays pass where a test advances it.
 * The fixture builds a new endpoint for each of its tests; the network test builds its own, as it
 * has to supply the interface watcher.
 */
#include <gmock/gmock.h>

#include "tests/kit/manualclock.h"
#include "zar/client/usermediaendpoint_impl.h"

namespace {

using namespace testing;

// The first three methods keep the listener and return the start results a test has set; the
// others do nothing or give empty answers. None calls the listener, so a sign-in stays pending
// until the test completes it.
struct Service final : ZarSignalingService {
  void setListener(std::weak_ptr<ZarSignalingListener> given) override { listener = given; }
  ZarLogInStart logIn() override { return logInStart; }
  ZarLogOutStart logOut() override { return logOutStart; }

  void stop() override {}
  void setInvalidateTokenOnLogout(bool) override {}
  bool isNetworkSecure() const override { return false; }
  void setBackgroundMode(bool) override {}
  bool getAuthTypes() override { return false; }
  void sendRequest(const ZarProperties&) override {}
  bool getRecordingServiceProfiles() override { return false; }
  void setLocationTag(const std::string&) override {}
  bool addContact(const ZarContact&) override { return false; }
  bool removeContact(const std::string&) override { return false; }
  std::optional<ZarContact> getContact(const std::string&) const override { return {}; }
  bool getContactFromServer(const std::string&, ContactCallback) override { return false; }
  std::vector<ZarSearchService> searchServices(ZarSearchType) const override { return {}; }
  std::vector<ZarSearchFieldDescription> searchFields() const override { return {}; }
  bool search(const ZarSimpleSearchRequest&, std::int32_t, std::int32_t) override { return false; }
  bool search(const ZarSearchRequest&, std::int32_t, std::int32_t) override { return false; }
  std::shared_ptr<ZarRoomMembership> createMembership(const ZarRoomProperties&) override { return {}; }
  std::shared_ptr<ZarRoomMembership> findOrCreateMembership(const std::string&) override { return {}; }

  std::weak_ptr<ZarSignalingListener> listener;
  ZarLogInStart logInStart = ZarLogInStart::Started;
  ZarLogOutStart logOutStart = ZarLogOutStart::Started;
};

class Endpoint : public Test {
 protected:
  const std::shared_ptr<ZarUserMediaEndpoint> endpoint =
      ZarUserMediaEndpointConstruct({.environment = {.clock = std::make_shared<test::ManualClock>()},
                                     .resources = {.config = {.utilizationParams = {.cpuHigh = 85}}},
                                     .version = "2.0"});
};

TEST_F(Endpoint, TheLinkFollowsTheSignInBeforeTheOwnerHearsOfIt) {
  struct Owner : ZarSignalingListener {
    void logInCompleted(ZarLogInResult, const ZarProperties&) override { look(); }
    void logOutCompleted(ZarLogOutReason) override { look(); }
    void look() { signedIn.push_back(ZarUserMediaEndpointGetService(*endpoint) != nullptr); }
    ZarUserMediaEndpoint* endpoint;
    std::vector<bool> signedIn;
  };
  const auto owner = std::make_shared<Owner>();
  owner->endpoint = endpoint.get();
  const auto service = std::make_shared<Service>();
  const auto link = [&] { return ZarUserMediaEndpointLink(*endpoint, service, owner); };

  // Neither a missing service nor a failed start leaves anything pending, so the next attempt can
  // begin anew.
  EXPECT_EQ(ZarUserMediaEndpointLink(*endpoint, nullptr, owner), ZarLogInStart::Failed);
  service->logInStart = ZarLogInStart::Failed;
  EXPECT_EQ(link(), ZarLogInStart::Failed);
  service->logInStart = ZarLogInStart::Started;
  EXPECT_EQ(link(), ZarLogInStart::Started);
  EXPECT_EQ(link(), ZarLogInStart::AlreadyStarted);
  // While a sign-in is under way it can be neither repeated nor undone. InvalidPassword ends it,
  // after which linking works again.
  EXPECT_EQ(ZarUserMediaEndpointUnlink(*endpoint), ZarLogOutStart::NotPossible);
  service->listener.lock()->logInCompleted(ZarLogInResult::InvalidPassword, {});

  EXPECT_EQ(link(), ZarLogInStart::Started);
  service->listener.lock()->logInCompleted(ZarLogInResult::Ok, {});
  EXPECT_EQ(ZarUserMediaEndpointUnlink(*endpoint), ZarLogOutStart::Started);
  EXPECT_EQ(link(), ZarLogInStart::AlreadyStarted);
  service->listener.lock()->logOutCompleted(ZarLogOutReason::LoggedOut);
  // One entry for each completion: wrong password, Ok, logged out. Each is taken inside the
  // owner's callback, so it shows that the endpoint had updated its service before it passed the
  // event on.
  EXPECT_THAT(owner->signedIn, ElementsAre(false, true, false));
  // The test's own pointer is the last one left, so the endpoint let go of the service on
  // sign-out.
  EXPECT_EQ(service.use_count(), 1);
}

TEST(EndpointsNetwork, ChangesThatComeTogetherAreToldOnceTheyHaveSettled) {
  struct Listener : ZarNetworkListener {
    void networkChanged() override { ++changes; }
    int changes = 0;
  };
  const auto clock = std::make_shared<test::ManualClock>();
  // Receives the callback that the endpoint hands to its watcher; calling it plays the part of the
  // system reporting a change.
  ZarUserMediaEndpointSetUp::InterfacesChanged change;
  const auto endpoint = ZarUserMediaEndpointConstruct(
      {.environment = {.clock = clock}, .watchInterfaces = [&](auto given) { return change = given, nullptr; }});
  const auto listener = std::make_shared<Listener>();
  ZarUserMediaEndpointAddNetworkListener(*endpoint, listener);
  // Changes come at 0, 100 and 200 ms, and the loop ends at 300 ms with nothing told yet. At 400
  // ms exactly one call has come. Counted from the last change, the wait is thus over 100 ms and
  // at most 200 ms.
  for (int i = 0; i < 3; ++i, clock->advance(std::chrono::milliseconds(100))) change({});
  EXPECT_EQ(listener->changes, 0);
  clock->advance(std::chrono::milliseconds(100));
  EXPECT_EQ(listener->changes, 1);
}

TEST_F(Endpoint, LoopbackCountsOnlyForAServerOnThisComputer) {
  using enum ZarNetworkInterfaceType;
  // The wired interface has an address in the 127 range too, so it must be the type, not the
  // address, that marks loopback.
  const ZarNetworkInterface loopback{"lo", Loopback, "127.0.0.1", false, true},
      wire{"eth0", Wired, "127.0.0.2", false, true}, down{"wlan0", WiFi, "127.0.0.3"};
  // "127.example" begins like a loopback address but is a host name, so a test of the prefix alone
  // would let "lo" through.
  for (const char* elsewhere : {"portal.example", "127.example"})
    EXPECT_THAT(ZarUserMediaEndpointFilterInterfaces({loopback, wire, down}, elsewhere), ElementsAre(wire))
        << elsewhere;
  EXPECT_THAT(ZarUserMediaEndpointFilterInterfaces({loopback, wire, down}, "127.0.0.1"), ElementsAre(loopback, wire));
}

TEST_F(Endpoint, TakesOnlyDescriptionsThatCanWork) {
  auto connection = ZarLocalConnectionConstruct(2, ZarMediaType::Audio, {}, {}, false);
  EXPECT_FALSE(ZarUserMediaEndpointAddLocalDescription(*endpoint, connection))
      << "no address, and no transport for one";
  connection.addresses = {{}};
  EXPECT_TRUE(ZarUserMediaEndpointAddLocalDescription(*endpoint, connection));
  // The same description was taken a moment ago, so the refusal is due to the profile alone, and
  // the list keeps its one entry.
  connection.description.profile = ZarRtpProfile::Avp;
  EXPECT_FALSE(ZarUserMediaEndpointAddLocalDescription(*endpoint, connection));
  EXPECT_THAT(ZarUserMediaEndpointGetLocalDescriptions(*endpoint), SizeIs(1));
  ZarUserMediaEndpointClearLocalDescriptions(*endpoint);
  EXPECT_THAT(ZarUserMediaEndpointGetLocalDescriptions(*endpoint), IsEmpty());
}

TEST_F(Endpoint, EverySessionGetsANewIdAndANameThatFits) {
  const auto first = ZarUserMediaEndpointGetSessionSetUp(*endpoint);
  // Twenty characters of six bits each make 120 bits, or 15 bytes, which base 64 writes without
  // padding.
  EXPECT_THAT(first.participantId, MatchesRegex("[A-Za-z0-9+/]{20}"));
  EXPECT_EQ(first.displayName, first.participantId);
  EXPECT_EQ(first.resources.config.utilizationParams.cpuHigh, 85u);
  EXPECT_EQ(ZarUserMediaEndpointGetMediaParameters(*endpoint).utilizationParams.cpuHigh, 85u);
  EXPECT_THAT(ZarUserMediaEndpointGetTechnologies(*endpoint), ElementsAre(ZarNameValuePair{"ViverOvevidevid", "2.0"}));

  // In UTF-8 the "ü" takes two bytes, so the name has 254 + 2 = 256. It has to go as a whole: a
  // cut at 255 would leave half a character.
  ZarUserMediaEndpointSetDisplayName(*endpoint, std::string(254, 'a') + "ü");
  const auto second = ZarUserMediaEndpointGetSessionSetUp(*endpoint);
  EXPECT_NE(second.participantId, first.participantId);
  EXPECT_EQ(second.displayName, std::string(254, 'a'));

  ZarUserMediaEndpointSetUsesIce(*endpoint, false);
  // A set-up is a snapshot: the one taken before the switch keeps its value, and the next one
  // shows the change.
  EXPECT_TRUE(second.environment.usesIce && !ZarUserMediaEndpointGetSessionSetUp(*endpoint).environment.usesIce);
}

TEST_F(Endpoint, APlugInIsFoundInAnyCase) {
  auto& table = ZarUserMediaEndpointGetCodecPlugIns(*endpoint);
  // The factory makes nothing, because the test asks only whether the table holds one.
  table.setEncoder("VP8", [](auto&, bool, auto) { return nullptr; });
  EXPECT_TRUE(table.find("vP8").encoder);
  EXPECT_FALSE(table.find("VP8").decoder);
}

}  // namespace
