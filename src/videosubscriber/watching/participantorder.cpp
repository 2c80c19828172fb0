#include "src/videosubscriber/watching/participantorder.h"

#include <algorithm>
#include <string_view>
#include <unordered_set>

namespace ovra5::core::conference {
namespace {

using Person = boost::shared_ptr<Participant>;

std::unordered_set<std::string_view> keysOf(const ParticipantOrder& people) {
  std::unordered_set<std::string_view> keys;
  keys.reserve(people.size());
  for (const Person& each : people) keys.insert(each->key);
  return keys;
}

auto find(ParticipantOrder& people, const Person& person) {
  return std::find_if(people.begin(), people.end(), [&](const Person& each) { return each->key == person->key; });
}

/// Gives `first` one of the places, at the cost of whoever has left or else of the lowest ranked one.
void giveProtectedPlace(const Person& first, ParticipantOrder& places, ParticipantOrder& waiting,
                        const ParticipantOrder& current, const std::unordered_set<std::string_view>& present) {
  if (find(places, first) != places.end()) return;
  auto place =
      std::find_if(places.begin(), places.end(), [&](const Person& each) { return !present.contains(each->key); });
  const auto seat = find(waiting, first);
  if (place != places.end()) {
    if (seat != waiting.end()) waiting.erase(seat);
  } else {
    const auto protectedKeys = keysOf(places);
    const auto lowest = std::find_if(current.rbegin(), current.rend(),
                                     [&](const Person& each) { return protectedKeys.contains(each->key); });
    place = find(places, *lowest);
    if (seat != waiting.end()) {
      *seat = *lowest;
    } else {
      waiting.push_back(*lowest);
    }
  }
  *place = first;
}

}  // namespace

ParticipantOrder arrangeParticipants(const ParticipantOrder& previous, const ParticipantOrder& current,
                                     bool isActiveSpeakerMode, std::size_t maxViewCount) {
  const std::size_t placeCount = std::min(previous.size(), maxViewCount);
  if (placeCount < 2 || current.empty()) return current;

  const auto present = keysOf(current), known = keysOf(previous);
  const auto isPresent = [&](const Person& each) { return present.contains(each->key); };
  const auto behind = previous.begin() + std::ptrdiff_t(placeCount);
  ParticipantOrder places(previous.begin(), behind), waiting;
  std::copy_if(behind, previous.end(), std::back_inserter(waiting), isPresent);

  const Person& first = current.front();
  giveProtectedPlace(first, places, waiting, current, present);
  if (isActiveSpeakerMode) {
    const auto foremost = find(places, previous.front()), speaker = find(places, first);
    if (foremost != places.end()) std::iter_swap(foremost, speaker);
  }

  // Newcomers are served before those who have been waiting.
  ParticipantOrder next;
  std::copy_if(current.begin() + 1, current.end(), std::back_inserter(next),
               [&](const Person& each) { return !known.contains(each->key); });
  next.insert(next.end(), waiting.begin(), waiting.end());

  ParticipantOrder arranged;
  arranged.reserve(current.size());
  auto served = next.begin();
  for (const Person& each : places) {
    if (isPresent(each)) {
      arranged.push_back(each);
    } else if (served != next.end()) {
      arranged.push_back(*served++);
    }
  }
  arranged.insert(arranged.end(), served, next.end());
  return arranged;
}

ParticipantOrder withFormerLeader(const ParticipantOrder& previous, ParticipantOrder current) {
  const auto present = keysOf(current);
  const auto leader =
      std::find_if(previous.begin(), previous.end(), [&](const Person& each) { return present.contains(each->key); });
  if (leader == previous.end()) return current;
  const auto place = find(current, *leader);
  std::rotate(current.begin(), place, place + 1);
  return current;
}

}  // namespace ovra5::core::conference
