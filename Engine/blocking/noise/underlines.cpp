#include "Engine/blocking/noise/underlines.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/rule_edges/line_cutting.h"
#include "Core/ocrclass/rule_edges/line_pair_passes.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/noise/line_noise.h"

namespace zenk {

namespace {

using CLUMPS = std::vector<std::unique_ptr<CLUMP>>;

// --- Pieces that hang below the line ---

// The foot of a "2" whose hairline the scan has lost. An underline is wider than a letter, or leaves more room below
// it.
bool is_broken_foot(const CLUMP& stroke, const BK_LINE& line, i32 size) {
  constexpr i32 NEAR = 10, FLAT = 4, LEAST_HEIGHT = 2;  // parts of the letters' height
  const I2BOX& foot = stroke.box;
  if (FLAT * foot.height() > size) return false;
  return std::ranges::any_of(line.clumps, [&](const CLUMP* letter) {
    const I2BOX& box = letter->box;
    const i32 gap = foot.y0 - box.y1;
    return letter != &stroke && gap >= -1 && NEAR * gap <= size && LEAST_HEIGHT * box.height() >= size &&
           foot.x0 >= box.x0 - 1 && foot.x1 <= box.x1 + 1;
  });
}

// Tails of letters stay. `depth` is how far the clump reaches below the line, `size` the height of the region's
// letters.
bool hangs_below(const CLUMP& clump, const BK_LINE& line, f64 depth, i32 size) {
  constexpr f64 SHORT = 2.25, SHORT_GAP = 0.25;
  constexpr f64 LETTER = 0.7;  // of the letters' height
  const i32 width = clump.box.width(), height = clump.box.height();
  const f64 gap = depth - height;
  const bool may_be_text = width <= SHORT * height || height >= LETTER * size;  // letters may touch
  if (depth <= 0.5 * height || (may_be_text && gap <= SHORT_GAP * size)) return false;
  if (is_broken_foot(clump, line, size)) return false;
  if (2 * width >= size || gap >= 0.5 * size) return true;
  const i32 reach = std::max(2, 2 * (width - height) + 4);
  const f64 baseline = clump.box.y1 - depth;
  return std::ranges::none_of(line.clumps, [&](const CLUMP* other) {
    return other != &clump && other->box.y1 >= clump.box.y0 - 1 && other->box.y0 < baseline &&
           -clump.box.h_overlap(other->box) <= reach && clump_min_distance(clump, *other).distance2 <= reach * reach;
  });
}

// --- Underlines that touch ---

// Where most letters stand, at x = 0, without the clump: an underlined word is wide, and pulls the line's bottom down,
// and so do descenders. Of the whole line, or of so many letters to either side.
f64 bottom_offset_without(const CLUMP& clump, const BK_LINE& line, int beside = MAX_IMAGE_SIDE) {
  std::vector<f64> bottoms;
  const auto add = [&](const CLUMP& other) { bottoms.push_back(other.box.y1 - line.slope * other.box.x0); };
  const CLUMP *before = line.clumps.get_prev(&clump), *behind = line.clumps.get_next(&clump);
  for (int i = 0; i < beside && (before || behind); ++i) {
    if (before) add(*before), before = line.clumps.get_prev(before);
    if (behind) add(*behind), behind = line.clumps.get_next(behind);
  }
  if (bottoms.empty()) return line.bottom_offset;
  const auto middle = bottoms.begin() + std::ssize(bottoms) / 2;
  std::ranges::nth_element(bottoms, middle);
  return *middle;
}

constexpr f64 LEAST_WIDTH = 2;          // of a word that touches its underline, in letter heights
constexpr f64 LEAST_SHORT_WIDTH = 1.2;  // of one like "so"

// Where the underline begins on which a word stands: it goes on between or beside the letters. The feet of heavy
// letters make such a row, too, but then there are letters above all of it. NOT_SET without any.
i32 underline_top(const CLUMP& clump) {
  constexpr f64 LOWEST = 0.7, FULL = 0.85;  // of the clump's height and width
  constexpr f64 LEAST_FREE = 0.55;          // heights
  const I2BOX& box = clump.box;
  if (clump.outlines.empty()) return NOT_SET;
  std::vector<i32> ink(static_cast<std::size_t>(box.height()));
  for (const POLY_STEP* outline : clump.outlines) outline_row_ink(*outline, box.y0, true, ink);
  const i32 lowest = static_cast<i32>(LOWEST * box.height());
  if (std::none_of(ink.begin() + lowest, ink.end(),
                   [&box](i32 width) { return std::abs(width) >= FULL * box.width(); }))
    return NOT_SET;
  const std::size_t width = static_cast<std::size_t>(box.width());
  std::vector<i32> upper(width), lower(width), above(width), below(width);
  outline_column_edges(*clump.outlines.front(), box, upper, lower, above, below);
  std::vector<i32> free, longest;
  for (const i32 top : upper) {
    if (top < box.y0 + lowest) free.clear();
    if (top >= box.y0 + lowest) free.push_back(top);
    if (free.size() > longest.size()) longest = free;
  }
  if (longest.size() < LEAST_FREE * box.height()) return NOT_SET;
  const auto high = longest.begin() + std::ssize(longest) / 4;  // it may be rough
  std::ranges::nth_element(longest, high);
  return *high;
}

bool is_underlined(const CLUMP& clump) { return underline_top(clump) != NOT_SET; }

// Where the rows begin that run below all letters of a clump, not above y; NOT_SET without any. Nothing of an underline
// is free where small letters all stand on it, but they leave a gap between them. The foot of an "E" has none above it,
// and that of an "L" ends low.
i32 row_below_letters(const CLUMP& clump, i32 y) {
  constexpr f64 FULL = 0.95;  // of the clump's width
  const I2BOX& box = clump.box;
  if (clump.outlines.empty() || y <= box.y0 || y >= box.y1) return NOT_SET;
  std::vector<i32> ink(static_cast<std::size_t>(box.height()));
  for (const POLY_STEP* outline : clump.outlines) outline_row_ink(*outline, box.y0, true, ink);
  const auto row = std::find_if(ink.begin() + (y - box.y0), ink.end(),
                                [&box](i32 width) { return std::abs(width) >= FULL * box.width(); });
  if (row == ink.end()) return NOT_SET;
  const i32 top = box.y0 + static_cast<i32>(row - ink.begin());

  const std::size_t width = static_cast<std::size_t>(box.width());
  std::vector<i32> upper(width), lower(width), above(width), below(width);
  outline_column_edges(*clump.outlines.front(), box, upper, lower, above, below);
  const i32 least = box.height() / 2;
  const auto is_letter = [&](i32 edge) { return edge < top - least; };
  const auto first = std::ranges::find_if(upper, is_letter);
  const auto gap = std::find_if(first, upper.end(), [top](i32 edge) { return edge >= top; });
  return std::find_if(gap, upper.end(), is_letter) != upper.end() ? top : NOT_SET;
}

// Where most words of a line are underlined, the line's bottom runs along the underlines, and nothing hangs below it.
bool stands_on_underlines(const BK_LINE& line, i32 size) {
  i32 underlined = 0, all = 0;
  for (const CLUMP* clump : line.clumps) {
    const i32 width = clump->box.width();
    all += width;
    if (width > LEAST_WIDTH * size && is_underlined(*clump)) underlined += width;
  }
  return 2 * underlined > all;
}

// The lowest straight stroke of the outline below y = slope * x + offset, alone in its lists; null when there is none.
LINE_SEGMENT* lowest_stroke(LINE_WORK_RECORD& work, POLY_STEP& outline, f64 slope, f64 offset, LINE_LISTS& strokes) {
  constexpr i32 LEAST_LENGTH = 8;  // an eighth of an inch
  find_line_segments(work, outline, work_image_resolution(work) / LEAST_LENGTH, strokes, nullptr, nullptr,
                     WANTED_LINES::ROWS);
  LINE_SEGMENT* lowest = nullptr;
  f64 most = 0;
  for (LINE_SEGMENT* stroke : strokes[EAST]) {
    const F4COORD middle = (stroke->fitted_start + stroke->fitted_end) * 0.5;
    const f64 depth = middle.y - (slope * middle.x + offset);
    if (depth > most) lowest = stroke, most = depth;
  }
  if (!lowest) return nullptr;
  for (const DIRECTION d : {EAST, WEST})
    for (DLIST_ITERATOR stroke(strokes[d]); *stroke;) {
      if (*stroke == lowest || *stroke == lowest->partner)
        ++stroke;
      else
        delete stroke.remove();
    }
  return lowest;
}

// Hangs holes and specks below the outlines that hold them.
void nest(POLY_LIST& outlines, bool inverse, POLY_LIST& characters) {
  for (DLIST_ITERATOR node(outlines); *node;) {
    const bool is_hole = ((*node)->area < 0) != inverse;
    if (is_hole)
      ++node;
    else
      characters.append_at_end(node.remove());
  }
  for (POLY_BASE* character : characters) {
    POLY_LIST inside;
    outline_nest_dlist_into(*character, outlines, inside);
    poly_add_children(*character, inside);
  }
}

std::unique_ptr<CLUMP> letter_from(POLY_STEP& outline, i16 band_top) {
  poly_set_flag(outline, POLY_CLUMP);
  std::unique_ptr<CLUMP> letter = clump_from_outline(outline);
  letter->band_top = std::max(band_top, letter->box.y0);
  letter->band_bottom = letter->box.y1;
  letter_for_clump(*letter, nullptr);
  return letter;
}

class UnderlineCutter {
 public:
  explicit UnderlineCutter(const BlockingJob& job) : job_(job), work_(job.image) {}

  // Cuts the clump, which stands in the line, into its letters and the underline below y = slope * x + highest. Null,
  // and nothing happens, when there is none.
  ZONE_PART* split_touching_underline(CLUMP& clump, BK_LINE& line, f64 highest, CLUMPS& letters) {
    POLY_STEP* const outline = clump.outlines.empty() ? nullptr : clump.outlines.front();
    if (!outline || !outline->parent) return nullptr;
    LINE_LISTS strokes;
    LINE_SEGMENT* const stroke = lowest_stroke(work_, *outline, line.slope, highest, strokes);
    if (!stroke || !stroke->partner) return nullptr;
    for (LINE_SEGMENT* edge : {stroke, stroke->partner}) drop_segments_across(*edge);
    for (LINE_SEGMENT* edge : {stroke, stroke->partner}) sort_join_segments(work_, *edge, *outline);
    for (LINE_SEGMENT* edge : {stroke, stroke->partner}) segment_cross_pass(work_, *edge);
    for (LINE_SEGMENT* edge : {stroke, stroke->partner}) segment_pair_pass(work_, *edge);
    split_segment_lists(*stroke);

    POLY_BASE& parent = *outline->parent;
    LINE_INK ink(*outline, job_.image);
    POLY_LIST pieces;
    if (!repair_underline(ink, &parent, *stroke, *stroke->partner, pieces)) return nullptr;
    std::unique_ptr<ZONE_PART> underline = make_line_outlines(work_, *stroke, *stroke->partner, pieces);
    if (!underline) return nullptr;

    POLY_LIST dead, rest, characters;
    extract_non_ul_outlines(work_, strokes[EAST], *outline, dead, rest);
    rest.append_list(outline->children);
    nest(rest, outline->area < 0, characters);
    replace_outline(clump, *outline, line, parent, characters, letters);
    for (POLY_BASE* piece : pieces) poly_set_shape_class(*piece, PART_UNDERLINE);
    poly_add_children(parent, pieces);
    underline->kind = PART_UNDERLINE;
    ZONE_PART* const part = underline.release();
    line.owner->region->rule_parts.append_at_end(part);
    return part;
  }

 private:
  // What else the clump had, such as dots, becomes letters of the line as well.
  void replace_outline(CLUMP& clump, POLY_STEP& outline, BK_LINE& line, POLY_BASE& parent, POLY_LIST& characters,
                       CLUMPS& letters) const {
    std::vector<POLY_STEP*> outlines(clump.outlines.begin() + 1, clump.outlines.end());
    for (POLY_BASE* character : characters)
      if (POLY_STEP* chain = as_outline(character)) outlines.push_back(chain);
    poly_add_children(parent, characters);
    const i16 band_top = clump.band_top;
    bk_line_remove_clump(line, clump).reset();
    parent.children.unlink(&outline);
    delete &outline;
    for (POLY_STEP* piece : outlines) letters.push_back(letter_from(*piece, band_top));
  }

  const BlockingJob& job_;
  LINE_WORK_RECORD work_;
};

// For an underline whose edges are too rough to be followed, or hidden by letters: takes off all that lies below `top`.
bool cut_straight(CLUMP& clump, i32 top, BK_LINE& line, CLUMPS& letters) {
  const I2BOX box = clump.box;
  if (top <= box.y0 || top >= box.y1 ||
      std::ranges::any_of(clump.outlines, [](const POLY_STEP* outline) { return !outline->parent; }))
    return false;
  const i16 rise = clamp_i16(static_cast<i32>(std::lround(line.slope * box.width())));
  CLUMP* const underline = clump_split(clump, {box.x0, clamp_i16(top)}, {clamp_i16(box.width()), rise}, line.clumps);
  if (!underline) return false;
  line.clumps.unlink(underline);
  underline->letters.delete_all();  // the cut has let them end at the next clump of the line
  line.underlines.append_at_end(underline);
  const std::vector<POLY_STEP*> outlines = clump.outlines;
  const i16 band_top = clump.band_top;
  bk_line_remove_clump(line, clump).reset();
  for (POLY_STEP* outline : outlines) letters.push_back(letter_from(*outline, band_top));
  return true;
}

// Cuts a clump of several letters off the underline that they stand on, if there is one.
void cut_underline(UnderlineCutter& cutter, CLUMP& clump, BK_LINE& line, i32 size, bool has_underlines,
                   CLUMPS& letters) {
  constexpr f64 LEAST_DEPTH = 0.1;  // of an underline that touches, in letter heights
  constexpr f64 LOWEST_PART = 0.3;  // of a clump's height: there an underline may run
  constexpr int BESIDE = 3;         // letters; a bent line, or capitals that were typed low, hang there as well
  const bool is_short = clump.box.width() <= LEAST_WIDTH * std::min<f64>(size, line.mean_height);
  const f64 offset = is_short ? bottom_offset_without(clump, line, BESIDE) : bottom_offset_without(clump, line);
  const f64 bottom = line.slope * clump.box.x0 + offset;
  const bool hangs = clump.box.y1 - bottom > LEAST_DEPTH * size;
  const auto row = [&] { return row_below_letters(clump, static_cast<i32>(std::lround(bottom))); };
  if (is_short) {
    if (hangs) cut_straight(clump, row(), line, letters);
    return;
  }
  if (!hangs && !(has_underlines && is_underlined(clump))) return;
  const f64 highest = hangs ? offset : clump.box.y1 - LOWEST_PART * clump.box.height() - line.slope * clump.box.x0;
  if (ZONE_PART* underline = cutter.split_touching_underline(clump, line, highest, letters)) {
    for (POLY_STEP* piece : underline->outlines) line.underlines.append_at_end(clump_from_outline(*piece).release());
    zone_part_forget_outlines(*underline);
  } else {
    cut_straight(clump, hangs ? row() : underline_top(clump), line, letters);
  }
}

// A worn underline is thicker in places. What reached beyond the edge that it was cut along is left as a flat sliver,
// and would be read as a dash.
bool is_rest_of_underline(const CLUMP& piece, const BK_LINE& line, i32 size) {
  constexpr f64 FLAT = 0.2;  // of the letters' height
  constexpr i32 LEAST_RATIO = 3;
  const I2BOX& box = piece.box;
  if (box.height() > FLAT * size || box.width() < LEAST_RATIO * box.height()) return false;
  return std::ranges::any_of(line.underlines, [&box](const CLUMP* underline) {
    return underline->box.width() > box.width() && I2BOX_distance(underline->box, box) <= 1;
  });
}

void remove_from_line(UnderlineCutter& cutter, const BlockingJob& job, POLY_REGN& region, BK_LINE& line) {
  const i32 size = blocking_of(region)->med_size;
  const bool has_underlines = stands_on_underlines(line, size);
  CLUMPS letters;
  for (CLUMP *clump = line.clumps.front(), *next = nullptr; clump; clump = next) {
    next = line.clumps.get_next(clump);
    const f64 depth = clump->box.y1 - line.bottom_at(clump->box.x0);
    if (hangs_below(*clump, line, depth, size)) {
      count_removed(region.removed_underlines, *clump);
      line.underlines.append_at_end(bk_line_remove_clump(line, *clump).release());
    } else if (clump->box.width() > LEAST_SHORT_WIDTH * size) {
      cut_underline(cutter, *clump, line, size, has_underlines, letters);
    }
  }
  for (std::unique_ptr<CLUMP>& letter : letters) {
    if (is_rest_of_underline(*letter, line, size)) {
      line.underlines.append_at_end(letter.release());
      continue;
    }
    if (job.reader) job.reader(*letter->letters.front(), line.clumps, &region);
    bk_line_add_clump(line, std::move(letter));
  }
}

}  // namespace

void remove_underlines(BlockingJob& job, std::span<POLY_REGN* const> regions) {
  UnderlineCutter cutter(job);
  for (POLY_REGN* region : regions)
    for (LINE_REC* line : region->lines) remove_from_line(cutter, job, *region, blocking_of(*line));
}

}  // namespace zenk
