// The rounds over all words of a page, after their letters have been read once: with the dictionaries first, then again
// and again until nothing changes, then once more with what the page has taught.
#include <algorithm>
#include <limits>
#include <memory>
#include <vector>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Core/ocrclass/regions/tree_check.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/amm/debug_views.h"
#include "Engine/classifiers/amm/page_passes.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/letter_reading.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "Engine/words/fonts/font_manager.h"
#include "Engine/words/fonts/size_smoothing.h"
#include "Engine/words/fonts/word_marks.h"
#include "Engine/words/loop/word_loop.h"
#include "Engine/words/page_languages.h"
#include "Engine/words/quotation_marks.h"
#include "Engine/words/repair/spacing_repair.h"
#include "Engine/words/repair/word_regrouping.h"
#include "Engine/words/search/dictionaries.h"
#include "Engine/words/search/letter_joins.h"
#include "Engine/words/search/letter_repairs.h"
#include "Engine/words/search/text_language.h"
#include "Engine/words/text_repair.h"
#include "Engine/words/word_stages.h"
#include "thresholds/amm_thresholds.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

// Stands for a region whose language is not settled yet; with exactly one language loaded,
// set_region_language replaces it by that one.
constexpr i32 NO_LANGUAGE = -2;

bool has_stopped() { return engine_state().cancelled(); }

// Reports a percentage when it has grown.
void report(i32 percent) {
  // Progress only grows, so a pass that starts below the figure already reached stays silent until
  // it has caught up.
  if (percent <= engine_state().progress) return;
  engine_state().progress = percent;
  report_progress(percent);
}
// The product is taken in 64 bits, as weight times done could overflow 32. Nothing to do counts as
// the whole share; 50 of 200 words at weight 20 give 5.
i32 share_done(i32 weight, i32 done, i32 all) { return all > 0 ? static_cast<i32>(i64{weight} * done / all) : weight; }

void set_region_language(POLY_REGN& region) {
  const ENGINE_STATE& engine = engine_state();
  if (region.language == NO_LANGUAGE && engine.lang_count() == 1)
    region.language = static_cast<i32>(engine.lang_list[0]);
  SetCurrentLanguage(region.language);
}

// The alternatives that make up the region's text: from each word the last one, and on from the word after it.
template <class F>
void for_alternatives(POLY_REGN& region, F visit) {
  // Words that the last alternative spans are skipped, since the walk goes on at its next_word.
  // The alternative is read again after the visit, so a visit must not delete it.
  for (WORD_REC* word = region.words.front(); word && word->first_clump && !has_stopped();) {
    WORD_ALT* last = nullptr;
    for (WORD_ALT* alternative : word->alternatives) last = alternative;
    // A word without alternatives ends the walk for the whole region; the words behind it are not
    // visited.
    if (!last) return;
    visit(*last);
    // A visit may put another alternative last, never change where the text goes on.
    WORD_REC* next = last->next_word;
    // An alternative that leads back to its own word would keep the loop here for ever.
    if (next == word) return;
    word = next;
  }
}
bool is_excluded(const WORD_ALT& word) { return word_alt_test_flag(word, WORD_ALT::EXCLUDED); }

f32 largest_noisiness(REGIONS regions) {
  f32 most = 0;
  for (const POLY_REGN* region : regions) most = std::max(most, region->noisiness);
  return most;
}
void decide_junk(POLY_REGN& region, f32 noisiness) {
  for (int i = 0; i < static_cast<int>(region.chosen_words.size()); ++i)
    lp_junk_decision(language_pack(), region, i, noisiness);
}

// --- The iterations ---

// Words that make no sense at all take most of the time, and few are mended. A page with many gives up those that a
// round has not bettered. Where print is too small to be read, it has thousands: these are looked at only once.
constexpr i32 SENSELESS = -40000, MANY_SENSELESS = 150, MOST_SENSELESS = 600;

// The outcome of one round. A word lands in one count at most: those that were done before the
// round, and the senseless ones passed over, are in none.
struct ROUND_COUNTS {
  i32 done = 0;
  i32 lowered = 0;  // readings that lost score
  i32 clean = 0;    // no bad letter found
  i32 open = 0;
};

// One object serves one run over the page. The round number, the progress base, the refused joins
// and the count of senseless words carry over from round to round.
class ITERATIONS {
 public:
  ITERATIONS(REGIONS regions, i32 word_count) : regions_(regions), word_count_(word_count) {}

  void run() {
    for (POLY_REGN* region : regions_) region->chosen_words.clear();  // names readings that a round may end
    while (paws_iteration() && !has_stopped()) {
    }
  }

 private:
  // Whether another round is wanted.
  bool paws_iteration() {
    ROUND_COUNTS counts;
    i32 seen = 0;
    for (POLY_REGN* region : regions_) {
      SetCurrentLanguage(region->language);
      for_alternatives(*region, [&](WORD_ALT& word) {
        recognise(word, *region, counts);
        report(base_ + share_done(weight(), ++seen, word_count_));
      });
      // A cancelled round ends before the flush and before the round is counted.
      if (has_stopped()) return false;
    }
    classset_flush_adaptive(classifier_set());
    // weight() depends on round_, so the base must move on before the round number does.
    base_ += weight();
    ++round_;

    // Tested after the first round, so one round runs even with a limit of zero.
    if (round_ >= paws_max_iterations) return false;
    // Going on needs words that are not done and a sign of movement. With 30 open words and
    // nothing else the rounds end; with 5 done and 30 open there is another; with 5 done and none
    // left they end too.
    const i32 left = counts.lowered + counts.clean + counts.open;
    return left > 0 && counts.lowered + counts.clean + counts.done > 0;
  }

  void recognise(WORD_ALT& word, POLY_REGN& region, ROUND_COUNTS& counts) {
    if (word_alt_test_flag(word, WORD_ALT::DONE)) return;
    const WORD_CHOICE* top = word.readings.front();
    // A word without a reading starts from the highest total, so that its first reading counts as
    // lowered and asks for another round.
    const i32 before = top ? top->total : std::numeric_limits<i32>::max();
    // No reading gives 0, which is not senseless.
    const i32 sense = top ? top->word_score : 0;
    const bool is_senseless = sense < SENSELESS;
    // Counted before the word is recognised, so it is the score from the earlier passes that
    // decides. The sum is complete only after round 0, which is why the limits below wait for
    // round 1.
    if (round_ == 0) senseless_ += is_senseless;
    // Leaving before the counts matters: these words cannot keep the rounds going.
    if (round_ > 0 && is_senseless && senseless_ > MOST_SENSELESS) return;
    constexpr u8 NOTHING_BAD = 1;
    if (!is_excluded(word))
      Recognize_word(word.watch.status == NOTHING_BAD, word, region, word_machines(), refused_joins_);
    // Recognition may have put another reading in front, so the pointer taken before must not be
    // used.
    top = word.readings.front();
    const bool is_bettered = top && top->word_score > sense;
    // With 200 senseless words on the page, one that stays at -50000 is given up here, while one
    // that rises to -45000 gets another round.
    if (round_ > 0 && is_senseless && !is_bettered && senseless_ > MANY_SENSELESS) give_up_word(word);
    if (word_alt_test_flag(word, WORD_ALT::DONE))
      ++counts.done;
    else if (top && top->total < before)
      ++counts.lowered;
    else if (word.watch.status == NOTHING_BAD)
      ++counts.clean;
    else
      ++counts.open;
  }

  i32 weight() const {
    // The weights add up to 25, which takes progress from 40 to 65, where reclassify_open_words
    // begins. Later rounds add nothing.
    constexpr i32 WEIGHTS[]{10, 6, 3, 2, 1, 1, 1, 1};  // percent
    return round_ < 8 ? WEIGHTS[round_] : 0;
  }

  REGIONS regions_;
  const i32 word_count_;
  i32 round_ = 0, base_ = 40;
  REFUSED_JOINS refused_joins_;
  i32 senseless_ = 0;  // words of the first round
};

// --- Words that are not settled, read with what the page has taught ---

void reclassify_open_words(REGIONS regions, i32 word_count) {
  // Progress runs from 65 to 85. SURE is the word score below which a settled word is opened
  // again.
  constexpr i32 BEGIN = 65, SHARE = 20, SURE = right_in(0.99);
  const f32 noisiness = largest_noisiness(regions);
  i32 seen = 0;
  for (POLY_REGN* region : regions) {
    SetCurrentLanguage(region->language);
    decide_junk(*region, noisiness);
    for_alternatives(*region, [&](WORD_ALT& word) {
      report(BEGIN + share_done(SHARE, ++seen, word_count));
      if (is_excluded(word)) return;
      // Settled words are scored afresh with the current candidates. One that has no reading, is
      // junk or scores below SURE loses DONE, and so is reclassified just below in the same visit.
      if (word_alt_test_flag(word, WORD_ALT::DONE) && !paws_reclassify) {
        READING_SLOTS slots;
        lp_classify_readings(word, slots);
        lp_score_alternatives(language_pack(), slots, 2, word);
        lp_sort_alternatives(language_pack(), word.readings, *region);
        const WORD_CHOICE* top = word.readings.front();
        if (!top || word_alt_test_flag(word, WORD_ALT::JUNK) || top->word_score < SURE)
          word_alt_set_flag(word, WORD_ALT::DONE, false);
      }
      if (paws_reclassify || !word_alt_test_flag(word, WORD_ALT::DONE))
        classset_reclassify_word_adaptive(classifier_set(), word, *region);
    });
    // Unlike the walk above, this one takes in every alternative of each word, not just the last.
    // It waits until the whole region has been reclassified.
    for (WORD_REC* word : region->words)
      for (WORD_ALT* alternative : word->alternatives) {
        if (has_stopped()) return;
        const bool is_open = !word_alt_test_flag(*alternative, WORD_ALT::DONE) || paws_reclassify;
        // An alternative without any reading is updated even if it is excluded or done.
        if ((!is_excluded(*alternative) && is_open) || !alternative->readings.front())
          watch_update_alternatives(*alternative, 2, *region, word_machines());
      }
    regroup_words(language_pack(), *region);
  }
}

// After the words of a region have been split or joined.
void reread_changed(POLY_REGN& region, f32 noisiness) {
  SetCurrentLanguage(region.language);
  POLY_REGN* const changed[] = {&region};
  // The spans are made anew first, because the loop below must meet the alternatives that belong
  // to the changed words.
  regions_make_span_alternatives(changed);
  for (WORD_REC* word : region.words)
    for (WORD_ALT* alternative : word->alternatives) {
      if (has_stopped()) return;
      const bool is_stale = word_alt_test_flag(*alternative, WORD_ALT::STALE) && !is_excluded(*alternative);
      if (is_stale || !alternative->readings.front())
        watch_update_alternatives(*alternative, 2, region, word_machines());
    }
  regroup_words(language_pack(), region);
  decide_junk(region, noisiness);
  mark_italic_words(changed);
  mark_numeric_words(changed);
}

// Cuts and joins letters that are unsure as a whole. Whether any.
bool mend_weak_letters(WORD_ALT& word, POLY_REGN& region) {
  const PIECE_READERS readers{classifier_set(), language_pack(), region, word.first_word->word_value};
  // One above the highest mark in the word, so that letters from this call differ from earlier
  // ones: with 4 as the highest, the new ones get 5.
  const i32 stamp = word_alt_word_mark_max(word, region.words) + 1;
  int changes = chop_weak_letters(word, stamp, readers);
  changes += join_weak_letters(word, stamp, readers);
  // Without a change the readings stay as they were.
  if (changes == 0) return false;
  word_letters_set_mark(word, static_cast<u16>(stamp), region.words);
  drop_dead_readings(word, region);
  // The old readings were made for the old letters. The word is left with none, so the caller must
  // look it up again, as paws_precore_classify does when this returns true.
  word.readings.delete_all();
  return true;
}

}  // namespace

void paws_prerecognize(REGIONS text_blocks, i32 word_count) {
  constexpr i32 BEGIN = 30, SHARE = 5;
  i32 seen = 0;
  for (POLY_REGN* region : text_blocks) {
    set_region_language(*region);
    for_alternatives(*region, [&](WORD_ALT& word) {
      if (!is_excluded(word)) prerecognize_word(word, *region, word_machines());
      report(BEGIN + share_done(SHARE, ++seen, word_count));
    });
    if (has_stopped()) return;
    regroup_words(language_pack(), *region);
  }
  check_text(text_blocks, "words looked up");
  // Only after all regions have been looked up, as the choice of language is made over the whole
  // text. The current language stays LANG_ALL, so later passes set it again for each region.
  if (engine_state().lang_count() > 1) {
    SetCurrentLanguage(LANG_ALL);
    settle_text_languages(text_blocks, dict_mgr());
  }
}

void paws_precore_classify(REGIONS text_blocks, i32 word_count) {
  constexpr i32 BEGIN = 35, SHARE = 5;
  i32 seen = 0;
  for (POLY_REGN* region : text_blocks) {
    set_region_language(*region);
    for_alternatives(*region, [&](WORD_ALT& word) {
      // Reported before the skip, so that excluded and settled words count towards progress too.
      report(BEGIN + share_done(SHARE, ++seen, word_count));
      if (is_excluded(word) || word_alt_test_flag(word, WORD_ALT::DONE)) return;
      bool any = false;
      // Runs from the first word's first clump to the last word's end, so a spanning alternative
      // has the letters of all its words read. Without an end clump it runs to the end of the
      // list.
      for (CLUMP* clump = word.first_word->first_clump; clump && clump != word.last_word->end_clump;
           clump = region->clumps.get_next(clump)) {
        if (clump_space_kind(*clump)) continue;
        for (LETTER_REC* letter : clump->letters)
          if (!letter_test_flags(*letter, LETTER_REC::CLASSIFIED | LETTER_REC::FORCED)) {
            lp_classify_letter(language_pack(), *letter, &word, word.first_word->word_value, classifier_set(), *region);
            any = true;
          }
      }
      // The compound assignment does not short-circuit: letters are mended even when some have
      // just been classified.
      if (coretest_postcore_test) any |= mend_weak_letters(word, *region);
      if (any) prerecognize_word(word, *region, word_machines());
    });
    if (has_stopped()) return;
    regroup_words(language_pack(), *region);
  }
  check_text(text_blocks, "weak letters");
}

// The order counts: the rounds come first, then the tree if it is wanted, then quotation marks,
// and last the words still open. A cancellation leaves the later steps undone.
void paws_run(REGIONS text_blocks, i32 word_count) {
  ITERATIONS(text_blocks, word_count).run();
  check_text(text_blocks, "iterations");
  if (has_stopped()) return;
  amm_show_prototypes();
  if (amm_use_tree) {
    amm_tree_build();
    amm_show_tree();
  }
  show_page(2, "Iterations", "Fix QuotesC", STAGE_KIND::SAME);
  fix_chosen_quotes(text_blocks);
  check_text(text_blocks, "quotes");
  if (has_stopped()) return;
  show_page(2, "Fix QuotesC", "Reclassify", STAGE_KIND::SAME);
  reclassify_open_words(text_blocks, word_count);
  check_text(text_blocks, "open words");
}

// Settles sizes and fonts, then mends compounds and spacing, rereading only regions that changed,
// and ends with the text repairs. False means that the run was cancelled.
bool SetupFonts(REGIONS text_blocks, i32) {
  show_page(1, "Assign3", "Size Split", STAGE_KIND::SAME);
  paws_size_smoothing(text_blocks, language_pack(), page_fonts());
  mark_italic_words(text_blocks);
  mark_numeric_words(text_blocks);
  regions_dominant_font(text_blocks);
  // Taken once over the whole page, so that junk is judged by the same figure in each region
  // reread below.
  const f32 noisiness = largest_noisiness(text_blocks);
  if (paws_fix_compounds) {
    show_page(1, "SetupFonts", "Fix compounds", STAGE_KIND::SAME);
    for (POLY_REGN* region : text_blocks)
      if (fix_compounds(*region)) reread_changed(*region, noisiness);
    check_text(text_blocks, "compounds");
    if (has_stopped()) return false;
  }
  // Level 0 turns spacing repair off, 1 and 2 use the basic one, and from 3 on the one that takes
  // the word machines.
  if (paws_fix_spacing && font_gap_level) {
    show_page(1, "SetupFonts", "Fix spacing", STAGE_KIND::SAME);
    constexpr int BY_FONTS = 3;
    for (POLY_REGN* region : text_blocks)
      if (font_gap_level < BY_FONTS ? fix_spacing_basic(*region) : fix_spacing(*region, word_machines()))
        reread_changed(*region, noisiness);
    check_text(text_blocks, "spacing");
    if (has_stopped()) return false;
  }
  if (amm_remove_ambigs) {
    amm_remove_ambiguous();
    for (POLY_REGN* region : text_blocks) {
      set_region_language(*region);
      regroup_words(language_pack(), *region);
    }
  }
  // Done a second time, since compounds, spacing and regrouping may have changed the words that
  // the first result rested on.
  regions_dominant_font(text_blocks);
  repair_text(text_blocks);
  return !has_stopped();
}

}  // namespace zenk
