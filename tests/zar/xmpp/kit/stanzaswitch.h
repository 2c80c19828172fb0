// A server without a network: clients and components of one process, whose stanzas travel between them as text, in
// order, on one thread.
//
//   StanzaSwitch server;
//   auto ann = server.connect("ann@localhost/1"), rooms = server.connect("rooms.localhost");
//   ann->open(listener);
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "zar/xmpp/stream/stream.h"

namespace test {

class StanzaSwitch {
 public:
  StanzaSwitch();
  /// Ends every stream first, without a word to its listener.
  ~StanzaSwitch();

  /// A stanza goes to whoever has connected with its address, or else with its domain. One without an address is for
  /// the server itself, which is whoever has connected as "". A request that nobody takes is refused with
  /// "service-unavailable".
  std::shared_ptr<ZarXmppStream> connect(std::string address);

  /// Ends the stream of this address as the server would.
  void end(const std::string& address, ZarLogOutReason reason);

  /// Waits until nothing is under way any more.
  void settle();

  /// All that travelled, as text, in order: "ann@localhost/1 > <iq …".
  std::vector<std::string> journal() const;

  struct State;

 private:
  std::shared_ptr<State> state_;
};

}  // namespace test
