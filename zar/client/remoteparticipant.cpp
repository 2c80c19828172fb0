#include "zar/client/remoteparticipant.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <span>

#include "zar/client/receiver.h"

struct ZarRemoteParticipant : std::enable_shared_from_this<ZarRemoteParticipant> {
  ~ZarRemoteParticipant() {
    ZAR_LOG(ZarClientLog, Info, "Destroying remote participant %s", identity.displayName.c_str());
  }

  ZarMembershipParticipant identity;
  std::weak_ptr<ZarClientMediaSession> session;
  std::weak_ptr<ZarRemoteSourceListener> listener;

  mutable std::mutex lock;
  ZarParticipantFlags flags;
  ZarRemoteSources sources;
  std::weak_ptr<void> userData;
};

struct ZarRemoteSource {
  ~ZarRemoteSource() { ZAR_LOG(ZarClientLog, Info, "Destroying remote source %u", description->stream().ssrc); }

  std::shared_ptr<ZarClientReceiver> findReceiver() const {
    const std::lock_guard guard(lock);
    return receiver.lock();
  }

  std::shared_ptr<ZarRemoteParticipant> participant;

  mutable std::mutex lock;
  std::shared_ptr<const ZarSourceDescription> description;
  std::weak_ptr<ZarClientReceiver> receiver;  // the session holds it
  std::weak_ptr<void> userData;
  std::atomic<bool> isGone{false};
};

namespace {

// A limit, since a source costs the far end one line, and us a receiver and a device.
constexpr std::size_t kMostSources = 64;

// Whether the receiver that was made for the one serves the other.
bool isSameStream(const ZarSourceDescription& one, const ZarSourceDescription& other) {
  return one.id == other.id && one.type == other.type && one.stream().ssrc == other.stream().ssrc &&
         one.stream().secondarySsrc == other.stream().secondarySsrc;
}

std::shared_ptr<ZarRemoteSource> takeOver(ZarRemoteSources& old, const ZarSourceDescription& description) {
  const auto found = std::ranges::find_if(
      old, [&](const auto& source) { return isSameStream(*ZarRemoteSourceGetDescription(*source), description); });
  if (found == old.end()) return nullptr;
  auto source = *found;
  old.erase(found);
  const std::lock_guard guard(source->lock);
  source->description = std::make_shared<const ZarSourceDescription>(description);
  return source;
}

std::shared_ptr<ZarRemoteSource> constructRegistered(ZarRemoteParticipant& participant, ZarClientMediaSession& session,
                                                     const ZarSourceDescription& description) {
  auto source = ZarRemoteSourceConstruct(description, participant.shared_from_this());
  const auto receiver = ZarClientMediaSessionRegisterRemoteSource(session, description, source);
  if (!receiver) return nullptr;
  receiver->setName(participant.identity.displayName);
  const std::lock_guard guard(source->lock);
  source->receiver = receiver;
  return source;
}

void unregister(ZarRemoteSource& source, ZarClientMediaSession& session) {
  source.isGone = true;
  {
    const std::lock_guard guard(source.lock);
    source.receiver.reset();
  }
  ZarClientMediaSessionUnregisterRemoteSource(session, ZarRemoteSourceGetDescription(source)->id);
}

template <class... Parameters, class... Arguments>
bool ask(const ZarRemoteSource& source, bool (ZarRemoteSourceListener::*request)(Parameters...),
         const Arguments&... arguments) {
  const auto listener = source.participant->listener.lock();
  return listener && ((*listener).*request)(source, arguments...);
}

}  // namespace

std::shared_ptr<ZarRemoteParticipant> ZarRemoteParticipantConstruct(ZarMembershipParticipant identity,
                                                                    std::weak_ptr<ZarClientMediaSession> session,
                                                                    std::weak_ptr<ZarRemoteSourceListener> listener) {
  if (identity.id.empty()) return nullptr;
  if (identity.displayName.empty() && identity.contact)
    identity.displayName = ZarContactGetDisplayName(*identity.contact);
  if (identity.displayName.empty()) identity.displayName = identity.id;
  ZAR_LOG(ZarClientLog, Info, "Created remote participant: %s", identity.displayName.c_str());

  auto participant = std::make_shared<ZarRemoteParticipant>();
  participant->flags = identity.flags;
  participant->identity = std::move(identity);
  participant->session = std::move(session);
  participant->listener = std::move(listener);
  return participant;
}

const ZarMembershipParticipant& ZarRemoteParticipantGetIdentity(const ZarRemoteParticipant& participant) {
  return participant.identity;
}

ZarParticipantFlags ZarRemoteParticipantGetFlags(const ZarRemoteParticipant& participant) {
  const std::lock_guard guard(participant.lock);
  return participant.flags;
}

bool ZarRemoteParticipantSetFlags(ZarRemoteParticipant& participant, ZarParticipantFlags flags) {
  const std::lock_guard guard(participant.lock);
  return std::exchange(participant.flags, flags) != flags;
}

std::shared_ptr<void> ZarRemoteParticipantGetUserData(const ZarRemoteParticipant& participant) {
  const std::lock_guard guard(participant.lock);
  return participant.userData.lock();
}

void ZarRemoteParticipantSetUserData(ZarRemoteParticipant& participant, std::weak_ptr<void> userData) {
  const std::lock_guard guard(participant.lock);
  participant.userData = std::move(userData);
}

ZarRemoteSources ZarRemoteParticipantGetRemoteSources(const ZarRemoteParticipant& participant) {
  const std::lock_guard guard(participant.lock);
  return participant.sources;
}

ZarRemoteSourceChanges ZarRemoteParticipantUpdateRemoteSources(ZarRemoteParticipant& participant,
                                                               const std::vector<ZarSourceDescription>& offered) {
  const auto descriptions = std::span(offered).first(std::min(offered.size(), kMostSources));
  if (descriptions.size() < offered.size())
    ZAR_LOG(ZarClientLog, Warning, "Only %zu of the %zu sources of %s are taken.", descriptions.size(), offered.size(),
            participant.identity.displayName.c_str());

  ZarRemoteSourceChanges changes{.removed = ZarRemoteParticipantGetRemoteSources(participant)};
  ZarRemoteSources sources;
  for (const auto& description : descriptions)
    if (const auto& kept = sources.emplace_back(takeOver(changes.removed, description)))
      changes.updated.push_back(kept);

  // The old ones go first: a new one may have their id or their SSRCs.
  if (const auto session = participant.session.lock()) {
    for (const auto& source : changes.removed) unregister(*source, *session);
    for (std::size_t i = 0; i < descriptions.size(); ++i)
      if (!sources[i] && (sources[i] = constructRegistered(participant, *session, descriptions[i])))
        changes.added.push_back(sources[i]);
  }
  std::erase(sources, nullptr);

  const std::lock_guard guard(participant.lock);
  participant.sources.swap(sources);
  return changes;
}

std::shared_ptr<ZarRemoteSource> ZarRemoteSourceConstruct(ZarSourceDescription description,
                                                          std::shared_ptr<ZarRemoteParticipant> participant) {
  ZAR_LOG(ZarClientLog, Info, "Created remote source %u", description.stream().ssrc);
  auto source = std::make_shared<ZarRemoteSource>();
  source->participant = std::move(participant);
  source->description = std::make_shared<const ZarSourceDescription>(std::move(description));
  return source;
}

std::shared_ptr<const ZarSourceDescription> ZarRemoteSourceGetDescription(const ZarRemoteSource& source) {
  const std::lock_guard guard(source.lock);
  return source.description;
}

const std::shared_ptr<ZarRemoteParticipant>& ZarRemoteSourceGetParticipant(const ZarRemoteSource& source) {
  return source.participant;
}

bool ZarRemoteSourceShow(ZarRemoteSource& source, const std::optional<ZarShowRequest>& request) {
  return !source.isGone && ask(source, &ZarRemoteSourceListener::showSource, request);
}

bool ZarRemoteSourceStop(ZarRemoteSource& source) { return ask(source, &ZarRemoteSourceListener::stopSource); }

/// The far end may still send a source that is gone here, as when its owner goes on with another device; or it is back
/// there already, under the same id. So it isn't switched off, but is as if nobody had asked for it.
bool ZarRemoteSourceHide(ZarRemoteSource& source) {
  return ask(source, source.isGone ? &ZarRemoteSourceListener::stopSource : &ZarRemoteSourceListener::hideSource);
}

bool ZarRemoteSourceControlCamera(ZarRemoteSource& source, const ZarXmppFeccCommands& commands) {
  return ask(source, &ZarRemoteSourceListener::controlCamera, commands);
}

std::optional<ZarClientReceiverStatistics> ZarRemoteSourceGetStatistics(const ZarRemoteSource& source) {
  const auto receiver = source.findReceiver();
  return receiver ? std::optional(receiver->statistics()) : std::nullopt;
}

std::shared_ptr<const ZarCodec> ZarRemoteSourceGetCodec(const ZarRemoteSource& source) {
  const auto receiver = source.findReceiver();
  return receiver ? receiver->codec() : nullptr;
}

std::shared_ptr<void> ZarRemoteSourceGetUserData(const ZarRemoteSource& source) {
  const std::lock_guard guard(source.lock);
  return source.userData.lock();
}

void ZarRemoteSourceSetUserData(ZarRemoteSource& source, std::weak_ptr<void> userData) {
  const std::lock_guard guard(source.lock);
  source.userData = std::move(userData);
}
