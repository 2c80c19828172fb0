// A WebSocket server, or a proxy before one, that says what a test tells it to. It shares no code with a client.
#pragma once

#include <openssl/sha.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "base/bytes/base64.h"
#include "loopback/listener.h"

namespace test {

/// `head` is the first byte: 0x80 for the last frame of a message, and the opcode.
inline std::string frame(int head, const std::string& payload) {
  const int sizeBytes = payload.size() < 126 ? 0 : payload.size() < 65536 ? 2 : 8;
  std::string bytes{char(head), char(sizeBytes == 0 ? payload.size() : sizeBytes == 2 ? 126 : 127)};
  for (int i = sizeBytes; i-- > 0;) bytes += char(payload.size() >> 8 * i);
  return bytes + payload;
}

inline std::string closePayload(int code, const std::string& reason) {
  return std::string{char(code >> 8), char(code)} + reason;
}

/// The value of a header; empty when the request has none.
inline std::string headerOf(const std::string& request, const std::string& name) {
  const auto at = request.find("\r\n" + name + ": ");
  if (at == request.npos) return "";
  const auto start = at + name.size() + 4;
  return request.substr(start, request.find('\r', start) - start);
}

class ScriptedServer {
 public:
  using Frames = std::vector<std::pair<int, std::string>>;  ///< opcode and payload
  static constexpr char kUpgrade[] = "101", kTunnel[] = "200 Connected";

  /// Each request, on whichever connection, gets the next of `answers`: a status, perhaps with headers. After an
  /// upgrade it sends `frames`, and then only listens. It never hangs up first. Each answer takes it as
  /// long as `thinks`.
  explicit ScriptedServer(std::vector<std::string> answers, std::string frames = "",
                          std::chrono::milliseconds thinks = {})
      : answers_(std::move(answers)), frames_(std::move(frames)), thinks_(thinks), listener_([this](int socket) {
          serve(socket);
          close(socket);
        }) {}

  std::string address(const std::string& scheme = "ws") const {
    return scheme + "://127.0.0.1:" + std::to_string(listener_.port());
  }
  bool isLeft() const { return listener_.accepted() > 0 && listener_.open() == 0; }

  std::vector<std::string> requests() const {
    const std::lock_guard lock(mutex_);
    return requests_;
  }
  Frames received() const {
    const std::lock_guard lock(mutex_);
    return received_;
  }

 private:
  static bool read(int socket, std::string& bytes, std::size_t count) {
    bytes.resize(count);
    return count == 0 || recv(socket, bytes.data(), count, MSG_WAITALL) == std::ssize(bytes);
  }
  static void write(int socket, const std::string& bytes) { ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL); }

  void serve(int socket) {
    while (true) {
      std::string request, byte;
      for (; !request.ends_with("\r\n\r\n"); request += byte)
        if (!read(socket, byte, 1)) return;
      std::this_thread::sleep_for(thinks_);
      std::unique_lock lock(mutex_);
      const auto answer = requests_.size() < answers_.size() ? answers_[requests_.size()] : "500 Unexpected";
      requests_.push_back(request);
      lock.unlock();
      if (answer == kUpgrade) return talk(socket, request);
      write(socket, "HTTP/1.1 " + answer + "\r\nContent-Length: 0\r\n\r\n");
    }
  }

  void talk(int socket, const std::string& request) {
    const auto key = headerOf(request, "Sec-WebSocket-Key") + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
    std::uint8_t hash[SHA_DIGEST_LENGTH];
    SHA1(ZarAsBytes(key).data(), key.size(), hash);
    write(socket,
          "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
          "Sec-WebSocket-Accept: " +
              ZarBase64Encode(hash) + "\r\n\r\n" + frames_);
    for (std::string head, longSize, mask, payload; read(socket, head, 2);) {
      std::size_t size = head[1] & 0x7f;
      if (size >= 126 && !read(socket, longSize, std::exchange(size, 0) == 126 ? 2 : 8)) return;
      for (const unsigned char byte : std::exchange(longSize, {})) size = size << 8 | byte;
      if (!read(socket, mask, 4) || !read(socket, payload, size)) return;
      for (std::size_t i = 0; i < size; ++i) payload[i] ^= mask[i % 4];
      const std::lock_guard lock(mutex_);
      received_.emplace_back(head[0] & 0xf, payload);
    }
  }

  const std::vector<std::string> answers_;
  const std::string frames_;
  const std::chrono::milliseconds thinks_;
  mutable std::mutex mutex_;
  std::vector<std::string> requests_;
  Frames received_;
  loopback::Listener listener_;
};

}  // namespace test
