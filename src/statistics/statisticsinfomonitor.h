// Tells the application at regular intervals how the meeting's media do, with the names that the meeting shows.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "base/timer/timerservice.h"
#include "ktlite/eventsinks.h"
#include "src/adjust/ktclientadjuster.h"
#include "src/application/calltracker.h"
#include "src/darod/irxderiduzuviz.h"

namespace ovra5::core::conference {

class StatisticsInfoMonitor final : public boost::enable_shared_from_this<StatisticsInfoMonitor> {
 public:
  StatisticsInfoMonitor(boost::shared_ptr<IRxDeridUzuviz> adapter,
                        boost::shared_ptr<adjust::IKtClientAdjuster> adjuster,
                        boost::shared_ptr<ApplicationCallTracker> callTracker,
                        boost::weak_ptr<IClientEventSink> eventSink, rxcpp::observe_on_one_worker coordination,
                        std::shared_ptr<Clock> clock = TimerService::instance());

  /// Follows who joins and leaves; statistics of others are left out. False when it does so already.
  bool startSubscription();
  void stopSubscription();  ///< forgets all participants, and ends the notices too

  /// The first notice follows at once. True also when they come already; false when the statistics cannot be read.
  bool startStatisticsInfo();
  /// The interval, 5 seconds at first, counts from the end of one reading to the next; a new one from the next reading
  /// on. Without a positive one they follow each other without a pause.
  bool startStatisticsInfo(std::int32_t intervalMs);
  bool stopStatisticsInfo();  ///< always true

  // What the meeting's signalling says about its participants.
  void updateParticipantStatus(const KtParticipantInfo_tag& participant);
  void updateParticipantStatusList(const KtParticipantInfo_tag* const* participants, int count);
  void removeParticipantStatus(const KtParticipantInfo_tag& participant);
  /// Before a join. At the end of a meeting it would be too early: a last notice may still name its supervisors.
  void clearParticipantStatus();

 private:
  using Statistics = std::shared_ptr<const KtDarodStatisticsInfo>;

  struct StackParticipant {
    std::string key, name;
  };
  struct MeetingParticipant {
    std::string displayName;
    bool isVisible = true;  // supervisors are not
  };

  bool updateDarodStatisticsInfo();
  void scheduleReading(const ManagerLifecycle::Run& run, const rxcpp::schedulers::worker& worker);
  void onGetStatisticsInfo(const ManagerLifecycle::Run& run, const rxcpp::schedulers::worker& worker);
  void notify(const Statistics& statistics, const IRxDeridUzuviz::Participants& participants,
              const KtInternalInformation_tag& information);

  const std::string* shownName(const std::string& key, const std::string& name) const;
  void applyParticipantNames(KtDarodStatisticsInfo& statistics) const;
  std::vector<std::string> makeParticipantNameList(const IRxDeridUzuviz::Participants& participants) const;

  const boost::shared_ptr<IRxDeridUzuviz> adapter_;
  const boost::shared_ptr<adjust::IKtClientAdjuster> adjuster_;
  const SinkBox<IClientEventSink> sink_;
  const rxcpp::observe_on_one_worker coordination_;
  const std::shared_ptr<Clock> clock_;
  const rxcpp::subjects::behavior<Statistics> statistics_{nullptr};
  std::atomic<std::int32_t> intervalMs_ = 5000;

  mutable std::mutex mutex_;                                                 // guards the rest
  std::unordered_map<std::string, StackParticipant> stackParticipants_;      // by user id
  std::unordered_map<std::string, MeetingParticipant> meetingParticipants_;  // by participant id
  Clock::TaskId nextReading_;

  ManagerLifecycle subscription_{""}, cycle_{""};
};

}  // namespace ovra5::core::conference
