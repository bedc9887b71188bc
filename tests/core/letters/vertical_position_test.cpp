/*
 * Checks where characters may stand between the cap line, x line, baseline and descender line, and
 * what follows when a letter stands elsewhere. The first tests compare the allowed ranges of top
 * and bottom with set numbers and with the heights of real fonts. The later ones place a letter of
 * a given height on fixed lines and see whether a reading is marked as misplaced, whether its case
 * is swapped, and which lines a known reading gives away.
 */
#include "Core/ocrclass/letters/vertical_position.h"

#include <gtest/gtest.h>

#include <string_view>
#include <vector>

#include "Core/ocrclass/characters/character_classes.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "host/text/characters.h"

using namespace zenk;

namespace {

// The result of the conversion is not looked at, so a character outside the code page still gets
// its ranges. The character itself is passed on along with the code for that.
EDGE_RANGES ranges_of(u16 character, const REFERENCE_LINES& lines, int tol) {
  u16 code = 15;
  ChrConvUnicode2CPBuffer(character, ENGINE_CODE_PAGE, code);
  EDGE_RANGES ranges(lines);
  code_vertical_ranges(character, code, U2I(character), lines, tol, ranges);
  return ranges;
}

}  // namespace

TEST(VerticalPosition, RangesOfCharacters) {
  const REFERENCE_LINES lines{100, 120, 152, 164};
  struct Row {
    char16_t character;
    int top_lo, top_hi, bottom_lo, bottom_hi;
  };
  // With a tolerance of 3, a has its top at 120 and its bottom at 152, 3 either way, and g has its
  // bottom at 164. Taller characters get more room: b may start 9 above or below the cap line. The
  // top of the full stop may be anywhere from 136, halfway between x line and baseline, to 155.
  const Row rows[] = {{u'a', 117, 123, 149, 155}, {u'b', 91, 109, 149, 155},  {u'g', 117, 123, 161, 167},
                      {u'A', 90, 110, 149, 155},  {u'.', 136, 155, 149, 155}, {u'é', 71, 113, 149, 155},
                      {u'É', 58, 110, 149, 155},  {u'ж', 117, 123, 149, 155}, {u':', 111, 129, 149, 155}};
  for (const Row& row : rows) {
    const EDGE_RANGES ranges = ranges_of(row.character, lines, 3);
    EXPECT_EQ(ranges.top_lo, row.top_lo) << std::hex << int{row.character};
    EXPECT_EQ(ranges.top_hi, row.top_hi) << std::hex << int{row.character};
    EXPECT_EQ(ranges.bottom_lo, row.bottom_lo) << std::hex << int{row.character};
    EXPECT_EQ(ranges.bottom_hi, row.bottom_hi) << std::hex << int{row.character};
  }
}

// The host layer says which character a class code is, the attributes say where it stands: what printed text shows must
// be allowed for every one of them. Edges as in common book and office fonts, in hundredths of the cap height.
TEST(VerticalPosition, EveryCharacterFitsWhereFontsDrawIt) {
  constexpr REFERENCE_LINES LINES{0, 30, 100, 130};
  constexpr int TOL = 7;
  struct Row {
    std::u16string_view characters;
    int top, bottom;
  };
  // A group shares one pair of edges. A negative top lies above the cap line, as with the accents
  // on capitals.
  const Row rows[] = {
      {u"ÆŒØÞÐĐĦŁİ£¥€©®¼½¾ΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡΣΤΥΦΧΨΩ", 0, 100},
      {u"ßðđħłδθλ", -4, 100},
      {u"æœøıαεικνοπστυω", 30, 100},
      {u"µγημρςφχ", 30, 130},
      {u"þƒβζξ¦ýÿğ", -3, 127},
      {u"§¶†‡", -3, 118},
      {u"¢", 5, 110},
      {u"“”‘’", 0, 34},
      {u"„‚", 86, 118},
      {u"°", 0, 38},
      {u"ªº¹²³", 0, 60},
      {u"•·", 40, 65},
      {u"±×", 20, 95},
      {u"–—", 60, 68},
      {u"…", 86, 100},
      {u"«»‹›", 33, 92},
      {u"¡¿", 29, 127},
      {u"àáâãäåèéêëìíîïñòóôõöùúûüćčńňřśšťůźżž", 2, 100},
      {u"ÀÁÂÃÄÅÈÉÊËÌÍÎÏÑÒÓÔÕÖÙÚÛÜÝŸĆČĞŃŇŘŚŠŤŮŹŻŽ", -30, 100},
      {u"çşąę", 30, 130},
      {u"ÇŞĄĘ", 0, 130},
  };
  for (const Row& row : rows)
    for (const char16_t character : row.characters) {
      u16 code = 0;
      EXPECT_TRUE(ChrConvUnicode2CPBuffer(character, ENGINE_CODE_PAGE, code)) << std::hex << int{character};
      // This shows that the ranges are wide enough, not that they are narrow enough; the tests
      // with misplaced letters look at that.
      EXPECT_TRUE(ranges_of(character, LINES, TOL).allow(row.top, row.bottom)) << std::hex << int{character};
    }
}

// Ascenders overtop the capitals in many faces, and the cap line is that of whichever the line has more of. Heights in
// tenths of a pixel at an x-height of 20.
TEST(VerticalPosition, OneCapLineServesCapitalsAndAscenders) {
  struct Face {
    const char* name;
    int capital, ascender, dollar, dollar_depth, colon;
  };
  const Face faces[] = {{"Liberation Mono", 248, 274, 270, 26, 200},
                        {"Gentium", 274, 334, 298, 36, 206},
                        {"DejaVu Serif", 284, 294, 294, 56, 166},
                        {"Liberation Serif", 284, 304, 316, 32, 204}};
  constexpr int BASE = 100, TOL = 2;
  // Rounds to whole pixels: 248 tenths become 25 and 274 become 27, so the cap line of the first
  // face is at 75 or at 73.
  const auto rows = [](int tenths) { return (tenths + 5) / 10; };
  for (const Face& face : faces)
    for (const int cap_height : {face.capital, face.ascender}) {
      const REFERENCE_LINES lines{BASE - rows(cap_height), BASE - 20, BASE, BASE + 9};
      const auto fits = [&](char16_t character, int height, int depth = 0) {
        return ranges_of(character, lines, TOL).allow(BASE - rows(height), BASE + rows(depth));
      };
      EXPECT_TRUE(fits(u'C', face.capital)) << face.name << cap_height;
      EXPECT_TRUE(fits(u'0', face.capital)) << face.name << cap_height;
      EXPECT_TRUE(fits(u'b', face.ascender)) << face.name << cap_height;
      EXPECT_TRUE(fits(u'$', face.dollar, face.dollar_depth)) << face.name << cap_height;
      EXPECT_TRUE(fits(u':', face.colon)) << face.name << cap_height;
      // The wide ranges must still keep the cases apart: a C of 21 pixels is hardly above the
      // x-height of 20, and a c must not be as tall as a capital.
      EXPECT_FALSE(fits(u'C', 210)) << face.name << cap_height;
      EXPECT_FALSE(fits(u'c', face.capital)) << face.name << cap_height;
    }
}

namespace {

// A letter of a line with these levels, between two rows.
class PlacedLetter {
 public:
  PlacedLetter(const REFERENCE_LINES& lines, int top, int bottom) {
    clump_.cap_line = static_cast<i16>(lines.cap);
    clump_.x_line = static_cast<i16>(lines.x);
    clump_.baseline = static_cast<i16>(lines.base);
    clump_.descender_line = static_cast<i16>(lines.descender);
    letter.first_clump = &clump_;
    letter.box = {0, top, 20, bottom};
  }
  LETTER_REC letter;

 private:
  CLUMP clump_;
};

constexpr REFERENCE_LINES LINES{100, 120, 152, 164};

CHOICE read_as(std::u16string_view text) {
  const std::vector<u16> codes(text.begin(), text.end());
  return choice_init_codes(CHOICE::CSEL, 0, codes);
}

}  // namespace

TEST(VerticalPosition, LettersOutsideTheirRangesAreMisplaced) {
  struct Row {
    std::u16string_view text;
    int top, bottom;
    bool fits, fits_as_look_alike;
    u32 bits;
  };
  // Tops at 119 and bottoms at 151 are one off their lines and fit. At 101 a c could be a C, so it
  // fits as a look-alike, but an a has no such twin. With two codes, g no longer demands a bottom
  // near 164. The code 15 fits nowhere without setting a bit, while no code at all sets all four
  // errors.
  const Row rows[] = {
      {u"a", 119, 151, true, true, TOP_ON_X_LINE},
      {u"a", 101, 151, false, false, TOP_ON_X_LINE | TOP_TOO_HIGH},
      {u"a", 119, 160, false, false, TOP_ON_X_LINE | BOTTOM_TOO_LOW},
      {u"c", 101, 151, false, true, TOP_ON_X_LINE | TOP_TOO_HIGH},
      {u"C", 119, 151, false, true, TOP_ON_CAP_LINE | TOP_TOO_LOW},
      {u"ag", 119, 151, true, true, TOP_ON_X_LINE},
      {u"\u000F", 119, 151, false, false, 0},
      {u"", 119, 151, false, false, TOP_TOO_HIGH | TOP_TOO_LOW | BOTTOM_TOO_HIGH | BOTTOM_TOO_LOW},
  };
  for (const Row& row : rows) {
    const PlacedLetter placed(LINES, row.top, row.bottom);
    CHOICE choice = read_as(row.text);
    // Starts with a value that no row expects, so a call that leaves it alone is noticed even
    // where 0 is due.
    u32 bits = 99;
    EXPECT_EQ(choice_position_misfit(choice, placed.letter, false, LINES, &bits), !row.fits);
    EXPECT_EQ(bits, row.bits);
    EXPECT_EQ(choice_position_misfit(choice, placed.letter, true, LINES), !row.fits_as_look_alike);
    choice_mark_position_misfit(choice, placed.letter);
    EXPECT_EQ(choice.test(CHOICE::BadSL), !row.fits);
    // This function judges a single code, so it has nothing to say about two codes or none.
    if (choice.count == 1) {
      EXPECT_EQ(choice_code_misplaced(choice_code(choice, 0), placed.letter), !row.fits);
    }
  }
}

TEST(VerticalPosition, TheHeightDecidesBetweenCases) {
  const std::pair<std::u16string_view, int> rows[] = {{u"c", 100}, {u"C", 120}, {u"c", 120}, {u"a", 100}, {u"4", 120}};
  const std::u16string_view expected[] = {u"C", u"c", u"c", u"a", u"4"};
  for (std::size_t i = 0; i < std::size(rows); ++i) {
    const PlacedLetter placed(LINES, rows[i].second, 152);
    CHOICE choice = read_as(rows[i].first);
    // The mark has to be there before the swap, which takes it away again when the other case
    // fits.
    choice_mark_position_misfit(choice, placed.letter);
    EXPECT_EQ(choice_try_case_swap(choice, placed.letter, LINES), expected[i] != rows[i].first);
    EXPECT_EQ(choice_codes_string(choice), expected[i]);
    // The c and C that were swapped have lost the mark and the c at 120 never had it. The a and
    // the 4 keep theirs, since no other case would put them right.
    EXPECT_EQ(choice.test(CHOICE::BadSL), i >= 3);
  }
}

TEST(VerticalPosition, KnownLettersTellTheirLines) {
  struct Row {
    std::u16string_view text;
    int top, bottom;
    std::optional<REFERENCE_LINES> lines;
  };
  // Lines that a letter says nothing about are set to its baseline, as the cap line of n at 152. A
  // bottom of 153 still counts as standing on the given baseline, but with 142 the letter's own
  // bottom is taken. A g that ends at 152 does not reach down, so it tells nothing.
  const Row rows[] = {
      {u"n", 120, 152, REFERENCE_LINES{152, 120, 152, 152}},
      {u"x", 120, 152, REFERENCE_LINES{120, 120, 152, 152}},  // or a capital
      {u"d", 99, 153, REFERENCE_LINES{99, 152, 152, 152}},
      {u"g", 121, 165, REFERENCE_LINES{152, 121, 152, 165}},
      {u"g", 121, 152, {}},
      {u"n", 110, 142, REFERENCE_LINES{142, 110, 142, 142}},  // the baseline is elsewhere
      {u"-", 130, 135, {}},
      {u"\u000D", 120, 152, {}},
  };
  for (const Row& row : rows) {
    const PlacedLetter placed(LINES, row.top, row.bottom);
    const std::optional<REFERENCE_LINES> lines = choice_expected_extent(read_as(row.text), LINES.base, placed.letter);
    // Has to stop the test on a mismatch, because the lines are read below.
    ASSERT_EQ(lines.has_value(), row.lines.has_value()) << row.top << " " << row.bottom;
    if (!lines) continue;
    EXPECT_EQ(lines->cap, row.lines->cap);
    EXPECT_EQ(lines->x, row.lines->x);
    EXPECT_EQ(lines->base, row.lines->base);
    EXPECT_EQ(lines->descender, row.lines->descender);
  }
}

// A Cyrillic letter without a class stands where the Latin one does that looks like it.
TEST(VerticalPosition, SpecialScriptsStandAsTheirLookAlikes) {
  const PlacedLetter placed(LINES, 121, 165);
  // The switch is shared with the other tests and must be set back. The checks in between do not
  // leave the test when they fail, so the reset is still reached.
  engine_state().special_script = true;
  EXPECT_FALSE(choice_position_misfit(read_as(u"р"), placed.letter, false, LINES));
  // The look-alike a ends on the baseline at 152, so a bottom of 165 is too low for it, while the
  // p before it reaches down that far.
  EXPECT_TRUE(choice_position_misfit(read_as(u"а"), placed.letter, false, LINES));
  engine_state().special_script = false;
}
