// The speech service. Every message is header lines and a body. A connection carries one turn only, so it needn't send
// the telemetry that is due before a second one.
#include <fmt/chrono.h>
#include <fmt/format.h>

#include <boost/algorithm/string/predicate.hpp>

#include "base/bytes/hex.h"
#include "base/bytes/random.h"
#include "base/json/binding.h"
#include "base/log/log.h"
#include "platform/system/system.h"
#include "src/translation/infogetters.h"
#include "src/translation/microphones.h"
#include "src/translation/protocol.h"

namespace ovra5::translation {
namespace {

constexpr char kDomain[] = ".stt.speech.microsoft.com";
constexpr char kResource[] = "/speech/recognition/conversation/cognitiveservices/v1?language=";
constexpr std::string_view kLineEnd = "\r\n";

/// Version 4.
std::string newUuid(std::string_view separator) {
  auto bytes = ZarRandomBytes(16);
  bytes[6] = (bytes[6] & 0x0f) | 0x40;
  bytes[8] = (bytes[8] & 0x3f) | 0x80;
  std::string text = ZarHexEncode(bytes);
  for (const std::size_t at : {20, 16, 12, 8}) text.insert(at, separator);
  return text;
}

std::string timestamp() {
  using namespace std::chrono;
  const auto now = system_clock::now();
  return fmt::format("{:%FT%T}.{:03}Z", fmt::gmtime(system_clock::to_time_t(now)),
                     duration_cast<milliseconds>(now.time_since_epoch()).count() % 1000);
}

std::string headerLines(const char* path, const std::string& requestId, const char* contentType) {
  return fmt::format("Path: {}\r\nX-RequestId: {}\r\nX-Timestamp: {}\r\nContent-Type: {}\r\n", path, requestId,
                     timestamp(), contentType);
}

Frame configuration(const std::string& requestId) {
  using picojson::object, picojson::value;
  const auto system = platform::osVersion().value_or(platform::OsVersion{"unknown"});
  const object context{
      {"system", value(object{{"version", value("1.0.0")}})},
      {"os", value(object{{"platform", value("Linux")},
                          {"name", value(system.name)},
                          {"version", value(fmt::format("{}.{}.{}", system.major, system.minor, system.build))}})},
      {"device",
       value(object{{"manufacturer", value("unknown")}, {"model", value("unknown")}, {"version", value("unknown")}})}};
  return {Frame::Text, headerLines("speech.config", requestId, "application/json; charset=utf-8").append(kLineEnd) +
                           value(object{{"context", value(context)}}).serialize()};
}

Frame audio(const std::string& requestId, std::string_view body) {
  const auto lines = headerLines("audio", requestId, "audio/x-wav");
  std::string message{static_cast<char>(lines.size() >> 8), static_cast<char>(lines.size() & 0xff)};
  return {Frame::Binary, std::move(message.append(lines).append(body))};
}

/// The header of a WAV stream. Its lengths aren't known and stay 0.
std::string riffHeader() {
  const auto number = [](std::uint32_t value, std::size_t size) {
    std::string bytes;
    for (; bytes.size() < size; value >>= 8) bytes += static_cast<char>(value & 0xff);
    return bytes;
  };
  constexpr std::uint32_t kFormatSize = 16, kPcm = 1, kChannels = 1, kSampleSize = 2;
  return "RIFF" + number(0, 4) + "WAVEfmt " + number(kFormatSize, 4) + number(kPcm, 2) + number(kChannels, 2) +
         number(kSamplesPerSecond, 4) + number(kSamplesPerSecond * kSampleSize, 4) + number(kSampleSize, 2) +
         number(8 * kSampleSize, 2) + "data" + number(0, 4);
}

/// Takes the header lines off the message, and gives the value of "Path".
std::string_view takePath(std::string_view& message) {
  constexpr std::string_view kName = "Path:";
  std::string_view path;
  while (!message.empty()) {
    const auto line = message.substr(0, message.find(kLineEnd));
    message.remove_prefix(std::min(message.size(), line.size() + kLineEnd.size()));
    if (line.empty()) break;
    if (boost::istarts_with(line, kName, std::locale::classic())) path = line.substr(kName.size());
  }
  return path.substr(std::min(path.size(), path.find_first_not_of(' ')));
}

RecognitionEvent readPhrase(std::string_view body) {
  picojson::value phrase;
  if (std::string error; !json::parse(body, phrase, error) || !phrase.is<picojson::object>()) return {};
  const auto member = [&](const char* key) { return json::get<std::string>(phrase, key, json::ifFits()); };
  const auto text = member("DisplayText");
  if (member("RecognitionStatus") == "Success" && !text.empty() && text.size() <= kLongestSentence)
    return {RecognitionEvent::Sentence, text};
  KT_LOG(logLevel::Debug, "[translation][no match] Speech could not be recognized.");
  return {};
}

RecognitionEvent read(std::string_view message) {
  const auto path = takePath(message);
  if (path == "turn.start") return {RecognitionEvent::Accepted};
  if (path == "speech.phrase") return readPhrase(message);
  if (path == "speech.endDetected") return {RecognitionEvent::Enough};
  if (path == "turn.end") return {RecognitionEvent::Over};
  return {};
}

void require(bool isGood, const char* otherwise, KtErrorReason_tag reason) {
  if (isGood) return;
  KT_LOG(logLevel::Error, "[translation] SpeechTranslationConfig Arg Error(%s)", otherwise);
  throw TranslationFailure(reason);
}

constexpr Protocol::Failure kCanceled{KT_REASON_SPEECH_CONNECTION, "[translation][canceled] errorReason:961500"};

}  // namespace

// The service closes a connection after ten minutes.
const Protocol kSpeechProtocol{.read = read,
                               .acceptsBeforeSound = false,
                               .renewal = kTokenRefreshInterval,
                               .proxyRefused = {KT_REASON_SPEECH_PROXY, "[translation] injectProxy error [960500]"},
                               .notConnected = kCanceled,
                               .refused = kCanceled,
                               .lost = kCanceled};

ConnectionSetup speechSetup(const MSTranslatorInfo& info, const std::string& language) {
  require(!info.speechServicesRegion.empty(), "region is empty", KT_REASON_SPEECH_NO_REGION);
  require(!info.speechServicesToken.empty(), "token is empty", KT_REASON_SPEECH_NO_TOKEN);
  const auto origin = originOf(info.speechServicesRegion, "-", kDomain);
  require(origin.has_value(), "region is unusable", KT_REASON_SPEECH_SETTINGS);
  require(!hasControlCharacter(info.speechServicesToken), "token is unusable", KT_REASON_SPEECH_SETTINGS);
  KT_LOG(logLevel::Debug, "[translation] region:[%s]", info.speechServicesRegion.c_str());

  const auto requestId = newUuid("");
  return {.address = *origin + kResource + http::escape(language),
          .headers = {{"Authorization", "Bearer " + info.speechServicesToken}, {"X-ConnectionId", newUuid("-")}},
          .firstFrames = {configuration(requestId), audio(requestId, riffHeader())},
          .sound = std::bind_front(audio, requestId)};
}

}  // namespace ovra5::translation
