/*
 * Turns the answers of the single classifiers into combined candidates, which stand at the front
 * of a letter's list with one confidence from the votes and another from the letter's place. The
 * answers are pruned first; then the old combined candidates are removed or, for letters with a
 * flagged clump, scored anew, and the remaining answers are added. Rescoring a word does this for
 * all its letters before any segmentation score is taken. Loops here rely on the combined
 * candidates coming first. Confidences are stored as tenths of the unit in which they are
 * computed.
 */
#include "Engine/classifiers/pack/combined_candidates.h"

#include <algorithm>
#include <string_view>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/word_clumps.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/segmentation_scores.h"

namespace zenk {

namespace {

// Drops the combined candidates that lead the list; those of other sources, such as known codes, stay.
void remove_combined(LETTER_REC& letter) {
  for (SLIST_ITERATOR<CHOICE> at(letter.candidates); *at && at->is_combined();) {
    if (!is_ours(**at)) {
      ++at;
      continue;
    }
    const std::unique_ptr<CHOICE> dropped(at.remove());
    // The candidate is destroyed at the end of this round, so the letter must not go on pointing
    // to it.
    if (letter.chosen == dropped.get()) letter.chosen = nullptr;
    if (letter.second_choice == dropped.get()) letter.second_choice = nullptr;
  }
}

// A classifier's answer to combine, or null. Where one classifier's answer was set aside another one's with the same
// codes stands for it.
const CHOICE* answer_to_combine(const CHOICE& choice) {
  // A duplicate is passed over because its codes are reached through another answer; combining it
  // too would list the same reading twice.
  if (choice.is_combined() || choice.test(CHOICE::Dup) || choice.source == CHOICE::GTRUTH) return nullptr;
  const CHOICE* answer = &choice;
  // Searches only from this answer towards the end of the list. If csel's 'a' is rejected and
  // zlv's later 'a' is not, zlv's is combined; if none stands, the result is null.
  while (answer &&
         (answer->test(CHOICE::Rej) || answer->source == CHOICE::GTRUTH || !choice_same_codes(*answer, choice)))
    answer = static_cast<const CHOICE*>(answer->next);
  return answer;
}

void set_second_score(const LangPack& pack, const LETTER_PLACE& place, CHOICE& combined) {
  combined.place_confidence = static_cast<i16>(lp_second_score(pack, place, combined) / 10);
}

// Class 0 stands for a code that amm did not name.
u32 amm_class(const CONFIDENCE& confidence) { return confidence.amm_choice ? confidence.amm_choice->class_code : 0; }

// The votes give the confidence, and the place score is then computed from the finished candidate,
// so it has to be set before the candidate enters the list. Only an RCOMBA candidate carries amm's
// class.
void add_combined(const LangPack& pack, const CHOICE& answer, int source, LETTER_REC& letter, const LETTER_PLACE& place,
                  int context, const POLY_REGN& region) {
  const CONFIDENCE confidence = lp_candidate_confidence(pack, letter, answer, context, region);
  CHOICE combined =
      choice_init_combined_copy(answer, source, confidence.value, source == CHOICE::RCOMBA ? amm_class(confidence) : 0);
  set_second_score(pack, place, combined);
  choice_list_add(letter.candidates, combined);
}

int context_of(LETTER_REC& letter, const POLY_REGN& region) { return lp_letter_context(letter, region.clumps); }

}  // namespace

// --- Combining ---

void lp_make_combined(const LangPack& pack, LETTER_REC& letter, i32 font, int context, const POLY_REGN& region) {
  // Letters with a flagged clump keep their combined candidates and have them scored again,
  // instead of starting from an empty front.
  if (letter_has_flagged_clump(letter, region.clumps)) return lp_make_combined_amm(pack, letter, font, context, region);
  // Pruning comes first because its Rej flags decide which answers are combined below.
  prune_cls_chs(pack, letter, region.clumps);
  remove_combined(letter);
  const LETTER_PLACE place(letter, font, region);
  // New candidates go in front of those of the classifiers.
  for (const CHOICE* choice : letter.candidates)
    if (const CHOICE* answer = answer_to_combine(*choice))
      add_combined(pack, *answer, CHOICE::RCOMB, letter, place, context, region);
}

void lp_make_combined_amm(const LangPack& pack, LETTER_REC& letter, i32 font, int context, const POLY_REGN& region) {
  const CHOICE* first = letter.candidates.front();
  const bool is_done = first && first->is_combined() && first->source == CHOICE::RCOMBA;
  // A letter already done is left alone unless AMM_CONFIRMED asks for another round. The flag is
  // cleared below, so each request is served once.
  if (is_done && !letter_test_flags(letter, LETTER_REC::AMM_CONFIRMED)) return;
  prune_cls_chs(pack, letter, region.clumps);
  letter_set_flags(letter, LETTER_REC::AMM_CONFIRMED, false);
  const LETTER_PLACE place(letter, font, region);
  for (CHOICE* choice : letter.candidates) {
    if (!choice->is_combined()) break;
    // Candidates of other sources keep their confidence and source; only their place score is
    // renewed.
    if (is_ours(*choice)) {
      const CONFIDENCE confidence = lp_candidate_confidence(pack, letter, *choice, context, region);
      choice_source_set(*choice, CHOICE::RCOMBA);
      choice->confidence = static_cast<i16>(confidence.value / 10);
      choice->class_code = static_cast<u16>(amm_class(confidence));
    }
    set_second_score(pack, place, *choice);
  }
  const auto is_there = [&](const CHOICE& answer) {
    for (const CHOICE* choice : letter.candidates) {
      if (!choice->is_combined()) return false;
      // The loop above has already turned our candidates into RCOMBA. A known code from another
      // source therefore does not keep the classifiers' answer with the same codes from being
      // added.
      if (choice->source == CHOICE::RCOMBA && choice_same_codes(*choice, answer)) return true;
    }
    return false;
  };
  for (const CHOICE* choice : letter.candidates)
    if (const CHOICE* answer = answer_to_combine(*choice); answer && !is_there(*answer))
      add_combined(pack, *answer, CHOICE::RCOMBA, letter, place, context, region);
  // Confidences were changed in place above, so the order of the front part may no longer fit
  // them.
  choice_list_resort_combined(letter.candidates);
}

// Scores given codes as if they were an answer and returns the entry in the letter's list. Unlike
// add_combined it computes no place score, and it passes on amm's class for either source.
CHOICE& lp_make_code_candidate(const LangPack& pack, const CHOICE& code, LETTER_REC& letter, const POLY_REGN& region) {
  const bool confirmed = letter_test_flags(letter, LETTER_REC::CONFIRMED_CLUMP);
  const CONFIDENCE confidence = lp_candidate_confidence(pack, letter, code, context_of(letter, region), region);
  return choice_list_add(letter.candidates, choice_init_combined_copy(code, confirmed ? CHOICE::RCOMBA : CHOICE::RCOMB,
                                                                      confidence.value, amm_class(confidence)));
}

void lp_settle_confidences(const POLY_REGN& region) {
  constexpr f64 ODDS = 1.5;  // counted in faces that the votes were not counted on
  for (const CLUMP* clump : region.clumps)
    for (const LETTER_REC* letter : clump->letters) {
      CHOICE* const best = letter->candidates.front();
      if (clump_space_kind(*clump) || !best || !is_ours(*best)) continue;
      const f64 share = share_of_confidence(best->confidence * 10);
      best->confidence = static_cast<i16>(confidence_of_share(ODDS * share / (1 + (ODDS - 1) * share)) / 10);
    }
}

// --- Candidates that no classifier may have named ---

bool letter_add_variant_code(const LangPack& pack, u16 code, LETTER_REC& letter, i32 font, const POLY_REGN& region) {
  // The variant borrows score and rank from this answer. Once one of zlv is found, csel's no
  // longer replace it, though a later one of zlv does.
  const CHOICE* like = nullptr;  // the last answer of zlv, else of csel
  for (const CHOICE* choice : letter.candidates) {
    // Also ends the search for candidates of several codes that merely begin with this one.
    if (choice_code(*choice, 0) == code) return false;
    if (choice->source == CHOICE::ZLV || (choice->source == CHOICE::CSEL && !(like && like->source == CHOICE::ZLV)))
      like = choice;
  }
  if (!like) return false;
  CHOICE variant = *like;
  choice_set_code(variant, code);
  // An invented answer must not count as the classifier's first one, so it moves to rank 1 with a
  // score one worse, which stops rising at 124.
  if (variant.rank == 0) {
    variant.rank = 1;
    if (variant.score < 124) ++variant.score;
  }
  // The answer joins the list before it is combined, so that the votes read from the letter
  // include it.
  const CHOICE& added = choice_list_add(letter.candidates, variant);
  const int source = letter_has_flagged_clump(letter, region.clumps) ? CHOICE::RCOMBA : CHOICE::RCOMB;
  add_combined(pack, added, source, letter, {letter, font, region}, context_of(letter, region), region);
  return true;
}

bool letter_add_shape_variants(const LangPack& pack, LETTER_REC& letter, i32 font, const POLY_REGN& region) {
  // The letters are noted before anything is added, so a variant added below cannot call for
  // another one.
  bool q = false, v = false, l = false, misplaced_D = false;
  for (const CHOICE* choice : letter.candidates) {
    q |= is_single(*choice, 'q');
    v |= is_single(*choice, 'v');
    l |= is_single(*choice, 'l');  // many faces have one stroke for both
    misplaced_D |= is_single(*choice, 'D') && choice->test(CHOICE::BadSL);
  }
  // Each result has its own variable because a chain of || over the calls would stop at the first
  // variant added.
  const bool g_added = q && letter_add_variant_code(pack, 'g', letter, font, region);
  const bool y_added = v && letter_add_variant_code(pack, 'y', letter, font, region);
  const bool I_added = l && letter_add_variant_code(pack, 'I', letter, font, region);
  const bool p_added = misplaced_D && letter_add_variant_code(pack, 'p', letter, font, region);
  return g_added || y_added || I_added || p_added;
}

// --- Comparing ---

bool lp_same_reading(const CHOICE* a, const CHOICE* b) {
  if (!a || !b) return false;
  if (choice_same_codes(*a, *b)) return true;
  if (a->count != 1 || b->count != 1) return false;
  const auto both_in = [&](std::u16string_view group) {
    return group.find(a->codes[0]) != group.npos && group.find(b->codes[0]) != group.npos;
  };
  const auto wants_other_cut = [](const CHOICE& choice) {
    return choice.codes[0] == CODE_JOIN || choice.codes[0] == CODE_SPLIT;
  };
  return both_in(u"O0") || both_in(u"1Il") || both_in(u"i\u00a1") ||
         (is_single(*a, CODE_REJECT) && wants_other_cut(*b)) || (is_single(*b, CODE_REJECT) && wants_other_cut(*a));
}

// Decides whether amm's second choice may stand against the chosen candidate. Support from csel or
// pcc, or an amm answer that reads like the chosen one, settles it at once; otherwise the scores
// are compared.
bool lp_amm_confirms(const LETTER_REC& letter) {
  constexpr i8 NOT_COMPARABLE = 125;
  constexpr f32 FAR_OFF = 5;
  const CHOICE* best = letter.second_choice;
  if (!best) return false;
  if (!letter.chosen) return true;
  for (const CHOICE* choice : letter.candidates) {
    if (choice->is_combined()) continue;
    const bool is_trusted = choice->source == CHOICE::CSEL || choice->source == CHOICE::PCC;
    if (is_trusted && lp_same_reading(choice, best)) return true;
    if (choice->source == CHOICE::AMM && lp_same_reading(choice, letter.chosen)) return true;
  }
  if (letter.chosen->amm_score == NOT_COMPARABLE) return letter_test_flags(letter, LETTER_REC::MISPLACED);
  // The chosen candidate must be more than five times as far off: against a best score of 10, a 51
  // confirms and a 50 does not.
  return static_cast<f32>(letter.chosen->amm_score) > static_cast<f32>(best->score) * FAR_OFF;
}

// --- Words ---

void lp_rescore_word(const LangPack& pack, const WORD_ALT& word, int pass, const POLY_REGN& region, bool tidy,
                     bool mark) {
  // The pass limits how elaborate the segmentation score may be; a letter whose own kind is lower
  // keeps that.
  const int kind_cap = pass == 1 || pass == 5 ? 9 : pass == 3 ? 11 : pass == 7 || pass == 8 ? OWN_SEG_KIND : 3;
  for (CLUMP* clump : WORD_CLUMPS(word, region.clumps)) {
    if (clump_space_kind(*clump) != 0) continue;
    for (LETTER_REC* letter : clump->letters) {
      // Set before combining, since lp_make_combined_amm would otherwise return early for a letter
      // it has already done.
      if (mark) letter_set_flags(*letter, LETTER_REC::AMM_CONFIRMED);
      // The pass also caps the context: a letter of context 4 is scored as 2 in pass 2, and one of
      // context 1 stays at 1.
      lp_make_combined(pack, *letter, word.font_index, std::min(context_of(*letter, region), pass), region);
      if (tidy) lp_tidy_combined(pack, *letter, &word, word.font_index, region.clumps);
    }
  }
  // The neighbours' candidates take part in the scores, so that all must stand.
  for (CLUMP* clump : WORD_CLUMPS(word, region.clumps)) {
    if (clump_space_kind(*clump) != 0) continue;
    for (LETTER_REC* letter : clump->letters)
      lp_letter_seg_scores_at(pack, *letter, region, std::min(lp_seg_kind(*letter), kind_cap));
  }
}

void lp_rescore_letter(const LangPack& pack, const WORD_ALT& word, const POLY_REGN& region) {
  for (CLUMP* clump : WORD_CLUMPS(word, region.clumps)) {
    if (clump_space_kind(*clump) != 0) continue;
    for (LETTER_REC* letter : clump->letters) {
      // AMM_CONFIRMED is not set here, so letters already combined with amm are not scored again.
      // The tidying runs for all letters, as it depends on the word and its font.
      if (letter_has_flagged_clump(*letter, region.clumps))
        lp_make_combined_amm(pack, *letter, word.font_index, context_of(*letter, region), region);
      lp_tidy_combined(pack, *letter, &word, word.font_index, region.clumps);
    }
  }
}

// --- Looking through a list ---

CHOICE* lp_find_source_candidate(const CHOICE_LIST& list, int source) {
  // The first match in list order wins; with ANY_SOURCE that is simply the front, and an empty
  // list gives null.
  for (CHOICE* choice : list)
    if (source == ANY_SOURCE || choice->source == source) return choice;
  return nullptr;
}

// Skips candidates that begin with a wish to split, join or reject, as these name no letter.
CHOICE* lp_first_letter_candidate(const CHOICE_LIST& list, int source) {
  for (CHOICE* choice : list) {
    const u16 code = choice_code(*choice, 0);
    const bool is_letter = code != CODE_SPLIT && code != CODE_JOIN && code != CODE_REJECT;
    if (is_letter && (source == ANY_SOURCE || choice->source == source)) return choice;
  }
  return nullptr;
}

// Falls back to the argument itself, so the result may refer to the caller's object and must not
// be kept longer than that lives.
const CHOICE& lp_find_same_reading(const CHOICE_LIST& list, const CHOICE& choice) {
  for (const CHOICE* other : list)
    if (!other->is_combined() && choice_same_codes(*other, choice)) return *other;
  return choice;
}

}  // namespace zenk
