/*
 * Boxes and line limits are worked out anew for every region of a page, and regions left with
 * nothing in them are taken out of the tree. For a text, TextBoxes starts from the letters, adds
 * underlines and pieces of rules, evens out the lines of a row and only then sets the region's box
 * and limits; the running union in box_ links these steps, so their order matters. Other regions
 * get a single line that stands for their whole area. Boxup runs this over both lists, dissolves
 * what is empty and hands ownership of it to the caller, and can renumber the texts at the end.
 */
#include "Engine/blocking/tidy/regions/boxup.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/polygon_spans.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/pparse/records/decomp_flags.h"

namespace zenk {

// The region's height value is carried over unchanged, whatever setting the outline does to it.
void set_region_box(POLY_REGN& region, const I2BOX& box) {
  const u8 height = region.height;
  vect_set_box(region, box);
  region.height = height;
}

namespace {

bool is_fixed(const POLY_REGN& region) { return region.text_state == STATE_YES; }
bool is_table(const POLY_REGN& region) { return region.type == TABLE_REGN || region.type == CONT_TABLE_REGN; }

LINE_EXTENT extent_between(i16 left, i16 right) { return {left, left, right, right}; }

bool keeps_box(const POLY_BASE* node) {
  const POLY_REGN* region = as_region(node);
  return region && region_test_flags(*region, POLY_REGN::KEEPS_BOX);
}

// Whether some region right below a frame keeps its box. That of a page holds all outlines besides, so it is asked once
// for all of its texts.
class FRAME_CONTENT {
 public:
  bool keeps_any_box(const POLY_BASE& frame) {
    // The answer is kept for the last frame asked about, so it holds only while that frame's
    // children and their flags stay as they are. Boxup therefore takes nothing out of the tree
    // until all texts are boxed.
    if (&frame != frame_) frame_ = &frame, keeps_any_ = std::ranges::any_of(frame.children, keeps_box);
    return keeps_any_;
  }

 private:
  const POLY_BASE* frame_ = nullptr;
  bool keeps_any_ = false;
};

// --- One text ---

class TextBoxes {
 public:
  TextBoxes(std::span<POLY_REGN* const> texts, POLY_REGN& region, FRAME_CONTENT& content)
      : texts_(texts), region_(region), content_(content) {}

  bool box_up() {
    if (region_.lines.empty()) return false;
    // Set in advance; set_limits takes it back when the surrounding outline narrows a line.
    if (!is_fixed(region_)) region_set_flags(region_, POLY_REGN::PLAIN_BOX);
    const bool any_deleted = drop_empty_lines();
    // A text that loses its last line here keeps its old box, as nothing has been measured yet.
    if (region_.lines.empty()) return false;
    box_letters();
    box_underlines();
    box_rule_pieces();
    join_rows();
    set_limits();
    BK_REGN* text = blocking_of(region_);
    // The record's line statistics are out of date only after lines were deleted. Their recount
    // then decides whether the region still counts as text.
    return !any_deleted || bk_regn_line_stats(*text, region_);
  }

 private:
  bool drop_empty_lines() const {
    bool any = false;
    for (DLIST_ITERATOR line(region_.lines); *line;) {
      if (blocking_of(**line).clumps.empty()) {
        // Removing the line also moves the iterator on, so this branch must not advance it again.
        delete line.remove();
        any = true;
      } else {
        ++line;
      }
    }
    return any;
  }

  // Climbs to the nearest ancestor that keeps its box, or to the top of the tree, and uses it as
  // the limit for the margin. Siblings need care only when the climb ended at a frame that does
  // not keep its box but has a child that does.
  void box_letters() {
    const POLY_BASE* frame = region_.parent;
    while (frame && frame->parent && !keeps_box(frame)) frame = frame->parent;
    const bool has_room = !is_fixed(region_) && frame;
    const bool avoids_siblings = has_room && !keeps_box(frame) && content_.keeps_any_box(*frame);
    i32 score = 0;
    for (LINE_REC* record : region_.lines) {
      const BK_LINE& line = blocking_of(*record);
      record->box = {};
      for (const CLUMP* clump : line.clumps) record->box |= clump->box, score += clump->line_score;
      // Underlines and clumps set apart widen the line but add nothing to the score.
      for (const auto* beside : {&line.underlines, &line.set_apart})
        for (const CLUMP* clump : *beside) record->box |= clump->box;
      if (has_room) record->box = with_margin(record->box, *frame, avoids_siblings);
      box_ |= record->box;
    }
    region_.textline = score;
  }

  // A pixel on every side, where the frame has room and no table stands there.
  I2BOX with_margin(const I2BOX& line, const POLY_BASE& frame, bool avoids_siblings) const {
    const I2BOX& limits = frame.box;
    // A line that already touches such a sibling is widened without further tests, since holding
    // back a pixel would not part them.
    const bool is_free = avoids_siblings && !line_touches_flagged_sibling(line, region_, frame);
    I2BOX box = line;
    const auto move = [&](i16 I2BOX::*edge, i32 by, bool has_room) {
      if (!has_room) return;
      const i16 before = box.*edge;
      box.*edge = clamp_i16(before + by);
      // Each edge is tried and undone by itself, so a table on the right stops only the right
      // edge.
      if (is_free && line_touches_flagged_sibling(box, region_, frame)) box.*edge = before;
    };
    move(&I2BOX::x0, -1, line.x0 > limits.x0);
    move(&I2BOX::y0, -1, line.y0 > limits.y0);
    move(&I2BOX::x1, 1, line.x1 < limits.x1);
    move(&I2BOX::y1, 1, line.y1 < limits.y1);
    return box;
  }

  void box_underlines() {
    // Underlines may be held by the region or by anything around it. One that fits no line becomes
    // an ordinary rule only if it is the region's own; one held further up may still belong to
    // another text.
    for (POLY_BASE* node = &region_; node; node = node->parent)
      if (const POLY_REGN* around = as_region(node))
        for (ZONE_PART* part : around->rule_parts)
          if (part->kind == PART_UNDERLINE && !take_underline(*part) && around == &region_)
            part->kind = PART_HORIZONTAL;
  }

  bool take_underline(const ZONE_PART& part) {
    constexpr f64 NEAR = 0.33, MOST_WIDTH = 1.3;  // of the line
    LINE_REC* nearest = nullptr;
    i32 least = 0;
    const f64 height = (static_cast<f64>(part.p1.y) + part.p2.y) / 2;
    for (LINE_REC* record : region_.lines) {
      const I2BOX& box = record->box;
      const BK_LINE& line = blocking_of(*record);
      const bool is_inside = height >= box.y0 && height <= box.y1;
      const i32 distance =
          is_inside ? 0 : static_cast<i32>(std::abs(height - line.bottom_at((line.left + line.right) / 2)));
      if (distance < NEAR * box.height() && box.x1 > part.p1.x && box.x0 < part.p2.x &&
          part.box.width() < MOST_WIDTH * box.width() && (!nearest || distance < least))
        nearest = record, least = distance;
    }
    if (!nearest) return false;
    const I2BOX grown = I2BOX(nearest->box) |= part.box;
    // If the grown box would run into another text, the line keeps its size, yet the underline
    // still counts as taken.
    if (!reaches_into_other_text(grown)) nearest->box = grown;
    box_ |= nearest->box;
    return true;
  }

  bool reaches_into_other_text(const I2BOX& box) const {
    return std::ranges::any_of(texts_, [&](const POLY_REGN* other) {
      return other != &region_ && other->box.overlaps(box) &&
             std::ranges::any_of(other->lines, [&](const LINE_REC* line) {
               // The region's box is still the old one at this point. Lines of other texts that
               // overlapped it before are not held against the growth.
               return line->box.overlaps(box) && !line->box.overlaps(region_.box);
             });
    });
  }

  void box_rule_pieces() {
    for (const ZONE_PART* part : region_.rule_parts) {
      if (part->kind != PART_PIECE_HORIZONTAL) continue;
      for (LINE_REC* record : region_.lines) {
        const BK_LINE& line = blocking_of(*record);
        I2BOX& box = record->box;
        const f64 distance = std::abs(part->box.y0 - line.bottom_at((line.left + line.right) / 2));
        // The overlap is negative when the two lie apart, so its opposite is the gap. At a height
        // of 30 the gap must be under 60 and the distance from the line's bottom under 15.
        if (-box.h_overlap(part->box) >= 2 * box.height() || distance >= 0.5 * box.height()) continue;
        // The line grows first and the total after it. A later piece is measured from the widened
        // box and may be reached through this one.
        box_ |= box |= part->box;
        break;
      }
    }
  }

  // Lines that stand side by side get one common box. It grows from line to line, so each next
  // line is compared with the whole row so far, and is then copied back to the earlier ones. A
  // line flagged KEEP ends its row.
  void join_rows() const {
    for (LINE_REC* first = region_.lines.front(); first;) {
      LINE_REC* last = first;
      for (LINE_REC* next = region_.lines.get_next(last); next && !line_test_flags(*last, LINE_REC::KEEP);
           next = region_.lines.get_next(last)) {
        // To share the row, a line that reaches lower must start to the right and overlap by more
        // than half its height: at 30 pixels, 20 common rows are enough and 15 are not.
        const bool stands_below =
            next->box.y1 > last->box.y1 &&
            (next->box.x0 <= last->box.x1 || 2 * next->box.v_overlap(last->box) <= next->box.height());
        if (stands_below) break;
        next->box |= last->box;
        last = next;
      }
      for (; first != last; first = region_.lines.get_next(first)) first->box = last->box;
      first = region_.lines.get_next(last);
    }
  }

  // As far as lines may be widened: to the region's sides, where what is around the region leaves the room.
  void set_limits() const {
    if (is_fixed(region_)) {
      widen_to_polygon();
    } else {
      // This replaces the old outline, so the steps that compare with the region's former box have
      // to come before it.
      set_region_box(region_, box_);
      for (LINE_REC* line : region_.lines) line->extent = extent_between(box_.x0, box_.x1);
    }
    for (LINE_REC* line : region_.lines) line->region = &region_;
    const POLY_VECT* around = as_polygon(region_.parent);
    if (!around) return;
    POLY_SPAN_MAP map(*around, false);
    for (LINE_REC* line : region_.lines) {
      const i32 middle = (line->box.x0 + line->box.x1) / 2;
      const std::span<const i16> runs = map.row((line->box.y0 + line->box.y1) / 2);
      for (std::size_t i = 0; i + 1 < runs.size(); i += 2) {
        // The runs are pairs of start and end along the row at half the line's height. Only the
        // run around the line's middle counts; if there is none, the limits stay. Limits of 100 to
        // 500 in a run from 150 to 800 become 150 to 500.
        if (middle <= runs[i] || middle >= runs[i + 1]) continue;
        const i16 left = std::max(line->extent.left_limit, runs[i]);
        const i16 right = std::min(line->extent.right_limit, runs[i + 1]);
        if (left != line->extent.left_limit || right != line->extent.right_limit)
          region_set_flags(region_, POLY_REGN::PLAIN_BOX, false);
        line->extent = extent_between(left, right);
      }
    }
  }

  // A fixed region keeps its outline, and its lines are stretched to the widest part of it that
  // they cross. Rows outside the outline are skipped.
  void widen_to_polygon() const {
    POLY_SPAN_MAP map(region_, false);
    for (LINE_REC* line : region_.lines) {
      I2BOX& box = line->box;
      for (i32 y = box.y0; y <= box.y1; ++y)
        if (const std::span<const i16> runs = map.row(y); !runs.empty())
          box.x0 = std::min(box.x0, runs.front()), box.x1 = std::max(box.x1, runs.back());
      line->extent = extent_between(box.x0, box.x1);
    }
  }

  std::span<POLY_REGN* const> texts_;
  POLY_REGN& region_;
  FRAME_CONTENT& content_;
  I2BOX box_;  // of all lines
};

}  // namespace

bool line_touches_flagged_sibling(const I2BOX& line, const POLY_REGN& region, const POLY_BASE& node) {
  return std::ranges::any_of(node.children, [&](const POLY_BASE* child) {
    const POLY_REGN* sibling = as_region(child);
    return sibling && sibling != &region && region_test_flags(*sibling, POLY_REGN::KEEPS_BOX) &&
           sibling->box.overlaps(line);
  });
}

bool box_up_region(std::span<POLY_REGN* const> texts, POLY_REGN& region) {
  // A fresh cache for each call, because the tree may have changed since the last one.
  FRAME_CONTENT content;
  return TextBoxes(texts, region, content).box_up();
}

// --- Everything else ---

void box_up_nontext_region(POLY_REGN& region, u32 flags) {
  region_set_flags(region, POLY_REGN::CHANGED, false);
  region.lines.delete_all();

  // For these the region's own box is used even when it has children; others shrink or grow to
  // what their children cover.
  const bool stands_for_content =
      region_test_flags(region, POLY_REGN::OUTLINE_ONLY) || is_table(region) ||
      (flags & DECOMP_LAYERS && region.type == PICTURE_REGN) || region.block_state == STATE_YES ||
      (region_test_flags(region, POLY_REGN::VERTICAL_TEXT) && region_test_flags(region, POLY_REGN::INVERSE));
  I2BOX box;
  if (region.type == BOX_REGN) {
    for_each_vector(region, [&box](i32 x, i32 y, I2COORD) { box |= {clamp_i16(x), clamp_i16(y)}; });
  } else {
    const bool keeps_box = stands_for_content || region.children.empty();
    if (keeps_box) box = region.box;
    if (!keeps_box || region.type == PICTURE_REGN)
      for (const POLY_BASE* child : region.children) box |= child->box;
  }
  // A region whose block state is set keeps its outline and its flags; only its line is made anew.
  if (region.block_state != STATE_YES) {
    region_set_flags(region, POLY_REGN::PLAIN_BOX);
    const bool keeps_polygon =
        region.type == BOX_REGN || region_test_flags(region, POLY_REGN::OUTLINE_ONLY) || is_table(region);
    if (!keeps_polygon) set_region_box(region, box);
  }
  auto* line = new LINE_REC;
  line->box = box;
  line->region = &region;
  line->extent = extent_between(box.x0, box.x1);
  // The list owns the line from here on and deletes it when the region is boxed again.
  region.lines.append_at_end(line);
}

// --- All regions ---

std::unique_ptr<POLY_REGN> take_out_of_tree(POLY_REGN& region) {
  assert(region.parent);
  region.parent->children.unlink(&region);
  region.parent = nullptr;
  // Unlinking does not delete, so the returned pointer is now the sole owner. Plain pointers to
  // the region in other lists dangle once it goes.
  return std::unique_ptr<POLY_REGN>(&region);
}

namespace {

// What lies in the region goes to what is around it.
std::unique_ptr<POLY_REGN> dissolve_text(POLY_REGN& region) {
  POLY_BASE& parent = *region.parent;
  poly_add_children(parent, region.children);
  POLY_BASE* above = &parent;
  while (above && !as_region(above)) above = above->parent;
  // Rules go to the nearest region above, which need not be the direct parent. Without one they
  // stay with the dissolved text.
  if (above) as_region(above)->rule_parts.append_list(region.rule_parts);
  return take_out_of_tree(region);
}

bool is_in_picture(const POLY_REGN& region) {
  const POLY_REGN* parent = as_region(region.parent);
  return parent && (parent->type == GRAPHIC_REGN || parent->type == PICTURE_REGN);
}

}  // namespace

DISSOLVED Boxup(REGION_LIST& texts, REGION_LIST* others, bool one_line_regions, u32 flags) {
  DISSOLVED dissolved;
  REGION_LIST without_text;
  FRAME_CONTENT content;
  for (POLY_REGN* region : texts)
    if (!TextBoxes(texts, *region, content).box_up() && !region_test_flags(*region, POLY_REGN::FROM_ZONE) &&
        !is_fixed(*region))
      without_text.push_back(region);
  // Done in a second pass, because the first one walks the same list and its underline test looks
  // at the other texts. A text in a picture leaves the list but stays in the tree.
  for (POLY_REGN* region : without_text) {
    std::erase(texts, region);
    if (region->parent && !is_in_picture(*region)) dissolved.push_back(dissolve_text(*region));
  }
  if (others)
    std::erase_if(*others, [&](POLY_REGN* region) {
      // Asked after the texts are dissolved, as that can leave a region without children or give
      // it new ones. With one_line_regions nothing counts as empty.
      const bool is_empty = region->children.empty() && region->type != TABLE_REGN && region->type != BOX_REGN &&
                            region->block_state != STATE_YES && !one_line_regions && region->parent &&
                            !region_test_flags(*region, POLY_REGN::OUTLINE_ONLY);
      if (is_empty)
        dissolved.push_back(take_out_of_tree(*region));
      else
        box_up_nontext_region(*region, flags);
      return is_empty;
    });
  if (one_line_regions) renumber_regions(texts);
  return dissolved;
}

i32 compare_region_order(const POLY_REGN& a, const POLY_REGN& b) {
  // Compared rather than subtracted, since the numbers are unsigned and 2 minus 5 would wrap
  // around.
  return a.tidy_seq < b.tidy_seq ? -1 : a.tidy_seq > b.tidy_seq;
}

// Above comes before below, then left before right, then the higher top. This can run in a circle:
// of three texts rising like stairs to the right, each may precede its level neighbour on the
// right, while the highest precedes the lowest because they share no rows.
i32 compare_region_position(const POLY_REGN& a, const POLY_REGN& b) {
  if (a.box.y0 > b.box.y1) return 1;
  if (b.box.y0 > a.box.y1) return -1;
  if (a.box.x0 > b.box.x1) return 1;
  if (b.box.x0 > a.box.x1) return -1;
  return a.box.y0 - b.box.y0;
}

void renumber_regions(std::span<POLY_REGN* const> regions) {
  ISLIST<POLY_REGN> sorted;  // its sort ends on any comparison
  for (POLY_REGN* region : regions) sorted.push_front(region);
  // Position decides only between equal numbers. The result runs from 0 without gaps, so
  // neighbours in reading order differ by exactly one.
  sorted.sort([](const POLY_REGN& a, const POLY_REGN& b) {
    const i32 order = compare_region_order(a, b);
    return order != 0 ? order : compare_region_position(a, b);
  });
  u32 number = 0;
  for (POLY_REGN* region : sorted) region->tidy_seq = number++;
}

}  // namespace zenk
