#include "tests/simulation/extras/extras.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

#include "loopback/json.h"
#include "loopback/webapis.h"

namespace simulation {
namespace {

using loopback::array, loopback::Json, loopback::object;

constexpr std::chrono::milliseconds kBetweenLooks(20);

}  // namespace

Extras::Extras(loopback::Meetings& meetings, loopback::Signalling& signalling, const std::string& roomID)
    : signalling_(signalling), listener_([this](int socket) { serve(socket); }) {
  meetings.with([&](loopback::State& state) {
    state.grantMedia = [address = "https://127.0.0.1:" + std::to_string(listener_.port()) + '/'](auto&, auto&) {
      return loopback::MediaAccess{address, "loopback", "loopback", "key"};
    };
    auto& room = state.rooms.at(roomID);
    if (room.meetingID.empty()) room.meetingID = loopback::newName("meeting");
    meetingID_ = room.meetingID;
  });
}

void Extras::join(const std::string& id, const std::string& name) {
  {
    const std::lock_guard lock(mutex_);
    extras_.push_back({id, name});
  }
  signalling_.act(meetingID_, id, name, "JoinConference",
                  object({{"participantStatus", object({{"cameraMuted", "true"}, {"microphoneMuted", "false"}})}}));
}

void Extras::leave(const std::string& id) {
  if (change(id, [](Extra&) {}).hasShare) setShare(id, false);
  {
    const std::lock_guard lock(mutex_);
    extras_.remove_if([&](const Extra& each) { return each.id == id; });
  }
  signalling_.act(meetingID_, id, "", "RemoveFromConference", "");
}

void Extras::setCamera(const std::string& id, bool isOn) {
  const auto extra = change(id, [&](Extra& each) { each.hasCamera = isOn; });
  signalling_.act(meetingID_, id, extra.name, "UpdateParticipantStatus",
                  object({{"update", object({{"cameraMuted", isOn ? "false" : "true"}})}}));
}

void Extras::setShare(const std::string& id, bool isOn) {
  const auto extra = change(id, [&](Extra& each) { each.hasShare = isOn; });
  signalling_.act(meetingID_, id, extra.name, isOn ? "WillStartSharing" : "WillStopSharing",
                  object({{"display_name", extra.name}, {"type", "Application"}}));
}

void Extras::speak(const std::string& id) {
  change(id, [](Extra&) {});
  const std::lock_guard lock(mutex_);
  std::stable_partition(extras_.begin(), extras_.end(), [&](const Extra& each) { return each.id == id; });
}

void Extras::write(const std::string& id, const std::string& text) {
  signalling_.act(meetingID_, id, change(id, [](Extra&) {}).name, "SendMessage", text);
}

template <class Change>
Extras::Extra Extras::change(const std::string& id, Change apply) {
  const std::lock_guard lock(mutex_);
  for (auto& extra : extras_) {
    if (extra.id != id) continue;
    apply(extra);
    return extra;
  }
  throw std::out_of_range("nobody is called " + id);
}

/// One line.
std::string Extras::list() const {
  const std::lock_guard lock(mutex_);
  const auto describe = [](const Extra& extra) {
    return object({{"id", extra.id}, {"name", extra.name}, {"camera", extra.hasCamera}, {"share", extra.hasShare}});
  };
  return Json(array(extras_, describe)).serialize() + '\n';
}

/// Tells the whole list, and again whenever it has changed, until the far end goes.
void Extras::serve(int socket) {
  std::string told;
  char byte;
  do {
    const auto now = list();
    if (now != told) send(socket, now.data(), now.size(), MSG_NOSIGNAL);
    told = now;
  } while (listener_.sleep(kBetweenLooks) && recv(socket, &byte, 1, MSG_DONTWAIT) != 0);
  close(socket);
}

}  // namespace simulation
