// AmiVoice. Every command and every event begins with one letter.
#include <algorithm>

#include "base/json/binding.h"
#include "base/log/log.h"
#include "src/meetingservice/speechrequests.h"
#include "src/translation/protocol.h"
#include "src/translation/speexstream.h"

namespace ovra5::translation {
namespace {

constexpr char kAudioFormat[] = "16k";  // of a stream that names its codec itself
/// The texts that it gives for noise and pauses.
constexpr std::string_view kNoSentences[] = {"", "。", "_", "_br", "_on"};

bool fitsCommand(std::string_view value) { return !hasControlCharacter(value) && value.find('"') == value.npos; }

/// Without a copy of the value, which may be the password.
void append(std::string& command, const char* key, const std::string& value) {
  const char* const quote = value.find(' ') == value.npos ? "" : "\"";
  command.append(" ").append(key).append(quote).append(value).append(quote);
}

Frame startCommand(const AmiVoiceInfo& info) {
  constexpr std::size_t kWords = 64;  // all but the values
  Frame frame{Frame::Text, "s"};
  auto& command = frame.payload;
  command.reserve(kWords + info.gramFileName.size() + info.clientPassword.size() + info.userWord.size());
  append(command, "", kAudioFormat);
  append(command, "", info.gramFileName);
  append(command, "authorization=", info.clientPassword);
  if (!info.userWord.empty()) append(command, "profileWords=", info.userWord);
  return frame;
}

Frame sound(const std::shared_ptr<SpeexStream>& stream, std::string_view block) {
  return block.empty() ? Frame{Frame::Text, "e"} : Frame{Frame::Binary, "p" + stream->add(block)};
}

RecognitionEvent readResult(std::string_view body) {
  picojson::value result;
  if (std::string error; !json::parse(body, result, error) || !result.is<picojson::object>()) return {};
  const auto member = [&](const char* key) { return json::get<std::string>(result, key, json::ifFits()); };
  const auto text = member("text"), code = member("code");
  if (text.size() > kLongestSentence) return {};
  KT_LOG(logLevel::Debug, "AmiVoice result [%s][%s]", (code + member("message")).c_str(), text.c_str());
  if (!code.empty() || std::ranges::count(kNoSentences, text) != 0) return {};
  return {RecognitionEvent::Sentence, text};
}

RecognitionEvent read(std::string_view message) {
  if (message == "s") return {RecognitionEvent::Accepted};
  if (message == "e") return {RecognitionEvent::Over};
  if (message.starts_with('s')) return {RecognitionEvent::Refused, std::string(message)};
  if (message.starts_with('p') || message.starts_with('e')) return {RecognitionEvent::Broken, std::string(message)};
  if (message.starts_with('A')) return readResult(message.substr(1));
  return {};
}

constexpr Protocol::Failure kNotConnected{KT_REASON_AMIVOICE_CONNECTION, "AmiVoice Connect Failed."};

}  // namespace

const Protocol kAmiVoiceProtocol{.read = read,
                                 .acceptsBeforeSound = true,
                                 .renewal = std::nullopt,
                                 .proxyRefused = kNotConnected,
                                 .notConnected = kNotConnected,
                                 .refused = {KT_REASON_AMIVOICE_REFUSED, "AmiVoice Resume Failed."},
                                 .lost = {KT_REASON_AMIVOICE_LOST, "AmiVoice FeedData Failed."}};

ConnectionSetup amiVoiceSetup(const AmiVoiceInfo& info) {
  const auto origin = originOf(info.speechServerAddress, "-.:");
  if (!origin || info.dsrServerUri.empty() || info.gramFileName.empty() || !fitsCommand(info.gramFileName) ||
      !fitsCommand(info.clientPassword) || !fitsCommand(info.userWord)) {
    KT_LOG(logLevel::Error, "AmiVoice connect parameter error. server:{%s} dsrServer:{%s}, grammer:{%s}",
           info.speechServerAddress.c_str(), info.dsrServerUri.c_str(), info.gramFileName.c_str());
    throw TranslationFailure(KT_REASON_AMIVOICE_SETTINGS);
  }
  KT_LOG(logLevel::Debug, "[translation] amiConnect serverName         : [%s]", info.speechServerAddress.c_str());
  KT_LOG(logLevel::Debug, "[translation] amiConnect httpServerName     : [%s]", info.dsrServerUri.c_str());
  KT_LOG(logLevel::Debug, "[translation] amiConnect terminalId         : [%s]", info.clientId.c_str());
  KT_LOG(logLevel::Debug, "[translation] amiConnect password is empty  : %d", info.clientPassword.empty());
  return {.address = *origin + "/v1/",
          .firstFrames = {startCommand(info)},
          .sound = std::bind_front(sound, std::make_shared<SpeexStream>())};
}

}  // namespace ovra5::translation
