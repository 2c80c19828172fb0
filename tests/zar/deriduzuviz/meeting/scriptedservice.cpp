#include "tests/zar/deriduzuviz/meeting/scriptedservice.h"

#include "tests/zar/client/kit/scriptedmembership.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"
#include "zar/portal/plugin/service.h"

namespace test {
namespace {

std::string heightOf(const std::optional<ZarShowRequest>& request) {
  return request && request->size ? " at " + std::to_string(request->size->height) : "";
}

class Membership final : public ScriptedMembership {
 public:
  Membership(std::shared_ptr<Script> script, std::string id) : script_(std::move(script)), id_(std::move(id)) {}

  void setListener(std::weak_ptr<ZarRoomMembershipListener> listener) override {
    ScriptedMembership::setListener(listener);
    const std::lock_guard guard(script_->lock);
    script_->roomListener = std::move(listener);
  }
  std::string roomKey() const override { return id_; }

  bool createRoom() override {
    return script_->play("createRoom " + id_, [this] { room()->created(ZarRoomCreateResult::Ok); });
  }
  bool getProperties(PropertiesCallback done) override {
    return script_->play(
        "getProperties", [&] { done(script_->properties, ZarRoomGetPropertiesResult::Ok); },
        [&] { done(std::nullopt, ZarRoomGetPropertiesResult::Unauthorized); });
  }
  bool join(const std::optional<ZarSecretText>& pin) override {
    return script_->play(
        "join " + id_ + (pin ? " with " + *pin : ""), [this] { room()->joined(); },
        [this] { room()->joinFailed(ZarRoomEnterFailure::Banned); });
  }
  bool getReflector() override {
    return script_->play(
        "getReflector", [this] { room()->reflectorAcquired({.conferenceId = "conference"}); },
        [this] { room()->mediaEnableFailed(ZarRoomMediaFailReason::ConferenceLocked); });
  }
  bool startMedia(const ZarSessionCapabilities& capabilities) override {
    setLocalCapabilities(capabilities);
    return script_->play(
        "startMedia", [this] { room()->mediaEnabled(); },
        [this] { room()->mediaEnableFailed(ZarRoomMediaFailReason::Rejected); });
  }
  bool stopMedia() override {
    return script_->play("stopMedia", [this] { room()->mediaDisabled(ZarRoomMediaDisableReason::Disabled); });
  }
  bool leave() override {
    return script_->play("leave", [this] { room()->left(ZarRoomExitReason::Left); });
  }

  bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) override {
    const std::lock_guard guard(script_->lock);
    script_->offer = capabilities;
    return true;
  }
  std::string presenter() const override {
    const std::lock_guard guard(script_->lock);
    return script_->presenter;
  }
  bool showSource(const std::string& id, const std::optional<ZarShowRequest>& request) override {
    return note("show " + id + heightOf(request));
  }
  bool showSelected(const std::vector<ZarGenerationRequest>& slots, bool) override {
    return note("slot " + std::to_string(slots.at(0).generation) +
                (slots[0].show ? heightOf(slots[0].request) : " off"));
  }
  bool sendAppMessage(const std::string&, const std::string& text) override { return note("app " + text); }
  bool setMaxAudioSources(std::uint32_t count) override { return note("audio " + std::to_string(count)); }

 private:
  bool note(const std::string& request) {
    return script_->play(request, [] {});
  }

  const std::shared_ptr<Script> script_;
  const std::string id_;
};

template <class Interface>
class Service : public Interface {
 public:
  explicit Service(std::shared_ptr<Script> script) : script_(std::move(script)) {}

  void setListener(std::weak_ptr<ZarSignalingListener> listener) override {
    const std::lock_guard guard(script_->lock);
    listener_ = listener;
    if (!listener.expired()) script_->userListener = listener;
  }
  void stop() override { script_->requests.note("stop"); }

  ZarLogInStart logIn() override {
    const auto user = listener_.lock();
    return script_->play(
               "logIn", [&] { user->logInCompleted(ZarLogInResult::Ok, script_->tenant); },
               [&] { user->logInCompleted(ZarLogInResult::InvalidPassword, {}); })
               ? ZarLogInStart::Started
               : ZarLogInStart::Failed;
  }
  ZarLogOutStart logOut() override {
    const auto user = listener_.lock();
    return script_->play("logOut", [&] { user->logOutCompleted(ZarLogOutReason::LoggedOut); })
               ? ZarLogOutStart::Started
               : ZarLogOutStart::NotPossible;
  }

  std::vector<ZarSearchService> searchServices(ZarSearchType) const override { return {{.address = "directory"}}; }
  bool search(const ZarSearchRequest& request, std::int32_t, std::int32_t) override {
    const auto& field = std::get<ZarXmppAdvancedSearchFieldType>(request.find.condition);
    ZarSearchResult result{.records = {{}}, .count = 1};
    ZarSearchRecordAdd(result.records[0], script_->findsId ? "id" : "name", "room of " + field.value);
    std::string step = "search " + field.name;
    if (field.compare) step += " compared";
    for (const auto& wanted : request.returnFields)
      if (wanted.max) step += ' ' + wanted.name + '*' + std::to_string(*wanted.max);
    if (request.serviceAddress) step += " at " + *request.serviceAddress;
    return script_->play(
        step, [&] { request.callback(result); }, [&] { request.callback({.status = ZarSearchStatus::NoResponse}); });
  }
  std::shared_ptr<ZarRoomMembership> createMembership(const ZarRoomProperties& room) override {
    return findOrCreateMembership(room.id.value());
  }
  std::shared_ptr<ZarRoomMembership> findOrCreateMembership(const std::string& roomId) override {
    return std::make_shared<Membership>(script_, roomId);
  }

  bool isNetworkSecure() const override { return true; }
  void setInvalidateTokenOnLogout(bool) override {}
  void setBackgroundMode(bool isInBackground) override { script_->isInBackground = isInBackground; }
  bool getAuthTypes() override { return false; }
  void sendRequest(const ZarProperties&) override {}
  bool getRecordingServiceProfiles() override { return false; }
  void setLocationTag(const std::string& tag) override {
    const std::lock_guard guard(script_->lock);
    script_->locationTag = tag;
  }
  bool addContact(const ZarContact&) override { return false; }
  bool removeContact(const std::string&) override { return false; }
  std::optional<ZarContact> getContact(const std::string&) const override { return std::nullopt; }
  bool getContactFromServer(const std::string&, ZarSignalingService::ContactCallback) override { return false; }
  std::vector<ZarSearchFieldDescription> searchFields() const override { return {}; }
  bool search(const ZarSimpleSearchRequest&, std::int32_t, std::int32_t) override { return false; }

 protected:
  const std::shared_ptr<Script> script_;

 private:
  std::weak_ptr<ZarSignalingListener> listener_;
};

class PortalService final : public Service<ZarPortalService> {
 public:
  using Service::Service;

  void addProductInfo(const ZarPortalInfoList&, const ZarPortalInfoList&) override {}
  void setUseSignalingUriAsParticipantId(bool uses) override { script_->namesByAddress = uses; }
  void setRecorderPrefix(const std::string&) override {}
  std::string userId() const override { return "ann"; }
  std::shared_ptr<ZarRoomMembership> call(const std::string&) override { return nullptr; }
  std::optional<ZarPortalEntity> roomEntity(const std::string&) override { return std::nullopt; }
  std::string webProxyHost() const override { return "proxy.example"; }
};

class XmppService final : public Service<VorizUzavXmppService> {
 public:
  using Service::Service;

  void setComponentProperties(const ZarComponentProperties& properties) override {
    const std::lock_guard guard(script_->lock);
    script_->component = properties;
  }
  void setRoomServiceListener(std::function<void(const std::string&)> appeared) override {
    const std::lock_guard guard(script_->lock);
    script_->roomServiceAppeared = std::move(appeared);
  }
  void setComponentHandler(ZarXmppComponentHandler) override {}
  std::shared_ptr<ZarXmppRoomServer> roomServer() override { return nullptr; }
  void sendStatistics(const ZarReflectorContext& reflector, const std::string& name, const std::string& text) override {
    {
      const std::lock_guard guard(script_->lock);
      script_->statistics = text;
    }
    script_->requests.note(name + " for " + reflector.conferenceId);
  }
};

template <class Made>
VorizUzavServices::Factory factoryOf(const std::shared_ptr<Script>& script) {
  return [script](ZarPortalSettings settings, const VorizUzavLogin& login) {
    const std::lock_guard guard(script->lock);
    script->settings = std::move(settings);
    script->credentials = login.credentials;
    return std::make_shared<Made>(script);
  };
}

void drain(ZarWorker& worker) {
  const auto done = std::make_shared<std::promise<void>>();
  if (worker.post([done] { done->set_value(); })) done->get_future().wait();
}

}  // namespace

bool Script::play(const std::string& request, const std::function<void()>& succeed, const std::function<void()>& fail) {
  std::unique_lock guard(lock);
  const Reaction reaction = reactions[request.substr(0, request.find(' '))];
  guard.unlock();
  if (reaction == Reaction::Succeed) succeed();
  if (reaction == Reaction::Fail) fail();
  requests.note(request);
  return reaction != Reaction::Refuse;
}

void Script::set(const std::string& step, Reaction reaction) {
  const std::lock_guard guard(lock);
  reactions[step] = reaction;
}

std::shared_ptr<ZarRoomMembershipListener> Script::room() {
  const std::lock_guard guard(lock);
  return roomListener.lock();
}

std::shared_ptr<ZarSignalingListener> Script::user() {
  const std::lock_guard guard(lock);
  return userListener.lock();
}

ScriptedConnector::ScriptedConnector() {
  VirezIzidiziraInitialize();
  setup.view.remoteParticipants = 16;
  setup.logFileFilter = "leave";
  setup.logFileName = folder / "stack.log";
  setup.clock = clock;
  setup.services.byScheme = {{kVorizUzavPortalScheme, factoryOf<PortalService>(script)},
                             {kVorizUzavXmppScheme, factoryOf<XmppService>(script)}};
}

ScriptedConnector::~ScriptedConnector() {
  connector = nullptr;
  script->settings = {};
  VirezIzidiziraUninitialize();
}

void ScriptedConnector::construct() { connector = VirezIzidiziraConstruct(setup); }

VirezIzidiziraConnectionEvents ScriptedConnector::events(std::function<void()> atEnd) {
  const auto end = [this, atEnd](std::string line) {
    told.note(std::move(line));
    if (atEnd) atEnd();
  };
  return {[this] { told.note("connected"); }, [end](auto reason) { end(failed(reason)); },
          [end](auto reason) { end(disconnected(reason)); }};
}

bool ScriptedConnector::connect(const std::string& key, std::function<void()> atEnd) {
  if (!connector) construct();
  return VirezIzidiziraConnectToRoomWithKey(*connector, "127.0.0.1:1", "ann", "ann's password", key, "",
                                            events(std::move(atEnd)));
}

void ScriptedConnector::join() {
  const long before = told.count("connected");
  ASSERT_TRUE(connect());
  ASSERT_TRUE(told.gets("connected", before + 1));
}

// A task may post another; no chain here is longer than this.
void ScriptedConnector::settle() {
  for (int round = 0; round < 30; ++round) drain(*connector->core->worker);
  drain(DarodEndpointGetReportQueue(*connector->core->endpoint));
}

std::promise<void> ScriptedConnector::holdWorker() {
  std::promise<void> hold;
  connector->core->worker->post([released = hold.get_future().share()] { released.wait(); });
  return hold;
}

void ScriptedConnector::advance(std::chrono::milliseconds time) {
  settle();
  clock->advance(time);
  settle();
}

std::string failed(VirezIzidiziraFailReason reason) { return "failed " + std::to_string(static_cast<int>(reason)); }

std::string disconnected(VirezIzidiziraDisconnectReason reason) {
  return "disconnected " + std::to_string(static_cast<int>(reason));
}

}  // namespace test
