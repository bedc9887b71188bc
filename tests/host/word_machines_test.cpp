/*
 * Checks which texts the word machines take and how word lists are kept. The fixture loads small
 * lists into dictionaries_, from which factory_ makes its machines; run feeds a text in letter by
 * letter, and the handle it ends with tells whether the text may end there, what types it has and
 * what may follow. The WordList tests do without the fixture and use lists in memory and the
 * English one of the data folder.
 */
#include "host/text/word_machines.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <optional>
#include <string>
#include <string_view>

#include "host/base/strings.h"
#include "host/text/characters.h"
#include "host/text/dictionary.h"
#include "host/text/unicode_text.h"
#include "host/text/word_list.h"
#include "tests/temporary_folder.h"

using namespace zenk;

namespace {

// Small word lists of some languages in a data folder of the test's own.
class WordMachines : public testing::Test {
 protected:
  void SetUp() override {
    std::filesystem::create_directory(folder_.path() / "words");
    write("en", "I\nO'Neill\nPolish\nUSA\nam\ncan\ncan't\nend\nhouse\nknown\npolish\nrecognition\nrevolution\nwell\n");
    write("after-i", "am\ncan\n");
    write("de", "Arbeit\nZimmer\nalt\ngrößer\nmüssen\n");
    write("fr", "eau\nhomme\n");
    // ZENK_DATA must name the filled folder before the dictionaries load, or they would not find
    // these lists.
    setenv("ZENK_DATA", folder_.path().c_str(), 1);
    const i32 languages[] = {LANG_ENGLISH, LANG_GERMAN, LANG_FRENCH};
    dictionaries_.set_langs(languages, 3);
    dictionaries_.init_all();
  }
  // The environment belongs to the whole process, so a value left behind would lead later tests to
  // this folder.
  void TearDown() override { unsetenv("ZENK_DATA"); }
  void write(const std::string& name, std::string_view words) {
    std::ofstream(folder_.path() / "words" / (name + ".txt")) << words;
  }
  // The machine behind the text, or an unset one.
  static PFSM_HANDLE run(const PFSM* root, std::u16string_view text) {
    // There is no early way out: once a letter does not fit, the rest are still given to the unset
    // handle, and the tests ask at_end() of what is left.
    PFSM_HANDLE handle(root);
    for (const char16_t c : text) handle = PFSM_HANDLE(handle.advance(c));
    return handle;
  }

  // The order matters: factory_ is built from dictionaries_ and destroyed before it. The
  // dictionaries are still empty at that time, as SetUp fills them later.
  TEMPORARY_FOLDER folder_;
  DICT_MGR dictionaries_;
  PFSM_FACTORY factory_{dictionaries_};
};

}  // namespace

TEST_F(WordMachines, DictionaryTakesWordsAsTheyArePrinted) {
  // A word listed in small letters passes as house, House and HOUSE. A hyphen before a line break
  // may divide one word, as in recognition, or join two, as in well-known. An accent that the list
  // lacks is accepted in Révolution.
  for (const std::u16string_view word :
       {u"house",          u"House",        u"HOUSE",         u"USA",     u"Polish",   u"polish",     u"O'NEILL",
        u"O’Neill",        u"“House,”",     u"(house).",      u"house’s", u"can’t",    u"well-known", u"Well-Known",
        u"recog-\nnition", u"well-\nknown", u"house/end",     u"J.",      u"U.S.",     u"e.g.",       u"a)",
        u"l’eau",          u"L'Homme",      u"Arbeit|zimmer", u"–",       u"house-24", u"can'",       u"end.—House",
        u"Révolution"})
    EXPECT_TRUE(run(factory_.get_dict_machine(), word).at_end()) << utf8(word);
  // Words listed with capitals fail without them, as usa does. So does zimmer alone, though it
  // passes behind Arbeit and the bar. A hyphen with no line break joins two words, and recog is
  // none.
  for (const std::u16string_view word :
       {u"", u"hou", u"hOUSE", u"HoUSE", u"HOUsE", u"usa", u"arbeit", u"zimmer", u"ho|use", u"house-", u"recog-nition",
        u"xeau", u"l’", u"house,x", u"l", u",", u"house.,.,.", u"\"", u"house\n"})
    EXPECT_FALSE(run(factory_.get_dict_machine(), word).at_end()) << utf8(word);
}

TEST_F(WordMachines, NumbersAndAnyWords) {
  for (const std::u16string_view text : {u"7", u"1,234.50", u"$5", u"(12%)", u"1990s", u"21st", u"3rd", u"12:30",
                                         u"5/6/98", u"1914-18", u"1914-’18", u"24-hour", u"€20.", u"20€", u"-3", u".5"})
    EXPECT_EQ(run(factory_.get_number_machine(), text).at_end(), text != u"24-hour") << utf8(text);
  // Just the number with a comma behind it passes. An ordinal ending has to suit its number: 21st
  // and 3rd pass above, 22rd does not.
  for (const std::u16string_view text : {u"1s", u"1,", u"12x4", u"5,,6", u"$", u"house", u"1th1", u"22rd"})
    EXPECT_EQ(run(factory_.get_number_machine(), text).at_end(), text == u"1,") << utf8(text);
  for (const std::u16string_view text : {u"brillig", u"Brillig!", u"BRILLIG", u"o'brillig", u"bril-lig", u"b"})
    EXPECT_TRUE(run(factory_.get_alpha_machine(), text).at_end()) << utf8(text);
  for (const std::u16string_view text : {u"briLlig", u"BRIllig", u"bri11ig", u"bri.lig", u"-"})
    EXPECT_EQ(run(factory_.get_alpha_machine(), text).at_end(), text == u"-") << utf8(text);
}

TEST_F(WordMachines, TypesTellWhatWasRead) {
  struct Row {
    std::u16string_view text;
    i32 type, end_type;
  };
  // The two types differ where a text could go on: can' may become can't, so its type is English,
  // but if it ends there the apostrophe is punctuation. A quotation mark alone cannot be an end,
  // hence the 0.
  const Row rows[] = {{u"\"", PFSM_PUNCTUATION, 0},
                      {u"house", LANG_ENGLISH, LANG_ENGLISH},
                      {u"Arbeit", LANG_GERMAN, LANG_GERMAN},
                      {u"am", PFSM_AFTER_I, PFSM_AFTER_I},
                      {u"can'", LANG_ENGLISH, PFSM_PUNCTUATION},
                      {u"can't", LANG_ENGLISH, LANG_ENGLISH},
                      {u"house,", PFSM_PUNCTUATION, PFSM_PUNCTUATION},
                      {u"U.", PFSM_ANY_WORD, PFSM_ANY_WORD}};
  for (const Row& row : rows) {
    const PFSM_HANDLE at = run(factory_.get_dict_machine(), row.text);
    ASSERT_TRUE(at.is_set()) << utf8(row.text);
    EXPECT_EQ(at.get_machine()->get_type(), row.type) << utf8(row.text);
    EXPECT_EQ(at.get_machine()->get_end_type(), row.end_type) << utf8(row.text);
  }
  EXPECT_EQ(run(factory_.get_number_machine(), u"5").get_machine()->get_type(), PFSM_DIGIT);
  EXPECT_EQ(run(factory_.get_number_machine(), u"$").get_machine()->get_type(), PFSM_SIGN_BEFORE);
  EXPECT_EQ(run(factory_.get_number_machine(), u"5%").get_machine()->get_end_type(), PFSM_SIGN_AFTER);
}

TEST_F(WordMachines, HintsAreWhatMayFollow) {
  const PFSM_HANDLE hous = run(factory_.get_dict_machine(), u"hous");
  const ADVANCE_HINT hint = hous.hint();
  ASSERT_EQ(hint.get_count(), 2);  // and the hyphen at a line's end
  EXPECT_EQ(hint.get_choice(0), u'-');
  EXPECT_EQ(hint.get_choice(1), u'e');
  // The place behind the last choice holds 0.
  EXPECT_EQ(hint.get_choice(2), 0);
}

TEST_F(WordMachines, FollowTheLanguageAndDoWithoutWords) {
  // The factory is not built anew, so it has to follow what the manager holds now: house is gone
  // with English.
  dictionaries_.init_lang(LANG_GERMAN);
  EXPECT_FALSE(factory_.has_word(u"house"));
  EXPECT_TRUE(factory_.has_word(u"alt"));
  EXPECT_FALSE(factory_.has_word(u"ált"));
  for (const char16_t* typed : {u"muessen", u"groesser", u"größer"}) EXPECT_TRUE(factory_.has_word(typed));
  // The machines for numbers and for any words need no list and go on working. The cleared manager
  // can be filled again by init_lang.
  dictionaries_.clear();
  EXPECT_FALSE(dictionaries_);
  EXPECT_FALSE(factory_.has_word(u"alt"));
  EXPECT_TRUE(run(factory_.get_number_machine(), u"12").at_end());
  EXPECT_TRUE(run(factory_.get_alpha_machine(), u"alt").at_end());
  dictionaries_.init_lang(LANG_ALL);
  EXPECT_TRUE(factory_.has_word(u"house"));
}

TEST(WordList, PackedKeepsNumbersRangesAndRarities) {
  // A number behind a tab is the rarity of a word and may be left out. Several words share their
  // beginnings, and the last two have letters beyond one byte.
  const WORD_LIST plain("a\t0\nab\nabend\t1\nband\nbande\nbanden\nende\t1\nenden\nлюди\nљуди\t0\n");
  const std::vector<u8> bytes = plain.pack();
  const WORD_LIST packed(PACKED_WORDS::read(bytes));
  ASSERT_EQ(packed.size(), plain.size());
  for (u32 i = 0; i < plain.size(); ++i) {
    const std::u16string word = plain.word(i);
    EXPECT_EQ(packed.word(i), word);
    EXPECT_EQ(packed.rarity(i), plain.rarity(i));
    EXPECT_EQ(packed.find(word), i);
    // Both lists are walked letter by letter, and their ranges must stay alike: for band, the b
    // narrows the ten words to {3, 6}, which are band, bande and banden.
    WORD_LIST::RANGE a = plain.all(), b = packed.all();
    for (u32 depth = 0; depth < word.size(); ++depth) {
      std::vector<std::pair<u16, u32>> ways_a, ways_b;
      plain.visit_next(a, depth, [&](u16 code, const WORD_LIST::RANGE& r) { ways_a.emplace_back(code, r.first); });
      packed.visit_next(b, depth, [&](u16 code, const WORD_LIST::RANGE& r) { ways_b.emplace_back(code, r.first); });
      EXPECT_EQ(ways_a, ways_b);
      a = plain.next(a, depth, word[depth]), b = packed.next(b, depth, word[depth]);
      EXPECT_EQ(std::pair(a.first, a.last), std::pair(b.first, b.last));
      EXPECT_EQ(plain.complete(a, depth + 1), packed.complete(b, depth + 1));
    }
  }
  EXPECT_EQ(packed.find(u"ban"), packed.size());
  EXPECT_EQ(packed.find(u"x"), packed.size());
  EXPECT_EQ(PACKED_WORDS::read(WORD_LIST("").pack())->size(), 0u);

  // What is no such file, or was damaged, is none.
  EXPECT_FALSE(PACKED_WORDS::read({}));
  for (std::size_t length = 0; length < bytes.size(); ++length)
    EXPECT_FALSE(PACKED_WORDS::read(std::span(bytes).first(length)));
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    std::vector<u8> damaged = bytes;
    // With one byte inverted the file may be refused or read. If it is read, asking for each word
    // must still work; what the words say is not checked.
    damaged[i] ^= 0xff;
    const auto read = PACKED_WORDS::read(damaged);
    for (u32 k = 0; read && k < read->size(); ++k) read->word(k);
  }
}

TEST(WordList, EnglishIsPackedAsItStandsInText) {
  const std::string list = zTorGetDataPathU8() + "words/en";
  const std::optional<std::string> packed = read_text_file(list + ".words");
  ASSERT_TRUE(packed);
  // Both sides are compared as u8, because char may be signed: the byte 0xE9 would then be -23 on
  // one side and 233 on the other.
  const std::vector<u8> made = WORD_LIST::load(list + ".txt")->pack();
  EXPECT_TRUE(std::ranges::equal(made, *packed, {}, {}, [](char c) { return static_cast<u8>(c); }))
      << "`script/train words` makes both";
}

TEST(WordList, SortsForeignListsAndReadsOldCodes) {
  // Two kinds of line ends, an empty line, a double and a line of 300 letters go in, with é as one
  // byte and à as two of UTF-8. Five words remain, sorted by code: ab, abc, zebra, à, été.
  const WORD_LIST words("zebra\r\n\n\xe9t\xe9\nab\nzebra\nabc\n\xc3\xa0\n" + std::string(300, 'x'));
  ASSERT_EQ(words.size(), 5u);
  EXPECT_EQ(words.word(0), u"ab");
  EXPECT_EQ(words.word(4), u"été");
  EXPECT_EQ(words.find(u"abc"), 1u);
  EXPECT_EQ(words.find(u"b"), words.size());
  const WORD_LIST::RANGE a = words.next(words.all(), 0, u'a'), ab = words.next(a, 1, u'b');
  // The second number is exclusive: {0, 2} holds the words 0 and 1, ab and abc.
  EXPECT_EQ(ab, (WORD_LIST::RANGE{0, 2}));
  EXPECT_TRUE(words.complete(ab, 2));
  EXPECT_TRUE(words.next(ab, 2, u'b').empty());
  EXPECT_TRUE(WORD_LIST("").all().empty());
  // The first word comes twice, and its rarity 0 stays although the second line gives none.
  const WORD_LIST counted("the\t0\ntho\nthe\n");
  ASSERT_EQ(counted.size(), 2u);
  EXPECT_EQ(counted.rarity(0), 0);
  EXPECT_EQ(counted.rarity(1), WORD_LIST::RAREST);
  // The second argument names the one-letter words to keep: b and c go, a and à stay, and the
  // longer de is not touched.
  const WORD_LIST french("a\nb\nc\nde\n\xc3\xa0\n", u"aà");
  ASSERT_EQ(french.size(), 3u);
  EXPECT_EQ(french.word(2), u"à");
}
