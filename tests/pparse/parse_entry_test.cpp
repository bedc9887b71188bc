/*
 * Checks the codes that text_decomp_image returns, the tree it leaves behind, and how TimeLimit
 * stops work. Cancellation, time limits and error codes meet in the shared engine_state(), so a
 * stop left set would reach whatever runs next.
 */
#include "Engine/pparse/parse_entry.h"

#include <gtest/gtest.h>

#include <thread>

#include "Engine/pparse/records/time_limit.h"

namespace zenk {
namespace {

using namespace std::chrono_literals;

// Clears the engine state both before and after a test, so a cancelled one cannot spoil its
// neighbours.
class ParseEntry : public testing::Test {
 protected:
  ParseEntry() { engine_state().allow(); }
  ~ParseEntry() override { engine_state().allow(); }
};

TEST_F(ParseEntry, RefusesWhatItCannotParse) {
  POLY_LIST tree;
  // One image is never allocated and the other has 24 bits a pixel. Both must be refused before
  // the tree gets a region.
  PIXELS none, colour;
  colour.allocate(10, 10, 24, 300, 300);
  for (const PIXELS* image : {&none, &colour}) {
    ParseJob job{.image = *image, .tree = tree};
    EXPECT_EQ(text_decomp_image(job), ERR_NO_IMAGE);
  }
  EXPECT_TRUE(tree.empty());
}

TEST_F(ParseEntry, AStoppedJobAnswersItsCode) {
  PIXELS page;
  page.allocate(100, 80, 1, 300, 300);
  POLY_LIST tree;
  ParseJob job{.image = page, .tree = tree};
  EXPECT_EQ(text_decomp_image(job), ERR_OK);
  ASSERT_EQ(tree.size(), 1);  // without any region, the whole image is one
  EXPECT_EQ(tree.front()->box, I2BOX(0, 0, 100, 80));

  // The stop is set before the call, and the job's own limit of 1 ms must not replace its code
  // with ERR_TIMEOUT.
  engine_state().cancel(ERR_CANCELLED);
  job.time_out = 1ms;
  EXPECT_EQ(text_decomp_image(job), ERR_CANCELLED);
}

TEST_F(ParseEntry, ATimeLimitReachesOnlyWhatItGuards) {
  // Polls until something cancels or the time is up, so ERR_OK means that nothing stopped the
  // engine meanwhile.
  const auto stopped_within = [](std::chrono::milliseconds time) {
    const auto end = std::chrono::steady_clock::now() + time;
    while (!engine_state().cancelled() && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(1ms);
    return engine_state().error_code();
  };
  {
    const TimeLimit limit(5ms);
    EXPECT_EQ(stopped_within(20s), ERR_TIMEOUT);
  }
  engine_state().allow();
  const auto start = std::chrono::steady_clock::now();
  { const TimeLimit in_time(1h), none(0ms); }
  { const TimeLimit just_in_time(100ms); }
  // Waiting 150 ms outlasts the 100 ms limit above, so a timer still running after its scope ended
  // would show here as a timeout. A limit of 0 ms must not stop anything either.
  EXPECT_EQ(stopped_within(150ms), ERR_OK);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);
}

}  // namespace
}  // namespace zenk
