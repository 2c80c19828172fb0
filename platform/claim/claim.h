// A name that only one holder on this machine has at a time.
#pragma once

#include <string>

namespace ovra5::platform {

/// It is given back when this goes, and also when the process is killed.
class Claim {
 public:
  /// Takes the first that is free of "name", "name-2", "name-3", … Where the system keeps no claims, and for an empty
  /// name, it has the name itself.
  explicit Claim(const std::string& name);
  ~Claim();
  Claim(const Claim&) = delete;
  Claim& operator=(const Claim&) = delete;

  const std::string& name() const { return name_; }

 private:
  int socket_;
  std::string name_;
};

}  // namespace ovra5::platform
