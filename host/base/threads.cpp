/*
 * Runs jobs on threads of their own and reduces their results to one code. ImgFork puts a job into
 * a heap object that its handle owns, and ImgJoin waits and takes the result out. The two group
 * calls meet in run_all, which forks all jobs but the first, runs that one itself and then joins
 * the rest in order.
 */
#include "host/base/threads.h"

#include <algorithm>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "host/base/log.h"
#include "host/base/settings.h"

namespace zenk {
namespace {

constexpr int MOST_WORKERS = 8;

// Runs a job in the starter's settings collection, on whichever thread, and leaves that thread's own as it was.
RECERR run_job(const std::function<RECERR()>& job, i32 collection) {
  const i32 before = kSetSID(collection);
  RECERR result;
  try {
    result = job();
  } catch (...) {
    // An exception that left a thread's function would end the process.
    result = error_of_exception(__FILE__, __LINE__);
  }
  kSetSID(before);
  return result;
}

// The first job runs on the caller's thread, the others beside it.
RECERR run_all(std::span<const std::function<RECERR()>> jobs) {
  if (jobs.empty()) return ERR_OK;
  std::vector<HFORK> others;
  others.reserve(jobs.size() - 1);
  for (const auto& job : jobs.subspan(1)) others.push_back(ImgFork(job));
  RECERR result = run_job(jobs.front(), kGetSID());
  // Every job is joined, even after an error. The first error in list order wins, not the first in
  // time: codes 0, 5, 7 give 5 whichever job ended first.
  for (HFORK& other : others) {
    const RECERR code = ImgJoin(other);
    if (result == ERR_OK) result = code;
  }
  return result;
}

}  // namespace

struct HFORK::Job {
  std::function<RECERR()> function;
  i32 collection = 0;
  RECERR result = ERR_OK;
  std::thread thread;

  void run() { result = run_job(function, collection); }
  // Destroying a joinable std::thread ends the process, and the job still uses the fields, so the
  // wait comes before they go.
  ~Job() {
    if (thread.joinable()) thread.join();
  }
};

// Defaulted here and not in the header, since unique_ptr needs the complete Job to delete it.
HFORK::HFORK() = default;
HFORK::HFORK(HFORK&&) noexcept = default;
// Assigning over a handle that still has a job waits for that job.
HFORK& HFORK::operator=(HFORK&&) noexcept = default;
HFORK::~HFORK() = default;

HFORK ImgFork(std::function<RECERR()> function) {
  HFORK handle;
  handle.job_ = std::make_unique<HFORK::Job>();
  // The thread keeps this address. It holds while the handle moves, because the Job itself stays
  // on the heap.
  HFORK::Job& job = *handle.job_;
  job.function = std::move(function);
  // Read on the starter's thread, and before the new thread can look at it.
  job.collection = kGetSID();
  try {
    job.thread = std::thread(&HFORK::Job::run, &job);
  } catch (const std::system_error&) {
    job.run();  // the system has no thread left: the work is done all the same
  }
  return handle;
}

RECERR ImgJoin(HFORK& handle) {
  // Empties the handle, so a second join finds no job.
  const std::unique_ptr<HFORK::Job> job = std::move(handle.job_);
  if (!job) return ERR_OK;
  // Not joinable when ImgFork had to run the job itself. The result may be read only after this
  // wait.
  if (job->thread.joinable()) job->thread.join();
  return job->result;
}

// The library answers 0 when it cannot tell the number, which becomes 1; 16 becomes 8.
int ImgEnterMultiThread() { return std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 1, MOST_WORKERS); }

RECERR ImgStartMultiThreadFunction(RECERR (*function)(void*), std::span<void*> arguments) {
  std::vector<std::function<RECERR()>> jobs;
  for (void* argument : arguments) jobs.push_back([=] { return function(argument); });
  return run_all(jobs);
}

RECERR ImgStartFunctionsParallel(std::initializer_list<std::function<RECERR()>> jobs) {
  return run_all(std::span(jobs.begin(), jobs.size()));
}

int& open_engine_calls() {
  thread_local int calls = 0;
  return calls;
}

}  // namespace zenk
