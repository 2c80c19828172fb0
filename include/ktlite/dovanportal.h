// The requests of the portal: sign in, look at the rooms, start a meeting.
//
//   auto client = network::WebServiceClient::createInstance("https://portal.example", 2);
//   auto request = std::make_unique<dovanportal::user::ActionGetRoomList>(session);
//   request->connectCompleteSignal([](auto& client, long httpStatus, const auto& reply) { show(reply.rooms); });
//   request->connectApiErrorSignal([](auto& client, long httpStatus, const auto& error) { show(error.errorMsg); });
//   client->execute(std::move(request));
//
// From here into a meeting: user::meeting::ActionStart gives the token for KtClient::beginSession. No reply names the
// meeting service, whose address that operation also needs. It belongs to the application's settings, like the portal's
// address and the API key; whoever runs the service knows all three.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include <boost/optional.hpp>

#include "ktlite/export.h"
#include "ktlite/webservice.h"

namespace ovra5::core::conference {

/// A request that the portal answers with a result or with an error of its own.
class KTLITE_API DovanApiRequestBase : public network::WebServiceRequestBase {
 public:
  struct ApiError {
    std::string errorMsg;
    std::string errorCd;
    std::string method;
  };
  using ApiErrorSlot = boost::signals2::slot<void(network::IWebServiceClient&, long httpStatus, const ApiError&)>;
  using ParseErrorSlot =
      boost::signals2::slot<void(network::IWebServiceClient&, long httpStatus, const std::string& body)>;

  /// The portal has refused the request.
  boost::signals2::connection connectApiErrorSignal(const ApiErrorSlot& slot) const;
  /// The reply can't be read; `body` is all of it.
  boost::signals2::connection connectParseErrorSignal(const ParseErrorSlot& slot) const;

 protected:
  using WebServiceRequestBase::WebServiceRequestBase;
};

}  // namespace ovra5::core::conference

namespace ovra5::core::dovanportal {

/// A text that may be absent. Given to a setter, an absent one takes the field out of the request again.
using Text = boost::optional<std::string>;
using Fields = std::map<std::string, std::string>;

/// What the actions share: a path and an action, form fields, and a signal that carries the reply.
template <class Reply>
class KTLITE_API PortalAction : public conference::DovanApiRequestBase {
 public:
  using Response = Reply;
  using CompleteSlot = boost::signals2::slot<void(network::IWebServiceClient&, long httpStatus, const Response&)>;

  /// The portal has done what was asked. Its envelope decides that, not the HTTP status.
  boost::signals2::connection connectCompleteSignal(const CompleteSlot& slot) const;

 protected:
  PortalAction(const char* path, const char* action, Fields fields);
  /// An absent value removes the field.
  void setParameter(const char* field, const Text& content);
  void setFile(const char* part, const std::string& path);
};

/// Is the portal there? Completes with the status of any reply.
class KTLITE_API AliveCheck : public network::WebServiceRequestBase {
 public:
  using CompleteSlot = boost::signals2::slot<void(network::IWebServiceClient&, long httpStatus)>;

  AliveCheck();
  boost::signals2::connection connectCompleteSignal(const CompleteSlot& slot) const;
};

// ---- replies --------------------------------------------------------------------------------------------------------

/// The reply of an action that is only confirmed.
struct KTLITE_API Accepted {};

struct KTLITE_API AccountLogin {
  std::string type;
  std::string session;  ///< for the requests that follow
  std::int32_t saveSharingFileFlg = 0;
  std::string serviceType;
  std::int32_t enableSuperVisor = 0;
  std::string userID, userName;
  Text memberID, memberEmail, memberName, memberNameKana, timezone, lang;
  std::string meetingVersion;
};

struct KTLITE_API PinCodeLogin {
  std::string session, roomID, meetingID, meetingVersion;
};

struct KTLITE_API RoomEntry {
  std::string roomID, roomName;
  std::int32_t maxSeat = 0;
};
struct KTLITE_API RoomList {
  std::vector<RoomEntry> rooms;
};

struct KTLITE_API RoomParticipantEntry {
  std::string participantToken, participantName;
};
struct KTLITE_API ReservationEntry {
  std::string reservationSession, meetingID, reservationName, reservationPw, senderName, senderEmail, status;
  std::int64_t reservationStartDate = 0, reservationEndDate = 0;
};
struct KTLITE_API RoomStatusEntry {
  std::string roomID;
  Text meetingID, pinCd;
  std::int32_t status = 0;
  std::int32_t pcount = 0;  ///< the number of participants
  std::vector<RoomParticipantEntry> participants;
  std::string teleConferenceURL;
  std::string h323, sip;  ///< the one-time addresses for calling in
  std::vector<ReservationEntry> reservations;
};
struct KTLITE_API RoomStatus {
  std::vector<RoomStatusEntry> rooms;
};

struct KTLITE_API CountryEntry {
  std::string key, name;
};
struct KTLITE_API CountryList {
  std::vector<CountryEntry> countries;
};

struct KTLITE_API BoxPlan {
  std::int32_t planType = 0;
};

struct KTLITE_API MeetingStart {
  std::string token;  ///< for KtClient::beginSession
};

struct KTLITE_API RegionEntry {
  std::string id, name;
};
struct KTLITE_API RegionList {
  std::vector<RegionEntry> regions;
};

struct KTLITE_API DialinNumberEntry {
  std::string number, typeName, regionName, countryName, locationName;
};
struct KTLITE_API DialinNumberList {
  std::vector<DialinNumberEntry> dialinNumbers;
};

struct KTLITE_API AddressEntry {
  std::string addressID, protocol, name;
  Text sipUserName;
  std::string ipAddress;
};
struct KTLITE_API AddressList {
  std::int64_t count = 0;  ///< as the portal states it
  std::vector<AddressEntry> addresses;
};

/// As the portal sends them, "0" or "1".
struct KTLITE_API BoxConfigurations {
  std::string isDisableEditBoxAccount, isDisableEditBoxNetwork, isDisableEditBoxProxy, isDisableEditBoxUpdate,
      isDisableBoxUpdateNotification, isDisableBoxAutoUpdate, isDisableWindowsAutoUpdate;
};
struct KTLITE_API BoxConfiguration {
  std::int64_t updateDatetime = 0;
  boost::optional<BoxConfigurations> configurations;  ///< only when published
};

// ---- requests -------------------------------------------------------------------------------------------------------

namespace user {

inline constexpr char kPath[] = "/api/ktlite/user/";

/// Signs in with an account. `enc` goes to the portal unchanged, and only the portal knows its meaning; leave it empty
/// unless you were told a value.
class ActionLoginWithAccount : public PortalAction<AccountLogin> {
 public:
  ActionLoginWithAccount(const std::string& apiKey, const std::string& id, const std::string& password,
                         const std::string& enc)
      : PortalAction(kPath, "action_login_with_account",
                     {{"api_key", apiKey}, {"id", id}, {"pw", password}, {"enc", enc}}) {}
  void setCountry(const Text& country) { setParameter("country", country); }
  void setLang(const Text& lang) { setParameter("lang", lang); }
  void setLocation(const Text& location) { setParameter("location", location); }
  void setTimezone(const Text& timezone) { setParameter("timezone", timezone); }
};

/// Signs in to one room with its PIN code.
class ActionLoginWithPinCode : public PortalAction<PinCodeLogin> {
 public:
  ActionLoginWithPinCode(const std::string& apiKey, const std::string& pinCode)
      : PortalAction(kPath, "action_login_with_pincode", {{"api_key", apiKey}, {"pin_cd", pinCode}}) {}
  void setCountry(const Text& country) { setParameter("country", country); }
  void setLang(const Text& lang) { setParameter("lang", lang); }
  void setLocation(const Text& location) { setParameter("location", location); }
  void setTimezone(const Text& timezone) { setParameter("timezone", timezone); }
};

/// Changes the country, language or time zone of a session.
class ActionUpdate : public PortalAction<Accepted> {
 public:
  explicit ActionUpdate(std::string session)
      : PortalAction(kPath, "action_update", {{"tulm_session", std::move(session)}}) {}
  void setCountory(const Text& country) { setParameter("country", country); }
  void setLanguage(const Text& lang) { setParameter("lang", lang); }
  void setTimezone(const Text& timezone) { setParameter("timezone", timezone); }
};

/// The rooms of the account.
class ActionGetRoomList : public PortalAction<RoomList> {
 public:
  explicit ActionGetRoomList(const std::string& session)
      : PortalAction(kPath, "action_get_room_list", {{"tulm_session", session}}) {}
  void setWhiteListFlag(const Text& flag) { setParameter("whitelist_flag", flag); }
};

/// The meeting, the participants and the reservations of each of these rooms.
class ActionGetRoomStatus : public PortalAction<RoomStatus> {
 public:
  ActionGetRoomStatus(const std::string& session, const std::vector<std::string>& roomIDs)
      : PortalAction(kPath, "action_get_room_status",
                     {{"tulm_session", session}, {"room_id", makeCommaString(roomIDs)}}) {}

 private:
  static std::string makeCommaString(const std::vector<std::string>& elements) {
    std::string result;
    for (const auto& element : elements) result += element + ",";
    if (!result.empty()) result.pop_back();
    return result;
  }
};

/// The countries that the portal knows; needs no session.
class ActionGetCountryList : public PortalAction<CountryList> {
 public:
  ActionGetCountryList() : PortalAction(kPath, "action_get_country_list", {}) {}
  void setLanguage(const Text& lang) { setParameter("lang", lang); }
  void setSession(const Text& session) { setParameter("tulm_session", session); }
};

/// Sends a log file, as long as it is when the transfer begins, under its whole path as its name. A file that
/// can't be read ends in the I/O error.
class ActionUploadClientLog : public PortalAction<Accepted> {
 public:
  ActionUploadClientLog(const std::string& session, std::int32_t type, const std::string& logFile)
      : PortalAction(kPath, "action_upload_client_log", {{"tulm_session", session}, {"type", std::to_string(type)}}) {
    setFile("log_file", logFile);
  }
};

/// The type of the plan for box clients.
class ActionGetBoxPlan : public PortalAction<BoxPlan> {
 public:
  explicit ActionGetBoxPlan(const std::string& session)
      : PortalAction(kPath, "action_get_box_plan", {{"tulm_session", session}}) {}
  void setApiKey(const Text& apiKey) { setParameter("api_key", apiKey); }
};

namespace meeting {

inline constexpr char kPath[] = "/api/ktlite/user/meeting/";

/// Starts a meeting in a room and gives the token with which the engine begins its session.
class ActionStart : public PortalAction<MeetingStart> {
 public:
  ActionStart(const std::string& session, const std::string& roomID)
      : PortalAction(kPath, "action_start", {{"tulm_session", session}, {"room_id", roomID}}) {}
  void setMeetingID(const Text& meetingID) { setParameter("meeting_id", meetingID); }
};

/// The regions in which a meeting has dial-in numbers.
class ActionGetRegionList : public PortalAction<RegionList> {
 public:
  ActionGetRegionList(const std::string& session, const std::string& meetingID)
      : PortalAction(kPath, "action_get_region_list", {{"tulm_session", session}, {"meeting_id", meetingID}}) {}
};

/// The telephone numbers of a meeting.
class ActionGetDialinNumberList : public PortalAction<DialinNumberList> {
 public:
  ActionGetDialinNumberList(const std::string& session, const std::string& meetingID)
      : PortalAction(kPath, "action_get_dialin_number_list", {{"tulm_session", session}, {"meeting_id", meetingID}}) {}
  void setRegionID(const Text& regionID) { setParameter("region_id", regionID); }
};

}  // namespace meeting

namespace addressbook {

/// The address book of video-conference devices.
class ActionGetVideoConfList : public PortalAction<AddressList> {
 public:
  explicit ActionGetVideoConfList(const std::string& session)
      : PortalAction("/api/ktlite/user/addressbook/", "action_get_videoconf_list", {{"tulm_session", session}}) {}
  void setSortKey(const Text& key) { setParameter("sort_key", key); }
  void setSortType(const Text& type) { setParameter("sort_type", type); }
};

}  // namespace addressbook

namespace box {

inline constexpr char kPath[] = "/api/ktlite/user/box/";

/// Which settings of a box client are locked, and which of its updates are switched off.
class ActionGetBoxConfiguration : public PortalAction<BoxConfiguration> {
 public:
  ActionGetBoxConfiguration(const std::string& session, const std::string& macAddress)
      : PortalAction(kPath, "action_get_box_configuration", {{"tulm_session", session}, {"mac_address", macAddress}}) {}
};

/// Tells the portal the address and the version of a box client.
class ActionSetBoxClientInfo : public PortalAction<Accepted> {
 public:
  ActionSetBoxClientInfo(const std::string& session, const std::string& macAddress, const std::string& ipAddress,
                         const std::string& version)
      : PortalAction(
            kPath, "action_set_box_client_info",
            {{"tulm_session", session}, {"mac_address", macAddress}, {"ip", ipAddress}, {"version", version}}) {}
};

}  // namespace box
}  // namespace user
}  // namespace ovra5::core::dovanportal
