/*
 * Measures the slant of printed letters and of one drawn stroke. Each letter of a drawn page
 * becomes a clump, gets the levels of its line and perhaps its reading, and is then asked for its
 * slant; the levels and the reading have to be there first, as the result is kept on the clump.
 */
#include "Core/ocrclass/letters/clump_slant.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "drawn/drawn_page.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

struct SLANT_COUNT {
  int slanted = 0, letters = 0;
};

// How many letters of a printed alphabet lean, when their readings are known and when not.
SLANT_COUNT count_slanted(const drawn::Font& font, bool readings_known) {
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = "Hx abcdefghijklmnopqrstuvwxyz ABCDEFGHIJKLMNOPQRSTUVWXYZ 0123456789",
                                       .font = font,
                                       .align = drawn::Align::left}},
                       .columns = {{20, 60, 560, 700}}});
  const drawn::Drawing drawing = drawn::draw(page);
  // The text starts with "Hx", so the first two letters give the heights of capitals and of small
  // letters.
  const i32 capital = drawing.letters.at(0).box.height(), small = drawing.letters.at(1).box.height();
  SLANT_COUNT count;
  for (const drawn::Letter& letter : drawing.letters) {
    const I2COORD at{static_cast<i16>(letter.box.left), static_cast<i16>(letter.box.top)};
    const auto clump = clump_from_bitmap(drawing.letter_image(letter), at, nullptr);
    // Adding 0.5 rounds the baseline to the nearest row. y grows downwards, so the other two
    // levels are found by subtracting.
    clump->baseline = static_cast<i16>(drawing.lines.at(static_cast<std::size_t>(letter.line)).from.y + 0.5);
    clump->x_line = static_cast<i16>(clump->baseline - small);
    clump->cap_line = static_cast<i16>(clump->baseline - capital);
    if (readings_known)
      choice_list_add(letter_for_clump(*clump, nullptr)->candidates,
                      choice_init(CHOICE::CSEL, 0, static_cast<u16>(letter.character)));
    // An x of 1 is a lean to the right.
    count.slanted += clump_slant(*clump).x == 1;
    ++count.letters;
  }
  return count;
}

TEST(ClumpSlant, ItalicsLeanAndUprightLettersDoNot) {
  for (const char* family : {"Liberation Serif", "Liberation Sans", "DejaVu Serif"})
    for (const f64 size : {8.0, 12.0, 20.0})
      for (const bool known : {true, false}) {
        const SLANT_COUNT upright = count_slanted({.family = family, .size = size}, known);
        const SLANT_COUNT italic = count_slanted({.family = family, .size = size, .italic = true}, known);
        EXPECT_LE(upright.slanted, upright.letters / 10) << family << ' ' << size << (known ? " known" : "");
        // Without readings fewer italics have to be recognized, half instead of seven in ten; the
        // limit for upright letters stays the same.
        EXPECT_GE(italic.slanted, italic.letters * (known ? 7 : 5) / 10)
            << family << ' ' << size << (known ? " known" : "");
      }
}

TEST(ClumpSlant, IsMeasuredOnce) {
  std::vector<std::string> rows;
  for (std::size_t y = 0; y < 40; ++y)
    rows.push_back(std::string((39 - y) / 4, '.') + "######" + std::string(y / 4 + 1, '.'));
  for (std::string& row : rows) row.resize(16, '.');
  const auto clump = clump_from_bitmap(bitmap_of(rows), {}, nullptr);
  // {-1, 0} means that nothing has been measured yet.
  EXPECT_EQ(clump_cached_slant(*clump), (I2COORD{-1, 0}));
  const I2COORD slant = clump_slant(*clump);
  EXPECT_EQ(slant, (I2COORD{1, -4}));
  clump->slant = 0;
  // The stored 0 is taken as upright, although the stroke leans; `true` measures again.
  EXPECT_EQ(clump_slant(*clump), (I2COORD{0, -1}));
  EXPECT_EQ(clump_slant(*clump, true), slant);
  // A reading whose method takes the line's levels, which are not known.
  choice_list_add(letter_for_clump(*clump, nullptr)->candidates, choice_init(CHOICE::CSEL, 0, 'l'));
  EXPECT_EQ(clump_slant(*clump, true), slant);
}

}  // namespace
}  // namespace zenk
