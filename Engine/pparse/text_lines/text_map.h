// Where the lines, or the blocks, of a set lie: finds them, and runs passes that join them.
//
// No search answers a piece that another one has absorbed. Where two are equally good, the first by its rank wins.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Engine/pparse/text_lines/join_agenda.h"

namespace zenk {

template <class PIECE>
class TextMap {
 public:
  // Takes over the pieces of a list, which must stay as it is, and ranks them by their bottoms.
  void assign(const std::vector<std::unique_ptr<PIECE>>& list) {
    list_ = &list;
    agenda_.clear();
    i32 place = 0;
    for (const auto& piece : list) {
      piece->rank = rank_at(piece->box.y1, place);
      piece->place = place++;
    }
    boxes_.assign(place, [this](i32 i) { return at(i).box; });
  }
  void set_box(PIECE& piece, const I2BOX& box) {
    piece.box = box;
    boxes_.set(piece.place, box);
  }
  void set_merged(PIECE& piece) {
    piece.flags |= 1;
    boxes_.set(piece.place, {});
  }

  const BoxIndex& boxes() const { return boxes_; }

  // --- Searches in an area ---

  // Calls visit(piece) for all of them, in any order. A visitor that returns bool ends the walk with false. It must not
  // join pieces.
  template <class VISIT>
  void for_each(const I2BOX& area, VISIT&& visit) const {
    looked_at_ |= area;
    boxes_.for_each(area, [&](i32 place) { return visit(at(place)); });
  }
  // All of them that fit(piece), by their ranks.
  template <class FITS>
  std::vector<PIECE*> all(const I2BOX& area, FITS&& fits) const {
    std::vector<PIECE*> found;
    for_each(area, [&](PIECE& piece) {
      if (fits(piece)) found.push_back(&piece);
    });
    std::ranges::sort(found, {}, &PIECE::rank);
    return found;
  }
  // The first one that fits; null when there is none.
  template <class FITS>
  PIECE* first(const I2BOX& area, FITS&& fits) const {
    PIECE* first = nullptr;
    for_each(area, [&](PIECE& piece) {
      if ((!first || piece.rank < first->rank) && fits(piece)) first = &piece;
    });
    return first;
  }
  // Whether any fits.
  template <class FITS>
  bool any(const I2BOX& area, FITS&& fits) const {
    const PIECE* found = nullptr;
    boxes_.for_each(area, [&](i32 place) {
      if (fits(at(place))) found = &at(place);
      return !found;
    });
    looked_at_ |= found ? found->box : area;  // as long as this one stands, the others do not matter
    return found;
  }
  // Whether any that lies across an edge of the area fits.
  template <class FITS>
  bool any_across(const I2BOX& area, FITS&& fits) const {
    looked_at_ |= area;
    bool found = false;
    boxes_.for_each_cut(area, [&](i32 place) {
      found = fits(at(place));
      return !found;
    });
    return found;
  }
  // Whether another piece holds this one.
  bool is_inside_another(const PIECE& piece) const {
    looked_at_ |= piece.box;
    bool found = false;
    boxes_.for_each_around(piece.box, [&](i32 place) {
      found = place != piece.place;
      return !found;
    });
    return found;
  }
  // Of those that fit, the one whose edge comes first from one side of the area.
  template <Side FROM, class FITS>
  PIECE* nearest(I2BOX area, FITS&& fits) const {
    const auto distance = [](const I2BOX& box) -> i32 {
      return FROM == Side::left ? box.x0 : FROM == Side::above ? box.y0 : FROM == Side::right ? -box.x1 : -box.y1;
    };
    PIECE* nearest = nullptr;
    boxes_.for_each_from<FROM>(area, [&](i32 place) {
      PIECE& piece = at(place);
      const i32 nearer = nearest ? distance(nearest->box) - distance(piece.box) : 1;
      if (nearer < 0 || (nearer == 0 && piece.rank > nearest->rank) || !fits(piece)) return;
      nearest = &piece;
      // The walk goes on with what may still be nearer, or as near.
      if constexpr (FROM == Side::left) area.x1 = clamp_i16(piece.box.x0 + 1);
      if constexpr (FROM == Side::above) area.y1 = clamp_i16(piece.box.y0 + 1);
      if constexpr (FROM == Side::right) area.x0 = clamp_i16(piece.box.x1 - 1);
      if constexpr (FROM == Side::below) area.y0 = clamp_i16(piece.box.y1 - 1);
    });
    looked_at_ |= area;
    return nearest;
  }
  // Widens the area until no piece that counts(piece) lies across its edge. False as soon as fits(area) is, and then
  // unfinished.
  template <class COUNTS, class FITS>
  bool close(I2BOX& area, COUNTS&& counts, FITS&& fits) const {
    for (bool grown = true; grown && fits(area);) {
      grown = false;
      // The walk goes on with the area as it has grown.
      boxes_.for_each_cut(area, [&](i32 place) {
        if (!counts(at(place))) return true;
        area |= at(place).box;
        grown = true;
        return fits(area);
      });
    }
    looked_at_ |= area;
    return fits(area);
  }

  // --- Passes ---

  // Tries all pieces for which something may have changed since the pass ran last. `join(piece)` returns how many
  // joins it has made. Returns the number of all.
  template <class JOIN>
  i32 run(std::string_view pass, JOIN&& join, JoinAgenda::Order order = JoinAgenda::Order::onwards) {
    if (agenda_.empty()) start_agenda();
    i32 joins = 0;
    agenda_.start(pass, order);
    while (TEXT_PIECE* piece = agenda_.next()) {
      looked_at_ = piece->box;
      joins += join(static_cast<PIECE&>(*piece));
      agenda_.tried(*piece, looked_at_);
    }
    return joins;
  }
  // For a pass that hangs on more than the searches in this map.
  void look_at(const I2BOX& area) const { looked_at_ |= area; }
  // To be told of all that changes. `by` already has its new box.
  void absorbed(const PIECE& piece, PIECE& by) { agenda_.absorbed(piece, by); }
  void changed(PIECE& piece) { agenda_.changed(piece); }
  void changed(const I2BOX& area) { agenda_.changed(area); }

 private:
  PIECE& at(i32 place) const { return *(*list_)[static_cast<u32>(place)]; }

  void start_agenda() {
    std::vector<TEXT_PIECE*> pieces;
    for (const auto& piece : *list_)
      if (!piece->merged()) pieces.push_back(piece.get());
    std::ranges::sort(pieces, {}, &TEXT_PIECE::rank);
    agenda_.assign(std::move(pieces), boxes_);
  }

  const std::vector<std::unique_ptr<PIECE>>* list_ = nullptr;
  BoxIndex boxes_;  // by the places of the pieces
  JoinAgenda agenda_;
  mutable I2BOX looked_at_;  // holds all areas that the current try has searched
};

}  // namespace zenk
