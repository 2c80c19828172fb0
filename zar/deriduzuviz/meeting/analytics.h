// Tells a collector how sign-ins and meetings went. Requests are sent and forgotten. Any thread may call.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "zar/deriduzuviz/meeting/usageevent.h"

struct ZarAnalytics;

struct ZarAnalyticsSettings {
  std::string collectUrl{};  ///< where events go, without a query
  std::string appVersion{};
};

/// It sends nothing until it is started.
std::shared_ptr<ZarAnalytics> ZarAnalyticsConstruct(ZarAnalyticsSettings settings);

enum class ZarAnalyticsServiceType {
  Google,         ///< takes events, by its measurement protocol
  DeduzEduradod,  ///< takes documents
};

struct ZarAnalyticsService {
  ZarAnalyticsServiceType type{};
  std::string serverUrl{};   ///< for documents
  std::string trackingId{};  ///< for events; empty: the default
  std::string clientId{};
};

/// False without a client id or an address. A second start changes nothing, and is true when it names the same service.
bool ZarAnalyticsStart(ZarAnalytics& analytics, ZarAnalyticsService service);

/// They go with every event while they aren't empty.
void ZarAnalyticsSetInfo(ZarAnalytics& analytics, const std::string& hostUrl, const std::string& userType);

// Each is false unless its kind of service is started and the request was taken.
bool ZarAnalyticsSendAction(ZarAnalytics& analytics, ZarAnalyticsEventAction action);
bool ZarAnalyticsDeduzEduradodSendData(ZarAnalytics& analytics, const std::string& json);

// ---- Called by tests alone ----

void ZarAnalyticsStop(ZarAnalytics& analytics);

/// Without an action: all of them. At first every one is sent.
void ZarAnalyticsSetEventEnabled(ZarAnalytics& analytics, std::optional<ZarAnalyticsEventAction> action,
                                 bool isEnabled);
std::map<ZarAnalyticsEventAction, bool> ZarAnalyticsGetEventTable(ZarAnalytics& analytics);
