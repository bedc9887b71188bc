// Text that viewers find over the picture of a page.
#include "tools/readpage/hidden_text.h"

#include <GlobalParams.h>
#include <PDFDoc.h>
#include <TextOutputDev.h>
#include <gtest/gtest.h>

#include <fstream>

#include "tests/temporary_folder.h"

namespace readpage {
namespace {

using namespace zenk;

void add_line(CLetterCont& letters, std::u16string_view text, u16 top, u16 direction = 0) {
  // Counts along the line whatever its direction; for turned lines the two coordinates change
  // places below.
  u16 along = 100;
  for (const char16_t code : text) {
    if (code == ' ') {
      // A space is no letter of its own here, yet it takes up a step of 22 like one.
      letters.AddSpace(along, 1, false);
    } else {
      LETTER letter;
      letter.left = direction ? top : along, letter.top = direction ? along : top;
      letter.width = letter.height = 20, letter.size = 20;
      letter.baseline = static_cast<i16>(top + 20);
      letter.code = code, letter.marks = direction;
      letters.AddLetter(&letter);
    }
    along = static_cast<u16>(along + 22);
  }
  letters.AddLineEnd();
}

// What stands in the left upper part of the page, and in all of it.
std::pair<std::string, std::string> text_of(const std::string& path) {
  // Poppler needs its global settings before a document is opened. They outlive the call, so they
  // are made once.
  if (!globalParams) globalParams = std::make_unique<GlobalParams>();
  PDFDoc file(std::make_unique<GooString>(path));
  // Without a file name the text is kept in memory for getText.
  TextOutputDev out(nullptr, false, 0, false, false);
  if (!file.isOk() || !out.isOk()) return {};
  // At 72 dpi a pixel is a point. The first line starts 100 x 0.24 = 24 points down and so lies in
  // the upper 40; the second, at 72, does not.
  file.displayPage(&out, 1, 72, 72, 0, false, true, false);
  const std::unique_ptr<GooString> part(out.getText(0, 0, 300, 40)), all(out.getText(0, 0, 1e4, 1e4));
  return {part->toStr(), all->toStr()};
}

TEST(HiddenTextTest, IsFoundWhereItsWordsStand) {
  CLetterCont letters;
  // The last character takes two UTF-16 units and goes in as two letters, but has to be found as
  // one character.
  add_line(letters, u"Gr\u00FC\u00DFe \u0436\u03B1 \U0001D49C", 100);
  std::u16string many;  // more characters than one font has
  for (char16_t code = 0x100; code < 0x230; ++code) many += code;
  // The 304 letters end near pixel 6786, or 1629 points, which still fits the page width of 1800.
  add_line(letters, many, 300);
  add_line(letters, u"upwards", 500, MARK_TURNED_RIGHT);

  PdfWriter file;
  const HiddenText text = add_hidden_text(file, letters, {.x = 0.24, .y = 0.24, .height = 800});
  // The page refers to its parent as leaf + 1 before that object exists, so the list of pages must
  // be added right after the page.
  const int content = file.add_packed_stream("", text.drawing), leaf = file.next();
  file.add(
      format("/Type/Page/Parent %d 0 R/MediaBox[0 0 1800 800]/Contents %d 0 R/Resources<</Font<<", leaf + 1, content) +
      text.fonts + ">>>>");
  file.add(format("/Type/Pages/Count 1/Kids[%d 0 R]", leaf));
  const TEMPORARY_FOLDER folder;
  std::ofstream(folder.file("text.pdf"), std::ios::binary)
      << file.finish(file.add(format("/Type/Catalog/Pages %d 0 R", leaf + 1)));

  const auto [part, all] = text_of(folder.file("text.pdf"));
  EXPECT_EQ(part.substr(0, part.find('\n')), "Gr\u00FC\u00DFe \u0436\u03B1 \U0001D49C");
  EXPECT_NE(all.find("\u0100\u0101\u0102"), all.npos);
  EXPECT_NE(all.find("\u01FF\u0200\u0201"), all.npos) << "the second font goes on where the first one ends";
  EXPECT_NE(all.find("upwards"), all.npos);
}

}  // namespace
}  // namespace readpage
