#include "Engine/words/fonts/font_manager.h"

#include <algorithm>
#include <optional>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/one_stroke_letters.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/fonts/font_merging.h"
#include "Engine/words/fonts/font_scores.h"
#include "Engine/words/fonts/gap_statistics.h"
#include "Engine/words/fonts/odd_words.h"
#include "Engine/words/fonts/stroke_grid.h"
#include "Engine/words/fonts/word_marks.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

// --- The first sorting: each word stays with the font of the word before it, or looks for a better one ---

class FIRST_FONTS {
 public:
  FIRST_FONTS(REGIONS regions, const LangPack& pack, STROKE_GRID& grid, FONT_LIST& fonts)
      : regions_(regions), pack_(pack), grid_(grid), fonts_(fonts) {}

  void run() {
    for (POLY_REGN* region : regions_)
      for (WORD_REC* word : region->words) {
        if (engine_state().cancelled()) return;
        word->word_value = 0;
        if (word->alternatives.front() && word->first_clump) assign(*word, *region);
      }
    for (const std::unique_ptr<FONT_RECORD>& font : fonts_) fontstat_reconcile_heights(font->font);
  }

 private:
  void assign(WORD_REC& word, POLY_REGN& region) {
    WORD_HEIGHTS heights(word, pack_, region);
    if (heights.is_skipped()) return;
    MEASURED_WORD measured = heights.measure();
    if (measured.heights.no_x && measured.heights.no_size) return;
    const WORD_ALT& alternative = *word.alternatives.front();
    STROKE_GRID::CELL& first_cell = grid_.lookup(word.box.x0, word.box.y0);
    const WORD_IN_PRINT print{.word = word,
                              .alternative = alternative,
                              .heights = heights,
                              .measured = measured,
                              .drift = first_cell.mean,
                              .pack = pack_,
                              .region = region,
                              .italic = word_italic_vote(alternative, region),
                              .is_letter_like = clump_test_flags(*word.first_clump, CLUMP::LETTER_LIKE)};
    if (!current_ || leaves(print)) {
      if (current_) merge_newest(word);
      current_ = fontmgr_best_font_in_list(print, fonts_);
      if (!current_) {
        heights.repair_case(measured.heights);
        current_ = fontmgr_best_font_in_list(print, fonts_);
      }
      if (!current_) {
        fonts_.push_back(
            std::make_unique<FONT_RECORD>(static_cast<i32>(fonts_.size()) + 1, classind_count(pack_.classes)));
        current_ = fonts_.back().get();
      }
    }
    snap_heights(measured.heights);
    heights.repair_case(measured.heights);
    learn_drift(first_cell, print);
    fontstat_add_word(*current_, alternative, measured.heights, pack_, first_cell.mean, region);
    word.word_value = current_->index;
    if (STROKE_GRID::CELL& last_cell = grid_.lookup(word.box.x1, word.box.y1); &last_cell != &first_cell)
      learn_drift(last_cell, print);
  }

  bool leaves(const WORD_IN_PRINT& print) const {
    constexpr i32 MISFIT = 2;
    const FONTSTAT& font = current_->font;
    if (fontmgr_italic_conflict(print, font) || fontmgr_mark_conflict(print, font) ||
        fontmgr_word_misfits_font(print.heights, print.measured, font))
      return true;
    const i32 score = fontmgr_word_font_score(print, *current_);
    // A small misfit counts when the next word bears it out.
    return score >= MISFIT || (score >= 0 && score + next_score(print) >= MISFIT);
  }
  i32 next_score(const WORD_IN_PRINT& print) const {
    const WORD_REC* next = print.region.words.get_next(&print.word);
    if (!next || !next->first_clump || !next->alternatives.front()) return 0;
    WORD_HEIGHTS heights(*next, pack_, print.region);
    const MEASURED_WORD measured;
    const WORD_IN_PRINT after{.word = *next,
                              .alternative = *next->alternatives.front(),
                              .heights = heights,
                              .measured = measured,
                              .drift = print.drift,
                              .pack = pack_,
                              .region = print.region};
    return fontmgr_word_font_score(after, *current_);
  }

  // A font that only the last words have made may be one of the earlier ones after all.
  void merge_newest(const WORD_REC& word) {
    if (fonts_.size() < 2 || current_ != fonts_.back().get()) return;
    if (!fontmgr_merge_font(fonts_.size() - 1, false, pack_, fonts_)) return;
    const i32 old = current_->index, merged = fontstat_root(*current_).index;
    for (POLY_REGN* region : regions_)
      for (WORD_REC* earlier : region->words) {
        if (earlier == &word) {
          fonts_.pop_back();
          return;
        }
        if (earlier->word_value == old) earlier->word_value = merged;
      }
  }

  // Heights that differ clearly from the font's are the font's: its letters are of that size.
  void snap_heights(TEXT_HEIGHTS& own) const {
    const TEXT_HEIGHTS font = fontstat_rounded_heights(current_->font);
    if (current_->font.x_height.count == 0) return;
    const HEIGHT_TOLERANCE tolerance = height_tolerance(font, own);
    const bool x_differs = !font.no_x && !own.no_x && std::abs(font.x - own.x) > tolerance.x;
    const bool size_differs = !font.no_size && !own.no_size && std::abs(font.size - own.size) > tolerance.size;
    if (x_differs || size_differs) own = font;
  }

  void learn_drift(STROKE_GRID::CELL& cell, const WORD_IN_PRINT& print) const {
    WORD_IN_PRINT here = print;
    here.drift = cell.mean;
    const BOLDNESS_VOTES votes = fontmgr_class_boldness_votes(here, *current_);
    if (votes.agree > 0) STROKE_GRID::add(cell, votes.drift);
  }

  REGIONS regions_;
  const LangPack& pack_;
  STROKE_GRID& grid_;
  FONT_LIST& fonts_;
  FONT_RECORD* current_ = nullptr;
};

void merge_fonts(bool strict, const LangPack& pack, FONT_LIST& fonts) {
  for (std::size_t i = fonts.size(); i-- > 0;)
    if (fonts[i]->is_root()) fontmgr_merge_font(i, strict, pack, fonts);
  for (const std::unique_ptr<FONT_RECORD>& font : fonts) fontstat_boldness_default(*font);
}

// Drops merged fonts and numbers the others anew, from 1 on.
void remap_fonts(REGIONS regions, FONT_LIST& fonts) {
  std::vector<i32> places(fonts.size() + 1, 0);
  i32 next = 0;
  for (const std::unique_ptr<FONT_RECORD>& font : fonts) {
    FONT_RECORD& root = fontstat_root(*font);
    const std::size_t old = static_cast<std::size_t>(font->index);
    // The representative stands further ahead, and has its new number already.
    places[old] = &root == font.get() ? font->index = ++next : root.index;
  }
  std::erase_if(fonts, [](const std::unique_ptr<FONT_RECORD>& font) { return !font->is_root(); });
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words) word->word_value = places[word->word_value];
}

// Hands the fonts to the page. Alternatives of single words take their word's.
void publish(REGIONS regions, const FONT_LIST& fonts, const LangPack& pack) {
  FONTSTAT_TABLE& table = page_fonts();
  fontstat_table_clear(table);
  classind_reserve(table.classes, classind_count(pack.classes));
  for (i32 i = 0; i < classind_count(pack.classes); ++i) classind_set_at(table.classes, i, *pack.classes.entry(i));
  table.fonts.emplace_back();
  for (const std::unique_ptr<FONT_RECORD>& font : fonts) table.fonts.push_back(std::make_unique<FONTSTAT>(font->font));
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words)
      for (WORD_ALT* alternative : word->alternatives) alternative->font_index = word->word_value;
}

void settle_strokes(REGIONS regions) {
  const FONTSTAT_TABLE& table = page_fonts();
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words) {
      const FONTSTAT* font = fontstat_get(table, word->word_value);
      if (!font) continue;
      const FONT_LEAN lean{font->italic_vote, font->italic_slant.mean};
      for (const WORD_LETTER& one : word_letters(*word, *region))
        letter_slash_or_one(lean, *one.clump, *one.letter, one.letter->candidates);
    }
}

}  // namespace

void fontmgr_run(REGIONS regions, const LangPack& pack) {
  fontstat_table_clear(page_fonts());
  STROKE_GRID grid(regions);
  FONT_LIST fonts;
  FIRST_FONTS(regions, pack, grid, fonts).run();
  if (engine_state().cancelled()) return;
  show_page(3, "Initial fonts", "Initial merge", STAGE_KIND::SAME);
  for (const std::unique_ptr<FONT_RECORD>& font : fonts) fontstat_boldness_vote(*font);
  merge_fonts(false, pack, fonts);
  merge_fonts(true, pack, fonts);
  show_page(3, "Merge2", "Unify", STAGE_KIND::SAME);
  fontmgr_unify_boldness(fonts);
  remap_fonts(regions, fonts);
  show_page(3, "Remap fonts", "Odd Words", STAGE_KIND::SAME);
  fontmgr_odd_words(regions, pack, grid, fonts);
  fontmgr_fill_fontless_words(regions, pack, grid, fonts);
  publish(regions, fonts, pack);
  settle_strokes(regions);

  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words)
      if (word->word_value > 0)
        fontstat_add_widths(*fonts[static_cast<std::size_t>(word->word_value) - 1], *word, pack, *region);
  for (const std::unique_ptr<FONT_RECORD>& font : fonts) fontstat_class_widths(*font);
  fontmgr_gap_statistics(regions, pack, fonts);
  publish(regions, fonts, pack);
}

void fontmgr_set_ranges_from_fonts(REGIONS regions) {
  const FONTSTAT_TABLE& table = page_fonts();
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words) {
      const FONTSTAT* font = fontstat_get(table, word->word_value);
      if (!font || !word->line || !(font->heights[FONTSTAT::SIZE].mean > 0)) continue;
      const f64 x = font->x_height.mean, size = font->heights[FONTSTAT::SIZE].mean;
      const f64 descender = font->heights[FONTSTAT::DESCENDER].mean;
      for (CLUMP* clump = word->first_clump; clump && clump != word->end_clump;
           clump = region->clumps.get_next(clump)) {
        if (clump_space_kind(*clump) || clump_test_flags(*clump, CLUMP::STOOD_LOWER | CLUMP::STOOD_HIGHER)) continue;
        LETTER_REC* letter = clump->letters.front();
        const f64 base = base_curve_y_at(word->line->base_curve, clump->box.x0);
        const auto rounded = [](f64 y) { return static_cast<i32>(y + 0.5); };
        i32 cap = rounded(base - size);
        const CHOICE* top = letter ? letter_top_choice(*letter) : nullptr;
        const f32 height = static_cast<f32>(base - clump->box.y0);
        // Digits, capitals and ascenders of one font may differ in height. A letter that is as tall as one of these
        // groups, and no small one, has its own cap line.
        if ((!top || choice_code(*top, 0) != 't') && fontmgr_t_test_value(font->x_height, height, 0.5f) == -2)
          for (int slot = FONTSTAT::DIGIT_HEIGHT; slot <= FONTSTAT::TALL_HEIGHT; ++slot) {
            const FONT_MEASURE& group = font->heights[slot];
            const bool is_tall = fontmgr_t_test_value(group, font->x_height.mean, 0.5f) < 0;
            if (is_tall && fontmgr_t_test_value(group, height, 0.5f) == 2) {
              cap = clump->box.y0;
              break;
            }
          }
        const bool changed = clump_set_ranges(*clump, rounded(base), rounded(base - x), cap, rounded(base + descender));
        if (!changed || !letter || letter_test_flags(*letter, LETTER_REC::FORCED)) continue;
        letter->chosen = letter->second_choice = nullptr;
        letter->candidates.delete_all();
        letter_set_flags(*letter, LETTER_REC::CLASSIFIED, false);
      }
    }
}

void regions_dominant_font(REGIONS regions) {
  for (POLY_REGN* region : regions) {
    HISTOGRAM fonts;
    fonts.set_min_max(0, page_fonts().count());
    for (const REGION_WORD& word : region->chosen_words)
      if (word.reading && word.alternative->first_word) fonts.add(word.alternative->first_word->word_value);
    region->dominant_font = fonts.total_count() > 0 ? fonts.mode() : 0;
  }
}

}  // namespace zenk
