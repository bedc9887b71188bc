// A crew of threads that does numbered items of work, again and again. Which thread does an item hangs on chance, so
// work whose results hang on items alone comes out the same with any number of threads.
#pragma once

#include <atomic>
#include <barrier>
#include <exception>
#include <functional>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "host/base/types.h"

namespace zenk::drawn {

class Crew {
 public:
  explicit Crew(i32 threads) : start_(threads), end_(threads) {
    for (i32 t = 1; t < threads; ++t)
      threads_.emplace_back([this] {
        while (start_.arrive_and_wait(), work_) {
          take_items();
          end_.arrive_and_wait();
        }
      });
  }
  ~Crew() {
    work_ = nullptr;
    start_.arrive_and_wait();
  }
  Crew(const Crew&) = delete;
  Crew& operator=(const Crew&) = delete;

  // Does work(0) to work(items - 1); throws on what an item threw.
  void run(i32 items, const std::function<void(i32)>& work) {
    work_ = &work, items_ = items, next_ = 0;
    start_.arrive_and_wait();
    take_items();
    end_.arrive_and_wait();
    if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  }

 private:
  void take_items() {
    for (i32 item; (item = next_++) < items_;) try {
        (*work_)(item);
      } catch (...) {
        const std::lock_guard lock(failing_);
        failure_ = std::current_exception();
        next_ = items_;
      }
  }

  std::barrier<> start_, end_;
  const std::function<void(i32)>* work_ = nullptr;
  i32 items_ = 0;
  std::atomic<i32> next_{0};
  std::mutex failing_;
  std::exception_ptr failure_;
  std::vector<std::jthread> threads_;  // last: joined before the rest goes
};

}  // namespace zenk::drawn
