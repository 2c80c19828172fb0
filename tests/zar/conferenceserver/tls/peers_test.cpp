// Against OpenSSL's own programs.
#include "base/zarnet/sockets.h"
#include "loopback/authority/authority.h"
#include "tests/kit/process.h"
#include "tests/kit/recordingreceiver.h"
#include "zar/conferenceserver/tls/tlstransport.h"

using Words = std::vector<std::string>;
using test::waitFor;

namespace {

struct TlsPeers : testing::Test {
  static Words joined(Words words, const Words& more) {
    words.insert(words.end(), more.begin(), more.end());
    return words;
  }
  static bool says(const test::Process& program, const std::string& text) {
    return waitFor([&] { return program.output().find(text) != text.npos; });
  }

  loopback::Authority authority;
  const loopback::Credentials host = authority.issue();
  const std::shared_ptr<ZarTransport> tls =
      ZarCsTlsTransportConstruct(ZarTcpTransportConstruct(ZarSocketEngineConstruct()));
  // Our side takes the key in Base64, the openssl programs take it in hex as in `key`; the two
  // have to be the same key.
  const ZarCsTlsSettings withKey{.preSharedKey = "ASNFZ4mrze8BI0VniavN7w==", .pskIdentity = "me", .pskHint = "hint"};
  const Words key{"-psk", "0123456789abcdef0123456789abcdef", "-psk_identity", "me"};
  const ZarCsTlsSettings withCertificate{
      .authorityFile = authority.file(), .certificateFile = host.certificateFile, .privateKeyFile = host.keyFile};
  // Without the last option the programs would report a certificate that fails its check and go on
  // with the connection.
  const Words certificate{"-cert",          host.certificateFile,  "-key", host.keyFile, "-CAfile",
                          authority.file(), "-verify_return_error"};
};

}  // namespace

// Each case starts a server of its own and expects `status` from our client; where that is 0, data
// must pass both ways. The refused ones cover TLS 1.1, a suite that our side doesn't offer and a
// different PSK hint. The anonymous suites get past the handshake, but then there is no
// certificate to match the host name with.
TEST_F(TlsPeers, WeAreTheClient) {
  struct Case {
    Words options;
    ZarCsTlsSettings settings;
    int status = 0;
  };
  for (const Case& c :
       {Case{joined(certificate, {"-tls1_3", "-Verify", "1"}), withCertificate},
        Case{joined(certificate, {"-tls1_2"}), withCertificate},
        Case{joined(certificate, {"-tls1_1", "-cipher", "ALL:@SECLEVEL=0"}), withCertificate, kZarCsTlsHandshakeFailed},
        Case{joined(certificate, {"-tls1_2", "-cipher", "AES128"}), withCertificate, kZarCsTlsHandshakeFailed},
        Case{joined(key, {"-nocert", "-tls1_3"}), withKey},
        Case{joined(key, {"-nocert", "-tls1_2", "-psk_hint", "hint"}), withKey},
        Case{joined(key, {"-nocert", "-tls1_2", "-psk_hint", "other"}), withKey, kZarCsTlsHandshakeFailed},
        Case{{"-nocert", "-tls1_2", "-cipher", "aNULL:@SECLEVEL=0"},
             {.cipherList = "aNULL:@SECLEVEL=0"},
             kZarCsTlsHostNameMismatch},
        Case{{"-nocert", "-tls1_2", "-cipher", "aNULL:@SECLEVEL=0"},
             {.cipherList = "PSK+AES:aNULL:@SECLEVEL=0", .preSharedKey = withKey.preSharedKey, .pskIdentity = "me"},
             kZarCsTlsHostNameMismatch}}) {
    SCOPED_TRACE(testing::PrintToString(c.options));
    const auto port = test::freePort();
    test::Process server(joined({"openssl", "s_server", "-accept", "127.0.0.1:" + std::to_string(port)}, c.options));
    // The program prints this once it listens; dialling sooner could be refused.
    ASSERT_TRUE(says(server, "ACCEPT")) << server.errors();
    const test::Caller caller(tls, "127.0.0.1", port, ZarCsTlsSettingsShare(c.settings));
    // Sent before the connection is up, so it also shows that early text is queued.
    caller.connection->send("ours\n");
    ASSERT_EQ(caller.heard->awaitConnected(), c.status);
    if (c.status != 0) continue;
    EXPECT_TRUE(says(server, "ours"));
    server.write("theirs\n");
    EXPECT_TRUE(caller.heard->hears("theirs"));
    // TLS 1.3 has no renegotiation, so the rest is for the 1.2 cases: our client goes along with
    // the server's request, and data must pass afterwards.
    if (std::ranges::count(c.options, "-tls1_2") == 0) continue;
    server.write("r\n");  // renegotiate
    ASSERT_TRUE(says(server, "SSL_do_handshake -> 1"));
    caller.connection->send("ours again\n");
    EXPECT_TRUE(says(server, "ours again"));
  }
}

// Over TLS 1.2, `R` makes the client ask for renegotiation, and our server ends the connection
// with a write failure. TLS 1.3 has none, so there `Q` simply quits, which counts as a close by
// the peer.
TEST_F(TlsPeers, WeAreTheServerAndEndAClientThatRenegotiates) {
  for (const auto& [options, settings] : {std::pair{certificate, withCertificate}, std::pair{key, withKey}}) {
    for (const std::string version : {"-tls1_3", "-tls1_2"}) {
      SCOPED_TRACE(options[0] + version);
      const test::EchoServer server(tls, ZarCsTlsSettingsShare(settings));
      test::Process client(
          joined({"openssl", "s_client", version, "-connect", "127.0.0.1:" + std::to_string(server.port())}, options));
      client.write("there and back\n");
      ASSERT_TRUE(says(client, "there and back")) << client.errors();
      const bool renegotiates = version == "-tls1_2";
      client.write(renegotiates ? "R\n" : "Q\n");
      EXPECT_EQ(server.peers().at(0)->awaitClosed(), renegotiates ? kZarCsTlsWriteFailed : kZarCsTlsClosedByPeer);
    }
  }
}
