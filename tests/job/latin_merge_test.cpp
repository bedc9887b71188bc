// Latin words in Asian text: which letters are read again, and how they come back.
#include "Orvel/finish/latin_merge.h"

#include <gtest/gtest.h>

#include "Orvel/finish/latin_run_rules.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

// Checks how Latin words within Asian text are read again and put back in their place. The fixture
// holds two readings of one line: letters, and the page's second_letters. merge_latin_letters_of
// compares them, hands a page with the ink of the words in question to the reading function it is
// given, and puts that function's letters where the old ones stood. The last test needs no page
// and asks compare_single_letters directly.
class LatinMerge : public testing::Test {
 protected:
  LatinMerge() {
    auto image = std::make_unique<CImage>();
    image->Create(2000, 400, 1);
    image->x_res = image->y_res = 300;
    page.Attach(IMAGE_OCR, image.release());
    CZone zone;
    zone.module = 14;
    zone.AddRect(50, 50, 1900, 300);
    page.InsertOCRZone(0, zone);
    page.second_letters = std::make_unique<CLetterCont>();
  }
  // Letters in squares of 40 pixels; Latin ones take half of it.
  static void write(CLetterCont& to, u16 x, std::u16string_view text, u16 width) {
    for (const char16_t c : text) {
      const LETTER letter{.left = x, .top = 100, .width = width, .height = 40, .size = 40, .baseline = 140, .code = c};
      to.AddLetter(&letter);
      // Two pixels stay free between letters: a word written at 300 with width 20 has its letters
      // at 300, 322, 344 and 366, which is where the reader in the first test puts its own.
      x = static_cast<u16>(x + width + 2);
    }
  }
  std::u16string codes(const CLetterCont& letters) const {
    std::u16string text;
    for (const LETTER& letter : letters.letters()) text += static_cast<char16_t>(letter.code);
    return text;
  }
  CPage page;
  CLetterCont letters;
};

TEST_F(LatinMerge, ReadsAgainWhatOnlyTheOtherReadingTakesForLatin) {
  write(letters, 100, u"\u6C49\u5B57", 40);
  write(letters, 300, u"Wort", 20);
  write(letters, 400, u"\u6587", 40);
  write(*page.second_letters, 300, u"Wort", 20);
  letters.letters().back().marks |= MARK_LINE_END;
  page.second_letters->letters().back().marks |= MARK_LINE_END;
  for (LETTER& letter : letters.letters()) letter.confidence = 7;
  // The whole image is ink, so the amount that reaches the reader shows how large an area was
  // copied.
  page.GetImage(IMAGE_OCR)->SetRect(nullptr);

  // Static, so that the lambda can write to it without a capture.
  static int ink = 0;
  const RECERR code = merge_latin_letters_of(page, letters, [](CPage& other) {
    u32 counts[2] = {};
    ImageHistogram(*other.GetImage(IMAGE_PAGE_PARSE), nullptr, counts);
    ink = static_cast<int>(counts[1]);
    EXPECT_EQ(other.UserZoneCount(), 1);
    for (u16 i = 0; i < 4; ++i) {
      const LETTER letter{.left = static_cast<u16>(300 + 22 * i),
                          .top = 100,
                          .width = 20,
                          .height = 40,
                          .size = 40,
                          .baseline = 140,
                          .code = static_cast<u16>(u"word"[i])};
      other.GetLetters().AddLetter(&letter);
    }
    return ERR_OK;
  });
  EXPECT_EQ(code, ERR_OK);
  // Four boxes of 20 by 40 make 3200 pixels: neither the gaps between the letters nor the Asian
  // letters beside them are copied.
  EXPECT_EQ(ink, 4 * 20 * 40);
  EXPECT_EQ(codes(letters), u"\u6C49\u5B57word\u6587");
  // Letters that were not read again keep what they had, here their confidence and the line end on
  // the last one.
  EXPECT_EQ(letters.letters().front().confidence, 7);
  EXPECT_TRUE(letters.Last()->marks & MARK_LINE_END);
}

TEST_F(LatinMerge, LeavesTheLettersWhenReadingFails) {
  write(letters, 100, u"ab", 20);
  write(*page.second_letters, 100, u"ab", 20);
  page.GetImage(IMAGE_OCR)->SetRect(nullptr);
  EXPECT_EQ(merge_latin_letters_of(page, letters, [](CPage&) { return ERR_NO_MEMORY; }), ERR_NO_MEMORY);
  EXPECT_EQ(codes(letters), u"ab");
  page.second_letters.reset();
  // Without a second reading there is nothing to compare, and the reader, null here, must not be
  // called.
  EXPECT_EQ(merge_latin_letters_of(page, letters, nullptr), ERR_OK);
}

TEST(LatinRunRules, CompareSingleLetters) {
  const auto letter = [](char16_t code, u16 width, u16 height) {
    return LETTER{.width = width, .height = height, .code = code};
  };
  UNIT_STATS latin, none;
  // Surroundings with five Latin letters and nothing Asian counted; none has no counts at all.
  latin.latin.count = 5;
  latin.small.height = 20;
  // x and y are the two readings of one letter, each with its box. A square box of 40 without
  // known neighbours is Asian, while one of 30 by 40 among Latin letters is Latin; OPEN settles on
  // neither.
  struct {
    char16_t x;
    u16 width, height;
    char16_t y;
    u16 y_width, y_height;
    const UNIT_STATS& unit;
    VERDICT verdict;
  } cases[] = {
      {u'a', 20, 20, u'a', 20, 20, none, VERDICT::LATIN},
      {u'\u65E5', 40, 40, u'B', 30, 40, none, VERDICT::ASIAN},
      {u'\u65E5', 30, 40, u'B', 30, 40, latin, VERDICT::LATIN},  // nothing Asian stands beside it
      {u'\u4E00', 40, 10, u'I', 5, 40, latin, VERDICT::LATIN},
      {u'\uFF0C', 10, 10, u',', 10, 10, latin, VERDICT::ASIAN},
      {u'\u3002', 10, 10, u'o', 20, 18, latin, VERDICT::LATIN},
      {u'\u6C34', 40, 40, u'K', 30, 40, latin, VERDICT::OPEN},
  };
  for (const auto& c : cases) {
    const LETTER x = letter(c.x, c.width, c.height), y = letter(c.y, c.y_width, c.y_height);
    EXPECT_EQ(compare_single_letters({&x, 1}, 0, &y, c.unit), c.verdict) << static_cast<int>(c.x);
  }
}

}  // namespace
}  // namespace zenk
