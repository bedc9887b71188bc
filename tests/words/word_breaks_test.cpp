// Where words end in typewriting; and words by what is known of each letter, as test runs want them.
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/words/breaks/cell_runs.h"
#include "Engine/words/breaks/word_breaks.h"
#include "tests/blocking/read_page.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

TEST(WordBreaks, FollowTheReferenceBoxes) {
  drawn::Page description{.width = 420, .height = 200};
  description.add(drawn::Text{.paragraphs = {{.text = PROSE}}, .columns = {{40, 40, 340, 140}}});
  const drawn::Drawing drawing = drawn::draw(description, {});
  ReadPage page(drawing.bw);
  ASSERT_EQ(page.texts.size(), 1u);

  std::vector<XY_BOX> boxes;
  i32 word = -1;
  for (const drawn::Letter& letter : drawing.letters) {
    const drawn::Point from = page.seen({static_cast<f64>(letter.box.left), static_cast<f64>(letter.box.top)});
    const drawn::Point to = page.seen({static_cast<f64>(letter.box.right), static_cast<f64>(letter.box.bottom)});
    boxes.push_back({.left = static_cast<u16>(from.x),
                     .right = static_cast<u16>(to.x - 1),
                     .top = static_cast<u16>(from.y),
                     .bottom = static_cast<u16>(to.y - 1),
                     .code = 'x',
                     .spacing = static_cast<u16>(letter.word != word)});
    word = letter.word;
  }
  std::vector<const XY_BOX*> grid;
  for (const XY_BOX& box : boxes) grid.push_back(&box);
  grid_build_global(grid);
  POLY_REGN& region = *page.texts.front();
  lines_take_clumps(region);
  word_breaks_from_reference(page.texts);
  grid_free_global();

  EXPECT_EQ(region.words.size(), drawing.words.size() + 1);  // the last one is empty
  EXPECT_EQ(region.lines.size(), drawing.lines.size());
  for (const LINE_REC* line : region.lines) EXPECT_TRUE(clump_test_flags(*line->last_clump, CLUMP::LINE_END));
}

// Text whose letters are one line.
struct LETTERED_LINE {
  BOXED_CLUMPS boxed{{}};
  LINE_REC& line = *make_text_line(&boxed.region).release();

  LETTERED_LINE() {
    make_blocking_record(boxed.region).med_size = 20;
    boxed.region.lines.append_at_end(&line);
  }
  void add(char code, const I2BOX& box, const I2BOX& tail = {}) {
    CLUMP& clump = boxed.add(box);
    if (tail.width() > 0) {
      CLUMP& below = boxed.add(tail);
      boxed.region.clumps.unlink(&below);
      clump_absorb(clump, std::unique_ptr<CLUMP>(&below));
    }
    clump_set_ranges(clump, 120, 100, 92, 128);
    choice_list_add(letter_for_clump(clump, nullptr)->candidates, choice_init(CHOICE::CSEL, 0, code));
    boxed.region.clumps.unlink(&clump);
    blocking_of(line).clumps.append_at_end(&clump);
  }
  // With a bar behind each.
  std::string words() {
    region_word_breaks(boxed.region);
    std::string words;
    for (const CLUMP* clump : boxed.region.clumps)
      words += clump_space_kind(*clump)
                   ? '|'
                   : static_cast<char>(choice_code(*clump->letters.front()->candidates.front(), 0));
    return words;
  }
};

// `steps`: from the middle of each letter to the next, in cells.
std::string typed_words(std::string_view text, const std::vector<f64>& steps) {
  constexpr i32 PITCH = 20;
  LETTERED_LINE typed;
  line_set_flags(typed.line, LINE_REC::FIXED_PITCH);
  typed.line.pitch = PITCH;
  f64 middle = 100;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool is_comma = text[i] == ',' || text[i] == '_';
    const i32 half = is_comma ? 4 : 8, x = static_cast<i32>(middle);
    typed.add(text[i], {x - half, is_comma ? 114 : 100, x + half, is_comma ? 128 : 120});
    if (i < steps.size()) middle += steps[i] * PITCH;
  }
  for (i32 x = 110; x < middle; x += PITCH)
    blocking_of(typed.line).cell_cuts.push_back({.position = static_cast<u16>(x)});
  return typed.words();
}

// A space behind a letter is a gap of 11 pixels, a "-" one of so many. An "f" is one of italic type.
// `usual_gap`: as blocking has measured it in the line.
std::string printed_words(std::string_view text, i32 gap, f64 usual_gap = 0) {
  constexpr i32 WIDTH = 16, LETTER_GAP = 2, SPACE = 11, TAIL = 12;
  LETTERED_LINE printed;
  i32 x = 100 - LETTER_GAP;
  for (const char code : text) {
    if (code == ' ' || code == '-') {
      x += (code == '-' ? gap : SPACE) - LETTER_GAP;
      continue;
    }
    x += LETTER_GAP;
    printed.add(code, {x, 92, x + WIDTH, 120}, code == 'f' ? I2BOX{x - TAIL, 120, x + 2, 128} : I2BOX{});
    x += WIDTH;
  }
  if (usual_gap > 0) {
    auto size = std::make_unique<XheightRecord>();
    size->kern_mean = usual_gap;
    blocking_of(printed.line).text_sizes.append_at_end(size.release());
  }
  return printed.words();
}

TEST(WordBreaks, InTypewriting) {
  EXPECT_EQ(typed_words("asno", {1, 2, 1}), "as|no|");
  EXPECT_EQ(typed_words("asno", {1, 1.4, 1}), "as|no|");  // typed again, between the cells
  EXPECT_EQ(typed_words("asno", {1, 1.2, 1}), "asno|");
  EXPECT_EQ(typed_words("ed,as", {1, 1, 1, 1}), "ed,|as|");      // a pen's comma
  EXPECT_EQ(typed_words("ed_as", {1, 1, 1, 1}), "ed_|as|");      // the same, read as something else
  EXPECT_EQ(typed_words("as,no", {1, 1.8, 1.2, 1}), "as,|no|");  // over a letter that was rubbed out
  EXPECT_EQ(typed_words("4,000", {1, 1, 1, 1}), "4,000|");
}

TEST(WordBreaks, BetweenCapitalsThatReachOverEachOther) {
  EXPECT_EQ(printed_words("THE CORSET-AND THE", 5), "THE|CORSET|AND|THE|");
  EXPECT_EQ(printed_words("THE CORSEN-END THE", 5), "THE|CORSENEND|THE|");
}

// Most gaps in it are spaces.
TEST(WordBreaks, InASum) { EXPECT_EQ(printed_words("52 x 9 + 41", 0, 11), "52|x|9|+|41|"); }

// Its tail reaches below the word before it.
TEST(WordBreaks, BeforeAnItalicF) {
  EXPECT_EQ(printed_words("no rare fish here often", 0), "no|rare|fish|here|often|");
}

// Words between stars are in a typewriter face.
std::string mixed_words(std::string_view text) {
  constexpr i32 PITCH = 24, LETTER = 16, MARK = 5, LETTER_GAP = 2, SPACE = 9;
  LETTERED_LINE mixed;
  bool is_typed = false;
  i32 x = 100;  // the cell, or where the ink may begin
  for (const char code : text) {
    if (code == '*') {
      is_typed = !is_typed;
    } else if (code == ' ') {
      x += SPACE;
    } else {
      const i32 width = code == '.' || code == ':' || code == '/' ? MARK : LETTER;
      const i32 left = is_typed ? x + (PITCH - width) / 2 : x;
      mixed.add(code, {left, code == '.' ? 115 : 92, left + width, 120});
      x += is_typed ? PITCH : width + LETTER_GAP;
    }
  }
  return mixed.words();
}

TEST(WordBreaks, AroundTypedWordsInPrint) {
  EXPECT_EQ(mixed_words("now see *http://lists.debian.org* for more of them"),
            "now|see|http://lists.debian.org|for|more|of|them|");
  EXPECT_EQ(mixed_words("as. he said: no"), "as.|he|said:|no|");
}

// Short words of print keep even distances now and then, and an index has hundreds of them.
TEST(WordBreaks, KnowATypewriterFaceByALongWord) {
  constexpr i32 PITCH = 24, X_HEIGHT = 20;
  const auto learn = [](CELL_PITCHES& pitches, i32 letters, char letter = 'e') {
    LETTERED_LINE word;
    for (i32 i = 0; i < letters; ++i) {
      const bool is_slim = i % 3 == 1;  // but for its feet
      const i32 middle = 100 + i * PITCH, half = is_slim ? 7 : 10;
      word.add(is_slim ? 'l' : letter, {middle - half, 100, middle + half, 120});
    }
    pitches.learn(blocking_of(word.line).clumps, X_HEIGHT);
  };
  CELL_PITCHES chance, typed, figures;
  for (int line = 0; line < 20; ++line) learn(chance, 6), learn(typed, 6);
  learn(typed, 16);
  learn(figures, 16, '8');
  chance.settle(), typed.settle(), figures.settle();
  EXPECT_TRUE(chance.pitches().empty());
  EXPECT_EQ(typed.pitches().size(), 1u);
  EXPECT_TRUE(figures.pitches().empty());  // they stand so in most print
}

}  // namespace
}  // namespace zenk
