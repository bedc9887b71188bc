/*
 * Finds the rules of a page once, erases them from a second image and traces outlines anew without
 * them. The constructor fills the list of rules, the rest image and a coarse grid that makes
 * touch() quick. Then add() draws outlines into added_ and widens area_, and take_out() works on
 * what has gathered there: it hands over the rules that ran through it, masks out the erased ink
 * and traces the remainder. Afterwards ink and area are empty again for the next round. The page
 * is only referred to, so it must outlive the object.
 */
#include "Engine/pparse/whole_rules.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "Core/ocrclass/image_outlines.h"
#include "Core/ocrclass/outline_drawing.h"
#include "Core/ocrclass/outline_nesting.h"
#include "Core/ocrclass/region.h"
#include "Engine/pparse/rule_lines.h"
#include "Engine/pparse/rule_map.h"

namespace zenk {

namespace {

// The leftmost pixel is the top bit of its byte: for x = 10 the second byte is shifted by 2, which
// brings its bit 0x20 to 0x80.
bool has_ink(const PIXELS& bitmap, i32 x, i32 y) { return *bitmap.image_data(x, y) << x % 8 & 0x80; }

// Puts what lay in the holes of outlines into the holes that are left of them, or beside them.
void hang_content(POLY_LIST& content, POLY_LIST& rest) {
  constexpr i32 SMALLEST = 3;  // pixels wide and high
  std::vector<POLY_BASE*> nodes;
  for (const POLY_BASE* piece : rest)
    for (POLY_BASE* hole : piece->children)
      if (std::min(hole->box.width(), hole->box.height()) >= SMALLEST) nodes.push_back(hole);
  const std::size_t holes = nodes.size();
  if (holes > 0 && !content.empty()) {
    nodes.insert(nodes.end(), content.begin(), content.end());
    const std::vector<i32> around = innermost_containers(nodes, holes);
    for (std::size_t i = holes; i < nodes.size(); ++i) {
      if (around[i] < 0) continue;
      // A node hangs in one list at a time, so it leaves the content before the hole takes it
      // over. What no hole surrounds joins the top level below.
      content.unlink(nodes[i]);
      poly_add_child(*nodes[static_cast<std::size_t>(around[i])], nodes[i]);
    }
  }
  rest.append_list(content);
}

}  // namespace

WHOLE_RULES::WHOLE_RULES(const PIXELS& page) : page_(page), eraser_(page), map_(page) {
  OWNED_DLIST<ZONE_PART> found;
  RULE_MAP map(page);
  find_whole_rules(page, found, map);
  if (found.empty()) return;
  for (const LINE_FAMILY family : {LINE_FAMILY::HORIZONTAL, LINE_FAMILY::VERTICAL})
    for (DLIST_ITERATOR<ZONE_PART> at(found); !at.at_end();) {
      if (line_family(**at) != family) {
        ++at;
        continue;
      }
      RULE rule{std::unique_ptr<ZONE_PART>(at.remove()), {}};
      eraser_.take_out(*rule.line, rule.outlines);
      // A line that yields no outlines is freed here together with its RULE, so neither rules_ nor
      // map_ gets to know it.
      if (rule.outlines.empty()) continue;
      map_.add(*rule.line);
      rules_.push_back(std::move(rule));
    }
  cells_wide_ = page.x_size() / CELL_WIDTH + 1;
  cells_.resize(static_cast<std::size_t>(cells_wide_ * (page.y_size() / CELL_HEIGHT + 1)));
  for (i32 y = 0; y < page.y_size(); ++y) {
    const u8 *ink = page.image_data(0, y), *rest = eraser_.rest().image_data(0, y);
    u8* cells = &cells_[static_cast<std::size_t>(y / CELL_HEIGHT * cells_wide_)];
    const i32 bytes = (page.x_size() + 7) / 8;
    i32 at = 0;
    // Eight bytes are the 64 pixels of one cell, so at / 8 is its column, and another CELL_WIDTH
    // would need another step. Bytes left over at the end are compared singly, to read nothing
    // beyond the row.
    for (; at + 8 <= bytes; at += 8) {
      u64 a, b;
      std::memcpy(&a, ink + at, 8), std::memcpy(&b, rest + at, 8);
      cells[at / 8] |= a != b;
    }
    for (; at < bytes; ++at) cells[at / 8] |= ink[at] != rest[at];
  }
}

bool WHOLE_RULES::touch(const I2BOX& box) const {
  const i32 left = std::max<i32>(box.x0, 0), right = std::min<i32>(box.x1, page_.x_size());
  const i32 top = std::max<i32>(box.y0, 0), bottom = std::min<i32>(box.y1, page_.y_size());
  if (left >= right) return false;
  const i32 first = left / 8, last = (right - 1) / 8;
  // The masks leave out pixels beside the box in its first and last byte: for x from 10 up to 13
  // both 0x3f and 0xf8 apply to byte 1 and leave 0x38, the pixels 10, 11 and 12.
  const u8 first_mask = static_cast<u8>(0xff >> left % 8), last_mask = static_cast<u8>(0xff << (7 - (right - 1) % 8));
  for (i32 y = top; y < bottom; ++y) {
    const u8* cells = &cells_[static_cast<std::size_t>(y / CELL_HEIGHT * cells_wide_)];
    if (std::find(cells + left / CELL_WIDTH, cells + (right - 1) / CELL_WIDTH + 1, 1) ==
        cells + (right - 1) / CELL_WIDTH + 1) {
      // The loop adds one more: y = 18 becomes 31 and then 32, where the next row of cells begins.
      y = (y / CELL_HEIGHT + 1) * CELL_HEIGHT - 1;
      continue;
    }
    const u8 *ink = page_.image_data(0, y), *rest = eraser_.rest().image_data(0, y);
    for (i32 at = first; at <= last; ++at) {
      const int taken = (ink[at] ^ rest[at]) & (at == first ? first_mask : 0xff) & (at == last ? last_mask : 0xff);
      if (taken != 0) return true;
    }
  }
  return false;
}

bool WHOLE_RULES::go_on_beyond(const I2BOX& box) {
  constexpr i32 FAR = 10;  // a 10th of an inch
  const f32 far = static_cast<f32>(page_.x_resolution() / FAR);
  map_.place_of(box);
  return std::ranges::any_of(map_.rules(), [&](const ZONE_PART* rule) {
    const bool row = line_family(*rule) == LINE_FAMILY::HORIZONTAL;
    const f32 first = row ? rule->p1.x : rule->p1.y, last = row ? rule->p2.x : rule->p2.y;
    return first < static_cast<f32>(row ? box.x0 : box.y0) - far ||
           last > static_cast<f32>(row ? box.x1 : box.y1) + far;
  });
}

void WHOLE_RULES::add(const POLY_STEP& outline) {
  if (added_.empty()) added_.allocate(page_.x_size(), page_.y_size(), 1, page_.x_resolution(), page_.y_resolution());
  outline_draw_into_pixels(outline, outline.box.x0, outline.box.y0, added_);
  for (const POLY_BASE* child : outline.children)
    if (const POLY_STEP* hole = as_outline(child)) outline_draw_into_pixels(*hole, hole->box.x0, hole->box.y0, added_);
  area_ |= outline.box;
}

bool WHOLE_RULES::runs_through_added(const ZONE_PART& rule) const {
  constexpr i32 PROBES = 32, LEAST = 8;
  i32 hits = 0;
  for (i32 i = 0; i < PROBES; ++i) {
    // Each probe stands in the middle of one of 32 equal parts: on 640 pixels at 10, 30, 50 and so
    // on. A hit is added ink that the eraser took away, and a quarter of the probes must hit.
    const F4COORD p = rule.p1 + (rule.p2 - rule.p1) * ((static_cast<f32>(i) + 0.5f) / PROBES);
    const i32 x = static_cast<i32>(p.x), y = static_cast<i32>(p.y);
    if (x < 0 || y < 0 || x >= page_.x_size() || y >= page_.y_size()) continue;
    hits += has_ink(added_, x, y) && !has_ink(eraser_.rest(), x, y);
  }
  return hits >= LEAST;
}

void WHOLE_RULES::take_out(POLY_LIST& content, POLY_LIST& rest, OWNED_DLIST<ZONE_PART>& rules,
                           POLY_LIST& rule_outlines) {
  if (area_.is_empty()) return;
  // The view starts at a whole byte, so the left side goes down to a multiple of 8, such as from
  // 13 to 8.
  const i32 left = std::max<i32>(area_.x0, 0) / 8 * 8, top = std::max<i32>(area_.y0, 0);
  const i32 right = std::min<i32>(area_.x1, page_.x_size()), bottom = std::min<i32>(area_.y1, page_.y_size());
  PIXELS view;  // of that area
  view.assign(right - left, bottom - top, added_.bytes_per_line(), 1, added_.image_data(left, top), false,
              page_.x_resolution(), page_.y_resolution());
  pixels_parity_fill(view);
  for (RULE& rule : rules_) {
    // The probes need filled outlines with the erased ink still in them, so this comes after the
    // fill and before the rows are masked with the rest image.
    if (!rule.line || !runs_through_added(*rule.line)) continue;
    for (POLY_BASE* piece : rule.outlines) {
      // The line only points to its pieces; the list rule_outlines takes them over and has to live
      // as long as the line is used.
      rule.line->outlines.push_back(as_outline(piece));
      rule.line->box |= piece->box;
      poly_set_flag(*piece, POLY_PART_OF_LINE);
      poly_set_shape_class(*piece, static_cast<int>(rule.line->kind));
    }
    rule_outlines.append_list(rule.outlines);
    rules.append_at_end(rule.line.release());
  }
  const i32 bytes = (right - left + 7) / 8;
  for (i32 y = top; y < bottom; ++y) {
    u8* to = added_.image_data(left, y);
    const u8* from = eraser_.rest().image_data(left, y);
    for (i32 at = 0; at < bytes; ++at) to[at] &= from[at];
  }
  POLY_LIST tree;
  POLY_REGN& root = region_from_rect(area_, tree);
  load_outlines_into_tree(added_, tree, false);
  rest.append_list(root.children);
  hang_content(content, rest);
  for (i32 y = top; y < bottom; ++y) std::memset(added_.image_data(left, y), 0, static_cast<std::size_t>(bytes));
  area_ = {};
}

}  // namespace zenk
