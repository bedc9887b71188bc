// The window with all patterns of a collection, and the keys and clicks that go through it.
//
// Each character begins a row. The pattern in work has a frame. Without debug windows all this does nothing but choose
// the pattern in work.
#pragma once

#include "Orvel/display/patterns/pattern_store.h"

namespace zenk {

// What a call is about, ORed: the master collection's file, and the three windows of a store.
enum PATTERN_PART : u32 { MASTER_FILE = 1, BROWSER_WINDOW = 2, PATTERN_WINDOW = 4, FEATURES_WINDOW = 8 };
inline constexpr u32 ALL_PATTERN_WINDOWS = BROWSER_WINDOW | PATTERN_WINDOW | FEATURES_WINDOW;

void pattern_windows_open(CHPATTERN& store, u32 parts);  // the browser anew, others unless they are open
void pattern_windows_close(CHPATTERN& store, u32 parts);
// The store and the part that a window shows; null and 0 for any other.
struct PATTERN_WINDOW_OWNER {
  CHPATTERN* store = nullptr;
  u32 part = 0;
};
PATTERN_WINDOW_OWNER pattern_window_owner(const MW_EVENT& event);

// Finds each pattern's place, and draws them when there is a window. The height that all of them take.
i32 pattern_browser_draw(CHPATTERN& store, MANWIN* window);
void pattern_browser_refresh(CHPATTERN& store);
void pattern_browser_frame(CHPATTERN& store);  // moves the frame to the pattern in work

// Shows the first pattern whose first code is at least `code`, or backwards the last whose code is at most that; else
// the first of all. With code 0 nothing but the browser.
void pattern_browser_goto_code(CHPATTERN& store, u16 code, bool forward);

}  // namespace zenk
