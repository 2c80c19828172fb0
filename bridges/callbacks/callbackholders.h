// How native code in a Mono process keeps managed objects, and hands a callback to managed code as a delegate. Link
// libovra5ctm.so; ovra5ctmCLI.dll has to lie beside it. Any thread may use these types, also one that the runtime has
// never seen, though each operation then costs the start of a thread. One object is no safer under two threads than a
// std::string.
#pragma once

#include <cstdint>
#include <functional>

#define OVRA5CTM_API __attribute__((visibility("default")))

namespace ovra5::core::platform {

/// One strong handle of the garbage collector, which keeps its target alive. A copy has a handle of its own.
class OVRA5CTM_API GCPointer {
 public:
  /// The target is null.
  GCPointer();
  /// The same target as that of a handle from managed code (GCHandle.ToIntPtr), which managed code goes on owning and
  /// may free afterwards.
  explicit GCPointer(std::intptr_t handle);
  GCPointer(const GCPointer& other);
  GCPointer& operator=(const GCPointer& other);
  ~GCPointer();

  /// For GCHandle.FromIntPtr in managed code, which must not free it. Valid until this is assigned to or destroyed.
  std::intptr_t getGCHandle() const { return handle_; }

 private:
  friend class Action;
  struct Adopted {
    std::uint32_t handle;
  };
  explicit GCPointer(Adopted adopted) : handle_(adopted.handle) {}

  std::intptr_t handle_;
};

/// A managed object, or none.
class OVRA5CTM_API Object {
 public:
  Object() = default;
  explicit Object(const GCPointer& pointer) : pointer_(pointer) {}
  virtual ~Object() = default;

  explicit operator bool() const;

 private:
  GCPointer pointer_;
};

/// A System.Action that runs a copy of the function on whichever thread invokes it. Managed code may keep the delegate
/// beyond the Action; when nobody refers to it any more, the copy is destroyed on the runtime's finaliser thread.
///
/// What the function throws reaches the delegate's caller as an ExternalException with the same text; an empty function
/// gives an InvalidOperationException.
class OVRA5CTM_API Action {
 public:
  /// Throws std::runtime_error when ovra5ctmCLI.dll can't be loaded or the runtime refuses.
  Action(const std::function<void()>& function);
  Action& operator=(std::function<void()> function);
  virtual ~Action() = default;

  /// Its target is the delegate.
  const GCPointer& pointer() const { return pointer_; }

 private:
  GCPointer pointer_;
};

}  // namespace ovra5::core::platform
