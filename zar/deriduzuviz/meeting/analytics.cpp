#include "zar/deriduzuviz/meeting/analytics.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <set>

#include "zar/deriduzuviz/meeting/log.h"
#include "zar/networkservice/networkservice.h"

struct ZarAnalytics {
  explicit ZarAnalytics(ZarAnalyticsSettings settings) : settings(std::move(settings)) {}

  const ZarAnalyticsSettings settings;

  std::mutex lock{};
  std::optional<ZarAnalyticsService> service{};  ///< while it is started
  std::shared_ptr<ZarNetworkService> network{};  ///< from the first start on
  std::string hostUrl{}, userType{};
  std::set<ZarAnalyticsEventAction> disabled{};
};

namespace {

using ovra5::http::escape;
using Type = ZarAnalyticsServiceType;

constexpr char kDefaultTrackingId[] = "UA-00000000-1";

/// In the order of the enumeration. Each begins with the name of its category.
constexpr std::string_view kActions[] = {
    "LoginSuccess",
    "LoginAttempt",
    "LoginFailedAuthentication",
    "LoginFailedConnect",
    "LoginFailedResponseTimeout",
    "LoginFailedMiscError",
    "LoginFailedWebProxyAuthRequired",
    "LoginFailedUnsupportedTenantVersion",
    "UserTypeGuest",
    "UserTypeRegularToken",
    "UserTypeRegularPassword",
    "UserTypeRegularSaml",
    "UserTypeRegularExtdata",
    "JoinConferenceSuccess",
    "JoinConferenceAttempt",
    "JoinConferenceReconnectRequests",
    "JoinConferenceFailedConnectionError",
    "JoinConferenceFailedWrongPin",
    "JoinConferenceFailedRoomFull",
    "JoinConferenceFailedRoomDisabled",
    "JoinConferenceFailedConferenceLocked",
    "JoinConferenceFailedUnknownError",
    "ConferenceEndLeft",
    "ConferenceEndBooted",
    "ConferenceEndSignalingConnectionLost",
    "ConferenceEndMediaConnectionLost",
    "ConferenceEndUnknownError",
};
constexpr std::string_view kCategories[] = {"Login", "UserType", "JoinConference", "ConferenceEnd"};

std::string describe(const ZarAnalyticsService& service) {
  return std::string("serviceType : ZAR_ANALYTICSSERVICETYPE_") +
         (service.type == Type::Google ? "Google" : "DeduzEduradod") + ", Server Url : " + service.serverUrl +
         ", Tracking Id : " + service.trackingId + ", Client Id : " + service.clientId;
}

/// Under the lock.
std::string eventUrl(const ZarAnalytics& analytics, std::string_view action) {
  std::string url = analytics.settings.collectUrl + "?v=1&t=event";
  const auto add = [&url](const char* name, std::string_view value) {
    if (!value.empty()) url.append("&").append(name).append("=").append(escape(value));
  };
  add("tid", analytics.service->trackingId);
  add("ec", *std::ranges::find_if(kCategories, [&](auto category) { return action.starts_with(category); }));
  add("ea", action);
  add("cid", analytics.service->clientId);
  add("ul", "en-us");
  add("de", "UTF-8");
  if (!analytics.settings.appVersion.empty()) add("an", "DeridUzuviz Binary");
  add("av", analytics.settings.appVersion);
  add("cd1", analytics.hostUrl);
  add("cd2", analytics.userType);
  add("z", std::to_string(std::chrono::steady_clock::now().time_since_epoch().count()));  // against caches
  return url;
}

template <class MakeRequest>
bool send(ZarAnalytics& analytics, Type type, MakeRequest makeRequest) {
  std::unique_lock guard(analytics.lock);
  if (!analytics.service || analytics.service->type != type) return false;
  ZarNetworkServiceRequest request = makeRequest();
  const auto network = analytics.network;
  guard.unlock();
  const auto ignore = [](auto&&...) {};
  if (ZarNetworkServiceHttpRequestASync(*network, std::move(request), ignore) == ZarNetworkServiceResult::Ok)
    return true;
  ZAR_LOG(ZarAnalyticsLog, Error, "Failed to send data");
  return false;
}

}  // namespace

std::shared_ptr<ZarAnalytics> ZarAnalyticsConstruct(ZarAnalyticsSettings settings) {
  return std::make_shared<ZarAnalytics>(std::move(settings));
}

bool ZarAnalyticsStart(ZarAnalytics& analytics, ZarAnalyticsService service) {
  const bool takesEvents = service.type == Type::Google;
  if (service.clientId.empty() || (takesEvents ? analytics.settings.collectUrl : service.serverUrl).empty()) {
    ZAR_LOG(ZarAnalyticsLog, Error, "Failed to start Analytics service, %s", describe(service).c_str());
    return false;
  }
  std::unique_lock guard(analytics.lock);
  if (const auto running = analytics.service) {
    guard.unlock();
    ZAR_LOG(ZarAnalyticsLog, Warning,
            "Analytics service already started with %s, please stop it before starting again with %s",
            describe(*running).c_str(), describe(service).c_str());
    return running->type == service.type &&
           (takesEvents ? service.trackingId.empty() || service.trackingId == running->trackingId
                        : service.serverUrl == running->serverUrl);
  }
  if (service.trackingId.empty()) service.trackingId = kDefaultTrackingId;
  analytics.service = service;
  if (!analytics.network)
    analytics.network = ZarNetworkServiceConstruct({.productVersion = analytics.settings.appVersion});
  guard.unlock();
  ZAR_LOG(ZarAnalyticsLog, Info, "Analytics service is started with %s", describe(service).c_str());
  return true;
}

void ZarAnalyticsStop(ZarAnalytics& analytics) {
  std::unique_lock guard(analytics.lock);
  const bool wasStarted = std::exchange(analytics.service, std::nullopt).has_value();
  guard.unlock();
  if (wasStarted) {
    ZAR_LOG(ZarAnalyticsLog, Info, "Analytics service is stopped");
  } else {
    ZAR_LOG(ZarAnalyticsLog, Warning, "Analytics service already stopped");
  }
}

void ZarAnalyticsSetInfo(ZarAnalytics& analytics, const std::string& hostUrl, const std::string& userType) {
  ZAR_LOG(ZarAnalyticsLog, Info, "Set info for analytics, hostUrl : %s, userType : %s", hostUrl.c_str(),
          userType.c_str());
  const std::lock_guard guard(analytics.lock);
  analytics.hostUrl = hostUrl;
  analytics.userType = userType;
}

void ZarAnalyticsSetEventEnabled(ZarAnalytics& analytics, std::optional<ZarAnalyticsEventAction> action,
                                 bool isEnabled) {
  const std::lock_guard guard(analytics.lock);
  for (int code = 0; code < std::ssize(kActions); ++code) {
    const auto one = static_cast<ZarAnalyticsEventAction>(code);
    if (action && action != one) continue;
    isEnabled ? void(analytics.disabled.erase(one)) : void(analytics.disabled.insert(one));
  }
}

std::map<ZarAnalyticsEventAction, bool> ZarAnalyticsGetEventTable(ZarAnalytics& analytics) {
  const std::lock_guard guard(analytics.lock);
  std::map<ZarAnalyticsEventAction, bool> table;
  for (int code = 0; code < std::ssize(kActions); ++code) {
    const auto action = static_cast<ZarAnalyticsEventAction>(code);
    table[action] = !analytics.disabled.contains(action);
  }
  return table;
}

bool ZarAnalyticsSendAction(ZarAnalytics& analytics, ZarAnalyticsEventAction action) {
  if (const std::lock_guard guard(analytics.lock); analytics.disabled.contains(action)) return false;
  return send(analytics, Type::Google, [&] {
    return ZarNetworkServiceRequest{.url = eventUrl(analytics, kActions[static_cast<int>(action)]),
                                    .method = ZarNetworkServiceMethod::Get};
  });
}

bool ZarAnalyticsDeduzEduradodSendData(ZarAnalytics& analytics, const std::string& json) {
  return send(analytics, Type::DeduzEduradod, [&] {
    return ZarNetworkServiceRequest{
        .url = analytics.service->serverUrl, .body = json, .contentType = "application/json"};
  });
}
