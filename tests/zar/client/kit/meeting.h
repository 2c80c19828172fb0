// Rooms that meet at a media router. Their memberships are scripted, and pass offers, requests and the roster on at
// once, one event after another.
#pragma once

#include <list>

#include "base/zartask/notifier.h"
#include "loopback/router/media/mediarouter.h"
#include "tests/kit/manualclock.h"
#include "tests/zar/client/kit/network.h"
#include "tests/zar/client/kit/person.h"
#include "zar/client/clientroom.h"

namespace test {

/// Notes a room's own events: "entered", "exited 0", "enabled", "failed 14", "disabled 2", "loudest bob" …
ZarRoomCallbacks roomCallbacksOf(Person& person);

class Meeting {
 public:
  struct Settings {
    /// Real time, UDP on 127.0.0.1, ICE and SRTP. Else a stepped clock and the network of network.h.
    bool real = false;
    std::string videoCodec = "filler";
    std::function<bool(const ZarCodec&)> takesCodec{};
  };

  struct Member : Person {
    using Person::Person;

    std::shared_ptr<ZarLocalSource> share(const std::string& device);
    /// As the door does it, step by step.
    bool enableMedia();
    bool show(const std::string& sourceName, const ZarShowRequest& request = {});

    std::shared_ptr<Leg> leg;
    std::shared_ptr<ZarRoom> room;
  };

  explicit Meeting(Settings settings);
  ~Meeting();

  /// Adds somebody who has entered the room, but has no media yet.
  Member& add(const std::string& name, double tone = 440);
  /// Adds somebody with media, who shares these devices.
  Member& join(const std::string& name, double tone = 440,
               const std::vector<std::string>& devices = {"microphone", "camera"});

  /// Everybody captures, and time passes.
  void run(std::chrono::milliseconds duration);
  bool runUntil(const std::function<bool()>& condition, std::chrono::milliseconds limit);

  const std::shared_ptr<ovra5::Clock> clock;
  const std::shared_ptr<Network> network = std::make_shared<Network>();
  /// While false, the router's signalling shows no signs of life.
  std::atomic<bool> signallingAlive = true;

 private:
  class Membership;

  void announce(const std::string& address);
  /// Delivers the event to every room that has media.
  void broadcast(std::function<void(const std::string& address, ZarRoomMembershipListener&)> event);

  const Settings settings_;
  std::vector<ZarLocalAddress> addresses_{{}};
  ZarNotifier signalling_;
  // Only the signalling touches these two.
  std::map<std::string, std::shared_ptr<Membership>> present_;
  std::map<std::string, std::vector<ZarSourceDescription>> sources_;
  std::unique_ptr<loopback::MediaRouter> router_;
  std::list<Member> members_;
  int tick_ = 0;
};

}  // namespace test
