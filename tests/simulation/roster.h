#pragma once

#include <string>

namespace simulation {

/// What a loopback service says about the people in its meeting (extras/), for the conference of this process
/// to show. Tests that fill their conference themselves have no such service.
class Roster {
 public:
  /// Asks at "127.0.0.1:port"; nobody else is asked.
  explicit Roster(const std::string& host);
  ~Roster();
  Roster(const Roster&) = delete;
  Roster& operator=(const Roster&) = delete;

  /// Applies the lists that have come since the last call. False when the service has ended the connection.
  bool update();

 private:
  int socket_ = -1;
  std::string received_;
};

}  // namespace simulation
