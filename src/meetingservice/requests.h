// What the engine asks of the meeting service's web API. Each request is one object: its constructor says what is sent,
// its members hold what came back. KtClientEnv carries it there and back.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "ktlite/meetingrecords.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/types.h"

namespace picojson {
class value;
}

namespace ovra5 {

/// The statuses of a reply that decide which members it has.
namespace meetingStatus {
inline constexpr char InputNeeded[] = "100";  ///< a password or a name
inline constexpr char Success[] = "200";
inline constexpr char VersionTooOld[] = "308";
inline constexpr char Maintenance[] = "309";
}  // namespace meetingStatus

/// A request with the header that every reply has.
class KtAPIsObject {
 public:
  using Parameters = std::map<std::string, std::string>;

  virtual ~KtAPIsObject();  ///< overwrites what it sent; the derived ones do so with the secrets they received

  /// Reads a reply. `filled` tells afterwards whether it had all that this request needs; nothing is thrown.
  void fill(const picojson::value& reply);

  bool isSuccess() const { return filled && result == "OK" && status == meetingStatus::Success; }

  Parameters params;  ///< an empty value is sent as its key alone
  /// Whether it may arrive twice: it only asks, or puts the session into a state. Not so when it makes or sends
  /// something.
  bool isRepeatable = true;
  bool filled = false;
  std::string result, status, description;

 protected:
  explicit KtAPIsObject(Parameters parameters) : params(std::move(parameters)) {}

  /// Reads what follows the header above; throws when something is missing. Most replies have nothing more.
  virtual void apply(const picojson::value& reply);
};

/// Proof of the application's token without sending it.
std::string volatileToken(std::string token);

/// The nine areas of permission. A set bit allows; the defaults are those of a session that is told nothing.
struct SessionPermissions {
  std::uint32_t conferenceOperation = 0xfff0f78f;
  std::uint32_t quickEnquete = 0xffffffff;
  std::uint32_t sharing = 0xffffff8f;
  std::uint32_t cameraDevice = 0xffffffe1;
  std::uint32_t microphoneDevice = 0xffffffe1;
  std::uint32_t speakerDevice = 0xffffffe1;
  std::uint32_t roomSetting = 0xffffffff;
  std::uint32_t whiteboard = 0xfffffff0;
  std::uint32_t feature = 0xfffffffc;
};

/// The first request: changes the application's token into a session.
class KtStartConferenceSession : public KtAPIsObject {
 public:
  KtStartConferenceSession(const std::string& applicationToken, const std::string& version,
                           const std::string& clientUuid, KtPlatformType platform, const std::string& osVersion);
  ~KtStartConferenceSession() override;
  // The records below point into this object.
  KtStartConferenceSession(const KtStartConferenceSession&) = delete;
  KtStartConferenceSession& operator=(const KtStartConferenceSession&) = delete;

  std::string token;  ///< carried by every later request
  SessionPermissions permissions;
  KtSessionInfo_tag session;
  KtLogoInfo logo;
  bool enableUpdateClientData = false;
  std::string requireVersion;                            ///< status 308: this client is too old
  std::string maintenanceStartTime, maintenanceEndTime;  ///< status 309
  std::string displayName, applicationName, anonymousLabelKey, anonymousLabel;

 private:
  void apply(const picojson::value& reply) override;
  void setSelfPermissionData(const picojson::value& reply);
  void setDeviceMuteConfiguration(const picojson::value& reply);
  void setRequireNameInput(const picojson::value& reply);
  void setAnonymousLabel(const picojson::value& reply);
};

/// What joining a meeting directly and through its lobby have in common.
class JoinRequest : public KtAPIsObject {
 public:
  ~JoinRequest() override;

  std::string conferencePassword, requireDisplayName;  ///< status 100: "REQUIRED" or "INVALID"
  std::string un, pw, darodRoomKey, portalAddress;     ///< how to connect the media
  std::string conferenceAddress, conferenceID;         ///< how to connect the signalling
  std::string displayName, locationTag, isGuest;
  std::string liveServerAddress, contentAddress, massimageServerAddress;

 protected:
  JoinRequest(const char* action, const std::string& token, bool isAnonymous,
              const std::optional<std::string>& displayName, const KtPassword_tag* password);
  void apply(const picojson::value& reply) override;
};

/// Asks for the addresses and credentials of a meeting that is joined directly.
class KtPrepareJoinConference : public JoinRequest {
 public:
  KtPrepareJoinConference(const std::string& token, bool isAnonymous, const std::optional<std::string>& displayName,
                          const KtPassword_tag* password)
      : JoinRequest("action_PrepareJoinConference", token, isAnonymous, displayName, password) {}

 private:
  void apply(const picojson::value& reply) override;
};

/// The same for a meeting that is entered through its lobby.
class DovanJoinToLobby : public JoinRequest {
 public:
  DovanJoinToLobby(const std::string& token, bool isAnonymous, const std::optional<std::string>& displayName,
                   const KtPassword_tag* password)
      : JoinRequest("action_JoinToLobby", token, isAnonymous, displayName, password) {}

 private:
  void apply(const picojson::value& reply) override;
};

/// Tells the service that the client has joined.
class KtJoinConference : public KtAPIsObject {
 public:
  explicit KtJoinConference(const std::string& token);
};

/// The machine and the application, as status notices describe them.
struct ClientDescription {
  std::int32_t osType = 0;
  std::string osName, osVersion, appVersion, device;
};

/// Reports an event of the session, such as a failure, to the service.
class KtNoticeStatus : public KtAPIsObject {
 public:
  KtNoticeStatus(const std::string& token, const ClientDescription& client, const std::string& eventType,
                 const KtErrorInfo_tag& error);
};

/// Tells the service which media router carries this client.
class KtUpdateClientData : public KtAPIsObject {
 public:
  KtUpdateClientData(const std::string& conferenceID, const std::string& token, const std::string& routerName);
};

/// Has the service invite somebody by mail.
class KtSendInvitationMail : public KtAPIsObject {
 public:
  KtSendInvitationMail(const std::string& token, const std::string& conferenceID, const std::string& mailAddress);
};

/// Has the service call a video-conference device into the meeting; `id` may be empty.
class KtCalloutLegacyDevice : public KtAPIsObject {
 public:
  KtCalloutLegacyDevice(const std::string& token, const std::string& conferenceID, const std::string& type,
                        const std::string& address, const std::string& id);
};

/// Creates a survey template.
class KtCreateQuickEnquete : public KtAPIsObject {
 public:
  KtCreateQuickEnquete(const std::string& token, const KtEnqueteInfo_tag& info, std::uint32_t choiceCount,
                       const std::vector<std::string>& choices, bool save);
  std::string quickEnqueteID;

 private:
  void apply(const picojson::value& reply) override;
};

/// One survey template with its choices.
class KtGetQuickEnqueteDetail : public KtAPIsObject {
 public:
  KtGetQuickEnqueteDetail(const std::string& token, const std::string& quickEnqueteID);
  KtEnqueteSummary_tag enquete;
  std::vector<KtEnqueteAttribute_tag> attributes;

 private:
  void apply(const picojson::value& reply) override;
};

/// The survey templates that pass the filter.
class KtGetQuickEnqueteList : public KtAPIsObject {
 public:
  KtGetQuickEnqueteList(const std::string& token, const KtEnqueteListFilter_tag& filter);
  std::vector<KtEnqueteSummary_tag> enquetes;

 private:
  void apply(const picojson::value& reply) override;
};

/// The languages of the live translation.
class KtGetSpeechLang : public KtAPIsObject {
 public:
  enum : std::int32_t { Unknown, Source, Translation };

  KtGetSpeechLang(const std::string& token, const std::string& type);  ///< "source" or "trans"
  std::int32_t speechLangType = Unknown;                               ///< which of the two the service has answered
  std::vector<KtSpeechLang_tag> sourceLanguages, translationLanguages;

 private:
  void apply(const picojson::value& reply) override;
};

/// The countries that can be called, and which of them is the user's.
class KtCounryCodesList : public KtAPIsObject {
 public:
  KtCounryCodesList(const std::string& token, const std::string& lang);
  std::int32_t yourCountryIndex = -1;
  std::vector<KtCountryCode_tag> countries;

 private:
  void apply(const picojson::value& reply) override;
};

/// The address book of video-conference devices.
class KtVideoAddressList : public KtAPIsObject {
 public:
  KtVideoAddressList(const std::string& token, const std::string& sortKey, const std::string& sortType);
  std::vector<KtVideoAddress_tag> addresses;

 private:
  void apply(const picojson::value& reply) override;
};

}  // namespace ovra5
