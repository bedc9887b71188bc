// Process-wide objects come on first use and go at a shutdown, the latest first.
#include "thresholds/startup.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

namespace zenk {
namespace {

// Log shared by all tests here; each clears it before use.
std::string events;

struct Base {
  Base() { events += "+base "; }
  ~Base() { events += "-base "; }
};
ProcessObject<Base> base;

struct User {
  User() {
    // Asking for `base` first completes it before this object, so it is also destroyed after it.
    base.get();
    events += "+user ";
  }
  ~User() {
    base.get();  // still there
    events += "-user ";
  }
};
ProcessObject<User> user;

TEST(StartupTest, ObjectsGoInReverseOrderAndComeBack) {
  // The second round shows that a shutdown leaves the objects ready to be made again.
  for (int round = 0; round < 2; ++round) {
    events.clear();
    user.get();
    user.get();
    shut_down_process_objects();
    shut_down_process_objects();
    EXPECT_EQ(events, "+base +user -user -base ");
  }
}

TEST(StartupTest, OneFailureDoesNotKeepTheOthers) {
  events.clear();
  base.get();
  at_shutdown([] { throw std::runtime_error("first"); });
  at_shutdown([] { events += "last "; });
  // Steps run latest first: "last", the throwing one, then `base`. The exception comes out only
  // after `base` is gone.
  EXPECT_THROW(shut_down_process_objects(), std::runtime_error);
  EXPECT_EQ(events, "+base last -base ");
  // The step that threw must not run again, or its exception would fail the test here.
  shut_down_process_objects();
}

TEST(StartupTest, ThreadsShareOneObject) {
  events.clear();
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back([] { base.get(); });
  for (std::thread& thread : threads) thread.join();
  // Read after the joins; a single entry means that one thread made the object for all eight.
  EXPECT_EQ(events, "+base ");
  shut_down_process_objects();
}

}  // namespace
}  // namespace zenk
