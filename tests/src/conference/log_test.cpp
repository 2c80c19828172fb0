// The words by which support finds its way through a customer's log.
#include <algorithm>
#include <functional>

#include <gtest/gtest.h>

#include "tests/kit/logcapture.h"
#include "tests/src/conference/fixture.h"

using test::Fixture;

namespace {

/// What was written since the last call, without time, place and level.
struct Reader {
  test::LogCapture log{ovra5::core::conference::logLevel::Info};
  // Index of the first line not yet handed out. It survives between calls, which is how `take`
  // returns each line once although the capture keeps them all.
  std::size_t read = 0;

  std::vector<std::string> take() {
    std::vector<std::string> texts;
    const auto lines = log.lines();
    for (; read < lines.size(); ++read) {
      // The text lies between the first double tab and the last " [" of the line. Searching from
      // the end keeps texts whole that contain " [" themselves.
      const auto begin = lines[read].find("\t\t") + 2;
      texts.push_back(lines[read].substr(begin, lines[read].rfind(" [") - begin));
    }
    return texts;
  }
};

// The cases share one fixture and build on each other. Those before the join show what is logged
// without a connection, those after it need the session, so a case can't be moved across the join
// freely.
TEST(Log, TellsOfRequestsAndEvents) {
  const struct {
    std::function<void(Fixture&)> act;
    std::vector<std::string> lines;
  } cases[] = {
      {[](Fixture& f) { f.client.pauseEnquete({}, ""); }, {"[Websocket pauseEnquete] ---->"}},
      {[](Fixture& f) { f.client.pauseEnquete({}, "q"); },
       {"[Websocket pauseEnquete] ---->", "No Connect To Conference Server.", "[Websocket pauseEnquete] <----"}},
      {[](Fixture& f) { f.client.lockConference(true); },
       {"[Websocket LockConference] ---->", "Message Send Status NG.", "[Websocket LockConference] <----"}},
      {[](Fixture& f) { f.client.updateConferenceName("N"); },
       {"[Websocket UpdateConferenceName] ---->", "Message Send Status NG.", "[Websocket updateConferenceName] <----"}},
      {[](Fixture& f) { f.join(); }, {}},
      {[](Fixture& f) { f.client.hideOverlayCursorRequest({}); },
       {"[Websocket hideOverlayCursorRequest] ---->",
        R"(Message Data : {"conference":"c1","data":{"sequence":0,"squence":0},"dest":"system","event":"HideOverlayCursor","from":"me"})",
        "[Websocket hideOverlayCursorRequest] <----"}},
      {[](Fixture& f) { f.peer().receive("no JSON"); }, {"[Websocket onMessage] ---->", "[Websocket onMessage] <----"}},
      {[](Fixture& f) {
         // Stays set for the rest of the table. The cases behind this one just receive messages,
         // so they don't depend on sending.
         f.peer().breaksOnSend = true;
         f.client.updateConferenceName("N");
       },
       {"[Websocket UpdateConferenceName] ---->", "updateConferenceName Message Send Error.",
        "Error Category : generic", "Error Code : 32", "Error Reason : Broken pipe",
        "[Websocket UpdateConferenceName] <----"}},
      {[](Fixture& f) { f.peer().receive(R"({"event": "DialoutFailed", "data": {"phoneNumber": "1"}})"); },
       {"[Websocket onMessage] ---->", R"(Recieve Message : {"event": "DialoutFailed", "data": {"phoneNumber": "1"}})",
        "[Websocket JsonParseEvent]", "Event : DialoutFailed", "[Websocket rcvDialoutFailed] ---->",
        "onDialoutFailed Called.", "[Websocket rcvDialoutFailed] <----", "[Websocket onMessage] <----"}},
      {[](Fixture& f) { f.peer().receive(R"({"event": "PauseEnquete", "data": {}})"); },
       {"[Websocket onMessage] ---->", R"(Recieve Message : {"event": "PauseEnquete", "data": {}})",
        "[Websocket JsonParseEvent]", "Event : PauseEnquete", "[Websocket rcvPauseEnquete] ---->",
        "Event Paramater Nothing",
        "PauseEnquete dropped : \"type mismatch! call is<type>() before get<type>()\" && is<std::string>()",
        "[Websocket rcvPauseEnquete] <----", "[Websocket onMessage] <----"}},
  };
  Reader log;
  Fixture f;
  for (const auto& c : cases) {
    c.act(f);
    // Taken even when the case expects nothing in particular, or the lines of the join would be
    // counted to the next case.
    const auto lines = log.take();
    // An empty list means "not compared", not "logs nothing". The join uses this.
    if (!c.lines.empty()) {
      EXPECT_EQ(lines, c.lines);
    }
  }
}

// Three texts of a million characters each arrive in one message. All lines logged for it together
// must stay between 8,000 and 10,000 characters: enough to recognise the message, too little to
// flood the log.
TEST(Log, ShowsOnlyTheBeginningOfLongTexts) {
  Reader log;
  Fixture f;
  f.join();
  log.take();
  const std::string large(1'000'000, 'x');
  f.peer().receive(R"({"token": ")" + large + R"(", "event": ")" + large + R"(", "data": ")" + large + "\"}");
  std::size_t size = 0;
  for (const auto& line : log.take()) size += line.size();
  EXPECT_GT(size, 8'000u);
  EXPECT_LT(size, 10'000u);
}

// The connection ends while new ones are refused, so the first try fails. Five seconds later the
// timer tries again with success, and the client is closed before the new connection opens.
TEST(Log, TellsOfTheWayBack) {
  Reader log;
  Fixture f;
  f.join();
  f.core->refuses = true;
  f.peer().end();
  f.core->refuses = false;
  f.clock->advance(std::chrono::seconds(5));
  f.client.close();
  f.peer().open();

  const auto lines = log.take();
  auto at = lines.begin();
  for (const char* line :
       {"onReconnectRunning Callback Access.", "get_connection Failed.",
        "Recoonect Request Filaed to Conference Server(first Try).", "[Websocket Reconnect Try Timer Timeout] ---->",
        "Recoonect Request Success to Conference Server.", "Reconnect Timer Stop.", "Close Call OK"}) {
    // The search goes on from the previous hit, so the lines must come in this order, while others
    // may stand between them. The position isn't moved past a hit, which is fine as long as the
    // expected lines differ. The assertion stops at the first missing line and names it.
    at = std::find(at, lines.end(), line);
    ASSERT_NE(at, lines.end()) << line;
  }
}

}  // namespace
