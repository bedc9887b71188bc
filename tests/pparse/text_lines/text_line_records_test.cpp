/*
 * Checks fast searches against slow ones that are easy to trust: BoxTree and BoxIndex against a
 * loop over the boxes, and the searches for neighbouring lines against a loop over the lines. The
 * boxes are random but come from fixed seeds, and they are changed between rounds so that updates
 * are tested along with the first build. A last test follows what absorb_line does to characters,
 * box and line map.
 */
#include "Engine/pparse/text_lines/text_line_records.h"

#include <gtest/gtest.h>

#include <random>

#include "Core/ocrclass/places/box_tree.h"

namespace zenk {
namespace {

// Sides are at least 1, so the box is never empty. It may reach past the page by up to its size.
I2BOX random_box(std::mt19937& random, i32 page, i32 size) {
  const auto below = [&random](i32 n) { return static_cast<i32>(random() % static_cast<u32>(n)); };
  const i32 x = below(page), y = below(page);
  return {x, y, x + 1 + below(size), y + 1 + below(size)};
}

TEST(BoxTree, FindsWhatAWalkOverAllBoxesFinds) {
  std::mt19937 random(1);
  for (const i32 count : {0, 1, 7, 8, 9, 64, 65, 700}) {
    std::vector<I2BOX> boxes;
    for (i32 i = 0; i < count; ++i) boxes.push_back(random_box(random, 1000, 60));
    BoxTree tree;
    tree.assign(count, [&boxes](i32 i) { return boxes[static_cast<u32>(i)]; });
    for (i32 round = 0; round < 300; ++round) {
      const I2BOX area = random_box(random, 1000, 200);
      // May be equal to count, one past the last box. next then has to return count, while
      // previous starts at the last box; with no boxes at all the answers are 0 and -1. The box at
      // from itself counts in both directions.
      const i32 from = static_cast<i32>(random() % static_cast<u32>(count + 1));
      i32 next = from, previous = std::min(from, count - 1);
      while (next < count && !boxes[static_cast<u32>(next)].overlaps(area)) ++next;
      while (previous >= 0 && !boxes[static_cast<u32>(previous)].overlaps(area)) --previous;
      ASSERT_EQ(tree.next(from, area), next) << count;
      ASSERT_EQ(tree.previous(from, area), previous) << count;
      // Without boxes there is nothing to change, and the remainder below would divide by 0.
      if (count == 0) continue;
      const i32 changed = static_cast<i32>(random() % boxes.size());
      // Every fourth round puts in an empty box, which takes an entry out of the searches without
      // moving the others. The tree has to follow through set alone, as assign is not called
      // again.
      boxes[static_cast<u32>(changed)] = round % 4 == 0 ? I2BOX{} : random_box(random, 1000, 60);
      tree.set(changed, boxes[static_cast<u32>(changed)]);
    }
  }
}

TEST(BoxIndex, FindsWhatAWalkOverAllBoxesFinds) {
  std::mt19937 random(1);
  for (const i32 count : {0, 1, 8, 9, 700}) {
    std::vector<I2BOX> boxes;
    // One box in 50 may be up to 900 on a side, so very large boxes are mixed with small ones.
    for (i32 i = 0; i < count; ++i) boxes.push_back(random_box(random, 1000, i % 50 ? 60 : 900));
    BoxIndex index;
    index.assign(count, [&boxes](i32 i) { return boxes[static_cast<u32>(i)]; });
    for (i32 round = 0; round < 300; ++round) {
      const I2BOX area = random_box(random, 1000, 200);
      std::vector<i32> all, cut, found, found_cut;
      i32 first = 32767, found_first = 32767;
      for (i32 i = 0; i < count; ++i) {
        const I2BOX& box = boxes[static_cast<u32>(i)];
        if (!box.overlaps(area)) continue;
        all.push_back(i);
        // A box is cut when it overlaps the area but also reaches outside it.
        if (!area.contains(box)) cut.push_back(i);
        first = std::min<i32>(first, box.x0);
      }
      index.for_each(area, [&found](i32 i) { found.push_back(i); });
      index.for_each_cut(area, [&found_cut](i32 i) { found_cut.push_back(i); });
      // The callback shrinks the area while the search is still running. For an area from 250 and
      // a box that starts at 300, only columns up to 300 remain of interest. If a box starts at
      // 240, the column at 250 is kept, because another box that starts even further left must
      // also cover it.
      I2BOX rest = area;
      index.for_each_from<Side::left>(rest, [&](i32 i) {
        found_first = std::min<i32>(found_first, index[i].x0);
        rest.x1 = std::min(rest.x1, clamp_i16(std::max<i32>(found_first, area.x0) + 1));
      });
      // The order of the visits is not part of the check, while the plain loop collects its
      // indices in rising order.
      std::ranges::sort(found);
      std::ranges::sort(found_cut);
      ASSERT_EQ(found, all);
      ASSERT_EQ(found_cut, cut);
      ASSERT_EQ(found_first, first);
      if (count == 0) continue;
      const i32 changed = static_cast<i32>(random() % boxes.size());
      boxes[static_cast<u32>(changed)] = round % 4 == 0 ? I2BOX{} : random_box(random, 1000, 60);
      index.set(changed, boxes[static_cast<u32>(changed)]);
    }
  }
}

// The rules of the searches as a plain walk over all lines: `fits` picks candidates, `better` compares.
template <class FITS, class BETTER>
const CL_LINE* best_line(const CL_SET& set, const CL_LINE& line, FITS&& fits, BETTER&& better) {
  // better is strict, so among equals the first in the order of set.lines wins. The tests compare
  // pointers, which means that the real searches must settle ties the same way. Null means that no
  // line fits.
  const CL_LINE* best = nullptr;
  for (const auto& other : set.lines)
    if (other.get() != &line && !other->merged() && fits(other->box) && (!best || better(other->box, best->box)))
      best = other.get();
  return best;
}

TEST(TextLines, NeighboursAreTheNearestOfAllLines) {
  std::mt19937 random(2);
  for (int round = 0; round < 20; ++round) {
    CL_SET set;
    for (i32 i = 0; i < 150; ++i) {
      set.lines.push_back(std::make_unique<CL_LINE>());
      // On a coarse grid, so that many edges are equal.
      const I2BOX box = random_box(random, 40, 12);
      // Coordinates are multiples of 5 from a range of 40 steps, so 150 lines share many of them
      // and ties are frequent.
      set.lines.back()->box = {5 * box.x0, 5 * box.y0, 5 * box.x1, 5 * box.y1};
    }
    sort_lines_by_bottom(set);
    // Picks may repeat, so up to ten lines are marked as merged. They stay in set.lines, and the
    // searches have to pass over them.
    for (i32 i = 0; i < 10; ++i) set.line_map.set_merged(set.line(static_cast<i32>(random() % 150)));
    for (const auto& line : set.lines) {
      const I2BOX& a = line->box;
      // Neighbours at the side may overlap the line by less than a quarter of its width: for a
      // line from 100 to 180, one on the right must start beyond 160. Touching edges are treated
      // differently by direction: a line above may touch, one below may not, and the left search
      // also takes lines that start right at the bottom edge.
      const i32 quarter = a.width() / 4;
      const auto in_rows = [&a](const I2BOX& b) { return b.y1 > a.y0 && b.y0 < a.y1; };
      const auto in_columns = [&a](const I2BOX& b) { return b.x0 < a.x1 && b.x1 > a.x0; };
      EXPECT_EQ(find_right_line(set, *line),
                best_line(
                    set, *line, [&](const I2BOX& b) { return in_rows(b) && b.x0 > a.x1 - quarter; },
                    [](const I2BOX& b, const I2BOX& best) { return b.x0 < best.x0; }));
      EXPECT_EQ(find_left_line(set, *line),
                best_line(
                    set, *line, [&](const I2BOX& b) { return b.y1 > a.y0 && b.y0 <= a.y1 && b.x1 < a.x0 + quarter; },
                    [](const I2BOX& b, const I2BOX& best) { return b.x1 > best.x1; }));
      EXPECT_EQ(find_line_above(set, *line),
                best_line(
                    set, *line, [&](const I2BOX& b) { return in_columns(b) && b.y1 <= a.y0; },
                    [](const I2BOX& b, const I2BOX& best) { return b.y1 > best.y1; }));
      EXPECT_EQ(find_line_below(set, *line),
                best_line(
                    set, *line, [&](const I2BOX& b) { return in_columns(b) && b.y0 > a.y1; },
                    [](const I2BOX& b, const I2BOX& best) { return b.y0 < best.y0; }));
    }
  }
}

TEST(TextLines, AnAbsorbedLineLeavesItsCharactersInOrder) {
  CL_SET set;
  // The returned reference stays good when the next call makes set.lines grow, because the lines
  // are held by unique_ptr.
  const auto add = [&set](std::vector<i32> lefts) -> CL_LINE& {
    CL_LINE& line = *set.lines.emplace_back(std::make_unique<CL_LINE>());
    for (const i32 left : lefts) {
      CL_CHAR& character = *set.chars.emplace_back(std::make_unique<CL_CHAR>());
      character.box = {left, 100, left + 8, 120};
      line.box |= character.box;
      line.chars.append(&character);
    }
    return line;
  };
  CL_LINE& line = add({10, 30, 50});
  CL_LINE& absorbed = add({5, 30, 70});
  // Both lines have a character at 30. This is the one from the absorbed line, remembered to see
  // on which side of its twin it ends up.
  const CL_CHAR* const equal = absorbed.chars.get_next(absorbed.chars.front());
  sort_lines_by_bottom(set);
  absorb_line(set, line, absorbed);
  const std::vector<const CL_CHAR*> characters(line.chars.begin(), line.chars.end());
  std::vector<i32> lefts;
  for (const CL_CHAR* character : characters) lefts.push_back(character->box.x0);
  EXPECT_EQ(lefts, (std::vector<i32>{5, 10, 30, 30, 50, 70}));
  EXPECT_EQ(characters[2], equal);  // a newcomer goes first
  EXPECT_EQ(line.box, I2BOX(5, 100, 78, 120));
  // The area at 70 to 78 belonged to the absorbed line alone. Finding the remaining line there
  // shows that the map knows its larger box.
  EXPECT_EQ(set.line_map.first({70, 100, 78, 120}, [](const CL_LINE&) { return true; }), &line);
  // The absorbed line is still in the set at this point, but the search must no longer return it.
  // compact_lines then takes it out.
  EXPECT_EQ(find_left_line(set, line), nullptr);
  compact_lines(set);
  EXPECT_EQ(set.line_count(), 1);
}

}  // namespace
}  // namespace zenk
