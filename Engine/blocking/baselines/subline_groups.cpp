#include "Engine/blocking/baselines/subline_groups.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "Core/ocrclass/records/letter.h"

namespace zenk {
namespace {

constexpr f64 LEAST_TOLERANCE = 2.1;    // pixels
constexpr i32 LEAST_SUPPORT = 10;       // score of a run that a line may be cut for
constexpr i32 SURE_LETTER = 9;          // weight of a letter that is known to stand on the baseline,
constexpr i32 TALL_LETTER = 3;          // and of one that is tall enough to be a letter
constexpr i32 ENOUGH_TALL_LETTERS = 4;  // make a baseline that can be trusted

std::size_t at(i32 i) { return static_cast<std::size_t>(i); }

const CHOICE* first_choice(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  return letter ? letter->candidates.front() : nullptr;
}

// --- Steps ---

// By how much the feet rise or fall from letter a to letter b, beside the skew.
f64 step_between(const LineGapRecord& a, const LineGapRecord& b, f64 skew) {
  return (b.box.y1 - a.box.y1) - (b.box.x0 - a.box.x0) * skew;
}

// The score of a run with those like it that stand further away from the step.
i32 support(BASEBOXES letters, const SUBLINES& sublines, i32 run, i32 direction, const STEP_LIMITS& limits) {
  i32 score = sublines[at(run)].score;
  for (i32 k = run + direction; k >= 0 && k < std::ssize(sublines) && score < LEAST_SUPPORT; k += direction) {
    const i32 left = std::min(k, run), right = std::max(k, run);
    const f64 step =
        step_between(*letters[at(sublines[at(left)].last())], *letters[at(sublines[at(right)].first)], limits.skew);
    if (direction < 0 ? step > limits.tolerance : step < 0) break;
    if (sublines[at(k)].kind == SublineGroup::STANDING && std::abs(step) <= limits.tolerance)
      score += sublines[at(k)].score;
  }
  return score;
}

i32 next_standing(const SUBLINES& sublines, i32 from) {
  while (from < std::ssize(sublines) && sublines[at(from)].kind != SublineGroup::STANDING) ++from;
  return from;
}

// Of the places between two runs the one with the widest gap.
CLUMP* widest_gap(BASEBOXES letters, const SUBLINES& sublines, i32 from, i32 to) {
  CLUMP* best = nullptr;
  i32 widest = std::numeric_limits<i32>::min();
  for (i32 k = from + 1; k <= to; ++k) {
    CLUMP& clump = *letters[at(sublines[at(k)].first)]->clump;
    const CLUMP& before = *letters[at(sublines[at(k - 1)].last())]->clump;
    const i32 gap = clump.box.x0 - before.box.x1;
    if (&clump == &before || gap <= widest) continue;
    widest = gap;
    best = &clump;
  }
  return best;
}

// --- Sets of runs ---

// The set of `a` joins that of `b`, whose number it takes. A set of unknown kind takes the other's.
void join_sublines(SUBLINES& sublines, i32 a, i32 b) {
  const i32 old_root = sublines[at(a)].root, root = sublines[at(b)].root;
  if (old_root == root) return;
  const SublineGroup first = sublines[at(old_root)], second = sublines[at(root)];
  const i32 kind = first.kind != SublineGroup::OPEN ? first.kind : second.kind;
  const i32 lowest = std::min(first.lowest, second.lowest);
  for (SublineGroup& run : sublines) {
    if (run.root != old_root && run.root != root) continue;
    if (run.kind == SublineGroup::OPEN) run.kind = kind;
    run.root = root;
    run.lowest = lowest;
  }
}

// How far the end of run a, moved by `drift`, lies from the start of run b. The last two letters of the one and the
// first two of the other are compared, so that one odd foot does no harm.
f64 subline_join_cost(BASEBOXES letters, const SUBLINES& sublines, f64 drift, i32 a, i32 b) {
  const SublineGroup &left = sublines[at(a)], &right = sublines[at(b)];
  const f64 x = drift + letters[at(left.last())]->residual;
  const f64 y = drift + letters[at(left.count > 1 ? left.last() - 1 : left.last())]->residual;
  const f64 u = letters[at(right.first)]->residual;
  const f64 v = letters[at(right.count > 1 ? right.first + 1 : right.first)]->residual;
  return std::min({std::abs(x - u), std::abs(y - u), std::abs(y - v), std::abs(x - v)});
}

// Joins runs at one height across what stands between them, the nearest first: a raised figure or a descender parts a
// baseline, and does not end it.
void bridge_sublines(BASEBOXES letters, SUBLINES& sublines, f64 tolerance) {
  const i32 count = static_cast<i32>(sublines.size());
  // drift[i]: by how much all runs before run i rise and fall within themselves.
  std::vector<f64> drift(sublines.size() + 1);
  for (std::size_t i = 0; i < sublines.size(); ++i)
    drift[i + 1] = drift[i] + sublines[i].end_level - sublines[i].start_level;
  const auto drift_between = [&](i32 a, i32 b) {
    const SublineGroup &first = sublines[at(a + 1)], &last = sublines[at(b - 1)];
    return b - a > 2 && first.root == last.root ? last.end_level - first.start_level : drift[at(b)] - drift[at(a + 1)];
  };

  for (i32 span = 2; span < count; ++span)
    for (i32 a = 0, b = span; b < count; ++a, ++b) {
      const SublineGroup &left = sublines[at(a)], &right = sublines[at(b)];
      const bool kinds_differ =
          left.kind != right.kind && left.kind != SublineGroup::OPEN && right.kind != SublineGroup::OPEN;
      if (left.root != a || right.lowest != b || kinds_differ) continue;
      const f64 cost = subline_join_cost(letters, sublines, drift_between(a, b), a, b);
      if (cost > tolerance) continue;
      const f64 other =
          b + 1 < count ? subline_join_cost(letters, sublines, drift_between(a, b + 1), a, b + 1) : 2 * cost + 1;
      if (cost <= other) join_sublines(sublines, a, b);
    }
}

// Which sets have a letter no further than the gap from those of the main one, or between them. Figures stand among
// each other; what hangs beside a word, with a space between, are asterisks.
std::vector<bool> stand_among(BASEBOXES letters, const SUBLINES& sublines, i32 main, f64 gap) {
  const auto set_of = [&sublines](const LineGapRecord& letter) { return sublines[at(letter.index)].root; };
  I2BOX word;
  for (const LineGapRecord* letter : letters)
    if (set_of(*letter) == main) word |= letter->box;
  std::vector<bool> are_among(sublines.size());
  for (const LineGapRecord* letter : letters)
    if (-letter->box.h_overlap(word) < gap) are_among[at(set_of(*letter))] = true;
  return are_among;
}

// The upper ring of a per cent sign, which its stroke runs under.
bool leans_over(BASEBOXES letters, std::size_t i) {
  return i + 1 < letters.size() && letters[i]->box.h_overlap(letters[i + 1]->box) > 0 &&
         letters[i + 1]->box.y1 > letters[i]->box.y1;
}

// Where most letters descend, as in old-style figures, their feet outnumber those on the baseline. That baseline runs
// above, and the tops of its letters do not: those of raised letters do.
i32 baseline_above(BASEBOXES letters, const SUBLINES& sublines, std::span<const i32> scores, i32 main) {
  constexpr f64 LEAST_SCORE = 0.25, SAME_TOPS = 0.15, DEEPEST = 0.6;  // heights in those of the main letters
  struct LEVEL {
    std::vector<f64> feet, tops;
    f64 foot = 0, top = 0;  // the middle ones
  };
  std::vector<LEVEL> levels(sublines.size());
  for (const SublineGroup& run : sublines)
    for (i32 i = run.first; i <= run.last(); ++i) {
      if (run.root != main && leans_over(letters, at(i))) continue;
      levels[at(run.root)].feet.push_back(letters[at(i)]->residual);
      levels[at(run.root)].tops.push_back(letters[at(i)]->residual - letters[at(i)]->box.height());
    }
  const auto middle = [](std::vector<f64>& values) {
    const auto at_middle = values.begin() + std::ssize(values) / 2;
    std::ranges::nth_element(values, at_middle);
    return *at_middle;
  };
  for (LEVEL& level : levels)
    if (!level.feet.empty()) level.foot = middle(level.feet), level.top = middle(level.tops);

  const LEVEL& below = levels[at(main)];
  const f64 height = below.foot - below.top;
  const std::vector<bool> is_among = stand_among(letters, sublines, main, height / 3);
  i32 found = main;
  for (i32 i = 0; i < std::ssize(levels); ++i) {
    const LEVEL& level = levels[at(i)];
    const f64 depth = below.foot - level.foot;
    if (level.feet.empty() || !is_among[at(i)] || scores[at(i)] < LEAST_SCORE * scores[at(main)] ||
        depth <= SAME_TOPS * height || depth > DEEPEST * height)
      continue;
    if (level.top >= below.top - SAME_TOPS * height && (found == main || scores[at(i)] > scores[at(found)])) found = i;
  }
  return found;
}

void chain_kind(SUBLINES& sublines, i32 kind) {
  i32 first = -1;
  for (i32 i = 0; i < std::ssize(sublines); ++i) {
    if (sublines[at(i)].root != i || sublines[at(i)].kind != kind) continue;
    if (first >= 0) join_sublines(sublines, first, i);
    first = i;
  }
}

}  // namespace

std::vector<LineGapRecord*> letters_of(const BK_LINE& line) { return {line.baseboxes.begin(), line.baseboxes.end()}; }

f64 subline_tolerance(BASEBOXES letters, f64 most) {
  most = std::max(most, LEAST_TOLERANCE);
  f64 sum = 0;
  i32 count = 0;
  for (std::size_t i = 1; i < letters.size(); ++i) {
    const f64 step = std::abs(letters[i]->residual - letters[i - 1]->residual);
    if (step <= 0 || 2 * step > most) continue;
    sum += step;
    ++count;
  }
  const f64 usual = count ? sum / count : 0;
  return std::min(std::max(4 * usual + 1, LEAST_TOLERANCE), most);
}

SUBLINES group_baseboxes(BASEBOXES letters, f64 tolerance) {
  SUBLINES sublines;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const f64 level = letters[i]->residual;
    const f64 before = i ? letters[i - 1]->residual : 0;
    const f64 to_last = i ? std::abs(before - level) : 0;
    const f64 to_second_last =
        i > 1 ? std::abs(letters[i - 2]->residual - level) : std::numeric_limits<f64>::infinity();
    const i32 count = sublines.empty() ? 0 : sublines.back().count;
    const bool starts_run = i == 0 || to_last > tolerance || (count == 1 && to_second_last < to_last) ||
                            (count >= 2 && to_second_last > 1.5 * tolerance);
    if (starts_run) {
      const i32 number = static_cast<i32>(sublines.size());
      sublines.push_back(
          {.first = static_cast<i32>(i), .start_level = level, .end_level = level, .root = number, .lowest = number});
    }
    SublineGroup& run = sublines.back();
    ++run.count;
    if (run.count == 2) run.start_level = (before + level) / 2;
    if (run.count >= 2) run.end_level = (before + level) / 2;
    letters[i]->index = run.root;
  }
  return sublines;
}

void classify_sublines(BASEBOXES letters, SUBLINES& sublines, i32 med_size) {
  constexpr i32 CLEAR_MAJORITY = 10;
  for (SublineGroup& run : sublines) {
    i32 standing = 0, descending = 0, standing_scores = 0, descending_scores = 0;
    for (const LineGapRecord* letter : letters.subspan(at(run.first), at(run.count))) {
      const CHOICE* choice = first_choice(*letter->clump);
      const i32 reading_score = choice ? choice->score : 0;
      if (letter->bottom_sure == BOTTOM_BASE) {
        ++standing;
        standing_scores += reading_score;
        const i32 height = letter->box.height();
        run.score += height < 0.7 * med_size ? 1 : height > 2 * med_size ? 3 : 2;
      } else if (letter->bottom_sure == BOTTOM_DESCENDER) {
        ++descending;
        descending_scores += reading_score;
      } else if (letter->bottom_sure == 0 && letter->bottom_class == BOTTOM_BASE) {
        ++run.score;
      }
    }
    if (standing > 0 && standing_scores < standing && standing > CLEAR_MAJORITY * descending)
      run.kind = SublineGroup::STANDING;
    else if (descending > 0 && descending_scores < descending && descending > CLEAR_MAJORITY * standing)
      run.kind = SublineGroup::DESCENDING;
  }
}

CLUMP* find_baseline_step(BASEBOXES letters, SUBLINES& sublines, const STEP_LIMITS& limits) {
  i32 i = next_standing(sublines, 0);
  for (i32 j = next_standing(sublines, i + 1); j < std::ssize(sublines); j = next_standing(sublines, j + 1)) {
    const LineGapRecord &a = *letters[at(sublines[at(i)].last())], &b = *letters[at(sublines[at(j)].first)];
    const f64 step = std::abs(step_between(a, b, limits.skew));
    if (step <= std::max(limits.tolerance, limits.least_step) || a.clump == b.clump) {
      i = j;
      continue;
    }
    // Across a wide gap fewer letters are enough.
    const i32 gap = b.box.x0 - a.box.x1;
    const i32 factor = gap > 2 * limits.letter_height ? 4 : gap > limits.letter_height ? 2 : 1;
    const i32 left = support(letters, sublines, i, -1, limits) * factor;
    const i32 right = support(letters, sublines, j, 1, limits) * factor;
    if (left >= LEAST_SUPPORT && right >= LEAST_SUPPORT) return widest_gap(letters, sublines, i, j);
    if (left >= right) {
      sublines[at(j)].kind = SublineGroup::OPEN;
    } else {
      sublines[at(i)].kind = SublineGroup::OPEN;
      j = i = next_standing(sublines, 0);
    }
  }
  return nullptr;
}

MAIN_SUBLINE choose_main_subline(BASEBOXES letters, SUBLINES& sublines, f64 tolerance, i32 min_size) {
  bridge_sublines(letters, sublines, tolerance);
  chain_kind(sublines, SublineGroup::STANDING);
  chain_kind(sublines, SublineGroup::DESCENDING);

  std::vector<i32> scores(sublines.size());
  i32 tall = 0;
  bool any_sure = false;
  for (const SublineGroup& run : sublines) {
    if (sublines[at(run.root)].kind == SublineGroup::DESCENDING) continue;
    const bool stands = sublines[at(run.root)].kind == SublineGroup::STANDING;
    for (const LineGapRecord* letter : letters.subspan(at(run.first), at(run.count))) {
      const bool is_sure = stands && letter->bottom_sure == BOTTOM_BASE, is_tall = letter->box.height() > min_size;
      any_sure |= is_sure;
      tall += !is_sure && is_tall;
      scores[at(run.root)] += is_sure ? SURE_LETTER : is_tall ? TALL_LETTER : 1;
    }
  }
  const auto best = std::ranges::max_element(scores);
  if (best != scores.end() && *best > 0) {
    const i32 main = static_cast<i32>(best - scores.begin());
    return {any_sure ? main : baseline_above(letters, sublines, scores, main), any_sure || tall >= ENOUGH_TALL_LETTERS};
  }
  return {sublines.empty() ? 0 : sublines.front().root, true};  // all descend
}

std::vector<LineGapRecord*> assign_baseline_roles(BASEBOXES letters, const SUBLINES& sublines, i32 main,
                                                  f64 tolerance) {
  std::vector<LineGapRecord*> on_baseline;
  const auto leave = [](LineGapRecord& letter, bool is_below) {
    letter.piece_state = is_below ? BELOW_BASELINE : ABOVE_BASELINE;
  };
  for (LineGapRecord* letter : letters) {
    letter->index = sublines[at(letter->index)].root;
    letter->piece_state = ON_BASELINE;
    if (letter->index == main)
      on_baseline.push_back(letter);
    else
      leave(*letter, letter->residual > 0);
  }
  if (on_baseline.size() < 3) return on_baseline;

  // A letter that juts out between its neighbours on the baseline does not stand on it.
  LineGapRecord* least_odd = nullptr;
  std::vector<LineGapRecord*> kept;
  for (std::size_t i = 0; i < on_baseline.size(); ++i) {
    LineGapRecord& letter = *on_baseline[i];
    f64 from_last = i ? on_baseline[i - 1]->residual - letter.residual : 0;
    const f64 to_next = i + 1 < on_baseline.size() ? letter.residual - on_baseline[i + 1]->residual : -from_last / 2;
    if (i == 0) from_last = -to_next / 2;
    const f64 a = std::abs(from_last), b = std::abs(to_next);
    const bool juts_out = from_last * to_next < 0 && std::max(a, b) > tolerance && 2 * std::min(a, b) > tolerance;
    if (letter.bottom_class == BOTTOM_BASE || !juts_out) {
      kept.push_back(&letter);
      continue;
    }
    leave(letter, letter.residual > 0);
    letter.index = -1;
    if (!least_odd || std::abs(letter.residual) < std::abs(least_odd->residual)) least_odd = &letter;
  }
  if (kept.empty()) {
    least_odd->index = main;
    least_odd->piece_state = ON_BASELINE;
    kept.push_back(least_odd);
  }
  return kept;
}

}  // namespace zenk
