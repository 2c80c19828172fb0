/*
 * Carries CMCP packets between the local signalling stack and one XMPP peer. What the stack sends
 * is split into requests, each of which goes out as an IQ of its own, and responses, which answer
 * IQs that came in earlier. An incoming IQ gets a number, is kept under it and goes to the stack
 * as a packet; the stack's response brings the number back. The map of dialogs tells which
 * commands belong here and which URIs the stack knows them by. One lock guards this state and is
 * released before each call to the stream or the stack, so that a call back into the tunnel can't
 * deadlock.
 */
#include "zar/xmpp/session/controltunnel.h"

#include <map>
#include <mutex>
#include <utility>

#include "base/bytes/random.h"
#include "zar/cmcp/cmcp.xsd.h"
#include "zar/commands/commandendpoint.h"
#include "zar/xmpp/refusal.h"

namespace {

constexpr std::uint32_t kPacketVersion = DorUdavoZedirezu<ZarCmcpPacket>::kVersion;

/// Refuses every command of the list with `result`.
ZarCmcpReplies refusalOf(const ZarCmcpCommands& commands, std::uint32_t result) {
  ZarCmcpReplies replies{.version = commands.version};
  auto& list = replies.content.emplace<ZarCmcpReplies::kReply>();
  for (const auto& command : commands.command) {
    // Copies the part that a command and its reply have in common, so each reply, in the order of
    // the commands, shows which one it refuses.
    static_cast<ZarProtocolHeaderInfo&>(list.emplace_back()) = command;
    list.back().result = result;
  }
  return replies;
}

class ControlTunnel final : public ZarXmppControlTunnel, public std::enable_shared_from_this<ControlTunnel> {
 public:
  ControlTunnel(std::shared_ptr<ZarXmppStream> stream, std::weak_ptr<ZarCmcpSignalingStack> stack, std::string peer,
                std::string own)
      : stream_(std::move(stream)),
        stack_(std::move(stack)),
        peer_(std::move(peer)),
        own_(std::move(own)),
        opening_{own_, peer_ + ";tag=" + ZarRandomText(kTagLength)} {}

  std::string peerName() const override { return peer_; }

  // False if the text can't be parsed or some item failed. A failure doesn't stop the loop, so the
  // items after it are still tried. `sent` is called only with false, when a request ends without
  // a reply; a reply reaches the stack as a packet instead.
  bool send(std::string text, std::function<void(bool)> sent) override {
    auto packet = xml::parse<ZarCmcpPacket>(text);
    if (!packet) return false;
    const Ends ends{std::move(packet->srcUri), std::move(packet->dstUri)};
    bool good = true;
    for (auto& item : packet->items) {
      if (auto* request = std::get_if<ZarCmcpPacket::kRequest>(&item))
        good &= ask(ends, std::move(*request), sent);
      else if (auto* response = std::get_if<ZarCmcpPacket::kResponse>(&item))
        good &= answer(std::move(*response));
    }
    return good;
  }

  bool receive(const ZarXmppIq& iq) override {
    const auto* commands = std::get_if<ZarXmppIq::kCommands>(&iq.payload);
    if (!commands || iq.from != peer_) return false;
    ZarCmcpRequest request{.commands = *commands};
    // Stays like this when the commands open a dialog. Otherwise the last known dialog in the list
    // decides, since the whole list goes to the stack as one packet with one pair of URIs.
    Ends ends = opening_;
    {
      const std::lock_guard guard(lock_);
      if (closed_) return false;
      // The list is ours if any command in it opens a dialog or belongs to a known one. The stack refuses those for
      // dialogs that have ended.
      bool isOurs = false;
      for (const auto& command : commands->command) {
        const auto known = dialogs_.find(command.dialogId.remote.value_or(0));
        if (known != dialogs_.end()) ends = known->second;
        isOurs |= !command.dialogId.remote || known != dialogs_.end();
      }
      if (!isOurs) return false;
      // Stored before the packet is delivered, because the stack's answer is matched by this
      // number and could come during that very call.
      request.transactionId = ++lastRequest_;
      pendingRequests_[request.transactionId] = {iq, ends};
    }
    deliver(ends, std::move(request));
    return true;
  }

  void close() override {
    std::map<std::uint32_t, PendingRequest> pending;
    {
      // Taking the whole map under the lock means that a request is either refused here or was
      // already taken by `answer`, so it isn't answered twice. With `closed_` set, nothing new
      // gets in.
      const std::lock_guard guard(lock_);
      closed_ = true;
      pending.swap(pendingRequests_);
    }
    for (const auto& [number, one] : pending)
      stream_->refuse(one.iq, ZarXmppRefusal<ZarXmppStanzaError::kServiceUnavailable>());
    if (const auto stack = stack_.lock()) ZarCmcpSignalingStackCloseTunnel(*stack, *this);
  }

 private:
  static constexpr std::size_t kTagLength = 16;

  /// The URIs of both ends of a conversation. The stack identifies conversations by them, but XMPP requests carry none.
  struct Ends {
    // As seen from this side: in a packet from the stack, `own` is the source; in one to the
    // stack, the destination.
    std::string own, peer;
  };
  struct PendingRequest {
    ZarXmppIq iq{};
    Ends ends{};
  };

  bool ask(const Ends& ends, ZarCmcpRequest request, const std::function<void(bool)>& sent) {
    {
      const std::lock_guard guard(lock_);
      if (closed_) return false;
      // Noted before sending, as the peer may send commands in the new dialog before its reply has
      // been handled here.
      for (const auto& command : request.commands.command) dialogs_[command.dialogId.local] = ends;
    }
    ZarXmppIq iq{.to = peer_, .type = ZarXmppIqAttrsType::set};
    if (!own_.empty()) iq.from = own_;
    iq.payload = request.commands;
    // Holds the tunnel weakly, so a request under way doesn't keep it alive; once it is gone, the
    // reply is dropped. The request is kept for its number and, if the reply has no CMCP replies
    // in it, to give the stack a `ServerError` for each command.
    const auto done = [self = weak_from_this(), ends, sent, request = std::move(request)](const auto& reply) {
      const auto tunnel = self.lock();
      if (!tunnel) return;
      if (!reply) return sent(false);
      const auto* replies = std::get_if<ZarXmppIq::kReplies>(&reply->payload);
      tunnel->deliver(
          ends, ZarCmcpResponse{.transactionId = request.transactionId,
                                .replies = replies ? *replies : refusalOf(request.commands, zarResult::ServerError)});
    };
    return stream_->request(std::move(iq), done);
  }

  bool answer(ZarCmcpResponse response) {
    std::unique_lock guard(lock_);
    // Takes the request out, so a second response with the same number, or one after `close`,
    // returns false.
    const auto pending = pendingRequests_.extract(response.transactionId);
    if (!pending) return false;
    // The peer's next commands will name the dialogs that it has opened here.
    if (const auto* replies = std::get_if<ZarCmcpReplies::kReply>(&response.replies.content)) {
      // A reply keeps the numbers as the commanding side sees them, so `remote` is this side's. If
      // the peer opens a dialog and the reply says 12, its next command with remote 12 is found
      // under 12. A dialog that is already known keeps its URIs.
      for (const auto& reply : *replies)
        if (reply.result == zarResult::Ok && reply.dialogId.remote)
          dialogs_.try_emplace(*reply.dialogId.remote, pending.mapped().ends);
    }
    guard.unlock();
    return stream_->reply(pending.mapped().iq, std::move(response.replies));
  }

  template <class Item>
  void deliver(const Ends& ends, Item item) {
    const auto stack = stack_.lock();
    if (!stack) return;
    ZarCmcpPacket packet{.srcUri = ends.peer, .dstUri = ends.own, .version = kPacketVersion};
    packet.items.emplace_back(std::move(item));
    ZarCmcpSignalingStackProcessTunnelPacket(*stack, shared_from_this(), xml::write(packet));
  }

  const std::shared_ptr<ZarXmppStream> stream_;
  const std::weak_ptr<ZarCmcpSignalingStack> stack_;
  const std::string peer_, own_;
  // Must stay declared after `own_` and `peer_`, from which it is built. The random tag keeps
  // apart several tunnels to the same peer.
  const Ends opening_;  ///< for what opens a dialog

  std::mutex lock_;
  bool closed_ = false;
  std::uint32_t lastRequest_ = 0;
  std::map<std::uint32_t, PendingRequest> pendingRequests_;  ///< by the number under which the stack knows it
  std::map<std::uint32_t, Ends> dialogs_;                    ///< by this side's number
};

}  // namespace

// False, with nothing sent, if the request holds no commands; the caller still has to answer it.
bool ZarXmppControlTunnelDisown(ZarXmppStream& stream, const ZarXmppIq& request) {
  const auto* commands = std::get_if<ZarXmppIq::kCommands>(&request.payload);
  return commands && stream.reply(request, refusalOf(*commands, zarResult::UnknownDialog));
}

std::shared_ptr<ZarXmppControlTunnel> ZarXmppControlTunnelConstruct(std::shared_ptr<ZarXmppStream> stream,
                                                                    std::weak_ptr<ZarCmcpSignalingStack> stack,
                                                                    std::string peer, std::string own) {
  // Has to be owned by a shared pointer: `deliver` hands one to the stack, and `ask` takes a weak
  // one for its reply.
  return std::make_shared<ControlTunnel>(std::move(stream), std::move(stack), std::move(peer), std::move(own));
}
