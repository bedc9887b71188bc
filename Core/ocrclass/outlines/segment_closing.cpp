/*
 * Rebuilds closed chain-coded outlines from the loose pieces that a cut leaves on each of its
 * sides. A piece holds steps and chop points, and its partner marks where it stops; ends are taken
 * in pairs along the cut, joining pieces until one meets its own partner and closes. The closed
 * outlines then get the old outline's marks and children, and chop links are turned to the new
 * points before the results are handed out. Separately, steps of a line that have no ink beside
 * them can be counted.
 */
#include "Core/ocrclass/outlines/segment_closing.h"

#include <algorithm>
#include <cstdlib>
#include <utility>
#include <vector>

#include "Core/ocrclass/outlines/chop_lists.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/outlines/outline_nesting.h"

namespace zenk {

namespace {

// Marks that tell about the ink, and so hold for its pieces.
constexpr u16 OF_THE_INK = poly_mask(POLY_CLUMP) | poly_mask(POLY_PPARSED) | poly_mask(POLY_COLOR) |
                           poly_mask(POLY_NOTRULE) | poly_mask(POLY_HOLE) | poly_mask(POLY_MASKED) |
                           poly_mask(POLY_UNDERLINED);

// Leads the piece from its end straight to a point.
void lead_to(OUTLINE_SEGMENT& piece, I2COORD point) {
  // The partner's start is where the piece stops, so the partner must still be attached and alive
  // here.
  const I2COORD gap = point - piece.partner->start;
  if (gap == I2COORD{}) return;
  std::vector<u8> way;
  append_straight_steps(gap, way);
  piece.steps.append(way);
}

// The first end behind `end` that it can be connected to.
OUTLINE_SEGMENT* next_of_other_kind(const SEGMENT_LIST& list, const OUTLINE_SEGMENT& end) {
  OUTLINE_SEGMENT* other = list.get_next(&end);
  while (other && other->is_piece() == end.is_piece()) other = list.get_next(other);
  return other;
}

}  // namespace

// Members are set in the order of their declaration: area_ and inverse_ read page_. Without a
// one-bit page inverse_ stays false, as the bitmap drawn later shows ink as set bits.
LINE_INK::LINE_INK(const POLY_STEP& outline, const PIXELS& page)
    : outline_(&outline),
      page_(page.bits_per_pixel() == 1 ? &page : nullptr),
      area_(page_ ? I2BOX(0, 0, page.x_size(), page.y_size()) : outline.box),
      inverse_(page_ && poly_test_flag(outline, POLY_INVERSE)) {}

i32 LINE_INK::bare_steps(I2COORD from, std::span<const u8> way) {
  if (!page_) {
    // Without memory for the bitmap, no step counts as bare.
    if (!drawn_.allocate(area_.width(), area_.height(), 1, 300, 300)) return 0;
    const auto draw = [&](const POLY_STEP& part) {
      outline_draw_into_pixels(part, part.box.x0 - area_.x0, part.box.y0 - area_.y0, drawn_);
    };
    draw(*outline_);
    for (const POLY_BASE* child : outline_->children)
      if (const POLY_STEP* hole = as_outline(child)) draw(*hole);
    // Parity leaves the holes bare: a pixel in a hole is enclosed twice, by the hole and by the
    // outline.
    pixels_parity_fill(drawn_);
    page_ = &drawn_;
  }
  const auto is_ink = [&](i32 x, i32 y) {
    x -= area_.x0, y -= area_.y0;
    const bool is_inside = x >= 0 && y >= 0 && x < area_.width() && y < area_.height();
    // The leftmost pixel is the highest bit of its byte: x = 10 shifts by 2 and so tests 0x20.
    // Pixels off the bitmap are bare for inverse outlines too, since the range test comes first.
    return is_inside && ((*page_->image_data(x, y) << x % 8 & 0x80) != 0) != inverse_;
  };
  i32 x = from.x, y = from.y, bare = 0;
  for (const u8 code : way) {
    const I2COORD step = step_vector(code);
    // Steps run along the borders between pixels. From (5, 3) to (4, 3) the pixels on either side
    // are (4, 3) and (4, 2).
    const i32 left = std::min(x, x + step.x), top = std::min(y, y + step.y);
    bare += !is_ink(left, top) && !(step.x ? is_ink(left, top - 1) : is_ink(left - 1, top));
    x += step.x, y += step.y;
  }
  return bare;
}

void join_segments(OUTLINE_SEGMENT& piece, OUTLINE_SEGMENT& next) {
  lead_to(piece, next.start);
  // Taken after the gap is bridged, so that its steps count too: with 5 steps and a gap of 2,
  // index 3 of `next` becomes 10.
  const auto shift = static_cast<i32>(piece.steps.size());
  for (CHOP_PT* chop : next.chops) chop->index += shift;
  piece.chops.append_list(next.chops);
  // The shorter chain is copied into the longer one. Either way the steps of `piece` come first
  // and the result ends up in `piece`.
  if (piece.steps.size() >= next.steps.size()) {
    piece.steps.append(next.steps.codes());
  } else {
    next.steps.prepend(piece.steps.codes());
    std::swap(piece.steps, next.steps);
  }
}

std::unique_ptr<POLY_STEP> close_segment(OUTLINE_SEGMENT& piece) {
  lead_to(piece, piece.start);
  auto outline = std::make_unique<POLY_STEP>();
  // The chain may keep fewer steps than it was given; the chop indices still count all of them, so
  // the difference goes along.
  const auto steps = static_cast<i32>(piece.steps.size());
  const i32 kept = outline_set_chain(*outline, piece.start, piece.steps.codes());
  outline_sort_chops(*outline, piece.chops, steps - kept);
  return outline;
}

std::unique_ptr<POLY_STEP> connect_segments(OUTLINE_SEGMENT* a, OUTLINE_SEGMENT* b) {
  if (!a->is_piece()) std::swap(a, b);
  // `start` is now the piece and `end` the mark where one stops, whatever order they came in. Both
  // are deleted on return.
  const std::unique_ptr<OUTLINE_SEGMENT> start(a), end(b);
  if (start->partner == end.get()) return close_segment(*start);
  OUTLINE_SEGMENT* before = end->partner;
  if (!before || !start->partner) return nullptr;
  // `before` is the piece that stops at `end`. It takes the steps first and the end mark of
  // `start` after that, because joining still reads the old mark.
  join_segments(*before, *start);
  before->partner = std::exchange(start->partner, nullptr);
  before->partner->partner = before;
  end->partner = nullptr;
  return nullptr;
}

void segments_to_outline_list(SEGMENT_LIST& segments, POLY_LIST& out) {
  while (OUTLINE_SEGMENT* end = segments.front()) {
    OUTLINE_SEGMENT* other = next_of_other_kind(segments, *end);
    if (!other) break;
    // Both leave the list first, because connecting deletes them.
    segments.unlink(end);
    segments.unlink(other);
    if (std::unique_ptr<POLY_STEP> outline = connect_segments(end, other)) out.append_at_end(outline.release());
  }
  segments.delete_all();
}

void segment_list_relink(POLY_STEP& outline, std::span<const POLY_BASE* const> cut) {
  // The old points are read here for their outline and copy, so the cut outlines must still exist.
  const auto moved = [&](CHOP_PT* chop) {
    const bool was_cut = chop && std::binary_search(cut.begin(), cut.end(), chop->outline, std::less<>());
    return was_cut ? chop->copy : chop;
  };
  poly_tree_visit(outline, [&](POLY_BASE& node) {
    if (POLY_STEP* piece = as_outline(&node))
      for (CHOP_PT* chop : piece->chops) {
        chop->partner = moved(chop->partner);
        chop->next_chop = moved(chop->next_chop);
      }
  });
}

bool segments_close_into_outlines(POLY_STEP& outline, std::span<POLY_STEP* const> opened, SEGMENT_LIST& left,
                                  SEGMENT_LIST& right, POLY_LIST& left_out, POLY_LIST& right_out) {
  POLY_LIST sides[2], inside;
  segments_to_outline_list(left, sides[0]);
  segments_to_outline_list(right, sides[1]);
  std::vector<POLY_STEP*> made;
  bool valid = true;
  for (POLY_LIST& side : sides) {
    for (DLIST_ITERATOR<POLY_BASE> at(side); *at;) {
      valid = valid && !poly_test_flag(**at, POLY_INVALID);
      // An outline whose inverse flag differs from the old one's bounds no part but lies within
      // one, so it waits in `inside` for a parent. Each side must keep at least one of the same
      // kind.
      if (poly_test_flag(**at, POLY_INVERSE) != poly_test_flag(outline, POLY_INVERSE)) {
        inside.append_at_end(at.remove());
      } else {
        made.push_back(as_outline(*at));
        ++at;
      }
    }
    valid = valid && !side.empty();
  }
  // The old outline's children have not been moved yet, so turning back is still possible here.
  if (!valid) {
    outline_chops_unlink(outline);
    return false;
  }

  std::vector<const POLY_BASE*> cut(opened.begin(), opened.end());
  std::sort(cut.begin(), cut.end(), std::less<>());
  for (DLIST_ITERATOR<POLY_BASE> at(outline.children); *at;) {
    if (std::binary_search(cut.begin(), cut.end(), *at, std::less<>()))
      ++at;
    else
      inside.append_at_end(at.remove());
  }

  // Small outlines first: one may lie in a hole of another.
  std::stable_sort(made.begin(), made.end(),
                   [](const POLY_STEP* a, const POLY_STEP* b) { return std::abs(a->area) < std::abs(b->area); });
  // The last and largest piece takes all that remains without a test, so no child is left over.
  for (POLY_STEP* piece : made) {
    piece->parent = outline.parent;
    piece->flags = static_cast<u16>(piece->flags | (outline.flags & OF_THE_INK) | poly_mask(POLY_CHOP));
    piece->colour = outline.colour;
    piece->chops_postponed = outline.chops_postponed;
    DLIST<POLY_BASE> found;
    if (piece == made.back())
      found.append_list(inside);
    else if (!inside.empty())
      outline_nest_dlist_into(*piece, inside, found);
    poly_add_children(*piece, found);
  }

  // Islands in opened holes come out as well.
  std::vector<POLY_STEP*> pieces = made;
  for (POLY_STEP* hole : opened)
    if (hole != &outline)
      for (POLY_BASE* node : hole->children)
        if (POLY_STEP* island = as_outline(node)) pieces.push_back(island);
  // Separate passes, as a chop point may link to one on another piece: all links are turned before
  // the first check, and chops are dropped only after the last.
  for (POLY_STEP* piece : pieces) segment_list_relink(*piece, cut);
  for (POLY_STEP* piece : pieces) segment_check_chop_partners(*piece, false);
  for (POLY_STEP* piece : pieces) outline_tree_drop_chops(*piece);
  left_out.append_list(sides[0]);
  right_out.append_list(sides[1]);
  return true;
}

}  // namespace zenk
