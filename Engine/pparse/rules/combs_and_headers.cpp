/*
 * Recognises two shapes in outlines made of rule lines: combs, whose upright strokes part the
 * boxes for letters, and tables with a dark band on top. detect_combs leaves its answer as
 * POLY2_COMB_TOOTH flags on the pieces, and the search for touched teeth reads the same flags to
 * get from one tooth to the next. detect_table_type1 returns the lower edge of the band, or
 * nothing, and split_outline_at_line takes such an edge to redraw the outline as an upper and a
 * lower set. Many pixel limits are fractions of the scan's resolution.
 */
#include "Engine/pparse/rules/combs_and_headers.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/outline_measures.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/rules/rule_lines.h"
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

namespace {

constexpr i32 NARROW = 30;  // a 30th of an inch: more than strokes are thick

// The floor of 5 pixels counts for short sides: with part 100, a side of 200 pixels gives 5 and
// not 2.
I2COORD margins_of(const I2BOX& box, i32 part) {
  constexpr i32 LEAST = 5;
  return {static_cast<i16>(std::max(box.height() / part, LEAST)),
          static_cast<i16>(std::max(box.width() / part, LEAST))};
}

// --- Combs ---

struct COMB {
  i32 widest;        // pixels, of a tooth
  i32 above;         // a tooth is higher than that
  f32 thickness;     // of the lines above and below
  const I2BOX& box;  // of the whole
};

// A stroke from the upper line to the lower one.
struct TOOTH {
  POLY_BASE* piece;
  i32 mean_width;  // pixels
  f32 centre;      // x

  // The piece must be an outline, as its moments are taken here. The mean width is ink divided by
  // height, so a letter that sticks out raises it far less than it widens the box.
  explicit TOOTH(POLY_BASE* p)
      : piece(p),
        mean_width(std::abs(p->area) / std::max(1, p->box.height())),
        centre(std::abs(outline_moments(*as_outline(p), false).x)) {}
  void mark() const { poly_set_flag2(*piece, POLY2_COMB_TOOTH); }
  bool is_marked() const { return poly_test_flag2(*piece, POLY2_COMB_TOOTH); }
};

// Whether a piece is a tooth with a letter on it: most of its ink stands where the next tooth is due.
bool is_touched_tooth(const COMB& comb, const TOOTH& tooth, f32 due, f32 tolerance) {
  constexpr i32 WIDER = 3;
  constexpr f32 HEAVIER = 4, LEAST_INK = 0.8f;
  const I2BOX& box = tooth.piece->box;
  if (box.width() > WIDER * comb.widest || box.height() <= comb.above ||
      static_cast<f32>(tooth.mean_width) >= comb.thickness + HEAVIER || std::abs(tooth.centre - due) >= tolerance)
    return false;
  // A mean width of 4 and a tooth due at 100 give a half width of 3 and a band from 97 to 104; the
  // larger addend on the right makes up for the cut-off fraction.
  const f32 half = static_cast<f32>(tooth.mean_width) / 2 + 1;
  const I2BOX band(static_cast<i32>(due - half), box.y0, static_cast<i32>(due + half + 1.5f), box.y1);
  // Both areas cover the full height of the piece, so their ratio depends on x alone. More than
  // 80% of the ink must stand in the band.
  const i32 there = std::abs(poly_area_in_box(*tooth.piece, band));
  const i32 ink = std::abs(poly_area_in_box(*tooth.piece, {comb.box.x0, box.y0, comb.box.x1, box.y1}));
  return static_cast<f32>(there) > LEAST_INK * static_cast<f32>(ink);
}

// Marks the touched teeth that follow on others, in the order given.
void mark_touched_teeth(const COMB& comb, const std::vector<TOOTH>& pieces, f32 pitch, f32 tolerance) {
  // Nothing can be marked before the first tooth that is already marked. A newly marked piece
  // becomes the last one in turn, so a row of touched teeth is followed step by step; a piece that
  // fails is passed over and leaves the due place as it was.
  const TOOTH* last = nullptr;
  for (const TOOTH& piece : pieces) {
    if (!piece.is_marked()) {
      if (!last || !is_touched_tooth(comb, piece, last->centre + pitch, tolerance)) continue;
      piece.mark();
    }
    last = &piece;
  }
}

// Teeth between an upper and a lower line. True when there are enough of them for a comb.
bool detect_closed_comb(const LineScan& scan, const POLY_STEP& outline, const DLIST<ZONE_PART>& rule_lines,
                        DLIST<POLY_BASE>& nodes) {
  constexpr std::size_t LEAST_TEETH = 5;
  constexpr f32 LEAST_TOLERANCE = 4;
  const I2BOX& box = outline.box;
  const i32 w = box.width(), h = box.height(), r = scan.x_res();
  if (h > r || w < 2 * h) return false;
  const ZONE_PART *upper = nullptr, *lower = nullptr;
  // At 300 pixels per inch, a comb 1500 wide allows its lines to lie 3 + 10 = 13 pixels inside the
  // box.
  const i32 aside = w / 500 + r / NARROW;
  for (const ZONE_PART* line : rule_lines) {
    if (line->kind != PART_HORIZONTAL || std::abs(line->p2.x - line->p1.x) <= static_cast<f32>(3 * w / 4)) continue;
    // Twice the middle height of the line, compared with twice the limit. Of several lines that
    // qualify, the last in the list is taken.
    const f32 twice = line->p1.y + line->p2.y;
    if (twice < static_cast<f32>(2 * (box.y0 + aside))) upper = line;
    if (twice > static_cast<f32>(2 * (box.y1 - aside))) lower = line;
  }
  if (!upper || !lower) return false;
  const f32 both = upper->thickness + lower->thickness;
  const i32 widest = std::max(r / 50, static_cast<i32>(both + 0.5f));
  const COMB comb{widest, h - 2 * widest - r / 60, both / 2, box};

  std::vector<TOOTH> pieces;
  for (POLY_BASE* node : nodes) pieces.emplace_back(node);
  // Gaps and due places are reckoned from one piece to the next, so the pieces must stand from
  // left to right.
  std::ranges::stable_sort(pieces, {}, [](const TOOTH& t) { return t.piece->box.x0; });
  std::vector<f32> centres;
  for (const TOOTH& piece : pieces) {
    const I2BOX& b = piece.piece->box;
    if (b.width() > comb.widest || b.height() <= comb.above || static_cast<f32>(piece.mean_width) >= comb.thickness + 1)
      continue;
    piece.mark();
    centres.push_back(piece.centre);
  }
  if (centres.size() < LEAST_TEETH) return false;
  std::vector<f32> gaps;
  for (std::size_t i = 1; i < centres.size(); ++i) gaps.push_back(centres[i] - centres[i - 1]);
  std::ranges::sort(gaps);
  // A tooth that a letter touches is missing from the centres and leaves a double gap, so the
  // pitch comes from the lower third: gaps of 20, 20, 21 and 40 give gaps[1] = 20. The average
  // would be 25.
  const f32 pitch = gaps[gaps.size() / 3], tolerance = std::max(std::trunc(pitch), LEAST_TOLERANCE);
  mark_touched_teeth(comb, pieces, pitch, tolerance);
  // The way back, with the pitch negative, reaches touched teeth to the left of the first clean
  // one, which the first pass cannot.
  std::ranges::reverse(pieces);
  mark_touched_teeth(comb, pieces, -pitch, tolerance);
  return true;
}

// Teeth on one long line. Whatever else there is must be a box for a letter.
void mark_teeth_on_line(const LineScan& scan, const POLY_STEP& outline, const DLIST<ZONE_PART>& rule_lines,
                        DLIST<POLY_BASE>& pieces) {
  const i32 w = outline.box.width(), h = outline.box.height(), r = scan.x_res();
  f32 longest = 0;
  i32 thickness = 0;
  for (const ZONE_PART* line : rule_lines) {
    longest = std::max(longest, std::abs(line->p2.x - line->p1.x));
    thickness = std::max(thickness, static_cast<i32>(line->thickness + 0.5f));
  }
  if (w < r || longest < static_cast<f32>(w - r / 10)) return;
  const auto is_tooth = [&](const POLY_BASE* piece) {
    return piece->box.width() < std::max(2 * thickness, r / NARROW) &&
           piece->box.height() > h - r / NARROW - 2 * thickness;
  };
  const I2COORD margins = margins_of(outline.box, 50);
  // All pieces are tested before any is marked, so one that is neither tooth nor box leaves every
  // flag as it was.
  if (!std::ranges::all_of(pieces, [&](const POLY_BASE* piece) {
        return is_tooth(piece) || outline_is_rectangular(*as_outline(piece), margins);
      }))
    return;
  for (POLY_BASE* piece : pieces)
    if (is_tooth(piece)) poly_set_flag2(*piece, POLY2_COMB_TOOTH);
}

// --- Shaded headers ---

constexpr f32 LEAST_FILL = 0.75f;

// The uppermost, or the lowest line of a direction.
const LINE_SEGMENT* outermost(const LINE_LIST& lines, bool upper) {
  const LINE_SEGMENT* found = nullptr;
  for (const LINE_SEGMENT* line : lines) {
    if (line->fill <= LEAST_FILL) continue;
    if (!found || (upper ? line->fitted_start.y < found->fitted_start.y : line->fitted_start.y > found->fitted_start.y))
      found = line;
  }
  return found;
}

// Children that are too small or not rectangular are passed over, but one that is no outline ends
// the test. The cells counted must fill a third of the outline's area, which the caller has
// checked is not negative.
bool has_large_cells(const LineScan& scan, const POLY_STEP& outline) {
  constexpr i32 LEAST_CELLS = 3, SIDES = 100;
  i32 cells = 0;
  i64 area = 0;
  for (const POLY_BASE* child : outline.children) {
    const POLY_STEP* cell = as_outline(child);
    if (!cell) return false;
    if (cell->box.height() < outline.box.height() / 3 || cell->box.width() < scan.x_res() / 4 ||
        !outline_is_rectangular(*cell, margins_of(cell->box, SIDES)))
      continue;
    ++cells;
    area += std::abs(cell->area);
  }
  return cells >= LEAST_CELLS && 3 * area >= outline.area;
}

// Whether most rows from the outline's top to that row are dark.
bool is_shaded_down_to(const POLY_STEP& outline, i32 row) {
  const i32 rows = row - outline.box.y0;
  // A row at or above the top has no band to measure, and a negative count must not become the
  // size of the vector.
  if (rows <= 0) return false;
  std::vector<i32> ink(static_cast<std::size_t>(rows));
  outline_row_ink(outline, outline.box.y0, true, ink);
  const auto dark = std::ranges::count_if(ink, [&](i32 n) { return n > outline.box.width() / 2; });
  // Two thirds in whole numbers: of 40 rows, 27 must be dark, since 81 >= 80 but 78 is not.
  return 3 * dark >= 2 * rows;
}

}  // namespace

void detect_combs(const LineScan& scan, const POLY_STEP& outline, bool rectangular, i32 found,
                  const DLIST<ZONE_PART>& rule_lines, DLIST<POLY_BASE>& pieces) {
  constexpr f64 LEAST_HEIGHT = 2.0 / 15;  // inches
  if (found == 0 || outline.box.height() < scan.x_res() * LEAST_HEIGHT) return;
  // On this path a single line is enough and the outline need not be rectangular; the closed comb
  // below asks for both lines and a rectangle.
  if (scan.has(LINES_COLOUR_PAGE)) {
    mark_teeth_on_line(scan, outline, rule_lines, pieces);
    return;
  }
  if (found < 2 || !rectangular || !detect_closed_comb(scan, outline, rule_lines, pieces)) return;
  if (ParseView* view = touchline_display_combs ? show_parse_image_window("Comb type1/type2") : nullptr)
    view->fill(outline.box, ViewColour::blue);
}

std::optional<HeaderEdge> detect_table_type1(const LineScan& scan, const POLY_STEP& outline, const LINE_LISTS& kept,
                                             const LINE_LISTS& others) {
  constexpr f32 UPPER_REACH = 10, LOWER_REACH = 16;  // pixels
  const I2BOX& box = outline.box;
  const i32 r = scan.x_res();
  if (outline.area < 0 || box.width() < 4 * r || box.height() < r / 2) return {};
  // The nearest region above the outline decides: if it is already set as text or block, there is
  // no table. Without such a region the search goes on.
  if (!scan.has(LINES_NO_SURROUNDINGS)) {
    const POLY_BASE* up = outline.parent;
    while (up && up->kind != POLYT_REGN) up = up->parent;
    const POLY_REGN* around = as_region(up);
    if (around && (around->text_state == STATE_YES || around->block_state == STATE_YES)) return {};
  }
  // The others give the upper and lower edge of the dark band, the kept lines the two edges of the
  // bottom rule. Any one missing means no table.
  const LINE_SEGMENT *top = outermost(others[WEST], true), *header = outermost(others[EAST], true);
  const LINE_SEGMENT *inner = outermost(kept[WEST], false), *bottom = outermost(kept[EAST], false);
  if (!top || !header || !inner || !bottom) return {};
  if (ParseView* view = touchline_display_tabletype1 ? show_parse_image_window("table") : nullptr) {
    view->line(top->start, top->end, ViewColour::red);
    view->line(header->start, header->end, ViewColour::blue);
    view->line(bottom->start, bottom->end, ViewColour::green);
  }
  // At 300 pixels per inch the band must be 25 to 300 high, and the bottom rule at most 25 thick.
  const f32 height = header->fitted_start.y - top->fitted_start.y;
  if (top->fitted_start.y > box.y0 + UPPER_REACH || height < static_cast<f32>(r / 12) || height > static_cast<f32>(r) ||
      bottom->fitted_start.y < box.y1 - LOWER_REACH ||
      bottom->fitted_start.y - inner->fitted_start.y > static_cast<f32>(r / 12))
    return {};
  if (!outline_is_rectangular(outline, margins_of(box, 100)) || !has_large_cells(scan, outline) ||
      !is_shaded_down_to(outline, header->box.y0))
    return {};
  return HeaderEdge{header->start.y, header->end.y};
}

// The outline itself is not changed. If the bitmap cannot be had, both lists stay as they were.
void split_outline_at_line(const POLY_STEP& outline, const HeaderEdge& edge, POLY_LIST& upper, POLY_LIST& lower) {
  const I2COORD origin = outline.box.top_left();
  const i32 w = outline.box.width(), h = outline.box.height();
  PIXELS bitmap;
  if (!bitmap.allocate(w + 1, h, 1, 300, 300)) return;
  outline_xor_into_pixels(outline, origin, bitmap);
  pixels_parity_fill(bitmap);

  const i16 right = static_cast<i16>(w), bottom = static_cast<i16>(h);
  // The bitmap starts at the outline's corner: with the top at 1000, an edge at 1060 is cut at 60.
  // The ends may differ in height, so the cut can slant.
  const I2COORD cut_left{0, static_cast<i16>(edge.y_left - origin.y)};
  const I2COORD cut_right{right, static_cast<i16>(edge.y_right - origin.y)};
  POLY_LIST regions;
  const auto add_region = [&regions](I2COORD a, I2COORD b, I2COORD c, I2COORD d) -> POLY_REGN& {
    auto* region = new POLY_REGN;
    regions.append_at_end(region);
    // The four steps add up to zero, which closes the polygon.
    vect_set_points(*region, a, {b - a, c - b, d - c, a - d});
    return *region;
  };
  POLY_REGN& above = add_region({0, 0}, {right, 0}, cut_right, cut_left);
  POLY_REGN& below = add_region(cut_left, cut_right, {right, bottom}, {0, bottom});
  load_outlines_into_tree(bitmap, regions, false);
  // Shifts back to page coordinates while the new outlines still hang below their regions; after
  // that they are handed over.
  poly_shift(above, origin);
  poly_shift(below, origin);
  upper.append_list(above.children);
  lower.append_list(below.children);
}

}  // namespace zenk
