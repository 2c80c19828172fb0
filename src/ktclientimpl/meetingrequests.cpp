#include "src/ktclientimpl/meetingrequests.h"

#include <utility>

#include "src/ktclientimpl/webexchange.h"

namespace ovra5 {
namespace {

using Sink = IClientEventSink;
using FailureEvent = void (Sink::*)(const KtErrorInfo_tag&);

constexpr WebQuestion kCreateSurvey{"Create Enquete", 30150, 170000, 170100, 170200, 170300, 170400};
constexpr WebQuestion kListSurveys{"Get EnqueteList", 30130, 150000, 150100, 150200, 150300, 150400};
constexpr WebQuestion kReadSurvey{"Get EnqueteDetail", 30140, 160000, 160100, 160200, 160300, 160400};
constexpr WebQuestion kInvite{"Send Invitation Mail", 30000, 120000, 120100, 120200, 120400, 120500};
constexpr WebQuestion kCallOut{"Callout Legacy Device"};
constexpr WebQuestion kListAddresses{"Video Address List", 30160, 180000, 180100, 180200, 180300, 180400};
constexpr WebQuestion kListCountries{"Country Codes List Request", 30160, 190000, 190100, 190200, 190300, 190400};
constexpr WebQuestion kListLanguages{"Get Speech Language List", 30160, 141000, 141100, 141200, 141300, 141400};

constexpr std::int32_t kInvited = 120600, kNoAddress = 120300;

/// Only the service's answer is put in words for the application; what a transfer says is told where `tellsTransfer`.
KtErrorInfo_tag told(const WebOutcome& outcome, bool tellsTransfer) {
  auto error = outcome.error;
  error.description.clear();
  const bool isTransfer = outcome.kind == WebOutcome::NotSent || outcome.kind == WebOutcome::NotJson;
  if (isTransfer && !tellsTransfer) error.additional.clear();
  return error;
}

/// Asks, and reports through `failed` whatever goes wrong.
template <class Request, class Answered>
bool askOrReport(ClientCore& core, const WebQuestion& question, bool tellsTransfer, FailureEvent failed,
                 const boost::shared_ptr<Request>& request, Answered answered) {
  const auto report = [tellsTransfer, failed](ClientCore& to, const WebOutcome& outcome) {
    to.sinks->client.notify(failed, told(outcome, tellsTransfer));
  };
  const bool isAsked =
      ask(core, question, request, [report, answered](ClientCore& to, const Request& reply, const WebOutcome& outcome) {
        outcome ? answered(to.sinks->client, reply) : report(to, outcome);
      });
  if (!isAsked) report(core, notStarted(question));
  return isAsked;
}

}  // namespace

bool MeetingRequests::isJoined() const { return core_.session.state() == SessionState::Joined; }

bool MeetingRequests::createSurvey(const KtEnqueteInfo_tag& info, std::uint32_t choiceCount,
                                   const std::vector<std::string>& choices, bool save) {
  return isJoined() && askOrReport(core_, kCreateSurvey, false, &Sink::onCreateQuickEnqueteFailed,
                                   boost::make_shared<KtCreateQuickEnquete>(core_.values.sessionToken.get(), info,
                                                                            choiceCount, choices, save),
                                   [](const SinkBox<Sink>& sink, const KtCreateQuickEnquete& reply) {
                                     sink.notify(&Sink::onCreateQuickEnquete, reply.quickEnqueteID);
                                   });
}

bool MeetingRequests::listSurveys(const KtEnqueteListFilter_tag& filter) {
  return isJoined() && askOrReport(core_, kListSurveys, false, &Sink::onGetQuickEnqueteListFailed,
                                   boost::make_shared<KtGetQuickEnqueteList>(core_.values.sessionToken.get(), filter),
                                   [](const SinkBox<Sink>& sink, const KtGetQuickEnqueteList& reply) {
                                     sink.notify(&Sink::onGetQuickEnqueteList, reply.enquetes);
                                   });
}

bool MeetingRequests::readSurvey(const std::string& id) {
  return isJoined() && askOrReport(core_, kReadSurvey, false, &Sink::onGetQuickEnqueteDetailFailed,
                                   boost::make_shared<KtGetQuickEnqueteDetail>(core_.values.sessionToken.get(), id),
                                   [](const SinkBox<Sink>& sink, const KtGetQuickEnqueteDetail& reply) {
                                     sink.notify(&Sink::onGetQuickEnqueteDetail, reply.enquete, reply.attributes);
                                   });
}

bool MeetingRequests::invite(const std::string& mailAddress) {
  const auto report = [mailAddress](ClientCore& core, const WebOutcome& outcome) {
    auto error = outcome ? KtErrorInfo_tag{kInvite.category, 2, kInvited, "200", {}} : told(outcome, false);
    if (outcome.kind == WebOutcome::Refused && error.additional == "701") error.errorNumber = kNoAddress;
    core.sinks->client.notify(&Sink::onSendInviteMailResult, error, error.additional.c_str(), mailAddress.c_str());
  };
  // The service expects the address encoded once more than the rest of the form.
  const auto request = boost::make_shared<KtSendInvitationMail>(
      core_.values.sessionToken.get(), core_.values.conferenceId.get(), http::escape(mailAddress));
  const bool isAsked = ask(
      core_, kInvite, request,
      [report](ClientCore& core, const KtSendInvitationMail&, const WebOutcome& outcome) { report(core, outcome); });
  if (!isAsked) report(core_, notStarted(kInvite));
  return isAsked;
}

bool MeetingRequests::callOut(const std::string& address, const std::string& type, const std::string& sipId) {
  return isJoined() &&
         ask(core_, kCallOut,
             boost::make_shared<KtCalloutLegacyDevice>(core_.values.sessionToken.get(), core_.values.conferenceId.get(),
                                                       type, address, sipId),
             [address](ClientCore& core, const KtCalloutLegacyDevice&, const WebOutcome& outcome) {
               core.sinks->client.notify(&Sink::onCalloutLegacyDeviceResult, static_cast<bool>(outcome), address);
             });
}

bool MeetingRequests::listVideoAddresses(const std::string& sortKey, const std::string& sortType) {
  return isJoined() &&
         askOrReport(core_, kListAddresses, true, &Sink::onAsyncError,
                     boost::make_shared<KtVideoAddressList>(core_.values.sessionToken.get(), sortKey, sortType),
                     [](const SinkBox<Sink>& sink, const KtVideoAddressList& reply) {
                       sink.notify(&Sink::onVideoAddressList, reply.addresses);
                     });
}

bool MeetingRequests::listCountries(const std::string& language) {
  return isJoined() && askOrReport(core_, kListCountries, true, &Sink::onAsyncError,
                                   boost::make_shared<KtCounryCodesList>(core_.values.sessionToken.get(), language),
                                   [](const SinkBox<Sink>& sink, const KtCounryCodesList& reply) {
                                     sink.notify(&Sink::onCountryCodesList, reply.countries, reply.yourCountryIndex);
                                   });
}

bool MeetingRequests::listSpeechLanguages(std::int32_t type) {
  const auto state = core_.session.state();
  if (state == SessionState::Idle || state == SessionState::SessionStarting || core_.values.serviceUrl.get().empty()) {
    KT_LOG(logLevel::Info, "speechLangGetRequest NG. Can not send in the current status.");
    return false;
  }
  return askOrReport(core_, kListLanguages, true, &Sink::onAsyncError,
                     boost::make_shared<KtGetSpeechLang>(core_.values.sessionToken.get(), type == 1   ? "source"
                                                                                          : type == 2 ? "trans"
                                                                                                      : ""),
                     [](const SinkBox<Sink>& sink, const KtGetSpeechLang& reply) {
                       sink.notify(&Sink::onSpeechLangList, reply.speechLangType, reply.sourceLanguages,
                                   reply.translationLanguages);
                     });
}

}  // namespace ovra5
