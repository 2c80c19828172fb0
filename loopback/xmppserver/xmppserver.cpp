#include "loopback/xmppserver/xmppserver.h"

#include <unistd.h>

#include <cctype>
#include <filesystem>
#include <fstream>
#include <set>
#include <stdexcept>

#include "base/bytes/base64.h"
#include "base/bytes/hex.h"
#include "base/bytes/random.h"
#include "platform/process/wait.h"

namespace loopback {
namespace {

namespace fs = std::filesystem;
namespace platform = ovra5::platform;

constexpr char kProgram[] = "/usr/bin/prosody";

constexpr char kOnlyPlain[] = R"(
allow_unencrypted_plain_auth = true
disable_sasl_mechanisms = { "SCRAM-SHA-1", "SCRAM-SHA-1-PLUS", "SCRAM-SHA-256", "SCRAM-SHA-256-PLUS" }
)";

constexpr char kConfiguration[] = R"(
run_as_root = true
log = { { levels = { min = "info" }, to = "console" } }
interfaces = { "127.0.0.1" }
http_interfaces = { "127.0.0.1" }
https_interfaces = { "127.0.0.1" }
component_interfaces = { "127.0.0.1" }
modules_enabled = {
  "disco", "http_files", "ping", "roster", "saslauth", "smacks", "tls", "vcard_legacy", "websocket"
}
modules_disabled = { "s2s" }
authentication = "internal_plain"
c2s_require_encryption = false
http_paths = { websocket = "/ws-xmpp", files = "/static" }

VirtualHost "localhost"
Component "rooms.localhost" "muc"
  modules_enabled = { "muc_mam" }
Component "muc.localhost"
)";

void write(const fs::path& path, const std::string& content) {
  fs::create_directories(path.parent_path());
  std::ofstream file(path, std::ios::binary);
  if (!(file << content).flush()) throw std::runtime_error("can't write " + path.string());
}

/// As a string of its configuration language.
std::string quoted(const std::string& text) {
  std::string result = "\"";
  for (const unsigned char letter : text) {
    const std::string code = std::to_string(letter);
    result += std::isalnum(letter) ? std::string(1, static_cast<char>(letter))
                                   : '\\' + std::string(3 - code.size(), '0') + code;
  }
  return result + '"';
}

/// The name of an account's file.
std::string encoded(const std::string& name) {
  std::string result;
  for (const unsigned char letter : name) {
    result += std::isalnum(letter) ? std::string(1, static_cast<char>(letter)) : '%' + ZarHexEncode({&letter, 1});
  }
  return result;
}

}  // namespace

bool XmppServer::isInstalled() { return fs::exists(kProgram); }

std::string tenantTokenOf(const std::string& identity, const std::string& secret) {
  const std::string fields = secret + '\0' + identity + '\0';
  return ZarBase64Encode(ZarAsBytes(fields));
}

XmppServer::XmppServer(Authority& authority, const Settings& settings)
    : XmppServer(authority.issue({kHost, "127.0.0.1"}), settings) {}

XmppServer::XmppServer(const Credentials& certificate, const Settings& settings) : secret_(ZarRandomText(20)) {
  const fs::path data = folder_ / "data", web = folder_ / "web";
  for (const auto& [name, token] : settings.accounts)
    write(data / kHost / "accounts" / (encoded(name) + ".dat"), "return { password = " + quoted(token) + " };");
  write(web / "poolreflectors.json", settings.reflectors);

  const auto files = std::string("data_path = ") + quoted(data) + "\npidfile = " + quoted(folder_ / "pid") +
                     "\nhttp_files_dir = " + quoted(web) +
                     "\nssl = { certificate = " + quoted(certificate.certificateFile) +
                     ", key = " + quoted(certificate.keyFile) + " }\n";
  const auto configuration = files + (settings.takesOnlyPlain ? kOnlyPlain : "") + kConfiguration +
                             "  component_secret = " + quoted(secret_) + "\n";

  // Ports that were free just now may be somebody else's by the time that it asks for them.
  for (int attempts = 3; !start(configuration); --attempts)
    if (attempts == 1) throw std::runtime_error("no XMPP server: " + process_->output() + process_->errors());
}

XmppServer::~XmppServer() = default;

bool XmppServer::start(const std::string& configuration) {
  std::set<std::uint16_t> ports;  // since a port that is free may be found again
  while (ports.size() < 4) ports.insert(platform::freePort());
  auto next = ports.begin();
  ports_ = {.wss = *next++, .ws = *next++, .xmpp = *next++, .component = *next};
  const auto line = [](const char* name, std::uint16_t port) {
    return std::string(name) + "_ports = { " + std::to_string(port) + " }\n";
  };
  const fs::path file = folder_ / "prosody.cfg.lua";
  write(file, line("https", ports_.wss) + line("http", ports_.ws) + line("c2s", ports_.xmpp) +
                  line("component", ports_.component) + configuration);
  process_ = std::make_unique<platform::Process>(std::vector<std::string>{kProgram, "-F", "--config", file});
  for (const auto port : {ports_.wss, ports_.ws, ports_.xmpp, ports_.component})
    platform::waitFor([&] { return platform::isListening(port) || process_->wait({}); }, std::chrono::minutes(1));
  return !process_->wait({}) && process_->output().find("Failed to open") == std::string::npos;
}

}  // namespace loopback
