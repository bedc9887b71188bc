/*
 * Improves the cuts of letters whose true character is known, by trying a change on a copy and
 * keeping it when the classifiers then name the truth better. refbox_resegment_lines first tries
 * to leave small outlines out of the marked letters, then offers the specks in
 * region.reference_clumps to the letters near them, and last marks the specks that nobody took as
 * no character. Both kinds of trial are judged by refbox_choose_segmentation, and the region's own
 * clumps change only after a trial has won. Letters need the MATCHED flag and a reference
 * candidate to take part, so the groups must have been made before.
 */
#include "Engine/truth/reference_segmentation.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <unordered_set>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/clump_merging.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/chop/search/resegmentation.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/truth/texts/marked_letters.h"

namespace zenk {

namespace {

// The first of the letter's leading combined candidates with those codes, or null.
const CHOICE* combined_candidate(const LETTER_REC& letter, const CHOICE& codes) {
  for (const CHOICE* choice : letter.candidates) {
    if (!choice->is_combined()) break;
    if (choice_same_codes(*choice, codes)) return choice;
  }
  return nullptr;
}

// How clearly the classifiers name the codes: each by its weight, less its candidate's rank.
i32 votes_for(const LETTER_REC& letter, const CHOICE& codes) {
  // A CSEL candidate at rank 0 adds 3, a PCC one at rank 1 adds 1 and an AMM one at rank 3 takes 2
  // away, which makes 2. Other sources have no weight, so the reference candidate cannot vote for
  // itself.
  i32 votes = 0;
  for (const CHOICE* choice : letter.candidates) {
    if (choice->is_combined() || !choice_same_codes(*choice, codes)) continue;
    const i32 weight = choice->source == CHOICE::CSEL || choice->source == CHOICE::ZLV ? 3
                       : choice->source == CHOICE::PCC                                 ? 2
                       : choice->source == CHOICE::AMM                                 ? 1
                                                                                       : 0;
    if (weight > 0) votes += weight - choice->rank;
  }
  return votes;
}

// How far the letter's width is from what is usual, in deviations; below 0 when nobody has measured it.
f32 width_error(const LETTER_REC& letter, const CHOICE& choice, i32 font) {
  const FONTSTAT_TABLE& fonts = page_fonts();
  if (choice.class_code == 0 || font == 0) return -1;
  const FONT_MEASURE width = fontstat_class_width(fonts, fonts.classes.find(choice_codes(choice)), font);
  // Also keeps the division below from a zero deviation. A letter 30 wide, where 24 is usual with
  // a deviation of 3, gives 2.
  if (width.mean <= 0 || width.sd <= 0) return -1;
  return std::abs(static_cast<f32>(letter.box.width()) - width.mean) / width.sd;
}

// Reads the letter that would take the old one's place. Its combined candidate for the truth when it is the better
// letter, else null. `old` is that candidate of the old letter, or null.
const CHOICE* refbox_choose_segmentation(const LETTER_REC& letter, const CHOICE* old, const CHOICE& truth,
                                         LETTER_REC& changed, POLY_REGN& region) {
  // Compared with ten times the difference in confidence: a difference of 1024 gives 10240 and
  // decides, while 1023 gives 10230 and leaves it to the later tests.
  constexpr i32 CLEARLY = 10235;
  constexpr f32 DEVIATIONS = 2;
  const i32 font = region.dominant_font;
  const LangPack& pack = language_pack();
  // The pointers may name candidates of the list that is emptied next, so they go first. ZLV_DONE
  // is switched off before the classifiers run, because the letter now has another shape.
  changed.chosen = changed.second_choice = nullptr;
  changed.candidates.delete_all();
  letter_set_flags(changed, LETTER_REC::ZLV_DONE, false);
  classset_classify_letter(classifier_set(), changed, font, region);
  lp_make_combined(pack, changed, font, lp_letter_context(changed, region.clumps), region);
  lp_letter_seg_scores_at(pack, changed, region);

  const CHOICE* found = combined_candidate(changed, truth);
  // If the new letter does not yield the truth it loses, and if only the old one fails to, the new
  // one wins without further tests.
  if (!found || !old) return found;
  const i32 gain = 10 * (found->confidence - old->confidence);
  if (std::abs(gain) > CLEARLY) return gain > 0 ? found : nullptr;
  // Works one way only: a BadSL mark on the new candidate alone does not reject it here, but
  // leaves the decision to the widths and votes.
  if (old->test(CHOICE::BadSL) && !found->test(CHOICE::BadSL)) return found;
  const f32 old_error = width_error(letter, *old, font), new_error = width_error(changed, *found, font);
  // Both widths must have been measured, as -1 stands for unknown. Errors of 3.5 for the old
  // letter and 1 for the new differ by 2.5, so the new one wins; 2.5 and 1 decide nothing.
  if (old_error >= 0 && new_error >= 0 && std::abs(old_error - new_error) > DEVIATIONS)
    return old_error > new_error ? found : nullptr;
  // With equal votes the old letter stays, so a change needs a real gain.
  return votes_for(letter, truth) < votes_for(changed, truth) ? found : nullptr;
}

void take_candidates(const LETTER_REC& from, LETTER_REC& letter, const CHOICE& truth) {
  // `truth` may lie in the very list that is deleted below, as it does when
  // refbox_resegment_letter calls, hence the copy. The reference candidate is set again at the
  // end, because later trials look for it.
  const CHOICE kept = truth;
  letter.chosen = letter.second_choice = nullptr;
  letter.candidates.delete_all();
  letter_copy_choices(from, letter);
  set_reference_candidate(letter, choice_codes(kept));
}

// A copy of the letter's clumps that shares their outlines.
struct LETTER_ON_TRIAL {
  OWNED_DLIST<CLUMP> clumps;

  LETTER_ON_TRIAL(const LETTER_REC& letter, const POLY_STEP* excluded, const DLIST<CLUMP>& source) {
    // Both ends of the range are dereferenced, so the letter must have an end clump; the callers
    // check that.
    letters_from_clump_range(*letter.first_clump, 0, *letter.end_clump, 0, excluded, source, clumps);
  }
  LETTER_REC* whole() const {
    // The last clump of the copy serves as the end and is not part of the letter, so it takes two
    // clumps to have a letter at all.
    if (clumps.size() < 2) return nullptr;
    return letter_over_clumps(*clumps.front(), clumps.back(), clumps);
  }
};

// Leaves the outline out of the letter when that makes it the better one.
bool refbox_try_cut(LETTER_REC*& letter, POLY_STEP& outline, POLY_REGN& region) {
  const CHOICE* truth = reference_candidate(*letter);
  if (!truth || !letter->end_clump) return false;
  const LETTER_ON_TRIAL trial(*letter, &outline, region.clumps);
  LETTER_REC* changed = trial.whole();
  if (!changed || !refbox_choose_segmentation(*letter, combined_candidate(*letter, *truth), *truth, *changed, region))
    return false;
  // Codes and end clump are noted before the region is changed, since `truth` points into the
  // candidates of a letter that is about to be replaced.
  const CHOICE codes = *truth;
  POLY_STEP* const left_out = &outline;
  CLUMP* const end = letter->end_clump;
  CLUMP* const first = letter_for_box(*letter->first_clump, end, {&left_out, 1}, region);
  letter = letter_over_clumps(*first, end, region.clumps);
  // The trial has already been classified, so its candidates are taken over instead of running the
  // classifiers again.
  take_candidates(*changed, *letter, codes);
  return true;
}

void refbox_letter_walk(LETTER_REC*& letter, POLY_REGN& region) {
  if (reference_candidate(*letter))
    letter_visit_small_outlines(letter, region.clumps, [&](LETTER_REC*& changed, POLY_STEP& outline) {
      return refbox_try_cut(changed, outline, region);
    });
}

// The clump that the speck lies at.
CLUMP* nearest_clump(const DLIST<CLUMP>& clumps, const CLUMP* first, const CLUMP* end, const I2BOX& speck) {
  CLUMP* nearest = nullptr;
  i32 most = 0;
  for (const CLUMP* clump = first; clump && clump != end; clump = clumps.get_next(clump)) {
    const i32 overlap = clump->box.h_overlap(speck) + clump->box.v_overlap(speck);
    // The first clump is taken whatever its overlap, so the result is null only for an empty
    // range. On a tie the earlier one stays: sums of 7, 9 and 9 give the second clump.
    if (nearest && overlap <= most) continue;
    nearest = const_cast<CLUMP*>(clump);
    most = overlap;
  }
  return nearest;
}

using OUTLINES = std::unordered_set<const POLY_BASE*>;

// Gives specks back to the letter that it is the better one with. `kept_apart`: outlines that stand in no tree.
void refbox_resegment_letter(LETTER_REC& letter, std::span<CLUMP* const> specks, const OUTLINES& kept_apart,
                             POLY_REGN& region) {
  const CHOICE* truth = reference_candidate(letter);
  if (!truth || !letter.end_clump) return;
  for (CLUMP* speck : specks) {
    // Specks that an earlier letter took are still in the list, but have no outlines left.
    if (speck->outlines.empty()) continue;
    // Looked up anew for each speck, because take_candidates replaces the list that it points
    // into. A speck is thus judged against the letter with all specks accepted so far.
    truth = reference_candidate(letter);
    const LETTER_ON_TRIAL trial(letter, nullptr, region.clumps);
    CLUMP* target = nearest_clump(trial.clumps, trial.clumps.front(), trial.clumps.back(), speck->box);
    LETTER_REC* changed = trial.whole();
    if (!target || !changed) continue;
    clump_add_outlines(*target, speck->outlines);
    // The box has to grow before the comparison, which measures the new letter's width by it.
    for (LETTER_REC* copy : trial.clumps.front()->letters) copy->box |= speck->box;
    if (!refbox_choose_segmentation(letter, combined_candidate(letter, *truth), *truth, *changed, region)) continue;

    CLUMP* own = nearest_clump(region.clumps, letter.first_clump, letter.end_clump, speck->box);
    for (POLY_STEP* outline : speck->outlines)
      if (kept_apart.contains(outline)) {
        // Such an outline moves from the region's owned nodes to its children and gets the region
        // as parent, so that it stands in the tree like the letter's other outlines.
        region.owned_nodes.unlink(outline);
        outline->parent = &region;
        region.children.append_at_end(outline);
      }
    // Empties the speck in the same step, which keeps other letters from taking it and lets
    // refbox_resegment_lines delete it.
    clump_add_outlines(*own, std::exchange(speck->outlines, {}));
    letter.box |= speck->box;
    take_candidates(*changed, letter, *truth);
  }
}

LETTER_REC* marked_letter(const CLUMP& clump) {
  if (clump_space_kind(clump)) return nullptr;
  for (LETTER_REC* letter : clump.letters)
    if (letter_test_flags(*letter, LETTER_REC::MATCHED)) return letter;
  return nullptr;
}

// Calls `visit` for each marked letter, which may put another one in its place, and goes on behind it.
template <class VISIT>
void for_marked_letters(POLY_REGN& region, VISIT&& visit) {
  for (CLUMP* clump = region.clumps.front(); clump && !engine_state().cancelled();) {
    LETTER_REC* letter = marked_letter(*clump);
    if (letter) visit(letter);
    // Reads the end from `letter` after the visit, because the visit may have put a new letter
    // there.
    clump = letter && letter->end_clump ? letter->end_clump : region.clumps.get_next(clump);
  }
}

// Wider than the letter, by as much as it may rise above its line's body and hang below it.
I2BOX reach_of(const LETTER_REC& letter) {
  const CLUMP& clump = *letter.first_clump;
  if (clump.baseline == NOT_SET || clump.x_line == NOT_SET) return letter.box;
  return {clump.baseline + letter.box.x0 - clump.descender_line, clump.cap_line,
          clump.x_line + letter.box.x1 - clump.cap_line, clump.descender_line};
}

}  // namespace

void forget_readings(POLY_REGN& region) {
  // Words and alternatives stay; only what was read from them goes. Call this before letters are
  // cut or joined, since readings name letters.
  region.chosen_words.clear();
  for (WORD_REC* word : region.words)
    for (WORD_ALT* alternative : word->alternatives) alternative->readings.delete_all();
}

void refbox_resegment_lines(POLY_REGN& region) {
  // In dot-matrix print the letters themselves consist of small outlines, so none is tried as
  // dirt.
  if (!region_test_flags(region, POLY_REGN::DOT_MATRIX))
    for_marked_letters(region, [&](LETTER_REC*& letter) { refbox_letter_walk(letter, region); });

  OUTLINES kept_apart;
  // Collected after the first pass, so that it shows the owned nodes as that pass leaves them.
  for (const POLY_BASE* node : region.owned_nodes) kept_apart.insert(node);
  BOX_GRID<CLUMP> specks;
  // The grid refers to the clumps in region.reference_clumps, so none of them may be deleted
  // before the loop at the end.
  grid_join_ground_truth(specks, region.reference_clumps);
  if (grid_is_built(specks))
    for_marked_letters(region, [&](LETTER_REC*& letter) {
      const GRID_MATCH<CLUMP> found = grid_neighbours_var(specks, reach_of(*letter), nullptr, nullptr);
      refbox_resegment_letter(*letter, found.candidates, kept_apart, region);
    });

  constexpr u16 NO_CHARACTER = CODE_REJECT;
  // Runs even after a cancel. Specks without a letter or without outlines are deleted; the rest
  // are classified and then get CODE_REJECT as their truth.
  for (DLIST_ITERATOR<CLUMP> at(region.reference_clumps); CLUMP* speck = *at;) {
    LETTER_REC* letter = speck->letters.front();
    if (!letter || speck->outlines.empty()) {
      delete at.remove();
      continue;
    }
    classset_classify_letter(classifier_set(), *letter, 0, region);
    set_reference_candidate(*letter, {&NO_CHARACTER, 1});
    ++at;
  }
}

}  // namespace zenk
