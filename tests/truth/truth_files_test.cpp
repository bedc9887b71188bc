/*
 * Loads page files of several forms through load_gt_file and checks the text, the refusals and the
 * kept layout. Most checks go through text_of, which flattens a page into one string, so that line
 * and block ends can be compared along with the letters. The last test draws one page, saves it in
 * four forms and expects the same text from each.
 */
#include "Engine/analysis/box_file.h"
#include "drawn/page_truth.h"
#include "tests/truth/compared_texts.h"

namespace zenk {
namespace {

using namespace std::string_view_literals;

std::string text_of(const DIFF_PAGE& page) {
  std::string text;
  for (const GT_LETTER& letter : page.letters) {
    const std::u16string code(1, static_cast<char16_t>(letter.code));
    // "#" stands for the end of a block and "/" for the end of a line. Other codes pass through a
    // single char16_t, which is enough for the letters used here.
    text += letter.code == BLOCK_BREAK ? "#" : letter.code == LINE_BREAK ? "/" : utf8(code);
  }
  return text;
}

TEST(TruthFiles, ReadsTextInEveryForm) {
  // Runs of blanks shrink to one space, the ligature becomes "fi", and bytes that are no UTF-8 are
  // taken as Latin-1. The last text is UTF-16 with its byte order mark; it needs the sv suffix
  // because of its zero bytes, and its literal is cut in two because "\xfe" would otherwise
  // swallow the "a" as another hexadecimal digit.
  const std::pair<std::string_view, const char*> texts[] = {
      {"", ""},
      {"  one  two \t \r\n three\n\n\nfour", "one two/three#four#"},
      {"na\xc3\xafve \xef\xac\x81ve", "naïve five#"},
      {"na\xefve", "naïve#"},  // Latin-1
      {"\xff\xfe"
       "a\0\n\0\n\0b\0"sv,
       "a/b#"},
  };
  for (const auto& [bytes, expected] : texts) {
    DIFF_PAGE page;
    EXPECT_EQ(problem_of(bytes, "page.txt", page), "");
    EXPECT_EQ(text_of(page), expected);
  }
}

TEST(TruthFiles, RefusesDamagedOnesAndNamesTheLine) {
  struct CASE {
    const char* name;
    std::string_view bytes, problem;
  };
  // After the four letters comes the count, 5, with its lowest byte first. Two whole records and 9
  // bytes more follow, so the data ends within record 3.
  const std::string long_count = "LCS3" + std::string("\x05\0\0\0"sv) + std::string(2 * sizeof(LCS_RECORD) + 9, 'x');
  const CASE cases[] = {
      {"a.txt", "one\ntwo\nth\0ree"sv, "line 3 holds a control character"},
      {"b.txt", "na\xc3\xafve\nna\xefve", "line 2 is no UTF-8"},
      {"c.lcs", "LCS3\0\0\0\0"sv, "it holds no letters"},
      {"d.lcs", "nothing", "it is no letter file"},
      {"e.lcs", long_count, "it ends in record 3 of 5"},
      {"f.xy", "nothing", "it is no box file"},
  };
  for (const CASE& c : cases) {
    DIFF_PAGE page;
    EXPECT_EQ(problem_of(c.bytes, c.name, page), c.problem) << c.name;
    // A refused file must leave no letters behind, not even those read before the damage.
    EXPECT_TRUE(page.letters.empty());
  }
}

// One page in every form says the same.
TEST(TruthFiles, ReadsWhatADrawnPageSays) {
  drawn::Page page;
  page.width = 300, page.height = 120;
  page.add(
      drawn::Text{.paragraphs = {{.text = "Fish &lt;&amp; <b>chips</b> {all} cafés <i>sell</i> for £5, "
                                          "and some for less.",
                                  .font = {.size = 14},
                                  .align = drawn::Align::left},
                                 {.text = "Bread", .font = {.family = "Liberation Sans", .size = 14, .bold = true}}},
                  .columns = {{20, 10, 200, 100}}});
  const drawn::Drawing drawing = drawn::draw(page);
  const TEMPORARY_FOLDER folder;
  CLetterCont letters;
  letters.Attach(drawn::letters_of(drawing));
  ASSERT_EQ(OcrWriteLcs(letters, folder.file("page.lcs").c_str()), 0);
  ASSERT_EQ(xy_file_write_host_letters(folder.file("page.xy").c_str(), letters.letters(), 0, {0, 0}), 0);
  // Each stream closes at the end of its statement, so the files are complete before the loop
  // reads them.
  std::ofstream(folder.file("page.txt")) << drawn::text_of(drawing);
  std::ofstream(folder.file("page.gtxt")) << drawn::marked_text_of(drawing);

  for (const char* name : {"page.txt", "page.gtxt", "page.lcs", "page.xy"}) {
    DIFF_PAGE truth;
    std::string problem;
    EXPECT_EQ(load_gt_file(truth, folder.file(name).c_str(), problem), 0) << name << problem;
    // The "/" before "£5" is where the drawn column wraps the line; the forms must all keep that
    // break.
    EXPECT_EQ(text_of(truth), "Fish <& chips {all} cafés sell for/£5, and some for less./Bread#") << name;
    // The very last entry is the block end, so the last real letter, the "d" of "Bread", is the
    // one before it.
    const GT_LETTER &first = truth.letters.front(), &last = truth.letters[truth.letters.size() - 2];
    // Boxes must match the drawing only on pages that do not have `laid_out` set.
    EXPECT_TRUE(truth.laid_out || first.box == to_box(drawing.letters.front().box)) << name;
    // Plain text has no way to say that "Bread" is bold, so the style is checked in the other
    // three forms only.
    if (std::string_view(name) == "page.txt") continue;
    EXPECT_FALSE(first.style & LETTER_BOLD) << name;
    EXPECT_TRUE(last.style & LETTER_BOLD) << name;
  }
}

}  // namespace
}  // namespace zenk
