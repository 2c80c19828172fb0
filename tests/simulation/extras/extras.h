// People without a client of their own, who fill a meeting of the loopback service.
//
//   simulation::Extras extras(service.meetings(), signalling, "room-1");
//   extras.join("ada", "Ada");
//   extras.setCamera("ada", true);
#pragma once

#include <cstdint>
#include <list>
#include <mutex>
#include <string>

#include "loopback/listener.h"
#include "loopback/signalling/signalling.h"

namespace simulation {

/// In the signalling they are participants like all others. Their pictures are drawn by the simulated conference of
/// each client, which learns here who is there: joining clients are sent to this port for their media.
class Extras {
 public:
  Extras(loopback::Meetings& meetings, loopback::Signalling& signalling, const std::string& roomID);

  void join(const std::string& id, const std::string& name);
  void leave(const std::string& id);
  void setCamera(const std::string& id, bool isOn);
  void setShare(const std::string& id, bool isOn);
  void speak(const std::string& id);                           ///< aloud, and so to the head of the list
  void write(const std::string& id, const std::string& text);  ///< in the chat

 private:
  struct Extra {
    std::string id, name;
    bool hasCamera = false, hasShare = false;
  };
  /// Gives a copy of what the change leaves. Throws std::out_of_range when nobody is called that.
  template <class Change>
  Extra change(const std::string& id, Change apply);
  std::string list() const;
  void serve(int socket);

  loopback::Signalling& signalling_;
  std::string meetingID_;
  mutable std::mutex mutex_;
  std::list<Extra> extras_;  ///< whoever spoke last is the first
  loopback::Listener listener_;
};

}  // namespace simulation
