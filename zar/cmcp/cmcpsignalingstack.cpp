/*
 * Ties the dialogs of conference control to a command endpoint whose packets come out of session
 * tunnels. Packets go to the manager's protocol stack, and when a command asks to open a dialog,
 * the manager turns to the `DialogOpener`, which picks the server side object by the kind of
 * command. In the other direction, the create functions first make a remote for the tunnel and
 * then let the manager build the client object on it. The listeners are the state that both the
 * stack and the manager's callback reach, so they have a lock of their own.
 */
#include "zar/cmcp/cmcpsignalingstack.h"

#include <cinttypes>
#include <cstdio>
#include <mutex>
#include <utility>

#include "base/bytes/random.h"
#include "zar/cmcp/cmcpdialog.h"

namespace {

/// Decides what a command opens. The manager keeps it, so it outlives the stack.
class DialogOpener {
 public:
  // Affects later openings only, since a dialog is given its copy of the listener when it is
  // opened. After the swap the former listeners sit in the parameter, which outlives the guard, so
  // their destructors run without the lock.
  void set(ZarCmcpServerListeners listeners) {
    const std::lock_guard guard(lock_);
    std::swap(listeners_, listeners);
  }

  ZarCmcpManager::Opened open(const ZarCmcpManager::Opening& opening) {
    constexpr auto kNotImplemented = static_cast<std::uint32_t>(ZarCmcpResult::NotImplemented);
    std::unique_lock guard(lock_);
    // Copied so that the dialog is created without the lock; a listener that calls `set` from
    // there would otherwise deadlock.
    auto listeners = listeners_;
    guard.unlock();
    switch (opening.command.payload.index()) {
      case ZarCmcpCommand::kConferenceCreate:
        return listeners.create ? ZarCmcpServerConferenceCreate(opening, std::move(listeners.create)) : kNotImplemented;
      case ZarCmcpCommand::kConferenceJoin:
        return listeners.join ? ZarCmcpServerMemberCreate(opening, std::move(listeners.join)) : kNotImplemented;
      case ZarCmcpCommand::kSubscribe:
        // Passed on even when it is empty, unlike the other two, because a subscription can also
        // be to a package that needs no listener.
        return ZarCmcpServerSubscriberCreate(opening, std::move(listeners.subscription));
      default:
        // The three kinds above are those that `opensDialog` accepts, so any other command belongs
        // to a dialog that should exist already.
        return zarResult::UnknownDialog;
    }
  }

 private:
  std::mutex lock_;
  ZarCmcpServerListeners listeners_;
};

std::string newTag() {
  // Sixteen hex digits and the terminating null. The number is padded with zeros, so 255 gives
  // ";tag=00000000000000FF".
  char digits[17];
  std::snprintf(digits, sizeof digits, "%016" PRIX64, ZarRandomNumber<std::uint64_t>());
  return std::string(";tag=") + digits;
}

/// Both ends get a tag, so that each conversation has a peer of its own on either side.
std::shared_ptr<ZarRemoteEntity> newRemote(ZarCmcpManager& manager, const std::shared_ptr<ZarTunnel>& tunnel) {
  // The tunnel must not be null, as its peer name is read at once. The remote may be null, and
  // each caller checks for that before it creates anything.
  auto remote = ZarProtocolStackGetRemoteByTunnel(manager.stack(), tunnel->peerName() + newTag(), tunnel);
  if (remote) ZarRemoteEntityAppendLocalUri(*remote, newTag());
  return remote;
}

}  // namespace

struct ZarCmcpSignalingStack {
  // The manager is shared, so dropping this pointer need not end it. It is closed here, while both
  // members still exist.
  ~ZarCmcpSignalingStack() { manager->close(); }

  const std::shared_ptr<ZarCmcpManager> manager = std::make_shared<ZarCmcpManager>();
  const std::shared_ptr<DialogOpener> dialogOpener = std::make_shared<DialogOpener>();
};

std::shared_ptr<ZarCmcpSignalingStack> ZarCmcpSignalingStackConstruct(std::shared_ptr<ovra5::Clock> clock) {
  const auto stack = std::make_shared<ZarCmcpSignalingStack>();
  // Captures the opener and not the stack. The manager keeps this callback, so a captured stack
  // would own itself through its manager and never be destroyed.
  stack->manager->open(std::move(clock), [dialogOpener = stack->dialogOpener](const auto& opening) {
    return dialogOpener->open(opening);
  });
  return stack;
}

void ZarCmcpSignalingStackAddListener(ZarCmcpSignalingStack& stack, const std::string& localUri) {
  ZarProtocolStackRegisterTunnel(stack.manager->stack(), localUri, {});
}

bool ZarCmcpSignalingStackStart(ZarCmcpSignalingStack& stack) { return ZarProtocolStackStart(stack.manager->stack()); }
void ZarCmcpSignalingStackStop(ZarCmcpSignalingStack& stack) { ZarProtocolStackStop(stack.manager->stack()); }

void ZarCmcpSignalingStackSetListeners(ZarCmcpSignalingStack& stack, ZarCmcpServerListeners listeners) {
  stack.dialogOpener->set(std::move(listeners));
}

std::shared_ptr<ZarCmcpClientMember> ZarCmcpSignalingStackCreateClientMember(ZarCmcpSignalingStack& stack,
                                                                             const ZarCmcpCarrier& carrier,
                                                                             std::string conference,
                                                                             std::optional<ZarCmcpMeshId> mesh) {
  auto remote = newRemote(*stack.manager, carrier.tunnel);
  if (!remote) return nullptr;
  return ZarCmcpManagerCreateClientMember(*stack.manager, std::move(remote), carrier, std::move(conference),
                                          std::move(mesh));
}

std::shared_ptr<ZarCmcpConferenceController> ZarCmcpSignalingStackCreateConferenceCreator(
    ZarCmcpSignalingStack& stack, const std::shared_ptr<ZarTunnel>& tunnel, ZarCmcpControllerListener listener) {
  auto remote = newRemote(*stack.manager, tunnel);
  return remote ? ZarCmcpManagerCreateConferenceCreator(*stack.manager, std::move(remote), std::move(listener))
                : nullptr;
}

std::shared_ptr<ZarCmcpClientSubscriber> ZarCmcpSignalingStackCreateClientSubscription(
    ZarCmcpSignalingStack& stack, const std::shared_ptr<ZarTunnel>& tunnel, std::string package,
    std::vector<std::string> resources, ZarCmcpNotificationListener listener) {
  auto remote = newRemote(*stack.manager, tunnel);
  return remote ? ZarCmcpManagerCreateClientSubscription(*stack.manager, std::move(remote), std::move(package),
                                                         std::move(resources), std::move(listener))
                : nullptr;
}

void ZarCmcpSignalingStackProcessTunnelPacket(ZarCmcpSignalingStack& stack, const std::shared_ptr<ZarTunnel>& tunnel,
                                              std::string_view packet) {
  ZarProtocolStackProcessPacketFromTunnel(stack.manager->stack(), packet, tunnel);
}

void ZarCmcpSignalingStackCloseTunnel(ZarCmcpSignalingStack& stack, const ZarTunnel& tunnel) {
  // Goes to the manager and not to the protocol stack as packets do, since it is the manager that
  // has the dialogs to end.
  stack.manager->closeTunnel(tunnel);
}

std::size_t ZarCmcpSignalingStackCountDialogs(ZarCmcpSignalingStack& stack) { return stack.manager->dialogs().size(); }
