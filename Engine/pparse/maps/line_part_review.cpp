#include "Engine/pparse/maps/line_part_review.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "Core/ocrclass/records/engine_state.h"

namespace zenk {

namespace {

// The widest gap between the parts beside a letter, at one of five places.
struct LP_GAP_SLOT {
  enum PLACE : u8 { ABOVE_CAPITALS, AT_TOP, AT_BASELINE, BELOW_BASELINE, ELSEWHERE };

  PLACE place;
  i32 width = 0;             // 0: none there
  i32 below = 0, above = 0;  // indices of the parts that it lies between
};

// A letter and the parts of a line near it, which stand in the order of the line. Indices run against it: a walk starts
// at the last part that the letter reaches.
class PartReview {
 public:
  PartReview(const CLUMP& letter, const LP_GROUP& group)
      : letter_(letter.box), height_(letter.box.height()), group_(group) {}

  void at_horizontal_line();
  void at_vertical_line(i32 image_height);

 private:
  i32 size() const { return static_cast<i32>(group_.parts.size()); }
  LP_CLUMP& record(i32 i) const { return *group_.parts[i]; }
  const I2BOX& part(i32 i) const { return record(i).clump->box; }
  // Rows by the letter's height from its top up, or from its bottom down.
  f64 above_top(f64 heights) const { return letter_.y0 - heights * height_; }
  f64 below_bottom(f64 heights) const { return letter_.y1 + heights * height_; }
  i32 highest_row() const { return letter_.y0 - static_cast<i32>(0.82 * height_); }  // of what may belong to its line

  i32 last_before(f64 along) const {
    const Axis axis = group_.line.axis;
    const auto starts = [&](const LP_CLUMP* p) { return box_lo(p->clump->box, axis) <= along; };
    return static_cast<i32>(std::partition_point(group_.parts.begin(), group_.parts.end(), starts) -
                            group_.parts.begin()) -
           1;
  }
  i32 gap(i32 i) const { return std::max(letter_.x0 - part(i).x1, part(i).x0 - letter_.x1); }
  // What this letter's verdict counts: the more, the nearer the part stands beside it. Negative above and below.
  i32 weight(i32 i, i32 when_touching) const {
    const i32 distance = gap(i);
    return distance < 0 ? -height_ : distance == 0 ? when_touching : height_ / distance;
  }
  void restore(i32 i) const;
  void unmark(i32 i, i32 when_touching) const;
  void restore_from(i32 start, i32 highest) const;

  void restore_long_parts(i32 start) const;
  bool judge_by_gaps(i32 start, i32 image_height) const;
  void unmark_beyond_line(i32 start) const;

  const I2BOX& letter_;
  i32 height_;
  const LP_GROUP& group_;
};

// The part is one of the line's.
void PartReview::restore(i32 i) const {
  LP_CLUMP& p = record(i);
  if (p.state == LP_CLUMP::PART) return;
  const i32 score = weight(i, height_);
  if (score < 0 || (p.score < 0 && score > 0)) return;
  p.score = score;
  p.state = LP_CLUMP::PART;
}

// The part is text.
void PartReview::unmark(i32 i, i32 when_touching) const {
  LP_CLUMP& p = record(i);
  if (p.state == LP_CLUMP::NONE) return;
  const i32 score = weight(i, when_touching);
  if ((p.score < 0 && score > 0) || std::abs(p.score) > std::abs(score)) return;
  p.score = score;
  p.state = LP_CLUMP::NONE;
}

void PartReview::restore_from(i32 start, i32 highest) const {
  for (i32 i = start; i >= 0 && part(i).y1 >= highest; --i) restore(i);
}

// Up to three pieces over a letter, thicker than the line and of an accent's size, are its accent or dot. More of them
// are what is left of the line.
void PartReview::at_horizontal_line() {
  constexpr i32 MOST_PIECES = 3;
  const i32 start = last_before(letter_.x1 + 1);
  i32 pieces = 0;
  for (i32 i = start; i >= 0 && group_.ends[i] >= letter_.x0; --i) {
    const I2BOX& p = part(i);
    if (p.y0 > letter_.y1) return;  // the line runs below
    if (p.x1 < letter_.x0) continue;
    if (++pieces > MOST_PIECES) break;
    const bool thick = p.height() > group_.line.width && p.height() > 0.1 * height_ && p.height() < 0.4 * height_;
    if (thick && p.y1 >= above_top(0.3)) record(i).state = LP_CLUMP::NONE;
  }
  if (pieces <= MOST_PIECES) return;
  for (i32 i = start; i >= 0 && part(i).x1 >= letter_.x0 - 1; --i)
    if (part(i).y0 <= below_bottom(0.3)) restore(i);
}

// Pieces that reach beyond the letter's line of text, alone or together, are the line's.
void PartReview::restore_long_parts(i32 start) const {
  bool reaches_down = false, reaches_up = false;
  for (i32 i = start; i > 0 && part(i).y1 > below_bottom(-1.82) - 1; --i) {
    const I2BOX& p = part(i);
    const bool below = p.y1 >= below_bottom(0.1), above = p.y0 <= above_top(0.1);
    if ((below && above) || (p.y1 >= letter_.y0 && p.y0 < above_top(0.82))) {
      restore(i);
    } else if (p.y1 > below_bottom(0.3) && p.y0 <= letter_.y1) {
      restore_from(start, p.y0 - 1);
    } else {
      reaches_down |= below && p.y0 <= letter_.y1;
      reaches_up |= above && p.y1 >= letter_.y0;
      if (reaches_down && reaches_up) restore_from(start, highest_row());
    }
  }
}

// An i, l or colon beside the letter has its gaps where letters have: between its line of text and the next ones. The
// parts between the two widest gaps are text if these lie there. False when there are too many parts for that.
bool PartReview::judge_by_gaps(i32 start, i32 image_height) const {
  constexpr i32 MOST_PARTS = 4;
  std::array<LP_GAP_SLOT, 5> slots{{{LP_GAP_SLOT::ABOVE_CAPITALS},
                                    {LP_GAP_SLOT::AT_TOP},
                                    {LP_GAP_SLOT::AT_BASELINE},
                                    {LP_GAP_SLOT::BELOW_BASELINE},
                                    {LP_GAP_SLOT::ELSEWHERE}}};
  const auto set = [&slots](LP_GAP_SLOT::PLACE place, i32 width, i32 below, i32 above) {
    slots[place] = {place, width, below, above};
  };
  const i32 nothing_below = 32767 + image_height;
  i32 next_top = start + 1 < size() ? part(start + 1).y0 : nothing_below;
  i32 count = 0;
  for (i32 i = start; i >= 0; --i) {
    const I2BOX& p = part(i);
    if (p.y1 > below_bottom(0.3)) {
      next_top = p.y0;
      continue;
    }
    ++count;
    const i32 width = std::min(next_top - p.y1, image_height);
    const bool at_baseline = below_bottom(-0.1) <= p.y1 && p.y1 <= below_bottom(0.1);
    if (p.y1 > below_bottom(0.1) && next_top >= below_bottom(0.3)) {
      set(LP_GAP_SLOT::BELOW_BASELINE, width, 0, i);
    } else if (at_baseline && width > 0) {
      set(LP_GAP_SLOT::AT_BASELINE, width, i + 1, i);
    } else if (!at_baseline && width > 0 && above_top(0.15) <= next_top && next_top <= above_top(-0.15)) {
      set(LP_GAP_SLOT::AT_TOP, width, i + 1, i);
    } else if (p.y1 <= above_top(0.82) && above_top(0.82) < next_top && next_top < above_top(0.1)) {
      set(LP_GAP_SLOT::ABOVE_CAPITALS, width, i + 1, 0);
    } else if (next_top < nothing_below) {
      set(LP_GAP_SLOT::ELSEWHERE, width, 0, 0);
    }
    if (p.y1 < above_top(0.82)) break;
    next_top = p.y0;
  }
  if (count > MOST_PARTS) {
    restore_from(start, highest_row());
    return false;
  }
  // Nothing stands above the line's first part.
  const i32 top = part(0).y0;
  if (above_top(0.82) <= top && top < above_top(0.1)) {
    set(LP_GAP_SLOT::ABOVE_CAPITALS, image_height, 0, 0);
  } else if (above_top(0.1) <= top && top <= above_top(-0.1)) {
    set(LP_GAP_SLOT::AT_TOP, image_height, 0, slots[LP_GAP_SLOT::AT_TOP].above);
  }

  std::stable_sort(slots.begin(), slots.end(),
                   [](const LP_GAP_SLOT& a, const LP_GAP_SLOT& b) { return a.width > b.width; });
  LP_GAP_SLOT upper = slots[0], lower = slots[1];
  if (upper.place > lower.place) std::swap(upper, lower);
  if (lower.place == LP_GAP_SLOT::ELSEWHERE || upper.width <= 0 || lower.width <= 0) {
    restore_from(start, highest_row());
    return true;
  }
  const bool of_line = upper.place == LP_GAP_SLOT::ABOVE_CAPITALS &&
                       (lower.place == LP_GAP_SLOT::AT_TOP || lower.place == LP_GAP_SLOT::BELOW_BASELINE);
  for (i32 i = upper.below; i <= std::min(lower.above, size() - 1); ++i) {
    if (of_line) {
      restore(i);
    } else {
      unmark(i, -height_);
    }
  }
  return true;
}

// Short pieces beyond the line's own ends, at the letter's top or below its baseline, are dots and commas.
void PartReview::unmark_beyond_line(i32 start) const {
  const i32 width = group_.line.width;
  const bool wide_letter = letter_.width() > width;
  const auto beside = [&](i32 i) { return gap(i) <= 0.4 * height_ + 1; };

  i32 count = 0, i = start;
  for (; i >= 0 && part(i).y1 >= above_top(0.82); --i) {
    const I2BOX& p = part(i);
    if (above_top(-0.4) < p.y1 && p.y1 <= below_bottom(-0.2) && p.y0 < above_top(0.1)) {
      restore(i);
      continue;
    }
    if (p.y1 > above_top(-0.4) || p.y0 > above_top(-0.1)) continue;
    ++count;
    const bool beyond = p.y0 < group_.line.start || p.y1 > group_.line.end;
    const bool short_piece = 0.1 * height_ < p.height() && p.height() < 0.6 * height_;
    if (beyond && short_piece && beside(i) && p.y1 >= above_top(0.58) && (count == 1 || wide_letter))
      unmark(i, height_);
  }

  count = 0;
  for (i = std::max(i, 0); i < size() && part(i).y1 <= below_bottom(0.3); ++i) {
    const I2BOX& p = part(i);
    if (p.y1 < letter_.y1) continue;
    ++count;
    const bool comma = p.y1 > group_.line.end && p.y0 >= letter_.y1 && p.height() >= 0.1 * height_ && beside(i);
    if (p.y0 < group_.line.start || (comma && (count == 1 || wide_letter))) unmark(i, height_);
  }
}

void PartReview::at_vertical_line(i32 image_height) {
  const i32 start = last_before(below_bottom(0.3));
  if (start < 0) return;
  restore_long_parts(start);
  if (judge_by_gaps(start, image_height)) unmark_beyond_line(start);
}

}  // namespace

i32 least_reviewing_height(i32 x_res) {
  constexpr f64 SMALLEST_LETTER = 0.88 / 25.4;  // inches
  return static_cast<i32>((x_res + 1) * SMALLEST_LETTER);
}

void review_line_parts(std::span<const LP_ENTRY> entries, i32 image_height) {
  for (const LP_ENTRY& entry : entries) {
    if (engine_state().cancelled()) return;
    PartReview review(*entry.clump->clump, *entry.group);
    if (entry.group->line.axis == Axis::X) {
      review.at_horizontal_line();
    } else {
      review.at_vertical_line(image_height);
    }
  }
}

}  // namespace zenk
