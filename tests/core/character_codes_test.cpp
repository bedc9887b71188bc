/*
 * Checks the translation between Unicode candidates and two sets of codes, the class codes and the
 * SISITS codes. Each direction is tested with chosen rows and, where a code should survive, by
 * going there and back. A code without a character turns into a reject, and a single SISITS code
 * may give several candidates.
 */
#include "Core/ocrclass/characters/character_codes.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/characters/character_classes.h"

namespace zenk {
namespace {

CHOICE reading(std::u16string_view text) {
  const std::vector<u16> codes(text.begin(), text.end());
  return choice_init_codes(CHOICE::CSEL, 0, codes);
}

TEST(CharacterCodes, ClassCodesComeBackFromTheirLetters) {
  int classes = 0;
  for (u16 code = 0; code < CLASS_CODES; ++code) {
    CHOICE choice;
    char_code_to_choice(code, choice);
    // A reject here means that the class has no character, except for the reject code itself,
    // which has to come back.
    if (choice_code(choice, 0) == CODE_REJECT && code != CODE_REJECT) continue;  // no character
    ++classes;
    // These two are spelled as two letters and are not joined again, so only the first letter
    // comes back.
    const bool stays_apart = code == 457 || code == 458;  // ij and IJ
    EXPECT_EQ(choice_text_in_codepage(choice, 0, true).code, stays_apart ? choice_code(choice, 0) : code);
  }
  EXPECT_GT(classes, 400);
}

TEST(CharacterCodes, WhatIsNoClassCode) {
  // Values that fit 16 bits may stand for themselves, as 700 does; 0x4041 is reduced to its low
  // byte 0x41, and 0x12345 is too wide.
  const std::pair<u32, u16> rows[] = {
      {500, CODE_REJECT}, {700, 700}, {0x4041, 'A'}, {0x5041, 0x5041}, {0x12345, CODE_REJECT}};
  for (const auto& [code, unicode] : rows) {
    CHOICE choice;
    char_code_to_choice(code, choice);
    EXPECT_EQ(choice_codes_string(choice), std::u16string(1, unicode));
  }
}

TEST(CharacterCodes, LigaturesAreJoinedOnlyAtTheEnd) {
  struct Row {
    std::u16string_view text;
    int at;
    bool ligatures;
    u16 code;
    int left;
  };
  // The count left is what follows the part just read. "fi" at the end is joined, but in "fix" the
  // x follows, so "f" is read alone and 2 remain.
  const Row rows[] = {{u"ffi", 0, true, 230, 0}, {u"ffi", 0, false, 'f', 2}, {u"ffi", 1, true, 227, 0},
                      {u"fix", 0, true, 'f', 2}, {u"é", 0, true, 248, 0},    {u"\u4E00", 0, true, CODE_REJECT, 0},
                      {u"", 0, true, 0, 0}};
  for (const Row& row : rows) {
    const CLASS_TEXT text = choice_text_in_codepage(reading(row.text), row.at, row.ligatures);
    EXPECT_EQ(text.code, row.code);
    EXPECT_EQ(text.left, row.left);
  }
}

std::u16string sisits_readings(u32 code) {
  CHOICE_LIST list;
  sisits_code_to_choices(list, code, 3, CHOICE::SISITS);
  std::u16string text;
  for (const CHOICE* choice : list) {
    EXPECT_EQ(choice->class_code, code ? code : u32{CODE_REJECT});
    text += choice_code_label(*choice) + u' ';
  }
  return text;
}

TEST(CharacterCodes, SisitsCodes) {
  const std::pair<u32, std::u16string_view> rows[] = {
      {0, u"[R] "},     {'a', u"a "},   {136, u"ffl "}, {174, u"[N] "},   {179, u"é "}, {267, u"o O 0 "},
      {271, u"i j ; "}, {297, u"Ç ç "}, {298, u"i ¿ "}, {311, u"- _ ~ "}, {312, u""}};
  for (const auto& [code, text] : rows) EXPECT_EQ(sisits_readings(code), text) << code;

  for (u32 code = 160; code < 256; ++code) {
    CHOICE_LIST list;
    sisits_code_to_choices(list, code, 3, CHOICE::SISITS);
    // Codes whose first reading is plain ASCII are passed over, since they need not come back as
    // the same code.
    if (choice_code(*list.front(), 0) >= 128) {
      EXPECT_EQ(choice_to_sisits_code(*list.front()), code);
    }
  }
  EXPECT_EQ(choice_to_sisits_code(reading(u"fi")), 134);
  // A text without a code of its own gives 0, even where its beginning "f" would have one.
  EXPECT_EQ(choice_to_sisits_code(reading(u"ffi")), 0);
  EXPECT_EQ(choice_to_sisits_code(reading(u"•")), 139);
  EXPECT_EQ(choice_to_sisits_code(reading(u"ж")), 0);
}

}  // namespace
}  // namespace zenk
