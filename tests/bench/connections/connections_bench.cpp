// What the layers cost. Each pair sends to the same reader, on blocking sockets of this machine: once with the bare
// calls, once through the stack.
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <atomic>
#include <future>

#include "base/zarnet/sockets.h"
#include "loopback/authority/authority.h"
#include "loopback/listener.h"
#include "tests/kit/manualclock.h"
#include "zar/conferenceserver/reravedaza/command.h"
#include "zar/conferenceserver/reravedaza/udptransport.h"
#include "zar/conferenceserver/tls/tlstransport.h"

namespace {

constexpr char kHost[] = "127.0.0.1";
constexpr std::size_t kDatagramSize = 1200, kWindow = 1 << 20;

// Reads and counts.
struct Sink {
  enum Kind { Plain, Tls, Relay };

  explicit Sink(Kind kind) : kind(kind), listener([this](int socket) { serve(socket); }) {}

  void serve(int socket) {
    std::vector<char> buffer(64 << 10);
    const int room = static_cast<int>(buffer.size());
    SSL* tls = nullptr;
    if (kind == Tls) {
      const auto identity = authority.issue();
      SSL_CTX* context = SSL_CTX_new(TLS_server_method());
      SSL_CTX_use_certificate_chain_file(context, identity.certificateFile.c_str());
      SSL_CTX_use_PrivateKey_file(context, identity.keyFile.c_str(), SSL_FILETYPE_PEM);
      SSL_CTX_set_read_ahead(context, 1);
      SSL_CTX_set_quiet_shutdown(context, 1);
      SSL_CTX_set_options(context, SSL_OP_IGNORE_UNEXPECTED_EOF);
      tls = SSL_new(context);
      SSL_CTX_free(context);
      SSL_set_fd(tls, socket);
      SSL_accept(tls);
    } else if (kind == Relay) {
      const auto head = ZarCsReravEdazaHeadConstruct(ZarCsReravEdazaCode::CreateUdpSuccess, 0, 11);
      const auto answer = std::string(head.begin(), head.end()) + "127.0.0.1:9";
      send(socket, answer.data(), answer.size(), 0);
    }
    for (long size; (size = tls ? SSL_read(tls, buffer.data(), room) : recv(socket, buffer.data(), room, 0)) > 0;)
      taken += size;
    SSL_free(tls);
    close(socket);
  }

  int connectBare() const {
    const int number = socket(AF_INET, SOCK_STREAM, 0), on = 1;
    const sockaddr_in address{AF_INET, htons(listener.port()), {inet_addr(kHost)}, {}};
    if (connect(number, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) std::abort();
    setsockopt(number, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return number;
  }

  /// Never more than a window ahead of the reader.
  template <class Send>
  void measure(benchmark::State& state, std::size_t size, Send send) const {
    const std::string piece(size, 'x');
    const std::size_t wrapping = kind == Relay ? sizeof(ZarCsReravEdazaHead) + sizeof "127.0.0.1:65535" - 1 : 0;
    std::size_t sent = 0;
    for (auto _ : state) {
      while (sent > taken + kWindow) std::this_thread::yield();
      if (!send(piece)) return state.SkipWithError("not sent");
      sent += size + wrapping;
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(size));
  }

  const Kind kind;
  loopback::Authority authority;
  std::atomic<std::size_t> taken{0};
  loopback::Listener listener;
};

void measureConnection(benchmark::State& state, const Sink& sink, const ZarTransportAddress& local, std::size_t size) {
  struct Opening : ZarReceiver {
    void connected(int status) override { outcome.set_value(status); }
    void received(std::string_view) override {}
    void closed(int) override {}
    std::promise<int> outcome;
  };
  const auto opening = std::make_shared<Opening>();
  auto outcome = opening->outcome.get_future();
  const auto connection =
      local.transport->createSocket(local)->connect({local.transport, kHost, sink.listener.port(), nullptr});
  connection->start(opening);
  if (outcome.get() != 0) return state.SkipWithError("not connected");
  sink.measure(state, size, [&](std::string_view piece) { return connection->send(piece); });
}

std::shared_ptr<ZarTransport> tcp() { return ZarTcpTransportConstruct(ZarSocketEngineConstruct()); }

void BareOpenSsl(benchmark::State& state) {
  const Sink sink(Sink::Tls);
  const int socket = sink.connectBare();
  const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
  const std::unique_ptr<SSL, decltype(&SSL_free)> tls(SSL_new(context.get()), SSL_free);
  SSL_set_fd(tls.get(), socket);
  SSL_connect(tls.get());
  sink.measure(state, state.range(0), [&](std::string_view piece) {
    return SSL_write(tls.get(), piece.data(), static_cast<int>(piece.size())) > 0;
  });
  shutdown(socket, SHUT_WR);
  for (char rest[512]; recv(socket, rest, sizeof rest, 0) > 0;) continue;
  close(socket);
}

void TlsTransport(benchmark::State& state) {
  const Sink sink(Sink::Tls);
  measureConnection(
      state, sink,
      {ZarCsTlsTransportConstruct(tcp()), "", 0, ZarCsTlsSettingsShare({.authorityFile = sink.authority.file()})},
      state.range(0));
}

void BareTcp(benchmark::State& state) {
  const Sink sink(Sink::Plain);
  const int socket = sink.connectBare();
  sink.measure(state, kDatagramSize,
               [&](std::string_view piece) { return send(socket, piece.data(), piece.size(), 0) > 0; });
  close(socket);
}

void TcpTransport(benchmark::State& state) {
  measureConnection(state, Sink(Sink::Plain), {tcp(), "", 0, nullptr}, kDatagramSize);
}

void RelayedDatagrams(benchmark::State& state) {
  const Sink sink(Sink::Relay);
  // The clock stands still, since the sink answers no ping.
  const auto udp = ZarCsReravEdazaUdpTransportConstruct(tcp(), {kHost, sink.listener.port()}, {},
                                                        std::make_shared<test::ManualClock>());
  measureConnection(state, sink, {udp, "", 0, nullptr}, kDatagramSize);
}

BENCHMARK(BareOpenSsl)->Arg(kDatagramSize)->Arg(16 << 10)->UseRealTime();
BENCHMARK(TlsTransport)->Arg(kDatagramSize)->Arg(16 << 10)->UseRealTime();
BENCHMARK(BareTcp)->UseRealTime();
BENCHMARK(TcpTransport)->UseRealTime();
BENCHMARK(RelayedDatagrams)->UseRealTime();

}  // namespace
