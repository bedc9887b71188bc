#include "Engine/pparse/neighbours/fragment_merging.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <utility>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/neighbours/neighbour_grid.h"
#include "Engine/pparse/records/decomp_flags.h"

namespace zenk {

namespace {

constexpr i32 SPECK_SIZE = 4;         // pixels; smaller clumps take in nothing by themselves
constexpr i32 LEAST_FLAT_LENGTH = 7;  // pixels, of a flat piece that may have lost its other parts
constexpr i32 MOST_PIECES = 10;       // more are no letter
constexpr i32 LEAST_LETTER = 30;      // letters that can be read are a 30th of an inch high

// --- What kind of text it is ---

// Whether a clump of letter size has more strokes than any letter of an alphabet: their length is then a multiple of
// its height or width, however thick they are.
struct STROKE_COUNT {
  i32 all = 0, many = 0;

  void add(const CLUMP& clump, i32 dpi) {
    constexpr f32 MOST_OF_LETTERS = 4;
    const i32 size = std::max(clump.box.width(), clump.box.height());
    if (size < dpi / 25 || size > dpi / 2) return;
    f32 edges = 0;  // both sides of the strokes
    for (const POLY_STEP* outline : clump.outlines) edges += outline_perimeter_with_holes(*outline);
    ++all;
    many += edges > 2 * MOST_OF_LETTERS * static_cast<f32>(size);
  }
};

// More clumps than pieces of letters could stand there: the dots of a picture.
bool is_crowded(const NHOOD_GRAPH& graph, const NHOOD_WINDOW& window, std::size_t most) {
  std::size_t count = 0;
  for (i32 row = window.first_row; row <= window.last_row && window.first_col <= window.last_col; ++row)
    count += graph.entries_in(window.first_col, window.last_col, row).size();
  return count > most;
}

// The height of the small letters in the rows of a clump: that of most clumps there. 0 when there are too few.
i32 small_letter_height(const NHOOD_GRAPH& graph, const I2BOX& box) {
  constexpr f64 ALIKE = 1.15;
  constexpr i32 ENOUGH = 4;
  I2BOX rows = box;
  rows.outset(graph.dpi / 3, graph.dpi / 30);
  const NHOOD_WINDOW window = nhood_search_window(graph, rows, 0, 0);
  if (is_crowded(graph, window, 100)) return 0;
  std::vector<i32> heights;
  for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
    if (other.box.height() >= graph.dpi / LEAST_LETTER && box_overlap(other.box, box, Axis::Y) > 0)
      heights.push_back(other.box.height());
  });
  std::ranges::sort(heights);
  i32 found = 0, most = ENOUGH - 1;
  for (auto low = heights.begin(), high = low; low != heights.end(); ++low) {
    while (high != heights.end() && *high <= *low * ALIKE + 1) ++high;
    if (high - low > most) most = static_cast<i32>(high - low), found = *low;
  }
  return found;
}

// Where strokes have cracks: what might be one elsewhere then is one.
class WORN_PLACES {
 public:
  WORN_PLACES(const I2BOX& region, i32 dpi)
      : region_(region),
        size_(std::max(dpi / 2, 1)),
        columns_(std::max(region.width(), 0) / size_ + 1),
        rows_(std::max(region.height(), 0) / size_ + 1),
        places_(static_cast<std::size_t>(columns_) * static_cast<u32>(rows_)) {}

  void add_letter(const I2BOX& box) { ++place(column_of(box), row_of(box)).letters; }
  void add_crack(const I2BOX& box) { ++place(column_of(box), row_of(box)).cracks; }
  // Within an inch or so.
  bool are_near(const I2BOX& box) {
    constexpr i32 SHARE = 33;  // for so many letters there is one
    const i32 column = column_of(box), row = row_of(box);
    PLACE sum;
    for (i32 y = std::max(row - 1, 0); y <= std::min(row + 1, rows_ - 1); ++y)
      for (i32 x = std::max(column - 1, 0); x <= std::min(column + 1, columns_ - 1); ++x)
        sum.letters += place(x, y).letters, sum.cracks += place(x, y).cracks;
    return sum.cracks * SHARE > sum.letters;
  }

 private:
  struct PLACE {
    i32 letters = 0, cracks = 0;
  };
  i32 column_of(const I2BOX& box) const { return std::clamp((box.x0 - region_.x0) / size_, 0, columns_ - 1); }
  i32 row_of(const I2BOX& box) const { return std::clamp((box.y0 - region_.y0) / size_, 0, rows_ - 1); }
  PLACE& place(i32 x, i32 y) {
    return places_[static_cast<std::size_t>(y) * static_cast<u32>(columns_) + static_cast<u32>(x)];
  }

  const I2BOX region_;
  const i32 size_, columns_, rows_;  // half an inch each
  std::vector<PLACE> places_;
};

// A region's clumps, and the letters around each of them.
struct FRAGMENTS : NHOOD_GRAPH {
  std::vector<i32> small_letters;  // their height around each entry; 0 unknown, below that not looked for yet
  WORN_PLACES worn;
  bool has_many_strokes = false;  // East Asian characters stand in the region

  FRAGMENTS(const I2BOX& region, DLIST<CLUMP>& list, i32 resolution, u32 decomp_flags)
      : NHOOD_GRAPH(region, resolution, false, decomp_flags), worn(region, resolution) {
    nhood_reinsert_clumps(list, *this);
    constexpr i32 SHARE = 40;  // one of so many clumps
    STROKE_COUNT count;
    for (const NHOOD_ENTRY& entry : entries) {
      count.add(*entry.clump, dpi);
      if (entry.box.height() >= dpi / LEAST_LETTER) worn.add_letter(entry.box);
    }
    has_many_strokes = count.many * SHARE > count.all;
    small_letters.assign(entries.size(), -1);
  }

  std::size_t index(const NHOOD_ENTRY& entry) const { return static_cast<std::size_t>(&entry - entries.data()); }
  i32 small_letters_at(const NHOOD_ENTRY& entry) {
    i32& height = small_letters[index(entry)];
    return height < 0 ? height = small_letter_height(*this, entry.box) : height;
  }
  // Whether that is the height of a letter beside the clump; never where no letters stand.
  bool is_letter_height(const NHOOD_ENTRY& entry, i32 height) {
    constexpr f64 ROUND_LETTERS = 0.85;
    const i32 small = small_letters_at(entry);
    return small > 0 && height >= ROUND_LETTERS * small;
  }
  bool is_whole(const NHOOD_ENTRY& entry) { return is_letter_height(entry, entry.box.height()); }
  // Tests what may belong to a clump as it is now: to a letter of an alphabet never another one.
  auto parts_of(const NHOOD_ENTRY& own) {
    return [this, &own, height = own.box.height()](const NHOOD_ENTRY& other) {
      return has_many_strokes || !is_whole(other) || !is_letter_height(own, height);
    };
  }
};

// --- Joining ---

// The letter spans the whole now, and what was read from a piece does not hold for it.
void renew_letter(CLUMP& clump) {
  LETTER_REC* letter = clump.letters.front();
  if (!letter) return;
  letter->box = clump.box;
  letter->chosen = letter->second_choice = nullptr;
  letter->candidates.delete_all();
}

// The walks hold references into `entries`, which never changes its size: an absorbed clump leaves an empty entry.
void absorb(FRAGMENTS& graph, NHOOD_ENTRY& own, NHOOD_ENTRY& piece) {
  CLUMP& clump = *own.clump;
  graph.clumps.unlink(piece.clump);
  const std::unique_ptr<CLUMP> second(std::exchange(piece.clump, nullptr));
  clump.outlines.insert(clump.outlines.end(), second->outlines.begin(), second->outlines.end());
  own.box = clump.box |= second->box;
  clump_reset_caches(clump);
  renew_letter(clump);
}

// Takes in every other clump of the window for which test(entry) holds. How many there were.
template <class TEST>
i32 absorb_where(FRAGMENTS& graph, const NHOOD_WINDOW& window, NHOOD_ENTRY& own, TEST&& test) {
  i32 count = 0;
  for_each_entry(graph, window, [&](NHOOD_ENTRY& other) {
    if (&other == &own || !test(other)) return;
    absorb(graph, own, other);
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

i32 merge_contained_clumps(FRAGMENTS& graph, NHOOD_ENTRY& own) {
  constexpr i32 REACH = 75;  // a 75th of an inch around the box
  if (is_small(own.box) || (own.box.width() > graph.dpi && own.box.height() > graph.dpi)) return 0;
  const NHOOD_WINDOW window = nhood_search_window(graph, own.box, 0, 0);
  I2BOX around = own.box;
  around.outset(std::max(graph.dpi / REACH, 1));
  const auto is_piece = [&around, is_part = graph.parts_of(own)](const NHOOD_ENTRY& other) {
    return around.contains(other.box) && is_part(other);
  };
  i32 inside = 0;
  for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
    inside += &other != &own && is_piece(other);
    return inside <= MOST_PIECES;
  });
  if (inside == 0 || inside > MOST_PIECES) return 0;
  absorb_where(graph, window, own, is_piece);
  spread_shape_class(*own.clump);
  return inside;
}

// --- Heaps of pieces that overlap each other ---

// The union of the clump's box with all that overlaps it, directly or through others; an empty box when that is no
// letter. What does not belong to it by itself is left out.
template <class TEST>
I2BOX overlapping_heap(const FRAGMENTS& graph, const NHOOD_ENTRY& own, TEST&& is_part) {
  constexpr std::size_t MOST_OUTLINES = 12;
  constexpr i32 MOST_GROWTH = 3;
  const NHOOD_WINDOW window = nhood_search_window(graph, own.box, 0, 0);
  I2BOX heap = own.box;
  for (i32 count = 0, before = -1; count > before;) {
    before = count;
    count = 0;
    std::size_t outlines = own.clump->outlines.size();
    for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
      if (&other == &own || !heap.overlaps(other.box) || !is_part(other)) return true;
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
bool is_letter_among_others(const FRAGMENTS& graph, const I2BOX& heap) {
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

i32 merge_overlapping_clumps(FRAGMENTS& graph, NHOOD_ENTRY& own) {
  constexpr i32 COMMON_LETTER = 6;  // a sixth of an inch
  if (is_small(own.box)) return 0;
  const auto is_part = graph.parts_of(own);
  const I2BOX heap = overlapping_heap(graph, own, is_part);
  if (heap.is_empty()) return 0;
  const i32 common = graph.dpi / COMMON_LETTER;
  if ((heap.width() > common || heap.height() > common) && !is_letter_among_others(graph, heap)) return 0;
  own.box = own.clump->box = heap;
  const i32 count = absorb_where(graph, nhood_search_window(graph, heap, 0, 0), own,
                                 [&](const NHOOD_ENTRY& other) { return heap.contains(other.box) && is_part(other); });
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

// --- Letters of an alphabet with broken strokes ---

struct CRACK {
  NHOOD_ENTRY* beyond = nullptr;
  f64 width = 0;  // pixels of paper
};
// The narrowest crack between a piece of a letter and another clump for which test(box, whole) holds; `whole` is the
// box of both. There is none where no letters stand around.
template <class TEST>
CRACK find_crack(FRAGMENTS& graph, const NHOOD_ENTRY& own, TEST&& test) {
  constexpr i32 WIDEST = 300;     // a 300th of an inch
  constexpr f64 MOST_HEIGHT = 2;  // of a letter with what it has above and below, in small letters
  const i32 widest = std::max(graph.dpi / WIDEST, 1);
  I2BOX around = own.box;
  around.outset(widest + 1);
  const NHOOD_WINDOW window = nhood_search_window(graph, around, 0, 0.5);
  if (is_crowded(graph, window, 60)) return {};
  NHOOD_ENTRY* nearest = nullptr;
  i32 least = (widest + 1) * (widest + 1);
  for_each_entry(graph, window, [&](NHOOD_ENTRY& other) {
    if (&other == &own || !around.overlaps(other.box)) return;
    I2BOX whole = own.box;
    whole |= other.box;
    if (!test(other.box, whole) || whole.height() > MOST_HEIGHT * graph.small_letters_at(own)) return;
    const i32 distance = clump_min_distance(*own.clump, *other.clump).distance2;
    if (distance < least) least = distance, nearest = &other;
  });
  return {nearest, std::sqrt(least)};
}

// A piece lower than any letter belongs to what stands above or below it.
i32 merge_low_piece(FRAGMENTS& graph, NHOOD_ENTRY& own) {
  if (graph.has_many_strokes) return 0;
  const CRACK crack = find_crack(graph, own, [&](const I2BOX& box, const I2BOX&) {
    return box_overlap(box, own.box, Axis::X) >= 0 && !graph.is_whole(own);
  });
  if (!crack.beyond) return 0;
  graph.worn.add_crack(own.box);
  absorb(graph, own, *crack.beyond);
  return 1;
}

// Halves that stand side by side may look like two letters. Together they are no wider than one, and closer to each
// other than to those around.
CRACK crack_between_halves(FRAGMENTS& graph, const NHOOD_ENTRY& own) {
  constexpr f64 MOST_WIDTH = 1.3;  // in heights of small letters
  const CRACK crack = find_crack(graph, own, [&](const I2BOX& box, const I2BOX& whole) {
    if (box_overlap(box, own.box, Axis::Y) <= 0) return false;
    const i32 small = graph.small_letters_at(own);
    return 2 * own.box.height() >= small && whole.width() <= MOST_WIDTH * small;
  });
  if (!crack.beyond) return {};
  I2BOX whole = own.box;
  whole |= crack.beyond->box;
  const auto [before, after] =
      nearest_beside(graph, nhood_search_window(graph, whole, 1.0, 0.5), Axis::X, whole,
                     [&whole](const I2BOX& box) { return box_overlap(box, whole, Axis::Y) > 0; });
  const bool is_narrowest =
      (!before || whole.x0 - before->box.x1 > crack.width) && (!after || after->box.x0 - whole.x1 > crack.width);
  return is_narrowest ? crack : CRACK{};
}

// A few pairs of letters in any print stand like that. Where there are many such pairs, they are halves.
i32 merge_letter_halves(FRAGMENTS& graph) {
  struct PAIR {
    NHOOD_ENTRY *left, *right;
  };
  std::vector<PAIR> pairs;
  for (NHOOD_ENTRY& own : graph.entries) {
    if (!own.clump || own.clump->outlines.empty()) continue;
    const CRACK crack = crack_between_halves(graph, own);
    if (!crack.beyond || crack.beyond->box.x0 < own.box.x0) continue;  // each pair once
    pairs.push_back({&own, crack.beyond});
    graph.worn.add_crack(own.box);
  }
  i32 count = 0;
  for (const auto [left, right] : pairs) {
    if (!left->clump || !right->clump || !graph.worn.are_near(left->box)) continue;
    absorb(graph, *left, *right);
    ++count;
  }
  return count;
}

// --- Halves of a letter: side by side (axis X), or one above the other (axis Y) ---

// Height by width or width by height, whichever is larger.
f64 elongation(const I2BOX& box) {
  const f64 width = std::max(box.width(), 1), height = std::max(box.height(), 1);
  return std::max(width / height, height / width);
}

// Whether East Asian characters stand in the rows around.
bool stands_among_many_strokes(const NHOOD_GRAPH& graph, const I2BOX& box) {
  constexpr i32 SHARE = 10;
  STROKE_COUNT count;
  for_each_entry(graph, nhood_search_window(graph, box, 6.0, 0.5),
                 [&](const NHOOD_ENTRY& other) { count.add(*other.clump, graph.dpi); });
  return count.many > 1 && count.many * SHARE > count.all;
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
i32 merge_pair(FRAGMENTS& graph, const NHOOD_WINDOW& window, NHOOD_ENTRY& own, const NHOOD_ENTRY& beside,
               bool toward_first_side) {
  constexpr Axis SIDE = across(AXIS);
  constexpr f64 LEAST_SHARED = 0.9, MOST_LENGTH = 1.2;
  constexpr i32 LEAST_REACH = 3, LEAST_TOLERANCE = 3, LARGE = 40;  // pixels
  constexpr i32 MOST_PARTS = 4;
  const I2BOX box = own.box, neighbour = beside.box;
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
  const bool is_alphabet = !graph.has_many_strokes || !stands_among_many_strokes(graph, whole);
  if (is_alphabet && ((graph.is_whole(own) && graph.is_whole(beside)) ||
                      are_two_letters<AXIS>(graph, whole, -box_overlap(box, neighbour, AXIS))))
    return 0;
  const i32 count =
      absorb_where(graph, window, own, [&whole](const NHOOD_ENTRY& other) { return whole.overlaps(other.box); });
  if (spread_shape_class(*own.clump)) clump_set_class(*own.clump, 1);
  return count;
}
constexpr auto merge_side_pair = merge_pair<Axis::X>;
constexpr auto merge_stacked_pair = merge_pair<Axis::Y>;

template <Axis AXIS>
i32 merge_fragment(FRAGMENTS& graph, NHOOD_ENTRY& own) {
  constexpr Axis SIDE = across(AXIS);
  constexpr f64 ALONG = 1.0, ACROSS = 0.5;
  const NHOOD_WINDOW window =
      nhood_search_window(graph, own.box, AXIS == Axis::X ? ALONG : ACROSS, AXIS == Axis::X ? ACROSS : ALONG);
  const i32 least_shared = std::min(box_extent(own.box, SIDE), SPECK_SIZE);
  const NEIGHBOURS beside = nearest_beside(
      graph, window, AXIS, own.box, [&](const I2BOX& box) { return box_overlap(box, own.box, SIDE) >= least_shared; });
  constexpr auto merge = AXIS == Axis::X ? merge_side_pair : merge_stacked_pair;
  const i32 count = beside.before ? merge(graph, window, own, *beside.before, true) : 0;
  return count == 0 && beside.after ? merge(graph, window, own, *beside.after, false) : count;
}
constexpr auto merge_side_fragment = merge_fragment<Axis::X>;
constexpr auto merge_stacked_fragment = merge_fragment<Axis::Y>;

// --- Flat pieces ---

// A flat piece between two letters of one size: what lies above and below it in the gap belongs to it.
i32 merge_between_neighbours(FRAGMENTS& graph, NHOOD_ENTRY& own) {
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
  return absorb_where(graph, window, own, [&gap](const NHOOD_ENTRY& other) { return gap.contains(other.box); });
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
i32 merge_upper_part(FRAGMENTS& graph, NHOOD_ENTRY& own) {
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
  absorb_where(graph, window, own, [&whole](const NHOOD_ENTRY& other) { return whole.contains(other.box); });
  return 1;
}

}  // namespace

void merge_fragments(const I2BOX& box, DLIST<CLUMP>& clumps, i32 dpi, u32 flags) {
  FRAGMENTS graph(box, clumps, dpi, flags);
  // Runs the steps on every clump that is still there. How many clumps were absorbed.
  const auto walk = [&](auto... steps) {
    i32 count = 0;
    for (NHOOD_ENTRY& entry : graph.entries)
      if (entry.clump && !entry.clump->outlines.empty()) ((count += steps(graph, entry)), ...);
    return count;
  };
  if (walk(merge_low_piece) > 0) {
    walk(merge_low_piece);
    if (!graph.has_many_strokes) merge_letter_halves(graph);
  }
  walk(merge_contained_clumps);
  if (walk(merge_overlapping_clumps) > 0) walk(merge_overlapping_clumps);
  if (flags & DECOMP_VERTICAL) {
    walk(merge_side_fragment, merge_stacked_fragment);
    walk(merge_between_neighbours, merge_upper_part);
  } else {
    walk(merge_side_fragment);
    walk(merge_between_neighbours);
  }
  nhood_return_clumps(graph, clumps);
}

}  // namespace zenk
