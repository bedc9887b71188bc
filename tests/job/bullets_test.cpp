// The signs of lists come back as signs, and what only looks like one stays a letter.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Orvel/finish/bullet_candidates.h"
#include "Orvel/finish/bullets.h"
#include "Orvel/finish/sign_shapes.h"
#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "host/base/settings.h"
#include "host/base/strings.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// What the lines begin with; a "*" behind what is marked as a bullet, and the text that follows.
std::string read_list(const std::vector<std::string>& labels, const std::vector<std::string>& items, f64 indent = 18,
                      i32 dpi = 300, const drawn::Font& font = {.family = "DejaVu Sans", .size = 9}) {
  drawn::Text text{.columns = {{60, 60, 400, 600}}};
  // A single label serves for each item, several take turns, and an empty list gives none.
  for (std::size_t i = 0; i < items.size(); ++i)
    text.paragraphs.push_back(
        {.text = items[i], .font = font, .indent = indent, .label = labels.empty() ? "" : labels[i % labels.size()]});
  drawn::Page drawn;
  drawn.add(text);
  // The steps must run in this order on one page: loading makes it, the zones are located, the
  // letters are recognised, and the last step finishes them before they are read below. ASSERT
  // needs a function that returns nothing, so here a failed step is reported and the run goes on.
  std::unique_ptr<CPage> page;
  EXPECT_EQ(LoadPage(drawn::draw(drawn, {.dpi = dpi}).bw, {}, page), ERR_OK);
  EXPECT_EQ(locate_zones(*page, page->GetPageDescriptor(), 0, nullptr, nullptr), ERR_OK);
  EXPECT_EQ(__OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0), ERR_OK);
  EXPECT_EQ(__OrvelPostProcess(static_cast<u32>(kGetSID()), *page, false, false, false, 0), ERR_OK);
  std::u16string read;
  for (const LETTER& letter : page->GetLetters().letters()) {
    read += static_cast<char16_t>(letter.code);
    if (letter.status & STATUS_BULLET) read += u'*';
    // The slash comes behind a line's last letter, so the lines "// coal" and "// boats" give "//
    // coal/// boats/".
    if (letter.marks & MARK_LINE_END) read += u'/';
  }
  return utf8(read);
}

TEST(Bullets, AreKnownByTheirShapeWhateverTheyWereReadAs) {
  const std::vector<std::string> items{"coal", "boats", "old maps"};
  EXPECT_EQ(read_list({"❑"}, items), "❑* coal/❑* boats/❑* old maps/");
  EXPECT_EQ(read_list({"■"}, items), "■* coal/■* boats/■* old maps/");
  EXPECT_EQ(read_list({"►"}, items), "►* coal/►* boats/►* old maps/");
  EXPECT_EQ(read_list({"○"}, items), "○* coal/○* boats/○* old maps/");
  EXPECT_EQ(read_list({"•"}, items), "•* coal/•* boats/•* old maps/");
  // The drawn en dash comes back as a plain hyphen.
  for (const i32 dpi : {200, 300}) EXPECT_EQ(read_list({"–"}, items, 18, dpi), "-* coal/-* boats/-* old maps/") << dpi;
}

TEST(Bullets, AreNoLabelsAndNoWords) {
  EXPECT_EQ(read_list({"a", "b", "c"}, {"coal", "boats", "old maps"}), "a coal/b boats/c old maps/");
  // The same letter before four items in a row repeats as a bullet would, but has to stay a
  // letter.
  EXPECT_EQ(read_list({"I"}, {"coal", "boats", "old maps", "the harbour"}), "I coal/I boats/I old maps/I the harbour/");
  EXPECT_EQ(read_list({}, {"// coal", "// boats", "// old maps"}, 0), "// coal/// boats/// old maps/");
  // Serifs make arrows of stems.
  const std::string words = read_list({}, {"lekked swinneys", "letterbombs", "interdependencies", "lamps"}, 0);
  EXPECT_EQ(words, "lekked swinneys/letterbombs/interdependencies/lamps/");
  // Lines of a text that begin with the same word.
  const std::string text = read_list({}, {"o mar e o rio", "o campo e a casa", "a porta", "o barco e o porto"}, 0);
  EXPECT_EQ(text, "o mar e o rio/o campo e a casa/a porta/o barco e o porto/");
}

// An "I" whose right serifs the scan has lost has the corners of an arrowhead.
TEST(Bullets, AreNotAsSlimAsLetters) {
  for (const i32 width : {9, 21}) {
    CImage image;
    ASSERT_TRUE(image.Create(width, 21, 1));
    const auto fill = [&image](i32 left, i32 right, i32 top, i32 bottom) {
      for (i32 y = top; y < bottom; ++y)
        for (i32 x = left; x < right; ++x) image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
    };
    // The stem fills the middle third, with serifs just to its left and nothing to its right. At
    // 21 by 21 pixels this counts as an arrowhead; at 9 by 21 it is too slim for one.
    fill(0, width / 3, 0, 4), fill(0, width / 3, 17, 21), fill(width / 3, 2 * width / 3, 0, 21);
    const std::optional<SIGN_PICTURE> picture = SIGN_PICTURE::take(image, {0, 0, width, 21});
    ASSERT_TRUE(picture);
    EXPECT_EQ(shape_of_sign(*picture, {width, 21}, 25).code == list_signs::ARROWHEAD, width == 21);
  }
}

TEST(Bullets, OfTwoItemsAreKnownByTheirShape) {
  for (const char* sign : {"○", "◊", "✓", "■", "❑"}) {
    const std::string mark = sign;
    EXPECT_EQ(read_list({mark}, {"coal", "boats"}), mark + "* coal/" + mark + "* boats/");
  }
}

TEST(Bullets, AreNoMarksOfSpeech) {
  const std::string speech = read_list({}, {"—They drink wine", "—They love the old town"}, 0);
  // Just the star is looked for, so a wrongly read letter would not fail this check.
  EXPECT_EQ(speech.find('*'), speech.npos) << speech;
  const std::string quoted = read_list({}, {"‘Oh, no’", "‘I do not’"}, 0, 200, {.family = "DejaVu Serif", .size = 12});
  EXPECT_EQ(quoted, "'Oh, no'/'I do not'/");
  // The sign stands before each of the four lines, as it does before the three items below. Here
  // the sentences run on from line to line, so it belongs to a quotation and is no bullet.
  const std::string quotation =
      read_list({"»"}, {"The workshop behind the house sells candles, barley and coal,",
                        "and opens each day but Sunday, when the town goes out to the",
                        "harbour. Nobody has seen it closed on any other morning since", "the bridge was built."});
  EXPECT_EQ(quotation.find('*'), quotation.npos) << quotation;
  EXPECT_EQ(read_list({"»"}, {"coal", "boats", "old maps"}), "»* coal/»* boats/»* old maps/");
}

TEST(Bullets, HaveCommonProportions) {
  const auto class_of = [](i32 width, i32 height) { return bullet_shape_class({width, height}, 3, 3); };
  // Nearly square gives 0, and twice as high as wide is slim. At 5 by 60, twelve times as high as
  // wide, a shape belongs to no class.
  EXPECT_EQ(class_of(20, 21), 0);
  EXPECT_EQ(class_of(13, 26), SLIM_SHAPE);
  EXPECT_EQ(class_of(30, 4), DASH_SHAPE);
  EXPECT_EQ(class_of(5, 60), -1);
}

// Where no region is known, the signs that lines begin with are bullets. An "o" alone is a word.
TEST(Bullets, AreMarkedAtTheStartOfLines) {
  CPage page;
  auto* image = new CImage;
  ASSERT_TRUE(image->Create(400, 400, 1));
  page.Attach(IMAGE_OCR, image);
  // In the given text a slash ends a line and makes no letter, and the end of the text ends one
  // too. Letters are 8 wide and stand at ten times their index, so one space leaves 12 pixels
  // before the next word and two leave 22.
  const auto bullets_of = [&page](const std::u16string& text) {
    page.GetLetters().Clear();
    for (std::size_t i = 0; i < text.size(); ++i) {
      if (text[i] == '/') continue;
      LETTER letter;
      letter.code = text[i];
      letter.left = static_cast<u16>(10 * i), letter.width = 8;
      if (i + 1 == text.size() || text[i + 1] == '/') letter.marks |= MARK_LINE_END | MARK_WORD_END;
      if (i + 1 < text.size() && text[i + 1] == ' ') letter.marks |= MARK_WORD_END;
      page.GetLetters().AddLetter(&letter);
    }
    return signbullets({}, page);
  };
  // Of the three signs just the first counts: the second stands within its line, and the third has
  // no text behind it.
  EXPECT_EQ(bullets_of(u"\u2022 ab/a \u2022 b/\u2022"), 1);
  // An o needs a wide gap behind it and another line like its own. Here one line has that, in the
  // next call the gaps are narrow, and in the last one both lines count.
  EXPECT_EQ(bullets_of(u"o  ab/on"), 0);
  EXPECT_EQ(bullets_of(u"o ab/o on"), 0);
  EXPECT_EQ(bullets_of(u"o  ab/o  on"), 2);
}

}  // namespace
}  // namespace zenk
