// The glyph that the host's own recognition module works on: its ink, what the module has found in it, and how it may
// be read. The words in the windows are the module's.
#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "Orvel/display/display.h"
#include "Orvel/display/page_display.h"
#include "Orvel/display/patterns/pattern_browser.h"
#include "Orvel/display/patterns/pattern_file.h"
#include "Orvel/display/patterns/pattern_training.h"
#include "host/base/strings.h"
#include "host/base/threshold.h"
#include "host/image/debug_window.h"
#include "host/text/module_glyph.h"
#include "thresholds/startup.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

// The rows in the letters window line up by column only while each character is equally wide.
constexpr char FIXED_PITCH[] = "Courier New";
// Keep this a whole number: places in the strip are multiplied by it after a cast to i32, while
// the image is drawn with the f32 itself, so 2.5 would put the frame beside the glyph.
constexpr f32 SCALE = 3;

// The four windows exist together or not at all. Bitmaps and box are kept here because a click
// redraws the strip after the module's glyph has gone.
struct MODULE_WINDOWS {
  std::unique_ptr<MANWIN> strip, letters, glyph, numbers;
  std::array<CImage, 2> bitmaps;  // of the strip; a click changes from one to the other
  int shown_bitmap = 0;
  // Rows count from the top of the bitmap, not from the module's own origin; in_bitmap makes the
  // change.
  I2BOX box;  // of the glyph in them

  // Assigning a fresh object ends the windows, drops both bitmaps and goes back to the first one
  // in one step.
  void close() { *this = {}; }
};
ProcessObject<MODULE_WINDOWS> module_windows;

// --- The module's vocabulary ---

template <std::size_t COUNT>
const char* name_of(const char* const (&names)[COUNT], u32 code) {
  // The table's length is deduced, so a longer table needs no change here. A code past its end
  // gives "?" instead of a read beyond it.
  return code < COUNT ? names[code] : "?";
}

// Code 15 lies outside the table of eight and is asked for first; 8 to 14, and whatever is above
// 15, end as "?".
const char* first_state(u8 code) {
  constexpr const char* NAMES[] = {"elsooszt",    "eketrak",     "grafika", "elovagas",
                                   "savonkivuli", "sublineoszt", "lyuk",    "betu"};
  constexpr u8 COLOUR_TEST = 15;
  return code == COLOUR_TEST ? "color test" : name_of(NAMES, code);
}

constexpr const char* SECOND_STATES[] = {"sorvolt",   "sorfeldolg1", "-- lettsor", "- talansor",
                                         "szomszker", "megsemszab",  "leszedvag"};
constexpr const char* THIRD_STATES[] = {"lepfeldolg23", "mintattesz", "orokol",     "hasonlo", "kidob",
                                        "ketbetkorr",   "utjavult",   "orokjavult", "aranyos", "egyenletes",
                                        "pitch",        "kettagu",    "abecek"};
constexpr const char* FONT_CLASSES[] = {"   - none -    ", "    Normal     ", "    OCR-A      ", "    Italic     ",
                                        "-mesters/kidob-", "Normal nevonja ", "OCR-A  nevonja ", "Italic nevonja ",
                                        "-- szakadt --- ", "Normal CSUNYA! ", "OCR-A  CSUNYA! ", "Italic CSUNYA! ",
                                        "-- ??? CSUNYA! ", "     -Bug-     ", "wrong isit",      "wrong slant/fix"};

// A candidate without a code still gives one character, so that its column in the rows of letters
// is kept.
std::string text_of(const VOQ_CANDIDATE& candidate) {
  return candidate.code ? utf8(std::u16string(1, static_cast<char16_t>(candidate.code))) : std::string("-");
}

// --- The glyph ---

std::vector<const VOQ_COMPONENT*> components_from(const VOQ_GLYPH& glyph, u32 number, std::size_t most) {
  // Follows the chain by number until it meets 0, a number that the lookup doesn't know, or the
  // limit. The limit also ends a chain that leads back into itself. Without a lookup function the
  // result is empty.
  std::vector<const VOQ_COMPONENT*> found;
  while (glyph.component && number != 0 && found.size() < most) {
    const VOQ_COMPONENT* const component = glyph.component(number);
    if (!component) break;
    found.push_back(component);
    number = component->next;
  }
  return found;
}

// The module's rows start at first_row, the bitmap's at 0: with first_row 100, rows 120 to 150
// become 20 to 50. Columns are the same in both.
I2BOX in_bitmap(const VOQ_GLYPH& glyph, i32 left, i32 top, i32 right, i32 bottom) {
  return to_box(tagRECT{left, top - glyph.first_row, right, bottom - glyph.first_row});
}

// Draws from the stored state alone, without the glyph, so that change_bitmap can call it too.
void draw_strip(MODULE_WINDOWS& windows) {
  constexpr i32 BEFORE = 400;  // pixels of the line
  MANWIN& strip = *windows.strip;
  const CImage& bitmap = windows.bitmaps[static_cast<std::size_t>(windows.shown_bitmap)];
  // Tripled places can outgrow 16 bits: 12000 becomes 36000, hence the clamp.
  const auto scaled = [](i32 place) { return clamp_i16(static_cast<i32>(SCALE) * place); };
  const I2BOX& box = windows.box;
  strip.clear();
  strip.brush_color(MANWIN::HOLLOW);
  strip.pen_color(7);
  strip.image(0, 0, bitmap, SCALE);
  strip.rectangle({scaled(box.x0), scaled(box.y0), scaled(box.x1), scaled(box.y1)});
  // The view starts 400 pixels before the glyph and is 1200 wide, cut at the bitmap's edges: a
  // glyph at 1000 shows 600 to 1800, one at 150 shows 0 to 1200.
  const i32 from = std::max(box.x0 - BEFORE, 0);
  strip.zoom_rectangle({scaled(from), 0, scaled(std::min(from + 3 * BEFORE, bitmap.width)), scaled(bitmap.height)});
  strip.update();
}

// Only a click with Shift changes the bitmap, and only if the module gave a second one. The
// handler gets no glyph and relies on what draw_module_glyph stored.
void change_bitmap(const MW_EVENT& event) {
  constexpr u8 SHIFT = 8;
  MODULE_WINDOWS& windows = module_windows.get();
  if (!(event.modifiers & SHIFT) || windows.bitmaps[1].empty()) return;
  windows.shown_bitmap ^= 1;
  draw_strip(windows);
}

void draw_glyph(MODULE_WINDOWS& windows, const VOQ_GLYPH& glyph) {
  constexpr std::size_t BESIDE = 4;  // further components whose marks are shown
  constexpr i32 BYTE = 8;
  MANWIN& window = *windows.glyph;
  const I2BOX& box = windows.box;
  window.clear();
  window.image(0, 0, windows.bitmaps[0]);
  // The sides are widened to whole bytes of the bitmap: 13 to 21 becomes 8 to 24. Above and below,
  // two rows are added.
  window.zoom_rectangle({box.x0 / BYTE * BYTE, box.y0 - 2, (box.x1 + BYTE - 1) / BYTE * BYTE, box.y1 + 2});
  // Takes places as the module gives them and moves the rows into the bitmap, so callers must not
  // subtract first_row themselves.
  const auto mark = [&](i64 x, i64 y, i32 colour, MANWIN::MARK kind) {
    window.mark(static_cast<f32>(x), static_cast<f32>(y - glyph.first_row), colour, kind);
  };
  for (const VOQ_COMPONENT* component : components_from(glyph, glyph.own_component, 1 + BESIDE))
    mark(component->mark_x, component->mark_y, 6, MANWIN::MARK::CROSS);
  for (u32 i = 0; glyph.points && i < glyph.point_count; ++i) {
    const VOQ_POINT& point = glyph.points[i];
    // A point equal to the one just before it would hide under the same square, so it gets another
    // shape. Equal points further apart are not told from others.
    const bool is_repeated = i > 0 && glyph.points[i - 1].x == point.x && glyph.points[i - 1].y == point.y;
    mark(point.x, point.y, 4, is_repeated ? MANWIN::MARK::DIAMOND : MANWIN::MARK::SQUARE);
  }
  const u32 numbers = glyph.mark_bytes / sizeof(u32);
  // The first two numbers of each group are x and y. A stride below 2 holds no pair, and 0 would
  // never end the loop. With 40 bytes and a stride of 4 there are ten numbers, and the pairs start
  // at 0, 4 and 8.
  for (u32 i = 0; glyph.marks && glyph.mark_stride >= 2 && i + 1 < numbers; i += glyph.mark_stride)
    mark(glyph.marks[i], glyph.marks[i + 1], 17, MANWIN::MARK::TILTED_CROSS);
  window.update();
}

// The value is the first of the developer's module values; its top bit adds a list of the text
// colours at the end.
void write_numbers(MODULE_WINDOWS& windows, const VOQ_GLYPH& glyph, u16 value) {
  constexpr u16 WITH_COLOURS = 0x8000;
  constexpr int COLOURS = 20;
  MANWIN& text = *windows.numbers;
  text.clear();
  text.text_font(FIXED_PITCH);
  text.textf("%d%%\t%d\tly=%d\tabl=%d\n\n", glyph.percent, glyph.count, glyph.line_height, glyph.window);
  // Empty candidates are left out here, unlike in write_letters, because no columns have to match.
  for (const VOQ_CANDIDATE& candidate : glyph.candidates)
    if (candidate.code)
      text.text(std::string(1, candidate.mark) + " " + name_of(FONT_CLASSES, candidate.font) + " \fC7{" +
                text_of(candidate) + "\f} " + std::to_string(candidate.score) + "\n");
  text.textf("\nara=%d mag=%d baz=%d\ncpi=%d koz=%d   reszdb=%#02x\nn=%d trace=%d aktmenet=%d/%d\n", glyph.area,
             glyph.letter_height, glyph.base, glyph.per_inch, glyph.gap, static_cast<unsigned>(glyph.parts), glyph.n,
             glyph.trace, glyph.pass, glyph.passes);
  text.textf("(eke1: %c/%c eke2: %c/%c", glyph.first_dot[0], glyph.first_dot[1], glyph.second_dot[0],
             glyph.second_dot[1]);
  text.textf(" tal:  %c/%c dup: %2d/%d)\n", glyph.found[0], glyph.found[1], glyph.duplicates[0], glyph.duplicates[1]);
  text.textf("%s %s %s\n", first_state(glyph.states[0]), name_of(SECOND_STATES, glyph.states[1]),
             name_of(THIRD_STATES, glyph.states[2]));
  // Each line is written in the colour that it names, with the same marks that colour the letters
  // above.
  if (value & WITH_COLOURS)
    for (int colour = 1; colour <= COLOURS; ++colour) text.textf("\fC%d{colour %d\f}\n", colour, colour);
  text.update();
}

// Three rows: what each component may be read as.
void write_letters(MODULE_WINDOWS& windows, const VOQ_GLYPH& glyph) {
  constexpr std::size_t MOST = 400;
  MANWIN& text = *windows.letters;
  text.clear();
  text.text_font(FIXED_PITCH);
  const std::vector<const VOQ_COMPONENT*> components = components_from(glyph, glyph.first_component, MOST);
  // Rows are the outer loop because text is written line by line: the first row holds each
  // component's first candidate, the next its second.
  for (std::size_t row = 0; row < std::size(VOQ_COMPONENT().candidates); ++row) {
    for (const VOQ_COMPONENT* component : components) {
      const VOQ_CANDIDATE& candidate = component->candidates[row];
      // The space is written in each row, not just the first, or the letters after a word break
      // would no longer stand above each other.
      if (component->flags & VOQ_COMPONENT::WORD_BREAK) text.text(" ");
      // Colours run from 3 to 7 by font: font 7 gives 3 + 2 = 5, the same as font 2.
      text.text("\fC" + std::to_string(3 + candidate.font % 5) + "{" + text_of(candidate) + "\f}");
    }
    text.text("\n");
  }
  text.update();
}

// Captured patterns may be laid over it.
void show_to_patterns(MODULE_WINDOWS& windows, const VOQ_GLYPH& glyph) {
  // Starts from a fresh record, so nothing of the glyph before remains, such as its baseline.
  SHOWN_GLYPH& shown = pattern_desk().glyph.emplace();
  const PIXELS view(windows.bitmaps[0]);
  shown.bitmap = view;
  shown.first_row = glyph.first_row;
  shown.box = windows.box;
  // The pattern desk gets rows in the module's count, so the shift of in_bitmap is undone here.
  shown.box.shift(0, glyph.first_row);
  // Without a positive base the field keeps its initial value.
  if (glyph.base > 0) shown.baseline = glyph.base;
}

}  // namespace

// Installed as the glyph hook by show_page_install_hooks. The module's windows and the pattern
// browser take turns: a glyph closes the browser, while no glyph, or a developer who picks
// patterns, closes the windows and brings the browser up.
void draw_module_glyph(const VOQ_GLYPH* glyph) {
  // Asked before the display's own switch, so that training output does not depend on it; nothing
  // is drawn then.
  if (pattern_file_train.is_set()) {
    pattern_train_output(pattern_master(), pattern_file_train.value);
    return;
  }
  if (!zenk_show_page) return;
  MODULE_WINDOWS& windows = module_windows.get();
  const DISPLAY_CONTROLS& controls = page_display_state().link.controls;
  if (!glyph || controls.picks_patterns) {
    windows.close();
    if (!pattern_master().browser) pattern_windows_open(pattern_master(), BROWSER_WINDOW);
    return pattern_browser_refresh(pattern_master());
  }
  pattern_windows_close(pattern_master(), BROWSER_WINDOW);
  // A different size means that the module's record is laid out otherwise than this code reads it.
  // After an unusable glyph the windows keep showing the one before.
  const bool is_usable = glyph->size == VOQ_GLYPH::SIZE && glyph->bitmaps[0] && glyph->stride > 0 && glyph->height > 0;
  if (!is_usable || !MANWIN::are_wanted()) return;

  // A bitmap that the module leaves out is replaced by an empty one, which drops the last glyph's
  // copy. Each byte of the stride holds eight pixels, so 50 bytes make a width of 400.
  for (std::size_t i = 0; i < windows.bitmaps.size(); ++i) {
    CImage borrowed;
    if (glyph->bitmaps[i])
      borrowed.Attach(const_cast<u8*>(glyph->bitmaps[i]), glyph->stride * 8, glyph->height, glyph->stride, 1, 300, 300);
    windows.bitmaps[i] = borrowed;  // a copy: clicks come later
  }
  windows.box = in_bitmap(*glyph, glyph->left, glyph->top, glyph->right, glyph->bottom);
  // The frame also takes in the glyph's own component. The limit of 1 makes this run once, or not
  // at all when there is none.
  for (const VOQ_COMPONENT* component : components_from(*glyph, glyph->own_component, 1))
    windows.box |= in_bitmap(*glyph, component->left, component->top, component->right, component->bottom);

  // Later glyphs reuse the windows, so the strip keeps the size that the first glyph gave it.
  if (!windows.strip || !windows.letters || !windows.glyph || !windows.numbers) {
    const i32 width = clamp_i16(glyph->stride * 8 * static_cast<i32>(SCALE));
    windows.strip = MANWIN::create_window("VOQ", {0, 0, width, glyph->height * static_cast<i32>(SCALE)});
    windows.letters = MANWIN::create_text_window("betutomb");
    windows.glyph = MANWIN::create_window("VOQCh", {0, 0, 400, 300});
    windows.numbers = MANWIN::create_text_window("reszered");
    // If one cannot be made the others go as well, since the drawing below uses all four unasked.
    if (!windows.strip || !windows.letters || !windows.glyph || !windows.numbers) return windows.close();
    windows.strip->set_handler(MW_EVENT::CLICK, change_bitmap);
  }
  // Bitmaps and box must be set by now, as the drawing reads them from the state.
  draw_strip(windows);
  draw_glyph(windows, *glyph);
  write_numbers(windows, *glyph, controls.module_values[0]);
  write_letters(windows, *glyph);
  show_to_patterns(windows, *glyph);
}

void close_module_windows() { module_windows.get().close(); }

// The masks are always handed over, and the third is also the result. Values are written only for
// a count of 1 to 3; otherwise the caller's array stays as it was.
u32 module_controls(u16* values, i32 count, u32& a, u32& b, u32& c) {
  const DISPLAY_CONTROLS& controls = page_display_state().link.controls;
  if (count >= 1 && count <= 3) std::copy_n(controls.module_values.begin(), count, values);
  a = controls.module_masks[0], b = controls.module_masks[1];
  return c = controls.module_masks[2];
}

}  // namespace zenk
