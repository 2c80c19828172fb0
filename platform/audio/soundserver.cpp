#include "platform/audio/soundserver.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "platform/audio/pulsestream.h"

using namespace std::chrono_literals;
using Kind = ZarPulseConnection::Kind;

struct ZarSoundServer {
  /// Null while there is no server.
  std::shared_ptr<ZarPulseConnection> connection() {
    const std::lock_guard guard(lock);  // held while connecting: whoever waits for it wants the same connection
    if (!current || !current->isAlive()) current = ZarPulseConnection::connect();
    return current;
  }

  std::mutex lock;
  std::shared_ptr<ZarPulseConnection> current;
};

namespace {

constexpr auto kRetryTime = 2s;

// The server converts to and from whatever the hardware has.
constexpr ZarAudioFormat kVoiceFormat{kZarInt16, 48000, 1};
constexpr ZarAudioFormat kMusicFormat{kZarFloat32, 48000, 2};

class Source final : public ZarAudioCapturer {
 public:
  Source(std::shared_ptr<ZarPulseConnection> connection, ZarPulseConnection::Device device,
         const ZarAudioFormat& format = kVoiceFormat)
      : connection_(std::move(connection)), device_(std::move(device)), format_(format) {}

  std::string id() const override { return device_.name; }
  std::string name() const override { return device_.description; }
  ZarAudioFormat format() const override { return format_; }

  std::optional<std::uint32_t> volume() override {
    const auto now = connection_->sourceVolume(device_.name);
    if (!now) return std::nullopt;
    return (std::uint64_t{pa_cvolume_max(&now->channels)} * 100 + PA_VOLUME_NORM / 2) / PA_VOLUME_NORM;
  }

  /// The balance between the channels is kept.
  bool setVolume(std::uint32_t percent) override {
    return scaleTo([percent](auto&) { return std::min(percent, 100u) * PA_VOLUME_NORM / 100; });
  }

  /// The gain above the base volume, at which the hardware leaves the signal as it is.
  std::optional<float> boost() override {
    const auto now = connection_->sourceVolume(device_.name);
    if (!now) return std::nullopt;
    const double above = pa_sw_volume_to_dB(pa_cvolume_max(&now->channels)) - pa_sw_volume_to_dB(now->base);
    return static_cast<float>(std::max(above, 0.));
  }

  bool setBoost(float decibels) override {
    return scaleTo([decibels](const ZarPulseConnection::Volume& now) {
      return pa_sw_volume_from_dB(pa_sw_volume_to_dB(now.base) + decibels);
    });
  }

 private:
  bool scaleTo(const std::function<pa_volume_t(const ZarPulseConnection::Volume&)>& wanted) {
    auto now = connection_->sourceVolume(device_.name);
    return now && pa_cvolume_scale(&now->channels, wanted(*now)) &&
           connection_->setSourceVolume(device_.name, now->channels);
  }

  ZarStarted<> open(std::uint32_t sampleRate, std::uint32_t channels, std::shared_ptr<ZarAudioIntake> intake) override {
    return ZarPulseRecord(connection_, device_.name, sampleRate, channels, std::move(intake));
  }

  const std::shared_ptr<ZarPulseConnection> connection_;
  const ZarPulseConnection::Device device_;
  const ZarAudioFormat format_;
};

class Sink final : public ZarAudioPlaybackDevice {
 public:
  Sink(std::shared_ptr<ZarPulseConnection> connection, ZarPulseConnection::Device device)
      : ZarAudioPlaybackDevice(kMusicFormat), connection_(std::move(connection)), device_(std::move(device)) {}

  std::string id() const override { return device_.name; }
  std::string name() const override { return device_.description; }

 private:
  ZarStarted<> open(std::shared_ptr<ZarAudioMixer> mixer, ZarFailureCallback onFailure,
                    ZarInterruptionCallback onInterruption) override {
    return ZarPulsePlay(connection_, device_.name, std::move(mixer), std::move(onFailure), std::move(onInterruption));
  }

  const std::shared_ptr<ZarPulseConnection> connection_;
  const ZarPulseConnection::Device device_;
};

/// The server's events come in no useful order, and a new default is only "something has changed". So each of them has
/// everything listed again. A device that is plugged in anew has its old name, but another index.
template <class Implementation, class Device>
void follow(const std::shared_ptr<ZarPulseConnection>& connection, Kind kind, ZarDeviceList<Device>& list,
            ZarWaiter& waiter) {
  std::map<std::uint32_t, std::shared_ptr<Device>> known;
  for (bool goesOn = true; goesOn && connection->isAlive();) {
    auto devices = connection->list(kind);
    if (devices) {
      // Whoever takes the first device shall have the one that the person has chosen in the system.
      std::stable_partition(devices->begin(), devices->end(), [](const auto& device) { return device.isDefault; });
      std::map<std::uint32_t, std::shared_ptr<Device>> found;
      std::vector<std::shared_ptr<Device>> present;
      for (const auto& device : *devices) {
        const auto old = known.find(device.index);
        present.push_back(old != known.end() ? old->second : std::make_shared<Implementation>(connection, device));
        found.emplace(device.index, present.back());
      }
      known = std::move(found);
      list.replace(present);
      for (const auto& device : *devices)
        if (device.isDefault) list.setDefault(known.at(device.index));
    }
    goesOn = devices ? waiter.wait() : waiter.wait(std::chrono::steady_clock::now() + kRetryTime);
  }
}

template <class Implementation, class Device>
std::unique_ptr<ZarActivity> watch(std::shared_ptr<ZarSoundServer> server, Kind kind,
                                   std::shared_ptr<ZarDeviceList<Device>> list) {
  const auto woken = std::make_shared<ZarWaiter>();
  const auto body = [server, kind, list, woken](ZarWaiter& waiter) {
    do {
      if (const auto connection = server->connection()) {
        connection->wakeOnChange(woken);
        follow<Implementation>(connection, kind, *list, waiter);
      }
      list->replace({});
    } while (waiter.sleepUntil(std::chrono::steady_clock::now() + kRetryTime));
  };
  return ZarStartThread("SoundWatcher", body, {}, woken);
}

std::vector<ZarPulseConnection::Device> listOrNone(const std::shared_ptr<ZarPulseConnection>& connection, Kind kind) {
  auto devices = connection ? connection->list(kind) : std::nullopt;
  return devices ? std::move(*devices) : std::vector<ZarPulseConnection::Device>();
}

}  // namespace

std::shared_ptr<ZarSoundServer> ZarSoundServerConstruct() { return std::make_shared<ZarSoundServer>(); }

std::unique_ptr<ZarActivity> ZarSoundServerWatchMicrophones(std::shared_ptr<ZarSoundServer> server,
                                                            std::shared_ptr<ZarAudioCapturerManager::List> list) {
  return watch<Source>(std::move(server), Kind::Source, std::move(list));
}

std::unique_ptr<ZarActivity> ZarSoundServerWatchSpeakers(std::shared_ptr<ZarSoundServer> server,
                                                         std::shared_ptr<ZarAudioPlaybackManager::List> list) {
  return watch<Sink>(std::move(server), Kind::Sink, std::move(list));
}

std::shared_ptr<ZarAudioCapturer> ZarSoundServerFindMicrophone(ZarSoundServer& server, const std::string& id) {
  const auto connection = server.connection();
  for (const auto& source : listOrNone(connection, Kind::Source))
    if (source.name == id) return std::make_shared<Source>(connection, source);
  return nullptr;
}

std::shared_ptr<ZarAudioCapturer> ZarSoundServerFindMicrophoneByName(ZarSoundServer& server, const std::string& name) {
  using Device = ZarPulseConnection::Device;
  const auto connection = server.connection();
  const auto sources = listOrNone(connection, Kind::Source);
  const auto found = std::ranges::count(sources, name, &Device::description) == 1
                         ? std::ranges::find(sources, name, &Device::description)
                         : std::ranges::find(sources, true, &Device::isDefault);
  return found == sources.end() ? nullptr : std::make_shared<Source>(connection, *found);
}

std::shared_ptr<ZarAudioCapturer> ZarSoundServerFindLoopback(ZarSoundServer& server) {
  const auto connection = server.connection();
  for (const auto& sink : listOrNone(connection, Kind::Sink)) {
    if (!sink.isDefault || sink.monitor.empty()) continue;
    const ZarPulseConnection::Device monitor{.name = sink.monitor, .description = "Monitor of " + sink.description};
    return std::make_shared<Source>(connection, monitor, kMusicFormat);
  }
  return nullptr;
}
