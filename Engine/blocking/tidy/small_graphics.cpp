/*
 * Sorts out regions by their size and content, with limits that follow the resolution. Small boxes
 * give their children to their parent, small or nearly empty graphics turn into noise, and strips
 * of text are ended. In a separate step, small graphics that touch exactly one text are hung below
 * it in the tree, and the rules around them go. Lists and tree are kept in step here: what is
 * deleted or absorbed leaves the list in the same pass, while noise leaves the list but stays in
 * the tree.
 */
#include "Engine/blocking/tidy/small_graphics.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/polygon_areas.h"

namespace zenk {

namespace {

bool is_graphic(const POLY_REGN& region) { return region.type == GRAPHIC_REGN || region.type == PICTURE_REGN; }
// Text that may stand upright is asked about later.
bool may_change(const POLY_REGN& region) {
  return region.block_state != STATE_YES && !region_test_flags(region, POLY_REGN::VERTICAL_TEXT);
}

// Needs a parent. The children change hands before the box is unlinked and ended, and the caller
// must drop its own pointer to the box.
void dissolve(POLY_REGN& box) {
  POLY_BASE& parent = *box.parent;
  poly_add_children(parent, box.children);
  parent.children.unlink(&box);
  delete &box;
}

// The search box is one pixel higher at both ends, so that neighbours which only touch are met;
// one counts when its edge falls exactly on this one's, as when one ends at y 100 and the next
// begins there.
bool is_slice(i32 place, const BoxIndex& graphics) {
  const I2BOX box = graphics[place];
  bool found = false;
  graphics.for_each(I2BOX(box.x0, box.y0 - 1, box.x1, box.y1 + 1), [&](i32 other) {
    found = other != place && (graphics[other].y1 == box.y0 || graphics[other].y0 == box.y1);
    return !found;
  });
  return found;
}

// The specks must add up to less than a hundredth of the region: with an area of 5000 the limit is
// 50, so three of 20 are too many. A region of 100 or more without children passes as well.
bool holds_only_specks(const POLY_REGN& region) {
  constexpr i32 LARGEST = 20;  // pixels
  i64 sum = 0;
  for (const POLY_BASE* child : region.children) {
    if (child->kind != POLYT_STEP || std::abs(child->area) > LARGEST) return false;
    sum += std::abs(child->area);
  }
  return sum < std::abs(region.area / 100);
}

}  // namespace

void region_clean_step(std::vector<POLY_REGN*>& texts, std::vector<POLY_REGN*>& others, i32 x_res, i32 y_res,
                       CLEAN_OPTIONS options) {
  if (!options.legal_pleading && !options.is_lenient) remove_thin_text_regions(texts, x_res, y_res);
  cleanup_small_regions(others, x_res, y_res);
}

void cleanup_small_regions(std::vector<POLY_REGN*>& regions, i32 x_res, i32 y_res) {
  // At 300 dots per inch: 100, 90, 150 and 150 pixels.
  const i32 narrow = x_res / 3, low = 3 * y_res / 10, box_width = x_res / 2, box_height = y_res / 2;
  std::erase_if(regions, [&](POLY_REGN* region) {
    const bool is_small = region->box.width() < box_width && region->box.height() < box_height;
    if (region->type != BOX_REGN || !is_small || !may_change(*region) || !region->parent) return false;
    dissolve(*region);
    return true;
  });

  // Built after the boxes have left, because the index goes by places in `regions`, which must not
  // shift from here on.
  BoxIndex graphics;
  graphics.assign(static_cast<i32>(regions.size()), [&regions](i32 i) {
    const POLY_REGN& region = *regions[i];
    return is_graphic(region) ? region.box : I2BOX();
  });
  for (std::size_t i = 0; i < regions.size(); ++i) {
    POLY_REGN& region = *regions[i];
    if (!is_graphic(region) || !may_change(region)) continue;
    const bool is_frame = region_test_flags(region, POLY_REGN::FRAME);
    const bool is_small = !is_frame && (region.box.width() < narrow ||
                                        (region.box.height() < low && !is_slice(static_cast<i32>(i), graphics)));
    if (!is_small && !holds_only_specks(region)) continue;
    region.type = NOISE_REGN;
    // Noise no longer counts as a neighbour, so a low slice further on in the list can't be kept
    // for its sake.
    graphics.set(static_cast<i32>(i), I2BOX());
  }
  std::erase_if(regions, [](const POLY_REGN* region) { return region->type == NOISE_REGN; });
}

void remove_thin_text_regions(std::vector<POLY_REGN*>& texts, i32 x_res, i32 y_res) {
  const i32 widest = static_cast<i32>(x_res * 0.065);
  std::erase_if(texts, [&](POLY_REGN* region) {
    const i32 width = region->box.width(), height = region->box.height();
    // At 300 dots per inch: under 5 wide and over 10 high, under 10 wide and over 60 high, or
    // under 19 wide and more than fifty times as high; a strip of 18 must be at least 950 high.
    const bool is_thin = (width < x_res / 60 && height > y_res / 30) || (width < x_res / 30 && height > y_res / 5) ||
                         (width < widest && width < height / 50);
    if (!is_thin || region->text_state == STATE_YES || !region->parent) return false;
    region->parent->children.unlink(region);
    delete region;
    return true;
  });
}

// --- Graphics that belong to a text ---

namespace {

POLY_REGN* only_text_at(const std::vector<POLY_REGN*>& texts, const I2BOX& box) {
  POLY_REGN* found = nullptr;
  for (POLY_REGN* text : texts) {
    if (!text->box.overlaps(box)) continue;
    if (found) return nullptr;
    found = text;
  }
  return found;
}

bool encloses(const POLY_REGN& region, const POLY_BASE& node) {
  const POLY_BASE* around = node.parent;
  while (around && around != &region) around = around->parent;
  return around != nullptr;
}

// Two lines of which one goes on where the other ends: the graphic stands between them.
bool parts_lines(const POLY_REGN& text, const I2BOX& graphic) {
  const LINE_REC* before = nullptr;
  for (const LINE_REC* line : text.lines) {
    if (line->box.y1 < graphic.y0) continue;
    if (line->box.y0 > graphic.y1) return false;
    if (before && before->box.h_overlap(line->box) <= 0) return true;
    before = line;
  }
  return false;
}

// Only upright steps that leave the top edge or arrive at it grow. With the top at 50 and `by` 20,
// a step of 100 down becomes 120, one of 100 up becomes 120 up, and a start at 50 moves to 30. The
// top stops at 0.
void raise_top(POLY_REGN& region, i32 by) {
  const i32 top = region.box.y0, rise = top - std::max(0, top - by);
  std::vector<I2COORD> steps = region.points;
  std::size_t i = 0;
  for_each_vector(region, [&](i32, i32 y, I2COORD step) {
    if (step.x == 0 && step.y > 0 && y == top) steps[i].y = clamp_i16(step.y + rise);
    if (step.x == 0 && step.y < 0 && y + step.y == top) steps[i].y = clamp_i16(step.y - rise);
    ++i;
  });
  I2COORD start = region.start;
  if (start.y == top) start.y = clamp_i16(top - rise);
  vect_set_points(region, start, std::move(steps));
}

bool absorb(POLY_REGN& text, POLY_REGN& graphic) {
  constexpr i32 MARGIN = 4;
  const I2BOX box = graphic.box;
  // A graphic around the text can't become its child, as the tree would then run in a circle.
  if (!graphic.parent || encloses(graphic, text) || parts_lines(text, box) ||
      std::abs(vect_area_in_box(text, box)) < std::abs(graphic.area) / 3)
    return false;
  if (!text.box.contains(box)) {
    // Once the three other sides are tested, the graphic can only stick out at the top, by at most
    // half its height. A text in STATE_YES takes the graphic but keeps its outline.
    const i32 above = text.box.y0 - box.y0;
    if (box.x0 < text.box.x0 || box.x1 > text.box.x1 || box.y1 > text.box.y1 || above > box.height() / 2) return false;
    if (text.text_state != STATE_YES) raise_top(text, above);
  }
  graphic.parent->children.unlink(&graphic);
  poly_set_parent(graphic, &text);
  text.children.push_front(&graphic);
  I2BOX around = box;
  around.outset(MARGIN);
  remove_parts_in_box(&text, around);
  return true;
}

}  // namespace

void absorb_small_graphics(const std::vector<POLY_REGN*>& texts, std::vector<POLY_REGN*>& others, i32 x_res,
                           i32 y_res) {
  std::erase_if(others, [&](POLY_REGN* region) {
    if (!is_graphic(*region) || !may_change(*region) || region->box.width() >= x_res || region->box.height() >= y_res)
      return false;
    POLY_REGN* const text = only_text_at(texts, region->box);
    return text && absorb(*text, *region);
  });
}

void remove_parts_in_box(POLY_BASE* node, const I2BOX& box) {
  for (; node; node = node->parent) {
    POLY_REGN* const region = as_region(node);
    if (!region) continue;
    for (DLIST_ITERATOR part(region->rule_parts); *part;) {
      if (box.contains(part->box))
        delete part.remove();
      else
        ++part;
    }
  }
}

}  // namespace zenk
