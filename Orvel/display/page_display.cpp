/*
 * Leads each stage of the engine through show_page_stage, which decides whether it is wanted,
 * reaches the tool at the first wanted one, and then serves requests until the link's poll ends
 * the wait. One state for the whole process goes from OFF to HOOKED when the hooks are installed,
 * to RUNNING when the tool has answered, and back to OFF in close_page_view. Hooks have to come
 * before the page, because a page set while the state is OFF is ignored.
 */
#include "Orvel/display/page_display.h"

#include <cstdlib>
#include <exception>
#include <string>
#include <utility>

#include "Core/ocrclass/records/engine_state.h"
#include "Orvel/display/display.h"
#include "Orvel/display/display_commands.h"
#include "Orvel/display/patterns/pattern_file.h"
#include "Orvel/display/views/page_view.h"
#include "Orvel/display/views/word_window.h"
#include "Orvel/records/page_context.h"
#include "host/base/threshold.h"
#include "thresholds/job_thresholds.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

using DISPLAY = PAGE_DISPLAY_STATE;
constexpr char MODULE_STAGE[] = "mt";

ProcessObject<DISPLAY> the_display;

// The bits of `zenk_show_page` that a name stands for.
i32 stage_bits(const std::string& name) {
  // A local threshold serves only to look the name up in the table of bits. An unknown name gives
  // 0 and so selects nothing.
  INT_THRESHOLD bits(nullptr, 0, zenk_show_pagebits);
  return bits.set_value(name.c_str()) ? bits.value : 0;
}

// After a stage of the host's module the next one of the job is always shown.
bool is_wanted(const DISPLAY& display, const std::string& title, STAGE_KIND kind) {
  constexpr i32 ALL_OF_THE_JOB = 1;
  if (kind == STAGE_KIND::PARSE) return zenk_show_page & stage_bits("tt");
  if (kind == STAGE_KIND::CORE) return zenk_show_page & stage_bits("ct");
  // The module's own stages don't count as coming back, or each would force the next to be shown.
  const bool comes_back = display.from_module && title != MODULE_STAGE;
  // Only the first word of the title is looked up, so "words 2" is chosen by "words". A title
  // without a space is taken whole.
  return comes_back || zenk_show_page & (ALL_OF_THE_JOB | stage_bits(title.substr(0, title.find(' '))));
}

void open_page_window(DISPLAY& display) {
  // Both picks belong to the page before and must not outlive the change.
  display.node = nullptr;
  display.record = {};
  display.window.reset();
  ctrl_link_begin_page(display.link);
  const CImage* image = nullptr;
  // The first image that exists wins, in this order. Without one the page has no window, but the
  // stage is still shown in the tool.
  for (const int index : {IMAGE_OCR, IMAGE_PAGE_PARSE, IMAGE_PREPROCESSED})
    if (!image) image = display.page->GetImage(index);
  if (!image) return;
  const char* const stem = current_file_stem();
  display.area = {0, 0, image->width + 1, image->height + 1};
  display.window = MANWIN::create_window(stem ? stem : "page", display.area);
  if (display.window) display.window->set_handler(PAGE_EVENTS, show_page_on_event);
}

// What a developer looks at is worth no failure of the page.
void serve(DISPLAY& display) {
  try {
    serve_developer(display);
  } catch (const std::exception& error) {
    ctrl_link_tell(display.link, error.what());
  }
}

// The first stage of all starts the tool. False: there is nobody.
bool start(DISPLAY& display) {
  // Once running, only the link is asked; a closed one is not started again here.
  if (display.state == DISPLAY::RUNNING) return display.link.is_open();
  // Bits of zenk_show_def: 6 switches on codes and zones. They are set before the link starts, and
  // a bit that is missing switches nothing off.
  enum SHOWN_FIRST : i32 { CODES = 2, ZONES = 4, LETTERS = 8 };
  DISPLAY_CONTROLS& controls = display.link.controls;
  if (zenk_show_def & CODES) controls.letter_codes = 1;
  if (zenk_show_def & ZONES) controls.zones = 1;
  if (zenk_show_def & LETTERS) controls.letter_boxes = 1;
  if (!ctrl_link_start(display.link)) return false;
  // The link's callback captures nothing, so it fetches the state anew.
  display.link.serve = [] { serve(the_display.get()); };
  pattern_desk().highlight = show_page_signal;
  // The flag stays registered when the view is closed, so a later start must not add a second one.
  if (!display.redraw) display.redraw = &ctrl_link_add_change_semaphore(display.link);
  ctrl_link_send_stage(display.link, AT_WORK, false, 0, nullptr, 0, 0);
  display.state = DISPLAY::RUNNING;
  return true;
}

// What the windows show of records ends with the wait: the engine is about to change them.
void let_go(DISPLAY& display) {
  word_debug_reset();
  if (display.link.is_open()) ctrl_link_send_stage(display.link, AT_WORK, false, 0, nullptr, 0, 0);
}

}  // namespace

PAGE_DISPLAY_STATE& page_display_state() { return the_display.get(); }

// Returns 0 for a stage that was turned away early or when no tool answers; a stage that is merely
// not wanted still gets the level.
i32 show_page_stage(const SHOWN_STAGE& stage) {
  if (!zenk_show_page || !zenk_watch_page) return 0;
  DISPLAY& display = the_display.get();
  show_page_install_hooks();
  const bool shows_all = get_int_value("save_enable") != 0;
  // Skipping ends with a stage without a title, or while "save_enable" is set.
  if (shows_all || !stage.title) display.link.skips = false;
  if (!stage.title || display.link.skips || display.gave_up || engine_state().cancelled()) return 0;
  // The same page again keeps its window and truth; a stage without a page belongs to the one
  // before.
  if (stage.page && stage.page != display.page) show_page_set_page(stage.page);
  if (!CPage::CheckHandle(display.page)) return 0;
  if (stage.level > ctrl_link_level(display.link)) return 0;

  const auto now = [] { return DISPLAY::CLOCK::now(); };
  const STAGE_KIND kind = ctrl_link_kind(display.link, stage.kind);
  // Must come before from_module is cleared below, because is_wanted reads it.
  const bool is_shown = is_wanted(display, stage.title, kind);
  if (std::string_view(stage.title) != MODULE_STAGE && std::exchange(display.from_module, false))
    close_module_windows();
  if (!is_shown) {
    // A job stage that isn't shown still restarts the clock; an unshown one of another kind counts
    // towards the next stage's time.
    if (kind == STAGE_KIND::JOB) display.last_end = now();
    return ctrl_link_level(display.link);
  }
  if (!start(display)) {
    display.gave_up = true;
    return 0;
  }
  // The window waits for a stage that is really shown, so pages without one never open it.
  if (std::exchange(display.is_new_page, false)) open_page_window(display);
  std::string title = stage.title;
  // Before any stage has ended there is nothing to measure from, and the title stays bare.
  if (display.last_end != DISPLAY::CLOCK::time_point()) {
    const auto taken = std::chrono::duration_cast<std::chrono::milliseconds>(now() - display.last_end);
    title += " (" + std::to_string(taken.count()) + "ms)";
  }
  ctrl_link_kind(display.link, kind);
  // Makes the sign negative whatever it was: 1 becomes -1, and -1 stays.
  display.link.controls.redraw_sign = static_cast<i8>(-std::abs(display.link.controls.redraw_sign));
  display.record = {};
  if (display.page->engine_ctx) gt_display_refresh(display.truth, display.page->engine_ctx->text_blocks);
  if (ctrl_link_send_stage(display.link, title.c_str(), true, stage.level, stage.menu, stage.extra_a, stage.extra_b)) {
    display.link.is_at_stage = true;
    display.link.has_answer = false;
    // Serving comes before the first poll, so the stage is drawn before the developer asks for
    // anything.
    do serve(display);
    while (ctrl_link_poll(display.link));
    display.link.is_at_stage = false;
  }
  let_go(display);
  pattern_files_check_saved();
  // A link that closed during the wait makes later stages return at once.
  display.gave_up = !display.link.is_open();
  // Taken after the wait, so the developer's time isn't counted as the engine's.
  display.last_end = now();
  if (std::exchange(display.link.wants_quit, false)) {
    engine_state().cancel(ERR_CANCELLED);
    display.gave_up = true;
  }
  // Read only now, as the developer may have changed the level during the wait.
  const i32 level = ctrl_link_level(display.link);
  // The job is done with the page. Even the same page counts as new when it is handed in again.
  if (title.find("done") != std::string::npos) display.page = nullptr;
  return level;
}

// --- Hooks ---

i32 show_page_hook(i32 level, const char* title, const char* menu, STAGE_KIND kind) {
  return show_page_stage({.title = title, .level = level, .menu = menu, .kind = kind});
}

void show_page_status_hook(u32 set, u32 clear) { ctrl_link_set_status(the_display.get().link, set, clear); }

// Does nothing unless the state is OFF, so each entry point may call it.
void show_page_install_hooks() {
  DISPLAY& display = the_display.get();
  if (display.state != DISPLAY::OFF) return;
  // Asking for a restart also clears the wish, so one request leads to one new parse.
  page_display = {.show = show_page_hook,
                  .status = show_page_status_hook,
                  .restart = [] { return std::exchange(the_display.get().parses_again, false); },
                  .glyph = draw_module_glyph,
                  .word = show_word_in_focus};
  display.state = DISPLAY::HOOKED;
}

// Only notes the page and drops what was gathered for the last; the window follows at the next
// shown stage.
void show_page_set_page(CPage* page) {
  DISPLAY& display = the_display.get();
  if (display.state == DISPLAY::OFF) return;
  display.page = page;
  display.is_new_page = true;
  display.truth.forget();
  display.captured.clear();
}

// Before the tool has been started there is no flag to raise, but the pattern is remembered.
void show_page_signal(u32 pattern) {
  DISPLAY& display = the_display.get();
  display.pattern = pattern;
  if (display.redraw) ctrl_link_signal(*display.redraw);
}

// --- The door ---

void begin_page_view(CPage& page) {
  if (!zenk_show_page || !zenk_watch_page) return;
  show_page_install_hooks();
  show_page_set_page(&page);
}

i32 show_page_view(const char* title, CPage* page, void*, i32) {
  return show_page_stage({.title = title, .page = page});
}

i32 show_module_view(CPage* page, u32 extra_a, u32 extra_b) {
  if (!zenk_show_page || !zenk_watch_page) return 0;
  // Set before the stage runs, so that the one after it is shown and then closes the module's
  // windows.
  the_display.get().from_module = true;
  return show_page_stage({.title = MODULE_STAGE,
                          .page = page,
                          .extra_a = static_cast<i32>(extra_a),
                          .extra_b = static_cast<i32>(extra_b)});
}

// Only marks the link as closing; close_page_view ends it and clears the mark.
void leave_page_view() {
  if (page_display.show == show_page_hook) the_display.get().link.is_closing = true;
}

void close_page_view() {
  if (page_display.show != show_page_hook) return;  // nothing was ever shown
  DISPLAY& display = the_display.get();
  display.truth.forget();
  display.window.reset();
  ctrl_link_close(display.link);
  // Clearing gave_up lets the next job ask for a tool again.
  display.link.skips = display.link.is_closing = display.gave_up = false;
  // The hooks stay in place; OFF makes the next show_page_install_hooks set them anew.
  display.state = DISPLAY::OFF;
  page_view_reset();
}

}  // namespace zenk
