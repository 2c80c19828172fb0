#include "tests/kit/squid.h"

#include <unistd.h>

#include <stdexcept>

#include "tests/kit/wait.h"

namespace test {
namespace {

std::string loginSettings(Squid::Scheme scheme, const std::string& passwords) {
  const std::string user = std::string(Squid::kUser).append(":");
  switch (scheme) {
    case Squid::Scheme::Basic:
      writeFile(passwords, user + run({"openssl", "passwd", "-apr1", Squid::kPassword}));
      return "auth_param basic program /usr/lib/squid/basic_ncsa_auth " + passwords;
    case Squid::Scheme::Digest:
      writeFile(passwords, std::string(user).append(Squid::kPassword).append("\n"));
      return "auth_param digest realm test\nauth_param digest program /usr/lib/squid/digest_file_auth " + passwords;
    case Squid::Scheme::Ntlm:
      break;
  }
  return "auth_param ntlm program /usr/lib/squid/ntlm_fake_auth";
}

}  // namespace

Squid::Squid(Scheme scheme) {
  const std::string settings = folder_ / "squid.conf", port = std::to_string(port_);
  writeFile(settings, "http_port 127.0.0.1:" + port + "\n" + loginSettings(scheme, folder_ / "passwords") + R"(
acl in proxy_auth REQUIRED
http_access allow in
pid_filename none
access_log none
cache_log /dev/null
pinger_enable off
dns_nameservers 127.0.0.1
visible_hostname test
shutdown_lifetime 0 seconds
)");
  std::vector<std::string> command{"/usr/sbin/squid", "-N", "-d", "1", "-n", "test" + port, "-f", settings};
  // As root it would become a user who can't read the folder, and in a user namespace one who doesn't exist.
  if (geteuid() == 0) command.insert(command.begin(), {"unshare", "--map-user=1", "--map-group=1"});
  process_ = std::make_unique<Process>(command);
  waitFor([this] { return isListening(port_) || process_->wait({}); }, std::chrono::minutes(1));
  if (!isListening(port_)) throw std::runtime_error("no squid: " + process_->errors());
}

}  // namespace test
