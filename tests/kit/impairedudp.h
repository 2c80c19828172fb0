// UDP in real time, as a server has it whose clients are far away: every datagram that its sockets send or receive
// passes a SimulatedLink. The clients, which may be other programs, know nothing of it.
#pragma once

#include <memory>
#include <mutex>

#include "base/zarnet/transport.h"
#include "tests/kit/simulatedlink.h"

namespace test {

class ImpairedUdp final : public ZarTransport {
 public:
  /// The way to one client. It is perfect until it is changed.
  struct Line {
    Line(std::shared_ptr<ovra5::Clock> clock, unsigned seed);
    void changeBothWays(const SimulatedLink::Settings& settings);

    const std::shared_ptr<ovra5::Clock> clock;
    SimulatedLink up, down;  ///< to the server, and from it
  };

  ImpairedUdp();

  /// The sockets made from now on share this one.
  std::shared_ptr<Line> newLine();

  const std::string& name() const override { return udp_->name(); }
  bool isReliable() const override { return false; }
  bool keepsMessages() const override { return true; }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress& local) override;

 private:
  const std::shared_ptr<ovra5::Clock> clock_;
  const std::shared_ptr<ZarTransport> udp_;
  std::mutex lock_;
  std::shared_ptr<Line> line_;
};

}  // namespace test
