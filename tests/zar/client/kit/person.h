// Somebody with a microphone and a camera, who notes all that a call or a room reports.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "zar/client/callbacks.h"
#include "zar/client/usermediaendpoint.h"

namespace test {

inline constexpr ZarVideoSize kPictureSize{320, 180};
inline constexpr std::chrono::milliseconds kSoundInterval{20}, kPictureInterval{40};

struct PersonSetUp {
  std::string name{};
  ZarMediaEnvironment environment{};
  std::vector<ZarLocalAddress> addresses{{}};
  double tone = 440;  ///< in hertz
  /// The one that it offers; "filler" is that of fillercodec.h.
  std::string videoCodec = "filler";
  bool secure = false;
};

class Person {
 public:
  struct Received {
    std::vector<ZarVideoFrame> pictures;
    std::vector<ovra5::Clock::Time> pictureTimes;
    std::vector<ZarAudioFrame> sounds;
  };

  explicit Person(PersonSetUp setUp);

  /// Sets the callbacks that calls and rooms have in common.
  void listen(ZarMediaCallbacks& callbacks);
  void note(std::string event);
  /// The events since the last call, such as "+bob" and "-bob camera".
  std::vector<std::string> takeEvents();
  /// Are called with each event and with the source's name for each frame, on their threads. Set them before anything
  /// happens.
  std::function<void(const std::string&)> onEvent, onMedia;

  /// Named "ann microphone", "ann camera" or "ann screen". `create` is its call's or room's.
  using Create = std::function<std::shared_ptr<ZarLocalSource>(ZarLocalSourceSetUp)>;
  std::shared_ptr<ZarLocalSource> share(const Create& create, const std::string& device);
  std::shared_ptr<ZarLocalSource> local(const std::string& device) const;
  /// Null unless it is announced.
  std::shared_ptr<ZarRemoteSource> remote(const std::string& sourceName) const;

  /// Gives each source what is due in this interval of sound.
  void capture(int tick);
  /// The best match among the pictures that this device gave lately.
  double psnrOf(const std::string& device, const ZarVideoFrame& received) const;
  /// Since the last call, by the sources' names.
  std::map<std::string, Received> takeReceived();
  std::size_t countPictures(const std::string& sourceName) const;

  const PersonSetUp setUp;
  const std::shared_ptr<ZarUserMediaEndpoint> endpoint;
  std::vector<ZarLocalConnection> connections;
  std::atomic<float> volume = 1;
  std::atomic<bool> isMuted = false;          ///< its microphone gives nothing
  std::atomic<std::size_t> pictureCount = 0;  ///< of all that it has ever received

 private:
  mutable std::mutex lock_;
  std::vector<std::string> events_;
  std::map<std::string, std::shared_ptr<ZarLocalSource>> local_;
  std::map<std::string, std::shared_ptr<ZarRemoteSource>> remote_;
  std::map<std::string, std::vector<ZarVideoFrame>> captured_;
  std::map<std::string, Received> received_;
};

}  // namespace test
