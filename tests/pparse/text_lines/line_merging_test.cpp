/*
 * Builds sets of text lines from glyph boxes and checks how the merging passes join them. First
 * come small cases with known results, for the whole of process_lines and for single passes, then
 * drawn pages whose true lines are known, and last random clutter on which general rules must
 * hold. Throughout, lines are added, sorted by their bottom edge, merged, and sorted again before
 * their boxes are compared.
 */
#include "Engine/pparse/text_lines/line_merging.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>

#include "Core/ocrclass/records/letter.h"
#include "Engine/pparse/text_lines/accent_and_row_merges.h"
#include "Engine/pparse/text_lines/line_extents.h"
#include "Engine/pparse/text_lines/line_reference_rows.h"
#include "Engine/pparse/text_lines/near_line_merges.h"
#include "Engine/pparse/text_lines/small_line_merges.h"
#include "drawn/sample_pages.h"

namespace zenk {

// GoogleTest finds this through the namespace of I2BOX, so it has to stand in zenk itself; inside
// the unnamed namespace it would not be found.
void PrintTo(const I2BOX& box, std::ostream* out) {
  *out << "[" << box.x0 << " " << box.y0 << " " << box.x1 << " " << box.y1 << "]";
}

namespace {

struct GLYPH {
  I2BOX box;
  u16 code = 0;
};

// The set owns both the line and its characters, and the line just points to the characters. The
// line's box grows with each glyph, and the set's greatest line height is kept up to date, as no
// later step here does it.
void add_line(CL_SET& set, const std::vector<GLYPH>& glyphs) {
  CL_LINE& line = *set.lines.emplace_back(std::make_unique<CL_LINE>());
  for (const GLYPH& glyph : glyphs) {
    auto clump = std::make_unique<CLUMP>();
    clump->box = glyph.box;
    clump->quarter_height = 8;
    // Code 0 stands for an unrecognised glyph, which gets no letter candidate. The candidate is
    // added here because the clump is moved into its character right after.
    if (glyph.code)
      choice_list_add(letter_for_clump(*clump, nullptr)->candidates, choice_init(CHOICE::UNKNOWN, 0, glyph.code));
    CL_CHAR& character = *set.chars.emplace_back(std::make_unique<CL_CHAR>(std::move(clump), glyph.box));
    line.chars.append(&character);
    line.box |= glyph.box;
  }
  set.max_line_height = std::max(set.max_line_height, line.box.height());
}

// Letters of 16 x 24 pixels.
std::vector<GLYPH> word(i32 left, i32 top, i32 letters, i32 step = 20) {
  std::vector<GLYPH> glyphs;
  for (i32 i = 0; i < letters; ++i) glyphs.push_back({{left + step * i, top, left + step * i + 16, top + 24}});
  return glyphs;
}

// Boxes come out by bottom edge, so the expected lists are written in that order: a fragment that
// ends at 110 stands before the line that ends at 124, even if it lies further right.
std::vector<I2BOX> boxes_of(CL_SET& set) {
  sort_lines_by_bottom(set);  // a pass leaves what it has absorbed
  std::vector<I2BOX> boxes;
  for (const auto& line : set.lines) boxes.push_back(line->box);
  return boxes;
}

struct MergeCase {
  const char* name;
  std::vector<std::vector<GLYPH>> lines;
  std::vector<I2BOX> merged;
};

TEST(LineMerging, PiecesFindTheirLine) {
  const std::vector<GLYPH> above = word(100, 20, 30);
  const I2BOX above_box(100, 20, 696, 44);
  // "columns" and "typewritten words" have the same gap of 44 pixels between their pieces. With
  // letters 4 pixels apart it separates columns, with letters 14 apart it is a space between
  // words. Unions take the outermost edges: the middle word of "words" sits 2 pixels lower, which
  // makes the bottom 126.
  const MergeCase cases[] = {
      {"words", {word(100, 100, 5), word(210, 102, 5), word(320, 100, 3)}, {{100, 100, 376, 126}}},
      {"columns", {word(100, 100, 5), word(240, 100, 5)}, {{100, 100, 196, 124}, {240, 100, 336, 124}}},
      {"typewritten words", {word(100, 100, 5, 30), word(280, 100, 5, 30)}, {{100, 100, 416, 124}}},
      {"comma below its word", {above, word(100, 100, 5), {{{200, 120, 206, 131}}}}, {above_box, {100, 100, 206, 131}}},
      {"colon",
       {word(100, 100, 5), {{{201, 104, 206, 109}}}, {{{201, 119, 206, 124}}}, word(216, 100, 5)},
       {{100, 100, 312, 124}}},
      {"broken letter",
       {word(100, 100, 5), {{{204, 98, 222, 110}}}, {{{202, 113, 220, 126}}}, word(230, 100, 5)},
       {{100, 98, 326, 126}}},
      {"accent", {word(100, 100, 5), {{{203, 100, 211, 105}}}, {{{200, 109, 216, 124}}}}, {{100, 100, 216, 124}}},
  };
  for (const MergeCase& c : cases) {
    // The expected boxes are the same for both settings of the flags.
    for (const bool page_parse : {true, false}) {
      CL_SET set;
      set.page_parse = set.boxes_as_baselines = page_parse;
      set.dpi = 300;
      for (const auto& line : c.lines) add_line(set, line);
      sort_lines_by_bottom(set);
      process_lines(set);
      EXPECT_EQ(boxes_of(set), c.merged) << c.name << " " << page_parse;
    }
  }
}

// Puts the steps that merge_3lines builds on, line sizes, baselines and extents, in front of it,
// so that the chain can stand in the table of passes like a single function.
i32 merge_to_extents(CL_SET& set) {
  lines_size_units(set);
  Baselines(set);
  calc_3lines(set);
  return merge_3lines(set);
}

struct PassCase {
  const char* name;
  i32 (*pass)(CL_SET& set);
  std::vector<std::vector<GLYPH>> lines;
  std::vector<I2BOX> merged;
};

TEST(LineMerging, EachPassJoinsItsPieces) {
  const std::vector<GLYPH> letters = word(100, 100, 5),
                           next = word(240, 100, 5);  // rows 100 to 124, a gap from 196 to 240
  const std::vector<GLYPH> above = word(100, 66, 14), below = word(100, 134, 14);
  const std::vector<GLYPH> stop = {{{200, 118, 205, 124}}};
  std::vector<GLYPH> sentence = letters;
  sentence.push_back(stop.front());
  // Several cases come in pairs that differ in one condition. The fragments between two columns
  // join when the rows start at 66, 100 and 134, 34 apart each time, but not when the upper row
  // starts at 56. Bullets join across a gap of 32 pixels, not of 82. A gap of 11 closes when the
  // lines around reach to 376, and stays when they end at 196 like the piece itself.
  const PassCase cases[] = {
      {"inside", merge_contained_lines, {letters, {{{120, 110, 130, 122}}}}, {{100, 100, 196, 124}}},
      {"end to end", merge_abutting_lines, {letters, word(204, 105, 3)}, {{100, 100, 260, 129}}},
      {"after a full stop", merge_after_misc_chars, {sentence, word(212, 106, 3)}, {{100, 100, 268, 130}}},
      {"pieces in an evenly spaced column",
       merge_gap_rows,
       {above, letters, {{{200, 100, 215, 110}}}, {{{220, 112, 235, 124}}}, next, below},
       {{100, 66, 376, 90}, {100, 100, 336, 124}, {100, 134, 376, 158}}},
      {"pieces in a column with other distances",
       merge_gap_rows,
       {word(100, 56, 14), letters, {{{200, 100, 215, 110}}}, {{{220, 112, 235, 124}}}, next, below},
       {{100, 56, 376, 80},
        {200, 100, 215, 110},
        {100, 100, 196, 124},
        {220, 112, 235, 124},
        {240, 100, 336, 124},
        {100, 134, 376, 158}}},
      {"right below", merge_enclosed_lines, {letters, {{{120, 122, 130, 127}}}}, {{100, 100, 196, 127}}},
      {"upon each other", merge_band_overlaps, {letters, word(190, 103, 3)}, {{100, 100, 246, 127}}},
      {"letter on the left", merge_near_lines_left, {word(100, 100, 1), word(126, 103, 1)}, {{100, 100, 142, 127}}},
      {"letter on the right", merge_near_lines_right, {word(100, 100, 1), word(126, 103, 1)}, {{100, 100, 142, 127}}},
      {"accent beside a taller letter",
       merge_accents,
       {{{{104, 100, 112, 106}}}, {{{100, 110, 116, 128}}}, {{{120, 100, 136, 128}}}},
       {{100, 100, 116, 128}, {120, 100, 136, 128}}},
      {"bullets",
       merge_bullets,
       {{{{60, 108, 68, 116}, '*'}}, letters, {{{60, 142, 68, 150}, '*'}}, below},
       {{60, 100, 196, 124}, {60, 134, 376, 158}}},
      {"bullet in another column",
       merge_bullets,
       {{{{10, 108, 18, 116}, '*'}}, letters, {{{10, 142, 18, 150}, '*'}}, below},
       {{10, 108, 18, 116}, {100, 100, 196, 124}, {10, 142, 18, 150}, {100, 134, 376, 158}}},
      {"as far as the lines around reach",
       merge_to_extents,
       {word(100, 70, 14), letters, word(207, 101, 5), below},
       {{100, 70, 376, 94}, {100, 100, 303, 125}, {100, 134, 376, 158}}},
      {"where the lines around end, too",
       merge_to_extents,
       {word(100, 70, 5), letters, word(207, 101, 5), word(100, 130, 5)},
       {{100, 70, 196, 94}, {100, 100, 196, 124}, {207, 101, 303, 125}, {100, 130, 196, 154}}},
  };
  for (const PassCase& c : cases) {
    CL_SET set;
    set.page_parse = set.boxes_as_baselines = true;
    set.dpi = 300;
    for (const auto& line : c.lines) add_line(set, line);
    sort_lines_by_bottom(set);
    // A pass returns how many joins it made. This must be above 0 just where fewer boxes than
    // lines are expected, so a pass that leaves a case alone has to report 0.
    EXPECT_EQ(c.pass(set) > 0, c.merged.size() < c.lines.size()) << c.name;
    EXPECT_EQ(boxes_of(set), c.merged) << c.name;
  }
}

TEST(LineMerging, BrokenCharactersBecomeOne) {
  CL_SET set;
  std::vector<GLYPH> glyphs = word(100, 100, 6);
  // The first two boxes are halves of one letter: 6 and 8 pixels wide, 2 apart, together the usual
  // 16. Nine glyphs therefore become eight characters, with the joined one next to last.
  glyphs.insert(glyphs.end(), {{{220, 100, 226, 124}}, {{228, 100, 236, 124}}, {{240, 100, 256, 124}}});
  add_line(set, glyphs);
  sort_lines_by_bottom(set);
  join_broken_chars(set);
  const CL_LINE& line = set.line(0);
  ASSERT_EQ(line.chars.size(), 8);
  const CL_CHAR& joined = *line.chars.get_prev(line.chars.back());
  EXPECT_EQ(joined.box, I2BOX(220, 100, 236, 124));
  EXPECT_EQ(joined.clumps.size(), 2);
}

// Each word of a drawn page starts as a line of its own.
TEST(LineMerging, WordsOfDrawnPagesBecomeTheirLines) {
  for (const drawn::Page& page : {drawn::columns_page(3), drawn::letter_page(), drawn::news_page()}) {
    const drawn::Drawing drawing = drawn::draw(page);
    CL_SET set;
    set.dpi = 300;
    // Remembers for each character which drawn line it came from. The pointers stay good while the
    // set grows, as the characters are held by unique_ptr.
    std::map<const CL_CHAR*, i32> line_of;
    for (const drawn::Word& word : drawing.words) {
      std::vector<GLYPH> glyphs;
      for (i32 i = word.first_letter; i < word.first_letter + word.letters; ++i) {
        const drawn::Letter& letter = drawing.letters[static_cast<u32>(i)];
        glyphs.push_back({to_box(letter.box), static_cast<u16>(letter.character)});
      }
      add_line(set, glyphs);
      for (const CL_CHAR* character : set.lines.back()->chars) line_of[character] = word.line;
    }
    sort_lines_by_bottom(set);
    process_lines(set);
    // The same relation from both sides: pieces lists the merged lines that hold parts of a drawn
    // line, lines lists the drawn lines that a merged line has taken in.
    std::map<i32, std::set<const CL_LINE*>> pieces;
    std::map<const CL_LINE*, std::set<i32>> lines;
    for (const auto& line : set.lines)
      for (const CL_CHAR* character : line->chars) {
        pieces[line_of[character]].insert(line.get());
        lines[line.get()].insert(line_of[character]);
      }
    Baselines(set);
    for (const auto& [line, drawn] : lines)
      EXPECT_NEAR(line->baseline, drawing.lines[static_cast<u32>(*drawn.begin())].from.y, 2) << line->chars.size();
    // More than one entry is a mistake on either side, but they weigh differently: no merged line
    // may mix two drawn lines, while one drawn line in 25 may stay in pieces.
    const auto several = [](const auto& entry) { return entry.second.size() > 1; };
    EXPECT_EQ(std::ranges::count_if(lines, several), 0);
    // Narrow columns have lines whose words stand too far apart: those join with their block.
    EXPECT_LE(std::ranges::count_if(pieces, several), static_cast<i64>(drawing.lines.size() / 25));
  }
}

// 600 lines of a few characters, anywhere.
void add_clutter(CL_SET& set, u32 seed) {
  // The seed alone decides the clutter, so a failure can be repeated from the number in its
  // message.
  std::mt19937 random(seed);
  const auto below = [&random](i32 n) { return static_cast<i32>(random() % static_cast<u32>(n)); };
  // The page side is 200 to 1699 and the greatest glyph side 2 to 61, so some seeds give dense
  // heaps and others scattered specks.
  const i32 page = 200 + below(1500), size = 2 + below(60);
  for (i32 i = 0; i < 600; ++i) {
    const i32 x = below(page), y = below(page);
    const i32 width = 1 + below(size), height = 1 + below(size);
    std::vector<GLYPH> glyphs;
    // One to seven glyphs that touch each other. Counting k down places them from left to right,
    // ending at x, and the first ones may lie left of 0.
    for (i32 k = below(7); k >= 0; --k)
      glyphs.push_back({{x - k * width, y, x - k * width + width, y + height}, static_cast<u16>(32 + below(96))});
    add_line(set, glyphs);
  }
  sort_lines_by_bottom(set);
}

// Passes only try lines again near what has changed. When they have come to an end, trying all of them finds nothing.
TEST(LineMerging, NoJoinIsMissed) {
  // Runs the passes once and returns the sum of their joins, so 0 means that none of them found
  // anything. Baselines are computed after the earlier joins, which have changed the lines, and
  // before merge_by_baselines needs them.
  const auto cycle = [](CL_SET& set) {
    i32 joins = merge_contained_lines(set) + merge_abutting_lines(set) + merge_stacked_lines(set);
    joins += merge_misc_chars(set) + merge_gap_rows(set) + merge_enclosed_lines(set) + merge_band_overlaps(set);
    joins += merge_small_lines(set, 16) + merge_near_lines_left(set) + merge_near_lines_right(set);
    Baselines(set);
    return joins + merge_by_baselines(set) + merge_accents(set) + merge_justified_lines(set);
  };
  for (u32 seed = 1; seed <= 60; ++seed) {
    CL_SET set;
    set.dpi = 300;
    add_clutter(set, seed);
    // Comes to an end because a join leaves one line fewer to be joined.
    while (cycle(set) > 0) {
    }
    sort_lines_by_bottom(set);
    EXPECT_EQ(cycle(set), 0) << seed;
  }
}

// Whatever the page holds, no character is lost or stands twice, and what the lines say of themselves is true.
TEST(LineMerging, ClutterKeepsItsCharacters) {
  for (u32 round = 0; round < 60; ++round) {
    CL_SET set;
    // Odd rounds run with the page parse settings, even rounds without.
    set.page_parse = set.boxes_as_baselines = round % 2;
    set.dpi = 300;
    add_clutter(set, round);
    process_lines(set);
    std::set<const CL_CHAR*> in_lines;
    for (const auto& line : set.lines) {
      ASSERT_FALSE(line->merged());
      ASSERT_FALSE(line->flags & CL_MARKED);
      I2BOX box;
      for (const CL_CHAR* character : line->chars) {
        // The insertion fails if the character was already met, in this line or an earlier one.
        ASSERT_TRUE(in_lines.insert(character).second);
        box |= character->box;
      }
      // The stored box must be the exact union of the characters: too large would mean that
      // something was taken away without shrinking it, too small that something was added without
      // growing it.
      ASSERT_EQ(line->box, box);
      ASSERT_TRUE(std::ranges::is_sorted(line->chars, {}, [](const CL_CHAR* character) { return character->box.x0; }));
    }
    ASSERT_TRUE(std::ranges::is_sorted(set.lines, {}, [](const auto& line) { return line->box.y1; }));
    // When broken characters are joined, one takes the clumps and the other is left empty but
    // still owned by the set. So a character stands in a line exactly when it has clumps.
    for (const auto& character : set.chars) ASSERT_EQ(in_lines.contains(character.get()), !character->clumps.empty());
  }
}

}  // namespace
}  // namespace zenk
