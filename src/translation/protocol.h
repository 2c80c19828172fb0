// What the recogniser must know of a recognition service: the words of one connection. Nothing here does any I/O.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes/secret.h"
#include "src/translation/records.h"

namespace ovra5 {
struct AmiVoiceInfo;
struct MSTranslatorInfo;
}  // namespace ovra5

namespace ovra5::translation {

struct Frame {
  enum Opcode { Text = 1, Binary = 2 };
  Opcode opcode;
  ZarSecretText payload;
};

/// What a text message of the service means.
struct RecognitionEvent {
  enum Kind {
    Nothing,
    Accepted,
    Refused,
    Sentence,
    Enough,  ///< it wants no more sound, and will be Over soon
    Over,
    Broken,
  };
  Kind kind = Nothing;
  std::string text{};  ///< the sentence, or the service's complaint
  bool operator==(const RecognitionEvent&) const = default;
};

/// In bytes, and more than is said in an hour. A sentence goes to the text service, to everybody in the meeting and
/// into the log, so a longer one is dropped.
inline constexpr std::size_t kLongestSentence = 64'000;

/// What holds for every connection to one service.
struct Protocol {
  RecognitionEvent (*read)(std::string_view message);
  bool acceptsBeforeSound;  ///< otherwise the service answers only the first sound
  std::optional<std::chrono::seconds> renewal;

  struct Failure {
    KtErrorReason_tag reason;
    const char* line;
  };
  Failure proxyRefused, notConnected, refused, lost;
};

/// One connection.
struct ConnectionSetup {
  struct Header {
    std::string name;
    ZarSecretText value;
  };
  std::string address{};
  std::vector<Header> headers{};
  std::vector<Frame> firstFrames{};
  /// The frame for a block of samples. An empty block ends the sound.
  std::function<Frame(std::string_view block)> sound{};
};

extern const Protocol kSpeechProtocol, kAmiVoiceProtocol;

// Both throw TranslationFailure for settings that are missing or would change the meaning of a message.
ConnectionSetup speechSetup(const MSTranslatorInfo& info, const std::string& language);
ConnectionSetup amiVoiceSetup(const AmiVoiceInfo& info);

/// "wss://", `host` and `domain`; or `host` as it is, when it begins with "wss://" itself. Nothing when it has other
/// characters than letters, digits and those named.
std::optional<std::string> originOf(std::string_view host, std::string_view punctuation, std::string_view domain = {});

bool hasControlCharacter(std::string_view text);

}  // namespace ovra5::translation
