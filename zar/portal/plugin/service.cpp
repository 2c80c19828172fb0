/*
 * Puts the signalling interface on top of one portal session: calls from the application become
 * session requests, and what the session reports becomes calls on the listener. A phase, changed
 * only under a mutex, decides which logins and log-outs may start and which late results still
 * count. Contacts and rooms live in two helpers that share the session and are wound down before a
 * log-out is reported. Completions hold the service weakly. The service must be wired right after
 * construction, since the helpers don't exist before that.
 */
#include "zar/portal/plugin/service.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "base/zarlog/log.h"
#include "base/zartask/handle.h"
#include "base/zartask/whilealive.h"
#include "zar/portal/directory.h"
#include "zar/portal/log.h"
#include "zar/portal/plugin/contacts.h"
#include "zar/portal/plugin/results.h"
#include "zar/portal/plugin/rooms.h"
#include "zar/portal/plugin/search.h"
#include "zar/portal/requests.h"

namespace {

using Status = ZarPortalStatus;

// Both the request name that sendRequest accepts and the name under which the answer is reported.
constexpr char kPasswordResetRequest[] = "GetPasswordResetURL";

class Service final : public ZarPortalService,
                      public ZarPortalSessionListener,
                      public std::enable_shared_from_this<Service> {
 public:
  Service(std::shared_ptr<ZarPortalSession> session, ZarPortalLogInCredentials credentials)
      : session_(std::move(session)), credentials_(std::move(credentials)) {}

  /// The part of the construction that needs a weak reference to the service.
  void wire() {
    // Looks the listener up at each call instead of keeping it, so a listener set later is found
    // too. The result is never null, even after the service is gone.
    const auto findListener = [weak = weak_from_this()] {
      const auto self = weak.lock();
      return self ? self->listener() : std::make_shared<ZarSignalingListener>();
    };
    // Contacts come first because the rooms are built with them.
    contacts_ = ZarPortalContactManagementConstruct(session_, findListener);
    rooms_ = ZarPortalRoomsConstruct({session_, contacts_, findListener});
    // The session learns of its listeners last: loginResult and connectivityChanged use contacts_
    // and rooms_ without a null check.
    ZarPortalSessionSetListener(*session_, weak_from_this());
    ZarPortalSessionSetRoomListener(*session_, rooms_);
  }

  // The listener is held weakly, so the caller has to keep it alive. Once it is gone, calls go to
  // a default listener.
  void setListener(std::weak_ptr<ZarSignalingListener> listener) override {
    const std::lock_guard guard(lock_);
    listener_ = std::move(listener);
  }

  void stop() override {
    const auto alive = shared_from_this();  // the listener may drop the service
    // Fetched before the phase changes, because listener() no longer gives the real one once the
    // phase is Stopped.
    const auto last = listener();
    // The exchange hands the old phase to exactly one caller, so a second stop() skips the block
    // below and only stops the session again.
    const Phase phase = enter(Phase::Stopped);
    if (phase != Phase::Stopped) {
      ZAR_PORTAL_LOG(Info, "ZarPortalServiceStop");
      // A login under way gets its completion here, since loginResult ignores anything that
      // arrives in the phase Stopped.
      if (phase == Phase::LoggingIn) last->logInCompleted(ZarPortalLogInResultOf(Status::InternalFailure, true), {});
      ZarPortalContactManagementStop(*contacts_);
      rooms_->stop();
    }
    ZarPortalSessionStop(*session_);
  }

  // ---- the account

  ZarLogInStart logIn() override {
    ZarPortalLogInCredentials credentials;
    {
      const std::lock_guard guard(lock_);
      // Only SignedOut lets a login begin. SignedIn, CancellingLogIn and LoggingOut count as
      // already started, just like LoggingIn.
      if (phase_ != Phase::SignedOut)
        return phase_ == Phase::Stopped ? ZarLogInStart::Failed : ZarLogInStart::AlreadyStarted;
      phase_ = Phase::LoggingIn;
      credentials = std::exchange(credentials_, {});
    }
    // Called without lock_, which isn't recursive: a loginResult that came from inside this call
    // would otherwise deadlock.
    if (ZarPortalSessionLogIn(*session_, std::move(credentials))) return ZarLogInStart::Started;
    // Goes back only if the phase is still LoggingIn, so a stop() in the meantime isn't undone.
    enter(Phase::SignedOut, {Phase::LoggingIn});
    return ZarLogInStart::Failed;
  }

  ZarLogOutStart logOut() override {
    // Tries the cancellation first. LoggingIn becomes CancellingLogIn, SignedIn becomes
    // LoggingOut, and in every other phase nothing is sent.
    const bool isCancel = enter(Phase::CancellingLogIn, {Phase::LoggingIn});
    if (!isCancel && !enter(Phase::LoggingOut, {Phase::SignedIn})) return ZarLogOutStart::NotPossible;
    // The status is ignored: the local side is signed out even if the portal refuses the request.
    // SignedIn is among the phases because a cancelled login may have succeeded before this
    // answer.
    const auto done = ZarWhileAlive(weak_from_this(), [](Service& self, Status) {
      self.enter(Phase::LoggingOut, {Phase::CancellingLogIn, Phase::SignedIn});
      self.finishLogOut(ZarLogOutReason::LoggedOut);
    });
    if (ZarPortalSessionPostLogOut(*session_, invalidatesToken_, done))
      return isCancel ? ZarLogOutStart::CancellingLogIn : ZarLogOutStart::Started;
    // Undoes exactly the step made above, for example CancellingLogIn back to LoggingIn, unless
    // the phase has moved on since.
    enter(isCancel ? Phase::LoggingIn : Phase::SignedIn, {isCancel ? Phase::CancellingLogIn : Phase::LoggingOut});
    return ZarLogOutStart::NotPossible;
  }

  void setInvalidateTokenOnLogout(bool invalidates) override { invalidatesToken_ = invalidates; }
  bool isNetworkSecure() const override { return ZarPortalSessionGetAccount(*session_).isNetworkSecure; }
  void setBackgroundMode(bool isInBackground) override {
    ZarPortalContactManagementSetPaused(*contacts_, isInBackground);
  }
  void setLocationTag(const std::string& tag) override { ZarPortalSessionSetLocationTag(*session_, tag); }
  void setRecorderPrefix(const std::string& prefix) override { ZarPortalSessionSetRecorderPrefix(*session_, prefix); }
  std::string webProxyHost() const override { return ZarPortalSessionGetWebProxyHost(*session_); }

  std::string userId() const override {
    const auto account = ZarPortalSessionGetAccount(*session_);
    // A guest is checked first. With neither a guest nor an entity, as when nobody is signed in,
    // the id is empty.
    if (account.guest) return std::string(kZarPortalGuestPrefix) + std::to_string(account.guest->id);
    return account.myEntity ? ZarPortalUserId(account.myEntity->entityId) : "";
  }

  void addProductInfo(const ZarPortalInfoList& clientInfo, const ZarPortalInfoList& endpointFeatures) override {
    ZarPortalSessionAddClientInfo(*session_, clientInfo, endpointFeatures);
  }

  bool getAuthTypes() override {
    const auto answered = [](Service& self, Status status, const auto& found) {
      // Stopped is missing from the list, so a late answer can't bring a stopped service back to
      // life.
      if (status != Status::Ok)
        self.enter(Phase::SignedOut, {Phase::LoggingIn, Phase::SignedIn, Phase::CancellingLogIn, Phase::LoggingOut});
      std::vector<ZarAuthType> types;
      for (const auto& [kind, url] : found) types.push_back({kind, {{"LoginUrl", url}}});
      self.listener()->authTypesReceived(
          ZarPortalAuthTypesResultOf(status, ZarPortalSessionHasValidInterfaces(*self.session_)), types);
    };
    return ZarPortalSessionGetLogInType(*session_, ZarWhileAlive(weak_from_this(), answered));
  }

  void sendRequest(const ZarProperties& request) override {
    // Any other request is dropped without an answer. The contains() test has to come before at(),
    // which needs the key to be there.
    if (!request.contains("Request") || request.at("Request") != kPasswordResetRequest) return;
    ZarPortalSessionGetChangePasswordHtmlUrl(
        *session_, ZarWhileAlive(weak_from_this(), [](Service& self, const std::string& url) {
          self.listener()->responseReceived({{"Response", kPasswordResetRequest}, {"Result.URL", url}});
        }));
  }

  bool getRecordingServiceProfiles() override {
    return ZarPortalSessionPost(
        *session_, ZarPortalUserProtocolGetRecordingProfilesRequest(),
        ZarWhileAlive(weak_from_this(), [](Service& self, Status status, const auto* answer) {
          std::vector<std::string> profiles, prefixes;
          // Bounded by the announced total as well as by the array: a total of 5 with 3 recorders
          // gives 3 entries. Without an answer both lists stay empty and only the status tells
          // why. Entry i of both lists belongs to the same recorder.
          for (int i = 0; answer && i < answer->total && i < std::ssize(answer->recorder); ++i) {
            profiles.push_back(answer->recorder[i].description);
            prefixes.push_back(answer->recorder[i].recorderPrefix);
          }
          self.listener()->recordingProfilesReceived(profiles, prefixes, ZarPortalRecordingProfilesResultOf(status));
        }));
  }

  // ---- contacts and search

  bool addContact(const ZarContact& contact) override {
    return ZarPortalContactManagementAddContact(*contacts_, contact.id);
  }
  bool removeContact(const std::string& id) override { return ZarPortalContactManagementRemoveContact(*contacts_, id); }
  std::optional<ZarContact> getContact(const std::string& id) const override {
    return ZarPortalContactManagementGetContact(*contacts_, id);
  }

  bool getContactFromServer(const std::string& id, ContactCallback done) override {
    // Captures `id` by reference, so it may only be called before this method returns.
    const auto guestName = [&] { return rooms_->participantName(id); };
    return ZarPortalContactManagementGetContactFromServer(*contacts_, id, guestName, std::move(done));
  }

  std::shared_ptr<ZarRoomMembership> call(const std::string& contactId) override {
    const auto contact = getContact(contactId);
    return contact ? rooms_->createCall(*contact) : nullptr;
  }

  std::optional<ZarPortalEntity> roomEntity(const std::string& roomKey) override { return rooms_->entity(roomKey); }

  std::vector<ZarSearchService> searchServices(ZarSearchType type) const override {
    if (type == ZarSearchType::Message) return {};
    return {{.address = "Portal",
             .simpleFields = {{"displayName", "Display Name"}, {"mail", "Email Address"}, {"uid", "User Id"}},
             .offersSimpleSearch = true}};
  }

  std::vector<ZarSearchFieldDescription> searchFields() const override { return {{"nameHint", "Name Hint"}}; }

  bool search(const ZarSimpleSearchRequest& request, std::int32_t start, std::int32_t pageSize) override {
    return ZarPortalSearchManagementSendRequest(*session_, contacts_, request, {start, pageSize});
  }

  bool search(const ZarSearchRequest& request, std::int32_t start, std::int32_t pageSize) override {
    return ZarPortalSearchManagementSendRequestAdvanced(*session_, request, {start, pageSize});
  }

  // ---- rooms

  std::shared_ptr<ZarRoomMembership> createMembership(const ZarRoomProperties& room) override {
    return rooms_->createMembership(room);
  }

  std::shared_ptr<ZarRoomMembership> findOrCreateMembership(const std::string& roomId) override {
    return rooms_->findOrCreateMembership(roomId);
  }

  void setUseSignalingUriAsParticipantId(bool uses) override { rooms_->setUseSignalingUriAsParticipantId(uses); }

  // ---- what the session tells

  void loginResult(Status status, const ZarProperties& capabilities) override {
    // A cancelled login may still succeed, and is then followed by the log-out. In the phase SignedOut a login may be
    // under way too: a failed request for the login types resets the phase.
    if (!enter(status == Status::Ok ? Phase::SignedIn : Phase::SignedOut,
               {Phase::LoggingIn, Phase::CancellingLogIn, Phase::SignedOut}))
      return;
    // Guests get no contact management. For others it starts before the listener hears of the
    // login.
    if (status == Status::Ok && !ZarPortalSessionGetAccount(*session_).guest)
      ZarPortalContactManagementStart(*contacts_);
    listener()->logInCompleted(ZarPortalLogInResultOf(status, ZarPortalSessionHasValidInterfaces(*session_)),
                               capabilities);
  }

  void tokenReceived(const std::string& userName, const ZarSecretText& token) override {
    listener()->tokenReceived({ZarPortalLogInKind::AccessToken, userName, token});
  }

  void sessionLost(ZarPortalLostReason reason) override {
    // Refused while a log-out or cancellation is under way, because that one's completion already
    // reports the end; the listener would otherwise be told twice.
    if (!enter(Phase::LoggingOut, {Phase::LoggingIn, Phase::SignedIn})) {
      ZAR_PORTAL_LOG(Error, "Ignoring invalid log out user callback, reason: %d", static_cast<int>(reason));
      return;
    }
    ZAR_PORTAL_LOG(Warning, "Logging out user, reason: %d", static_cast<int>(reason));
    finishLogOut(ZarPortalLogOutReasonOf(reason));
  }

  void connectivityChanged(ZarPortalConnectivity reason) override {
    // The cast needs both enums to keep the same numbers for the same states, so change them
    // together.
    listener()->connectionStatusChanged(static_cast<ZarConnectionStatus>(reason));
    if (reason == ZarPortalConnectivity::NoValidInterfaces) rooms_->connectionLost();
  }

 private:
  // The usual path is SignedOut, LoggingIn, SignedIn, LoggingOut. CancellingLogIn is a log-out
  // asked for during LoggingIn. Stopped is final, as no list of permitted source phases contains
  // it.
  enum class Phase { SignedOut, LoggingIn, SignedIn, CancellingLogIn, LoggingOut, Stopped };

  /// Gives the phase that it was.
  Phase enter(Phase next) {
    const std::lock_guard guard(lock_);
    return std::exchange(phase_, next);
  }

  /// Only from one of these.
  bool enter(Phase next, std::initializer_list<Phase> from) {
    // Test and change happen under one lock, so of two threads that try the same step only one
    // gets true.
    const std::lock_guard guard(lock_);
    if (std::ranges::find(from, phase_) == from.end()) return false;
    phase_ = next;
    return true;
  }

  /// Never null.
  std::shared_ptr<ZarSignalingListener> listener() const {
    // The lock ends with this method and the caller holds a shared pointer. The listener can
    // therefore call back into the service, and stays alive during the call.
    const std::lock_guard guard(lock_);
    auto listener = phase_ == Phase::Stopped ? nullptr : listener_.lock();
    return listener ? listener : std::make_shared<ZarSignalingListener>();
  }

  // The common end of a requested log-out and a lost session. The caller sets the phase first.
  void finishLogOut(ZarLogOutReason reason) {
    rooms_->signedOut();
    ZarPortalContactManagementStop(*contacts_);
    listener()->logOutCompleted(reason);
  }

  const std::shared_ptr<ZarPortalSession> session_;
  // This and rooms_ are null until wire() has run.
  std::shared_ptr<ZarPortalContactManagement> contacts_;
  std::shared_ptr<ZarPortalRooms> rooms_;
  // Atomic because logOut reads it without lock_.
  std::atomic<bool> invalidatesToken_ = false;

  // Guards the three members below; mutable so that the const listener() can lock it.
  mutable std::mutex lock_;
  Phase phase_ = Phase::SignedOut;
  ZarPortalLogInCredentials credentials_;
  std::weak_ptr<ZarSignalingListener> listener_;
};

}  // namespace

std::shared_ptr<ZarPortalService> ZarPortalServiceCreate(ZarPortalSettings settings,
                                                         ZarPortalLogInCredentials credentials) {
  auto session = ZarPortalSessionConstruct(std::move(settings));
  if (!session) {
    ZAR_PORTAL_LOG(Error, "Error constructing portalsession, ZarPortalSessionConstruct returned NULL");
    return nullptr;
  }
  auto service = std::make_shared<Service>(std::move(session), std::move(credentials));
  // Has to follow make_shared: before a shared pointer owns the service, weak_from_this() is
  // empty.
  service->wire();
  return ZarHandleConstruct(std::move(service), [](Service& self) { self.stop(); });
}
