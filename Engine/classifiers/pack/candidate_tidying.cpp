// What look-alikes leave open is settled here: which answers of a classifier are kept at all, and which of several
// combined candidates.
#include <algorithm>
#include <array>
#include <bit>
#include <string_view>
#include <vector>

#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/one_stroke_letters.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

constexpr i32 POLISH = 16;
constexpr u16 L_WITH_STROKE = 322;

// Gives 0 for a candidate of several codes, so the comparisons with a letter or mark below fail
// for it and it is left in place.
u16 single_code(const CHOICE& choice) { return choice.count == 1 ? choice.codes[0] : 0; }

// --- Strokes ---

constexpr u32 ONE = 1, CAPITAL_I = 2, SMALL_L = 4, CROSSED = 8;
// One bit for each plain stroke and 0 for any other code. CROSSED does not come from here; it
// enters a mask only through the measured shape in lp_i1l_mask.
u32 stroke_of(u16 code) { return code == '1' ? ONE : code == 'I' ? CAPITAL_I : code == 'l' ? SMALL_L : 0; }

// A plain stroke falls when its own bit is missing from the mask, while 't' and the crossed l
// depend on whether the mask is CROSSED and nothing else. With mask 5, for '1' and 'l', an 'I' is
// contradicted and so is a crossed l, but a 't' is not.
bool contradicts(u16 code, u32 mask) {
  if (code == 't') return mask == CROSSED;
  if (code == L_WITH_STROKE) return mask != CROSSED;
  const u32 stroke = stroke_of(code);
  return stroke != 0 && !(mask & stroke);
}

// Takes out what `is_dropped` names, but never the last combined candidate.
template <class F>
std::vector<std::unique_ptr<CHOICE>> take_out(LETTER_REC& letter, F is_dropped) {
  // Ownership of what is removed passes to the caller, so a caller that ignores the result
  // destroys those candidates.
  std::vector<std::unique_ptr<CHOICE>> taken;
  for (SLIST_ITERATOR<CHOICE> at(letter.candidates); *at && at->is_combined();) {
    const CHOICE* next = letter.candidates.get_next(*at);
    // Tested before `is_dropped` is called, because some predicates change state or recode the
    // candidate; one that has to stay must not reach them.
    const bool is_last = *at == letter.candidates.front() && !(next && next->is_combined());
    if (is_last || !is_ours(**at) || !is_dropped(**at)) {
      ++at;
      continue;
    }
    taken.emplace_back(at.remove());
    // The letter's own pointers must not outlive a candidate that the caller may destroy.
    if (letter.chosen == taken.back().get()) letter.chosen = nullptr;
    if (letter.second_choice == taken.back().get()) letter.second_choice = nullptr;
  }
  return taken;
}

std::vector<std::unique_ptr<CHOICE>> settle_strokes(const LangPack& pack, LETTER_REC& letter, const WORD_ALT* word,
                                                    i32 font, bool has_crossed, const DLIST<CLUMP>& clumps) {
  // Shape is measured only for a whole letter within a word. In a numeric word '1' stays possible
  // whatever the shape says, provided that the votes allow it.
  const STROKE_TRUST trust = !word || letter_test_flags(letter, LETTER_REC::OF_PIECE) ? BY_VOTES
                             : word_alt_test_flag(*word, WORD_ALT::NUMERIC)           ? BY_SHAPE_OR_ONE
                                                                                      : BY_SHAPE;
  const u32 mask = lp_i1l_mask(pack, letter, trust, font, clumps);
  // The shape shows a crossed l that no combined candidate names. The first contradicted candidate
  // is then recoded to it instead of being taken out: from 'l', 'I' the 'l' becomes the crossed l
  // and only the 'I' goes.
  bool needs_crossed = mask == CROSSED && !has_crossed;
  return take_out(letter, [&](CHOICE& choice) {
    if (!contradicts(single_code(choice), mask)) return false;
    if (!needs_crossed) return true;
    choice_set_code(choice, L_WITH_STROKE);
    // The assignment also yields the false that keeps this candidate, and it ends the recoding, so
    // that later ones are dropped as usual.
    return needs_crossed = false;
  });
}

// --- Comma and full stop ---

struct MARK_EVIDENCE {
  i32 stop = 0, comma = 0;
  bool is_silent = true;
};

// Each of the five classifiers gives up to two points to either mark, by which of them it names
// and in what order. Full stop at rank 0 and comma at rank 1 become 1 and 2, which is vote 3: two
// points for the stop, one for the comma. Rejected answers count as well.
MARK_EVIDENCE weigh_marks(const LETTER_REC& letter) {
  // By vote: silent, stop alone, comma alone, stop first, comma first, both alike.
  constexpr std::array<i32, 6> FOR_STOP = {0, 2, 0, 2, 1, 2}, FOR_COMMA = {0, 0, 2, 1, 2, 2};
  constexpr std::array<int, 5> SOURCES = {CHOICE::CSEL, CHOICE::PCC, CHOICE::SISITS, CHOICE::ZLV, CHOICE::AMM};
  std::array<int, CHOICE::AMM + 1> stop{}, comma{};  // rank + 1, 0 when it is not named
  for (const CHOICE* choice : letter.candidates) {
    // Sources beyond AMM would index past the end of both arrays.
    if (choice->is_combined() || choice->source > CHOICE::AMM) continue;
    if (single_code(*choice) == '.') stop[choice->source] = choice->rank + 1;
    if (single_code(*choice) == ',') comma[choice->source] = choice->rank + 1;
  }
  MARK_EVIDENCE evidence;
  for (const int source : SOURCES) {
    const std::size_t at = static_cast<std::size_t>(source);
    const int rank_of_stop = stop[at], rank_of_comma = comma[at];
    const std::size_t vote = rank_of_stop == rank_of_comma  ? (rank_of_stop != 0 ? 5 : 0)
                             : rank_of_comma < rank_of_stop ? (rank_of_comma != 0 ? 4 : 1)
                                                            : (rank_of_stop != 0 ? 3 : 2);
    evidence.stop += FOR_STOP[vote];
    evidence.comma += FOR_COMMA[vote];
    evidence.is_silent &= vote == 0;
  }
  return evidence;
}

void settle_marks(LETTER_REC& letter) {
  const auto [stop, comma, is_silent] = weigh_marks(letter);
  if (is_silent) return;
  // A mark goes only when it trails by two points or more. One classifier with the comma before
  // the stop and another with the comma alone give 1 to 4, so the stop goes; 1 to 2 leaves both.
  const u16 dropped = stop < comma - 1 ? '.' : comma < stop - 1 ? ',' : 0;
  if (dropped) take_out(letter, [&](const CHOICE& choice) { return single_code(choice) == dropped; });
}

// --- Pruning ---

// The letter looks like an at-sign: it reaches below the baseline and above the capitals, and nothing lies in its
// holes.
bool is_hollow_at_sign(const LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  const CLUMP* clump = letter.first_clump;
  // Heights grow downwards. The top may lie up to two units below the capital line and still pass.
  return clump && letter.box.y1 > clump->baseline && letter.box.y0 < clump->cap_line + 3 &&
         lp_letter_stats(letter, clumps).islands == 0;
}

// Sets the Rej flag on one classifier's answers at a time. One object has to serve all sources of
// a letter, with CSEL before ZLV, since what is learnt from csel's at-sign decides about zlv's
// answer.
class PRUNING {
 public:
  PRUNING(const LangPack& pack, LETTER_REC& letter, const DLIST<CLUMP>& clumps)
      : pack_(pack), letter_(letter), clumps_(clumps) {}

  void prune(int source) {
    const LP_PRUNE_TABLE& table = pack_.prune_tables[source];
    if (table.empty()) return;
    // Everything starts out rejected and the steps below lift the flag again, so flags of an
    // earlier run have no effect. A source with an empty table keeps the flags it has.
    reject_all(source, true);
    i32 kept_rank = 0;
    for (CHOICE* first : letter_.candidates) {
      if (first->is_combined() || first->source != source) continue;
      // Besides the first answer, a kept later one that reads the same serves as a reference with
      // its own row. If 'O' leads and '0' at rank 1 is near enough, answers close to '0' are kept
      // too.
      const bool is_reference = first->rank == 0 || (first->rank <= kept_rank && !first->test(CHOICE::Rej));
      if (!is_reference) continue;
      first->set(CHOICE::Rej, false);
      const u16 code = single_code(*first);
      if (source == CHOICE::CSEL && code == '@') hollow_at_sign_ = is_hollow_at_sign(letter_, clumps_);
      if (source == CHOICE::ZLV && code == 0xa9 && hollow_at_sign_) {
        first->set(CHOICE::Rej);
        continue;
      }
      const i32 row = LangPackClassOf(pack_, *first);
      // Without a row there is nothing to measure by, so all answers of this source are kept; a
      // '6' is treated the same way.
      if (row < 0 || row >= std::ssize(table) || code == '6') return reject_all(source, false);
      keep_near(*first, table, table[row], kept_rank);
    }
  }

 private:
  void reject_all(int source, bool on) {
    for (CHOICE* choice : letter_.candidates)
      if (!choice->is_combined() && choice->source == source) choice->set(CHOICE::Rej, on);
  }

  // Lifts the rejection of later answers that trail the first one by no more than their class may.
  void keep_near(const CHOICE& first, const LP_PRUNE_TABLE& table, const LP_PRUNE_ROW& row, i32& kept_rank) {
    // A class that lists no others keeps no later answers at all; its general allowance is not
    // consulted.
    if (row.listed.empty()) return;
    for (CHOICE* later : letter_.candidates) {
      if (later->is_combined() || later->source != first.source || !later->test(CHOICE::Rej) || later->rank < 1)
        continue;
      const i32 other = LangPackClassOf(pack_, *later);
      if (other < 0 || other >= std::ssize(table)) {
        // An answer whose class has no row stays rejected, except amm's crossed l behind a plain
        // 'l'.
        const bool is_crossed_l = single_code(*later) == L_WITH_STROKE && single_code(first) == 'l';
        if (first.source == CHOICE::AMM && is_crossed_l) later->set(CHOICE::Rej, false);
        continue;
      }
      // The binary search needs `listed` in ascending order, and `allowances` has to run parallel
      // to it. With 3 and 8 listed, class 8 takes the second allowance and class 5 the general
      // one.
      const auto listed = std::ranges::lower_bound(row.listed, other);
      const bool is_listed = listed != row.listed.end() && *listed == other;
      const i32 allowance = is_listed ? row.allowances[listed - row.listed.begin()] : row.allowance;
      // A larger score is a worse one. With a first score of 20 and an allowance of 10, a 30 is
      // kept and a 31 is not; an equal score of 20 stays rejected as well.
      if (later->score - first.score > allowance || later->score <= first.score) continue;
      later->set(CHOICE::Rej, false);
      if (lp_same_reading(&first, later)) kept_rank = later->rank;
    }
  }

  const LangPack& pack_;
  LETTER_REC& letter_;
  const DLIST<CLUMP>& clumps_;
  bool hollow_at_sign_ = false;
};

// Dirt or a broken edge makes a small letter as tall as its capital. Where one stands behind a small letter, a word may
// want that, for a little less.
void offer_small_twin(LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  constexpr i16 LESS = 5000, SURE = -1000;
  const CHOICE* top = letter.candidates.front();
  if (!top || !is_ours(*top) || !ChrUIsUpper(single_code(*top)) || !is_alike_in_both_cases(single_code(*top))) return;
  const CLUMP* before = letter.first_clump ? clumps.get_prev(letter.first_clump) : nullptr;
  const LETTER_REC* neighbour = before && !clump_space_kind(*before) ? before->letters.front() : nullptr;
  const CHOICE* beside = neighbour ? neighbour->candidates.front() : nullptr;
  // The letter before must itself be read as a small one with fair confidence, otherwise its size
  // says nothing about this letter.
  if (!beside || !beside->is_combined() || beside->confidence < SURE || !ChrUIsLower(choice_code(*beside, 0))) return;
  const u16 small = ChrUConv2Lower(single_code(*top));
  // The lower bound also keeps the difference within 16 bits.
  const i16 score = static_cast<i16>(std::max<int>(top->confidence - LESS, NO_CONFIDENCE / 10));
  for (CHOICE* choice : letter.candidates) {
    if (!choice->is_combined() || single_code(*choice) != small) continue;
    // An existing small candidate can only gain here. Its place in the list may change with that,
    // hence the new sorting.
    choice->confidence = std::max(choice->confidence, score);
    choice_list_resort_combined(letter.candidates);
    return;
  }
  CHOICE twin = *top;
  choice_set_code(twin, small);
  twin.confidence = score;
  choice_list_add(letter.candidates, twin);
}

}  // namespace

// Settles digits, then strokes, then marks, and looks at the small twin last, when the front of
// the list is final. It relies on the combined candidates standing before those of the
// classifiers.
void lp_tidy_combined(const LangPack& pack, LETTER_REC& letter, const WORD_ALT* word, i32 font,
                      const DLIST<CLUMP>& clumps) {
  letter_set_flags(letter, LETTER_REC::DIGIT_DROPPED, false);
  bool has_stroke = false, has_mark = false, has_crossed = false, has_digit = false;
  for (const CHOICE* choice : letter.candidates) {
    if (!choice->is_combined()) break;
    const u16 code = single_code(*choice);
    has_stroke |= stroke_of(code) != 0 || (code == 't' && pack.current_language == POLISH);
    has_mark |= code == ',' || code == '.';
    has_crossed |= code == L_WITH_STROKE;
  }
  const auto is_later_digit = [&](const CHOICE& choice) {
    const u16 code = single_code(choice);
    // The exchange lets the first digit through and remembers it, so of '8', 'B', '3' only the '3'
    // is dropped.
    return code >= '0' && code <= '9' && std::exchange(has_digit, true);
  };
  if (!take_out(letter, is_later_digit).empty()) letter_set_flags(letter, LETTER_REC::DIGIT_DROPPED);

  std::vector<std::unique_ptr<CHOICE>> contradicted;
  if (has_stroke) contradicted = settle_strokes(pack, letter, word, font, has_crossed, clumps);
  if (has_mark) settle_marks(letter);
  // A dictionary may still want them.
  for (std::unique_ptr<CHOICE>& choice : contradicted) {
    // They return with the lowest confidence, and only after the marks are settled, so they stay
    // available without competing with what was kept.
    choice->confidence = NO_CONFIDENCE / 10;
    choice_list_add(letter.candidates, std::move(choice));
  }
  offer_small_twin(letter, clumps);
}

// Votes come first: a stroke stays when it has at most one vote less than the strongest. Votes of
// 3, 1 and 2 for '1', 'I' and 'l' give mask 5; no votes at all give 7. Only a mask with 'I' beside
// another stroke goes on to the measured shape.
u32 lp_i1l_mask(const LangPack& pack, const LETTER_REC& letter, STROKE_TRUST trust, i32 font,
                const DLIST<CLUMP>& clumps) {
  std::array<u32, 16> by_source{};
  // The bits are gathered by source, so a classifier that names the same stroke twice still has
  // one vote for it.
  for (const CHOICE* choice : letter.candidates)
    if (!choice->is_combined()) by_source[choice->source & 15u] |= stroke_of(single_code(*choice));
  std::array<int, 3> votes{};
  for (const u32 strokes : by_source)
    for (std::size_t i = 0; i < votes.size(); ++i) votes[i] += strokes >> i & 1;
  u32 mask = 0;
  for (std::size_t i = 0; i < votes.size(); ++i)
    if (votes[i] >= std::ranges::max(votes) - 1) mask |= 1u << i;

  const bool has_capital_beside_others = mask == 3 || mask == 6 || mask == 7;
  if (!has_capital_beside_others || trust == BY_VOTES) return mask;
  const bool polish = pack.current_language == POLISH;
  const I2COORD slant = fontstat_slant_pair(fontstat_get(page_fonts(), font));
  u32 shape = letter_stroke_top_class(letter, slant, polish, clumps);
  if (shape == 0 && !polish) return mask;  // nothing could be measured
  if (trust == BY_SHAPE_OR_ONE) shape |= ONE;
  // The shape can only narrow what the votes left, apart from CROSSED, which no vote can set. Mask
  // 6 with shape 5 leaves 4, the 'l'.
  return shape & (mask | CROSSED);
}

// Goes down three levels: outlines, the holes in them and the islands in those holes. A ring
// around a dot has one hole and one island.
LETTER_STATS lp_letter_stats(const LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  LETTER_STATS stats;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps)) {
    ++stats.clumps;
    for (const POLY_STEP* outline : clump->outlines) {
      ++stats.outlines;
      for (const POLY_BASE* hole : outline->children) {
        ++stats.holes;
        stats.islands += hole->children.size();
      }
    }
  }
  return stats;
}

void prune_cls_chs(const LangPack& pack, LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  PRUNING pruning(pack, letter, clumps);
  for (int source = CHOICE::CSEL; source <= CHOICE::AMM; ++source) pruning.prune(source);
  if (debug_window_active(langpack_window, &letter.box))
    debug_window_printf(langpack_window, &letter.box, "\nFinished prune_cls_chs:  %s\n",
                        letter_print_candidates(letter).c_str());
}

}  // namespace zenk
