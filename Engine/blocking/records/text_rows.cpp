/*
 * Strings letters together into rows by following their heights from left to right, then measures
 * each row and adds the dots, accents and commas. text_rows runs the steps in a fixed order:
 * baselines and body heights must be known before rows can be sorted, rows of marks dissolved and
 * marks placed. The rows point to the caller's clumps and own none of them. The word and entry
 * counts work on finished rows and compare gaps with the capital height measured here.
 */
#include "Engine/blocking/records/text_rows.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "Core/ocrclass/records/clump.h"

namespace zenk {

namespace {

i32 body_of(const CLUMP& clump) { return clump.band_bottom - clump.band_top; }
// The dot of an "i" or a comma has a body, too, but not always that of its line.
bool is_letter(const CLUMP& clump) { return body_of(clump) > 0 && 2 * clump.box.height() > body_of(clump); }
i16 left_edge(const CLUMP* clump) { return clump->box.x0; }
f32 height_on_page(const TEXT_ROW& row) { return row.from.y + row.to.y; }
i32 twice_middle(i32 low, i32 high) { return low + high; }

// A row while letters come to it from the left.
struct OpenRow {
  i32 middle = 0;  // twice that of its last letter's body
  i32 body = 0;    // that body's height
  std::size_t row = 0;
};

// Letters find the row whose end lies level with them. Rows stay sorted by height, so that takes a binary search.
class RowBuilder {
 public:
  // Needs the letters sorted by left edge. With a last letter from 100 to 120 and a new one from
  // 104 to 124, the doubled middles are 220 and 228; 8 is within the body of 20, so the letter
  // joins.
  void add(CLUMP& letter) {
    const i32 middle = twice_middle(letter.band_top, letter.band_bottom), body = body_of(letter);
    // The first open row that is not above the letter. The nearest row is this one or the one
    // before it, so no others are looked at.
    const auto next = std::ranges::lower_bound(open_, middle, {}, &OpenRow::middle);
    auto best = open_.end();
    const auto consider = [&](auto row) {
      const i32 distance = std::abs(row->middle - middle);
      if (distance > std::max(row->body, body)) return;
      if (best == open_.end() || distance < std::abs(best->middle - middle)) best = row;
    };
    if (next != open_.begin()) consider(std::prev(next));
    if (next != open_.end()) consider(next);
    if (best == open_.end()) {
      // The index is taken before the row is appended, and unlike a pointer it stays good while
      // rows grows.
      best = open_.insert(next, {.row = rows.size()});
      rows.emplace_back();
    }
    // The row now ends at this letter, which lets it climb or sink on a skewed page. It may
    // overtake a neighbour, so the order is mended for the next search.
    best->middle = middle, best->body = body;
    restore_order(best);
    TEXT_ROW& row = rows[best->row];
    row.clumps.push_back(&letter);
    row.box |= letter.box;
  }

  std::vector<TEXT_ROW> rows;

 private:
  void restore_order(std::vector<OpenRow>::iterator row) {
    for (; row != open_.begin() && std::prev(row)->middle > row->middle; --row) std::iter_swap(row, std::prev(row));
    for (; std::next(row) != open_.end() && std::next(row)->middle < row->middle; ++row)
      std::iter_swap(row, std::next(row));
  }

  std::vector<OpenRow> open_;
};

template <class T>
T middle_value(std::vector<T> values) {
  // Values must not be empty. An even count gives the upper of the two middle ones: 3, 5, 8, 9
  // gives 8.
  const auto middle = values.begin() + std::ssize(values) / 2;
  std::ranges::nth_element(values, middle);
  return *middle;
}

// The baseline below some letters: the middle one of their bottoms.
F4COORD baseline_of(std::span<CLUMP* const> letters) {
  std::vector<i32> bottoms;
  i64 sum = 0;
  for (const CLUMP* letter : letters) {
    bottoms.push_back(letter->band_bottom);
    sum += letter->box.x0 + letter->box.x1;
  }
  return {static_cast<f32>(sum) / static_cast<f32>(2 * letters.size()),
          static_cast<f32>(middle_value(std::move(bottoms)))};
}

// Of the highest tenth the lowest one: the others may be initials, or letters that touch the line above.
i32 high_value(std::vector<i32> values) {
  // Below ten values this is the highest, with 25 the third highest. Empty input is not allowed.
  const auto high = values.end() - 1 - std::ssize(values) / 10;
  std::ranges::nth_element(values, high);
  return *high;
}

void measure(TEXT_ROW& row) {
  constexpr std::size_t MOST_AT_AN_END = 9;
  std::vector<i32> bodies, heights, gaps;
  const CLUMP* before = nullptr;
  for (const CLUMP* letter : row.clumps) {
    bodies.push_back(body_of(*letter));
    heights.push_back(letter->band_bottom - letter->box.y0);
    if (const CLUMP* left = std::exchange(before, letter)) gaps.push_back(letter->box.x0 - left->box.x1);
  }
  row.letters = static_cast<i32>(row.clumps.size());
  row.body = middle_value(std::move(bodies));
  row.capitals = high_value(std::move(heights));
  row.is_spaced = !gaps.empty() && middle_value(std::move(gaps)) > row.body;
  const std::span letters(row.clumps);
  // Five letters give three to each end, with the middle one shared; a single letter makes both
  // ends the same point.
  const std::size_t count = std::min(MOST_AT_AN_END, (letters.size() + 1) / 2);
  row.from = baseline_of(letters.first(count));
  row.to = baseline_of(letters.last(count));
}

// Commas or dots at one height pass for a row of their own, close to the one that they stand in.
void take_out_rows_of_marks(std::vector<TEXT_ROW>& rows, std::vector<CLUMP*>& marks) {
  constexpr i32 FEW = 4;  // times fewer
  const auto stands_in = [](const TEXT_ROW& few, const TEXT_ROW& row) {
    const f32 distance = few.from.y - row.baseline_at(static_cast<i32>(few.from.x));
    return FEW * few.letters <= row.letters && std::abs(distance) < static_cast<f32>(row.body);
  };
  // Verdicts are reached for the whole list before anything is moved, since each one reads the
  // neighbouring rows. The row with the most letters is never few beside another, so at least one
  // row is kept; add_marks relies on that.
  std::vector<bool> are_marks(rows.size());
  for (std::size_t i = 0; i < rows.size(); ++i)
    are_marks[i] =
        (i > 0 && stands_in(rows[i], rows[i - 1])) || (i + 1 < rows.size() && stands_in(rows[i], rows[i + 1]));
  std::size_t kept = 0;
  for (std::size_t i = 0; i < rows.size(); ++i) {
    if (are_marks[i])
      marks.insert(marks.end(), rows[i].clumps.begin(), rows[i].clumps.end());
    else if (kept++ != i)
      rows[kept - 1] = std::move(rows[i]);
  }
  rows.resize(kept);
}

// What has no body of its own goes to the row whose body is nearest.
void add_marks(std::vector<TEXT_ROW>& rows, std::span<CLUMP* const> marks) {
  // Marks are appended at the end, so text_rows has to sort the clumps again. The letter count,
  // body and baseline stay those of the letters alone.
  for (CLUMP* mark : marks) {
    const I2BOX& box = mark->box;
    const i32 x = (box.x0 + box.x1) / 2;
    const auto distance = [&](const TEXT_ROW& row) {
      const f32 baseline = row.baseline_at(x), body = static_cast<f32>(row.body);
      return std::abs(baseline - body / 2 - static_cast<f32>(box.y0 + box.y1) / 2);
    };
    // Rows run side by side, so the nearest one stands next to the first below.
    auto best = std::ranges::partition_point(
        rows, [&](const TEXT_ROW& row) { return row.baseline_at(x) < static_cast<f32>(box.y0); });
    if (best == rows.end()) --best;
    while (best != rows.begin() && distance(*std::prev(best)) < distance(*best)) --best;
    while (std::next(best) != rows.end() && distance(*std::next(best)) < distance(*best)) ++best;
    best->clumps.push_back(mark);
    best->box |= box;
  }
}

}  // namespace

f32 TEXT_ROW::baseline_at(i32 x) const {
  // Few letters tell nothing about a slope.
  constexpr i32 LEAST_BODIES = 6;
  // Ends less than six bodies apart give one flat height. Otherwise a baseline from (100, 500) to
  // (400, 506) is at 503 for x = 250 and goes on to 512 at x = 700.
  const f32 width = to.x - from.x;
  if (width < static_cast<f32>(LEAST_BODIES * body)) return (from.y + to.y) / 2;
  return from.y + (to.y - from.y) * (static_cast<f32>(x) - from.x) / width;
}

std::vector<TEXT_ROW> text_rows(std::span<CLUMP* const> clumps) {
  std::vector<CLUMP*> letters, marks;
  letters.reserve(clumps.size());
  for (CLUMP* clump : clumps) (is_letter(*clump) ? letters : marks).push_back(clump);
  // Without proper letters, marks that have a body take their place; the predicate moves them over
  // while it erases them.
  if (letters.empty())  // bullets, or dashes
    std::erase_if(marks, [&letters](CLUMP* mark) {
      if (body_of(*mark) > 0) letters.push_back(mark);
      return body_of(*mark) > 0;
    });
  std::ranges::stable_sort(letters, {}, left_edge);
  RowBuilder builder;
  for (CLUMP* letter : letters) builder.add(*letter);

  std::vector<TEXT_ROW> rows = std::move(builder.rows);
  if (rows.empty()) return rows;
  for (TEXT_ROW& row : rows) measure(row);
  std::ranges::stable_sort(rows, {}, height_on_page);
  take_out_rows_of_marks(rows, marks);
  add_marks(rows, marks);
  if (!marks.empty())
    for (TEXT_ROW& row : rows) std::ranges::stable_sort(row.clumps, {}, left_edge);
  return rows;
}

bool are_level(const TEXT_ROW& left, const TEXT_ROW& right) {
  const i32 x = (left.box.x1 + right.box.x0) / 2;
  const f32 apart = std::min(std::abs(left.baseline_at(x) - right.baseline_at(x)),
                             std::abs(left.from.y + left.to.y - right.from.y - right.to.y) / 2);
  const f32 higher = static_cast<f32>(std::max(left.capitals, right.capitals)),
            lower = static_cast<f32>(std::min(left.capitals, right.capitals));
  // Baselines may differ by less than a third of the smaller capitals, and the larger must be
  // under one and a half times the smaller: 29 against 20 passes, 30 does not.
  return 3 * apart < lower && 2 * higher < 3 * lower;
}

namespace {

// Between what stands side by side, from left to right; letters that touch leave none.
std::vector<i32> gaps_in(const TEXT_ROW& row) {
  std::vector<i32> gaps;
  i32 right = row.clumps.front()->box.x1;
  for (const CLUMP* clump : std::span(row.clumps).subspan(1)) {
    gaps.push_back(std::max(0, clump->box.x0 - right));
    // Keeping the furthest right edge stops a dot above a wide letter from opening a false gap.
    right = std::max<i32>(right, clump->box.x1);
  }
  return gaps;
}

// Gaps must not be empty. Capitals of 24 set a floor of 6; a median gap of 4 raises the result to
// 10.
i32 least_word_gap(const TEXT_ROW& row, const std::vector<i32>& gaps) {
  return std::max(row.capitals / 4, 5 * middle_value(gaps) / 2);
}

}  // namespace

i32 first_word_width(const TEXT_ROW& row) {
  const std::vector<i32> gaps = gaps_in(row);
  if (gaps.empty()) return row.box.width();
  const auto end = std::ranges::find_if(gaps, [least = least_word_gap(row, gaps)](i32 gap) { return gap > least; });
  // Gap i follows clump i. If no gap is wide enough, the index is that of the last clump and the
  // row counts as one word.
  return row.clumps[static_cast<std::size_t>(end - gaps.begin())]->box.x1 - row.box.x0;
}

i32 typed_pitch(std::span<const CLUMP* const> clumps) {
  constexpr std::size_t LEAST_LETTERS = 6;
  std::vector<i32> steps;  // twice
  for (std::size_t i = 1; i < clumps.size(); ++i) {
    const I2BOX &left = clumps[i - 1]->box, &right = clumps[i]->box;
    if (right.x0 >= left.x1 && right.x0 - left.x1 < left.width() + right.width())
      steps.push_back(right.x0 + right.x1 - left.x0 - left.x1);
  }
  if (steps.size() < LEAST_LETTERS) return 0;
  const i32 pitch = middle_value(steps);
  // Steps may stray by a sixth, and three in four must hold to that. A doubled median of 48 allows
  // 40 to 56 and returns 24.
  const auto is_even = [pitch](i32 step) { return 6 * std::abs(step - pitch) <= pitch; };
  return 4 * std::ranges::count_if(steps, is_even) >= 3 * std::ssize(steps) ? pitch / 2 : 0;
}

i32 count_words(const TEXT_ROW& row) {
  const std::vector<i32> gaps = gaps_in(row);
  if (gaps.empty()) return 1;
  const i32 least = least_word_gap(row, gaps);
  return 1 + static_cast<i32>(std::ranges::count_if(gaps, [least](i32 gap) { return gap > least; }));
}
i32 count_entries(const TEXT_ROW& row) {
  i32 entries = 1, right = row.clumps.front()->box.x1;
  for (const CLUMP* clump : row.clumps) {
    // The first clump is compared with its own right edge and adds nothing. With capitals of 24 an
    // entry begins after a gap of 48.
    entries += clump->box.x0 - right >= 2 * row.capitals;
    right = std::max<i32>(right, clump->box.x1);
  }
  return entries;
}

i32 count_letters(std::span<const TEXT_ROW> rows) {
  i32 letters = 0;
  for (const TEXT_ROW& row : rows) letters += row.letters;
  return letters;
}

}  // namespace zenk
