#pragma once

#include <string>

namespace ovra5::core::conference {

/// One person in the meeting as the conferencing stack reports it. Never changed after construction.
class Participant {
 public:
  Participant(std::string id, std::string signalingId, std::string name);
  virtual ~Participant() = default;

  const std::string id;           ///< the stack's full identifier
  const std::string signalingId;  ///< what the stack calls the participant towards its servers
  const std::string name;
  const std::string key;  ///< the part of `id` between its first ':' and the next ';'; names the participant everywhere
  const std::string joinedId;  ///< a copy of `id`

  static std::string keyOf(const std::string& id) {
    const auto begin = id.find(':') + 1;  // 0 when there is none
    return id.substr(begin, id.find(';', begin) - begin);
  }
};

}  // namespace ovra5::core::conference
