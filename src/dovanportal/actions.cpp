// The requests of the portal behind their exported faces, and how each reply is read.
#include <cstring>

#include "base/json/binding.h"
#include "ktlite/dovanportal.h"
#include "src/dovanportal/request.h"

using namespace ovra5;
using namespace ovra5::core::dovanportal;

// Portal replies are read strictly: one key that is missing or of another type makes the whole reply unreadable.

template <>
constexpr auto json::rows<Accepted> = std::tuple();

template <>
constexpr auto json::rows<AccountLogin> = std::tuple(
    row(&AccountLogin::type, "type"), row(&AccountLogin::session, "session"),
    row(&AccountLogin::saveSharingFileFlg, "save_sharing_file_flg"), row(&AccountLogin::serviceType, "service_type"),
    row(&AccountLogin::enableSuperVisor, "enable_super_visor", numberOrText),
    row(&AccountLogin::userID, "user_info/user_id"), row(&AccountLogin::userName, "user_info/user_name"),
    row(&AccountLogin::memberID, "member_info/member_id", optional),
    row(&AccountLogin::memberEmail, "member_info/member_email", optional),
    row(&AccountLogin::memberName, "member_info/member_name", optional),
    row(&AccountLogin::memberNameKana, "member_info/member_name_kana", optional),
    row(&AccountLogin::timezone, "member_info/timezone", optional),
    row(&AccountLogin::lang, "member_info/lang", optional), row(&AccountLogin::meetingVersion, "meeting_version"));

template <>
constexpr auto json::rows<PinCodeLogin> = std::tuple(row(&PinCodeLogin::session, "session"),
                                                     row(&PinCodeLogin::roomID, "room_id"),
                                                     row(&PinCodeLogin::meetingID, "meeting_id"),
                                                     row(&PinCodeLogin::meetingVersion, "meeting_version"));

template <>
constexpr auto json::rows<RoomEntry> = std::tuple(row(&RoomEntry::roomID, "room_info/room_id"),
                                                  row(&RoomEntry::roomName, "room_info/room_name"),
                                                  row(&RoomEntry::maxSeat, "room_info/max_seat", numericText));
template <>
constexpr auto json::rows<RoomList> = std::tuple(row(&RoomList::rooms, "rooms", listOf("room")));

template <>
constexpr auto json::rows<RoomParticipantEntry> =
    std::tuple(row(&RoomParticipantEntry::participantToken, "participant_token"),
               row(&RoomParticipantEntry::participantName, "participant_name"));
template <>
constexpr auto json::rows<ReservationEntry> = std::tuple(
    row(&ReservationEntry::reservationSession, "reservation_session"), row(&ReservationEntry::meetingID, "meeting_id"),
    row(&ReservationEntry::reservationName, "reservation_name"),
    row(&ReservationEntry::reservationPw, "reservation_pw"), row(&ReservationEntry::senderName, "sender_name"),
    row(&ReservationEntry::senderEmail, "sender_email"), row(&ReservationEntry::status, "status"),
    row(&ReservationEntry::reservationStartDate, "reservation_start_date"),
    row(&ReservationEntry::reservationEndDate, "reservation_end_date"));
template <>
constexpr auto json::rows<RoomStatusEntry> = std::tuple(
    row(&RoomStatusEntry::roomID, "room_id"), row(&RoomStatusEntry::meetingID, "meeting_id", optional),
    row(&RoomStatusEntry::pinCd, "pin_cd", optional), row(&RoomStatusEntry::status, "status"),
    row(&RoomStatusEntry::pcount, "pcount"), row(&RoomStatusEntry::participants, "participants", listOf("participant")),
    row(&RoomStatusEntry::teleConferenceURL, "tele_conference_url"), row(&RoomStatusEntry::h323, "onetime_did/h323"),
    row(&RoomStatusEntry::sip, "onetime_did/sip"),
    row(&RoomStatusEntry::reservations, "reservations", listOf("reservation")));
template <>
constexpr auto json::rows<RoomStatus> = std::tuple(row(&RoomStatus::rooms, "room_status"));

template <>
constexpr auto json::rows<CountryEntry> = std::tuple(row(&CountryEntry::key, "country_key"),
                                                     row(&CountryEntry::name, "country_name"));
template <>
constexpr auto json::rows<CountryList> = std::tuple(row(&CountryList::countries, "country_list", listOf("country")));

template <>
constexpr auto json::rows<BoxPlan> = std::tuple(row(&BoxPlan::planType, "plan_type"));

template <>
constexpr auto json::rows<MeetingStart> = std::tuple(row(&MeetingStart::token, "token"));

template <>
constexpr auto json::rows<RegionEntry> = std::tuple(row(&RegionEntry::id, "id"), row(&RegionEntry::name, "name"));
template <>
constexpr auto json::rows<RegionList> = std::tuple(row(&RegionList::regions, "regions", listOf("region")));

template <>
constexpr auto json::rows<DialinNumberEntry> = std::tuple(row(&DialinNumberEntry::number, "number"),
                                                          row(&DialinNumberEntry::typeName, "type_name"),
                                                          row(&DialinNumberEntry::regionName, "region_name"),
                                                          row(&DialinNumberEntry::countryName, "country_name"),
                                                          row(&DialinNumberEntry::locationName, "location_name"));
template <>
constexpr auto json::rows<DialinNumberList> = std::tuple(row(&DialinNumberList::dialinNumbers, "dialin_numbers",
                                                             listOf("dialin_number")));

template <>
constexpr auto json::rows<AddressEntry> = std::tuple(row(&AddressEntry::addressID, "address_id"),
                                                     row(&AddressEntry::protocol, "protocol"),
                                                     row(&AddressEntry::name, "name"),
                                                     row(&AddressEntry::sipUserName, "sip_user_name", optional),
                                                     row(&AddressEntry::ipAddress, "ip_address"));
template <>
constexpr auto json::rows<AddressList> = std::tuple(row(&AddressList::count, "count"),
                                                    row(&AddressList::addresses, "addresses", listOf("address")));

template <>
constexpr auto json::rows<BoxConfigurations> =
    std::tuple(row(&BoxConfigurations::isDisableEditBoxAccount, "is_disable_edit_box_account"),
               row(&BoxConfigurations::isDisableEditBoxNetwork, "is_disable_edit_box_network"),
               row(&BoxConfigurations::isDisableEditBoxProxy, "is_disable_edit_box_proxy"),
               row(&BoxConfigurations::isDisableEditBoxUpdate, "is_disable_edit_box_update"),
               row(&BoxConfigurations::isDisableBoxUpdateNotification, "is_disable_box_update_notification"),
               row(&BoxConfigurations::isDisableBoxAutoUpdate, "is_disable_box_auto_update"),
               row(&BoxConfigurations::isDisableWindowsAutoUpdate, "is_disable_windows_auto_update"));

namespace {

using ApiError = core::conference::DovanApiRequestBase::ApiError;

/// Reads the configurations only if they are published.
void readPublishedConfigurations(BoxConfiguration& to, const json::value& from) {
  const bool isPublished = json::get<std::int32_t>(from, "is_publish", json::numericText) != 0;
  if (isPublished) to.configurations = json::get<BoxConfigurations>(from, "configurations");
}

}  // namespace

template <>
constexpr auto json::rows<BoxConfiguration> = std::tuple(row(&BoxConfiguration::updateDatetime, "update_datetime"),
                                                         custom(readPublishedConfigurations));

template <>
constexpr auto json::rows<ApiError> = std::tuple(row(&ApiError::errorMsg, "error_msg"),
                                                 row(&ApiError::errorCd, "error_info/error_cd"),
                                                 row(&ApiError::method, "error_info/method"));

namespace ovra5::core {
namespace {

using network::IWebServiceClient;
using network::utilities::emit;

/// A request with form fields whose reply is an envelope around the action's own data.
class DovanAPIRequestBase : public network::utilities::WebServiceRequest {
 public:
  using WebServiceRequest::WebServiceRequest;
  ~DovanAPIRequestBase() override {  // the fields may hold a password or the session's key
    for (auto& [name, content] : fields) explicit_bzero(content.data(), content.size());
  }

  http::Body createContent() const override {
    if (files.empty()) return http::encodeForm(fields);
    return http::Multipart{fields, files};
  }

  void onResponse(IWebServiceClient& client, long status, const std::string& body) override {
    try {
      json::value envelope;
      std::string error;
      if (!json::parse(body, envelope, error)) throw std::runtime_error("parse error.");
      if (json::get<std::int32_t>(envelope, "status") != 0) {
        parseResponse(client, status, envelope.get("data"));
      } else {
        ApiError failure;
        json::read(failure, envelope);
        emit(apiError, client, status, failure);
      }
    } catch (const std::exception&) {  // from reading the reply; `emit` catches those of the slots
      emit(parseError, client, status, body);
    }
  }

  dovanportal::Fields fields, files;
  boost::signals2::signal<void(IWebServiceClient&, long, const ApiError&)> apiError;
  boost::signals2::signal<void(IWebServiceClient&, long, const std::string&)> parseError;

 private:
  /// Raises the complete signal, or throws when the data can't be read.
  virtual void parseResponse(IWebServiceClient& client, long status, const json::value& data) = 0;
};

/// An action whose data are read by the rows of `Response`.
template <class Response>
class ActionRequest : public DovanAPIRequestBase {
 public:
  using DovanAPIRequestBase::DovanAPIRequestBase;
  boost::signals2::signal<void(IWebServiceClient&, long, const Response&)> complete;

 private:
  void parseResponse(IWebServiceClient& client, long status, const json::value& data) override {
    Response response;
    json::read(response, data);
    emit(complete, client, status, response);
  }
};

class AliveRequest : public network::utilities::WebServiceRequest {
 public:
  AliveRequest() : WebServiceRequest("/emp.html") {}
  void onResponse(IWebServiceClient& client, long status, const std::string&) override {
    emit(complete, client, status);
  }
  boost::signals2::signal<void(IWebServiceClient&, long)> complete;
};

}  // namespace

namespace network {

WebServiceRequestBase::WebServiceRequestBase(std::unique_ptr<utilities::WebServiceRequest> request)
    : holder_(std::make_shared<std::unique_ptr<utilities::WebServiceRequest>>(std::move(request))) {}

boost::signals2::connection WebServiceRequestBase::connectIoErrorSignal(const IoErrorSlot& slot) const {
  return unwrap().ioError.connect(slot);
}
boost::signals2::connection WebServiceRequestBase::connectCancelSignal(const CancelSlot& slot) const {
  return unwrap().cancelled.connect(slot);
}

std::unique_ptr<utilities::WebServiceRequest> WebServiceRequestBase::release() { return std::move(*holder_); }

utilities::WebServiceRequest& WebServiceRequestBase::unwrap() const {
  if (!*holder_) throw std::logic_error("the web request has been executed");
  return **holder_;
}

}  // namespace network

namespace conference {

boost::signals2::connection DovanApiRequestBase::connectApiErrorSignal(const ApiErrorSlot& slot) const {
  return static_cast<DovanAPIRequestBase&>(unwrap()).apiError.connect(slot);
}
boost::signals2::connection DovanApiRequestBase::connectParseErrorSignal(const ParseErrorSlot& slot) const {
  return static_cast<DovanAPIRequestBase&>(unwrap()).parseError.connect(slot);
}

}  // namespace conference

namespace dovanportal {

AliveCheck::AliveCheck() : WebServiceRequestBase(std::make_unique<AliveRequest>()) {}
boost::signals2::connection AliveCheck::connectCompleteSignal(const CompleteSlot& slot) const {
  return static_cast<AliveRequest&>(unwrap()).complete.connect(slot);
}

template <class Response>
PortalAction<Response>::PortalAction(const char* path, const char* action, Fields fields)
    : DovanApiRequestBase(std::make_unique<ActionRequest<Response>>(path)) {
  fields[action] = "";
  fields["output_type"] = "json";
  static_cast<DovanAPIRequestBase&>(unwrap()).fields = std::move(fields);
}

template <class Response>
boost::signals2::connection PortalAction<Response>::connectCompleteSignal(const CompleteSlot& slot) const {
  return static_cast<ActionRequest<Response>&>(unwrap()).complete.connect(slot);
}

template <class Response>
void PortalAction<Response>::setParameter(const char* field, const Text& content) {
  auto& fields = static_cast<DovanAPIRequestBase&>(unwrap()).fields;
  if (content) {
    fields[field] = *content;
  } else {
    fields.erase(field);
  }
}

template <class Response>
void PortalAction<Response>::setFile(const char* part, const std::string& path) {
  static_cast<DovanAPIRequestBase&>(unwrap()).files[part] = path;
}

template class PortalAction<Accepted>;
template class PortalAction<AccountLogin>;
template class PortalAction<PinCodeLogin>;
template class PortalAction<RoomList>;
template class PortalAction<RoomStatus>;
template class PortalAction<CountryList>;
template class PortalAction<BoxPlan>;
template class PortalAction<MeetingStart>;
template class PortalAction<RegionList>;
template class PortalAction<DialinNumberList>;
template class PortalAction<AddressList>;
template class PortalAction<BoxConfiguration>;

}  // namespace dovanportal
}  // namespace ovra5::core
