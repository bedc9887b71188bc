/*
 * Lays out a store's patterns in rows, draws them in a window, and turns keys and clicks into
 * calls that change the pattern in work. Layout and drawing are one routine: without a window it
 * only sets each pattern's place and measures the height. Clicks and the frame rely on those
 * places, so a refresh has to follow a change of the patterns. Places count from the top of the
 * whole content, and view_top turns them into window rows. Events of all three windows arrive at
 * one handler, which finds the store and part by the window.
 */
#include "Orvel/display/patterns/pattern_browser.h"

#include <algorithm>

#include "Orvel/display/patterns/pattern_editor.h"
#include "Orvel/display/patterns/pattern_file.h"

namespace zenk {
namespace {

constexpr i32 WIDTH = 950, ROW_END = 900, HEADING = 20;  // of the browser, in pixels
constexpr i32 VIEW = 3000;                               // that it shows at a time, from top to bottom
constexpr i32 RED = 3, BLUE = 7, PALE_BLUE = 11;

// --- Going through the patterns ---

enum KEY : u16 {
  KEY_END = 60451,
  KEY_HOME = 60452,
  KEY_LEFT = 60453,
  KEY_UP = 60454,
  KEY_RIGHT = 60455,
  KEY_DOWN = 60456
};

void show_neighbour(CHPATTERN& store, i32 step) {
  const std::size_t place = pattern_store_index(store, store.in_work);
  const std::size_t next = place + static_cast<std::size_t>(step);  // before the first: far beyond the last
  // Both are checked because the sum can wrap: from place 0 a step of -1 gives the largest size_t,
  // and from the largest a step of 1 would give 0.
  if (place < store.patterns.size() && next < store.patterns.size()) pattern_show(store, store.patterns[next].get());
}

void browser_key(CHPATTERN& store, u16 key) {
  // One position for the keys of all stores. It holds the code that was asked for, not the one
  // found: with patterns for A, B and D and the code at D, the up key asks for C and shows B, and
  // a second press asks for B and stays there.
  static u16 code = 0;  // where the keys have gone to
  const auto go = [&store](u16 to, bool forward) { pattern_browser_goto_code(store, code = to, forward); };
  if (key == KEY_END) go(0xFFFF, true);
  if (key == KEY_HOME) go(1, false);
  if (key == KEY_LEFT) show_neighbour(store, -1);
  if (key == KEY_RIGHT) show_neighbour(store, 1);
  if (key == KEY_UP) go(static_cast<u16>(code - 1), false);
  if (key == KEY_DOWN) go(static_cast<u16>(code + 1), true);
  if (key < 0x100) go(key, true);
}

// Right and bottom edges lie outside a place, so a click in the gap between two patterns finds
// none. Deleting goes before copying if the desk asks for both.
void browser_click(CHPATTERN& store, F4COORD point) {
  const f32 y = point.y + static_cast<f32>(store.view_top);
  const auto found = std::ranges::find_if(store.patterns, [&](const auto& pattern) {
    const tagRECT& place = pattern->place;
    return point.x >= static_cast<f32>(place.left) && point.x < static_cast<f32>(place.right) &&
           y >= static_cast<f32>(place.top) && y < static_cast<f32>(place.bottom);
  });
  if (found == store.patterns.end()) return;
  const PATTERN_DESK& desk = pattern_desk();
  if (desk.click_deletes)
    pattern_delete(store, **found);
  else if (desk.click_copies)
    pattern_copy(store, **found);
  else
    pattern_show(store, found->get());
}

// --- Windows ---

// What a window leaves behind when it is gone, whoever closed it. The two of the editor go together.
void forget_windows(CHPATTERN& store, u32 parts) {
  if (parts & BROWSER_WINDOW) {
    store.highlight.reset();
    store.content_height = 0;
    store.browser.reset();
  }
  if (!(parts & (PATTERN_WINDOW | FEATURES_WINDOW))) return;
  store.pattern.reset(), store.features.reset();
  // This also drops a work copy, so closing either window gives up what was not committed.
  pattern_set_current(store, nullptr);
  pattern_browser_frame(store);
}

void window_event(const MW_EVENT& event) {
  const auto [store, part] = pattern_window_owner(event);
  if (!store) return;
  if (event.type == MW_EVENT::DESTROYED) return forget_windows(*store, part);
  if (part == PATTERN_WINDOW) return event.type == MW_EVENT::KEY ? pattern_key(event) : pattern_click(event);
  if (part == FEATURES_WINDOW) return pattern_features_link(event);
  if (event.type == MW_EVENT::KEY) return browser_key(*store, event.key);
  browser_click(*store, {event.x0, event.y0});
}

std::unique_ptr<MANWIN> with_events(std::unique_ptr<MANWIN> window) {
  if (window) window->set_handler(MW_EVENT::CLICK | MW_EVENT::KEY | MW_EVENT::LINK | MW_EVENT::DESTROYED, window_event);
  return window;
}

// A tenth of the height is left for patterns to come.
void make_browser(CHPATTERN& store) {
  store.highlight.reset();
  // Only measures. A height of 1000 gives a window of 1100 rows, one of 2900 stops at VIEW; the
  // height itself is kept for pattern_browser_refresh to compare with.
  store.content_height = pattern_browser_draw(store, nullptr);
  const std::string title = std::string(store.name()) + " Patterns";
  store.browser =
      with_events(MANWIN::create_window(title.c_str(), {0, 0, WIDTH, std::min(store.content_height * 11 / 10, VIEW)}));
}

I2BOX seen_place(const CHPATTERN& store, const PATTERN_REC& pattern) {
  const tagRECT& place = pattern.place;
  return {place.left, place.top - store.view_top, place.right, place.bottom - store.view_top};
}

bool has_frame(const PATTERN_HEADER& header) {
  constexpr u8 TORN = 7;  // a font class
  return (header.flags & PATTERN_HEADER::IGNORED) || header.font_class == TORN || header.is_half_accent();
}

}  // namespace

void pattern_windows_open(CHPATTERN& store, u32 parts) {
  if (parts & MASTER_FILE && store.is_master()) pattern_master();
  const std::string name = store.name();
  if (parts & BROWSER_WINDOW) make_browser(store);
  if (parts & PATTERN_WINDOW && !store.pattern)
    store.pattern = with_events(MANWIN::create_window((name + " Pattern").c_str(), {0, 0, 450, 450}));
  if (parts & FEATURES_WINDOW && !store.features)
    store.features = with_events(MANWIN::create_text_window((name + " Features").c_str()));
}

void pattern_windows_close(CHPATTERN& store, u32 parts) { forget_windows(store, parts); }

PATTERN_WINDOW_OWNER pattern_window_owner(const MW_EVENT& event) {
  PATTERN_WINDOW_OWNER owner;
  // A closed window is a null pointer in its store, so an event without a window would otherwise
  // match it.
  if (!event.window) return owner;
  for (CHPATTERN& store : pattern_desk().stores) {
    if (event.window == store.browser.get()) owner = {&store, BROWSER_WINDOW};
    if (event.window == store.pattern.get()) owner = {&store, PATTERN_WINDOW};
    if (event.window == store.features.get()) owner = {&store, FEATURES_WINDOW};
  }
  return owner;
}

// Goes through the patterns in the store's order. Without sections, a first pattern of 20 x 30
// gets the place {0, 10, 20, 40}; if the next one has another key, y goes to 41, the line to 51
// and the pattern to 61. An empty store gives 0.
i32 pattern_browser_draw(CHPATTERN& store, MANWIN* window) {
  i32 x = 0, y = 10, row_height = 0, height = 0, key = 0, section = -1;
  // False without a window, so the measuring pass gets to no drawing call. What is partly in view
  // counts as seen.
  const auto is_seen = [&](i32 top, i32 bottom) {
    return window && bottom > store.view_top && top < store.view_top + VIEW;
  };
  const auto line = [&](i32 at) {
    if (!is_seen(at, at + 1)) return;
    window->brush_color(MANWIN::HOLLOW), window->pen_color(PALE_BLUE);
    window->rectangle({0, at - store.view_top, ROW_END, at + 1 - store.view_top});
  };
  for (const auto& pattern : store.patterns) {
    const PATTERN_HEADER& header = pattern->header;
    const bool starts_character = x == 0 || pattern->key != key;
    // A row also ends where a pattern would reach ROW_END: at x 880 a width of 19 stays, 20 goes
    // to the next row. One wider than a whole row is still placed, as x is 0 by then.
    if (x > 0 && (starts_character || x + header.width >= ROW_END)) {
      y += 1 + row_height;
      if (starts_character) line(y + 10), y += 20;
      x = row_height = 0;
    }
    key = pattern->key;
    if (header.ref_tag == PATTERN_HEADER::SECTION && header.ref != section) {
      section = header.ref;
      if (is_seen(y, y + HEADING)) {
        window->text_size(HEADING), window->text_color(PALE_BLUE);
        window->move(10, static_cast<f32>(y + HEADING - store.view_top));
        window->text(pattern_section_name(store, header.ref));
      }
      y += HEADING + 2;
      line(y);
      y += 4;
    }
    pattern->place = {x, y, x + header.width, y + header.height};
    if (is_seen(y, y + header.height)) {
      window->image(static_cast<f32>(x), static_cast<f32>(y - store.view_top), pattern->bitmap);
      window->brush_color(MANWIN::HOLLOW), window->pen_color(RED);
      if (has_frame(header)) window->rectangle(seen_place(store, *pattern));
    }
    x += header.width + 1;
    row_height = std::max<i32>(row_height, header.height);
    height = std::max(height, y + 1 + row_height);
  }
  return height;
}

void pattern_browser_refresh(CHPATTERN& store) {
  // Measures even without a browser, so that the places are right in any case. A window made for a
  // height of 1000 lasts up to 1100 and is then made anew, which may leave none, hence the second
  // test.
  const i32 height = pattern_browser_draw(store, nullptr);
  if (!store.browser) return;
  if (height > store.content_height * 11 / 10) make_browser(store);
  if (!store.browser) return;
  store.highlight.reset();
  store.browser->clear();
  pattern_browser_draw(store, store.browser.get());
  pattern_browser_frame(store);
}

void pattern_browser_frame(CHPATTERN& store) {
  if (!store.browser) return;
  if (store.highlight) store.browser->clear_from(*store.highlight);
  store.highlight.reset();
  if (store.in_work && store.in_work != store.work_copy.get()) {
    const tagRECT& place = store.in_work->place;
    if (place.top < store.view_top || place.top >= store.view_top + VIEW) {
      // The pattern's top comes a third down the view: for 5000, view_top becomes 4000. That puts
      // it in view, so the refresh, which calls this function again, does not get to this branch a
      // second time.
      store.view_top = std::max(0, place.top - VIEW / 3);
      return pattern_browser_refresh(store);
    }
    I2BOX frame = seen_place(store, *store.in_work);
    frame.outset(1);
    // Taken before the rectangle is drawn, so that clear_from later removes the frame and leaves
    // the patterns under it.
    store.highlight = store.browser->layer();
    store.browser->brush_color(MANWIN::HOLLOW), store.browser->pen_color(BLUE);
    store.browser->rectangle(frame);
  }
  store.browser->update();
}

void pattern_browser_goto_code(CHPATTERN& store, u16 code, bool forward) {
  if (store.patterns.empty() || code == 0) {
    pattern_set_current(store, nullptr);
    if (store.pattern) store.pattern->clear(), store.pattern->update();
    if (store.features) store.features->clear();
    store.view_top = 0;
    return pattern_browser_refresh(store);
  }
  PATTERN_REC* found = nullptr;
  for (const auto& pattern : store.patterns) {
    const u16 own = pattern->header.code1;
    if (forward ? own >= code : own <= code) found = pattern.get();
    // Forwards the first hit ends the search. Backwards it goes on to the last smaller code, but
    // an exact hit ends it at the first pattern of that code. This needs the patterns in ascending
    // order of code1.
    if (found && (forward || own == code)) break;
  }
  pattern_show(store, found ? found : store.patterns.front().get());
}

}  // namespace zenk
