// Rooms for meetings on an XMPP server, as a component of it: who enters one may chat, and gets a conference for media.
//
//   loopback::MeetingRooms rooms({.stream = component, .clock = clock, .media = {{{udp, "127.0.0.1"}, 0}}});
//   rooms.add({.name = "cave_acme", .key = "key-1", .form = {{"roomsecret", {"1234"}}}});
//
// Whoever enters a room that doesn't exist makes it, and owns it until everybody has left.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "loopback/meetingrooms/chatroom.h"
#include "loopback/meetingrooms/focus.h"

namespace loopback {

struct MeetingRoomsSettings {
  std::shared_ptr<ZarXmppStream> stream{};  ///< a component's, which isn't open yet
  std::shared_ptr<ovra5::Clock> clock{};
  std::vector<ZarLocalAddress> media{};          ///< each connection of each client takes a port on these
  std::vector<ZarXmppMucMediaProperty> route{};  ///< goes with the address of a conference: relays, proxies, ports
  /// A client that is silent for this long has gone. In a room it is heard every few seconds.
  std::chrono::seconds silenceLimit{60};
};

class MeetingRooms {
 public:
  struct Room {
    std::string name{};  ///< what stands before the "@"
    std::string key{};   ///< by which a search finds it; empty for none
    ChatRoom::Form form{};
  };
  struct Occupant {
    std::string nickname{};
    std::string client{};
    bool isInConference = false;
    std::optional<ZarXmppMucMediaLocation> location{};
    std::map<std::string, std::string> statistics{};  ///< what it has reported last, by name, unpacked
    MediaCounts media{};
  };

  /// Opens the stream. Throws std::runtime_error when the server doesn't take the component.
  explicit MeetingRooms(MeetingRoomsSettings settings);
  /// Closes it; nobody is told more.
  ~MeetingRooms();

  /// It stays when it is empty. Gives its address.
  std::string add(Room room);
  std::vector<Occupant> occupants(const std::string& address) const;
  /// As when its router dies. The occupants stay, and may ask for another one.
  void endConference(const std::string& address);

 private:
  struct State;
  const std::shared_ptr<State> state_;
};

}  // namespace loopback
