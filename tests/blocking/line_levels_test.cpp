// Levels of text lines: on drawn pages, whose letters say where baseline and x-line run.
#include <cmath>
#include <functional>
#include <map>
#include <string_view>

#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/baselines/baseboxes.h"
#include "Engine/blocking/baselines/sublines.h"
#include "Engine/blocking/baselines/xheight_refine.h"
#include "drawn/sample_text.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

std::string capitals(std::string text) {
  // With all bytes outside ASCII gone, the rest can be raised byte by byte without tearing a
  // longer character apart.
  std::erase_if(text, [](char c) { return static_cast<u8>(c) >= 128; });  // soft hyphens
  for (char& c : text) c = static_cast<char>(std::toupper(static_cast<u8>(c)));
  return text;
}

// Small print, headings, capitals, raised figures and short lines beside each other.
drawn::Page mixed_page(const std::string& face, u32 seed) {
  drawn::Writer writer(seed);
  const drawn::Font body{.family = face, .size = 10.5}, small{.family = face, .size = 8},
      large{.family = face, .size = 16, .bold = true};
  const std::string raised = "<span size=\"6500\" rise=\"3500\">12</span> ";
  drawn::Text text{.columns = {{60, 60, 470, 700}}};
  const auto add = [&text](std::string words, const drawn::Font& font, drawn::Align align) {
    text.paragraphs.push_back({.text = std::move(words), .font = font, .align = align, .space_above = 5});
  };
  add(writer.headline(), large, drawn::Align::left);
  add(writer.paragraph(6) + raised + writer.paragraph(3), body, drawn::Align::justified);
  add(capitals(writer.headline()), body, drawn::Align::centre);
  add(writer.paragraph(6), small, drawn::Align::justified);
  add(capitals(writer.sentence()), small, drawn::Align::left);
  add(writer.paragraph(5), body, drawn::Align::justified);
  for (i32 i = 0; i < 3; ++i) add(writer.amount() + ".50", body, drawn::Align::right);
  return drawn::Page().add(std::move(text));
}

// Moves each column of pixels down, as the inner margin of a book bends its lines.
using BEND = std::function<f64(f64 x)>;
CImage bent(const CImage& scan, const BEND& bend) {
  CImage result;
  result.Create(scan.width, scan.height, 1);
  // The resolution is carried over by hand, so that the bent page is read at the same scale as the
  // scan.
  result.x_res = scan.x_res, result.y_res = scan.y_res;
  for (i32 x = 0; x < scan.width; ++x) {
    const i32 down = static_cast<i32>(std::lround(bend(x)));
    const u8 bit = static_cast<u8>(0x80 >> x % 8);
    // The limits keep both the source row and the row it moves to inside the image, for bends up
    // as well as down. Ink that would leave the image is dropped.
    for (i32 y = std::max(0, -down); y < scan.height && y + down < scan.height; ++y)
      if (scan.row(y)[x / 8] & bit) result.row(y + down)[x / 8] |= bit;
  }
  return result;
}

struct LEVEL_SCORES {
  std::vector<f64> baselines, x_heights;  // errors of lines, in pixels
  i32 letters = 0, misplaced = 0;         // by their own reading

  // `errors` must not be empty, as its size is the divisor.
  static f64 share_above(const std::vector<f64>& errors, f64 limit) {
    return static_cast<f64>(std::ranges::count_if(errors, [limit](f64 error) { return error > limit; })) /
           static_cast<f64>(errors.size());
  }
};

// Takes a copy because `nth_element` reorders it. Of an even number it gives the upper middle: 3
// for 1, 2, 3, 4. An empty list has no middle and must not be passed.
f64 middle_of(std::vector<f64> values) {
  const auto middle = values.begin() + std::ssize(values) / 2;
  std::ranges::nth_element(values, middle);
  return *middle;
}

// Builds a letter from this one clump and asks whether its true character would fit the reference
// lines found for it. Wrong levels show up here as letters that seem too high or too low.
bool is_misplaced(CLUMP& clump, char32_t character) {
  LETTER_REC letter;
  letter.first_clump = &clump;
  letter.box = clump.box;
  return choice_position_misfit(choice_init(CHOICE::CSEL, 0, static_cast<u16>(character)), letter, false,
                                clump_reference_lines(clump));
}

// Between blocking and the measuring of its levels.
using NEXT_STAGE = std::function<void(ReadPage& page, const drawn::Drawing& drawing)>;

// Draws the page, bends it if asked, reads it, lets `next_stage` change the result and only then
// compares levels. The page is drawn without skew, so the height of a line's start holds for all
// its letters.
void add_scores(const drawn::Page& drawn_page, LEVEL_SCORES& scores, const BEND& bend = {},
                const NEXT_STAGE& next_stage = {}) {
  // These letters have neither ascender nor descender, so their tops show where the x-line runs.
  const auto is_low = [](const drawn::Letter& letter) {
    return std::u32string_view(U"acemnorsuvwxz").find(letter.character) != std::u32string_view::npos;
  };
  const drawn::Drawing drawing = drawn::draw(drawn_page);
  ReadPage page(bend ? bent(drawing.bw, bend) : drawing.bw);
  if (next_stage) next_stage(page, drawing);
  const auto baseline_at = [&](const drawn::Letter& letter) {
    const f64 x = (letter.box.left + letter.box.right) / 2.0;
    // The bend belongs to the scan and is added first; `seen` then takes the point to where the
    // reader has it.
    return page.seen({x, drawing.lines[letter.line].from.y + (bend ? bend(x) : 0)}).y;
  };
  const auto box_of = [&](const drawn::Letter& letter) {
    // A box moves as a whole, by the bend at its middle.
    const i32 down = bend ? static_cast<i32>(bend((letter.box.left + letter.box.right) / 2.0)) : 0;
    return tagRECT{letter.box.left, letter.box.top + down, letter.box.right, letter.box.bottom + down};
  };
  // The true x-height of a font is the median over its low letters, so that round ones, which rise
  // a little higher, do not shift it.
  std::map<i32, std::vector<f64>> x_heights;  // by font
  for (const drawn::Letter& letter : drawing.letters)
    if (is_low(letter)) x_heights[letter.font].push_back(drawing.lines[letter.line].from.y - letter.box.top);

  std::map<i32, std::vector<f64>> baselines, heights;  // by line
  for (const drawn::Letter& letter : drawing.letters) {
    CLUMP* const clump = page.letter_at(box_of(letter));
    // A clump of another width holds a piece of the letter or more than one, and its position
    // would say nothing about this character.
    if (!clump || std::abs(clump->box.width() - (letter.box.right - letter.box.left)) > 2) continue;
    baselines[letter.line].push_back(std::abs(clump->baseline - baseline_at(letter)));
    // The x-height found is the distance between the two levels. Its error therefore includes that
    // of the baseline.
    if (is_low(letter))
      heights[letter.line].push_back(std::abs(clump->baseline - clump->x_line - middle_of(x_heights[letter.font])));
    ++scores.letters;
    scores.misplaced += is_misplaced(*clump, letter.character);
  }
  // Each line gives one median, so a long line weighs no more than a short one and a single odd
  // letter does not spoil its line.
  for (const auto& [line, errors] : baselines) scores.baselines.push_back(middle_of(errors));
  for (const auto& [line, errors] : heights) scores.x_heights.push_back(middle_of(errors));
}

// Half of the lines must be right to within a pixel, and no more than one in a hundred may be off
// by more than 2. A misplaced letter is allowed for each full hundred.
void expect_good(const LEVEL_SCORES& scores) {
  EXPECT_LE(middle_of(scores.baselines), 1);
  EXPECT_LE(middle_of(scores.x_heights), 1);
  EXPECT_LE(LEVEL_SCORES::share_above(scores.baselines, 2), 0.01);
  EXPECT_LE(LEVEL_SCORES::share_above(scores.x_heights, 2), 0.01);
  EXPECT_LE(scores.misplaced, scores.letters / 100);
}

TEST(LineLevels, SuitTheLettersOfEveryLine) {
  LEVEL_SCORES scores;
  u32 seed = 0;
  for (const char* face : {"Liberation Serif", "Liberation Sans", "Liberation Mono", "DejaVu Serif"})
    add_scores(mixed_page(face, ++seed), scores);
  expect_good(scores);
}

// Letterheads: capitals as high as an "x" of the text below, and small ones with larger initials.
TEST(LineLevels, TellSmallCapitalsFromSmallLetters) {
  const drawn::Font body{.size = 13}, low{.size = 9};
  drawn::Writer writer(3);
  drawn::Text text{.columns = {{60, 60, 470, 300}}};
  for (const char* line :
       {"GEORGE AND HINSDALE", "<span size=\"11000\">A</span>TTORNEYS AT <span size=\"11000\">L</span>AW",
        "<span size=\"11000\">S</span>ACRAMENTO, <span size=\"11000\">C</span>ALIFORNIA"})
    text.paragraphs.push_back({.text = line, .font = low, .align = drawn::Align::centre, .space_above = 8});
  text.paragraphs.push_back({.text = writer.paragraph(4), .font = body, .space_above = 30});
  LEVEL_SCORES scores;
  add_scores(drawn::Page().add(std::move(text)), scores);
  // Only the positions of letters are checked here, with twice the share that `expect_good`
  // allows.
  EXPECT_LE(scores.misplaced, scores.letters / 50);
}

// By a little less than loading would take out.
// A heading may run into the text that begins beside it: both share a baseline, and each has its own size.
TEST(LineLevels, EndWhereAHeadingRunsIntoText) {
  drawn::Page page{.width = 400, .height = 120};
  page.add(
      drawn::Text{.paragraphs = {{.text = "<span size=\"200%\">Summer course</span>   for all who have time in the "
                                          "morning, and at most for thirty of them, as in the years before",
                                  .font = {.size = 9},
                                  .align = drawn::Align::left}},
                  .columns = {{30, 30, 340, 60}}});
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
  // Plays the reader: a clump gets the character of the drawn letter whose left edge and foot lie
  // within 2 pixels of its own. Anything else, such as a piece of a letter, gets `CODE_NULL`.
  const auto letter_of = [&drawing](CLUMP& clump, const DLIST<CLUMP>&, POLY_REGN&) {
    const auto letter = std::ranges::find_if(drawing.letters, [&clump](const drawn::Letter& l) {
      return std::abs(l.box.left - clump.box.x0) < 3 && std::abs(l.box.bottom - clump.box.y1) < 3;
    });
    return letter == drawing.letters.end() ? u16{CODE_NULL} : static_cast<u16>(letter->character);
  };
  const ReadPage read(drawing.bw, {.glimpse = letter_of});
  // The heading has 12 letters besides its space, so letter 12, counted from 0, is the first of
  // the text.
  const CLUMP *const heading = read.letter_at(drawing.letters[0].box), *const text =
                                                                           read.letter_at(drawing.letters[12].box);
  ASSERT_TRUE(heading && text);
  EXPECT_NE(heading->line_link, text->line_link);
  // The heading is set at twice the size. Asking for 1.5 leaves room for rounding but fails if
  // both share one x-height.
  EXPECT_GT(heading->baseline - heading->x_line, 1.5 * (text->baseline - text->x_line));
}

TEST(LineLevels, FollowLinesThatBend) {
  // The shift is 23 pixels at x 0, 12 at x 250, and fades to nothing at 900, so one line is partly
  // bent and partly straight.
  const auto margin = [](f64 x) { return x < 900 ? 12 * std::pow((900 - x) / 650, 2) : 0; };
  LEVEL_SCORES scores;
  add_scores(mixed_page("Liberation Serif", 9), scores, margin);
  expect_good(scores);
}

// A second run looks only at regions whose lines have changed since.
TEST(LineLevels, StayWhereTheyAre) {
  ReadPage page(drawn::draw(mixed_page("Liberation Sans", 4), {.skew = 0.3}).bw);
  const auto levels = [&page] {
    std::vector<i32> found;
    for (const POLY_REGN* region : page.texts)
      for (const CLUMP* clump : region->clumps) found.insert(found.end(), {clump->baseline, clump->x_line});
    // Multiplied by 1000 before the cast, so that a change of a thousandth of a pixel in a line
    // still shows.
    for (const POLY_REGN* region : page.texts)
      for (const LINE_REC* line : region->lines)
        found.push_back(static_cast<i32>(1000 * blocking_of(*line).bottom_offset));
    return found;
  };
  const std::vector<i32> before = levels();
  POLY_LIST tree, columns;
  std::vector<POLY_REGN*> none;
  CImage blank;
  // The job gets a tiny blank image, an empty tree and no columns. Levels measured afresh could
  // not come from the page, so equal results mean that the old ones were kept.
  blank.Create(8, 8, 1);
  const PIXELS image(blank);
  const BlockingJob job{
      .image = image, .tree = tree, .text_regions = page.texts, .nontext_regions = none, .columns = columns};
  TEXT_SIZES page_sizes;
  make_sublines(job, page.texts, page_sizes);
  EXPECT_EQ(levels(), before);
}

// Each letter gets its true reading. Levels must stay good, however they are refined.
TEST(LineLevels, StayGoodWhenReadingsRefineThem) {
  for (const REFINEMENT refinement :
       {REFINEMENT::by_votes, REFINEMENT::by_words, REFINEMENT::by_scores, REFINEMENT::by_weighted_scores}) {
    LEVEL_SCORES scores;
    add_scores(mixed_page("Liberation Serif", 5), scores, {}, [=](ReadPage& page, const drawn::Drawing& drawing) {
      // The true character becomes a candidate of the letter that the clump belongs to. Clumps
      // without a letter are passed over, as `front()` needs one.
      for (const drawn::Letter& letter : drawing.letters)
        if (CLUMP* clump = page.letter_at(letter.box); clump && !clump->letters.empty())
          choice_list_add(clump->letters.front()->candidates,
                          choice_init(CHOICE::CSEL, 0, static_cast<u16>(letter.character)));
      TEXT_SIZES page_sizes;
      // Runs before the refinement, which then changes the levels of the page in place for the
      // scores taken afterwards.
      reset_line_gaps(page.texts);
      refine_xheights(page.texts, page_sizes, refinement);
    });
    // Only refinement by votes must keep the full limits. For the others it is enough that fewer
    // than a tenth of the letters end up misplaced.
    if (refinement == REFINEMENT::by_votes) expect_good(scores);
    EXPECT_LT(scores.misplaced, scores.letters / 10) << static_cast<int>(refinement);
  }
}

}  // namespace
}  // namespace zenk
