// Stops the job when a step outlives its time.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "Core/ocrclass/records/engine_state.h"

namespace zenk {

// Cancels the job with ERR_TIMEOUT unless it ends in time; 0: never. Its end wakes its thread and waits for it, so that
// it can reach nothing that runs afterwards.
class TimeLimit {
 public:
  explicit TimeLimit(std::chrono::milliseconds time) : end_(std::chrono::steady_clock::now() + time) {
    if (time.count() <= 0) return;
    waiter_ = std::jthread([time](const std::stop_token& ended) {
      std::mutex mutex;
      std::condition_variable_any never;
      std::unique_lock lock(mutex);
      never.wait_for(lock, ended, time, [] { return false; });
      if (!ended.stop_requested()) engine_state().cancel_unless_stopped(ERR_TIMEOUT);
    });
  }
  // On a busy machine the thread may wake too late: what took too long counts as that all the same.
  ~TimeLimit() {
    if (waiter_.joinable() && std::chrono::steady_clock::now() >= end_)
      engine_state().cancel_unless_stopped(ERR_TIMEOUT);
  }
  TimeLimit(const TimeLimit&) = delete;
  TimeLimit& operator=(const TimeLimit&) = delete;

 private:
  std::chrono::steady_clock::time_point end_;
  std::jthread waiter_;
};

}  // namespace zenk
