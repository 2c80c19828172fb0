// Collects the members of a JSON object for a signalling message.
#pragma once

#include <picojson.h>

#include <boost/shared_ptr.hpp>
#include <cstdint>
#include <mutex>
#include <string>

namespace ovra5::core::conference {

/// A key that is set twice keeps its last value. Safe to use from several threads.
class JsonObjectBuilder {
 public:
  void setString(const std::string& key, const std::string& value);
  void setObject(const std::string& key, const picojson::object& value);
  /// The words "false" (0), "true" (1) and "unknown" (anything else): strings, never JSON booleans.
  void setTriState(const std::string& key, std::int32_t value);

  /// Everything collected so far; the builder is empty afterwards.
  boost::shared_ptr<picojson::object> take();

 private:
  std::mutex mutex_;
  picojson::object members_;
};

}  // namespace ovra5::core::conference
