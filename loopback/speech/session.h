// The server's side of one connection, in either protocol. No I/O.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace loopback {

class RecognitionSession {
 public:
  using Answers = std::vector<std::string>;  ///< text messages

  /// The client has broken a rule, and the connection is closed with this code.
  struct Violation : std::runtime_error {
    Violation(int code, const char* rule) : runtime_error(rule), code(code) {}
    int code;
  };

  virtual ~RecognitionSession() = default;

  virtual Answers take(std::string_view message, bool isText) = 0;
  /// The server ends it by itself, as after a long silence.
  virtual Answers end() = 0;

  std::size_t soundBytes = 0;  ///< so far
};

/// Its sentences are the language and the pitch: "en-US 440".
std::unique_ptr<RecognitionSession> speechSession(const std::string& language);
/// Its sentences are "ja 440".
std::unique_ptr<RecognitionSession> amiVoiceSession(std::function<bool(const std::string& key)> isGoodKey);

}  // namespace loopback
