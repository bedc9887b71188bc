// The texts of a page while what is read across is joined: their rows, what stands where, and which are left.
//
// A text is known by its number in the list that the joins began with. One that has gone into another is no text any
// more.
#pragma once

#include <span>
#include <unordered_map>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/records/text_rows.h"
#include "Engine/blocking/tidy/margin_column_join.h"
#include "Engine/blocking/tidy/regions/region_places.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// The rule lines between regions, of all that is around them.
class RulesAround {
 public:
  explicit RulesAround(const std::vector<POLY_REGN*>& regions);

  // Whether one runs through the area, from side to side for at least that far.
  bool any_across(const I2BOX& area, i32 least) const;
  bool any_upright(const I2BOX& area) const;  // of a row; a box to be ticked parts nothing

 private:
  bool is_side_of_square(const I2BOX& rule) const;

  BoxIndex rules_;
};

// Putting rows together takes a look at every letter, so steps that change no text share them.
using ROWS_OF_TEXTS = std::unordered_map<const POLY_REGN*, std::vector<TEXT_ROW>>;
ROWS_OF_TEXTS rows_of_texts(const REGION_LIST& texts);

class TextBlocks {
 public:
  explicit TextBlocks(const JOIN_JOB& job);

  std::size_t size() const { return regions_.size(); }
  POLY_REGN* region(i32 i) const { return regions_[i]; }
  const std::vector<TEXT_ROW>& rows(i32 i) const { return rows_[i]; }
  std::vector<i32> from_top() const;  // the texts that are left
  bool have_one_parent(i32 a, i32 b) const { return region(a)->parent == region(b)->parent; }

  const RulesAround& rules() const { return rules_; }
  i32 dpi() const { return job_.dpi; }

  // A row of a text, and a row with its text.
  struct Place {
    i32 text = -1;
    std::size_t row = 0;
    bool found() const { return text >= 0; }
  };
  // The nearest row to the right, when it is the first thing there within that distance, and its text has the same
  // parent or stands in the same grid.
  Place right_of(i32 text, const TEXT_ROW& row, i32 reach) const;
  // Whether another text ends within that distance on the left.
  bool follows_text(i32 text, const TEXT_ROW& row, i32 reach) const;
  const TEXT_ROW& row(const Place& place) const { return rows(place.text)[place.row]; }

  // --- Joining; whatever is absorbed ends ---

  // Into the first one, where rows that lie level become one. It leaves its cell when the others stand in other ones.
  void join_beside(std::span<const i32> texts);
  void deal_out(i32 absorbed, std::span<const Place> homes);  // each of its rows to another text

  ROWS_OF_TEXTS take_rows() &&;  // of the texts that are left

 private:
  bool is_text(i32 i) const { return i < static_cast<i32>(regions_.size()) && region(i) && !rows(i).empty(); }
  bool stand_in_one_grid(i32 a, i32 b) const;  // each in a cell of it
  void absorb(i32 keeper, POLY_REGN& region);
  void renew_rows(i32 i);

  const JOIN_JOB& job_;
  std::vector<POLY_REGN*> regions_;
  RulesAround rules_;
  std::vector<std::vector<TEXT_ROW>> rows_;
  RegionPlaces places_;
};

}  // namespace zenk
