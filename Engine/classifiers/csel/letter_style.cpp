// Italic or upright? Slanted ink lies to the right at the top of a letter and to the left at its bottom. How much it
// does so in upright print differs from letter to letter.
#include <string_view>

#include "Engine/classifiers/csel/csel_engine.h"

namespace zenk {
namespace {

struct LETTER_SLANT {
  i16 divisor;  // how much slanting a letter changes the measure
  i16 offset;   // half-way between upright and italic print, as drawn letters show it
};

constexpr std::string_view CHARACTERS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr LETTER_SLANT SLANTS[] = {
    {1996, 1167}, {3720, 1043}, {2100, 2012}, {2508, 1496}, {1769, 1167}, {2527, 627},  {1270, 820},  {1595, 2329},
    {1944, 1116}, {1433, 865},  {1104, 974},  {1802, 930},  {1481, 1616}, {1509, 1133}, {2139, 1135}, {1532, 2770},
    {1323, 598},  {1378, 957},  {3517, 2151}, {1542, 3621}, {1383, 782},  {1703, -918}, {1231, 822},  {1616, 550},
    {790, 873},   {1606, 2590}, {1047, 258},  {1924, 859},  {1754, 732},  {1464, 1199}, {1437, 1188}, {1046, 998},
    {769, 775},   {1124, 1000}, {1124, 1188}, {1594, 2256}, {1358, 1045}, {1525, -269}, {1944, 1635}, {1739, 2432},
    {1948, 1481}, {1938, 3068}, {1585, 1493}, {1188, -525}, {3548, 1501}, {2591, 2918}, {1371, -354}, {4733, 1726},
    {425, 480},   {1021, 590},  {1309, 1036}, {1641, 2410}, {1691, -215}, {1003, 3144}, {1330, 795},  {3954, 825},
    {1022, 545},  {1141, 899},  {625, 740},   {1736, 838},  {1207, 2312}, {1499, 2004}};
static_assert(std::size(SLANTS) == CHARACTERS.size());

// How rows and columns of the ink vary together, in 512ths of the table's unit.
i32 slant_measure(const GLYPH_FEATURES& glyph) {
  constexpr i64 MIDDLE = 3348, UNIT = 1766;
  i64 ink = 0, x = 0, y = 0, both = 0;
  for (i32 row = 0; row < GLYPH_FEATURES::ROWS; ++row)
    for (i32 column = 0; column < GLYPH_FEATURES::COLUMNS; ++column) {
      const i64 value = glyph.values[row * GLYPH_FEATURES::COLUMNS + column];
      ink += value, x += value * column, y += value * row, both += value * column * row;
    }
  return ink == 0 ? 0 : static_cast<i32>(MIDDLE + UNIT * (x * y - ink * both) / (ink * ink));
}

}  // namespace

i32 csel_style_test(const CSEL_GLYPH& glyph, i32 code) {
  constexpr i32 UPRIGHT = 2856, SCALE = 256;
  const std::size_t at = code > 0 && code < 128 ? CHARACTERS.find(static_cast<char>(code)) : CHARACTERS.npos;
  if (at == CHARACTERS.npos || glyph.features.width == 0) return 0;
  return (slant_measure(glyph.features) - SLANTS[at].offset - UPRIGHT) * SCALE / SLANTS[at].divisor;
}

}  // namespace zenk
