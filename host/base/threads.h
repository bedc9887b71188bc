// Work on other threads, always joined, and the host's critical sections.
//
// A job takes over the settings collection of the thread that starts it. An exception in a job becomes its result:
// ERR_NO_MEMORY or ERR_EXCEPTION.
#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <span>

#include "host/base/types.h"

namespace zenk {

// A running job; the handle joins it in its destructor.
class HFORK {
 public:
  HFORK();
  HFORK(HFORK&&) noexcept;
  HFORK& operator=(HFORK&&) noexcept;
  ~HFORK();
  explicit operator bool() const { return job_ != nullptr; }

 private:
  friend HFORK ImgFork(std::function<RECERR()> job);
  friend RECERR ImgJoin(HFORK& handle);
  struct Job;
  std::unique_ptr<Job> job_;
};
HFORK ImgFork(std::function<RECERR()> job);
RECERR ImgJoin(HFORK& handle);  // the job's result; 0 for a handle without one, also after the first join
inline HFORK StartPara(std::function<RECERR()> job) { return ImgFork(std::move(job)); }
inline RECERR WaitPara(HFORK& handle) { return ImgJoin(handle); }

int ImgEnterMultiThread();  // how many workers to use, 1 to 8
// One worker for each argument; returns when all have ended, with the first code that is not 0. Workers that share
// items take them through an atomic counter of the caller's, so that the result hangs on no worker.
RECERR ImgStartMultiThreadFunction(RECERR (*function)(void*), std::span<void*> arguments);
RECERR ImgStartFunctionsParallel(std::initializer_list<std::function<RECERR()>> jobs);

// How many calls into the engine this thread is in. It is counted here because the module may be unloaded, and must not
// take memory of a thread with it.
int& open_engine_calls();

struct CRITICAL_SECTION_T {
  std::recursive_mutex m;
};
inline void zTorEnterCS(CRITICAL_SECTION_T& section) { section.m.lock(); }
inline void zTorLeaveCS(CRITICAL_SECTION_T& section) { section.m.unlock(); }

}  // namespace zenk
