/*
 * Cuts a text region in two where the height of its lines jumps by nearly a factor of two. The
 * stage walks the list and tries each text; a cut looks for the first line of the lower part,
 * takes the lines apart, deals their letters out to the old region and a new one behind it, and
 * then has both set up and lined afresh. Line records from before a cut are gone after it. Large
 * clumps are offered to the finished lines only when all cuts are done.
 */
#include "Engine/blocking/tidy/size_split.h"

#include <algorithm>
#include <memory>

#include "Engine/blocking/grid/make_lines.h"
#include "Engine/blocking/grid/page_orientation.h"
#include "Engine/blocking/lines/line_band_search.h"

namespace zenk {

// `line` must be the record's own and not a copy, since it is told from the others by its address.
// With heights of 40 and 20, more than 5 pixels in common count as side by side.
bool line_stands_alone(const BK_LINE& line, const DLIST<LINE_REC>& lines) {
  constexpr f64 MOST_COMMON = 0.25;  // of the lower one's height
  return std::ranges::none_of(lines, [&line](const LINE_REC* record) {
    const BK_LINE& other = blocking_of(*record);
    const f64 common = std::min(other.bottom_offset, line.bottom_offset) - std::max(other.top_offset, line.top_offset);
    return &other != &line && common > MOST_COMMON * std::min(other.height(), line.height());
  });
}

namespace {

// The first line of the lower part, or null. A line of small letters only counts right below large ones: a jump that
// something beside it hides is none further down.
LINE_REC* line_below_jump(const POLY_REGN& region) {
  constexpr f64 JUMP = 1.9;
  constexpr i32 LEAST_LETTERS = 6;
  const DLIST<LINE_REC>& lines = region.lines;
  const BK_LINE* above = nullptr;
  // The first line that counts can't be larger than this start value. Later the smallest height so
  // far is the measure, not the line just above: after 10 and 12, a line of 20 is a jump, since 20
  // > 19.
  f64 lowest = 2147483647;
  for (LINE_REC* record : lines) {
    const BK_LINE& line = blocking_of(*record);
    const f64 height = line.height();
    // Dirt has any height.
    if (height < blocking_of(region)->min_size || line.alnum_count < LEAST_LETTERS || bk_line_is_sparse(line)) continue;
    const bool is_smaller = above && height * JUMP < above->height() && line_stands_alone(*above, lines);
    const bool is_larger = height > lowest * JUMP && line_stands_alone(line, lines);
    if (is_smaller || is_larger) return record;
    above = &line;
    lowest = std::min(lowest, height);
  }
  return nullptr;
}

// Gives the letters of a line back to a region, which may be another one.
void take_letters(LINE_REC& record, POLY_REGN& from, POLY_REGN& to) {
  BK_LINE& line = blocking_of(record);
  for (OWNED_DLIST<CLUMP>* list : {&line.clumps, &line.underlines, &line.set_apart}) {
    if (&from != &to)
      for (CLUMP* clump : *list) clump_move_outlines(*clump, from, to);
    to.clumps.append_list(*list);
  }
}

// Without clumps the region keeps the outline it has.
void fit_box(POLY_REGN& region) {
  I2BOX box;
  for (const CLUMP* clump : region.clumps) box |= clump->box;
  if (!box.is_empty()) vect_set_box(region, box);
}

POLY_REGN& add_lower_region(POLY_REGN& region) {
  auto* lower = new POLY_REGN;
  region_copy(*lower, region);
  lower->bk_regn = std::make_unique<BK_REGN>(static_cast<const REGION_STATISTICS&>(*blocking_of(region)));
  region.parent->children.insert_after(&region, lower);
  lower->parent = region.parent;
  return *lower;
}

}  // namespace

POLY_REGN* size_split_region(POLY_REGN& region, i32 x_resolution, bool textual_pdf) {
  constexpr f64 LEAST_HEIGHT = 6;  // in distances of its lines
  BK_REGN& text = *blocking_of(region);
  const bool may_split = region.text_state != STATE_NO && region.text_state != STATE_YES && region.parent &&
                         region.box.height() >= LEAST_HEIGHT * text.spacing;
  const LINE_REC* const first = may_split ? line_below_jump(region) : nullptr;
  if (!first || first == region.lines.front()) return nullptr;

  POLY_REGN& lower = add_lower_region(region);
  I2BOX below;
  for (bool is_below = false; LINE_REC* record = region.lines.pop_front();) {
    const std::unique_ptr<LINE_REC> line(record);
    is_below |= record == first;
    // Has to come before take_letters, which moves the clumps out of the line.
    if (is_below)
      for (const CLUMP* clump : blocking_of(*record).clumps) below |= clump->box;
    take_letters(*record, region, is_below ? lower : region);
  }
  // Loose clumps follow the lower letters only when their box lies wholly inside the area of
  // these; one that reaches over its edge stays with the upper part.
  for (OWNED_DLIST<CLUMP>* list : {&region.reference_clumps, &text.small_clumps, &text.large_clumps})
    while (CLUMP* clump = list->pop_front()) {
      POLY_REGN& home = below.contains(clump->box) ? lower : region;
      if (&home == &lower) clump_move_outlines(*clump, region, lower);
      home.clumps.append_at_end(clump);
    }
  // Both point at line records that the loop above has ended.
  text.first_line = text.last_line = nullptr;
  bk_regn_set_flag(text, BK_REGN::SUBLINES_DONE, false);
  POLY_REGN* const parts[] = {&region, &lower};
  for (POLY_REGN* part : parts) fit_box(*part), region_set_flags(*part, POLY_REGN::CHANGED);
  setup_blocking_regions(parts, textual_pdf);
  MakeLines(parts, x_resolution);
  return &lower;
}

REGION_LIST size_split_stage(REGION_LIST& texts, i32 x_resolution, bool textual_pdf) {
  REGION_LIST added;
  for (std::size_t i = 0; i < texts.size(); ++i)
    if (POLY_REGN* lower = size_split_region(*texts[i], x_resolution, textual_pdf)) {
      texts.insert(texts.begin() + static_cast<std::ptrdiff_t>(i) + 1, lower);  // looked at next
      added.push_back(lower);
    }
  // Goes over all texts, cut or not. remove() moves the iterator on by itself, so only the other
  // branch steps.
  for (const POLY_REGN* region : texts)
    for (DLIST_ITERATOR clump(blocking_of(*region)->large_clumps); *clump;) {
      if (LINE_REC* line = clump_fits_line(**clump, region->lines, nullptr))
        blocking_of(*line).set_apart.append_at_end(clump.remove());
      else
        ++clump;
    }
  return added;
}

}  // namespace zenk
