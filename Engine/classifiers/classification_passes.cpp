/*
 * Runs the classifiers over a letter in set orders and settles what follows from their candidates.
 * A pass wraps the letter for reading, and run() lets one source after another add to the letter's
 * list. csel and pcc go first where they take part, since the choice and the tests that spare zlv
 * or amm look at their answers. Most passes end in final_pass(), which asks whether amm bears the
 * reading out. The letter holds pointers into its own list, so candidates must be removed through
 * the helpers here, which clear them.
 */
#include "Engine/classifiers/classification_passes.h"

#include <initializer_list>
#include <memory>
#include <string_view>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "host/text/characters.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

constexpr i32 REJECTED = 126;  // score

// A slot that is off is passed over silently, so callers may name any source. With `scored` the
// classifier is also handed one candidate that is already there, as final_pass() does to have csel
// rate the readings of others.
void run(CLASSIFIER_SET& set, int source, const LETTER_TO_READ& letter, CHOICE* scored = nullptr) {
  CLASSIFIER_MODULE& slot = set.slots[source];
  if (classifier_module_is_on(slot)) classifier_module_classify(slot, letter, letter.letter.candidates, scored);
}

CHOICE* first_of(const LETTER_REC& letter, int source) {
  for (CHOICE* choice : letter.candidates)
    if (choice->source == source) return choice;
  return nullptr;
}

// The lowest score wins, and the earlier of two equal ones.
CHOICE* best_of(const LETTER_REC& letter, int source) {
  CHOICE* best = nullptr;
  for (CHOICE* choice : letter.candidates)
    if (choice->source == source && (!best || choice->score < best->score)) best = choice;
  return best;
}

// After this `chosen` is not null, whatever was passed. A join is wanted as soon as any csel
// candidate holds the join code, not just the chosen one. Both flags are written each time, so an
// earlier choice leaves no trace in them.
void choose(LETTER_REC& letter, CHOICE* choice) {
  letter.chosen = choice ? choice : &choice_fallback_reject();
  bool wants_join = false;
  for (const CHOICE* candidate : letter.candidates)
    if (candidate->source == CHOICE::CSEL)
      for (const u16 code : choice_codes(*candidate)) wants_join |= code == CODE_JOIN;
  letter_set_flags(letter, LETTER_REC::JOIN_WANTED, wants_join);
  letter_set_flags(letter, LETTER_REC::MISPLACED, letter.chosen->test(CHOICE::BadSL));
}

// --- zlv, which costs most ---

bool is_nearly_square(const I2BOX& box) {
  // A side may be longer by one pixel or by an eighth, whichever is more. 18 by 16 passes, as 16 *
  // 1.125 is 18; 19 by 16 does not. 5 by 4 passes by the one pixel, though 4 * 1.125 is only 4.5.
  constexpr f64 MARGIN = 1.125;
  const auto exceeds = [](i32 a, i32 b) { return a > b + 1 && static_cast<f32>(a) > static_cast<f32>(b * MARGIN); };
  return !exceeds(box.width(), box.height()) && !exceeds(box.height(), box.width());
}

// A round blob amid the small letters: 'o' and '0' look like a bullet or a full stop there.
bool may_be_blob(const LETTER_TO_READ& letter) {
  constexpr std::u16string_view BLOBS = u"*.0Oo";
  const LETTER_REC& record = letter.letter;
  const CLUMP* clump = record.first_clump;
  // The lines to measure by come from the first clump, so a letter without one is no blob.
  // `chosen` is dereferenced here and must be set before.
  if (!clump || BLOBS.find(static_cast<char16_t>(choice_code(*record.chosen, 0))) == BLOBS.npos) return false;
  // The sum is twice the distance of the box's middle below the middle of the small letters. With
  // the x line at 100 and the baseline at 140 it may be 10 at most: a box from 110 to 130 gives 10
  // - 10 = 0 and passes, one from 120 to 140 gives 20 + 0 and fails. A box further up gives a
  // negative sum and passes too.
  const int above = record.box.y0 - clump->x_line, below = record.box.y1 - clump->baseline;
  return above + below <= (clump->baseline - clump->x_line) / 4 && is_nearly_square(record.box) &&
         letter_is_compact(record, letter.clumps);
}

// Cyrillic letters get zlv in any case. Elsewhere it is spared when pcc has answered, so pcc
// should have had its turn before. A reject by pcc counts as no answer only with `force`.
bool needs_zlv(const LETTER_TO_READ& letter, bool force) {
  if (language_group_mask() & LANG_GROUP_CYRILLIC) return true;
  const CHOICE* pcc = first_of(letter.letter, CHOICE::PCC);
  return !pcc || (force && choice_code(*pcc, 0) == CODE_REJECT) || may_be_blob(letter);
}

// What the caller knows of the letter goes before what zlv would read, also while there is no zlv.
void run_zlv(CLASSIFIER_SET& set, const LETTER_TO_READ& letter) {
  // This leaves ZLV_DONE unset, unlike a slot that is off: there the letter still counts as done,
  // and classset_classify_letter() does not come back to it.
  if (zlv_debug_control < 1) return;
  if (!classset_known_letter_candidate(set, letter.letter)) run(set, CHOICE::ZLV, letter);
  letter_set_flags(letter.letter, LETTER_REC::ZLV_DONE);
}

// --- Removing candidates ---

void remove_candidates(LETTER_REC& letter, bool (*is_removed)(const CHOICE&)) {
  // The iterator steps on by itself only past a candidate that stays; after a removal it is looked
  // at again as it stands.
  for (SLIST_ITERATOR<CHOICE> at(letter.candidates); *at;) {
    if (!is_removed(**at)) {
      ++at;
      continue;
    }
    // The candidate lives to the end of this turn, so its address can still be compared with the
    // letter's pointers. Afterwards `chosen` may be null, which read_shape() takes as a letter yet
    // to be read.
    const std::unique_ptr<CHOICE> removed(at.remove());
    for (CHOICE** named : {&letter.chosen, &letter.second_choice})
      if (*named == removed.get()) *named = nullptr;
  }
}

// The pointers go before the candidates they point at. An empty list with no choice also makes
// read_shape() start over.
void clear_candidates(LETTER_REC& letter) {
  letter.chosen = letter.second_choice = nullptr;
  letter.candidates.delete_all();
}

// These two are taught by classset_train_letter(), so their answers go out of date as they learn.
// Combined candidates are left to the caller.
bool is_of_page_shapes(const CHOICE& choice) {
  return !choice.is_combined() && (choice.source == CHOICE::STPM || choice.source == CHOICE::AMM);
}

// Whether any classifier sees a character. amm hardly ever finds one that the others do not.
bool is_named(const LETTER_REC& letter) {
  for (const CHOICE* choice : letter.candidates)
    if (!choice->is_combined() && choice->score < REJECTED && choice_code(*choice, 0) != CODE_REJECT) return true;
  return false;
}

// Whether csel and pcc leave no doubt. What the page's own letters could add to that is not worth the search for them.
// Marks are small, and dirt looks like them: there the page's own ones count.
bool is_certain(const LETTER_REC& letter) {
  // For example, 'a' from both with PCC_CERTAIN set is certain, while '.' from both is not, being
  // neither letter nor digit. If either classifier is silent, nothing is certain.
  const CHOICE *csel = first_of(letter, CHOICE::CSEL), *pcc = first_of(letter, CHOICE::PCC);
  return csel && pcc && letter_test_flags(letter, LETTER_REC::PCC_CERTAIN) && choice_same_codes(*csel, *pcc) &&
         ChrUIsAlNum(choice_code(*pcc, 0));
}

void read_shape(CLASSIFIER_SET& set, const LETTER_TO_READ& read) {
  LETTER_REC& letter = read.letter;
  const CHOICE* first = letter.candidates.front();
  // Wildcard and ambi candidates at the head of the list do not count as a reading, and neither
  // does a list from which nothing is chosen.
  if (first && first->source != CHOICE::WILDCARD && first->source != CHOICE::AMBI && letter.chosen) return;
  run(set, CHOICE::CSEL, read);
  choose(letter, best_of(letter, CHOICE::CSEL));
  run(set, CHOICE::PCC, read);
  // As long as csel is on its best candidate stays the chosen one, even a reject; pcc decides only
  // in its absence.
  if (!classifier_module_is_on(set.slots[CHOICE::CSEL])) choose(letter, best_of(letter, CHOICE::PCC));
}

void final_pass(CLASSIFIER_SET& set, const LETTER_TO_READ& letter, bool reclassify) {
  constexpr i32 HOPELESS = 125;  // score of amm from which on it says nothing
  LETTER_REC& record = letter.letter;
  if (reclassify) {
    // run() hands csel the very list that is walked here, so the walk goes over a copy of the
    // pointers.
    std::vector<CHOICE*> candidates;
    for (CHOICE* choice : record.candidates) candidates.push_back(choice);
    for (CHOICE* choice : candidates) {
      const u16 code = choice_code(*choice, 0);
      const bool is_letter = code != CODE_REJECT && code != CODE_JOIN;
      // Only single readings that csel has not scored yet are worth a run: rejects, joins,
      // combined candidates and duplicates are left out.
      if (is_letter && !choice->test(CHOICE::Combined | CHOICE::Dup) && choice->csel_score == CHOICE::UNSET)
        run(set, CHOICE::CSEL, letter, choice);
    }
  }

  // Found anew each time, since amm's candidates may have been replaced. Without one, or with a
  // score of 125 or more, the confirmation flags are not touched.
  record.second_choice = best_of(record, CHOICE::AMM);
  if (!record.second_choice || record.second_choice->score >= HOPELESS) return;
  const bool confirmed = lp_amm_confirms(record);
  if (confirmed) {
    for (CLUMP* clump : LETTER_CLUMPS(record, letter.clumps)) clump_set_flags(*clump, CLUMP::CONFIRMED);
    letter_set_flags(record, LETTER_REC::AMM_CONFIRMED);
  }
  letter_set_flags(record, LETTER_REC::UNCONFIRMED, !confirmed);
}

// While this lives, no classifier shows what it does.
class NoDebugOutput {
 public:
  // The box is inside out, its low corner beyond its high one, so no letter can lie in it.
  NoDebugOutput() { engine_state().debug_focus_box = {32767, 32767, -32767, -32767}; }
  ~NoDebugOutput() { engine_state().debug_focus_box = saved_; }
  NoDebugOutput(const NoDebugOutput&) = delete;
  NoDebugOutput& operator=(const NoDebugOutput&) = delete;

 private:
  // Members are initialised before the constructor's body runs, so this still gets the box that
  // was in force; the destructor puts it back.
  const I2BOX saved_ = engine_state().debug_focus_box;
};

}  // namespace

// May be called once with ALL or step by step. csel reads only a letter without candidates, so a
// later step does not repeat it.
void classset_classify_line_letter(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region, bool force,
                                   LINE_PASS pass) {
  const LETTER_TO_READ read(letter, font, region);
  const bool has_csel = classifier_module_is_on(set.slots[CHOICE::CSEL]);
  if (has_csel && letter.candidates.empty() && (pass == LINE_PASS::ALL || pass == LINE_PASS::CSEL)) {
    run(set, CHOICE::CSEL, read);
    choose(letter, first_of(letter, CHOICE::CSEL));
  }
  // The tests below dereference `chosen`, and so does may_be_blob().
  if (!letter.chosen) letter.chosen = &choice_fallback_reject();
  // This also stops a call for pcc or zlv alone. Without csel the choice may be no more than the
  // fallback just set, so a reject means nothing and pcc must still get its turn.
  if (has_csel && !force && choice_code(*letter.chosen, 0) == CODE_REJECT) return;
  if (pass == LINE_PASS::ALL || pass == LINE_PASS::PCC) {
    run(set, CHOICE::PCC, read);
    // A letter without a chosen candidate would count as refused, and be cut and joined in vain.
    if (!has_csel) choose(letter, first_of(letter, CHOICE::PCC));
  }
  if ((pass == LINE_PASS::ALL || pass == LINE_PASS::ZLV) && needs_zlv(read, force)) run_zlv(set, read);
}

void classset_read_shape(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region) {
  read_shape(set, {letter, font, region});
}

// The clump is wrapped in a letter of its own, which ends before the next clump and is destroyed
// on return with its candidates. The answer is 0 both when no such letter can be made and when it
// has no top choice.
u16 classset_glimpse(CLASSIFIER_SET& set, CLUMP& clump, const DLIST<CLUMP>& clumps, POLY_REGN& region) {
  constexpr i32 NO_FONT = 0;
  const std::unique_ptr<LETTER_REC> letter = letter_free_standing(clump, clumps.get_next(&clump), clumps);
  if (!letter) return CODE_NULL;
  read_shape(set, {*letter, NO_FONT, region});
  const CHOICE* choice = letter_top_choice(*letter);
  return choice ? choice_code(*choice, 0) : u16{CODE_NULL};
}

void classset_classify_letter(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region) {
  const LETTER_TO_READ read(letter, font, region);
  read_shape(set, read);
  // No needs_zlv() here: each letter gets zlv in this pass, unless the line pass has already seen
  // to it.
  if (!letter_test_flags(letter, LETTER_REC::ZLV_DONE)) run_zlv(set, read);
  for (const int source : {CHOICE::GTRUTH, CHOICE::STPM}) run(set, source, read);
  // amm goes last because both tests weigh what the others have said. It is spared where nobody
  // sees a character, and where csel and pcc already agree beyond doubt.
  if (is_named(letter) && !is_certain(letter)) run(set, CHOICE::AMM, read);
  letter_set_flags(letter, LETTER_REC::CLASSIFIED);
  final_pass(set, read, false);
}

void classset_classify_quietly(CLASSIFIER_SET& set, LETTER_REC& letter, POLY_REGN& region) {
  constexpr i32 NO_FONT = 0;
  clear_candidates(letter);
  // Lives to the end of the function, so the combined candidates are made and tidied in silence
  // too.
  const NoDebugOutput quiet;
  classset_classify_letter(set, letter, NO_FONT, region);
  lp_make_combined(language_pack(), letter, NO_FONT, lp_letter_context(letter, region.clumps), region);
  lp_tidy_combined(language_pack(), letter, nullptr, NO_FONT, region.clumps);
}

void classset_final_pass(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region, bool reclassify) {
  final_pass(set, {letter, font, region}, reclassify);
}

void classset_reclassify_all(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region) {
  const LETTER_TO_READ read(letter, font, region);
  // It has to be static: a constexpr initializer_list points at its array, which must then have
  // static storage.
  static constexpr auto CLASSIFIERS = {CHOICE::STPM, CHOICE::AMM,    CHOICE::CSEL,
                                       CHOICE::PCC,  CHOICE::SISITS, CHOICE::ZLV};
  // Every slot gets the option before the first one runs. The old candidates and the choice stay,
  // and the final pass lets csel score what the others add.
  for (const int source : CLASSIFIERS) classifier_module_set_option(set.slots[source], OPTION_READ_AGAIN);
  for (const int source : CLASSIFIERS) run(set, source, read);
  final_pass(set, read, true);
}

// `codes` must not view the codes of one of the letter's own candidates, since those are deleted
// before the new ones are made.
void classset_force_codes(CLASSIFIER_SET& set, LETTER_REC& letter, std::span<const u16> codes, POLY_REGN& region) {
  clear_candidates(letter);
  // The same codes are entered under each source with score 0, so that later tests find the
  // classifiers in agreement. The amm entry also carries final_pass() past its score limit.
  for (const int source : {CHOICE::CSEL, CHOICE::PCC, CHOICE::ZLV, CHOICE::AMM}) {
    if (source == CHOICE::PCC && !orvel_uses_pcc) continue;
    CHOICE choice = choice_init_codes(source, 0, codes);
    choice.csel_score = choice.rank = 0;
    if (source == CHOICE::CSEL) choice.amm_score = 0;
    // The letter must point at the entry in the list; the local one is gone after this turn.
    CHOICE& entered = choice_list_add(letter.candidates, choice);
    if (source == CHOICE::CSEL) letter.chosen = &entered;
  }
  // choose() is bypassed here, so the flags it would have written are cleared by hand.
  letter_set_flags(letter, LETTER_REC::MISPLACED | LETTER_REC::JOIN_WANTED, false);
  letter_set_flags(letter, LETTER_REC::FORCED | LETTER_REC::CLASSIFIED);
  final_pass(set, {letter, 0, region}, false);
  lp_make_combined(language_pack(), letter, 0, FIXED_VP, region);
  lp_letter_seg_scores_at(language_pack(), letter, region);
}

// The clumps are passed separately because a letter to be joined may stand in a trial list.
// Candidates are only added: neither the choice nor the flags are settled here.
void classset_run_pcc_sisits(CLASSIFIER_SET& set, LETTER_REC& letter, const DLIST<CLUMP>& clumps, POLY_REGN& region) {
  const LETTER_TO_READ read(letter, clumps, 0, &region);
  for (const int source : {CHOICE::PCC, CHOICE::SISITS}) run(set, source, read);
}

void classset_reclassify_letter(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region) {
  // Asked once, before anything changes, because it decides both whether the old amm answers go
  // and whether amm runs again. The two must match, or the letter would have amm's answers twice
  // or not at all.
  const bool was_certain = is_certain(letter);  // then what amm may have said stands
  remove_candidates(letter, [](const CHOICE& choice) { return choice.is_combined(); });
  if (!was_certain) remove_candidates(letter, is_of_page_shapes);
  // Marked anew among those that are left, as a candidate may have lost the one it duplicated.
  choice_list_mark_duplicates(letter.candidates);
  const LETTER_TO_READ read(letter, font, region);
  run(set, CHOICE::STPM, read);
  if (!was_certain) run(set, CHOICE::AMM, read);
  // Keeps the list from being empty for whoever reads it next. Its score of 126 is not below
  // REJECTED, so it does not pass for a reading.
  if (letter.candidates.empty()) choice_list_add(letter.candidates, choice_init(CHOICE::CSEL, REJECTED, CODE_REJECT));
  final_pass(set, read, false);
}

void classset_reclassify_letter_adaptive(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region) {
  // Certainty is not asked here: amm's old answers go and it reads again in any case. Combined
  // candidates stay.
  remove_candidates(letter, is_of_page_shapes);
  const LETTER_TO_READ read(letter, font, region);
  for (const int source : {CHOICE::STPM, CHOICE::AMM}) run(set, source, read);
  final_pass(set, read, false);
}

void classset_train_letter(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, const DLIST<CLUMP>& clumps,
                           const CHOICE& taught) {
  constexpr u16 CROSSED_L = 322;
  // A crossed l among the candidates casts doubt on a plain 'l'. Such a letter is not learned,
  // lest its shape speak for 'l' on the rest of the page.
  if (choice_code(taught, 0) == 'l')
    for (const CHOICE* choice : letter.candidates)
      if (choice_code(*choice, 0) == CROSSED_L) return;
  const LETTER_TO_READ read(letter, clumps, font);
  for (const int source : {CHOICE::STPM, CHOICE::AMM}) {
    CLASSIFIER_MODULE& slot = set.slots[source];
    if (classifier_module_is_on(slot)) classifier_module_train(slot, read, taught);
  }
}

void classset_flush_adaptive(CLASSIFIER_SET& set) {
  for (const int source : {CHOICE::STPM, CHOICE::AMM})
    if (classifier_module_is_on(set.slots[source])) classifier_module_flush(set.slots[source]);
}

}  // namespace zenk
