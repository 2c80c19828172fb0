// A home network behind address translation, whose links to this network come and go. There this computer is 10.77.0.1;
// all addresses of the home look like one from here, except through link 3, as through a telephone. No link lets
// packets with another link's address pass. For programs of `networknamespace.h`.
#pragma once

#include <cstdlib>
#include <optional>
#include <stdexcept>
#include <string>

#include "tests/kit/networknamespace.h"
#include "tests/kit/process.h"

namespace test {

class HomeNetwork {
 public:
  HomeNetwork() {
    if (!isInOwnNetwork()) throw std::logic_error("this would change the machine's network");
    run({"ip", "addr", "replace", "10.77.0.1/32", "dev", "lo"});
    // What goes to the home while no link leads there is lost, and the sender isn't told.
    run({"ip", "route", "replace", "10.77.0.0/16", "dev", "lo"});
    run({kNft,
         "table ip home { chain in { type nat hook input priority 100; ip saddr 10.77.1.0/24 snat to 10.77.9.1; "
         "ip saddr 10.77.2.0/24 snat to 10.77.9.1; ip saddr 10.77.3.0/24 snat to 10.77.9.3; }; "
         "chain foreign { type filter hook prerouting priority -300; iifname way1 ip saddr != 10.77.1.0/24 drop; "
         "iifname way2 ip saddr != 10.77.2.0/24 drop; iifname way3 ip saddr != 10.77.3.0/24 drop; }; }"});
    // Clients that are here don't take the loopback interface for a network.
    run({"ip", "link", "add", "street", "up", "type", "veth", "peer", "name", "corner"});
    run({"ip", "link", "set", "corner", "up"});
    run({"ip", "addr", "add", "10.77.4.1/24", "dev", "street"});
    setenv("KTLITE_LOOPBACK_HOST", "10.77.0.1", true);
  }
  ~HomeNetwork() {
    unsetenv("KTLITE_LOOPBACK_HOST");
    Process({kNft, "delete table ip home"}).wait();
    for (const char* way : {"way1", "way2", "way3", "street"}) Process({"ip", "link", "delete", way}).wait();
  }

  void plugIn(const std::string& way) {
    const auto net = "10.77." + way;
    run({"ip", "link", "add", "way" + way, "type", "veth", "peer", "name", "inner" + way});
    run({"ip", "link", "set", "inner" + way, "netns", std::to_string(house_.id())});
    run({"ip", "addr", "add", net + ".1/24", "dev", "way" + way});
    run({"ip", "link", "set", "way" + way, "up"});
    // The second default route is for when the preferred one has gone.
    inside("ip addr add " + net + ".2/24 dev inner" + way + "; ip link set inner" + way +
           " up; ip route add default via " + net + ".1 metric " + way);
    prefer(way);
  }
  /// Of several, the one that all packets to this computer take, for as long as it has its address.
  void prefer(const std::string& way) { inside("ip route replace default via 10.77." + way + ".1"); }
  /// The link has no carrier any more. The system takes its address away only some seconds later: see `pullOut`.
  void cut(const std::string& way) { run({"ip", "link", "set", "way" + way, "down"}); }
  void pullOut(const std::string& way) { inside("ip link delete inner" + way); }

  /// As a firewall does that has started anew, or is short of memory: packets of all connections that there are now get
  /// lost from now on, in both directions.
  void forgetTcpConnections() {
    run({kNft,
         "table ip home { chain arriving { type filter hook prerouting priority -150; "
         "iifname \"way*\" ct state new ct mark set 1; iifname \"way*\" meta l4proto tcp ct mark 0 drop; }; "
         "chain leaving { type filter hook postrouting priority 0; "
         "oifname \"way*\" meta l4proto tcp ct mark 0 drop; }; }"});
  }

  /// As some tunnels do, which tell nobody.
  void dropLongPackets(const std::string& way) {
    const std::string rule =
        "table ip home { chain tunnel { type filter hook prerouting priority -400; "
        "iifname != lo meta length > 1280 drop; }; }";
    // Otherwise several packets would travel as one long one.
    run({"ip", "link", "set", "way" + way, "gso_max_segs", "1"});
    run({kNft, rule});
    inside("ip link set inner" + way + " gso_max_segs 1; " + kNft + " '" + rule + "'");
  }

  std::string network() const { return "/proc/" + std::to_string(house_.id()) + "/ns/net"; }

 private:
  void inside(const std::string& commands) { run({"nsenter", "--net=" + network(), "sh", "-e", "-c", commands}); }

  static constexpr char kNft[] = "/usr/sbin/nft";
  Process house_{{"unshare", "--net", "sh", "-c", "ip link set lo up && echo up && exec sleep infinity"}};
  const std::optional<std::string> isUp_ = house_.readLine();
};

}  // namespace test
