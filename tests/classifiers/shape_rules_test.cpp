// The classifier by shape rules on drawn letters.
#include <gtest/gtest.h>

#include <string>

#include "Engine/classifiers/modules/modules.h"
#include "Engine/classifiers/sisits/class_tables.h"
#include "Engine/classifiers/sisits/sisits_classifier.h"
#include "drawn/dice.h"
#include "host/base/strings.h"
#include "tests/classifiers/drawn_letters.h"

namespace zenk {
namespace {

// The text that a candidate must spell to match a character. A ligature becomes its separate
// letters, so 0xfb01 takes entry 1, "fi"; other characters stand for themselves. The table ends at
// 0xfb03, and a higher code would read past it.
std::u16string spelt(u16 character) {
  constexpr u16 FIRST_LIGATURE = 0xfb00;
  constexpr const char16_t* LIGATURES[] = {u"ff", u"fi", u"fl", u"ffi"};
  if (character < FIRST_LIGATURE) return std::u16string(1, character);
  return LIGATURES[character - FIRST_LIGATURE];
}

// One matching candidate is enough, whatever its place in the list or its score.
bool is_known(const CLASSIFIER_ENTRIES& sisits, const LETTER_TO_READ& letter, u16 truth) {
  CHOICE_LIST found;
  sisits.classify_image(letter, letter.image(), found);
  for (const CHOICE* choice : found)
    if (choice_codes_string(*choice) == spelt(truth)) return true;
  return false;
}

// A space after each character keeps the drawn letters apart. The two characters with a meaning in
// markup are escaped, so "a<" becomes "a &lt; ".
std::string spaced(std::u16string_view text) {  // as markup
  std::u16string result;
  for (const char16_t character : text)
    result += character == u'<' ? u"&lt; " : character == u'&' ? u"&amp; " : std::u16string{character, u' '};
  return utf8(result);
}

// A character that has rules belongs here, in a face where it shows its usual form.
TEST(ShapeRules, KnowTheirCharacters) {
  constexpr struct {
    const char* family;
    std::u16string_view text;
    bool italic = false;
  } ROWS[] = {{"Liberation Serif", u"abcdefghijklmnopqrstuvwxyz"},
              {"Liberation Serif", u"ABCDEFGHIJKLMNOPQRSTUVWXYZ"},
              {"Liberation Serif", u"0123456789.,-_!$()/\\:;?#=%*>@+{}[]&"},
              {"Liberation Serif", u"£æÆœŒß«»¿çÇ"},
              {"Liberation Sans", u"abcdefghijklmnopqrstuvwxyz"},
              {"Liberation Sans", u"ABCDEFGHIJKLMNOPQRSTUVWXYZ"},
              {"Liberation Sans", u"0123456789.,-_!$()/\\:;?#=*<>@+}[]&"},
              {"Liberation Sans", u"£æÆœ¢ß«»¿çÇ§¥"},
              {"DejaVu Sans", u"ﬀﬁﬂﬃ"},
              {"Liberation Serif", u"abcdefghijklmnopqrstuvwxyz", true}};
  const CLASSIFIER_ENTRIES sisits = sisits_module();
  ASSERT_EQ(sisits.control({.initialise = true}), CHOICE::SISITS);
  for (const auto& [family, text, italic] : ROWS)
    for (const f64 size : {11.0, 16.0}) {
      const drawn::Font font{.family = family, .size = size, .italic = italic};
      drawn::Page page{.width = 500, .height = 80};
      page.add(drawn::Text{.paragraphs = {{.text = spaced(text), .font = font}}, .columns = {{10, 10, 480, 60}}});
      DRAWN_LETTERS letters(drawn::draw(page));
      // Collects the missed characters of a whole row, so that one failure message names them all.
      std::u16string unknown;
      for (std::size_t i = 0; i < letters.size(); ++i)
        if (!is_known(sisits, {letters[i], 0, letters.region}, letters.truth(i)))
          unknown += static_cast<char16_t>(letters.truth(i));
      EXPECT_EQ(utf8(unknown), "") << family << ' ' << size;
    }
}

// Torn shapes lead every rule to points and rows that they do not have.
TEST(ShapeRules, EndForAnyInk) {
  // The fixed seed gives the same shapes in every run. Nothing is compared below: the test passes
  // when each call returns.
  drawn::Dice dice(1);
  for (i32 round = 0; round < 3000; ++round) {
    const i32 width = 1 + static_cast<i32>(dice.below(90)), height = 1 + static_cast<i32>(dice.below(90));
    const i32 stride = (width + 7) / 8, blots = 1 + static_cast<i32>(dice.below(6));
    std::vector<u8> rows(static_cast<std::size_t>(stride * height));
    for (i32 blot = 0; blot < blots; ++blot) {
      const i32 x0 = static_cast<i32>(dice.below(width)), y0 = static_cast<i32>(dice.below(height));
      // The far corner lies at least one point beyond the near one and at most on the edge, so no
      // blot is empty.
      const i32 x1 = x0 + 1 + static_cast<i32>(dice.below(width - x0)),
                y1 = y0 + 1 + static_cast<i32>(dice.below(height - y0)), lean = static_cast<i32>(dice.below(5)) - 2;
      // The lean shifts the rows sideways by half a point for each step of `lean`: at 2 the blot
      // moves one point per row, at 1 one point in two rows. Points pushed over an edge are
      // dropped, since they would land in another row or outside the buffer.
      for (i32 y = y0; y < y1; ++y)
        for (i32 x = x0; x < x1; ++x)
          if (const i32 at = x + lean * (y - y0) / 2; at >= 0 && at < width)
            rows[static_cast<std::size_t>(y * stride + at / 8)] |= 0x80 >> at % 8;
    }
    GLYPH_VIEWS glyph;
    // A shape that yields no views is passed over, because the rules below read from them.
    if (!glyph_from_bitmap(glyph, {width, height, stride, rows.data()})) continue;
    // Every class tries its rule on every shape, not just the class that a classifier might pick,
    // so each rule meets ink that it was not written for.
    for (const CHARACTER_CLASS& character : character_classes) character.verify(glyph);
    sisits_classify({width, height, stride, rows.data()}, {.is_piece = true, .is_joined = true});
  }
}

}  // namespace
}  // namespace zenk
