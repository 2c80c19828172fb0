// A test program that uses this starts itself anew, before `main`, in a network namespace of its own: only loopback is
// there, fixed ports can't collide, and packets may be dropped. It needs no root.
#pragma once

#include <string>

namespace test {

/// While it lives, arriving packets that match are lost (nftables, so for tests of `./test peers`):
///
///   PacketLoss("udp dport 6000 numgen inc mod 10 == 0")        exactly each tenth
///   PacketLoss("meta l4proto udp numgen random mod 100 < 5")   five in a hundred
class PacketLoss {
 public:
  explicit PacketLoss(const std::string& match);
  ~PacketLoss();
  PacketLoss(const PacketLoss&) = delete;
  PacketLoss& operator=(const PacketLoss&) = delete;

 private:
  const std::string table_;
};

/// For a program that wants the namespace but loses no packets.
bool isInOwnNetwork();

}  // namespace test
