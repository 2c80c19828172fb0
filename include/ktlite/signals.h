// The handle of one connected slot.
#pragma once

#include <memory>

#include "ktlite/export.h"

namespace boost::signals2 {
class connection;
}

// Qt has a macro of this name. Where it is in force, an application names these handles with `auto`.
#pragma push_macro("signals")
#undef signals

namespace ovra5::signals {

/// Tells whether a slot is still connected and disconnects it. The handle never owns the slot: destroying or
/// overwriting a handle leaves the slot connected. One handle belongs to one thread at a time; handles of the same
/// connection may be used from different threads.
class KTLITE_API Connection {
 public:
  Connection();
  Connection(const boost::signals2::connection& connection);
  Connection(boost::signals2::connection&& connection);
  Connection(const Connection& other);
  Connection(Connection&& other);  ///< `other` is left without a connection
  virtual ~Connection();

  const Connection& operator=(const Connection& other);
  const Connection& operator=(Connection&& other) noexcept;
  void swap(Connection& other) noexcept;

  /// Equal are handles of the same slot while it is connected, and all handles whose slot isn't (or that have none).
  /// The latter sort before the others.
  bool operator==(const Connection& other) const;
  bool operator!=(const Connection& other) const;
  bool operator<(const Connection& other) const;

  bool blocked() const;  ///< also true when the slot isn't connected
  bool connected() const;
  void disconnect();  ///< doesn't wait for a slot that another thread is calling

 private:
  std::unique_ptr<boost::signals2::connection> connection_;
};

}  // namespace ovra5::signals

#pragma pop_macro("signals")
