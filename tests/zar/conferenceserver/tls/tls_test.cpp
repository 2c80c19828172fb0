/*
 * Exercises the TLS transport over loopback sockets, and over a fake transport with a manual clock
 * where limits of time, log or memory have to be hit exactly. Certificates and chains are written
 * to files, whose paths go into settings; these travel on a socket or an address down to the
 * handshake. An echo server often sits at the far end, so that a text which comes back proves both
 * directions. Several tests send before the connection is up and rely on the transport to queue
 * until the handshake is done.
 */
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <future>

#include "base/http/client.h"
#include "base/tls/trust.h"
#include "base/zarnet/layer.h"
#include "base/zarnet/sockets.h"
#include "loopback/authority/authority.h"
#include "tests/kit/faketransport.h"
#include "tests/kit/files.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordingreceiver.h"
#include "zar/conferenceserver/tls/hostname.h"
#include "zar/conferenceserver/tls/proxyserver.h"
#include "zar/conferenceserver/tls/tlstransport.h"

using namespace std::chrono_literals;
using test::Caller;
using test::EchoServer;
using test::waitFor;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Puts an identity on top of `settings` and leaves the rest as given, so that one call can
// describe a client that both trusts an authority and shows a certificate.
ZarCsTlsSettings as(const loopback::Credentials& identity, ZarCsTlsSettings settings = {}) {
  settings.certificateFile = identity.certificateFile;
  settings.privateKeyFile = identity.keyFile;
  return settings;
}

/// A chain of `length` certificates from 127.0.0.1 up to a root, which is the authority. They share one key. With a
/// `domain` the first also has that for its DNS name, and the root may vouch for nothing else.
ZarCsTlsSettings chainOf(int length, const test::ScratchFolder& folder, const std::string& domain = "") {
  // The files are named after the length, so chains in one folder need different lengths, or the
  // later overwrites the earlier.
  const std::string stem = folder / std::to_string(length);
  const ZarCsTlsSettings files{
      .authorityFile = stem + ".root", .certificateFile = stem, .privateKeyFile = stem + ".key"};
  // The file is flushed and closed when the pointer dies, which for the chain and the root is at
  // the end of this function.
  const auto open = [](const std::string& path) {
    return std::unique_ptr<BIO, decltype(&BIO_free)>(BIO_new_file(path.c_str(), "w"), BIO_free);
  };
  const auto name = [](X509_NAME* field, int depth) {
    const auto text = depth == 0 ? "127.0.0.1" : "authority " + std::to_string(depth);
    X509_NAME_add_entry_by_txt(field, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>(text.c_str()), -1, -1,
                               0);
  };
  const auto extend = [](X509* certificate, int kind, const std::string& content) {
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, kind, content.c_str());
    X509_add_ext(certificate, extension, -1);
    X509_EXTENSION_free(extension);
  };
  EVP_PKEY* key = EVP_EC_gen("P-256");
  PEM_write_bio_PrivateKey(open(files.privateKeyFile).get(), key, nullptr, nullptr, 0, nullptr, nullptr);
  const auto chain = open(files.certificateFile), root = open(files.authorityFile);
  for (int depth = 0; depth < length; ++depth) {
    X509* certificate = X509_new();
    X509_set_version(certificate, X509_VERSION_3);
    X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
    name(X509_get_subject_name(certificate), depth);
    // The issuer is the next one up, and the root, having none, names itself. For a length of 3
    // the issuers are "authority 1", "authority 2" and "authority 2".
    name(X509_get_issuer_name(certificate), std::min(depth + 1, length - 1));
    // No path length is set, so it is the verifier's own limit that a long chain runs into.
    BASIC_CONSTRAINTS constraints{.ca = depth > 0 ? 0xff : 0, .pathlen = nullptr};
    X509_add1_ext_i2d(certificate, NID_basic_constraints, &constraints, 1, 0);
    if (!domain.empty() && depth == 0) extend(certificate, NID_subject_alt_name, "DNS:" + domain);
    if (!domain.empty() && depth == length - 1) extend(certificate, NID_name_constraints, "permitted;DNS:" + domain);
    X509_set_pubkey(certificate, key);
    X509_sign(certificate, key, EVP_sha256());
    // The server sends the chain file, from its own certificate upwards, and the root is kept
    // apart as what the client trusts. Of ten certificates, nine go to the first file.
    PEM_write_bio_X509((depth == length - 1 ? root : chain).get(), certificate);
    X509_free(certificate);
  }
  EVP_PKEY_free(key);
  return files;
}

struct Tls : testing::Test {
  // The added trust belongs to the process and not to the fixture, so it is taken back here before
  // the next test.
  ~Tls() override { ovra5::tls::trustAlso(""); }

  loopback::Authority authority, stranger;
  const loopback::Credentials host = authority.issue();
  const std::shared_ptr<ZarTransport> tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct(2));
  const std::shared_ptr<ZarTransport> tls = ZarCsTlsTransportConstruct(tcp);
  const std::shared_ptr<const ZarTransportSettings> serving = ZarCsTlsSettingsShare(as(host));
  const std::shared_ptr<const ZarTransportSettings> trusting =
      ZarCsTlsSettingsShare({.authorityFile = authority.file()});
};

}  // namespace

// A star stands for zero or more characters but for no dot: "*.example" takes "a.example" and
// ".example", not "a.b.example". Case is ignored, and an empty host fails even against a bare
// star.
TEST(HostName, AStarStaysWithinItsLabel) {
  struct Case {
    const char *host, *pattern;
    bool matches;
  };
  for (const Case& c : {Case{"a.example", "*.example", true}, Case{".example", "*.example", true},
                        Case{"a.b.example", "*.example", false}, Case{"example", "*.example", false},
                        Case{"abc", "ab*", true}, Case{"ab", "ab*", true}, Case{"abc.d", "ab*", false},
                        Case{"HOST.Example", "host.examplE", true}, Case{"host.example.evil", "host.example", false},
                        Case{"host", "host.example", false}, Case{"", "*", false}, Case{"host", "", false}})
    EXPECT_EQ(ZarCsTlsCertCompareHostName(c.host, c.pattern), c.matches) << c.host << " against " << c.pattern;
  // The length of 10 keeps the zero byte inside the pattern. A comparison that stopped there would
  // see "host" and agree.
  EXPECT_FALSE(ZarCsTlsCertCompareHostName("host", std::string_view("host\0.evil", 10)));
}

// Each row pairs a server's settings with a client's and states what the client must hear. Many
// neighbours differ in one thing, so a row that fails tells which check has moved.
TEST_F(Tls, OpensOnlyForAServerThatProvesItself) {
  loopback::Authority system;
  // Plays the part of the system's store, so that clients without an authority of their own have
  // something to believe.
  ovra5::tls::trustAlso(system.file());
  const auto pem = test::readFile(authority.file()), otherPem = test::readFile(stranger.file());
  auto damaged = otherPem;
  // Position 40 lies beyond the PEM's first line, and a question mark is no Base64, so the frame
  // stays whole while the content can't be read.
  damaged.replace(40, 8, "????????");
  const ZarCsTlsSettings ours{.authorityFile = authority.file()};
  const ZarCsTlsSettings key{.preSharedKey = "c2l4dGVlbiBieXRlIGtleQ==", .pskIdentity = "me", .pskHint = "hint"};
  const ZarCsTlsSettings demanding = as(host, {.authorityFile = authority.file(), .requireClientCertificate = true});
  const auto changed = [](ZarCsTlsSettings settings, auto member, const char* value) {
    settings.*member = value;
    return settings;
  };
  const test::ScratchFolder folder;
  // Two lengths on either side of the limit; the root counts as one of the ten.
  const ZarCsTlsSettings ten = chainOf(10, folder), eleven = chainOf(11, folder);
  const ZarCsTlsSettings limited = chainOf(3, folder, "localhost");
  constexpr int kOpensButIsRefused = -2;  // in TLS 1.3 a client is connected before the server checks its certificate
  struct Case {
    const char* name;
    ZarCsTlsSettings server, client;
    int status;
    const char* host = "127.0.0.1";
  };
  const Case cases[] = {
      {"the system's authority", as(system.issue()), {}, 0},
      {"an authority's file", as(host), ours, 0},
      {"a DNS name", as(host), ours, 0, "localhost"},
      {"the second authority of a text", as(host), {.authorityText = otherPem + "\r\n" + pem}, 0},
      {"the file counts before the text",
       as(host),
       {.authorityFile = stranger.file(), .authorityText = pem},
       kZarCsTlsHandshakeFailed},
      {"a text stands in place of the system", as(system.issue()), {.authorityText = pem}, kZarCsTlsHandshakeFailed},
      {"an unknown authority", as(host), {}, kZarCsTlsHandshakeFailed},
      {"a chain of ten", ten, {.authorityFile = ten.authorityFile}, 0},
      {"a chain of eleven", eleven, {.authorityFile = eleven.authorityFile}, kZarCsTlsHandshakeFailed},
      {"an authority for some names", limited, {.authorityFile = limited.authorityFile}, 0, "localhost"},
      {"and for no common name", limited, {.authorityFile = limited.authorityFile}, kZarCsTlsHostNameMismatch},
      {"another name", as(authority.issue({"elsewhere.example"})), ours, kZarCsTlsHostNameMismatch},
      {"the address only as an IP entry", as(authority.issue({"localhost", "127.0.0.1"})), ours,
       kZarCsTlsHostNameMismatch},
      {"a name in place of the address", as(authority.issue({"turn.example"})),
       changed(ours, &ZarCsTlsSettings::serverName, "turn.example"), 0},
      {"and then only that name", as(host), changed(ours, &ZarCsTlsSettings::serverName, "turn.example"),
       kZarCsTlsHostNameMismatch},
      {"a damaged text", as(host), {.authorityText = pem + damaged}, kZarCsTlsBadAuthorities},
      {"a missing file", as(host), {.authorityFile = "/nowhere"}, kZarCsTlsBadAuthorities},
      {"a missing certificate", as(host), as({"/nowhere", host.keyFile}, ours), kZarCsTlsBadCertificate},
      {"a certificate without key", as(host), as({host.certificateFile, ""}, ours), kZarCsTlsBadPrivateKey},
      {"no cipher", as(host), {.cipherList = "NONSENSE"}, kZarCsTlsNoCipher},
      {"a server without certificate", {}, ours, kZarCsTlsHandshakeFailed},
      {"a client's certificate", demanding, as(authority.issue({"client"}), ours), 0},
      {"a client of that name", changed(demanding, &ZarCsTlsSettings::serverName, "client"),
       as(authority.issue({"client"}), ours), 0},
      {"a client of another name", changed(demanding, &ZarCsTlsSettings::serverName, "boss"),
       as(authority.issue({"client"}), ours), kOpensButIsRefused},
      {"a stranger's certificate", demanding, as(stranger.issue({"client"}), ours), kOpensButIsRefused},
      {"no client certificate", demanding, ours, kOpensButIsRefused},
      {"a pre-shared key", key, key, 0},
      {"another identity", key, changed(key, &ZarCsTlsSettings::pskIdentity, "you"), kZarCsTlsHandshakeFailed},
      {"another key", key, changed(key, &ZarCsTlsSettings::preSharedKey, "YW5vdGhlciBzZWNyZXQga2V5"),
       kZarCsTlsHandshakeFailed},
      {"a key that is no Base64", key, changed(key, &ZarCsTlsSettings::preSharedKey, "?"), kZarCsTlsBadPreSharedKey},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const EchoServer server(tls, ZarCsTlsSettingsShare(c.server));
    // The client's settings sit on the socket, and the null in the address leaves them in force.
    const auto connection = tls->createSocket({tls, "", 0, ZarCsTlsSettingsShare(c.client)})
                                ->connect({tls, c.host, server.port(), nullptr});
    const auto heard = std::make_shared<test::RecordingReceiver>();
    // Sent before `start`, thus before the handshake is done; the two must wait and then arrive in
    // this order.
    EXPECT_TRUE(connection->send("queued, ") && connection->send("in order"));
    connection->start(heard);
    EXPECT_EQ(heard->awaitConnected(), c.status == kOpensButIsRefused ? 0 : c.status);
    if (c.status == 0) {
      EXPECT_TRUE(heard->hears("queued, in order"));
      continue;
    }
    if (c.status == kOpensButIsRefused) {
      EXPECT_NE(heard->awaitClosed(), -1);
    }
    // A failed connection takes no more data, and the server must not have handed on a peer whose
    // handshake came to nothing.
    EXPECT_FALSE(connection->send("more"));
    EXPECT_THAT(server.peers(), IsEmpty());
  }
}

// An authority given by file and one given by text are both in use on open connections while the
// last two clients try without either. These must still fail, which shows that the trust stays
// with the settings it was given in.
TEST_F(Tls, AnAuthorityOfItsOwnIsBelievedByNobodyElse) {
  const EchoServer server(tls, serving);
  const Caller byFile(tls, "127.0.0.1", server.port(), trusting);
  const auto leg = ZarCsProxyLegConstruct(tcp, {.useTls = true, .authorityText = test::readFile(authority.file())}, {});
  const Caller byText(leg.server.transport, "127.0.0.1", server.port(), leg.settings);
  ASSERT_EQ(byFile.heard->awaitConnected(), 0);
  ASSERT_EQ(byText.heard->awaitConnected(), 0);
  const auto reply = ovra5::http::Client().perform({.url = "https://127.0.0.1:" + std::to_string(server.port())});
  EXPECT_THAT(reply.error, testing::HasSubstr("certificate"));
  EXPECT_EQ(Caller(tls, "127.0.0.1", server.port()).heard->awaitConnected(), kZarCsTlsHandshakeFailed);
}

TEST_F(Tls, ReadsAKeyThatHasAPassword) {
  const test::ScratchFolder folder;
  const std::string locked = folder / "locked.pem";
  BIO *in = BIO_new_file(host.keyFile.c_str(), "r"), *out = BIO_new_file(locked.c_str(), "w");
  EVP_PKEY* key = PEM_read_bio_PrivateKey(in, nullptr, nullptr, nullptr);
  PEM_write_bio_PrivateKey(out, key, EVP_aes_128_cbc(), nullptr, 0, nullptr, const_cast<char*>("sesame"));
  EVP_PKEY_free(key);
  BIO_free(in);
  // Freeing the BIO writes out and closes the file, which the loop below then reads.
  BIO_free(out);
  for (const std::string password : {"sesame", "barley", ""}) {
    const auto settings = ZarCsTlsSettingsShare(as({host.certificateFile, locked}, {.keyPassword = password}));
    // Listening loads the key, so a wrong or an empty password shows here as false.
    EXPECT_EQ(tls->createSocket({tls, "127.0.0.1", 0, settings})->listen([](auto) {}), password == "sesame");
  }
}

TEST_F(Tls, CarriesMuchInSmallPiecesAndLogsNoneOfIt) {
  const EchoServer server(tls, serving);
  std::optional<test::StackLog> log(std::in_place);
  const Caller caller(tls, "127.0.0.1", server.port(), trusting);
  caller.connection->send("confidential");
  EXPECT_TRUE(caller.heard->hears("confidential"));
  // Shows that the log does record this connection; otherwise the next check would pass on an
  // empty text.
  EXPECT_THAT(log->text(), testing::HasSubstr("completed"));
  EXPECT_THAT(log->text(), testing::Not(testing::ContainsRegex("confidential|Y29uZmlkZW50aWFs")));
  log.reset();
  std::string text;
  for (int i = 0; text.size() < 500'000; ++i) text += std::to_string(i) + ' ';
  // An empty part lies between the two others and mustn't end or disturb the message. The numbers
  // in `text` go up, so a piece lost or swapped would show.
  const std::string_view parts[] = {std::string_view(text).substr(0, 7), {}, std::string_view(text).substr(7)};
  EXPECT_TRUE(caller.connection->send(parts));
  EXPECT_TRUE(caller.heard->hears(text));
  EXPECT_THAT(caller.heard->record().pieces, testing::Each(testing::Le(2048u)));
  EXPECT_EQ(caller.connection->remoteAddress().transport, tls);
  EXPECT_EQ(server.peers().at(0)->connection->remoteAddress().port, caller.connection->localAddress().port);

  server.peers().at(0)->connection->close();
  EXPECT_EQ(caller.heard->awaitClosed(), 0);
}

// The client connects, speaks and leaves while the accepted connection has no receiver. Text and
// end have to be kept and delivered once one is started.
TEST_F(Tls, KeepsWhatAPeerSaysBeforeItHasAReceiver) {
  const auto socket = tls->createSocket({tls, "127.0.0.1", 0, serving});
  const auto accepted = std::make_shared<std::promise<std::shared_ptr<ZarConnection>>>();
  auto future = accepted->get_future();
  ASSERT_TRUE(
      socket->listen([weak = std::weak_ptr(accepted)](auto connection) { weak.lock()->set_value(connection); }));
  Caller caller(tls, "127.0.0.1", socket->localAddress().port, trusting);
  caller.connection->send("early");
  ASSERT_EQ(caller.heard->awaitConnected(), 0);
  caller.connection = nullptr;
  const auto peer = future.get();
  // An empty send carries nothing but is refused once the connection is over, so it serves to ask
  // whether the end has arrived.
  ASSERT_TRUE(waitFor([&] { return !peer->send(""); })) << "it has seen the end";
  const auto heard = std::make_shared<test::RecordingReceiver>();
  peer->start(heard);
  EXPECT_EQ(heard->awaitClosed(), 0);
  EXPECT_EQ(heard->record().text, "early");
}

// One visitor and two outgoing connections get stuck in their handshakes. The accepted one is
// given up at 10 s, to the millisecond; an outgoing one is still waiting then and has timed out by
// 20 s.
TEST(TlsLimits, GivesUpOnPeersThatSayNothing) {
  const auto clock = std::make_shared<test::ManualClock>();
  const auto below = std::make_shared<test::FakeTransport>();
  const auto tls = ZarCsTlsTransportConstruct(below, {}, clock);
  const auto socket = tls->createSocket({tls, "", 0, nullptr});
  ASSERT_TRUE(socket->listen([](auto) { ADD_FAILURE() << "handed on before its handshake"; }));
  const auto visitor = below->sockets[0]->comeIn("visitor");
  const Caller silent(*socket, {tls, "silent.example", 443, nullptr}),
      rude(*socket, {tls, "rude.example", 443, nullptr});
  silent.connection->send("secret");
  // The connections below come up, so each client sends its first handshake message, in which the
  // server's name travels unencrypted.
  for (const auto& connection : below->made()) connection->succeed();
  EXPECT_THAT(below->made()[0]->raw, testing::HasSubstr("silent.example")) << "the server's name";
  below->made()[1]->hangUp();

  clock->advance(9999ms);
  EXPECT_FALSE(visitor->closed);
  clock->advance(1ms);
  EXPECT_TRUE(visitor->closed);
  EXPECT_THAT(silent.heard->record().connected, IsEmpty());
  clock->advance(10s);
  EXPECT_THAT(silent.heard->record().connected, ElementsAre(ETIMEDOUT));
  EXPECT_THAT(rude.heard->record().connected, ElementsAre(ECONNRESET));
  EXPECT_TRUE(below->made()[0]->closed);
  // The text queued before the handshake is dropped with the connection and must not have gone out
  // in the clear.
  EXPECT_THAT(below->made()[0]->raw, testing::Not(testing::HasSubstr("secret")));
}

// A thousand visitors send HTTP where a handshake belongs. The failures must be logged, but in
// fewer than 50 lines of warnings.
TEST(TlsLimits, PeersThatSpeakNoTlsCantFillTheLog) {
  const auto below = std::make_shared<test::FakeTransport>();
  const auto tls = ZarCsTlsTransportConstruct(below, {}, std::make_shared<test::ManualClock>());
  const auto socket = tls->createSocket({tls, "", 0, nullptr});
  ASSERT_TRUE(socket->listen([](auto) {}));
  int lines = 0;
  const auto consumer = ZarLogConsumerConstruct("warning", [&](const ZarLogRecord&) { ++lines; });
  for (int i = 0; i < 1000; ++i) below->sockets[0]->comeIn("10.6.6.6")->bytes("GET / HTTP/1.1\r\n\r\n");
  EXPECT_GT(lines, 0);
  EXPECT_LT(lines, 50);
}

TEST(TlsLimits, PassesTheSocketsOperationsDownAndBoundsItsQueue) {
  const auto below = std::make_shared<test::FakeTransport>();
  const auto tls = ZarCsTlsTransportConstruct(below, "PROXY-SIG");
  const auto socket = tls->createSocket({tls, "", 0, nullptr});
  socket->setDscp(46);
  EXPECT_EQ(below->sockets[0]->dscp, 46);
  EXPECT_FALSE(socket->reaches({tls, "unreachable", 1, nullptr}));
  EXPECT_EQ(socket->localAddress().transport->name(), "PROXY-SIG");
  const Caller caller(*socket, {tls, "slow.example", 443, nullptr});
  // The connection below is never completed, so what is sent piles up in the queue. The bound of
  // 100 ends the loop even if nothing is refused; the fifth piece of 1 MiB is expected to be.
  int megabytes = 0;
  while (megabytes < 100 && caller.connection->send(std::string(1 << 20, 'x'))) ++megabytes;
  EXPECT_EQ(megabytes, 4);
}

// Odd rounds drop the connection after 0.2 ms to 5.8 ms, thus at different stages of handshake and
// echo; even rounds wait for the echo to begin.
TEST_F(Tls, AConnectionMayBeDroppedAtAnyMoment) {
  const EchoServer server(tls, serving);
  const auto socket = tls->createSocket({tls, "", 0, trusting});
  for (int round = 0; round < 30; ++round) {
    const auto dropper = std::make_shared<test::Dropper>();
    dropper->hold(socket->connect({tls, "127.0.0.1", server.port(), nullptr}));
    dropper->connection()->send(std::string(10'000, 'x'));
    dropper->connection()->start(dropper);
    if (round % 2) {
      std::this_thread::sleep_for(round * 200us);
      dropper->hold(nullptr);
    } else {
      EXPECT_TRUE(dropper->hears("x"));
    }
  }
}

TEST_F(Tls, ShowsWhatThePeerHasShown) {
  // The server has to ask for a certificate, or the client wouldn't send one and there would be
  // none to look at on that side.
  const EchoServer server(
      tls, ZarCsTlsSettingsShare(as(host, {.authorityFile = authority.file(), .requireClientCertificate = true}))),
      plain(tcp);
  const auto names = [](const ZarConnection& connection, const char* name) {
    const auto certificate = ZarCsTlsTransportConnectionGetPeerCertificate(connection);
    return certificate && ZarCsTlsCertVerifySubjectAltNameDns(certificate.get(), name);
  };
  const auto credentials = authority.issue({"client"});
  const auto connection =
      tls->createSocket({tls, "", 0, ZarCsTlsSettingsShare(as(credentials, {.authorityFile = authority.file()}))})
          ->connect({tls, "127.0.0.1", server.port(), nullptr});
  EXPECT_FALSE(ZarCsTlsTransportConnectionGetPeerCertificate(*connection)) << "it isn't open yet";
  const auto heard = std::make_shared<test::RecordingReceiver>();
  connection->start(heard);
  ASSERT_EQ(heard->awaitConnected(), 0);
  // In TLS 1.3 the client is connected before the server has checked its certificate. The echo
  // shows that the server is through as well, so that `peers()` has an entry to look at.
  connection->send("hello");
  ASSERT_TRUE(heard->hears("hello"));
  EXPECT_TRUE(names(*connection, "localhost") && names(*server.peers().at(0)->connection, "client"));
  EXPECT_TRUE(ZarLayerIsSecure(*connection));

  const Caller bare(tcp, "127.0.0.1", plain.port());
  ASSERT_EQ(bare.heard->awaitConnected(), 0);
  // A connection without TLS may be asked too: it has no certificate to give and doesn't count as
  // secure.
  EXPECT_FALSE(ZarCsTlsTransportConnectionGetPeerCertificate(*bare.connection) || ZarLayerIsSecure(*bare.connection));
}
