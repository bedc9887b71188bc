/*
 * Turns the clumps of a text line into the boxes by which its baseline and x-height are found.
 * BaseboxMaker goes by size: it moves odd clumps to `set_apart`, joins the rest, and then adds one
 * box for a letter or several for a wide clump. basebox_by_levels goes by the levels already set
 * on a clump instead. Either way the old boxes are deleted first, so no pointer to them may be
 * kept across a rebuild. Boxes stand in the order of their clumps, which repositioning relies on.
 */
#include "Engine/blocking/lines/line_baseboxes.h"

#include <algorithm>
#include <memory>
#include <unordered_set>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Engine/blocking/lines/clump_joining.h"

namespace zenk {

namespace {

constexpr u32 WIDE_CLUMPS_STAY = 0x20;  // DECOMP_FLAG: a wide clump is a word of its own
constexpr u32 FROM_OTHER_LINE = CLUMP::STOOD_LOWER | CLUMP::STOOD_HIGHER;  // does not speak for the line's levels

// All factors are of the line's letter height.
constexpr f64 WIDE = 1.5, VERY_WIDE = 5, TALL = 3.5, FLAT = 0.1, LEAST_HEIGHT = 0.4, SLICE_WIDTH = 0.75;

class BaseboxMaker {
 public:
  BaseboxMaker(BK_LINE& line, i32 med_size, const BlockingJob& job) : line_(line), job_(job), size_(med_size) {
    // The larger of both sizes counts: 20 for the region and an x_mean of 23.6 give 24, while an
    // x_mean of 18.2 leaves 20.
    if (const XheightRecord* size = line.text_sizes.front(); size && size->x_mean + 0.5 > size_)
      size_ = static_cast<i32>(size->x_mean + 0.5);
  }

  i32 make() {
    line_.baseboxes.delete_all();
    set_apart_odd_clumps();
    if (line_.clumps.empty()) bring_back_tall_clumps();
    // Joined only now, so that rules and tall pieces set apart above are not merged with letters.
    join_line_clumps(line_, size_, job_);
    // Measured after the join, which can change heights. If no clump is high enough, low ones get
    // boxes too, or a line of dots would have none.
    const bool any_tall = std::ranges::any_of(
        line_.clumps, [this](const CLUMP* clump) { return exceeds(clump->box.height(), LEAST_HEIGHT); });
    i32 slices = 0;
    for (CLUMP* clump : line_.clumps) {
      if (clump_test_flags(*clump, FROM_OTHER_LINE)) continue;
      if (const i32 count = slices_of(*clump)) {
        add_slices(*clump, count);
        slices += count;
      } else if (!any_tall || exceeds(clump->box.height(), LEAST_HEIGHT) || is_letter_of_run(*clump)) {
        auto basebox = std::make_unique<LineGapRecord>();
        letter_char_class_scan(*basebox, *clump);
        line_.baseboxes.append_at_end(basebox.release());
      }
    }
    return slices;
  }

 private:
  bool exceeds(i32 length, f64 factor) const { return static_cast<f32>(length) > dblmuldbl(factor, size_); }
  bool keeps_wide_clumps() const { return job_.flags & WIDE_CLUMPS_STAY; }

  void set_apart_odd_clumps() {
    // For a letter height of 20, a width above 30 is suspect, or above 100 where wide clumps stay
    // words. Width alone sets nothing apart; the clump must also overlap a letter.
    const f64 wide = keeps_wide_clumps() ? VERY_WIDE : WIDE;
    for (DLIST_ITERATOR clump(line_.clumps); *clump;) {
      const I2BOX& box = clump->box;
      const bool is_odd = exceeds(box.height(), TALL) || !exceeds(box.height(), FLAT) ||
                          (exceeds(box.width(), wide) && overlaps_letter(**clump));
      if (is_odd)
        line_.set_apart.append_at_end(clump.remove());
      else
        ++clump;
    }
  }

  // The overlap is doubled to test for half of either width: 10 columns shared with a letter 20
  // wide are enough. Leaving the loop early relies on clumps being sorted by left edge.
  bool overlaps_letter(const CLUMP& wide) const {
    for (const CLUMP* clump : line_.clumps) {
      const I2BOX& box = clump->box;
      if (box.x0 >= wide.box.x1) break;
      const i32 common = 2 * box.h_overlap(wide.box);
      if (clump != &wide && common > 0 && exceeds(box.height(), LEAST_HEIGHT) &&
          (common >= wide.box.width() || common >= box.width()))
        return true;
    }
    return false;
  }

  // A line of nothing but large letters.
  void bring_back_tall_clumps() {
    // At 300 rows to the inch, pieces of 600 rows or more stay set apart.
    constexpr i32 MOST_INCHES = 2;
    for (DLIST_ITERATOR clump(line_.set_apart); *clump;) {
      const i32 height = clump->box.height();
      if (exceeds(height, TALL) && height < MOST_INCHES * job_.image.y_resolution())
        line_.clumps.append_at_end(clump.remove());
      else
        ++clump;
    }
  }

  // How many letters a wide clump may hold; 0 when it is one.
  i32 slices_of(const CLUMP& clump) const {
    // The 2 keeps the step in add_slices at 1 or more. With a size of 1, a width of 10 would give
    // 13 slices and a step of 0, and that loop would not end.
    const i32 size = std::max({clump.box.height(), size_, 2});
    const bool is_wide = static_cast<f32>(clump.box.width()) > dblmuldbl(WIDE, size);
    // A clump 100 wide at size 20 is wider than 30, so it gives 100 / 15, cut down to 6 slices.
    return is_wide && !clump_test_flags(clump, CLUMP::LETTER_LIKE)
               ? static_cast<i32>(static_cast<f32>(clump.box.width()) / dblmuldbl(SLICE_WIDTH, size))
               : 0;
  }
  static bool is_letter_of_run(const CLUMP& clump) {
    return clump_test_flags(clump, CLUMP::ROW_RUN) &&
           static_cast<f32>(clump.box.width()) < dblmuldbl(WIDE, clump.box.height());
  }

  void add_slices(CLUMP& clump, i32 count) {
    const i32 step = clump.box.width() / count, right = clump.box.x1;
    for (i32 x = clump.box.x0, end = 0; x < right; x = end) {
      end = x + step;
      // A rest of less than half a step joins the last slice: 100 columns in 6 slices have a step
      // of 16, and the last runs from 80 to 100, not to 96.
      if (right - end < step / 2) end = right;
      auto basebox = std::make_unique<LineGapRecord>();
      if (keeps_wide_clumps())
        clump_y_extent_in_xrange(clump, x, end, basebox->box);
      else
        clump_box_in_xrange(clump, x, end, basebox->box);
      // A box still at its initial value found nothing of the clump in these columns. It is
      // dropped, though the count that make() returns includes it.
      if (basebox->box.x0 == I2BOX().x0) continue;
      basebox->clump = &clump;
      gap_set_flags(*basebox, LineGapRecord::OF_CUT_CLUMP);
      if (keeps_wide_clumps()) xheight_band_from_letters(*basebox, clump);
      line_.baseboxes.append_at_end(basebox.release());
    }
  }

  BK_LINE& line_;
  const BlockingJob& job_;
  i32 size_;
};

}  // namespace

i32 bk_line_make_baseboxes(BK_LINE& line, i32 med_size, const BlockingJob& job) {
  return BaseboxMaker(line, med_size, job).make();
}

std::unique_ptr<LineGapRecord> basebox_by_levels(CLUMP& clump) {
  if (clump.baseline == NOT_SET || clump_space_kind(clump) || clump_test_flags(clump, FROM_OTHER_LINE)) return nullptr;
  auto basebox = std::make_unique<LineGapRecord>();
  letter_char_class_scan(*basebox, clump);
  basebox->baseline = clump.baseline;
  basebox->descender_line = clump.descender_line;
  basebox->x_line = clump.x_line;
  basebox->cap_line = clump.cap_line;
  // Rows that the letter reaches below its baseline: a bottom at 112 and a baseline at 105 give 7.
  basebox->residual = clump.box.y1 - clump.baseline;
  return basebox;
}

void bk_line_build_baseboxes(BK_LINE& line) {
  line.baseboxes.delete_all();
  for (CLUMP* clump : line.clumps)
    if (auto basebox = basebox_by_levels(*clump)) line.baseboxes.append_at_end(basebox.release());
}

LineGapRecord* bk_line_piece_for_clump(const BK_LINE& line, const CLUMP& clump) {
  constexpr i32 OWN = 2147483647;
  constexpr i32 SLANT = 4;  // letters may lean: rows up for one to the right
  const I2BOX& box = clump.box;
  LineGapRecord* best = nullptr;
  i32 most = -OWN;
  for (LineGapRecord* basebox : line.baseboxes) {
    const i32 common = basebox->clump == &clump ? OWN : basebox->box.h_overlap(box);
    // Of several slices of the clump itself the first is returned, as a later one is not greater
    // than OWN.
    if (common > most) best = basebox, most = common;
    const I2BOX& owner = basebox->clump->box;
    if (SLANT * basebox->box.x0 > SLANT * box.x1 + std::max(0, box.y0 - basebox->box.y0) &&
        SLANT * owner.x0 > SLANT * box.x1 + std::max(0, owner.y0 - box.y0))
      break;
  }
  return best;
}

void bk_line_reposition_basebox(BK_LINE& line, LineGapRecord& basebox) {
  line.baseboxes.unlink(&basebox);
  // Base boxes stand in the order of their clumps.
  std::unordered_set<const CLUMP*> behind;
  // Slices of the same clump are not in the set, so the box lands behind its siblings and before
  // the first box of a later clump.
  for (const CLUMP* clump = line.clumps.get_next(basebox.clump); clump; clump = line.clumps.get_next(clump))
    behind.insert(clump);
  for (LineGapRecord* other : line.baseboxes)
    if (behind.contains(other->clump)) return line.baseboxes.insert_before(other, &basebox);
  line.baseboxes.append_at_end(&basebox);
}

}  // namespace zenk
