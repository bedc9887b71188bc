#include "Engine/pparse/text_lines/line_reference_rows.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "Engine/pparse/text_lines/line_joins.h"
#include "Engine/pparse/text_lines/text_line_views.h"
#include "host/base/statistics.h"
#include "host/text/letter_shapes.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 ON_ROW = 4, PASSES_ROW = 1;  // weights

// Signs whose box ends on the baseline, or reaches beyond the x-line.
constexpr std::u16string_view SIGNS_ON_BASELINE = u"!#%&.?", SIGNS_ABOVE_XLINE = u"!#$%&()/[]\\";
u16 shape_of(const CL_CHAR& character) { return letter_shape(static_cast<u16>(cl_char_code(character))); }
bool is_sign(const CL_CHAR& character, std::u16string_view signs) {
  return is_one_of(static_cast<u16>(cl_char_code(character)), signs);
}

ROW_GUESS guess(i32 y, i32 weight) { return y < 0 ? ROW_GUESS{} : ROW_GUESS{y, weight}; }

// Both rows are found in the same way: one from the tops of the characters, one from their bottoms.
struct LEVEL {
  i32 CL_LINE::*row;
  i16 I2BOX::*edge;
  u32 guess_flag;
  ROW_GUESS (*guess)(const CL_CHAR&);
};
constexpr LEVEL LEVELS[] = {{&CL_LINE::xline, &I2BOX::y0, CL_XLINE_GUESS, char_xline},
                            {&CL_LINE::baseline, &I2BOX::y1, CL_BASE_GUESS, char_baseline}};
constexpr i32 UNKNOWN = -1;

// What its characters say about a row of the line.
i32 level_of_characters(const CL_LINE& line, const LEVEL& level) {
  i64 weights = 0, sum = 0;
  for (const CL_CHAR* character : line.chars) {
    const ROW_GUESS said = level.guess(*character);
    weights += said.weight;
    sum += static_cast<i64>(said.weight) * said.y;
  }
  if (weights > 0) return static_cast<i32>((sum + weights / 2) / weights);

  // No code says anything. Then most edges that lie a little inside the line are those of small letters.
  constexpr i32 MIN_CHARACTERS = 4;
  if (line.chars.size() < MIN_CHARACTERS) return UNKNOWN;
  const i32 nearest = line.box.height() / 8, farthest = 2 * line.box.height() / 5;
  CMean edges;
  bool any = false;
  for (const CL_CHAR* character : line.chars) {
    const i32 edge = character->box.*level.edge, inside = std::abs(edge - line.box.*level.edge);
    if (inside <= nearest || inside > farthest) continue;
    edges.Add(edge);
    any = true;
  }
  return any ? edges.Get(10, 2, 10, 2) : UNKNOWN;
}

void find_level(const CL_SET& set, CL_LINE& line, const LEVEL& level) {
  i32 y = UNKNOWN;
  if (set.boxes_as_baselines) {
    y = line.box.*level.edge;
  } else if (!line.is_too_long()) {
    y = level_of_characters(line, level);
  }
  line.*level.row = y;
  cl_line_set_flag(line, level.guess_flag, y == UNKNOWN);
}

// A character that ends on the row of a close neighbour tells where this line has its own. Such a row helps only the
// lines that follow.
i32 level_of_neighbours(const CL_SET& set, const CL_LINE& line, const LEVEL& level) {
  if (line.is_too_long()) return UNKNOWN;
  const i32 height = line.box.height(), reach = 3 * height / 2;
  for (const CL_LINE* other : {find_left_line(set, line, reach), find_right_line(set, line, reach)}) {
    if (!other || other->*level.row < 0) continue;
    if (other->flags & level.guess_flag && other->rank > line.rank) continue;
    for (const CL_CHAR* character : line.chars) {
      const i32 edge = character->box.*level.edge;
      if (std::abs(edge - other->*level.row) < height / 6) return edge;
    }
  }
  return UNKNOWN;
}

// Typewritten words stand as far apart as a letter is wide, too far for other text: the next letter stands two steps
// behind the last one.
bool is_one_space_apart(const CL_LINE& left, const CL_LINE& right) {
  if (left.is_too_long() || right.is_too_long()) return false;
  const auto middle = [](const CL_CHAR* character) { return (character->box.x0 + character->box.x1) / 2; };
  const CHAR_LIST& longer = (left.chars.size() < right.chars.size() ? right : left).chars;
  CMean steps;
  const CL_CHAR* last = longer.front();
  while (const CL_CHAR* next = longer.get_next(last)) {
    steps.Add(middle(next) - middle(last));
    last = next;
  }
  const i32 step = steps.Get(20, 0, 50, 0);  // the larger ones may pass over spaces
  return std::abs(middle(right.chars.front()) - middle(left.chars.back()) - 2 * step) < step / 4;
}

// Whether both rows of two lines lie close together, each measured by the text or by the edge of the box.
bool levels_agree(const CL_LINE& a, const CL_LINE& b) {
  constexpr i32 CLOSE = 4;  // pixels
  return std::ranges::all_of(LEVELS, [&a, &b](const LEVEL& level) {
    const auto close = [](i32 y, i32 other) { return y >= 0 && other >= 0 && std::abs(y - other) < CLOSE; };
    const i32 edge = a.box.*level.edge, other_edge = b.box.*level.edge;
    return std::abs(edge - other_edge) < CLOSE || close(a.*level.row, other_edge) || close(edge, b.*level.row) ||
           close(a.*level.row, b.*level.row);
  });
}

}  // namespace

ROW_GUESS char_xline(const CL_CHAR& character) {
  const int top = shape_of(character) & (TOP_AT_CAPS | TOP_AT_SMALL | MARK_ABOVE);
  const I2BOX& box = character.box;
  if (top == TOP_AT_SMALL) return guess(box.y0, ON_ROW);
  if (top == TOP_AT_CAPS || top & MARK_ABOVE || is_sign(character, SIGNS_ABOVE_XLINE))
    return guess((3 * (box.y1 + 1) + 4 * box.y0) / 7, PASSES_ROW);
  return {};
}

ROW_GUESS char_baseline(const CL_CHAR& character) {
  const int foot = shape_of(character) & (FOOT_ON_LINE | FOOT_BELOW | MARK_BELOW);
  const I2BOX& box = character.box;
  if (foot == FOOT_ON_LINE || is_sign(character, SIGNS_ON_BASELINE)) return guess(box.y1, ON_ROW);
  if (foot == FOOT_BELOW) return guess((3 * box.y1 + 2 * (box.y0 + 1)) / 5, PASSES_ROW);
  return {};
}

void line_baselines(const CL_SET& set, CL_LINE& line) {
  for (const LEVEL& level : LEVELS) find_level(set, line, level);
}

void Baselines(CL_SET& set) {
  set.line_map.run("line_baselines", [&set](CL_LINE& line) {
    for (const LEVEL& level : LEVELS) {
      const i32 before = line.flags & level.guess_flag ? line.*level.row : UNKNOWN;
      find_level(set, line, level);
      if (line.flags & level.guess_flag) line.*level.row = before;  // neighbours only matter when they say another one
    }
    return false;
  });
  set.line_map.run("Baselines", [&set](CL_LINE& line) {
    for (const LEVEL& level : LEVELS) {
      if (!(line.flags & level.guess_flag)) continue;
      const i32 y = level_of_neighbours(set, line, level);
      if (std::exchange(line.*level.row, y) != y) set.line_map.changed(line);
    }
    return false;
  });
  if (clumpline_display_baselines) show_clump_lines("Baselines", set);
}

i32 merge_by_baselines(CL_SET& set) {
  return merge_lines(set, "merge_by_baselines", clumpline_display_merge_baselines, [&set](CL_LINE& line) {
    const I2BOX& box = line.box;
    const i32 reach = 2 * box.height(), lowest = box.y1 + box.height() / 2;
    const auto joinable = [&](const CL_LINE* other) {
      if (!other || !levels_agree(line, *other)) return false;
      const bool close = box.h_overlap(other->box) >= -2 * box.height() / 3;
      return close || (box.x0 < other->box.x0 ? is_one_space_apart(line, *other) : is_one_space_apart(*other, line));
    };
    const auto near = [lowest](const CL_LINE& other) { return other.box.y1 <= lowest; };
    CL_LINE* next = nearest_left(set, {box.x0 - reach, box.y0, box.x1, box.y1}, near);
    if (!joinable(next)) {
      next = nearest_right(set, {box.x0, box.y0, box.x1 + reach, box.y1}, near);
      if (!joinable(next)) return false;
    }
    absorb_line(set, line, *next);
    return true;
  });
}

}  // namespace zenk
