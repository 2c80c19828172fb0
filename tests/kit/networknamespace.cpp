#include "tests/kit/networknamespace.h"

#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "tests/kit/process.h"

namespace test {
namespace {

constexpr char kMark[] = "KTLITE_TEST_OWN_NETWORK", kNft[] = "/usr/sbin/nft";
std::atomic<int> tables = 0;

[[noreturn]] void fail(const char* what) {
  std::perror(what);
  _exit(EXIT_FAILURE);
}

// Only a process with one thread can enter a user namespace, and a sanitizer has started another: hence the new start.
[[gnu::constructor]] void enterOwnNetwork(int count, char** arguments) {
  if (!isInOwnNetwork()) {
    setenv(kMark, "1", 1);
    std::vector<const char*> command{"unshare", "--map-root-user", "--net"};
    command.insert(command.end(), arguments, arguments + count + 1);
    execvp(command[0], const_cast<char**>(command.data()));
    fail("unshare");
  }
  const int control = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  ifreq loopback{.ifr_ifrn = {"lo"}, .ifr_ifru = {.ifru_flags = IFF_UP | IFF_LOOPBACK | IFF_RUNNING}};
  if (ioctl(control, SIOCSIFFLAGS, &loopback) != 0) fail("the loopback interface");
  close(control);
}

}  // namespace

bool isInOwnNetwork() { return std::getenv(kMark) != nullptr; }

// At the input hook: at the output hook the sender would be told of the loss.
PacketLoss::PacketLoss(const std::string& match) : table_("loss" + std::to_string(++tables)) {
  run({kNft, "table inet " + table_ + " { chain in { type filter hook input priority 0; " + match + " drop; }; }"});
}

PacketLoss::~PacketLoss() { Process({kNft, "delete table inet " + table_}).wait(); }

}  // namespace test
