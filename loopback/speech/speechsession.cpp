#include <algorithm>
#include <map>
#include <utility>

#include "loopback/json.h"
#include "loopback/speech/session.h"
#include "loopback/speech/tonedetector.h"

namespace loopback {
namespace {

using namespace std::string_view_literals;
using Headers = std::map<std::string, std::string>;

constexpr int kProtocolError = 1002, kBadData = 1007;
constexpr std::size_t kLargestPart = 8192, kRiffSize = 44;
/// From its ninth byte to the length of the data: PCM, one channel, 16 kHz, 16 bits.
constexpr auto kRiffFormat = "WAVEfmt \x10\0\0\0\1\0\1\0\x80\x3e\0\0\0\x7d\0\0\2\0\x10\0data"sv;

void demand(bool isSo, int code, const char* rule) {
  if (!isSo) throw RecognitionSession::Violation(code, rule);
}

/// "9" stands for any digit.
bool hasShape(std::string_view text, std::string_view shape) {
  return std::ranges::equal(text, shape,
                            [](char c, char form) { return form == '9' ? c >= '0' && c <= '9' : c == form; });
}

Headers readHeaders(std::string_view lines) {
  Headers headers;
  while (!lines.empty()) {
    const auto colon = lines.find(": "), end = lines.find("\r\n");
    demand(end != lines.npos && colon < end, kBadData, "a header line is malformed");
    headers.emplace(lines.substr(0, colon), lines.substr(colon + 2, end - colon - 2));
    lines.remove_prefix(end + 2);
  }
  const auto& id = headers["X-RequestId"];
  demand(id.size() == 32 && id.find_first_not_of("0123456789abcdefABCDEF") == id.npos, kProtocolError, "X-RequestId");
  demand(hasShape(headers["X-Timestamp"], "9999-99-99T99:99:99.999Z"), kProtocolError, "X-Timestamp");
  return headers;
}

class SpeechSession final : public RecognitionSession {
 public:
  explicit SpeechSession(std::string language) : language_(std::move(language)) {}

  Answers take(std::string_view message, bool isText) override {
    isText ? takeText(message) : takeBinary(message);
    return std::exchange(answers_, {});
  }

  Answers end() override {
    if (state_ == State::InTurn) endTurn();
    return std::exchange(answers_, {});
  }

 private:
  enum class State { New, Configured, InTurn, Over };

  void takeText(std::string_view message) {
    const auto gap = message.find("\r\n\r\n");
    demand(gap != message.npos, kBadData, "no empty line");
    auto headers = readHeaders(message.substr(0, gap + 2));
    demand(headers["Path"] == "speech.config" && state_ == State::New, kProtocolError, "an unexpected text");
    demand(headers["Content-Type"] == "application/json; charset=utf-8", kProtocolError, "Content-Type");
    picojson::value body;
    picojson::parse(body, std::string(message.substr(gap + 4)));
    const std::pair<const char*, const char*> members[] = {
        {"system", "version"},      {"os", "platform"},  {"os", "name"},       {"os", "version"},
        {"device", "manufacturer"}, {"device", "model"}, {"device", "version"}};
    for (const auto& [part, key] : members)
      demand(body.get("context").get(part).get(key).is<std::string>(), kBadData, "the context is incomplete");
    state_ = State::Configured;
  }

  void takeBinary(std::string_view message) {
    demand(message.size() >= 2, kBadData, "no header size");
    const std::size_t size = std::uint8_t(message[0]) << 8 | std::uint8_t(message[1]);
    demand(size <= kLargestPart && size <= message.size() - 2, kBadData, "header size");
    auto headers = readHeaders(message.substr(2, size));
    auto body = message.substr(2 + size);
    demand(headers["Path"] == "audio" && headers["Content-Type"] == "audio/x-wav", kProtocolError, "no audio");
    demand(state_ != State::New, kProtocolError, "audio before speech.config");
    demand(body.size() <= kLargestPart, kBadData, "too much audio");
    if (state_ == State::Over) return;  // it was on its way
    if (state_ == State::Configured) {
      demand(body.size() >= kRiffSize && body.starts_with("RIFF") && body.substr(8).starts_with(kRiffFormat), kBadData,
             "no RIFF header");
      body.remove_prefix(kRiffSize);
      requestId_ = headers["X-RequestId"];
      state_ = State::InTurn;
      say("turn.start", object({{"context", object({{"serviceTag", "loopback"}})}}));
    } else if (body.empty()) {
      return endTurn();
    }
    demand(headers["X-RequestId"] == requestId_, kProtocolError, "another turn");
    soundBytes += body.size();
    for (const int pitch : tones_.feed(body)) saySentence(pitch);
  }

  void endTurn() {
    say("speech.endDetected", object({{"Offset", 0}}));
    if (const auto pitch = tones_.finish()) saySentence(*pitch);
    say("speech.phrase", object({{"RecognitionStatus", "EndOfDictation"}}));
    say("turn.end", {});
    state_ = State::Over;
  }

  void saySentence(int pitch) {
    say("speech.startDetected", object({{"Offset", 0}}));
    say("speech.hypothesis", object({{"Text", language_}}));
    say("speech.phrase",
        object({{"RecognitionStatus", "Success"}, {"DisplayText", language_ + " " + std::to_string(pitch)}}));
  }

  void say(const std::string& path, const picojson::object& body) {
    answers_.push_back("X-RequestId:" + requestId_ + "\r\nContent-Type:application/json; charset=utf-8\r\nPath:" +
                       path + "\r\n\r\n" + Json(body).serialize());
  }

  const std::string language_;
  State state_ = State::New;
  std::string requestId_;
  ToneDetector tones_;
  Answers answers_;
};

}  // namespace

std::unique_ptr<RecognitionSession> speechSession(const std::string& language) {
  return std::make_unique<SpeechSession>(language);
}

}  // namespace loopback
