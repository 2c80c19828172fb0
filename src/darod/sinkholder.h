// An event sink that the application owns.
#pragma once

#include <exception>
#include <mutex>

#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

#include "base/log/log.h"

namespace ovra5::core::conference {

/// Holds the sink weakly and calls it without a lock. Callable from any thread.
template <class Sink>
class SinkHolder {
 public:
  void set(const boost::weak_ptr<Sink>& sink) {
    const std::lock_guard lock(m_mutex);
    m_sink = sink;
  }

  /// Does nothing without a sink. An exception of the application ends this call, but not the events that follow.
  template <class Event, class... Arguments>
  void notify(Event event, const Arguments&... arguments) const {
    const auto sink = get();
    if (!sink) return;
    try {
      (sink.get()->*event)(arguments...);
    } catch (const std::exception& error) {
      KT_LOG(logLevel::Error, "An event sink ended with an exception: %s", error.what());
    } catch (...) {
      KT_LOG(logLevel::Error, "An event sink ended with an exception of unknown type");
    }
  }

 private:
  boost::shared_ptr<Sink> get() const {
    const std::lock_guard lock(m_mutex);
    return m_sink.lock();
  }

  mutable std::mutex m_mutex;
  boost::weak_ptr<Sink> m_sink;
};

}  // namespace ovra5::core::conference
