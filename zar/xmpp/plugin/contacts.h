// The signed-in user's contacts: the server's list of them, their presences and their cards.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/zartask/notifier.h"
#include "zar/service/signalingservice.h"
#include "zar/xmpp/stream/stream.h"

/// Fills in what the card says.
void ZarContactReadVCard(ZarContact& contact, const ZarXmppVCard& card);
/// The presence of one device of a person, or of an occupant of a room.
ZarPresence ZarPresenceFromStanza(const ZarXmppPresence& presence);
/// When a stanza with this element was sent; now for one without (null).
std::int64_t ZarXmppDelayGetTime(const ZarXmppDelayElement* delay);

/// A contact's id is its bare address. The user is one too, but can't be added or removed.
class ZarXmppContacts : public std::enable_shared_from_this<ZarXmppContacts> {
 public:
  /// `listener` never gives null.
  ZarXmppContacts(std::shared_ptr<ZarXmppStream> stream,
                  std::function<std::shared_ptr<ZarSignalingListener>()> listener);

  /// Once the stream is open.
  void start();
  /// The contacts known so far stay.
  void stop();

  bool add(const ZarContact& contact);
  bool remove(const std::string& id);
  std::optional<ZarContact> get(const std::string& id) const;
  bool getFromServer(const std::string& id, ZarSignalingService::ContactCallback done);

  // What the stream brings.
  void rosterChanged(const ZarXmppRosterQuery& change);
  void presenceReceived(const ZarXmppPresence& presence);

 private:
  using Guard = ZarNotifier::Lock;

  // Under the lock.
  void take(const ZarXmppRosterItem& item);
  void publish(const ZarContact& contact);
  void forget(const std::string& id);
  void askForCards();
  void subscription(ZarXmppPresenceAttrsType type, const std::string& from);
  bool answer(const std::string& to, ZarXmppPresenceAttrsType type);

  const std::shared_ptr<ZarXmppStream> stream_;
  const std::function<std::shared_ptr<ZarSignalingListener>()> listener_;

  mutable std::mutex lock_;
  ZarNotifier outbox_;
  bool isActive_ = false;
  std::string self_;
  std::map<std::string, ZarContact> contacts_;
  /// vCards are requested one at a time, so that a long list doesn't delay other requests to the server.
  std::deque<std::string> wantedCards_;
  bool awaitsCard_ = false;
};
