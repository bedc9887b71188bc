/*
 * Draws a sentence in a given font, recognises it and reduces the result to its quotation marks.
 * The same sentence is read once with directed and once with straight marks, in three fonts, and
 * the marks found must match the drawn kind in number, order and direction.
 */
#include <gtest/gtest.h>

#include <string>

#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "host/base/settings.h"
#include "host/base/strings.h"
#include "host/loading/page_load.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

std::string quotes_read(const char* family, const std::string& text) {
  drawn::Page drawn;
  drawn.add(drawn::Text{.paragraphs = {{.text = text, .font = {.family = family, .size = 11}}},
                        .columns = {{60, 60, 400, 200}}});
  std::unique_ptr<CPage> page;
  EXPECT_EQ(LoadPage(drawn::draw(drawn).bw, {}, page), ERR_OK);
  const SettingsScope settings;
  sts_quoteInOrvel = true;
  EXPECT_EQ(__OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0), ERR_OK);
  std::u16string quotes;
  // Drops spaces, letters, digits, commas and full stops, which are all that the sentence holds
  // besides its quotes. Any other sign that is read by mistake stays in the result and fails the
  // comparison.
  for (const LETTER& letter : page->GetLetters().letters())
    if (letter.code != ' ' && !ChrUIsAlNum(letter.code) && letter.code != ',' && letter.code != '.')
      quotes += static_cast<char16_t>(letter.code);
  return utf8(quotes);
}

// The ends of some marks hardly differ, and of straight ones a few seem heavier above.
TEST(QuotationMarks, AreAllDirectedOrAllStraight) {
  const std::string directed =
      "The miller said “nobody comes here” and the old baker said “they will” but then the ‘new’ bridge was closed, "
      "and “all the boats” had gone.";
  std::string straight = directed;
  // Each curly mark takes three bytes in UTF-8, hence the 3; its replacement takes one. The inner
  // loop ends because no replacement contains the mark searched for.
  for (const auto& [from, to] : {std::pair{"“", "\""}, {"”", "\""}, {"‘", "'"}, {"’", "'"}})
    for (std::size_t at; (at = straight.find(from)) != straight.npos;) straight.replace(at, 3, to);
  for (const char* family : {"DejaVu Serif", "Liberation Serif", "Liberation Sans"}) {
    EXPECT_EQ(quotes_read(family, directed), "“”“”‘’“”") << family;
    EXPECT_EQ(quotes_read(family, straight), "\"\"\"\"''\"\"") << family;
  }
}

}  // namespace
}  // namespace zenk
