// Shapes that follow the lines of a paragraph.
#include "Engine/tagged/paragraph_shapes.h"

#include <gtest/gtest.h>

#include <vector>

namespace zenk {
namespace {

// Each line also serves as a single letter, and the shape starts out as the plain box around all
// lines.
PARAGBOX box_of(std::vector<tagRECT> lines) {
  PARAGBOX box;
  box.lines = lines;
  for (const tagRECT& line : lines) box.box = united(box.box, line);
  box.letters = std::move(lines);
  box.shape = SSFT_Shape(box.box);
  return box;
}

TEST(ParagraphShapes, BridgesJoinLinesAroundWhatStandsBetweenThem) {
  // In the second case the bridge ends at 55, five pixels short of the obstacle at 60. In the
  // third the upper line grows from 50 back to 0, so that it stands above the lower one.
  const struct {
    const char* what;
    std::vector<tagRECT> lines, obstacles, shape;
    std::size_t boxes;
  } cases[] = {
      {"nothing in the way", {{0, 0, 100, 10}, {0, 20, 60, 30}}, {}, {{0, 0, 100, 10}, {0, 10, 60, 30}}, 1},
      {"a narrower bridge, clear of the obstacle",
       {{0, 0, 100, 10}, {0, 20, 100, 30}},
       {{60, 12, 100, 18}},
       {{0, 0, 100, 10}, {0, 10, 55, 20}, {0, 20, 100, 30}},
       1},
      {"no common column: the upper line reaches as far as the lower one",
       {{50, 0, 100, 10}, {0, 20, 40, 30}},
       {},
       {{0, 0, 100, 10}, {0, 10, 40, 30}},
       1},
      {"a rule from side to side parts them",
       {{0, 0, 100, 10}, {0, 20, 100, 30}},
       {{0, 14, 100, 16}},
       {{0, 0, 100, 10}},
       2},
  };
  for (const auto& c : cases) {
    TaggedPdfParse parse;
    PARAGBOX& box = parse.paragraph_boxes.emplace_back(box_of(c.lines));
    rebuild_from_lines(parse, box, SSFT_Shape(c.obstacles));
    EXPECT_EQ(box.shape.GetRectArray(), c.shape) << c.what;
    ASSERT_EQ(parse.paragraph_boxes.size(), c.boxes) << c.what;
    if (c.boxes == 1) continue;
    // The upper line stays in the first box; the lower one has moved to a new box at the end.
    const PARAGBOX& rest = parse.paragraph_boxes.back();
    EXPECT_TRUE(rest.reshape);
    EXPECT_EQ(rest.letters, (std::vector{c.lines.back()})) << c.what;
  }
}

TEST(ParagraphShapes, NotchesAreFilledWhereThereIsRoom) {
  const std::vector<tagRECT> lines{{20, 0, 100, 10}, {0, 10, 80, 20}, {10, 20, 100, 30}};
  PARAGBOX free = box_of(lines);
  // Replaces the plain box from box_of, which has no notches to fill, by the ragged outline of the
  // lines.
  free.shape = SSFT_Shape(lines);
  FillHoles(free, {});
  EXPECT_EQ(free.shape.GetRectArray(), (std::vector<tagRECT>{{0, 0, 100, 30}}));

  PARAGBOX blocked = box_of(lines);
  blocked.shape = SSFT_Shape(lines);
  // The obstacle stands in the notch right of the middle line, from 80 to 100, so that one stays
  // open while both notches on the left are filled.
  FillHoles(blocked, SSFT_Shape(tagRECT{85, 12, 95, 18}));
  EXPECT_EQ(blocked.shape.GetRectArray(), (std::vector<tagRECT>{{0, 0, 100, 10}, {0, 10, 80, 20}, {0, 20, 100, 30}}));
}

}  // namespace
}  // namespace zenk
