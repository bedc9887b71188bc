/*
 * Feeds words of mixed alphabets to settle_alphabets, then to settle_number_signs, and compares
 * the resulting text. Both work on the same words one after the other, under a page that enables a
 * single language. That page is global state, set before the words are made and taken back before
 * the result is returned.
 */
#include "Engine/words/repair/alphabets.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "host/page/page.h"
#include "host/text/characters.h"
#include "host/text/dictionary.h"
#include "host/text/word_machines.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

std::string settled(const std::vector<std::u16string_view>& words, i32 language = LANG_RUSSIAN) {
  CPage page;
  page.SetEnabledLanguages(std::vector<i32>{language});
  set_current_page(&page);
  setup_enabled_languages();
  CHOSEN_WORDS text;
  for (const std::u16string_view word : words) text.add(word, [](LATTICE&) {});
  DICT_MGR dictionaries;  // without words
  PFSM_FACTORY machines(dictionaries);
  // The text returned here is not needed: the words themselves are changed, and the next pass goes
  // on from them.
  text.text_after([&](std::span<POLY_REGN* const> regions) { settle_alphabets(regions, machines); });
  const std::string result = text.text_after(settle_number_signs);
  // The page is a local, so the global pointer to it must go before it does, and the languages are
  // set up anew without it.
  set_current_page(nullptr);
  setup_enabled_languages();
  return result;
}

}  // namespace

// All the letters here that both alphabets have are Latin ones to begin with, or Cyrillic ones in Latin words.
TEST(Alphabets, AWordHasOne) {
  EXPECT_EQ(settled({u"вceм", u"люdям", u"c", u"тeм", u"мoгyт"}), "всем люdям с тем могут ");
  EXPECT_EQ(settled({u"debсоnf", u"сat", u"xscreeпsaver"}), "debconf cat xscreensaver ");
  EXPECT_EQ(settled({u"вeк", u"ХIХ", u"Х."}), "век XIX Х. ");
  EXPECT_EQ(settled({u"двa", u"и", u"тpи"}), "два и три ");
}

TEST(Alphabets, GreekCapitalsHaveNoAccents) { EXPECT_EQ(settled({u"ΆΡΘΡΟ", u"Άρθρο"}, LANG_GREEK), "ΑΡΘΡΟ Άρθρο "); }

TEST(Alphabets, NumberSignsStandBeforeNumbers) {
  // "Na" becomes a number sign because a number follows; the "No" before "words" stays.
  EXPECT_EQ(settled({u"закон", u"Na", u"17"}), "закон № 17 ");
  EXPECT_EQ(settled({u"say", u"No", u"words"}), "say No words ");
}
