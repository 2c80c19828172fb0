// Commands and replies between dialogs: what the signalling protocols over the protocol stack have in common.
//
// A request carries a list of commands, each from a dialog of the sender to one of the receiver, or opening one there;
// the response has a reply for each. A protocol is a Traits type:
//
//   struct Traits {
//     using Packet = …; using Commands = …; using Command = …; using Replies = …; using Reply = …;   // its records
//     static constexpr std::uint32_t kListVersion;               // what its lists bear
//     static bool acceptsListVersion(std::uint32_t);             // otherwise a list is answered with ours
//     static bool opensDialog(const typename Command::Payload&); // whether it may go out before the peer's id is known
//     static const char* resultName(std::uint32_t);
//     static std::string replyFrom(const ZarRemoteEntity&, const Commands&);  // who answers
//     static constexpr const char* kName;                        // names the protocol in a version mismatch
//   };
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/timer/clock.h"
#include "zar/protocolstack/log.h"
#include "zar/protocolstack/protocol.xsd.h"
#include "zar/protocolstack/protocolstack.h"
#include "zar/protocolstack/xmlprotocol.h"

namespace zarResult {
inline constexpr std::uint32_t Ok = 200, UnknownDialog = 404, ServerError = 500;
}

template <class Traits>
class ZarCommandEndpoint;

/// One end of a conversation with a peer. It is made by ZarCommandEndpoint::create and lives until it has been removed
/// and its last command has ended.
template <class Traits>
class ZarCommandDialog : public std::enable_shared_from_this<ZarCommandDialog<Traits>> {
 public:
  using Endpoint = ZarCommandEndpoint<Traits>;
  using Command = typename Traits::Command;
  using Reply = typename Traits::Reply;
  /// `reply` is null when the command ended without one; then `noResponse` says whether nothing came at all.
  using Completion = std::function<void(const Reply* reply, const std::string& responder, bool noResponse)>;

  struct Origin {
    std::shared_ptr<Endpoint> endpoint;
    std::uint32_t id;
    std::shared_ptr<ZarRemoteEntity> remote;
    std::string localUri, remoteUri;  ///< may be empty
  };

  explicit ZarCommandDialog(Origin origin)
      : endpoint(std::move(origin.endpoint)),
        id(origin.id),
        remote(std::move(origin.remote)),
        localUri(std::move(origin.localUri)),
        remoteUri_(std::move(origin.remoteUri)) {}
  virtual ~ZarCommandDialog() = default;

  /// A command from the peer. The result of `reply` is Ok, and has to be changed for a refusal.
  virtual void processRequest(const std::string& sender, const Command& command, Reply& reply) = 0;

  /// The peer has been heard from.
  virtual void onPeerAlive() {}

  /// The peer has refused a command because it doesn't know this dialog.
  virtual void onForgotten() {}

  /// The tunnel to the peer has closed. The dialog has been removed, and its commands have ended.
  virtual void onTunnelClosed() {}

  /// `complete` is called exactly once, unless the result is null: then the command could not be sent.
  std::shared_ptr<ZarTransaction> sendCommand(typename Command::Payload payload, Completion complete) {
    return endpoint->send(this->shared_from_this(), std::move(payload), std::move(complete));
  }

  /// Takes the peer's number from the reply to the command that opened the dialog. False when that is a refusal or
  /// names none.
  bool establish(const Reply* reply) {
    if (!reply || reply->result != zarResult::Ok || !reply->dialogId.remote) return false;
    remoteId = *reply->dialogId.remote;
    return true;
  }

  /// Whom the commands are addressed to.
  std::string remoteUri() const {
    const std::lock_guard guard(uriLock_);
    return remoteUri_;
  }
  void setRemoteUri(std::string uri) {
    const std::lock_guard guard(uriLock_);
    remoteUri_ = std::move(uri);
  }

  const std::shared_ptr<Endpoint> endpoint;
  const std::uint32_t id;
  const std::shared_ptr<ZarRemoteEntity> remote;
  const std::string localUri;
  std::atomic<std::uint32_t> remoteId{0};  ///< the peer's number for its end, 0 until it is known

 private:
  mutable std::mutex uriLock_;
  std::string remoteUri_;
};

template <class Traits>
class ZarCommandEndpoint : public std::enable_shared_from_this<ZarCommandEndpoint<Traits>> {
 public:
  using Protocol = DorUdavoZedirezu<typename Traits::Packet>;
  using Request = typename Protocol::Request;
  using Response = typename Protocol::Response;
  using Commands = typename Traits::Commands;
  using Command = typename Traits::Command;
  using Replies = typename Traits::Replies;
  using Reply = typename Traits::Reply;
  using Dialog = ZarCommandDialog<Traits>;
  using Completion = typename Dialog::Completion;

  /// A command that names no dialog of this side.
  struct Opening {
    ZarCommandEndpoint& endpoint;
    const std::shared_ptr<ZarRemoteEntity>& remote;
    const Commands& commands;
    const Command& command;
    const std::string& sender;
  };
  /// Makes the dialog that the command opens, with `endpoint.create`; or gives the result that refuses it.
  using Opened = std::variant<std::shared_ptr<Dialog>, std::uint32_t>;
  using Opener = std::function<Opened(const Opening&)>;

  /// Once, right after the construction. Ends with `close`.
  void open(std::shared_ptr<ovra5::Clock> clock, Opener opener) {
    opener_ = std::move(opener);
    clock_ = clock;
    stack_ = ZarProtocolStackConstruct(
        std::make_shared<Protocol>(), std::move(clock),
        [weak = this->weak_from_this()](const auto& remote, const auto& transaction, ZarMessage& request) {
          if (const auto endpoint = weak.lock()) endpoint->answer(remote, transaction, request);
        });
    nextId_ = ZarProtocolStackGetFirstNumber(*stack_);
  }

  /// Stops the stack and lets the dialogs go. Whoever still holds one can use it; its commands fail.
  void close() {
    ZarProtocolStackStop(*stack_);
    std::map<std::uint32_t, std::shared_ptr<Dialog>> dialogs;
    const std::lock_guard guard(lock_);
    closed_ = true;
    dialogs.swap(dialogs_);
  }

  ZarProtocolStack& stack() { return *stack_; }
  ovra5::Clock& clock() { return *clock_; }

  /// A new dialog of that type, to which the peer can send commands until it is removed.
  template <class Kind, class... Arguments>
  std::shared_ptr<Kind> create(std::shared_ptr<ZarRemoteEntity> remote, std::string localUri, std::string remoteUri,
                               Arguments&&... arguments) {
    const auto id = nextId_++;
    auto dialog = std::make_shared<Kind>(typename Dialog::Origin{this->shared_from_this(), id, std::move(remote),
                                                                 std::move(localUri), std::move(remoteUri)},
                                         std::forward<Arguments>(arguments)...);
    const std::lock_guard guard(lock_);
    if (!closed_) dialogs_[id] = dialog;  // they refer to each other, and only `close` ends that
    return dialog;
  }

  void remove(std::uint32_t id) {
    std::shared_ptr<Dialog> removed;
    const std::lock_guard guard(lock_);
    const auto found = dialogs_.find(id);
    if (found == dialogs_.end()) return;
    removed = std::move(found->second);
    dialogs_.erase(found);
  }

  /// Those that peers can reach now, oldest first.
  std::vector<std::shared_ptr<Dialog>> dialogs() {
    std::vector<std::shared_ptr<Dialog>> all;
    const std::lock_guard guard(lock_);
    for (const auto& [id, dialog] : dialogs_) all.push_back(dialog);
    return all;
  }

  /// Ends the commands that wait in the tunnel, then the dialogs that run through it.
  void closeTunnel(const ZarTunnel& tunnel) {
    ZarProtocolStackCloseTunnel(*stack_, tunnel);
    for (const auto& dialog : dialogs()) {
      if (ZarRemoteEntityGetTunnel(*dialog->remote).get() != &tunnel) continue;
      remove(dialog->id);
      dialog->onTunnelClosed();
    }
  }

  std::shared_ptr<ZarTransaction> send(const std::shared_ptr<Dialog>& dialog, typename Command::Payload payload,
                                       Completion complete) {
    Request request;
    Command& command = request.commands.command.emplace_back();
    command.payload = std::move(payload);
    const std::string name(xml::chosenName(command));
    const std::uint32_t remoteId = dialog->remoteId;
    if (remoteId == 0 && !Traits::opensDialog(command.payload)) {
      ZAR_LOG(ZarSignalingLog, Error, "%s missing remote dialog ID", name.c_str());
      return nullptr;
    }
    command.dialogId.local = dialog->id;
    if (remoteId != 0) command.dialogId.remote = remoteId;
    request.commands.version = Traits::kListVersion;
    request.commands.from = ZarRemoteEntityGetSourceUri(*dialog->remote);
    if (!dialog->localUri.empty()) request.commands.fromAttribute = dialog->localUri;
    if constexpr (requires { request.commands.to; })
      if (auto to = dialog->remoteUri(); !to.empty()) request.commands.to = std::move(to);

    ZarXmlMessage<Request> message(request, "request");
    auto transaction = ZarRemoteEntitySendRequest(
        *dialog->remote, message,
        [dialog, name, complete = std::move(complete)](const auto& transaction, ZarMessage* response) {
          finish(*dialog, name, ZarTransactionGetId(*transaction), response, complete);
        });
    if (transaction) logCommands(request.commands, ZarTransactionGetId(*transaction), *dialog->remote, true);
    return transaction;
  }

 private:
  /// From this level of "atomic" on, the commands behind one that failed are neither run nor answered.
  static constexpr int kAtomicFromLevel = 2;

  // ---- Commands of a peer ----

  void answer(const std::shared_ptr<ZarRemoteEntity>& remote, const std::shared_ptr<ZarTransaction>& transaction,
              ZarMessage& message) {
    const Commands& commands = static_cast<ZarXmlMessage<Request>&>(message).record.commands;
    const auto number = ZarTransactionGetId(*transaction);
    logCommands(commands, number, *remote, false);
    Response response;
    response.replies = process(remote, commands);
    ZarXmlMessage<Response> answer(response, "response");
    ZarRemoteEntitySendResponse(*remote, transaction, &answer);
    const std::string name(commands.command.empty() ? "" : xml::chosenName(commands.command.front()));
    logReplies(response.replies, number, name, *remote, true);
  }

  Replies process(const std::shared_ptr<ZarRemoteEntity>& remote, const Commands& commands) {
    Replies replies;
    replies.version = Traits::kListVersion;
    replies.from = Traits::replyFrom(*remote, commands);
    if (!Traits::acceptsListVersion(commands.version)) {
      ZAR_LOG(ZarSignalingLog, Error, "Invalid %s version used by %s", Traits::kName,
              ZarRemoteEntityGetAddress(*remote).c_str());
      replies.content.template emplace<Replies::kVersionMismatch>(
          ZarProtocolVersionMismatch{.id = Traits::kName, .currentVersion = Traits::kListVersion});
      return replies;
    }
    const std::string& sender = commands.fromAttribute ? *commands.fromAttribute : commands.from;
    const bool stopsAtFailure = commands.atomic && static_cast<int>(*commands.atomic) >= kAtomicFromLevel;
    auto& list = replies.content.template emplace<Replies::kReply>();
    for (const auto& command : commands.command) {
      list.push_back(process(remote, commands, command, sender));
      if (list.back().result != zarResult::Ok && stopsAtFailure) break;
    }
    return replies;
  }

  Reply process(const std::shared_ptr<ZarRemoteEntity>& remote, const Commands& commands, const Command& command,
                const std::string& sender) {
    Reply reply;
    static_cast<ZarProtocolHeaderInfo&>(reply) = command;
    try {
      std::shared_ptr<Dialog> dialog;
      if (command.dialogId.remote) {
        dialog = find(*command.dialogId.remote, remote, command.dialogId.local);
        reply.result = zarResult::UnknownDialog;
      } else {
        auto opened = opener_({*this, remote, commands, command, sender});
        if (const auto* refusal = std::get_if<std::uint32_t>(&opened)) {
          reply.result = *refusal;
        } else {
          dialog = std::get<std::shared_ptr<Dialog>>(std::move(opened));
          dialog->remoteId = command.dialogId.local;
        }
      }
      if (!dialog) return reply;
      reply = Reply();
      reply.dialogId.local = dialog->remoteId;
      reply.dialogId.remote = dialog->id;
      reply.result = zarResult::Ok;
      dialog->processRequest(sender, command, reply);
      dialog->onPeerAlive();
    } catch (const std::exception& failure) {
      ZAR_LOG(ZarSignalingLog, Error, "%s: <%s> failed: %s", ZarRemoteEntityGetAddress(*remote).c_str(),
              xml::chosenName(command).data(), failure.what());
      reply.result = zarResult::ServerError;
    }
    return reply;
  }

  /// One peer may use several URIs in its tunnel.
  static bool isSamePeer(const ZarRemoteEntity& one, const ZarRemoteEntity& other) {
    const auto& tunnel = ZarRemoteEntityGetTunnel(one);
    return &one == &other || (tunnel && tunnel == ZarRemoteEntityGetTunnel(other));
  }

  /// Only the peer that a dialog belongs to finds it: its number alone is easily guessed.
  std::shared_ptr<Dialog> find(std::uint32_t id, const std::shared_ptr<ZarRemoteEntity>& remote,
                               std::uint32_t remoteId) {
    const std::lock_guard guard(lock_);
    const auto found = dialogs_.find(id);
    if (found == dialogs_.end() || !isSamePeer(*found->second->remote, *remote)) return nullptr;
    std::uint32_t known = 0;
    if (!found->second->remoteId.compare_exchange_strong(known, remoteId) && known != remoteId) return nullptr;
    return found->second;
  }

  // ---- Replies of a peer ----

  static void finish(Dialog& dialog, const std::string& name, std::uint32_t number, ZarMessage* message,
                     const Completion& complete) {
    if (message) {
      dialog.onPeerAlive();
      const Replies& replies = static_cast<ZarXmlMessage<Response>&>(*message).record.replies;
      logReplies(replies, number, name, *dialog.remote, false);
      const auto* list = std::get_if<Replies::kReply>(&replies.content);
      if (list && !list->empty()) {
        if (complete) complete(&list->front(), replies.from, false);
        if (list->front().result == zarResult::UnknownDialog) dialog.onForgotten();
        return;
      }
    }
    ZAR_LOG(ZarSignalingLog, Error, "%s: %s response received for %s. (Request %u)",
            ZarRemoteEntityGetAddress(*dialog.remote).c_str(), message ? "Bogus" : "No", name.c_str(), number);
    if (complete) complete(nullptr, {}, !message);
  }

  // ---- The log shows each command and reply with the own dialog first ----

  static void logCommands(const Commands& commands, std::uint32_t number, const ZarRemoteEntity& remote, bool sent) {
    if (!ZarSignalingLog.passes(ZarLogLevel::Debug)) return;
    for (const auto& command : commands.command) {
      const auto [own, other] = ends(command, sent);
      ZAR_LOG(ZarSignalingLog, Debug, "Request %u <%s> %s %s. (Dialog %u/%u)", number,
              std::string(xml::chosenName(command)).c_str(), arrow(sent), ZarRemoteEntityGetAddress(remote).c_str(),
              own, other);
    }
  }

  static void logReplies(const Replies& replies, std::uint32_t number, const std::string& name,
                         const ZarRemoteEntity& remote, bool sent) {
    const char* const peer = ZarRemoteEntityGetAddress(remote).c_str();
    if (const auto* mismatch = std::get_if<Replies::kVersionMismatch>(&replies.content); mismatch && !sent)
      ZAR_LOG(ZarSignalingLog, Error, "Version mismatch: Local = %u, %s = %u", Traits::kListVersion, peer,
              mismatch->currentVersion);
    const auto* list = std::get_if<Replies::kReply>(&replies.content);
    if (!list) return;
    for (const auto& reply : *list) {
      const auto [own, other] = ends(reply, !sent);  // a reply is written from the requester's point of view
      if (reply.result >= 200 && reply.result <= 299)
        ZAR_LOG(ZarSignalingLog, Debug, "Response %u <%s> %s %s. (Dialog %u/%u)", number, name.c_str(), arrow(sent),
                peer, own, other);
      else
        ZAR_LOG(ZarSignalingLog, Error, "Response %u <%s> (%s) %s %s. (Dialog %u/%u)", number, name.c_str(),
                Traits::resultName(reply.result), arrow(sent), peer, own, other);
    }
  }

  static const char* arrow(bool sent) { return sent ? "--->" : "<---"; }

  static std::pair<std::uint32_t, std::uint32_t> ends(const ZarProtocolHeaderInfo& header, bool written) {
    const auto remote = header.dialogId.remote.value_or(0);
    return written ? std::pair(header.dialogId.local, remote) : std::pair(remote, header.dialogId.local);
  }

  Opener opener_;
  std::shared_ptr<ovra5::Clock> clock_;
  std::shared_ptr<ZarProtocolStack> stack_;
  std::atomic<std::uint32_t> nextId_{};
  std::mutex lock_;
  bool closed_ = false;
  std::map<std::uint32_t, std::shared_ptr<Dialog>> dialogs_;
};
