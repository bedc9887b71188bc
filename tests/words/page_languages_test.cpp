/*
 * Checks that the languages enabled on a page decide which language pack, dictionaries and
 * classifiers are set up. The fixture loads the pack before each test and afterwards shuts the
 * classifiers down and forgets the page, because all of this is shared state. Within a test,
 * languages are enabled first, then the page is set up, then the recognizers are loaded.
 */
#include "Engine/words/page_languages.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/search/dictionaries.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

struct PageLanguages : testing::Test {
  CPage page;

  void SetUp() override { ASSERT_EQ(LoadLangPack(page), ERR_OK); }
  void TearDown() override {
    // The classifiers go before the page is forgotten, and the page itself is destroyed with the
    // fixture after this.
    classset_shutdown(classifier_set());
    set_current_page(nullptr);
  }
  void set_up_for(std::initializer_list<i32> languages) {
    page.SetEnabledLanguages(std::vector<i32>(languages));
    EXPECT_EQ(SetupPageLanguages(page, 300, nullptr), CHOICE::CSEL);
    EXPECT_EQ(ReloadRecognizers(page, 300), ERR_OK);
  }
};

TEST_F(PageLanguages, SetEverythingUpForWhatThePageNeeds) {
  LangPack& pack = language_pack();
  set_up_for({LANG_GERMAN, LANG_ENGLISH});
  // The order differs from the one in which they were enabled: English comes first and is also the
  // current language, while language_code is German.
  EXPECT_EQ(pack.languages, (std::vector<u32>{LANG_ENGLISH, LANG_GERMAN}));
  EXPECT_EQ(pack.language_code, u32{LANG_GERMAN});
  EXPECT_FALSE(pack.unknown_language);
  EXPECT_EQ(pack.current_language, LANG_ENGLISH);
  EXPECT_FALSE(dict_mgr().in_use().empty());

  SetCurrentLanguage(LANG_GERMAN);
  EXPECT_EQ(pack.current_language, LANG_GERMAN);
  // Clears the dictionaries in use, so the second setup below starts without those of the first.
  ClearRecognitionData();
  EXPECT_TRUE(dict_mgr().in_use().empty());

  set_up_for({LANG_ENGLISH, LANG_CATALAN});  // the engine has no language set of its own for Catalan
  EXPECT_TRUE(pack.unknown_language);
  EXPECT_EQ(pack.language_code, u32{LANG_ENGLISH});
}

TEST_F(PageLanguages, ChooseTheClassifierForPageParse) {
  page.SetEnabledLanguages(std::vector<i32>{LANG_NO_RECOGNITION});
  EXPECT_EQ(SetupPageLanguages(page, 300, nullptr), CHOICE::ARABIC);
  EXPECT_EQ(CopyEnabledLanguages(page, 300), NO_CLASSIFIER_SLOT);

  // The letters that a PDF knows: the one that lies in the box for the most part.
  CLetterCont letters;
  // Three letters, each 10 wide, start at 100, 110 and 116, so "b" and "c" overlap.
  for (const auto& [left, code] : {std::pair<u16, u16>{100, 'a'}, {110, 'b'}, {116, 'c'}}) {
    LETTER letter;
    letter.left = left, letter.top = 100, letter.width = 10, letter.height = 10, letter.code = code;
    letters.AddLetter(&letter);
  }
  const i32 source = SetupPageLanguages(page, 300, &letters);
  EXPECT_EQ(source, CHOICE::PDF);
  // The first box, 105 to 117, covers 5 of the 10 columns of "a", 7 of "b" and 1 of "c", so "b"
  // wins. The second, 105 to 110, covers half of "a" and touches no other.
  BOXED_CLUMPS boxes({{105, 100, 117, 110}, {105, 100, 110, 110}});
  const char16_t* expected = u"b\x0f";  // half of a letter is not enough
  for (CLUMP* clump : boxes.clumps) {
    LETTER_REC& letter = *letter_for_clump(*clump, nullptr);
    classifier_module_classify(*classset_get_module(classifier_set(), source), {letter, boxes.region.clumps},
                               letter.candidates);
    EXPECT_EQ(choice_code(*letter.candidates.front(), 0), *expected++);
  }
  // Shuts down the slot of the PDF letters, after which asking for its module gives null.
  classset_shutdown_pdf(classifier_set());
  EXPECT_EQ(classset_get_module(classifier_set(), source), nullptr);
}

TEST_F(PageLanguages, SayWhenNothingCanRead) {
  // The variable belongs to the whole process, so it is removed again before the second reload,
  // which must then succeed with the usual data.
  setenv("ZENK_DATA", "/nowhere", 1);
  EXPECT_EQ(ReloadRecognizers(page, 300), ERR_LANGUAGE_DATA);
  unsetenv("ZENK_DATA");
  EXPECT_EQ(ReloadRecognizers(page, 300), ERR_OK);
  EXPECT_NE(classset_get_module(classifier_set(), CHOICE::PCC), nullptr);
}

}  // namespace
}  // namespace zenk
