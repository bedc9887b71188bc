/*
 * Measures single letters in the page image: ink, stem width, gaps, edge pixels and density. Most
 * of the measures cut the letter's box into rows, turn each row into runs of ink and judge the
 * runs by number, width and place. What a run means depends on the character, so a wrong code
 * gives a wrong stroke or none. Only letter_ink_and_stroke writes to the letter; its stroke_run is
 * what the words average later, so it has to run before they are built.
 */
#include "Engine/fcon/records/letter_measures.h"

#include <algorithm>
#include <bit>
#include <string_view>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/base/scratch.h"
#include "host/image/image_ops.h"
#include "host/page/letters.h"

namespace zenk {
namespace {

// Also the size of the array in ROW_RUNS; further runs of a row are dropped.
constexpr i32 MOST_RUNS = 63;  // in a row of a letter

struct ROW_RUNS {
  i16 runs[MOST_RUNS][2];
  i32 count = 0;

  ROW_RUNS(const PIXELS& image, const GALLEY_LETTER& letter, i32 y) {
    constexpr i32 WORD = 64;
    // The fast way reads the image directly and needs a box within it; other boxes go through
    // GetRuns.
    const bool is_inside = letter.left >= 0 && letter.right() <= image.x_size() && y >= 0 && y < image.y_size();
    if (letter.width <= 0 || letter.width > WORD || !is_inside) {
      count = GetRuns(image, y, letter.left, letter.right(), MOST_RUNS, runs);
      return;
    }
    // Nearly all letters: a row is one word.
    u64 word;
    read_bits(image.image_data(0, y), letter.left, letter.width, &word);
    for_each_run(&word, 1, [&](i32 first, i32 end) {
      runs[count][0] = static_cast<i16>(letter.left + first);
      // Runs are cut at the letter's right edge, as the word may be wider than the letter.
      runs[count][1] = static_cast<i16>(letter.left + std::min(end, letter.width));
      // A false result ends the walk before the array overflows.
      return ++count < MOST_RUNS;
    });
  }
  i32 from(i32 i) const { return runs[i][0]; }
  i32 to(i32 i) const { return runs[i][1]; }
  i32 width(i32 i) const { return runs[i][1] - runs[i][0]; }
};

bool is_one_of(i32 code, std::string_view list) {
  return code > 0 && code < 128 && list.find(static_cast<char>(code)) != list.npos;
}

// Wider runs are no stems: a bowl's top, a bar, two letters in one.
i32 widest_stem(const GALLEY_LETTER& letter) {
  // Stems must be narrower than the limit, so one more than the width lets a run fill the whole
  // box.
  if (is_one_of(letter.code, "Iil")) return letter.width + 1;
  if (letter.code == 'j' && letter.recognised & LETTER_SANS_SERIF) return letter.width;
  return is_one_of(letter.code, "38EPRbdefghknpq") ? letter.width / 2 : 2 * letter.width / 3;
}

// Sums the stems that a row cuts.
class STEMS {
 public:
  explicit STEMS(const GALLEY_LETTER& letter)
      : code_(letter.code),
        limit_(widest_stem(letter)),
        middle_(letter.left + letter.width / 2),
        has_single_(!is_one_of(code_, "axyw")),
        has_pairs_(!is_one_of(code_, "ew")),
        has_three_(is_one_of(code_, "mw")) {}

  void add(const ROW_RUNS& row) {
    // A row of one run gives its stem, a row of two gives both sides if they lie on either side of
    // the middle. An E gives its first run in any row, as its bars add runs to the right.
    const bool starts_with_stem = row.count > 0 && row.width(0) < limit_;
    if (starts_with_stem && (code_ == 'E' || (row.count == 1 && has_single_)))
      take(row, 0);
    else if (row.count == 2 && has_pairs_ && row.to(0) < middle_ && row.from(1) > middle_)
      take(row, 0), take(row, 1);
    else if (row.count == 3 && has_three_ && row.to(0) < middle_ && row.from(2) > middle_) {
      // The outer strokes count for both letters, the middle one only for m.
      take(row, 0), take(row, 2);
      if (code_ == 'm') take(row, 1);
    }
  }
  i32 mean() const {
    if (count_ == 0 || is_one_of(code_, "AGKMNSWs")) return 0;
    return (sum_ + count_ / 2 - (code_ == 'I')) / count_;
  }

 private:
  void take(const ROW_RUNS& row, i32 i) { sum_ += row.width(i), ++count_; }

  i32 code_, limit_, middle_;
  bool has_single_, has_pairs_, has_three_;  // rows that cut so many strokes show stems
  i32 sum_ = 0, count_ = 0;
};

}  // namespace

i32 letter_ink_and_stroke(GALLEY_LETTER& letter, const PIXELS& image) {
  // A height of 35 leaves the rows 5 to 30 for the stems. Below a height of 7 both limits are 0,
  // and only the top row is looked at.
  const i32 from = letter.height / 7, to = 6 * from;  // without serifs and bars
  STEMS stems(letter);
  i32 ink = 0;
  for (i32 y = 0; y < letter.height; ++y) {
    const ROW_RUNS row(image, letter, letter.top + y);
    for (i32 i = 0; i < row.count; ++i) ink += row.width(i);
    if (y >= from && y <= to) stems.add(row);
  }
  letter.stroke_run = stems.mean();
  return ink;
}

std::optional<i32> letter_stroke_width(const GALLEY_LETTER& letter, const PIXELS& image) {
  // Where a stem or the side of a bowl stands alone, in eighths of the height.
  constexpr std::string_view CHARACTERS = "01237CDILOPQTUVZbchilnopqu";
  // One height for each character above, in the same order; the assertion checks the number, not
  // the order.
  constexpr i32 HEIGHTS[] = {4, 4, 4, 2, 2, 3, 4, 4, 4, 4, 2, 4, 4, 4, 3, 4, 2, 4, 2, 4, 4, 4, 4, 5, 4, 2};
  static_assert(std::size(HEIGHTS) == CHARACTERS.size());
  constexpr i32 LOWEST = 8;
  if (!is_one_of(letter.code, CHARACTERS) || letter.height < LOWEST) return {};
  const i32 place = HEIGHTS[CHARACTERS.find(static_cast<char>(letter.code))];
  i32 sum = 0, rows = 0;
  // A band around the chosen height: for 4 eighths of 32 rows, the rows 14 to 18. In very low
  // letters it can be empty.
  for (i32 y = (4 * place - 3) * letter.height / 32 + 1; y < (4 * place + 3) * letter.height / 32; ++y) {
    const ROW_RUNS row(image, letter, letter.top + y);
    // Only the leftmost run is measured, so an O gives its left side and not both.
    if (row.count) sum += row.width(0), ++rows;
  }
  // Also the case of no rows with ink, so the division below never meets a zero.
  if (sum == 0) return {};
  return sum / rows;
}

std::optional<i32> letter_gap_ratio(const GALLEY_LETTER& letter, const PIXELS& image, ALONG along) {
  i32 ink = 0, gaps = 0;
  // For columns: the row below the last ink of each, 0 for none.
  std::vector<i32> ink_end(along == ALONG::columns ? static_cast<std::size_t>(std::max(letter.width, 0)) : 0);
  for (i32 y = 0; y < letter.height; ++y) {
    const ROW_RUNS row(image, letter, letter.top + y);
    for (i32 i = 0; i < row.count; ++i) {
      ink += row.width(i);
      // White between two runs of a row; the margins left and right of the ink do not count.
      if (along == ALONG::rows && i > 0) gaps += row.from(i) - row.to(i - 1);
      if (along == ALONG::rows) continue;
      for (i32 x = row.from(i) - letter.left; x < row.to(i) - letter.left; ++x) {
        // If the last ink of a column was in row 4, its entry is 5, and ink in row 8 adds the 3
        // white rows between. Ink directly below adds 0.
        if (ink_end[x] > 0) gaps += y - ink_end[x];
        ink_end[x] = y + 1;
      }
    }
  }
  if (ink == 0) return {};
  // White as a percentage of ink: 30 white pixels to 120 of ink give 25. It can exceed 100.
  return gaps * 100 / ink;
}

std::optional<I2COORD> letter_corner_run(const GALLEY_LETTER& letter, const PIXELS& image) {
  const i32 bottom = letter.top + letter.height;
  if (letter.left <= 0 || bottom <= 0 || letter.right() >= image.x_size() || bottom >= image.y_size()) return {};
  // The top row is tried first, then the bottom one. A row whose ink touches the left edge of the
  // box has no free corner and is passed over.
  for (const i32 y : {letter.top, bottom - 1}) {
    const ROW_RUNS row(image, letter, y);
    if (row.count && row.from(0) > letter.left) return I2COORD{static_cast<i16>(row.from(0)), static_cast<i16>(y)};
  }
  return {};
}

PIXEL_COUNTS box_pixel_counts(const GALLEY_LETTER& letter, const PIXELS& image) {
  // The box is cut to the image first, so the reads below stay inside it.
  const i32 left = std::max(letter.left, 0), width = std::min(letter.right(), image.x_size()) - left;
  const i32 top = std::max(letter.top, 0), bottom = std::min(letter.top + letter.height, image.y_size());
  PIXEL_COUNTS counts;
  if (width <= 0 || top >= bottom) return counts;
  const i32 words = words_for(width);
  SCRATCH<256> scratch;
  const auto paper = [&] { return std::pmr::vector<u64>(static_cast<std::size_t>(words), scratch.memory()); };
  std::pmr::vector<u64> above = paper(), row = paper(), below = paper();
  read_bits(image.image_data(0, top), left, width, row.data());
  for (i32 y = top; y < bottom; ++y) {
    if (y + 1 < bottom)
      read_bits(image.image_data(0, y + 1), left, width, below.data());
    else
      std::ranges::fill(below, 0);
    for (i32 i = 0; i < words; ++i) {
      // The leftmost pixel is the highest bit, so a shift to the right brings in the left
      // neighbour. The bit lost at the border of a word comes from the word beside it.
      const u64 before = row[i] >> 1 | (i > 0 ? row[i - 1] << 63 : 0);
      const u64 behind = row[i] << 1 | (i + 1 < words ? row[i + 1] >> 63 : 0);
      counts.area += count_ink(row[i]);
      // Ink is inner only if all four neighbours are ink, too. A solid block of 3 by 3 pixels in
      // the middle of a box has an area of 9 and an edge of 8.
      counts.edge += count_ink(row[i] & ~(before & behind & above[i] & below[i]));
    }
    // The three rows move up by one without copying; the old `above` becomes the buffer for the
    // next read.
    above.swap(row), row.swap(below);
  }
  return counts;
}

i32 letter_density(const GALLEY_LETTER& letter, const PIXELS& image) {
  const i32 area = letter.width * letter.height;
  if (area <= 0) return 0;
  const I2BOX box(letter.left, letter.top, letter.right(), letter.top + letter.height);
  const ContourTree tree = ImageSegmentContour(image, &box);
  const i32 middle = letter.left + letter.width / 2;
  // Shapes that do not cross the middle column are left out, such as the tip of a neighbour that
  // reaches into the box.
  const auto spans_middle = [&](const Contour& one) { return one.box.x0 <= middle && one.box.x1 > middle; };
  i32 ink = 0;
  for (const Contour& one : tree.contours) {
    if (!one.hole && one.parent < 0 && spans_middle(one)) ink += one.area;
    // A hole is taken off only if its outer shape was counted. With an outer area of 300 and a
    // hole of 60 in a box of 20 by 30, 240 of 600 pixels give 40 percent.
    if (one.hole && spans_middle(tree.contours[one.parent])) ink -= one.area;
  }
  return (ink * 100 + area / 2) / area;
}

}  // namespace zenk
