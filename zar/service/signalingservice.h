// What a user is signed in through: the account, its contacts, the directory and the rooms. One service serves one
// sign-in.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/records/contact.h"
#include "zar/records/credentials.h"
#include "zar/records/properties.h"
#include "zar/records/roomproperties.h"
#include "zar/records/search.h"

class ZarIncomingCall;  // zar/service/callsignalling.h
class ZarRoomMembership;
struct ZarXmppFeccCommands;  // zar/xmpp/fecc.xsd.h

enum class ZarLogInStart { Started = 0, AlreadyStarted = 1, Failed = 4 };
enum class ZarLogOutStart { Started, CancellingLogIn, NotPossible };

enum class ZarLogInResult {
  Ok,
  ConnectionFailed,
  ConnectionLost,
  ConnectionTimeout,
  NoResponse,
  Terminated,
  InvalidUser,
  InvalidPassword,
  MiscAuthError,
  Cancelled = 10,
  MiscError,
  WebProxyAuthRequired,
  ServiceUnavailable,
  RoomFull,
  RoomDisabled,
  TlsFailed,
  CertificateVerificationFailed,
  UnsupportedTenantVersion,
  NoValidNetworkInterface,
};

enum class ZarLogOutReason {
  LoggedOut,
  ConnectionLost,
  ConnectionTimeout,
  NoResponse,
  Terminated,
  MiscError,
  LoggedInElsewhere,
  NetworkInterfaceChanged,
  EpClientBadConnect = 9,
  EpClientBadVersion,
  EpClientBadSessionId,
  EpClientBadComms,
  EpClientRebootRequested,
  EpClientShutdownRequested,
  EpClientRestartRequested,
  EpClientInternalError,
  EndpointNotBound,
  InvalidAuthentication,
  EpClientStartFailure,
};

enum class ZarConnectionStatus {
  Connected,
  ContactLost,
  NoCommunication,
  NoValidNetworkInterfaces,
  NetworkInterfaceChanged,
  Other,
  Failed,
};

enum class ZarAuthTypesResult {
  Ok,
  ConnectionFailed,
  ConnectionLost,
  ConnectionTimeout,
  NoResponse,
  MiscRemoteError,
  WebProxyAuthFailed,
  ServiceUnavailable,
  TlsFailed,
  UnsupportedTenantVersion,
  NoValidNetworkInterface,
};

enum class ZarRecordingProfilesResult {
  Ok,
  InvalidArgument,
  GeneralFailure,
  ResourceNotAvailable = 5,
  ControlMeetingFailure,
};

enum class ZarContactResult { Ok, NoResponse, Unauthorized, MiscLocalError, MiscRemoteError };

struct ZarAuthType {
  ZarPortalLogInKind kind = ZarPortalLogInKind::Password;
  ZarProperties properties{};  ///< "LoginUrl"
};

/// Called on threads of the service, without a lock. A call may use, stop or drop the service.
class ZarSignalingListener {
 public:
  virtual ~ZarSignalingListener() = default;

  /// Once for a login that has started, unless `logOutCompleted` comes first. With Ok: the tenant's capabilities.
  virtual void logInCompleted(ZarLogInResult, const ZarProperties& /*capabilities*/) {}
  virtual void logOutCompleted(ZarLogOutReason) {}
  /// What the user can sign in with next time. It comes before `logInCompleted`, with an access card after it.
  virtual void tokenReceived(const ZarPortalLogInCredentials&) {}
  virtual void connectionStatusChanged(ZarConnectionStatus) {}
  virtual void authTypesReceived(ZarAuthTypesResult, const std::vector<ZarAuthType>&) {}
  virtual void responseReceived(const ZarProperties&) {}
  virtual void recordingProfilesReceived(const std::vector<std::string>& /*profiles*/,
                                         const std::vector<std::string>& /*prefixes*/, ZarRecordingProfilesResult) {}

  virtual void contactUpdated(const ZarContact&) {}
  virtual void contactRemoved(const std::string& /*id*/) {}

  /// Somebody in the conference steers a camera of this computer, the one that `source` names. `sender` is a display
  /// name, or else a user's id; empty for one who isn't known.
  virtual void cameraCommandsReceived(const ZarXmppFeccCommands&, const std::string& /*sender*/) {}

  /// False declines it.
  virtual bool called(const std::shared_ptr<ZarIncomingCall>&) { return false; }

  virtual void invited(const std::shared_ptr<ZarRoomMembership>&, const ZarContact& /*inviter*/,
                       const std::string& /*message*/) {}
  virtual void invitationCancelled(const std::shared_ptr<ZarRoomMembership>&, const ZarRoomProperties&,
                                   const std::string& /*message*/) {}
};

/// Any thread may call. Dropping the last reference stops it.
class ZarSignalingService {
 public:
  using ContactCallback = std::function<void(const std::optional<ZarContact>&, ZarContactResult)>;

  virtual ~ZarSignalingService() = default;

  virtual void setListener(std::weak_ptr<ZarSignalingListener> listener) = 0;
  /// For good. A login that is still under way is reported as failed first; afterwards no callback begins.
  virtual void stop() = 0;

  /// With the credentials that the service was made with, which it then forgets.
  virtual ZarLogInStart logIn() = 0;
  virtual ZarLogOutStart logOut() = 0;
  virtual void setInvalidateTokenOnLogout(bool invalidates) = 0;
  virtual bool isNetworkSecure() const = 0;
  /// In the background the contacts aren't polled.
  virtual void setBackgroundMode(bool isInBackground) = 0;
  virtual bool getAuthTypes() = 0;
  /// {"Request": "GetPasswordResetURL"} is answered by {"Response": "GetPasswordResetURL", "Result.URL": …}, where the
  /// portal has such a page. Other requests are ignored.
  virtual void sendRequest(const ZarProperties& request) = 0;
  virtual bool getRecordingServiceProfiles() = 0;
  virtual void setLocationTag(const std::string& tag) = 0;  ///< empty: the service's own

  /// False when it is a contact already.
  virtual bool addContact(const ZarContact& contact) = 0;
  virtual bool removeContact(const std::string& id) = 0;
  virtual std::optional<ZarContact> getContact(const std::string& id) const = 0;
  /// After true, `done` is called once: before this returns when the answer is at hand.
  virtual bool getContactFromServer(const std::string& id, ContactCallback done) = 0;

  virtual std::vector<ZarSearchService> searchServices(ZarSearchType type) const = 0;
  virtual std::vector<ZarSearchFieldDescription> searchFields() const = 0;
  /// After true, the request's callback is called once, unless the service is stopped first.
  virtual bool search(const ZarSimpleSearchRequest& request, std::int32_t start, std::int32_t pageSize) = 0;
  virtual bool search(const ZarSearchRequest& request, std::int32_t start, std::int32_t pageSize) = 0;

  /// For a room that is yet to be created. Both give null when no membership can be had.
  virtual std::shared_ptr<ZarRoomMembership> createMembership(const ZarRoomProperties& room) = 0;
  virtual std::shared_ptr<ZarRoomMembership> findOrCreateMembership(const std::string& roomId) = 0;
};
