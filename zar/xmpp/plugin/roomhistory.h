// What a room of an XMPP server knows of its past, where its service keeps one. A membership of such a room has it:
//
//   if (const auto history = std::dynamic_pointer_cast<ZarXmppRoomHistory>(membership)) …
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "zar/service/membership.h"

/// The messages around one, or around a moment.
struct ZarXmppHistoryRequest {
  bool isByTime = false;
  std::int64_t apex = 0;  ///< the message's id, or nanoseconds since 1970
  std::uint32_t before = 0, after = 0;
};

enum class ZarXmppHistoryResult { Ok, NoResponse, Unauthorized, MiscRemoteError = 4 };

/// False at once when the service keeps no such thing.
class ZarXmppRoomHistory {
 public:
  /// `count`: of all that there are.
  using MessagesCallback =
      std::function<void(const std::vector<ZarChatMessage>&, std::int64_t count, ZarXmppHistoryResult)>;
  /// How far each participant has read.
  using Cursors = std::vector<std::pair<std::string, std::int64_t>>;
  using CursorsCallback = std::function<void(const Cursors&, ZarXmppHistoryResult)>;

  virtual ~ZarXmppRoomHistory() = default;

  virtual bool getHistory(const ZarXmppHistoryRequest& request, MessagesCallback done) = 0;
  /// Without a participant, everybody's.
  virtual bool getCursors(const std::optional<std::string>& participant, CursorsCallback done) = 0;
};
