// What a server says to a client and to a component, as a stream of bytes and as messages (one a line).
#include <cstdlib>

#include "zar/xmpp/stream/framing.h"
#include "zar/xmpp/stream/opening.h"

namespace {

/// Reads what the server says as a stream does, but without a connection.
class Listener {
 public:
  explicit Listener(const ZarXmppIdentity& identity) : opening_(identity, {}, [](auto) {}) { greet(); }

  bool feed(std::string_view bytes) {
    const auto reader = reader_;
    return reader->feed(bytes);
  }
  void message(std::string_view element) {
    const auto reader = reader_;
    reader->message(element);
  }

 private:
  void greet() {
    reader_ = std::make_shared<ZarXmppStreamReader>([this](const ZarXmppStreamPart* part, bool) {
      if (!part || hasEnded_) return;
      const auto outcome = opening_.take(*part);
      if (std::holds_alternative<ZarXmppOpening::Restarts>(outcome)) greet();
      // A stream opens at most once.
      const auto* opens = std::get_if<ZarXmppOpening::Opens>(&outcome);
      if (opens && std::exchange(isOpen_, true)) std::abort();
      hasEnded_ = std::holds_alternative<ZarXmppEnding>(outcome);
    });
  }

  ZarXmppOpening opening_;
  std::shared_ptr<ZarXmppStreamReader> reader_;
  bool isOpen_ = false, hasEnded_ = false;
};

/// Counts the elements in a stream that arrives in pieces of this size.
std::size_t count(std::string_view bytes, std::size_t piece) {
  std::size_t elements = 0;
  ZarXmppElementCutter cutter;
  for (; !bytes.empty(); bytes.remove_prefix(std::min(piece, bytes.size())))
    if (!cutter.feed(bytes.substr(0, piece), [&](auto, auto) { ++elements; })) break;
  return elements;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view said(reinterpret_cast<const char*>(data), size);
  if (count(said, size) != count(said, 1)) std::abort();
  for (const bool isClient : {true, false}) {
    const ZarXmppIdentity identity{
        .isClient = isClient, .domain = "localhost", .user = "ann", .secret = "token", .isSecure = true};
    Listener onBytes(identity), onMessages(identity);
    for (const char& byte : said)
      if (!onBytes.feed({&byte, 1})) break;
    for (std::size_t at = 0, end = 0; at < size; at = end + 1) {
      end = std::min(said.find('\n', at), size);
      onMessages.message(said.substr(at, end - at));
    }
  }
  return 0;
}
