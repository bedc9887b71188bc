// From the text lines that blocking has made to words with classified letters: what happens to a page before its words
// are looked up.
#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Core/ocrclass/regions/line_alignment.h"
#include "Core/ocrclass/regions/tree_check.h"
#include "Engine/blocking/baselines/baseboxes.h"
#include "Engine/blocking/baselines/xheight_refine.h"
#include "Engine/blocking/noise/speck_removal.h"
#include "Engine/blocking/noise/underlined_letters.h"
#include "Engine/blocking/records/line_blocking.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/words/breaks/word_breaks.h"
#include "Engine/words/fonts/font_manager.h"
#include "Engine/words/fonts/word_marks.h"
#include "Engine/words/letters/capital_lines.h"
#include "Engine/words/letters/known_letter_pass.h"
#include "Engine/words/letters/prechop.h"
#include "Engine/words/page_languages.h"
#include "Engine/words/repair/fresh_words.h"
#include "Engine/words/repair/known_text.h"
#include "Engine/words/word_stages.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

bool is_stopped() { return engine_state().cancelled(); }

i32 count_region_clumps(REGIONS regions) {
  i32 count = 0;
  for (const POLY_REGN* region : regions) count += region->clumps.size();
  return count;
}

// One classifier after the other goes over the whole page.
void classify_blocks_pass(i32 total, REGIONS regions, LINE_PASS pass, i32 base, i32 weight) {
  i32 done = 0;
  for (POLY_REGN* region : regions) {
    constexpr i32 NO_LANGUAGE = -2;
    const ENGINE_STATE& engine = engine_state();
    if (region->language == NO_LANGUAGE && engine.lang_count() == 1)
      region->language = static_cast<i32>(engine.lang_list[0]);
    SetCurrentLanguage(region->language);
    for (CLUMP* clump : region->clumps) {
      ++done;
      LETTER_REC* letter = clump->letters.front();
      if (clump_space_kind(*clump) || !letter) continue;
      if (pass == LINE_PASS::CSEL) {
        letter->chosen = letter->second_choice = nullptr;
        letter->candidates.delete_all();
        letter_set_flags(*letter, LETTER_REC::CLASSIFIED | LETTER_REC::ZLV_DONE, false);
      }
      if (pass == LINE_PASS::CSEL || !clump_test_flags(*clump, CLUMP::ROW_RUN))
        classset_classify_line_letter(classifier_set(), *letter, 0, *region, false, pass);
      const i32 percent = base + static_cast<i32>(i64{weight} * done / total);
      if (percent > engine_state().progress) {
        engine_state().progress = percent;
        report_progress(percent);
      }
      if (is_stopped()) return;
    }
  }
}

void classify_blocks(i32 total, REGIONS regions) {
  classify_blocks_pass(total, regions, LINE_PASS::CSEL, 0, 9);
  if (is_stopped()) return;
  show_page(3, "CSEL", "PCC", STAGE_KIND::SAME);
  classify_blocks_pass(total, regions, LINE_PASS::PCC, 9, 9);
  if (is_stopped()) return;
  show_page(3, "PCC", "ZLV", STAGE_KIND::SAME);
  classify_blocks_pass(total, regions, LINE_PASS::ZLV, 18, 2);
}

// Letters find those that the caller knows again after cuts and joins.
void known_letter_pass_all(REGIONS regions, const BOX_GRID<const KNOWN_LETTER_BOX>& store) {
  for (POLY_REGN* region : regions) {
    SetCurrentLanguage(region->language);
    PRECHOP_COUNTS unused;
    known_letter_pass(*region, store, KNOWN_LETTER_MODE::MATCH, unused);
  }
}

// Hands the region's clumps back to its lines. Spaces between them go, and so do lines without a clump.
void region_clumps_to_lines(POLY_REGN& region) {
  for (DLIST_ITERATOR<LINE_REC> at(region.lines); LINE_REC* line = *at;) {
    BK_LINE& bk_line = blocking_of(*line);
    line->first_clump = line->last_clump = nullptr;
    while (CLUMP* clump = region.clumps.front()) {
      if (clump_space_kind(*clump) || (clump->line_link && clump->line_link != &bk_line)) break;
      region.clumps.unlink(clump);
      clump->line_link = nullptr;
      for (SLIST_ITERATOR<LETTER_REC> letter(clump->letters); *letter;) {
        if (letter->clump_count > 1) {
          delete letter.remove();
        } else {
          letter_set_end_clump(**letter, nullptr);
          ++letter;
        }
      }
      bk_line.clumps.append_at_end(clump);
      if (!line->first_clump) line->first_clump = clump;
      line->last_clump = clump;
    }
    if (CLUMP* space = region.clumps.front(); space && clump_space_kind(*space)) {
      region.clumps.unlink(space);
      delete space;
    }
    if (line->first_clump) {
      ++at;
    } else {
      delete at.remove();
    }
  }
}

// Regions that have lost their text are read no further. They stay in the outline tree, as zones may name them.
void drop_empty_regions(std::vector<POLY_REGN*>& regions) {
  std::erase_if(regions, [](const POLY_REGN* region) {
    const bool is_empty = region->clumps.empty() || region->lines.empty() || region->words.empty();
    return is_empty && region->text_state != STATE_YES;
  });
}

void setup_combined_candidates(REGIONS regions) {
  constexpr i32 BEGIN = 25, SHARE = 5;
  const LangPack& pack = language_pack();
  const i32 total = count_region_clumps(regions);
  i32 done = 0;
  for (POLY_REGN* region : regions) {
    for (WORD_REC* word : region->words) {
      if (is_stopped()) return;
      const WORD_ALT* alternative = word->alternatives.front();
      if (!alternative) continue;
      for (CLUMP* clump = word->first_clump; clump && clump != word->end_clump;
           clump = region->clumps.get_next(clump)) {
        LETTER_REC* letter = clump->letters.front();
        if (!letter) continue;
        letter_set_flags(*letter, LETTER_REC::FIRST);
        if (clump_space_kind(*clump)) continue;
        ++done;
        if (!letter->candidates.front() || !letter->chosen || choice_code(*letter->chosen, 0) == CODE_REJECT)
          classset_classify_line_letter(classifier_set(), *letter, word->word_value, *region, true);
        if (letter_test_flags(*letter, LETTER_REC::FORCED)) continue;
        letter_add_shape_variants(pack, *letter, word->word_value, *region);
        lp_make_combined(pack, *letter, word->word_value, lp_letter_context(*letter, region->clumps), *region);
        lp_tidy_combined(pack, *letter, alternative, word->word_value, region->clumps);
      }
      for (CLUMP* clump = word->first_clump; clump && clump != word->end_clump; clump = region->clumps.get_next(clump))
        if (LETTER_REC* letter = clump->letters.front(); letter && !clump_space_kind(*clump))
          lp_letter_seg_scores_at(pack, *letter, *region);
      if (word->end_clump)
        if (LETTER_REC* letter = word->end_clump->letters.front()) letter_set_flags(*letter, LETTER_REC::FIRST);
      ++done;
    }
    engine_state().progress = BEGIN + (total > 0 ? SHARE * std::min(done, total) / total : SHARE);
    report_progress(engine_state().progress);
    if (is_stopped()) return;
  }
}

// Most Cyrillic letters are capitals in another size, so that fonts tell their levels badly: there the letters of each
// word do.
void set_levels(REGIONS regions) {
  if (!(language_group_mask() & LANG_GROUP_CYRILLIC)) return fontmgr_set_ranges_from_fonts(regions);
  TEXT_SIZES page_sizes;
  for (const POLY_REGN* region : regions)
    for (const XheightRecord* size : blocking_of(*region)->text_sizes) xheight_list_add(*size, page_sizes);
  xheight_list_tidy(page_sizes);
  reset_line_gaps(regions);
  refine_xheights(regions, page_sizes);
}

}  // namespace

// Behind each step: what it reads -> what it writes.
RECERR run_word_pipeline(std::vector<POLY_REGN*>& text_blocks, KNOWN_LETTERS* known_letters) {
  show_page(0, "Before orvel", "Post blocking\nPreclassify\n-", STAGE_KIND::CORE);
  classset_load_letter_boxes(classifier_set(), known_letters);
  engine_state().progress = 0;
  report_progress(0);
  const i32 total = std::max(count_region_clumps(text_blocks), 1);
  classify_blocks(total, text_blocks);  // clumps -> their letters' candidates
  if (!is_stopped() && special_script_flag())
    for (POLY_REGN* region : text_blocks) {
      SetCurrentLanguage(region->language);
      settle_lines_of_one_case(*region);  // candidates -> levels of Greek and Cyrillic lines
    }
  if (!is_stopped())
    fix_and_prechop_regions(total, text_blocks);  // candidates -> clumps joined and cut; the region's letter width
  if (!is_stopped() && blocking_run_specklenoiseremoval & 1)
    preclassify_clumps(text_blocks, [](LETTER_REC& letter, DLIST<CLUMP>&, POLY_REGN* region) {
      classset_classify_line_letter(classifier_set(), letter, 0, *region, false);
    });
  if (!is_stopped() && grid_is_built(classifier_set().known_letters))
    known_letter_pass_all(text_blocks, classifier_set().known_letters);
  if (is_stopped()) return engine_state().error_code();

  check_text(text_blocks, "letters read, joined and cut");
  for (POLY_REGN* region : text_blocks) region_clumps_to_lines(*region);  // clumps -> the lines' own lists
  // gaps between clumps -> space clumps, words; clumps are the region's again
  word_break_mode ? word_breaks_by_strategy(text_blocks) : word_breaks_from_reference(text_blocks);
  check_text(text_blocks, "word breaks");
  if (is_stopped()) return engine_state().error_code();
  drop_empty_regions(text_blocks);
  mark_column_spaces(text_blocks);  // wide spaces, lines above and below -> CLUMP::TAB
  uniform_code_words(text_blocks, language_pack(), classifier_set());  // words of like marks -> one code
  check_text(text_blocks, "uniform words");
  if (known_letters) words_from_known_text(text_blocks, classifier_set().known_letters, *known_letters);
  check_text(text_blocks, "known text");
  split_words_at_hyphens_and_flag_changes(text_blocks);  // raised and lowered clumps -> more words
  check_text(text_blocks, "words split");
  for (POLY_REGN* region : text_blocks) region_line_metrics(*region);  // lines -> the region's alignment
  mark_numeric_words(text_blocks);
  if (is_stopped()) return engine_state().error_code();
  show_page(1, "Vote spacing", "Fonts\n", STAGE_KIND::SAME);
  fontmgr_run(text_blocks, language_pack());  // letters -> page_fonts(), a font for each word
  check_text(text_blocks, "fonts");
  regions_make_span_alternatives(text_blocks);  // words -> spans that may be one word
  check_text(text_blocks, "spans");
  mark_italic_words(text_blocks);
  mark_numeric_words(text_blocks);
  set_levels(text_blocks);  // fonts -> the clumps' levels
  show_page(1, "Fonts", "Set underlined\n", STAGE_KIND::SAME);
  assign_underlines_to_lines(text_blocks);  // the region's rule lines -> the clumps' underlines
  line_apply_mode(word_break_mode, text_blocks);
  check_text(text_blocks, "underlines");
  engine_state().progress = 25;
  report_progress(25);
  if (is_stopped()) return engine_state().error_code();
  show_page(1, "Set underlined", "Setup_comb_chs\n", STAGE_KIND::SAME);
  setup_combined_candidates(text_blocks);  // candidates, levels -> combined candidates
  check_text(text_blocks, "combined candidates");
  return engine_state().error_code();
}

}  // namespace zenk
