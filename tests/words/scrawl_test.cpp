#include "Engine/words/repair/scrawl.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/page/page.h"
#include "tests/words/lattice.h"

namespace zenk {
namespace {

// A line of words of three letters, each word with the mean score of its letters.
struct SCORED_LINE {
  LATTICE lattice;
  LINE_REC line;
  std::vector<std::unique_ptr<WORD_REC>> words;
  std::vector<std::unique_ptr<WORD_ALT>> alternatives;

  explicit SCORED_LINE(const std::vector<i32>& scores) : lattice(3 * static_cast<int>(scores.size())) {
    lattice.region.x_height = 10;
    for (int at = 0; const i32 score : scores) {
      std::vector<WORD_ENTRY> entries;
      for (const int end = at + 3; at < end; ++at) {
        LETTER_REC& letter = lattice.letter(at, at + 1, {{u"x", -50000}});
        entries.push_back({&letter, letter.chosen});
      }
      WORD_REC& word = *words.emplace_back(std::make_unique<WORD_REC>());
      word.line = &line;
      WORD_ALT& alternative = *alternatives.emplace_back(std::make_unique<WORD_ALT>());
      alternative.first_word = alternative.last_word = &word;
      alternative.box = entries.front().letter->box;
      alternative.box |= entries.back().letter->box;
      auto* reading = new WORD_CHOICE;
      word_choice_resize(*reading, entries);
      reading->letters_score = score;
      reading->word_score = -50000;
      alternative.readings.push_front(reading);
      lattice.region.chosen_words.push_back({&alternative, reading});
    }
  }
};

// Which words of the line are junk, on a page with that many others that are read well.
std::string junk_of(const std::vector<i32>& scores, std::size_t text_words = 60, POLY_REGN* around = nullptr) {
  SCORED_LINE line(scores), text(std::vector<i32>(text_words, -1000));
  line.lattice.region.parent = around;
  POLY_REGN* const regions[] = {&line.lattice.region, &text.lattice.region};
  mark_scrawl(regions);
  std::string junk;
  for (const auto& word : line.alternatives) junk += word_alt_test_flag(*word, WORD_ALT::JUNK) ? 'j' : '.';
  return junk;
}

TEST(Scrawl, StandsAmongItsLike) {
  EXPECT_EQ(junk_of({-150000}), "j");
  EXPECT_EQ(junk_of({-2000, -50000, -150000, -50000, -2000}), "..j..");
  EXPECT_EQ(junk_of({-2000, -150000, -2000}), "...");              // a word of worn print
  EXPECT_EQ(junk_of({-150000, -2000, -150000, -120000}), "jjjj");  // a drawing, a piece of which is like a word
  EXPECT_EQ(junk_of({-150000, -120000}, 2), "..");                 // all of the page is like that
}

// Also on a page that is hard to read.
TEST(Scrawl, IsTheTextureOfPictures) {
  POLY_REGN picture;
  picture.type = PICTURE_REGN;
  EXPECT_EQ(junk_of({-150000, -60000, -2000}, 2, &picture), "jjj");
  EXPECT_EQ(junk_of({-2000, -60000}, 2, &picture), "..");  // a label
}

// Of a page that is hard to read, blocks go of which no word can be right.
TEST(Scrawl, IsWhatMakesNoSense) {
  EXPECT_EQ(junk_of({-150000, -60000, -90000, -30000}, 12), "jjjj");
  EXPECT_EQ(junk_of({-130000, -60000, -30000, -30000}, 12), "....");
}

// Touching letters are each known, but their cuts make the word worth little.
TEST(Scrawl, IsNoWordOfKnownLetters) {
  for (const bool known : {true, false}) {
    SCORED_LINE line({-110000, -1000}), text(std::vector<i32>(60, -1000));
    LINE_REC next;
    line.words.back()->line = &next;
    WORD_CHOICE& reading = *line.lattice.region.chosen_words.front().reading;
    reading.origin = WORD_CHOICE::SYS_DICT;
    reading.text = u"The";
    for (const WORD_ENTRY& entry : reading.entries) entry.choice->confidence = known ? -1500 : -9000;
    POLY_REGN* const regions[] = {&line.lattice.region, &text.lattice.region};
    mark_scrawl(regions);
    EXPECT_EQ(word_alt_test_flag(*line.alternatives.front(), WORD_ALT::JUNK), !known);
  }
}

// Among typed lines a word of doubtful letters is a pen's, unless each of them fills a cell.
TEST(Scrawl, IsHandwritingOnATypedSheet) {
  const auto junk_at_pitch = [](i32 cells_of_page) {
    SCORED_LINE line({-30000, -2000}), text(std::vector<i32>(60, -1000));
    const i32 letter = line.alternatives.front()->box.width() / 3;
    line_set_flags(text.line, LINE_REC::FIXED_PITCH);
    text.line.pitch = letter * cells_of_page;
    POLY_REGN* const regions[] = {&line.lattice.region, &text.lattice.region};
    mark_scrawl(regions);
    std::string junk;
    for (const auto& word : line.alternatives) junk += word_alt_test_flag(*word, WORD_ALT::JUNK) ? 'j' : '.';
    return junk;
  };
  EXPECT_EQ(junk_at_pitch(1), "..");
  EXPECT_EQ(junk_at_pitch(2), "j.");
}

// A small letter alone in its line is a stroke of a pen, or the edge of the sheet; but for the crosses of forms.
TEST(Scrawl, IsALoneSmallLetterOnATypedSheet) {
  const auto is_junk = [](u16 letter, bool is_typed) {
    SCORED_LINE line({-1000}), text(std::vector<i32>(60, -1000));
    WORD_CHOICE& reading = *line.lattice.region.chosen_words.front().reading;
    word_choice_resize(reading, std::vector(reading.entries.begin(), reading.entries.begin() + 1));
    read_letter_as(reading, 0, letter);
    line_set_flags(text.line, LINE_REC::FIXED_PITCH, is_typed);
    text.line.pitch = line.alternatives.front()->box.width() / 3;
    POLY_REGN* const regions[] = {&line.lattice.region, &text.lattice.region};
    mark_scrawl(regions);
    return word_alt_test_flag(*line.alternatives.front(), WORD_ALT::JUNK);
  };
  EXPECT_TRUE(is_junk('l', true));
  EXPECT_FALSE(is_junk('l', false));
  EXPECT_FALSE(is_junk('x', true));
}

// Letters and figures are as high as an "x" at least, and no language sets a comma between spaces.
TEST(Scrawl, IsDirtOfNoSizeOfLetters) {
  const auto junk_beside_text = [](i16 height, std::u16string text) {
    SCORED_LINE line({-2000, -2000, -2000});
    WORD_CHOICE& reading = *line.lattice.region.chosen_words[1].reading;
    for (WORD_ENTRY& entry : reading.entries) {
      CLUMP& clump = *entry.letter->first_clump;
      clump.x_line = clump.box.y0, clump.baseline = static_cast<i16>(clump.box.y0 + 20);
      entry.letter->box.y1 = static_cast<i16>(entry.letter->box.y0 + height);
    }
    reading.text = std::move(text);
    POLY_REGN* const regions[] = {&line.lattice.region};
    mark_scrawl(regions);
    return word_alt_test_flag(*line.alternatives[1], WORD_ALT::JUNK);
  };
  EXPECT_FALSE(junk_beside_text(16, u"123"));  // raised figures
  EXPECT_TRUE(junk_beside_text(9, u"123"));
  EXPECT_FALSE(junk_beside_text(9, u"-"));
  EXPECT_TRUE(junk_beside_text(9, u","));
}

// A typist who sets marks off by a blank cell means them.
TEST(Scrawl, IsNoMarkThatWasTypedBehindABlank) {
  const auto is_junk = [](i32 pitch) {
    SCORED_LINE line({-2000, -2000, -2000});
    line_set_flags(line.line, LINE_REC::FIXED_PITCH);
    line.line.pitch = pitch;
    line.lattice.region.chosen_words[0].reading->text = u"end";
    line.lattice.region.chosen_words[1].reading->text = u".";
    WORD_ALT &before = *line.alternatives[0], &mark = *line.alternatives[1];
    mark.box.x0 = static_cast<i16>(before.box.x1 + 30), mark.box.x1 = static_cast<i16>(mark.box.x0 + 4);
    POLY_REGN* const regions[] = {&line.lattice.region};
    mark_scrawl(regions);
    return word_alt_test_flag(mark, WORD_ALT::JUNK);
  };
  EXPECT_FALSE(is_junk(20));
  EXPECT_TRUE(is_junk(12));
}

// The strokes of a chart's scale end at its axis. A dash has paper around it.
TEST(Scrawl, IsTheScaleOfAChart) {
  const auto is_junk = [](i32 axis_height, bool is_white = false) {
    SCORED_LINE line({-2000, -2000});
    WORD_ALT& stroke = *line.alternatives[1];
    stroke.box = {200, 100, 210, 103};
    line.lattice.region.chosen_words[1].reading->text = u"-";
    CPage page;
    page.Attach(IMAGE_OCR, new CImage);
    page.GetImage(IMAGE_OCR)->Create(400, 200, 1);
    const tagRECT axis{210, 100 - axis_height / 2, 213, 103 + axis_height / 2};
    page.GetImage(IMAGE_OCR)->SetRect(&axis);
    const tagRECT ink{200, 100, 210, 103};
    if (!is_white) page.GetImage(IMAGE_OCR)->SetRect(&ink);
    engine_state().page = &page;
    POLY_REGN* const regions[] = {&line.lattice.region};
    mark_scrawl(regions);
    engine_state().page = nullptr;
    return word_alt_test_flag(stroke, WORD_ALT::JUNK);
  };
  EXPECT_TRUE(is_junk(100));
  EXPECT_FALSE(is_junk(10));
  EXPECT_FALSE(is_junk(100, true)) << "on a dark ground";
}

}  // namespace
}  // namespace zenk
