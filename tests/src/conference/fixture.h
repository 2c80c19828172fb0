// A ConferenceClient on a scripted connection and a stepped clock.
#pragma once

#include <string>
#include <vector>

#include <boost/make_shared.hpp>

#include "src/conference/conferenceclient.h"
#include "tests/kit/manualclock.h"
#include "tests/src/conference/recordingsink.h"
#include "tests/src/conference/scriptedsocket.h"

namespace test {

/// The answer to a join, for participant "me": Alice (staff) and Bob (user) are there too.
inline std::string established(const std::string& more = "", const std::string& ownRole = "User") {
  // The text of `more` lands directly behind the "chatData" member, still inside "data", so it
  // must be empty or begin with a comma, as in `, "x": 1`. `ownRole` goes in bare, because the
  // literals around it supply the quotes.
  return R"({"event": "Established", "data": {
    "conferenceStatus": {"conferenceName": "Weekly", "roomName": "Room", "conferenceURL": "u", "conferencePinCode": "1234",
                         "documentSender": "d"},
    "participantList": {"participants": [
      {"participant_id": "alice", "display_name": "Alice", "userRole": "Staff"},
      {"participant_id": "me", "display_name": "Me", "userRole": ")" +
         ownRole + R"("},
      {"participant_id": "bob", "display_name": "Bob"}]},
    "chatData": {"data": [{"from": "bob", "data": {"message": "hi", "displayname": "Bob", "timestamp": "7"}}]})" +
         more + "}}";
}

// The order of the members matters: `client` is initialised from `clock` and gets a callback that
// uses `core` and `clientsLogIn`. Declared last, it is built after them and destroyed before them.
struct Fixture {
  std::shared_ptr<ScriptedCore> core = std::make_shared<ScriptedCore>();
  std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  boost::shared_ptr<RecordingSink> sink = boost::make_shared<RecordingSink>();
  std::vector<bool> clientsLogIn;  ///< whether at a proxy, for each WebsocketClient that was made
  ovra5::ConferenceClient client{[this](bool logsInAtProxy) {
                                   clientsLogIn.push_back(logsInAtProxy);
                                   return std::make_shared<network::WebsocketClient>(core);
                                 },
                                 clock};

  Fixture() {
    client.setEventSink(sink);
    client.setChatEventSink(sink);
  }

  // Asks the core again on each call, so a test should call it anew after a reconnect instead of
  // keeping the reference.
  ScriptedConnection& peer() { return core->last(); }
  int connect() { return client.connect("ws://host", "secret-token", "c1", "me", "Me"); }
  // Goes from connecting through opening to the first state, then empties the sink, so that a test
  // sees just what happens after the join.
  void join(const std::string& state = established()) {
    connect();
    peer().open();
    peer().receive(state);
    sink->take();
  }
};

}  // namespace test
