// Sign-in, join and teardown all run on one serial worker of their connector. They may block there, and an answer can't
// overtake the request that caused it. `DarodOnWorker` makes callbacks that run there; those of `ZarWhileAlive` don't.
#pragma once

#include <memory>

#include "base/zartask/whilealive.h"
#include "zar/deriduzuviz/endpoint/reports.h"

/// Calls `handler(object, arguments…)` while the object is there, later and on its `worker`, with copies of the
/// arguments.
template <class Object, class Handler>
auto DarodOnWorker(const std::shared_ptr<Object>& object, Handler handler) {
  return [worker = object->worker, call = ZarWhileAlive(object, handler)](const auto&... arguments) {
    worker->post([call, arguments...] { call(arguments...); });
  };
}
