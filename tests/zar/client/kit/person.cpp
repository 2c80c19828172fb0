#include "tests/zar/client/kit/person.h"

#include "tests/zar/client/kit/fillercodec.h"
#include "tests/zar/codecs/media.h"

namespace test {
namespace {

constexpr std::size_t kRememberedPictures = 50;

// A strong computer that is never busy, whatever the tests run on.
std::shared_ptr<ZarUserMediaEndpoint> constructEndpoint(const ZarMediaEnvironment& environment) {
  using Processor = ovra5::platform::ProcessorDescription;
  return ZarUserMediaEndpointConstruct(
      {.environment = environment,
       .resources = {.clock = environment.clock,
                     .processor = {Processor::Architecture::X64, Processor::Vendor::Intel, 23, 8, 3000},
                     .readProcessorTimes = [] { return std::nullopt; }},
       .watchInterfaces = [](auto) { return nullptr; }});
}

std::string nameOf(ZarMediaCallbacks::RemoteSource source) { return ZarRemoteSourceGetDescription(*source)->name; }

}  // namespace

Person::Person(PersonSetUp given) : setUp(std::move(given)), endpoint(constructEndpoint(setUp.environment)) {
  ZarUserMediaEndpointSetDisplayName(*endpoint, setUp.name);
  auto& plugIns = ZarUserMediaEndpointGetCodecPlugIns(*endpoint);
  ZarCodecPlugInTableSetDefaults(plugIns, setUp.environment.clock);
  const bool filler = setUp.videoCodec == "filler";
  if (filler) useFillerCodec(plugIns);

  const auto video = std::make_shared<const ZarCodec>(media::codecNamed(filler ? "VP8" : setUp.videoCodec));
  const auto audio = ZarCodecsGetDefault(ZarMediaKind::Audio);
  connections = {ZarLocalConnectionConstruct(1, ZarMediaType::Video, {video}, setUp.addresses, setUp.secure),
                 ZarLocalConnectionConstruct(2, ZarMediaType::Audio, audio, setUp.addresses, setUp.secure),
                 ZarLocalConnectionConstruct(3, ZarMediaType::Application, {video}, setUp.addresses, setUp.secure)};
}

void Person::listen(ZarMediaCallbacks& callbacks) {
  callbacks.participantAdded = [this](auto& who) { note("+" + ZarRemoteParticipantGetIdentity(*who).displayName); };
  callbacks.participantRemoved = [this](auto& who) { note("-" + ZarRemoteParticipantGetIdentity(*who).displayName); };
  callbacks.remoteSourceAdded = [this](auto& source) {
    {
      const std::lock_guard guard(lock_);
      remote_[nameOf(source)] = source;
    }
    note("+" + nameOf(source));
  };
  callbacks.remoteSourceUpdated = [this](auto& source) {
    if (ZarSourceDescriptionIsPaused(*ZarRemoteSourceGetDescription(*source)) == true) note("paused " + nameOf(source));
  };
  callbacks.remoteSourceRemoved = [this](auto& source) {
    {
      const std::lock_guard guard(lock_);
      remote_.erase(nameOf(source));
    }
    note("-" + nameOf(source));
  };
  callbacks.watchdogExpired = [this](ZarWatchdogKind kind) {
    note(kind == ZarWatchdogKind::Session ? "session expired" : "membership expired");
  };
  callbacks.encoderPaused = [this](const std::string& name, bool paused) {
    note((paused ? "bits lack for " : "bits suffice for ") + name);
  };
  callbacks.mediaReceived = [this](auto& source, const ZarMediaFrame& frame) {
    if (onMedia) onMedia(nameOf(source));
    const std::lock_guard guard(lock_);
    Received& received = received_[nameOf(source)];
    if (const auto* sound = std::get_if<ZarAudioFrame>(&frame)) return received.sounds.push_back(*sound);
    received.pictures.push_back(std::get<ZarVideoFrame>(frame));
    received.pictureTimes.push_back(setUp.environment.clock->now());
    ++pictureCount;
  };
  callbacks.resources.encoderConfig = [](const ZarEncoderChange& change) {
    const auto source = std::static_pointer_cast<ZarLocalSource>(change.userData.lock());
    if (const auto encoder = source ? ZarLocalSourceGetEncoder(*source) : nullptr)
      encoder->configure(change.configuration);
  };
}

void Person::note(std::string event) {
  {
    const std::lock_guard guard(lock_);
    events_.push_back(event);
  }
  if (onEvent) onEvent(event);
}

std::vector<std::string> Person::takeEvents() {
  const std::lock_guard guard(lock_);
  return std::exchange(events_, {});
}

std::shared_ptr<ZarLocalSource> Person::share(const Create& create, const std::string& device) {
  const ZarVideoSourceCapability format{
      kPictureSize.width, kPictureSize.height, {{kPictureInterval, kPictureInterval}}};
  const auto source = create({.type = device == "microphone" ? ZAR_SOURCETYPE_InteractiveAudio
                                      : device == "camera"   ? ZAR_SOURCETYPE_InteractiveVideo
                                                             : ZAR_SOURCETYPE_NoninteractiveVideo,
                              .name = setUp.name + " " + device,
                              .constraints = ZarVideoSourceConstraints{.capabilities = std::vector{format}}});
  ZarLocalSourceSetUserData(*source, source);
  {
    const std::lock_guard guard(lock_);
    local_[device] = source;
  }
  ZarLocalSourceShare(*source);
  return source;
}

std::shared_ptr<ZarLocalSource> Person::local(const std::string& device) const {
  const std::lock_guard guard(lock_);
  return local_.contains(device) ? local_.at(device) : nullptr;
}

std::shared_ptr<ZarRemoteSource> Person::remote(const std::string& sourceName) const {
  const std::lock_guard guard(lock_);
  return remote_.contains(sourceName) ? remote_.at(sourceName) : nullptr;
}

void Person::capture(int tick) {
  const ZarFrameTimes times{tick * kSoundInterval, std::chrono::system_clock::now()};
  if (const auto microphone = isMuted ? nullptr : local("microphone")) {
    const ZarAudioFormat format{kZarFloat32};
    const ZarAudioFrame full = media::tone(setUp.tone, format, tick);
    std::vector<float> samples(full.floats().begin(), full.floats().end());
    for (float& sample : samples) sample *= volume;
    ZarAudioFrame sound = ZarAudioFrameOf(samples, format);
    sound.times = times;
    ZarLocalSourceSendFrame(*microphone, sound);
  }
  if (tick % (kPictureInterval / kSoundInterval) != 0) return;

  // Every device is at another place of the scene.
  int place = static_cast<int>(setUp.tone);
  for (const char* device : {"camera", "screen"}) {
    place += 2 * kRememberedPictures + 31;
    const auto source = local(device);
    if (!source) continue;
    ZarVideoFrame picture =
        setUp.videoCodec == "filler" ? ZarVideoFrame{} : media::scene(kPictureSize, place + tick / 2);
    picture.times = times;
    ZarLocalSourceSendFrame(*source, picture);
    const std::lock_guard guard(lock_);
    auto& captured = captured_[device];
    captured.push_back(picture);
    if (captured.size() > kRememberedPictures) captured.erase(captured.begin());
  }
}

double Person::psnrOf(const std::string& device, const ZarVideoFrame& received) const {
  const std::lock_guard guard(lock_);
  double best = 0;
  for (const auto& picture : captured_.at(device)) best = std::max(best, media::psnr(picture, received));
  return best;
}

std::map<std::string, Person::Received> Person::takeReceived() {
  const std::lock_guard guard(lock_);
  return std::exchange(received_, {});
}

std::size_t Person::countPictures(const std::string& sourceName) const {
  const std::lock_guard guard(lock_);
  return received_.contains(sourceName) ? received_.at(sourceName).pictures.size() : 0;
}

}  // namespace test
