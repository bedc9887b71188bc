#include "Engine/pparse/rules/rule_lines.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <vector>

#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/pparse/records/parse_views.h"
#include "host/page/page.h"
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

namespace {

constexpr f32 END_GAP = 4;  // pixels along the lines; ends farther apart do not meet

// Vertical lines are handled as horizontal ones, with x and y exchanged.
constexpr bool is_flat(const ZONE_PART& line) { return line_family(line) == LINE_FAMILY::HORIZONTAL; }
constexpr F4COORD laid_flat(F4COORD p, bool flat) { return flat ? p : F4COORD{p.y, p.x}; }
constexpr I2BOX laid_flat(const I2BOX& b, bool flat) { return flat ? b : I2BOX{b.y0, b.x0, b.y1, b.x1}; }

I2COORD pixel_of(F4COORD p) {
  return {clamp_i16(static_cast<i32>(p.x + 0.5f)), clamp_i16(static_cast<i32>(p.y + 0.5f))};
}

void rule_line_take_outlines(const ZONE_PART& from, ZONE_PART& to) {
  to.outlines.insert(to.outlines.end(), from.outlines.begin(), from.outlines.end());
}

enum class JOINT : u8 { NONE, AT_END, AT_START };

void join(const ZONE_PART& from, JOINT joint, ZONE_PART& to) {
  constexpr f32 BETWEEN = 2;  // pixels that stand for the gap
  to.box |= from.box;
  (joint == JOINT::AT_END ? to.p2 : to.p1) = joint == JOINT::AT_END ? from.p2 : from.p1;
  to.thickness = (to.thickness + from.thickness) / 2;
  to.length += from.length + BETWEEN;
  rule_line_take_outlines(from, to);
}

// Lines by the rows in which they end, of each family. A line that has grown is filed again; where it stood before it
// stays in vain.
class LINE_ENDS {
 public:
  void add(const ZONE_PART& line, std::size_t number) {
    const i32 first = row_of(line, line.p1), last = row_of(line, line.p2);
    rows_[first].push_back(number);
    if (last != first) rows_[last].push_back(number);
  }
  // The numbers of all lines that end less than two rows from an end of this one, ascending.
  const std::vector<std::size_t>& near(const ZONE_PART& line) {
    near_.clear();
    for (const F4COORD end : {line.p1, line.p2})
      for (i32 row = row_of(line, end) - 2; row <= row_of(line, end) + 2; ++row)
        if (const auto found = rows_.find(row); found != rows_.end())
          near_.insert(near_.end(), found->second.begin(), found->second.end());
    std::ranges::sort(near_);
    near_.erase(std::ranges::unique(near_).begin(), near_.end());
    return near_;
  }

 private:
  static i32 row_of(const ZONE_PART& line, F4COORD end) {
    constexpr i32 FAMILY = 100000;  // rows that no page has
    const f32 row = std::clamp(laid_flat(end, is_flat(line)).y, -32768.0f, 32767.0f);
    return static_cast<i32>(line_family(line)) * FAMILY + static_cast<i32>(std::floor(row));
  }

  std::unordered_map<i32, std::vector<std::size_t>> rows_;
  std::vector<std::size_t> near_;
};

// --- Joining lines of one outline ---

JOINT joint_of(const ZONE_PART& line, const ZONE_PART& other) {
  constexpr f32 ASIDE = 1;
  const bool flat = is_flat(line);
  const auto meet = [flat](F4COORD a, F4COORD b) {
    const F4COORD way = laid_flat(a, flat) - laid_flat(b, flat);
    return std::abs(way.x) < END_GAP && std::abs(way.y) < ASIDE;
  };
  return meet(other.p1, line.p2) ? JOINT::AT_END : meet(line.p1, other.p2) ? JOINT::AT_START : JOINT::NONE;
}

// --- Joining lines of a region ---

// The small outlines of a node, as they stand along lines of one direction.
class GAP_FILLERS {
 public:
  GAP_FILLERS(const POLY_BASE& parent, bool flat) {
    constexpr i32 HIGHEST = 27;  // as thick as a line can be
    for (POLY_BASE* child : parent.children) {
      const I2BOX box = laid_flat(child->box, flat);
      if (child->kind == POLYT_STEP && box.height() <= HIGHEST) fillers_.push_back({box, child});
    }
    std::ranges::stable_sort(fillers_, {}, [](const FILLER& f) { return f.box.x0; });
  }

  // Those in the gap that fill it from side to side; none when they leave holes.
  std::vector<POLY_BASE*> fill(const I2BOX& gap, f32 highest) const {
    std::vector<POLY_BASE*> inside;
    f32 end = gap.x0;
    auto at = std::ranges::lower_bound(fillers_, gap.x0, {}, [](const FILLER& f) { return f.box.x0; });
    for (; at != fillers_.end() && at->box.x0 - end <= END_GAP; ++at) {
      if (!gap.contains(at->box) || static_cast<f32>(at->box.height()) > highest) continue;
      inside.push_back(at->node);
      end = std::max<f32>(end, at->box.x1);
    }
    if (gap.x1 - end > END_GAP) inside.clear();
    return inside;
  }

 private:
  struct FILLER {
    I2BOX box;  // laid flat
    POLY_BASE* node;
  };
  std::vector<FILLER> fillers_;  // from left to right
};

// Empties the list: the parts of lines in it, at any depth, go to `out`, and all else goes for good.
void keep_line_parts(DLIST<POLY_BASE>& list, DLIST<POLY_BASE>& out) {
  POLY_LIST rest;
  rest.append_list(list);
  while (POLY_BASE* node = rest.pop_front()) {
    if (poly_test_flag(*node, POLY_PART_OF_LINE)) {
      out.append_at_end(node);
    } else {
      rest.append_list(node->children);
      delete node;
    }
  }
}

void drop_non_line_parts(DLIST<POLY_BASE>& list) {
  POLY_LIST kept;
  keep_line_parts(list, kept);
  list.append_list(kept);
}

// The lines of one region, to which others are joined or added.
class REGION_RULES {
 public:
  explicit REGION_RULES(POLY_REGN& region) : region_(&region) {
    for (ZONE_PART* line : region.rule_parts) file(line);
  }
  void add(std::unique_ptr<ZONE_PART> line) {
    if (connect_rule_line(*line)) return;
    file(line.get());
    region_->rule_parts.append_at_end(line.release());
  }

 private:
  void file(ZONE_PART* line) {
    ends_.add(*line, lines_.size());
    lines_.push_back(line);
  }

  // Joins the line to the first one that it continues.
  bool connect_rule_line(const ZONE_PART& line) {
    constexpr f32 ASIDE = 1.1f;
    const bool flat = is_flat(line);
    const F4COORD a = laid_flat(line.p1, flat), b = laid_flat(line.p2, flat);
    for (const std::size_t number : ends_.near(line)) {
      ZONE_PART& other = *lines_[number];
      const F4COORD c = laid_flat(other.p1, flat), d = laid_flat(other.p2, flat);
      const JOINT joint = std::abs(a.x - d.x) < std::abs(b.x - c.x) ? JOINT::AT_END : JOINT::AT_START;
      const F4COORD gap = joint == JOINT::AT_END ? a - d : b - c;
      if (std::abs(gap.y) >= ASIDE) continue;
      if (std::abs(gap.x) >= END_GAP && !bridge_rule_line_gap(line, other)) continue;
      join(line, joint, other);
      ends_.add(other, number);
      if (ParseView* view = touchline_DisplayLineconnections ? show_parse_image_window("connected lines") : nullptr)
        view->line(pixel_of(other.p1), pixel_of(other.p2), ViewColour::yellow);
      return true;
    }
    return false;
  }

  // What is left of a worn line between two others becomes part of the second.
  bool bridge_rule_line_gap(const ZONE_PART& line, ZONE_PART& other) {
    if (line.outlines.empty() || other.outlines.empty()) return false;
    POLY_BASE* parent = line.outlines.front()->parent;
    if (!parent || parent != other.outlines.front()->parent) return false;
    const bool flat = is_flat(line);
    const bool is_behind = laid_flat(line.p1, flat).x >= laid_flat(other.p1, flat).x;
    const f32 from = laid_flat(is_behind ? other.p2 : line.p2, flat).x;
    const f32 to = laid_flat(is_behind ? line.p1 : other.p1, flat).x;
    if (to <= from) return false;
    const I2BOX a = laid_flat(line.box, flat), b = laid_flat(other.box, flat);
    const I2BOX gap(static_cast<i32>(from), std::min(a.y0, b.y0) - 1, static_cast<i32>(to), std::max(a.y1, b.y1) + 1);

    const auto known = fillers_[flat].try_emplace(parent, *parent, flat).first;
    const std::vector<POLY_BASE*> pieces =
        known->second.fill(gap, std::abs(line.thickness + other.thickness) / 2 + 1.5f);
    for (POLY_BASE* piece : pieces) {
      if (poly_test_flag(*piece, POLY_PART_OF_LINE)) continue;
      drop_non_line_parts(piece->children);
      for (POLY_BASE* part : piece->children) part->parent = piece;
      poly_set_flag(*piece, POLY_PART_OF_LINE);
      other.outlines.push_back(as_outline(piece));
    }
    return !pieces.empty();
  }

  POLY_REGN* region_;
  std::vector<ZONE_PART*> lines_;
  LINE_ENDS ends_;
  std::unordered_map<POLY_BASE*, GAP_FILLERS> fillers_[2];  // of upright and of flat lines, by the node around them
};

// --- The way to the regions ---

// The sides of a frame lie on its polygon, so both ends are looked at in the middle of the line.
bool lies_in(const ZONE_PART& line, const POLY_REGN& region) {
  constexpr f32 INSET = 2;  // pixels
  const F4COORD inset = is_flat(line) ? F4COORD{INSET, 0} : F4COORD{0, INSET};
  const I2COORD first = pixel_of(line.p1 + inset), last = pixel_of(line.p2 - inset);
  if (vect_point_inside(region, first) && vect_point_inside(region, last)) return true;
  const bool is_table_part = region.type == CELL_REGN || region.type == CONT_TABLE_REGN;
  return is_table_part && region.box.contains(first) && region.box.contains(last);
}

// Lines there are shadows of the paper's edge.
bool lies_in_margin(const LineScan& scan, const ZONE_PART& line) {
  constexpr i32 MARGIN = 8;  // an 8th of an inch
  if (scan.has(LINES_NO_SURROUNDINGS)) return false;
  I2BOX page(0, 0, scan.work.image.x_size(), scan.work.image.y_size());
  page.outset(-scan.x_res() / MARGIN, -scan.y_res() / MARGIN);
  return !page.is_empty() && !page.overlaps(line.box);
}

// Of a line's outline, which is too thin to bend around it.
I2COORD centre_of(const POLY_BASE& outline) {
  return {static_cast<i16>((outline.box.x0 + outline.box.x1) / 2),
          static_cast<i16>((outline.box.y0 + outline.box.y1) / 2)};
}

bool lies_in(const POLY_BASE& outline, const POLY_REGN& region) {
  const I2COORD point = centre_of(outline);
  if (vect_point_inside(region, point)) return true;
  I2BOX box = region.box;
  box.outset(1);
  return region.type == BOX_REGN && poly_test_flag(outline, POLY_PART_OF_LINE) && box.contains(point);
}

// Moves the outlines that lie in a node below it. Those that come from it need no test.
template <class LIES_IN>
void move_outlines(POLY_LIST& outlines, POLY_BASE& node, LIES_IN&& lies_in_node) {
  POLY_LIST inside;
  for (DLIST_ITERATOR<POLY_BASE> at(outlines); !at.at_end();) {
    if (at->parent == &node || lies_in_node(**at))
      inside.append_at_end(at.remove());
    else
      ++at;
  }
  poly_add_children(node, inside);
}

}  // namespace

void mark_crossing_rules(DLIST<ZONE_PART>& lines, const DLIST<POLY_BASE>& pieces) {
  constexpr int MANY = 4;
  struct UPRIGHT {
    ZONE_PART* line;
    f32 left, right;
    int crossed = 0;  // pieces that it runs through
  };
  std::vector<UPRIGHT> uprights;
  f32 widest = 0;
  for (ZONE_PART* line : lines) {
    if (line->kind != PART_VERTICAL) continue;
    uprights.push_back({line, std::min(line->p1.x, line->p2.x), std::max(line->p1.x, line->p2.x)});
    widest = std::max(widest, uprights.back().right - uprights.back().left);
  }
  if (uprights.empty()) return;
  std::ranges::stable_sort(uprights, {}, &UPRIGHT::left);

  const auto runs_through = [](const ZONE_PART& line, const I2BOX& box) {
    const F4COORD way = line.p2 - line.p1, normal{way.y, -way.x};
    const F4COORD upper_right = F4COORD{static_cast<f32>(box.x1), static_cast<f32>(box.y0)} - line.p1;
    const F4COORD lower_left = F4COORD{static_cast<f32>(box.x0), static_cast<f32>(box.y1)} - line.p1;
    return dot(upper_right, way) > 0 && dot(upper_right, normal) > 0 && dot(lower_left, way) < dot(way, way) &&
           dot(lower_left, normal) < 0;
  };
  for (const POLY_BASE* piece : pieces) {
    auto at = std::ranges::lower_bound(uprights, piece->box.x0 - widest, {}, &UPRIGHT::left);
    for (; at != uprights.end() && at->left < piece->box.x1; ++at)
      if (at->crossed < MANY && runs_through(*at->line, piece->box)) ++at->crossed;
  }
  for (const UPRIGHT& upright : uprights) {
    if (upright.crossed < MANY) continue;
    upright.line->kind = PART_CROSSING_RULE;
    for (POLY_STEP* outline : upright.line->outlines) poly_set_shape_class(*outline, PART_CROSSING_RULE);
  }
}

void merge_rule_lines(OWNED_DLIST<ZONE_PART>& list) {
  if (list.size() < 2) return;
  std::vector<ZONE_PART*> lines(list.begin(), list.end());
  LINE_ENDS ends;
  for (std::size_t i = 0; i < lines.size(); ++i) ends.add(*lines[i], i);
  // Each line takes over the first of those behind it that it meets.
  const auto take_next = [&](std::size_t number) {
    ZONE_PART& line = *lines[number];
    for (const std::size_t i : ends.near(line)) {
      if (i <= number || !lines[i]) continue;
      const JOINT joint = joint_of(line, *lines[i]);
      if (joint == JOINT::NONE) continue;
      join(*lines[i], joint, line);
      ends.add(line, number);
      list.unlink(lines[i]);
      delete std::exchange(lines[i], nullptr);
      return true;
    }
    return false;
  };
  bool has_merged = true;
  while (has_merged) {
    has_merged = false;
    for (std::size_t i = 0; i < lines.size(); ++i) has_merged |= lines[i] && take_next(i);
  }
}

void mark_frame_sides(const LineScan& scan, const I2BOX& box, DLIST<ZONE_PART>& lines) {
  constexpr i32 MARGIN = 30;  // a 30th of an inch
  const i32 dx = scan.x_res() / MARGIN, dy = scan.y_res() / MARGIN;
  for (ZONE_PART* line : lines) {
    const auto [top, bottom] = std::minmax(line->p1.y, line->p2.y);
    const auto [left, right] = std::minmax(line->p1.x, line->p2.x);
    if (line->kind == PART_HORIZONTAL && (top < box.y0 + dy || bottom > box.y1 - dy))
      line->kind = PART_FRAME_HORIZONTAL;
    if (line->kind == PART_VERTICAL && (left < box.x0 + dx || right > box.x1 - dx)) line->kind = PART_FRAME_VERTICAL;
  }
}

void give_lines_to_regions(LineScan& scan, POLY_BASE* node, OWNED_DLIST<ZONE_PART>& lines, POLY_LIST& line_outlines) {
  for (; node && !lines.empty(); node = node->parent) {
    POLY_REGN* region = as_region(node);
    if (!region) {
      if (const POLY_STEP* outline = as_outline(node))
        move_outlines(line_outlines, *node, [outline](const POLY_BASE& line_outline) {
          return outline_winding_at(*outline, centre_of(line_outline)) != 0;
        });
      continue;
    }
    for (DLIST_ITERATOR<ZONE_PART> at(lines); !at.at_end();) {
      if (!lies_in(**at, *region)) {
        ++at;
        continue;
      }
      std::unique_ptr<ZONE_PART> line(at.remove());
      if (!lies_in_margin(scan, *line)) scan.found.push_back({region, std::move(line)});
    }
    move_outlines(line_outlines, *region, [region](const POLY_BASE& outline) { return lies_in(outline, *region); });
  }
}

std::vector<POLY_REGN*> connect_found_lines(LineScan& scan) {
  const CPage* page = scan.work.image.get_cpage();
  const bool is_exact = page && page->isTextualPdf();  // its lines are drawn as they are meant
  std::unordered_map<POLY_REGN*, REGION_RULES> rules;
  std::vector<POLY_REGN*> regions;
  for (FoundLine& found : scan.found) {
    const auto [entry, is_new] = rules.try_emplace(found.region, *found.region);
    if (is_new) regions.push_back(found.region);
    if (is_exact)
      found.region->rule_parts.append_at_end(found.line.release());
    else
      entry->second.add(std::move(found.line));
  }
  scan.found.clear();
  return regions;
}

bool along_given_rule_line(F4COORD p1, F4COORD p2, const DLIST<ZONE_PART>& lines) {
  const F4COORD way = p2 - p1, middle = (p1 + p2) * 0.5;
  const u32 kind = std::abs(way.x) > std::abs(way.y) ? PART_HORIZONTAL : PART_VERTICAL;
  for (const ZONE_PART* line : lines) {
    const F4COORD along = line->p2 - line->p1;
    const f64 length = std::sqrt(dot(along, along));
    if (line->kind == kind && length > 0 && std::abs(cross(middle - line->p1, along)) / length <= line->thickness + 1.0)
      return true;
  }
  return false;
}

void drop_blobs_at_line_ends(POLY_LIST& outlines, const DLIST<ZONE_PART>& lines) {
  constexpr f32 NEAR = 4;
  constexpr i32 THICKER = 2;  // than the line; what stands out farther is a dot or comma
  struct End {
    F4COORD point;
    const ZONE_PART* line;
  };
  std::vector<End> ends;
  for (const ZONE_PART* line : lines)
    for (const F4COORD point : {line->p1, line->p2}) ends.push_back({point, line});
  std::sort(ends.begin(), ends.end(), [](const End& a, const End& b) { return a.point.x < b.point.x; });
  const auto is_in_line = [](const I2BOX& box, const End& end) {
    const bool is_row = end.line->kind == PART_HORIZONTAL;
    const f32 middle = is_row ? end.point.y : end.point.x, reach = (end.line->thickness + THICKER) / 2;
    return static_cast<f32>(is_row ? box.y0 : box.x0) >= middle - reach &&
           static_cast<f32>(is_row ? box.y1 : box.x1) <= middle + reach;
  };
  const auto is_blob = [&](const I2BOX& box) {
    const f32 x = static_cast<f32>(box.x0 + box.x1) / 2, y = static_cast<f32>(box.y0 + box.y1) / 2;
    auto end = std::partition_point(ends.begin(), ends.end(), [&](const End& e) { return e.point.x <= x - NEAR; });
    for (; end != ends.end() && end->point.x < x + NEAR; ++end) {
      const i32 most = static_cast<i32>(end->line->thickness) + THICKER;
      if (std::abs(y - end->point.y) < NEAR && std::max(box.width(), box.height()) <= most && is_in_line(box, *end))
        return true;
    }
    return false;
  };
  for (DLIST_ITERATOR<POLY_BASE> at(outlines); *at;) {
    if (is_blob(at->box))
      delete at.remove();
    else
      ++at;
  }
}

}  // namespace zenk
