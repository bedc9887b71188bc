// What tagged PDF files say of their letters.
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>

#include "drawn/tagged_pdf.h"
#include "host/page/pdf_info.h"
#include "host/pdf/pdf_file.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

// Loaded pages are held in page_, since the PDF_INFO that the tests look at belongs to the page. A
// reference to it is good only until the next load.
class PdfTagsTest : public testing::Test {
 protected:
  // Draws a page and loads it.
  template <class DRAW>
  const PDF_INFO& info_of(DRAW draw) {
    {
      // The inner block ends the life of this object before the file is opened for reading.
      drawn::TaggedPdf file(folder_.file("tagged.pdf"), 400, 400);
      draw(file);
    }
    // An ASSERT needs a function that returns void, so a page that fails to load ends the test by
    // an exception.
    if (PDF_FILE(folder_.file("tagged.pdf")).load_page(0, {}, page_) != ERR_OK) throw std::runtime_error("no page");
    return *page_->GetPdfInfo();
  }

  // The letters of each element, in the order of the tags: "one|two". Cells are parted by commas, and a picture is "#".
  static std::string blocks(const PDF_INFO& info) {
    std::string text;
    u64 element = 0, cell = 0;
    for (std::size_t i = 0; i < info.tags.size(); ++i) {
      const PDF_TAG& tag = info.tags[i];
      // The sign before a tag tells what is new: "|" another element, "," another cell of the same
      // one, "+" only another tag within both.
      if (i > 0) text += tag.element != element ? '|' : tag.cell != cell ? ',' : '+';
      element = tag.element, cell = tag.cell;
      // Letters count tags from 1, so tag i of the list is i + 1 here, and 0 is left for letters
      // without one.
      for (const PDF_LETTER& letter : info.letters)
        if (letter.tag == i + 1) text += static_cast<char>(letter.code);
      if (tag.type == PDF_TAG::FIGURE) text += '#';
    }
    return text;
  }

  TEMPORARY_FOLDER folder_;
  std::unique_ptr<CPage> page_;
};

// Makes an element with a single piece of text. Called between begin and end of another element,
// it nests in that one.
void add(drawn::TaggedPdf& file, const char* element, f64 x, f64 y, const char* text) {
  file.begin(element), file.text(x, y, text), file.end();
}

TEST_F(PdfTagsTest, LettersBelongToBlocksTablesAndFigures) {
  const PDF_INFO& info = info_of([](drawn::TaggedPdf& file) {
    file.begin("Document");
    add(file, "H1", 50, 50, "Head");
    // The link is an element within the paragraph and must not part it, so both words come out as
    // one block. The space after "plain" is no letter and is missing from the result.
    file.begin("P"), file.text(50, 80, "plain "), add(file, "Link", 90, 80, "link"), file.end();
    file.begin("Table");
    for (int row = 0; row < 2; ++row) {
      file.begin("TR");
      for (int column = 0; column < 2; ++column) {
        // Row and column give the letters a, b, c and d in reading order. Each stands in a
        // paragraph within its cell, and the table still has to be one block with four cells.
        const char text[] = {static_cast<char>('a' + 2 * row + column), 0};
        file.begin("TD"), add(file, "P", 50 + 100 * column, 120 + 30 * row, text), file.end();
      }
      file.end();
    }
    file.end();
    file.begin("Figure"), file.picture(100, 200, 100, 50), file.end();
    file.end();
  });
  EXPECT_TRUE(info.is_tagged);
  EXPECT_EQ(blocks(info), "Head|plainlink|a,b,c,d|#");
  const PDF_TAG& figure = info.tags.back();
  ASSERT_TRUE(figure.has_box);
  // The box is in pixels at 300 dpi, counted from the top: the left edge at 100 points is 417, and
  // the lower one at 200 + 50 = 250 points is 1042.
  EXPECT_NEAR(figure.box.left, 417, 2);
  EXPECT_NEAR(figure.box.bottom, 1042, 2);
}

// Page numbers and leaders have no tag; by themselves they would make the whole page one without.
TEST_F(PdfTagsTest, DecorationGoesWithTheTextBesideIt) {
  const PDF_INFO& info = info_of([](drawn::TaggedPdf& file) {
    file.text(180, 20, "header");
    add(file, "P", 50, 80, "Entry");
    // Dots at the height of "Entry" go to the text on their left. The asterisk below has its text
    // on the right and goes there.
    file.text(80, 80, ".....");
    file.text(50, 100, "*");
    add(file, "P", 60, 100, "point");
    // A label and its paragraph are two elements of one list item, and come out as one block.
    file.begin("LI"), add(file, "Lbl", 50, 120, "3."), add(file, "P", 80, 120, "item"), file.end();
    add(file, "P", 50, 140, "last");
    file.text(200, 380, "12");
  });
  EXPECT_TRUE(info.is_tagged);
  // The header and the page number have no tagged text beside them, so each gets a block of its
  // own, in its place from top to bottom.
  EXPECT_EQ(blocks(info), "header|Entry.....|*point|3.item|last|12");
}

// Browsers write such pages: some of a group's text stands in it, some in elements that are no paragraphs.
TEST_F(PdfTagsTest, LooseTextOfAGroupStaysBetweenItsBlocks) {
  std::string content;
  for (const char* text : {"one", "Middle", "two", "three"}) {
    // Each piece ends in a line break, so the breaks so far count the pieces: the numbers are 0 to
    // 3, and the baselines go down from 180 by 20 each.
    const std::string number = std::to_string(std::count(content.begin(), content.end(), '\n'));
    content += "/Span <</MCID " + number + ">> BDC BT /F 12 Tf 20 " + std::to_string(180 - 20 * std::stoi(number)) +
               " Td (" + text + ") Tj ET EMC\n";
  }
  // The group, object 6, holds pieces 0 and 2 itself. The heading 7 between them holds piece 1,
  // and 8 holds piece 3. The parent tree at the end must name the same owners in the order of the
  // numbers.
  std::ofstream(folder_.file("tagged.pdf"))
      << "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>> endobj\n"
         "2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj\n"
         "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/StructParents 0/Contents 4 0 R"
         "/Resources<</Font<</F 9 0 R>>>>>> endobj\n4 0 obj <</Length "
      << content.size() << ">> stream\n"
      << content
      << "\nendstream endobj\n5 0 obj <</Type/StructTreeRoot/K 6 0 R/ParentTree 10 0 R>> endobj\n"
         "6 0 obj <</S/Div/P 5 0 R/Pg 3 0 R/K[0 7 0 R <</Type/MCR/Pg 3 0 R/MCID 2>> 8 0 R]>> endobj\n"
         "7 0 obj <</S/H2/P 6 0 R/Pg 3 0 R/K 1>> endobj\n8 0 obj <</S/NonStruct/P 6 0 R/Pg 3 0 R/K 3>> endobj\n"
         "9 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> endobj\n"
         "10 0 obj <</Nums[0[6 0 R 7 0 R 6 0 R 8 0 R]]>> endobj\ntrailer <</Root 1 0 R>>\n%%EOF\n";
  ASSERT_EQ(PDF_FILE(folder_.file("tagged.pdf")).load_page(0, {}, page_), ERR_OK);
  // The heading cuts the group's own text in two. "three" stands in an element that is no
  // paragraph, so it stays in the block of "two" and only has a tag of its own.
  EXPECT_EQ(blocks(*page_->GetPdfInfo()), "one|Middle|two+three");
}

// An underlined word has a tag of its own, and stays in its place. "Body" is the file's own name for a paragraph.
TEST_F(PdfTagsTest, UnderlinedWordsStayInTheirParagraph) {
  const std::string content =
      "/Body <</MCID 0>> BDC BT /F 12 Tf 20 100 Td (see) Tj ET EMC /Link <</MCID 1>> BDC BT /F 12 Tf 50 100 Td (here) "
      "Tj ET EMC /Body <</MCID 2>> BDC BT /F 12 Tf 80 100 Td (now) Tj ET EMC";
  // The paragraph's children are piece 0, the link with piece 1, and piece 2. The role map leads
  // Body to P, and the link's layout attribute is what says that it is underlined.
  std::ofstream(folder_.file("tagged.pdf"))
      << "%PDF-1.7\n1 0 obj <</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>> endobj\n"
         "2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj\n"
         "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/StructParents 0/Contents 4 0 R"
         "/Resources<</Font<</F 9 0 R>>>>>> endobj\n4 0 obj <</Length "
      << content.size() << ">> stream\n"
      << content
      << "\nendstream endobj\n5 0 obj <</Type/StructTreeRoot/K 6 0 R/ParentTree 8 0 R/RoleMap<</Body/P>>>> endobj\n"
         "6 0 obj <</S/Body/P 5 0 R/K[0 7 0 R 2]>> endobj\n"
         "7 0 obj <</S/Link/P 6 0 R/K 1/A<</O/Layout/TextDecorationType/Underline>>>> endobj\n"
         "8 0 obj <</Nums[0[6 0 R 7 0 R 6 0 R]]>> endobj\n"
         "9 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> endobj\ntrailer <</Root 1 0 R>>\n%%EOF\n";
  ASSERT_EQ(PDF_FILE(folder_.file("tagged.pdf")).load_page(0, {}, page_), ERR_OK);
  const PDF_INFO& info = *page_->GetPdfInfo();
  std::string text, underlined;
  for (const PDF_LETTER& letter : info.letters) {
    text += static_cast<char>(letter.code);
    // Tag 0 means none and has to be ruled out first, because the index into the list is one less
    // than the tag.
    if (letter.tag > 0 && info.tags[letter.tag - 1u].is_marked) underlined += static_cast<char>(letter.code);
  }
  // The letters keep the order of the line although the middle word belongs to another element.
  EXPECT_EQ(text, "seeherenow");
  EXPECT_EQ(underlined, "here");
}

// Tags are given up altogether when they tell nothing: when there are none, when one element holds
// the whole page, or when most letters stand outside them.
TEST_F(PdfTagsTest, AFileWithoutUsefulTagsHasNone) {
  const auto plain = [](drawn::TaggedPdf& file) { file.text(50, 80, "no structure"); };
  const auto whole = [](drawn::TaggedPdf& file) { add(file, "Document", 50, 80, "nothing but a document"); };
  // Three letters have a tag and more than twenty do not, so even the paragraph "one" loses its
  // tag.
  const auto little = [](drawn::TaggedPdf& file) {
    add(file, "P", 50, 80, "one");
    file.text(50, 150, "all other text stands outside");
  };
  // Lambdas without captures turn into plain function pointers, so three different types fit into
  // one list.
  for (const auto& draw : std::vector<void (*)(drawn::TaggedPdf&)>{plain, whole, little}) {
    const PDF_INFO& info = info_of(draw);
    EXPECT_FALSE(info.is_tagged);
    EXPECT_TRUE(info.tags.empty());
    EXPECT_TRUE(std::ranges::all_of(info.letters, [](const PDF_LETTER& letter) { return letter.tag == 0; }));
  }
}

}  // namespace
}  // namespace zenk
