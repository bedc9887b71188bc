/*
 * Scores how surely a letter is cut rightly, once for the letter itself and once against what
 * follows it. Votes of the classifiers, gaps, widths and flags are each reduced to a small digit,
 * the digits are packed into a key, and a decision table of the language pack answers for the
 * class of the letter. lp_seg_kind picks the pair of tables by how far recognition has come, and
 * the lesser of the two answers becomes the confidence of the letter. The answers depend on
 * candidates, flags and neighbours as they are at the time, so they must be asked again when those
 * change.
 */
#include "Engine/classifiers/pack/segmentation_scores.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/word_clumps.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/chop/separation_chopper.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/gap_scores.h"
#include "Engine/classifiers/pack/table_keys.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

// These numbers select tables in the pack and cannot be changed alone. From 6 on the tables come
// in pairs, the letter's own at the even number and NEXT at the odd one, which is what lets
// callers use `kind & ~1` and `kind | 1`. Tables 0 to 3 are two more such pairs, for clumps that
// are LETTER_LIKE.
enum SEG_TABLE : int {
  WIDTH_IN_FONT = 4,
  WIDTH_WITHOUT_FONT = 5,
  FIRST_BY_PCC = 6,
  NEXT_BY_PCC = 7,
  BEFORE_CUTS = 8,  // and NEXT of it; so with the others
  LATER = 10,
  CONFIRMED = 12,
};
constexpr int NEXT = 1;

// --- Parts of the keys ---

bool flag(const LETTER_REC& letter, u32 mask) { return letter_test_flags(letter, mask); }

// The choice that was settled on, else the first candidate, else a reject, so callers need no test
// for a letter without candidates.
const CHOICE& chosen_of(const LETTER_REC& letter) {
  if (letter.chosen) return *letter.chosen;
  return letter.candidates.empty() ? choice_fallback_reject() : *letter.candidates.front();
}

bool is_space(const LETTER_REC& letter) { return letter.first_clump && clump_space_kind(*letter.first_clump) != 0; }

// The neighbours of a letter; null at the ends of a word.
LETTER_REC* left_neighbour(const LETTER_REC& letter) {
  if (!letter.first_clump) return nullptr;
  const auto& ending = letter.first_clump->ending_letters;
  // Several letters may end at this clump. The first one with candidates is taken, since one
  // without has nothing to say as a neighbour.
  const auto left = std::ranges::find_if(ending, [](const LETTER_REC* other) { return !other->candidates.empty(); });
  return left == ending.end() || is_space(**left) ? nullptr : *left;
}
LETTER_REC* right_neighbour(const LETTER_REC& letter) {
  LETTER_REC* right = letter.end_clump ? letter_first_main(letter.end_clump->letters) : nullptr;
  return right && !is_space(*right) ? right : nullptr;
}

// Rounds the gap to halves of the unit: 0 below a quarter of it, 1 below three quarters, 2 below
// one and a quarter, 3 from there on. With a unit of 10, a gap of 5 gives 1.5 and so 1, and a gap
// of 15 gives 3.5 and so 3. The lower limit of 2 keeps a zero or tiny unit from blowing up the
// quotient.
i32 gap_bucket(i32 gap, f32 unit) {
  return std::clamp(static_cast<i32>(2 * static_cast<f32>(gap) / std::max(unit, 2.0f) + 0.5f), 0, 3);
}

// The smaller of the gaps beside a letter, as `measure(left, right)` gives them. Where no letter follows there is room.
template <class MEASURE>
i32 nearest_gap(const LETTER_REC& letter, const POLY_REGN& region, MEASURE measure) {
  // A missing neighbour counts as a gap as wide as the x-height, and letters that overlap count as
  // a gap of 0.
  const i32 room = static_cast<i32>(region.x_height);
  const LETTER_REC *left = left_neighbour(letter), *right = right_neighbour(letter);
  return std::min(left ? std::max(measure(*left, letter), 0) : room,
                  right ? std::max(measure(letter, *right), 0) : room);
}

i32 gap_digit(const LETTER_REC& letter, const POLY_REGN& region) {
  const i32 gap = nearest_gap(
      letter, region, [](const LETTER_REC& left, const LETTER_REC& right) { return right.box.x0 - left.box.x1; });
  return gap_bucket(gap, region.median_measure);
}

// 0 to 2: the pass that made the letter; 3: it joins clumps that stand apart before any pass would.
i32 split_digit(const LETTER_REC& letter, const POLY_REGN& region) {
  // A pass above 2 counts as 2, because 3 is taken by the joins found below.
  if (letter.seg_pass > 0) return std::min<i32>(letter.seg_pass, 2);
  if (letter.clump_count < 2) return 0;
  const CLUMP* before = nullptr;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, region.clumps)) {
    // Only neighbouring clumps are compared, and there must be a real gap between them; those that
    // merely touch do not count.
    if (before && clump->box.x0 > before->box.x1) return 3;
    before = clump;
  }
  return 0;
}

// How much wider the letter is than its class should be.
i32 too_wide_digit(const LangPack& pack, const LETTER_REC& letter, i32 letter_class, const POLY_REGN& region) {
  if (letter_class < 0 || letter_class >= pack.class_count || !(region.x_height > 0)) return 0;
  // Entry 0 stands for all classes together, so each class lies one further on.
  const LP_WIDTH& usual = pack.widths[static_cast<std::size_t>(letter_class) + 1];
  if (!(usual.deviation > 0)) return 0;
  const f32 width = static_cast<f32>(letter.box.width()) / region.x_height;
  // Digit 1 begins at 1.5 deviations above the mean, 2 at 2.25 and 3 at 3. For a mean of 0.5 and a
  // deviation of 0.1, a letter 15 wide at an x-height of 20 measures 0.75, which is 2.5
  // deviations; the excess is about 2.33 and the digit 2. Narrow letters give 0.
  const f32 excess = ((width - usual.mean) / usual.deviation - 0.75f) * (4.0f / 3);
  return static_cast<i32>(std::clamp(excess, 0.0f, 3.0f));
}

// --- Look-ups ---

// Cuts and gaps were counted on Latin letters. Others ask as the one that is about as wide.
i32 class_of(const LangPack& pack, const CHOICE& choice) {
  constexpr u16 FIRST_GREEK = 0x370;
  constexpr std::u16string_view WIDE = u"жмфшщыюωЖМФШЩЫЮΩ";
  const u16 code = choice_code(choice, 0);
  if (code < FIRST_GREEK || !ChrUIsAlpha(code)) return LangPackClassOf(pack, choice);
  // Marks go first, so that an accented letter finds the twin of its plain form. One without a
  // Latin twin becomes 'm' when it is listed as wide and otherwise 'n'. As capitals these turn
  // into 'M' and 'H', for 'H' stands in for a capital of ordinary width.
  u16 latin = latin_twin(static_cast<char16_t>(letter_without_marks(code)));
  if (latin >= FIRST_GREEK) latin = WIDE.find(code) != WIDE.npos ? u'm' : u'n';
  if (ChrUIsUpper(code)) latin = latin == 'n' ? u16{'H'} : ChrUConv2Upper(latin);
  return LangPackClassOf(pack, choice_init(choice.source, 0, latin));
}

// The class of `choice` selects the tree, so the same key can be answered differently for
// different letters. `number` must have been made with the key layout of this very table; any
// other layout would ask about another case.
i32 ask(const LangPack& pack, int table, const CHOICE& choice, i32 second, u32 number, const LETTER_REC* letter) {
  return lp_ask(pack, {.kind = LP_QUESTION::SEGMENTATION,
                       .table = table,
                       .tree = class_of(pack, choice),
                       .second = second,
                       .key = number,
                       .letter = letter,
                       .choice = &choice});
}

// Text counts as touching, or as breaking, from 0.1 on. Just above that the answer moves over from the one without, so
// that a letter more or less on the page does not turn all scores over.
template <class ANSWER>
i32 blended(f32 share, ANSWER answer) {
  constexpr f32 BEGIN = 0.1f, END = 0.11f;
  const i32 value = answer(share > BEGIN);
  if (!(share > BEGIN && share < END)) return value;
  // Halfway through the band, at 0.105, answers of -400 without and -200 with give about -300.
  // Outside the band only one question is put to the pack.
  const i32 without = answer(false);
  return without + static_cast<i32>(static_cast<f32>(value - without) * ((share - BEGIN) / (END - BEGIN)));
}

// `number(breaks, touches)` makes the key.
template <class KEY>
i32 ask_of_region(const LangPack& pack, int table, const LETTER_REC& letter, const POLY_REGN& region, KEY number) {
  const CHOICE& chosen = chosen_of(letter);
  // The two blends are nested, so inside both bands `number` is called four times, once for each
  // pairing of breaks and touches. It should therefore do no more than pack digits that are
  // already known.
  return blended(region.joininess, [&](bool touches) {
    return blended(region.splittiness,
                   [&](bool breaks) { return ask(pack, table, chosen, 0, number(breaks, touches), &letter); });
  });
}

i32 score_by_amm(const LangPack& pack, const LETTER_REC& letter, int table) {
  const CHOICE& chosen = chosen_of(letter);
  // Without CONFIRMED_CLUMP the vote of amm is not looked up and the digit is 5. This is the whole
  // key, so nothing but the class and this one digit tells letters apart here.
  const int vote = flag(letter, LETTER_REC::CONFIRMED_CLUMP) ? lp_agreement(chosen, letter).amm : 5;
  return ask(pack, table, chosen, 0, key_of(key::CONFIRMED, {vote}), &letter);
}

// What a letter is taken for before it is cut.
struct REFERENCE {
  // Must stay the first member: the other two are initialised from it, and members are initialised
  // in the order of declaration. It is a reference and not a copy, so do not keep a REFERENCE
  // while the candidates of the letter change.
  const CHOICE& choice;
  i32 its_class;
  AGREEMENT votes;  // of csel and zlv

  REFERENCE(const LangPack& pack, const LETTER_REC& letter)
      : choice(letter_pcc_or_zlv_choice(letter)),
        its_class(class_of(pack, choice)),
        votes(lp_shape_agreement(choice, letter)) {}
};

i32 first_before_cuts(const LangPack& pack, LETTER_REC& letter, const REFERENCE& reference, const POLY_REGN& region) {
  const AGREEMENT& votes = reference.votes;
  const i32 width = too_wide_digit(pack, letter, reference.its_class, region);
  const u32 number =
      key_of(key::FIRST_BEFORE_CUTS, {votes.csel, votes.zlv, gap_digit(letter, region), split_digit(letter, region),
                                      width, flag(letter, LETTER_REC::JOIN_WANTED), flag(letter, LETTER_REC::MISPLACED),
                                      try_sepchop(letter, region.clumps)});
  // The tree belongs to what the letter was taken for before the cut, while the class of what is
  // chosen now goes along as `second`. The table can thus tell a letter whose reading has held
  // from one whose reading has changed.
  return ask(pack, BEFORE_CUTS, reference.choice, class_of(pack, chosen_of(letter)), number, &letter);
}

i32 next_before_cuts(const LangPack& pack, LETTER_REC& letter, const REFERENCE& reference, LETTER_REC* next,
                     const POLY_REGN& region) {
  // A space ends the word just as a missing letter does: the class stays -1 and the gap the
  // x-height.
  if (next && is_space(*next)) next = nullptr;
  const AGREEMENT& votes = reference.votes;
  AGREEMENT next_votes{.csel = 1, .zlv = 1};  // where the word ends nothing speaks for a join
  i32 next_class = -1, gap = static_cast<i32>(region.x_height);
  if (next) {
    const REFERENCE next_reference(pack, *next);
    next_votes = next_reference.votes;
    next_class = next_reference.its_class;
    // Measured to the clump at which the letter ends, where there is one, so the gap does not
    // depend on how `next` itself is made up. Overlap counts as 0.
    gap = std::max((letter.end_clump ? letter.end_clump->box.x0 : next->box.x0) - letter.box.x1, 0);
  }
  // Takes a pointer so that a missing neighbour simply answers no.
  const auto both = [&](u32 mask, const LETTER_REC* of) { return of && flag(*of, mask); };
  const u32 number =
      key_of(key::NEXT_BEFORE_CUTS,
             {votes.csel, votes.zlv, next_votes.csel, next_votes.zlv, gap_bucket(gap, region.median_measure),
              both(LETTER_REC::PCC_RESULT, &letter), both(LETTER_REC::PCC_RESULT, next),
              both(LETTER_REC::MISPLACED, &letter), both(LETTER_REC::MISPLACED, next)});
  return ask(pack, BEFORE_CUTS + NEXT, reference.choice, next_class, number, &letter);
}

i32 first_by_pcc(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region) {
  const CHOICE& chosen = chosen_of(letter);
  const u32 number =
      key_of(key::FIRST_BY_PCC, {lp_agreement(chosen, letter).pcc, std::min<i32>(letter.seg_pass, 3),
                                 flag(letter, LETTER_REC::JOIN_WANTED), flag(letter, LETTER_REC::MISPLACED),
                                 try_sepchop(letter, region.clumps)});
  return ask(pack, FIRST_BY_PCC, chosen, 0, number, &letter);
}

i32 next_by_pcc(const LangPack& pack, const LETTER_REC& letter, const POLY_REGN& region) {
  const CHOICE& chosen = chosen_of(letter);
  const u32 number =
      key_of(key::NEXT_BY_PCC, {lp_agreement(chosen, letter).pcc, gap_digit(letter, region),
                                flag(letter, LETTER_REC::PCC_RESULT), flag(letter, LETTER_REC::MISPLACED)});
  return ask(pack, NEXT_BY_PCC, chosen, 0, number, &letter);
}

// `table` is the even number of a pair. Below BEFORE_CUTS the vote of amm decides; past it, what
// is not LATER is taken for CONFIRMED, so a further pair of tables would need a branch of its own.
i32 first_score(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region, int table) {
  if (table == BEFORE_CUTS) return first_before_cuts(pack, letter, REFERENCE(pack, letter), region);
  if (table < BEFORE_CUTS) return score_by_amm(pack, letter, table);
  const AGREEMENT votes = lp_agreement(chosen_of(letter), letter);
  // Worked out before the question is put, because the key may be made up to four times while
  // these digits stay the same.
  const i32 split = split_digit(letter, region);
  const bool join = flag(letter, LETTER_REC::JOIN_WANTED), misplaced = flag(letter, LETTER_REC::MISPLACED),
             first = flag(letter, LETTER_REC::FIRST), separable = try_sepchop(letter, region.clumps);
  return ask_of_region(pack, table, letter, region, [&](bool breaks, bool touches) {
    return table == LATER
               ? key_of(key::FIRST_LATER, {votes.zlv, split, join, misplaced, first, breaks, touches, separable})
               : key_of(key::FIRST_CONFIRMED,
                        {votes.zlv, votes.amm, split, join, misplaced, first, breaks, touches, separable});
  });
}

// The counterpart of first_score for the odd number of a pair. Its keys hold the gap and
// PCC_RESULT where those of the letter itself hold the split, JOIN_WANTED and whether it can be
// separated.
i32 next_score(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region, int table) {
  if (table == BEFORE_CUTS + NEXT) return lp_neighbour_score(pack, letter, right_neighbour(letter), region);
  if (table < BEFORE_CUTS) return score_by_amm(pack, letter, table);
  const AGREEMENT votes = lp_agreement(chosen_of(letter), letter);
  const i32 gap = gap_digit(letter, region);
  const bool marked = flag(letter, LETTER_REC::PCC_RESULT), misplaced = flag(letter, LETTER_REC::MISPLACED),
             first = flag(letter, LETTER_REC::FIRST);
  return ask_of_region(pack, table, letter, region, [&](bool breaks, bool touches) {
    // The two layouts differ by the vote of amm, which only the table for confirmed letters has.
    return table == LATER + NEXT
               ? key_of(key::NEXT_LATER, {votes.zlv, gap, marked, misplaced, first, breaks, touches})
               : key_of(key::NEXT_CONFIRMED, {votes.zlv, votes.amm, gap, marked, misplaced, first, breaks, touches});
  });
}

void set_scores(LETTER_REC& letter, i32 first, i32 next) {
  letter.own_confidence = first;
  letter.next_confidence = next;
  // A letter is no surer than the less sure of its two scores.
  letter.confidence = std::min(first, next);
}

// How a width lies to what is usual: 0 and 6 as it should be, odd numbers too wide, even ones too narrow.
i32 width_digit(f32 difference, f32 spread) {
  // With a spread of 2, differences of 4, 6 and 8 give 1, 3 and 5, while -4 and -6 give 2 and 4.
  // The test is strict, so with a spread of 0 it never holds and a wider letter gives 5 at once.
  if (std::abs(difference) < 1.5f * spread) return 0;
  if (difference > 0) return difference < 2.5f * spread ? 1 : difference < 3.5f * spread ? 3 : 5;
  if (difference < 0) return difference > -2.5f * spread ? 2 : difference > -3.5f * spread ? 4 : 6;
  return 6;
}

}  // namespace

int lp_seg_kind(const LETTER_REC& letter) {
  // Tested before anything else, so a letter on such a clump needs neither CLASSIFIED nor
  // candidates to get its tables. The result is always the even number of a pair.
  if (letter.first_clump && clump_test_flags(*letter.first_clump, CLUMP::LETTER_LIKE))
    return flag(letter, LETTER_REC::FIRST) ? 0 : 2;
  if (!flag(letter, LETTER_REC::CLASSIFIED)) return BEFORE_CUTS;
  // The later tables ask for zlv's votes alone: on a letter that it has not read they would say the same of anything,
  // and of typed and worn letters csel knows better which are whole.
  const auto has_read = [&](int source) { return lp_find_source_candidate(letter.candidates, source) != nullptr; };
  if (!has_read(CHOICE::ZLV) || has_read(CHOICE::CSEL)) return BEFORE_CUTS;
  return flag(letter, LETTER_REC::CONFIRMED_CLUMP) ? CONFIRMED : LATER;
}

void lp_letter_seg_scores_at(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region, int kind) {
  if (kind >= OWN_SEG_KIND) kind = lp_seg_kind(letter);
  // Either number of a pair may be passed: 12 and 13 both lead to tables 12 and 13. The pair
  // BEFORE_CUTS is handled here so that both scores share one REFERENCE and the votes are gathered
  // once.
  if ((kind & ~1) == BEFORE_CUTS) {
    const REFERENCE reference(pack, letter);
    const i32 first = first_before_cuts(pack, letter, reference, region);
    return set_scores(letter, first, next_before_cuts(pack, letter, reference, right_neighbour(letter), region));
  }
  const i32 first = first_score(pack, letter, region, kind & ~1);
  set_scores(letter, first, next_score(pack, letter, region, kind | 1));
}

void lp_letter_seg_scores(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region) {
  // Asks the tables for uncut letters whatever the flags of the letter say.
  lp_letter_seg_scores_at(pack, letter, region, BEFORE_CUTS);
}

void lp_letter_seg_scores_pair(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region) {
  // Uses the pair of tables that rests on the vote of pcc, which lp_seg_kind never selects.
  set_scores(letter, first_by_pcc(pack, letter, region), next_by_pcc(pack, letter, region));
}

i32 lp_letter_seg_score(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region) {
  const int kind = lp_seg_kind(letter);
  // Same tables and same minimum as lp_letter_seg_scores_at with the letter's own kind, but the
  // result is only returned and the confidences in the letter are not set. Adding NEXT is enough,
  // since the kind is even.
  return std::min(first_score(pack, letter, region, kind), next_score(pack, letter, region, kind + NEXT));
}

// Lets the caller say which letter follows, which need not be the one that right_neighbour would
// find. Null or a space stands for the end of the word.
i32 lp_neighbour_score(const LangPack& pack, LETTER_REC& letter, LETTER_REC* next, const POLY_REGN& region) {
  return next_before_cuts(pack, letter, REFERENCE(pack, letter), next, region);
}

// Holds what is the same for every reading of one letter in one font, so that lp_second_score can
// go through many choices without measuring again. It refers to the letter and does not copy it,
// so the letter must outlive it.
LETTER_PLACE::LETTER_PLACE(const LETTER_REC& of, i32 in_font, const POLY_REGN& region)
    : letter(of),
      font(in_font),
      gap([&] {
        const i32 nearest = nearest_gap(of, region, [&](const LETTER_REC& left, const LETTER_REC& right) {
          return gap_with_slant(left, in_font, right, in_font, region.clumps);
        });
        const f32 letter_gap = fontstat_gap_estimate_b(page_fonts(), in_font);
        // Where the font has no estimate of its own, the gap is measured against that of the
        // region.
        return gap_bucket(nearest, letter_gap != 0 ? letter_gap : region.median_measure);
      }()),
      split(split_digit(of, region)) {}

i32 lp_second_score(const LangPack& pack, const LETTER_PLACE& place, const CHOICE& choice) {
  const LETTER_REC& letter = place.letter;
  const FONTSTAT_TABLE& fonts = page_fonts();
  // Font 0 means that no font is known; then there is no usual width to look up.
  const FONT_MEASURE usual =
      place.font ? fontstat_class_width(fonts, fonts.classes.find(choice_codes(choice)), place.font) : FONT_MEASURE{};
  const u32 number = key_of(
      key::WIDTH, {width_digit(static_cast<f32>(letter.box.width()) - usual.mean, usual.sd), place.gap, place.split,
                   flag(letter, LETTER_REC::JOIN_WANTED), choice.test(CHOICE::BadSL), flag(letter, LETTER_REC::FIRST)});
  // Without a spread the width says nothing reliable, so another table answers, though the key is
  // laid out the same way. A letter 23 wide, where 20 with a spread of 2 is usual, is 1.5 spreads
  // off and asks WIDTH_IN_FONT with width digit 1.
  return ask(pack, usual.sd != 0 ? WIDTH_IN_FONT : WIDTH_WITHOUT_FONT, choice, 0, number, &letter);
}

void lp_group_letter_scores(const LangPack& pack, CLUMP& clump, const POLY_REGN& region) {
  if (clump_space_kind(clump) != 0) return;
  for (LETTER_REC* letter : clump.letters) lp_letter_seg_scores_at(pack, *letter, region);
}

void lp_word_letter_scores(const LangPack& pack, const WORD_ALT& word, const POLY_REGN& region) {
  // Goes by the clumps and not by the letters of the word, so all letters listed at those clumps
  // are scored, alternatives included.
  for (CLUMP* clump : WORD_CLUMPS(word, region.clumps)) lp_group_letter_scores(pack, *clump, region);
}

}  // namespace zenk
