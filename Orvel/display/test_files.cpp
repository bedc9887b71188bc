/*
 * Brings reference boxes into the coordinates of the loaded page, and writes page trees, letter
 * boxes, region text and baselines for test runs. Loading reads the box file into the context,
 * moves each box by the page's transform or its slope, and only then builds the global grid from
 * them. The writers are independent of each other; each returns at once without its setting, and
 * tells of a failure through `tell_unless`.
 */
#include "Orvel/display/test_files.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <memory>
#include <string>
#include <utility>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/analysis/box_file.h"
#include "Engine/analysis/page_tree_file.h"
#include "Engine/analysis/region_text_file.h"
#include "Orvel/display/debug_file_name.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/base/wanted_files.h"
#include "host/image/image_ops.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

// Rounds and then clamps to what a u16 holds, since a bare cast would wrap: -3 becomes 0 and 70000
// becomes 65535.
u16 placed(f64 value) { return static_cast<u16>(std::clamp(std::lround(value), 0L, 0xffffL)); }

// Moves a box as its upper left corner moves when the page is turned about its middle.
void turn_box(XY_BOX& box, f64 slope, const CImage& image) {
  // The slope is the tangent of the angle, so cosine and sine follow without trigonometric calls.
  const f64 cosine = 1 / std::sqrt(1 + slope * slope), sine = slope * cosine;
  const f64 x = box.left - image.width / 2, y = box.top - image.height / 2;
  // One shift for the whole box, so its size stays, unless clamped. With a slope of 0.01, a corner
  // 1000 below the middle moves 10 to the right and 0 down.
  const f64 dx = std::round(x * cosine + y * sine - x), dy = std::round(y * cosine - x * sine - y);
  box.left = placed(box.left + dx), box.right = placed(box.right + dx);
  box.top = placed(box.top + dy), box.bottom = placed(box.bottom + dy);
}

// A page that was loaded from a scan knows how it was turned and enlarged.
bool is_moved(const CPage& page) {
  constexpr std::array<f64, 9> UNMOVED{1, 0, 0, 0, 1, 0, 0, 0, 1};
  return page.transform != UNMOVED;
}
void move_box(XY_BOX& box, const std::array<f64, 9>& m) {
  // Right and bottom are the last pixels inside, hence the 1: a box from 10 to 19 has its middle
  // at 15 and a width of 10. The way back takes the 1 off again.
  const f64 x = (box.left + box.right + 1) / 2.0, y = (box.top + box.bottom + 1) / 2.0;
  f64 width = (box.right + 1 - box.left) * std::hypot(m[0], m[1]);
  f64 height = (box.bottom + 1 - box.top) * std::hypot(m[3], m[4]);
  // When the x axis ends up mostly along y, as in a quarter turn, the sides change places; the box
  // itself stays upright.
  if (std::abs(m[1]) > std::abs(m[0])) std::swap(width, height);
  const f64 middle_x = x * m[0] + y * m[3] + m[6], middle_y = x * m[1] + y * m[4] + m[7];
  box.left = placed(middle_x - width / 2), box.right = placed(middle_x + width / 2 - 1);
  box.top = placed(middle_y - height / 2), box.bottom = placed(middle_y + height / 2 - 1);
}

}  // namespace

void load_reference_boxes(LocateOrvelCtx& context) {
  const CImage* image = context.page.GetImage(IMAGE_PAGE_PARSE);
  if (!arg_p.is_set() || !image) return;
  if (xy_file_read(arg_p.value, context.reference_boxes) != 0) {
    global_log.logger("Failed to read box file %s\n", arg_p.value);
    global_log.log_action(0, 0, __FILE__, __LINE__);
    context.reference_boxes.clear();
    return;
  }
  // The slope comes in thousandths: 10 means 0.01.
  const f64 slope = ImgAskSlope(context.page) / 1000.0;
  std::vector<const XY_BOX*> boxes;
  for (XY_BOX& box : context.reference_boxes) {
    if (is_moved(context.page))
      move_box(box, context.page.transform);
    else
      turn_box(box, slope, *image);
    // The address of the context's own box, not of a copy, so the container must not be rearranged
    // afterwards.
    boxes.push_back(&box);
  }
  grid_build_global(boxes);
}

void save_page_tree(const ARRAY_THRESHOLD& file, const LocateOrvelCtx& context) {
  if (file.is_set())
    tell_unless(save_outline_tree(file.value, context.outline_tree, FONTSTAT_TABLE{}) == 0, file.value);
}

void save_letter_boxes(const INT_THRESHOLD& wanted, const char* suffix, const LocateOrvelCtx& context) {
  if (!wanted || !arg_o.is_set()) return;
  // Keeps what stands before the file name, so the new file lands in the same folder.
  const std::string folder(arg_o.value, find_name(arg_o.value));
  const std::string path = folder + expand_debug_file_name("*", context.page) + suffix;
  tell_unless(xy_file_write_regions(path.c_str(), context.text_blocks, {.unread = '~'}) == 0, path.c_str());
}

void save_region_text(const LocateOrvelCtx& context) {
  // The result is passed on as it is, so here nonzero means success, unlike the savers above,
  // which compare with 0.
  if (_save_outline_tree.is_set())
    tell_unless(region_tree_dump_text(_save_outline_tree.value, context.text_blocks, context.nontext_blocks,
                                      context.pixels.x_resolution()),
                _save_outline_tree.value);
}

void dump_baselines(const LocateOrvelCtx& context) {
  constexpr i32 STEP = 100, BENT = 10;  // pixels
  if (!pparse_save_baseline.is_set()) return;
  const std::string path = expand_debug_file_name(pparse_save_baseline.value, context.page);
  print_stdout("%s\n", path.c_str());
  // Closes the file on each way out; a null pointer is never handed to `fclose`.
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(fopenU8(path.c_str(), "w"), std::fclose);
  tell_unless(file != nullptr, path.c_str());
  if (!file) return;
  for (const POLY_REGN* region : context.text_blocks)
    for (const LINE_REC* line : region->lines) {
      if (!line->bk_line) continue;
      const I2BOX& box = line->box;
      std::fprintf(file.get(), "\nline: %d %d %d %d\n", box.x0, box.y0, box.x1, box.y1);
      i32 least = 32767, most = -32768;
      // Samples from the left edge: a box from 50 to 320 gives 50, 150 and 250, and the right edge
      // counts only when a step meets it.
      for (i32 x = box.x0; x <= box.x1; x += STEP) {
        const i32 y = static_cast<i32>(std::lround(base_curve_y_at(line->base_curve, x)));
        least = std::min(least, y), most = std::max(most, y);
        std::fprintf(file.get(), "%d ", y);
      }
      // Measures the spread of the heights, so a straight but slanted line is marked too: 500, 506
      // and 511 differ by 11.
      if (most - least >= BENT) std::fprintf(file.get(), "\n!!!!!!!! %d %d %d %d\n", box.x0, box.y0, box.x1, box.y1);
    }
}

}  // namespace zenk
