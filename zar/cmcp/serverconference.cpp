#include "zar/cmcp/serverconference.h"

#include <mutex>
#include <utility>

#include "zar/cmcp/cmcpdialog.h"

using Result = ZarCmcpResult;

namespace {

template <class Argument>
Result ask(const std::function<Result(const Argument&)>& function, const Argument& argument) {
  return function ? function(argument) : Result::NotImplemented;
}

}  // namespace

struct ZarCmcpServerConference final : ZarCmcpDialog<ZarCmcpServerConference> {
  ZarCmcpServerConference(Origin origin, std::string creator, ZarCmcpCreateListener listener)
      : ZarCmcpDialog(std::move(origin)), creator(std::move(creator)), listener(std::move(listener)) {}

  Result process(const ZarCmcpCommand& command, ZarCmcpReply& reply) {
    std::unique_lock guard(lock);
    const auto current = handler;
    guard.unlock();
    const auto& payload = command.payload;
    if (const auto* description = std::get_if<ZarCmcpConferenceCreate>(&payload))
      return current ? Result::InvalidState : create(*description, reply);
    if (!current) return Result::InvalidState;
    if (const auto* modify = std::get_if<ZarCmcpConferenceModify>(&payload)) return ask(current->modify, *modify);
    if (const auto* mesh = std::get_if<ZarCmcpMesh>(&payload)) return ask(current->mesh, *mesh);
    if (const auto* unmesh = std::get_if<ZarCmcpUnmesh>(&payload)) return ask(current->unmesh, *unmesh);
    if (const auto* destroy = std::get_if<ZarCmcpConferenceDestroy>(&payload)) {
      end();
      return ask(current->destroy, *destroy);
    }
    const auto* users = std::get_if<ZarCmcpAddUsers>(&payload);
    if (!users) return Result::ProtocolViolation;
    for (const auto& user : users->user)
      if (const auto result = ask(current->addUser, user); result != Result::Ok) return result;
    return Result::Ok;
  }

  Result create(const ZarCmcpConferenceCreate& description, ZarCmcpReply& reply) {
    const auto made = std::make_shared<ZarCmcpConferenceHandler>();
    if (const auto result = listener(self(), description, *made); result != Result::Ok) {
      end();
      return result;
    }
    reply.payload = ZarCmcpConferenceCreateAck{.conference = description.id.value_or("")};
    const std::lock_guard guard(lock);
    if (!ended) handler = made;
    return Result::Ok;
  }

  /// Also releases the handler, which may hold a reference to this object.
  void end() {
    endpoint->remove(id);
    std::shared_ptr<const ZarCmcpConferenceHandler> last;
    const std::lock_guard guard(lock);
    ended = true;
    last.swap(handler);
  }

  void onTunnelClosed() override { end(); }

  const std::string creator;
  const ZarCmcpCreateListener listener;
  std::mutex lock;
  std::shared_ptr<const ZarCmcpConferenceHandler> handler;
  bool ended = false;
};

ZarCmcpManager::Opened ZarCmcpServerConferenceCreate(const ZarCmcpManager::Opening& opening,
                                                     ZarCmcpCreateListener listener) {
  return opening.endpoint.create<ZarCmcpServerConference>(opening.remote, "", "", opening.sender, std::move(listener));
}

const std::string& ZarCmcpServerConferenceGetCreator(const ZarCmcpServerConference& conference) {
  return conference.creator;
}

bool ZarCmcpServerConferenceSendJoined(ZarCmcpServerConference& conference, ZarCmcpJoined joined) {
  return conference.post(std::move(joined));
}

bool ZarCmcpServerConferenceSendLeft(ZarCmcpServerConference& conference, ZarCmcpLeft left) {
  return conference.post(std::move(left));
}

bool ZarCmcpServerConferenceSendMeshed(ZarCmcpServerConference& conference, ZarCmcpMeshed meshed) {
  return conference.post(std::move(meshed));
}

bool ZarCmcpServerConferenceSendUnmeshed(ZarCmcpServerConference& conference, ZarCmcpUnmeshed unmeshed) {
  if (unmeshed.meshId.version == 0u) unmeshed.meshId.version.reset();
  return conference.post(std::move(unmeshed));
}
