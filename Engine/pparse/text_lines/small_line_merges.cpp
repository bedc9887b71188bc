#include "Engine/pparse/text_lines/small_line_merges.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "Engine/pparse/text_lines/line_joins.h"
#include "host/base/statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// --- Marks ---

bool is_mark(const CL_LINE& line) {
  constexpr i32 MAX_CHARACTERS = 2;
  constexpr i32 MAX_WIDTH = 20, MAX_HEIGHT = 15;  // pixels
  return line.chars.size() <= MAX_CHARACTERS && line.box.width() <= MAX_WIDTH && line.box.height() <= MAX_HEIGHT;
}

// In the first rows of the page, a mark joins only below a line that spans it: at the edge it may well be dirt.
bool has_text_above(const CL_SET& set, const CL_LINE& mark, const CL_LINE& text) {
  constexpr i32 SAME_HEIGHT = 6;  // pixels
  const i32 height = text.box.height(), first_rows = text.box.y0 - height;
  const I2BOX above(mark.box.x0, -FAR_OFF, mark.box.x1, mark.box.y1);
  return set.line_map.any({-FAR_OFF, -FAR_OFF, FAR_OFF, first_rows}, [first_rows](const CL_LINE& other) {
    return other.box.y1 < first_rows;
  }) || set.line_map.any(above, [&](const CL_LINE& other) {
    return &other != &mark && other.box.x0 <= mark.box.x0 && other.box.x1 >= mark.box.x1 &&
           other.box.y1 <= mark.box.y1 && std::abs(other.box.height() - height) <= SAME_HEIGHT;
  });
}

// The line on its left that a mark belongs to.
CL_LINE* find_text_of_mark(const CL_SET& set, const CL_LINE& mark) {
  constexpr i32 MAX_OVERLAP = 4;  // pixels that the mark and its neighbour may share
  const I2BOX& box = mark.box;
  const i32 reach = 5 * box.height(), lowest = box.y1 + 6 + reach;
  // Lines that only touch its rows count.
  const i32 top = box.y0 - 1, bottom = box.y1 + 1;
  const auto near = [&](const CL_LINE& other) { return &other != &mark && other.box.y1 <= lowest; };
  CL_LINE* left = nearest_left(set, {box.x0 - reach - 1, top, box.x0 + MAX_OVERLAP + 1, bottom}, near);
  if (!left || left->box.height() > reach) return nullptr;
  const i32 gap = box.x0 - left->box.x1;
  if (gap > left->box.height()) return nullptr;
  const CL_LINE* right = nearest_right(set, {box.x1 - MAX_OVERLAP - 1, top, box.x1 + reach, bottom}, near);
  const bool right_is_nearer = right && right->box.x0 - box.x1 < gap;
  return right_is_nearer || !has_text_above(set, mark, *left) ? nullptr : left;
}

// --- Lines that go on ---

// The next piece of a line whose last character is a small one.
CL_LINE* find_continuation(const CL_SET& set, const CL_LINE& line) {
  constexpr i32 MIN_CHARACTERS = 5;
  if (line.chars.size() < MIN_CHARACTERS || line.is_too_long()) return nullptr;
  const I2BOX &box = line.box, &last = line.chars.back()->box;
  const i32 height = box.height();
  if (last.height() > height / 2 || last.width() > height) return nullptr;
  CMean steps;
  const CL_CHAR* before = nullptr;
  for (const CL_CHAR* character : line.chars) {
    if (before) steps.Add(character->box.x0 - before->box.x0);
    before = character;
  }
  const i32 next = last.x0 + steps.Get(10, 3, 10, 3);  // where another character would begin
  const i32 middle = (box.y0 + box.y1) / 2;
  CL_LINE* found =
      set.line_map.first({std::min<i32>(next, box.x1) - 1, middle, next, middle + 1}, [&](const CL_LINE& other) {
        return &other != &line && other.box.x1 >= box.x1 && other.box.y1 <= box.y1 + height;
      });
  const bool same_rows =
      found && std::abs(found->box.y0 - box.y0) <= height / 4 && std::abs(found->box.y1 - box.y1) <= height / 4;
  return same_rows ? found : nullptr;
}

// --- Small lines ---

// The nearest lines on all sides of a small one.
struct SIDES {
  CL_LINE* left = nullptr;
  CL_LINE* right = nullptr;
  CL_LINE* above = nullptr;
  CL_LINE* below = nullptr;
  CL_LINE* across = nullptr;  // shares rows with it, and all of its columns
};

constexpr i32 MAX_DISTANCE = 32, MAX_DISTANCE_ABOVE = 9;  // pixels

SIDES find_sides(const CL_SET& set, const CL_LINE& line) {
  const I2BOX& box = line.box;
  // Lines tell about the row of a piece that is no further away than they are high.
  const i32 reach = std::max(set.max_line_height, MAX_DISTANCE + 1);
  SIDES sides;
  sides.left = nearest_left(set, {box.x0 - reach, box.y0, box.x1, box.y1}, [](const CL_LINE&) { return true; });
  sides.right = nearest_right(set, {box.x0, box.y0, box.x1 + reach, box.y1},
                              [&box](const CL_LINE& other) { return other.box.x1 >= box.x1; });
  sides.above = set.line_map.nearest<Side::below>({box.x0, box.y0 - MAX_DISTANCE_ABOVE - 1, box.x1, box.y0},
                                                  [&box](const CL_LINE& other) { return other.box.y1 <= box.y0; });
  sides.below = set.line_map.nearest<Side::above>({box.x0, box.y1, box.x1, box.y1 + MAX_DISTANCE + 1},
                                                  [&box](const CL_LINE& other) { return other.box.y0 >= box.y1; });
  set.line_map.for_each(box, [&](CL_LINE& other) {
    if (&other == &line || other.box.x0 > box.x0 || other.box.x1 < box.x1) return;
    const i32 more = sides.across ? box.v_overlap(other.box) - box.v_overlap(sides.across->box) : 1;
    if (more > 0 || (more == 0 && other.rank < sides.across->rank)) sides.across = &other;
  });
  return sides;
}

// Whether nothing but the two lines stands where they would grow together.
bool is_free_between(const CL_SET& set, const CL_LINE& line, const CL_LINE& side) {
  I2BOX between = side.box;
  if (side.box.x1 < line.box.x1) {
    between.x0 = side.box.x1;
    between.x1 = line.box.x1;
  } else {
    between.x0 = line.box.x0;
    between.x1 = side.box.x0;
  }
  return !set.line_map.any(between, [&](const CL_LINE& other) { return &other != &line && &other != &side; });
}

// Whether a line beside the small one says that the piece above or below lies in another row.
bool is_out_of_row(const CL_LINE& line, const CL_LINE* side, const CL_LINE& piece) {
  constexpr i32 TOLERANCE = 5;  // pixels
  return side && -line.box.h_overlap(side->box) < side->box.height() &&
         (piece.box.y0 < side->box.y0 - TOLERANCE || piece.box.y1 > side->box.y1 + TOLERANCE);
}

// What a piece covers together with the next lines like it on both sides: the rows of its text.
I2BOX row_around(const CL_SET& set, const CL_LINE& piece) {
  constexpr int MAX_LINES = 3;  // on each side
  const i32 height = piece.box.height();
  I2BOX row = piece.box;
  for (const auto& find : {find_left_line, find_right_line}) {
    const CL_LINE* at = &piece;
    for (int i = 0; i < MAX_LINES; ++i) {
      const CL_LINE* next = find(set, *at, height - 1);
      if (!next || std::abs(at->box.height() - next->box.height()) >= height) break;
      row |= next->box;
      at = next;
    }
  }
  return row;
}

CL_LINE* find_line_of_small_one(const CL_SET& set, const CL_LINE& line) {
  const I2BOX& box = line.box;
  const SIDES sides = find_sides(set, line);
  if (sides.across) return sides.across;

  CL_LINE* nearest = nullptr;
  i32 distance = MAX_DISTANCE + 1;
  const auto consider = [&](CL_LINE* other, i32 away) {
    if (away >= distance) return;
    nearest = other;
    distance = away;
  };
  for (CL_LINE* side : {sides.left, sides.right})
    if (side && box.v_overlap(side->box) > box.height() / 2) consider(side, -box.h_overlap(side->box));
  const CL_LINE* beside = nearest;
  if (sides.above) consider(sides.above, box.y0 - sides.above->box.y1);
  if (sides.below) consider(sides.below, sides.below->box.y0 - box.y1);
  if (!nearest) return nullptr;
  if (nearest == beside)
    return distance <= nearest->box.height() && is_free_between(set, line, *nearest) ? nearest : nullptr;

  constexpr i32 MAX_PIECE_WIDTH = 50;  // pixels
  constexpr i32 MAX_PIECE_CHARACTERS = 3;
  const bool is_piece = nearest->box.width() <= MAX_PIECE_WIDTH && nearest->chars.size() <= MAX_PIECE_CHARACTERS;
  if (!is_piece || is_out_of_row(line, sides.left, *nearest) || is_out_of_row(line, sides.right, *nearest))
    return nullptr;
  return row_around(set, *nearest).v_overlap(box) >= box.height() / 2 ? nearest : nullptr;
}

}  // namespace

i32 merge_misc_chars(CL_SET& set) {
  return merge_lines(set, "merge_misc_chars", clumpline_display_merge_miscchars, [&set](CL_LINE& line) {
    CL_LINE* text = is_mark(line) ? find_text_of_mark(set, line) : nullptr;
    if (text) absorb_line(set, *text, line);
    return text != nullptr;
  });
}

i32 merge_after_misc_chars(CL_SET& set) {
  return merge_lines(set, "merge_after_misc_chars", clumpline_display_merge_aftermiscchars, [&set](CL_LINE& line) {
    CL_LINE* next = find_continuation(set, line);
    if (next) absorb_line(set, line, *next);
    return next != nullptr;
  });
}

i32 merge_small_lines(CL_SET& set, i32 size) {
  const std::string pass = "merge_small_lines " + std::to_string(size);
  return merge_lines(set, pass.c_str(), clumpline_display_merge_smalllines, [&set, size](CL_LINE& line) {
    const bool small = std::min(line.box.width(), line.box.height()) <= size;
    CL_LINE* other = small ? find_line_of_small_one(set, line) : nullptr;
    if (other) absorb_line(set, line, *other);
    return other != nullptr;
  });
}

}  // namespace zenk
