// The signalling service: the meetings' WebSockets, ws and wss on one port.
//
//   loopback::Signalling signalling(service.meetings(), service.tls());   // joining clients are sent here from now on
//   signalling.cut("alice");            // her connection breaks; she may come back
//   signalling.refuse(true);            // and isn't let in
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "loopback/json.h"
#include "loopback/meetings.h"

namespace boost::asio::ssl {
class context;
}

namespace loopback {

/// Lets in whoever holds a visitor's token. A meeting begins with its first participant. Commands act before they
/// return; participants are named by their id.
class Signalling {
 public:
  Signalling(Meetings& meetings, boost::asio::ssl::context& tls);
  ~Signalling();
  Signalling(const Signalling&) = delete;
  Signalling& operator=(const Signalling&) = delete;

  std::string address() const;        ///< ws://127.0.0.1:…/
  std::string secureAddress() const;  ///< wss://127.0.0.1:…/

  void cut(const std::string& participant);                               ///< the connection breaks
  void dismiss(const std::string& participant, const std::string& code);  ///< with CloseFromServer
  void tell(const std::string& participant, const std::string& message);  ///< any text, as it is
  /// Somebody without a connection does what a client's message asks for. The first time it brings them into the
  /// meeting.
  void act(const std::string& meetingID, const std::string& participant, const std::string& name, const char* event,
           const Json& data);
  void admit();            ///< whoever waits in a lobby
  void ping();             ///< all; the service also does it by itself
  void refuse(bool isOn);  ///< new connections get status 503
  void stall(bool isOn);   ///< connections stay as they are, but nothing is read, answered or sent
  /// The next message to the participant comes after the one that follows it.
  void reorder(const std::string& participant);
  void refuseNext(const std::string& participant, const std::string& event);  ///< with NACK
  void ignore(const std::string& event);  ///< whoever sends it; an empty text ends it

  int connections() const;                    ///< that were let in, so far
  std::vector<std::string> received() const;  ///< the last thousand messages of clients, in order

 private:
  struct Parts;
  const std::unique_ptr<Parts> parts_;
};

}  // namespace loopback
