#include "Engine/pparse/rules/line_removal_check.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <utility>
#include <vector>

#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/rule_edges/line_clusters.h"
#include "Core/ocrclass/rule_edges/line_cutting.h"
#include "Core/ocrclass/rule_edges/line_pair_passes.h"
#include "Core/ocrclass/rule_edges/touching_characters.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/rules/rule_lines.h"
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

namespace {

// --- One line ---

bool pair_nearly_axis_aligned(const LINE_SEGMENT& line, const LINE_SEGMENT& partner) {
  constexpr f64 STEEPEST = 0.1;
  const DIRECTION d = line.direction;
  f64 slopes = 0;
  for (const LINE_SEGMENT* edge : {&line, &partner}) {
    const i32 along = place_along(edge->end, d) - place_along(edge->start, d);
    if (edge->segments.empty() || along == 0) return true;
    slopes += static_cast<f64>(place_across(edge->end, d) - place_across(edge->start, d)) / along;
  }
  return std::abs(slopes / 2) < STEEPEST;
}

bool runs_along_given_line(const LineScan& scan, const LINE_SEGMENT& line, const LINE_SEGMENT& partner) {
  const auto middle = [](F4COORD a, F4COORD b) { return (a + b) * 0.5; };
  return scan.given_lines && along_given_rule_line(middle(line.fitted_start, partner.fitted_end),
                                                   middle(line.fitted_end, partner.fitted_start), *scan.given_lines);
}

void display_line_pair(const LineScan& scan, const LINE_SEGMENT& line, const ZONE_PART* record) {
  if (!touchline_display_lists || !scan.work.draw) return;
  const char* title = "analyse_lines: segments & rule line";
  for (const EDGE_SEGMENT& segment : line.segments)
    scan.work.draw(title, segment.start, segment.end,
                   segment.line == &line ? LINE_MARK::FIRST_EDGE : LINE_MARK::SECOND_EDGE);
  if (record)
    scan.work.draw(title, {static_cast<i16>(record->p1.x), static_cast<i16>(record->p1.y)},
                   {static_cast<i16>(record->p2.x), static_cast<i16>(record->p2.y)}, LINE_MARK::CHANGED);
}

// The record of the stroke between two edges, whose outlines go to the list; null when it is no rule line.
std::unique_ptr<ZONE_PART> cut_line(LineScan& scan, const POLY_STEP& outline, LINE_INK& ink, i32 least_length,
                                    LINE_SEGMENT& line, POLY_LIST& line_outlines) {
  LINE_SEGMENT& partner = *line.partner;
  const std::array edges{&line, &partner};
  for (LINE_SEGMENT* edge : edges) drop_segments_across(*edge);
  for (LINE_SEGMENT* edge : edges) sort_join_segments(scan.work, *edge, outline);
  for (LINE_SEGMENT* edge : edges) segment_cross_pass(scan.work, *edge);
  for (LINE_SEGMENT* edge : edges) segment_pair_pass(scan.work, *edge);
  if (!pair_nearly_axis_aligned(line, partner)) return nullptr;
  for (LINE_SEGMENT* edge : edges) drop_empty_edge_segments(*edge);
  if (touchline_touchchar_ImproveTouchingCharacters) {
    improve_touching_characters(scan.work, outline, line, partner);
    for (LINE_SEGMENT* edge : edges) segment_cross_pass(scan.work, *edge);
  }
  split_segment_lists(line);

  POLY_LIST pieces;
  const I2COORD way = line.end - line.start;
  const bool is_line = repair_underline(ink, outline.parent, line, partner, pieces) &&
                       std::max(std::abs(way.x), std::abs(way.y)) > least_length &&
                       (!scan.has(LINES_GIVEN_ONLY) || runs_along_given_line(scan, line, partner));
  std::unique_ptr<ZONE_PART> record = is_line ? make_line_outlines(scan.work, line, partner, pieces) : nullptr;
  display_line_pair(scan, line, record.get());
  if (record) line_outlines.append_list(pieces);
  return record;
}

// Letters that touch may make a line with their serifs. One below a word runs along most of it, and is known already
// where the image was searched for rules.
i32 least_line_of_word(const LineScan& scan, const POLY_STEP& outline, bool vertical) {
  constexpr i32 LOW = 4;  // a quarter of an inch
  const i32 along = vertical ? outline.box.height() : outline.box.width();
  const i32 across = vertical ? outline.box.width() : outline.box.height();
  if (across >= scan.x_res() / LOW) return 0;
  const bool is_band = 5 * std::abs(outline.area) > 4 * along * across;  // the header of a table
  return scan.knows_rules && !is_band ? along : 4 * along / 5;
}

// --- What comes out of an outline ---

struct CUT_OUT {
  OWNED_DLIST<ZONE_PART> rule_lines;
  POLY_LIST line_outlines;
  POLY_LIST dead;    // the outline's children with edges of lines
  POLY_LIST pieces;  // outlines of all that is left, side by side
};

// Whether a piece lies outside of the box, or off the page. Adds up the steps of the others.
bool pieces_within_box(const I2BOX& box, const DLIST<POLY_BASE>& pieces, i64& steps) {
  for (const POLY_BASE* piece : pieces) {
    if (piece->box.x0 < 0 || piece->box.y0 < 0 || !box.contains(piece->box)) return true;
    steps += piece->count;
  }
  return false;
}

// Whether two large pieces fill the same place.
bool large_pieces_overlap(const DLIST<POLY_BASE>& pieces) {
  constexpr i32 LARGE = 40000;  // square pixels
  std::vector<const POLY_BASE*> large;
  for (const POLY_BASE* piece : pieces) {
    const i32 box_area = piece->box.width() * piece->box.height();
    if (box_area > LARGE && 2 * std::abs(piece->area) > box_area) large.push_back(piece);
  }
  for (std::size_t i = 0; i < large.size(); ++i)
    for (std::size_t j = i + 1; j < large.size(); ++j) {
      I2BOX both = large[i]->box;
      both |= large[j]->box;
      if (static_cast<i64>(std::abs(large[i]->area)) + std::abs(large[j]->area) >
          3 * static_cast<i64>(both.width()) * both.height() / 2)
        return true;
    }
  return false;
}

// Whether the pieces do not fit the outline. Then some of it was closed the wrong way, or is lost.
bool line_removal_failed(const LineScan& scan, const POLY_STEP& outline, const CUT_OUT& cut) {
  constexpr f32 MOST_LOST = 1.27f, MOST_GAINED = 1.33f;  // times the steps
  i64 before = outline.count, after = 0;
  for (const POLY_BASE* hole : cut.dead) before += hole->count;
  I2BOX box = outline.box;
  box.outset(2);
  if (large_pieces_overlap(cut.pieces) || pieces_within_box(box, cut.pieces, after) ||
      pieces_within_box(outline.box, cut.line_outlines, after))
    return true;
  if (scan.has(LINES_COLOUR_PAGE)) return false;
  return static_cast<f32>(before) > MOST_LOST * static_cast<f32>(after) ||
         static_cast<f32>(after) > MOST_GAINED * static_cast<f32>(before);
}

// --- Into the tree ---

void push_front(DLIST<POLY_BASE>& list, DLIST<POLY_BASE>& nodes) { DLIST_ITERATOR<POLY_BASE>(list).insert_list(nodes); }

// Thin pieces at the ends of lines that were found before belong to these lines, which grow by them.
void absorb_line_end_pieces(POLY_LIST& pieces, const DLIST<ZONE_PART>& lines, POLY_LIST& line_outlines) {
  constexpr f32 NEAR = 4;        // pixels
  constexpr i32 THICKER = 2;     // than the line
  constexpr f64 THIN = 2 / 3.0;  // ink for each step
  const auto is_thin = [](const POLY_BASE* piece) { return std::abs(piece->area) <= THIN * piece->count; };
  if (std::ranges::none_of(pieces, is_thin)) return;
  struct END {
    ZONE_PART* line;
    bool is_first, is_row;
    f32 x;  // when the search begins

    f32& along() const { return is_row ? point().x : point().y; }
    f32 across() const { return is_row ? point().y : point().x; }
    F4COORD& point() const { return is_first ? line->p1 : line->p2; }
  };
  std::vector<END> ends;
  for (ZONE_PART* line : lines)
    for (const bool is_first : {true, false})
      ends.push_back(
          {line, is_first, line_family(*line) == LINE_FAMILY::HORIZONTAL, (is_first ? line->p1 : line->p2).x});
  std::ranges::stable_sort(ends, {}, &END::x);
  const auto turned = [](const I2BOX& box, const END& end) {  // as if the line were horizontal
    return end.is_row ? box : I2BOX(box.y0, box.x0, box.y1, box.x1);
  };
  const auto fits = [&](const I2BOX& box, const END& end) {
    const I2BOX b = turned(box, end);
    return static_cast<f32>(b.height()) <= end.line->thickness + THICKER &&
           std::abs(static_cast<f32>(b.y0 + b.y1) / 2 - end.across()) < NEAR &&
           std::abs(static_cast<f32>(end.is_first ? b.x1 : b.x0) - end.along()) < NEAR;
  };
  for (DLIST_ITERATOR<POLY_BASE> at(pieces); !at.at_end();) {
    const I2BOX box = at->box;
    auto end = std::ranges::partition_point(ends, [&](const END& e) { return e.x <= static_cast<f32>(box.x0) - NEAR; });
    while (end != ends.end() && end->x < static_cast<f32>(box.x1) + NEAR && !fits(box, *end)) ++end;
    const bool is_found = end != ends.end() && end->x < static_cast<f32>(box.x1) + NEAR;
    if (!is_found || !is_thin(*at)) {
      ++at;
      continue;
    }
    const I2BOX b = turned(box, *end);
    end->along() = end->is_first ? std::min<f32>(end->along(), b.x0) : std::max<f32>(end->along(), b.x1);
    POLY_STEP* piece = as_outline(at.remove());
    end->line->box |= box;
    end->line->outlines.push_back(piece);
    poly_set_flag(*piece, POLY_PART_OF_LINE);
    poly_set_shape_class(*piece, static_cast<int>(end->line->kind));
    line_outlines.append_at_end(piece);
  }
}

// Nodes side by side, with the innermost one around each (-1: none) and whether it is a hole in the cut outline's ink.
struct NESTING {
  std::vector<POLY_BASE*> nodes;
  std::size_t pieces_end;  // the new pieces come first
  std::vector<i32> around;
  std::vector<bool> is_hole;

  i32 outer(std::size_t i) const { return around[i]; }
  bool has_hole_around(std::size_t i) const { return around[i] >= 0 && is_hole[around[i]]; }
};

// Finds out what lies in what: the new pieces, the outline's children that were not cut, and what lay in the others.
// Ink lies in holes and holes lie in ink.
NESTING nest_pieces_by_sign(POLY_STEP& outline, CUT_OUT& cut) {
  NESTING nesting;
  const auto take = [&nesting](DLIST<POLY_BASE>& list) {
    while (POLY_BASE* node = list.pop_front()) nesting.nodes.push_back(node);
  };
  take(cut.pieces);
  nesting.pieces_end = nesting.nodes.size();
  take(outline.children);
  for (POLY_BASE* hole : cut.dead) take(hole->children);
  for (const POLY_BASE* node : nesting.nodes)
    nesting.is_hole.push_back(as_outline(node) && (node->area < 0) != (outline.area < 0));

  std::vector<i32>& around = nesting.around = innermost_containers(nesting.nodes, nesting.pieces_end);
  for (std::size_t i = 0; i < around.size(); ++i)
    while (around[i] >= 0 && nesting.has_hole_around(i) == nesting.is_hole[i]) around[i] = around[around[i]];
  return nesting;
}

// Hangs each node below the one around it. What then is on top goes to `pieces` when it is new, else to `inside`.
void move_children_into_pieces(const POLY_STEP& outline, const NESTING& nesting, CUT_OUT& cut, POLY_LIST& pieces,
                               POLY_LIST& inside) {
  for (std::size_t i = 0; i < nesting.nodes.size(); ++i) {
    POLY_BASE* node = nesting.nodes[i];
    node->parent = outline.parent;
    const i32 outer = nesting.outer(i);
    // A hole in a piece that was dropped, or in the line itself, is none any more.
    const bool is_lost = nesting.is_hole[i] && outer < 0;
    const bool is_on_top =
        outer < 0 || (nesting.has_hole_around(i) && nesting.outer(static_cast<std::size_t>(outer)) < 0);
    if (is_lost)
      cut.dead.append_at_end(node);
    else if (is_on_top)
      (i < nesting.pieces_end ? pieces : inside).append_at_end(node);
    else
      poly_add_child(*nesting.nodes[outer], node);
  }
  for (POLY_BASE* hole : cut.dead) {
    for (POLY_BASE* node : hole->children) node->parent = outline.parent;
    inside.append_list(hole->children);
  }
}

// Records of lines that were found before refer to some of what goes.
void keep_parts_of_lines(POLY_LIST& dead, POLY_LIST& line_outlines) {
  for (DLIST_ITERATOR<POLY_BASE> at(dead); !at.at_end();)
    if (poly_test_flag(**at, POLY_PART_OF_LINE))
      line_outlines.append_at_end(at.remove());
    else
      ++at;
}

// On colour pages an inner outline is an area of its own, and stays one.
void release_dead_areas(const POLY_STEP& outline, POLY_LIST& dead, POLY_LIST& pieces) {
  for (POLY_BASE* area : dead) {
    area->parent = outline.parent;
    poly_set_flag2(*area, POLY2_NO_LINE);
    if (poly_test_flag(*area, POLY_HOLE) && area->children.size() == 1)
      poly_set_flag2(*area->children.front(), POLY2_NO_LINE);
  }
  pieces.append_list(dead);
}

void colour_pieces(const LineScan& scan, const POLY_STEP& outline, const DLIST<POLY_BASE>& pieces) {
  for (POLY_BASE* piece : pieces) {
    if (scan.has(LINES_COLOUR_PAGE) && (piece->area < 0) != (outline.area < 0)) {
      poly_set_flag2(*piece, POLY2_DISSOLVED);
      poly_set_flag2(*piece, POLY2_NO_LINE);
    } else {
      poly_set_color(*piece, poly_color(outline));
    }
  }
}

void mark_roundings(const LineScan& scan, const DLIST<POLY_BASE>& pieces) {
  constexpr i32 LEAST = 5;  // pixels
  for (POLY_BASE* piece : pieces) {
    const auto [least, most] = std::minmax({piece->box.width(), piece->box.height()});
    if (most < 2 * least && most < scan.x_res() / 10 && least > LEAST) poly_set_flag(*piece, POLY_MAY_BE_ROUNDING);
  }
}

void display_check_step(const char* title, const DLIST<POLY_BASE>& nodes, ViewColour colour) {
  if (!touchline_display_outlines) return;
  if (ParseView* view = show_parse_image_window(title))
    for (const POLY_BASE* node : nodes) view->outline(*node, colour);
}

}  // namespace

i32 check_line_removal_failure(LineScan& scan, const LineCut& cut, POLY_STEP& outline, LINE_LISTS& kept,
                               LINE_LISTS& collection, OutlineParts& parts, POLY_LIST& pieces) {
  const DIRECTION d = cut.vertical ? NORTH : EAST;
  bool is_own = false;
  for (const LINE_SEGMENT* line : kept[d]) is_own = is_own || line->own || line->partner->own;
  if (!is_own) return 0;
  i32 least_length = scan.x_res() / (cut.on_crossing_lines ? 16 : 8);
  if (scan.line_width() > 0) least_length = std::min(scan.line_width(), least_length);
  if (!scan.has(LINES_GIVEN_ONLY))
    least_length = std::max(least_length, least_line_of_word(scan, outline, cut.vertical));

  LINE_INK ink(outline, scan.work.image);
  CUT_OUT out;
  for (DLIST_ITERATOR<LINE_SEGMENT> at(kept[d]); !at.at_end();) {
    LINE_SEGMENT& line = **at;
    if (std::unique_ptr<ZONE_PART> record = cut_line(scan, outline, ink, least_length, line, out.line_outlines)) {
      out.rule_lines.append_at_end(record.release());
      ++at;
    } else {
      kept[opposite(d)].unlink(line.partner);
      collection[opposite(d)].append_at_end(line.partner);
      collection[d].append_at_end(at.remove());
    }
  }
  if (out.rule_lines.empty()) return 0;

  std::vector<POLY_BASE*> children;
  for (POLY_BASE* child : outline.children) children.push_back(child);
  extract_non_ul_outlines(scan.work, kept[d], outline, out.dead, out.pieces);
  drop_blobs_at_line_ends(out.pieces, out.rule_lines);
  if (line_removal_failed(scan, outline, out)) {
    if (touchline_displaylineremovalfailure)
      if (ParseView* view = show_parse_image_window("check_line_removal_failure: outline"))
        view->outline(outline, ViewColour::blue);
    outline.children.clear();
    out.dead.clear();
    for (POLY_BASE* child : children) outline.children.append_at_end(child);
    return 0;
  }

  absorb_line_end_pieces(out.pieces, parts.rule_lines, out.line_outlines);
  for (const DLIST<POLY_BASE>* list : {&out.pieces, &out.line_outlines}) colour_pieces(scan, outline, *list);
  const i32 found = out.rule_lines.size();
  DLIST_ITERATOR<ZONE_PART>(parts.rule_lines).insert_list(out.rule_lines);
  POLY_LIST characters, inside;
  if (scan.has(LINES_COLOUR_PAGE)) release_dead_areas(outline, out.dead, characters);
  move_children_into_pieces(outline, nest_pieces_by_sign(outline, out), out, characters, inside);
  keep_parts_of_lines(out.dead, out.line_outlines);
  mark_roundings(scan, characters);
  display_check_step("check_line_removal_failure: lines", out.line_outlines, ViewColour::violet);
  display_check_step("check_line_removal_failure: char_list", characters, ViewColour::blue);
  display_check_step("check_line_removal_failure: inside", inside, ViewColour::cyan);
  push_front(parts.line_outlines, out.line_outlines);
  push_front(parts.characters, inside);
  push_front(pieces, characters);
  for (const DIRECTION side : {d, opposite(d)}) {
    if (zero_out_ptrs_to_outlines_to_be_deleted)
      for (LINE_SEGMENT* line : kept[side])
        for (EDGE_SEGMENT& segment : line->segments) segment.outline = nullptr;
    collection[side].append_list(kept[side]);
  }
  return found;
}

}  // namespace zenk
