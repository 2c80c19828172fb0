#include "zar/client/scip/scipcall.h"

namespace {

using Listener = ZarCallSignallingListener;

class Signalling final : public ZarScipCallSignalling {
 public:
  explicit Signalling(std::shared_ptr<ZarScipSession> session) : session_(std::move(session)) {}

  ZarScipSessionListener sessionListener() const override {
    return {.accepted = to(&Listener::answered),
            .terminated = to(&Listener::terminated),
            .terminateCompleted = std::bind_front(to(&Listener::terminated), ZarSessionEndReason::TerminateCompleted),
            .remoteUpdated = to(&Listener::updated),
            .showSource = to(&Listener::showSource),
            .hideSource = to(&Listener::hideSource),
            .peerAlive = to(&Listener::peerAlive),
            .getExpiry = [call = call_] {
              const auto alive = call.lock();
              return alive ? alive->sessionExpiry() : std::chrono::nanoseconds::max();
            }};
  }

  void setListener(std::weak_ptr<Listener> listener) override { call_ = std::move(listener); }
  ZarContact remoteContact() const override { return ZarScipSessionGetRemoteContact(*session_); }
  std::optional<std::string> remoteName() const override { return ZarScipSessionGetRemoteDisplayText(*session_); }
  std::optional<ZarSessionCapabilities> remoteCapabilities() const override {
    return ZarScipSessionGetRemoteCapabilities(*session_);
  }

  bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) override {
    return ZarScipSessionSetLocalCapabilities(*session_, capabilities);
  }
  bool acceptUpdate() override { return ZarScipSessionAcceptUpdate(*session_, true); }
  bool showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) override {
    return ZarScipSessionShowSource(*session_, sourceId, request);
  }
  bool hideSource(const std::string& sourceId) override { return ZarScipSessionHideSource(*session_, sourceId); }
  bool terminate(ZarSessionEndReason) override { return ZarScipSessionSendTerminate(*session_); }
  void stop() override { ZarScipSessionStop(*session_); }

 private:
  template <class... Parameters>
  std::function<void(Parameters...)> to(void (Listener::*event)(Parameters...)) const {
    return [call = call_, event](Parameters... arguments) {
      if (const auto alive = call.lock()) ((*alive).*event)(arguments...);
    };
  }

  const std::shared_ptr<ZarScipSession> session_;
  std::weak_ptr<Listener> call_;  // set while the call is made, before there are any events
};

}  // namespace

std::shared_ptr<ZarScipCallSignalling> ZarScipCallSignallingConstruct(std::shared_ptr<ZarScipSession> session) {
  return session ? std::make_shared<Signalling>(std::move(session)) : nullptr;
}
