/*
 * Reshapes a page that was read to fit reference boxes and reads it again, in three variants that
 * differ in where the letters' candidates come from. postcore_run strips the letters down to the
 * truth, reads the words, then brings the classifiers back in and tries other cuts before it reads
 * once more. postcore_pxy and postcore_pclass keep the classifiers' candidates, rescore the words,
 * read them and write the results. All three change the regions in place, and postcore_pclass
 * makes no groups itself: it goes by the MATCHED flags that are already set.
 */
#include "Engine/truth/postcore.h"

#include <memory>
#include <string>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/box_file.h"
#include "Engine/analysis/reading_marks.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/truth/reference_segmentation.h"
#include "Engine/truth/texts/marked_letters.h"
#include "Engine/words/loop/word_loop.h"
#include "Engine/words/page_languages.h"
#include "Engine/words/repair/word_regrouping.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "thresholds/comparison_thresholds.h"

namespace zenk {

namespace {

constexpr i32 NO_VOTE = 127;
constexpr int SCORE_MODE = 1;

template <class VISIT>
void for_each_letter(const POLY_REGN& region, VISIT&& visit) {
  for (const CLUMP* clump : region.clumps)
    if (!clump_space_kind(*clump))
      for (LETTER_REC* letter : clump->letters) visit(*letter);
}

void keep_only_truth(LETTER_REC& letter) {
  const CHOICE* chosen = letter.chosen;
  if (chosen && choice_code(*chosen, 0) == '"') return;  // two marks may be one character to the truth
  // Both pointers may name candidates that the loop below deletes, so they are cleared first, even
  // where the truth was the chosen one.
  letter.chosen = letter.second_choice = nullptr;
  for (SLIST_ITERATOR<CHOICE> at(letter.candidates); *at;) {
    if ((*at)->source == CHOICE::GTRUTH)
      ++at;
    else
      delete at.remove();
  }
}

void reclassify(POLY_REGN& region, CLASSIFIER_SET& classifiers) {
  const LangPack& pack = language_pack();
  for (const WORD_REC* word : region.words)
    for (CLUMP* clump = word->first_clump; clump && clump != word->end_clump; clump = region.clumps.get_next(clump)) {
      // After a cancel the walk still runs to the end, but leaves the remaining clumps as they
      // are.
      if (clump_space_kind(*clump) || engine_state().cancelled()) continue;
      for (LETTER_REC* letter : clump->letters) {
        // A letter that has a chosen candidate keeps its list. The steps run in the same order as
        // in refbox_choose_segmentation: classify, combine, then score the segmentation, so that
        // each works on the candidates the one before has left.
        if (!letter->chosen) classset_reclassify_all(classifiers, *letter, word->word_value, region);
        lp_make_combined(pack, *letter, word->word_value, lp_letter_context(*letter, region.clumps), region);
        lp_letter_seg_scores_at(pack, *letter, region);
      }
    }
}

// The words' last alternatives, one after the other.
void read_words(POLY_REGN& region, PFSM_FACTORY& dictionary) {
  SetCurrentLanguage(region.language);
  for (WORD_REC* word = region.words.front(); word && word->first_clump;) {
    WORD_ALT* last = nullptr;
    for (WORD_ALT* alternative : word->alternatives) last = alternative;
    // A word without alternatives ends the walk for the whole region. So does an alternative that
    // leads back to its own word, which would otherwise be read for ever.
    if (!last || last->next_word == word) break;
    watch_update_alternatives(*last, SCORE_MODE, region, dictionary);
    word = last->next_word;
  }
  regroup_words(language_pack(), region);
}

void read_truth(POLY_REGN& region) {
  for (const WORD_REC* word : region.words)
    if (WORD_ALT* alternative = word->alternatives.front()) read_marked_letters(*alternative, region);
  regroup_words(language_pack(), region);
}

void write_letters(const PAGE_REGIONS& regions, const std::string& stem, const char* suffix, CHOSEN_LETTERS which) {
  xy_file_write_regions(local_path((stem + suffix + ".xy").c_str()).c_str(), regions, which);
  if (teeout_txt) result_text_dump((stem + suffix + ".txt").c_str(), regions, which);
}

// The text that is chosen now, and its letters with whatever candidate they would rather say.
void write_results(const PAGE_REGIONS& regions, const char* stem, const char* text_suffix, const char* letter_suffix) {
  if (!teeout_cheats || !stem || !*stem) return;
  // postcore_pxy and postcore_pclass may both write the same page, so marks of an earlier reading
  // are cleared before the present one is marked.
  clear_reading_marks(regions);
  mark_reading(regions);
  write_letters(regions, stem, text_suffix, {LETTER_REC::CHOSEN, CHOICE::Opt});
  write_letters(regions, stem, letter_suffix, {LETTER_REC::MATCHED, CHOICE::Opt});
}

// Rescores just the first alternative of each word, whereas read_words reads the last one. Words
// without alternatives are passed over.
void rescore_words(const PAGE_REGIONS& regions) {
  constexpr int PASS = 8;
  for (const POLY_REGN* region : regions)
    for (const WORD_REC* word : region->words)
      if (const WORD_ALT* alternative = word->alternatives.front())
        lp_rescore_word(language_pack(), *alternative, PASS, *region, true, false);
}

}  // namespace

void postcore_run(PAGE_REGIONS& regions, CLASSIFIER_SET& classifiers, PFSM_FACTORY& dictionary) {
  global_log.logger("Starting postcore!\n");
  // The first pass cuts and joins the letters and gives them the boxes' characters; the second
  // goes over the clumps that this leaves and marks matches without adding characters.
  make_pxy_groups(regions, PXY_MODE::MARK);
  make_pxy_groups(regions, PXY_MODE::MATCH);
  for (const POLY_REGN* region : regions)
    for_each_letter(*region, [](LETTER_REC& letter) {
      keep_only_truth(letter);
      // A letter that no box gave a character is empty by now. It gets a reject candidate, so that
      // the reading below finds at least one candidate on each letter.
      if (letter.candidates.empty())
        choice_list_add(letter.candidates, choice_init(CHOICE::GTRUTH, NO_VOTE, CODE_REJECT));
    });
  global_log.logger("Starting redict!\n");
  for (POLY_REGN* region : regions) {
    SetCurrentLanguage(region->language);
    for (const WORD_REC* word : region->words)
      for (WORD_ALT* alternative : word->alternatives)
        watch_update_alternatives(*alternative, SCORE_MODE, *region, dictionary);
    regroup_words(language_pack(), *region);
  }
  global_log.logger("Starting reclassify!\n");
  for (POLY_REGN* region : regions) {
    reclassify(*region, classifiers);
    // The readings name letters that go now.
    forget_readings(*region);
    // Comes after reclassify, because the old letter is judged by the combined candidates built
    // there. Without them any new cut that yields the truth would win uncontested.
    refbox_resegment_lines(*region);
    read_truth(*region);
  }
  global_log.logger("Ending postcore!\n");
}

void postcore_pxy(PAGE_REGIONS& regions, CLASSIFIER_SET& classifiers, PFSM_FACTORY& dictionary, const char* stem) {
  // Done while the page still has its readings, since make_pxy_groups drops them.
  set_reading_reject_marks(regions, REJECTED::NONE);
  make_pxy_groups(regions, PXY_MODE::MATCH);
  for (POLY_REGN* region : regions)
    for_each_letter(*region, [&](LETTER_REC& letter) {
      // Letters that were cut or joined just now can come without candidates. The others keep what
      // the classifiers said before.
      if (letter.candidates.empty()) classset_classify_letter(classifiers, letter, 0, *region);
    });
  rescore_words(regions);
  for (POLY_REGN* region : regions) read_words(*region, dictionary);
  write_results(regions, stem, ".pxy", ".ppath");
}

void postcore_pclass(PAGE_REGIONS& regions, CLASSIFIER_SET& classifiers, PFSM_FACTORY& dictionary, const char* stem) {
  for (POLY_REGN* region : regions) {
    forget_readings(*region);
    for_each_letter(*region, [&](LETTER_REC& letter) {
      if (letter_test_flags(letter, LETTER_REC::MATCHED))
        classset_pclass_match(classifiers, {letter, region->clumps, 0, region});
    });
  }
  rescore_words(regions);
  for (POLY_REGN* region : regions) read_words(*region, dictionary);
  write_results(regions, stem, ".pxynclass", ".cheat");
}

}  // namespace zenk
