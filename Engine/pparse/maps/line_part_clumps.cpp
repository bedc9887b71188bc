#include "Engine/pparse/maps/line_part_clumps.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/maps/line_part_review.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 THIN_LINE = 5;  // pixels; only such lines fall to pieces
constexpr i32 REACH = 50;     // pixels between parts of one line, and around them

// The page in square cells, so that a clump meets only the lines of its rows and columns.
class LineIndex {
 public:
  LineIndex(const CImage& image, i32 cell)
      : cell_(cell),
        rows_(static_cast<std::size_t>(image.height / cell + 1)),
        columns_(static_cast<std::size_t>(image.width / cell + 1)) {}

  i32 cell_of(i32 pixel) const { return std::max(pixel, 0) / cell_; }
  // A line that runs along `axis` and touches these pixels across it. What lies beyond the page is left out.
  void add(i32 index, Axis axis, i32 lo, i32 hi) {
    if (hi < 0) return;
    std::vector<LP_CELL>& cells = axis == Axis::X ? rows_ : columns_;
    const i32 first = cell_of(lo), end = std::min(cell_of(hi) + 1, static_cast<i32>(cells.size()));
    for (i32 i = first; i < end; ++i) cells[i].lines.push_back({index, first});
  }
  // Visits each line that runs along `axis` and touches a row, or column, of the box.
  template <class VISIT>
  void visit(Axis axis, const I2BOX& box, VISIT visit_line) const {
    const std::span<const LP_CELL> cells = cells_of(axis, box);
    const i32 first = cell_of(box_lo(box, across(axis)));
    for (std::size_t i = 0; i < cells.size(); ++i)
      for (const LP_CELL::LINE& line : cells[i].lines)
        if (first + static_cast<i32>(i) == std::max(first, line.first)) visit_line(line.index);
  }
  bool has_lines(Axis axis, const I2BOX& box) const {
    const std::span<const LP_CELL> cells = cells_of(axis, box);
    return std::any_of(cells.begin(), cells.end(), [](const LP_CELL& cell) { return !cell.lines.empty(); });
  }

 private:
  // The rows of a box for horizontal lines, its columns for vertical ones.
  std::span<const LP_CELL> cells_of(Axis axis, const I2BOX& box) const {
    const std::span<const LP_CELL> cells = axis == Axis::X ? rows_ : columns_;
    const std::size_t first = static_cast<std::size_t>(cell_of(box_lo(box, across(axis))));
    const std::size_t end = static_cast<std::size_t>(cell_of(box_hi(box, across(axis))) + 1);
    return first < cells.size() ? cells.subspan(first, std::min(end, cells.size()) - first) : cells.first(0);
  }

  i32 cell_;
  std::vector<LP_CELL> rows_, columns_;
};

LP_LINE line_from_host(const RLINE& rule) {
  I2COORD from{clamp_i16(rule.x1), clamp_i16(rule.y1)}, to{clamp_i16(rule.x2), clamp_i16(rule.y2)};
  const Axis axis = std::abs(to.x - from.x) >= std::abs(to.y - from.y) ? Axis::X : Axis::Y;
  if (coordinate(from, axis) > coordinate(to, axis)) std::swap(from, to);
  LP_LINE line{.axis = axis, .start = coordinate(from, axis), .end = coordinate(to, axis), .width = rule.width};
  line.position = coordinate(from, across(axis));
  if (line.end > line.start) line.slope = (coordinate(to, across(axis)) - line.position) / (line.end - line.start);
  return line;
}

// Adds the ink that a crossing line covers. What two lines cover counts once.
void add_band_ink(LP_CLUMP& record, const LP_LINE& line) {
  const I2BOX& box = record.clump->box;
  const f64 half = line.width * 0.5;
  const i32 a = static_cast<i32>(std::lround(line.at(box_lo(box, line.axis)) - half));
  const i32 b = static_cast<i32>(std::lround(line.at(box_hi(box, line.axis)) - half));
  const Axis down = across(line.axis);
  const I2BOX band = axis_box(line.axis, box_lo(box, line.axis), box_hi(box, line.axis),
                              std::max<i32>(std::min(a, b) - 1, box_lo(box, down)),
                              std::min<i32>(std::max(a, b) + line.width + 2, box_hi(box, down)));
  if (band.is_empty()) return;
  std::vector<i32> ink(static_cast<std::size_t>(band.height()));
  for (const POLY_STEP* outline : record.clump->outlines) outline_row_fill_widths(*outline, band, 255, ink);
  record.rows.resize(static_cast<std::size_t>(box.height()));
  for (std::size_t i = 0; i < ink.size(); ++i) {
    u8& counted = record.rows[i + static_cast<std::size_t>(band.y0 - box.y0)];
    if (!counted) record.band_ink += std::abs(ink[i]);
    counted |= line.axis == Axis::X;
  }
}

class LinePartSearch {
 public:
  // The clumps lie in `area`.
  LinePartSearch(const CPage& page, const CImage& image, const I2BOX& area)
      : image_(image),
        cell_(std::max(64, image.x_res * 64 / 300)),
        length_margin_x_(static_cast<i32>((image.x_res + 1) * FIVE_MM)),
        length_margin_y_(static_cast<i32>((image.y_res + 1) * FIVE_MM)) {
    for (int i = 0; i < page.LineCount(); ++i)
      if (const LP_LINE line = line_from_host(page.Line(i)); reaches(line, area)) groups_.push_back({.line = line});
  }

  void run(DLIST<CLUMP>& clumps) {
    if (groups_.empty()) return;
    find_parts(clumps);
    for (LP_GROUP& group : groups_)
      if (!group.parts.empty()) drop_distant_parts(group);
    for (const LP_GROUP& group : groups_)
      for (LP_CLUMP* part : group.parts) part->state = LP_CLUMP::PART;
    review_line_parts(meetings(), image_.height);
    if (!engine_state().cancelled()) remove_parts(clumps);
  }

 private:
  static constexpr f64 FIVE_MM = 1 / 5.08;  // inches

  // Whether the line, or what continues it, passes the area. A page of tables has many regions, and each has few lines.
  static bool reaches(const LP_LINE& line, const I2BOX& area) {
    const f64 a = line.at(box_lo(area, line.axis)), b = line.at(box_hi(area, line.axis));
    const i32 margin = line.width + REACH;
    return std::max(a, b) + margin >= box_lo(area, across(line.axis)) &&
           std::min(a, b) - margin <= box_hi(area, across(line.axis));
  }

  void find_parts(const DLIST<CLUMP>& clumps) {
    LineIndex index(image_, cell_ / 4);  // nearly all clumps are compared here, and most are as small
    for (std::size_t i = 0; i < groups_.size(); ++i) {
      const LP_LINE& line = groups_[i].line;
      const f64 a = line.at(line.start), b = line.at(line.end);
      const i32 margin = (line.width + 1) / 2 + 3;
      index.add(static_cast<i32>(i), line.axis, static_cast<i32>(std::min(a, b)) - margin,
                static_cast<i32>(std::max(a, b)) + margin);
    }
    // The records are referred to by address, so all of them come first.
    for (CLUMP* clump : clumps)
      if (!clump->box.is_empty() && (index.has_lines(Axis::X, clump->box) || index.has_lines(Axis::Y, clump->box)))
        records_.push_back({.clump = clump});
    for (LP_CLUMP& record : records_) {
      if (engine_state().cancelled()) return;
      // Horizontal lines first: the ink under the others is counted around them.
      for (const Axis axis : {Axis::X, Axis::Y})
        index.visit(axis, record.clump->box, [&](i32 i) { compare(record, groups_[i]); });
    }
  }

  // What looks like a piece of the line but is a letter beyond doubt, by its line of text.
  static bool is_letter(const CLUMP& clump, const LP_LINE& line) {
    constexpr i32 IN_TEXT = 2, SURELY_IN_TEXT = 8;  // line scores
    if (clump.line_score < IN_TEXT) return false;
    // The edges of small letters may have been taken for a rule. Its pieces are thinner, or longer.
    const i32 length = box_extent(clump.box, line.axis), thickness = box_extent(clump.box, across(line.axis));
    const bool surely_in_text = clump.line_score >= SURELY_IN_TEXT;
    if (surely_in_text && thickness > 2 * line.width && length < 2 * thickness) return true;
    // A column rule or a frame may end right above an l, and may have been taken to end with it.
    if (line.axis == Axis::X) return false;
    const i32 top = clump.box.y0, bottom = clump.box.y1;
    return bottom < line.start || top > line.end ||
           (surely_in_text && (top <= line.start + 3 || bottom >= line.end - 3));
  }

  void compare(LP_CLUMP& record, LP_GROUP& group) const {
    const LP_LINE& line = group.line;
    const Axis axis = line.axis;
    const I2BOX& box = record.clump->box;
    const i32 lo = box_lo(box, axis), hi = box_hi(box, axis), width = line.width;
    const i32 top = box_lo(box, across(axis)), bottom = box_hi(box, across(axis)), height = bottom - top;
    if (line.end - line.start - (hi - lo) < (axis == Axis::X ? length_margin_x_ : length_margin_y_)) return;
    const f64 a = line.at(lo), b = line.at(hi), middle = (a + b) / 2, half = width * 0.5;
    if (std::max(a, b) + half < top - 1 || std::min(a, b) - half > bottom + 1) return;
    if (is_letter(*record.clump, line)) return;
    if (height - 5 > std::abs(b - a) + width) {
      const f64 covered = line.end < hi ? line.end - lo : hi - line.start;
      // A thick line may be the ground of light letters.
      const bool on_the_line = width > THIN_LINE && clump_test_flags(*record.clump, CLUMP::INVERSE);
      if (!on_the_line && height > 3 * width && covered > 0.5 * (hi - lo) && top < middle && middle < bottom) {
        add_band_ink(record, line);
        record.state = LP_CLUMP::CROSSED;
      }
    } else if (width <= THIN_LINE) {
      // What lies wholly above the middle may be the dot of a sentence that the line underlines.
      const bool in_band = std::max(a, b) >= top || bottom <= middle + half + 3;
      if (!in_band || std::min(a, b) > bottom) return;
      record.state = LP_CLUMP::PART;
      record.attached = true;
      group.parts.push_back(&record);
    }
  }

  // Parts beyond the line's ends belong to it as long as they follow each other closely.
  static void drop_distant_parts(LP_GROUP& group) {
    const LP_LINE& line = group.line;
    const Axis axis = line.axis;
    std::vector<LP_CLUMP*>& parts = group.parts;
    const auto lo = [axis](const LP_CLUMP* part) { return box_lo(part->clump->box, axis); };
    const auto hi = [axis](const LP_CLUMP* part) { return box_hi(part->clump->box, axis); };
    std::stable_sort(parts.begin(), parts.end(), [&](const LP_CLUMP* a, const LP_CLUMP* b) {
      const i32 by_start = lo(a) - lo(b);
      return by_start ? by_start < 0 : box_lo(a->clump->box, across(axis)) < box_lo(b->clump->box, across(axis));
    });

    group.first = line.start, group.last = line.end;
    auto begin =
        std::partition_point(parts.begin(), parts.end(), [&](const LP_CLUMP* part) { return lo(part) < line.start; });
    while (begin != parts.begin() && group.first - hi(begin[-1]) <= REACH)
      group.first = std::min(group.first, lo(*--begin));
    auto end = begin;
    while (end != parts.end() && lo(*end) - group.last <= REACH) group.last = std::max(group.last, hi(*end++));

    for (auto part = parts.begin(); part != parts.end(); ++part)
      if ((part < begin && hi(*part) < line.start) || (part >= end && lo(*part) > line.end))
        (*part)->state = LP_CLUMP::NONE;
    parts.erase(end, parts.end());
    parts.erase(parts.begin(), begin);
    i32 furthest = -32768;
    for (const LP_CLUMP* part : parts) group.ends.push_back(furthest = std::max(furthest, hi(part)));
  }

  // Clumps that are no parts, and the lines with parts beside them.
  std::vector<LP_ENTRY> meetings() {
    LineIndex index(image_, cell_);
    std::vector<I2BOX> areas(groups_.size());
    for (std::size_t i = 0; i < groups_.size(); ++i) {
      const LP_GROUP& group = groups_[i];
      if (group.parts.empty()) continue;
      const f64 a = group.line.at(group.first), b = group.line.at(group.last);
      const i32 margin = group.line.width / 2 + REACH + 1;
      const i32 lo = static_cast<i32>(std::min(a, b)) - margin, hi = static_cast<i32>(std::max(a, b)) + margin;
      areas[i] = axis_box(group.line.axis, group.first - REACH, group.last + REACH, lo, hi);
      index.add(static_cast<i32>(i), group.line.axis, lo, hi);
    }
    std::vector<LP_ENTRY> entries;
    for (LP_CLUMP& record : records_) {
      const I2BOX& box = record.clump->box;
      if (record.attached || box.height() < least_reviewing_height(image_.x_res)) continue;
      for (const Axis axis : {Axis::X, Axis::Y})
        index.visit(axis, box, [&](i32 i) {
          const I2BOX& area = areas[i];
          const i32 x = index.cell_of(std::max(box.x0, area.x0)), y = index.cell_of(std::max(box.y0, area.y0));
          if (x <= index.cell_of(std::min(box.x1, area.x1)) && y <= index.cell_of(std::min(box.y1, area.y1)))
            entries.push_back({{clamp_i16(x), clamp_i16(y)}, &record, &groups_[i]});
        });
    }
    std::stable_sort(entries.begin(), entries.end(), [](const LP_ENTRY& a, const LP_ENTRY& b) {
      return a.cell.x != b.cell.x ? a.cell.x < b.cell.x : a.cell.y < b.cell.y;
    });
    return entries;
  }

  void remove_parts(DLIST<CLUMP>& clumps) {
    for (LP_CLUMP& record : records_) {
      CLUMP* clump = record.clump;
      const bool covered =
          record.state == LP_CLUMP::CROSSED && static_cast<f64>(record.band_ink) > 0.9 * std::abs(clump_area(*clump));
      if (record.state != LP_CLUMP::PART && !covered) continue;
      for (POLY_STEP* outline : clump->outlines) {
        poly_set_flag(*outline, POLY_CLUMP, false);
        poly_set_flag(*outline, POLY_PART_OF_LINE);
      }
      clumps.unlink(clump);
      delete clump;
    }
  }

  const CImage& image_;
  i32 cell_;
  i32 length_margin_x_, length_margin_y_;  // a line is longer than its parts by this
  std::vector<LP_GROUP> groups_;           // by line
  std::vector<LP_CLUMP> records_;
};

}  // namespace

void mark_line_part_clumps(POLY_REGN& region, const CPage* page) {
  if (!pparse_noise_MarkLinePartClumps || !page || page->LineCount() == 0) return;
  const CImage* image = page->GetImage(IMAGE_PAGE_PARSE);
  if (!image || image->empty()) return;
  I2BOX area;
  for (const CLUMP* clump : region.clumps) area |= clump->box;
  if (!area.is_empty()) LinePartSearch(*page, *image, area).run(region.clumps);
}

}  // namespace zenk
