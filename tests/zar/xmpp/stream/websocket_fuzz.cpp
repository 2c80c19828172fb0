// What a server says over a WebSocket: as its answer to the request, and as frames once that is granted.
#include <openssl/evp.h>

#include <cstdint>
#include <cstdlib>

#include "base/bytes/base64.h"
#include "zar/xmpp/stream/websocket/websocketclient.h"

namespace {

using Client = ZarXmppWebSocketClient;

/// RFC 6455, 1.3
std::string consentTo(const std::string& request) {
  // The proof is the client's key, up to the end of its line, followed by the fixed text of the
  // standard, then hashed with SHA-1 and written in Base64.
  const std::string name = "Sec-WebSocket-Key: ";
  const auto begin = request.find(name) + name.size();
  const auto proof = request.substr(begin, request.find('\r', begin) - begin) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  std::uint8_t digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  EVP_Digest(proof.data(), proof.size(), digest, &size, EVP_sha1(), nullptr);
  return "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Protocol: "
         "xmpp\r\nSec-WebSocket-Accept: " +
         ZarBase64Encode({digest, size}) + "\r\n\r\n";
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Each input is used twice: first as the raw answer to the request, then as frames after a valid
  // consent.
  for (const bool isGranted : {false, true}) {
    std::string out;
    Client client("ws://localhost/ws-xmpp", "xmpp", out);
    if (!client.begin()) std::abort();
    if (isGranted) {
      const std::string consent = consentTo(out);
      client.received(consent.data(), consent.size());
      if (client.state() != Client::State::Open) std::abort();
    }
    // In two reads.
    for (const auto& [begin, count] : {std::pair(std::size_t{0}, size / 2), std::pair(size / 2, size - size / 2)}) {
      // An input of 5 bytes comes as 2 and 3, so a header or frame may be split between the reads.
      if (client.state() == Client::State::Closed) break;
      client.received(reinterpret_cast<const char*>(data) + begin, count);
      // A message can't hold more than was received, so a longer one means a misread length.
      for (const auto& message : client.takeMessages())
        if (message.size() > size) std::abort();
    }
    // Sending must do no harm in whatever state the input has left the client.
    client.send("<close/>");
  }
  return 0;
}
