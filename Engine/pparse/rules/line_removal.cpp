#include "Engine/pparse/rules/line_removal.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <optional>

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/clumps/clump_finder.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/rules/cells_from_lines.h"
#include "Engine/pparse/rules/outline_line_removal.h"
#include "Engine/pparse/rules/rule_lines.h"
#include "Engine/pparse/rules/rule_map.h"
#include "Engine/pparse/rules/rule_removal.h"
#include "Engine/pparse/rules/rule_teeth.h"
#include "host/page/page.h"
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

namespace {

constexpr f64 LEAST_SCORE = -15;    // of what may still be a line when it stands between others, or frames a page
constexpr f64 CORNER_REACH = 0.05;  // inches

// How far the sides of a rectangle may wander.
I2COORD rectangle_margins(const I2BOX& box) {
  constexpr f64 RAGGED = 0.035;
  return {static_cast<i16>(box.height() * RAGGED + 1), static_cast<i16>(box.width() * RAGGED + 1)};
}
bool is_rectangular(const POLY_STEP& outline, int* sides = nullptr) {
  return outline_is_rectangular(outline, rectangle_margins(outline.box), sides);
}

// --- What the search does with an outline ---

enum class NEXT {
  PASS,
  DRAWING,
  SEARCH_INSIDE,
  TAKE_APART,
  PDF_UNDERLINE,
  PIECE_OF_RULE,
  STROKE,
  TICK_BOX,
  BROKEN_BOX
};

// Halftones and the like: too much to look through, and no lines in it.
bool is_huge(const POLY_STEP& outline) {
  constexpr i32 LEAST_BOX = 10800, LEAST_CHILDREN = 5000, LEAST_LENGTH = 1000000;
  return outline.box.width() * outline.box.height() > LEAST_BOX && outline.children.size() >= LEAST_CHILDREN &&
         poly_length_with_children(outline) > LEAST_LENGTH;
}

// Letters, dots and other marks that no line runs through.
bool small_or_round_outline(const POLY_STEP& outline, i32 resolution) {
  const i32 w = outline.box.width(), h = outline.box.height();
  if (poly_shape_class(outline) == 1 && w < 2 * resolution && h < 2 * resolution && w < 4 * h && h < 4 * w) return true;
  return !poly_test_flag(outline, POLY_CHOP) && h < resolution / 5 && w < resolution / 3;
}

// A thick bar or frame around a row of shapes, such as white letters.
bool is_bar_with_cells(const LineScan& scan, const POLY_STEP& outline) {
  constexpr f32 LEAST_SHARE = 0.8f;  // of the shorter side
  constexpr int CELLS = 4;
  const i32 w = outline.box.width(), h = outline.box.height(), r = scan.x_res();
  if (w < r / 8 || h < r / 8 || outline.count == 0) return false;
  const f32 mean_width = 2 * static_cast<f32>(outline.area) / static_cast<f32>(outline.count);
  if (mean_width <= static_cast<f32>(r / 8) || mean_width <= LEAST_SHARE * static_cast<f32>(std::min(w, h)))
    return false;
  return std::ranges::count_if(outline.children, [&](const POLY_BASE* child) {
           return (w > h ? child->box.height() : child->box.width()) >= r / 12;
         }) >= CELLS;
}

bool is_square(const POLY_STEP& outline, i32 margin) {
  const i32 w = outline.box.width(), h = outline.box.height();
  return 5 * std::abs(w - h) <= std::max(w, h) &&
         outline_is_rectangular(outline, {static_cast<i16>(margin + h / 20), static_cast<i16>(margin + w / 20)});
}

// How many corners of its box the outline reaches; round letters reach none.
int corners_of(const POLY_STEP& outline) {
  const I2BOX& box = outline.box;
  const I2COORD corners[] = {box.top_left(), box.top_right(), box.bottom_left(), box.bottom_right()};
  const i32 thickness = std::abs(poly_area_with_children(outline)) / (2 * (box.width() + box.height()));
  const i32 near = 2 + std::max(box.width(), box.height()) / 16 + thickness / 2;  // turned, and open at the corners
  bool reached[4] = {};
  for_each_step(outline, [&](i32 x, i32 y, int) {
    for (int i = 0; i < 4; ++i)
      reached[i] = reached[i] || std::abs(x - corners[i].x) + std::abs(y - corners[i].y) <= near;
  });
  return static_cast<int>(std::ranges::count(reached, true));
}

// Whether it is ink as large as boxes to be ticked on forms are.
bool may_be_tick_box(const LineScan& scan, const POLY_STEP& outline) {
  constexpr i32 LEAST_SIDE = 8, MOST_SIDE = 2;  // parts of an inch
  constexpr i32 LEAST_PIXELS = 16;              // a smaller C has corners, too
  const i32 side = std::max(outline.box.width(), outline.box.height()), r = scan.x_res();
  return side >= std::max(r / LEAST_SIDE, LEAST_PIXELS) && side <= r / MOST_SIDE && outline.area > 0 &&
         !poly_test_flag(outline, POLY_INVERSE) && !scan.has(LINES_HORIZONTAL_ONLY) && !scan.has(LINES_VERTICAL_ONLY) &&
         !scan.has(LINES_GIVEN_ONLY);
}

constexpr i32 ROUGH_SIDE = 2;  // pixels

// The hole of a small square frame; null for anything else.
POLY_STEP* hole_of_tick_box(const LineScan& scan, const POLY_STEP& outline) {
  if (outline.children.empty() || !may_be_tick_box(scan, outline)) return nullptr;
  POLY_STEP* hole = nullptr;
  for (POLY_BASE* child : outline.children)
    if (as_outline(child) && (!hole || child->box.width() > hole->box.width())) hole = as_outline(child);
  const i32 side = std::max(outline.box.width(), outline.box.height());
  return hole && 5 * hole->box.width() >= 3 * side && is_square(outline, ROUGH_SIDE) && is_square(*hole, ROUGH_SIDE) &&
                 corners_of(outline) == 4
             ? hole
             : nullptr;
}

// Such a frame with a gap: all of it lies along the four sides of its box, and covers most of each.
bool is_broken_tick_box(const LineScan& scan, const POLY_STEP& outline) {
  constexpr f64 COVERED = 0.7;
  const I2BOX& box = outline.box;
  const i32 w = box.width(), h = box.height(), area = std::abs(outline.area);
  if (!outline.children.empty() || !may_be_tick_box(scan, outline) || 2 * area >= w * h ||
      5 * std::abs(w - h) > std::max(w, h) || corners_of(outline) < 3)
    return false;
  const i32 margin = ROUGH_SIDE + std::max(w, h) / 20 + area / (2 * (w + h));
  std::vector<u8> sides[4];
  for (int i = 0; i < 4; ++i) sides[i].resize(static_cast<std::size_t>((i % 2 ? w : h) + 1));
  bool is_frame = true;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const i32 from_side[] = {x - box.x0, y - box.y0, box.x1 - x, box.y1 - y};
    bool is_at_side = false;
    for (int i = 0; i < 4; ++i) {
      if (from_side[i] > margin) continue;
      sides[i][i % 2 ? x - box.x0 : y - box.y0] = true;
      is_at_side = true;
    }
    is_frame = is_frame && is_at_side;
  });
  return is_frame && std::ranges::all_of(sides, [](const std::vector<u8>& side) {
           return std::ranges::count(side, u8{1}) >= COVERED * static_cast<f64>(side.size());
         });
}

// A comb, or a word on its underline: a stroke runs straight along the whole outline, and others stand on it.
bool stands_on_straight_side(const LineScan& scan, const POLY_STEP& outline) {
  constexpr i32 LEAST_LENGTH = 5, FLAT = 2;  // a 5th of an inch, as short words have; times the height
  constexpr f64 COVERED = 0.95, ROUGH = 1.5;
  const I2BOX& box = outline.box;
  const i32 w = box.width();
  if (w < scan.x_res() / LEAST_LENGTH || w < FLAT * box.height()) return false;
  std::vector<i32> lowest(static_cast<std::size_t>(w), box.y0);
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    if (!is_row(static_cast<DIRECTION>(code))) return;
    i32& row = lowest[(code == EAST ? x : x - 1) - box.x0];
    row = std::max(row, y);
  });
  const f64 from = lowest[w / 10], to = lowest[w - 1 - w / 10];
  i32 straight = 0;
  for (i32 x = 0; x < w; ++x)
    straight += std::abs(lowest[x] - from - (to - from) * (x - w / 10) / (w - 2 * (w / 10))) <= ROUGH;
  return straight >= COVERED * w;
}

// Whether the holes of an outline are too few and small to say anything about it.
bool has_plain_holes(const POLY_STEP& outline) {
  constexpr i32 MANY = 5, SPECK = 4;
  return outline.height == 1 && outline.children.size() < MANY &&
         std::ranges::all_of(outline.children, [](const POLY_BASE* hole) { return std::abs(hole->area) <= SPECK; });
}

bool fills_table(const POLY_STEP& outline) {
  constexpr i32 NEARLY = 50;  // a 50th of the table's sides
  const POLY_REGN* region = as_region(outline.parent);
  return region && region->type == TABLE_REGN &&
         region->box.width() - outline.box.width() < region->box.width() / NEARLY &&
         region->box.height() - outline.box.height() < region->box.height() / NEARLY;
}

// A map or another drawing made of lines, which is to stay whole.
bool is_drawing(const LineScan& scan, POLY_STEP& outline) {
  constexpr i32 SPECK = 100, LARGE_CELL = 10000;  // square pixels
  if (has_plain_holes(outline) || scan.has(LINES_COLOUR_PAGE)) return false;
  int sides;
  if (is_rectangular(outline, &sides)) return false;
  if (!scan.has(LINES_NO_SURROUNDINGS) && !fills_table(outline) && !hole_pattern_test(scan.work, outline, sides) &&
      (poly_shape_class(outline) != 2 || mean_child_size_above_limit(outline, SPECK) <= LARGE_CELL))
    mark_line_graphics(outline, scan.x_res());
  return poly_test_flag(outline, POLY_LINE_GRAPHIC);
}

// What is a line already, or is not wanted.
bool is_left_alone(const LineScan& scan, const POLY_STEP& outline) {
  return poly_test_flag(outline, POLY_PART_OF_LINE) || poly_test_flag2(outline, POLY2_NO_LINE) ||
         (scan.has(LINES_SKIP_SMALL) && small_or_round_outline(outline, scan.x_res())) ||
         (scan.has(LINES_SKIP_LETTERS) && touchchar_size_test(scan.work, outline)) || scan.is_other_ink(outline);
}

f64 aspect_line_score(const POLY_STEP& outline);

NEXT next_for_outline_with_holes(const LineScan& scan, POLY_STEP& outline, LineCollection* lines) {
  constexpr i32 FLAT = 3;  // times as wide as high: no drawing
  if (poly_test_flag(outline, POLY_NOTRULE)) return NEXT::SEARCH_INSIDE;
  if (hole_of_tick_box(scan, outline) && !is_left_alone(scan, outline)) return NEXT::TICK_BOX;
  const f64 compactness = clump_compactness(outline), score = aspect_line_score(outline) + compactness;
  const bool may_be_line = score >= 0 ? compactness >= 0 || !is_bar_with_cells(scan, outline)
                                      : scan.has(LINES_TRY_ALL) || ends_on_crossing_lines(outline, score, lines) ||
                                            large_frame_outline(outline, scan.has(LINES_COLOUR_PAGE), score) ||
                                            stands_on_straight_side(scan, outline);
  if (!may_be_line || is_left_alone(scan, outline)) return NEXT::SEARCH_INSIDE;
  const bool may_be_drawing = outline.box.width() <= FLAT * outline.box.height() && !scan.has(LINES_TRY_ALL);
  return may_be_drawing && is_drawing(scan, outline) ? NEXT::DRAWING : NEXT::TAKE_APART;
}

// A thin bar, drawn by a PDF, right below one of its letters.
bool underlines_pdf_text(const LineScan& scan, const POLY_STEP& outline) {
  constexpr i32 HIGH = 15, LONG = 10;
  const i32 w = outline.box.width(), h = outline.box.height();
  if (!scan.has(LINES_COLOUR_PAGE) || h >= HIGH || w <= LONG * h || poly_shape_class(outline) != 2 ||
      std::abs(outline.area) != w * h)
    return false;
  const CPage* page = scan.work.image.get_cpage();
  const CLetterCont* letters = page && page->isTextualPdf() ? page->GetPdfLetters() : nullptr;
  return letters && std::ranges::any_of(letters->letters(), [&](const LETTER& letter) {
           const i32 below = letter.top + letter.height - outline.box.y0;
           return letter.left > outline.box.x0 && letter.left + letter.width < outline.box.x1 && below > 0 &&
                  below < letter.height;
         });
}

void pdf_underline_to_rule_line(LineScan& scan, POLY_STEP& outline) {
  const f32 y = static_cast<f32>(outline.box.y0 + outline.box.y1) / 2;
  const F4COORD p1{static_cast<f32>(outline.box.x0), y}, p2{static_cast<f32>(outline.box.x1), y};
  if (!scan.has(LINES_GIVEN_ONLY) || along_given_rule_line(p1, p2, *scan.given_lines))
    outline_to_rule_line(scan, outline, false);
}

NEXT next_for_leaf(const LineScan& scan, const POLY_STEP& outline) {
  constexpr i32 SPECK = 10;  // width and height on a colour page
  constexpr f64 LEAST_COLOUR_SCORE = -2.8;
  const bool is_colour = scan.has(LINES_COLOUR_PAGE);
  if (is_colour && outline.box.width() <= SPECK && outline.box.height() <= SPECK) return NEXT::PASS;
  if (is_left_alone(scan, outline) || poly_test_flag(outline, POLY_NOTRULE)) return NEXT::PASS;
  if (!is_colour && is_broken_tick_box(scan, outline)) return NEXT::BROKEN_BOX;
  const f64 score = line_score(outline);
  if (score >= 0 || scan.has(LINES_TRY_ALL) || stands_on_straight_side(scan, outline) ||
      (is_colour && score > LEAST_COLOUR_SCORE && large_frame_outline(outline, true, score)))
    return NEXT::TAKE_APART;
  return underlines_pdf_text(scan, outline) ? NEXT::PDF_UNDERLINE : NEXT::PASS;
}

// What belongs to rules that are known: their own pieces, and strokes between two of them.
NEXT next_for_leftover(RULE_MAP& rules, const LineScan& scan, const POLY_STEP& outline) {
  const bool is_ink = outline.area > 0 && !poly_test_flag(outline, POLY_INVERSE);
  if (!is_ink || is_left_alone(scan, outline) || poly_test_flag(outline, POLY_NOTRULE)) return NEXT::SEARCH_INSIDE;
  if (rules.place_of(outline) == RULE_MAP::PLACE::PIECE) return NEXT::PIECE_OF_RULE;
  return rules.stands_between_rules(outline) ? NEXT::STROKE : NEXT::SEARCH_INSIDE;
}

NEXT next_for(const LineScan& scan, POLY_BASE& node, LineCollection* lines) {
  POLY_STEP* outline = as_outline(&node);
  if (!outline) return NEXT::SEARCH_INSIDE;
  if (scan.rules) return next_for_leftover(*scan.rules, scan, *outline);
  if (outline->children.empty()) return next_for_leaf(scan, *outline);
  return is_huge(*outline) ? NEXT::PASS : next_for_outline_with_holes(scan, *outline, lines);
}

// --- The shape of lines ---

// Whether both long sides have steps across them all along, as a row of letters has.
bool has_ragged_sides(const POLY_STEP& outline) {
  constexpr i32 PART = 10;  // steps for each 10 pixels of length
  const I2BOX& box = outline.box;
  const bool is_upright = box.height() > box.width();
  const i32 many = std::max(box.width(), box.height()) / PART;
  const i32 first = is_upright ? box.x0 : box.y0, last = is_upright ? box.x1 : box.y1;
  i32 at_first = 0, at_last = 0;
  for_each_step(outline, [&](i32 x, i32 y, int code) {
    const bool is_across = is_row(static_cast<DIRECTION>(code)) == is_upright;
    if (!is_across) return;
    const i32 place = is_upright ? x : y;
    at_first += place == first;
    at_last += place == last;
  });
  return at_first >= many && at_last >= many;
}

// The box of a slanted stroke is higher than the stroke is thick. It has no more steps than its box all the same.
i32 slanted_thickness(const POLY_STEP& outline) {
  constexpr i32 ROUGH = 7;  // a 7th of the steps
  const i32 w = outline.box.width(), h = outline.box.height(), around = 2 * (w + h);
  return outline.count - around <= around / ROUGH ? std::abs(outline.area) / std::max({w, h, 1}) + 1 : std::min(w, h);
}

// 9 for an outline so long and thin that it is a line by its box alone, else 0.
f64 aspect_line_score(const POLY_STEP& outline) {
  constexpr f64 LINE = 9;
  const i32 w = outline.box.width(), h = outline.box.height(), longer = std::max(w, h);
  const i32 shorter = std::min({w, h, slanted_thickness(outline)}), aspect = touchline_aspectratiothreshold;
  if (longer > shorter * aspect) return LINE;
  if (shorter < 2 || longer <= (shorter - 1) * aspect) return 0;
  return has_ragged_sides(outline) ? 0 : LINE;
}

// --- Whole rules ---

// The lowest region around a node that holds the whole rule, or the uppermost one.
POLY_REGN* region_of(const ZONE_PART& rule, POLY_BASE* node) {
  POLY_REGN* region = nullptr;
  for (; node; node = node->parent) {
    POLY_REGN* around = as_region(node);
    if (!around) continue;
    region = around;
    if (around->box.contains(rule.box)) break;
  }
  return region;
}

// Hands over the rules that have got any outlines; the others stay.
void give_to_regions(LineScan& scan, OWNED_DLIST<ZONE_PART>& rules) {
  for (DLIST_ITERATOR<ZONE_PART> at(rules); !at.at_end();) {
    if (at->outlines.empty()) {
      ++at;
      continue;
    }
    std::unique_ptr<ZONE_PART> rule(at.remove());
    for (const POLY_STEP* piece : rule->outlines) rule->box |= piece->box;
    if (POLY_REGN* region = region_of(*rule, rule->outlines.front()->parent))
      scan.found.push_back({region, std::move(rule)});
  }
}

// A header in a tone or in black on top of a table, of which it is the upper side.
bool has_dark_band(const PIXELS& image, const I2BOX& box) {
  constexpr i32 PROBES = 8, LEAST = 7, LOW = 10, NEAR = 4;  // parts of an inch: its least height, and where it begins
  constexpr i32 STEEPEST = 25;                              // a page turned by 2 degrees
  if (box.width() < image.x_resolution()) return false;
  const i32 low = image.y_resolution() / LOW;
  const i32 end = std::min(box.y0 + image.y_resolution() / NEAR + box.width() / STEEPEST, image.y_size());
  i32 found = 0;
  for (i32 i = 0; i < PROBES; ++i) {
    const i32 x = std::clamp(box.x0 + box.width() * (2 * i + 1) / (2 * PROBES), 0, image.x_size() - 1);
    i32 run = 0;
    for (i32 y = std::max<i32>(box.y0, 0); y < std::min<i32>(box.y1, end) && run < low; ++y)
      run = *image.image_data(x, y) << x % 8 & 0x80 ? run + 1 : 0;
    found += run >= low;
    if (found + PROBES - 1 - i < LEAST) return false;
  }
  return true;
}

// Whether the rules that run through an outline may be taken out of it. There is ink of them in its box.
bool may_lose_rules(const LineScan& scan, RULE_REMOVAL& rules, POLY_STEP& outline) {
  if (outline.area <= 0 || poly_test_flag(outline, POLY_INVERSE) || poly_test_flag(outline, POLY_NOTRULE) ||
      is_left_alone(scan, outline))
    return false;
  if (outline.children.empty()) return !is_broken_tick_box(scan, outline);
  // The edge of a dark panel may look like a rule below its light letters.
  constexpr i32 THICKEST = 10;  // a 10th of an inch; no rule is as thick
  const I2BOX& box = outline.box;
  const bool is_panel = std::min(box.width(), box.height()) > scan.x_res() / THICKEST &&
                        2 * std::abs(poly_area_with_children(outline)) > box.width() * box.height();
  if (is_huge(outline) || is_panel || hole_of_tick_box(scan, outline) || has_dark_band(scan.work.image, outline.box))
    return false;
  // Drawings and pictures keep their lines. Letters on a rule are held together by what goes on beyond them.
  if (rules.go_on_beyond(outline.box)) return true;
  const NEXT next = next_for(scan, outline, nullptr);
  return next == NEXT::TAKE_APART || (next == NEXT::DRAWING && rules.leave_letters_alone(outline));
}

// Whether any outline looks as if lines ran through it. Pages of text alone are not searched for rules.
bool may_have_rules(const LineScan& scan, const POLY_LIST& outlines) {
  std::vector<const DLIST<POLY_BASE>*> open{&outlines};
  while (!open.empty()) {
    const DLIST<POLY_BASE>& list = *open.back();
    open.pop_back();
    for (POLY_BASE* node : list) {
      const NEXT next = next_for(scan, *node, nullptr);
      if (next == NEXT::TAKE_APART || next == NEXT::DRAWING) return true;
      if (next == NEXT::SEARCH_INSIDE && !node->children.empty()) open.push_back(&node->children);
    }
  }
  return false;
}

// Takes the rules that the image shows as a whole out of the outlines of a list, and of those in their holes. Where
// they may not be taken out, what lies inside is to be looked at on its own.
bool take_whole_rules(LineScan& scan, RULE_REMOVAL& rules, DLIST<POLY_BASE>& list,
                      std::vector<DLIST<POLY_BASE>*>& inside) {
  POLY_BASE* const parent = list.front() ? list.front()->parent : nullptr;
  std::vector<POLY_BASE*> nodes(list.begin(), list.end());
  const std::size_t on_top = nodes.size();
  POLY_LIST content;  // of holes that go
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    POLY_BASE& node = *nodes[i];
    if (!rules.touch(node.box)) continue;
    POLY_STEP* outline = as_outline(&node);
    if (!outline || !may_lose_rules(scan, rules, *outline)) {
      if (!node.children.empty() && !poly_test_flag(node, POLY_LINE_GRAPHIC)) inside.push_back(&node.children);
      continue;
    }
    rules.add(*outline);
    for (POLY_BASE* hole : outline->children) {
      for (POLY_BASE* inner : hole->children) {
        inner->parent = parent;
        nodes.push_back(inner);
      }
      content.append_list(hole->children);
    }
    (i < on_top ? list : content).unlink(&node);
    delete outline;
  }
  POLY_LIST rest, rule_outlines;
  OWNED_DLIST<ZONE_PART> lines;
  rules.take_out(content, rest, lines, rule_outlines);
  const bool any = !lines.empty();
  for (POLY_LIST* part : {&rest, &rule_outlines}) {
    for (POLY_BASE* node : *part) node->parent = parent;
    list.append_list(*part);
  }
  give_to_regions(scan, lines);
  return any;
}

bool take_whole_rules(LineScan& scan, POLY_LIST& outlines) {
  if (!may_have_rules(scan, outlines)) return false;
  RULE_REMOVAL rules(scan.work.image);
  scan.knows_rules = scan.work.image.get_cimage() != nullptr;  // else there was nothing to search
  if (rules.empty()) return false;
  bool any = false;
  std::vector<DLIST<POLY_BASE>*> open{&outlines};
  while (!open.empty() && !engine_state().cancelled()) {
    DLIST<POLY_BASE>& list = *open.back();
    open.pop_back();
    any |= take_whole_rules(scan, rules, list, open);
  }
  return any;
}

// Lines that are pieces of known rules become part of these. The sides of cells stay, unless new cells are made.
void take_pieces_of(const RULE_MAP& map, bool has_whole, OWNED_DLIST<ZONE_PART>& lines) {
  for (DLIST_ITERATOR<ZONE_PART> at(lines); !at.at_end();) {
    const bool is_side = at->kind != PART_HORIZONTAL && at->kind != PART_VERTICAL;
    ZONE_PART* rule = is_side && !has_whole ? nullptr : map.rule_under(**at);
    if (!rule) {
      ++at;
      continue;
    }
    const std::unique_ptr<ZONE_PART> piece(at.remove());
    rule->outlines.insert(rule->outlines.end(), piece->outlines.begin(), piece->outlines.end());
  }
}

// Makes what is left of the rules part of them: stubs at crossings, the teeth of combs, and strokes between two rules.
void take_leftovers(LineScan& scan, const std::vector<POLY_REGN*>& regions, bool has_whole, POLY_LIST& outlines) {
  std::vector<const ZONE_PART*> rules;
  for (const POLY_REGN* region : regions)
    rules.insert(rules.end(), region->rule_parts.begin(), region->rule_parts.end());
  OWNED_DLIST<ZONE_PART> teeth;
  find_teeth_on_rules(scan.work.image, rules, outlines, teeth);
  RULE_MAP map(scan.work.image);
  for (ZONE_PART* tooth : teeth) map.add(*tooth);
  for (POLY_REGN* region : regions) take_pieces_of(map, has_whole, region->rule_parts);
  for (const POLY_REGN* region : regions)
    for (ZONE_PART* rule : region->rule_parts) map.add(*rule);
  LineScan again(scan.work.image);
  again.flags = scan.flags & ~u32{LINES_SKIP_SMALL};  // what lies on rules is no letter, however small
  again.rules = &map;
  analyse_outline_list(again, outlines, nullptr);
  std::ranges::move(again.found, std::back_inserter(scan.found));
  give_to_regions(scan, teeth);
}

// Gives the found lines to their regions, with all that belongs to them.
void hand_over_lines(LineScan& scan, POLY_LIST& outlines, bool has_whole) {
  if (scan.found.empty()) return;
  // Who asks for certain lines gets no others.
  const bool is_free =
      !scan.has(LINES_HORIZONTAL_ONLY) && !scan.has(LINES_VERTICAL_ONLY) && !scan.has(LINES_GIVEN_ONLY);
  const std::vector<POLY_REGN*> regions = connect_found_lines(scan);
  if (!is_free) return;
  take_leftovers(scan, regions, has_whole, outlines);
  const bool has_all = scan.found.empty();
  connect_found_lines(scan);
  if (has_all && !has_whole) return;
  std::vector<POLY_REGN*> around;  // regions of cells may go when new ones are made
  std::ranges::copy_if(regions, std::back_inserter(around), [](const POLY_REGN* region) {
    return region->type != CELL_REGN && region->type != BOX_REGN && region->type != CONT_TABLE_REGN;
  });
  for (POLY_REGN* region : around) make_cells_of_whole_rules(scan, *region);
}

// --- After the search on grey and colour pages ---

// An outline that only repeats the colour or the frame of what it lies in.
bool is_frame_of_parent(const POLY_BASE& node) {
  constexpr i32 THIN = 4;
  if (node.kind != POLYT_STEP || !node.parent) return false;
  const POLY_BASE& parent = *node.parent;
  if (poly_test_flag(node, POLY_COLOR) && poly_test_flag(parent, POLY_HOLE) && parent.parent &&
      poly_color(*parent.parent) == poly_color(node))
    return true;
  const POLY_REGN* region = as_region(&parent);
  if (!region || (region->type != BOX_REGN && region->type != CELL_REGN)) return false;
  const i32 border = region->zone_value_a;
  I2BOX inner = region->box;
  inner.outset(-(border / 2 + 1));
  if (inner.is_empty() || !node.box.contains(inner)) return false;
  const i32 difference = node.box.width() * node.box.height() - inner.width() * inner.height();
  return std::abs(difference) < (inner.width() + inner.height()) * std::max(border, THIN);
}

bool is_to_dissolve(const POLY_BASE& node) {
  if (poly_test_flag(node, POLY_PART_OF_LINE)) return false;  // the records of lines refer to it
  return poly_test_flag2(node, POLY2_DISSOLVED) || poly_test_flag(node, POLY_HOLE) ||
         poly_test_flag(node, POLY_MASKED) || is_frame_of_parent(node);
}

// Takes such nodes out, from the innermost on; their children take their place at the front of the list.
void dissolve_frame_outlines(DLIST<POLY_BASE>& outlines) {
  struct Open {
    DLIST<POLY_BASE>* list;
    POLY_BASE* node;  // to be looked at next
  };
  std::vector<Open> open{{&outlines, outlines.front()}};
  bool is_inside_done = false;  // of the node that is looked at
  while (true) {
    const auto [list, node] = open.back();
    if (!node) {
      open.pop_back();
      if (open.empty()) return;
      is_inside_done = true;
      continue;
    }
    if (!is_inside_done && !node->children.empty()) {
      open.push_back({&node->children, node->children.front()});
      continue;
    }
    is_inside_done = false;
    open.back().node = list->get_next(node);
    if (!is_to_dissolve(*node)) continue;
    for (POLY_BASE* child : node->children) child->parent = node->parent;
    DLIST_ITERATOR<POLY_BASE>(*list).insert_list(node->children);
    list->unlink(node);
    delete node;
  }
}

// --- Views ---

void display_chopped_outlines(const DLIST<POLY_BASE>& outlines) {
  enum SHOWN { HOLES = 1, OTHERS = 2, DISSOLVED = 4 };
  ParseView* view = touchline_display_chopped ? show_parse_image_window("chopped") : nullptr;
  if (!view) return;
  const i32 shown = touchline_display_chopped;
  for (const POLY_BASE* top : outlines)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      if (node.kind != POLYT_STEP) return;
      const bool is_hole = poly_test_flag(node, POLY_HOLE);
      if (shown & (is_hole ? HOLES : OTHERS)) view->outline(node, is_hole ? ViewColour::blue : ViewColour::red);
      if (shown & DISSOLVED && poly_test_flag2(node, POLY2_DISSOLVED)) view->outline(node, ViewColour::green);
    });
}

void draw_line(const char* title, I2COORD from, I2COORD to, LINE_MARK mark) {
  constexpr ViewColour BY_MARK[] = {ViewColour::green, ViewColour::blue, ViewColour::orange, ViewColour::red};
  if (ParseView* view = show_parse_image_window(title)) view->line(from, to, BY_MARK[static_cast<int>(mark)]);
}

}  // namespace

void analyse_lines(const PIXELS& image, POLY_LIST& outlines, u32 flags, LINE_LISTS* lines,
                   const DLIST<ZONE_PART>* given_lines, const SEGMENT_PARAMS* parameters) {
  LineScan scan(image);
  scan.flags = image.bits_per_pixel() == 1 ? flags : flags | LINES_COLOUR_PAGE;
  scan.given_lines = given_lines;
  scan.parameters = parameters;
  scan.work.draw = draw_line;
  constexpr u32 CERTAIN_LINES = LINES_HORIZONTAL_ONLY | LINES_VERTICAL_ONLY | LINES_TRY_ALL | LINES_NEGATIVE_ONLY;
  const bool is_free = !given_lines && !parameters && !(flags & CERTAIN_LINES);
  const bool has_whole = is_free && image.bits_per_pixel() == 1 && take_whole_rules(scan, outlines);
  if (lines) {
    LineCollection collection(*lines, scan);
    analyse_outline_list(scan, outlines, &collection);
  } else {
    analyse_outline_list(scan, outlines, nullptr);
  }
  hand_over_lines(scan, outlines, has_whole);
  if (scan.has(LINES_COLOUR_PAGE)) {
    display_chopped_outlines(outlines);
    dissolve_frame_outlines(outlines);
  }
  if (POLY_BASE* first = outlines.front()) set_outline_heights(first->parent ? *first->parent : *first);
}

void analyse_outline_list(LineScan& scan, DLIST<POLY_BASE>& outlines, LineCollection* lines) {
  const bool vertical = scan.has(LINES_VERTICAL_ONLY);
  std::vector<DLIST_ITERATOR<POLY_BASE>> open{DLIST_ITERATOR<POLY_BASE>(outlines)};
  while (!open.empty()) {
    DLIST_ITERATOR<POLY_BASE>& at = open.back();
    if (at.at_end() || engine_state().cancelled()) {
      open.pop_back();
      continue;
    }
    POLY_BASE& node = **at;
    const NEXT next = next_for(scan, node, lines);
    if (next == NEXT::TAKE_APART) {
      remove_lines_from_outline(scan, at, vertical, lines, nullptr);
      continue;
    }
    if (next == NEXT::PDF_UNDERLINE) pdf_underline_to_rule_line(scan, *as_outline(&node));
    if (next == NEXT::TICK_BOX) {
      POLY_STEP& frame = *as_outline(&node);
      at.list().insert_after(&frame, &make_box_of_frame(scan, frame, *hole_of_tick_box(scan, frame)));
    }
    if (next == NEXT::BROKEN_BOX) make_sides_of_frame(scan, *as_outline(&node));
    if (next == NEXT::STROKE) outline_to_rule_line(scan, *as_outline(&node), true);
    if (next == NEXT::PIECE_OF_RULE) {
      POLY_LIST content;
      add_to_rule(*scan.rules, *as_outline(&node), content);
      at.append_list(content);
    }
    ++at;
    if (next == NEXT::SEARCH_INSIDE && !node.children.empty()) open.emplace_back(node.children);
  }
}

f64 line_score(const POLY_STEP& outline) { return aspect_line_score(outline) + clump_compactness(outline); }

bool large_frame_outline(const POLY_STEP& outline, bool colour_page, f64 score) {
  constexpr i32 LONG = 5000, LONG_IN_COLOUR = 3500, LONG_WHEN_CUT = 2500;  // steps
  constexpr f64 LEAST_COLOUR_SCORE = -3, LEAST_CUT_SCORE = -6;
  constexpr i32 LARGE_CELL = 5000;  // square pixels
  const bool is_cut = poly_test_flag(outline, POLY_CHOP);
  i32 limit = LONG;
  if (colour_page && score > (is_cut ? LEAST_CUT_SCORE : LEAST_COLOUR_SCORE))
    limit = is_cut ? LONG_WHEN_CUT : LONG_IN_COLOUR;
  if (outline.count <= limit || poly_shape_class(outline) != 2) return false;
  if (!is_rectangular(outline)) return true;

  const i64 area = std::abs(static_cast<i64>(outline.area));
  if (std::abs(poly_area_with_children(outline)) > 6 * area / 10) return false;
  const I2COORD margins = rectangle_margins(outline.box);
  i64 cells = 0;
  for (const POLY_BASE* child : outline.children) {
    const POLY_STEP* hole = as_outline(child);
    if (hole && std::abs(hole->area) > LARGE_CELL && outline_is_rectangular(*hole, margins))
      cells += std::abs(hole->area);
  }
  return cells > area / 3;
}

bool ends_on_crossing_lines(const POLY_STEP& outline, f64 score, LineCollection* lines) {
  const I2BOX& box = outline.box;
  if (!lines || score <= LEAST_SCORE || box.height() <= box.width()) return false;
  const i16 x = static_cast<i16>((box.x0 + box.x1) / 2);
  return lines->has_corner_near({x, box.y0}) && lines->has_corner_near({x, box.y1});
}

// --- LineCollection ---

LineCollection::LineCollection(LINE_LISTS& l, const LineScan& scan)
    : lists(l),
      reach_(std::max(1, static_cast<i32>(scan.x_res() * CORNER_REACH))),
      size_(2 * reach_),
      columns_(scan.work.image.x_size() / size_ + 1),
      rows_(scan.work.image.y_size() / size_ + 1) {}

void LineCollection::take_new_lines() {
  constexpr i32 SLANTED = 50;  // a slanted line rises by more than a 50th of its width
  const LINE_LIST& horizontal = lists[EAST];
  const LINE_SEGMENT* line = last_ ? horizontal.get_next(last_) : horizontal.front();
  for (; line; line = horizontal.get_next(line)) {
    last_ = line;
    const i32 width = std::abs(line->end.x - line->start.x), height = std::abs(line->end.y - line->start.y);
    const bool is_slanted = height != 0 && width / height <= SLANTED;
    if (!line->keep || is_slanted || height > width) continue;
    for (const LINE_SEGMENT* edge : {line, static_cast<const LINE_SEGMENT*>(line->partner)})
      if (edge)
        for (const EDGE_SEGMENT& segment : edge->segments)
          for (const I2COORD p : {segment.start, segment.end}) {
            if (squares_.empty()) squares_.resize(static_cast<std::size_t>(columns_ * rows_), -1);
            i32& first = first_in(column_of(p.x), row_of(p.y));
            corners_.push_back({p, first});
            first = static_cast<i32>(corners_.size()) - 1;
          }
  }
}

bool LineCollection::has_corner_near(I2COORD point) {
  take_new_lines();
  if (squares_.empty()) return false;
  for (i32 row = row_of(point.y - reach_); row <= row_of(point.y + reach_); ++row)
    for (i32 column = column_of(point.x - reach_); column <= column_of(point.x + reach_); ++column)
      for (i32 i = first_in(column, row); i >= 0; i = corners_[i].next) {
        const I2COORD p = corners_[i].point;
        if (std::abs(p.x - point.x) + std::abs(p.y - point.y) < reach_) return true;
      }
  return false;
}

}  // namespace zenk
