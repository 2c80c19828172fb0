#include <boost/signals2/connection.hpp>

#include "ktlite/signals.h"

// boost::signals2 keeps the body of a disconnected slot until it next cleans up its list, so comparing bodies isn't
// enough. Here a handle counts as live exactly while its slot is connected.
namespace ovra5::signals {

using boost::signals2::connection;

Connection::Connection() : connection_(std::make_unique<connection>()) {}
Connection::Connection(const connection& other) : connection_(std::make_unique<connection>(other)) {}
Connection::Connection(connection&& other) : connection_(std::make_unique<connection>(other)) {}
Connection::Connection(const Connection& other) : Connection(*other.connection_) {}
Connection::Connection(Connection&& other) : Connection() { swap(other); }
Connection::~Connection() = default;

const Connection& Connection::operator=(const Connection& other) {
  *connection_ = *other.connection_;
  return *this;
}

const Connection& Connection::operator=(Connection&& other) noexcept {
  swap(other);
  return *this;
}

void Connection::swap(Connection& other) noexcept { connection_.swap(other.connection_); }

bool Connection::operator==(const Connection& other) const {
  const bool live = connected();
  return live == other.connected() && (!live || *connection_ == *other.connection_);
}

bool Connection::operator!=(const Connection& other) const { return !(*this == other); }

bool Connection::operator<(const Connection& other) const {
  if (!other.connected()) return false;
  return !connected() || *connection_ < *other.connection_;
}

bool Connection::blocked() const { return !connected() || connection_->blocked(); }
bool Connection::connected() const { return connection_->connected(); }
void Connection::disconnect() { connection_->disconnect(); }

}  // namespace ovra5::signals
