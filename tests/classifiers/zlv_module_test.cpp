// zlv in its slot, with the files that are shipped.
#include <gtest/gtest.h>

#include "Engine/classifiers/modules/modules.h"
#include "drawn/sample_pages.h"
#include "host/text/characters.h"
#include "tests/classifiers/drawn_letters.h"

namespace zenk {
namespace {

u32 start(const CLASSIFIER_ENTRIES& zlv, std::vector<u32> languages) {
  return zlv.control({.resolution = 300, .languages = languages, .initialise = true});
}

TEST(ZlvModule, ReadsTheLettersOfAPage) {
  const CLASSIFIER_ENTRIES zlv = zlv_module();
  ASSERT_EQ(start(zlv, {LANG_ENGLISH}), CHOICE::ZLV);
  DRAWN_LETTERS letters(drawn::draw(drawn::letter_page()));
  std::size_t right = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const LETTER_TO_READ letter(letters[i], 0, letters.region);
    CHOICE_LIST found;
    zlv.classify_image(letter, letter.image(), found);
    // Its capital, or what else looks like it, comes right behind a letter.
    int place = 0;
    for (const CHOICE* choice : found)
      if (place++ < 3 && choice->codes[0] == letters.truth(i)) {
        ++right;
        break;
      }
  }
  EXPECT_GT(right * 100, letters.size() * 96) << right << " of " << letters.size();
}

TEST(ZlvModule, ServesTheLanguagesThatHaveFiles) {
  const CLASSIFIER_ENTRIES zlv = zlv_module();
  EXPECT_EQ(start(zlv, {LANG_GREEK}), CHOICE::UNKNOWN);
  EXPECT_EQ(start(zlv, {LANG_GERMAN, LANG_FRENCH}), CHOICE::ZLV);
  EXPECT_EQ(start(zlv, {LANG_ENGLISH, LANG_POLISH}), CHOICE::ZLV);
  EXPECT_EQ(start(zlv, {}), CHOICE::ZLV) << "as it was";
}

}  // namespace
}  // namespace zenk
