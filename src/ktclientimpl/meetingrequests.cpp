#include "src/ktclientimpl/meetingrequests.h"

#include "ktlite/errors.h"
#include "src/ktclientimpl/webexchange.h"

namespace ovra5 {
namespace {

using Sink = IClientEventSink;

/// A request whose failures have an event of their own.
struct RequestKind {
  WebRequestErrors errors;
  const char* succeeded;
  const char* refused = nullptr;  ///< a line before the service's words
  void (Sink::*failed)(const KtErrorInfo_tag&);
  bool tellsTransfer = false;  ///< the application also hears why a transfer failed
};

// clang-format off
constexpr RequestKind kCreateSurvey{
    .errors = {"Create Enquete", KT_CATEGORY_SURVEY_CREATION, 170000, 170100, 170200, 170300, 170400,
               {.notSent = "Create Enquete Event HTTP Request Send NG.\n",
                .notJson = "Create Enquete Event HTTP Response Data JsonParse NG.\n",
                .incomplete = "Create Enquete: failed (not filled with data).\n",
                .status = "Create Enquete : response error. status(%s).\n",
                .description = "Create Enquete : response error. description(%s).\n",
                .notStarted = "Create Enquete: failed (sendAsync Function Call failure).\n"}},
    .succeeded = "Create Enquete : HTTP Request Send to Portal Server.\n",
    .failed = &Sink::onCreateQuickEnqueteFailed};

constexpr RequestKind kListSurveys{
    .errors = {"Get EnqueteList", KT_CATEGORY_SURVEY_LIST, 150000, 150100, 150200, 150300, 150400,
               {.notSent = "Get EnqueteList Event HTTP Request Send NG.\n",
                .notJson = "Get EnqueteList Event HTTP Response Data JsonParse NG.\n",
                .incomplete = "Get EnqueteList: failed (not filled with data).\n",
                .status = "Get EnqueteList : response error. status(%s).\n",
                .description = "Get EnqueteList : response error. description(%s).\n",
                .notStarted = "Get EnqueteList: failed (sendAsync Function Call failure).\n"}},
    .succeeded = "Get EnqueteList : HTTP Request Send to Portal Server.\n",
    .failed = &Sink::onGetQuickEnqueteListFailed};

constexpr RequestKind kReadSurvey{
    .errors = {"Get EnqueteDetail", KT_CATEGORY_SURVEY_DETAIL, 160000, 160100, 160200, 160300, 160400,
               {.notSent = "Get EnqueteDetail Event HTTP Request Send NG.\n",
                .notJson = "Get EnqueteDetail Event HTTP Response Data JsonParse NG.\n",
                .incomplete = "Get EnqueteDetail: failed (not filled with data).\n",
                .status = "Get EnqueteDetail : response error. status(%s).\n",
                .description = "Get EnqueteDetail : response error. description(%s).\n",
                .notStarted = "Get EnqueteDetail: failed (sendAsync Function Call failure).\n"}},
    .succeeded = "Get EnqueteDetail : HTTP Request Send to Portal Server.\n",
    .failed = &Sink::onGetQuickEnqueteDetailFailed};

constexpr RequestKind kListAddresses{
    .errors = {"video Address List", KT_CATEGORY_LOOKUP, 180000, 180100, 180200, 180300, 180400,
               {.notSent = "video Address List HTTP Request Send NG.\n",
                .notJson = "video Address List HTTP Response Data JsonParse NG.\n",
                .incomplete = "video Address List : failed (not filled with data).\n",
                .status = "status(%s)",
                .description = "description(%s)",
                .notStarted = "video Address List: failed (sendAsync Function Call failure).\n"}},
    .succeeded = "videoAddressListRequest : HTTP Request Send to Portal Server.",
    .refused = "videoAddressListRequest Failed.",
    .failed = &Sink::onAsyncError,
    .tellsTransfer = true};

constexpr RequestKind kListCountries{
    .errors = {"Country Codes List Request", KT_CATEGORY_LOOKUP, 190000, 190100, 190200, 190300, 190400,
               {.notSent = "Country Codes List Request HTTP Request Send NG.\n",
                .notJson = "Country Codes List Request HTTP Response Data JsonParse NG.\n",
                .incomplete = "Country Codes List Request : failed (not filled with data).\n",
                .status = "status(%s)",
                .description = "description(%s)",
                .notStarted = "Country Codes List Request : failed (sendAsync Function Call failure).\n"}},
    .succeeded = "Country Codes List Request : HTTP Request Send to Portal Server.",
    .refused = "getCountryCodesListRequest Failed.",
    .failed = &Sink::onAsyncError,
    .tellsTransfer = true};

constexpr RequestKind kListLanguages{
    .errors = {"Get Speech Language List Request", KT_CATEGORY_LOOKUP, 141000, 141100, 141200, 141300, 141400,
               {.notSent = "Get Speech Language List Request HTTP Request Send NG.\n",
                .notJson = "Get Speech Language List Request HTTP Response Data JsonParse NG.\n",
                .incomplete = "Get Speech Language List Request : failed (not filled with data).\n",
                .status = "status(%s)",
                .description = "description(%s)",
                .notStarted = "Get Speech Language List Request : failed (sendAsync Function Call failure).\n"}},
    .succeeded = "Get Speech Language List Request : HTTP Request Send to Portal Server.",
    .refused = "Get Speech Language List Request Failed.",
    .failed = &Sink::onAsyncError,
    .tellsTransfer = true};

// These two report success and failure through one event.
constexpr WebRequestErrors kInvite{
    "Send Invitation Mail", KT_CATEGORY_INVITATION, 120000, 120100, 120200, 120400, 120500,
    {.notSent = "Send Invitation Mail Event HTTP Request Send NG.\n",
     .notJson = "Send Invitation Mail Event HTTP Response Data JsonParse NG.\n",
     .incomplete = "Send Invitation Mail: failed (not filled with data).\n",
     .status = "Send Invitation Mail : response error. status(%s).\n",
     .description = "Send Invitation Mail : response error. description(%s).\n",
     .notStarted = "Send Invite Mail: failed (sendAsync Function Call failure).\n"}};

constexpr WebRequestErrors kCallOut{
    .name = "Callout Legacy Device",
    .texts = {.notSent = "Callout Legacy Device Event HTTP Request Send NG.\n",
              .notJson = "Callout Legacy Device Event HTTP Response Data JsonParse NG.\n",
              .incomplete = "Callout Legacy Device : failed (not filled with data).\n",
              .status = "Callout Legacy Device : response error. status(%s).\n",
              .description = "Callout Legacy Device : response error. description(%s).\n",
              .notStarted = "Callout Legacy Device : failed (sendAsync Function Call failure).\n"}};
// clang-format on

constexpr std::int32_t kInvited = 120600, kNoAddress = 120300;
constexpr char kStatusNoAddress[] = "701";

/// The application hears the service's status but never its description.
KtErrorInfo_tag errorToTell(const WebOutcome& outcome, bool tellsTransfer) {
  auto error = outcome.error;
  error.description.clear();
  if (outcome.kind != WebOutcome::Refused && !tellsTransfer) error.additional.clear();
  return error;
}

/// `deliver(sink, reply)` tells the application of a success; whatever goes wrong is reported here.
template <class Request, class Deliver>
bool sendOrReport(ClientCore& core, const RequestKind& kind, const boost::shared_ptr<Request>& request,
                  Deliver deliver) {
  const auto report = [&kind](ClientCore& to, const WebOutcome& outcome) {
    to.sinks->client.notify(kind.failed, errorToTell(outcome, kind.tellsTransfer));
  };
  const auto answered = [&kind, report, deliver](ClientCore& to, const Request& reply, const WebOutcome& outcome) {
    if (outcome) {
      KT_LOG(logLevel::Info, "%s", kind.succeeded);
      deliver(to.sinks->client, reply);
      return;
    }
    if (outcome.kind == WebOutcome::Refused && kind.refused) KT_LOG(logLevel::Error, "%s", kind.refused);
    logFailure(kind.errors, outcome);
    report(to, outcome);
  };
  const bool isStarted = sendWebRequest(core, kind.errors, request, answered);
  if (!isStarted) report(core, logNotStarted(kind.errors));
  return isStarted;
}

/// Also writes the outcome to the log.
KtErrorInfo_tag invitationResult(const std::string& mailAddress, const WebOutcome& outcome) {
  if (outcome) {
    KT_LOG(logLevel::Info, "Send Invitation Mail : HTTP Request Send to Portal Server. (Mail Address = %s).\n",
           mailAddress.c_str());
    return {KT_CATEGORY_INVITATION, KT_LEVEL_REQUEST, kInvited, "200", {}};
  }
  auto error = errorToTell(outcome, false);
  if (error.additional == kStatusNoAddress) {
    KT_LOG(logLevel::Error, "Send Invitation Mail : failed (Email Address is Empty).\n");
    error.errorNumber = kNoAddress;
  } else {
    logFailure(kInvite, outcome);
  }
  return error;
}

const char* speechLanguageKind(std::int32_t type) {
  enum { Source = 1, Translation = 2 };
  if (type == Source) return "source";
  return type == Translation ? "trans" : "";
}

}  // namespace

// ---- templates of surveys

bool MeetingRequests::mayAskForSurveys() const {
  if (core_.session.isJoined()) return true;
  KT_LOG(logLevel::Error, "No Login Status.\n");
  return false;
}

bool MeetingRequests::createSurvey(const KtEnqueteInfo_tag& info, std::uint32_t choiceCount,
                                   const std::vector<std::string>& choices, bool save) {
  if (!mayAskForSurveys()) return false;
  const auto request =
      boost::make_shared<KtCreateQuickEnquete>(core_.values.sessionToken.get(), info, choiceCount, choices, save);
  return sendOrReport(core_, kCreateSurvey, request, [](const auto& sink, const auto& reply) {
    sink.notify(&Sink::onCreateQuickEnquete, reply.quickEnqueteID);
  });
}

bool MeetingRequests::listSurveys(const KtEnqueteListFilter_tag& filter) {
  if (!mayAskForSurveys()) return false;
  const auto request = boost::make_shared<KtGetQuickEnqueteList>(core_.values.sessionToken.get(), filter);
  return sendOrReport(core_, kListSurveys, request, [](const auto& sink, const auto& reply) {
    sink.notify(&Sink::onGetQuickEnqueteList, reply.enquetes);
  });
}

bool MeetingRequests::readSurvey(const std::string& id) {
  if (!mayAskForSurveys()) return false;
  const auto request = boost::make_shared<KtGetQuickEnqueteDetail>(core_.values.sessionToken.get(), id);
  return sendOrReport(core_, kReadSurvey, request, [](const auto& sink, const auto& reply) {
    sink.notify(&Sink::onGetQuickEnqueteDetail, reply.enquete, reply.attributes);
  });
}

// ---- bringing others in

bool MeetingRequests::invite(const std::string& mailAddress) {
  const auto report = [mailAddress](ClientCore& core, const KtErrorInfo_tag& result) {
    core.sinks->client.notify(&Sink::onSendInviteMailResult, result, result.additional.c_str(), mailAddress.c_str());
  };
  // The service expects the address encoded once more than the rest of the form.
  const auto request = boost::make_shared<KtSendInvitationMail>(
      core_.values.sessionToken.get(), core_.values.conferenceId.get(), http::escape(mailAddress));
  const bool isStarted =
      sendWebRequest(core_, kInvite, request, [=](ClientCore& core, const auto&, const WebOutcome& outcome) {
        report(core, invitationResult(mailAddress, outcome));
      });
  if (!isStarted) report(core_, logNotStarted(kInvite).error);
  return isStarted;
}

bool MeetingRequests::callOut(const std::string& address, const std::string& type, const std::string& sipId) {
  if (!core_.session.isJoined()) return false;
  const auto request = boost::make_shared<KtCalloutLegacyDevice>(core_.values.sessionToken.get(),
                                                                 core_.values.conferenceId.get(), type, address, sipId);
  const bool isStarted =
      sendWebRequest(core_, kCallOut, request, [=](ClientCore& core, const auto&, const WebOutcome& outcome) {
        if (outcome) KT_LOG(logLevel::Info, "Callout Legacy Device : HTTP Request Send to Portal Server.\n");
        logFailure(kCallOut, outcome);
        core.sinks->client.notify(&Sink::onCalloutLegacyDeviceResult, static_cast<bool>(outcome), address);
      });
  if (!isStarted) logFailure(kCallOut, {WebOutcome::NotStarted, {}});
  return isStarted;
}

// ---- lists to choose from

bool MeetingRequests::listVideoAddresses(const std::string& sortKey, const std::string& sortType) {
  if (!core_.session.isJoined()) return false;
  const auto request = boost::make_shared<KtVideoAddressList>(core_.values.sessionToken.get(), sortKey, sortType);
  return sendOrReport(core_, kListAddresses, request, [=](const auto& sink, const auto& reply) {
    KT_LOG(logLevel::Info, "sortKey = %s, sortType = %s", sortKey.c_str(), sortType.c_str());
    sink.notify(&Sink::onVideoAddressList, reply.addresses);
  });
}

bool MeetingRequests::listCountries(const std::string& language) {
  if (!core_.session.isJoined()) return false;
  const auto request = boost::make_shared<KtCounryCodesList>(core_.values.sessionToken.get(), language);
  return sendOrReport(core_, kListCountries, request, [=](const auto& sink, const auto& reply) {
    KT_LOG(logLevel::Info, "langage = %s", language.c_str());
    sink.notify(&Sink::onCountryCodesList, reply.countries, reply.yourCountryIndex);
  });
}

bool MeetingRequests::listSpeechLanguages(std::int32_t type) {
  const auto refuse = [](const char* reason) {
    KT_LOG(logLevel::Info, "speechLangGetRequest NG.");
    KT_LOG(logLevel::Info, "%s", reason);
    return false;
  };
  const auto state = core_.session.state();
  if (state == SessionState::Idle || state == SessionState::SessionStarting)
    return refuse("Can not send in the current status.");
  if (core_.values.serviceUrl.get().empty()) return refuse("Unknown Server Address or Unknown Proxy Settings.");

  const char* const kind = speechLanguageKind(type);
  KT_LOG(logLevel::Info, "Get Speech Language List Request Type           : %d", type);
  KT_LOG(logLevel::Info, "Get Speech Language List Request Type(String)   : %s", kind);
  const auto request = boost::make_shared<KtGetSpeechLang>(core_.values.sessionToken.get(), kind);
  return sendOrReport(core_, kListLanguages, request, [=](const auto& sink, const auto& reply) {
    KT_LOG(logLevel::Info, "langage = %d", type);
    sink.notify(&Sink::onSpeechLangList, reply.speechLangType, reply.sourceLanguages, reply.translationLanguages);
  });
}

}  // namespace ovra5
