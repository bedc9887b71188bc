/*
 * Feeds page languages, a progress listener and file names into the engine's shared state and
 * compares what its query functions answer. The state outlives each test, so tests that attach
 * local objects to it detach them before they end.
 */
#include "Core/ocrclass/records/engine_state.h"

#include <gtest/gtest.h>

#include "host/page/page.h"
#include "thresholds/job_thresholds.h"

namespace zenk {
namespace {

TEST(EngineState, LanguagesOfThePage) {
  struct Case {
    std::vector<i32> enabled;
    bool vietnamese_alone;
    std::vector<u32> list;
    i32 special;
    u32 groups;
  };
  // Lists come out in ascending order, and with the flag set 126 drops 0. The group mask adds up
  // bits: 2 + 4 = 6 for {15, 33}, 1 + 4 = 5 for {0, 38}.
  const Case cases[] = {
      {{}, false, {0}, 0, 0},  // a page without languages counts as English
      {{0, 2}, false, {0, 2}, 0, 1},    {{126, 0}, false, {0, 126}, 0, 1},
      {{126, 0}, true, {126}, 0, 1},    {{15, 33}, false, {15, 33}, 33, 6},
      {{0, 38}, false, {0, 38}, 36, 5},
  };
  for (const Case& c : cases) {
    CPage page;
    page.SetEnabledLanguages(c.enabled);
    set_current_page(&page);
    orv_vie_disables_eng = c.vietnamese_alone;
    setup_enabled_languages();
    SCOPED_TRACE(testing::PrintToString(c.enabled));
    EXPECT_EQ(engine_state().lang_list, c.list);
    EXPECT_EQ(special_script_flag(), c.special != 0);
    EXPECT_EQ(special_language(), c.special);
    EXPECT_EQ(language_group_mask(), c.groups);
  }
  // The last page died with its loop pass, so the state must not keep pointing at it.
  orv_vie_disables_eng = 0;
  set_current_page(nullptr);

  EXPECT_EQ(language_script_group(36), 0);
  EXPECT_EQ(language_script_group(37), 12);
  EXPECT_EQ(language_script_group(200), 0);
  EXPECT_EQ(script_group_primary_language(17), 33u);
  EXPECT_EQ(script_group_primary_language(18), 0u);
}

TEST(EngineState, ProgressAndTheWishToStop) {
  ENGINE_STATE& state = engine_state();
  EXPECT_EQ(report_progress(50), 0u) << "nobody listens";

  struct Host {
    i32 seen = -1;
    u32 answer = 0;
  } host;
  state.progress_context = &host;
  state.progress_callback = [](const PROGRESS_RECORD* progress, void* context) {
    auto* listener = static_cast<Host*>(context);
    // -2 tells a report of another stage from -1, no report at all.
    listener->seen = progress->stage == 4 ? progress->percent : -2;
    return listener->answer;
  };
  report_progress(42);
  EXPECT_EQ(host.seen, 42);
  report_progress(100);
  EXPECT_EQ(host.seen, 99);
  EXPECT_FALSE(state.cancelled());

  // A non-zero answer is returned, kept as the error code and cancels the work until allow().
  host.answer = 0x1234;
  EXPECT_EQ(report_progress(43), 0x1234u);
  EXPECT_TRUE(state.cancelled());
  EXPECT_EQ(state.error_code(), 0x1234u);

  state.allow();
  state.progress_callback = nullptr;
  state.progress_context = nullptr;
  EXPECT_FALSE(state.cancelled());
}

TEST(EngineState, FileName) {
  EXPECT_EQ(ENGINE_STATE().file_stem(), nullptr);
  // The dot in the directory name must not end the stem.
  engine_set_file_name("/scans/march.2/page1.tif");
  EXPECT_STREQ(current_file_stem(), "page1");
  EXPECT_STREQ(current_file_path(), "/scans/march.2/page1.tif");
  engine_set_file_name(nullptr);
  EXPECT_STREQ(current_file_stem(), "none");
  EXPECT_STREQ(current_file_path(), "none");
}

}  // namespace
}  // namespace zenk
