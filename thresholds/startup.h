// The module's process-wide objects: what it keeps from one page to the next.
//
// Nothing heavy runs while the module loads. A global that owns memory, files or tables is a ProcessObject of the file
// that looks after it: made on first use, gone after the next shutdown, made anew when it is used again. What is left
// at the end goes when the module is unloaded.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

#include "host/base/settings.h"
#include "host/base/threads.h"

namespace zenk {

// Has `reset` called once, by the next shutdown or when the module is unloaded. The latest comes first, so that a reset
// may still use what was there before it.
void at_shutdown(std::function<void()> reset);

// Calls what at_shutdown has collected. No job may run meanwhile. When one reset fails the others still run; then the
// first failure is thrown on.
void shut_down_process_objects();

template <class T>
class ProcessObject {
 public:
  constexpr ProcessObject() = default;
  ProcessObject(const ProcessObject&) = delete;
  ProcessObject& operator=(const ProcessObject&) = delete;

  // Any thread may ask first. The reference is good until the next shutdown.
  T& get() {
    if (T* made = object_.load(std::memory_order_acquire)) return *made;
    const std::lock_guard lock(mutex_);
    if (!object_.load(std::memory_order_relaxed)) {
      auto made = std::make_unique<T>();
      at_shutdown([this] { delete object_.exchange(nullptr); });
      object_.store(made.release(), std::memory_order_release);
    }
    return *object_.load(std::memory_order_relaxed);
  }

 private:
  std::atomic<T*> object_{nullptr};
  std::mutex mutex_;
};

// Settings that belong to the engine; they are kept in the host's collections.
extern CBoolSetting sts_bKeepOcrImage;      // nothing reads it here
extern CBoolSetting sts_bFindCheckboxes;    // asks the host layer for check boxes; ours has none
extern CBoolSetting sts_bEnableFCon;        // converts the letters; off, the page keeps them as they were read
extern CBoolSetting sts_bPostProcessNoisy;  // for purge_noisy_letters, which nobody calls: words were lost

// Held by the thread that is in the engine, from the exported function on, and by one that deletes a page which has
// records of the engine.
extern CRITICAL_SECTION_T engine_critical_section;

}  // namespace zenk
