#include "platform/synthetic/devices.h"

#include <algorithm>
#include <charconv>

namespace {

std::string_view textOf(std::string_view setting, std::string_view name) {
  while (!setting.empty()) {
    const std::string_view entry = setting.substr(0, setting.find(','));
    if (entry.starts_with(name) && entry.substr(name.size()).starts_with('=')) return entry.substr(name.size() + 1);
    setting.remove_prefix(std::min(entry.size() + 1, setting.size()));
  }
  return {};
}

std::optional<double> numberOf(std::string_view setting, std::string_view name, double least, double most) {
  const std::string_view text = textOf(setting, name);
  double number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size() || !(number >= least && number <= most)) return {};
  return number;
}

}  // namespace

ZarSyntheticDevices ZarSyntheticDevicesFrom(std::string_view setting) {
  constexpr double kHighestTone = 20000;

  ZarSyntheticCameraSettings camera;
  camera.picture = static_cast<std::uint32_t>(numberOf(setting, "picture", 0, 63).value_or(camera.picture));
  if (const auto lines = numberOf(setting, "lines", 180, 2160))
    camera.capabilities = ZarSyntheticCameraCapabilities(static_cast<std::uint32_t>(*lines));

  ZarSyntheticMicrophoneSettings microphone;
  microphone.frequency = numberOf(setting, "tone", 0, kHighestTone).value_or(microphone.frequency);
  microphone.level = numberOf(setting, "level", kZarSilentEnergy, -3).value_or(microphone.level);
  microphone.isProcessed = textOf(setting, "processed") == "1";

  const ZarSyntheticMicrophoneSettings loopback{
      .id = "synthetic-loopback",
      .name = "Synthetic loopback",
      .frequency = numberOf(setting, "sharetone", 0, kHighestTone).value_or(1000),
      .format = {kZarFloat32, 48000, 2}};

  const ZarSyntheticDevices devices{
      std::make_shared<ZarSyntheticCamera>(camera), std::make_shared<ZarSyntheticMicrophone>(microphone),
      std::make_shared<ZarSyntheticSpeaker>(ZarSyntheticSpeakerSettings{.wavFile = textOf(setting, "wav")}),
      std::make_shared<ZarSyntheticMicrophone>(loopback), textOf(setting, "unplugged")};
  devices.camera->setRealRate(numberOf(setting, "rate", 0.01, 1000));
  for (ZarSyntheticDevice* const device : std::initializer_list<ZarSyntheticDevice*>{
           devices.camera.get(), devices.microphone.get(), devices.speaker.get()})
    device->setClocked(textOf(setting, "clocked") == "1");
  return devices;
}
