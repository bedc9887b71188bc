/*
 * Joins the pieces of dashed and dotted rules into single parts, first for level rules and then
 * for upright ones. Parts are split into lanes, and each lane is searched for runs. Short plain
 * rules at an even pitch become one dashed part; the ends of dashed parts, and of dotted ones in
 * columns, then take in clumps that pass for marks; last, styled parts are merged across gaps free
 * of text. Merged parts get kind 0 and are deleted at the end of the pass, while a clump taken in
 * is deleted at once.
 */
#include "Engine/pparse/neighbours/worn_runs.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_map>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/neighbours/neighbour_grid.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

constexpr f64 ALIKE = 1.25;
constexpr i32 DASHED = 1;  // style of a part; 2 dotted

// The 2 pixels matter for small marks, where a factor is too strict: 3 and 5 are alike by the
// first test alone.
bool are_alike(f64 a, f64 b) { return std::abs(a - b) <= 2 || approximately_equal_double(a, b, ALIKE); }

class RUN_JOINER {
 public:
  RUN_JOINER(POLY_REGN& region, Axis axis, i32 dpi) : region_(region), axis_(axis), dpi_(dpi) {
    const u32 kind = axis == Axis::X ? PART_HORIZONTAL : PART_VERTICAL;
    const u32 of_grid = axis == Axis::X ? PART_GRID_HORIZONTAL : PART_GRID_VERTICAL;
    // Parts of a grid enter only while they are plain. If one becomes the head of a run, merge()
    // gives it the ordinary kind.
    for (ZONE_PART* part : region.rule_parts)
      if (part->kind == kind || (part->kind == of_grid && part->style == 0)) parts_.push_back(part);
    // By the lane that they stand in, and then along it.
    std::ranges::stable_sort(parts_, {}, [this](const ZONE_PART* p) { return lane(*p); });
  }

  void join_dashes() { join(&RUN_JOINER::dashes_from); }
  void join_worn() { join(&RUN_JOINER::pieces_from); }
  // Broken marks were too uneven for a run, but go on where it ends.
  void take_in_broken_marks() {
    for (ZONE_PART* part : parts_)
      if (part->style == DASHED || (part->style != 0 && axis_ == Axis::Y))
        for (const int step : {-1, 1}) extend(*part, step);
  }

 private:
  using PARTS = std::vector<ZONE_PART*>;

  f32 from(const ZONE_PART& part) const { return coordinate(part.p1, axis_); }
  f32 to(const ZONE_PART& part) const { return coordinate(part.p2, axis_); }
  f32 lane(const ZONE_PART& part) const {
    return (coordinate(part.p1, across(axis_)) + coordinate(part.p2, across(axis_))) / 2;
  }
  f32 gap(const ZONE_PART& a, const ZONE_PART& b) const { return from(b) - to(a); }

  // Each lane by itself: parts of one rule stand within a pixel or two of each other, or lean with the page.
  void join(PARTS (RUN_JOINER::*run_from)(const PARTS& lane, std::size_t first)) {
    for (std::size_t begin = 0, end = 0; begin < parts_.size(); begin = end) {
      // Each part is compared with its neighbour, not with the first, so a leaning rule stays
      // together: lanes 100, 101.5 and 103 make one, though the ends are 3 apart.
      const f32 reach = std::max(2.0f, parts_[begin]->thickness);
      end = begin + 1;
      while (end < parts_.size() && lane(*parts_[end]) - lane(*parts_[end - 1]) <= reach) ++end;
      PARTS in_lane(parts_.begin() + static_cast<std::ptrdiff_t>(begin),
                    parts_.begin() + static_cast<std::ptrdiff_t>(end));
      std::ranges::stable_sort(in_lane, {}, [this](const ZONE_PART* p) { return from(*p); });
      for (std::size_t i = 0; i < in_lane.size();) {
        const PARTS run = (this->*run_from)(in_lane, i);
        if (run.size() > 1) merge(run);
        // Both searches return neighbours in the lane, starting at i, so the size of the run is
        // also the number of entries to skip.
        i += std::max<std::size_t>(run.size(), 1);
      }
    }
    // These pointers must go before the loop below deletes the parts, as later steps read parts_
    // again.
    std::erase_if(parts_, [](const ZONE_PART* part) { return part->kind == 0; });
    for (DLIST_ITERATOR<ZONE_PART> part(region_.rule_parts); *part;) {
      if (part->kind == 0)
        delete part.remove();
      else
        ++part;
    }
  }

  // Rules of one length at an even pitch.
  PARTS dashes_from(const PARTS& lane, std::size_t first) {
    constexpr std::size_t LEAST = 4;
    constexpr f32 LONGEST = 10, WIDEST_GAP = 1.5f;  // in thicknesses, and in lengths
    PARTS run{lane[first]};
    const f32 length = lane[first]->length;
    if (lane[first]->style != 0 || length > LONGEST * lane[first]->thickness) return run;
    for (std::size_t i = first + 1; i < lane.size(); ++i) {
      const ZONE_PART &before = *run.back(), &next = *lane[i];
      const f32 room = gap(before, next);
      // Length is held against the first dash, thickness against the one before, and each gap
      // against the first gap. Dashes of 20 pixels may stand up to 30 apart; if the first gap is
      // 12, one of 14 still fits. The run stops at the first misfit, since join() counts on
      // unbroken runs.
      const bool fits = next.style == 0 && are_alike(next.length, length) &&
                        are_alike(next.thickness, before.thickness) && room > 0 && room <= WIDEST_GAP * length &&
                        (run.size() < 2 || are_alike(room, gap(*run[0], *run[1])));
      if (!fits) break;
      run.push_back(lane[i]);
    }
    return run.size() >= LEAST ? run : PARTS{lane[first]};
  }

  // Pieces of one dashed or dotted rule with nothing but specks between them.
  PARTS pieces_from(const PARTS& lane, std::size_t first) {
    constexpr f32 MOST_MISSING = 8;  // marks
    PARTS run{lane[first]};
    if (lane[first]->style == 0) return run;
    for (std::size_t i = first + 1; i < lane.size(); ++i) {
      const ZONE_PART &before = *run.back(), &next = *lane[i];
      const f32 room = gap(before, next), pitch = pitch_of(before);
      // With a pitch of 20 the gap may be 160 pixels; with 50 it would be 400, but at 300 dpi the
      // limit of one inch makes it 300. The search among clumps comes last, after the cheap tests.
      const bool fits = next.style == before.style && are_alike(next.piece_size, before.piece_size) &&
                        are_alike(next.thickness, before.thickness) && room > 0 &&
                        room <= std::min(MOST_MISSING * pitch, static_cast<f32>(dpi_)) && is_free(before, next);
      if (!fits) break;
      run.push_back(lane[i]);
    }
    return run;
  }

  // From one mark to the next, before a broken one was taken in.
  f32 pitch_of(const ZONE_PART& part) {
    // Five marks of 10 pixels over a length of 90 give (90 - 10) / 4 = 20. At least 1 is used as
    // divisor, for a part with a single mark.
    const auto marks = static_cast<f32>(std::max(part.piece_count - 1, 1));
    // The first value stored stays, even when the part has grown since. extend() therefore asks
    // before it takes anything in.
    return pitches_.try_emplace(&part, (part.length - static_cast<f32>(part.piece_size)) / marks).first->second;
  }

  // The region's clumps by where they lie. Those that a run has taken in are gone from the list.
  const BoxIndex& clumps() {
    // Positions in clump_list_ are the numbers in index_, so entries are not erased when their
    // clumps go.
    if (clump_list_.empty() && !region_.clumps.empty()) {
      for (CLUMP* clump : region_.clumps) clump_list_.push_back(clump);
      index_.assign(static_cast<i32>(clump_list_.size()),
                    [this](i32 i) { return clump_list_[static_cast<u32>(i)]->box; });
    }
    return index_;
  }
  I2BOX area(f32 begin, f32 end, f32 middle, f32 half) const {
    const auto whole = [](f32 v) { return static_cast<i32>(std::lround(v)); };
    return axis_ == Axis::X ? I2BOX(whole(begin), whole(middle - half), whole(end), whole(middle + half))
                            : I2BOX(whole(middle - half), whole(begin), whole(middle + half), whole(end));
  }

  bool is_free(const ZONE_PART& before, const ZONE_PART& next) {
    const f32 thickness = before.thickness;
    return !has_text(area(to(before), from(next), lane(before), thickness), thickness) &&
           !(axis_ == Axis::X && has_label(before, next));
  }

  bool has_text(const I2BOX& place, f32 thickness) {
    bool found = false;
    clumps().for_each(place, [&](i32 i) {
      const CLUMP& clump = *clump_list_[static_cast<u32>(i)];
      // Anything up to twice the rule's thickness counts as a speck. Beside a rule 3 pixels thick,
      // text begins above 6.
      found = static_cast<f32>(box_extent(clump.box, across(axis_))) > 2 * thickness;
      return !found;
    });
    return found;
  }

  // "Town - - - - State - - - -": the words of a form stand a little higher than what is to be filled in. Words that
  // stand above a rule as well as above its gap are no such labels.
  bool has_label(const ZONE_PART& before, const ZONE_PART& next) {
    // At 300 dpi the search goes 15 pixels up from the rule, and 20 pixels to either side of the
    // gap.
    constexpr i32 HEIGHT = 20, BESIDE = 15;  // parts of an inch
    const f32 y = lane(before), begin = to(before), end = from(next), beside = static_cast<f32>(dpi_ / BESIDE);
    const auto stands_above = [&](f32 x0, f32 x1) {
      I2BOX place = area(x0, x1, y, 0);
      place.y0 = clamp_i16(place.y0 - dpi_ / HEIGHT);
      return has_text(place, before.thickness);
    };
    return stands_above(begin, end) && !stands_above(begin - beside, begin) && !stands_above(end, end + beside);
  }

  void extend(ZONE_PART& part, int step) {
    constexpr f32 REACH_IN_ROW = 1.6f, REACH = 2.5f;  // pitches; rows have text around them
    // Measured from the end of the last mark: at a pitch of 20, 32 pixels in a row and 50 in a
    // column.
    const f32 reach = (axis_ == Axis::X ? REACH_IN_ROW : REACH) * pitch_of(part);
    F4COORD& end_point = step < 0 ? part.p1 : part.p2;
    const f32 middle = coordinate(end_point, across(axis_));
    for (bool goes_on = true; goes_on;) {
      const f32 end = coordinate(end_point, axis_);
      i32 next = -1;
      clumps().for_each(area(std::min(end, end + static_cast<f32>(step) * reach),
                             std::max(end, end + static_cast<f32>(step) * reach), middle, 1),
                        [&](i32 i) {
                          const I2BOX& box = clump_list_[static_cast<u32>(i)]->box;
                          const auto is_nearer = [&](const I2BOX& other) {
                            return step < 0 ? box_hi(box, axis_) > box_hi(other, axis_)
                                            : box_lo(box, axis_) < box_lo(other, axis_);
                          };
                          // The nearest clump decides, whatever it is. If it cannot be a mark, the
                          // rule ends there and nothing behind it is tried.
                          if (next < 0 || is_nearer(clump_list_[static_cast<u32>(next)]->box)) next = i;
                        });
      goes_on = next >= 0 && may_be_mark(part, clump_list_[static_cast<u32>(next)]->box, middle);
      if (goes_on) take_in(part, next, end_point, step);
    }
  }

  bool may_be_mark(const ZONE_PART& part, const I2BOX& box, f32 middle) const {
    const Axis side = across(axis_);
    const f32 centre = static_cast<f32>(box_lo(box, side) + box_hi(box, side)) / 2;
    const i32 length = box_extent(box, axis_);
    // A broken mark may be shorter than the others by any amount, but hardly longer.
    return are_alike(box_extent(box, side), part.thickness) && std::abs(centre - middle) <= 2 &&
           (length <= part.piece_size || are_alike(length, part.piece_size));
  }

  void take_in(ZONE_PART& part, i32 number, F4COORD& end_point, int step) {
    std::unique_ptr<CLUMP> clump(clump_list_[static_cast<u32>(number)]);
    region_.clumps.unlink(clump.get());
    // clump_list_ still holds the pointer, and the clump is deleted when this function returns.
    // The emptied box has to keep later searches from finding it.
    index_.set(number, {});
    coordinate(end_point, axis_) = static_cast<f32>(step < 0 ? box_lo(clump->box, axis_) : box_hi(clump->box, axis_));
    part.length = to(part) - from(part);
    part.box |= clump->box;
    ++part.piece_count;
    for (POLY_STEP* outline : clump->outlines) {
      poly_set_shape_class(*outline, static_cast<int>(part.kind));
      poly_set_flag(*outline, POLY_PART_OF_LINE);
      poly_set_flag(*outline, POLY_CLUMP, false);
      part.outlines.push_back(outline);
    }
  }

  // Into the first one; the others end.
  void merge(const PARTS& run) {
    ZONE_PART &first = *run.front(), &last = *run.back();
    const bool were_rules = first.style == 0;
    // Plain rules have no marks to work out a pitch from, so it is the distance between the starts
    // of the first two. It has to be stored before pitch_of() is called and before the length
    // changes.
    if (were_rules) pitches_.emplace(&first, from(*run[1]) - from(first));
    const f32 pitch = pitch_of(first);
    if (were_rules) first.piece_size = static_cast<i32>(std::lround(first.length));
    first.p2 = last.p2;
    first.length = to(first) - from(first);
    // Counted from the length, so that missing marks are included. Two pieces of five marks, each
    // 90 long with a pitch of 20 and marks of 10, and a gap of 50 between them, make 230: 1 + 220
    // / 20 = 12 marks, two of them missing.
    first.piece_count = 1 + static_cast<i32>(std::lround((first.length - static_cast<f32>(first.piece_size)) / pitch));
    if (were_rules) first.style = DASHED;
    first.kind = axis_ == Axis::X ? PART_HORIZONTAL : PART_VERTICAL;
    for (ZONE_PART* part : run) {
      if (part == &first) continue;
      first.box |= part->box;
      first.outlines.insert(first.outlines.end(), part->outlines.begin(), part->outlines.end());
      // Marks the part for join(), which deletes it after all lanes are done; its outlines belong
      // to the first part by then.
      part->kind = 0;
    }
  }

  POLY_REGN& region_;
  const Axis axis_;
  const i32 dpi_;
  PARTS parts_;
  std::unordered_map<const ZONE_PART*, f32> pitches_;
  std::vector<CLUMP*> clump_list_;  // once somebody asks
  BoxIndex index_;
};

}  // namespace

void join_runs_of_rules(POLY_REGN& region, i32 dpi) {
  if (region.rule_parts.size() < 2) return;
  // The order of the steps matters: only styled parts can be extended, and broken marks taken in
  // at their ends no longer lie in the gaps that join_worn() has to cross. A new joiner for each
  // axis lists the clumps afresh, without those already deleted.
  for (const Axis axis : {Axis::X, Axis::Y}) {
    RUN_JOINER joiner(region, axis, dpi);
    joiner.join_dashes();
    joiner.take_in_broken_marks();
    joiner.join_worn();
  }
}

}  // namespace zenk
