#include "Engine/analysis/box_file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/analysis/page_tree_file.h"
#include "tests/core/boxed_clumps.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

class BoxFileTest : public testing::Test {
 protected:
  const TEMPORARY_FOLDER folder_;
  const std::string file_ = folder_.file("page.xy");

  std::string content() const {
    std::ifstream stream(file_, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
};

TEST_F(BoxFileTest, RecordsHaveTheirPlacesInTheFile) {
  XY_BOX box;
  box.left = 0x102, box.right = 0x110, box.top = 3, box.bottom = 20;
  box.cap_line = 0xfffe, box.code = 'x';
  box.marks_a = 0xf0, box.marks_b = 0xf1;
  box.properties = 0x2000 | 0x400 | 9 << 3, box.spacing = 2;
  ASSERT_EQ(xy_file_write_list(file_.c_str(), std::vector{box, box, box}), 0);
  const std::string bytes = content();
  ASSERT_EQ(bytes.size(), 198u);
  EXPECT_EQ(bytes.substr(0, 22), std::string("This is an xy file\n\0\2\0", 22));
  EXPECT_EQ(bytes[33], 3);
  EXPECT_EQ(bytes[57], 3);
  const auto byte = [&](std::size_t i) { return static_cast<int>(static_cast<u8>(bytes[90 + i])); };
  EXPECT_EQ(byte(0), 1);
  EXPECT_EQ(byte(1), 2);
  EXPECT_EQ(byte(16), 0x0f) << "the last field of a byte stands lowest";
  EXPECT_EQ(byte(17), 0x8f);
  EXPECT_EQ(byte(20) << 8 | byte(21), 9 << 8 | 0x20 | 0x4) << "3, 5, 2, 1, 2, 1 and 2 bits";
  EXPECT_EQ(byte(22), 0x80);

  std::filesystem::resize_file(file_, 197);
  std::vector<XY_BOX> read;
  ASSERT_EQ(xy_file_read(file_.c_str(), read), 0);
  ASSERT_EQ(read.size(), 2u) << "the last one is cut short";
  EXPECT_EQ(read[1].cap_line, 0xfffe);
  EXPECT_EQ(read[1].marks_b, 0xf1);
  EXPECT_EQ(read[1].properties, box.properties);
  EXPECT_EQ(read[1].spacing, 2);

  std::filesystem::resize_file(file_, 89);
  EXPECT_EQ(xy_file_read(file_.c_str(), read), -1);
  EXPECT_EQ(xy_file_write_list(folder_.file("missing/page.xy").c_str(), read), -1);
}

// "fi ab" and, on the next line, a rejected letter.
struct TEXT_OF_CLUMPS : BOXED_CLUMPS {
  TEXT_OF_CLUMPS() : BOXED_CLUMPS({{10, 10, 20, 30}, {40, 10, 60, 30}, {10, 50, 20, 70}}) {
    region.type = TEXT_REGN;
    region.text_state = STATE_YES;
    const u16 fi[] = {'f', 'i'}, ab[] = {'a', 'b'};
    say(0, fi), say(1, ab), say(2, {});
    CLUMP* word_end = space_clump_make(*clumps[0], clumps[1], 3).release();
    region.clumps.insert_before(clumps[1], word_end);
    CLUMP* line_end = space_clump_make(*clumps[1], clumps[2], 3).release();
    region.clumps.insert_before(clumps[2], line_end);
    clump_set_flags(*line_end, CLUMP::LINE_END);
    for (CLUMP* clump : region.clumps) letter_set_flags(*clump->letters.front(), LETTER_REC::MATCHED);
  }
  void say(std::size_t i, std::span<const u16> codes) {
    LETTER_REC& letter = *letter_for_clump(*clumps[i], nullptr);
    CHOICE choice = choice_init_codes(CHOICE::GTRUTH, 0, codes);
    choice_list_add(letter.candidates, choice);
    choice.source = CHOICE::CSEL;
    if (codes.empty()) choice_set_code(choice, CODE_REJECT);
    choice_list_add(letter.candidates, choice);
  }
};

TEST_F(BoxFileTest, RegionsGiveTheirChosenLetters) {
  const TEXT_OF_CLUMPS text;
  POLY_REGN* const regions[] = {&text.region};
  ASSERT_EQ(xy_file_write_regions(file_.c_str(), regions, {}), 0);
  std::vector<XY_BOX> boxes;
  ASSERT_EQ(xy_file_read(file_.c_str(), boxes), 0);
  std::string found;
  for (const XY_BOX& box : boxes) found += std::to_string(box.code) + '/' + std::to_string(box.spacing) + ' ';
  EXPECT_EQ(found, "227/3 97/1 98/0 15/3 ") << "fi is one character";
  EXPECT_EQ(boxes[0].right, 19);
  ASSERT_EQ(result_text_dump(file_.c_str(), regions, {}), 0);
  EXPECT_EQ(content(), "fi ab\n");

  text.region.clumps.front()->letters.front()->candidates.delete_all();
  boxes.clear();
  ASSERT_EQ(xy_file_write_regions(file_.c_str(), regions, {.unread = '~'}), 0);
  ASSERT_EQ(xy_file_read(file_.c_str(), boxes), 0);
  ASSERT_EQ(boxes.size(), 4u);
  EXPECT_EQ(boxes[0].code, '~') << "page parse knows places of letters before anybody reads them";
}

TEST_F(BoxFileTest, PageFilesGiveTheirReferenceLetters) {
  const TEXT_OF_CLUMPS text;
  ASSERT_EQ(save_outline_tree(file_.c_str(), text.tree, {}), 0);
  std::vector<XY_BOX> boxes;
  EXPECT_EQ(xy_list_from_outline_tree_file(file_.c_str(), boxes), 4);
  ASSERT_EQ(boxes.size(), 4u);
  EXPECT_EQ(boxes[2].code, 'b');
  EXPECT_EQ(xy_list_from_outline_tree_file("missing", boxes), -1);
}

TEST_F(BoxFileTest, HostLettersAreTurnedBack) {
  std::vector<LETTER> letters(3);
  letters[0].left = 1000, letters[0].top = 500, letters[0].width = 10, letters[0].height = 20;
  letters[0].code = 0x2022, letters[0].size = 90, letters[0].attributes = LETTER_BOLD;
  letters[0].marks = MARK_WORD_END;
  letters[1].code = ' ';
  letters[2] = letters[0];
  letters[2].code = 'q', letters[2].attributes = LETTER_PROPORTIONAL;
  for (const i32 slope : {0, 75}) {
    ASSERT_EQ(xy_file_write_host_letters(file_.c_str(), letters, slope, {0, 0}), 0);
    std::vector<XY_BOX> boxes;
    ASSERT_EQ(xy_file_read(file_.c_str(), boxes), 0);
    ASSERT_EQ(boxes.size(), 2u);
    // A slope of 0.075 is 4.289 degrees.
    EXPECT_EQ(boxes[0].left, slope ? 960 : 1000);
    EXPECT_EQ(boxes[0].top, slope ? 573 : 500);
    EXPECT_EQ(boxes[0].right - boxes[0].left, 9);
    EXPECT_EQ(boxes[0].properties, 0x400 | 31 << 3);
    EXPECT_EQ(boxes[1].properties, 31 << 3);
    EXPECT_EQ(boxes[1].code, 'q');
    EXPECT_EQ(boxes[1].spacing, 1);
  }
}

}  // namespace
}  // namespace zenk
