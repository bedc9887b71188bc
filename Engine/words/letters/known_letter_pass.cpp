#include "Engine/words/letters/known_letter_pass.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/clump_merging.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/outlines/chop_lists.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_reading.h"
#include "Engine/blocking/records/line_blocking.h"
#include "Engine/chop/chain_chopper.h"
#include "Engine/chop/chop_point_finder.h"
#include "Engine/chop/search/letter_chopping.h"
#include "Engine/chop/separation_chopper.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/words/letters/prechop.h"
#include "Engine/words/search/spelling.h"
#include "host/page/letters.h"

namespace zenk {

namespace {

using KNOWN = KNOWN_LETTER_BOX;
using STORE = BOX_GRID<const KNOWN>;
using MATCH = GRID_MATCH<const KNOWN>;

constexpr i32 NEAR = 3;  // pixels

LETTER_REC& letter_of(const CLUMP& clump) { return *clump.letters.front(); }
u16 chosen_code(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  return letter && letter->chosen ? choice_code(*letter->chosen, 0) : u16{0};
}
i32 end_of(const KNOWN& known) { return known.left + known.width; }
bool share_a_box(const KNOWN& a, const KNOWN& b) { return a.left == b.left && a.width == b.width; }

void take_known(LETTER_REC& letter, const KNOWN& known) {
  letter_choose_code(letter, known.code);
  letter_set_flags(letter, LETTER_REC::KNOWN);
  letter_set_flags(letter, LETTER_REC::WITH_SERIF, known.attributes & LETTER_SERIF);
  letter_set_flags(letter, LETTER_REC::WITHOUT_SERIF, known.attributes & LETTER_SANS_SERIF);
}

class KNOWN_LETTERS_OF_REGION {
 public:
  KNOWN_LETTERS_OF_REGION(POLY_REGN& region, const STORE& store, KNOWN_LETTER_MODE mode, PRECHOP_COUNTS& counts)
      : region_(region), store_(store), cuts_(mode == KNOWN_LETTER_MODE::CUT), counts_(counts) {}

  void run() {
    for (CLUMP* clump = region_.clumps.front(); clump; clump = region_.clumps.get_next(clump)) {
      if (engine_state().cancelled()) return;
      if (!is_letter(clump)) {
        if (clump_test_flags(*clump, CLUMP::LINE_END)) before_.reset();
        continue;
      }
      clump = handle(*clump);
    }
  }

 private:
  CLUMP* next_letter(const CLUMP& clump) const {
    CLUMP* next = region_.clumps.get_next(&clump);
    return is_letter(next) ? next : nullptr;
  }
  MATCH look_up(const CLUMP& clump, const I2BOX* before) const {
    const CLUMP* next = next_letter(clump);
    return grid_neighbours_b(store_, clump.box, before, next ? &next->box : nullptr);
  }
  bool nearly_touches(CLUMP& left, const CLUMP& right) const {
    return right.box.x0 - left.box.x1 < NEAR && clump_gap(left, right, {0, -1}) < NEAR;
  }
  void read(LETTER_REC& letter) const {
    classset_classify_line_letter(classifier_set(), letter, 0, region_);
    lp_letter_seg_scores(language_pack(), letter, region_);
  }

  // The last clump that it has dealt with.
  CLUMP* handle(CLUMP& clump) {
    LETTER_REC& letter = letter_of(clump);
    if (letter_test_flags(letter, LETTER_REC::FORCED)) {
      if (cuts_) count_marked_clump(clump, region_.clumps.get_next(&clump), counts_);
      if (const KNOWN* known = grid_neighbours_b(store_, clump.box, nullptr, nullptr).first) take_known(letter, *known);
      before_ = clump.box;
      return &clump;
    }
    if (clump_test_flags(clump, CLUMP::LETTER_LIKE)) {
      before_ = clump.box;
      return &clump;
    }
    const I2BOX* before = before_ ? &*before_ : nullptr;
    MATCH match = look_up(clump, before);
    CLUMP* next = next_letter(clump);
    if (!match.first && !cuts_ && next && nearly_touches(clump, *next)) {
      // What this clump lacks the next one may have taken.
      match = look_up(*next, &clump.box);
      letter_set_flags(letter_of(*next), LETTER_REC::KNOWN, false);
    }
    before_ = clump.box;
    if (!match.first || known_letter_exception(clump, next, match)) return &clump;
    go_on_behind(clump, *match.first);
    return take(clump, match);
  }
  void go_on_behind(const CLUMP& clump, const KNOWN& known) {
    before_ = clump.box;
    before_->x1 = static_cast<i16>(std::max<i32>(before_->x1, end_of(known)));
  }

  // Readings of one mark that known letters are given for in another way.
  static bool known_letter_exception(const CLUMP& clump, const CLUMP* next, const MATCH& match) {
    constexpr u8 IGNORED = 0x80;
    const u16 code = chosen_code(clump);
    if (match.first->confidence & IGNORED) return true;
    if (code == '.' && next && chosen_code(*next) == '2') return true;
    return match.second && code == 'V' && (match.first->code == '\\' || match.second->code == '/');
  }

  bool reads(const CLUMP& clump, u16 code) const {
    return cuts_ ? chosen_code(clump) == code : letter_has_code_from_other_source(letter_of(clump), code, CHOICE::ZLV);
  }

  // The last clump of those that the first known letter covers.
  CLUMP& end_of_run(CLUMP& clump, MATCH& match) const {
    CLUMP* last = &clump;
    while (CLUMP* next = next_letter(*last)) {
      if (next->box.x0 >= clump.box.x0) {
        const MATCH own = look_up(*next, &last->box);
        if (own.first == match.first) {
          const KNOWN* following = match.second ? match.second : own.second;
          const bool is_settled = last == &clump && following && reads(clump, match.first->code) &&
                                  reads(*next, following->code) &&
                                  (cuts_ || letter_test_flags(letter_of(*next), LETTER_REC::KNOWN));
          if (is_settled) {
            match.second = nullptr;
            break;
          }
        } else if (cuts_ || own.first || !is_stray(*last, *next)) {
          break;
        }
      }
      last = next;
    }
    return *last;
  }
  // A piece without a known letter of its own, nearer to what stands before it than to what follows.
  bool is_stray(CLUMP& last, const CLUMP& next) const {
    const CLUMP* after = next_letter(next);
    return nearly_touches(last, next) && (!after || next.box.x0 - last.box.x1 <= after->box.x0 - next.box.x1);
  }

  CLUMP* take(CLUMP& clump, MATCH& match) {
    CLUMP& last = end_of_run(clump, match);
    const bool is_alone = &last == &clump;
    if (match.second && share_a_box(*match.first, *match.second)) {
      CLUMP *first = &clump, *rest = nullptr;
      if (last.box.x1 - end_of(*match.first) > NEAR)
        if (const std::optional<PIECE_PAIR> pieces = split_to_known_boxes(clump, *match.first, *match.first, false))
          first = pieces->left, rest = pieces->right;
      return &known_box_multi_code(*first, rest ? rest : region_.clumps.get_next(&last), match);
    }
    if (!is_alone) {
      CLUMP* joined = join(clump, last, *match.first);
      if (!joined) return &last;
      const MATCH whole = look_up(*joined, nullptr);
      return split_in_two(*joined, whole);
    }
    if (match.second) return split_in_two(clump, match);
    ++counts_.kept;
    counts_.width_sum += letter_of(clump).box.width();
    take_known(letter_of(clump), *match.first);
    return &clump;
  }

  CLUMP* join(CLUMP& clump, CLUMP& last, const KNOWN& known) {
    std::unique_ptr<LETTER_REC> letter = letter_free_standing(clump, region_.clumps.get_next(&last), region_.clumps);
    if (!letter) return nullptr;
    read(*letter);
    // An apostrophe behind an "r" looks like an "e" when the two are taken as one.
    if (letter->chosen && choice_code(*letter->chosen, 0) == 'e' && chosen_code(clump) == 'r' &&
        chosen_code(last) == '\'')
      return nullptr;
    take_known(*letter, known);
    ++counts_.split;
    return &letter_merge_clumps(std::move(letter), region_.clumps);
  }

  // The left piece: the right one is dealt with next, and may hold more letters.
  CLUMP* split_in_two(CLUMP& clump, const MATCH& match) {
    if (!match.first || !match.second) return &clump;
    const std::optional<PIECE_PAIR> pieces =
        split_to_known_boxes(clump, *match.first, *match.second, match.candidates.size() > 2);
    if (!pieces) return &clump;
    go_on_behind(*pieces->left, *match.first);
    return pieces->left;
  }

  // --- Cutting between two known letters ---

  struct TARGET {
    const KNOWN &left, &right;
    bool forced;  // take the first cut there is
  };
  struct BEST_CUT {
    std::unique_ptr<TRIAL_PIECES> pieces;
    PIECE_PAIR pair{};
    i32 score = 0;
  };

  // `left` and `right` are the same one where only what lies behind it is to come off.
  std::optional<PIECE_PAIR> split_to_known_boxes(CLUMP& clump, const KNOWN& left, const KNOWN& right, bool forced) {
    const i32 left_end = end_of(left), right_start = &left == &right ? left_end : right.left;
    const CLUMP* next = region_.clumps.get_next(&clump);
    if (!next || (is_letter(next) && clump.box.x1 - next->box.x0 > std::max(right_start - next->box.x0, 0)))
      return std::nullopt;
    const i32 lo = std::min(left_end, right_start), hi = std::max(left_end, right_start);
    const TARGET target{left, right, forced};
    std::optional<PIECE_PAIR> pieces = separate(clump, lo, hi);
    if (!pieces) pieces = cut(clump, lo, hi, target);
    if (!pieces) return std::nullopt;
    ++counts_.join;
    take_known(letter_of(*pieces->left), left);
    if (&left != &right) take_known(letter_of(*pieces->right), right);
    return pieces;
  }

  std::optional<PIECE_PAIR> separate(CLUMP& clump, i32 lo, i32 hi) {
    std::optional<CHOP_CUT> division = sepchop_find(letter_of(clump), region_.clumps);
    if (!division) return std::nullopt;
    const i32 from = division->point.x, to = from + division->vector.x;
    if (std::min(std::max(from, to), hi) - std::max(std::min(from, to), lo) < 0) return std::nullopt;
    CLUMP* right = sepchop_apply(clump, std::move(*division), region_.clumps);
    if (!right || !is_letter(&clump) || !is_letter(right)) return std::nullopt;
    read(letter_of(clump));
    read(letter_of(*right));
    return PIECE_PAIR{&clump, right};
  }

  std::optional<PIECE_PAIR> cut(CLUMP& clump, i32 lo, i32 hi, const TARGET& target) {
    BEST_CUT best;
    find_postponed_cuts(clump);
    for (POLY_STEP* outline : clump.outlines) {
      outline_chop_list(*outline).sort(compare_chop_pts);
      for (CHOP_PT* chop : outline_chop_list(*outline)) {
        if (!is_chain_start(*chop) || !chain_lies_between(*chop, lo - NEAR, hi + NEAR)) continue;
        try_known_cut(clump, *chop, target, best);
        if (best.pieces && (target.forced || best.score >= 0)) break;
      }
      if (best.pieces && (target.forced || best.score >= 0)) break;
    }
    if (!best.pieces) return std::nullopt;
    POLY_BASE* above = clump.outlines.front()->parent ? clump.outlines.front()->parent : &region_;
    line_install_pieces(*best.pieces, clump, region_.clumps, above->children, above);
    return best.pair;
  }

  void try_known_cut(CLUMP& clump, CHOP_PT& chop, const TARGET& target, BEST_CUT& best) const {
    OWNED_DLIST<CHOP_PT> chain;
    copy_chop_chain(chop, chain);
    auto pieces = std::make_unique<TRIAL_PIECES>();
    const std::optional<PIECE_PAIR> pair =
        clump_cut_at_chops(clump, chain, clump_slant(clump), region_.clumps, *pieces);
    if (!pair || !is_letter(pair->left) || !is_letter(pair->right)) return;
    i32 score = 0;
    bool says_so = true;
    for (const auto& [piece, known] : {std::pair{pair->left, &target.left}, std::pair{pair->right, &target.right}}) {
      if (piece->line_link) clump_adjust_baseline(*piece, *piece->line_link->owner);
      read(letter_of(*piece));
      score += letter_of(*piece).confidence;
      says_so &= chosen_code(*piece) == known->code;
    }
    if (says_so) score = 0;
    if (!best.pieces || score > best.score) best = {std::move(pieces), *pair, score};
  }

  // --- Several codes in one place ---

  // The last clump of those that spell them now.
  CLUMP& known_box_multi_code(CLUMP& first, CLUMP* end, const MATCH& match) {
    const std::vector<u16> codes = known_box_codes(match);
    CLUMP* before = region_.clumps.get_prev(&first);
    const auto start = [&]() -> CLUMP& { return before ? *region_.clumps.get_next(before) : *region_.clumps.front(); };
    const auto last = [&]() -> CLUMP& { return end ? *region_.clumps.get_prev(end) : *region_.clumps.back(); };
    std::unique_ptr<WORD_CHOICE> reading = spell_word_choice(codes, first, end);
    const auto is_chosen = [](const WORD_ENTRY& entry) { return entry.letter && entry.letter->chosen == entry.choice; };
    if (reading && (reading->entries.size() == codes.size() || std::ranges::all_of(reading->entries, is_chosen)))
      return last();
    if (!chop_word(codes, first, end, {classifier_set(), language_pack(), region_})) return last();
    reading = spell_word_choice(codes, start(), end);
    if (!reading) return last();
    std::vector<std::unique_ptr<LETTER_REC>> wholes;
    for (const WORD_ENTRY& entry : reading->entries) {
      if (!entry.letter || !entry.choice) continue;
      const u16 code = choice_code(*entry.choice, 0);
      if (entry.letter->clump_count > 1) {
        std::unique_ptr<LETTER_REC> whole =
            letter_free_standing(*entry.letter->first_clump, entry.letter->end_clump, region_.clumps);
        if (!whole) continue;
        letter_copy_choices(*entry.letter, *whole);
        take_known(*whole, *match.first);
        letter_choose_code(*whole, code);
        wholes.push_back(std::move(whole));
      } else {
        take_known(*entry.letter, *match.first);
        letter_choose_code(*entry.letter, code);
      }
    }
    reading.reset();  // merging ends the letters that it names
    for (std::unique_ptr<LETTER_REC>& whole : wholes) letter_merge_clumps(std::move(whole), region_.clumps);
    return last();
  }

  POLY_REGN& region_;
  const STORE& store_;
  const bool cuts_;
  PRECHOP_COUNTS& counts_;
  std::optional<I2BOX> before_;  // of the letter before, in the same line
};

}  // namespace

void known_letter_pass(POLY_REGN& region, const STORE& store, KNOWN_LETTER_MODE mode, PRECHOP_COUNTS& counts) {
  if (grid_is_built(store)) KNOWN_LETTERS_OF_REGION(region, store, mode, counts).run();
}

std::vector<u16> known_box_codes(const MATCH& match) {
  constexpr std::size_t MOST = 6;
  std::vector<u16> codes;
  if (match.first) codes.push_back(match.first->code);
  if (match.second) codes.push_back(match.second->code);
  for (const KNOWN* other : match.candidates)
    if (match.first && other != match.first && other != match.second && share_a_box(*other, *match.first) &&
        codes.size() < MOST)
      codes.push_back(other->code);
  return codes;
}

}  // namespace zenk
