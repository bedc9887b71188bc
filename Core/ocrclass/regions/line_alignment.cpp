#include "Core/ocrclass/regions/line_alignment.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

constexpr f64 SIZE_TOLERANCE = 1.4;       // ratio of the sizes of lines that are compared
constexpr f64 ALIGNMENT_TOLERANCE = 0.5;  // of a line's size
constexpr f64 ALIGNED_SHARE = 0.5;        // of the rows that start, or end, near a margin
constexpr f64 CENTRED_SHARE = 0.75;       // of all rows
constexpr f64 LINES_PER_ROW = 1.8;        // beyond the first one
constexpr f64 MARGIN_FRACTILE = 0.25;

i32 left_end(const LINE_REC& line) { return line.first_clump ? line.first_clump->box.x0 : line.box.x0; }
// The last clump is the space that ends the line, so its left edge is where the text stops.
i32 right_end(const LINE_REC& line) { return line.last_clump ? line.last_clump->box.x0 : line.box.x1; }
i32 middle(const LINE_REC& line) { return (line.box.y0 + line.box.y1) / 2; }

// Lines that stand beside each other, by their first one.
struct ROW {
  const LINE_REC* line;
  i32 left, right;

  explicit ROW(const LINE_REC& first) : line(&first), left(left_end(first)), right(right_end(first)) {}
  void add(const LINE_REC& other) {
    left = std::min(left, left_end(other));
    right = std::max(right, right_end(other));
  }
  bool shares_columns(const LINE_REC& other) const {
    return line->box.x0 <= other.box.x1 && other.box.x0 <= line->box.x1;
  }
  i32 centre() const { return (left + right) / 2; }
};

struct ROW_COUNTS {
  i32 rows = 0;
  i32 passed_over = 0;  // lines that stand between a row and the one below it
};

// Calls visit(upper, lower, next) for each two rows of about one size that stand one below the other; `next` is the
// line after the lower one, or null. The search goes on with the first line that stands beside the upper one, else with
// the lower one.
template <class VISIT>
ROW_COUNTS for_each_pair(const std::vector<const LINE_REC*>& lines, VISIT&& visit) {
  ROW_COUNTS counts;
  for (std::size_t at = 0; at < lines.size();) {
    ROW upper(*lines[at]);
    std::size_t beside = lines.size(), below = at + 1;
    for (; below < lines.size(); ++below) {
      const LINE_REC& line = *lines[below];
      if (!upper.shares_columns(line)) {
        beside = std::min(beside, below);
        continue;
      }
      if (middle(line) > upper.line->box.y1 && middle(*upper.line) < line.box.y0) break;
      upper.add(line);
    }
    if (below < lines.size() && approximately_equal_double(upper.line->size, lines[below]->size, SIZE_TOLERANCE)) {
      ROW lower(*lines[below]);
      std::size_t next = below + 1;
      for (; next < lines.size(); ++next) {
        if (!lower.shares_columns(*lines[next]) || lines[next]->box.y0 >= middle(*lower.line)) break;
        lower.add(*lines[next]);
      }
      visit(upper, lower, next < lines.size() ? lines[next] : nullptr);
    }
    if (below < lines.size()) counts.passed_over += static_cast<i32>(below - at) - 1;
    at = std::min(beside, below);
    counts.rows += at < lines.size();
  }
  return counts;
}

// How many rows keep to a margin, of those that come near it.
struct MARGIN_VOTE {
  i32 near = 0, aligned = 0;

  void add(i32 distance, i32 reach, f64 tolerance) {
    if (distance >= reach) return;
    ++near;
    aligned += -tolerance < distance && distance < tolerance;
  }
  bool holds() const { return static_cast<f32>(aligned) > dblmuldbl(ALIGNED_SHARE, near); }
};

i32 first_word_width(const LINE_REC& line) { return line.first_word ? line.first_word->box.width() : 0; }

}  // namespace

void region_line_metrics(POLY_REGN& region) {
  std::vector<const LINE_REC*> lines;
  for (const LINE_REC* line : region.lines) lines.push_back(line);
  const I2BOX& box = region.box;
  HISTOGRAM left_ends, right_ends, centres;
  left_ends.set_min_max(0, box.width());
  right_ends.set_min_max(0, box.width());
  centres.set_min_max(0, 2 * box.width());
  for_each_pair(lines, [&](const ROW& upper, const ROW& lower, const LINE_REC*) {
    for (const ROW* row : {&upper, &lower}) {
      left_ends.add(row->left - box.x0);
      right_ends.add(box.x1 - row->right);
      centres.add(row->centre() - box.x0);
    }
  });
  region.left_margin = static_cast<i32>(left_ends.fractile(MARGIN_FRACTILE) + box.x0);
  region.right_margin = static_cast<i32>(box.x1 - right_ends.fractile(MARGIN_FRACTILE));
  const f32 centre = static_cast<f32>(centres.median() + box.x0);

  MARGIN_VOTE left, right;
  i32 rows = 0, centred = 0;
  const auto vote = [&](const ROW& row, i32 first_word) {
    const f64 tolerance = ALIGNMENT_TOLERANCE * row.line->size;
    left.add(row.left - region.left_margin, first_word, tolerance);
    right.add(region.right_margin - row.right, first_word, tolerance);
  };
  const ROW_COUNTS counts = for_each_pair(lines, [&](const ROW& upper, const ROW& lower, const LINE_REC* next) {
    vote(upper, first_word_width(*upper.line));
    // A word that had found room in the row above tells that the row ends early on purpose. The last row may end
    // anywhere.
    if (next) vote(lower, first_word_width(*next));
    for (const ROW* row : {&upper, &lower}) {
      const f64 tolerance = ALIGNMENT_TOLERANCE * row->line->size, off = static_cast<f32>(row->centre()) - centre;
      centred += -tolerance < off && off < tolerance;
    }
    rows += 2;
  });

  if (rows < 3)
    region.alignment = POLY_REGN::TOO_FEW_LINES;
  else if (static_cast<f32>(counts.passed_over) > dblmuldbl(LINES_PER_ROW, counts.rows))
    region.alignment = POLY_REGN::SIDE_BY_SIDE;
  else if (left.holds())
    region.alignment = right.holds() ? POLY_REGN::JUSTIFIED : POLY_REGN::FLUSH_LEFT;
  else if (right.holds())
    region.alignment = POLY_REGN::FLUSH_RIGHT;
  else if (static_cast<f32>(centred) > dblmuldbl(CENTRED_SHARE, rows))
    region.alignment = POLY_REGN::CENTRED;
  else
    region.alignment = POLY_REGN::RAGGED;
}

}  // namespace zenk
