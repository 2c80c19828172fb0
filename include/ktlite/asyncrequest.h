#pragma once

#include <string>

#include "ktlite/export.h"

/// Learns how the meeting service answered one request. Pass an empty pointer where the answer doesn't matter. Neither
/// operation is called when the signalling breaks, or the meeting ends, before the answer has come.
class KTLITE_API IAsyncRequest {
 public:
  virtual void onAck(const std::string& json) = 0;   ///< accepted; the answer's data as JSON text
  virtual void onNack(const std::string& json) = 0;  ///< refused
  virtual ~IAsyncRequest() = default;
};
