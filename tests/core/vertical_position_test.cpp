/*
 * Tests the ranges in which a character's top and bottom edge may lie, given four reference lines
 * and a tolerance. One test pins exact ranges for a few characters; the other checks that edges as
 * printed are allowed for many more. Values of y grow downwards, so a negative top lies above the
 * first line.
 */
#include "Core/ocrclass/vertical_position.h"

#include <gtest/gtest.h>

#include <string_view>

#include "Core/ocrclass/character_classes.h"
#include "host/characters.h"

using namespace zenk;

namespace {

EDGE_RANGES ranges_of(u16 character, const REFERENCE_LINES& lines, int tol) {
  u16 code = 15;
  ChrConvUnicode2CPBuffer(character, ENGINE_CODE_PAGE, code);
  // The ranges start out from the reference lines, and the call below then fits them to the
  // character.
  EDGE_RANGES ranges(lines);
  code_vertical_ranges(character, code, U2I(character), lines, tol, ranges);
  return ranges;
}

}  // namespace

TEST(VerticalPosition, RangesOfCharacters) {
  // Tops of tall letters, tops of small ones, the foot and the descenders. With tolerance 3, the
  // top of a small a may lie at 120 - 3 to 120 + 3 and its bottom at 152 - 3 to 152 + 3, while g
  // reaches down to 164 + 3.
  const REFERENCE_LINES lines{100, 120, 152, 164};
  struct Row {
    char16_t character;
    int top_lo, top_hi, bottom_lo, bottom_hi;
  };
  const Row rows[] = {{u'a', 117, 123, 149, 155}, {u'b', 97, 103, 149, 155},  {u'g', 117, 123, 161, 167},
                      {u'A', 96, 104, 149, 155},  {u'.', 136, 155, 149, 155}, {u'é', 77, 113, 149, 155},
                      {u'É', 64, 104, 149, 155},  {u'ж', 117, 123, 149, 155}};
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
  // The first and third lines are 100 apart, so edges in the rows read as hundredths of that
  // height.
  constexpr REFERENCE_LINES LINES{0, 30, 100, 130};
  constexpr int TOL = 7;
  struct Row {
    std::u16string_view characters;
    int top, bottom;
  };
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
      // The character must have a code in the engine's code page, or the ranges would be asked for
      // with a code that isn't its own.
      EXPECT_TRUE(ChrConvUnicode2CPBuffer(character, ENGINE_CODE_PAGE, code)) << std::hex << int{character};
      EXPECT_TRUE(ranges_of(character, LINES, TOL).allow(row.top, row.bottom)) << std::hex << int{character};
    }
}
