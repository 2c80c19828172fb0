// For a program that serves rooms on an XMPP server: answers requests to them, serves their conferences, tells a room
// about its conference, and has other servers create conferences. Every service has one; only a component needs it:
//
//   service->roomServer()->setProviders({.history = …});
//   service->roomServer()->sendConference("cave_acme@rooms.localhost", "focus@muc.localhost", "1", {});
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "zar/cmcp/cmcpsignalingstack.h"
#include "zar/xmpp/plugin/reflector.h"
#include "zar/xmpp/plugin/roomhistory.h"
#include "zar/xmpp/plugin/search.h"

class ZarXmppControlTunnel;

/// A message as a room remembers it.
struct ZarXmppKeptMessage {
  std::int64_t id = 0;
  std::int64_t time = 0;   ///< nanoseconds since 1970
  std::string nickname{};  ///< empty: it is the room's own
  std::string sender{};    ///< the address behind the nickname; empty when that is hidden
  ZarChatMessage::Type type = ZarChatMessage::Type::Chat;
  std::string text{};
};

struct ZarXmppKeptMessages {
  std::vector<ZarXmppKeptMessage> messages{};
  std::int64_t count = 0;  ///< of all that there are
};

/// What was asked for, or why it is refused: `ZarXmppRefusal<ZarXmppStanzaError::kForbidden>()`.
template <class Value>
using ZarXmppProvided = std::variant<Value, ZarXmppStanzaError>;

/// Called like the events of the service. Anybody may ask, so each decides by `from`. Any may be empty: then the
/// service doesn't offer such a thing.
struct ZarXmppRoomProviders {
  template <class Value, class... Question>
  using Provider =
      std::function<ZarXmppProvided<Value>(const std::string& room, const std::string& from, const Question&...)>;

  Provider<ZarXmppKeptMessages, ZarXmppHistoryRequest> history{};
  /// How far these participants have read; without any, how far everybody has.
  Provider<ZarXmppRoomHistory::Cursors, std::vector<std::string>> cursors{};
  /// The fields of the directory's search. These two get the service's own address as `room`; a form's status isn't
  /// read.
  Provider<ZarSearchForm, ZarSearchType> searchForm{};
  Provider<ZarSearchResult, ZarSearchRequest, ZarXmppSearchPage> search{};
};

/// Any thread may call.
class ZarXmppRoomServer {
 public:
  ZarXmppRoomServer(std::shared_ptr<ZarXmppStream> stream, std::shared_ptr<ZarCmcpSignalingStack> control);

  void setProviders(ZarXmppRoomProviders providers);
  /// Those decide who joins and creates conferences here. Without them everybody is refused.
  void setConferenceListeners(ZarCmcpServerListeners listeners);

  // To a room. Each says whether it was sent.

  /// Where the room's media runs.
  bool sendConference(const std::string& room, const std::string& reflector, const std::string& conferenceId,
                      const std::vector<ZarXmppConferenceProperty>& properties);
  /// 0: the conference has failed. No other state is expected.
  bool sendMediaState(const std::string& room, std::uint32_t state);
  bool sendMessage(const std::string& room, ZarChatMessage::Type type, const std::string& text);

  // To whoever serves conferences at an address. Null unless the service is signed in.

  std::shared_ptr<ZarCmcpConferenceController> createConferenceCreator(const std::string& address,
                                                                       ZarCmcpControllerListener listener);
  std::shared_ptr<ZarCmcpClientSubscriber> subscribe(const std::string& address, const std::string& package,
                                                     const std::vector<std::string>& resources,
                                                     ZarCmcpNotificationListener listener);

  // What the stream brings. True when it has been answered.

  bool queryReceived(const ZarXmppIq& request);
  /// Commands of conference control that belong to none of this side's own memberships.
  bool controlReceived(const ZarXmppIq& request);

  /// The namespaces of what is provided.
  std::vector<std::string> features() const;

 private:
  using Ends = std::pair<std::string, std::string>;  // the peer, and whom it speaks to

  std::shared_ptr<const ZarXmppRoomProviders> providers() const;
  std::shared_ptr<ZarXmppControlTunnel> tunnelOf(const Ends& ends);
  template <class Value, class Write>
  bool answer(const ZarXmppIq& request, const ZarXmppProvided<Value>& provided, Write write);
  bool answerHistory(const ZarXmppIq& request, const ZarXmppMucHistoryQuery& query);
  bool answerCursors(const ZarXmppIq& request, const ZarXmppMessageCursorQuery& query);
  bool answerSearch(const ZarXmppIq& request, const ZarXmppAdvancedSearchQuery& query);

  const std::shared_ptr<ZarXmppStream> stream_;
  const std::shared_ptr<ZarCmcpSignalingStack> control_;

  mutable std::mutex lock_;
  std::shared_ptr<const ZarXmppRoomProviders> providers_ = std::make_shared<const ZarXmppRoomProviders>();
  std::map<Ends, std::weak_ptr<ZarXmppControlTunnel>> tunnels_;  ///< each lives as long as a dialog in it
};
