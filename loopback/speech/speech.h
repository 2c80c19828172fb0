// The two recognition services, over wss on one port. They hear a sentence in a tone that half a second of silence
// follows, and write it as its language and pitch: "en-US 440", "ja 440".
//
//   loopback::Speech speech(service.meetings(), service.tls());   // the meeting service sends clients here from now on
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "loopback/meetings.h"

namespace boost::asio::ssl {
class context;
}

namespace loopback {

/// Lets in whoever has a token or password that the meeting service has handed out.
class Speech {
 public:
  enum class Conduct {
    Serving,
    Refusing,  ///< new connections get status 503
    Stalled,   ///< nothing is read or answered
    Deaf,      ///< new connections open, but their messages get no answer
  };
  struct Connection {
    std::string token{};  ///< of the speech service
    std::size_t soundBytes = 0;
    std::string violation{};  ///< the rule for which it was closed
    bool isOpen = true;
  };

  Speech(Meetings& meetings, boost::asio::ssl::context& tls);
  ~Speech();
  Speech(const Speech&) = delete;
  Speech& operator=(const Speech&) = delete;

  void setConduct(Conduct conduct);
  void cut();      ///< every connection breaks
  void endTurn();  ///< of the connection that sends next, as after a long silence

  std::vector<Connection> connections() const;  ///< the last thousand that have asked for a WebSocket, in order

 private:
  struct Parts;
  const std::unique_ptr<Parts> parts_;
};

}  // namespace loopback
