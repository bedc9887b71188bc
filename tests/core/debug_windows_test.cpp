// Debug windows and hooks are silent until a developer asks, and then do what he asks for without ever waiting.
#include "Core/debug/debug_windows.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "Core/debug/debug_hooks.h"
#include "Core/debug/debug_image.h"
#include "Core/debug/outline_views.h"
#include "Core/debug/shown_letter.h"
#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "host/image/debug_window.h"
#include "tests/core/traced_bitmap.h"
#include "tests/temporary_folder.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {
namespace {

// Switches debug windows on for one test and sends their files to a temporary folder. The settings
// are global, so the destructor puts them back for the tests that follow.
class DebugWindows : public testing::Test {
 protected:
  DebugWindows() {
    // With the folder gone, its mere existence later proves that a tool wrote something.
    std::filesystem::remove(folder);  // silent tools make none
    setenv("ZENK_DEBUG_DIR", folder.c_str(), 1);
    show_debug_windows = 1;
    // The name of the image without its ending becomes the start of each file name, as in
    // page-csel.txt.
    engine_set_file_name("scans/page.tif");
    layout_debug_windows(1000, 500);
  }
  ~DebugWindows() override {
    layout_debug_windows(0, 0);
    show_debug_windows = 0;
    csel_debug_control = csel_debug_control.initial;
  }

  std::string text(const std::string& name) const {
    std::ostringstream all;
    all << std::ifstream(folder / name).rdbuf();
    return all.str();
  }

  // Must stay ahead of folder, which is initialized from it; members are set up in the order of
  // declaration.
  const TEMPORARY_FOLDER own_folder;
  const std::filesystem::path folder = own_folder.path();
};

TEST_F(DebugWindows, AreSilentAtTheirUsualLevels) {
  const I2BOX box(0, 0, 10, 10);
  LETTER_REC letter;
  letter.box = box;
  const DLIST<CLUMP> clumps;
  EXPECT_EQ(show_page(0, "Orvel Core", "Postblk\n-", STAGE_KIND::CORE), 0);
  show_page_status(1, 0);
  // Windows are switched on as a whole here, so the silence comes from the level of each one.
  for (const DEBUG_WINDOW* window : {&csel_window, &vp_join_window, &null_debug_window}) {
    EXPECT_FALSE(debug_window_active(*window));
    EXPECT_EQ(debug_window_printf(*window, nullptr, "%d", 1), 0);
    debug_window_line(*window, &box, 3, {}, {5, 5});
    debug_window_show_list(*window, letter, clumps, letter.candidates, {.name = "csel"});
    EXPECT_EQ(debug_window_graphics(*window), nullptr);
  }
  EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST_F(DebugWindows, DropWhatLiesOutsideTheFocus) {
  csel_debug_control = CDM_DISPLAY;
  engine_state().debug_focus_box = {100, 100, 200, 200};
  // A box has to lie wholly within the focus: this second one reaches in from 90 and is still
  // dropped. Text without a place is always kept.
  const I2BOX inside(100, 100, 110, 110), outside(90, 100, 110, 110);
  const I2COORD near(150, 150), far(400, 400);
  debug_window_printf(csel_window, &inside, "%s ", "a");
  debug_window_printf(csel_window, &outside, "b ");
  debug_window_wprintf(csel_window, nullptr, L"%lc ", L'ß');
  debug_window_printf_at(csel_window, &near, "d ");
  debug_window_printf_at(csel_window, &far, "e ");
  debug_window_printf_scaled(csel_window, &far, 1, "f ");
  debug_window_printf_scaled(csel_window, &far, 8, "g ");
  EXPECT_EQ(text("page-csel.txt"), "a ß d f ");
  // The engine state is shared and the fixture does not restore it, so the focus is reset here.
  engine_state().debug_focus_box = ENGINE_STATE().debug_focus_box;
}

// Stands for a classifier that reads what it is told to.
struct READER {
  std::vector<std::u16string> read;
  // The window calls back through a plain function pointer, so the reader itself travels as the
  // untyped context. A reading without a forced candidate is noted as "?".
  static void add(void* self, LETTER_REC&, const DLIST<CLUMP>&, CHOICE_LIST& candidates, bool, const CHOICE* forced) {
    static_cast<READER*>(self)->read.push_back(forced ? choice_codes_string(*forced) : u"?");
    choice_list_add(candidates, choice_init(CHOICE::CSEL, 1, forced ? forced->codes[0] : '?'));
  }
};

TEST_F(DebugWindows, LetTheDeveloperReadALetterAgain) {
  // At offset (20, 30) the hole covers columns 21 and 22 of row 31, exactly the selection used
  // below.
  const std::unique_ptr<JOINED_CLUMP> clump = clump_from_bitmap(bitmap_of({"####", "#..#", "####"}), {20, 30}, nullptr);
  DLIST<CLUMP> clumps;
  clumps.append_at_end(clump.get());
  LETTER_REC& letter = *letter_for_clump(*clump, nullptr);
  READER reader;
  const LETTER_READER functions{.name = "csel", .context = &reader, .read = READER::add};
  const auto show = [&](i32 level, std::initializer_list<MW_EVENT> events) {
    // The level has to be set before events are posted, since a silent window has no graphics to
    // post them to.
    csel_debug_control = level;
    // Events are queued before the letter is shown, because the window handles what is there and
    // does not wait for more.
    for (const MW_EVENT& event : events) debug_window_graphics(csel_window)->post_event(event);
    reader.read.clear();
    debug_window_show_list(csel_window, letter, clumps, letter.candidates, functions);
    return reader.read;
  };
  const MW_EVENT key_a{.type = MW_EVENT::KEY, .key = 'a'}, space{.type = MW_EVENT::KEY, .key = ' '},
      escape{.type = MW_EVENT::KEY, .key = 27},
      hole{.type = MW_EVENT::SELECTION, .x0 = 21, .y0 = 31, .x1 = 23, .y1 = 32};
  using READ = std::vector<std::u16string>;
  EXPECT_EQ(show(CDM_PAUSE, {}), READ{});
  // A letter key forces that reading, the space bar reads without forcing, and escape ends the
  // round.
  EXPECT_EQ(show(CDM_PAUSE, {key_a, space, escape}), (READ{u"a", u"?"}));
  EXPECT_EQ(show(CDM_PAUSE, {hole}), READ{});
  // Only at this level does a selection change the letter: the hole is filled, which gives three
  // full rows, and the letter is read again.
  EXPECT_EQ(show(CDM_DOCTOR, {hole}), READ{u"?"});
  EXPECT_EQ(rows_of(letter_render_pixels(letter, clumps)), std::vector<std::string>(3, "####"));

  debug_window_show_letter_live(csel_window, letter, clumps, functions);
  // Clears what was read so far, so that the key posted next accounts for the whole result. It is
  // handled at once, without another call to show the letter.
  reader.read.clear();
  debug_window_graphics(csel_window)->post_event(key_a);
  EXPECT_EQ(reader.read, READ{u"a"});
  // The clump belongs to the unique_ptr, so it leaves the list before either is destroyed.
  clumps.unlink(clump.get());
}

TEST_F(DebugWindows, ShowOutlinesOverThePage) {
  PIXELS page = draw_noise(600, 600, 40, 30, 1);
  const TRACED traced(page);
  // The debug image is borrowed and global; it is reset below before the page goes out of scope.
  set_debug_image(&page);
  {
    // The inner block destroys the window before the file is looked for.
    const std::unique_ptr<MANWIN> window = create_image_window("outlines");
    display_outline_tree_by_depth(traced.root, *window, 3);
  }
  EXPECT_TRUE(std::filesystem::exists(folder / "page-outlines.png"));
  create_box_window("noise", {100, 100, 140, 140},
                    [&](MANWIN& window) { display_outline_tree(traced.root, window, 6); });
  EXPECT_TRUE(std::filesystem::exists(folder / "page-noise.png"));
  set_debug_image(nullptr);
  // Without a debug image there is nothing to draw on, and the caller gets null.
  EXPECT_EQ(create_image_window("no page"), nullptr);
}

}  // namespace
}  // namespace zenk
