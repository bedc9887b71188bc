/*
 * Checks the fixed tables about character classes against each other and against the host layer's
 * code page. Look-alikes form rings that can be narrowed to a language set and one of its tables,
 * accents are split into base and mark and put together again, and each language set is tested for
 * its members. Where no list of expected values is given, the loops check rules that have to hold
 * between the tables.
 */
#include "Core/ocrclass/characters/character_classes.h"

#include <gtest/gtest.h>

#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "host/text/characters.h"

using namespace zenk;

namespace {

std::vector<int> codes(const CLASS_LIST& list) { return {list.begin(), list.end()}; }

// Without a class for the character the test is marked as failed but goes on with code 0.
u16 class_of(char16_t character) {
  u16 code = 0;
  EXPECT_TRUE(ChrConvUnicode2CPBuffer(character, ENGINE_CODE_PAGE, code)) << std::hex << int{character};
  return code;
}

}  // namespace

TEST(CharacterClasses, RingsOfLookAlikes) {
  struct Row {
    int code;
    std::vector<int> ring;
  };
  // A ring starts with the class asked for. Codes such as 460 and -1, which have no entry, give an
  // empty ring.
  const Row rows[] = {
      {'l', {'l', '1', 'I'}},     {'O', {'O', 'o', '0'}}, {'b', {'b'}}, {7, {7, '1', 'I', 'l'}}, {460, {}}, {-1, {}},
      {'J', {'J', 'j', 355, 356}}};
  for (const Row& row : rows) EXPECT_EQ(codes(char_alternatives_all(row.code)), row.ring) << row.code;
  // On a closed ring each member sees equally many classes. The loop starts at 8 because 7 leads
  // into the ring of "1" without belonging to it: it sees four, they see three.
  for (int code = 8; code < CLASSES_WITH_ATTRIBUTES; ++code)
    for (const u16 member : char_alternatives_all(code))
      EXPECT_EQ(char_alternatives_all(member).size(), char_alternatives_all(code).size()) << code;

  EXPECT_EQ(codes(char_alternatives('o', 0, LANGSET_FULL)), (std::vector<int>{'o', '0', 'O'}));
  // The filter applies to the class itself too: "o" is no part of a number, so only "0" is left.
  EXPECT_EQ(codes(char_alternatives('o', 0, LANGSET_NUMERIC)), (std::vector<int>{'0'}));
  EXPECT_EQ(codes(char_alternatives('o', 0, 3)), (std::vector<int>{}));
  EXPECT_EQ(char_attributes_with_alts('.', 0, LANGSET_FULL), 0xE6);  // with the ellipsis
}

// The attributes of a class and the character that the host layer gives it were made apart from each other.
TEST(CharacterClasses, AccentsAgreeWithTheCharacters) {
  // U2I packs an accented letter as the base in the low byte and one of these signs in the high
  // byte. Each mark that the loop below does not skip needs a row, as the sign found is used
  // without a check.
  const std::pair<u16, char> signs[] = {
      {mark::DOUBLE_ACUTE, '"'}, {mark::DOT, '.'},     {mark::CIRCUMFLEX, '^'}, {mark::OGONEK, ';'}, {mark::TILDE, '~'},
      {mark::DIAERESIS, ':'},    {mark::CEDILLA, ','}, {mark::RING, '*'},       {mark::ACUTE, '\''}, {mark::GRAVE, '`'},
      {mark::CARON, '<'},        {mark::BREVE, '('},   {mark::MACRON, '-'}};
  int letters = 0;
  for (int code = 0; code < CLASS_CODES; ++code) {
    const CLASS_COMPOSITION parts = class_compose_table[code];
    u16 character = 0;
    if (!parts.mark || parts.mark == mark::STROKE) continue;
    // Composing must undo the table's split, except that "i" with a dot is the plain "i".
    EXPECT_EQ(accent_code_index(parts.base, parts.mark), parts.mark == mark::DOT && parts.base == 'i' ? 'i' : code);
    if (!ChrConvCP2UnicodeBuffer(ENGINE_CODE_PAGE, static_cast<u16>(code), character)) continue;
    ++letters;
    const u16 internal = U2I(character);
    EXPECT_EQ(internal & 0xFF, parts.base) << code;
    const auto* sign = std::find_if(std::begin(signs), std::end(signs), [&](auto& s) { return s.first == parts.mark; });
    // The class table lists o with a cedilla where the character has an ogonek. Setting bit 0x20
    // covers both cases of the letter.
    const bool is_o_with_ogonek = (parts.base | 0x20) == 'o' && parts.mark == mark::CEDILLA;
    EXPECT_EQ(internal >> 8, is_o_with_ogonek ? ';' : sign->second) << code;
  }
  // Guards against a loop that passes because it skipped nearly everything.
  EXPECT_GT(letters, 180);
  EXPECT_EQ(accent_code_index('e', mark::ACUTE), 248);
  EXPECT_EQ(accent_code_index('e', 0), 'e');
  EXPECT_EQ(accent_code_index('b', mark::ACUTE), 0);
}

TEST(CharacterClasses, LanguageSets) {
  const auto members = [](int set, int table) {
    std::set<int> result;
    for (int code = 0; code < CLASS_CODES; ++code)
      if (char_in_language_set(code, set, table)) result.insert(code);
    return result;
  };
  std::set<std::set<int>> different;
  for (int set = 0; set < 32; ++set) {
    // These three sets have no Latin letters at all.
    const bool latin = set != 11 && set != 16 && set != 17;
    const std::set<int> full = members(set, LANGSET_FULL), letters = members(set, LANGSET_LETTERS);
    different.insert(full);
    EXPECT_TRUE(std::includes(full.begin(), full.end(), letters.begin(), letters.end())) << set;
    EXPECT_EQ(full.size() <= 176, true) << set;
    EXPECT_EQ(letters.count('a') + letters.count('A'), latin ? 2u : 0u) << set;
    EXPECT_EQ(char_in_language_set('A', set, LANGSET_NUMERIC), set == 4 || set == 7) << set;
    const bool has_a_grave = set == 1 || set == 5 || set == 7 || set == 12 || set == 15;
    EXPECT_EQ(letters.count(class_of(u'à')), has_a_grave ? 1u : 0u) << set;
    // Digits and the hyphen belong to the full and the numeric table but not to the letters, while
    // the full stop below does count among the letters.
    for (const char c : {'0', '-'}) {
      EXPECT_TRUE(full.count(c) && char_in_language_set(c, set, LANGSET_NUMERIC)) << set;
      EXPECT_FALSE(letters.count(c)) << set;
    }
    EXPECT_TRUE(letters.count('.')) << set;
    // Who expands an answer in a number has room for three look-alikes.
    for (int code = 0; code < CLASS_CODES; ++code) EXPECT_LE(char_alternatives(code, set, LANGSET_NUMERIC).size(), 3);
  }
  EXPECT_EQ(members(0, LANGSET_FULL).size(), 107u);
  EXPECT_EQ(members(7, LANGSET_FULL).size(), 176u);
  EXPECT_EQ(members(11, LANGSET_FULL).size(), 49u);
  EXPECT_EQ(different.size(), 15u);  // thirteen languages, the sets in use by none, and the other alphabets
  // Tables and sets out of range, here table 3 and set 32, have no members; the valid sets are 0
  // to 31.
  EXPECT_FALSE(char_in_language_set('a', 0, 3));
  EXPECT_FALSE(char_in_language_set('a', 32, 0));
  EXPECT_TRUE(punct_class_test('-', 16));
  EXPECT_FALSE(punct_class_test('-', 0));
}
