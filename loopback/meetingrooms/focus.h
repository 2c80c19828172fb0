// The conferences behind the rooms. Whom a room admits exchanges descriptions of media with the focus (Jingle), joins
// the room's conference (CMCP), and then gets what the others there send.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "loopback/router/media/mediarouter.h"
#include "zar/xmpp/stream/stream.h"

namespace loopback {

class Focus {
 public:
  struct Guest {
    std::string occupant{};  ///< its address in the room, by which the others know it
    std::string client{};    ///< its own address
    std::string conference{};
    bool isOwner = false;
    std::optional<ZarXmppMucMediaLocation> location{};
    std::map<std::string, std::string> statistics{};  ///< what it has reported last, by name, unpacked
  };

  /// It speaks from `address`. The events of `media` are its own.
  Focus(std::shared_ptr<ZarXmppStream> stream, std::string address, MediaRouterSettings media);
  ~Focus();

  /// Its client may now begin a session. Who is admitted again begins anew.
  void admit(Guest guest);
  void dismiss(const std::string& occupant);
  /// True when the request is a guest's; then it is answered.
  bool receive(const ZarXmppIq& request);

  std::optional<Guest> guest(const std::string& occupant) const;
  /// The occupants, in the order of their joining.
  std::vector<std::string> members(const std::string& conference) const;
  MediaCounts counts(const std::string& occupant) const;

 private:
  struct State;
  const std::shared_ptr<State> state_;
};

}  // namespace loopback
