// Reports that the simulated conference never makes, handed to the manager directly.
#include "tests/simulation/state.h"
#include "tests/src/darod/fixture.h"

namespace ovra5::core::conference {
namespace {

using testing::ElementsAre;

TEST(ParticipantTest, KeyLiesBetweenTheFirstColonAndTheNextSemicolon) {
  for (const auto& [id, key] : {std::pair("abc:def;ghi", "def"),
                                {"abc", "abc"},
                                {"a:b:c", "b:c"},
                                {"ab;c", "ab"},
                                {"a;b:c", "c"},
                                {"x:", ""},
                                {":y;", "y"},
                                {"", ""}}) {
    EXPECT_EQ(Participant(id, "", "").key, key) << id;
  }
}

class ParticipantManagerTest : public AdapterTest {
 protected:
  ParticipantManagerTest() {
    note("joined", manager.remoteJoined.get_observable());
    note("left", manager.remoteLeft.get_observable());
    note("added", manager.cameras.added.get_observable());
    note("removed", manager.cameras.removed.get_observable());
  }
  ~ParticipantManagerTest() override { run->lifetime.unsubscribe(); }

  static std::shared_ptr<DarodParticipant> person(const std::string& key, bool isLocal = false) {
    return std::make_shared<DarodParticipant>(DarodParticipant{"test:" + key + ";1", key, key, isLocal});
  }
  static std::shared_ptr<DarodRemoteCamera> camera(const std::string& id) {
    return std::make_shared<DarodRemoteCamera>(DarodRemoteCamera{{id, id}});
  }
  std::vector<std::string> heard() {
    scheduler.run_until_idle();
    return events.lines();
  }

  const rxcpp::schedulers::test_scheduler scheduler;
  const rxcpp::observe_on_one_worker coordination{scheduler};
  DarodParticipantManager manager{coordination};
  const std::shared_ptr<DarodRun> run =
      std::make_shared<DarodRun>(ManagerLifecycle::Run(), VirezIzidiziraConstruct(1, "", ""),
                                 coordination.create_worker(), DarodRun::Errors(), nullptr);
};

TEST_F(ParticipantManagerTest, RepeatedAndUnknownReportsChangeNothing) {
  manager.onParticipantJoined(*run, person("ada"));
  const auto first = manager.findRemoteParticipantWithKey("ada");
  manager.onParticipantJoined(*run, person("ada"));
  manager.onParticipantLeft(*run, person("stranger"));
  manager.onParticipantJoined(*run, person("me", true));
  manager.onDynamicParticipantChanged(*run, {person("me", true), person("stranger"), person("ada")});
  manager.onParticipantLeft(*run, person("me", true));
  EXPECT_THAT(heard(), ElementsAre("joined ada"));
  EXPECT_THAT(manager.dynamicParticipants.get_value(), ElementsAre(first));
}

TEST_F(ParticipantManagerTest, TheFirstCameraCountsAndTheNextOnlyAfterIt) {
  manager.onParticipantJoined(*run, person("ada"));
  const auto ada = manager.findRemoteParticipantWithKey("ada");
  for (const char* id : {"front", "side", "back", "front"}) manager.cameras.onAdded(*run, camera(id), ada);
  for (const char* id : {"side", "front", "front"}) manager.cameras.onRemoved(*run, camera(id), ada);
  EXPECT_THAT(heard(), ElementsAre("joined ada", "added front", "removed front", "added back"));
  manager.onParticipantLeft(*run, person("ada"));
  EXPECT_THAT(heard(),
              ElementsAre("joined ada", "added front", "removed front", "added back", "removed back", "left ada"));
}

}  // namespace
}  // namespace ovra5::core::conference
