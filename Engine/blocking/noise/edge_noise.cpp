/*
 * Turns regions at two kinds of edges into noise and moves such texts over to the list of the
 * others, deleting lines but no region. EdgeNoise maps points back to the source scan through
 * ScanEdges and judges a text by its longest run of lines in there: it is kept, trimmed or given
 * up. The cleaning of corners needs no scan: it walks the tree for frames and compares boxes. Both
 * leave regions of STATE_YES alone.
 */
#include "Engine/blocking/noise/edge_noise.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/region_blocking.h"
#include "host/page/page.h"

namespace zenk {

namespace {

void become_noise(POLY_REGN& region) {
  region.type = NOISE_REGN;
  region_set_flags(region, POLY_REGN::VERTICAL_TEXT, false);
}

// --- Beyond the scan ---

class ScanEdges {
 public:
  ScanEdges(const CPage& page, const PIXELS& image) : page_(page), width_(image.x_size()), height_(image.y_size()) {}

  // A point outside the image fails at once, though one at exactly width or height still passes.
  // The others go through two transforms to the coordinates of original_size; where the first
  // returns false the point counts as held, so doubt makes no noise.
  bool hold(I2COORD point) const {
    if (!lies_in(point, width_, height_)) return false;
    tagRECT place{point.x, point.y, point.x, point.y};
    if (!page_.TransOcr2Pre(place)) return true;
    I2COORD source{clamp_i16(place.left), clamp_i16(place.top)};
    page_.TransPre2Or({&source, 1});
    return lies_in(source, page_.original_size.cx - 1, page_.original_size.cy - 1);
  }
  bool hold(const I2BOX& box) const {
    return hold(box.top_left()) && hold(box.top_right()) && hold(box.bottom_right()) && hold(box.bottom_left());
  }
  bool hold(const POLY_VECT& polygon) const {
    bool is_inside = true;
    for_each_vector(polygon, [&](i32 x, i32 y, I2COORD) {
      is_inside = is_inside && hold({clamp_i16(x), clamp_i16(y)});
    });
    return is_inside;
  }
  i32 area() const { return width_ * height_; }

 private:
  static bool lies_in(I2COORD point, i32 right, i32 bottom) {
    return point.x >= 0 && point.y >= 0 && point.x <= right && point.y <= bottom;
  }

  const CPage& page_;
  const i32 width_, height_;
};

struct LINE_RUN {
  LINE_REC *first = nullptr, *last = nullptr;
  i32 length = 0;
};

// The box of a line that slopes with its page has corners without letters.
bool lies_in_scan(const LINE_REC& line, const ScanEdges& scan) {
  const DLIST<CLUMP>& letters = blocking_of(line).clumps;
  const auto held = std::ranges::count_if(letters, [&scan](const CLUMP* letter) { return scan.hold(letter->box); });
  // When a corner of the line's box is outside, more than half of the letters must be held: of 10
  // letters 6 are enough, 5 are not. Without letters the box alone decides.
  return scan.hold(line.box) || 2 * held > letters.size();
}

// The longest run of lines that lie in the scan.
LINE_RUN lines_in_scan(const POLY_REGN& region, const ScanEdges& scan) {
  // Only a longer run replaces the best, so the first of equal ones wins. If just the third of six
  // lines is outside, the result is the last three.
  LINE_RUN longest, run;
  for (LINE_REC* line : region.lines) {
    if (!lies_in_scan(*line, scan)) {
      run = {};
      continue;
    }
    if (run.length++ == 0) run.first = line;
    run.last = line;
    if (run.length > longest.length) longest = run;
  }
  return longest;
}

bool is_large(const POLY_REGN& region, const ScanEdges& scan) {
  constexpr i32 PART = 9;  // of the page
  return std::abs(region.area) > scan.area() / PART;
}

// False when the region is noise.
bool cut_to_scan(POLY_REGN& region, const ScanEdges& scan) {
  constexpr i32 SURE_TEXT = 2000;
  constexpr f64 INSIDE = 0.8;
  const bool may_change = region.type == TEXT_REGN && region.text_state != STATE_YES && !is_large(region, scan);
  if (!may_change) return true;
  const LINE_RUN run = lines_in_scan(region, scan);
  const i32 lines = region.lines.size();
  if (lines > 0 && run.length == lines) return true;
  // Of 10 lines, a run of 8 is not above the limit, so the line score decides whether the region
  // stays uncut or becomes noise; a run of 9 goes on to the cuts below. A region without lines
  // ends here too, as 0 <= 0.
  if (run.length <= INSIDE * lines) return region.textline >= SURE_TEXT;
  if (run.last != region.lines.back())
    region_remove_lines(region, region.lines.get_next(run.last), region.lines.back());
  if (run.first != region.lines.front())
    region_remove_lines(region, region.lines.front(), region.lines.get_prev(run.first));
  return true;
}

}  // namespace

void region_remove_lines(POLY_REGN& region, LINE_REC* first, const LINE_REC* last) {
  for (LINE_REC* line = first; line;) {
    // The next line is read before this one is deleted.
    LINE_REC* const next = line == last ? nullptr : region.lines.get_next(line);
    region_delete_line(region, *line);
    line = next;
  }
}

void EdgeNoise(const PIXELS& image, std::vector<POLY_REGN*>& texts, std::vector<POLY_REGN*>& others) {
  const CPage* const page = image.get_cpage();
  if (!page || (page->transform[6] == 0 && page->transform[7] == 0)) return;
  const ScanEdges scan(*page, image);
  for (POLY_REGN* region : others)
    if (is_picture(*region) && region->block_state != STATE_YES && !is_large(*region, scan) && !scan.hold(*region))
      become_noise(*region);
  // The predicate has side effects, which works because erase_if asks once for each element, and
  // because the loop over the other list, which grows here, has ended.
  std::erase_if(texts, [&](POLY_REGN* region) {
    if (cut_to_scan(*region, scan)) return false;
    become_noise(*region);
    others.push_back(region);
    return true;
  });
}

// --- Round corners ---

void clean_box_corner_specks(RESOLUTION dpi, const POLY_REGN& frame, std::vector<POLY_REGN*>& texts,
                             std::vector<POLY_REGN*>& others) {
  if (!poly_test_flag(frame, POLY_MAY_BE_ROUNDING)) return;
  I2BOX inner = frame.box;
  // At 300 dpi the inner box lies 37 pixels inside the frame, and a speck is less than 60 wide and
  // high. It must stick out of the inner box both sideways and up or down; one at the middle of a
  // side does only one of these and stays.
  inner.outset(-dpi.x / 8, -dpi.y / 8);
  const auto lies_in_corner = [&](const POLY_REGN& region) {
    const I2BOX& box = region.box;
    return box.width() < dpi.x / 5 && box.height() < dpi.y / 5 && frame.box.overlaps(box) &&
           (box.x0 < inner.x0 || box.x1 > inner.x1) && (box.y0 < inner.y0 || box.y1 > inner.y1);
  };
  std::erase_if(texts, [&](POLY_REGN* region) {
    if (region->text_state == STATE_YES || !lies_in_corner(*region)) return false;
    become_noise(*region);
    others.push_back(region);
    return true;
  });
  for (POLY_REGN* region : others)
    if (is_picture(*region) && region->block_state != STATE_YES && lies_in_corner(*region)) become_noise(*region);
}

void clean_box_corners(RESOLUTION dpi, const POLY_LIST& tree, std::vector<POLY_REGN*>& texts,
                       std::vector<POLY_REGN*>& others) {
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      if (region && (region->type == TABLE_REGN || region->type == BOX_REGN))
        clean_box_corner_specks(dpi, *region, texts, others);
      return node.kind == POLYT_REGN;  // frames lie in regions
    });
}

}  // namespace zenk
