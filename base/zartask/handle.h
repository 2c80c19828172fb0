// For an object that callbacks keep alive while they run, but that is to end when its user lets go of it.
#pragma once

#include <memory>
#include <utility>

/// The user's reference: dropping its last copy calls `end(*object)`, whoever else holds the object at that moment.
template <class Object, class End>
std::shared_ptr<Object> ZarHandleConstruct(std::shared_ptr<Object> object, End end) {
  Object* const address = object.get();
  return std::shared_ptr<Object>(address, [object = std::move(object), end](Object*) mutable {
    end(*object);
    object = nullptr;  // the deleter itself lives as long as a weak reference does
  });
}
