/*
 * Keeps the panes of the debug windows and sends text and lines to them. An output call tests the
 * window's level and the place first, then fetches its pane through one lookup, which makes the
 * panes at first use. Their size comes from the engine state's page box, so a new page sets that
 * box and puts the old panes away; the next output makes new ones.
 */
#include "Core/debug/debug_windows.h"

#include <cstdarg>
#include <map>
#include <memory>

#include "Core/ocrclass/records/engine_state.h"
#include "host/image/debug_window.h"
#include "thresholds/blocking_thresholds.h"
#include "thresholds/page_parse_thresholds.h"
#include "thresholds/recognition_thresholds.h"
#include "thresholds/startup.h"

namespace zenk {
namespace {

// One below CDM_DISPLAY, so shows() stays false. It is an object because a window holds a pointer
// to its level.
constexpr i32 CLOSED = CDM_ENABLED;
constexpr bool TEXT_ONLY = false;

// Owns both panes. `graphics` stays null for a window without a picture, so users have to test it.
struct PANES {
  std::unique_ptr<MANWIN> graphics, text;
};
// The key is the window's address. A map leaves its entries in place, so a pointer from panes_of()
// holds while other windows are added, and ends when the map is cleared.
ProcessObject<std::map<const DEBUG_WINDOW*, PANES>> open_windows;

// Null while the window does not show.
PANES* panes_of(const DEBUG_WINDOW& window) {
  if (!window.shows() || !MANWIN::are_wanted()) return nullptr;
  // Finds or adds in one lookup. `is_new` is true once for each window until the map is cleared; a
  // pane that could not be made is not tried again before that.
  const auto [place, is_new] = open_windows.get().try_emplace(&window);
  PANES& panes = place->second;
  if (is_new) {
    constexpr I2BOX USUAL_PAGE(0, 0, 2500, 3500);
    // Empty until a page has been laid out; the picture then gets the usual size.
    const I2BOX& page = engine_state().page_box;
    panes.text = MANWIN::create_text_window(window.name);
    if (window.has_picture) panes.graphics = MANWIN::create_window(window.name, page.is_empty() ? USUAL_PAGE : page);
  }
  return &panes;
}

// Reads the list that its caller has started; va_end stays with the caller. The tests of box or
// point must be done by then, as only the level is tested here.
i32 print(const DEBUG_WINDOW& window, const char* format, std::va_list values) {
  MANWIN* const text = debug_window_text(window);
  if (!text) return 0;
  const i32 length = text->vtextf(format, values);
  text->update();
  return length;
}

}  // namespace

// These are ready before any dynamic initialisation runs: a window stores the address of its
// threshold, not the value.
constinit DEBUG_WINDOW word_window{&word_debug_control.value, "WORD"};
constinit DEBUG_WINDOW vectchop_window{&vectchop_debug_level.value, "Vectchop", TEXT_ONLY};
constinit DEBUG_WINDOW fpdetect_window{&fpdetect_debug_level.value, "FPDETECT", TEXT_ONLY};
constinit DEBUG_WINDOW langpack_window{&langpack_debug_level.value, "LANGPACK", TEXT_ONLY};
constinit DEBUG_WINDOW watch_window{&watch_debug_level.value, "WATCH", TEXT_ONLY};
constinit DEBUG_WINDOW pchop_window{&pchop_debug_level.value, "pchop"};
constinit DEBUG_WINDOW sepchop_window{&sepchop_debug_level.value, "sepchop"};
constinit DEBUG_WINDOW vecchop_window{&vecchop_debug_level.value, "vecchop"};
constinit DEBUG_WINDOW vpchop_window{&vpchop_debug_level.value, "vpchop"};
constinit DEBUG_WINDOW amm_window{&amm_debug_control.value, "amm"};
constinit DEBUG_WINDOW csel_window{&csel_debug_control.value, "csel"};
constinit DEBUG_WINDOW dummy_window{&pdf_debug_control.value, "dummy"};
constinit DEBUG_WINDOW zlv_window{&zlv_debug_control.value, "zlv"};
constinit DEBUG_WINDOW pcc_window{&pcc_debug_control.value, "pcc"};
constinit DEBUG_WINDOW pclass_window{&pclass_debug_control.value, "pclass"};
constinit DEBUG_WINDOW pdf_window{&pdf_debug_control.value, "pdf"};
constinit DEBUG_WINDOW sisits_window{&sisits_debug_control.value, "sisits"};
constinit DEBUG_WINDOW stpm_window{&stpm_debug_control.value, "stpm"};
constinit DEBUG_WINDOW vp_join_window{&vp_join_debug_level.value, "VP join"};
constinit DEBUG_WINDOW dictionary_window{&dictionary_debug_level.value, "dictionary", TEXT_ONLY};
constinit DEBUG_WINDOW colcuts_window{&colcuts_debug_level.value, "Colcuts", TEXT_ONLY};
constinit DEBUG_WINDOW prechop_window{&prechop_debug_level.value, "PRECHOP", TEXT_ONLY};
constinit DEBUG_WINDOW makewords_window{&makewords_debug_level.value, "Makewords", TEXT_ONLY};
// It needs a level to point at, too, since shows() reads through the pointer without a test.
constinit DEBUG_WINDOW null_debug_window{&CLOSED, ""};

bool is_in_debug_focus(const I2BOX& box) { return engine_state().debug_focus_box.contains(box); }
bool is_in_debug_focus(I2COORD point) { return engine_state().debug_focus_box.contains(point); }

// Both edges count as inside: on a page of 100 by 100 with scale 2, the point 50, 50 becomes 100,
// 100 and passes, while 51, 50 does not. Without a page box each point passes.
bool is_on_debug_page(I2COORD point, f64 scale) {
  const I2BOX& page = engine_state().page_box;
  const f64 x = point.x * scale, y = point.y * scale;
  return page.is_empty() || (x >= page.x0 && x <= page.x1 && y >= page.y0 && y <= page.y1);
}

MANWIN* debug_window_graphics(const DEBUG_WINDOW& window) {
  const PANES* panes = panes_of(window);
  return panes ? panes->graphics.get() : nullptr;
}

MANWIN* debug_window_text(const DEBUG_WINDOW& window) {
  const PANES* panes = panes_of(window);
  return panes ? panes->text.get() : nullptr;
}

i32 debug_window_printf(const DEBUG_WINDOW& window, const I2BOX* box, const char* format, ...) {
  std::va_list values;
  va_start(values, format);
  const i32 length = debug_window_active(window, box) ? print(window, format, values) : 0;
  va_end(values);
  return length;
}

i32 debug_window_printf_at(const DEBUG_WINDOW& window, const I2COORD* point, const char* format, ...) {
  std::va_list values;
  va_start(values, format);
  const bool is_wanted = window.shows() && (window.forced || !point || is_in_debug_focus(*point));
  const i32 length = is_wanted ? print(window, format, values) : 0;
  va_end(values);
  return length;
}

i32 debug_window_printf_scaled(const DEBUG_WINDOW& window, const I2COORD* point, f64 scale, const char* format, ...) {
  std::va_list values;
  va_start(values, format);
  // The limit is the page here, not the focus box.
  const bool is_wanted = window.shows() && (window.forced || !point || is_on_debug_page(*point, scale));
  const i32 length = is_wanted ? print(window, format, values) : 0;
  va_end(values);
  return length;
}

i32 debug_window_wprintf(const DEBUG_WINDOW& window, const I2BOX* box, const wchar_t* format, ...) {
  // The pane is fetched before va_start, so that the early return leaves no list open.
  MANWIN* const text = debug_window_active(window, box) ? debug_window_text(window) : nullptr;
  if (!text) return 0;
  std::va_list values;
  va_start(values, format);
  const i32 length = text->vwtextf(format, values);
  va_end(values);
  text->update();
  return length;
}

// The picture is written when the window is cleared or put away: a file for each line would take longer than the page.
void debug_window_line(const DEBUG_WINDOW& window, const I2BOX* box, i32 colour, I2COORD start, I2COORD vector) {
  MANWIN* const graphics = debug_window_active(window, box) ? debug_window_graphics(window) : nullptr;
  if (!graphics) return;
  // The vector is relative to the start: 10, 20 with the vector 5, -3 ends at 15, 17.
  const I2COORD end = start + vector;
  graphics->pen_color(colour);
  graphics->move(start.x, start.y);
  graphics->draw(end.x, end.y);
}

void debug_window_clear(const DEBUG_WINDOW& window) {
  PANES* const panes = panes_of(window);
  if (panes && panes->graphics) panes->graphics->clear();
  if (panes && panes->text) panes->text->clear();
}

const DEBUG_WINDOW* debug_window_find(const MANWIN* graphics) {
  // A null pane must not get into the search: it would match a window without a picture. The map
  // is read directly, since panes_of() would make panes.
  if (graphics && MANWIN::are_wanted())
    for (const auto& [window, panes] : open_windows.get())
      if (panes.graphics.get() == graphics) return window;
  return nullptr;
}

// Pointers to panes that were handed out before are no longer valid after this.
void close_debug_windows() {
  if (MANWIN::are_wanted()) open_windows.get().clear();
}

void layout_debug_windows(i32 width, i32 height) {
  // Set even when no windows are wanted, and before the next panes are made, which take their size
  // from it.
  engine_state().page_box = {0, 0, width, height};
  close_debug_windows();
  if (MANWIN::are_wanted()) MANWIN::begin_page(current_file_stem());
}

}  // namespace zenk
