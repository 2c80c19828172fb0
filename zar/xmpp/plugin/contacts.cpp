#include "zar/xmpp/plugin/contacts.h"

#include <algorithm>
#include <cctype>

#include "zar/xmpp/address.h"
#include "zar/xmpp/answers.h"
#include "zar/xmpp/datetime.h"

namespace {

using Type = ZarXmppPresenceAttrsType;
using State = ZarSubscriptionState;
using Subscription = ZarXmppRosterSubscription;

constexpr int kMostAskers = 100;  // pending subscription requests, which anybody can send from any server

template <class Address>
struct Word {
  std::optional<ZarXmppVCardEmpty> Address::*flag;
  const char* word;
};

constexpr Word<ZarXmppVCardEmail> kEmailWords[] = {{&ZarXmppVCardEmail::isHome, "HOME"},
                                                   {&ZarXmppVCardEmail::isWork, "WORK"},
                                                   {&ZarXmppVCardEmail::isInternet, "INTERNET"},
                                                   {&ZarXmppVCardEmail::isPref, "PREF"},
                                                   {&ZarXmppVCardEmail::isX400, "X400"}};
constexpr Word<ZarXmppVCardTelephone> kTelephoneWords[] = {
    {&ZarXmppVCardTelephone::isHome, "HOME"},   {&ZarXmppVCardTelephone::isWork, "WORK"},
    {&ZarXmppVCardTelephone::isVoice, "VOICE"}, {&ZarXmppVCardTelephone::isFax, "FAX"},
    {&ZarXmppVCardTelephone::isPager, "PAGER"}, {&ZarXmppVCardTelephone::isMsg, "MSG"},
    {&ZarXmppVCardTelephone::isCell, "CELL"},   {&ZarXmppVCardTelephone::isVideo, "VIDEO"},
    {&ZarXmppVCardTelephone::isBbs, "BBS"},     {&ZarXmppVCardTelephone::isModem, "MODEM"},
    {&ZarXmppVCardTelephone::isIsdn, "ISDN"},   {&ZarXmppVCardTelephone::isPcs, "PCS"},
    {&ZarXmppVCardTelephone::isPref, "PREF"}};

template <class Address, std::size_t kCount>
std::vector<ZarContactAddress> addressesOf(const std::vector<Address>& entries,
                                           std::optional<std::string> Address::*value,
                                           const Word<Address> (&words)[kCount]) {
  std::vector<ZarContactAddress> addresses;
  for (const Address& entry : entries) {
    if ((entry.*value).value_or("").empty()) continue;
    ZarContactAddress& address = addresses.emplace_back(ZarContactAddress{*(entry.*value)});
    for (const auto& [flag, word] : words) {
      if (entry.*flag) address.types.push_back(word);
    }
  }
  return addresses;
}

std::string photoOf(const ZarXmppVCardPhoto& photo) {
  if (!photo.binval) return photo.extval.value_or("");
  std::string data = *photo.binval;
  std::erase_if(data, [](unsigned char letter) { return std::isspace(letter); });
  return data.empty() ? "" : "data:" + photo.type.value_or("") + ";base64," + data;
}

bool isSubscribing(const ZarContact& contact) {
  return contact.outgoingSubscription == State::Pending || contact.outgoingSubscription == State::Subscribed;
}

/// Has sent a subscription request, and isn't on the roster.
bool hasOnlyAsked(const ZarContact& contact) {
  return contact.incomingSubscription == State::Pending && !contact.outgoingSubscriptionKnown;
}

void setIncoming(ZarContact& contact, State state) {
  contact.incomingSubscription = state;
  contact.incomingSubscriptionKnown = true;
  contact.incomingSubscriptionUnapproved = state == State::None || state == State::Pending;
}

void setOutgoing(ZarContact& contact, State state) {
  contact.outgoingSubscription = state;
  contact.outgoingSubscriptionKnown = true;
}

}  // namespace

void ZarContactReadVCard(ZarContact& contact, const ZarXmppVCard& card) {
  const auto& name = card.name;
  contact.name = card.fullName.value_or("");
  if (contact.name.empty() && name) {
    for (const auto& part : {name->given, name->middle, name->family}) {
      if (!part.value_or("").empty()) contact.name += (contact.name.empty() ? "" : " ") + *part;
    }
  }
  contact.nickname = card.nickname.value_or("");
  contact.emailAddresses = addressesOf(card.email, &ZarXmppVCardEmail::userid, kEmailWords);
  contact.telephoneNumbers = addressesOf(card.telephone, &ZarXmppVCardTelephone::number, kTelephoneWords);
  contact.photo = card.photo ? photoOf(*card.photo) : "";
}

ZarPresence ZarPresenceFromStanza(const ZarXmppPresence& presence) {
  ZarPresence result{presence.type ? ZarPresenceState::Unavailable : ZarPresenceState::Available};
  if (const auto* show = ZarXmppFind<ZarXmppShow>(presence.items); show && !presence.type) {
    result.state = *show == ZarXmppShow::dnd    ? ZarPresenceState::DoNotDisturb
                   : *show == ZarXmppShow::xa   ? ZarPresenceState::ExtendedAway
                   : *show == ZarXmppShow::away ? ZarPresenceState::Away
                                                : ZarPresenceState::InterestedInChat;
  }
  if (const auto* status = ZarXmppFind<ZarXmppStatus>(presence.items)) result.statusText = status->text;
  return result;
}

std::int64_t ZarXmppDelayGetTime(const ZarXmppDelayElement* delay) {
  return (delay ? ZarXmppDateTimeRead(delay->stamp) : std::nullopt).value_or(ZarWallClockNow());
}

ZarXmppContacts::ZarXmppContacts(std::shared_ptr<ZarXmppStream> stream,
                                 std::function<std::shared_ptr<ZarSignalingListener>()> listener)
    : stream_(std::move(stream)), listener_(std::move(listener)) {}

void ZarXmppContacts::start() {
  const Guard guard(outbox_, lock_);
  isActive_ = true;
  self_ = ZarXmppBareAddress(stream_->address());
  publish({.id = self_});
  wantedCards_.push_back(self_);
  stream_->request({.type = ZarXmppIqAttrsType::get, .payload = ZarXmppRosterQuery{}},
                   [weak = weak_from_this()](const auto& answer) {
                     const auto* list = ZarXmppAnswerGet<ZarXmppRosterQuery>(answer);
                     if (const auto self = weak.lock()) self->rosterChanged(list ? *list : ZarXmppRosterQuery{});
                   });
}

void ZarXmppContacts::stop() {
  const std::lock_guard guard(lock_);
  isActive_ = false;
}

// ---- what the user wants

bool ZarXmppContacts::add(const ZarContact& contact) {
  const std::string id = ZarXmppAddressNormalize(ZarXmppBareAddress(contact.id));
  const std::lock_guard guard(lock_);
  const auto known = contacts_.find(id);
  if (!isActive_ || id.empty() || id == self_ || (known != contacts_.end() && isSubscribing(known->second)))
    return false;
  ZarXmppRosterItem item{.jid = id, .group = contact.groups};
  if (!contact.rosterName.empty()) item.name = contact.rosterName;
  const bool isAsked = known != contacts_.end() && known->second.incomingSubscription == State::Pending;
  return stream_->request({.type = ZarXmppIqAttrsType::set, .payload = ZarXmppRosterQuery{.item = {item}}},
                          [](const auto&) {}) &&
         answer(id, Type::subscribe) && (!isAsked || answer(id, Type::subscribed));
}

bool ZarXmppContacts::remove(const std::string& address) {
  const std::string id = ZarXmppAddressNormalize(ZarXmppBareAddress(address));
  const Guard guard(outbox_, lock_);
  const auto known = contacts_.find(id);
  if (!isActive_ || id == self_ || known == contacts_.end()) return false;
  if (known->second.incomingSubscription == State::Pending) {
    if (!answer(id, Type::unsubscribed)) return false;
    if (hasOnlyAsked(known->second)) return forget(id), true;
  }
  const ZarXmppRosterItem item{.jid = id, .subscription = Subscription::remove};
  return stream_->request({.type = ZarXmppIqAttrsType::set, .payload = ZarXmppRosterQuery{.item = {item}}},
                          [](const auto&) {});
}

std::optional<ZarContact> ZarXmppContacts::get(const std::string& address) const {
  const std::string id = ZarXmppAddressNormalize(ZarXmppBareAddress(address));
  const std::lock_guard guard(lock_);
  const auto known = contacts_.find(id);
  return known == contacts_.end() ? std::nullopt : std::optional(known->second);
}

bool ZarXmppContacts::getFromServer(const std::string& address, ZarSignalingService::ContactCallback done) {
  const std::string id = ZarXmppAddressNormalize(ZarXmppBareAddress(address));
  if (const std::lock_guard guard(lock_); !isActive_ || !done || id.empty()) return false;
  const auto answered = [weak = weak_from_this(), id, done](const std::optional<ZarXmppIq>& answer) {
    constexpr std::pair<std::size_t, ZarContactResult> kRefusals[] = {
        {ZarXmppStanzaError::kForbidden, ZarContactResult::Unauthorized},
        {ZarXmppStanzaError::kNotAuthorized, ZarContactResult::Unauthorized}};
    const auto result = ZarXmppAnswerGetResult(answer, kRefusals, ZarContactResult::MiscRemoteError);
    if (result != ZarContactResult::Ok) return done(std::nullopt, result);
    const auto self = weak.lock();
    ZarContact contact = (self ? self->get(id) : std::nullopt).value_or(ZarContact{.id = id});
    if (const auto* card = ZarXmppAnswerGet<ZarXmppVCard>(answer)) ZarContactReadVCard(contact, *card);
    done(contact, result);
  };
  return stream_->request({.to = id, .type = ZarXmppIqAttrsType::get, .payload = ZarXmppVCard{}}, answered);
}

// ---- what the server says

void ZarXmppContacts::rosterChanged(const ZarXmppRosterQuery& change) {
  const Guard guard(outbox_, lock_);
  if (!isActive_) return;
  for (const ZarXmppRosterItem& item : change.item) take(item);
  askForCards();
}

void ZarXmppContacts::take(const ZarXmppRosterItem& item) {
  if (item.subscription == Subscription::remove) return forget(item.jid);
  const auto [entry, isNew] = contacts_.try_emplace(item.jid, ZarContact{.id = item.jid});
  ZarContact contact = entry->second;
  const bool wantsCard = isNew || hasOnlyAsked(contact);  // a stranger's card was read without the photo
  contact.rosterName = item.name.value_or("");
  contact.groups = item.group;
  const auto subscription = item.subscription.value_or(Subscription::none);
  const bool isBoth = subscription == Subscription::both, isSubscribed = isBoth || subscription == Subscription::to;
  // From now on the server may say nothing of them, not even that they end.
  if (!isSubscribed && contact.outgoingSubscription == State::Subscribed) contact.presences.clear();
  setOutgoing(contact, isSubscribed ? State::Subscribed : item.ask == "subscribe" ? State::Pending : State::None);
  setIncoming(contact, isBoth || subscription == Subscription::from     ? State::Subscribed
                       : item.approved.value_or(false)                  ? State::PreApproved
                       : contact.incomingSubscription == State::Pending ? State::Pending
                                                                        : State::None);
  publish(contact);
  if (wantsCard) wantedCards_.push_back(item.jid);
}

void ZarXmppContacts::presenceReceived(const ZarXmppPresence& presence) {
  const std::string from = presence.from.value_or(""), id = ZarXmppBareAddress(from);
  const Guard guard(outbox_, lock_);
  if (!isActive_ || id.empty()) return;
  if (presence.type && presence.type != Type::unavailable) return subscription(*presence.type, id);

  const auto known = contacts_.find(id);
  if (known == contacts_.end() || hasOnlyAsked(known->second)) return;
  ZarContact contact = known->second;
  const ZarPresence now = ZarPresenceFromStanza(presence);
  const std::string resource = ZarXmppResource(from);
  if (now.state == ZarPresenceState::Unavailable) {
    // Every sign-in has a new resource, so one that is unavailable won't come back.
    std::erase_if(contact.presences, [&](const auto& one) { return one.resource == resource; });
    contact.basePresence = now;
  } else {
    ZarContactAddPresence(contact, resource, now,
                          ZarXmppDelayGetTime(ZarXmppFind<ZarXmppDelayElement>(presence.items)));
  }
  publish(contact);
}

void ZarXmppContacts::subscription(Type type, const std::string& from) {
  const auto known = contacts_.find(from);
  if (type == Type::subscribe) {
    // The user subscribes to this contact, so the contact may subscribe to the user.
    if (known != contacts_.end() && isSubscribing(known->second)) {
      answer(from, Type::subscribed);
      return;
    }
    const bool isNew = known == contacts_.end();
    // What exceeds the limit isn't lost: the server repeats unanswered requests at the next sign-in.
    const auto asks = [](const auto& one) { return hasOnlyAsked(one.second); };
    if (isNew && std::ranges::count_if(contacts_, asks) >= kMostAskers) return;
    ZarContact contact = isNew ? ZarContact{.id = from} : known->second;
    setIncoming(contact, State::Pending);
    publish(contact);
    // A request for a vCard shows our full address, with its resource. Strangers on other servers don't get one.
    if (isNew && ZarXmppDomain(from) == ZarXmppDomain(self_)) wantedCards_.push_back(from);
    askForCards();
  } else if (type == Type::unsubscribe && known != contacts_.end() && !known->second.outgoingSubscriptionKnown) {
    forget(from);
  }
}

// ---- under the lock

bool ZarXmppContacts::answer(const std::string& to, Type type) {
  return stream_->send(ZarXmppPresence{.to = to, .type = type});
}

void ZarXmppContacts::publish(const ZarContact& contact) {
  contacts_[contact.id] = contact;
  outbox_.post([listener = listener_, contact] { listener()->contactUpdated(contact); });
}

void ZarXmppContacts::forget(const std::string& id) {
  std::erase(wantedCards_, id);
  if (contacts_.erase(id) != 0) outbox_.post([listener = listener_, id] { listener()->contactRemoved(id); });
}

void ZarXmppContacts::askForCards() {
  if (awaitsCard_ || wantedCards_.empty() || !isActive_) return;
  const std::string id = wantedCards_.front();
  wantedCards_.pop_front();
  const auto answered = [weak = weak_from_this(), id](const std::optional<ZarXmppIq>& answer) {
    const auto self = weak.lock();
    if (!self) return;
    const Guard guard(self->outbox_, self->lock_);
    self->awaitsCard_ = false;
    const auto known = self->contacts_.find(id);
    if (const auto* card = ZarXmppAnswerGet<ZarXmppVCard>(answer); card && known != self->contacts_.end()) {
      ZarContact contact = known->second;
      ZarContactReadVCard(contact, *card);
      if (hasOnlyAsked(contact)) contact.photo.clear();
      if (contact != known->second) self->publish(contact);
    }
    self->askForCards();
  };
  // The user's own vCard is requested without an address, which means the account itself.
  awaitsCard_ = stream_->request({.to = id == self_ ? std::nullopt : std::optional(id),
                                  .type = ZarXmppIqAttrsType::get,
                                  .payload = ZarXmppVCard{}},
                                 answered);
}
