// The program readpage, from the command line.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>

#include "host/image/image.h"

namespace zenk {
namespace {

namespace fs = std::filesystem;

// Each test gets a new folder of its own, and run() starts the program inside it, so tests can use
// bare file names and what one leaves behind cannot reach the next.
class ReadpageTest : public testing::Test {
 protected:
  void SetUp() override {
    std::string pattern = (fs::temp_directory_path() / "readpage-XXXXXX").string();
    // mkdtemp writes the final name over the six X's in place, so it needs a writable buffer, and
    // folder_ can be set only after it has succeeded.
    ASSERT_NE(mkdtemp(pattern.data()), nullptr);
    folder_ = pattern;
  }
  void TearDown() override { fs::remove_all(folder_); }

  // Runs the program in the test's folder; its output and messages together.
  std::string run(const std::string& arguments, int& status) const {
    // The shell splits the arguments, so one string can carry several options and files, but a
    // name with a space would need quotes.
    const std::string command = "cd " + folder_.string() + " && " ZENK_BIN "/readpage " + arguments + " 2>&1";
    std::FILE* program = popen(command.c_str(), "r");
    std::string text;
    // The character is kept as an int so that a byte 0xFF is not taken for EOF. If popen fails,
    // the loop is skipped and the text stays empty.
    for (int c; program && (c = std::fgetc(program)) != EOF;) text += static_cast<char>(c);
    const int ended = program ? pclose(program) : -1;
    // A failed popen gives -1, whose low bits do not pass WIFEXITED, so the status is -1 and
    // matches none of the exit codes the tests expect.
    status = WIFEXITED(ended) ? WEXITSTATUS(ended) : -1;
    return text;
  }
  // The stream is a temporary that closes at the end of the statement, so the bytes are on disk
  // before a following run() starts the program.
  void write(const char* name, const std::string& bytes) const { std::ofstream(folder_ / name) << bytes; }
  // A file that does not exist reads as an empty string, so a missing output shows up as a failed
  // comparison in the test.
  std::string read(const char* name) const {
    std::ifstream file(folder_ / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // A page of stripes, as a TIFF.
  void write_page(const char* name) const {
    // An ASSERT that fails in here leaves only this helper; the calling test goes on. At one bit a
    // pixel a row has 100 bytes and x counts bytes, so 10 to 89 covers pixels 80 to 719.
    CImage page;
    ASSERT_TRUE(page.Create(800, 1000, 1));
    for (int y = 100; y < 900; y += 40)
      for (int x = 10; x < 90; ++x) page.row(y)[x] = 0x77;
    ASSERT_EQ(page.Save((folder_ / name).c_str()), 0);
  }

  fs::path folder_;
};

TEST_F(ReadpageTest, ExplainsAWord) {
  int status = 0;
  // Programs started from here inherit the environment, so the variable is set in the test's own
  // process, and taken back at the end for the tests that follow.
  setenv("ZENK_DEBUG_DIR", (folder_ / "debug").c_str(), 1);
  ASSERT_EQ(std::system((ZENK_BIN "/draw_page report " + (folder_ / "page.png").string() + " > /dev/null").c_str()), 0);
  int left = 0, top = 0, width = 0, height = 0;
  const std::string zones = run("--zones - page.png", status);
  // Only the first four numbers are read, which are the place and size of the first zone.
  ASSERT_EQ(std::sscanf(zones.c_str(), "%d %d %d %d", &left, &top, &width, &height), 4) << zones;
  // Somewhere along the first line there is a letter.
  std::string told;
  for (int x = left; x < left + width && told.find(" C=") == told.npos; x += 20) {
    const std::string at = std::to_string(x) + ',' + std::to_string(top + 15);
    told = run("--explain " + at + " page.png", status);
    EXPECT_EQ(status, 0);
  }
  EXPECT_TRUE(told.starts_with("Printed: ")) << told;
  EXPECT_NE(told.find(" C=RCOMB"), told.npos) << told;
  EXPECT_NE(told.find("WORD.png"), told.npos) << told;

  // A place that is not a pair of numbers is a mistake in the command line, which ends with 2,
  // while a file that cannot be read ends with 1.
  run("--explain here page.png", status);
  EXPECT_EQ(status, 2);
  unsetenv("ZENK_DEBUG_DIR");
}

TEST_F(ReadpageTest, TellsOfFilesForDevelopersThatCannotBeWritten) {
  write_page("page.tif");
  // Each of these settings takes a file name. They are pointed into a folder that does not exist,
  // so opening them for writing must fail.
  const char* const files[] = {"save_bwimage",    "_save_pparseinputtiff", "_save_image_file_in_cot",
                               "_save_txtS",      "_save_postprocbinzone", "_save_outline_tree_in_decomp_image",
                               "_save_tiffclump", "_save_outline_tree",    "save_lines_vote",
                               "_save_linesthr",  "page_saveallruntest",   "debugLogFname"};
  std::string settings;
  // The loop variable is a std::string, made from the literal, so that + joins text. One round
  // adds "--set save_bwimage=missing/save_bwimage " with a space at its end, so the page's name
  // can follow directly.
  for (const std::string file : files) settings += "--set " + file + "=missing/" + file + ' ';
  int status = 0;
  const std::string told = run(settings + "page.tif", status);
  // The page itself was read, so files that could not be written do not count as a failure.
  EXPECT_EQ(status, 0);
  for (const std::string file : files) {
    const std::string line = "missing/" + file + ": cannot be written\n";
    const std::size_t at = told.find(line);
    EXPECT_NE(at, told.npos) << file;
    // The second search starts one past the first hit. If there was none, npos + 1 wraps to 0 and
    // the search again finds nothing, so a missing line is reported once.
    EXPECT_EQ(told.find(line, at + 1), told.npos) << file << " is told twice";
  }
}

TEST_F(ReadpageTest, BadFilesGetALineEachAndDoNotStopTheOthers) {
  write_page("good.tif");
  const std::string whole = read("good.tif");
  write("cut.tif", whole.substr(0, whole.size() / 2));
  write("empty.tif", "");
  write("text.png", "no picture at all\n");
  // Content from before shows whether a run in which no file could be read leaves the output
  // alone.
  write("out.zones", "from an earlier run\n");

  int status = 0;
  // The last argument, the dot, is the test's folder itself, since run() changes into it.
  const std::string bad = run("--zones out.zones missing.tif cut.tif empty.tif text.png .", status);
  EXPECT_EQ(status, 1);
  // Five bad files and five line ends: one message for each and no text of a page between them.
  EXPECT_EQ(std::count(bad.begin(), bad.end(), '\n'), 5) << bad;
  for (const char* line : {"readpage: missing.tif: No such file", "readpage: cut.tif: no image",
                           "readpage: empty.tif: is empty", "readpage: text.png: no image", "readpage: .: is a folder"})
    EXPECT_NE(bad.find(line), std::string::npos) << line << " in\n" << bad;
  EXPECT_EQ(read("out.zones"), "from an earlier run\n");

  // The bad file comes first, so the picture proves that the good one was still read, though the
  // status stays 1.
  run("--picture out.png missing.tif good.tif", status);
  EXPECT_EQ(status, 1);
  EXPECT_TRUE(fs::exists(folder_ / "out.png"));
}

// The text of a coarse scan is found in several readings: layers must not stop them.
TEST_F(ReadpageTest, WritesLayersBesideTheSameText) {
  write_page("stripes.tif");
  const std::string drawn = (folder_ / "page.png").string() + " --dpi 150 --darkness .25 --grey --specks .3";
  ASSERT_EQ(std::system((ZENK_BIN "/draw_page report " + drawn + " > /dev/null").c_str()), 0);
  for (const char* page : {"stripes.tif", "page.png"}) {
    int status = 0;
    const std::string text = run(page, status);
    // This run overwrites the status of the plain one, so the check below is about the run with
    // layers. Both must print the same text.
    EXPECT_EQ(run(std::string("--layers out.pdf ") + page, status), text);
    EXPECT_EQ(status, 0);
    const std::string pdf = read("out.pdf");
    EXPECT_EQ(pdf.substr(0, 5), "%PDF-");
    // The filter's name stands uncompressed in the dictionary of an image, so a plain search finds
    // it without parsing the PDF.
    EXPECT_NE(pdf.find("/CCITTFaxDecode"), pdf.npos);
    // Without this, the second page could pass on the file left by the first.
    fs::remove(folder_ / "out.pdf");
  }
}

TEST_F(ReadpageTest, StepsOfAShadeAreNoCells) {
  std::string drawing;
  // Twelve rectangles, 30 wide, touch one another from x = 50 to 410, each a little lighter. Step
  // 3 gives "1 .76 1 rg 140 640 30 24 re f".
  for (int step = 0; step < 12; ++step)
    drawing += "1 ." + std::to_string(70 + 2 * step) + " 1 rg " + std::to_string(50 + 30 * step) + " 640 30 24 re f ";
  // The first line of text lies on the shade. Td moves relative to the start of that line, so the
  // second stands at 646 - 60 = 586, below the shade.
  drawing += "0 g BT /F 16 Tf 54 646 Td (Properties of the document) Tj 0 -60 Td (Below it is white paper.) Tj ET";
  // The file has no cross-reference table, so the objects must be found by their own marks. The
  // length of the stream is taken from the drawing and stays right when that changes.
  write("shade.pdf",
        "%PDF-1.4\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj\n"
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>> "
        "endobj\n4 0 obj <</Length " +
            std::to_string(drawing.size()) + ">> stream\n" + drawing +
            "\nendstream endobj\n5 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>> endobj\n"
            "trailer <</Root 1 0 R>>\n%%EOF\n");
  int status = 0;
  // Edges between the steps taken for cell borders would cut the heading into pieces with wide
  // gaps, as between the cells of a table.
  EXPECT_EQ(run("shade.pdf", status), "Properties of the document\n\nBelow it is white paper.\n\n");
  EXPECT_EQ(status, 0);
}

TEST_F(ReadpageTest, MissingTrainedFilesAreNamed) {
  write_page("good.tif");
  const fs::path data = folder_ / "data";
  fs::create_directory(data);
  // The folder holds links to the real files, so the renaming below moves a link and leaves the
  // program's own data untouched.
  for (const auto& file : fs::directory_iterator(ZENK_BIN "/data"))
    fs::create_symlink(fs::canonical(file.path()), data / file.path().filename());
  ::setenv("ZENK_DATA", data.c_str(), 1);
  struct Row {
    const char *file, *options = "";
  };
  // The last two rows add the option under which their file must be missed.
  for (const Row& row : std::initializer_list<Row>{{"vtdata.bin"},
                                                   {"pcc.bin"},
                                                   {"ocengb.bin"},
                                                   {"cuts.bin"},
                                                   {"wordcuts.bin"},
                                                   {"latin1.shp", "--set orvel_uses_zlv=1 "},
                                                   {"vtgreek.bin", "--language el "}}) {
    // The link is taken away for one run and put back afterwards, so each row runs with exactly
    // one file missing.
    fs::rename(data / row.file, folder_ / "taken");
    int status = 0;
    const std::string text = run(std::string(row.options) + "good.tif", status);
    EXPECT_EQ(status, 1) << row.file;
    EXPECT_NE(text.find((data / row.file).string()), std::string::npos) << text;
    fs::rename(folder_ / "taken", data / row.file);
  }
  ::unsetenv("ZENK_DATA");
}

TEST_F(ReadpageTest, ThresholdsByName) {
  int status = 0;
  // A misspelt name must be answered with the right one. The page x.tif does not exist, but the
  // status 2 shows that the settings are judged first.
  EXPECT_NE(run("--set titel_on=1 x.tif", status).find("title_on"), std::string::npos);
  EXPECT_EQ(status, 2);
  EXPECT_NE(run("--set title_on=often x.tif", status).find("is no value"), std::string::npos);
  EXPECT_EQ(status, 2);
  EXPECT_NE(run("--set arg_p=none.xy x.tif", status).find("none.xy cannot be read"), std::string::npos);
  EXPECT_EQ(status, 2);
  // With a valid setting the program gets as far as the file, and the status changes to 1.
  EXPECT_NE(run("--set title_on=0 x.tif", status).find("x.tif: No such file"), std::string::npos);
  EXPECT_EQ(status, 1);
}

// A heading, a shaded table, a rule, a picture and some text, as programs draw them.
TEST_F(ReadpageTest, ReadsADrawnPage) {
  std::string drawing = "BT /F 20 Tf 60 740 Td (The old harbour) Tj ET 60 725 300 1 re f\n";
  drawing += ".8 .9 .7 rg 60 660 300 30 re f 0 g 1 w\n";
  // Four horizontal and three vertical lines make a grid of three rows and two columns, with the
  // shade behind its top row.
  for (const int y : {600, 630, 660, 690})
    drawing += "60 " + std::to_string(y) + " m 360 " + std::to_string(y) + " l S\n";
  for (const int x : {60, 210, 360}) drawing += std::to_string(x) + " 600 m " + std::to_string(x) + " 690 l S\n";
  // Even cells go left, odd ones right, and each pair moves down by 30: cell 3 stands at x = 70 +
  // 150 = 220 and y = 670 - 30 = 640.
  for (int cell = 0; cell < 6; ++cell)
    drawing += "BT /F 12 Tf " + std::to_string(70 + cell % 2 * 150) + ' ' + std::to_string(670 - cell / 2 * 30) +
               " Td (cell " + std::to_string(cell) + ") Tj ET\n";
  drawing += "q 200 0 0 150 60 420 cm /I Do Q\n";
  for (int line = 0; line < 6; ++line)
    drawing +=
        "BT /F 12 Tf 60 " + std::to_string(380 - 15 * line) + " Td (boats and nets lie on the quay in winter) Tj ET\n";
  // Two small pictures stand within a line of text, one after "press" and one after "twice or".
  drawing +=
      "BT /F 12 Tf 60 290 Td (press) Tj 50 0 Td (twice or) Tj ET q 12 0 0 12 94 288 cm /I Do Q q 12 0 0 12 158 288 cm "
      "/I Do Q\n";
  std::string pixels;
  // The product is taken modulo 180 before 40 is added, so the greys lie between 40 and 219; i = 1
  // gives 40 + 179 = 219. The 40 * 30 bytes must match the /Length 1200 below.
  for (int i = 0; i < 40 * 30; ++i) pixels += static_cast<char>(40 + i * 7919 % 180);
  write("page.pdf",
        "%PDF-1.4\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n"
        "2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj\n"
        "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 420 800]/Contents 4 0 R/Resources"
        "<</Font<</F 5 0 R>>/XObject<</I 6 0 R>>>>>> endobj\n"
        "4 0 obj <</Length " +
            std::to_string(drawing.size()) + ">> stream\n" + drawing +
            "\nendstream endobj\n"
            "5 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> endobj\n"
            "6 0 obj <</Type/XObject/Subtype/Image/Width 40/Height 30/ColorSpace/DeviceGray/BitsPerComponent 8"
            "/Length 1200>> stream\n" +
            pixels + "\nendstream endobj\ntrailer <</Root 1 0 R>>\n%%EOF\n");
  int status = 0;
  const std::string text = run("--zones zones --rules rules page.pdf", status);
  EXPECT_EQ(status, 0);
  // Everything before the first line of running text is compared, so neither the rule nor the
  // picture may leave a trace there.
  EXPECT_EQ(text.substr(0, text.find("boats")),
            "The old harbour\n\ncell 0    cell 1\ncell 2    cell 3\ncell 4    cell 5\n\n");
  // U+FFFC is the object replacement character, which holds the place of each small picture in the
  // line.
  EXPECT_NE(text.find("\npress \uFFFC twice or \uFFFC\n"), text.npos) << text;
  std::string kinds;
  std::istringstream zones(read("zones"));
  // Words that begin with a letter are the kinds of the zones; the numbers are skipped. The small
  // pictures must not appear as Graphic zones of their own.
  for (std::string part; zones >> part;)
    if (std::isalpha(static_cast<unsigned char>(part[0]))) kinds += part + ' ';
  EXPECT_EQ(kinds, "Text Table Graphic Text ");
  EXPECT_EQ(read("rules").substr(0, 5), "rule ");
}

}  // namespace
}  // namespace zenk
