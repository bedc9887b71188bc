/*
 * Traces a bitmap and hangs the contours as outlines into a tree, below the regions of a page or
 * in a new clump. Bitmaps of 8 bits are traced once, as areas of colour below the first node of
 * the list; for those with fewer bits, each region that may hold outlines is traced on its own,
 * from inside to outside, if need be on a copy that holds just its part of the ink. Nodes are made
 * on the condition that a contour comes after the one that encloses it, since parents are given as
 * places in the same array. The copy is shared by all regions, so one region must be traced before
 * the next is cut out.
 */
#include "Core/ocrclass/outlines/image_outlines.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/polygon_spans.h"
#include "host/base/log.h"
#include "host/base/wanted_files.h"
#include "host/image/image_ops.h"
#include "host/page/page.h"
#include "host/page/page_descriptor.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

// --- From contours to nodes ---

bool is_cancelled() { return engine_state().cancelled(); }

// No print has so many: the smallest contours go, with all that lies inside, until few enough are left. Nodes take ten
// times the memory of contours.
void drop_smallest(ContourTree& tree) {
  constexpr std::size_t MOST = 2'000'000;
  if (tree.contours.size() <= MOST) return;
  std::vector<i32> areas(tree.contours.size());
  std::ranges::transform(tree.contours, areas.begin(), &Contour::area);
  // As many areas as MOST stand from here to the end once they are partitioned. Contours as small
  // as this one go too, so fewer than MOST remain: were MOST 3, areas 1, 2, 2, 5, 9 would give 2
  // as the least and leave 5 and 9.
  const auto least = areas.end() - MOST;
  std::ranges::nth_element(areas, least);
  // Must differ from the negative number of a contour without a parent, or the content of a
  // dropped contour would come out on top.
  constexpr i32 GONE = -2;
  std::vector<i32> places(tree.contours.size(), GONE);
  std::size_t kept = 0;
  for (std::size_t i = 0; i < places.size(); ++i) {
    Contour contour = tree.contours[i];
    // Parents come first, so their new place is known here. A parent that has gone hands GONE on,
    // and through `places` it reaches all descendants.
    if (contour.parent >= 0) contour.parent = places[contour.parent];
    if (contour.area <= *least || contour.parent == GONE) continue;
    places[i] = static_cast<i32>(kept);
    // `kept` never exceeds `i`, so no contour is overwritten before it is read.
    tree.contours[kept++] = contour;
  }
  tree.contours.resize(kept);
}

// A node stands at least one higher than its highest child: a child of height 3 lifts its parent
// to 4 or more. Heights stop at 255, the most a u8 holds, and are never lowered here.
void raise_parent(const POLY_BASE& node) {
  if (node.parent) node.parent->height = std::max(node.parent->height, static_cast<u8>(std::min(node.height + 1, 255)));
}

// Makes an outline of each contour. Those with none around them go into `list`, ahead of `before` (null: to the end),
// with `parent` as their parent; the others hang below what encloses them. They come back in the order of the contours.
std::vector<POLY_STEP*> hang_contours(const ContourTree& tree, POLY_BASE* parent, DLIST<POLY_BASE>& list,
                                      POLY_BASE* before) {
  constexpr std::size_t OUTLINES_AT_ONCE = 4096;  // between two looks whether the job goes on
  std::vector<POLY_STEP*> outlines;
  outlines.reserve(tree.contours.size());
  for (const Contour& contour : tree.contours) {
    // Stopping between two contours leaves a sound tree, since the parents of all outlines made so
    // far exist. The result is then shorter than the list of contours.
    if (outlines.size() % OUTLINES_AT_ONCE == 0 && is_cancelled()) break;
    auto* outline = new POLY_STEP;
    // Outlines and contours have the same places, so a contour's parent number finds its outline
    // directly.
    POLY_STEP* around = contour.parent < 0 ? nullptr : outlines[contour.parent];
    if (around)
      around->children.append_at_end(outline);
    else if (before)
      list.insert_before(before, outline);
    else
      list.append_at_end(outline);
    outline_from_contour(*outline, tree, contour);
    outline->parent = around ? around : parent;
    outlines.push_back(outline);
  }
  // What lies inside comes later, so that every height is known when it is asked for.
  for (std::size_t i = outlines.size(); i-- > 0;) raise_parent(*outlines[i]);
  // The loop above has raised `parent` itself; this carries the change on to its ancestors.
  for (const POLY_BASE* node = parent; node; node = node->parent) raise_parent(*node);
  return outlines;
}

// --- What is traced for a region ---

bool is_filling_method_without_text(i32 method) { return method == 3 || method == 11; }

// What the page's zones leave in; nothing when that is everything.
std::optional<CImage> page_zone_mask(const PIXELS& bitmap) {
  CPage* page = bitmap.get_cpage();
  if (!page) return {};
  const u32 descriptor = page->GetPageDescriptor() & KINDS;
  const bool has_zones = page->UserZoneCount() > 0 || page->OCRZoneCount() > 0;
  if (descriptor == PLAIN_PAGE && !has_zones) return {};

  std::optional<CImage> mask(std::in_place);
  if (!mask->Create(bitmap.x_size(), bitmap.y_size(), 1)) return {};
  // For ZONES_ONLY this is left out, so that only zones painted in below let ink through.
  if (descriptor != ZONES_ONLY) mask->SetRect(nullptr);
  const auto paint = [&](const CZone& zone, bool in) {
    for (const tagRECT& rect : zone.rects) in ? mask->SetRect(&rect) : mask->ClearRect(&rect);
  };
  // Later kinds win where zones overlap: automatic ones, pictures, text and tables, and last what is not to be read.
  const auto each = [&](auto&& wanted, auto&& in) {
    for (int i = 0; i < page->UserZoneCount(); ++i)
      if (const CZone& zone = page->UserZone(i); wanted(zone.type)) paint(zone, in(zone));
  };
  const auto yes = [](const CZone&) { return true; };
  const auto no = [](const CZone&) { return false; };
  const auto has_text = [](const CZone& zone) {
    // Tables count as text whatever their filling method; a flow zone with method 3 or 11 is
    // painted out.
    return zone.type == WT_TABLE || !is_filling_method_without_text(zone.filling_method);
  };
  each([](i32 type) { return type == WT_AUTO; }, yes);
  each([](i32 type) { return type == WT_GRAPHIC; }, no);
  each([](i32 type) { return type == WT_TABLE || type == WT_FLOW; }, has_text);
  each([](i32 type) { return type == WT_IGNORE || type >= WT_VERTTEXT; }, no);
  // These zones can only take away: one with text does not bring back what the user's zones have
  // left out.
  for (int i = 0; i < page->OCRZoneCount(); ++i)
    if (const CZone& zone = page->OCRZone(i); zone.type == WT_FLOW && !has_text(zone)) paint(zone, false);
  return mask;
}

// A copy of the parts of a bitmap that belong to one region. The buffer serves all regions of an image.
class CUT_OUT {
 public:
  explicit CUT_OUT(const PIXELS& bitmap) : bitmap_(bitmap) {}

  // Valid until the next call.
  const PIXELS& of(const POLY_VECT& region) {
    const I2BOX rows = prepare(region.box);
    POLY_SPAN_MAP map(region, true);
    for (i32 y = rows.y0; y < rows.y1; ++y) {
      // The spans come as pairs of start and end, the end not included; a last value without a
      // partner is passed over.
      const std::span<const i16> spans = map.row(y);
      for (std::size_t i = 0; i + 1 < spans.size(); i += 2) copy({spans[i], y, spans[i + 1], y + 1});
    }
    return pixels_;
  }
  // Takes the region's rows in full width and does not look at its polygon; load_region passes the
  // box on to the tracing. The two bitmaps may differ in stride, hence the smaller one.
  const PIXELS& of(const POLY_VECT& region, const CImage& mask) {
    const I2BOX rows = prepare(region.box);
    const i32 bytes = std::min(bitmap_.bytes_per_line(), mask.stride);
    for (i32 y = rows.y0; y < rows.y1; ++y) {
      u8* to = pixels_.image_data(0, y);
      const u8 *from = bitmap_.image_data(0, y), *in = mask.row(y);
      for (i32 i = 0; i < bytes; ++i) to[i] = from[i] & in[i];
    }
    return pixels_;
  }

 private:
  I2BOX prepare(const I2BOX& box) {
    // The buffer is made at the first need, so a page of plain boxes without a mask does without
    // it.
    if (pixels_.empty()) {
      const i32 stride = bitmap_.bytes_per_line();
      buffer_.resize(static_cast<std::size_t>(stride) * static_cast<std::size_t>(bitmap_.y_size()));
      pixels_.assign(bitmap_.x_size(), bitmap_.y_size(), stride, 1, buffer_.data(), false, bitmap_.x_resolution(),
                     bitmap_.y_resolution());
    }
    // Clears just the rows that the previous region has filled. This must come before `used_` is
    // replaced, as copy() adds bits and would otherwise leave the ink of one region in the next.
    for (i32 y = used_.y0; y < used_.y1; ++y)
      std::memset(pixels_.image_data(0, y), 0, static_cast<std::size_t>(pixels_.bytes_per_line()));
    return used_ = I2BOX(0, std::max<i32>(box.y0, 0), bitmap_.x_size(), std::min<i32>(box.y1, bitmap_.y_size()));
  }
  // Only the columns are limited here; prepare() has already limited the rows.
  void copy(const I2BOX& box) {
    copy_bit_rect(pixels_.image_data(), bitmap_.image_data(), bitmap_.bytes_per_line(),
                  {std::max<i32>(box.x0, 0), box.y0, std::min<i32>(box.x1, bitmap_.x_size()), box.y1});
  }

  const PIXELS& bitmap_;
  std::vector<u8> buffer_;
  PIXELS pixels_;
  I2BOX used_{0, 0, 0, 0};
};

// Such a region fills its box and can be traced on the bitmap itself. A box of 100 by 50 needs an
// area of 5000 with either sign; a triangle in it has 2500 and must be cut out.
bool is_plain_box(const POLY_VECT& region) {
  return region.children.empty() && region.count <= 4 &&
         region.box.width() * region.box.height() == std::abs(region.area);
}

bool may_hold_outlines(const POLY_REGN& region) {
  return region.text_state != STATE_NO || region.table_state != STATE_NO || region.block_state == STATE_UNDECIDED;
}

// --- Frames ---

// Deletes the hole that a framed region leaves in the ink around it: its content belongs to the region.
void remove_frame_outline(POLY_BASE& node, const POLY_REGN& framed) {
  constexpr i32 NEAR = 8;  // pixels between the corners of frame and region
  const auto areas_differ = [](const POLY_BASE& a, const POLY_BASE& b) {
    const i64 difference = std::abs(static_cast<i64>(a.area)) - std::abs(static_cast<i64>(b.area));
    return std::abs(difference) > 16 * (b.box.width() + b.box.height());
  };
  // For a region at (100,100)->(300,200), the hole must enclose (108,108)->(292,192) and lie
  // within (92,92)->(308,208).
  I2BOX inner = framed.box;
  inner.outset(-NEAR);
  I2BOX outer = framed.box;
  outer.outset(NEAR);
  POLY_BASE* frame = nullptr;
  // Whatever does not enclose `inner` is left out with all below it, since the frame is looked for
  // only along nodes that do. `node` itself is entered but is no candidate, so a frame that is
  // found has a parent.
  poly_tree_visit(node, [&](POLY_BASE& n) {
    if (frame) return false;
    if (&n == &node) return true;
    if (&n == &framed || !n.box.contains(inner)) return false;
    const bool is_frame = n.kind == POLYT_STEP && poly_test_flag(n, POLY_INVERSE) && outer.contains(n.box) &&
                          areas_differ(n, node) && !areas_differ(n, framed);
    if (is_frame) frame = &n;
    return true;
  });
  if (!frame) return;
  // Taken out of its parent's list first, so that the list does not keep a deleted node.
  frame->parent->children.unlink(frame);
  delete frame;
}

void load_region(const PIXELS& bitmap, POLY_REGN& region, const CImage* mask, CUT_OUT& cut_out) {
  ZENK_LOG(LOG_PAGE_PARSE, 6, "block coords: %d, %d, %d, %d\n", region.box.x0, region.box.y0, region.box.x1,
           region.box.y1);
  if (!may_hold_outlines(region)) return;
  // The mask takes precedence over the polygon. A plain box needs no copy.
  const PIXELS& ink = mask ? cut_out.of(region, *mask) : is_plain_box(region) ? bitmap : cut_out.of(region);
  ContourTree contours = ImageSegmentContour(ink, &region.box, is_cancelled);
  drop_smallest(contours);
  hang_contours(contours, &region, region.children, region.children.front());

  // Collected beforehand, because removing a frame changes the list that is being read.
  std::vector<POLY_REGN*> framed;
  for (POLY_BASE* child : region.children)
    if (POLY_REGN* inside = as_region(child); inside && region_test_flags(*inside, POLY_REGN::FRAME))
      framed.push_back(inside);
  for (const POLY_REGN* inside : framed) remove_frame_outline(region, *inside);
}

// --- Grey and colour pages ---

constexpr u8 MASKED_COLOUR = 254;  // stands for what the page's zones leave out

// Ink and paper are areas alike: an outline for each, with its colour, and one for each hole.
void load_colour_outlines(const PIXELS& bitmap, POLY_BASE& region, const CImage* mask) {
  // Declared ahead of `cut`, which is assigned from it, and kept to the end because the colours
  // are read from `pixels` after tracing.
  CImage masked;
  const PIXELS* pixels = &bitmap;
  PIXELS cut;
  if (mask) {
    if (!masked.Create(bitmap.x_size(), bitmap.y_size(), 8)) return;
    if (const CImage* image = bitmap.get_cimage()) masked.SetPalette(image->GetPaletteAddress());
    for (i32 y = 0; y < masked.height; ++y) {
      const u8 *from = bitmap.image_data(0, y), *in = mask->row(y);
      // The leftmost pixel is the highest bit: x = 10 is found in byte 1, shifted down by 5.
      for (i32 x = 0; x < masked.width; ++x) masked.row(y)[x] = in[x / 8] >> (7 - x % 8) & 1 ? from[x] : MASKED_COLOUR;
    }
    cut.assign(masked);
    pixels = &cut;
  }
  ContourTree contours = ImageSegmentColor(*pixels, &region.box, is_cancelled);
  drop_smallest(contours);
  const std::vector<POLY_STEP*> outlines = hang_contours(contours, &region, region.children, region.children.front());
  // Counts outlines, not contours, as a cancelled job has made fewer of them. Their places still
  // agree, because drop_smallest has run before the outlines were made.
  for (std::size_t i = 0; i < outlines.size(); ++i) {
    const Contour& contour = contours.contours[i];
    POLY_STEP& outline = *outlines[i];
    if (contour.hole)
      poly_set_flag(outline, POLY_HOLE);
    else if (const u8 colour = colour_within(*pixels, contour); colour == MASKED_COLOUR)
      poly_set_flag(outline, POLY_MASKED);
    else
      poly_set_color(outline, colour);
    poly_set_flag(outline, POLY_NOTRULE);
  }
}

}  // namespace

POLY_REGN& region_from_box(i32 width, i32 height, POLY_LIST& list) {
  auto* region = new POLY_REGN;
  vect_set_size(*region, width, height);
  // The children are taken from the list before the region joins it; the other way round it would
  // be offered to itself as a child.
  poly_add_children(*region, list);
  list.append_at_end(region);
  return *region;
}

// Unlike region_from_box, leaves the nodes already in the list as siblings of the new region.
POLY_REGN& region_from_rect(const I2BOX& box, POLY_LIST& list) {
  auto* region = new POLY_REGN;
  list.append_at_end(region);
  vect_set_box(*region, box);
  return *region;
}

void load_outlines_into_tree(const PIXELS& bitmap, DLIST<POLY_BASE>& list, bool zone_mask) {
  if (_save_image_file_in_cot.is_set())
    tell_unless(bitmap.write_file(_save_image_file_in_cot.value) == 0, _save_image_file_in_cot.value);
  if (bitmap.empty() || bitmap.bits_per_pixel() > 8) return;
  const std::optional<CImage> mask = zone_mask ? page_zone_mask(bitmap) : std::nullopt;
  if (bitmap.bits_per_pixel() == 8) {
    if (!list.empty()) load_colour_outlines(bitmap, *list.front(), mask ? &*mask : nullptr);
    return;
  }

  struct REGION_TO_LOAD {
    POLY_REGN* region;
    bool is_top;
  };
  // Gathered before any tracing, because load_region adds outlines to the very lists that are
  // visited here. Only regions are entered, and only those at the top get the zone mask.
  std::vector<REGION_TO_LOAD> regions;
  for (POLY_BASE* node : list)
    poly_tree_visit(*node, [&](POLY_BASE& n) {
      if (POLY_REGN* region = as_region(&n)) regions.push_back({region, &n == node});
      return n.kind == POLYT_REGN;
    });
  CUT_OUT cut_out(bitmap);
  // Inner regions first: the outlines of a region stand ahead of them, and are no polygons that bound its area.
  for (std::size_t i = regions.size(); i-- > 0;)
    load_region(bitmap, *regions[i].region, regions[i].is_top && mask ? &*mask : nullptr, cut_out);
}

std::unique_ptr<JOINED_CLUMP> clump_from_bitmap(const PIXELS& bitmap, I2COORD offset, const CLUMP* source) {
  auto clump = std::make_unique<JOINED_CLUMP>();
  if (source) clump_copy(*clump, *source);
  // Traces the whole bitmap. With neither parent nor `before`, the outermost outlines go to the
  // end of the clump's own list.
  hang_contours(ImageSegmentContour(bitmap, nullptr), nullptr, clump->owned_outlines, nullptr);
  for (POLY_BASE* outline : clump->owned_outlines) {
    poly_set_flag(*outline, POLY_CLUMP);
    poly_shift(*outline, offset);
  }
  // Comes after the loop, so that the outlines are added with their flag set and at their final
  // position.
  clump_add_outline_list(*clump, clump->owned_outlines);
  return clump;
}

// Adds the bits of `box` to the target, which must have the same stride and be cleared beforehand.
// Bits already there stay, so spans that meet within a byte do not erase each other. The box must
// lie within both bitmaps.
void copy_bit_rect(u8* target, const u8* source, i32 stride, const I2BOX& box) {
  if (box.is_empty()) return;
  const i32 first = box.x0 / 8, last = (box.x1 - 1) / 8;
  // The masks keep the bits from x0 on and those before x1. For x0 = 3 and x1 = 21 these are 0x1f
  // in byte 0 and 0xf8 in byte 2, with byte 1 copied whole.
  const u8 first_mask = static_cast<u8>(0xff >> box.x0 % 8),
           last_mask = static_cast<u8>(0xff << (7 - (box.x1 - 1) % 8));
  for (i32 y = box.y0; y < box.y1; ++y) {
    u8* to = target + static_cast<std::ptrdiff_t>(y) * stride;
    const u8* from = source + static_cast<std::ptrdiff_t>(y) * stride;
    // Both ends share a byte, so both masks apply at once: x0 = 2 and x1 = 5 give 0x3f & 0xf8 =
    // 0x38, the three bits 2 to 4.
    if (first == last) {
      to[first] |= from[first] & first_mask & last_mask;
      continue;
    }
    to[first] |= from[first] & first_mask;
    for (i32 i = first + 1; i < last; ++i) to[i] |= from[i];
    to[last] |= from[last] & last_mask;
  }
}

}  // namespace zenk
