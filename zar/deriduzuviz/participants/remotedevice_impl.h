// What a participant's cameras, shares and microphones have in common.
#pragma once

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/zartask/notifier.h"
#include "zar/deriduzuviz/participants/remotevideo.h"
#include "zar/deriduzuviz/participants/showplan.h"

// The constructor reads id, name and label through setup.source, so source has to be declared
// after them: it is moved out of the setup last. The label also uses name, which must stay ahead
// of it; a name "Desk" of the party "Ann" gives "Ann (Desk)".
struct DarodRemoteDevice {
  explicit DarodRemoteDevice(DarodRemoteDeviceSetup setup)
      : id(ZarRemoteSourceGetDescription(*setup.source)->id),
        name(ZarRemoteSourceGetDescription(*setup.source)->name),
        label(ZarRemoteParticipantGetIdentity(*ZarRemoteSourceGetParticipant(*setup.source)).displayName + " (" + name +
              ")"),
        participant(std::move(setup.participant)),
        owner(std::move(setup.owner)),
        clock(std::move(setup.clock)),
        source(std::move(setup.source)) {}

  /// With the lock held. Nothing when the device has no statistics to give.
  std::optional<std::int32_t> msSinceLastFrame(ovra5::Clock::Time now) const {
    using namespace std::chrono_literals;
    // Covers both a disabled device and one that hasn't had a frame yet.
    if (!source || !lastFrame) return std::nullopt;
    const auto age = std::chrono::duration_cast<std::chrono::milliseconds>(now - lastFrame->arrival);
    if (age > 100s) return std::nullopt;
    // Callers may read the clock before they take the lock, so a frame can arrive later than now;
    // its age would be negative and counts as 0. The limit above keeps the value at 100000 or
    // less, well within 32 bits.
    return static_cast<std::int32_t>(std::max(age, 0ms).count());
  }

  const std::string id, name, label;
  const std::weak_ptr<DarodParticipant> participant;
  const std::weak_ptr<DarodRoomOrCall> owner;
  const std::shared_ptr<ovra5::Clock> clock;

  // Guards source and lastFrame, and what the devices built on this add as changing state.
  mutable std::mutex lock;
  ZarNotifier requests;                     ///< sent in the order in which they were decided
  std::shared_ptr<ZarRemoteSource> source;  ///< null once it is disabled
  std::optional<DarodFrameArrival> lastFrame;
};

/// A list that frames read without holding the lock: a change makes another.
template <class Stream>
using DarodStreamList = std::shared_ptr<const std::vector<std::shared_ptr<Stream>>>;

// Without an argument it makes an empty list, so that a list can be dereferenced from the start.
template <class Stream>
DarodStreamList<Stream> DarodStreamListOf(std::vector<std::shared_ptr<Stream>> streams = {}) {
  return std::make_shared<const std::vector<std::shared_ptr<Stream>>>(std::move(streams));
}

// The caller holds the device's lock. A frame that took the old list goes on reading it unchanged,
// and the old list goes when its last reader lets go.
template <class Stream>
void DarodStreamListAdd(DarodStreamList<Stream>& list, std::shared_ptr<Stream> stream) {
  auto streams = *list;
  streams.push_back(std::move(stream));
  list = DarodStreamListOf(std::move(streams));
}

template <class Stream>
void DarodStreamListRemove(DarodStreamList<Stream>& list, const std::shared_ptr<Stream>& stream) {
  auto streams = *list;
  // A null or unknown stream matches nothing, and the new list then has the same contents.
  std::erase(streams, stream);
  list = DarodStreamListOf(std::move(streams));
}

inline void DarodRemoteSourceRequest(ZarRemoteSource& source, DarodShowPlan::Request request) {
  using enum DarodShowPlan::Request;
  if (request == Show) ZarRemoteSourceShow(source, std::nullopt);
  if (request == Stop) ZarRemoteSourceStop(source);
  if (request == Hide) ZarRemoteSourceHide(source);
}
