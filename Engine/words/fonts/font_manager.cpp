/*
 * Gives each measurable word of a page a font index, in stages that share the list of fonts, the
 * grid of stroke widths and the words' `word_value`. Words are first sorted in reading order into
 * provisional fonts; these are merged, voted bold or light, renumbered and moved into the page's
 * table. Only then are odd and fontless words settled, and the final indexes passed to
 * alternatives, slash and one, widths and gaps. Separate entry points later use that table to set
 * the lines of clumps, and to find each region's commonest font.
 */
#include "Engine/words/fonts/font_manager.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/one_stroke_letters.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/fonts/font_dump.h"
#include "Engine/words/fonts/font_merging.h"
#include "Engine/words/fonts/font_samples.h"
#include "Engine/words/fonts/font_scores.h"
#include "Engine/words/fonts/gap_statistics.h"
#include "Engine/words/fonts/odd_words.h"
#include "Engine/words/fonts/stroke_grid.h"
#include "Engine/words/fonts/student_tests.h"
#include "Engine/words/fonts/word_heights.h"
#include "host/base/settings.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

// `take` and `find_font` read the first clump without a test, so words without one must be kept
// out here.
bool can_be_measured(const WORD_REC& word) { return word.first_clump && word.alternatives.front(); }

// Gives the words before one another index.
void fontmgr_relabel_words(REGIONS regions, const WORD_REC& end, i32 old_index, i32 new_index) {
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words) {
      if (word == &end) return;
      if (word->word_value == old_index) word->word_value = new_index;
    }
}

// --- The first sorting: each word stays with the font of the word before it, or looks for a better one ---

class FIRST_FONTS {
 public:
  FIRST_FONTS(REGIONS regions, const LangPack& pack, STROKE_GRID& grid, FONT_LIST& fonts)
      : regions_(regions), pack_(pack), grid_(grid), fonts_(fonts) {}

  void run() {
    for_words([&](WORD_REC& word, POLY_REGN& region) { assign(word, region); });
    if (!fonts_.empty()) return;
    // Nothing but marks: they are one font.
    add_font();
    // This second walk sets every index back to 0 and skips the tests of `assign`, so all
    // measurable words land in the one font.
    for_words([&](WORD_REC& word, POLY_REGN& region) {
      FONT_WORD measured(word, pack_, region);
      fontmgr_word_heights(measured);
      take(measured);
    });
  }

 private:
  template <class F>
  void for_words(F visit) const {
    for (POLY_REGN* region : regions_)
      for (WORD_REC* word : region->words) {
        if (engine_state().cancelled()) return;
        // 0 stands for no font. It is set before the test, so words that can't be measured or are
        // skipped later keep no index from an earlier run.
        word->word_value = 0;
        if (can_be_measured(*word)) visit(*word, *region);
      }
  }

  void assign(WORD_REC& a_word, POLY_REGN& region) {
    FONT_WORD word(a_word, pack_, region);
    if (fontmgr_word_skipped(word)) return;
    fontmgr_word_heights(word);
    if (word.shows_no_height()) return;
    // The scores below read the drift, so it is taken from the grid before the word itself has
    // been added there.
    word.drift = first_cell(word).mean;
    bool is_new = false;
    if (!current_ || leaves(word)) {
      // This may delete the font that `current_` points to, so `current_` must be set anew right
      // after it, before any other use.
      if (current_) merge_newest(a_word);
      current_ = find_font(word);
      is_new = !current_;
      if (is_new) add_font();
    }
    // A new font has nothing to snap to: it takes the word's heights as they were measured.
    if (!is_new) fontmgr_snap_word_heights(*current_, word.heights);
    take(word);
  }

  bool leaves(FONT_WORD& word) const {
    constexpr i32 MISFIT = 2;
    if (fontmgr_italic_conflict(word, *current_) || fontmgr_mark_conflict(word, *current_) ||
        fontmgr_word_misfits_font(word, *current_))
      return true;
    // Higher scores are worse. A score of 2 leaves at once; a score of 1 leaves if the next word
    // scores 1 or more; a negative score stays, whatever the next word shows.
    const i32 score = fontmgr_word_font_score(word, *current_);
    // A small misfit counts when the next word bears it out.
    return score >= MISFIT || (score >= 0 && score + next_score(word) >= MISFIT);
  }
  // Without a measurable next word in the region the answer is 0, which leaves the decision to the
  // word itself. The next word borrows this word's drift, as its own has not been looked up.
  i32 next_score(const FONT_WORD& word) const {
    WORD_REC* next = word.region.words.get_next(&word.word);
    if (!next || !can_be_measured(*next)) return 0;
    FONT_WORD after(*next, pack_, word.region);
    after.drift = word.drift;
    return fontmgr_word_font_score(after, *current_);
  }

  // A font that only the last words have made may be one of the earlier ones after all.
  void merge_newest(const WORD_REC& word) {
    // Only the last font of the list can be taken away without upsetting the others, as an index
    // is the place in the list plus one.
    if (fonts_.size() < 2 || current_ != fonts_.back().get()) return;
    if (!fontmgr_merge_font(fonts_.size() - 1, MERGE_PASS::FIRST, pack_, fonts_)) return;
    // The words must be relabelled before the font is dropped, because its representative is
    // reached through it.
    fontmgr_relabel_words(regions_, word, current_->font_index, fontstat_root(*current_).font_index);
    fonts_.pop_back();
  }

  FONTSTAT* find_font(FONT_WORD& word) const {
    if (FONTSTAT* font = fontmgr_best_font_in_list(word, fonts_)) return font;
    // Letters of the wrong case hide which font it is.
    const CLUMP& first = *word.word.first_clump;
    const TEXT_HEIGHTS& heights = word.heights;
    // Gives up when the first clump's cap height is within half the distance from x-height to
    // size. With size 30 and x-height 20, a cap height of 34 ends the search (8 <= 10), while 36
    // goes on to the repair (12 > 10).
    if (2 * std::abs(first.baseline - first.cap_line - heights.size) <= heights.size - heights.x) return nullptr;
    fontmgr_case_repair(word, first.baseline, heights);
    return fontmgr_best_font_in_list(word, fonts_);
  }

  void add_font() {
    // Indexes start at 1, which leaves 0 for words without a font. The list holds pointers, so
    // `current_` stays valid when it grows.
    fonts_.push_back(std::make_unique<FONTSTAT>(static_cast<i32>(fonts_.size()) + 1, classind_count(pack_.classes)));
    current_ = fonts_.back().get();
  }

  STROKE_CELL& first_cell(const FONT_WORD& word) const {
    return fontmgr_grid_lookup(grid_, word.alternative.box.x0, word.alternative.box.y0);
  }
  void take(FONT_WORD& word) {
    STROKE_CELL& first = first_cell(word);
    fontmgr_case_repair(word, word.word.first_clump->baseline, word.heights);
    fontmgr_grid_update(word, *current_, first);
    // Read again, as the word has just gone into this cell; the font's samples are taken with the
    // newer drift.
    word.drift = first.mean;
    fontstat_add_word(*current_, word, word.heights);
    word.word.word_value = current_->font_index;
    STROKE_CELL& last = fontmgr_grid_lookup(grid_, word.alternative.box.x1, word.alternative.box.y1);
    // A long word also counts in the cell where it ends. The comparison keeps a word that lies
    // within one cell from counting twice.
    if (&last != &first) fontmgr_grid_update(word, *current_, last);
  }

  REGIONS regions_;
  const LangPack& pack_;
  STROKE_GRID& grid_;
  FONT_LIST& fonts_;
  FONTSTAT* current_ = nullptr;
};

// Heights are reconciled only once all words are in, even when the sorting was cancelled halfway.
void fontmgr_initial_fonts(REGIONS regions, const LangPack& pack, STROKE_GRID& grid, FONT_LIST& fonts) {
  FIRST_FONTS(regions, pack, grid, fonts).run();
  for (const std::unique_ptr<FONTSTAT>& font : fonts) fontstat_reconcile_heights(*font);
}

// --- What fonts tell about their letters ---

// Lets each letter settle slash against one by how its font leans.
void fontmgr_letters_slash_or_one(REGIONS regions, const FONTSTAT_TABLE& table) {
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words) {
      const FONTSTAT* font = fontstat_get(table, word->word_value);
      if (!font) continue;
      const FONT_LEAN lean{font->italic_vote, font->italic_slant.mean};
      for (const WORD_LETTER& one : word_letters(*word, *region))
        letter_slash_or_one(lean, *one.clump, *one.letter, one.letter->candidates);
    }
}

void fontmgr_collect_widths(REGIONS regions, const LangPack& pack, FONTSTAT_TABLE& table) {
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words)
      if (FONTSTAT* font = fontstat_get(table, word->word_value)) fontstat_add_widths(*font, *word, pack, *region);
  // Needs the widths of all the page's words, so it comes after the loop.
  fontstat_table_class_widths(table);
}

// Alternatives of single words take their word's font.
void pass_fonts_on(REGIONS regions) {
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words)
      for (WORD_ALT* alternative : word->alternatives) alternative->font_index = word->word_value;
}

// --- Levels from fonts ---

// Statistics for a test: expected values count as measured ones.
FONT_MEASURE fontstat_height_slot(const FONTSTAT& font, int slot) {
  FONT_MEASURE measure = font.heights[slot];
  measure.count = std::abs(measure.count);
  return measure;
}
FONT_MEASURE fontstat_x_height(const FONTSTAT& font) {
  FONT_MEASURE measure = font.x_height;
  measure.count = std::abs(measure.count);
  return measure;
}

// The heights of a font's letters. Digits, capitals and ascenders of one font may differ in height: a letter that is as
// tall as one of these groups, and no small one, has its own cap line.
class FONT_LEVELS {
 public:
  explicit FONT_LEVELS(const FONTSTAT& font)
      : x_(fontstat_x_height(font)),
        size_(font.heights[FONTSTAT::SIZE].mean),
        descender_(font.heights[FONTSTAT::DESCENDER].mean) {
    // Keeps just the groups that the test tells apart from the x-height; a group no taller than
    // small letters could not mark a tall one.
    for (int slot = FONTSTAT::DIGIT_HEIGHT; slot <= FONTSTAT::TALL_HEIGHT; ++slot)
      if (const FONT_MEASURE group = fontstat_height_slot(font, slot); fontmgr_t_test_value(group, x_.mean, 0.5f) < 0)
        tall_groups_.push_back(group);
  }
  bool are_known() const { return size_ > 0; }

  // Whether the clump's levels change.
  bool set(CLUMP& clump, f64 base, u16 code) const {
    const auto rounded = [](f64 y) { return static_cast<i32>(y + 0.5); };
    const f32 height = static_cast<f32>(rounded(base) - clump.box.y0);
    // A "t" keeps the font's cap line, however tall it stands.
    const bool has_own = code != 't' && fontmgr_t_test_value(x_, height, 0.5f) == -2 &&
                         std::ranges::any_of(tall_groups_, [height](const FONT_MEASURE& group) {
                           return fontmgr_t_test_value(group, height, 0.5f) >= 1;
                         });
    return clump_set_ranges(clump, rounded(base), rounded(base - x_.mean),
                            has_own ? i32{clump.box.y0} : rounded(base - size_), rounded(base + descender_));
  }

 private:
  FONT_MEASURE x_;
  f64 size_, descender_;
  std::vector<FONT_MEASURE> tall_groups_;
};

// The lines that a clump's letter was read with.
struct LINES_BEFORE {
  i32 baseline, x_line, cap_line, descender_line;

  explicit LINES_BEFORE(const CLUMP& clump)
      : baseline(clump.baseline),
        x_line(clump.x_line),
        cap_line(clump.cap_line),
        descender_line(clump.descender_line) {}

  // Whether a letter would be read the same between its new lines. The descender line matters least: it only tells
  // which line a letter's lower end is nearest to.
  bool are_near(const CLUMP& clump) const {
    constexpr i32 NEAR = 8, NEAR_DESCENDER = 2;  // parts of the x-height
    const i32 x_height = clump.baseline - clump.x_line;
    const auto is_near = [&](i32 before, i32 now) { return NEAR * std::abs(now - before) < x_height; };
    return is_near(baseline, clump.baseline) && is_near(x_line, clump.x_line) && is_near(cap_line, clump.cap_line) &&
           NEAR_DESCENDER * std::abs(clump.descender_line - descender_line) <= x_height;
  }
};

// Clears the two choices along with the list, so that neither outlasts the candidates, and the
// flag, so that the letter counts as unread.
void drop_candidates(LETTER_REC& letter) {
  letter.chosen = letter.second_choice = nullptr;
  letter.candidates.delete_all();
  letter_set_flags(letter, LETTER_REC::CLASSIFIED, false);
}

}  // namespace

void fontmgr_run(REGIONS regions, const LangPack& pack) {
  FONTSTAT_TABLE& table = page_fonts();
  fontstat_table_clear(table);
  STROKE_GRID grid = fontmgr_grid_build(regions);
  FONT_LIST fonts;
  fontmgr_initial_fonts(regions, pack, grid, fonts);
  // The table was cleared above, so a cancelled run leaves the page without fonts rather than with
  // old ones.
  if (engine_state().cancelled()) return;
  DUMP_FILE dump = open_font_dump();
  const auto show = [&](const char* heading) {
    fontmgr_dump_font_list(dump.get(), heading, fonts);
    fontmgr_dump_fonts(dump.get(), regions, fonts);
  };
  show("initial fonts:\n");
  show_page(3, "Initial fonts", "Initial merge", STAGE_KIND::SAME);

  // Votes are cast before merging, which adds votes of its own where two fonts differ in weight;
  // `fontmgr_unify_boldness` then settles the sums.
  for (const std::unique_ptr<FONTSTAT>& font : fonts) fontstat_boldness_vote(*font);
  fontmgr_merge_pass(MERGE_PASS::FIRST, pack, fonts);
  show("merge initial fonts 1:\n");
  fontmgr_merge_pass(MERGE_PASS::SECOND, pack, fonts);
  show("merge initial fonts 2:\n");
  show_page(3, "Merge2", "Unify", STAGE_KIND::SAME);
  fontmgr_unify_boldness(fonts);
  show("unify boldness:\n");
  constexpr i32 BOOK = 1;
  // Has to stand before the remap: it still looks up representatives and matches words by their
  // old indexes.
  if (sts_ProcessingMode == BOOK) {
    fonts4books(fonts, regions);
    show("after fonts4books:\n");
  }
  fontmgr_remap_fonts(regions, fonts);
  // The list is moved from here, so `show` must not be called any more; the last dump reads the
  // table's fonts.
  fontstat_table_take(table, std::move(fonts), pack.classes);
  show_page(3, "Remap fonts", "Odd Words", STAGE_KIND::SAME);

  // From here on words change fonts within the table, whose indexes the remap has made final.
  fontmgr_odd_words(regions, pack, grid, table);
  show_page(3, "Initial fonts", "After Odd Words", STAGE_KIND::SAME);
  fontmgr_fill_fontless_words(regions, pack, grid, table);
  pass_fonts_on(regions);
  fontmgr_letters_slash_or_one(regions, table);
  fontmgr_collect_widths(regions, pack, table);
  // Comes last of the measurements, after every word has its final font.
  if (font_gap_level) fontmgr_gap_statistics(regions, pack, table);
  fontmgr_dump_fonts(dump.get(), regions, table.fonts);
  close_font_dump(std::move(dump));
}

void fontmgr_set_ranges_from_fonts(REGIONS regions) {
  const FONTSTAT_TABLE& table = page_fonts();
  i32 font_index = 0;
  std::optional<FONT_LEVELS> levels;
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words) {
      const FONTSTAT* font = fontstat_get(table, word->word_value);
      if (!font || !word->line) continue;
      // Neighbouring words often share a font, so its levels are built again only when the index
      // changes. As 0 belongs to no font, the first word that has one always fills `levels` before
      // it is read.
      if (word->word_value != font_index) levels.emplace(*font);
      font_index = word->word_value;
      if (!levels->are_known()) continue;
      for (CLUMP* clump = word->first_clump; clump && clump != word->end_clump;
           clump = region->clumps.get_next(clump)) {
        // Spaces and clumps marked as standing lower or higher keep their lines: those of the font
        // would not fit them.
        if (clump_space_kind(*clump) || clump_test_flags(*clump, CLUMP::STOOD_LOWER | CLUMP::STOOD_HIGHER)) continue;
        LETTER_REC* letter = clump->letters.front();
        const CHOICE* top = letter ? letter_top_choice(*letter) : nullptr;
        // The line may be curved, so each clump gets the baseline at its own left edge.
        const f64 base = base_curve_y_at(word->line->base_curve, clump->box.x0);
        // Must be copied before `set` overwrites the clump's lines.
        const LINES_BEFORE before(*clump);
        const bool changed = levels->set(*clump, base, top ? choice_code(*top, 0) : u16{0});
        // The new lines stay in any case; a forced letter just keeps its candidates.
        if (!changed || !letter || letter_test_flags(*letter, LETTER_REC::FORCED)) continue;
        // A small shift would not change the reading, so the candidates are spared a second
        // classification.
        if (!before.are_near(*clump)) drop_candidates(*letter);
      }
    }
}

void regions_dominant_font(REGIONS regions) {
  for (POLY_REGN* region : regions) {
    HISTOGRAM fonts;
    // Includes 0, so chosen words without a font are counted, too, and can make 0 the dominant
    // font.
    fonts.set_min_max(0, page_fonts().count());
    for (const REGION_WORD& word : region->chosen_words)
      if (word.reading && word.alternative->first_word) fonts.add(word.alternative->first_word->word_value);
    region->dominant_font = fonts.total_count() > 0 ? fonts.mode() : 0;
  }
}

}  // namespace zenk
