#include "src/json/jsonobjectbuilder.h"

#include <boost/make_shared.hpp>
#include <utility>

namespace ovra5::core::conference {

void JsonObjectBuilder::setString(const std::string& key, const std::string& value) {
  std::lock_guard lock(mutex_);
  members_[key] = picojson::value(value);
}

void JsonObjectBuilder::setObject(const std::string& key, const picojson::object& value) {
  std::lock_guard lock(mutex_);
  members_[key] = picojson::value(value);
}

void JsonObjectBuilder::setTriState(const std::string& key, std::int32_t value) {
  setString(key, value == 0 ? "false" : value == 1 ? "true" : "unknown");
}

boost::shared_ptr<picojson::object> JsonObjectBuilder::take() {
  std::lock_guard lock(mutex_);
  return boost::make_shared<picojson::object>(std::exchange(members_, {}));
}

}  // namespace ovra5::core::conference
