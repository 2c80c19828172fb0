// The session with the meeting service, which every join needs.
#include <cstdlib>

#include "platform/system/system.h"
#include "src/ktclientimpl/attempt.h"
#include "src/ktclientimpl/errordescriptions.h"
#include "src/ktclientimpl/joining.h"
#include "src/ktclientimpl/processstate.h"

namespace ovra5 {
namespace {

constexpr WebRequestErrors kStartSession{
    .name = "Start Conference Session",
    .category = KT_CATEGORY_SESSION,
    .notSent = 140000,
    .notJson = 140100,
    .incomplete = 140200,
    .refused = 140300,
    .notStarted = 140000,
    .texts = {.notSent = "Start Conference Session HTTP Request Send failed.\n",
              .notJson = "Start Conference Session http Response Data JsonParse Failed.\n",
              .incomplete = "Start Conference Session : failed (not filled with data).\n",
              .status = "Start Conference Session : response error. status(%s) \n",
              .description = "Start Conference Session : response error. description(%s) \n"}};
constexpr std::int32_t kSessionTooLate = 510000;

// The service's statuses that stand in place of a session.
constexpr char kUpdateRequired[] = "308", kMaintenance[] = "309";

std::string osVersion() {
  const auto version = platform::osVersion().value_or(platform::OsVersion());
  return std::to_string(version.major) + '.' + std::to_string(version.minor) + '.' + std::to_string(version.build);
}

long long numberIn(const std::string& text) { return std::strtoll(text.c_str(), nullptr, 10); }

void store(SessionValues& values, const KtStartConferenceSession& reply) {
  values.sessionToken.set(reply.token);
  values.userRole = reply.session.userRole;
  values.isSourceControlled = reply.session.userRole == KT_ROLE_SUPERVISOR;
  values.hasLobby = reply.logo.connectionType == 1;
  values.isAnonymous =
      !reply.session.requireNameInput && !reply.anonymousLabelKey.empty() && !reply.anonymousLabel.empty();
  values.updatesClientData = reply.enableUpdateClientData;
}

/// Each assignment may call the application's slots.
void store(ApplicationCallTracker& callTracker, PermissionProperties& to, const SessionPermissions& from) {
  const auto assign = [&](ObservableBitArray<32>& area, std::uint32_t bits) { callTracker.call([&] { area = bits; }); };
  assign(to.conferenceOperation, from.conferenceOperation);
  assign(to.quickEnquete, from.quickEnquete);
  assign(to.sharing, from.sharing);
  assign(to.cameraDevice, from.cameraDevice);
  assign(to.microphoneDevice, from.microphoneDevice);
  assign(to.speakerDevice, from.speakerDevice);
  assign(to.roomSetting, from.roomSetting);
  assign(to.whiteboard, from.whiteboard);
  assign(to.feature, from.feature);
}

}  // namespace

bool Joining::beginSession(const std::string& url, const std::string& token, const std::string& version,
                           const std::string& uuid) {
  const auto attempt = std::make_shared<Attempt>();
  if (!core_.session.begin(kBeginSession, attempt)) return false;
  auto& values = core_.values;
  for (auto* const text : {&values.sessionToken, &values.conferenceId, &values.selfParticipantId,
                           &values.liveServerAddress, &values.contentAddress, &values.massimageServerAddress})
    text->set("");
  values.password.set({});
  values.survey.set({});
  values.serviceUrl.set(url);

  KT_LOG(logLevel::Info, "request startSession.\n");
  const auto request = boost::make_shared<KtStartConferenceSession>(token, version, uuid, platformType(), osVersion());
  const bool isStarted =
      sendWebRequest(core_, kStartSession, request,
                     [attempt](ClientCore& core, const KtStartConferenceSession& reply, const WebOutcome& outcome) {
                       core.joining.onSession(attempt, reply, outcome);
                     });
  if (!isStarted) rejectBeginSession(attempt, logNotStarted(kStartSession).error);
  return true;
}

void Joining::onSession(const AttemptPtr& attempt, const KtStartConferenceSession& reply, const WebOutcome& outcome) {
  KT_LOG(logLevel::Info, "response startSession (%1.3lf[sec]).\n", outcome.seconds);
  if (!core_.session.isLatest(attempt)) return;  // another session has begun meanwhile
  const auto& sink = core_.sinks->client;
  if (outcome) {
    acceptSession(attempt, reply);
  } else if (reply.filled && reply.status == kUpdateRequired) {
    core_.session.advance(attempt, kSessionRefused);
    sink.notify(&IClientEventSink::onRequireVersionUpdate, reply.requireVersion.c_str());
  } else if (reply.filled && reply.status == kMaintenance) {
    // The state stays as it is until the application leaves.
    sink.notify(&IClientEventSink::onMaintenanceNotice, numberIn(reply.maintenanceStartTime),
                numberIn(reply.maintenanceEndTime));
  } else {
    logFailure(kStartSession, outcome);
    rejectBeginSession(attempt, outcome.error);
  }
}

void Joining::acceptSession(const AttemptPtr& attempt, const KtStartConferenceSession& reply) {
  const auto& sink = core_.sinks->client;
  // Stored before the state changes, so that a ready session always has its permissions. Their slots may leave.
  if (core_.session.isAt(attempt, kSessionAccepted.required))
    store(*core_.sinks->callTracker, *core_.values.permissions, reply.permissions);
  if (core_.session.advance(attempt, kSessionAccepted, [&] { store(core_.values, reply); })) {
    sink.notify(&IClientEventSink::onBeginSessionSuccess, reply.session, reply.logo);
  } else if (core_.session.isLatest(attempt)) {
    const KtErrorInfo_tag reason{KT_CATEGORY_SESSION, KT_LEVEL_REQUEST, kSessionTooLate, {}, {}};
    core_.notices.noticeStatusRequest("onBeginSessionFailed", reason);
    sink.notify(&IClientEventSink::onBeginSessionFailed, withDescription(reason));
  }
}

void Joining::rejectBeginSession(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  core_.notices.noticeStatusRequest("rejectBeginSession", reason);
  core_.session.advance(attempt, kSessionRefused);
  core_.sinks->client.notify(&IClientEventSink::onBeginSessionFailed, withDescription(reason));
}

}  // namespace ovra5
