// What stands where on a page: texts by their rows, everything else by its outline.
//
// The box of a region says little: a column may lead around a picture, and a picture around a text. A piece is a row of
// a text, or a rectangle of another region; its owner is its region's number, the texts first.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;
struct TEXT_ROW;

class RegionPlaces {
 public:
  // `rows` are those of the texts. Each is told its piece.
  RegionPlaces(std::span<POLY_REGN* const> texts, std::span<std::vector<TEXT_ROW>> rows,
               std::span<POLY_REGN* const> others);

  // Calls visit(owner, piece) for the pieces in an area. A visitor that returns bool ends the walk with false.
  template <class VISIT>
  void for_each(const I2BOX& area, VISIT&& visit) const {
    boxes_.for_each(area, [&](i32 piece) { return visit(owners_[piece], piece); });
  }
  // Whose pieces hold a point. Around a letter: its own region, and what lies behind it.
  std::vector<i32> owners_at(I2COORD point) const;
  I2BOX box(i32 piece) const { return boxes_[piece]; }

  // For rows that change.
  void set(i32 piece, const I2BOX& box) { boxes_.set(piece, box); }
  void set_owner(i32 piece, i32 owner) { owners_[piece] = owner; }

 private:
  BoxIndex boxes_;
  std::vector<i32> owners_;
};

inline bool is_one_of(const std::vector<i32>& owners, i32 owner) {
  return std::ranges::find(owners, owner) != owners.end();
}

constexpr I2COORD middle_of(const I2BOX& box) {
  return {static_cast<i16>((box.x0 + box.x1) / 2), static_cast<i16>((box.y0 + box.y1) / 2)};
}
constexpr I2BOX outset(I2BOX box, i32 dx, i32 dy) {
  box.outset(dx, dy);
  return box;
}

}  // namespace zenk
