/*
 * Tables of characters with expected answers are run through the conversions between Unicode,
 * internal codes, code pages and the engine's classes, and through the questions about case,
 * language, shape and vertical position. Where a conversion can go both ways, the tests also take
 * the result back to its start. The last test builds a trie of words with replacements and walks
 * it letter by letter.
 */
#include "host/text/languages.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "host/base/strings.h"
#include "host/text/dictionary.h"
#include "host/text/letter_shapes.h"

using namespace zenk;

TEST(Characters, InternalCodesSplitLettersAndComeBack) {
  struct Row {
    u16 unicode, internal;
  };
  // An accented letter has a mark in the high byte and its base letter in the low one: é is an
  // apostrophe over e, 0x2765. A plain a carries a space there, 0x2061.
  const Row rows[] = {{u'a', 0x2061},         {u'7', 0x2037},         {u'é', '\'' << 8 | 'e'}, {u'Ü', ':' << 8 | 'U'},
                      {u'ő', '"' << 8 | 'o'}, {u'ç', ',' << 8 | 'c'}, {u'ą', ';' << 8 | 'a'},  {u'æ', 0x01E6},
                      {u'Ж', 0x0896},         {0x212B, 0x42AB},       {0xFB01, 0x2020}};
  for (const Row& row : rows) EXPECT_EQ(U2I(row.unicode), row.internal) << std::hex << row.unicode;

  // The whole lower half of the code range must survive the round trip, so no two of these codes
  // may share an internal one.
  for (int code = 0; code < 0x8000; ++code) ASSERT_EQ(qI2U(U2I(static_cast<u16>(code))), code);
  // A mark that makes no letter with its base is dropped and the base remains.
  EXPECT_EQ(qI2U('*' << 8 | 'b'), 'b');  // no such letter
  EXPECT_EQ(qI2U(0xA700 | 'A'), 'A');
}

TEST(Characters, ClassesAndCase) {
  struct Row {
    u16 code;
    std::string_view classes;  // Alpha, Digit, Lower, Upper, Punct, Misc
    u16 lower, upper;
  };
  // The rows cover cases where the classes and the two conversions part ways. ß is lower case but
  // has no single capital, so it stays. The title-case ǅ counts as upper, yet changes in both
  // directions. 中 is a letter without case. A surrogate and 0xFFFF belong to no class and come
  // back unchanged.
  const Row rows[] = {{u'a', "AL", u'a', u'A'}, {u'Ω', "AU", u'ω', u'Ω'},     {u'ß', "AL", u'ß', u'ß'},
                      {u'ǅ', "AU", u'ǆ', u'Ǆ'}, {u'中', "A", u'中', u'中'},   {u'٣', "D", u'٣', u'٣'},
                      {u'„', "P", u'„', u'„'},  {u'€', "M", u'€', u'€'},      {u'½', "M", u'½', u'½'},
                      {u' ', "", u' ', u' '},   {0xD800, "", 0xD800, 0xD800}, {0xFFFF, "", 0xFFFF, 0xFFFF}};
  for (const Row& row : rows) {
    std::string classes;
    if (ChrUIsAlpha(row.code)) classes += 'A';
    if (ChrUIsDigit(row.code)) classes += 'D';
    if (ChrUIsLower(row.code)) classes += 'L';
    if (ChrUIsUpper(row.code)) classes += 'U';
    if (ChrUIsPunct(row.code)) classes += 'P';
    if (ChrUIsMisc(row.code)) classes += 'M';
    EXPECT_EQ(classes, row.classes) << std::hex << row.code;
    EXPECT_EQ(ChrUConv2Lower(row.code), row.lower) << std::hex << row.code;
    EXPECT_EQ(ChrUConv2Upper(row.code), row.upper) << std::hex << row.code;
  }
}

TEST(Characters, CodePages) {
  struct Row {
    int page;
    u8 byte;
    u16 unicode;  // 0: the page has no such character
  };
  const Row rows[] = {{2, 'A', u'A'},  {2, 0x80, u'€'}, {2, 0x81, 0},    {5, 0xE1, u'α'}, {6, 0xB3, u'ł'},
                      {7, 0xFD, u'ı'}, {8, 0xE0, u'ą'}, {9, 0xE0, u'а'}, {3, 'A', 0}};
  for (const Row& row : rows) {
    // Both results start with values that no row expects, so a failed conversion that wrote
    // something would show.
    u16 unicode = 0xABCD;
    u8 byte = 0xAB;
    EXPECT_EQ(ChrConvCP2Unicode(row.page, row.byte, unicode), row.unicode != 0);
    EXPECT_EQ(unicode, row.unicode ? row.unicode : 0xABCD);
    // Without a Unicode value there is nothing to convert back.
    if (!row.unicode) continue;
    EXPECT_TRUE(ChrConvUnicode2CP(row.page, row.unicode, byte));
    EXPECT_EQ(byte, row.byte);
  }
  u8 byte = 0xAB;
  EXPECT_FALSE(ChrConvUnicode2CP(2, u'ж', byte));
  EXPECT_EQ(byte, 0xAB);
}

TEST(Characters, EveryClassCodeComesBack) {
  int classes = 0;
  for (u16 code = 0; code < 600; ++code) {
    u16 unicode = 0, back = 0;
    // Codes may have gaps; those without a character are passed over.
    if (!ChrConvCP2UnicodeBuffer(ENGINE_CODE_PAGE, code, unicode)) continue;
    ++classes;
    EXPECT_TRUE(ChrConvUnicode2CPBuffer(unicode, ENGINE_CODE_PAGE, back));
    EXPECT_EQ(back, code) << std::hex << unicode;
  }
  // Keeps the loop from passing merely because nearly all codes were skipped.
  EXPECT_GT(classes, 400);
  u16 back = 0;
  EXPECT_TRUE(ChrConvUnicode2CPBuffer(0xFB01, ENGINE_CODE_PAGE, back));  // the ligature fi
  EXPECT_EQ(back, 227);
  EXPECT_FALSE(ChrConvUnicode2CPBuffer(u'Ж', ENGINE_CODE_PAGE, back));
}

TEST(Characters, LettersOfLanguagesAndTheirLookAlikes) {
  struct Letter {
    int language;
    u16 letter;
    bool belongs;
  };
  const Letter letters[] = {{LANG_GERMAN, u'ß', true},
                            {LANG_GERMAN, u'Ä', true},
                            {LANG_ENGLISH, u'é', true},  // in names
                            {LANG_ENGLISH, u'č', false},
                            {LANG_POLISH, u'Ł', true},
                            {LANG_RUSSIAN, u'я', true},
                            {LANG_RUSSIAN, u'z', false},
                            {LANG_NO_RECOGNITION, u'a', false},
                            {LANG_NONE, u'a', false},
                            {LANG_GERMAN, u'È', true},
                            {LANG_POLISH, u'ö', true},
                            {LANG_FRENCH, u'å', false},
                            {LANG_GREEK, u'è', false},
                            {9999, u'a', false}};
  for (const Letter& row : letters)
    EXPECT_EQ(ChrIsLetterOfLanguage(row.language, row.letter), row.belongs) << row.language << ' ' << row.letter;
  for (const LANGUAGE& language : all_languages()) {
    // The probe is the first letter of the language's own script, as a Latin a would prove nothing
    // for Greek or Cyrillic. Entries without a locale must refuse it.
    const u16 first = language.group == LANGUAGE::GREEK ? u'α' : language.group == LANGUAGE::CYRILLIC ? u'а' : u'a';
    EXPECT_EQ(ChrIsLetterOfLanguage(language.number, first), language.locale != nullptr) << language.number;
  }

  struct Change {
    int language;
    u16 from, to;
    // Letters in twos, each followed by what replaces it. With a list given, the built-in
    // look-alikes no longer apply: p changes for Russian without one and stays with the list in
    // the last row.
    const char16_t* pairs = nullptr;
  };
  // The same Latin letter depends on the language: i has a twin in Ukrainian but stays as it is in
  // Russian. Letters without a twin, such as é for Russian, must come through unchanged.
  const Change changes[] = {
      {LANG_RUSSIAN, u'p', u'р'},    {LANG_RUSSIAN, u'i', u'i'},          {LANG_UKRAINIAN, u'i', u'і'},
      {LANG_GREEK, u'A', u'Α'},      {LANG_RUSSIAN, u'é', u'é'},          {LANG_PORTUGUESE, u'р', u'p'},
      {LANG_PORTUGUESE, u'Ж', u'Ж'}, {LANG_RUSSIAN, u'K', u'к', u"KкMм"}, {LANG_RUSSIAN, u'p', u'p', u"KкMм"}};
  for (const Change& row : changes)
    EXPECT_EQ(qI2U(ChrPageModify2Language(nullptr, row.language, 2, U2I(row.from), row.pairs)), row.to) << row.from;
}

TEST(Characters, SublinesOfLettersOutsideTheEngineSet) {
  // Heights grow downwards: the tops of tall letters, the tops of small ones, the base line and
  // the bottoms of descenders.
  constexpr int T = 100, X = 120, B = 152, D = 164, TOL = 3;
  struct Row {
    std::u16string_view letters;
    int top_lo, top_hi, bottom_lo, bottom_hi;
  };
  // A low and a high value that differ mean the side may lie anywhere between them. For ḍ the
  // bottom may be on the base line or as low as the descenders; for 中 neither side is tied to a
  // line.
  const Row rows[] = {{u"ЖΆ٣", T, T, B, B}, {u"жяп", X, X, B, B}, {u"йάі", T, T, B, B}, {u"р", X, X, D, D},
                      {u"ф", T, T, D, D},   {u"ḍ", T, T, B, D},   {u"中☺", T, D, T, D}};
  for (const Row& row : rows)
    for (const u16 letter : row.letters) {
      // The ranges start inside out, so a value that the call leaves alone cannot match. For ж the
      // top must come out as 117 to 123 and the bottom as 149 to 155.
      int top_lo = D, top_hi = T, bottom_lo = D, bottom_hi = T;
      ChrUFindValidSublines(letter, T, X, B, D, TOL, top_lo, top_hi, bottom_lo, bottom_hi);
      EXPECT_EQ(top_lo, row.top_lo - TOL) << std::hex << letter;
      EXPECT_EQ(top_hi, row.top_hi + TOL) << std::hex << letter;
      EXPECT_EQ(bottom_lo, row.bottom_lo - TOL) << std::hex << letter;
      EXPECT_EQ(bottom_hi, row.bottom_hi + TOL) << std::hex << letter;
    }
}

TEST(Characters, ShapesTellOfAllAlphabetsWhatTheyTellOfLatinOnes) {
  struct Row {
    bool (*question)(u16 code);
    std::u16string_view yes, no;
  };
  // Both lists mix alphabets, so an answer that holds only for Latin letters fails. Letters in the
  // second list are close misses, such as б and д, whose two cases differ in shape.
  const Row rows[] = {
      {is_small_on_line, u"aenвжяαω", u"bgtiäçAдрöй1"},
      {is_tall_of_own_shape, u"bRАБΔ", u"aSČГOlI1"},
      {shows_x_line, u"apцрγ", u"bčйβT"},
      {is_alike_in_both_cases, u"cCšŠжЖйЙοΟ", u"aRpбαд"},
      {is_easily_mistaken, u"l1|іШ", u"aоB"},
  };
  for (const auto& [question, yes, no] : rows) {
    for (const u16 letter : yes) EXPECT_TRUE(question(letter)) << utf8(yes) << std::hex << ' ' << letter;
    for (const u16 letter : no) EXPECT_FALSE(question(letter)) << utf8(no) << std::hex << ' ' << letter;
  }
}

TEST(Trie, FindsWordsAndTheirReplacements) {
  // Zero-terminated text that turns into the pointer the trie takes. The temporaries below end
  // with their statements, so the trie has to read them during the call.
  struct Text : std::vector<u16> {
    explicit Text(std::u16string_view s) : std::vector<u16>(s.begin(), s.end()) { push_back(0); }
    operator const u16*() const { return data(); }
  };
  TRIE trie;
  trie.add_word(Text(u"rn")).add_sublist(Text(u"m"));
  trie.add_word(Text(u"rni"));
  trie.add_word(Text(u"cl"));
  // Adding a word again must find the same node and append a second replacement, not start the
  // list anew.
  trie.add_word(Text(u"rn")).add_sublist(Text(u"nn"));

  const TRIE_NODE* r = trie.get_head().try_find_it('r');
  ASSERT_TRUE(r);
  // Only a prefix of words, so the flag that marks a whole word is not set.
  EXPECT_FALSE(r->flag(0));
  const TRIE_NODE* rn = r->try_find_it('n');
  ASSERT_TRUE(rn);
  EXPECT_TRUE(rn->flag(0));
  // Replacements keep the order in which they were added and are stored without the closing zero.
  EXPECT_EQ(rn->sublists(), (std::vector<std::vector<u16>>{{'m'}, {'n', 'n'}}));
  EXPECT_TRUE(rn->try_find_it('i'));
  EXPECT_FALSE(r->try_find_it('l'));

  // A word from a damaged file may be of any length.
  trie.add_word(Text(std::u16string(200'000, u'x')));
  // The long word makes a chain of 200,000 nodes. Freeing it with one nested call per node could
  // exhaust the stack.
  trie.clear();
  EXPECT_FALSE(trie.get_head().try_find_it('r'));
}
