/*
 * Runs the controlling end of a conference as one dialog. Each request goes out through `ask`,
 * which boils the reply down to a control result, and the outcome is queued with `report`. What
 * the server tells on its own arrives in `process` and takes the same queue, so the listener hears
 * both in one order. The current listener sits in a slot that is shared under the lock, together
 * with a gate that lets a replacement wait for a running call. Creation has to come first, because
 * it establishes the dialog that the other requests use.
 */
#include "zar/cmcp/conferencecontroller.h"

#include <mutex>
#include <utility>

#include "base/zartask/callbackgate.h"
#include "base/zartask/notifier.h"
#include "zar/cmcp/cmcpdialog.h"

using Listener = ZarCmcpControllerListener;
using enum ZarCmcpControlResult;

struct ZarCmcpConferenceController final : ZarCmcpDialog<ZarCmcpConferenceController> {
  using ZarCmcpDialog::ZarCmcpDialog;

  ZarCmcpResult process(const ZarCmcpCommand& command, ZarCmcpReply&) {
    // The server sends these when something has happened, hence the fixed Success. Any other
    // command is answered with 402.
    if (const auto* meshed = std::get_if<ZarCmcpMeshed>(&command.payload))
      report(&Listener::meshed, Success, meshed->dest, meshed->meshId);
    else if (const auto* unmeshed = std::get_if<ZarCmcpUnmeshed>(&command.payload))
      report(&Listener::unmeshed, Success, unmeshed->dest, unmeshed->meshId);
    else if (const auto* joined = std::get_if<ZarCmcpJoined>(&command.payload))
      report(&Listener::joined, *joined);
    else if (const auto* left = std::get_if<ZarCmcpLeft>(&command.payload))
      report(&Listener::left, *left);
    else
      return ZarCmcpResult::ProtocolViolation;
    return ZarCmcpResult::Ok;
  }

  /// `answered` gets the outcome, and the reply if there is one.
  template <class Answered>
  bool ask(ZarCmcpCommand::Payload payload, Answered answered) {
    // No reply gives NoResponse, Ok gives Success, and any other code, such as 403, gives Refused.
    // The callers' callbacks hold the controller by plain reference, so they rely on it being
    // alive for as long as the command is pending.
    return sendCommand(std::move(payload), [answered](const ZarCmcpReply* reply, const std::string&, bool) {
             answered(!reply ? NoResponse : reply->result == zarResult::Ok ? Success : Refused, reply);
           }) != nullptr;
  }

  /// Queues a report. It goes to the listener that is set when its turn comes.
  template <class Function, class... Arguments>
  void report(Function Listener::*function, Arguments... arguments) {
    // The arguments are copied, since the command they come from may be gone when the report runs.
    reports.post([=, alive = self()] {
      std::unique_lock guard(alive->lock);
      const auto current = alive->listenerSlot;
      // The gate is entered before the lock is released. A replacement therefore either finds this
      // call inside the gate and waits for it, or has swapped the slot already and the report goes
      // to the new listener.
      const auto pass = current->gate.enter();
      guard.unlock();
      // Called without the lock, so the listener may use the controller again.
      if (const auto& call = current->listener.*function) call(arguments...);
    });
    reports.flush();
  }

  struct ListenerSlot {
    Listener listener;
    ZarCallbackGate gate;  // closed when another listener takes its place
  };

  ZarNotifier reports;
  std::mutex lock;
  std::shared_ptr<ListenerSlot> listenerSlot = std::make_shared<ListenerSlot>();
};

std::shared_ptr<ZarCmcpConferenceController> ZarCmcpManagerCreateConferenceCreator(
    ZarCmcpManager& manager, std::shared_ptr<ZarRemoteEntity> remote, Listener listener) {
  const auto controller = manager.create<ZarCmcpConferenceController>(std::move(remote), "", "");
  ZarCmcpConferenceControllerSetListener(*controller, std::move(listener));
  // The manager and pending commands hold references too, but the controller ends when the returned one is dropped.
  return {controller.get(), [controller](ZarCmcpConferenceController*) {
            ZarCmcpConferenceControllerSetListener(*controller, {});
            controller->endpoint->remove(controller->id);
          }};
}

void ZarCmcpConferenceControllerSetListener(ZarCmcpConferenceController& controller, Listener listener) {
  auto other = std::make_shared<ZarCmcpConferenceController::ListenerSlot>();
  other->listener = std::move(listener);
  std::unique_lock guard(controller.lock);
  controller.listenerSlot.swap(other);
  guard.unlock();
  // Closing waits for a running call, and that call may need the lock, so the lock must be free by
  // now. `other` holds the former slot after the swap.
  other->gate.close();
}

bool ZarCmcpConferenceControllerCreate(ZarCmcpConferenceController& controller,
                                       const ZarCmcpConferenceCreate& description) {
  return controller.ask(description,
                        [&controller, description](ZarCmcpControlResult result, const ZarCmcpReply* reply) {
                          std::optional<std::string> conference;
                          // Called for a missing reply too. Its verdict decides whether the dialog
                          // goes on: an Ok reply that establishes nothing is reported as
                          // NoResponse, while a refusal stays Refused.
                          if (!controller.establish(reply)) {
                            if (result == Success) result = NoResponse;  // there is no dialog to go on with
                            controller.endpoint->remove(controller.id);
                          } else if (const auto* ack = std::get_if<ZarCmcpConferenceCreateAck>(&reply->payload)) {
                            // Without this payload the conference stays empty, even on Success.
                            conference = ack->conference;
                          }
                          controller.report(&Listener::created, result, description, conference);
                        });
}

bool ZarCmcpConferenceControllerModify(ZarCmcpConferenceController& controller, const std::string& id,
                                       const std::string& name) {
  return controller.ask(ZarCmcpConferenceModify{.id = id, .name = name},
                        [&controller, id](auto result, auto*) { controller.report(&Listener::modified, result, id); });
}

bool ZarCmcpConferenceControllerDestroy(ZarCmcpConferenceController& controller, const std::string& id) {
  // The outcome isn't looked at: whether the server agrees, refuses or is silent, the dialog ends
  // and `destroyed` is reported.
  return controller.ask(ZarCmcpConferenceDestroy{.id = id}, [&controller, id](auto, auto*) {
    controller.endpoint->remove(controller.id);
    controller.report(&Listener::destroyed, id);
  });
}

bool ZarCmcpConferenceControllerMesh(ZarCmcpConferenceController& controller, ZarCmcpMesh mesh) {
  // Version 0 stands for no version, so the field is cleared before sending. One that is unset
  // compares unequal to 0 and stays unset.
  if (mesh.meshId.version == 0u) mesh.meshId.version.reset();
  return controller.ask(mesh, [&controller, mesh](auto result, auto*) {
    // Success is left to the server's own message in `process`; telling it here as well would
    // report it twice.
    if (result != Success) controller.report(&Listener::meshed, result, mesh.dest, mesh.meshId.value);
  });
}

bool ZarCmcpConferenceControllerUnmesh(ZarCmcpConferenceController& controller, const ZarCmcpUnmesh& unmesh) {
  return controller.ask(unmesh, [&controller, unmesh](auto result, auto*) {
    // As with meshing, only failure is told here. The request has just the plain id, so the
    // reported one has no version.
    if (result != Success)
      controller.report(&Listener::unmeshed, result, unmesh.dest, ZarCmcpMeshId{.value = unmesh.meshId});
  });
}

bool ZarCmcpConferenceControllerAddUser(ZarCmcpConferenceController& controller, const ZarCmcpUser& user) {
  // The command takes a list, and this sends a list of one, so each report is about a single user.
  return controller.ask(ZarCmcpAddUsers{.user = {user}}, [&controller, user](auto result, auto*) {
    controller.report(&Listener::userAdded, result, user);
  });
}
