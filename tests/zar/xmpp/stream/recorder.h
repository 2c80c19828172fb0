#pragma once

#include "tests/kit/journal.h"
#include "zar/xmpp/stream/stream.h"

namespace test {

/// Writes down what it hears, and answers the questions of others.
struct Recorder final : ZarXmppStreamListener, Journal, std::enable_shared_from_this<Recorder> {
  void openCompleted(ZarLogInResult result) override { note("open " + std::to_string(static_cast<int>(result))); }
  void closed(ZarLogOutReason reason) override { note("closed " + std::to_string(static_cast<int>(reason))); }
  void connectionStatusChanged(ZarConnectionStatus status) override {
    note("status " + std::to_string(static_cast<int>(status)));
  }
  void messageReceived(const ZarXmppMessage& message) override {
    std::string text = message.from.value_or("") + ":";
    for (const auto& one : message.extensions)
      if (const auto* body = std::get_if<ZarXmppBody>(&one)) text += " " + body->text;
    note(text);
  }
  void presenceReceived(const ZarXmppPresence& presence) override {
    const bool isGone = presence.type == ZarXmppPresenceAttrsType::unavailable;
    note((isGone ? "absence " : "presence ") + presence.from.value_or(""));
  }
  bool requestReceived(const ZarXmppIq& request) override {
    note("asked by " + request.from.value_or(""));
    return request.payload.index() == ZarXmppIq::kHello && stream.lock()->reply(request, ZarXmppHelloHello());
  }

  /// What became of a request.
  ZarXmppStream::Answer noting(const std::string& name) {
    return [self = shared_from_this(), name](const std::optional<ZarXmppIq>& answer) {
      self->note(name + (!answer                                      ? " unanswered"
                         : answer->type == ZarXmppIqAttrsType::result ? " answered"
                                                                      : " refused"));
    };
  }

  std::weak_ptr<ZarXmppStream> stream;
};

/// Opens it for a new recorder, and says how that went.
inline std::pair<std::shared_ptr<Recorder>, std::string> openStream(const std::shared_ptr<ZarXmppStream>& stream) {
  const auto recorder = std::make_shared<Recorder>();
  recorder->stream = stream;
  stream->open(recorder);
  return {recorder, recorder->await("open")};
}

inline std::string openedWith(ZarLogInResult result) { return "open " + std::to_string(static_cast<int>(result)); }

}  // namespace test
