// Pages of tagged PDF files, through the whole program.
#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "drawn/tagged_pdf.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

class TaggedPdfPages : public testing::Test {
 protected:
  std::string path() const { return folder_.file("page.pdf"); }
  // Messages on stderr are not caught, so the result is the program's output alone. An exit other
  // than 0 fails the test here, and callers need not check it.
  std::string read(const std::string& arguments) const {
    std::FILE* program = popen((ZENK_BIN "/readpage " + arguments + ' ' + path()).c_str(), "r");
    std::string text;
    for (int c; program && (c = std::fgetc(program)) != EOF;) text += static_cast<char>(c);
    EXPECT_EQ(program ? pclose(program) : -1, 0);
    return text;
  }

  TEMPORARY_FOLDER folder_;
};

const std::vector<std::string> LINES = {"The boats were late again and", "nobody had seen the ferry, so",
                                        "the keeper of the lock went to", "the harbour and asked for news"};

// Writes one whole element, nested in whichever elements the caller has begun and not yet ended.
void add(drawn::TaggedPdf& file, const char* element, f64 x, f64 y, const std::vector<std::string>& lines) {
  file.begin(element), file.lines(x, y, lines), file.end();
}

TEST_F(TaggedPdfPages, AreReadInTheOrderOfTheirTags) {
  {
    // The block ends the life of file before read() starts the program on the same path.
    drawn::TaggedPdf file(path(), 500, 500);
    file.begin("Document");
    // y grows downwards, so this note at 300 lies under the paragraph and the table, yet its tag
    // comes first.
    add(file, "P", 50, 300, {"This note stands below and is read first."});
    // One paragraph over two columns, side by side with one that begins as high.
    file.begin("P"), file.lines(50, 60, LINES), file.lines(280, 60, LINES), file.end();
    file.begin("Table");
    // The number tells the place: row 2, column 1 is "cell 21" at x = 170, y = 240.
    for (int row = 0; row < 3; ++row) {
      file.begin("TR");
      for (int column = 0; column < 3; ++column)
        add(file, "TD", 50 + 120 * column, 200 + 20 * row, {"cell " + std::to_string(10 * row + column)});
      file.end();
    }
    file.end();
    file.end();
    // Drawn after the last end(), so it belongs to no element, and is expected after all tagged
    // text.
    file.text(240, 480, "17");
  }
  const std::string columns = LINES[0] + '\n' + LINES[1] + '\n' + LINES[2] + '\n' + LINES[3] + "\n\n";
  EXPECT_EQ(read(""),
            "This note stands below and is read first.\n\n" + columns + columns +
                "cell 0    cell 1    cell 2\ncell 10    cell 11    cell 12\ncell 20    cell 21    cell 22\n\n17\n\n");
  const std::string zones = read("--zones -");
  // Five zones: the note, the two columns of the paragraph, the table and the number at the foot.
  EXPECT_EQ(std::count(zones.begin(), zones.end(), '\n'), 5) << zones;
  EXPECT_NE(zones.find("Table 4"), zones.npos) << zones;
}

// Words that run back within a line: somebody has tagged them without looking.
TEST_F(TaggedPdfPages, WhoseTagsContradictTheirLettersAreParsedWithoutThem) {
  std::string zones[2];
  // The same page is written twice, and the flag is also the index of its result.
  for (const bool is_tagged : {false, true}) {
    {
      drawn::TaggedPdf file(path(), 500, 500);
      if (is_tagged) file.begin("P");
      // Each row writes its right half, at 280, before its left half, at 50, so the order in the
      // tag runs against the line.
      for (int row = 0; row < 4; ++row)
        for (const int x : {280, 50}) file.text(x, 60 + 15 * row, LINES[static_cast<std::size_t>(row)]);
      if (is_tagged) file.end();
    }
    zones[is_tagged] = read("--zones -");
  }
  EXPECT_EQ(zones[0], zones[1]);
  // Two zones mean that the columns were found from the layout, not one zone for the single P.
  EXPECT_EQ(std::count(zones[0].begin(), zones[0].end(), '\n'), 2) << zones[0];
}

}  // namespace
}  // namespace zenk
