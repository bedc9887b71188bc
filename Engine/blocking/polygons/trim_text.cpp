/*
 * Decides which regions belong to a picture, moves them into it, and clears the room around
 * regions that keep their box. What is taken in hangs below the picture as CONT_GR_REGN, and
 * regions of that type leave the job's lists. trim_text links each text to its container, moves
 * the labels and marks their pictures as CHANGED; rebox_changed_regions looks for that mark, so it
 * has to run later. PLAIN_BOX is the shared sign that a region claims its whole box, and it is
 * lost when something foreign stands there or a sibling has claimed its room first.
 */
#include "Engine/blocking/polygons/trim_text.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "host/base/log.h"

namespace zenk {

// Negative when `a` is the larger one, so a sort by it puts the largest region first. The sign of
// an area does not count.
i32 compare_region_area(const POLY_REGN& a, const POLY_REGN& b) { return std::abs(b.area) - std::abs(a.area); }

// --- Is it a text, or a part of a drawing? ---

namespace {

i32 common_area(const I2BOX& a, const I2BOX& b) {
  const I2BOX both = common_box(a, b);
  return both.is_empty() ? 0 : both.width() * both.height();
}

constexpr i32 SURE_TEXT = 500;  // POLY_REGN::textline
constexpr f32 ELONGATED = 2;    // shape factor of a clump

// Left and right need a child that shares rows with the text, above and below one that shares
// columns. One child can serve several sides: a box from 50 to 300 in both directions around a
// text from 100 to 200 satisfies them all.
bool has_content_beside(const POLY_REGN& graphic, const I2BOX& text) {
  bool left = false, right = false, above = false, below = false;
  for (const POLY_BASE* child : graphic.children) {
    const I2BOX& box = child->box;
    if (box.h_overlap(text) > 0) above |= box.y0<text.y0, below |= box.y1> text.y1;
    if (box.v_overlap(text) > 0) left |= box.x0<text.x0, right |= box.x1> text.x1;
    if (left && right && (above || below)) return true;
  }
  return false;
}

// Whether the letters go beyond the ends of their baseline: then it was made from a few of them.
bool reaches_beyond_baseline(const LINE_REC& record) {
  const BK_LINE& line = blocking_of(record);
  const BASE_CURVE& curve = record.base_curve;
  if (line.clumps.size() <= 2 || curve.count == 0) return false;
  const CURVE_SEGMENT& last = curve.segments[static_cast<std::size_t>(curve.count - 1)];
  return static_cast<f32>(line.clumps.front()->box.x0) < curve.segments[0].p[0].x ||
         static_cast<f32>(line.clumps.back()->box.x1) > last.p[last.degree].x;
}

bool are_stacked(const LINE_REC& a, const LINE_REC& b) {
  const i32 common = a.box.v_overlap(b.box), across = a.box.h_overlap(b.box);
  const BK_LINE &upper = blocking_of(a), &lower = blocking_of(b);
  return common > 0 && across > 0 && common > 0.07 * (a.box.height() + b.box.height()) && common > 0.015 * across &&
         std::max(upper.left, lower.left) < std::min(upper.right, lower.right);
}

}  // namespace

bool enclosed_by_children(const POLY_REGN& graphic, const POLY_REGN& text) {
  return has_content_beside(graphic, text.box);
}

// The score in textline decides alone below 51 (graphic) and above 600 (text). Up to 500 the tests
// are strict: one stacked pair, one line that leaves its baseline, or more compact clumps than
// elongated ones make it graphic. From 501 to 600 that takes more than one stacked pair in eight
// and also over five compact clumps for each elongated one. A line that is too dense, or fewer
// than 5 elongated clumps, settles it in both ranges.
bool lines_look_graphic(const POLY_REGN& text) {
  constexpr i32 NO_TEXT = 51, MANY_TEXT = SURE_TEXT * 6 / 5;
  constexpr i32 DENSEST = 4, FEW = 5, RARE_PAIRS = 8, MANY_MORE = 5;
  if (text.lines.empty() || text.textline < NO_TEXT) return true;
  if (text.textline > MANY_TEXT) return false;
  const bool is_strict = text.textline <= SURE_TEXT;
  i32 pairs = 0, stacked = 0, elongated = 0, compact = 0;
  for (const LINE_REC* line : text.lines)
    if (const LINE_REC* next = text.lines.get_next(line)) ++pairs, stacked += are_stacked(*line, *next);
  if (is_strict && stacked > 0) return true;
  for (const LINE_REC* line : text.lines) {
    const auto& clumps = blocking_of(*line).clumps;
    if (line->box.height() == 0 || clumps.size() * line->box.height() > DENSEST * line->box.width()) return true;
    if (is_strict && reaches_beyond_baseline(*line)) return true;
    for (const CLUMP* clump : clumps) ++(clump_shape_factor(*clump) >= ELONGATED ? elongated : compact);
  }
  if ((is_strict && elongated + compact < FEW) || elongated < FEW) return true;
  if (elongated < compact && is_strict) return true;
  if ((elongated >= compact && is_strict) || RARE_PAIRS * stacked <= pairs) return false;
  return compact > MANY_MORE * elongated;
}

namespace {

// A year, or a word in capitals: the labels of a drawing stand alone.
bool is_label(const POLY_REGN& text) {
  constexpr i32 LEAST = 4;
  if (text.lines.size() != 1) return false;
  const auto& clumps = blocking_of(*text.lines.front()).clumps;
  if (clumps.size() < LEAST) return false;
  const I2BOX& first = clumps.front()->box;
  // Clumps may differ by 4 rows when the first is 40 high; below a height of 10 they must be level
  // to the pixel.
  const i32 level = first.height() / 10;
  return std::ranges::all_of(clumps, [&](const CLUMP* clump) {
    return reads_as_alnum(*clump) && clump->box.height() > clump->box.width() &&
           std::abs(clump->box.y0 - first.y0) <= level && std::abs(clump->box.y1 - first.y1) <= level;
  });
}

// Clumps that are letters or digits, or where text may run downwards what looks like them, against all others.
bool has_letters(const POLY_REGN& text, bool by_shape) {
  constexpr i32 LEAST = 10, LEAST_SURE = 6;  // a word or two, when all of it is read
  i32 good = 0, bad = 0;
  for (const LINE_REC* line : text.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps)
      ++((by_shape ? clump_shape_factor(*clump) >= ELONGATED : reads_as_alnum(*clump)) ? good : bad);
  // 12 good against 12 bad ones pass, and so do 6 against 1, but 6 against 2 fail, because 6 is
  // less than 8.
  return is_label(text) || (good >= LEAST && good >= bad) || (good >= LEAST_SURE && good >= 4 * bad);
}

}  // namespace

// Refusals come first: unknown content, a high text over five inches wide, readable letters, or a
// wide text that sticks out above or below. After that it is enough to be surrounded and to look
// graphic. What remains is a weighing of the score against the areas, which a textual PDF does not
// reach.
bool text_absorbable_by_graphic(const POLYGON_JOB& job, const POLY_REGN& graphic, const POLY_REGN& text) {
  constexpr i32 WIDE = 5, LIMIT = 250;
  constexpr f64 LOW = 0.07, OUTSIDE = 0.35, MOST_OF_PAGE = 0.9, STRENGTH = 5;
  if (text.lines.empty() || !text.lines.front()->bk_line) return false;  // nobody knows what it holds
  const I2BOX& box = text.box;
  const bool is_high = box.height() > LOW * job.dpi;
  if (box.width() > WIDE * job.dpi && is_high) return false;
  if (has_letters(text, job.flags & DECOMP_VERTICAL)) return false;
  if (box.width() > job.dpi && is_high) {
    const f64 most = OUTSIDE * box.height();
    if (graphic.box.y0 - box.y0 > most || box.y1 - graphic.box.y1 > most) return false;
  }
  if (job.textual_pdf) return text.textline < SURE_TEXT && enclosed_by_children(graphic, text);
  if (enclosed_by_children(graphic, text) && lines_look_graphic(text)) return true;

  const f64 size = static_cast<f64>(blocking_of(text)->med_size) / job.dpi;
  // Small letters get an allowance: 15 pixels at 300 dpi are 0.05 inch and give 50 / 0.05 - 500 =
  // 500, while 0.1 inch or more gives 0. Without a size it is 500 as well.
  const i32 allowance = size > 0 ? std::max(0, static_cast<i32>(50 / size - 500)) : 500;
  if (text.textline >= LIMIT + allowance || text.text_state == STATE_YES || !text.parent) return false;
  const POLY_BASE* root = &graphic;
  while (root->parent) root = root->parent;
  const f64 graphic_area = std::abs(graphic.area);
  if (graphic_area > MOST_OF_PAGE * std::abs(root->area)) return false;
  // With a score of 100 and no allowance the picture must have more than twice the area of the
  // text, with 200 more than four times.
  return text.textline * STRENGTH * std::abs(text.area) < graphic_area * (LIMIT + allowance);
}

// One node that has to stay keeps the whole region out, since it moves with all that hangs below
// it. The table and block states count for inner regions, not for the region itself. A box of area
// 1000 stays when less than 500 of it lies in the picture.
bool region_absorbable(const POLYGON_JOB& job, const POLY_REGN& graphic, const POLY_REGN& region) {
  bool may_go = true;
  poly_tree_visit(region, [&](const POLY_BASE& node) {
    const POLY_REGN* inner = as_region(&node);
    if (!inner || !may_go) return false;
    const bool is_kept = (inner->type == TEXT_REGN &&
                          (inner->text_state == STATE_YES || !text_absorbable_by_graphic(job, graphic, *inner))) ||
                         (inner->type == IGNORE_REGN && region_test_flags(*inner, POLY_REGN::FROM_ZONE)) ||
                         (inner != &region && (inner->table_state == STATE_YES || inner->block_state == STATE_YES)) ||
                         common_area(inner->box, graphic.box) < common_area(inner->box, inner->box) / 2;
    may_go &= !is_kept;
    return may_go;
  });
  return may_go;
}

// --- Regions that keep their box ---

namespace {

bool may_be_cut(const POLY_REGN& region) {
  return is_picture(region) || region.type == NONBOX_REGN || region.type == CONT_TABLE_REGN;
}

// The region must have a parent. It leaves the old list before it joins the new one; the job's
// lists still hold it until drop_contained runs.
void put_into(POLY_REGN& graphic, POLY_REGN& region) {
  region.parent->children.unlink(&region);
  region.parent = nullptr;
  region.type = CONT_GR_REGN;
  poly_add_child(graphic, &region);
}

// Has to wait until the loops in trim_boxes and rebox_changed_regions are done: they walk these
// lists while clear_room takes regions in, and erasing there would break them.
void drop_contained(POLYGON_JOB& job) {
  const auto is_contained = [](const POLY_REGN* region) { return region->type == CONT_GR_REGN; };
  std::erase_if(job.others, is_contained);
  std::erase_if(job.texts, is_contained);
}

// False when something stands in the region's box that does not belong to it.
bool absorb_overlapping_siblings(const POLYGON_JOB& job, POLY_REGN& region) {
  if (!region.parent) return true;
  REGION_LIST waiting = siblings_of(job, region), taken;
  for (POLY_REGN* sibling : waiting)
    if (is_picture(*sibling) || sibling->type == NONBOX_REGN) trim_blocks_by_box(*sibling, region.box);
  I2BOX box = region.box;
  const auto reaches_in = [&](const POLY_REGN* sibling) {
    if (sibling->type == TEXT_REGN && job.flags & DECOMP_LENIENT) return false;
    return std::ranges::any_of(sibling->lines, [&box](const LINE_REC* block) { return block->box.overlaps(box); });
  };
  // Each region taken widens the box, so the search starts over from the beginning. It ends
  // because the taken one leaves the list.
  for (auto found = waiting.begin(); (found = std::ranges::find_if(waiting, reaches_in)) != waiting.end();) {
    POLY_REGN& sibling = **found;
    if (!is_picture(region) || (job.textual_pdf && sibling.type == TEXT_REGN) ||
        !region_absorbable(job, region, sibling))
      return false;
    box |= sibling.box;
    taken.push_back(&sibling);
    waiting.erase(found);
  }
  // Regions move only here, after all that stand in the way have passed, so a refusal leaves each
  // of them in its place.
  for (POLY_REGN* sibling : taken) put_into(region, *sibling);
  if (!taken.empty()) box_up_nontext_region(region, job.flags);
  return true;
}

void trim_siblings_by_region(const POLYGON_JOB& job, const POLY_REGN& region) {
  const I2BOX& box = region.box;
  for (POLY_REGN* sibling : siblings_of(job, region)) {
    if (may_be_cut(*sibling))
      for (const LINE_REC* block : region.lines) trim_blocks_by_box(*sibling, block->box);
    for (LINE_REC* block : sibling->lines) {
      if (block->box.is_empty() || block->box.v_overlap(box) <= 0) continue;
      LINE_EXTENT& extent = block->extent;
      // A limit moves up to the box, but not into the block itself. For a block that ends at 200
      // with its limit at 500, a box from 300 to 600 gives 300, and one from 150 to 600 gives 200.
      if (box.x1 > block->box.x1 && box.x0 < extent.right_limit) extent.right_limit = std::max(box.x0, block->box.x1);
      if (box.x0 < block->box.x0 && box.x1 > extent.left_limit) extent.left_limit = std::min(box.x1, block->box.x0);
    }
    // The first region to clear its room wins: a sibling that loses the flag here is passed over
    // when its own turn comes.
    region_set_flags(*sibling, POLY_REGN::PLAIN_BOX, false);
  }
}

void clear_room(const POLYGON_JOB& job, POLY_REGN& region) {
  if (!region_test_flags(region, POLY_REGN::PLAIN_BOX) || region.type == CONT_GR_REGN) return;
  if (absorb_overlapping_siblings(job, region))
    trim_siblings_by_region(job, region);
  else
    region_set_flags(region, POLY_REGN::PLAIN_BOX, false);
}

// Light letters lie in their ground, and are no part of it.
bool is_inverse_text(const POLY_REGN& region) {
  constexpr i32 FEW = 5;
  return region_test_flags(region, POLY_REGN::INVERSE) && blocking_of(region)->clump_count > FEW;
}

// Texts that hang below the picture already.
void absorb_text_children(POLYGON_JOB& job, const POLY_REGN& graphic) {
  poly_tree_visit(static_cast<const POLY_BASE&>(graphic), [&](const POLY_BASE& node) {
    const POLY_REGN* region = as_region(&node);
    if (!region) return false;
    if (region == &graphic || region->type == CONT_GR_REGN) return true;
    if (region->type != TEXT_REGN || region->text_state == STATE_YES || !blocking_of(*region)) return false;
    // The text already stands in the picture's tree, so a new type is enough and nothing is moved.
    // It can be erased at once, because trim_boxes is walking job.others at this point, not
    // job.texts.
    const auto text = std::ranges::find(job.texts, region);
    if (text != job.texts.end() && enclosed_by_children(graphic, *region) && lines_look_graphic(*region) &&
        !is_inverse_text(*region) && !has_letters(*region, job.flags & DECOMP_VERTICAL)) {
      (*text)->type = CONT_GR_REGN;
      job.texts.erase(text);
    }
    return false;
  });
}

bool holds_text(const POLYGON_JOB& job, const POLY_REGN& table) {
  return std::ranges::any_of(job.texts, [&table](const POLY_REGN* text) { return table.box.contains(text->box); });
}

}  // namespace

void trim_boxes(POLYGON_JOB& job) {
  // Largest first, because a region that clears its room takes the flag from its siblings.
  std::ranges::stable_sort(job.others,
                           [](const POLY_REGN* a, const POLY_REGN* b) { return compare_region_area(*a, *b) < 0; });
  if (!job.one_line_regions)
    for (POLY_REGN* region : job.others) {
      if (region->block_state != STATE_YES && is_picture(*region)) {
        absorb_text_children(job, *region);
      } else if (job.textual_pdf && region->type == TABLE_REGN && !region_test_flags(*region, POLY_REGN::KEEPS_BOX) &&
                 !holds_text(job, *region)) {
        region->type = PICTURE_REGN;
        region->text_state = region->table_state = region->block_state = STATE_UNDECIDED;
      }
    }
  // Cancelling skips the regions that remain, but drop_contained still runs, so the lists agree
  // with what has been taken in.
  for (const REGION_LIST* regions : {&job.others, &job.texts})
    for (POLY_REGN* region : *regions)
      if (!engine_state().cancelled()) clear_room(job, *region);
  drop_contained(job);
}

// A picture that has taken in labels may have a larger box, so its room has to be cleared once
// more.
void rebox_changed_regions(POLYGON_JOB& job) {
  for (POLY_REGN* region : job.others) {
    if (!region_test_flags(*region, POLY_REGN::CHANGED)) continue;
    box_up_nontext_region(*region, job.flags);
    clear_room(job, *region);
  }
  drop_contained(job);
}

// --- What holds a region ---

namespace {

constexpr i32 FAR = 100, NEAR = 50;  // pixels

struct CLEARANCE {
  i32 left = FAR, right = FAR;  // to what stands beside the lines
  bool is_overrun = false;      // something stands on a line
  i32 least() const { return std::min(left, right); }
};

// Looks at one region beside another one, and cuts it by that one's lines.
class SiblingSearch {
 public:
  SiblingSearch(const POLYGON_JOB& job, POLY_REGN& region, POLY_REGN& sibling)
      : job_(job), region_(region), sibling_(sibling) {}

  // Filled by run() and read by set_limits(). It is complete only when run() has answered false,
  // since a sure hit ends the search early.
  CLEARANCE clearance;

  // Whether the sibling holds the region beyond doubt.
  bool run() {
    sort_block_boxes(sibling_);
    const std::vector<LINE_REC*> lines(region_.lines.begin(), region_.lines.end());
    for (const LINE_REC* line : lines) {
      cut_by(line->box);
      for (LINE_REC* block : blocks_beside(line->box))
        if (reaches_across(*block, line->box)) {
          // When holds_line answers false it has cut the sibling, so the block list of this loop
          // is out of date. Measuring fetches a new one.
          if (holds_line(*line)) return true;
          break;  // the blocks are no more what they were
        }
      for (const LINE_REC* block : blocks_beside(line->box)) measure(block->box, line->box);
    }
    // Two pixels of each distance are kept back: 30 becomes 28, and with nothing near 100 becomes
    // 98.
    clearance.left = std::clamp(clearance.left - 2, 0, FAR);
    clearance.right = std::clamp(clearance.right - 2, 0, FAR);
    return false;
  }

  // One may be widened as far as it stands away from all of the other, and that one up to there. Texts go first.
  void set_limits() const {
    if (region_test_flags(sibling_, POLY_REGN::PLAIN_BOX)) return;
    const bool sibling_goes_first = sibling_.type == TEXT_REGN && region_.type != TEXT_REGN;
    for (LINE_REC* line : region_.lines)
      for (LINE_REC* block : blocks_beside(line->box)) {
        if (block->box.x1 <= line->box.x0)
          part(*block, *line, clearance.left, sibling_goes_first);
        else if (block->box.x0 >= line->box.x1)
          part(*line, *block, clearance.right, !sibling_goes_first);
      }
  }

  bool has_blocks_above_and_below() const {
    bool above = false, below = false;
    for (const LINE_REC* block : sibling_.lines)
      if (block->box.h_overlap(region_.box) > 0)
        above |= block->box.y1 <= region_.box.y0, below |= block->box.y0 >= region_.box.y1;
    return above && below;
  }

 private:
  // Limits only get tighter, and none is moved past the edge of its own block. The side that goes
  // second keeps `distance`, the first gets the rest of the gap. With edges at 100 and 200, a
  // distance of 40 and wide limits before, both limits become 160 when the left one goes first,
  // and 140 when the right one does.
  static void part(LINE_REC& left, LINE_REC& right, i32 distance, bool left_goes_first) {
    i16 &left_limit = left.extent.right_limit, &right_limit = right.extent.left_limit;
    const i16 left_edge = left.box.x1, right_edge = right.box.x0;
    if (left_goes_first) {
      left_limit = std::min(left_limit, std::max(left_edge, clamp_i16(right_edge - distance)));
      right_limit = std::max(right_limit, std::min(left_limit, right_edge));
    } else {
      right_limit = std::max(right_limit, std::min(right_edge, clamp_i16(left_edge + distance)));
      left_limit = std::min(left_limit, std::max(right_limit, left_edge));
    }
  }

  std::vector<LINE_REC*> blocks_beside(const I2BOX& line) const {
    std::vector<LINE_REC*> blocks;
    for (LINE_REC* block : sibling_.lines)
      if (block->box.v_overlap(line) > 0) blocks.push_back(block);
    return blocks;
  }

  void cut_by(const I2BOX& line) const {
    if (!may_be_cut(sibling_) || region_test_flags(sibling_, POLY_REGN::PLAIN_BOX)) return;
    for (LINE_REC* block : blocks_beside(line))
      if (block->box.y0 < line.y0 || block->box.y1 > line.y1) trim_block_by_box(sibling_, *block, line);
  }

  bool reaches_across(const LINE_REC& block, const I2BOX& line) const {
    if (block.box.x0 >= line.x0 || block.box.x1 <= line.x1) return false;
    if (is_picture(sibling_) || sibling_.type == NONBOX_REGN) return true;
    ZENK_LOG(LOG_JOB, 2, "make polygons: %s lies over a line\n", region_type_name(sibling_.type));
    return false;
  }

  // When others that stand in the same gap of the sibling are none of its parts, the gap is cut out.
  bool holds_line(const LINE_REC& line) const {
    const I2COORD centre = centre_of(line.box);
    const Y_RANGE gap = content_gap_at_point(sibling_, centre);
    const auto stands_in_gap = [&](const POLY_REGN* other) {
      const auto crosses = [&](const I2BOX& box) {
        return box.x0 < centre.x && box.x1 > centre.x && box.y0 < gap.hi && box.y1 > gap.lo;
      };
      return other != &region_ && other->parent == region_.parent && crosses(other->box) &&
             std::ranges::any_of(other->lines, [&](const LINE_REC* block) { return crosses(block->box); });
    };
    const auto parts_it = [&](const POLY_REGN* other) {
      return stands_in_gap(other) && !text_absorbable_by_graphic(job_, sibling_, *other);
    };
    // A region that is no text, or a sibling of type NONBOX_REGN, needs no look at the gap: the
    // line counts as held. Otherwise one text in the gap that could not be absorbed is enough to
    // have it cut out.
    const bool is_free = region_.type == TEXT_REGN && sibling_.type != NONBOX_REGN;
    if (!is_free || std::ranges::none_of(job_.texts, parts_it)) return true;
    cut_block_column(sibling_, centre.x, gap, {line.box.x0, line.box.x1});
    return false;
  }

  void measure(const I2BOX& block, const I2BOX& line) {
    constexpr i32 DEEP = 50;  // pixels
    if (block.x1 <= line.x0) {
      clearance.left = std::min(clearance.left, line.x0 - block.x1);
    } else if (block.x0 >= line.x1) {
      clearance.right = std::min(clearance.right, block.x0 - line.x1);
    } else {
      const i32 common = block.v_overlap(line);
      clearance.is_overrun |= common > DEEP || 2 * common > std::min(block.height(), line.height());
    }
  }

  const POLYGON_JOB& job_;
  POLY_REGN& region_;
  POLY_REGN& sibling_;
};

}  // namespace

// Ends at the first sibling that surely holds a line. Otherwise the nearest picture closer than 50
// pixels wins, or a sibling that contains the region and has blocks above and below it. This is no
// mere query: on the way it cuts siblings and tightens the limits of both sides, and these changes
// stay even when the answer is null.
POLY_REGN* find_text_container(POLYGON_JOB& job, POLY_REGN& region) {
  constexpr i64 MOST_WORK = 60000010000;
  if (!region.parent) return nullptr;
  POLY_REGN* best = nullptr;
  i32 least = NEAR;
  for (POLY_REGN* sibling : siblings_of(job, region)) {
    const i64 pairs = static_cast<i64>(sibling->lines.size()) * region.lines.size();
    // Gives up on the whole search when the pairs of lines, times the children on both levels,
    // become too many. No children count as one, so that nothing is divided by zero.
    if (pairs * std::max(sibling->children.size(), 1) >= MOST_WORK / std::max(region.parent->children.size(), 1))
      return nullptr;
    SiblingSearch search(job, region, *sibling);
    if (search.run()) return sibling;
    const i32 distance = search.clearance.is_overrun ? 0 : search.clearance.least();
    const bool may_hold = is_picture(*sibling) && (region.type == TEXT_REGN || is_picture(region));
    const bool is_around = !best && sibling->box.contains(region.box) && search.has_blocks_above_and_below();
    // `least` starts at 50 and can only fall, so a sibling chosen for lying around at a distance
    // of 98 does not keep out a picture at 30 that comes later. At equal distances the earlier one
    // stays.
    if ((may_hold && distance < least) || is_around) best = sibling, least = std::min(least, distance);
    search.set_limits();
  }
  return best;
}

// --- Texts in pictures ---

namespace {

POLY_REGN* picture_around(const POLY_REGN& region) {
  POLY_BASE* above = region.parent;
  while (above && !(as_region(above) && is_picture(*as_region(above)))) above = above->parent;
  return as_region(above);
}

// What the picture has taken in before.
i64 sum_contained_textline(const POLY_REGN& graphic) {
  i64 sum = 0;
  poly_tree_visit(static_cast<const POLY_BASE&>(graphic), [&](const POLY_BASE& node) {
    const POLY_REGN* region = as_region(&node);
    const bool is_contained = region && region->type == CONT_GR_REGN;
    if (is_contained) sum += std::max(region->textline, 0);
    return is_contained || region == &graphic;
  });
  return sum;
}

i32 letters_of(const POLY_REGN& text) { return blocking_of(text)->char_count; }

// A picture takes in its labels, but never a text. Those that may go.
REGION_LIST labels_of(const POLYGON_JOB& job, const POLY_REGN& graphic) {
  constexpr i32 BIG = 25, SMALL = 9, MOST_LETTERS = 150, MOST_SCORE = 10, LABEL = 8;
  constexpr f64 LABEL_WIDTH = 1.5;  // inches
  REGION_LIST labels;
  i64 score = 0;
  i32 letters = 0, big = 0, medium = 0, small = 0;
  for (POLY_REGN* text : job.texts) {
    if (text->related_region != &graphic) continue;
    const bool may_go = text_absorbable_by_graphic(job, graphic, *text);
    if (!may_go && !graphic.box.contains(text->box)) continue;
    score += text->textline;
    letters += letters_of(*text);
    // A text that may not go counts as big whatever its length, as it speaks against mere labels.
    const bool is_big = !may_go || letters_of(*text) > BIG;
    ++(is_big ? big : letters_of(*text) < SMALL ? small : medium);
    if (may_go) labels.push_back(text);
  }
  // One big text outweighs up to 3 medium ones and, together with 2 medium, up to 5 small ones.
  // The picture then counts as holding a text, provided the score is no lower than that of what it
  // took in before. Little means a score below 3000 at 300 dpi and fewer than 150 letters.
  const bool is_text = small <= medium + 3 * big && medium <= 3 * big && score >= sum_contained_textline(graphic);
  const bool is_little = score < MOST_SCORE * job.dpi && letters < MOST_LETTERS && !job.one_line_regions;
  if (is_text || !is_little) return {};
  i32 letters_inside = 0;
  for (const POLY_REGN* text : job.texts)
    if (graphic.box.contains(text->box)) letters_inside += letters_of(*text);
  std::erase_if(labels, [&](const POLY_REGN* text) {
    // When the box holds more than twice the letters counted above, only short labels may still
    // go: up to 8 letters and, at 300 dpi, 450 pixels.
    const bool is_label = letters_of(*text) <= LABEL && text->box.width() <= LABEL_WIDTH * job.dpi;
    return text->text_state == STATE_YES || (letters_inside > 2 * letters && !is_label);
  });
  return labels;
}

}  // namespace

bool trim_text(POLYGON_JOB& job) {
  for (POLY_REGN* text : job.texts) {
    if (engine_state().cancelled()) return false;
    POLY_REGN* around = picture_around(*text);
    if (around)
      for (const LINE_REC* line : text->lines) trim_blocks_by_box(*around, line->box);
    POLY_REGN* container = find_text_container(job, *text);
    // A sibling that holds the text goes before a picture further up. Both are found through
    // text->parent, so a text related to a picture has the parent that put_into needs.
    text->related_region = container ? container : around;
  }
  bool any_moved = false;
  for (POLY_REGN* graphic : job.others)
    for (POLY_REGN* text : labels_of(job, *graphic)) {
      std::erase(job.texts, text);
      text->related_region = nullptr;
      for (const POLY_BASE* child : text->children) poly_add_box(*text, child->box);
      put_into(*graphic, *text);
      region_set_flags(*graphic, POLY_REGN::CHANGED);
      any_moved = true;
    }
  for (POLY_REGN* text : job.texts) text->related_region = nullptr;
  return any_moved;
}

// --- Graphics in graphics ---

namespace {

i32 least_distance(const POLY_REGN& a, const POLY_REGN& b) {
  // Stays at the largest i32 when either has no blocks, which trim_graphics then takes as too far.
  i32 least = std::numeric_limits<i32>::max();
  for (const LINE_REC* block : a.lines)
    for (const LINE_REC* other : b.lines) least = std::min(least, I2BOX_distance(block->box, other->box));
  return least;
}

}  // namespace

bool trim_graphics(POLYGON_JOB& job) {
  bool any_merged = false;
  // Walks a copy, because merging ends regions and splitting may add new ones to job.others.
  for (POLY_REGN* region : REGION_LIST(job.others)) {
    if (engine_state().cancelled()) return false;
    if (region->children.empty()) continue;
    POLY_REGN* around = find_text_container(job, *region);
    if (!around || std::ranges::find(job.others, around) == job.others.end()) continue;
    // The container must be strictly larger, so two regions of equal area stay apart.
    const bool may_go = region->block_state != STATE_YES && around->block_state != STATE_YES && region->parent &&
                        !region_test_flags(*region, POLY_REGN::VERTICAL_TEXT) &&
                        std::abs(around->area) > std::abs(region->area);
    if (!may_go || !I2BOX_touches(region->box, around->box) || least_distance(*region, *around) > job.dpi) continue;
    // The lists have to be handed over before the region is ended, and after that it must not be
    // touched. The merged blocks may not hang together, so they are split, and HUGE_TREE is worked
    // out last, from what is left.
    region_merge_lists(*around, *region);
    end_region(job, *region);
    split_unconnected_blocks(*around, job.others);
    region_set_flags(*around, POLY_REGN::HUGE_TREE, has_huge_tree(job, *around));
    any_merged = true;
  }
  return any_merged;
}

}  // namespace zenk
