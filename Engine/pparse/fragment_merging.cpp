#include "Engine/pparse/fragment_merging.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>

#include "Core/ocrclass/chain_outline.h"
#include "Core/ocrclass/clump_shape.h"
#include "Core/ocrclass/letter.h"
#include "Engine/pparse/clump_classify.h"
#include "Engine/pparse/decomp_flags.h"
#include "Engine/pparse/neighbour_grid.h"
#include "Engine/pparse/shape_measures.h"

namespace zenk {

namespace {

constexpr i32 SPECK_SIZE = 4;         // pixels; smaller clumps take in nothing by themselves
constexpr i32 LEAST_FLAT_LENGTH = 7;  // pixels, of a flat piece that may have lost its other parts
constexpr i32 MOST_PIECES = 10;       // more are no letter

// --- Joining ---

void clump_set_first_code(CLUMP& clump, u16 code) {
  LETTER_REC* letter = clump.letters.front();
  if (!letter) return;
  if (CHOICE* first = letter->candidates.pop_front()) {
    if (letter->chosen == first) letter->chosen = nullptr;
    if (letter->second_choice == first) letter->second_choice = nullptr;
    delete first;
  }
  letter->candidates.push_front(new CHOICE(choice_init(CHOICE::CSEL, 0, code)));
}

// What was read from a piece does not hold for the whole.
void clump_recode_after_merge(CLUMP& clump, u32 flags) {
  if (flags & DECOMP_WHOLE_LETTERS) return clump_set_first_code(clump, clump_shape_code(clump));
  if (clump_first_code(clump) != '.') return;
  if (const u16 code = clump_dummy_code(clump); code != '.') clump_set_first_code(clump, code);
}

// The walks hold references into `entries`, which never changes its size: an absorbed clump leaves an empty entry.
void absorb(NHOOD_GRAPH& graph, NHOOD_ENTRY& own, NHOOD_ENTRY& piece, u32 flags) {
  CLUMP& clump = *own.clump;
  graph.clumps.unlink(piece.clump);
  const std::unique_ptr<CLUMP> second(std::exchange(piece.clump, nullptr));
  clump.outlines.insert(clump.outlines.end(), second->outlines.begin(), second->outlines.end());
  own.box = clump.box |= second->box;
  clump_reset_caches(clump);
  clump_recode_after_merge(clump, flags);
}

// Takes in every other clump of the window for which test(box) holds. How many there were.
template <class TEST>
i32 absorb_where(NHOOD_GRAPH& graph, const NHOOD_WINDOW& window, NHOOD_ENTRY& own, u32 flags, TEST&& test) {
  i32 count = 0;
  for_each_entry(graph, window, [&](NHOOD_ENTRY& other) {
    if (&other == &own || !test(other.box)) return;
    absorb(graph, own, other, flags);
    ++count;
  });
  return count;
}

// A fairly straight piece makes its whole letter count as such. Whether there was one.
bool spread_shape_class(CLUMP& clump) {
  constexpr int FAIRLY_STRAIGHT = 1;
  if (std::ranges::none_of(clump.outlines, [](auto* o) { return poly_shape_class(*o) == FAIRLY_STRAIGHT; }))
    return false;
  for (POLY_STEP* outline : clump.outlines) poly_set_shape_class(*outline, FAIRLY_STRAIGHT);
  return true;
}

bool is_small(const I2BOX& box) { return box.width() < SPECK_SIZE && box.height() < SPECK_SIZE; }

// --- Pieces within a letter's box ---

i32 merge_contained_clumps(NHOOD_GRAPH& graph, NHOOD_ENTRY& own, u32 flags) {
  constexpr i32 REACH = 4;  // pixels around the box
  if (is_small(own.box) || (own.box.width() > graph.dpi && own.box.height() > graph.dpi)) return 0;
  const NHOOD_WINDOW window = nhood_search_window(graph, own.box, 0, 0);
  I2BOX around = own.box;
  around.outset(REACH);
  i32 inside = 0;
  for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
    inside += &other != &own && around.contains(other.box);
    return inside <= MOST_PIECES;
  });
  if (inside == 0 || inside > MOST_PIECES) return 0;
  absorb_where(graph, window, own, flags, [&around](const I2BOX& box) { return around.contains(box); });
  spread_shape_class(*own.clump);
  return inside;
}

// --- Heaps of pieces that overlap each other ---

// The union of the clump's box with all that overlaps it, directly or through others; an empty box when that is no
// letter.
I2BOX overlapping_heap(const NHOOD_GRAPH& graph, const NHOOD_WINDOW& window, const NHOOD_ENTRY& own) {
  constexpr std::size_t MOST_OUTLINES = 12;
  constexpr i32 MOST_GROWTH = 3;
  I2BOX heap = own.box;
  for (i32 count = 0, before = -1; count > before;) {
    before = count;
    count = 0;
    std::size_t outlines = own.clump->outlines.size();
    for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
      if (&other == &own || !heap.overlaps(other.box)) return true;
      heap |= other.box;
      outlines += other.clump->outlines.size();
      return ++count <= MOST_PIECES && outlines <= MOST_OUTLINES;
    });
    const bool outgrown =
        heap.width() > MOST_GROWTH * own.box.width() && heap.height() > MOST_GROWTH * own.box.height();
    if (outgrown || count == 0 || count > MOST_PIECES || outlines > MOST_OUTLINES) return {};
  }
  return heap;
}

// A heap larger than common letters is one when it is well filled, stands alone, or among others of its size.
bool is_letter_among_others(const NHOOD_GRAPH& graph, const I2BOX& heap) {
  constexpr f64 ALONG = 1.5, ACROSS = 2.3;
  constexpr i32 TOLERANCE = 4;  // pixels
  const i32 size = std::max(heap.width(), heap.height());
  i64 inside = 0;
  i32 smaller = 0, like = 0, larger = 0;
  for_each_entry(graph, nhood_search_window(graph, heap, ALONG, ACROSS), [&](const NHOOD_ENTRY& other) {
    const i32 width = other.box.width(), height = other.box.height(), other_size = std::max(width, height);
    if (heap.contains(other.box)) {
      inside += i64{width} * height;
    } else {
      ++(other_size < size - TOLERANCE ? smaller : other_size <= size + TOLERANCE ? like : larger);
    }
  });
  return inside >= i64{heap.width()} * heap.height() / 2 || smaller + like + larger < 3 || like >= 2;
}

i32 merge_overlapping_clumps(NHOOD_GRAPH& graph, NHOOD_ENTRY& own, u32 flags) {
  constexpr i32 COMMON_LETTER = 6;  // a sixth of an inch
  if (is_small(own.box)) return 0;
  const I2BOX heap = overlapping_heap(graph, nhood_search_window(graph, own.box, 0, 0), own);
  if (heap.is_empty()) return 0;
  const i32 common = graph.dpi / COMMON_LETTER;
  if ((heap.width() > common || heap.height() > common) && !is_letter_among_others(graph, heap)) return 0;
  own.box = own.clump->box = heap;
  const i32 count = absorb_where(graph, nhood_search_window(graph, heap, 0, 0), own, flags,
                                 [&heap](const I2BOX& box) { return heap.contains(box); });
  spread_shape_class(*own.clump);
  return count;
}

// --- What stands beside ---

// The nearest clumps before and after a box along the axis, of those for which test(box) holds.
struct NEIGHBOURS {
  const NHOOD_ENTRY *before = nullptr, *after = nullptr;
};
template <class TEST>
NEIGHBOURS nearest_beside(const NHOOD_GRAPH& graph, const NHOOD_WINDOW& window, Axis axis, const I2BOX& own,
                          TEST&& test) {
  NEIGHBOURS found;
  for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
    if (!test(other.box)) return;
    const i32 lo = box_lo(other.box, axis), hi = box_hi(other.box, axis);
    if (hi <= box_lo(own, axis) && (!found.before || hi > box_hi(found.before->box, axis))) found.before = &other;
    if (lo >= box_hi(own, axis) && (!found.after || lo < box_lo(found.after->box, axis))) found.after = &other;
  });
  return found;
}

// --- Halves of a letter: side by side (axis X), or one above the other (axis Y) ---

// Height by width or width by height, whichever is larger.
f64 elongation(const I2BOX& box) {
  const f64 width = std::max(box.width(), 1), height = std::max(box.height(), 1);
  return std::max(width / height, height / width);
}

// Letters of one word stand apart by about the same: a gap that is not much narrower than those around the pair parts
// two of them. East Asian characters have such gaps inside.
template <Axis AXIS>
bool are_two_letters(const NHOOD_GRAPH& graph, const I2BOX& whole, i32 gap) {
  constexpr i32 NARROWER = 2;
  const NHOOD_WINDOW window = nhood_search_window(graph, whole, 1.0, 1.0);
  const auto [before, after] = nearest_beside(
      graph, window, AXIS, whole, [&whole](const I2BOX& box) { return box_overlap(box, whole, across(AXIS)) > 0; });
  return (before && gap * NARROWER >= box_lo(whole, AXIS) - box_hi(before->box, AXIS)) ||
         (after && gap * NARROWER >= box_lo(after->box, AXIS) - box_hi(whole, AXIS));
}

// The clump is a stroke beside `neighbour`, which is the larger part of the letter.
template <Axis AXIS>
i32 merge_pair(NHOOD_GRAPH& graph, const NHOOD_WINDOW& window, NHOOD_ENTRY& own, const I2BOX neighbour,
               bool toward_first_side, u32 flags) {
  constexpr Axis SIDE = across(AXIS);
  constexpr f64 LEAST_SHARED = 0.9, MOST_LENGTH = 1.2;
  constexpr i32 LEAST_REACH = 3, LEAST_TOLERANCE = 3, LARGE = 40;  // pixels
  constexpr i32 MOST_PARTS = 4;
  const I2BOX box = own.box;
  const bool within = box_lo(neighbour, SIDE) >= box_lo(box, SIDE) && box_hi(neighbour, SIDE) <= box_hi(box, SIDE);
  if (within || box_overlap(neighbour, box, SIDE) <= LEAST_SHARED * box_extent(box, SIDE)) return 0;

  const i32 thickness = std::min(box.width(), box.height());
  const i32 reach = thickness > SPECK_SIZE ? std::max(thickness / 10, LEAST_REACH) : 0;
  I2BOX whole =
      axis_box(AXIS, box_lo(box, AXIS) - (toward_first_side ? reach : 0),
               box_hi(box, AXIS) + (toward_first_side ? 0 : reach), box_lo(neighbour, SIDE), box_hi(neighbour, SIDE));
  i32 parts = 0;
  for (bool grows = true; grows;) {
    grows = false;
    parts = 0;
    for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
      if (!whole.overlaps(other.box)) return true;
      grows |= !whole.contains(other.box);
      whole |= other.box;
      return ++parts <= MOST_PARTS;
    });
    if (parts < 2 || parts > MOST_PARTS) return 0;
  }

  const i32 extent = box_extent(neighbour, SIDE);
  const i32 tolerance = extent >= LARGE ? extent / 10 : LEAST_TOLERANCE;
  const bool squarer = elongation(whole) < elongation(box);
  const bool same_band = std::abs(box_lo(whole, SIDE) - box_lo(neighbour, SIDE)) <= tolerance &&
                         std::abs(box_hi(whole, SIDE) - box_hi(neighbour, SIDE)) <= tolerance;
  if (!squarer || !same_band || box_extent(whole, AXIS) >= MOST_LENGTH * extent) return 0;
  if (!(flags & DECOMP_EAST_ASIAN) && are_two_letters<AXIS>(graph, whole, -box_overlap(box, neighbour, AXIS))) return 0;
  const i32 count =
      absorb_where(graph, window, own, flags, [&whole](const I2BOX& other) { return whole.overlaps(other); });
  if (spread_shape_class(*own.clump)) clump_set_class(*own.clump, 1);
  return count;
}
constexpr auto merge_side_pair = merge_pair<Axis::X>;
constexpr auto merge_stacked_pair = merge_pair<Axis::Y>;

template <Axis AXIS>
i32 merge_fragment(NHOOD_GRAPH& graph, NHOOD_ENTRY& own, u32 flags) {
  constexpr Axis SIDE = across(AXIS);
  constexpr f64 ALONG = 1.0, ACROSS = 0.5;
  const NHOOD_WINDOW window =
      nhood_search_window(graph, own.box, AXIS == Axis::X ? ALONG : ACROSS, AXIS == Axis::X ? ACROSS : ALONG);
  const i32 least_shared = std::min(box_extent(own.box, SIDE), SPECK_SIZE);
  const NEIGHBOURS beside = nearest_beside(
      graph, window, AXIS, own.box, [&](const I2BOX& box) { return box_overlap(box, own.box, SIDE) >= least_shared; });
  constexpr auto merge = AXIS == Axis::X ? merge_side_pair : merge_stacked_pair;
  const i32 count = beside.before ? merge(graph, window, own, beside.before->box, true, flags) : 0;
  return count == 0 && beside.after ? merge(graph, window, own, beside.after->box, false, flags) : count;
}
constexpr auto merge_side_fragment = merge_fragment<Axis::X>;
constexpr auto merge_stacked_fragment = merge_fragment<Axis::Y>;

// --- Flat pieces ---

// A flat piece between two letters of one size: what lies above and below it in the gap belongs to it.
i32 merge_between_neighbours(NHOOD_GRAPH& graph, NHOOD_ENTRY& own, u32 flags) {
  const I2BOX box = own.box;
  const i32 width = box.width(), height = box.height();
  if (width < 3 * height / 2 || std::max(width, height) < LEAST_FLAT_LENGTH) return 0;
  const auto [left, right] =
      nearest_beside(graph, nhood_search_window(graph, box, 4.0, 0.5), Axis::X, box,
                     [&box](const I2BOX& other) { return box_overlap(other, box, Axis::Y) >= 0; });
  if (!left || !right) return 0;
  const I2BOX &a = left->box, &b = right->box;
  const i32 tolerance = width / 4;
  if (std::abs(a.width() - b.width()) > tolerance || std::abs(a.y0 - b.y0) > tolerance ||
      std::abs(a.y1 - b.y1) > tolerance)
    return 0;

  constexpr i32 OVERHANG = 2;  // pixels above and below the neighbours
  const i32 mean_width = (a.width() + b.width()) / 2, margin = mean_width / 8;
  const I2BOX gap(a.x1 + margin, std::min<i32>(box.y0, std::min(a.y0, b.y0) - OVERHANG), b.x0 - margin,
                  std::max<i32>(box.y1, std::max(a.y1, b.y1) + OVERHANG));
  const NHOOD_WINDOW window = nhood_search_window(graph, gap, 0.5, 0.5);
  I2BOX whole = box;
  i32 count = 0;
  for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
    if (&other == &own || !gap.contains(other.box)) return;
    whole |= other.box;
    ++count;
  });
  if (count == 0 || std::abs(whole.width() - mean_width) > margin) return 0;
  return absorb_where(graph, window, own, flags, [&gap](const I2BOX& other) { return gap.contains(other); });
}

// Mean stroke width over the ink; outlines of light on dark count against it.
struct STROKES {
  f64 sum = 0, ink = 0;

  void add(const CLUMP& clump) {
    for (const POLY_STEP* outline : clump.outlines) {
      if (outline->area == 0) continue;
      sum += outline->area * clump_stroke_width(*outline);
      ink += std::abs(static_cast<f64>(outline->area));
    }
  }
  f64 mean() const { return ink > 0 ? sum / ink : 0; }
};

// The wide lower part of a character of vertical text, with its upper part centred above it.
i32 merge_upper_part(NHOOD_GRAPH& graph, NHOOD_ENTRY& own, u32 flags) {
  constexpr i32 MOST_GAP = 8, OFF_CENTRE = 2;  // pixels
  constexpr f64 STROKE_TOLERANCE = 2;
  const I2BOX box = own.box;
  const i32 width = box.width(), height = box.height();
  if (width < 4 * height / 3 || std::max(width, height) < LEAST_FLAT_LENGTH) return 0;
  const NHOOD_WINDOW window = nhood_search_window(graph, box, 0.5, 4.0);
  const NHOOD_ENTRY* upper = nearest_beside(graph, window, Axis::Y, box, [&box](const I2BOX& other) {
                               return box_overlap(other, box, Axis::X) >= 0;
                             }).before;
  if (!upper) return 0;
  const I2BOX& above = upper->box;
  const i32 gap = box.y0 - above.y1;
  const i32 off_centre = std::abs(above.x0 - box.x0) - std::abs(above.x1 - box.x1);
  if (std::abs(off_centre) > OFF_CENTRE || gap > MOST_GAP) return 0;

  STROKES strokes;
  strokes.add(*own.clump);
  const f64 own_stroke = strokes.mean();
  strokes.add(*upper->clump);
  if (gap > own_stroke + STROKE_TOLERANCE || std::abs(strokes.mean() - own_stroke) > STROKE_TOLERANCE) return 0;

  I2BOX whole = box;
  whole |= above;
  if (3 * whole.height() > 4 * whole.width()) return 0;
  bool crossed = false;
  for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
    crossed = &other != &own && whole.overlaps(other.box) && !whole.contains(other.box);
    return !crossed;
  });
  if (crossed) return 0;
  absorb_where(graph, window, own, flags, [&whole](const I2BOX& other) { return whole.contains(other); });
  return 1;
}

}  // namespace

void merge_fragments(const I2BOX& box, DLIST<CLUMP>& clumps, i32 dpi, u32 flags) {
  const bool vertical = flags & DECOMP_VERTICAL;
  NHOOD_GRAPH graph(box, dpi, false, flags);
  nhood_reinsert_clumps(clumps, graph);
  // Runs the steps on every clump that is still there. How many clumps were absorbed.
  const auto walk = [&](auto... steps) {
    i32 count = 0;
    for (NHOOD_ENTRY& entry : graph.entries)
      if (entry.clump && !entry.clump->outlines.empty()) ((count += steps(graph, entry, flags)), ...);
    return count;
  };
  walk(merge_contained_clumps);
  if (walk(merge_overlapping_clumps) > 0) walk(merge_overlapping_clumps);
  if (vertical) {
    walk(merge_side_fragment, merge_stacked_fragment);
    walk(merge_between_neighbours, merge_upper_part);
  } else {
    walk(merge_side_fragment);
    walk(merge_between_neighbours);
  }
  nhood_return_clumps(graph, clumps);
}

}  // namespace zenk
