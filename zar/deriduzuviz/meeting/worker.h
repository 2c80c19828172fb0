// Sign-in, join and teardown all run on one serial worker of their connector. They may block there, and an answer can't
// overtake the request that caused it. These make the callbacks that lead to it, or past it.
#pragma once

#include <memory>

#include "zar/deriduzuviz/endpoint/reports.h"

/// A callback that calls `handler(object, arguments…)` at once, while the object is there.
template <class Object, class Handler>
auto DarodWeakly(const std::shared_ptr<Object>& object, Handler handler) {
  return [weak = std::weak_ptr(object), handler](const auto&... arguments) {
    if (const auto alive = weak.lock()) handler(*alive, arguments...);
  };
}

/// The same, later and on the object's `worker`, with copies of the arguments.
template <class Object, class Handler>
auto DarodOnWorker(const std::shared_ptr<Object>& object, Handler handler) {
  return [worker = object->worker, call = DarodWeakly(object, handler)](const auto&... arguments) {
    worker->post([call, arguments...] { call(arguments...); });
  };
}
