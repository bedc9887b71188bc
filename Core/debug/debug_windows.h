// The named debug windows: one for each classifier, chopper and stage that has something to show.
//
// A window's level is a threshold, read anew at each call. From CDM_DISPLAY on the window shows; up to then every call
// here ends with that test. Output about a box or a point is dropped unless it lies in the engine state's
// `debug_focus_box`. A window shows pictures and text in two panes, which are made when they are first drawn into, and
// anew for each page.
#pragma once

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class MANWIN;

enum DEBUG_LEVEL : i32 {
  CDM_DISABLE,  // also leaves out the classifier or chopper itself
  CDM_ENABLED,
  CDM_DISPLAY,
  CDM_PAUSE,   // waits at each letter
  CDM_DOCTOR,  // where the letter can be edited
};

struct DEBUG_WINDOW {
  const i32* level;  // DEBUG_LEVEL
  const char* name;
  bool has_picture = true;
  bool forced = false;       // shows what lies outside the focus box, too
  bool upside_down = false;  // letters are shown, and read again, turned by half a turn

  bool shows() const { return *level >= CDM_DISPLAY; }
};

extern constinit DEBUG_WINDOW word_window, vectchop_window, fpdetect_window, langpack_window, watch_window;
extern constinit DEBUG_WINDOW pchop_window, sepchop_window, vecchop_window, vpchop_window;
extern constinit DEBUG_WINDOW amm_window, csel_window, dummy_window, zlv_window, pcc_window, pclass_window, pdf_window,
    sisits_window, stpm_window;
extern constinit DEBUG_WINDOW vp_join_window, dictionary_window, colcuts_window, prechop_window, makewords_window;
extern constinit DEBUG_WINDOW null_debug_window;  // of who has none; never shows

// --- Tests. Without a box or a point: whether the window shows at all ---

bool is_in_debug_focus(const I2BOX& box);
bool is_in_debug_focus(I2COORD point);
bool is_on_debug_page(I2COORD point, f64 scale);  // the point, times the scale

inline bool debug_window_active(const DEBUG_WINDOW& window, const I2BOX* box = nullptr) {
  return window.shows() && (window.forced || !box || is_in_debug_focus(*box));
}
inline bool debug_window_active_in_focus(const DEBUG_WINDOW& window, I2COORD point) {
  return window.shows() && is_in_debug_focus(point);
}
inline bool debug_window_active_scaled(const DEBUG_WINDOW& window, const I2COORD* point, f64 scale) {
  return window.shows() && (!point || is_on_debug_page(*point, scale));
}

// --- Output. Costly values are worth a test of one's own before the call ---

// Write into the text pane; the number of bytes.
[[gnu::format(printf, 3, 4)]] i32 debug_window_printf(const DEBUG_WINDOW& window, const I2BOX* box, const char* format,
                                                      ...);
[[gnu::format(printf, 3, 4)]] i32 debug_window_printf_at(const DEBUG_WINDOW& window, const I2COORD* point,
                                                         const char* format, ...);
[[gnu::format(printf, 4, 5)]] i32 debug_window_printf_scaled(const DEBUG_WINDOW& window, const I2COORD* point,
                                                             f64 scale, const char* format, ...);
i32 debug_window_wprintf(const DEBUG_WINDOW& window, const I2BOX* box, const wchar_t* format, ...);
void debug_window_line(const DEBUG_WINDOW& window, const I2BOX* box, i32 colour, I2COORD start, I2COORD vector);

// The panes, to draw in; null while the window does not show.
MANWIN* debug_window_graphics(const DEBUG_WINDOW& window);
MANWIN* debug_window_text(const DEBUG_WINDOW& window);
void debug_window_clear(const DEBUG_WINDOW& window);
const DEBUG_WINDOW* debug_window_find(const MANWIN* graphics);  // whose pane this is, or null

// Starts a page of that size: what the windows showed is put away.
void layout_debug_windows(i32 width, i32 height);
// Writes what they show. For the end of a page: at the end of the process it would be lost.
void close_debug_windows();

}  // namespace zenk
