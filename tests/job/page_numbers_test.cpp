// Typists set the number of a page between dashes, far above the text.
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "Orvel/locate_zones.h"
#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "drawn/sample_text.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

TEST(PageNumbers, KeepTheirDashes) {
  const drawn::Font typewriter{.family = "Liberation Mono", .size = 12};
  const auto typed = [&](const std::string& text, drawn::Area column) {
    return drawn::Text{.paragraphs = {{.text = text, .font = typewriter, .align = drawn::Align::left}},
                       .columns = {column}};
  };
  for (const std::string number : {"- 2 -", "- 3 -", "- 7 -"}) {
    drawn::Page page;
    page.add(typed(number, {260, 40, 100, 20}));
    page.add(typed(drawn::Writer(1).paragraph(20), {60, 100, 450, 600}));
    std::unique_ptr<CPage> loaded;
    // Each stage works on what the one before left in `loaded`, so a failure has to end the test
    // at once.
    ASSERT_EQ(LoadPage(drawn::draw(page).bw, {}, loaded), ERR_OK);
    ASSERT_EQ(locate_zones(*loaded, 0x40404, 0, nullptr, nullptr), ERR_OK);
    ASSERT_EQ(__OrvelRecognize(*loaded, nullptr, nullptr, nullptr, loaded->GetLetters(), 0), ERR_OK);
    // Only the start of the text is compared, five characters for "- 2 -". So the number must come
    // first in reading order, with both dashes and both spaces, while errors in the paragraph
    // below do not matter.
    EXPECT_EQ(loaded->GetLetters().Text().substr(0, number.size()), number);
  }
}

}  // namespace
}  // namespace zenk
