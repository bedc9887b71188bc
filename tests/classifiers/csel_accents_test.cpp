// Accents, told by their ink among those that a language has.
#include <gtest/gtest.h>

#include "Core/ocrclass/characters/character_classes.h"
#include "Engine/classifiers/csel/accent_measure.h"
#include "Engine/classifiers/csel/csel_engine.h"
#include "tests/classifiers/bit_picture.h"

namespace zenk {
namespace {

// A stroke with a mark above it.
GLYPH_BITS stroke_with(std::vector<std::string> mark) {
  // The empty row keeps the mark apart from the stroke; without it the two would be one piece of
  // ink.
  mark.push_back("            ");
  for (int i = 0; i < 12; ++i) mark.push_back("    ####    ");
  // The baseline is the foot of the last row: a mark of 4 rows, the gap and 12 rows of stroke put
  // it at 17.
  return picture(mark, 1, 2, static_cast<i32>(mark.size()));
}

TEST(CselAccents, ToldByTheirInk) {
  const struct {
    u8 mark;
    std::vector<std::string> rows;
  } marks[] = {
      {MARK_ACUTE, {"       ###  ", "      ###   ", "     ###    ", "    ###     "}},
      {MARK_GRAVE, {"  ###       ", "   ###      ", "    ###     ", "     ###    "}},
      {MARK_CIRCUMFLEX, {"    ####    ", "   ######   ", "  ###  ###  ", " ###    ### "}},
      {MARK_DIAERESIS, {" ###    ### ", " ###    ### ", " ###    ### "}},
      {MARK_DOT, {"    ####    ", "    ####    ", "    ####    "}},
  };
  // With five marks to choose from, the ink has to decide.
  constexpr u8 ALL = MARK_ACUTE | MARK_GRAVE | MARK_CIRCUMFLEX | MARK_DIAERESIS | MARK_DOT;
  for (const auto& [mark, rows] : marks) {
    const GLYPH_BITS bits = stroke_with(rows);
    EXPECT_EQ(csel_measure_marks(bits, glyph_features(bits), ALL), mark);
  }
  const GLYPH_BITS dot = stroke_with(marks[4].rows);
  EXPECT_EQ(csel_measure_marks(dot, glyph_features(dot), MARK_TILDE), MARK_TILDE) << "the only one is not looked at";
}

TEST(CselAccents, AreSettledInTheLanguageOfThePage) {
  constexpr i32 FRENCH = 1, GERMAN = 2;
  // The same ink as the grave in the test above, while the codes handed in below claim an acute.
  const GLYPH_BITS bits = stroke_with({"  ###       ", "   ###      ", "    ###     ", "     ###    "});
  const u16 e_acute = accent_code_index('e', mark::ACUTE), a_acute = accent_code_index('a', mark::ACUTE);
  const auto settled = [&](i32 language, std::initializer_list<u16> codes) {
    CSEL_ENGINE engine;
    // The page's language has to be set before the check, which takes the possible marks from it.
    // A new engine for each case keeps the last language out.
    csel_page_init(engine, language);
    CSEL_RESULT result;
    for (const u16 code : codes) result.push_back({code, 1});
    // Changes the codes in place and keeps their order.
    csel_context_check(engine, csel_fill_result(bits), result);
    std::vector<u16> left;
    for (const CSEL_CANDIDATE& one : result) left.push_back(one.code);
    return left;
  };
  const u16 e_grave = accent_code_index('e', mark::GRAVE), a_diaeresis = accent_code_index('a', mark::DIAERESIS);
  // French has both accents on an e, so the ink turns the acute into a grave. The c carries no
  // accent in its code and is left alone.
  EXPECT_EQ(settled(FRENCH, {e_acute, 'c'}), (std::vector<u16>{e_grave, 'c'}));
  EXPECT_EQ(settled(GERMAN, {a_acute}), std::vector<u16>{a_diaeresis}) << "German has no other mark on an a";
  // Plain letters stay plain, although there is a mark in the picture: the check swaps one accent
  // for another and adds none.
  EXPECT_EQ(settled(GERMAN, {'o', 'e'}), (std::vector<u16>{'o', 'e'}));
}

}  // namespace
}  // namespace zenk
