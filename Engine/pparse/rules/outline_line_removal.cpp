/*
 * Searches an outline for line segments, cuts it along them and puts the parts into the tree in
 * its place. remove_lines_from_outline may first split a table; otherwise an OUTLINE_REMOVAL cuts
 * in one direction and sorts the pieces. A piece that may be a line is then cut across, and what
 * comes out of that can go through the same function again. The parts wait in one OutlineParts
 * until replace hands them over. The LineScan carries the nesting depth through these calls, and
 * the line collection lets pieces be tested against lines found before.
 */
#include "Engine/pparse/rules/outline_line_removal.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <optional>

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/outline_measures.h"
#include "Engine/pparse/clumps/clump_finder.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/rules/cells_from_lines.h"
#include "Engine/pparse/rules/combs_and_headers.h"
#include "Engine/pparse/rules/host_page_lines.h"
#include "Engine/pparse/rules/line_removal.h"
#include "Engine/pparse/rules/line_removal_check.h"
#include "Engine/pparse/rules/rule_lines.h"
#include "Engine/pparse/rules/rule_map.h"
#include "host/base/statistics.h"
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

namespace {

// Reads the mark and clears it in one go, so a mark counts once: a second call for the same node
// gives false.
bool take_mark(POLY_BASE& node, POLY_FLAG2 mark) {
  const bool was_set = poly_test_flag2(node, mark);
  poly_set_flag2(node, mark, false);
  return was_set;
}

// A frame or a panel large enough to hold cells.
bool is_large_rectangle(const LineScan& scan, const POLY_STEP& outline) {
  constexpr f64 COLOUR_TOLERANCE = 1.05, LEAST_TOLERANCE = 0.06, PER_SIDE = 0.01;
  constexpr i32 LEAST_MARGIN = 5, MARGIN = 50;  // pixels; a 50th of the side
  const i32 w = outline.box.width(), h = outline.box.height(), r = scan.x_res(), area = std::abs(outline.area);
  if (w <= r / 10 || h <= scan.y_res() / 10 || area <= r / 10 * r / 3) return false;
  // Allows for borders that are ragged by 1% of a side, at least 3 pixels, relative to the other
  // side. For 1000 x 200 that is 10 / 200 = 0.05, so the least tolerance wins and gives 1.06; for
  // 1000 x 40 it is 10 / 40, which gives 1.25.
  const auto ragged = [](i32 side, i32 other) { return std::max(3.0, side * PER_SIDE) / other; };
  const f64 tolerance =
      scan.has(LINES_COLOUR_PAGE) ? COLOUR_TOLERANCE : 1 + std::max({LEAST_TOLERANCE, ragged(w, h), ragged(h, w)});
  return approximately_equal_double(static_cast<f64>(w) * h, area, tolerance) &&
         outline_is_rectangular(outline, {static_cast<i16>(std::max(h / MARGIN, LEAST_MARGIN)),
                                          static_cast<i16>(std::max(w / MARGIN, LEAST_MARGIN))});
}

bool lies_in_table_zone(const LineScan& scan, const I2BOX& box) {
  const CPage* page = scan.work.image.get_cpage();
  for (int i = 0; page && i < page->OCRZoneCount(); ++i) {
    const CZone& zone = page->OCRZone(i);
    const tagRECT& r = zone.rect;
    if (zone.type == WT_TABLE && r.left <= box.x0 && r.top <= box.y0 && r.right >= box.x1 && r.bottom >= box.y1)
      return true;
  }
  return false;
}

// --- Splitting a table below its shaded header ---

// Replaces the outline by its two halves, which are then searched each on its own.
bool split_table(const LineScan& scan, DLIST_ITERATOR<POLY_BASE>& at, const LINE_LISTS& kept,
                 const LINE_LISTS& others) {
  constexpr u32 SPECIAL = LINES_HORIZONTAL_ONLY | LINES_VERTICAL_ONLY | LINES_TRY_ALL | LINES_COLOUR_PAGE |
                          LINES_GIVEN_ONLY | LINES_POSITIVE_ONLY | LINES_NEGATIVE_ONLY;
  POLY_STEP& outline = *as_outline(*at);
  if (scan.flags & SPECIAL || outline.children.empty()) return false;
  const std::optional<HeaderEdge> edge = detect_table_type1(scan, outline, kept, others);
  if (!edge || !subtree_free_of_line_parts(outline.children)) return false;
  POLY_LIST upper, lower;
  split_outline_at_line(outline, *edge, upper, lower);
  POLY_BASE* largest = lower.front();
  const auto box_area = [](const POLY_BASE& node) { return node.box.width() * node.box.height(); };
  for (POLY_BASE* part : lower)
    if (part->area > 0 && box_area(*part) > box_area(*largest)) largest = part;
  // The constructor of OUTLINE_REMOVAL takes this mark later. It keeps the part from being split
  // again and lets thin strokes of its full height count as lines.
  if (largest && largest->box.height() < scan.y_res()) poly_set_flag2(*largest, POLY2_SPLIT_TABLE);
  lower.append_list(upper);
  for (POLY_BASE* part : lower) {
    part->parent = outline.parent;
    set_outline_heights(*part);
  }
  at.append_list(lower);
  delete at.remove();
  return true;
}

// --- One outline ---

class OUTLINE_REMOVAL {
 public:
  OUTLINE_REMOVAL(LineScan& scan, POLY_STEP& outline, LineCollection& lines, bool vertical)
      : scan_(scan), outline_(outline), lines_(lines), vertical_(vertical) {
    lower_table_part_ = take_mark(outline, POLY2_SPLIT_TABLE);
  }

  bool is_lower_table_part() const { return lower_table_part_; }
  // Cuts along the lines; false when there are none that can be cut out.
  bool cut(LINE_LISTS& kept) {
    POLY_LIST pieces;
    // The second try can start from the same state because a result of 0 has changed nothing.
    // vertical_ keeps the direction that was cut, since cut_piece takes the opposite one.
    i32 found = check_line_removal_failure(scan_, {vertical_}, outline_, kept, lines_.lists, parts_, pieces);
    if (found == 0 && !scan_.has(LINES_HORIZONTAL_ONLY) && !scan_.has(LINES_VERTICAL_ONLY)) {
      vertical_ = !vertical_;
      found = check_line_removal_failure(scan_, {vertical_}, outline_, kept, lines_.lists, parts_, pieces);
    }
    if (found == 0) return false;
    rectangular_ = is_large_rectangle(scan_, outline_);
    detect_combs(scan_, outline_, rectangular_, found, parts_.rule_lines, pieces);
    while (POLY_BASE* piece = pieces.pop_front()) sort_piece(std::unique_ptr<POLY_STEP>(as_outline(piece)));
    return true;
  }
  // Puts the parts into the tree, and leaves the outline to the caller. `search` is for what has not been searched yet.
  std::unique_ptr<POLY_BASE> replace(DLIST_ITERATOR<POLY_BASE>& at, LineCollection* search,
                                     DLIST<ZONE_PART>* parent_lines);

 private:
  void sort_piece(std::unique_ptr<POLY_STEP> piece);
  bool cut_piece(POLY_STEP& piece, bool on_crossing_lines);
  void make_line(std::unique_ptr<POLY_STEP> piece, bool vertical);
  void search_done_pieces(LineCollection* search);
  void show_lists() const;

  LineScan& scan_;
  POLY_STEP& outline_;
  LineCollection& lines_;
  bool vertical_;          // the lines that were cut out first
  bool lower_table_part_;  // cut off below the header of a table
  bool rectangular_ = false;
  OutlineParts parts_;
};

// Decides what a piece is. One that looks like a line, or like one with characters, is cut along the other direction.
void OUTLINE_REMOVAL::sort_piece(std::unique_ptr<POLY_STEP> piece) {
  constexpr f64 LEAST_TABLE_SCORE = -0.5;
  constexpr i32 THIN = 10, SHORTER = 16;  // pixels
  constexpr i32 LINE_THICKNESS = 16, LINE_ASPECT = 100;
  constexpr f32 INK_THICKNESS = 12;
  const I2BOX& box = piece->box;
  const i32 w = box.width(), h = box.height();
  const bool is_colour = scan_.has(LINES_COLOUR_PAGE), is_tooth = take_mark(*piece, POLY2_COMB_TOOTH);
  // A score of 0 or more is enough for a possible line. Lower ones need another sign, such as ends
  // on crossing lines, a comb tooth or, above -0.5, a place in a table zone.
  const f64 score = line_score(*piece);
  const bool is_long = score >= 0 || large_frame_outline(*piece, is_colour, score);
  const bool on_crossing_lines = !is_long && ends_on_crossing_lines(*piece, score, &lines_);
  const auto is_separator = [&] {
    return host_confirmed_separator(*piece, scan_.work.image.get_cpage(), scan_.x_res(), scan_.y_res());
  };
  const bool may_be_line =
      !poly_test_flag2(*piece, POLY2_NO_LINE) &&
      (is_long || on_crossing_lines || scan_.has(LINES_TRY_ALL) || (is_colour && rectangular_) || is_tooth ||
       (score > LEAST_TABLE_SCORE && lies_in_table_zone(scan_, box)) || is_separator());
  // Below a table's header, thin strokes nearly as tall as the part are tried as lines even with a
  // poor score. In an outline 200 tall, a piece 190 tall passes with an area up to 10 * 190 =
  // 1900, as 190 >= 200 - 16.
  const bool is_full_height =
      !may_be_line && lower_table_part_ && piece->area <= THIN * h && h >= outline_.box.height() - SHORTER;
  if ((!may_be_line && !is_full_height) || poly_test_flag(*piece, POLY_NOTRULE) || scan_.has(LINES_HORIZONTAL_ONLY) ||
      scan_.has(LINES_VERTICAL_ONLY) || scan_.is_other_ink(*piece)) {
    parts_.done.append_at_end(piece.release());
    return;
  }
  // On success the contents of the piece have moved to the lists, and what is left of it is
  // deleted with the pointer. On failure it is whole and may still be a line itself.
  if (cut_piece(*piece, on_crossing_lines)) return;

  const f32 area = static_cast<f32>(std::abs(piece->area));
  const bool is_plain = poly_shape_class(*piece) == 2 && !scan_.has(LINES_GIVEN_ONLY);
  // Nothing could be cut out, so the piece is judged as a whole. Teeth, full-height strokes and
  // confirmed separators become vertical lines whatever their shape. Others must be plain: 10 x
  // 1200 with an area of 9000 passes, as 1200 > 100 * 10 and 9000 / 1200 = 7.5 < 12. The next test
  // is the same with the sides swapped.
  if (is_tooth || is_full_height || is_separator() ||
      (is_plain && w < LINE_THICKNESS && h > LINE_ASPECT * w && area / static_cast<f32>(h) < INK_THICKNESS))
    make_line(std::move(piece), true);
  else if (is_plain && h < LINE_THICKNESS && w > LINE_ASPECT * h && area / static_cast<f32>(w) < INK_THICKNESS)
    make_line(std::move(piece), false);
  else
    parts_.done.append_at_end(piece.release());
}

// Cuts a piece along the direction that the outline was not cut along. What comes out may hold lines again.
bool OUTLINE_REMOVAL::cut_piece(POLY_STEP& piece, bool on_crossing_lines) {
  constexpr f64 SHORT_FACTOR = 0.66;  // strokes between lines may be short
  const bool is_short = on_crossing_lines && !scan_.parameters;
  const SEGMENT_PARAMS short_lines{.partner_factor = SHORT_FACTOR * SEGMENT_PARAMS{}.partner_factor};
  LINE_LISTS kept;
  POLY_LIST pieces;
  // At a resolution of 300 the short length is 15 pixels. Rows are wanted after a vertical cut,
  // columns after a horizontal one.
  find_line_segments(scan_.work, piece, is_short ? scan_.x_res() / 20 : scan_.segment_width(), kept, nullptr,
                     is_short ? &short_lines : scan_.parameters,
                     vertical_ ? WANTED_LINES::ROWS : WANTED_LINES::COLUMNS);
  if (check_line_removal_failure(scan_, {!vertical_, on_crossing_lines}, piece, kept, lines_.lists, parts_, pieces) ==
      0)
    return false;
  // The iterator is advanced by hand only for parts that stay, since remove and
  // remove_lines_from_outline move it on themselves.
  for (DLIST_ITERATOR<POLY_BASE> at(pieces); !at.at_end();) {
    const POLY_STEP& part = *as_outline(*at);
    const f64 score = line_score(part);
    // What may hold lines starts over with the first direction, and its lines join those of this
    // outline. A part that equals the outline is set aside unsearched, since it would lead to the
    // same cuts again.
    const bool may_be_line = score >= 0 || ends_on_crossing_lines(part, score, &lines_) || scan_.has(LINES_TRY_ALL);
    if (!may_be_line || poly_test_flag(part, POLY_NOTRULE) || scan_.is_other_ink(part))
      ++at;
    else if (roughly_equal(part, outline_))
      parts_.unchanged.append_at_end(at.remove());
    else
      remove_lines_from_outline(scan_, at, vertical_, &lines_, &parts_.rule_lines);
  }
  parts_.done.append_list(pieces);
  return true;
}

// The piece is a line as it is.
void OUTLINE_REMOVAL::make_line(std::unique_ptr<POLY_STEP> piece, bool vertical) {
  std::unique_ptr<ZONE_PART> line = rule_line_of(*piece, vertical);
  if (scan_.has(LINES_GIVEN_ONLY) && !along_given_rule_line(line->p1, line->p2, *scan_.given_lines))
    parts_.done.append_at_end(piece.release());
  else
    parts_.add_line(std::move(piece), std::move(line));
}

std::unique_ptr<POLY_BASE> OUTLINE_REMOVAL::replace(DLIST_ITERATOR<POLY_BASE>& at, LineCollection* search,
                                                    DLIST<ZONE_PART>* parent_lines) {
  show_lists();
  POLY_BASE* const parent = outline_.parent;
  for (DLIST<POLY_BASE>* list : {&parts_.line_outlines, &parts_.characters, &parts_.done, &parts_.unchanged})
    for (POLY_BASE* node : *list) node->parent = parent;
  mark_crossing_rules(parts_.rule_lines, parts_.done);
  merge_rule_lines(parts_.rule_lines);
  // A nested call hands its lines up, so cells are made by the call without parent lines, from
  // what all its pieces gave. With fewer than two lines there is no attempt and the frame stays
  // null.
  POLY_REGN* frame = nullptr;
  if (parent_lines)
    parent_lines->append_list(parts_.rule_lines);
  else if (parts_.rule_lines.size() >= 2)
    frame = make_cells_from_lines(scan_, {outline_, rectangular_, lower_table_part_}, at, search, parts_);

  // The outline leaves the tree but lives until the caller drops it, because its box and area are
  // still needed here and in search_done_pieces.
  std::unique_ptr<POLY_BASE> outline(at.remove());
  if (rectangular_ && !frame) mark_frame_sides(scan_, outline->box, parts_.rule_lines);
  for (const ZONE_PART* line : parts_.rule_lines)
    for (POLY_STEP* part : line->outlines) poly_set_shape_class(*part, static_cast<int>(line->kind));
  give_lines_to_regions(scan_, frame ? frame : parent, parts_.rule_lines, parts_.line_outlines);

  analyse_outline_list(scan_, parts_.characters, search);
  search_done_pieces(search);
  for (DLIST<POLY_BASE>* list : {&parts_.line_outlines, &parts_.characters, &parts_.done, &parts_.unchanged})
    at.insert_list(*list);
  return outline;
}

void OUTLINE_REMOVAL::search_done_pieces(LineCollection* search) {
  // On colour pages the ground of an outline comes back around what lies on it.
  const auto is_ground = [this](const POLY_BASE& piece) {
    // Such a piece has the outline's box and a child with the same box and size, in either ink.
    // Searching its children would take up the same shape again, one level deeper.
    return scan_.has(LINES_COLOUR_PAGE) && piece.box == outline_.box &&
           std::ranges::any_of(piece.children, [this](const POLY_BASE* child) {
             return child->box == outline_.box && std::abs(child->area) == std::abs(outline_.area);
           });
  };
  for (POLY_BASE* piece : parts_.done)
    if (!is_ground(*piece)) analyse_outline_list(scan_, piece->children, search);
}

void OUTLINE_REMOVAL::show_lists() const {
  const auto show = [](i32 is_on, const char* title, const DLIST<POLY_BASE>& nodes, ViewColour colour) {
    if (ParseView* view = is_on ? show_parse_image_window(title) : nullptr)
      for (const POLY_BASE* node : nodes) poly_tree_visit(*node, [&](const POLY_BASE& n) { view->outline(n, colour); });
  };
  show(touchline_display_lists, "analyse_lines: inner_list", parts_.characters, ViewColour::green);
  show(touchline_display_lists, "analyse_lines: done_list", parts_.done, ViewColour::orange);
  show(touchline_display_lists, "analyse_lines: rule lines", parts_.line_outlines, ViewColour::red);
  show(touchline_display_chars, "output_chars", parts_.done, ViewColour::green);
  constexpr const char* UNDERLINES = "outline of underlines and touching chars";
  show(touchline_DisplayUnderlinesOutline, UNDERLINES, parts_.done, ViewColour::green);
  show(touchline_DisplayUnderlinesOutline, UNDERLINES, parts_.line_outlines, ViewColour::red);
}

}  // namespace

// The line runs through the outline's centre from one end of the box to the other. A vertical
// outline 200 tall with an area of 700 gets a length of 200 and a thickness of 700 / 200 = 3.5.
// The box needs some extent in that direction, as the length divides the area. The record keeps
// only a pointer to the outline, which has to outlive its use.
std::unique_ptr<ZONE_PART> rule_line_of(POLY_STEP& outline, bool vertical) {
  const I2BOX& box = outline.box;
  const F4COORD centre = outline_moments(outline, false);
  auto line = std::make_unique<ZONE_PART>();
  line->box = box;
  line->p1 = vertical ? F4COORD{centre.x, static_cast<f32>(box.y0)} : F4COORD{static_cast<f32>(box.x0), centre.y};
  line->p2 = vertical ? F4COORD{centre.x, static_cast<f32>(box.y1)} : F4COORD{static_cast<f32>(box.x1), centre.y};
  line->length = static_cast<f32>(vertical ? box.height() : box.width());
  line->thickness = static_cast<f32>(std::abs(outline.area)) / line->length;
  line->kind = vertical ? PART_VERTICAL : PART_HORIZONTAL;
  line->outlines = {&outline};
  return line;
}

// The two lists run in opposite order: after A and B, the outlines stand as B, A and the lines as
// A, B. What belongs together is found through a line's `outlines`, not by position.
void OutlineParts::add_line(std::unique_ptr<POLY_STEP> piece, std::unique_ptr<ZONE_PART> line) {
  poly_set_flag(*piece, POLY_PART_OF_LINE);
  line_outlines.push_front(piece.release());
  rule_lines.append_at_end(line.release());
}

void outline_to_rule_line(LineScan& scan, POLY_STEP& outline, bool vertical) {
  OWNED_DLIST<ZONE_PART> lines;
  POLY_LIST none;  // it stays where it is
  lines.append_at_end(rule_line_of(outline, vertical).release());
  poly_set_flag(outline, POLY_PART_OF_LINE);
  poly_set_shape_class(outline, static_cast<int>(lines.front()->kind));
  give_lines_to_regions(scan, outline.parent, lines, none);
}

void add_to_rule(const RULE_MAP& rules, POLY_STEP& piece, POLY_LIST& content) {
  // There must be at least one rule, since the first is read without a test. Of equally long ones
  // the first wins: among 300, 500 and 500 it is the second in the list.
  ZONE_PART* rule = rules.rules().front();
  for (ZONE_PART* other : rules.rules())
    if (other->length > rule->length) rule = other;
  rule->outlines.push_back(&piece);
  poly_set_flag(piece, POLY_PART_OF_LINE);
  poly_set_shape_class(piece, static_cast<int>(rule->kind));
  for (POLY_BASE* hole : piece.children) {
    for (POLY_BASE* node : hole->children) node->parent = piece.parent;
    content.append_list(hole->children);
  }
}

void remove_lines_from_outline(LineScan& scan, DLIST_ITERATOR<POLY_BASE>& at, bool vertical, LineCollection* known,
                               DLIST<ZONE_PART>* parent_lines) {
  constexpr i32 DEEPEST = 100;  // pages made to nest deeper keep their lines
  POLY_STEP& outline = *as_outline(*at);
  // The iterator has to move on here too, or the caller's loop would meet the same outline again.
  if (scan.depth >= DEEPEST) {
    ++at;
    return;
  }
  // Each way out from here on must lower the depth again, or the limit would come nearer for the
  // outlines that follow.
  ++scan.depth;
  LINE_LISTS own_lists;
  // Without a collection from outside, the call makes one for its own pieces. replace and the
  // search of the children get `known`, which may be null, and not this one.
  std::optional<LineCollection> own;
  LineCollection& lines = known ? *known : own.emplace(own_lists, scan);
  OUTLINE_REMOVAL removal(scan, outline, lines, vertical);
  LINE_LISTS kept, others;
  find_line_segments(scan.work, outline, scan.segment_width(), kept, &others, scan.parameters);
  if (engine_state().cancelled()) {  // one outline may be as large as the page
    ++at;
    --scan.depth;
    return;
  }
  // Splitting is tried only when horizontal lines come first, and not for the marked part of an
  // earlier split, so that part is not taken for a whole table again.
  if (!vertical && !removal.is_lower_table_part() && split_table(scan, at, kept, others)) {
    --scan.depth;
    return;
  }
  // Must come before the cut: sort_piece and cut_piece test whether a piece ends on lines of this
  // collection.
  for (std::size_t d = 0; d < others.size(); ++d) lines.lists[d].append_list(others[d]);
  if (removal.cut(kept)) {
    // The returned outline is not kept, so it is deleted here; `outline` must not be used
    // afterwards.
    removal.replace(at, known, parent_lines);
  } else {
    ++at;
    analyse_outline_list(scan, outline.children, known);
  }
  --scan.depth;
}

// The same box alone is not enough: areas of 480 and 500 make the two equal only if the outline's
// parent has that box as well. cut_piece relies on this to leave such parts unsearched.
bool roughly_equal(const POLY_BASE& piece, const POLY_BASE& outline) {
  const bool is_equal =
      piece.box == outline.box && (piece.area == outline.area || (outline.parent && outline.parent->box == piece.box));
  if (is_equal && touchline_display_roughlyequaloutlines) {
    if (ParseView* view = show_parse_image_window("roughly_equal")) {
      view->outline(outline, ViewColour::red);
      view->outline(piece, ViewColour::green);
    }
  }
  return is_equal;
}

}  // namespace zenk
