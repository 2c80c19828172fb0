#include <utility>

#include "loopback/json.h"
#include "loopback/speech/session.h"
#include "loopback/speech/speexreader.h"
#include "loopback/speech/tonedetector.h"

namespace loopback {
namespace {

/// Blanks part them, except between double quotes.
std::vector<std::string> wordsOf(std::string_view command) {
  std::vector<std::string> words(1);
  bool isQuoted = false;
  for (const char c : command) {
    if (c == '"') {
      isQuoted = !isQuoted;
    } else if (c == ' ' && !isQuoted) {
      words.emplace_back();
    } else {
      words.back() += c;
    }
  }
  return words;
}

void addResult(RecognitionSession::Answers& answers, const std::string& text) {
  const auto result = Json(object({{"text", text}, {"code", ""}, {"message", ""}})).serialize();
  answers.insert(answers.end(), {"S 0", "C", R"(U {"text":"..."})", "E 0", "A " + result, "G"});
}

class AmiVoiceSession final : public RecognitionSession {
 public:
  explicit AmiVoiceSession(std::function<bool(const std::string&)> isGoodKey) : isGoodKey_(std::move(isGoodKey)) {}

  Answers take(std::string_view message, bool isText) override {
    if (isText && message.starts_with("s ")) return {begin(wordsOf(message))};
    if (!(isText ? message == "e" : message.starts_with('p'))) throw Violation(1002, "an unknown command");
    if (!isFeeding_) return {isText ? "e received before s" : "p received before s"};

    Answers answers;
    if (isText) {
      if (const auto pitch = tones_.finish()) addSentence(answers, *pitch);
      addResult(answers, "。");
      answers.push_back("e");
      isFeeding_ = false;
    } else {
      const auto sound = sound_.take(message.substr(1));
      if (!sound) return {"p can't feed audio data to recognizer server"};
      soundBytes += sound->size();
      for (const int pitch : tones_.feed(*sound)) addSentence(answers, pitch);
    }
    return answers;
  }

  Answers end() override {
    isFeeding_ = false;
    return {"e timeout occurred while recognizing audio data from client"};
  }

 private:
  static void addSentence(Answers& answers, int pitch) { addResult(answers, "ja " + std::to_string(pitch)); }

  std::string begin(const std::vector<std::string>& words) {
    if (isFeeding_ || words.size() < 3) return "s received an invalid command";
    if (words[1] != "16k") return "s received unsupported audio format";
    if (words[2] != "-a-general") return "s can't find the engine";
    std::string key;
    for (std::size_t i = 3; i < words.size(); ++i) {
      if (words[i].starts_with("authorization=")) {
        key = words[i].substr(words[i].find('=') + 1);
      } else if (!words[i].starts_with("profileWords=")) {
        return "s received an invalid parameter";
      }
    }
    isFeeding_ = isGoodKey_(key);
    return isFeeding_ ? "s" : "s received illegal service authorization";
  }

  const std::function<bool(const std::string&)> isGoodKey_;
  bool isFeeding_ = false;
  SpeexReader sound_;
  ToneDetector tones_;
};

}  // namespace

std::unique_ptr<RecognitionSession> amiVoiceSession(std::function<bool(const std::string&)> isGoodKey) {
  return std::make_unique<AmiVoiceSession>(std::move(isGoodKey));
}

}  // namespace loopback
