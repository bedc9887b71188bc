// The linker leads here what the compiler asks for behind the constructor of each static object
// (--wrap=__cxa_atexit).
#include "zenk/static_objects.h"

#include <mutex>
#include <new>

extern "C" int __real___cxa_atexit(void (*function)(void*), void* argument, void* library);
extern "C" void* __dso_handle;

namespace {

struct STATIC_OBJECT {
  void (*destroy)(void*);
  void* object;
  STATIC_OBJECT* older;
};

// None of these needs a destructor.
constinit std::mutex objects_mutex;
constinit STATIC_OBJECT* latest_object = nullptr;
constinit bool process_ends = false;

// Runs when the module is unloaded, and at the end of the process behind all that was registered since it began.
[[gnu::destructor]] void destroy_static_objects() {
  while (!process_ends && latest_object) {
    const STATIC_OBJECT latest = *latest_object;
    delete latest_object;
    latest_object = latest.older;
    latest.destroy(latest.object);
  }
}

}  // namespace

extern "C" [[gnu::visibility("hidden")]] int __wrap___cxa_atexit(void (*destroy)(void*), void* object, void*) {
  const std::lock_guard lock(objects_mutex);
  STATIC_OBJECT* const added = new (std::nothrow) STATIC_OBJECT{destroy, object, latest_object};
  if (!added) return -1;  // the object then stays for good
  latest_object = added;
  return 0;
}

void zenk::keep_static_objects_at_exit() {
  __real___cxa_atexit([](void*) { process_ends = true; }, nullptr, &__dso_handle);
}
