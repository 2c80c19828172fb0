// Who is in the meeting, with their cameras and shared windows.
#pragma once

#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "src/darod/participant.h"
#include "src/darod/remotedevicemanager.h"
#include "src/darod/run.h"

namespace ovra5::core::conference {

/// Turns the stack's reports of participants into streams, and tells the managers of their devices.
class DarodParticipantManager {
 public:
  using Person = boost::shared_ptr<Participant>;

  explicit DarodParticipantManager(const rxcpp::observe_on_one_worker& coordination)
      : cameras(coordination), windowShares(coordination) {}

  const rxcpp::subjects::subject<Person> localJoined, remoteJoined, remoteLeft;
  const rxcpp::subjects::behavior<std::list<Person>> dynamicParticipants{std::list<Person>()};
  DarodRemoteCameraManager cameras;
  DarodRemoteWindowShareManager windowShares;

  void onParticipantJoined(DarodRun& run, const std::shared_ptr<DarodParticipant>& participant);
  void onParticipantLeft(DarodRun& run, const std::shared_ptr<DarodParticipant>& participant);
  void onDynamicParticipantChanged(DarodRun& run, const std::vector<std::shared_ptr<DarodParticipant>>& participants);
  /// Reports everybody as having left whom the stack hasn't reported by then.
  void onMeetingOver(DarodRun& run);

  // Both empty for somebody who isn't in the meeting.
  Person findRemoteParticipant(const std::shared_ptr<DarodParticipant>& participant) const;
  Person findRemoteParticipantWithKey(const std::string& key) const;

  /// Forgets everybody without an event.
  void stop(VirezIzidizira& connector);

 private:
  using Table = std::map<std::string, Person>;  // by id
  void leave(DarodRun& run, const Person& participant);

  mutable std::mutex mutex_;
  Table local_, remote_;
};

}  // namespace ovra5::core::conference
