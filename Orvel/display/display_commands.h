// What the developer can ask for while the engine stands still between two stages.
#pragma once

#include "host/image/debug_window.h"

namespace zenk {

struct PAGE_DISPLAY_STATE;
struct POLY_REGN;
struct WORD_ALT;

enum DISPLAY_COMMAND : i32 {
  SHOW_GRID_LINES = 0,
  // How page parse judges a letter that is clicked on then.
  INSPECT_LINE_VOTE = 1,
  INSPECT_FREE_SPACE = 2,
  INSPECT_ROW_REPEATS = 3,
  INSPECT_COLUMN_REPEATS = 4,
  INSPECT_INK_PROFILE = 5,
  LOAD_TRUTH = 7,
  SHOW_ERROR = 8,
  SET_COUNTER = 9,
  CAPTURE_LETTERS = 10,
  PARSE_AGAIN = 11,  // once the engine goes on
};

// Does what has been asked for, and draws what there is to see anew.
void serve_developer(PAGE_DISPLAY_STATE& display);

// Shows a word of the developer's focus while the page is read: how it looks changes with each pass.
void show_word_in_focus(WORD_ALT& word, POLY_REGN& region);

// Of the page's window.
inline constexpr u32 PAGE_EVENTS = MW_EVENT::CLICK | MW_EVENT::SELECTION | MW_EVENT::KEY;
void show_page_on_event(const MW_EVENT& event);

}  // namespace zenk
