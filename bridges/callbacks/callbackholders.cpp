#include "bridges/callbacks/callbackholders.h"

#include <dlfcn.h>
#include <mono/metadata/appdomain.h>
#include <mono/metadata/assembly.h>
#include <mono/metadata/class.h>
#include <mono/metadata/object.h>
#include <mono/metadata/threads.h>

#include <atomic>
#include <cstdio>
#include <filesystem>
#include <future>
#include <memory>
#include <stdexcept>
#include <utility>

// Between these a thread may hold pointers to managed objects. The runtime exports them for its embedders, but installs
// no header for them.
extern "C" void* mono_threads_enter_gc_unsafe_region(void** frame);
extern "C" void mono_threads_exit_gc_unsafe_region(void* cookie, void** frame);

namespace ovra5::core::platform {
namespace {

using Function = std::function<void()>;

/// Runs `work`, which touches managed objects, on a thread that is attached to the runtime. A caller that isn't
/// attached waits for a short-lived thread instead: once attached, it would hold up every collection and the end of the
/// process while it sleeps in native code, and only a thread's end detaches it cleanly.
template <class Work>
auto inRuntime(Work work) {
  if (!mono_domain_get()) {
    const auto attachAndWork = [&] {
      mono_thread_attach(mono_get_root_domain());
      return work();
    };
    return std::async(std::launch::async, attachAndWork).get();
  }
  struct Region {
    ~Region() { mono_threads_exit_gc_unsafe_region(cookie, &frame); }
    void* frame = nullptr;
    void* cookie = mono_threads_enter_gc_unsafe_region(&frame);
  } region;
  return work();
}

/// Null for the handle 0.
MonoObject* targetOf(std::intptr_t handle) {
  return handle != 0 ? mono_gchandle_get_target(static_cast<std::uint32_t>(handle)) : nullptr;
}

/// A new handle with the same target.
std::uint32_t newHandle(std::intptr_t like) {
  return inRuntime([&] { return mono_gchandle_new(targetOf(like), false); });
}

/// Found while the library is loaded, before the application can change its working directory.
const std::filesystem::path& kAssembly = *new std::filesystem::path([] {
  Dl_info self{};
  dladdr(reinterpret_cast<void*>(&newHandle), &self);
  std::error_code ignored;
  return std::filesystem::absolute(self.dli_fname, ignored).replace_filename("ovra5ctmCLI.dll");
}());

MonoMethod* findWrap() {
  MonoAssembly* assembly = mono_domain_assembly_open(mono_domain_get(), kAssembly.c_str());
  MonoClass* type =
      assembly ? mono_class_from_name(mono_assembly_get_image(assembly), "ovra5.core.platform", "FnWrapper") : nullptr;
  MonoMethod* wrap = type ? mono_class_get_method_from_name(type, "wrap", 1) : nullptr;
  if (!wrap) throw std::runtime_error("Cannot load " + kAssembly.string());
  return wrap;
}

/// A new handle to a new delegate, which takes over the function unless this throws.
std::uint32_t wrap(Function* function) {
  // Not an initialised static: a thread that waits for another's initialisation would hold up the garbage collector.
  static std::atomic<MonoMethod*> method;
  if (!method) method = findWrap();

  void* arguments[] = {&function};
  MonoObject* failure = nullptr;
  MonoObject* delegate = mono_runtime_invoke(method, nullptr, arguments, &failure);
  if (failure)
    throw std::runtime_error(std::string("No delegate: ") + mono_class_get_name(mono_object_get_class(failure)));
  return mono_gchandle_new(delegate, false);
}

std::uint32_t newDelegate(const Function& function) {
  auto copy = std::make_unique<Function>(function);
  const auto handle = inRuntime([&] { return wrap(copy.get()); });
  copy.release();
  return handle;
}

}  // namespace

GCPointer::GCPointer() : GCPointer(std::intptr_t{0}) {}

GCPointer::GCPointer(std::intptr_t handle) : handle_(newHandle(handle)) {}

GCPointer::GCPointer(const GCPointer& other) : GCPointer(other.handle_) {}

/// The runtime's interface can't give a handle another target.
GCPointer& GCPointer::operator=(const GCPointer& other) {
  GCPointer copy(other);
  std::swap(handle_, copy.handle_);
  return *this;
}

GCPointer::~GCPointer() {
  if (mono_runtime_is_shutting_down()) return;  // a static object ends after the runtime, which has freed its handles
  try {
    inRuntime([&] { mono_gchandle_free(static_cast<std::uint32_t>(handle_)); });
  } catch (const std::exception&) {
    // No thread could be started to free the handle, so its target stays alive.
  }
}

Object::operator bool() const {
  return inRuntime([&] { return targetOf(pointer_.getGCHandle()) != nullptr; });
}

Action::Action(const Function& function) : pointer_(GCPointer::Adopted{newDelegate(function)}) {}

Action& Action::operator=(Function function) {
  Action next(function);
  std::swap(pointer_.handle_, next.pointer_.handle_);
  return *this;
}

// What FnWrapper.cs imports.

enum class Outcome : std::int32_t { Returned, Empty, Threw };

/// No exception may unwind into managed frames, so its text goes to `what`.
extern "C" OVRA5CTM_API Outcome ovra5ctmInvoke(const Function* function, char* what, std::int32_t room) noexcept {
  const auto fail = [&](Outcome outcome, const char* text) {
    std::snprintf(what, static_cast<std::size_t>(room), "%s", text);
    return outcome;
  };
  try {
    (*function)();
    return Outcome::Returned;
  } catch (const std::bad_function_call& error) {
    return fail(Outcome::Empty, error.what());
  } catch (const std::exception& error) {
    return fail(Outcome::Threw, error.what());
  } catch (...) {
    return fail(Outcome::Threw, "Unknown native exception");
  }
}

extern "C" OVRA5CTM_API void ovra5ctmRelease(const Function* function) noexcept { delete function; }

}  // namespace ovra5::core::platform
