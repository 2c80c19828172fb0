// A real XMPP server on this machine: Prosody, where it is installed.
//
//   loopback::Authority authority;
//   ovra5::tls::trustAlso(authority.file());
//   loopback::XmppServer server(authority, {.accounts = {{"ann_tenant", "token"}}});
//   connect to "localhost" at server.ports(), as "ann_tenant@localhost"
//
// "rooms.localhost" is Prosody's own room service. "muc.localhost" is free for a component, which proves itself with
// `componentSecret`.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "loopback/authority/authority.h"
#include "platform/process/process.h"
#include "platform/scratchfolder/scratchfolder.h"

namespace loopback {

/// A token of this kind names its user, such as "ann@tenant", whose account here is "ann_tenant".
std::string tenantTokenOf(const std::string& identity, const std::string& secret);

class XmppServer {
 public:
  static constexpr char kHost[] = "localhost";  ///< the only name that it answers to

  struct Settings {
    std::map<std::string, std::string> accounts{};  ///< the tokens that are their passwords, by name
    std::string reflectors = "[]";                  ///< what "/static/poolreflectors.json" says
    bool takesOnlyPlain = false;                    ///< passwords as they are, also where others can read them
  };

  /// Of 127.0.0.1. The web's path for a stream is "/ws-xmpp".
  struct Ports {
    std::uint16_t wss = 0, ws = 0, xmpp = 0, component = 0;
  };

  static bool isInstalled();

  /// Listens when it returns, and ends with this object. Throws when it can't run.
  XmppServer(Authority& authority, const Settings& settings);
  /// The certificate has to name `kHost`.
  XmppServer(const Credentials& certificate, const Settings& settings);
  ~XmppServer();

  const Ports& ports() const { return ports_; }
  const std::string& componentSecret() const { return secret_; }

  /// What it has said, for a test that fails.
  std::string log() const { return process_->output(); }

 private:
  bool start(const std::string& configuration);

  ovra5::platform::ScratchFolder folder_;
  const std::string secret_;
  Ports ports_;
  std::unique_ptr<ovra5::platform::Process> process_;
};

}  // namespace loopback
