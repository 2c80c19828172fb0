#include "src/statistics/statisticsinfomonitor.h"

#include <algorithm>

#include "ktlite/statistics.h"

namespace ovra5::core::conference {

namespace {

void logIn(const char* operation) { KT_LOG(logLevel::Info, "[StatisticsInfoMonitor %s] ---> in", operation); }

void logOut(const char* operation, const char* outcome = "") {
  KT_LOG(logLevel::Info, "[StatisticsInfoMonitor %s] <--- out%s", operation, outcome);
}

}  // namespace

StatisticsInfoMonitor::StatisticsInfoMonitor(boost::shared_ptr<IRxDeridUzuviz> adapter,
                                             boost::shared_ptr<adjust::IKtClientAdjuster> adjuster,
                                             boost::shared_ptr<ApplicationCallTracker> callTracker,
                                             boost::weak_ptr<IClientEventSink> eventSink,
                                             rxcpp::observe_on_one_worker coordination, std::shared_ptr<Clock> clock)
    : adapter_(std::move(adapter)),
      adjuster_(std::move(adjuster)),
      sink_(std::move(callTracker), std::move(eventSink)),
      coordination_(std::move(coordination)),
      clock_(std::move(clock)) {}

// ---- participants

bool StatisticsInfoMonitor::startSubscription() {
  return subscription_.start([this](const auto& run) {
    pipeline({nullptr, run}, adapter_->rxRemoteParticipantJoined(), weak_from_this(),
             [](StatisticsInfoMonitor& self, const boost::shared_ptr<Participant>& joined) {
               const std::lock_guard held(self.mutex_);
               self.stackParticipants_[joined->signalingId] = {joined->key, joined->name};
             });
    pipeline({nullptr, run}, adapter_->rxRemoteParticipantLeft(), weak_from_this(),
             [](StatisticsInfoMonitor& self, const boost::shared_ptr<Participant>& left) {
               const std::lock_guard held(self.mutex_);
               self.stackParticipants_.erase(left->signalingId);
             });
    return true;
  });
}

void StatisticsInfoMonitor::stopSubscription() {
  subscription_.stop([this] {
    cycle_.unsubscribe();  // without the tables, supervisors would appear in the notices
    const std::lock_guard held(mutex_);
    stackParticipants_.clear();
    meetingParticipants_.clear();
  });
}

void StatisticsInfoMonitor::updateParticipantStatus(const KtParticipantInfo_tag& participant) {
  const std::lock_guard held(mutex_);
  meetingParticipants_[participant.participantId] = {participant.displayName,
                                                     participant.userRole != KT_ROLE_SUPERVISOR};
}

void StatisticsInfoMonitor::updateParticipantStatusList(const KtParticipantInfo_tag* const* participants, int count) {
  std::for_each(participants, participants + count, [this](const auto* each) { updateParticipantStatus(*each); });
}

void StatisticsInfoMonitor::removeParticipantStatus(const KtParticipantInfo_tag& participant) {
  if (participant.userRole == KT_ROLE_SUPERVISOR) return;  // the stack may still name them for a moment
  const std::lock_guard held(mutex_);
  meetingParticipants_.erase(participant.participantId);
}

void StatisticsInfoMonitor::clearParticipantStatus() {
  const std::lock_guard held(mutex_);
  meetingParticipants_.clear();
}

/// Null for a participant who isn't shown. Until the meeting has told a name, the stack's own one serves.
const std::string* StatisticsInfoMonitor::shownName(const std::string& key, const std::string& name) const {
  const auto found = meetingParticipants_.find(key);
  if (found == meetingParticipants_.end()) return &name;
  return found->second.isVisible ? &found->second.displayName : nullptr;
}

void StatisticsInfoMonitor::applyParticipantNames(KtDarodStatisticsInfo& statistics) const {
  const std::lock_guard held(mutex_);
  for (auto& user : statistics.userStats) {
    for (auto& room : user.roomStats) {
      std::erase_if(room.participantStats, [this](auto& participant) {
        const auto found = stackParticipants_.find(participant.userId);
        if (found == stackParticipants_.end()) return true;
        const auto* name = shownName(found->second.key, found->second.name);
        if (name) participant.resolvedName = *name;
        return name == nullptr;
      });
    }
  }
}

std::vector<std::string> StatisticsInfoMonitor::makeParticipantNameList(
    const IRxDeridUzuviz::Participants& participants) const {
  std::vector<std::string> names;
  const std::lock_guard held(mutex_);
  for (const auto& participant : participants) {
    if (const auto* name = shownName(participant->key, participant->name)) names.push_back(*name);
  }
  return names;
}

// ---- statistics

bool StatisticsInfoMonitor::startStatisticsInfo(std::int32_t intervalMs) {
  intervalMs_ = intervalMs;
  return startStatisticsInfo();
}

bool StatisticsInfoMonitor::startStatisticsInfo() {
  logIn(__func__);
  const bool isStarted = cycle_.start([this](const auto& run) {
    if (!updateDarodStatisticsInfo()) return false;
    const auto one = coordination_.pinned();
    pipeline({nullptr, run},
             statistics_.get_observable().combine_latest(one, adapter_->rxDynamicParticipants(),
                                                         adjuster_->rxInternalInformation()),
             weak_from_this(), std::mem_fn(&StatisticsInfoMonitor::notify));
    scheduleReading(run, one.create_worker());
    return true;
  });
  if (isStarted) {
    logOut(__func__);
    return true;
  }
  const bool wasStarted = cycle_.isRunning();
  logOut(__func__, wasStarted ? " : already started" : " : failed");
  return wasStarted;
}

bool StatisticsInfoMonitor::stopStatisticsInfo() {
  logIn(__func__);
  cycle_.stop([this] {
    std::unique_lock held(mutex_);
    const auto task = nextReading_;
    held.unlock();
    clock_->cancel(task);
    logOut("stopStatisticsInfo");
  });
  return true;
}

bool StatisticsInfoMonitor::updateDarodStatisticsInfo() {
  logIn(__func__);
  const auto statistics = std::make_shared<KtDarodStatisticsInfo>();
  const bool isRead = adapter_->readStatisticsInformation(*statistics);
  if (isRead) {
    applyParticipantNames(*statistics);
    statistics_.on_next(statistics);
  } else {
    KT_LOG(logLevel::Error, "Failed to read statistics infomation of the conferencing stack.\n");
  }
  logOut(__func__);
  return isRead;
}

void StatisticsInfoMonitor::scheduleReading(const ManagerLifecycle::Run& run, const rxcpp::schedulers::worker& worker) {
  const auto due = clock_->now() + std::chrono::milliseconds(std::max(0, intervalMs_.load()));
  // The worker does the reading, since the clock's thread serves every timer of the process.
  const auto task = clock_->callAt(due, [weak = weak_from_this(), run, worker] {
    worker.schedule([weak, run, worker] {
      if (const auto self = weak.lock()) self->onGetStatisticsInfo(run, worker);
    });
  });
  const std::lock_guard held(mutex_);
  nextReading_ = task;
}

void StatisticsInfoMonitor::onGetStatisticsInfo(const ManagerLifecycle::Run& run,
                                                const rxcpp::schedulers::worker& worker) {
  logIn(__func__);
  const auto pass = run.gate->enter();
  if (!pass) {  // stopped after the timer had expired; another cycle may have begun since
    if (cycle_.isRunning()) {
      KT_LOG(logLevel::Info, "Error Pattern : Timer Cnacel.");
    } else {
      logOut(__func__);
    }
    return;
  }
  KT_LOG(logLevel::Info, "No Error Data.");
  if (!updateDarodStatisticsInfo()) {
    cycle_.stop();  // until the application asks again
    return;
  }
  scheduleReading(run, worker);
  logOut(__func__);
}

void StatisticsInfoMonitor::notify(const Statistics& statistics, const IRxDeridUzuviz::Participants& participants,
                                   const KtInternalInformation_tag& information) {
  if (sink_.get().expired()) return;
  const KtConferenceStatisticsNotice notice{*statistics, makeParticipantNameList(participants), information};
  sink_.notify(&IClientEventSink::onConferenceStatisticsNotice, notice);
  KT_LOG(logLevel::Info, "onConferenceStatisticsNotice called");
}

}  // namespace ovra5::core::conference
