/*
 * Cuts a region of a few rows into side-by-side pieces where an empty vertical lane runs through
 * all its rows and the columns underneath confirm the place. HeadingSplitter finds the x of a cut,
 * split_off moves the clumps right of it to a new region, and renew rebuilds the rows of both
 * halves. The search then goes on with the right half, so its rows must be up to date before the
 * next round.
 */
#include "Engine/blocking/tidy/heading_splits.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/text_rows.h"
#include "Engine/blocking/tidy/region_places.h"

namespace zenk {

namespace {

constexpr std::size_t MOST_ROWS = 4;  // of a heading

struct GAP {
  i32 left, right;
  i32 width() const { return right - left; }
};

// Where the row is free for at least that width, its ends included.
std::vector<GAP> free_places(const TEXT_ROW& row, const I2BOX& region, i32 least) {
  std::vector<GAP> gaps;
  i32 right = region.x0;
  const auto add = [&](i32 x) {
    if (x - right >= least) gaps.push_back({right, x});
  };
  for (const CLUMP* clump : row.clumps) {
    add(clump->box.x0);
    // The maximum keeps a clump that ends under a wider one before it from opening a false gap.
    right = std::max<i32>(right, clump->box.x1);
  }
  add(region.x1);
  return gaps;
}

// Lanes that run down between the words of all rows, from left to right.
std::vector<GAP> lanes_in(const std::vector<TEXT_ROW>& rows, const I2BOX& region) {
  // Starts with the full width and narrows it row by row: gaps 300..500 and 340..560 leave the
  // lane 340..500. Each row asks for the height of its own capitals as width.
  std::vector<GAP> lanes{{region.x0, region.x1}};
  for (const TEXT_ROW& row : rows) {
    const i32 least = row.capitals;
    std::vector<GAP> common;
    for (const GAP& gap : free_places(row, region, least))
      for (const GAP& lane : lanes)
        if (const GAP both{std::max(gap.left, lane.left), std::min(gap.right, lane.right)}; both.width() >= least)
          common.push_back(both);
    lanes = std::move(common);
  }
  // Space at either end is a margin or a short row, with nothing to part there.
  std::erase_if(lanes, [&region](const GAP& lane) { return lane.left == region.x0 || lane.right == region.x1; });
  return lanes;
}

I2BOX box_of(const std::vector<TEXT_ROW>& rows) {
  I2BOX box;
  for (const TEXT_ROW& row : rows) box |= row.box;
  return box;
}

class HeadingSplitter {
 public:
  explicit HeadingSplitter(const BlockingJob& job) : texts_(job.text_regions), places_(job) {}

  // Where the first heading ends; nothing when the region is a single one.
  std::optional<i32> find_end(const POLY_REGN& region, const std::vector<TEXT_ROW>& rows) const {
    if (rows.empty() || rows.size() > MOST_ROWS) return {};
    const I2BOX box = box_of(rows);
    const std::vector<GAP> lanes = lanes_in(rows, box);
    if (lanes.empty()) return {};
    const std::vector<I2BOX> columns = columns_below(region, rows.back(), box);
    // The leftmost lane that fits wins; later ones are found when the right half is searched. The
    // middle of a lane is free in all rows, so a cut there goes through no clump.
    for (const GAP& lane : lanes)
      if (parts_columns(lane, columns, rows.back().capitals)) return (lane.left + lane.right) / 2;
    return {};
  }

 private:
  std::vector<I2BOX> columns_below(const POLY_REGN& region, const TEXT_ROW& last, const I2BOX& box) const {
    constexpr i32 REACH = 4;  // heights of capitals
    std::vector<i32> owners;
    // Looks only a short way down from the heading, but a column found there is measured by all
    // its rows.
    places_.for_each(I2BOX(box.x0, box.y1, box.x1, box.y1 + REACH * last.capitals), [&](i32 owner, i32) {
      if (!is_one_of(owners, owner)) owners.push_back(owner);
    });
    std::vector<I2BOX> columns;
    for (const i32 owner : owners) {
      // Numbers past the end of the text list do not stand for texts.
      if (owner >= static_cast<i32>(texts_.size())) continue;
      const POLY_REGN* below = texts_[owner];
      const RegionRows* text = rows_of(*below);
      // Three rows or more make a column, which keeps other short headings out.
      if (below != &region && text && text->rows.size() > 2) columns.push_back(box_of(text->rows));
    }
    return columns;
  }

  // The next heading begins where a column does, and another column ends before that.
  static bool parts_columns(const GAP& lane, const std::vector<I2BOX>& columns, i32 slack) {
    return std::ranges::any_of(columns, [&](const I2BOX& right) {
      // With capitals 30 high and a lane 340..500, a column that starts at 510 fits if another
      // starts left of 340 and ends by 510.
      return std::abs(right.x0 - lane.right) < slack && std::ranges::any_of(columns, [&](const I2BOX& left) {
               return left.x0 < lane.left && left.x1 <= right.x0;
             });
    });
  }

  // A copy, so that owner numbers still find their regions while new ones are being collected.
  const std::vector<POLY_REGN*> texts_;
  const RegionPlaces places_;
};

// Brings box, line score and blocking record in line with the clumps that are left. The height is
// held over vect_set_box and put back.
void renew(POLY_REGN& region) {
  auto text = std::make_unique<RegionRows>(text_rows(region));
  const u8 height = region.height;
  region.textline = 0;
  for (const CLUMP* clump : region.clumps) region.textline += clump->line_score;
  vect_set_box(region, box_of(text->rows));
  region.height = height;
  region.bk_regn = std::move(text);
}

// Takes what lies right of a place into a region of its own.
POLY_REGN& split_off(POLY_REGN& region, i32 x) {
  auto* right = new POLY_REGN;
  region_copy(*right, region);
  // The region must have a parent, which takes the new one as a child.
  poly_add_child(*region.parent, right);
  for (CLUMP *clump = region.clumps.front(), *next = nullptr; clump; clump = next) {
    // Taken first, because the clump is linked into the other list below.
    next = region.clumps.get_next(clump);
    if (clump->box.x0 < x) continue;
    clump_move_outlines(*clump, region, *right);
    region.clumps.unlink(clump);
    right->clumps.append_at_end(clump);
  }
  renew(region);
  renew(*right);
  return *right;
}

}  // namespace

bool split_headings(BlockingJob& job) {
  const HeadingSplitter splitter(job);
  std::vector<POLY_REGN*> texts;
  for (POLY_REGN* region : job.text_regions) {
    texts.push_back(region);
    // Each round works on the last piece, so three headings A, B and C part as A | BC, then B | C.
    // When cancelled, the remaining regions are still listed, only unsplit.
    while (!engine_state().cancelled()) {
      const RegionRows* text = rows_of(*texts.back());
      const std::optional<i32> end = text ? splitter.find_end(*region, text->rows) : std::nullopt;
      if (!end) break;
      texts.push_back(&split_off(*texts.back(), *end));
    }
  }
  const bool any = texts.size() > job.text_regions.size();
  job.text_regions = std::move(texts);
  return any;
}

}  // namespace zenk
