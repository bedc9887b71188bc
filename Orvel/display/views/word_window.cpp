/*
 * Draws words into the picture pane of the debug window, writes their readings into its text pane,
 * and answers clicks on the picture. One process-wide record holds the last word shown, its
 * region, the report callbacks and the base line of the bars. Drawing and clicking both compute
 * the bars from that record through the same walk, so a click finds the bar that was drawn. The
 * record points at words and regions it does not own, so it has to be dropped by a reset or a
 * let-go before they change or die.
 */
#include "Orvel/display/views/word_window.h"

#include <algorithm>
#include <bit>
#include <string>

#include "Core/debug/debug_windows.h"
#include "Core/debug/outline_views.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Orvel/display/views/word_summary.h"
#include "host/base/strings.h"
#include "host/image/debug_window.h"
#include "thresholds/recognition_thresholds.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

// BAR is less than ROW, which leaves two pixels between bars stacked over one place.
constexpr i32 ROW = 10, BAR = 8;  // distance and height of the bars, in pixels of the page

// A null word means that nothing has been shown since the last reset; show() then takes a new top
// and area. With further words top stays and area grows, so that they share one picture.
struct SHOWN_WORDS {
  WORD_ALT* word = nullptr;  // the one shown last; clicks are about it
  POLY_REGN* region = nullptr;
  WORD_REPORTS reports;
  I2BOX area;
  i32 top = 0;  // of the first letter since the last reset: the bars of all words stand above it
};
ProcessObject<SHOWN_WORDS> shown;

// A place of the word: the clump with the letters that start there.
struct PLACE {
  CLUMP* clump;
  i32 number;
};
// Runs from the first word's first clump up to, but not including, the last word's end clump, or
// to the end of the region's list. The caller makes sure that first_word is set. Numbers count
// from 0 and steer both the stagger of the bars and the colours of the ink.
std::vector<PLACE> places_of(const WORD_ALT& word, const POLY_REGN& region) {
  std::vector<PLACE> places;
  for (CLUMP* clump = word.first_word->first_clump; clump && clump != word.last_word->end_clump;
       clump = region.clumps.get_next(clump))
    places.push_back({clump, static_cast<i32>(places.size())});
  return places;
}

// Rows count from 1 and go upwards. The remainder of 3 shifts neighbouring places by up to two
// pixels so that their bars can be told apart. With top 100, place 4 in row 2 starts at 100 - 1 -
// 20 = 79 and ends at 87.
I2BOX bar_of(const PLACE& place, i32 row, i32 top) {
  const i32 y = top - place.number % 3 - ROW * row;
  return {place.clump->box.x0, clamp_i16(y), place.clump->box.x1, clamp_i16(y + BAR)};
}

// Calls use(letter, bar) for every reading of every place.
template <class F>
void for_bars(const WORD_ALT& word, const POLY_REGN& region, i32 top, F&& use) {
  for (const PLACE& place : places_of(word, region)) {
    i32 row = 0;
    // The row is raised before use, so the first letter's bar lies clear above top and not on the
    // ink.
    for (LETTER_REC* letter : place.clump->letters) use(*letter, bar_of(place, ++row, top));
  }
}

// That of the source that the developer asks for, else the first one. Null for a reject.
const CHOICE* shown_choice(const LETTER_REC& letter) {
  // A bit mask of which the lowest set bit counts: 8 selects source 3. Zero asks for no special
  // source.
  const i32 wanted = word_debug_classifier;
  for (const CHOICE* choice : letter.candidates) {
    if (wanted && choice->source != std::countr_zero(static_cast<u32>(wanted))) continue;
    // The first candidate that fits decides. If it is a reject, no later one is tried.
    return choice_code(*choice, 0) == CODE_REJECT ? nullptr : choice;
  }
  return nullptr;
}

// Four cases: a matched letter is 8 if the best reading uses it and 7 if not; an unmatched one is
// 3 or hollow. Without a best reading, no letter counts as used.
i32 brush_of(const LETTER_REC& letter, const WORD_CHOICE* best) {
  const bool is_read =
      best && std::ranges::any_of(best->entries, [&](const WORD_ENTRY& entry) { return entry.letter == &letter; });
  if (letter_test_flags(letter, LETTER_REC::MATCHED)) return is_read ? 8 : 7;
  return is_read ? 3 : MANWIN::HOLLOW;
}

void draw_places(MANWIN& picture, const WORD_ALT& word, const POLY_REGN& region, i32 top) {
  for (const PLACE& place : places_of(word, region)) display_outlines(*place.clump, picture, 4 + place.number % 5);
  const WORD_CHOICE* best = word.readings.front();
  for_bars(word, region, top, [&](const LETTER_REC& letter, const I2BOX& bar) {
    picture.pen_color(1);
    picture.brush_color(brush_of(letter, best));
    picture.rectangle(bar);
    picture.brush_color(MANWIN::HOLLOW);
    picture.text_size(4);
    picture.move(bar.x1, bar.y1);
    picture.textf("%d", letter.chopper_index);
    picture.text_size(2);
    picture.move(bar.x0, bar.y1);
    picture.textf("%d", letter.seg_pass);
    if (const CHOICE* choice = shown_choice(letter)) {
      picture.text_size(BAR);
      picture.move(static_cast<f32>(bar.x0 + bar.x1) / 2, bar.y1);
      picture.text(utf8(choice_code_label(*choice)));
    }
    // The bar is only as wide as the clump where the letter starts. The line to the upper right
    // corner of the letter's own box shows how far it really reaches.
    picture.move(bar.x1, bar.y1);
    picture.draw(letter.box.x1, letter.box.y0);
  });
}

void report_letter(MANWIN& text, LETTER_REC& letter, const WORD_ALT& word, const POLY_REGN& region,
                   CANDIDATE_REPORT report) {
  const I2BOX& box = letter.box;
  text.textf("(%d,%d)->(%d,%d): ", box.x0, box.y0, box.x1, box.y1);
  text.text(letter_print_candidates(letter));
  if (!report) return;
  // Only the chosen candidate and the first one are reported in detail, and just once if they are
  // the same.
  for (const CHOICE* choice : letter.candidates)
    if (choice == letter.chosen || choice == letter.candidates.front()) {
      text.text(choice_text(*choice));
      report(text, *choice, letter, &word, region);
    }
}

void write_readings(MANWIN& text, const WORD_ALT& word, const POLY_REGN& region, CANDIDATE_REPORT report) {
  for (const WORD_CHOICE* reading : word.readings) {
    text.text(word_choice_print(*reading));
    // Without this switch each reading is a single print, with no detail of its entries.
    if (!word_debug_letters) continue;
    for (const WORD_ENTRY& entry : reading->entries) {
      if (!entry.letter || !entry.choice) continue;
      const I2BOX& box = entry.letter->box;
      text.textf("(%d,%d)->(%d,%d):", box.x0, box.y0, box.x1, box.y1);
      text.text(choice_text(*entry.choice));
      if (report) report(text, *entry.choice, *entry.letter, &word, region);
    }
  }
}

void word_debug_on_click(const MW_EVENT& event) {
  const SHOWN_WORDS& words = shown.get();
  MANWIN* text = debug_window_text(word_window);
  if (!words.word || !text) return;
  const I2COORD at{clamp_i16(static_cast<i32>(event.x0)), clamp_i16(static_cast<i32>(event.y0))};
  for_bars(*words.word, *words.region, words.top, [&](LETTER_REC& letter, const I2BOX& bar) {
    // A click may fall on no bar, and then the text pane only updates.
    if (!bar.contains(at)) return;
    text->text("\n");
    // The callback comes before the report, so the report tells the letter's state after it. It
    // runs in the middle of the walk over the letters, and both the letter and the shown record
    // are read again afterwards, so it must leave them in place.
    if (word_debug_choose && words.reports.clicked) words.reports.clicked(letter, *words.region);
    report_letter(*text, letter, *words.word, *words.region, words.reports.candidate);
  });
  text->update();
}

void show(WORD_ALT& word, POLY_REGN& region, const WORD_REPORTS& reports) {
  MANWIN *picture = debug_window_graphics(word_window), *text = debug_window_text(word_window);
  if (!picture || !text || !word.first_word || !word.first_word->first_clump) return;
  SHOWN_WORDS& words = shown.get();
  // Must stand before the new word is stored, as the old null pointer is the sign of a fresh
  // picture.
  if (!words.word) words.top = word.first_word->first_clump->box.y0, words.area = word.box;
  words.word = &word, words.region = &region, words.reports = reports;

  if (word_debug_letters) text->text(word_summary(word) + WORD_LEGEND);
  picture->text_color(6);
  draw_places(*picture, word, region, words.top);
  write_readings(*text, word, region, reports.candidate);
  // Without a developer who clicks, the focus alone can say which letter he means.
  for (const PLACE& place : places_of(word, region))
    for (LETTER_REC* letter : place.clump->letters)
      if (word_debug_letters && is_in_debug_focus(letter->box))
        report_letter(*text, *letter, word, region, reports.candidate);

  // The highest stack of bars decides how much room is needed above the word. With three rows and
  // top 100 the area starts at 60 or higher, while the uppermost bar starts at 68 or lower.
  i32 rows = 0;
  for (const PLACE& place : places_of(word, region))
    rows = std::max(rows, static_cast<i32>(place.clump->letters.size()));
  words.area |= I2BOX(clamp_i16(word.box.x0 - 1), clamp_i16(std::min<i32>(word.box.y0, words.top) - ROW * rows - ROW),
                      clamp_i16(word.box.x1 + 1), clamp_i16(word.box.y1 + 1));
  picture->zoom_rectangle(words.area);
  picture->update();
  text->update();
  picture->set_handler(MW_EVENT::CLICK, word_debug_on_click);
}

}  // namespace

// The focus is set to the box at once and stays there even when the result is false. Only if no
// clump of space kind 0 lies wholly inside does the first word that contains the box replace it.
bool word_debug_focus(const I2BOX& box, std::span<POLY_REGN* const> regions) {
  I2BOX& focus = engine_state().debug_focus_box;
  focus = box;
  for (const POLY_REGN* region : regions) {
    if (!region->box.overlaps(box)) continue;
    for (const CLUMP* clump : region->clumps)
      if (clump_space_kind(*clump) == 0 && box.contains(clump->box)) return true;
  }
  for (const POLY_REGN* region : regions)
    for (const WORD_REC* word : region->words)
      if (word->first_clump && word->box.contains(box)) {
        focus = word->box;
        return true;
      }
  return false;
}

void word_debug_reset() {
  debug_window_clear(word_window);
  word_debug_let_go();
}

// Ends the clicks first and then forgets the pointers. The panes are not cleared, and the next
// word shown starts with a new top and area.
void word_debug_let_go() {
  if (MANWIN* picture = debug_window_graphics(word_window)) picture->set_handler(MW_EVENT::NONE, nullptr);
  shown.get() = {};
}

// Resets once before the loop, so all words found here gather in one picture; clicks concern the
// last of them.
void word_debug_show_lines(std::span<POLY_REGN* const> regions, const WORD_REPORTS& reports) {
  if (!debug_window_active(word_window)) return;
  word_debug_reset();
  const I2BOX focus = engine_state().debug_focus_box;
  // Multiplied in 64 bits, because two sides of 16-bit boxes can exceed a 32-bit product.
  const auto area = [](const I2BOX& box) { return i64{box.width()} * box.height(); };
  for (POLY_REGN* region : regions) {
    if (!region->box.overlaps(focus)) continue;
    for (WORD_REC* word : region->words) {
      if (word->alternatives.empty() || !debug_window_active(word_window, &word->box)) continue;
      // Sizes are compared, not positions. With a focus of 10000 pixels and alternatives of 4000,
      // 9000 and 12000, the one of 9000 is shown. If all are larger, the word is left out.
      WORD_ALT* largest = nullptr;
      for (WORD_ALT* alternative : word->alternatives)
        if (area(alternative->box) <= area(focus) && (!largest || area(alternative->box) > area(largest->box)))
          largest = alternative;
      if (largest) show(*largest, *region, reports);
    }
  }
}

void word_debug_show(WORD_ALT& word, POLY_REGN& region, const WORD_REPORTS& reports) {
  if (!debug_window_active(word_window, &word.box)) return;
  // Renumbers the letters of every word that the alternative spans, up to but without next_word,
  // before they are drawn with their numbers.
  for (WORD_REC* one = word.first_word; one && one != word.next_word; one = region.words.get_next(one))
    word_reindex_letters(*one, region.words, region.clumps);
  word_debug_reset();
  show(word, region, reports);
}

void word_debug_print(std::u16string_view text) {
  if (MANWIN* pane = debug_window_text(word_window)) pane->text(utf8(std::u16string(text)));
}

}  // namespace zenk
