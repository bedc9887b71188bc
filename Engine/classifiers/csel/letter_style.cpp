// Italic or upright? Slanted ink lies to the right at the top of a letter and to the left at its bottom. How much it
// does so in upright print differs from letter to letter.
#include <string_view>

#include "Engine/classifiers/csel/csel_engine.h"

namespace zenk {
namespace {

struct LETTER_SLANT {
  i16 divisor;  // how much slanting a letter changes the measure
  i16 offset;   // where upright ends
};

constexpr std::string_view CHARACTERS = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr LETTER_SLANT SLANTS[] = {
    {1996, 1159}, {3720, 1087}, {2100, 1684}, {2508, 1055},  {1769, 621},  {2527, 627},  {1270, 354},  {1595, 2292},
    {1944, 957},  {1433, 602},  {1104, 228},  {1802, 543},   {1481, 974},  {1509, 809},  {2139, 834},  {1532, 2124},
    {1323, -48},  {1378, 656},  {3517, 1423}, {1542, 2952},  {1383, 118},  {1703, -792}, {1231, 269},  {1616, -460},
    {790, 669},   {1606, 2577}, {1047, -270}, {1924, 408},   {1754, 26},   {1464, 741},  {1437, 610},  {1046, 332},
    {769, 177},   {1124, 148},  {1124, 341},  {1594, 2119},  {1358, 753},  {1525, -847}, {1944, 1339}, {1739, 2255},
    {1948, 1443}, {1938, 2500}, {1585, 1128}, {1188, -1523}, {3548, 1543}, {2591, 1936}, {1371, -595}, {4733, 1726},
    {425, -167},  {1021, 0},    {1309, 791},  {1641, 2339},  {1691, -631}, {1003, 2262}, {1330, -21},  {3954, 902},
    {1022, -114}, {1141, 337},  {625, 183},   {1736, 506},   {1207, 1756}, {1499, 1547}};
static_assert(std::size(SLANTS) == CHARACTERS.size());

// How rows and columns of the ink vary together, in 512ths of the table's unit.
i32 slant_measure(const GLYPH_FEATURES& glyph) {
  constexpr i64 MIDDLE = 3348, UNIT = 1766;
  i64 ink = 0, x = 0, y = 0, both = 0;
  for (i32 row = 0; row < GLYPH_FEATURES::ROWS; ++row)
    for (i32 column = 0; column < GLYPH_FEATURES::COLUMNS; ++column) {
      const i64 value = glyph.values[static_cast<std::size_t>(row * GLYPH_FEATURES::COLUMNS + column)];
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
