// Underlined words are known as such when their text is handed over, others are not.
#include <gtest/gtest.h>

#include <string>

#include "Orvel/locate_zones.h"
#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "host/base/strings.h"
#include "host/loading/page_load.h"
#include "host/page/word_fonts.h"

namespace zenk {
namespace {

std::string underlined_words(const drawn::Page& page, const drawn::Scan& scan = {}) {
  std::unique_ptr<CPage> loaded;
  EXPECT_EQ(LoadPage(drawn::draw(page, scan).bw, {}, loaded), ERR_OK);
  EXPECT_EQ(locate_zones(*loaded, 0x40404, 0, nullptr, nullptr), ERR_OK);
  EXPECT_EQ(__OrvelRecognize(*loaded, nullptr, nullptr, nullptr, loaded->GetLetters(), 0), ERR_OK);
  std::string underlined;
  for (const WORD_FONT& word : word_fonts(*loaded))
    if (word.underlined) underlined += utf8(word.text) + ' ';
  return underlined;
}

TEST(UnderlinedWords, AreToldFromRulesBelowOtherText) {
  drawn::Page page;
  const auto add = [&page](const char* text, f64 size, f64 top) {
    page.add(drawn::Text{.paragraphs = {{.text = text, .font = {.size = size}, .align = drawn::Align::left}},
                         .columns = {{60, top, 420, 3 * size}}});
  };
  add("Harbour News", 18, 60);
  add("gardens", 11, 110);
  add("Goods", 11, 140);
  add("The mill <u>of</u> the town has stood at <u>a</u> bend of the <u>quiet river</u> since the old bridge was "
      "built, "
      "and its owner still lives in <u>the</u> upper rooms.",
      11, 170);
  // Rules below the first three, as far from their baselines as given, in points.
  const drawn::Drawing text = drawn::draw(page, {.dpi = 72});
  const auto add_rule = [&](int line, f64 from, f64 to, f64 depth) {
    const f64 y = text.lines[line].from.y + depth;
    page.add(drawn::Rule{{60 + from, y}, {60 + to, y}, {.width = 0.6}});
  };
  add_rule(0, 0, text.lines[0].box.width(), 5.2);  // free of the letters
  add_rule(1, 6, text.lines[1].box.width(), 1.4);  // a link: no line below descenders
  add_rule(2, 0, 340, 2.5);                        // the head of a table

  EXPECT_EQ(underlined_words(page), "Harbour News gardens of a quiet river the ");
}

// All of a line stands on its underline: one outline, of which nothing hangs below the line.
TEST(UnderlinedWords, AreReadWhereTheyTouchTheirUnderline) {
  drawn::Page page;
  page.add(
      drawn::Text{.paragraphs = {{.text = "Notes on Chart 5", .font = {.family = "Liberation Mono", .size = 11}},
                                 {.text = "The tables of the town were drawn with care, and all of them were sold."}},
                  .columns = {{60, 60, 420, 60}}});
  const drawn::Drawing text = drawn::draw(page, {.dpi = 72});
  const f64 y = text.lines[0].from.y + 0.5;
  page.add(drawn::Rule{{60, y}, {60.0 + text.lines[0].box.width(), y}, {.width = 1.2, .rough = 0.6}});
  EXPECT_EQ(underlined_words(page, {.darkness = 0.85}), "Notes on Chart 5 ");
}

}  // namespace
}  // namespace zenk
