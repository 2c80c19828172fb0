#include "src/ktclientimpl/notices.h"

#include <algorithm>

#include "ktlite/statistics.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/ktclientimpl/processstate.h"
#include "src/ktclientimpl/webexchange.h"

namespace ovra5 {
namespace {

constexpr WebQuestion kNoticeStatus{"Notice Status Request"}, kUpdateClientData{"Update Client Data"};

// Leaving, and what a participant has to type in.
constexpr std::int32_t kEveryday[] = {600000, 130400, 200, 130700, 130600};

std::string routerName(const KtDarodStatisticsInfo& statistics) {
  if (statistics.userStats.empty() || statistics.userStats.front().roomStats.empty()) return {};
  return statistics.userStats.front().roomStats.front().reflectorId;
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

void Notices::sendStatus(const std::string& event, const KtErrorInfo_tag& reason) {
  std::unique_lock lock(mutex_);
  const bool isEnabled = isEnabled_;
  const ClientDescription client{platformType(), texts_.osName, texts_.osVersion, texts_.appVersion, texts_.device};
  lock.unlock();
  const char* const obstacle =
      std::find(std::begin(kEveryday), std::end(kEveryday), reason.errorNumber) != std::end(kEveryday)
          ? "No need to call it for this error number"
      : !isEnabled ? "Need to call setNoticeStatusRequest(true) in advance."
      : client.osType == 0 || client.osName.empty() || client.osVersion.empty() || client.appVersion.empty() ||
              reason.errorNumber == 0
          ? "lack of needed information"
          : nullptr;
  KT_LOG(logLevel::Info, "%s : %s %d, %s, %s%s%s", kNoticeStatus.name, event.c_str(), reason.errorNumber,
         reason.additional.c_str(), reason.description.c_str(), obstacle ? ". Skipped : " : "",
         obstacle ? obstacle : "");
  if (obstacle) return;
  ask(core_, kNoticeStatus, boost::make_shared<KtNoticeStatus>(core_.values.sessionToken.get(), client, event, reason),
      [](ClientCore&, KtNoticeStatus&, const WebOutcome&) {});
}

void Notices::sendClientData() {
  if (!core_.values.updatesClientData) return;
  core_.post([](ClientCore& core) {
    KtDarodStatisticsInfo statistics;
    const auto adapter = core.logic.adapter();
    const bool isRead = adapter && adapter->readStatisticsInformation(statistics);
    const std::string router = isRead ? routerName(statistics) : "";
    if (router.empty()) {
      KT_LOG(logLevel::Error, "%s : No darod router fqdn", kUpdateClientData.name);
      return;
    }
    ask(core, kUpdateClientData,
        boost::make_shared<KtUpdateClientData>(core.values.conferenceId.get(), core.values.sessionToken.get(), router),
        [](ClientCore&, KtUpdateClientData&, const WebOutcome&) {});
  });
}

}  // namespace ovra5
