// Specks leave the letters that they touch or stand in; dots and full stops stay.
#include "Engine/blocking/noise/speck_removal.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/records/line_blocking.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

class ReadText {
 public:
  ReadText() : text_({}) {
    text_.region.type = TEXT_REGN;
    text_.region.x_height = 20;
  }
  // What is added afterwards stands in such a line.
  void type_with_pitch(i32 pitch) {
    line_ = make_text_line(&text_.region);
    line_set_flags(*line_, LINE_REC::FIXED_PITCH);
    line_->pitch = pitch;
  }
  CLUMP& add(const I2BOX& box, char code) {
    CLUMP& clump = text_.add(box);
    if (line_) clump.line_link = &blocking_of(*line_);
    clump_set_ranges(clump, 120, 100, 92, 128);
    LETTER_REC& letter = *letter_for_clump(clump, nullptr);
    choice_list_add(letter.candidates, choice_init(CHOICE::CSEL, 0, static_cast<u16>(code)));
    return clump;
  }
  // A second outline of the clump.
  void add_speck(CLUMP& clump, const I2BOX& box) {
    CLUMP& speck = text_.add(box);
    clump_add_outlines(clump, speck.outlines);
    text_.region.clumps.unlink(&speck);
    delete &speck;
  }
  std::string remove_specks() {
    preclassify_clumps(regions_, reader_);
    return text();
  }
  std::string remove_specks_by_size() {
    remove_specks_by_dot_size(regions_, reader_);
    return text();
  }

  int read_again = 0;

 private:
  std::string text() const {
    std::string text;
    for (const CLUMP* clump : text_.region.clumps)
      text += static_cast<char>(choice_code(*clump->letters.front()->candidates.front(), 0));
    return text;
  }

  std::unique_ptr<LINE_REC> line_;
  BOXED_CLUMPS text_;
  std::vector<POLY_REGN*> regions_{&text_.region};
  const CLUMP_READER reader_ = [this](LETTER_REC& letter, DLIST<CLUMP>&, POLY_REGN*) {
    read_again += letter.box == letter.first_clump->box;
    choice_list_add(letter.candidates, choice_init(CHOICE::CSEL, 0, 'X'));
  };
};

TEST(SpeckRemoval, LeavesDotsAndReadsCleanedLettersAgain) {
  ReadText text;
  for (i32 x = 100; x < 500; x += 40) text.add({x, 100, x + 20, 120}, 'n');
  text.add({484, 115, 489, 120}, '.');  // behind the last letter
  text.add_speck(text.add({540, 100, 560, 120}, 'c'), {562, 104, 563, 105});
  text.add({600, 110, 601, 111}, ',');  // nothing but a speck
  EXPECT_EQ(text.remove_specks(), "nnnnnnnnnn.X");
  EXPECT_EQ(text.read_again, 1);
}

TEST(SpeckRemoval, DropsDotsBetweenWords) {
  ReadText text;
  for (i32 x = 100; x < 300; x += 30) text.add({x, 100, x + 20, 120}, 'n');
  text.add({316, 108, 320, 112}, '.');  // in the middle of a gap
  for (i32 x = 336; x < 500; x += 30) text.add({x, 100, x + 20, 120}, 'n');
  text.add({510, 116, 514, 120}, '.');  // of a typewriter
  EXPECT_EQ(text.remove_specks(), "nnnnnnnnnnnnn.");
}

TEST(SpeckRemoval, KeepsWhatWearHasLeftOfAnApostrophe) {
  ReadText text;
  text.add({100, 100, 120, 120}, 'n');
  text.add({128, 92, 134, 98}, '\'');
  text.add({142, 94, 152, 120}, 't');
  text.add({155, 100, 175, 120}, 'n');
  text.add({190, 92, 196, 98}, '\'');  // between two words
  text.add({211, 100, 231, 120}, 's');
  text.add({235, 93, 239, 97}, '\'');  // at the end of a word
  text.add({255, 100, 275, 120}, 'n');
  EXPECT_EQ(text.remove_specks(), "n'tns'n");
}

TEST(SpeckRemoval, KeepsThePointOfALoneFigure) {
  for (const char right : {'9', 'n'}) {
    ReadText text;
    text.add({100, 92, 112, 120}, '7');
    text.add({118, 118, 120, 120}, '.');
    text.add({122, 92, 134, 120}, right);
    EXPECT_EQ(text.remove_specks(), right == '9' ? "7.9" : "7n");
  }
}

TEST(SpeckRemoval, DropsDirtBetweenTypedWords) {
  constexpr struct {
    i16 full_stop;  // its size in this face
    char left;
    I2BOX mark;
    char mark_code, right;
    const char* expected;
  } CASES[] = {
      {8, 'h', {215, 124, 220, 128}, ',', 'u', "n.hu"},   // touches the next letter's column
      {8, 'h', {203, 96, 207, 102}, '\'', 'h', "n.hh"},   // as high as an apostrophe, and much smaller
      {8, 'u', {207, 92, 213, 106}, '\'', 'e', "n.u'e"},  // in the middle of its cell
      {8, 'f', {202, 84, 217, 104}, 'a', '2', "n.f2"},    // written above the blank by hand
      {8, 'l', {207, 115, 211, 120}, '.', '5', "n.l.5"},  // a worn decimal point
      {8, 'n', {204, 109, 216, 111}, '-', 'n', "n.n-n"},
      {4, 'u', {208, 92, 211, 99}, '\'', 'e', "n.u'e"},   // of a thin face
      {9, 't', {204, 93, 207, 101}, '\'', 's', "n.t's"},  // worn, in a face whose full stops are heavy
  };
  for (const auto& one : CASES) {
    ReadText text;
    text.type_with_pitch(20);
    text.add({102, 100, 118, 120}, 'n');
    text.add({126, static_cast<i16>(120 - one.full_stop), static_cast<i16>(126 + one.full_stop), 120}, '.');
    text.add({182, 100, 198, 120}, one.left);
    text.add(one.mark, one.mark_code);
    text.add({222, 100, 238, 120}, one.right);
    EXPECT_EQ(text.remove_specks(), one.expected);
  }
}

TEST(SpeckRemoval, KeepsBrokenLettersOfTypewriting) {
  ReadText text;
  text.type_with_pitch(20);
  text.add({102, 100, 118, 120}, 'n');
  text.add({126, 112, 134, 120}, '.');
  text.add({182, 100, 198, 120}, 'S');
  for (i16 x = 203; x < 218; x += 6) text.add({x, 108, static_cast<i16>(x + 2), 120}, 'l');  // an "m"
  text.add({222, 100, 238, 120}, 'i');
  EXPECT_EQ(text.remove_specks(), "n.Sllli");
}

TEST(SpeckRemoval, ByTheSizeOfDots) {
  ReadText text;
  for (i32 x = 100; x < 500; x += 40) text.add({x, 100, x + 20, 120}, 'n');
  text.add({484, 115, 489, 120}, '.');
  text.add_speck(text.add({540, 100, 560, 120}, 'c'), {562, 104, 564, 106});
  text.add({600, 110, 602, 112}, ',');
  EXPECT_EQ(text.remove_specks_by_size(), "nnnnnnnnnn.X");
}

}  // namespace
}  // namespace zenk
