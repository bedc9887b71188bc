// The comparison of a whole page with its truth, through the programs that a developer uses.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "drawn/sample_pages.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

// Keeps what a program printed and its exit status. The status stays -1 if the program could not
// be started or did not end by itself.
struct OUTPUT {
  std::string text;
  int status = -1;

  // Reads the number after the first "name<tab>", or gives -1 if there is none. The name is
  // matched anywhere in the text, so it must not be the tail of a label that is printed earlier.
  int total(const std::string& name) const {
    const std::size_t at = text.find(name + "\t");
    return at == text.npos ? -1 : std::atoi(text.c_str() + at + name.size() + 1);
  }
};

// Runs the command through the shell inside the folder, so file names in it are relative. In a
// command joined by "&&" the program path applies to the first part, the redirection of errors to
// the last, and the status is that of the last part that ran.
OUTPUT run(const TEMPORARY_FOLDER& folder, const std::string& command) {
  std::FILE* program = popen(("cd " + folder.path().string() + " && " ZENK_BIN "/" + command + " 2>&1").c_str(), "r");
  OUTPUT output;
  // Reads to the end before closing, so that the program can write all its output. The int keeps
  // the end of the file apart from a byte of 0xff.
  for (int c; program && (c = std::fgetc(program)) != EOF;) output.text += static_cast<char>(c);
  const int ended = program ? pclose(program) : -1;
  // If the program never started, the -1 from above does not count as a normal exit, and the
  // status is left alone.
  if (WIFEXITED(ended)) output.status = WEXITSTATUS(ended);
  return output;
}

// Of the other two truth files, one holds a control character in its second line and is refused
// with status 1. The other holds two apostrophes in a row, which brings a warning but still status
// 0.
TEST(Cgtest, ComparesAPageWithItsTextAndWithItself) {
  const TEMPORARY_FOLDER folder;
  const drawn::Drawing drawing = drawn::draw(drawn::letter_page());
  ASSERT_EQ(drawing.bw.Save(folder.file("page.tif").c_str()), 0);
  std::ofstream(folder.file("page.txt")) << drawn::text_of(drawing);
  std::ofstream(folder.file("bad.txt")) << "one\ntwo\x01\n";
  std::ofstream(folder.file("doubtful.gtxt")) << "#QEVRichGroundTruth\nDear ''Sir\n";

  const OUTPUT text = run(folder, "cgtest page.tif page.txt");
  EXPECT_EQ(text.status, 0) << text.text;
  EXPECT_GT(text.total("true words"), 100);
  // At 200 true words more than 180 have to be right.
  EXPECT_GT(text.total("right"), text.total("true words") * 9 / 10);

  // The page file of a run is the truth of the next one.
  run(folder, "readpage --set teeout_co=1 --set arg_o=page page.tif");
  // Compares the page with the page file of the run before, so the two runs must stay in this
  // order, and not a single word may differ.
  const OUTPUT itself = run(folder, "readpage --set arg_t=page.co.cg --set arg_o=again page.tif && cat again.gt.txt");
  EXPECT_EQ(itself.total("right"), itself.total("true words")) << itself.text;

  const OUTPUT refused = run(folder, "cgtest page.tif bad.txt");
  EXPECT_EQ(refused.status, 1);
  EXPECT_NE(refused.text.find("line 2 holds a control character"), std::string::npos) << refused.text;
  // The folder "missing" is never made, so the file cannot be opened for writing.
  const OUTPUT unwritten = run(folder, "cgtest --text missing/out.txt page.tif page.txt");
  EXPECT_EQ(unwritten.status, 1);
  EXPECT_NE(unwritten.text.find("missing/out.txt cannot be written"), std::string::npos) << unwritten.text;
  const OUTPUT lost = run(folder, "readpage --set arg_t=page.txt --set arg_o=missing/page page.tif");
  EXPECT_NE(lost.text.find("missing/page.gt.txt: cannot be written"), std::string::npos);
  const OUTPUT doubted = run(folder, "cgtest page.tif doubtful.gtxt");
  EXPECT_EQ(doubted.status, 0);
  EXPECT_NE(doubted.text.find("Double apostrophe"), std::string::npos) << doubted.text;
}

// Heavy print, whose letters touch.
TEST(Cgtest, RebuildsAPageAroundItsTruth) {
  // Draws a page that is read with some errors, rebuilds a page file around the known truth, and
  // reads again with that file as the truth. The errors have to shrink to next to nothing.
  const TEMPORARY_FOLDER folder;
  ASSERT_EQ(run(folder, "draw_page manuscript page.png --truth --darkness 0.9 --dpi 120").status, 0);
  const OUTPUT as_read = run(folder, "cgtest page.png page.xy");
  const int words = as_read.total("true words"), wrong = as_read.total("misread");
  EXPECT_GT(words, 400);
  EXPECT_GT(wrong, 0) << "too easy to test anything";
  // Each misread word has exactly one of three reasons. A reason that is not printed comes back as
  // -1 and is raised to 0, so that it does not spoil the sum.
  EXPECT_EQ(std::max(as_read.total("cut wrongly"), 0) + std::max(as_read.total("read wrongly"), 0) +
                std::max(as_read.total("lost in the search"), 0),
            wrong)
      << as_read.text;

  // By its boxes, and by its text alone: the file that is left is a truth in which next to nothing is misread. That
  // counts what plain reading takes wrongly, too, some 2 words in 100 of such print.
  for (const char* truth : {"arg_p=page.xy", "arg_t=page.txt"}) {
    const std::string around =
        "readpage --set diffstr_cfs_enabled=30 --set _arg_gt=page.cg --set " + std::string(truth);
    EXPECT_EQ(run(folder, around + " page.png").status, 0) << truth;
    // Takes the page.cg that the run above has just written, so each truth is tested through its
    // own file.
    const OUTPUT again = run(folder, "readpage --set arg_t=page.cg --set arg_o=again page.png && cat again.gt.txt");
    // In whole numbers: of 412 words at least 400 have to be right and at most 4 may be misread.
    EXPECT_GT(again.total("right"), words * 97 / 100) << truth << again.text;
    EXPECT_LE(again.total("misread"), words / 100)
        << truth << ": the page says other words than its truth" << again.text;
  }
}

}  // namespace
}  // namespace zenk
