// A client in a meeting of people who have none.
#include "tests/simulation/extras/extras.h"

#include "tests/src/ktclientimpl/fixture.h"

namespace {

/// Who can be seen, by name.
struct Views {
  void add(const boost::shared_ptr<ovra5::IVideoRenderer>& view) {
    const auto name = view->getDisplayName() + (view->isContent() ? "'s screen" : "");
    change(name, 1);
    view->connectDisposeSignal([this, name] { change(name, -1); });
    const std::lock_guard lock(mutex);
    kept.push_back(view);
  }
  void change(const std::string& name, int by) {
    const std::lock_guard lock(mutex);
    count[name] += by;
  }
  bool waitFor(const std::string& name, int wanted = 1) {
    return test::waitFor([&] {
      const std::lock_guard lock(mutex);
      return count[name] == wanted;
    });
  }
  std::mutex mutex;
  std::map<std::string, int> count;
  std::vector<boost::shared_ptr<ovra5::IVideoRenderer>> kept;
};

struct Chat : IChatEventSink {
  void onChatMessageAdded(const KtChatLog_tag* message) override {
    const std::lock_guard lock(mutex);
    texts += std::string(message->displayName) + ": " + message->message + "\n";
  }
  std::string all() {
    const std::lock_guard lock(mutex);
    return texts;
  }
  std::mutex mutex;
  std::string texts;
};

using ExtrasTest = test::ClientTest;

TEST_F(ExtrasTest, AreHeardAndSeen) {
  simulation::Extras extras(service.meetings(), signalling, "room-1");
  extras.join("chloe", "Chloe");
  extras.setCamera("chloe", true);
  Views views;
  const auto chat = boost::make_shared<Chat>();
  client->setChatEventSink(chat);
  client->getVideoSubscriber()->connectRendererAddedSignal([&](const auto& view) { views.add(view); });
  ASSERT_EQ(client->startLogic(), KT_SUCCESS);
  client->getVideoSubscriber()->setLayoutArea({0, 0, 640, 360});
  join();
  ASSERT_TRUE(application->waitFor("joined"));
  EXPECT_TRUE(views.waitFor("Chloe"));

  extras.join("ben", "Ben");
  extras.write("ben", "Look at this");
  extras.setShare("ben", true);
  EXPECT_TRUE(views.waitFor("Ben's screen"));
  EXPECT_TRUE(test::waitFor([&] { return client->getParticipantList()->size() == 2; }));
  EXPECT_TRUE(test::waitFor([&] { return chat->all() == "Ben: Look at this\n"; }));
  EXPECT_THROW(extras.setCamera("nobody", true), std::out_of_range);

  extras.leave("ben");
  extras.setCamera("chloe", false);
  EXPECT_TRUE(views.waitFor("Ben's screen", 0));
  EXPECT_TRUE(views.waitFor("Chloe", 0));
  EXPECT_TRUE(test::waitFor([&] { return client->getParticipantList()->size() == 1; }));
  client->stopLogic();
}

}  // namespace
