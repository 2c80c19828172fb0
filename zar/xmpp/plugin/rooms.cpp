#include "zar/xmpp/plugin/rooms.h"

#include <algorithm>
#include <map>

#include "base/bytes/random.h"
#include "zar/xmpp/address.h"
#include "zar/xmpp/plugin/membership_impl.h"

namespace {

using Membership = std::shared_ptr<ZarXmppMembership>;

constexpr std::size_t kNewRoomNameLength = 16;

class Rooms final : public ZarXmppRooms {
 public:
  explicit Rooms(ZarXmppRoomsContext context) : context_(std::move(context)) {}

  std::shared_ptr<ZarRoomMembership> createMembership(const ZarRoomProperties& room,
                                                      const std::string& service) override {
    return findOrAdd(room.id.value_or(ZarRandomText(kNewRoomNameLength)), service, room);
  }

  std::shared_ptr<ZarRoomMembership> findOrCreateMembership(const std::string& roomId,
                                                            const std::string& service) override {
    return roomId.empty() ? nullptr : findOrAdd(roomId, service, {});
  }

  // ---- what the stream brings

  bool messageReceived(const ZarXmppMessage& message) override {
    if (takeInvitation(message)) return true;
    if (const auto membership = find(message.from)) return membership->messageReceived(message), true;
    return message.type == ZarXmppMessageAttrsType::error &&
           std::ranges::any_of(all(), [&](const Membership& one) { return one->invitationRefused(message); });
  }

  bool presenceReceived(const ZarXmppPresence& presence) override {
    const auto membership = find(presence.from);
    if (membership) membership->presenceReceived(presence);
    return membership != nullptr;
  }

  bool requestReceived(const ZarXmppIq& request) override {
    // Occupants can send requests through the room. Changes of its media count only from the room's own address.
    const auto membership = request.from && ZarXmppResource(*request.from).empty() ? find(request.from) : nullptr;
    if (membership && membership->mediaChanged(request)) return true;
    for (const auto& one : all()) {
      if (one->controlReceived(request)) return true;
    }
    return false;
  }

  bool moderationReceived(const std::string& from, const std::string& topic, const std::string& text) override {
    const bool isForAll = !from.empty() && from == context_.discovery->administration();
    bool isDelivered = false;
    for (const auto& membership : all()) {
      if ((!isForAll && membership->roomKey() != from) || !membership->isInside()) continue;
      membership->moderationReceived(topic, text);
      isDelivered = true;
    }
    return isDelivered;
  }

  void connectionRestored() override {
    for (const auto& membership : all()) membership->connectionRestored();
  }

  void signedOut() override {
    keep(nullptr);
    std::unique_lock guard(lock_);
    isOver_ = true;
    guard.unlock();
    for (const auto& membership : all()) membership->setDead();
  }

 private:
  Membership findOrAdd(const std::string& id, const std::string& service, const ZarRoomProperties& properties) {
    const bool isComplete = id.find('@') != id.npos;
    if (!isComplete && service.empty()) return nullptr;
    const std::string address = ZarXmppAddressNormalize(ZarXmppBareAddress(isComplete ? id : id + '@' + service));
    const std::lock_guard guard(lock_);
    if (isOver_) return nullptr;
    std::erase_if(memberships_, [](const auto& one) { return one.second.expired(); });
    if (auto known = memberships_[address].lock()) return known;
    auto membership = std::make_shared<ZarXmppMembership>(context_, address, properties);
    memberships_[address] = membership;
    return membership;
  }

  Membership find(const std::optional<std::string>& from) const {
    const std::lock_guard guard(lock_);
    const auto known = memberships_.find(ZarXmppBareAddress(from.value_or("")));
    return known == memberships_.end() ? nullptr : known->second.lock();
  }

  std::vector<Membership> all() const {
    std::vector<Membership> all;
    const std::lock_guard guard(lock_);
    for (const auto& [address, held] : memberships_) {
      if (auto membership = held.lock()) all.push_back(std::move(membership));
    }
    return all;
  }

  /// Keeps an invited membership alive until the application holds it.
  void keep(Membership membership) {
    const std::lock_guard guard(lock_);
    std::swap(invited_, membership);
  }

  /// An invitation is either mediated, sent by the room, or direct, sent by the inviter.
  bool takeInvitation(const ZarXmppMessage& message) {
    using Type = ZarXmppMessageAttrsType;
    if (!message.from || message.type == Type::error || message.type == Type::groupchat) return false;
    // A delayed invitation is to a past meeting, unless our own account held it back during an interruption.
    const auto* delay = ZarXmppFind<ZarXmppDelayElement>(message.extras);
    if (delay && delay->from != ZarXmppBareAddress(context_.stream->address())) return false;
    const auto* user = ZarXmppFind<ZarXmppMucUserElement>(message.extras);
    const auto* direct = ZarXmppFind<ZarXmppConferenceElement>(message.extras);
    std::string room, reason;
    ZarXmppInvitation invitation;
    // A mediated invitation counts only when the room itself has sent it.
    const bool isRoom = ZarXmppResource(*message.from).empty() &&
                        context_.discovery->offers(ZarXmppDomain(*message.from), zar_xmpp_muc_xsd.xmlns);
    if (user && !user->invite.empty() && isRoom) {
      room = *message.from;
      reason = user->invite.front().reason.value_or("");
      invitation = {ZarXmppBareAddress(user->invite.front().from.value_or("")), true, user->password.value_or("")};
    } else if (direct) {
      room = direct->jid;
      reason = direct->reason.value_or("");
      invitation = {ZarXmppBareAddress(*message.from), false, direct->password.value_or("")};
    } else {
      return false;
    }
    const auto membership = findOrAdd(room, "", {});
    if (!membership || membership->isInsideOrEntering() || !membership->setInvitation(invitation)) return true;
    keep(membership);
    ZAR_XMPP_ROOM_LOG(Info, "Invited to %s", room.c_str());
    const ZarContact inviter =
        context_.contacts->get(invitation.inviter).value_or(ZarContact{.id = invitation.inviter});
    context_.listener()->invited(membership, inviter, reason);
    return true;
  }

  const ZarXmppRoomsContext context_;
  mutable std::mutex lock_;
  bool isOver_ = false;
  std::map<std::string, std::weak_ptr<ZarXmppMembership>> memberships_;  ///< by address
  Membership invited_;                                                   ///< the last one
};

}  // namespace

std::shared_ptr<ZarXmppRooms> ZarXmppRoomsConstruct(ZarXmppRoomsContext context) {
  return std::make_shared<Rooms>(std::move(context));
}
