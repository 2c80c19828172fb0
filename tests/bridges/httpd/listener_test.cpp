/*
 * Tests the HTTP bridge on two levels. The Requests tests hand byte strings straight to `respond`,
 * with no network, while the Listener tests run a RequestListener on a real port and talk to it
 * through Socket. Both reduce a response to its gist, so "200 yes" has the same meaning in either.
 * What a sink returns travels back as the body, which lets a test show from the client's side what
 * happened inside the callback. The listener calls the sink on another thread than the test's, so
 * state shared with it is atomic or passed through a promise.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <future>

#include "bridges/httpd/requestlistener.h"
#include "bridges/httpd/requests.h"
#include "tests/kit/wait.h"

namespace libktlitehttpd {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr const char *kV4 = "127.0.0.1", *kV6 = "::1";

struct Sink : IKtHttpdEventSink {
  // Larger than the greatest signed 32-bit number, 2147483647, so that a detour through int would
  // show in the answer as a negative number.
  std::uint32_t onAliveResponse() override { return 4000000000; }
  bool onRequestJoinConfernce(const JoinConferenceInfo& info) override { return onJoin(info); }
  std::function<bool(const JoinConferenceInfo&)> onJoin = [](auto&) { return true; };
};

std::string alive(const std::string& host = "localhost") { return "GET /alive HTTP/1.1\r\nHost: " + host + "\r\n\r\n"; }

const std::string kJoinHead =
    "POST /join HTTP/1.1\r\nHost: localhost\r\nContent-Type: application/x-www-form-urlencoded;charset=UTF-8\r\n";

std::string join(const std::string& form) {
  return kJoinHead + "Content-Length: " + std::to_string(form.size()) + "\r\n\r\n" + form;
}

/// Status and body, as in "200 yes"; empty when there is no response.
std::string gist(const std::optional<std::string>& response) {
  // "HTTP/1.1 " has nine characters, so the three digits of the status start at offset 9. The body
  // starts four characters after the start of the blank line's "\r\n\r\n".
  if (!response || response->empty()) return "";
  const auto body = response->substr(response->find("\r\n\r\n") + 4);
  return response->substr(9, 3) + (body.empty() ? "" : " " + body);
}

TEST(Requests, EachGetsItsAnswer) {
  // As long as the limit by itself, so whatever stands in front of it takes the request over the
  // limit, be it in the body or in a header.
  const std::string tooLong(kLargestRequest, 'x');
  const std::pair<std::string, std::string> cases[] = {
      {alive(), "200 4000000000"},
      {alive("LocalHost:21920"), "200 4000000000"},
      {alive("127.0.0.1"), "200 4000000000"},
      {alive("[::1]"), "200 4000000000"},
      {alive("[::1]:21920"), "200 4000000000"},
      {"GET /alive?nocache=1 HTTP/1.0\r\nHost: 127.0.0.1:1\r\n\r\n", "200 4000000000"},
      {join(""), "200 yes"},
      {kJoinHead + "Transfer-Encoding: chunked\r\n\r\n3\r\na=b\r\n0\r\n\r\n", "200 yes"},
      {alive("evil.example:21920"), "403"},
      {alive("localhost.evil.example"), "403"},
      {alive("localhost:1.evil.example"), "403"},
      {alive("127.0.0.10"), "403"},
      {alive("localhost\r\nHost: evil.example"), "403"},
      {alive(""), "403"},
      {"GET /alive HTTP/1.0\r\n\r\n", "403"},
      {"GET /alive/x HTTP/1.1\r\nHost: localhost\r\n\r\n", "404"},
      {"GET /join?token=t HTTP/1.1\r\nHost: localhost\r\n\r\n", "405"},
      {"POST /join HTTP/1.1\r\nHost: localhost\r\nContent-Type: text/plain\r\n\r\n", "415"},
      {join("portalURI=good.example%00.evil.example"), "400"},
      {"\x16\x03\x01 not HTTP\r\n\r\n", "400"},
      {kJoinHead + "Content-Length: 99999999999\r\n\r\nx", "413"},
      {join(tooLong), "413"},
      {alive("localhost\r\nCookie: " + tooLong), "413"},
  };
  Sink sink;
  for (const auto& [request, expected] : cases) EXPECT_EQ(gist(respond(request, &sink)), expected) << request;

  EXPECT_THAT(*respond(alive(), &sink), HasSubstr("\r\nAccess-Control-Allow-Origin: *\r\n"));
  EXPECT_EQ(gist(respond(alive(), nullptr)), "200 0");
  EXPECT_EQ(gist(respond(join("token=t"), nullptr)), "200 no");
  // An int isn't a std::exception, so only a handler for anything at all can turn it into the 500.
  sink.onJoin = [](auto&) -> bool { throw 1; };
  EXPECT_EQ(gist(respond(join("token=t"), &sink)), "500");
}

TEST(Requests, TheSinkGetsTheFieldsOnceTheRequestIsWhole) {
  std::vector<std::string> seen;
  Sink sink;
  sink.onJoin = [&](const JoinConferenceInfo& info) {
    // Appends rather than assigns: a second call would leave ten strings, and the comparison with
    // five would fail.
    seen.insert(seen.end(), {info.token, info.portalURI, info.entryMethod, info.defaultDisplayName, info.password});
    return false;
  };
  // A percent sign without two hex digits stays as it is, in "100%" and "%zz". A plus becomes a
  // space, but %2B a plus, and a field is split at its first equals sign, so the token is "a+b==".
  // The empty pair and the unknown name are skipped, and the absent entryMethod arrives as "".
  const auto request = join("password=100%&other=1&&defaultDisplayName=Ada+L%c3%B6&token=a%2Bb==&portalURI=%zz%26");
  for (std::size_t size = 0; size < request.size(); ++size)
    ASSERT_EQ(respond(request.substr(0, size), &sink), std::nullopt) << size;
  EXPECT_EQ(gist(respond(request, &sink)), "200 no");
  EXPECT_THAT(seen, ElementsAre("a+b==", "%zz&", "", "Ada Lö", "100%"));
}

// A blocking client that owns its descriptor and address. It can't be copied, as two destructors
// would then close and free the same ones.
class Socket {
 public:
  Socket(const char* host, std::uint16_t port) {
    addrinfo hints{};
    hints.ai_flags = AI_NUMERICHOST;
    if (getaddrinfo(host, std::to_string(port).c_str(), &hints, &address_) != 0) throw std::invalid_argument(host);
    socket_ = socket(address_->ai_family, SOCK_STREAM, 0);
    // Without a limit, a listener that never closes would hang the test; with it, `recv` fails
    // with EAGAIN after 30 seconds.
    const timeval patience{30, 0};
    setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  }
  Socket(const Socket&) = delete;
  ~Socket() {
    close(socket_);
    freeaddrinfo(address_);
  }

  bool occupy() {
    const int on = 1;
    // Connections of an earlier listener may linger on the port after it has closed. With this
    // option they don't prevent the bind, while a socket that still listens does.
    setsockopt(socket_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    return bind(socket_, address_->ai_addr, address_->ai_addrlen) == 0 && listen(socket_, 1) == 0;
  }
  bool connect() { return ::connect(socket_, address_->ai_addr, address_->ai_addrlen) == 0; }
  // Writing to a connection that the listener has closed must fail quietly; the SIGPIPE it raises
  // otherwise would end the test program.
  void send(const std::string& bytes) { ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL); }

  /// The gist of all that arrives until the listener ends the connection.
  std::string answer() {
    std::string bytes(1024, '\0');
    // MSG_WAITALL gathers the pieces until the connection ends or 1024 bytes are there, so a
    // response has to be shorter. A reset gives "", just like an end without a response.
    const auto count = recv(socket_, bytes.data(), bytes.size(), MSG_WAITALL);
    if (count < 0) return errno == EAGAIN ? "still open" : "";
    return gist(bytes.substr(0, count));
  }

 private:
  addrinfo* address_ = nullptr;
  int socket_;
};

bool isFree(std::uint16_t port) { return Socket(kV4, port).occupy() && Socket(kV6, port).occupy(); }

/// Below the ports that the system hands out, so that nobody takes it while the listener is stopped.
std::uint16_t freePort() {
  // Spreads test programs that run at once: process 1234 gets 22000 + 234 * 20 = 26680 and tries
  // 26681 first. Being static, it also gives a second call in the same test another port.
  static auto next = static_cast<std::uint16_t>(22000 + getpid() % 250 * 20);
  for (int tries = 0; tries < 100; ++tries)
    if (isFree(++next)) return next;
  throw std::runtime_error("No port is free on both 127.0.0.1 and ::1");
}

std::string ask(std::uint16_t port, const std::string& request, const char* host = kV4) {
  Socket socket(host, port);
  if (!socket.connect()) return "refused";
  socket.send(request);
  return socket.answer();
}

// The members exist before the constructor's body runs, so the sink can be set there. The hour
// keeps the time limit out of the tests that aren't about it.
struct Listener : testing::Test {
  Listener() { listener->setEventSink(sink); }

  const std::uint16_t port = freePort();
  boost::shared_ptr<Sink> sink = boost::make_shared<Sink>();
  boost::shared_ptr<RequestListener> listener = RequestListener::createInstance(1h);
};

TEST_F(Listener, ServesThisComputerOnlyAndDoesNotKeepItsSink) {
  ASSERT_EQ(listener->start(port), KtHTTPD_START::OK);
  EXPECT_EQ(ask(port, alive(), kV4), "200 4000000000");
  EXPECT_EQ(ask(port, join("token=t"), kV6), "200 yes");
  // On Linux this address is the computer's own too, so a listener bound to all addresses would
  // accept here.
  EXPECT_EQ(ask(port, alive(), "127.0.0.2"), "refused");
  // The listener answers while the client may still be sending. If it closed with bytes unread,
  // the reset could destroy the 413 on its way.
  EXPECT_EQ(ask(port, join(std::string(1 << 20, 'x'))), "413");

  // The test gives up its own reference, so the sink expires only if the listener holds none for
  // good. The wait allows for one held briefly by another thread.
  const boost::weak_ptr<Sink> weak = std::exchange(sink, nullptr);
  EXPECT_TRUE(test::waitFor([&] { return weak.expired(); }));
  EXPECT_EQ(ask(port, alive()), "200 0");
}

TEST_F(Listener, ATakenPortChangesNothingAndAFreeOneMovesIt) {
  ASSERT_EQ(listener->start(port), KtHTTPD_START::OK);
  EXPECT_EQ(listener->start(port), KtHTTPD_START::OK);
  const auto other = freePort();
  for (const auto& [host, error] : {std::pair(kV4, KtHTTPD_START::IPV4_ERROR), {kV6, KtHTTPD_START::IPV6_ERROR}}) {
    {
      Socket occupant(host, other);
      ASSERT_TRUE(occupant.occupy());
      EXPECT_EQ(listener->start(other), error);
    }
    // With one of the two addresses taken, the listener may already have bound the other; a failed
    // start has to give that up again.
    EXPECT_TRUE(isFree(other)) << host;
    EXPECT_EQ(ask(port, join("")), "200 yes");
  }
  EXPECT_EQ(listener->start(other), KtHTTPD_START::OK);
  EXPECT_TRUE(isFree(port));
  EXPECT_EQ(ask(other, join("")), "200 yes");
}

TEST_F(Listener, ARequestThatNeverEndsIsCutOff) {
  listener = RequestListener::createInstance(50ms);
  ASSERT_EQ(listener->start(port), KtHTTPD_START::OK);
  // The head lacks its closing blank line, so the request stays incomplete. An empty answer means
  // that the listener hung up; otherwise it would be "still open".
  EXPECT_EQ(ask(port, kJoinHead), "");
}

TEST_F(Listener, SilentConnectionsGiveWayAndEndWithTheListener) {
  ASSERT_EQ(listener->start(port), KtHTTPD_START::OK);
  std::list<Socket> silent;
  for (int i = 0; i < 100; ++i) ASSERT_TRUE(silent.emplace_back(kV4, port).connect());
  const auto request = join("token=t");
  // Ends within "Host: loc", so this connection is unfinished but no longer silent, and it must
  // survive while the oldest one gives way.
  silent.back().send(request.substr(0, 30));
  EXPECT_EQ(ask(port, request), "200 yes");
  EXPECT_EQ(silent.front().answer(), "");
  silent.back().send(request.substr(30));
  EXPECT_EQ(silent.back().answer(), "200 yes");

  listener->stop();
  for (auto& socket : silent) ASSERT_EQ(socket.answer(), "");
}

TEST_F(Listener, TheApplicationsChildrenInheritNoSocket) {
  ASSERT_EQ(listener->start(port), KtHTTPD_START::OK);
  Socket browser(kV4, port);
  ASSERT_TRUE(browser.connect());
  browser.send(alive());
  ASSERT_EQ(browser.answer(), "200 4000000000");

  std::vector<int> flags;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    const int socket = std::stoi(entry.path().filename());
    sockaddr_in own{};  // IPv6 has its port in the same place
    // An IPv6 address doesn't fit; the call then cuts it off, yet succeeds, and the port is in the
    // part that's kept.
    socklen_t size = sizeof own;
    // This is the local end. The browser's socket has a port of its own there and isn't counted,
    // but the listener's end of the connection is.
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&own), &size) == 0 && ntohs(own.sin_port) == port)
      flags.push_back(fcntl(socket, F_GETFD));
  }
  EXPECT_THAT(flags, ElementsAre(FD_CLOEXEC, FD_CLOEXEC, FD_CLOEXEC)) << "two that listen, and the connection";
}

TEST_F(Listener, DestroyedFromInsideTheSinkItFreesThePortAndStillAnswers) {
  std::promise<boost::shared_ptr<RequestListener>> last;
  sink->onJoin = [&](auto&) {
    // The returned pointer is a temporary, so the test's last reference goes at the end of this
    // statement, on the thread that is calling the sink. A destructor that waited for that call to
    // end would wait for itself.
    last.get_future().get();
    return isFree(port);
  };
  ASSERT_EQ(listener->start(port), KtHTTPD_START::OK);
  last.set_value(std::move(listener));
  EXPECT_EQ(ask(port, join("")), "200 yes");
}

TEST_F(Listener, StopWaitsForTheSinkButNotForEver) {
  std::atomic<bool> isInside = false, mayLeave = false;
  sink->onJoin = [&](auto&) {
    isInside = true;
    return test::waitFor([&] { return mayLeave.load(); }, 60s);
  };
  ASSERT_EQ(listener->start(port), KtHTTPD_START::OK);
  auto answer = std::async(std::launch::async, [&] { return ask(port, join("")); });
  ASSERT_TRUE(test::waitFor([&] { return isInside.load(); }));

  const auto before = std::chrono::steady_clock::now();
  listener.reset();
  // The sink is still inside, so `reset` must have given up waiting. Had it waited to the end,
  // mayLeave would have come too late and the answer would be "200 no".
  EXPECT_GE(std::chrono::steady_clock::now() - before, 2s);
  EXPECT_TRUE(isFree(port));
  mayLeave = true;
  EXPECT_EQ(answer.get(), "200 yes");
}

TEST_F(Listener, StartStopAndRequestsRace) {
  std::atomic<int> joins = 0;
  sink->onJoin = [&](auto&) {
    if (++joins % 3 == 0) listener->stop();
    return true;
  };
  std::atomic<int> answers = 0;
  {
    // The destructor of a jthread requests the stop and joins, so leaving the block below ends all
    // four loops.
    const auto repeat = [](auto step) {
      return std::jthread([step](std::stop_token stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(1ms)) step();
      });
    };
    const auto browse = [&](const char* host) { answers += ask(port, join(""), host) == "200 yes"; };
    const std::jthread threads[] = {
        repeat([&] { browse(kV4); }),
        repeat([&] { browse(kV6); }),
        repeat([&] { EXPECT_EQ(listener->start(port), KtHTTPD_START::OK); }),
        repeat([&] {
          listener->setEventSink(sink);
          // The increment takes the count off the remainder 1, say from 6 to 7; otherwise the next
          // round could stop the listener again before any request got through.
          if (joins % 5 == 1) listener->stop(), ++joins;
        }),
    };
    EXPECT_TRUE(test::waitFor([&] { return answers >= 100; }, 60s));
  }
  // Only now is nobody left who could start it again, so the port stays free for the check.
  listener->stop();
  EXPECT_TRUE(isFree(port));
}

}  // namespace
}  // namespace libktlitehttpd
