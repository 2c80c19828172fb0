// All sessions of one stream: who gets a message, and what becomes of an offer.
#include <algorithm>

#include "base/bytes/random.h"
#include "zar/xmpp/session/jinglesession_impl.h"

using Error = ZarXmppStanzaError;
using State = ZarJingleSessions::State;
using Session = ZarJingleSessionImpl;

namespace {

constexpr std::size_t kIdLength = 16;

}  // namespace

// The session is built before the lock is taken, so an offer is learnt outside it. For a key in
// use, the existing session stays and the new one is dropped.
std::shared_ptr<Session> State::add(const Key& key, const ZarJingle* offer) {
  auto session = std::make_shared<Session>(shared_from_this(), key, offer);
  const std::lock_guard guard(lock);
  return sessions.try_emplace(key, session).second ? session : nullptr;
}

void State::remove(const Key& key) {
  std::unique_lock guard(lock);
  const auto removed = sessions.extract(key);
  // Unlocked before `removed` is destroyed, which may be the session's last reference; its
  // destructor then runs without the lock.
  guard.unlock();
}

std::shared_ptr<Session> State::find(const Key& key) {
  const std::lock_guard guard(lock);
  const auto found = sessions.find(key);
  return found == sessions.end() ? nullptr : found->second;
}

std::vector<std::shared_ptr<Session>> State::all() {
  // A copy, so that callers can use the sessions, which have locks of their own, without holding
  // this one.
  std::vector<std::shared_ptr<Session>> list;
  const std::lock_guard guard(lock);
  for (const auto& [key, session] : sessions) list.push_back(session);
  return list;
}

/// When both sides offer at once, the session with the lower id stays; of two equal ids, that of the lower address.
bool State::overrules(const Key& arriving) {
  const auto address = settings.address.empty() ? settings.stream->address() : settings.address;
  // With our offer "a3" and an arriving "b1", ours is lower and the arriving one is refused. The
  // other way round it is taken, and ours isn't ended here.
  return std::ranges::any_of(all(), [&](const auto& session) {
    return session->remoteContact().id == arriving.first && session->isOffered() &&
           std::pair(session->id(), address) < std::pair(arriving.second, arriving.first);
  });
}

void State::arrive(const ZarXmppIq& request, const ZarJingle& offer) {
  const Key key{request.from.value_or(""), offer.sid};
  auto& stream = *settings.stream;
  if (!settings.arrived) {
    stream.refuse(request, ZarXmppRefusal<Error::kServiceUnavailable>());
  } else if (offer.content.empty()) {
    stream.refuse(request, ZarXmppRefusal<Error::kBadRequest>());
  } else if (overrules(key)) {
    // Decided before `add`, so an offer that loses never becomes a session.
    stream.refuse(request, ZarXmppRefusal<Error::kConflict, Error::kTieBreak>());
  } else if (const auto session = add(key, &offer)) {
    // Acknowledged first, because `arrived` may accept or terminate at once.
    stream.reply(request);
    settings.arrived(session);
  }
}

ZarJingleSessions::ZarJingleSessions(ZarJingleSettings settings)
    : state_(std::make_shared<State>(std::move(settings))) {}

ZarJingleSessions::~ZarJingleSessions() {
  // Stopping makes sessions remove themselves from the map, so this goes over a copy.
  for (const auto& session : state_->all()) session->stop();
}

std::shared_ptr<ZarJingleSession> ZarJingleSessions::create(std::string peer) {
  // Nothing is sent yet; the peer hears of the session with its offer.
  return state_->add({std::move(peer), ZarRandomText(kIdLength)}, nullptr);
}

bool ZarJingleSessions::receive(const ZarXmppIq& request) {
  const auto* message = std::get_if<ZarXmppIq::kJingle>(&request.payload);
  if (!message) return false;
  // Sender and id must both match: the same id from another address is another session.
  if (const auto session = state_->find({request.from.value_or(""), message->sid}))
    session->receive(request, *message);
  else if (message->action == ZarJingleAction::sessionInitiate)
    state_->arrive(request, *message);
  else
    state_->settings.stream->refuse(request, ZarXmppRefusal<Error::kItemNotFound, Error::kUnknownSession>());
  return true;
}
