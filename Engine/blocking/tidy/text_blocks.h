// The text regions of a page while they are joined: what stands where, and which are left.
//
// A text is known by its number in the job's list. One that has gone into another is no text any more.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/records/text_rows.h"
#include "Engine/blocking/tidy/region_places.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct BlockingJob;

// The rule lines between regions, of all that is around them.
class RulesAround {
 public:
  explicit RulesAround(const std::vector<POLY_REGN*>& regions);

  // Whether one runs through the area, from side to side for at least that far.
  bool any_across(const I2BOX& area, i32 least) const;
  bool any_upright(const I2BOX& area) const;

 private:
  BoxIndex rules_;
};

class TextBlocks {
 public:
  explicit TextBlocks(BlockingJob& job);

  std::size_t size() const { return regions_.size(); }
  POLY_REGN* region(i32 i) const { return regions_[i]; }
  // Null for what is no text, and for texts that stay as they are.
  RegionRows* text(i32 i) const;
  std::vector<i32> from_top() const;
  std::vector<POLY_REGN*> texts() const;  // that are left
  bool have_one_parent(i32 a, i32 b) const { return region(a)->parent == region(b)->parent; }
  bool stand_in_one_grid(i32 a, i32 b) const;  // each in a cell of it

  const RegionPlaces& places() const { return places_; }
  const RulesAround& rules() const { return rules_; }
  i32 dpi() const { return dpi_; }

  // A row of a text, and a row with its text.
  struct Place {
    i32 text = -1;
    std::size_t row = 0;
    bool found() const { return text >= 0; }
  };
  // The nearest row to the right, when it is the first thing there within that distance, and its text has the same
  // parent or stands in the same grid.
  Place right_of(i32 text, const TEXT_ROW& row, i32 reach) const;
  Place around(i32 text, const TEXT_ROW& row) const;  // the row of another text whose box holds this one
  const TEXT_ROW& row(const Place& place) const { return text(place.text)->rows[place.row]; }

  // --- Joining; whatever is absorbed ends ---

  void join_below(i32 keeper, i32 absorbed);
  // Into the first one, where rows that lie level become one. It leaves its cell when the others stand in other ones.
  void join_beside(std::span<const i32> texts);
  void deal_out(i32 absorbed, std::span<const Place> homes);  // each of its rows to another
  bool any_joined() const { return any_joined_; }

 private:
  void remove(i32 i);

  i32 dpi_;
  std::vector<POLY_REGN*> regions_;
  RulesAround rules_;
  RegionPlaces places_;
  bool any_joined_ = false;
};

}  // namespace zenk
