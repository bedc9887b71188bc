#include "Engine/pparse/clumps/strike_lines.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <new>
#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/outline_crossings.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/records/parse_views.h"
#include "host/base/statistics.h"
#include "host/image/image_ops.h"
#include "host/page/page.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

// --- Underlines ---

namespace {

// A stretch of an outline as seen in four bands across the word: 0 on top, 3 along the underline.
struct BAND_WALK {
  std::array<i32, 4> points{};   // in each band, both ends included
  std::array<i32, 4> entries{};  // how often the stretch comes into the band from another

  // Takes so many steps from where the walker stands.
  BAND_WALK(const I2BOX& box, OUTLINE_WALKER& at, i32 steps) {
    const i32 quarter = box.height() / 4;
    const i32 top = box.y0 + quarter, middle = (box.y0 + box.y1) / 2, bottom = box.y1 - quarter;
    const auto band_of = [&](i32 y) { return static_cast<std::size_t>((y > top) + (y > middle) + (y > bottom)); };
    std::size_t band = band_of(at.y);
    ++points[band];
    for (; steps > 0; --steps) {
      at.next();
      const std::size_t next = band_of(at.y);
      entries[next] += next != band;
      ++points[next];
      band = next;
    }
  }
};

}  // namespace

bool outline_underline_test(POLY_STEP& outline) {
  const I2BOX& box = outline.box;
  if (outline.count == 0 || box.height() == 0) return false;
  OUTLINE_WALKER leftmost(outline), rightmost(outline);
  OUTLINE_WALKER at(outline);
  for (i32 i = 0; i < outline.count; ++i, at.next()) {
    if (at.x < leftmost.x) leftmost = at;
    if (at.x > rightmost.x) rightmost = at;
  }
  // The upper edge of ink runs to the left, that of a light word on dark ground to the right.
  const bool is_ink = outline.area >= 1;
  at = is_ink ? rightmost : leftmost;
  i32 upper_steps = (is_ink ? leftmost : rightmost).index - at.index;
  if (upper_steps < 0) upper_steps += outline.count;
  const i32 lower_steps = outline.count - upper_steps;

  const BAND_WALK upper(box, at, upper_steps);
  if (upper.entries[0] < box.width() / (10 * box.height()) || upper.points[3] < upper_steps / 15) return false;
  const BAND_WALK lower(box, at, lower_steps);
  if (lower.points[3] < lower_steps * i64{3} / 4) return false;
  poly_set_flag(outline, POLY_UNDERLINED);
  return true;
}

// --- Lines through the middle ---

namespace {

// Ink of a row from one column up to another. The row is its crossings, sorted: between the first two it is ink.
i32 ink_between(std::span<const i16> crossings, i32 from, i32 to) {
  auto next = std::lower_bound(crossings.begin(), crossings.end(), from);
  bool inside = (next - crossings.begin()) % 2 != 0;
  i32 ink = 0;
  for (; next != crossings.end() && *next < to; ++next, inside = !inside) {
    if (inside) ink += *next - from;
    from = *next;
  }
  return inside ? ink + to - from : ink;
}

struct FULLEST_ROW {
  i32 row = 0, ink = 0;

  explicit FULLEST_ROW(std::span<const i32> rows) {
    for (std::size_t i = 0; i < rows.size(); ++i)
      if (rows[i] > ink) row = static_cast<i32>(i), ink = rows[i];
  }
};

// Each row with half of what its neighbours have. The last row only serves as a neighbour.
std::vector<i32> smoothed(std::span<const i32> rows) {
  std::vector<i32> smooth(rows.size() - 1);
  smooth[0] = (2 * rows[0] + rows[1]) / 3;
  for (std::size_t i = 1; i < smooth.size(); ++i) smooth[i] = (rows[i - 1] + 2 * rows[i] + rows[i + 1]) / 4;
  return smooth;
}

// How often a stroke begins that is much thicker than the line.
i32 strokes_across(const POLY_STEP& outline, const I2BOX& band, i32 line_width) {
  const std::size_t width = static_cast<std::size_t>(band.width());
  std::vector<i32> edges(4 * width);
  const std::span<i32> all(edges), upper = all.first(width), lower = all.subspan(width, width);
  outline_column_edges(outline, band, upper, lower, all.subspan(2 * width, width), all.subspan(3 * width));
  i32 strokes = 0;
  bool was_thick = true;
  for (std::size_t x = 0; x < width; ++x) {
    const bool is_thick = static_cast<i64>(lower[x]) - upper[x] > 2 * line_width;
    strokes += is_thick && !was_thick;
    was_thick = is_thick;
  }
  return strokes;
}

}  // namespace

bool outline_strike_line_test(POLY_STEP& outline, i32 x_res) {
  constexpr i32 LEAST_LINE_WIDTH = 5, SLICE = 300;  // pixels
  constexpr i32 OFF_THE_LINE = 10;                  // rows
  // Of a slice's width: what its fullest row holds, and the sum of them over all slices.
  constexpr f64 SLICE_COVERED = 0.59, ALL_COVERED = 0.74;
  // Of the fullest row: what the rows beside the line may hold.
  constexpr f64 MOST_ABOVE = 0.86, MOST_BELOW = 0.77;

  const I2BOX& box = outline.box;
  const i32 width = box.width(), height = box.height();
  if (height <= x_res / 15 || width < x_res / 4 || height < 4) return false;
  const i32 first = height / 4, end = 3 * height / 4;  // rows in which the line may lie

  ROW_CROSSINGS ink;
  ink.build(outline);
  std::vector<i32> rows(static_cast<std::size_t>(end - first) + 1);  // the last one stays empty
  const auto measure = [&](i32 from, i32 to) {
    for (i32 i = 0; i < end - first; ++i) rows[i] = ink_between(ink.line(box.y0 + first + i), from, to);
  };
  measure(box.x0, box.x1);
  const FULLEST_ROW line(rows);
  if (line.ink < width / 2 || std::abs(line.row + first - height / 2) > height / 5) return false;

  const i32 line_width = std::max(static_cast<i32>(clump_stroke_width(outline) + 0.5), LEAST_LINE_WIDTH);
  const i32 slices = std::max((width + SLICE / 2) / SLICE, 1);
  i64 covered = 0;
  for (i32 slice = 0; slice < slices; ++slice) {
    const i32 from = box.x0 + width * slice / slices, to = box.x0 + width * (slice + 1) / slices;
    measure(from, to);
    const std::vector<i32> smooth = smoothed(rows);
    const FULLEST_ROW here(smooth);
    if (static_cast<f32>(here.ink) < dblmuldbl(SLICE_COVERED, to - from)) return false;
    if (std::abs(here.row - line.row) > OFF_THE_LINE) return false;
    covered += here.ink;
    const f32 most_above = dblmuldbl(MOST_ABOVE, here.ink), most_below = dblmuldbl(MOST_BELOW, here.ink);
    for (i32 i = 0; i < end - first; ++i) {
      const f32 row = static_cast<f32>(smooth[i]);
      if (i < here.row - line_width / 2 - 1 && row > most_above) return false;
      if (i >= here.row + line_width / 2 + 2 && row > most_below) return false;
    }
  }
  if (static_cast<f32>(covered) < dblmuldbl(ALL_COVERED, width)) return false;
  const I2BOX band(box.x0, box.y0 + first, box.x1, box.y0 + end);
  if (strokes_across(outline, band, line_width) < width / height) return false;
  poly_set_flag(outline, POLY_UNDERLINED);
  return true;
}

// --- Taking a line out ---

namespace {

// The page's horizontal rule that runs along most of the box, or null.
const RLINE* line_along(const I2BOX& box, const CPage* page) {
  const RLINE* best = nullptr;
  i32 most = 0;
  for (i32 i = 0; page && i < page->LineCount(); ++i) {
    const RLINE& line = page->Line(i);
    if ((line.flags & RLINE_DIRECTION) != RLINE_HORIZONTAL) continue;
    const auto [top, bottom] = std::minmax(line.y1, line.y2);
    const i32 reach = (line.width + 1) / 2;
    const I2BOX band(line.x1, top - reach, line.x2, bottom + reach);
    if (!band.overlaps(box) || band.h_overlap(box) <= most) continue;
    best = &line;
    most = band.h_overlap(box);
  }
  return best;
}

// Appends what is left of the outline without the line between two points of the page. False, with nothing appended,
// when the line was erased in less than half of the columns.
bool remove_strike_line(const POLY_STEP& outline, I2COORD from, I2COORD to, POLY_LIST& pieces) {
  constexpr std::size_t ERASED_PERCENT = 48;
  const I2BOX& box = outline.box;
  const I2COORD corner = box.top_left();
  CImage word;
  if (!word.Create(box.width() + 1, box.height(), 1)) throw std::bad_alloc();
  PIXELS pixels(word);
  outline_xor_into_pixels(outline, corner, pixels);
  pixels_parity_fill(pixels);

  CImage line(word);
  ImgRemoveLine(word, from - corner, to - corner);
  XorImgs(line, word);
  const std::vector<u32> columns = ImageProfileH(line);
  const auto untouched = static_cast<std::size_t>(std::count(columns.begin(), columns.end(), 0u));
  if (columns.size() - untouched < columns.size() * ERASED_PERCENT / 100) return false;

  POLY_LIST tree;
  POLY_REGN& region = region_from_box(word.width, word.height, tree);
  load_outlines_into_tree(pixels, tree, false);
  for (POLY_BASE* piece : region.children) {
    poly_shift(*piece, corner);
    set_outline_heights(*piece);
    piece->parent = nullptr;
  }
  pieces.append_list(region.children);
  return true;
}

}  // namespace

POLY_LIST split_at_strike_line(const POLY_STEP& outline, const PIXELS& image) {
  constexpr i32 NEAR = 20;  // pixels
  POLY_LIST pieces;
  // What is left of a light word would be ink, in the middle of ink.
  if (poly_test_flag(outline, POLY_INVERSE)) return pieces;
  const I2BOX& box = outline.box;
  const i16 middle = static_cast<i16>((box.y0 + box.y1) / 2);
  I2COORD from{box.x0, middle}, to{box.x1, middle};
  if (const RLINE* line = line_along(box, image.get_cpage())) {
    if (line->x1 < box.x0 + NEAR) from.y = clamp_i16(line->y1);
    if (line->x2 > box.x1 - NEAR) to.y = clamp_i16(line->y2);
  }
  remove_strike_line(outline, from, to, pieces);
  for (POLY_BASE* piece : pieces) {
    piece->parent = outline.parent;
    poly_set_flag(*piece, POLY_CLUMP);
  }
  if (pparse_strikethrough_display)
    if (ParseView* view = show_parse_image_window("struck words")) {
      view->outline(outline, ViewColour::orange);
      for (const POLY_BASE* piece : pieces) view->outline(*piece, ViewColour::green);
    }
  return pieces;
}

}  // namespace zenk
