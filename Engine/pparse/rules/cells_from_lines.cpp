#include "Engine/pparse/rules/cells_from_lines.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>
#include <numeric>
#include <optional>
#include <span>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/outlines/polygon_from_outline.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/pparse/clumps/clump_finder.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/rules/line_removal.h"
#include "Engine/pparse/rules/outline_line_removal.h"
#include "Engine/pparse/rules/rule_lines.h"
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

namespace {

constexpr f64 COVERED = 0.75;        // share of a cell's side that its line must cover
constexpr f64 COVERED_ROUND = 0.92;  // of that, for upright sides between rounded corners

// Where two lines meet, however long they are; nothing when they are parallel.
std::optional<F4COORD> line_intersection(F4COORD a1, F4COORD a2, F4COORD b1, F4COORD b2) {
  const F4COORD a = a2 - a1, b = b2 - b1;
  const f64 turn = cross(a, b);
  if (turn == 0) return {};
  return a1 + a * (cross(b1 - a1, b) / turn);
}
std::optional<F4COORD> crossing(const ZONE_PART& a, const ZONE_PART& b) {
  return line_intersection(a.p1, a.p2, b.p1, b.p2);
}

// A stretch of rows or columns; empty at first.
struct RANGE {
  f32 lo = INFINITY, hi = -INFINITY;
  void add(f32 a, f32 b) { lo = std::min(lo, a), hi = std::max(hi, b); }
  bool spans(f32 from, f32 to) const { return lo <= from && to <= hi; }
};

// A rule line with its extent.
struct CELL_SIDE {
  ZONE_PART* line;
  f32 left, right, top, bottom, thickness;

  f32 row() const { return (top + bottom) / 2; }
  f32 column() const { return (left + right) / 2; }

  explicit CELL_SIDE(ZONE_PART* l)
      : line(l),
        left(std::min(l->p1.x, l->p2.x)),
        right(std::max(l->p1.x, l->p2.x)),
        top(std::min(l->p1.y, l->p2.y)),
        bottom(std::max(l->p1.y, l->p2.y)),
        thickness(l->thickness) {}
};

// --- The grid ---

class GRID {
 public:
  GRID(const I2BOX& box, const DLIST<ZONE_PART>& lines, bool has_round_corners)
      : box_(box), upright_cover_(has_round_corners ? COVERED * COVERED_ROUND : COVERED) {
    for (ZONE_PART* line : lines) {
      if (line->kind == PART_HORIZONTAL) rows_.emplace_back(line);
      if (line->kind == PART_VERTICAL) columns_.emplace_back(line);
    }
    const auto by_place = [](std::vector<CELL_SIDE>& sides, auto place) {
      std::ranges::reverse(sides);  // of equal lines the last one comes first
      std::ranges::stable_sort(sides, {}, place);
    };
    by_place(rows_, &CELL_SIDE::row);
    by_place(columns_, &CELL_SIDE::column);
    for (const CELL_SIDE& row : rows_) slant_ = std::max(slant_, row.bottom - row.top);
    for (const CELL_SIDE& column : columns_) slant_ = std::max(slant_, column.right - column.left);
  }

  bool has_sides() const { return rows_.size() >= 2 && columns_.size() >= 2; }
  void find_cells(POLY_LIST& cells);
  // Marks the lines of a grid that encloses too few cells.
  bool is_table() const;
  void refuse();
  std::unique_ptr<POLY_REGN> make_frame(const POLY_LIST& cells) const;

 private:
  std::unique_ptr<POLY_REGN> cell_below(std::size_t top, std::size_t left);
  std::unique_ptr<POLY_REGN> make_cell(const CELL_SIDE& top, const CELL_SIDE& left, const CELL_SIDE& bottom,
                                       const CELL_SIDE& right) const;

  I2BOX box_;
  f64 upright_cover_;
  f32 slant_ = 0;                          // how far a line may run aside
  std::vector<CELL_SIDE> rows_, columns_;  // from top to bottom, from left to right
  // Each corner of a cell looks at a few lines only, unless they are turns of a spiral or frames in frames. What has so
  // many of these is no table, and gets the cells that were found until then.
  i64 looks_left_ = 10'000'000;
};

void GRID::find_cells(POLY_LIST& cells) {
  // A line covers most of a cell's side, so the cell ends at most half its length beyond it.
  for (std::size_t top = 0; top < rows_.size() && looks_left_ > 0; ++top) {
    const CELL_SIDE& side = rows_[top];
    const f32 room = (side.right - side.left) / 2 + slant_;
    auto left = std::ranges::lower_bound(columns_, side.left - room, {}, &CELL_SIDE::column);
    for (; left != columns_.end() && left->column() <= side.right + slant_; ++left, --looks_left_) {
      const f32 highest = left->top - (left->bottom - left->top) / 2 - slant_;
      if (left->bottom - left->thickness < side.bottom || highest > side.bottom) continue;
      if (auto cell = cell_below(top, static_cast<std::size_t>(left - columns_.begin())))
        cells.append_at_end(cell.release());
    }
  }
}

// The smallest cell with that upper left corner. Lines that are in the way but close no cell end the search.
std::unique_ptr<POLY_REGN> GRID::cell_below(std::size_t top, std::size_t left) {
  const CELL_SIDE &t = rows_[top], &l = columns_[left];
  const f32 lowest = l.bottom + (l.bottom - l.top) / 2 + slant_, rightmost = t.right + (t.right - t.left) / 2 + slant_;
  RANGE closed_x;  // by lower lines without a cell
  for (std::size_t i = top + 1; i < rows_.size() && rows_[i].row() <= lowest && looks_left_ > 0; ++i, --looks_left_) {
    const CELL_SIDE& b = rows_[i];
    if (b.right - b.thickness < l.right) continue;
    RANGE closed_y;  // by right lines without a cell
    const CELL_SIDE* last = nullptr;
    for (std::size_t k = left + 1; k < columns_.size() && columns_[k].column() <= rightmost; ++k, --looks_left_) {
      const CELL_SIDE& r = columns_[k];
      if (r.bottom - r.thickness < t.bottom) continue;
      last = &r;
      if (closed_y.spans(r.top + r.thickness, r.bottom - r.thickness) ||
          closed_x.spans(r.left - r.thickness, r.right + r.thickness))
        continue;
      if (auto cell = make_cell(t, l, b, r)) {
        t.line->kind = b.line->kind = PART_FRAME_HORIZONTAL;
        l.line->kind = r.line->kind = PART_FRAME_VERTICAL;
        return cell;
      }
      closed_y.add(r.top, r.bottom);
      if (closed_y.spans(std::max(t.bottom + t.thickness, l.top + l.thickness),
                         std::min(b.top - b.thickness, l.bottom - l.thickness)))
        break;
    }
    closed_x.add(b.left, b.right);
    const f32 end = last ? std::min(last->left - last->thickness, t.right - t.thickness) : t.right - t.thickness;
    if (closed_x.spans(std::max(t.left + t.thickness, l.right + l.thickness), end) ||
        closed_x.spans(l.left - l.thickness, l.right + l.thickness))
      break;
  }
  return nullptr;
}

std::unique_ptr<POLY_REGN> new_region(REGION_TYPE type, I2COORD a, I2COORD b, I2COORD c, I2COORD d) {
  auto region = std::make_unique<POLY_REGN>();
  region->type = type;
  vect_set_points(*region, a, {b - a, c - b, d - c, a - d});
  return region;
}

void set_border(POLY_REGN& region, i32 width) {
  region.zone_attr = std::max(1, width);
  region.zone_value_a = static_cast<u16>(region.zone_attr);
}

// The region looks like the outlines of one of its lines.
void set_frame_colour(POLY_REGN& region, const ZONE_PART& line) {
  if (line.outlines.empty()) return;
  const POLY_STEP& outline = *line.outlines.front();
  region.zone_value_b = static_cast<u16>(poly_color(outline));
  region_set_flags(region, POLY_REGN::INVERSE, poly_test_flag(outline, POLY_INVERSE));
}

std::unique_ptr<POLY_REGN> GRID::make_cell(const CELL_SIDE& t, const CELL_SIDE& l, const CELL_SIDE& b,
                                           const CELL_SIDE& r) const {
  const auto corner = [](const CELL_SIDE& row, const CELL_SIDE& column) -> std::optional<I2COORD> {
    const std::optional<F4COORD> p = crossing(*row.line, *column.line);
    if (!p) return {};
    return I2COORD{clamp_i16(static_cast<i32>(p->x + 0.5f)), clamp_i16(static_cast<i32>(p->y + 0.5f))};
  };
  const std::optional<I2COORD> corners[] = {corner(t, l), corner(b, l), corner(b, r), corner(t, r)};
  if (!std::ranges::all_of(corners, [](const auto& c) { return c.has_value(); })) return nullptr;
  I2COORD tl = *corners[0], bl = *corners[1], br = *corners[2], tr = *corners[3];
  tl.x = std::max(tl.x, box_.x0), bl.x = std::max(bl.x, box_.x0);
  tr.x = std::min(tr.x, box_.x1), br.x = std::min(br.x, box_.x1);
  tl.y = std::max(tl.y, box_.y0), tr.y = std::max(tr.y, box_.y0);
  bl.y = std::min(bl.y, box_.y1), br.y = std::min(br.y, box_.y1);

  const auto covers = [](f32 from, f32 to, i32 side_from, i32 side_to, f64 share) {
    const f32 covered = std::min(static_cast<f32>(side_to), to) - std::max(static_cast<f32>(side_from), from);
    return side_to > side_from && covered >= share * (side_to - side_from);
  };
  if (!covers(l.top, l.bottom, tl.y, bl.y, upright_cover_) || !covers(r.top, r.bottom, tr.y, br.y, upright_cover_) ||
      !covers(t.left, t.right, tl.x, tr.x, COVERED) || !covers(b.left, b.right, bl.x, br.x, COVERED))
    return nullptr;
  auto cell = new_region(CELL_REGN, tl, bl, br, tr);
  set_border(*cell, static_cast<i32>(r.thickness + 2 + l.thickness + t.thickness + b.thickness) / 4);
  set_frame_colour(*cell, *t.line);
  return cell;
}

bool GRID::is_table() const {
  constexpr f64 LEAST_SIDES = 0.7;  // share of the lines
  const auto is_side = [](const CELL_SIDE& s) {
    return s.line->kind == PART_FRAME_HORIZONTAL || s.line->kind == PART_FRAME_VERTICAL;
  };
  const auto sides = std::ranges::count_if(rows_, is_side) + std::ranges::count_if(columns_, is_side);
  return static_cast<f64>(sides) >= LEAST_SIDES * static_cast<f64>(rows_.size() + columns_.size());
}

void GRID::refuse() {
  for (const CELL_SIDE& row : rows_) row.line->kind = PART_GRID_HORIZONTAL;
  for (const CELL_SIDE& column : columns_) column.line->kind = PART_GRID_VERTICAL;
}

// The outermost lines, when they reach nearly all around.
std::unique_ptr<POLY_REGN> GRID::make_frame(const POLY_LIST& cells) const {
  constexpr f64 LEAST_LENGTH = 0.8;
  const CELL_SIDE &top = rows_.front(), &bottom = rows_.back(), &left = columns_.front(), &right = columns_.back();
  const bool is_box = std::ranges::none_of(std::array{&top, &bottom, &left, &right},
                                           [](const CELL_SIDE* s) { return s->line->outlines.empty(); });
  if (cells.size() <= 1 && is_box) return nullptr;
  const auto tl = crossing(*left.line, *top.line), tr = crossing(*right.line, *top.line);
  const auto bl = crossing(*left.line, *bottom.line), br = crossing(*right.line, *bottom.line);
  if (!tl || !tr || !bl || !br) return nullptr;
  const auto low = [](f32 v, i16 limit) { return std::max(clamp_i16(static_cast<i32>(v)), limit); };
  const auto high = [](f32 v, i16 limit) { return std::min(clamp_i16(static_cast<i32>(std::ceil(v))), limit); };
  const I2COORD a{low(tl->x, box_.x0), low(tl->y, box_.y0)}, b{low(bl->x, box_.x0), high(bl->y, box_.y1)};
  const I2COORD c{high(br->x, box_.x1), high(br->y, box_.y1)}, d{high(tr->x, box_.x1), low(tr->y, box_.y0)};
  const f64 height = LEAST_LENGTH * (c.y - d.y), width = LEAST_LENGTH * (c.x - b.x);
  if (left.bottom - left.top < height || right.bottom - right.top < height || top.right - top.left < width ||
      bottom.right - bottom.left < width)
    return nullptr;
  return new_region(CONT_TABLE_REGN, a, b, c, d);
}

// --- Rounded corners ---

// Which corner of the box a line ends in: upper right 0, upper left 1, lower right 2, lower left 3, none 4. Two lines
// that meet in a rounded corner end in opposite corners of its box, so that their codes make 3.
int line_corner_code(const I2BOX& box, const ZONE_PART& line) {
  constexpr int NONE = 4;
  const struct {
    I2COORD corner;
    int code;
  } corners[] = {{box.top_right(), 0}, {box.top_left(), 1}, {box.bottom_left(), 3}, {box.bottom_right(), 2}};
  // Three times an end less two times the corner lies in the box when the end lies in the third next to the corner.
  const auto ends_there = [&box](F4COORD end, I2COORD corner) {
    const i32 x = static_cast<i32>(3 * end.x + 0.5f) - 2 * corner.x,
              y = static_cast<i32>(3 * end.y + 0.5f) - 2 * corner.y;
    return box.x0 <= x && x <= box.x1 && box.y0 <= y && y <= box.y1;
  };
  for (const auto& [corner, code] : corners)
    if (ends_there(line.p1, corner) || ends_there(line.p2, corner)) return code;
  return NONE;
}

// Whether an outline lies in a corner of the table or box around it. Then its shape no longer counts.
bool corner_piece_of_box_region(POLY_BASE& outline) {
  constexpr i32 CORNER = 50;  // pixels
  const I2BOX& box = outline.box;
  const POLY_BASE* node = outline.parent;
  while (node &&
         !(node->kind == POLYT_REGN && (as_region(node)->type == TABLE_REGN || as_region(node)->type == BOX_REGN)))
    node = node->parent;
  const bool is_there = node && (box.x1 < node->box.x0 + CORNER || box.x0 > node->box.x1 - CORNER) &&
                        (box.y1 < node->box.y0 + CORNER || box.y0 > node->box.y1 - CORNER);
  if (is_there) poly_set_shape_class(outline, 0);
  return is_there;
}

bool may_be_rounded_corner(const POLY_BASE& node) {
  return poly_test_flag(node, POLY_MAY_BE_ROUNDING) && !poly_test_flag(node, POLY_PART_OF_LINE);
}

// Deletes the arcs between the sides of cells; their number.
i32 drop_rounded_corners(DLIST<POLY_BASE>& pieces, const DLIST<ZONE_PART>& lines) {
  constexpr i32 REACH = 3;  // pixels
  struct END {
    f32 x;
    i32 number;  // of the line
    const ZONE_PART* line;
  };
  std::vector<END> ends;
  for (const ZONE_PART* line : lines)
    for (const F4COORD end : {line->p1, line->p2}) ends.push_back({end.x, static_cast<i32>(ends.size()) / 2, line});
  std::ranges::stable_sort(ends, {}, &END::x);

  std::vector<END> near;
  const auto is_corner = [&](POLY_BASE& piece) {
    I2BOX box = piece.box;
    box.outset(REACH);
    near.clear();
    for (auto at = std::ranges::lower_bound(ends, box.x0 - 1.0f, {}, &END::x); at != ends.end() && at->x <= box.x1 + 1;
         ++at)
      if (line_corner_code(box, *at->line) < 4) near.push_back(*at);
    std::ranges::sort(near, {}, &END::number);
    near.erase(std::ranges::unique(near, {}, &END::number).begin(), near.end());
    if (near.size() == 2) {
      const LINE_FAMILY a = line_family(*near[0].line), b = line_family(*near[1].line);
      if (a != b && a != LINE_FAMILY::OTHER && b != LINE_FAMILY::OTHER &&
          line_corner_code(box, *near[0].line) + line_corner_code(box, *near[1].line) == 3)
        return true;
    }
    return !near.empty() && corner_piece_of_box_region(piece);
  };
  i32 dropped = 0;
  for (DLIST_ITERATOR<POLY_BASE> at(pieces); !at.at_end();) {
    if (may_be_rounded_corner(**at) && subtree_free_of_line_parts(at->children) && is_corner(**at)) {
      delete at.remove();
      ++dropped;
    } else {
      ++at;
    }
  }
  return dropped;
}

// --- Boxes ---

bool make_box_region(const POLY_STEP& outline, const DLIST<ZONE_PART>& lines, POLY_LIST& cells) {
  constexpr i32 LEAST_SIDE = 26;  // pixels
  i32 horizontal = 0, vertical = 0, margin = 1;
  f32 thickness = 0;
  for (const ZONE_PART* line : lines) {
    horizontal += line->kind == PART_HORIZONTAL;
    vertical += line->kind == PART_VERTICAL;
    const f32 aside = std::abs(line->kind == PART_HORIZONTAL ? line->p2.y - line->p1.y : line->p2.x - line->p1.x);
    margin = std::max(margin, static_cast<i32>(std::ceil(aside) + line->thickness));
    thickness += line->thickness;
  }
  const i16 m = clamp_i16(margin);
  if (std::max(horizontal, vertical) < 2 || outline.box.width() < LEAST_SIDE || outline.box.height() < LEAST_SIDE ||
      !outline_is_rectangular(outline, {m, m}))
    return false;
  auto region = std::make_unique<POLY_REGN>();
  make_region_outline(*region, outline, 1, static_cast<u32>(margin));
  poly_set_flag(*region, POLY_PART_OF_LINE, false);
  region->type = CELL_REGN;
  for (ZONE_PART* line : lines) {
    if (line->kind == PART_HORIZONTAL) line->kind = PART_FRAME_HORIZONTAL;
    if (line->kind == PART_VERTICAL) line->kind = PART_FRAME_VERTICAL;
    set_frame_colour(*region, *line);
  }
  set_border(*region, static_cast<i32>(thickness / static_cast<f32>(horizontal + vertical) + 0.5f));
  cells.append_at_end(region.release());
  return true;
}

// Thin pieces where a box lacks a side are that side.
void complete_box_sides(const POLY_STEP& outline, OutlineParts& parts) {
  constexpr i32 REACH = 8, THICK = 7, LONG = 6, INK_THICKNESS = 5;
  const I2BOX& box = outline.box;
  bool top = false, bottom = false, left = false, right = false;
  for (const ZONE_PART* line : parts.rule_lines) {
    if (line->kind == PART_FRAME_HORIZONTAL) {
      top |= line->box.y1 < box.y0 + REACH;
      bottom |= line->box.y0 > box.y1 - REACH;
    } else if (line->kind == PART_FRAME_VERTICAL) {
      left |= line->box.x1 < box.x0 + REACH;
      right |= line->box.x0 > box.x1 - REACH;
    }
  }
  if (top && bottom && left && right) return;
  for (DLIST_ITERATOR<POLY_BASE> at(parts.done); !at.at_end();) {
    const I2BOX b = at->box;
    const i32 w = b.width(), h = b.height(), area = std::abs(at->area);
    const bool is_row = w > h;
    const bool is_side =
        is_row ? h < THICK && w > LONG * h && area < INK_THICKNESS * w && b.x0 < box.x0 + REACH &&
                     b.x1 > box.x1 - REACH && ((!top && b.y1 < box.y0 + REACH) || (!bottom && b.y0 > box.y1 - REACH))
               : w < THICK && h > LONG * w && area < INK_THICKNESS * h && b.y0 < box.y0 + REACH &&
                     b.y1 > box.y1 - REACH && ((!left && b.x1 < box.x0 + REACH) || (!right && b.x0 > box.x1 - REACH));
    if (!is_side || at->kind != POLYT_STEP || poly_test_flag(**at, POLY_PART_OF_LINE)) {
      ++at;
      continue;
    }
    std::unique_ptr<POLY_STEP> piece(as_outline(at.remove()));
    piece->parent = outline.parent;
    std::unique_ptr<ZONE_PART> line = rule_line_of(*piece, !is_row);
    line->kind = is_row ? PART_FRAME_HORIZONTAL : PART_FRAME_VERTICAL;
    parts.add_line(std::move(piece), std::move(line));
  }
}

// --- What lies in the cells ---

// The centre of the outline's box when it lies inside the outline, else the outline's point nearest to it. For what is
// as small as a letter the centre will do.
I2COORD outline_point_near_centre(POLY_BASE& node) {
  constexpr i32 SMALL = 64;  // pixels
  const I2BOX& box = node.box;
  if (box.width() > SMALL || box.height() > SMALL) return outline_inside_point(node);
  return {static_cast<i16>((box.x0 + box.x1) / 2), static_cast<i16>((box.y0 + box.y1) / 2)};
}

// Outlines of one list, to be taken out by the regions that they lie in.
class CONTENT {
 public:
  // Regions ask for outlines that overlap `area` only.
  CONTENT(DLIST<POLY_BASE>& list, POLY_BASE* first, const POLY_BASE* end, const I2BOX& area) : list_(list) {
    for (POLY_BASE* node = first; node && node != end; node = list.get_next(node)) add(node, area);
    sort();
  }
  explicit CONTENT(DLIST<POLY_BASE>& list, const I2BOX& area) : CONTENT(list, list.front(), nullptr, area) {}
  CONTENT(DLIST<POLY_BASE>& list, std::span<POLY_BASE* const> nodes, const I2BOX& area) : list_(list) {
    for (POLY_BASE* node : nodes) add(node, area);
    sort();
  }

  // Moves what lies in the region below it. `may_move` may send a node elsewhere, and answers false then.
  template <class MAY_MOVE>
  void move_into(POLY_REGN& region, MAY_MOVE&& may_move) {
    std::vector<ITEM> inside;
    auto at = std::ranges::lower_bound(items_, region.box.y0, {}, [](const ITEM& i) { return i.point.y; });
    for (; at != items_.end() && at->point.y <= region.box.y1; ++at) {
      if (!at->node || !region.box.contains(at->point) || !vect_point_inside(region, at->point)) continue;
      inside.push_back(*at);
      at->node = nullptr;
    }
    std::ranges::sort(inside, {}, &ITEM::number);
    for (const ITEM& item : inside) {
      list_.unlink(item.node);
      if (may_move(*item.node)) poly_add_child(region, item.node);
    }
  }
  void move_into(POLY_REGN& region) {
    move_into(region, [](POLY_BASE&) { return true; });
  }

 private:
  struct ITEM {
    POLY_BASE* node;  // null: taken
    I2COORD point;
    std::size_t number;
  };

  void add(POLY_BASE* node, const I2BOX& area) {
    if (node->box.overlaps(area)) items_.push_back({node, outline_point_near_centre(*node), items_.size()});
  }
  void sort() {
    std::ranges::stable_sort(items_, {}, [](const ITEM& i) { return i.point.y; });
  }

  DLIST<POLY_BASE>& list_;
  std::vector<ITEM> items_;  // from top to bottom
};

bool lies_inside(const POLY_BASE& node, const POLY_REGN& region) {
  const POLY_STEP* outline = as_outline(&node);
  return outline && outline_inside_polygon(*outline, region);
}

// What may be done with a cell follows the region around it.
void take_states(POLY_REGN& cell, const POLY_REGN& around) {
  const bool is_top = !around.parent || !around.parent->parent;
  const bool is_undecided =
      around.text_state == STATE_YES && (region_test_flags(around, POLY_REGN::KEEPS_BOX) || is_top);
  cell.text_state = is_undecided ? u8{STATE_UNDECIDED} : around.text_state;
  cell.table_state = around.table_state;
  cell.block_state = around.block_state;
}

const POLY_REGN* region_around(const POLY_BASE& node) {
  const POLY_BASE* up = node.parent;
  while (up && up->kind != POLYT_REGN) up = up->parent;
  return as_region(up);
}

// Whether the outline leaves a way out of one of the cells: then its neighbours may lie in there.
bool is_open(const POLY_STEP& outline, const POLY_LIST& cells) {
  std::vector<NEST_PROBE> probes;
  for (POLY_BASE* cell : cells) {
    const I2BOX& box = cell->box;
    for (const i32 part : {1, 2, 3})  // along the diagonal
      probes.push_back(
          {cell, part, {clamp_i16(box.x0 + box.width() * part / 4), clamp_i16(box.y0 + box.height() * part / 4)}});
  }
  outline_winding_batch(outline, probes);
  return std::ranges::any_of(probes, [](const NEST_PROBE& probe) { return probe.result == 0; });
}

void show_cells(const POLY_LIST& cells) {
  if (ParseView* view = touchline_display_cells ? show_parse_image_window("cells") : nullptr)
    for (const POLY_BASE* cell : cells) view->outline(*cell, ViewColour::red);
}

// Finds the cells that the lines enclose, and the frame around them.
std::unique_ptr<POLY_REGN> find_cells(const LineScan& scan, const LinedOutline& source, OutlineParts& parts,
                                      POLY_LIST& cells) {
  const I2BOX& box = source.outline.box;
  ZONE_PART upper_edge;  // the table was cut there: the line belongs to its header
  if (source.lower_table_part) {
    upper_edge.box = {box.x0, box.y0, box.x1, box.y0 + 1};
    upper_edge.p1 = {static_cast<f32>(box.x0), static_cast<f32>(box.y0)};
    upper_edge.p2 = {static_cast<f32>(box.x1), static_cast<f32>(box.y0)};
    upper_edge.thickness = 1;
    upper_edge.length = static_cast<f32>(box.width());
    upper_edge.kind = PART_HORIZONTAL;
    parts.rule_lines.append_at_end(&upper_edge);
  }
  std::unique_ptr<POLY_REGN> frame;
  if (parts.rule_lines.size() < 4) {
    if (make_box_region(source.outline, parts.rule_lines, cells)) complete_box_sides(source.outline, parts);
  } else {
    constexpr int ROUND_CORNERS = 3;
    const bool is_round =
        box.height() < scan.x_res() / 2 && std::ranges::count_if(parts.done, [](const POLY_BASE* piece) {
                                             return poly_test_flag(*piece, POLY_MAY_BE_ROUNDING);
                                           }) >= ROUND_CORNERS;
    GRID grid(box, parts.rule_lines, is_round);
    if (grid.has_sides()) {
      grid.find_cells(cells);
      if (grid.is_table()) {
        frame = grid.make_frame(cells);
      } else {
        grid.refuse();
        poly_delete_children(cells);
      }
    }
    if (!cells.empty() && drop_rounded_corners(parts.done, parts.rule_lines) >= ROUND_CORNERS && cells.size() == 1)
      poly_set_flag(*cells.front(), POLY_MAY_BE_ROUNDING);
  }
  if (source.lower_table_part) parts.rule_lines.unlink(&upper_edge);
  return frame;
}

// --- Tables of whole rules ---

// Numbers the rules by the grids that they form: rules that meet belong to one. Costs as much as there are crossings.
std::vector<std::size_t> grids_of(const std::vector<CELL_SIDE>& rows, const std::vector<CELL_SIDE>& columns,
                                  f32 reach) {
  std::vector<std::size_t> group(rows.size() + columns.size());
  std::iota(group.begin(), group.end(), std::size_t{0});
  const auto root = [&group](std::size_t i) {
    while (group[i] != i) i = group[i] = group[group[i]];
    return i;
  };
  f32 slant = 0;
  for (const CELL_SIDE& row : rows) slant = std::max(slant, row.bottom - row.top);
  for (std::size_t c = 0; c < columns.size(); ++c) {
    const CELL_SIDE& column = columns[c];
    auto row = std::ranges::lower_bound(rows, column.top - reach - slant, {}, &CELL_SIDE::row);
    for (; row != rows.end() && row->row() <= column.bottom + reach + slant; ++row) {
      const std::optional<F4COORD> p = crossing(*row->line, *column.line);
      if (p && p->x >= row->left - reach && p->x <= row->right + reach && p->y >= column.top - reach &&
          p->y <= column.bottom + reach)
        group[root(static_cast<std::size_t>(row - rows.begin()))] = root(rows.size() + c);
    }
  }
  for (std::size_t i = 0; i < group.size(); ++i) group[i] = root(i);
  return group;
}

// The children of a region from top to bottom: each of its many tables looks only at those near it.
class CHILDREN {
 public:
  explicit CHILDREN(const POLY_REGN& region) : nodes_(region.children.begin(), region.children.end()) {
    std::ranges::stable_sort(nodes_, {}, top_of);
    tops_.reserve(nodes_.size());
    for (const POLY_BASE* node : nodes_) tops_.push_back(node->box.y0);
  }
  // Gives away those that may lie in the table.
  std::vector<POLY_BASE*> take_near(const I2BOX& table) {
    constexpr i32 ABOVE = 100;  // pixels by which a letter on the upper side may stick out
    std::vector<POLY_BASE*> near;
    const auto take = [&](POLY_BASE*& node) {
      if (node && node->box.overlaps(table)) near.push_back(std::exchange(node, nullptr));
    };
    const auto first = std::ranges::lower_bound(tops_, table.y0 - ABOVE),
               last = std::ranges::upper_bound(tops_, table.y1);
    for (auto at = first; at < last; ++at) take(nodes_[at - tops_.begin()]);
    for (POLY_BASE*& node : others_) take(node);
    std::erase(others_, nullptr);
    return near;
  }
  void give_back(POLY_BASE* node) { others_.push_back(node); }

 private:
  static i32 top_of(const POLY_BASE* node) { return node->box.y0; }

  std::vector<POLY_BASE*> nodes_;  // null: taken
  std::vector<i32> tops_;          // of all
  std::vector<POLY_BASE*> others_;
};

using NODE_SET = std::unordered_set<const POLY_BASE*>;

// Takes the cells, boxes and frames out that were made of pieces of a table; what they hold stays. Of a frame around
// them `inner_frames` are no pieces.
void dissolve_cells(POLY_REGN& region, const I2BOX& table, const NODE_SET& inner_frames,
                    std::vector<POLY_BASE*>& nodes) {
  const auto is_cell = [&](const POLY_BASE* node) {
    const POLY_REGN* inner = as_region(node);
    return inner && (inner->type == CELL_REGN || inner->type == BOX_REGN || inner->type == CONT_TABLE_REGN) &&
           table.contains(inner->box) && !inner_frames.contains(node);
  };
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    if (!is_cell(nodes[i])) continue;
    std::unique_ptr<POLY_REGN> inner(as_region(std::exchange(nodes[i], nullptr)));
    region.children.unlink(inner.get());
    for (POLY_BASE* node : inner->children) nodes.push_back(node), node->parent = &region;
    region.children.append_list(inner->children);
    region.rule_parts.append_list(inner->rule_parts);
  }
  std::erase(nodes, nullptr);
}

I2BOX box_around(const std::vector<ZONE_PART*>& lines) {
  I2BOX all;
  for (const ZONE_PART* line : lines) {
    const auto [left, right] = std::minmax({line->p1.x, line->p2.x});
    const auto [top, bottom] = std::minmax({line->p1.y, line->p2.y});
    I2BOX box(static_cast<i32>(left), static_cast<i32>(top), static_cast<i32>(right), static_cast<i32>(bottom));
    box.outset(static_cast<i32>(line->thickness / 2 + 1));
    all |= box;
  }
  return all;
}

// Puts new cells of a region, with the frame around them or null, into the tree, and all that lies in them into them.
void put_cells_into(POLY_REGN& region, const I2BOX& table, POLY_LIST& cells, std::unique_ptr<POLY_REGN> frame,
                    OWNED_DLIST<ZONE_PART>& lines, const NODE_SET& inner_frames, CHILDREN& children) {
  std::vector<POLY_BASE*> near = children.take_near(table);
  dissolve_cells(region, table, inner_frames, near);
  POLY_LIST line_outlines;  // they lie on the sides of cells
  std::erase_if(near, [&](POLY_BASE* node) {
    if (!poly_test_flag(*node, POLY_PART_OF_LINE) || !table.contains(node->box)) return false;
    region.children.unlink(node);
    line_outlines.append_at_end(node);
    return true;
  });
  CONTENT content(region.children, near, table);
  for (POLY_BASE* cell : cells) {
    cell->parent = &region;
    take_states(*as_region(cell), region);
    content.move_into(*as_region(cell));
  }
  if (!frame) {
    if (cells.size() == 1) as_region(cells.front())->type = BOX_REGN;
    for (const POLY_LIST* list : {&line_outlines, &cells}) near.insert(near.end(), list->begin(), list->end());
    region.children.append_list(line_outlines);
    region.children.append_list(cells);
  } else {
    frame->parent = &region;
    content.move_into(*frame);
    poly_add_children(*frame, line_outlines);
    poly_add_children(*frame, cells);
    frame->rule_parts.append_list(lines);
    near.push_back(frame.get());
    region.children.append_at_end(frame.release());
  }
  for (POLY_BASE* node : near)
    if (node->parent == &region) children.give_back(node);
}

}  // namespace

namespace {

// Rules that meet, and what they enclose.
using RULES = std::vector<ZONE_PART*>;

// Whether there is no cell beside another one that a line of text has room in. Where sides are worn, several lie on
// each other.
bool hold_one_text(const POLY_LIST& cells, i32 line_height) {
  tagRECT common{-32768, -32768, 32767, 32767};
  for (const POLY_BASE* cell : cells)
    if (std::min(cell->box.width(), cell->box.height()) >= line_height)
      common = intersection(common, to_rect(cell->box));
  return std::min(common.width(), common.height()) >= line_height;
}

// Moves the rules of the inner frame out when there are two frames, one so close inside the other that no text has room
// between them.
RULES take_inner_frame(RULES& rules, i32 line_height) {
  constexpr f32 SAME_RULE = 4;  // pixels, within which the pieces of one rule stand
  const auto is_row = [](const ZONE_PART* rule) { return zone_part_is_odd_kind(rule->kind); };
  const auto place = [&](const ZONE_PART* rule) {
    const F4COORD sum = rule->p1 + rule->p2;
    return (is_row(rule) ? sum.y : sum.x) / 2;
  };
  std::array<RANGE, 2> limits;  // of the places, between which the inner frame stands: across the columns, and the rows
  for (const bool row : {false, true}) {
    RANGE all;
    for (const ZONE_PART* rule : rules)
      if (is_row(rule) == row) all.add(place(rule), place(rule));
    const f32 room = static_cast<f32>(line_height);
    f32 first = all.lo, last = all.hi;  // the last rules before the text, from either side
    for (const ZONE_PART* rule : rules) {
      if (is_row(rule) != row) continue;
      if (place(rule) <= all.lo + room) first = std::max(first, place(rule));
      if (place(rule) >= all.hi - room) last = std::min(last, place(rule));
    }
    if (first - all.lo < SAME_RULE || all.hi - last < SAME_RULE || first >= last) return {};
    limits[row].add((all.lo + first) / 2, (all.hi + last) / 2);
  }
  const auto is_outer = [&](const ZONE_PART* rule) {
    const RANGE& limit = limits[is_row(rule)];
    return place(rule) < limit.lo || place(rule) > limit.hi;
  };
  const auto others = std::ranges::stable_partition(rules, is_outer);
  RULES inner(others.begin(), others.end());
  rules.erase(others.begin(), others.end());
  return inner;
}

// Sides of a table that nobody has drawn: it ends where the rules between its rows and columns do.
class OPEN_SIDES {
 public:
  OPEN_SIDES(const POLY_REGN& region, const RULES& rules, f32 reach) {
    if (region.type != TABLE_REGN) return;
    const f32 left = region.box.x0, top = region.box.y0, right = region.box.x1, bottom = region.box.y1;
    add_where_open(rules, reach, {left, top}, {left, bottom}, PART_VERTICAL);
    add_where_open(rules, reach, {right, top}, {right, bottom}, PART_VERTICAL);
    add_where_open(rules, reach, {left, top}, {right, top}, PART_HORIZONTAL);
    add_where_open(rules, reach, {left, bottom}, {right, bottom}, PART_HORIZONTAL);
  }
  std::size_t size() const { return sides_.size(); }
  void join(DLIST<ZONE_PART>& lines) {
    for (const auto& side : sides_) lines.append_at_end(side.get());
  }
  void leave(DLIST<ZONE_PART>& lines) {
    for (const auto& side : sides_) lines.unlink(side.get());
  }

 private:
  // Rules must end there, and none may run along.
  void add_where_open(const RULES& rules, f32 reach, F4COORD from, F4COORD to, ZONE_PART_KIND kind) {
    const bool row = kind == PART_HORIZONTAL;
    const auto is_near = [&](F4COORD p) { return std::abs(row ? p.y - from.y : p.x - from.x) <= reach; };
    bool is_reached = false;
    for (const ZONE_PART* rule : rules) {
      if (rule->kind == kind && is_near(rule->p1) && is_near(rule->p2)) return;
      is_reached |= rule->kind != kind && (is_near(rule->p1) || is_near(rule->p2));
    }
    if (!is_reached) return;
    auto side = std::make_unique<ZONE_PART>();
    side->p1 = from, side->p2 = to;
    side->thickness = 1, side->length = to.x - from.x + to.y - from.y, side->kind = kind;
    sides_.push_back(std::move(side));
  }
  std::vector<std::unique_ptr<ZONE_PART>> sides_;
};

}  // namespace

void make_cells_of_whole_rules(const LineScan& scan, POLY_REGN& region) {
  std::vector<CELL_SIDE> rows, columns;
  for (ZONE_PART* line : region.rule_parts) {
    if (line->kind == PART_HORIZONTAL) rows.emplace_back(line);
    if (line->kind == PART_VERTICAL) columns.emplace_back(line);
  }
  const std::size_t least = region.type == TABLE_REGN ? 1 : 2;
  if (rows.size() < least || columns.size() < least) return;
  std::ranges::stable_sort(rows, {}, &CELL_SIDE::row);
  constexpr i32 REACH = 20;          // a 20th of an inch, where the corners are worn
  constexpr i32 SMALLEST_LINE = 12;  // a line of text is at least a 12th of an inch high
  const f32 reach = static_cast<f32>(scan.x_res() / REACH);
  const std::vector<std::size_t> groups = grids_of(rows, columns, reach);
  std::map<std::size_t, RULES> by_group;
  for (std::size_t i = 0; i < groups.size(); ++i)
    by_group[groups[i]].push_back(i < rows.size() ? rows[i].line : columns[i - rows.size()].line);

  // Small ones first: a frame takes the frames inside of it in.
  std::vector<RULES> grids;
  for (auto& [number, rules] : by_group) grids.push_back(std::move(rules));
  const auto size_of = [](const RULES& rules) {
    const I2BOX box = box_around(rules);
    return box.width() * box.height();
  };
  std::ranges::stable_sort(grids, {}, size_of);

  CHILDREN children(region);
  NODE_SET frames;
  for (std::size_t i = 0; i < grids.size(); ++i) {
    RULES& sides = grids[i];
    OPEN_SIDES open(region, sides, reach);
    if (sides.size() + open.size() < 4) continue;
    OWNED_DLIST<ZONE_PART> lines;
    for (ZONE_PART* side : sides) {
      region.rule_parts.unlink(side);
      lines.append_at_end(side);
    }
    I2BOX table = box_around(sides);
    if (open.size() > 0) table |= region.box;
    open.join(lines);
    GRID grid(table, lines, false);
    if (grid.has_sides()) {
      POLY_LIST cells;
      grid.find_cells(cells);
      const i32 line_height = scan.x_res() / SMALLEST_LINE;
      RULES inner_sides;
      if (open.size() == 0 && hold_one_text(cells, line_height)) inner_sides = take_inner_frame(sides, line_height);
      if (!inner_sides.empty()) {
        for (ZONE_PART* line : lines) line->kind = zone_part_is_odd_kind(line->kind) ? PART_HORIZONTAL : PART_VERTICAL;
        region.rule_parts.append_list(lines);
        RULES outer_sides = std::move(sides);
        grids[i] = std::move(inner_sides);
        grids.insert(grids.begin() + static_cast<std::ptrdiff_t>(i) + 1, std::move(outer_sides));
        --i;
        continue;
      }
      const bool is_table = grid.is_table();
      if (!is_table) grid.refuse();
      std::unique_ptr<POLY_REGN> frame = is_table && !cells.empty() ? grid.make_frame(cells) : nullptr;
      open.leave(lines);
      if (is_table && !cells.empty()) {
        const bool is_frame = cells.size() == 1;
        const POLY_BASE* const box = cells.front();
        put_cells_into(region, table, cells, std::move(frame), lines, is_frame ? frames : NODE_SET(), children);
        if (is_frame) frames.insert(box);
      }
    } else {
      open.leave(lines);
    }
    region.rule_parts.append_list(lines);
  }
}

I2BOX make_sides_of_frame(LineScan& scan, POLY_STEP& frame) {
  const I2BOX& box = frame.box;
  const POLY_STEP* hole = nullptr;
  for (const POLY_BASE* child : frame.children)
    if (as_outline(child) && (!hole || child->box.width() > hole->box.width())) hole = as_outline(child);
  const f32 thickness =
      hole ? static_cast<f32>(box.width() + box.height() - hole->box.width() - hole->box.height()) / 4
           : static_cast<f32>(std::abs(frame.area)) / static_cast<f32>(2 * (box.width() + box.height()));
  const i32 half = static_cast<i32>(thickness / 2 + 0.5f);
  I2BOX middle = box;
  middle.outset(-half);
  const auto point = [](I2COORD p) { return F4COORD{static_cast<f32>(p.x), static_cast<f32>(p.y)}; };
  OWNED_DLIST<ZONE_PART> sides;
  const auto add_side = [&](I2COORD from, I2COORD to, ZONE_PART_KIND kind) {
    auto side = std::make_unique<ZONE_PART>();
    side->p1 = point(from), side->p2 = point(to);
    side->length = static_cast<f32>(to.x - from.x + to.y - from.y);
    side->thickness = thickness;
    side->kind = kind;
    side->outlines = {&frame};
    side->box = I2BOX(from, to);
    side->box.outset(half);
    sides.append_at_end(side.release());
  };
  add_side(middle.top_left(), middle.top_right(), PART_FRAME_HORIZONTAL);
  add_side(middle.bottom_left(), middle.bottom_right(), PART_FRAME_HORIZONTAL);
  add_side(middle.top_left(), middle.bottom_left(), PART_FRAME_VERTICAL);
  add_side(middle.top_right(), middle.bottom_right(), PART_FRAME_VERTICAL);
  poly_set_flag(frame, POLY_PART_OF_LINE);
  poly_set_shape_class(frame, PART_FRAME_HORIZONTAL);
  POLY_LIST none;  // the frame stays where it is
  give_lines_to_regions(scan, frame.parent, sides, none);
  return middle;
}

POLY_REGN& make_box_of_frame(LineScan& scan, POLY_STEP& frame, POLY_STEP& hole) {
  const I2BOX sides = make_sides_of_frame(scan, frame);
  std::unique_ptr<POLY_REGN> box =
      new_region(BOX_REGN, sides.top_left(), sides.bottom_left(), sides.bottom_right(), sides.top_right());
  box->parent = frame.parent;
  if (const POLY_REGN* around = region_around(frame)) take_states(*box, *around);
  set_border(*box, 2 * (sides.x0 - frame.box.x0));
  box->zone_value_b = static_cast<u16>(poly_color(frame));
  region_set_flags(*box, POLY_REGN::INVERSE, poly_test_flag(frame, POLY_INVERSE));
  poly_add_children(*box, hole.children);
  return *box.release();
}

POLY_REGN* make_cells_from_lines(LineScan& scan, const LinedOutline& source, DLIST_ITERATOR<POLY_BASE>& at,
                                 LineCollection* lines, OutlineParts& parts) {
  POLY_STEP& outline = source.outline;
  POLY_LIST cells;
  std::unique_ptr<POLY_REGN> frame = find_cells(scan, source, parts, cells);
  if (cells.empty()) return nullptr;
  if (const POLY_REGN* around = region_around(outline))
    for (POLY_BASE* cell : cells) take_states(*as_region(cell), *around);
  show_cells(cells);

  DLIST<POLY_BASE>& list = at.list();
  const bool has_neighbours = is_open(outline, cells);
  CONTENT characters(parts.characters, outline.box), done(parts.done, outline.box);
  CONTENT after(list, has_neighbours ? list.get_next(&outline) : nullptr, nullptr, outline.box);
  CONTENT before(list, has_neighbours ? list.front() : nullptr, &outline, outline.box);
  // What is as large as the outline is no content, unless the cell holds it all.
  const auto keep_large = [&](POLY_BASE& node, const POLY_REGN* holds_all) {
    if (!roughly_equal(node, outline) || (holds_all && lies_inside(node, *holds_all))) return true;
    parts.unchanged.append_at_end(&node);
    return false;
  };
  for (POLY_BASE* node : cells) {
    POLY_REGN& cell = *as_region(node);
    cell.parent = outline.parent;
    characters.move_into(cell, [&](POLY_BASE& c) { return keep_large(c, &cell); });
    done.move_into(cell, [&](POLY_BASE& d) { return keep_large(d, nullptr); });
    after.move_into(cell);
    analyse_outline_list(scan, cell.children, lines);
    before.move_into(cell);  // searched already
  }
  if (!frame) {
    if (cells.size() == 1) as_region(cells.front())->type = BOX_REGN;
    at.insert_list(cells);
    return nullptr;
  }

  frame->parent = outline.parent;
  after.move_into(*frame);
  poly_add_children(*frame, parts.characters);
  analyse_outline_list(scan, frame->children, lines);
  before.move_into(*frame);
  for (POLY_BASE* piece : parts.done) analyse_outline_list(scan, piece->children, lines);
  poly_add_children(*frame, parts.done);
  poly_add_children(*frame, cells);
  at.insert_before(frame.get());
  return frame.release();
}

}  // namespace zenk
