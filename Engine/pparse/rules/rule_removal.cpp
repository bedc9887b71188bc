/*
 * Takes the ink of whole rules out of a 1-bit page on construction, and later traces what is left
 * of outlines that were noted. The constructor fills the list of rules, the map that refers to
 * their records, and the eraser's bitmap without them; touch() compares that bitmap with the page.
 * add() draws outlines into a bitmap of the page's size. take_out() then fills them, hands over
 * the rules that run through them, keeps only the ink that the eraser left, traces it, and clears
 * the drawing for the next round.
 */
#include "Engine/pparse/rules/rule_removal.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/rules/rule_lines.h"

namespace zenk {

namespace {

constexpr i32 TRIAL_PLACES = 32;  // along a rule, that are looked at

// The first pixel of a byte is its top bit: for x = 10 the byte is shifted by 2. Nothing is
// checked; x and y must lie on the page.
bool has_ink(const PIXELS& bitmap, i32 x, i32 y) { return *bitmap.image_data(x, y) << x % 8 & 0x80; }

I2BOX on_page(const I2BOX& box, const PIXELS& page) {
  return {std::max<i32>(box.x0, 0), std::max<i32>(box.y0, 0), std::min<i32>(box.x1, page.x_size()),
          std::min<i32>(box.y1, page.y_size())};
}

// A heading may stand in one line with a heavy rule, of which it is no part.
void cut_to_box(ZONE_PART& rule) {
  const bool row = line_family(rule) == LINE_FAMILY::HORIZONTAL;
  const F4COORD way = rule.p2 - rule.p1, from = rule.p1;
  const f32 length = row ? way.x : way.y, start = row ? from.x : from.y;
  // The ends must run to the right or downwards; otherwise the rule stays as it is, and nothing is
  // divided by zero.
  if (length <= 0) return;
  // Both are shares of the way, clamped so that a rule never grows. From x = 100 to 500 with a box
  // from 200 to 450 they are 0.25 and 0.875, and the length becomes 250.
  const f32 first = std::clamp((static_cast<f32>(row ? rule.box.x0 : rule.box.y0) - start) / length, 0.0f, 1.0f);
  const f32 last = std::clamp((static_cast<f32>(row ? rule.box.x1 : rule.box.y1) - start) / length, 0.0f, 1.0f);
  rule.p1 = from + way * first, rule.p2 = from + way * last;
  rule.length = length * (last - first);
}

// Puts what lay in the holes of outlines into the holes that are left of them, or beside them.
void hang_content(POLY_LIST& content, POLY_LIST& rest) {
  constexpr i32 SMALLEST = 3;  // pixels wide and high
  std::vector<POLY_BASE*> nodes;
  for (const POLY_BASE* piece : rest)
    for (POLY_BASE* hole : piece->children)
      if (std::min(hole->box.width(), hole->box.height()) >= SMALLEST) nodes.push_back(hole);
  const std::size_t holes = nodes.size();
  if (holes > 0 && !content.empty()) {
    // Holes go first and content behind them, so the loop below hangs content only. A negative
    // index means that no hole is around it; it then goes beside the rest.
    nodes.insert(nodes.end(), content.begin(), content.end());
    const std::vector<i32> around = innermost_containers(nodes, holes);
    for (std::size_t i = holes; i < nodes.size(); ++i) {
      if (around[i] < 0) continue;
      content.unlink(nodes[i]);
      poly_add_child(*nodes[around[i]], nodes[i]);
    }
  }
  rest.append_list(content);
}

}  // namespace

RULE_REMOVAL::RULE_REMOVAL(const PIXELS& page)
    : page_(page), eraser_(page), map_(page), cells_wide_(page.x_size() / CELL_WIDTH + 1) {
  OWNED_DLIST<ZONE_PART> found;
  find_whole_rules(page, found);
  for (const LINE_FAMILY family : {LINE_FAMILY::HORIZONTAL, LINE_FAMILY::VERTICAL})
    for (DLIST_ITERATOR<ZONE_PART> at(found); !at.at_end();) {
      if (line_family(**at) != family) {
        ++at;
        continue;
      }
      RULE rule{std::unique_ptr<ZONE_PART>(at.remove()), {}};
      eraser_.take_out(*rule.line, rule.outlines);
      // A rule without outlines is dropped here, so that an empty list means later on that they
      // were given away.
      if (rule.outlines.empty()) continue;
      // The box must hold all the pieces before the ends are cut to it, and the map gets the rule
      // only with its final ends. Moving RULE into the vector moves just the pointer, so the
      // record stays where the map expects it.
      for (const POLY_BASE* piece : rule.outlines) rule.line->box |= piece->box;
      cut_to_box(*rule.line);
      map_.add(*rule.line);
      rules_.push_back(std::move(rule));
    }
  if (!rules_.empty()) find_inked_cells();
}

void RULE_REMOVAL::find_inked_cells() {
  cells_.resize(static_cast<std::size_t>(cells_wide_ * (page_.y_size() / CELL_HEIGHT + 1)));
  const i32 bytes = (page_.x_size() + 7) / 8;
  for (i32 y = 0; y < page_.y_size(); ++y) {
    const u8 *ink = page_.image_data(0, y), *rest = eraser_.rest().image_data(0, y);
    u8* cells = &cells_[y / CELL_HEIGHT * cells_wide_];
    // Eight bytes are the width of one cell. A page 130 pixels wide has 17 bytes and 3 cells, and
    // the last comparison takes one byte. The result is or-ed, as 16 rows share a cell.
    for (i32 at = 0; at < bytes; at += 8)
      cells[at / 8] |= std::memcmp(ink + at, rest + at, static_cast<std::size_t>(std::min(bytes - at, 8))) != 0;
  }
}

bool RULE_REMOVAL::touch(const I2BOX& box) const {
  const I2BOX area = on_page(box, page_);
  if (rules_.empty() || area.is_empty()) return false;
  const i32 first = area.x0 / 8, last = (area.x1 - 1) / 8;
  // For columns 10 to 20 these are 0x3f on byte 1 and 0xf8 on byte 2. When both ends lie in one
  // byte, both masks apply to it.
  const u8 first_mask = static_cast<u8>(0xff >> area.x0 % 8),
           last_mask = static_cast<u8>(0xff << (7 - (area.x1 - 1) % 8));
  for (i32 y = area.y0; y < area.y1; ++y) {
    const auto cells = cells_.begin() + y / CELL_HEIGHT * cells_wide_;
    const auto end = cells + (area.x1 - 1) / CELL_WIDTH + 1;
    if (std::find(cells + area.x0 / CELL_WIDTH, end, 1) == end) {
      // Goes to the last row of these cells, as the loop adds one: from y = 5 to 15, then 16.
      y = (y / CELL_HEIGHT + 1) * CELL_HEIGHT - 1;
      continue;
    }
    const u8 *ink = page_.image_data(0, y), *rest = eraser_.rest().image_data(0, y);
    for (i32 at = first; at <= last; ++at)
      if ((ink[at] ^ rest[at]) & (at == first ? first_mask : 0xff) & (at == last ? last_mask : 0xff)) return true;
  }
  return false;
}

bool RULE_REMOVAL::go_on_beyond(const I2BOX& box) {
  constexpr i32 FAR = 10;  // a 10th of an inch
  const f32 far = static_cast<f32>(page_.x_resolution() / FAR);
  // Asked only to fill map_.rules(), which replaces the answer to the last question; that is why
  // this method is not const.
  map_.place_of(box);
  return std::ranges::any_of(map_.rules(), [&](const ZONE_PART* rule) {
    const bool row = line_family(*rule) == LINE_FAMILY::HORIZONTAL;
    const f32 first = row ? rule->p1.x : rule->p1.y, last = row ? rule->p2.x : rule->p2.y;
    return first < static_cast<f32>(row ? box.x0 : box.y0) - far ||
           last > static_cast<f32>(row ? box.x1 : box.y1) + far;
  });
}

// Follows the edges and looks up in the eraser's bitmap whether the ink beside each step is still
// there. An unbroken run of such steps is a piece; if its box is too large for letters, its steps
// count as those of lines. Of 2000 steps, 100 may do so. An outline that no rule touches gives
// false.
bool RULE_REMOVAL::leave_letters_alone(const POLY_STEP& outline) const {
  constexpr i32 HIGHEST = 3, MOST = 20;  // parts of an inch; a 20th of the steps may be of larger pieces
  const i32 highest = page_.y_resolution() / HIGHEST, widest = page_.x_resolution();
  i32 steps = 0, of_rules = 0, of_lines = 0;
  const auto walk = [&](const POLY_STEP& edge) {
    I2BOX piece;  // of the ink beside the rules that the edge follows
    i32 length = 0;
    const auto close = [&] {
      if (piece.height() > highest || piece.width() > widest) of_lines += length;
      piece = {}, length = 0;
    };
    for_each_step(edge, [&](i32 x, i32 y, int code) {
      // Ink lies on the left of each step.
      const i32 left = x - (code == NORTH || code == WEST), top = y - (code == EAST || code == NORTH);
      if (has_ink(eraser_.rest(), left, top)) {
        piece |= I2COORD{static_cast<i16>(x), static_cast<i16>(y)};
        ++length;
        return;
      }
      ++of_rules;
      if (length > 0) close();
    });
    close();
    steps += edge.count;
  };
  walk(outline);
  for (const POLY_BASE* hole : outline.children)
    if (const POLY_STEP* edge = as_outline(hole)) walk(*edge);
  return of_rules > 0 && of_lines * MOST <= steps;
}

void RULE_REMOVAL::add(const POLY_STEP& outline) {
  if (added_.empty() && !added_.allocate(page_.x_size(), page_.y_size(), 1, page_.x_resolution(), page_.y_resolution()))
    throw std::bad_alloc();
  outline_draw_into_pixels(outline, outline.box.x0, outline.box.y0, added_);
  for (const POLY_BASE* child : outline.children)
    if (const POLY_STEP* hole = as_outline(child)) outline_draw_into_pixels(*hole, hole->box.x0, hole->box.y0, added_);
  area_ |= on_page(outline.box, page_);
  // The view of this area starts at a whole byte, so column 21 becomes 16.
  area_.x0 = static_cast<i16>(area_.x0 / 8 * 8);
}

// The view uses the memory of added_ with its line width, so that only the area is filled. Holes
// were drawn as well, which lets the parity leave them empty.
void RULE_REMOVAL::fill_added() {
  view_.assign(area_.width(), area_.height(), added_.bytes_per_line(), 1, added_.image_data(area_.x0, area_.y0), false,
               page_.x_resolution(), page_.y_resolution());
  pixels_parity_fill(view_);
}

// Wipes only the area of the last view, so fill_added() must have run for it. The rest of the
// bitmap was not drawn on.
void RULE_REMOVAL::clear_added() {
  const std::size_t bytes = static_cast<std::size_t>(view_.x_size() + 7) / 8;
  for (i32 y = 0; y < view_.y_size(); ++y) std::memset(view_.image_data(0, y), 0, bytes);
  area_ = {};
}

// How many of the places along a rule lie in what was added.
i32 RULE_REMOVAL::places_in_added(const ZONE_PART& rule) const {
  i32 found = 0;
  for (i32 i = 0; i < TRIAL_PLACES; ++i) {
    // The middles of 32 equal parts: on a rule of 640 pixels they lie at 10, 30 and so on to 630.
    const F4COORD p = rule.p1 + (rule.p2 - rule.p1) * ((static_cast<f32>(i) + 0.5f) / TRIAL_PLACES);
    const i32 x = static_cast<i32>(p.x), y = static_cast<i32>(p.y);
    if (x < 0 || y < 0 || x >= page_.x_size() || y >= page_.y_size()) continue;
    // Ink that was added but is gone from the eraser's bitmap was taken out with a rule.
    found += has_ink(added_, x, y) && !has_ink(eraser_.rest(), x, y);
  }
  return found;
}

void RULE_REMOVAL::take_out(POLY_LIST& content, POLY_LIST& rest, OWNED_DLIST<ZONE_PART>& rules,
                            POLY_LIST& rule_outlines) {
  constexpr i32 LEAST = TRIAL_PLACES / 8;
  if (area_.is_empty()) return;
  fill_added();
  std::vector<const RULE*> others;  // that run mostly elsewhere, as through drawings
  for (RULE& rule : rules_) {
    if (rule.outlines.empty() || !area_.overlaps(rule.line->box)) continue;
    if (places_in_added(*rule.line) < LEAST) {
      others.push_back(&rule);
      continue;
    }
    // The caller gets a new record, because the map still refers to the old one. The outlines must
    // be entered in it before the list is given away below.
    ZONE_PART* line = zone_part_from(*rule.line);
    for (POLY_BASE* piece : rule.outlines) {
      line->outlines.push_back(as_outline(piece));
      poly_set_flag(*piece, POLY_PART_OF_LINE);
      poly_set_shape_class(*piece, static_cast<int>(line->kind));
    }
    rule_outlines.append_list(rule.outlines);
    rules.append_at_end(line);
  }
  // The ink of these rules has to stay in the outlines, so it is back in the eraser's bitmap while
  // the added ink is cut down to it.
  for (const RULE* rule : others) eraser_.put_back(rule->outlines);
  for (i32 y = 0; y < view_.y_size(); ++y) {
    u8* to = view_.image_data(0, y);
    const u8* from = eraser_.rest().image_data(area_.x0, area_.y0 + y);
    for (i32 left = (view_.x_size() + 7) / 8; left > 0; --left) *to++ &= *from++;
  }
  for (const RULE* rule : others) eraser_.put_back(rule->outlines);  // takes them out again
  POLY_LIST tree;
  POLY_REGN& root = region_from_rect(area_, tree);
  load_outlines_into_tree(added_, tree, false);
  // The outlines must leave the root before the local tree ends, and be in `rest` before the
  // content looks for their holes.
  rest.append_list(root.children);
  hang_content(content, rest);
  clear_added();
}

}  // namespace zenk
