#include "Core/ocrclass/places/box_grid.h"

#include <algorithm>
#include <utility>

#include "Core/ocrclass/records/clump.h"

namespace zenk {

template <>
I2BOX grid_box(const XY_BOX& object) {
  return {object.left, object.top, object.right + 1, object.bottom + 1};
}
template <>
I2BOX grid_box(const KNOWN_LETTER_BOX& object) {
  return {object.left, object.top, object.left + object.width, object.top + object.height};
}
template <>
I2BOX grid_box(const CLUMP& object) {
  return object.box;
}

namespace {

constexpr int CELL_SHIFT = 6;     // cells of 64 pixels
constexpr i32 FAR_REACHING = 64;  // objects over more cells than that have a cell of their own

bool is_indexed(const XY_BOX& box) { return box.code != 0; }
template <class T>
bool is_indexed(const T&) {
  return true;
}

// What two candidates for one query box say about each other.
enum RULING { BOTH, NOT_FIRST, NOT_SECOND, FIRST_ALONE };

// Whoever lays letters in a heap gets no more comparisons than these.
constexpr int MOST_RULED_OUT = 100;

constexpr auto next_by_left_edge = [](const auto&) { return std::size_t{1}; };

// Rules candidates out until one or two are left that match. They stand by left edge; `choose_second` picks the one
// that is compared with the first.
template <class T, class CHOOSE, class RULE>
GRID_MATCH<T> match_candidates(std::vector<T*> candidates, CHOOSE&& choose_second, RULE&& rule) {
  GRID_MATCH<T> match;
  for (int ruled_out = 0; candidates.size() > 1; ++ruled_out) {
    const auto second = candidates.begin() + static_cast<std::ptrdiff_t>(choose_second(candidates));
    const RULING ruling = ruled_out < MOST_RULED_OUT ? rule(grid_box(*candidates.front()), grid_box(**second)) : BOTH;
    if (ruling == BOTH) {
      match.second = *second;
      break;
    }
    candidates.erase(ruling == NOT_FIRST ? candidates.begin() : second);
    if (ruling == FIRST_ALONE) break;
  }
  if (!candidates.empty()) match.first = candidates.front();
  match.candidates = std::move(candidates);
  return match;
}

// Whether the two cover the query from side to side, so that they lie above each other.
bool both_span(const I2BOX& query, const I2BOX& a, const I2BOX& b) {
  return a.x1 >= query.x1 - 1 && b.x0 <= query.x0 + 1;
}

// Of candidates above each other, the query's middle tells; BOTH for others.
RULING rule_by_rows(const I2BOX& query, const I2BOX& a, const I2BOX& b) {
  const i32 middle = (query.y0 + query.y1) / 2;
  if (!both_span(query, a, b)) return BOTH;
  if (middle < a.y0 || middle > a.y1) return NOT_FIRST;
  return middle < b.y0 || middle > b.y1 ? NOT_SECOND : BOTH;
}

// Of candidates side by side, the one with the smaller overlap must have more than a graze of its own: what the letters
// before and after the query cover does not speak for it.
RULING rule_by_overlap(const I2BOX& query, const I2BOX& a, const I2BOX& b, const I2BOX* before, const I2BOX* after) {
  constexpr i32 GRAZE = 2;  // pixels
  const i32 of_a = query.h_overlap(a), of_b = query.h_overlap(b);
  if (of_b < of_a) {
    const i32 right = after ? std::min(b.x1, after->x0) : b.x1;
    return std::min(of_b, right - b.x0) > GRAZE ? BOTH : NOT_SECOND;
  }
  if (of_b > of_a) {
    const i32 left = before ? std::max(a.x0, before->x1) : a.x0;
    return std::min(of_a, a.x1 - left) > GRAZE ? BOTH : NOT_FIRST;
  }
  return BOTH;
}

}  // namespace

template <class T>
template <class VISIT>
void BOX_GRID<T>::for_each_cell(const I2BOX& box, VISIT&& visit) const {
  const i32 left = std::max(box.x0 >> CELL_SHIFT, 0), right = std::min((box.x1 - 1) >> CELL_SHIFT, columns_ - 1);
  const i32 top = std::max(box.y0 >> CELL_SHIFT, 0), bottom = std::min((box.y1 - 1) >> CELL_SHIFT, rows_ - 1);
  for (i32 row = top; row <= bottom; ++row)
    for (i32 column = left; column <= right; ++column) visit(row * columns_ + column);
}

template <class T>
void BOX_GRID<T>::build(std::span<T* const> objects) {
  clear();
  I2BOX extent(0, 0, 0, 0);
  for (T* object : objects) {
    if (!is_indexed(*object)) continue;
    objects_.push_back(object);
    extent |= grid_box(*object);
  }
  if (extent.x1 <= 0 || extent.y1 <= 0) return clear();
  columns_ = ((extent.x1 - 1) >> CELL_SHIFT) + 1;
  rows_ = ((extent.y1 - 1) >> CELL_SHIFT) + 1;

  // Counts the members of each cell, then puts them in: starts_[cell + 1] walks from the cell's begin to its end.
  const auto for_each_member = [&](auto&& visit) {
    for (std::size_t i = 0; i < objects_.size(); ++i) {
      const I2BOX box = grid_box(*objects_[i]);
      const bool reaches_far = (box.width() >> CELL_SHIFT) * (box.height() >> CELL_SHIFT) > FAR_REACHING;
      const auto enter = [&](i32 cell) { visit(static_cast<std::size_t>(cell), static_cast<i32>(i)); };
      reaches_far ? enter(far_reaching()) : for_each_cell(box, enter);
    }
  };
  starts_.assign(static_cast<std::size_t>(far_reaching()) + 3, 0);
  for_each_member([&](std::size_t cell, i32) { ++starts_[cell + 2]; });
  for (std::size_t i = 2; i < starts_.size(); ++i) starts_[i] += starts_[i - 1];
  members_.resize(static_cast<std::size_t>(starts_.back()));
  for_each_member([&](std::size_t cell, i32 i) { members_[starts_[cell + 1]++] = i; });
}

template <class T>
std::vector<T*> BOX_GRID<T>::overlapping(const I2BOX& query) const {
  if (!is_built()) return {};
  std::vector<std::pair<i32, i32>> hits;  // left edge and index
  const auto search = [&](i32 cell) {
    const auto at = starts_.begin() + cell;
    for (i32 k = at[0]; k < at[1]; ++k) {
      const i32 i = members_[k];
      const I2BOX box = grid_box(*objects_[i]);
      if (box.overlaps(query)) hits.emplace_back(box.x0, i);
    }
  };
  for_each_cell(query, search);
  search(far_reaching());
  std::ranges::sort(hits);
  hits.erase(std::unique(hits.begin(), hits.end()), hits.end());

  std::vector<T*> objects;
  objects.reserve(hits.size());
  for (const auto& hit : hits) objects.push_back(objects_[hit.second]);
  return objects;
}

template class BOX_GRID<const XY_BOX>;
template class BOX_GRID<const KNOWN_LETTER_BOX>;
template class BOX_GRID<CLUMP>;

GRID_MATCH<const XY_BOX> grid_neighbours(const BOX_GRID<const XY_BOX>& grid, const I2BOX& query) {
  const auto covers_rows = [&](const I2BOX& box) { return box.y0 <= query.y0 && query.y1 <= box.y1; };
  const auto rule = [&](const I2BOX& a, const I2BOX& b) {
    if (both_span(query, a, b)) {
      if (!covers_rows(a)) return NOT_FIRST;
      const bool in_upper_half = 2 * (query.y0 + query.y1) <= a.y0 + a.y1 + b.y0 + b.y1;
      return !covers_rows(b) || in_upper_half ? FIRST_ALONE : NOT_FIRST;
    }
    const bool a_lies_left = query.x0 - a.x0 > a.x1 - query.x0, b_lies_right = query.x1 - b.x0 < b.x1 - query.x1;
    if (b.x0 <= query.x0 + 2 && a_lies_left) return NOT_FIRST;
    if (a.x1 >= query.x1 - 2 && b_lies_right) return FIRST_ALONE;
    return BOTH;
  };
  return match_candidates(grid.overlapping(query), next_by_left_edge, rule);
}

GRID_MATCH<const KNOWN_LETTER_BOX> grid_neighbours_b(const BOX_GRID<const KNOWN_LETTER_BOX>& grid, const I2BOX& query,
                                                     const I2BOX* before, const I2BOX* after) {
  constexpr i32 LEAST_SHARE = 3;  // pixels
  using LETTERS = std::vector<const KNOWN_LETTER_BOX*>;
  LETTERS letters = grid.overlapping(query);
  std::erase_if(letters, [](const KNOWN_LETTER_BOX* letter) { return letter->code == ' '; });

  // The next one; when the letter before the query leaves nothing of it, one that overlaps the query by more.
  const auto choose_second = [&](const LETTERS& candidates) {
    std::size_t second = 1;
    if (!before || !after) return second;
    for (std::size_t i = 2; i < candidates.size(); ++i) {
      const I2BOX box = grid_box(*candidates[second]);
      const i32 overlap = query.h_overlap(box), share = box.x1 - std::max(box.x0, before->x1);
      if (std::min(overlap, share) >= LEAST_SHARE) break;
      if (query.h_overlap(grid_box(*candidates[i])) > overlap) second = i;
    }
    return second;
  };
  return match_candidates(std::move(letters), choose_second, [&](const I2BOX& a, const I2BOX& b) {
    const RULING ruling = rule_by_rows(query, a, b);
    return ruling == BOTH && before && after ? rule_by_overlap(query, a, b, before, after) : ruling;
  });
}

GRID_MATCH<CLUMP> grid_neighbours_var(const BOX_GRID<CLUMP>& grid, const I2BOX& query, const I2BOX* before,
                                      const I2BOX* after) {
  return match_candidates(grid.overlapping(query), next_by_left_edge, [&](const I2BOX& a, const I2BOX& b) {
    const RULING ruling = rule_by_rows(query, a, b);
    return ruling == BOTH ? rule_by_overlap(query, a, b, before, after) : ruling;
  });
}

void grid_build_boxes(BOX_GRID<const KNOWN_LETTER_BOX>& grid, std::span<const KNOWN_LETTER_BOX> boxes) {
  std::vector<const KNOWN_LETTER_BOX*> objects;
  objects.reserve(boxes.size());
  for (const KNOWN_LETTER_BOX& box : boxes) objects.push_back(&box);
  grid.build(objects);
}

void grid_join_ground_truth(BOX_GRID<CLUMP>& grid, const DLIST<CLUMP>& clumps) {
  std::vector<CLUMP*> objects;
  objects.reserve(static_cast<std::size_t>(clumps.size()));
  for (CLUMP* clump : clumps) objects.push_back(clump);
  grid.build(objects);
}

BOX_GRID<const XY_BOX>& reference_grid() {
  static BOX_GRID<const XY_BOX> grid;
  return grid;
}

void grid_build_global(std::span<const XY_BOX* const> boxes) { reference_grid().build(boxes); }
void grid_free_global() { reference_grid().clear(); }

}  // namespace zenk
