/*
 * Finds pairs of lines that reach into each other and either folds them into one or moves clumps
 * between them. Readings are marked and letters counted first, because the overlap of a pair
 * depends on whether the lower line has letters. For each line the best partner behind it is
 * sought, a verdict is formed from overlap, heights, gaps and kinds of characters, and the verdict
 * selects the change. A region is swept again while repairs outnumber the folds that were cut
 * apart. Clumps are walked from left to right, so the lists must be in that order.
 */
#include "Engine/blocking/lines/line_repair.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_split_merge.h"
#include "host/text/characters.h"

namespace zenk {

// --- Two lines ---

f64 line_pair_overlap(f64 x, const BK_LINE& a, const BK_LINE& b, const BK_REGN& text) {
  // From the head of `b` to the foot of `a`, with y growing downwards: a baseline at 100 with
  // descenders of 10 ends at 110, and a baseline at 130 with capitals of 30 begins at 100, so the
  // overlap is 10. Lines that stand apart give a negative value.
  const f64 lowest = base_curve_y_at(a.owner->base_curve, x) + text_size_of(a, text).descender;
  // An empty line takes this way too, so below there is at least one clump to begin with.
  if (b.alnum_count > 0 || b.clumps.empty())
    return lowest - (base_curve_y_at(b.owner->base_curve, x) - text_size_of(b, text).cap);
  // Marks have no levels of their own.
  const auto distance = [x](const CLUMP* clump) { return std::abs((clump->box.x0 + clump->box.x1) / 2 - x); };
  const CLUMP* nearest = b.clumps.front();
  for (const CLUMP* clump : b.clumps)
    if (distance(clump) < distance(nearest)) nearest = clump;
  return lowest - nearest->box.y0;
}

namespace {

struct CHARACTER_COUNTS {
  i32 digits = 0, times = 0, letters = 0, others = 0;  // `times`: x and X, which stand between numbers

  i32 text() const { return letters + digits; }
  i32 all_but_digits() const { return others + times + letters; }
};

CHARACTER_COUNTS count_characters(const BK_LINE& line) {
  constexpr std::u16string_view LIKE_LETTERS = u"()[]{}+";
  CHARACTER_COUNTS counts;
  for (const CLUMP* clump : line.clumps) {
    // The first character of the first reading of the first letter speaks for the whole clump. A
    // clump without a reading is sorted by reads_as_alnum alone.
    const LETTER_REC* letter = clump->letters.front();
    const CHOICE* reading = letter ? letter->candidates.front() : nullptr;
    const u16 code = reading ? choice_code(*reading, 0) : 0;
    if (!reading)
      ++(reads_as_alnum(*clump) ? counts.letters : counts.others);
    else if (ChrUIsDigit(code))
      ++counts.digits;
    else if (code == 'x' || code == 'X')
      ++counts.times;
    else if ((!ChrUIsPunct(code) && !reading->test(CHOICE::BadSL)) ||
             LIKE_LETTERS.find(static_cast<char16_t>(code)) != LIKE_LETTERS.npos)
      ++counts.letters;
    else
      ++counts.others;
  }
  return counts;
}

// Calls visit(clump, next) wherever, from left to right, a clump of one line follows one of the other; ends when that
// answers false.
template <class VISIT>
bool for_each_change(const BK_LINE& a, const BK_LINE& b, VISIT visit) {
  // Both lists are merged by left edges, and on a tie `a` comes first. With clumps of `a` at 10
  // and 50 and one of `b` at 30, the calls are for 10 and 30, then for 30 and 50. If one line is
  // empty there is no call, and the answer is true.
  const CLUMP *left = a.clumps.front(), *right = b.clumps.front(), *before = nullptr;
  bool was_of_a = false;
  while (left || right) {
    const bool is_of_a = left && (!right || left->box.x0 <= right->box.x0);
    const CLUMP* const clump = is_of_a ? left : right;
    if (before && is_of_a != was_of_a && !visit(*before, *clump, is_of_a)) return false;
    (is_of_a ? left : right) = is_of_a ? a.clumps.get_next(left) : b.clumps.get_next(right);
    before = clump, was_of_a = is_of_a;
  }
  return true;
}

// Which of two lines is the text, and which one holds what stands higher or lower in it.
bool first_is_main(const BK_LINE& a, f64 a_height, const CHARACTER_COUNTS& in_a, const BK_LINE& b, f64 b_height,
                   const CHARACTER_COUNTS& in_b) {
  constexpr f64 COUNT_RATIO = 2, HEIGHT_RATIO = 1.25;
  // More than twice as many, and with a count of 2 or less at least four times: 7 against 3 is
  // enough, 5 against 2 is not, 8 against 2 is.
  const auto has_many_more = [](i32 many, i32 few) {
    return static_cast<f32>(many) > dblmuldbl(COUNT_RATIO, few) && (few > 2 || many >= 4 * few);
  };
  const i32 a_count = a.clumps.size(), b_count = b.clumps.size();
  if (has_many_more(a_count, b_count)) return true;
  if (has_many_more(b_count, a_count)) return false;
  // Against a height of 20 only what lies between 25 and 31.25 counts; beyond that the height does
  // not decide.
  const auto is_larger = [](f64 large, f64 small) {
    return HEIGHT_RATIO * small < large && large < HEIGHT_RATIO * HEIGHT_RATIO * small;
  };
  if (is_larger(a_height, b_height)) return true;
  if (is_larger(b_height, a_height)) return false;
  if (in_a.digits > 0 && in_b.digits > 0 && (in_a.times > 0) != (in_b.times > 0)) return in_a.times > 0;
  // The line with more other characters for each digit is the text, and a tie goes to the first.
  // Multiplying crosswise avoids a division by zero digits, and 64 bits hold the products.
  return static_cast<i64>(in_b.all_but_digits()) * in_a.digits <= static_cast<i64>(in_a.all_but_digits()) * in_b.digits;
}

PAIR_VERDICT line_pair_roles(const BK_LINE& a, const BK_LINE& b, const BK_REGN& text) {
  const CHARACTER_COUNTS in_a = count_characters(a), in_b = count_characters(b);
  i32 level = 0, b_higher = 0, b_lower = 0;
  // Each change from one line to the other casts one vote on how `b` stands to `a`, so long runs
  // of one line do not weigh more than short ones.
  for_each_change(a, b, [&](const CLUMP& before, const CLUMP& next, bool next_is_of_a) {
    const auto middle = [](const CLUMP& clump) { return (clump.baseline + clump.x_line) / 2; };
    // A clump is higher if its baseline lies above the middle of the other's x-height: with a
    // baseline at 100 and an x line at 80 that middle is 90, so a baseline at 85 is higher.
    const bool next_is_higher = next.baseline < middle(before), next_is_lower = before.baseline < middle(next);
    if (!next_is_higher && !next_is_lower)
      ++level;
    else
      ++(next_is_higher != next_is_of_a ? b_higher : b_lower);
    return true;
  });
  const bool mostly_marks_in_a = in_a.others > in_a.text(), mostly_marks_in_b = in_b.others > in_b.text();
  if (first_is_main(a, text_size_of(a, text).x, in_a, b, text_size_of(b, text).x, in_b)) {
    // One direction must outweigh all other votes together. A line mostly of marks is not moved as
    // a whole: if it stands higher some of its clumps may go, if lower it stays.
    if (b_lower > level + b_higher) return mostly_marks_in_b ? PAIR_VERDICT::LEAVE : PAIR_VERDICT::LOWER_TO_FIRST;
    if (b_higher > level + b_lower)
      return mostly_marks_in_b ? PAIR_VERDICT::SOME_TO_FIRST : PAIR_VERDICT::HIGHER_TO_FIRST;
    return PAIR_VERDICT::LEAVE;
  }
  // Here the second line is the text, so `b` standing lower means that the clumps of `a` stand
  // higher in it.
  if (b_lower > level + b_higher)
    return mostly_marks_in_a ? PAIR_VERDICT::SOME_TO_SECOND : PAIR_VERDICT::HIGHER_TO_SECOND;
  if (b_higher > level + b_lower) return mostly_marks_in_a ? PAIR_VERDICT::LEAVE : PAIR_VERDICT::LOWER_TO_SECOND;
  return PAIR_VERDICT::LEAVE;
}

// Whether the letters of two lines take turns without lying over each other.
bool interleave(const BK_LINE& a, const BK_LINE& b, f64 x_height) {
  constexpr f64 MOST_GAP = 0.75, MOST_OVERLAP = 0.25;
  bool last_was_far = false;
  return for_each_change(a, b, [&](const CLUMP& before, const CLUMP& next, bool) {
    // At an x-height of 20 a gap up to 15 is near. One far change is allowed, two in a row end the
    // walk.
    const bool is_near = next.box.x0 - before.box.x1 <= MOST_GAP * x_height;
    if (!is_near && last_was_far) return false;
    last_was_far = !is_near;
    // Neighbours may overlap by a quarter of the x-height, or by more if the left one is itself no
    // higher than that.
    return !is_near || before.box.x1 - next.box.x0 <= MOST_OVERLAP * x_height ||
           before.box.height() <= MOST_OVERLAP * x_height;
  });
}

// Two cells of a table may hold each other's commas, as one stands half a line lower. Their letters are far apart, so
// only the marks may change places.
PAIR_VERDICT judge_cells(const BK_LINE& a, const BK_LINE& b, f64 least_gap) {
  struct SPAN {
    // `from` beyond `to` means that no letter was found, which are_cells tests before it uses the
    // span.
    i32 from = 32767, to = -32767;
  };
  const auto letters_of = [](const BK_LINE& line) {
    SPAN span;
    for (const CLUMP* clump : line.clumps)
      if (reads_as_alnum(*clump))
        span = {std::min<i32>(span.from, clump->box.x0), std::max<i32>(span.to, clump->box.x1)};
    return span;
  };
  const auto has_mark_in = [](const BK_LINE& line, const SPAN& span) {
    return std::ranges::any_of(line.clumps, [&span](const CLUMP* clump) {
      return !reads_as_alnum(*clump) && clump->box.x0 > span.from && clump->box.x1 < span.to;
    });
  };
  const SPAN in_a = letters_of(a), in_b = letters_of(b);
  // The larger beginning less the smaller end is the gap: 100 to 200 and 260 to 400 leave 60.
  // Lines whose letters overlap give a negative number and are no cells.
  const bool are_cells = in_a.from <= in_a.to && in_b.from <= in_b.to &&
                         std::max(in_a.from, in_b.from) - std::min(in_a.to, in_b.to) > least_gap;
  if (!are_cells) return PAIR_VERDICT::LEAVE;
  // Marks of `b` among the letters of `a` are dealt with first; those the other way round have to
  // wait for another verdict.
  if (has_mark_in(b, in_a)) return PAIR_VERDICT::SOME_TO_FIRST;
  return has_mark_in(a, in_b) ? PAIR_VERDICT::SOME_TO_SECOND : PAIR_VERDICT::LEAVE;
}

// Commas whose heads a rule has taken with it: nothing but small marks, each beside a letter and at its foot.
bool are_marks_at_feet(const BK_LINE& marks, const BK_LINE& line, const LETTER_HEIGHTS& size) {
  constexpr f64 MOST_HEIGHT = 0.7, MOST_GAP = 0.75, MOST_DEPTH = 0.25;  // x-heights
  constexpr int FEW = 4;
  if (marks.clumps.size() > FEW || line.alnum_count == 0) return false;
  // With no marks at all this would be true, so the line must have clumps; RegionRepair sees to
  // that through may_change.
  return std::ranges::all_of(marks.clumps, [&](const CLUMP* mark) {
    const I2BOX& box = mark->box;
    // Measured from the baseline to the top of the mark. At an x-height of 20 the mark must be
    // lower than 14, begin within 5 of the baseline, and have a letter at least 20 high less than
    // 15 away.
    const f64 depth = box.y0 - base_curve_y_at(line.owner->base_curve, box.x0);
    const bool is_at_feet = box.height() < MOST_HEIGHT * size.x && std::abs(depth) < MOST_DEPTH * size.x;
    return is_at_feet && std::ranges::any_of(line.clumps, [&](const CLUMP* letter) {
             const i32 gap = -letter->box.h_overlap(box);
             return gap >= 0 && gap < MOST_GAP * size.x && letter->box.height() >= size.x;
           });
  });
}

// Marks that hang below letters of the other line, such as commas.
PAIR_VERDICT judge_clumps_below(const BK_LINE& a, const BK_LINE& b) {
  bool any_inside = false, any_outside = false;
  const CLUMP* first = b.clumps.front();
  for (const CLUMP* clump : a.clumps) {
    const I2BOX& box = clump->box;
    // Clumps beyond the ends of `b` are not judged, but they turn folding into moving only some
    // clumps.
    if (box.x0 < b.left || box.x1 > b.right) {
      any_outside = true;
      continue;
    }
    while (first && first->box.x1 <= box.x0) first = b.clumps.get_next(first);
    bool hangs = false;
    for (const CLUMP* letter = first; letter && letter->box.x0 < box.x1 && !hangs; letter = b.clumps.get_next(letter)) {
      // Taken from the letter's own levels: with its top at 100 and a rise of 10, the clump must
      // begin at 115 or lower.
      const i32 rise = letter->x_line - letter->cap_line;
      hangs = letter->box.x1 > box.x0 && letter->box.y0 + rise <= box.y1 && letter->box.y0 + rise * 3 / 2 <= box.y0;
    }
    // A single clump within the line that hangs below no letter is enough to leave the pair alone.
    if (!hangs) return PAIR_VERDICT::LEAVE;
    any_inside = true;
  }
  if (!any_inside) return PAIR_VERDICT::LEAVE;
  return any_outside ? PAIR_VERDICT::SOME_TO_SECOND : PAIR_VERDICT::FOLD;
}

}  // namespace

PAIR_VERDICT line_pair_verdict(f64 overlap, const BK_LINE& a, const BK_LINE& b, const BK_REGN& text) {
  constexpr f64 LEAST_PART = 0.75, MOST_GAP = 0.75, MOST_OVERLAP = 0.25;
  constexpr int FEW_CLUMPS = 12;
  // The tests run from plain cases to doubtful ones, and the first that decides ends them.
  if (meet_at_step(a, b)) return PAIR_VERDICT::LEAVE;
  const LETTER_HEIGHTS first = text_size_of(a, text), second = text_size_of(b, text);
  // The overlap covers both x-heights, and neither of these exceeds the other's capitals: an
  // overlap of 22 with x-heights of 20 and 18 and capitals of 30 and 27 is one line.
  if (first.x <= overlap && second.x <= overlap && first.x <= second.cap && second.x <= first.cap)
    return PAIR_VERDICT::FOLD;
  if (are_marks_at_feet(a, b, second) || are_marks_at_feet(b, a, first)) return PAIR_VERDICT::FOLD;
  // Descenders of 8 and ascenders of 10 above the x-height need an overlap of more than 7.5, so
  // lines that barely touch do not pass.
  const auto reaches_past = [overlap](const LETTER_HEIGHTS& size) {
    return LEAST_PART * size.descender < overlap && LEAST_PART * (size.cap - size.x) < overlap;
  };
  const bool may_belong = reaches_past(first) && reaches_past(second) && first.x <= 2 * second.cap &&
                          second.x <= 2 * first.cap && std::min(a.clumps.size(), b.clumps.size()) <= FEW_CLUMPS;
  if (may_belong) {
    // Negative for a gap. At an x-height of 20, less than 15 apart or less than 5 shared counts as
    // end to end.
    const i32 common = std::min(a.right, b.right) - std::max(a.left, b.left);
    const bool end_to_end = -common < MOST_GAP * first.x && common < MOST_OVERLAP * first.x;
    // This answer is final even if it is LEAVE, whereas the tests for overlapping lines let the
    // pair go on to judge_clumps_below.
    if (end_to_end) return line_pair_roles(a, b, text);
    if (common > 0)
      if (const PAIR_VERDICT verdict = judge_cells(a, b, MOST_GAP * first.x); verdict != PAIR_VERDICT::LEAVE)
        return verdict;
    if (common > 0 && interleave(a, b, first.x))
      if (const PAIR_VERDICT verdict = line_pair_roles(a, b, text); verdict != PAIR_VERDICT::LEAVE) return verdict;
  }
  return judge_clumps_below(a, b);
}

// --- A region ---

namespace {

struct PARTNER {
  LINE_REC* line = nullptr;
  // Starts at 0, so that only a line with a true overlap can become the partner.
  f64 overlap = 0;
  PAIR_VERDICT verdict = PAIR_VERDICT::LEAVE;
};

class RegionRepair {
 public:
  RegionRepair(POLY_REGN& region, const BASELINE_FITTER& fit_baseline)
      : region_(region), text_(*blocking_of(region)), fit_baseline_(fit_baseline) {}

  i32 repair() {
    i32 total = 0;
    do {
      repairs_ = cuts_ = 0;
      sweep();
      if (repairs_ == 0) break;
      // The verdicts rest on the region's heights, which have to follow the changed lines before
      // the next sweep.
      bk_regn_height_stats(text_, region_);
      bk_regn_set_flag(text_, BK_REGN::SUBLINES_DONE, false);
      total += repairs_;
    } while (repairs_ > cuts_);
    return total;
  }

 private:
  // Such a line neither gives nor receives, as both the line and its partner are tested.
  static bool may_change(const LINE_REC& line) {
    return !line_test_flags(line, LINE_REC::KEEP) && !blocking_of(line).clumps.empty();
  }

  // Columns of a table can stand in each other's order: then a line is followed by one from the row above.
  bool stands_above(const BK_LINE& other, const BK_LINE& line) const {
    // The middle of the shared columns, or of the gap if there are none: 100 to 200 and 260 to 400
    // give 230.
    const f64 x = (std::max(line.left, other.left) + std::min(line.right, other.right)) * 0.5;
    return base_curve_y_at(other.owner->base_curve, x) < base_curve_y_at(line.owner->base_curve, x) -
                                                             text_size_of(line, text_).cap -
                                                             text_size_of(other, text_).descender;
  }

  // The line behind this one that it reaches into most.
  PARTNER partner_of(const LINE_REC& record) const {
    const BK_LINE& line = blocking_of(record);
    const f64 height = text_size_of(line, text_).x;
    PARTNER best;
    int left = FARTHEST_NEIGHBOUR;
    for (LINE_REC* other = region_.lines.get_next(&record); other && left > 0;
         other = region_.lines.get_next(other), --left) {
      const BK_LINE& next = blocking_of(*other);
      const f64 reach = height + text_size_of(next, text_).x;
      if (!may_change(*other) || next.left > line.right + reach || line.left - reach > next.right) continue;
      const f64 x = (std::max(line.left, next.left) + std::min(line.right, next.right)) * 0.5;
      const f64 overlap = line_pair_overlap(x, line, next, text_);
      // Tested before the verdict, which costs more. On a tie the line that comes first in the
      // list stays.
      if (overlap <= best.overlap || stands_above(next, line)) continue;
      if (const PAIR_VERDICT verdict = line_pair_verdict(overlap, line, next, text_); verdict != PAIR_VERDICT::LEAVE)
        best = {other, overlap, verdict};
    }
    return best;
  }

  void sweep() {
    for (LINE_REC* line = region_.lines.front(); line && !engine_state().cancelled();) {
      LINE_REC* const next = region_.lines.get_next(line);
      const PARTNER partner = may_change(*line) ? partner_of(*line) : PARTNER{};
      // If the partner reaches farther into a line behind it, this pair waits, so that the partner
      // can first be joined where it belongs more.
      if (!partner.line || partner.overlap < partner_of(*partner.line).overlap) {
        line = next;
      } else if (partner.verdict == PAIR_VERDICT::FOLD) {
        line = fold(*line, *partner.line);
      } else {
        // The partner may be deleted by the move, so the line behind it is fetched beforehand.
        LINE_REC* const following = next == partner.line ? region_.lines.get_next(next) : next;
        line = move_clumps(*line, partner) ? following : next;
      }
    }
  }

  // The line to go on with; null ends the sweep.
  LINE_REC* fold(LINE_REC& line, LINE_REC& other) {
    bk_line_merge(blocking_of(line), blocking_of(other), text_.spacing);
    region_delete_line(region_, other);
    LINE_REC* last = &line;
    i32 cut_off = 0;
    if (!blocking_of(line).baseboxes.empty() && fit_baseline_)
      while (LINE_REC* piece = fit_baseline_(*last)) last = piece, ++cut_off;
    // A fold that the fit has cut apart again does not count as a repair, or the sweeps might
    // repeat it without end.
    ++(cut_off == 0 ? repairs_ : cuts_);
    // The merged line stands at another height and may belong elsewhere in the list; the next line
    // is looked up only after that.
    order_lines_around(region_.lines, line);
    // Without a cut the same line is tried again with its new extent. With one cut the sweep goes
    // on behind the piece, with more it ends.
    if (cut_off == 0) return &line;
    return cut_off == 1 ? region_.lines.get_next(last) : nullptr;
  }

  // The line that has given all of its clumps goes. Whether that was the partner.
  bool move_clumps(LINE_REC& line, const PARTNER& partner) {
    BK_LINE &first = blocking_of(line), &second = blocking_of(*partner.line);
    i32 moved = 0;
    bool to_first = true;
    switch (partner.verdict) {
      case PAIR_VERDICT::LOWER_TO_FIRST:
        moved = bk_line_take_all_clumps(first, CLUMP::STOOD_LOWER, second);
        break;
      case PAIR_VERDICT::HIGHER_TO_FIRST:
        moved = bk_line_take_all_clumps(first, CLUMP::STOOD_HIGHER, second);
        break;
      case PAIR_VERDICT::SOME_TO_FIRST:
        moved = bk_line_take_interlopers(first, second);
        break;
      case PAIR_VERDICT::LOWER_TO_SECOND:
        moved = bk_line_take_all_clumps(second, CLUMP::STOOD_LOWER, first);
        to_first = false;
        break;
      case PAIR_VERDICT::HIGHER_TO_SECOND:
        moved = bk_line_take_all_clumps(second, CLUMP::STOOD_HIGHER, first);
        to_first = false;
        break;
      // Only SOME_TO_SECOND arrives here: sweep handles FOLD itself, and partner_of never returns
      // a line with LEAVE.
      default:
        moved = bk_line_take_interlopers(second, first);
        to_first = false;
    }
    // `back` is the same pair moved the other way. If it is among the last two counted moves, this
    // one still takes place but is not counted.
    const MOVE move{&first, &second, to_first}, back{&first, &second, !to_first};
    const bool counts = moved > 0 && std::ranges::find(last_moves_, back) == last_moves_.end();
    if (counts) {
      last_moves_ = {last_moves_[1], move};
      ++repairs_;
    }
    // The giver is deleted only if nothing is left in it. If that was the line itself, the sweep
    // goes on with the one it fetched earlier.
    LINE_REC& giver = to_first ? *partner.line : line;
    if (!blocking_of(giver).clumps.empty()) return false;
    region_delete_line(region_, giver);
    return to_first;
  }

  struct MOVE {
    // Only compared and never followed, since these lines may have been deleted in the meantime.
    const BK_LINE *first = nullptr, *second = nullptr;
    bool to_first = false;
    bool operator==(const MOVE&) const = default;
  };

  POLY_REGN& region_;
  BK_REGN& text_;
  const BASELINE_FITTER& fit_baseline_;
  i32 repairs_ = 0, cuts_ = 0;
  std::array<MOVE, 2> last_moves_;  // that counted; one that undoes them does not, so that the sweeps end
};

}  // namespace

i32 repair_region_lines(POLY_REGN& region, const BASELINE_FITTER& fit_baseline) {
  return RegionRepair(region, fit_baseline).repair();
}

i32 line_repair(std::span<POLY_REGN* const> regions, const BASELINE_FITTER& fit_baseline) {
  i32 repairs = 0;
  for (POLY_REGN* region : regions) {
    // All lines of the region are marked and counted before the repair begins, because each pair
    // needs the counts of both lines.
    for (LINE_REC* record : region->lines) {
      BK_LINE& line = blocking_of(*record);
      for (const CLUMP* clump : line.clumps)
        if (const LETTER_REC* letter = clump->letters.front())
          for (CHOICE* reading : letter->candidates) choice_mark_position_misfit(*reading, *letter);
      bk_line_count_alnum(line);
    }
    repairs += repair_region_lines(*region, fit_baseline);
  }
  return repairs;
}

}  // namespace zenk
