/*
 * Runs parts of the page engine on a bare image. Each service builds a small outline tree for the
 * area, lets the engine fill or mark it, and then reports from the tree or draws it back into the
 * image. Two of them work through WorkArea, whose coordinates start at the corner of the area, so
 * lines are shifted on the way in and out. The removal of cut objects keeps to the coordinates of
 * the image instead.
 */
#include "Orvel/services/image_area_services.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/page_image_parse.h"
#include "Engine/pparse/parse_entry.h"
#include "Orvel/services/outline_rendering.h"
#include "host/base/log.h"
#include "host/base/memory.h"
#include "host/base/settings.h"
#include "host/image/image_ops.h"

namespace zenk {

namespace {

RECERR check_size(const CImage& image) {
  if (std::max(image.width, image.height) > MAX_IMAGE_SIDE) return ERR_IMAGE_SIZE;
  return image.empty() ? ERR_NO_IMAGE : ERR_OK;
}

// What a service works on: the caller's own image, or a copy of a part of it.
class WorkArea {
 public:
  // Without an area, or with one that covers the whole image, the work is done on the caller's own
  // image, and changes to it show at once. Otherwise it is done on a copy, and results have to be
  // brought back by way of origin().
  RECERR take(CImage& image, const IMAGE_AREA* area) {
    if (const RECERR code = check_size(image)) return code;
    image_ = &image;
    if (!area) return ERR_OK;
    const auto clip = [](u64 place, i32 end) { return static_cast<i32>(std::min(place, static_cast<u64>(end))); };
    // The sums are made in 64 bits so that a huge width is clipped and does not wrap. In an image
    // 1000 wide, x = 900 with a width of 4294967295 ends at 1000; in 32 bits the end would be 899,
    // left of the start.
    const tagRECT rect{clip(area->x, image.width), clip(area->y, image.height),
                       clip(u64{area->x} + area->width, image.width), clip(u64{area->y} + area->height, image.height)};
    if (rect == image.bounds()) return ERR_OK;
    if (!image.GetImageArea(copy_, &rect, nullptr, 0)) return GetImgErrorCode();
    // Points into this object, so a WorkArea must not be copied or moved after this.
    image_ = &copy_;
    origin_ = {clamp_i16(rect.left), clamp_i16(rect.top)};
    return ERR_OK;
  }
  CImage& image() { return *image_; }
  I2COORD origin() const { return origin_; }  // of the area in the caller's image

 private:
  CImage copy_;
  CImage* image_ = nullptr;
  I2COORD origin_;
};

// The tree of an image that holds text and nothing else, before its outlines are loaded.
void make_text_area(const CImage& image, POLY_LIST& tree) {
  // Two regions of the same size: the page, which is no text itself, and in it one text region.
  // With the states settled, nothing has to decide what kind of content this is.
  POLY_REGN& page = region_from_box(image.width, image.height, tree);
  page.text_state = page.table_state = page.block_state = STATE_NO;
  POLY_LIST areas;
  POLY_REGN& text = region_from_rect({0, 0, image.width, image.height}, areas);
  text.text_state = STATE_YES;
  text.table_state = text.block_state = STATE_NO;
  poly_add_children(page, areas);
}

// --- Line removal ---

void take_over_lines(std::span<const RLINE> lines, I2COORD origin, DLIST<ZONE_PART>& parts) {
  for (const RLINE& line : lines) {
    auto* part = new ZONE_PART;
    parts.append_at_end(part);
    const auto point = [origin](i32 x, i32 y) {
      // The caller gives lines in pixels of the whole image, the tree counts from the corner of
      // the area: x = 120 with an origin of 100 becomes 20.
      return F4COORD{static_cast<f32>(x) - static_cast<f32>(origin.x),
                     static_cast<f32>(y) - static_cast<f32>(origin.y)};
    };
    part->p1 = point(line.x1, line.y1);
    part->p2 = point(line.x2, line.y2);
    part->thickness = line.width;
    part->kind = (line.flags & RLINE_DIRECTION) == RLINE_HORIZONTAL ? PART_HORIZONTAL : PART_VERTICAL;
  }
}

// The grey level or palette entry that most pixels along the line have.
u32 colour_along(const RLINE& line, const CImage& image) {
  if (image.bpp != 8) return RLINE{}.colour;
  std::array<i32, 256> counts{};
  // At least one step, so a line of a single point is still sampled and nothing is divided by
  // zero. A level line from x = 10 to 20 is sampled at 10 to 19.
  const i32 steps = std::max({line.x2 - line.x1, line.y2 - line.y1, 1});
  for (i32 i = 0; i < steps; ++i)
    ++counts[image.GetPixel(line.x1 + (line.x2 - line.x1) * i / steps, line.y1 + (line.y2 - line.y1) * i / steps) &
             255];
  // When several values are equally frequent, the lowest wins.
  const u32 value = static_cast<u32>(std::ranges::max_element(counts) - counts.begin());
  const u8* palette = image.GetPaletteAddress();
  // Without a palette the value is a grey level and is repeated in all three bytes: 0x80 gives
  // 0x808080. With one, the first byte of the entry ends up lowest: 0x11, 0x22, 0x33 give
  // 0x332211.
  if (!palette) return value * 0x010101;
  const u8* entry = palette + 3 * value;
  return entry[0] | static_cast<u32>(entry[1]) << 8 | static_cast<u32>(entry[2]) << 16;
}

std::vector<RLINE> line_records(const POLY_LIST& tree, I2COORD origin, const CImage& image) {
  std::vector<RLINE> records;
  // Rounds to the nearest pixel and goes back to the caller's coordinates: 12.6 with an offset of
  // 100 gives 113.
  const auto pixel = [](f32 value, i16 offset) { return static_cast<i32>(value + 0.5f) + offset; };
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      if (!region) return;
      for (const ZONE_PART* line : region->rule_parts) {
        RLINE record;
        record.x1 = pixel(line->p1.x, origin.x), record.y1 = pixel(line->p1.y, origin.y);
        record.x2 = pixel(line->p2.x, origin.x), record.y2 = pixel(line->p2.y, origin.y);
        record.width = static_cast<u16>(line->thickness);
        // Needs the ends set above, in coordinates of the whole image, because `image` is the
        // caller's and not the area or its black and white version.
        record.colour = colour_along(record, image);
        // A line as wide as it is high counts as vertical.
        record.flags = record.x2 - record.x1 > record.y2 - record.y1 ? RLINE_HORIZONTAL : RLINE_VERTICAL;
        records.push_back(record);
      }
    });
  return records;
}

RECERR append_lines(const std::vector<RLINE>& records, RLINE*& lines, i32& count) {
  if (records.empty()) return ERR_OK;
  const std::size_t before = static_cast<std::size_t>(count);
  auto* grown = static_cast<RLINE*>(D_RmReAlloc(lines, (before + records.size()) * sizeof(RLINE)));
  // The caller's pointer and count change only after the memory has been granted, so on failure
  // both stay as they were.
  if (!grown) return ERR_NO_MEMORY;
  lines = grown;
  std::ranges::copy(records, lines + before);
  count += static_cast<i32>(records.size());
  return ERR_OK;
}

// --- Objects ---

void mark_incomplete_objects(const POLY_LIST& tree, const I2BOX& inner, u32 max_hole) {
  const auto is_small = [max_hole](const POLY_BASE* hole) {
    // The longer side decides. One operand is signed and the other unsigned, hence the comparison
    // by std::cmp_less_equal.
    return std::cmp_less_equal(std::max(hole->box.width(), hole->box.height()), max_hole);
  };
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      // An object counts as cut when its box is not wholly within `inner`. Nodes with an area
      // below 1 are passed over.
      if (node.kind != POLYT_STEP || node.area < 1 || inner.contains(node.box)) return;
      // The flag for pieces of lines is borrowed here, because render_tree_without_lines leaves
      // out what carries it.
      poly_set_flag(node, POLY_PART_OF_LINE);
      // All holes or none: with max_hole = 5, holes of 4 and 9 pixels both stay unflagged.
      if (std::ranges::all_of(node.children, is_small))
        for (POLY_BASE* hole : node.children) poly_set_flag(*hole, POLY_PART_OF_LINE);
    });
}

// Puts what the tree holds, but for pieces of lines, in place of an area of the image.
RECERR redraw_area(const POLY_LIST& tree, I2COORD tree_origin, const tagRECT& area, CImage& image) {
  // The whole rectangle is replaced, not just the erased pixels, so the tree must hold everything
  // in the area that is to stay.
  CImage rest;
  if (!rest.Create(area.width(), area.height(), 1)) return GetImgErrorCode();
  PIXELS bitmap(rest);
  render_tree_without_lines(tree, bitmap, tree_origin);
  return image.CopyRect(rest, nullptr, {clamp_i16(area.left), clamp_i16(area.top)}) ? ERR_OK : GetImgErrorCode();
}

}  // namespace

RECERR line_removal_main(CImage& image, const IMAGE_AREA* area, RLINE** lines, i32* count, u32 flags, u32 parameter,
                         const RLINE* user_lines, i32 user_count) {
  if (image.bpp != 1 && image.bpp != 8) return ERR_PIXEL_DEPTH;
  WorkArea work;
  if (const RECERR code = work.take(image, area)) return code;
  CImage binary;
  if (image.bpp == 8)
    if (const RECERR code = CreateBwForLineDet(CPage(), work.image(), binary)) return code;
  // An 8-bit image is searched through a black and white version. The colours of the lines are
  // still taken from the original.
  CImage& searched = image.bpp == 8 ? binary : work.image();

  POLY_LIST tree;
  make_text_area(searched, tree);
  OWNED_DLIST<ZONE_PART> given_lines;
  if (user_lines && user_count > 0)
    take_over_lines({user_lines, static_cast<std::size_t>(user_count)}, work.origin(), given_lines);
  // Limited before the cast, as a large unsigned value would turn negative.
  const i32 line_width = static_cast<i32>(std::min<u32>(parameter, MAX_IMAGE_SIDE));
  remove_lines_in_tree(PIXELS(searched), tree, flags, line_width, given_lines.empty() ? nullptr : &given_lines);
  // After a stop the caller's array and image are both still untouched.
  if (const RECERR code = engine_state().error_code()) return code;

  // Comes before the redrawing, so running out of memory here leaves the image as it was.
  if (lines && count)
    if (const RECERR code = append_lines(line_records(tree, work.origin(), image), *lines, *count)) return code;
  if (image.bpp != 1 || flags & LINES_STAY || sts_imgLineRemovalDetectOnly) return ERR_OK;
  const I2COORD origin = work.origin();
  // The tree counts from the corner of the area, hence the origin of zero. Only the target
  // rectangle carries the place in the image.
  return redraw_area(tree, {0, 0}, {origin.x, origin.y, origin.x + searched.width, origin.y + searched.height}, image);
}

RECERR segment_image(CImage& image, const IMAGE_AREA* area, CLUMP_CALLBACK callback, void* context) {
  engine_state().allow();
  WorkArea work;
  if (const RECERR code = work.take(image, area)) return code;
  const CImage& searched = work.image();
  PIXELS pixels;  // knows no page: what the page says of itself does not count here
  pixels.assign(searched.width, searched.height, searched.stride, searched.bpp, searched.data, false, searched.x_res,
                searched.y_res);
  POLY_LIST tree;
  make_text_area(searched, tree);
  ParseJob job{.image = pixels, .tree = tree, .flags = DECOMP_VERTICAL};
  job.clump_callback = callback;
  job.callback_context = context;
  return text_decomp_image(job);
}

RECERR remove_incomplete_objects(CImage& image, const tagRECT& area, u32 max_hole) {
  if (image.bpp != 1) return zTorSetError(ERR_PIXEL_DEPTH, __FILE__, __LINE__);
  if (const RECERR code = check_size(image)) return code;
  // The area is not clipped here, unlike in WorkArea: one that does not fit the image is refused.
  if (!image.RectValidate(area)) return SetImgErrorCode(ERR_NO_IMAGE);
  POLY_LIST tree;
  const I2BOX box = to_box(area);
  region_from_rect(box, tree);
  load_outlines_into_tree(PIXELS(image), tree, false);
  I2BOX inner = box;
  // One pixel less on each side, so that an object touching the outermost row or column of the
  // area reaches out of `inner` and counts as cut. For an area from 0 to 100, `inner` runs from 1
  // to 99.
  inner.outset(-1);
  mark_incomplete_objects(tree, inner, max_hole);
  // This tree was loaded in coordinates of the whole image, so the corner of the area is passed as
  // its origin.
  return redraw_area(tree, box.top_left(), area, image);
}

}  // namespace zenk
