// A certificate authority for the servers of this machine, so that their clients speak real TLS with verification on.
//
//   loopback::Authority authority;
//   ovra5::tls::trustAlso(authority.file());
//   const auto host = authority.issue();              // for localhost and 127.0.0.1
//   context.use_certificate_chain_file(host.certificateFile);
//   context.use_private_key_file(host.keyFile, boost::asio::ssl::context::pem);
#pragma once

#include <string>
#include <vector>

#include "loopback/authority/host.h"
#include "platform/scratchfolder/scratchfolder.h"

namespace loopback {

struct Credentials {
  std::string certificateFile, keyFile;  ///< PEM
};

/// Its files live in a scratch folder and go with it.
class Authority {
 public:
  Authority();

  std::string file() const { return folder_ / "authority.pem"; }

  /// A host certificate for these names and addresses. The first is its common name.
  Credentials issue(const std::vector<std::string>& hosts = {host(), "localhost"});

 private:
  ovra5::platform::ScratchFolder folder_;
  int issued_ = 0;
};

}  // namespace loopback
