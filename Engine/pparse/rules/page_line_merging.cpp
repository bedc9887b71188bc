/*
 * Writes the rule lines of a tree's regions into the page's line records and tidies these up:
 * pieces are joined, close pairs become double lines, ends are moved to crossing lines and box
 * sides, and the sides of boxes are added. Level and upright lines go through the same templates,
 * which see a line through ALONG as a stretch with a place across it. Merging and pairing work by
 * line number, so a line that has been used up is first marked MERGED, and delete_merged takes it
 * out when the pass is over.
 */
#include "Engine/pparse/rules/page_line_merging.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"

namespace zenk::drawn_lines {
namespace {

constexpr u32 SIMPLE = 1, DOUBLE = 2;       // styles
constexpr u32 SIDE_OF_BOX = 5, MERGED = 6;  // kinds

// Anything without the horizontal direction counts as upright, so each line belongs to exactly one
// of the two directions.
bool is_level(const RLINE& line) { return (line.flags & RLINE_DIRECTION) == RLINE_HORIZONTAL; }

// A line along itself and across: the same code serves level and upright ones.
template <bool UPRIGHT>
struct ALONG {
  static i32& from(RLINE& line) { return UPRIGHT ? line.y1 : line.x1; }
  static i32& to(RLINE& line) { return UPRIGHT ? line.y2 : line.x2; }
  static i32& at(RLINE& line) { return UPRIGHT ? line.x1 : line.y1; }
  static i32& end_at(RLINE& line) { return UPRIGHT ? line.x2 : line.y2; }
  // Boxes here have x along the line and y across it, whatever its direction, and their far edges
  // lie one past the last pixel. An upright line at x = 40 from y = 100 to 300 gives (100, 40,
  // 301, 41).
  static I2BOX box(RLINE& line) {
    return {clamp_i16(from(line)), clamp_i16(at(line)), clamp_i16(to(line) + 1), clamp_i16(at(line) + 1)};
  }
  static I2BOX area(i32 begin, i32 end, i32 low, i32 high) {
    return {clamp_i16(begin), clamp_i16(low), clamp_i16(end + 1), clamp_i16(high + 1)};
  }
  static bool is_of(const RLINE& line) { return is_level(line) != UPRIGHT; }
  // The lines of that direction in their order across.
  static std::vector<int> sorted(CPage& page) {
    // Gives line numbers, not copies; they hold until lines are inserted or deleted. Lines at the
    // same place keep the page's order.
    std::vector<int> lines;
    for (int i = 0; i < page.LineCount(); ++i)
      if (is_of(page.Line(i))) lines.push_back(i);
    std::ranges::stable_sort(lines, {}, [&page](int i) { return at(page.Line(i)); });
    return lines;
  }
};

void delete_merged(CPage& page) {
  std::vector<RLINE> kept;
  for (int i = 0; i < page.LineCount(); ++i)
    if (page.Line(i).kind != MERGED) kept.push_back(page.Line(i));
  // With nothing marked the page is left alone. Otherwise the list is emptied and refilled in the
  // same order, which changes line numbers.
  if (std::ssize(kept) == page.LineCount()) return;
  page.DeleteLine(-1);
  for (const RLINE& line : kept) page.InsertLine(-1, line);
}

// --- Pieces ---

template <bool UPRIGHT>
void merge_pieces(CPage& page, i32 near, i32 gap) {
  using AXIS = ALONG<UPRIGHT>;
  constexpr i32 OVERLAP = 2;
  const std::vector<int> lines = AXIS::sorted(page);
  const auto line = [&](i32 i) -> RLINE& { return page.Line(lines[static_cast<std::size_t>(i)]); };
  BoxIndex places;
  places.assign(static_cast<i32>(lines.size()), [&](i32 i) { return AXIS::box(line(i)); });
  for (i32 i = 0; i < std::ssize(lines); ++i) {
    if (line(i).kind == MERGED) continue;
    for (bool has_grown = true; has_grown;) {
      has_grown = false;
      // Both searches use the ends as they were at the start of this round, while `take` moves
      // those of `whole`. If something was taken, another round looks beyond the new ends.
      const RLINE before = line(i);
      RLINE& whole = line(i);
      const auto take = [&](i32 j) {
        RLINE& piece = line(j);
        if (j == i || piece.kind == MERGED) return;
        const i32 from = AXIS::from(whole), to = AXIS::to(whole);
        // With a gap of 15, a line from 100 to 200 takes pieces that start at 198 to 214, or that
        // start before 100 and end at 86 to 102. A piece well inside it, say from 120 to 180,
        // stays separate. The place across remains that of `whole`.
        const bool goes_on =
            AXIS::from(piece) >= from && AXIS::from(piece) >= to - OVERLAP && AXIS::from(piece) < to + gap;
        const bool goes_before =
            AXIS::from(piece) < from && AXIS::to(piece) <= from + OVERLAP && AXIS::to(piece) > from - gap;
        if (!goes_on && !goes_before) return;
        AXIS::from(whole) = std::min(from, AXIS::from(piece));
        AXIS::to(whole) = std::max(to, AXIS::to(piece));
        piece.kind = MERGED;
        places.set(j, {});
        has_grown = true;
      };
      RLINE ends = before;
      const i32 at = AXIS::at(ends), from = AXIS::from(ends), to = AXIS::to(ends);
      places.for_each(AXIS::area(to - OVERLAP, to + gap, at - near, at + near), take);
      places.for_each(AXIS::area(from - gap, from + OVERLAP, at - near, at + near), take);
      if (has_grown) places.set(i, AXIS::box(whole));
    }
  }
}

// --- Double lines ---

template <bool UPRIGHT>
void pair_lines(CPage& page, i32 most) {
  using AXIS = ALONG<UPRIGHT>;
  constexpr i32 WIDTHS = 4;
  const std::vector<int> lines = AXIS::sorted(page);
  const auto line = [&](i32 i) -> RLINE& { return page.Line(lines[static_cast<std::size_t>(i)]); };
  BoxIndex starts;
  starts.assign(static_cast<i32>(lines.size()), [&](i32 i) {
    return ALONG<false>::area(AXIS::from(line(i)), AXIS::from(line(i)), AXIS::at(line(i)), AXIS::at(line(i)));
  });
  std::vector<RLINE> doubled;
  for (i32 i = 0; i < std::ssize(lines); ++i) {
    RLINE& first = line(i);
    if (first.kind == MERGED || first.style == DOUBLE) continue;
    // A width of 3 allows 12 pixels, and one of 6 is held to `most` rather than 24. With a width
    // of 0 nothing is near and the line stays single.
    const i32 near = std::min(WIDTHS * first.width, most), at = AXIS::at(first), from = AXIS::from(first);
    std::vector<i32> partners;
    starts.for_each(AXIS::area(from - near, from + near, at, at + near), [&](i32 j) {
      RLINE& second = line(j);
      // Looking only at later lines keeps a pair from being found twice and the distance across
      // from being negative.
      if (j > i && second.kind != MERGED && second.style != DOUBLE && std::abs(AXIS::from(second) - from) < near &&
          std::abs(AXIS::to(second) - AXIS::to(first)) < near)
        partners.push_back(j);
    });
    std::ranges::sort(partners);
    for (const i32 j : partners) {
      RLINE& second = line(j);
      RLINE both = first;
      AXIS::from(both) = std::min(from, AXIS::from(second));
      AXIS::to(both) = std::max(AXIS::to(first), AXIS::to(second));
      // A first line at 100, 2 wide, and a second at 106, 4 wide, give a middle of 103 and a width
      // of 6 + (2 + 4) / 2 = 9, from outer edge to outer edge.
      AXIS::at(both) = AXIS::end_at(both) = (at + AXIS::at(second)) / 2;
      both.width = static_cast<u16>(AXIS::at(second) - at + (first.width + second.width) / 2);
      both.style = DOUBLE;
      both.kind = 0;
      doubled.push_back(both);
      second.kind = MERGED;
    }
    if (!partners.empty()) first.kind = MERGED;
  }
  for (const RLINE& both : doubled) page.InsertLine(-1, both);
}

// --- Ends ---

u32 packed_colour(i32 index, const u8* palette) {
  // Indices below 0 or from POLY_NO_COLOR up give the default colour. Palette entries are three
  // bytes, the first going to the lowest byte: 16, 32, 48 become 0x302010. Without a palette the
  // index is a grey level, so 128 becomes 0x808080.
  if (index < 0 || index >= POLY_NO_COLOR) return DEFAULT_COLOUR;
  const u32 i = static_cast<u32>(index);
  return palette ? palette[3 * i] | palette[3 * i + 1] << 8 | palette[3 * i + 2] << 16 : i | i << 8 | i << 16;
}

const u8* palette_of(const PIXELS& image) {
  const CImage* pixels = image.get_cimage();
  return pixels ? pixels->GetPaletteAddress() : nullptr;
}

template <class VISIT>
void for_each_region(const DLIST<POLY_BASE>& tree, VISIT&& visit) {
  for (const POLY_BASE* node : tree)
    poly_tree_visit(*node, [&visit](const POLY_BASE& below) {
      if (const POLY_REGN* region = as_region(&below)) visit(*region);
    });
}

struct SIDE {
  i32 at, from, to;
  u32 colour;
};

// Ends of lines of one direction, moved to the lines across and to the sides of boxes along them.
template <bool UPRIGHT>
void snap_ends(CPage& page, const std::vector<SIDE>& sides) {
  using AXIS = ALONG<UPRIGHT>;
  using ACROSS = ALONG<!UPRIGHT>;
  const std::vector<int> others = ACROSS::sorted(page);
  // A crossing line may lie nearly as far away as its own width, so the search must reach as far
  // as the widest; the test inside then uses the width of the line at hand.
  i32 widest = 0;
  for (const int i : others) widest = std::max<i32>(widest, page.Line(i).width);
  BoxIndex crossing, along;
  crossing.assign(static_cast<i32>(others.size()),
                  [&](i32 i) { return ACROSS::box(page.Line(others[static_cast<std::size_t>(i)])); });
  along.assign(static_cast<i32>(sides.size()), [&](i32 i) {
    const SIDE& side = sides[static_cast<std::size_t>(i)];
    return AXIS::area(side.from, side.to, side.at, side.at);
  });
  // The first of all that fit, in their order.
  const auto first_of = [](const BoxIndex& index, const I2BOX& area, auto&& fits) {
    // The lowest number wins, whatever order the index visits in. For crossing lines that is the
    // one with the smallest place, for sides the first in the tree.
    i32 first = std::numeric_limits<i32>::max();
    index.for_each(area, [&](i32 i) {
      if (i < first && fits(i)) first = i;
    });
    return first == std::numeric_limits<i32>::max() ? std::optional<i32>() : first;
  };

  for (int i = 0; i < page.LineCount(); ++i) {
    RLINE line = page.Line(i);
    if (!AXIS::is_of(line)) continue;
    const i32 at = AXIS::at(line), width = line.width, from = AXIS::from(line), to = AXIS::to(line);
    const auto across = [&](i32 j) -> RLINE& { return page.Line(others[static_cast<std::size_t>(j)]); };
    // Take a level line from x = 100 and an upright one of the same colour at 95, 8 wide: 95 lies
    // between 92 and 100, so the start moves to 94, one pixel past the crossing line. The far end
    // is treated alike.
    const auto before = first_of(crossing, ACROSS::area(at - width, at + width, from - widest, from), [&](i32 j) {
      const i32 place = ACROSS::at(across(j));
      return across(j).colour == line.colour && place < from && place > from - across(j).width;
    });
    const auto behind = first_of(crossing, ACROSS::area(at - width, at + width, to, to + widest), [&](i32 j) {
      const i32 place = ACROSS::at(across(j));
      return across(j).colour == line.colour && place > to && place < to + across(j).width;
    });
    if (before) AXIS::from(line) = ACROSS::at(across(*before)) - 1;
    if (behind) AXIS::to(line) = ACROSS::at(across(*behind)) + 1;

    constexpr i32 NEAR = 4;
    const i32 start = AXIS::from(line), end = AXIS::to(line);
    const auto side = [&](i32 j) -> const SIDE& { return sides[static_cast<std::size_t>(j)]; };
    const auto above =
        first_of(along, AXIS::area(start - width - NEAR, start + NEAR, at - width, at + width), [&](i32 j) {
          return side(j).colour == line.colour && side(j).to > start - width - NEAR && side(j).to <= start + NEAR;
        });
    const auto below = first_of(along, AXIS::area(end - NEAR, end + width + NEAR, at - width, at + width), [&](i32 j) {
      return side(j).colour == line.colour && side(j).from >= end - NEAR && side(j).from < end + width + NEAR;
    });
    // The line is stretched over the whole side it meets. With a start of 100 and a width of 2, a
    // side from 20 to 97 fits, as 97 lies above 94 and not beyond 104, and the line then starts at
    // 20.
    if (above) AXIS::from(line) = side(*above).from;
    if (below) AXIS::to(line) = side(*below).to;
    page.SetLine(i, line);
  }
}

}  // namespace

void write_line_records(CPage& page, const PIXELS& image, const DLIST<POLY_BASE>& tree) {
  const u8* palette = palette_of(image);
  for_each_region(tree, [&](const POLY_REGN& region) {
    for (const ZONE_PART* part : region.rule_parts) {
      const bool level = std::abs(part->p2.x - part->p1.x) > std::abs(part->p2.y - part->p1.y);
      const i32 colour = part->outlines.empty() ? POLY_NO_COLOR : poly_color(*part->outlines.front());
      // Coordinates are cut to whole pixels, but the width is rounded: 2.6 becomes 3, and a
      // negative thickness 0.
      page.InsertLine(-1, {.x1 = static_cast<i32>(part->p1.x),
                           .y1 = static_cast<i32>(part->p1.y),
                           .x2 = static_cast<i32>(part->p2.x),
                           .y2 = static_cast<i32>(part->p2.y),
                           .width = static_cast<u16>(std::max(part->thickness, 0.0f) + 0.5f),
                           .style = SIMPLE,
                           .colour = packed_colour(colour, palette),
                           .flags = level ? RLINE_HORIZONTAL : RLINE_VERTICAL});
    }
  });
}

void merge_line_pieces(CPage& page, i32 resolution) {
  // At a resolution of 300, pieces may lie 5 pixels apart across. The gap along the line must stay
  // below 15 pixels for level lines and 16 for upright ones.
  merge_pieces<false>(page, resolution / 60, resolution / 20);
  merge_pieces<true>(page, resolution / 60, resolution / 18);
  delete_merged(page);
  const auto is_same = [](const RLINE& a, const RLINE& b) {
    return a.x1 == b.x1 && a.y1 == b.y1 && a.x2 == b.x2 && a.y2 == b.y2;
  };
  for (int i = 1; i < page.LineCount(); ++i)
    if (is_same(page.Line(i - 1), page.Line(i))) {
      // The earlier one takes the place of the later one, so that a third is compared with it, too.
      page.SetLine(i, page.Line(i - 1));
      page.Line(i - 1).kind = MERGED;
    }
  delete_merged(page);
}

void make_double_lines(CPage& page) {
  constexpr i32 LEVEL_GAP = 18, UPRIGHT_GAP = 20;
  pair_lines<false>(page, LEVEL_GAP);
  pair_lines<true>(page, UPRIGHT_GAP);
  delete_merged(page);
  // Copies are taken before the list is emptied, as the sorted lists hold mere line numbers. The
  // page then has its level lines from top to bottom, followed by the upright ones from left to
  // right.
  std::vector<RLINE> lines;
  for (const int i : ALONG<false>::sorted(page)) lines.push_back(page.Line(i));
  for (const int i : ALONG<true>::sorted(page)) lines.push_back(page.Line(i));
  page.DeleteLine(-1);
  for (const RLINE& line : lines) page.InsertLine(-1, line);
}

void snap_line_ends(const PIXELS& image, CPage& page, const DLIST<POLY_BASE>& tree) {
  const u8* palette = palette_of(image);
  std::vector<SIDE> level, upright;
  for_each_region(tree, [&](const POLY_REGN& region) {
    const i32 colour = poly_color(region);
    // Regions without a colour are left out, since snap_ends asks for equal colours and their
    // sides would match lines of the default one.
    if (region.type != BOX_REGN || region.zone_value_a != 0 || colour >= POLY_NO_COLOR) return;
    const u32 packed = packed_colour(colour, palette);
    const I2BOX& box = region.box;
    for (const i32 y : {box.y0, box.y1}) level.push_back({y, box.x0, box.x1, packed});
    for (const i32 x : {box.x0, box.x1}) upright.push_back({x, box.y0, box.y1, packed});
  });
  // The order matters: level lines are then compared with upright ones whose ends have already
  // moved.
  snap_ends<true>(page, upright);
  snap_ends<false>(page, level);
}

void add_sides(CPage& page, const tagRECT& box) {
  const auto add = [&page](i32 x1, i32 y1, i32 x2, i32 y2, u16 direction) {
    page.InsertLine(-1, {.x1 = x1,
                         .y1 = y1,
                         .x2 = x2,
                         .y2 = y2,
                         .width = 0,
                         .style = 0,
                         .colour = DEFAULT_COLOUR,
                         .kind = SIDE_OF_BOX,
                         .flags = direction});
  };
  add(box.left, box.top, box.right, box.top, RLINE_HORIZONTAL);
  add(box.left, box.bottom, box.right, box.bottom, RLINE_HORIZONTAL);
  add(box.left, box.top, box.left, box.bottom, RLINE_VERTICAL);
  add(box.right, box.top, box.right, box.bottom, RLINE_VERTICAL);
}

void add_box_sides(CPage& page, const DLIST<POLY_BASE>& tree) {
  std::vector<I2BOX> boxes;
  for_each_region(tree, [&](const POLY_REGN& region) {
    if (region.type != BOX_REGN) return;
    const I2BOX& box = region.box;
    // Taken before the next test, so lines along boxes with another zone_value_a are still marked
    // below, though no sides are added for these.
    boxes.push_back(box);
    if (region.zone_value_a != 0) return;
    add_sides(page, {box.x0, box.y0, box.x1, box.y1});
  });

  BoxIndex places;
  places.assign(static_cast<i32>(boxes.size()), [&](i32 i) {
    const I2BOX& box = boxes[static_cast<std::size_t>(i)];
    return I2BOX(box.x0, box.y0, box.x1 + 1, box.y1 + 1);
  });
  for (int i = 0; i < page.LineCount(); ++i) {
    RLINE& line = page.Line(i);
    // A line counts if it covers a whole side: both its ends must be near the corners, within its
    // width plus one, so 4 pixels for a width of 3.
    const i32 near = line.width + 1;
    const auto is_near = [near](i32 a, i32 b) { return std::abs(a - b) <= near; };
    const I2BOX start = ALONG<false>::area(line.x1 - near, line.x1 + near, line.y1 - near, line.y1 + near);
    places.for_each(start, [&](i32 j) {
      const I2BOX& box = boxes[static_cast<std::size_t>(j)];
      const bool lies_on_side = is_level(line) ? (is_near(line.y1, box.y0) || is_near(line.y1, box.y1)) &&
                                                     is_near(line.x1, box.x0) && is_near(line.x2, box.x1)
                                               : (is_near(line.x1, box.x0) || is_near(line.x1, box.x1)) &&
                                                     is_near(line.y1, box.y0) && is_near(line.y2, box.y1);
      if (lies_on_side) line.kind = SIDE_OF_BOX;
    });
  }
}

}  // namespace zenk::drawn_lines
