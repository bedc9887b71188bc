// The page display: holds the engine after chosen stages, shows the page in the control tool, and does what the
// developer asks for until he lets it go on.
//
// `zenk_show_page` says which kinds of stages are shown, and `zenk_watch_page` that somebody is there. Without him, or
// without a tool that answers, nothing waits. The thread that runs the job serves the tool itself, and only while it
// stands still, so that nobody looks at records that change.
#pragma once

#include <chrono>
#include <memory>
#include <vector>

#include "Core/debug/debug_hooks.h"
#include "Orvel/display/control_link.h"
#include "Orvel/display/patterns/pattern_capture.h"
#include "Orvel/display/truth_display.h"
#include "Orvel/display/views/page_view.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_BASE;

struct SHOWN_STAGE {
  const char* title = nullptr;  // null: no stage; what was skipped so far is shown again
  CPage* page = nullptr;        // null: the one before
  i32 level = 0;
  const char* menu = nullptr;
  STAGE_KIND kind = STAGE_KIND::JOB;
  i32 extra_a = 0, extra_b = 0;
};

struct PAGE_DISPLAY_STATE {
  using CLOCK = std::chrono::steady_clock;

  enum { OFF, HOOKED, RUNNING } state = OFF;
  CTRL_LINK link;
  bool gave_up = false;      // no tool, or it has gone: nobody is asked again before show_page_close
  bool from_module = false;  // a stage of the host's own module was shown last
  bool parses_again = false;
  CPage* page = nullptr;
  std::unique_ptr<MANWIN> window;
  I2BOX area;                // of the whole page in it
  bool is_new_page = false;  // it has no window yet
  std::unique_ptr<MANWIN> thresholds, node_info;
  const POLY_BASE* node = nullptr;  // of the outline tree, that the developer has picked; it may have ended since
  PICKED_RECORD record;             // of the stage, that "Class Dump" tells of
  bool opened_word_window = false;
  TRUTH_DISPLAY truth;
  std::vector<CAPTURED_LETTER> captured;  // for each letter of the page; empty until the developer asks
  u32 pattern = PATTERN_HEADER::NO_ID;    // of the page, that is looked at
  std::atomic<bool>* redraw = nullptr;
  CLOCK::time_point last_end{};  // of a stage
};
PAGE_DISPLAY_STATE& page_display_state();

// The level of detail that the developer wants; 0 when the stage was not considered.
i32 show_page_stage(const SHOWN_STAGE& stage);

void show_page_install_hooks();
i32 show_page_hook(i32 level, const char* title, const char* menu, STAGE_KIND kind);
void show_page_status_hook(u32 set, u32 clear);
void show_page_set_page(CPage* page);
void show_page_signal(u32 pattern);  // the one that is looked at: the views are drawn anew

}  // namespace zenk
