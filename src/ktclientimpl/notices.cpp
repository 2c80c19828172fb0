#include "src/ktclientimpl/notices.h"

#include <algorithm>
#include <optional>

#include "ktlite/statistics.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/ktclientimpl/processstate.h"
#include "src/ktclientimpl/webexchange.h"

namespace ovra5 {
namespace {

constexpr WebRequestErrors kNoticeStatus{
    .name = "Notice Status Request",
    .texts = {.notSent = "Notice Status Request HTTP Request Send NG.\n",
              .notJson = "Notice Status Request HTTP Response Data JsonParse NG.\n",
              .incomplete = "Notice Status Request : failed (not filled with data).\n",
              .status = "Response Message status(%s)",
              .description = "Response Message description(%s)",
              .notStarted = "Notice Status Request : failed (sendAsync Function Call failure).\n"}};
constexpr WebRequestErrors kUpdateClientData{
    .name = "Update Client Data",
    .texts = {.notSent = "Update Client Data : HTTP Request Send failed.\n",
              .notJson = "Update Client Data : http Response Data JsonParse Failed.\n",
              .incomplete = "Update Client Data : failed (not filled with data).\n",
              .status = "Update Client Data : response error. status(%s) \n",
              .description = "Update Client Data : response error. description(%s) \n"}};

/// Error numbers that everyday use brings.
constexpr std::int32_t kEveryday[] = {
    KT_ERROR_LEFT,
    200,     // the signalling has closed in order
    130400,  // the password is missing
    130600,  // the name is invalid
    130700,  // the password is invalid
};

/// What one status notice says.
struct Notice {
  ClientDescription client;
  std::string event;
  KtErrorInfo_tag reason;

  bool isComplete() const {
    return client.osType != 0 && !client.osName.empty() && !client.osVersion.empty() && !client.appVersion.empty() &&
           !event.empty() && reason.errorNumber != 0;
  }

  /// For a notice that the service hasn't got.
  void log() const {
    KT_LOG(logLevel::Error, "osType [%d]", client.osType);
    KT_LOG(logLevel::Error, "osName [%s]", client.osName.c_str());
    KT_LOG(logLevel::Error, "osVersion [%s]", client.osVersion.c_str());
    KT_LOG(logLevel::Error, "appVersion [%s]", client.appVersion.c_str());
    KT_LOG(logLevel::Error, "eventType [%s]", event.c_str());
    KT_LOG(logLevel::Error, "errorNumber[%d]", reason.errorNumber);
    KT_LOG(logLevel::Error, "status[%s]", reason.additional.c_str());
    KT_LOG(logLevel::Error, "description[%s]", reason.description.c_str());
  }
};

void logAnswer(const Notice& notice, const WebOutcome& outcome) {
  if (outcome) {
    KT_LOG(logLevel::Info, "Notice Status Request : HTTP Request Send to Portal Server.");
    return;
  }
  const bool isRefused = outcome.kind == WebOutcome::Refused;
  if (isRefused) KT_LOG(logLevel::Error, "Notice Status Request Failed.");
  logFailure(kNoticeStatus, outcome);
  if (isRefused) KT_LOG(logLevel::Error, "Notice Status Request Data.");
  notice.log();
}

/// The media router in use. Nothing when the stack doesn't tell, and then the log says why.
std::optional<std::string> readRouterName(core::conference::RxDeridUzuviz* adapter) {
  const auto missing = [](const char* why) {
    KT_LOG(logLevel::Error, "Update Client Data : %s", why);
    return std::nullopt;
  };
  KtDarodStatisticsInfo statistics;
  if (!adapter) return missing("No RxDeridUzuviz");
  if (!adapter->readStatisticsInformation(statistics)) return missing("Failed to read stats info of darod");
  if (statistics.userStats.empty()) return missing("No user stats");
  const auto& rooms = statistics.userStats.front().roomStats;
  if (rooms.empty()) return missing("No room stats");
  if (rooms.front().reflectorId.empty()) return missing("No darod router fqdn");
  return rooms.front().reflectorId;
}

}  // namespace

void Notices::set(std::string Texts::*member, std::string text) {
  const std::lock_guard lock(mutex_);
  (texts_.*member).swap(text);
}
void Notices::setOsName(const std::string& name) { set(&Texts::osName, name); }
void Notices::setOsVersion(const std::string& version) { set(&Texts::osVersion, version); }
void Notices::setAppVersion(const std::string& version) { set(&Texts::appVersion, version); }
void Notices::setDevice(const std::string& device) { set(&Texts::device, device); }
void Notices::setEnabled(bool isEnabled) {
  const std::lock_guard lock(mutex_);
  isEnabled_ = isEnabled;
}

void Notices::noticeStatusRequest(const std::string& event, const KtErrorInfo_tag& reason) {
  std::unique_lock lock(mutex_);
  const bool isEnabled = isEnabled_;
  const Notice notice{
      {platformType(), texts_.osName, texts_.osVersion, texts_.appVersion, texts_.device}, event, reason};
  lock.unlock();

  if (std::ranges::count(kEveryday, reason.errorNumber) > 0) {
    KT_LOG(logLevel::Error, "No need to call noticeStatusRequest for the error number [%d] ", reason.errorNumber);
    return;
  }
  if (!isEnabled) {
    KT_LOG(logLevel::Error, "Skip Notice Status Request. Need to call setNoticeStatusRequest(true) in advance.");
    return;
  }
  if (!notice.isComplete()) {
    KT_LOG(logLevel::Error, "Skip Notice Status Request due to lack of needed information");
    notice.log();
    return;
  }
  const auto request =
      boost::make_shared<KtNoticeStatus>(core_.values.sessionToken.get(), notice.client, event, reason);
  const auto answered = [notice](ClientCore&, const KtNoticeStatus&, const WebOutcome& outcome) {
    logAnswer(notice, outcome);
  };
  if (sendWebRequest(core_, kNoticeStatus, request, answered)) return;
  logNotStarted(kNoticeStatus);
  notice.log();
}

void Notices::sendUpdateClientData() {
  if (!core_.values.updatesClientData) {
    KT_LOG(logLevel::Info, "Update Client Data : disabled");
    return;
  }
  // Posted, since reading the statistics takes the stack a while. The meeting may be another one by then.
  core_.post(
      [conferenceId = core_.values.conferenceId.get(), token = core_.values.sessionToken.get()](ClientCore& core) {
        const auto router = readRouterName(core.logic.adapter().get());
        if (!router) return;
        KT_LOG(logLevel::Info, "Update Client Data : darod router fqdn = %s", router->c_str());
        KT_LOG(logLevel::Info, "request updateClientData.\n");
        sendWebRequest(core, kUpdateClientData, boost::make_shared<KtUpdateClientData>(conferenceId, token, *router),
                       [](ClientCore&, const KtUpdateClientData&, const WebOutcome& outcome) {
                         KT_LOG(logLevel::Info, "response updateClientData (%1.3lf[sec]).\n", outcome.seconds);
                         logFailure(kUpdateClientData, outcome);
                       });
      });
}

}  // namespace ovra5
