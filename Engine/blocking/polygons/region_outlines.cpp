/*
 * Gives text regions outlines made as the union of their row boxes, each row widened into the free
 * room beside it. One Outliner serves all regions of a job, and its places are updated with every
 * widened row, so the order of the regions decides who gets the room between two of them. Texts
 * that have lines rather than rows go the same way: their lines stand in as rows for the time of
 * the call, and the records of all regions are put back afterwards.
 */
#include "Engine/blocking/polygons/region_outlines.h"

#include <algorithm>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "Engine/blocking/records/blocking_job.h"
#include "Engine/blocking/records/text_rows.h"
#include "Engine/blocking/tidy/region_places.h"

namespace zenk {

namespace {

I2BOX common_part(const I2BOX& a, const I2BOX& b) {
  return {std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1), std::min(a.y1, b.y1)};
}

// Makes outlines one region after the other. What one has taken of the room between two is closed to the next.
class Outliner {
 public:
  explicit Outliner(const BlockingJob& job) : page_(0, 0, job.image.x_size(), job.image.y_size()), places_(job) {}

  // Leaves the region's outline alone when no box remains or the union is not a single polygon.
  // The places taken by its rows stay changed even then.
  void outline(POLY_REGN& region, const std::vector<TEXT_ROW>& rows, i32 owner) {
    I2BOX box;
    for (const TEXT_ROW& row : rows) box |= row.box;
    box.outset(1);
    box = common_part(box, region.parent ? region.parent->box : page_);
    if (box.is_empty()) return;
    const POLY_LIST outlines = rect_union_outlines(lines_of(rows, box, owner));
    const POLY_VECT* outline = as_polygon(outlines.front());
    if (outlines.size() != 1 || !outline) return;
    // The height is carried over the call, so that the region keeps its own and not one that comes
    // with the outline.
    const u8 height = region.height;
    vect_from_outline(region, *outline);
    region.height = height;
  }

 private:
  // Each down to the next one.
  std::vector<I2BOX> lines_of(const std::vector<TEXT_ROW>& rows, const I2BOX& region, i32 owner) {
    std::vector<I2BOX> boxes;
    I2BOX upper;
    for (std::size_t i = 0; i < rows.size(); ++i) {
      I2BOX line = rows[i].box;
      // Closes the gap between rows: with rows at 100 to 120 and 130 to 150 the first reaches to
      // 130. As widened() adds a pixel above and below, they become 99 to 131 and 129 to 151 and
      // surely overlap.
      if (i + 1 < rows.size()) line.y1 = std::max(line.y1, rows[i + 1].box.y0);
      line = common_part(widened(line, middle_of(rows[i].box), region, owner), region);
      places_.set(rows[i].piece, line);
      // A line may begin right of the end of the one above.
      if (i > 0 && upper.h_overlap(line) <= 0)
        boxes.push_back({std::min(upper.x0, line.x0), line.y0, std::max(upper.x1, line.x1), line.y0 + 1});
      // Without the flat bridge above, two lines with no column in common would fall into two
      // rings, and outline() would give up.
      boxes.push_back(line);
      upper = line;
    }
    return boxes;
  }

  // As far as there is room within the region.
  I2BOX widened(const I2BOX& line, I2COORD middle, const I2BOX& region, i32 owner) const {
    // Regions that cover the middle of this row are ignored, since they lie on neither side of it.
    const std::vector<i32> behind = places_.owners_at(middle);
    I2BOX wide(region.x0, line.y0 - 1, region.x1, line.y1 + 1);
    // Works on a copy of the box, because the callback narrows `wide` during the walk. A neighbour
    // never cuts into the line itself: for a line from 100 to 300, one ending at 60 sets the left
    // end to 60, one ending at 120 only to 100.
    places_.for_each(I2BOX(wide), [&](i32 other, i32 piece) {
      if (other == owner || is_one_of(behind, other)) return;
      const I2BOX box = places_.box(piece);
      if (box.x0 + box.x1 < 2 * middle.x)
        wide.x0 = std::max(wide.x0, std::min(box.x1, line.x0));
      else
        wide.x1 = std::min(wide.x1, std::max(box.x0, line.x1));
    });
    return wide;
  }

  const I2BOX page_;
  RegionPlaces places_;
};

}  // namespace

void outline_text_regions(BlockingJob& job) {
  Outliner outliner(job);
  i32 owner = -1;
  for (POLY_REGN* region : job.text_regions) {
    // Counts regions without rows too, so that the owner stays the index in text_regions.
    ++owner;
    if (engine_state().cancelled()) return;
    if (const RegionRows* record = rows_of(*region); record && !record->rows.empty())
      outliner.outline(*region, record->rows, owner);
  }
}

namespace {

// While this lives, texts are known by their rows instead of their lines.
class LinesAsRows {
 public:
  // Keeps only a view of the texts, so the list behind it must outlive this object and keep its
  // order: the destructor returns records by index.
  explicit LinesAsRows(std::span<POLY_REGN* const> texts) : texts_(texts) {
    for (POLY_REGN* region : texts_) {
      std::vector<TEXT_ROW> rows;
      for (const LINE_REC* line : region->lines) rows.emplace_back().box = line->box;
      held_.push_back(std::exchange(region->bk_regn, std::make_unique<RegionRows>(std::move(rows))));
    }
  }
  ~LinesAsRows() {
    for (std::size_t i = 0; i < held_.size(); ++i) texts_[i]->bk_regn = std::move(held_[i]);
  }
  LinesAsRows(const LinesAsRows&) = delete;
  LinesAsRows& operator=(const LinesAsRows&) = delete;

 private:
  std::span<POLY_REGN* const> texts_;
  std::vector<std::unique_ptr<EXTENDER>> held_;
};

}  // namespace

void outline_text_lines(BlockingJob& job, std::span<POLY_REGN* const> texts) {
  // Whatever else has lines stands in the way with the outline that it has.
  std::vector<std::pair<POLY_REGN*, std::unique_ptr<EXTENDER>>> others;
  // With their records moved away, these regions have no rows and are passed over by
  // outline_text_regions().
  for (POLY_REGN* region : job.text_regions)
    if (std::ranges::find(texts, region) == texts.end()) others.emplace_back(region, std::move(region->bk_regn));
  {
    const LinesAsRows rows(texts);
    outline_text_regions(job);
  }
  // Reached after a cancelled run as well, since that is a plain return.
  for (auto& [region, blocking] : others) region->bk_regn = std::move(blocking);
}

}  // namespace zenk
