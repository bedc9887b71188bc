// zlv in its slot, with the files that are shipped.
#include <gtest/gtest.h>

#include "Engine/classifiers/modules/modules.h"
#include "drawn/sample_pages.h"
#include "host/text/characters.h"
#include "tests/classifiers/drawn_letters.h"

namespace zenk {
namespace {

// Starts the module, or starts it again with other languages, at 300 dots. The answer is
// CHOICE::ZLV when zlv takes the languages on.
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
    // The place goes up for each choice, right or wrong, so the first three are looked at. The
    // break keeps a letter from counting twice if its code comes up again among them.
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
  // Multiplying both sides avoids a rounded quotient. The bound itself is not enough: of 200
  // letters 193 have to be right, as 192 give 19200 on both sides.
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
  // If the page yields its 25 letters, 17 have to be right: 1700 is above 1625, and 1600 is not.
  EXPECT_GT(right * 100, letters.size() * 65) << right << " of " << letters.size();
}

TEST(ZlvModule, ReadsOtherAlphabets) {
  const CLASSIFIER_ENTRIES zlv = zlv_module();
  struct ROW {
    u32 language;
    const char* text;
  };
  const ROW rows[] = {
      {LANG_RUSSIAN, "Ж Б Д И Н П Ц Щ Ъ Э Ю Я а б в г д е ж и й л м н п т ц ч ш щ ъ ы ь э ю я"},
      {LANG_GREEK, "Γ Δ Θ Λ Ξ Σ Φ Ψ Ω α β γ δ ε ζ η θ λ μ ν ξ π σ ς φ χ ψ ω ά έ ή"},
      {LANG_TURKISH, "ç ğ ı ö ş ü Ç Ğ İ Ö Ş Ü a b d e k r"},
      {LANG_LITHUANIAN, "ą č ę ė į š ų ū ž a b d e k r"},
  };
  // One module serves the rows in turn, so each start also has to replace the language of the row
  // before. A failed start ends the whole test, as later counts would mean nothing.
  for (const ROW& row : rows) {
    ASSERT_EQ(start(zlv, {row.language}), CHOICE::ZLV) << row.language;
    drawn::Page page;
    page.add(drawn::Text{.paragraphs = {{.text = row.text}}, .columns = {{60, 60, 600, 200}}});
    DRAWN_LETTERS letters(drawn::draw(page));
    const std::size_t right = read_right(zlv, letters);
    EXPECT_GT(right * 100, letters.size() * 85) << row.language << ": " << right << " of " << letters.size();
  }
}

TEST(ZlvModule, ServesTheLanguagesThatHaveFiles) {
  const CLASSIFIER_ENTRIES zlv = zlv_module();
  EXPECT_EQ(start(zlv, {LANG_LATVIAN}), CHOICE::ZLV) << "shapes alone";
  EXPECT_EQ(start(zlv, {LANG_GERMAN, LANG_FRENCH}), CHOICE::ZLV);
  EXPECT_EQ(start(zlv, {LANG_ENGLISH, LANG_POLISH}), CHOICE::ZLV);
  // An empty list is no error: the call comes last because it relies on the languages that the
  // line before has set.
  EXPECT_EQ(start(zlv, {}), CHOICE::ZLV) << "as it was";
}

}  // namespace
}  // namespace zenk
