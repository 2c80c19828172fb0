#pragma once

#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

/// A callback that calls `function(*object, arguments…)` while the object is there, and gives an empty result later.
/// The object is a shared or a weak pointer.
template <class Function>
auto ZarWhileAlive(const auto& object, Function function) {
  return [weak = std::weak_ptr(object), function = std::move(function)](auto&&... arguments) {
    const auto alive = weak.lock();
    using Result = std::invoke_result_t<const Function&, decltype(*alive), decltype(arguments)...>;
    return alive ? std::invoke(function, *alive, std::forward<decltype(arguments)>(arguments)...) : Result();
  };
}
