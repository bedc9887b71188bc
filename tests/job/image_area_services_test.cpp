// The services on images, as the exported functions call them.
#include "Orvel/services/image_area_services.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/engine_state.h"
#include "drawn/sample_pages.h"
#include "host/base/memory.h"
#include "tests/core/traced_bitmap.h"
#include "tests/pparse/removed_lines.h"

namespace zenk {
namespace {

// Turns rows of characters into a one-bit image. PIXELS works on the image's own memory, so
// pasting into the temporary fills the image itself.
CImage image_of(const std::vector<std::string>& rows) {
  const PIXELS bitmap = bitmap_of(rows);
  CImage image;
  image.Create(bitmap.x_size(), bitmap.y_size(), 1);
  PIXELS(image).paste_in(bitmap, 0, 0);
  return image;
}

// All rows in one piece, from the first to the end of the last, with whatever fills them up. This
// relies on the rows lying one after the other in memory.
std::vector<u8> bytes_of(const CImage& image) { return {image.row(0), image.row(image.height)}; }

// --- Objects cut by a border ---

struct CUT_OBJECTS {
  const char* name;
  // Right and bottom are exclusive: {2, 1, 10, 5} covers columns 2 to 9 and rows 1 to 4, so the
  // marks in columns 10 and 11 and in row 5 stay.
  tagRECT area;
  // Light spots up to this size are holes and stay light when the dark object around them goes;
  // larger ones become letters. With a limit of 3, the light ring of 12 pixels in the last case
  // turns dark, and the 3 pixels within it turn light.
  u32 max_hole;
  std::vector<std::string> before, after;
};
// GoogleTest finds this through the type's namespace and names the case by it in its messages.
void PrintTo(const CUT_OBJECTS& c, std::ostream* out) { *out << c.name; }

class RemoveIncompleteObjects : public testing::TestWithParam<CUT_OBJECTS> {};

TEST_P(RemoveIncompleteObjects, LeavesTheRest) {
  CImage image = image_of(GetParam().before);
  EXPECT_EQ(remove_incomplete_objects(image, GetParam().area, GetParam().max_hole), ERR_OK);
  EXPECT_EQ(rows_of(PIXELS(image)), GetParam().after);
}

INSTANTIATE_TEST_SUITE_P(Objects, RemoveIncompleteObjects,
                         testing::Values(CUT_OBJECTS{"touching the border or one pixel inside; nothing outside changes",
                                                     {2, 1, 10, 5},
                                                     0,
                                                     {"............", "..#..#....##", "..#....#..##", ".....#......",
                                                      "...#........", "...#........"},
                                                     {"............", "..........##", ".......#..##", ".....#......",
                                                      "............", "...#........"}},
                                         CUT_OBJECTS{"a letter with its small hole",
                                                     {0, 0, 8, 5},
                                                     2,
                                                     {"........", "####....", "#..#.#..", "####....", "........"},
                                                     {"........", "........", ".....#..", "........", "........"}},
                                         CUT_OBJECTS{
                                             "a dark ground with a light letter, which has a hole itself",
                                             {0, 0, 9, 5},
                                             3,
                                             {"#########", "##.....##", "##.###.##", "##.....##", "#########"},
                                             {".........", "..#####..", "..#...#..", "..#####..", "........."}}));

TEST(RemoveIncompleteObjectsErrors, LeaveTheImageAsItIs) {
  CImage image = image_of({"###", "#.#", "###"}), grey;
  const std::vector<std::string> before = rows_of(PIXELS(image));
  grey.Create(3, 3, 8);
  EXPECT_EQ(remove_incomplete_objects(grey, grey.bounds(), 0), ERR_PIXEL_DEPTH);
  // This area reaches one column beyond the image, and the next one has no width. Both are refused
  // before a pixel is changed.
  EXPECT_EQ(remove_incomplete_objects(image, {0, 0, 4, 3}, 0), ERR_NO_IMAGE);
  EXPECT_EQ(remove_incomplete_objects(image, {1, 1, 1, 2}, 0), ERR_NO_IMAGE);
  EXPECT_EQ(rows_of(PIXELS(image)), before);
}

// --- Clumps ---

struct CLUMPS {
  // Collects the reported boxes and can end the run in two ways: by the callback's return value
  // once there are enough boxes, or by cancelling the engine with an error code.
  std::vector<I2BOX> boxes;
  int most = 1000000;
  RECERR stop_with = 0;

  // Static, so that it fits a plain function pointer; the object comes back through the context.
  // The box is stored before the limits are looked at, so a limit of 1 still yields one box.
  static i32 add(i32 left, i32 top, i32 right, i32 bottom, i32, i32, i32, void* context) {
    auto& clumps = *static_cast<CLUMPS*>(context);
    clumps.boxes.push_back({left, top, right, bottom});
    if (clumps.stop_with) engine_state().cancel(clumps.stop_with);
    return static_cast<int>(clumps.boxes.size()) < clumps.most;
  }
};

TEST(Segmentation, ReportsTheLettersOfAPage) {
  drawn::Drawing drawing = drawn::draw(drawn::letter_page());
  CLUMPS clumps;
  ASSERT_EQ(segment_image(drawing.bw, nullptr, CLUMPS::add, &clumps), ERR_OK);
  // An i may come without its dot.
  const auto is_most_of = [](const I2BOX& clump, const I2BOX& letter) {
    // The clump must span the letter's full width and more than half of its height. That accepts
    // the stem of an i but not its dot.
    return clump.h_overlap(letter) == letter.width() && 2 * clump.v_overlap(letter) > letter.height();
  };
  const auto found = std::ranges::count_if(drawing.letters, [&](const drawn::Letter& letter) {
    return std::ranges::any_of(clumps.boxes, [&](const I2BOX& box) { return is_most_of(box, to_box(letter.box)); });
  });
  EXPECT_GE(found, std::ssize(drawing.letters) * 99 / 100);
  // The upper limit catches letters that fall into pieces, which the count above would not notice.
  EXPECT_LE(clumps.boxes.size(), drawing.letters.size() * 11 / 10);
}

TEST(Segmentation, WorksOnAnAreaUntilItIsStopped) {
  CImage image;
  image.Create(400, 300, 1);
  for (i32 x = 20; x < 380; x += 40)
    for (i32 y = 20; y < 280; y += 40) {
      const tagRECT dot{x, y, x + 20, y + 20};
      image.SetRect(&dot);
    }
  // Left, top, width and height. The width does not fit a signed 32-bit number and must be cut to
  // the 400 - 100 = 300 columns that are there.
  const IMAGE_AREA area{100, 100, 4000000000u, 100};
  CLUMPS in_area, first, cancelled;
  EXPECT_EQ(segment_image(image, &area, CLUMPS::add, &in_area), ERR_OK);
  ASSERT_FALSE(in_area.boxes.empty());
  // Boxes are counted from the area's corner, not the image's: in image coordinates, the dots here
  // would lie at 100 or lower down.
  for (const I2BOX& box : in_area.boxes) EXPECT_TRUE(I2BOX(0, 0, 300, 100).contains(box));

  first.most = 1;
  // A stop by the callback is a normal end, unlike the cancelling below.
  EXPECT_EQ(segment_image(image, nullptr, CLUMPS::add, &first), ERR_OK);
  EXPECT_EQ(first.boxes.size(), 1u);
  cancelled.stop_with = ERR_CANCELLED;
  EXPECT_EQ(segment_image(image, nullptr, CLUMPS::add, &cancelled), ERR_CANCELLED);
  // A cancelled run must not spoil the next one. The object is full already, so this run stops at
  // its first box.
  EXPECT_EQ(segment_image(image, nullptr, CLUMPS::add, &first), ERR_OK);
}

// --- Rule lines ---

struct FOUND_LINES {
  // The service allocates this array and the destructor releases it. Use a new object for each
  // call, as only the last pointer held is freed.
  RLINE* lines = nullptr;
  i32 count = 0;

  ~FOUND_LINES() { D_RmFree(lines); }
  RECERR find(CImage& image, const IMAGE_AREA* area = nullptr, u32 flags = 0, std::span<const RLINE> given = {}) {
    return line_removal_main(image, area, &lines, &count, flags, 0, given.data(), static_cast<i32>(given.size()));
  }
  // How many of the drawn rules came back, in place and with their thickness.
  int matches(const drawn::Drawing& drawing) const {
    // Both ends must lie within a distance of 6, with the differences in x and y added up, and the
    // width must be less than 2 off.
    const auto is_there = [this](const drawn::DrawnRule& rule) {
      return std::any_of(lines, lines + count, [&rule](const RLINE& line) {
        return std::abs(line.x1 - rule.from.x) + std::abs(line.y1 - rule.from.y) < 6 &&
               std::abs(line.x2 - rule.to.x) + std::abs(line.y2 - rule.to.y) < 6 &&
               std::abs(line.width - rule.width) < 2;
      });
    };
    return static_cast<int>(std::ranges::count_if(drawing.rule_lines, is_there));
  }
};

TEST(LineRemoval, TakesATableOutOfAnImageAndReportsIt) {
  drawn::Drawing drawing = drawn::draw(drawn::table_page(), {.grey = true});
  // The call removes the rules from drawing.bw itself, so the untouched page is kept for the
  // comparisons.
  const CImage page = drawing.bw;
  FOUND_LINES removed, kept, in_grey;
  ASSERT_EQ(removed.find(drawing.bw), ERR_OK);
  const int rules = static_cast<int>(drawing.rule_lines.size());
  EXPECT_EQ(removed.matches(drawing), rules);
  EXPECT_EQ(removed.count, rules);
  // Puts the untouched page back and keeps the cleaned one as rest, since count_damage compares
  // the drawing with what was left of it.
  const CImage rest = std::exchange(drawing.bw, page);
  const LineDamage damage = count_damage(drawing, rest);
  EXPECT_EQ(damage.clear_damaged, 0);
  EXPECT_LT(damage.left_on_rules, damage.rule_pixels / 100);

  // With this flag the rules are found and reported as before, but the pixels stay.
  ASSERT_EQ(kept.find(drawing.bw, nullptr, LINES_STAY), ERR_OK);
  EXPECT_EQ(kept.count, removed.count);
  EXPECT_EQ(bytes_of(drawing.bw), bytes_of(page));

  const std::vector<u8> grey = bytes_of(drawing.grey);
  ASSERT_EQ(in_grey.find(drawing.grey), ERR_OK);
  // Rules in a grey image are only reported, and a tenth of them may be missed. The image must
  // come back byte for byte.
  EXPECT_GE(in_grey.matches(drawing), rules * 9 / 10);
  EXPECT_LT(in_grey.lines[0].colour & 255, 128u);
  EXPECT_EQ(bytes_of(drawing.grey), grey);
}

TEST(LineRemoval, TakesWornRulesAsPageParseDoes) {
  drawn::Drawing drawing = drawn::draw(drawn::table_page({.width = 0.5, .broken = 0.05}), {.skew = 0.5});
  const CImage page = drawing.bw;
  FOUND_LINES found;
  ASSERT_EQ(found.find(drawing.bw), ERR_OK);
  const CImage rest = std::exchange(drawing.bw, page);
  const LineDamage damage = count_damage(drawing, rest);
  EXPECT_EQ(damage.clear_damaged, 0);
  // Thin, broken and leaning rules may leave twice as much behind as clean ones, but no other
  // pixel may suffer.
  EXPECT_LT(damage.left_on_rules, damage.rule_pixels / 50);
}

TEST(LineRemoval, StaysInItsAreaAndAlongGivenLines) {
  CImage image;
  image.Create(1200, 900, 1);
  for (const i32 y : {100, 400, 700}) {
    const tagRECT rule{100, y, 1100, y + 3};
    image.SetRect(&rule);
  }
  // Samples the middle row of each rule, which is 3 pixels high; 1 means that it is still there.
  const auto is_left = [&image] {
    return std::array{image.GetPixel(500, 101), image.GetPixel(500, 401), image.GetPixel(500, 701)};
  };
  RLINE given;
  // The given line covers only 200 to 1000 of the third rule. With lines given, the search keeps
  // to them, so the other two rules stay.
  given.x1 = 200, given.y1 = given.y2 = 701, given.x2 = 1000;
  FOUND_LINES along, in_area;
  ASSERT_EQ(along.find(image, nullptr, 0, {&given, 1}), ERR_OK);
  EXPECT_EQ(along.count, 1);
  EXPECT_EQ(is_left(), (std::array{1u, 1u, 0u}));

  // Covers rows 350 to 849. The first rule lies above it, and the third is gone since the call
  // before, which leaves one to find.
  const IMAGE_AREA area{50, 350, 1100, 500};
  ASSERT_EQ(in_area.find(image, &area), ERR_OK);
  ASSERT_EQ(in_area.count, 1);
  // Lines are reported in the coordinates of the image, not of the area, which begins at x 50.
  EXPECT_EQ(in_area.lines[0].x1, 100);
  EXPECT_EQ(in_area.lines[0].y1, 402);
  EXPECT_EQ(in_area.lines[0].x2, 1100);
  EXPECT_EQ(in_area.lines[0].flags, RLINE_HORIZONTAL);
  EXPECT_EQ(is_left(), (std::array{1u, 0u, 0u}));
}

TEST(Services, RefuseImagesThatTheyCannotTake) {
  CImage wide, colour, empty;
  wide.Create(8, 8, 1);
  // Only the field is changed, and the memory is still that of 8 by 8 pixels. The size must
  // therefore be refused before any row is read.
  wide.width = MAX_IMAGE_SIDE + 1;
  colour.Create(8, 8, 24);
  CLUMPS clumps;
  // Begins at column 8, the first one beyond the image.
  const IMAGE_AREA outside{8, 0, 4, 4};
  EXPECT_EQ(segment_image(wide, nullptr, CLUMPS::add, &clumps), ERR_IMAGE_SIZE);
  EXPECT_EQ(line_removal_main(wide, nullptr, nullptr, nullptr, 0, 0, nullptr, 0), ERR_IMAGE_SIZE);
  EXPECT_EQ(line_removal_main(colour, nullptr, nullptr, nullptr, 0, 0, nullptr, 0), ERR_PIXEL_DEPTH);
  EXPECT_EQ(line_removal_main(empty, nullptr, nullptr, nullptr, 0, 0, nullptr, 0), ERR_NO_IMAGE);
  // The true width is needed again, so that the next call fails for its area and not for the size.
  wide.width = 8;
  EXPECT_EQ(segment_image(wide, &outside, CLUMPS::add, &clumps), ERR_NO_IMAGE);
}

}  // namespace
}  // namespace zenk
