/*
 * Edits the page's ruled lines in place and turns the rules of a region tree into plain lines or
 * mere counts. Merging looks for a partner by start point in a box index, puts the double line in
 * the first one's place and marks the partner by its kind. Marked lines are deleted only in a last
 * pass, because the index refers to lines by number. The functions on trees share one walk that
 * tells level parts from upright ones and leave the tree unchanged.
 */
#include "Engine/linevote/double_lines.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"

namespace zenk {

namespace {

constexpr u32 SIMPLE = 1, DOUBLE = 2;  // styles of lines
constexpr u32 JUNK_KIND = 6;           // a kind of lines

bool is_flat(const RLINE& line) { return (line.flags & RLINE_DIRECTION) == RLINE_HORIZONTAL; }
// A line made here has style DOUBLE and a used partner has a kind, so neither passes this test
// again. Of three close lines the first two become one and the third stays simple.
bool may_be_doubled(const RLINE& line) {
  return (line.flags & ~u32{RLINE_DIRECTION}) == 0 && line.kind == 0 && line.style == SIMPLE;
}

// A line by its ends along it, and where it stands across at these.
struct LINE_PLACE {
  i32 from, to, at_from, at_to;

  explicit LINE_PLACE(const RLINE& line)
      : from(is_flat(line) ? line.x1 : line.y1),
        to(is_flat(line) ? line.x2 : line.y2),
        at_from(is_flat(line) ? line.y1 : line.x1),
        at_to(is_flat(line) ? line.y2 : line.x2) {}
  i32 at(i32 place) const {
    // The product is taken in 64 bits, and a line without length has no slope to divide by. From
    // 100 to 300, standing at 50 and 54, place 200 gives 50 + 4 * 100 / 200 = 52.
    return to == from ? at_from : at_from + static_cast<i32>(i64{at_to - at_from} * (place - from) / (to - from));
  }
};

bool run_side_by_side(const RLINE& a, const RLINE& b, const tagSIZE& near) {
  if (is_flat(a) != is_flat(b)) return false;
  const LINE_PLACE first(a), second(b);
  const i32 along = is_flat(a) ? near.cx : near.cy, across = is_flat(a) ? near.cy : near.cx;
  // Starts are compared with starts and ends with ends, so both lines must be stored in the same
  // sense.
  return std::abs(first.from - second.from) <= along && std::abs(first.to - second.to) <= along &&
         std::max(std::abs(first.at_from - second.at_from), std::abs(first.at_to - second.at_to)) <= across;
}

// Between the two, and as wide as both with the room between them.
RLINE double_line(const RLINE& a, const RLINE& b) {
  RLINE line = a;
  const LINE_PLACE first(a), second(b);
  const i32 middle = (first.from + first.to) / 2;
  const i32 at_from = (first.at_from + second.at_from) / 2, at_to = (first.at_to + second.at_to) / 2;
  (is_flat(a) ? line.y1 : line.x1) = at_from;
  (is_flat(a) ? line.y2 : line.x2) = at_to;
  line.style = DOUBLE;
  // Lines at 100 and 110 with widths 4 and 6 give 10 + 2 + 3 = 15, placed at 105. The ends along
  // the line remain those of the first.
  line.width = static_cast<u16>(std::abs(first.at(middle) - second.at(middle)) + a.width / 2 + b.width / 2);
  return line;
}

template <class VISIT>
void for_each_segment(const POLY_BASE& node, VISIT&& visit) {
  poly_tree_visit(node, [&visit](const POLY_BASE& below) {
    // A part counts as level only if it is strictly longer across the page than down it; an exact
    // diagonal counts as upright.
    if (const POLY_REGN* const region = as_region(&below))
      for (const ZONE_PART* part : region->rule_parts)
        visit(*part, std::abs(part->p1.x - part->p2.x) > std::abs(part->p1.y - part->p2.y));
    return true;
  });
}

}  // namespace

void merge_double_lines(CPage& page) {
  tagSIZE dpi;
  if (page.LineCount() == 0 || GetImgDPI(page, IMAGE_PAGE_PARSE, dpi) != ERR_OK) return;
  // A twentieth of an inch: 15 pixels at 300 dpi.
  const tagSIZE near{dpi.cx / 20, dpi.cy / 20};
  BoxIndex starts;
  // Start points are enough, since lines that run side by side have starts at most this far apart
  // in x and in y.
  starts.assign(page.LineCount(), [&page](i32 i) {
    const RLINE& line = page.Line(i);
    return I2BOX(line.x1, line.y1, line.x1 + 1, line.y1 + 1);
  });
  for (i32 i = 0; i + 1 < page.LineCount(); ++i) {
    const RLINE line = page.Line(i);
    if (!may_be_doubled(line)) continue;
    i32 partner = -1;
    starts.for_each({line.x1 - near.cx, line.y1 - near.cy, line.x1 + near.cx + 1, line.y1 + near.cy + 1}, [&](i32 j) {
      // The lowest number wins, in whatever order the index gives the candidates.
      const bool is_earlier = partner < 0 || j < partner;
      if (j > i && is_earlier && may_be_doubled(page.Line(j)) && run_side_by_side(line, page.Line(j), near))
        partner = j;
    });
    if (partner < 0) continue;
    page.SetLine(i, double_line(line, page.Line(partner)));
    page.Line(partner).kind = JUNK_KIND;
  }
  // Going from the back keeps the numbers still to be visited valid. The test is on the kind
  // alone.
  for (int i = page.LineCount() - 1; i >= 0; --i)
    if (page.Line(i).kind == JUNK_KIND) page.DeleteLine(i);
}

void delete_styled_lines(CPage& page) {
  constexpr u16 OF_FRAMES = RLINE_VERTICAL | RLINE_FAR_SIDE | RLINE_FRAME_SIDE;
  for (int i = page.LineCount() - 1; i >= 0; --i) {
    const u16 flags = page.Line(i).flags;
    // A box flag must be all that the line carries, while any one bit of the mask is enough.
    if (flags == RLINE_BOX_TOP || flags == RLINE_BOX_BOTTOM || flags & OF_FRAMES) page.DeleteLine(i);
  }
}

TREE_SEGMENTS collect_segments(const POLY_BASE& node) {
  TREE_SEGMENTS segments;
  for_each_segment(node, [&segments](const ZONE_PART& part, bool is_horizontal) {
    RLINE line;
    line.x1 = static_cast<i32>(part.p1.x), line.y1 = static_cast<i32>(part.p1.y);
    line.x2 = static_cast<i32>(part.p2.x), line.y2 = static_cast<i32>(part.p2.y);
    line.width = static_cast<u16>(std::abs(part.thickness));
    line.flags = is_horizontal ? RLINE_HORIZONTAL : RLINE_VERTICAL;
    (is_horizontal ? segments.horizontal : segments.vertical).push_back(line);
  });
  return segments;
}

std::vector<RLINE> collect_horizontal_segments(const POLY_BASE& node) {
  return std::move(collect_segments(node).horizontal);
}

void count_tree_segments(const POLY_BASE& node, i32& horizontal, i32& vertical) {
  for_each_segment(node, [&](const ZONE_PART&, bool is_horizontal) { ++(is_horizontal ? horizontal : vertical); });
}

}  // namespace zenk
