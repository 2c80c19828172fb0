// An endpoint with synthetic devices, and an application that notes all that it is told.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/synthetic/audio.h"
#include "platform/synthetic/video.h"
#include "tests/kit/journal.h"
#include "tests/kit/manualclock.h"
#include "zar/deriduzuviz/endpoint/endpoint.h"

namespace test {

class Desk {
 public:
  explicit Desk(DarodEndpointSetup setup = {});
  ~Desk() { endpoint.reset(); }

  /// Registers every event listener. They note "+A", "-A", "=A" or "=none", and "A InUse" for the states that come from
  /// the system; for a participant's device "+Bob (camera)".
  void listen();
  /// Waits until all is done that the endpoint has decided: the thread of a device may be doing the work of this one.
  void settle();
  /// All reports that have been queued by now. Waits until there are at least this many.
  Lines reports(std::size_t atLeast = 0);

  // A device's name is also its id, a window's its title.
  void plug(DarodDeviceType type, const std::string& name);
  void unplug(const std::string& name);
  /// Plugs it in and waits for its report, which is dropped with all before it.
  DarodDevice add(DarodDeviceType type, const std::string& name);

  /// The latest handle that was reported under this name.
  DarodDevice device(const std::string& name);
  template <class Device>
  std::shared_ptr<Device> get(const std::string& name) {
    return DarodDeviceAs<Device>(device(name));
  }
  /// Selects a device of any kind; a null handle selects none.
  bool select(const DarodDevice& device);

  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  ZarDeviceManagers managers;
  const std::shared_ptr<ZarSyntheticMicrophone> loopback = std::make_shared<ZarSyntheticMicrophone>();
  std::map<std::string, std::shared_ptr<ZarSyntheticCamera>> cameras;
  std::map<std::string, std::shared_ptr<ZarSyntheticMicrophone>> microphones;
  std::map<std::string, std::shared_ptr<ZarSyntheticSpeaker>> speakers;
  std::map<std::string, std::shared_ptr<ZarSyntheticScreen>> screens;
  std::map<std::string, std::shared_ptr<ZarSyntheticWindow>> windows;
  std::shared_ptr<DarodEndpoint> endpoint;

 private:
  template <class Device>
  void listenTo();
  void note(const char* mark, const DarodDevice& device);

  Journal journal_;
  std::mutex lock_;
  std::map<std::string, DarodDevice> devices_;
};

/// A picture that was taken at this time.
ZarVideoFrame pictureOf(ZarVideoSize size, std::chrono::nanoseconds elapsed = {});

}  // namespace test
