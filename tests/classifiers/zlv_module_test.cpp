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

// Letters that are among the first three answers: a capital, or what else looks like a letter, comes right behind it.
std::size_t read_right(const CLASSIFIER_ENTRIES& zlv, DRAWN_LETTERS& letters) {
  std::size_t right = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const LETTER_TO_READ letter(letters[i], 0, letters.region);
    CHOICE_LIST found;
    zlv.classify_image(letter, letter.image(), found);
    int place = 0;
    for (const CHOICE* choice : found)
      if (place++ < 3 && choice->codes[0] == letters.truth(i)) {
        ++right;
        break;
      }
  }
  return right;
}

TEST(ZlvModule, ReadsTheLettersOfAPage) {
  const CLASSIFIER_ENTRIES zlv = zlv_module();
  ASSERT_EQ(start(zlv, {LANG_ENGLISH}), CHOICE::ZLV);
  DRAWN_LETTERS letters(drawn::draw(drawn::letter_page()));
  const std::size_t right = read_right(zlv, letters);
  EXPECT_GT(right * 100, letters.size() * 96) << right << " of " << letters.size();
}

// No shape file has them: they are known by the templates that are built in.
TEST(ZlvModule, KnowsMostVietnameseLetters) {
  const CLASSIFIER_ENTRIES zlv = zlv_module();
  ASSERT_EQ(start(zlv, {LANG_VIETNAMESE}), CHOICE::ZLV);
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = "ạ ả ậ ặ ấ ầ ệ ế ề ợ ớ ờ ộ ố ồ ụ ủ ứ ừ ử ữ đ ơ ư ă"}},
                       .columns = {{60, 60, 400, 100}}});
  DRAWN_LETTERS letters(drawn::draw(page));
  const std::size_t right = read_right(zlv, letters);
  EXPECT_GT(right * 100, letters.size() * 65) << right << " of " << letters.size();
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
