// PDF files become pages, and their letters the text of these.
#include <gtest/gtest.h>
#include <leptonica/allheaders.h>

#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "host/base/threshold.h"
#include "host/page/pdf_info.h"
#include "host/pdf/letter_sources.h"
#include "host/pdf/line_direction.h"
#include "host/pdf/pdf_file.h"
#include "host/pdf/pdf_text.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

// A file with one page for each drawing. It has no table of its objects: whoever opens it makes one, as for damaged
// files.
std::string pdf_of(const std::vector<std::string>& drawings, const std::string& image = "") {
  // Objects 1 to 3 are the catalog, the list of pages and the font; `image` may bring object 4.
  // Page i is object 10 + 2i and its contents are 11 + 2i, so the second page has 12 and 13.
  std::string kids, objects;
  for (std::size_t i = 0; i < drawings.size(); ++i) {
    const std::string page = std::to_string(10 + 2 * i), content = std::to_string(11 + 2 * i);
    kids += page + " 0 R ";
    // 300 x 200 points are 1250 x 833 pixels at 300 dpi, the size the tests use for a zone that
    // covers the page. PDF counts y from the bottom, zones count it from the top.
    objects += page + " 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents " + content +
               " 0 R/Resources<</Font<</F 3 0 R>>/XObject<</I 4 0 R>>/Pattern<</P 5 0 R>>>>>> endobj\n" + content +
               " 0 obj <</Length " + std::to_string(drawings[i].size()) + ">> stream\n" + drawings[i] +
               "\nendstream endobj\n";
  }
  return "%PDF-1.4\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Kids[" + kids + "]/Count " +
         std::to_string(drawings.size()) +
         ">> endobj\n3 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> endobj\n" + image + objects +
         "trailer <</Root 1 0 R>>\n%%EOF\n";
}

std::string jpeg_of_dots(i32 width, i32 height) {
  PIX* pix = pixCreate(width, height, 8);
  // Values that change from pixel to pixel spread the JPEG data over all rows, so that half of the
  // file lacks a good part of the picture.
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x) pixSetPixel(pix, x, y, static_cast<l_uint32>(x * y % 251));
  l_uint8* bytes = nullptr;
  std::size_t size = 0;
  EXPECT_EQ(pixWriteMemJpeg(&bytes, &size, pix, 75, 0), 0);
  // The string takes a copy, since the buffer belongs to Leptonica's allocator and is freed with
  // lept_free.
  std::string jpeg(reinterpret_cast<const char*>(bytes), size);
  lept_free(bytes);
  pixDestroy(&pix);
  return jpeg;
}

class PdfFileTest : public testing::Test {
 protected:
  std::string write(const std::string& bytes) const {
    // The stream is a temporary and closes at the end of this statement, so the file is complete
    // when its path is returned. Each call replaces the file of the call before.
    std::ofstream(folder_.file("file.pdf"), std::ios::binary) << bytes;
    return folder_.file("file.pdf");
  }
  // The text of the first page, whose only zone is `zone`, in 300ths of an inch.
  std::string text(const std::string& drawing, tagRECT zone, const std::vector<CZone>& user_zones = {},
                   bool reads_them_alone = false) const {
    PDF_FILE file(write(pdf_of({drawing})));
    std::unique_ptr<CPage> page;
    // No case expects these words, so a page that fails to load or counts as a mere picture shows
    // up in the comparison.
    if (file.load_page(0, {}, page) != ERR_OK || !page->isTextualPdf()) return "no text";
    CZone text_zone;
    // The zone's outline and its list of rectangles are set by hand and have to agree.
    text_zone.rect = zone, text_zone.rects = {zone};
    page->InsertOCRZone(0, text_zone);
    constexpr u32 USER_ZONES_ONLY = 0x10101;
    if (reads_them_alone) page->SetPageDescriptor(USER_ZONES_ONLY);
    for (const CZone& user_zone : user_zones) page->InsertUserZone(page->UserZoneCount(), user_zone);
    // Has to come last: it fills the page's letters from those of the file, by the zones and the
    // descriptor set above.
    put_pdf_text(*page);
    return page->GetLetters().Text();
  }

  TEMPORARY_FOLDER folder_;
};

TEST_F(PdfFileTest, PutsItsTextIntoTheZones) {
  constexpr tagRECT PAGE{0, 0, 1250, 833};
  // Numbers in a TJ array move back by thousandths of the font size. At 12 points -600 opens 7.2
  // points, a space, while 30 closes 0.36. With 4 Tc each letter is followed by 4 points, which
  // 333 takes back; only between "two" and "words" is that number left out, and so the room
  // remains.
  const struct {
    const char *what, *drawing, *text;
  } cases[] = {
      {"lines by their place, whatever comes first", "BT /F 12 Tf 20 100 Td (below) Tj 0 40 Td (two words) Tj ET",
       "two words\nbelow\n"},
      {"letters apart without a space between them", "BT /F 12 Tf 20 100 Td [(one)-600(two)30(fold)] TJ ET",
       "one twofold\n"},
      {"room behind each letter that is taken back within words",
       "BT /F 12 Tf 4 Tc 20 100 Td [(t)333(w)333(o)(w)333(o)333(r)333(d)333(s)] TJ ET", "two words\n"},
      {"letters that are spaced out", "BT /F 12 Tf 4 Tc 20 100 Td (one) Tj ET", "one\n"},
      {"bold by setting it twice", "BT /F 12 Tf 20 100 Td (all) Tj ET BT /F 12 Tf 20.2 100 Td (all) Tj ET", "all\n"},
      {"a raised mark", "BT /F 12 Tf 20 100 Td (note) Tj /F 7 Tf 5 Ts (1) Tj ET", "note1\n"},
      {"the mark of a note before its text", "BT /F 7 Tf 5 Ts 20 100 Td (1) Tj /F 12 Tf 0 Ts (See) Tj ET", "1 See\n"},
      {"an accent set over its letter", "BT /F 12 Tf 20 100 Td (g) Tj (\\302) Tj 1 0 0 1 26.7 100 Tm (ete) Tj ET",
       "g\u00E9te\n"},
      {"what cannot be seen", "BT /F 12 Tf 20 100 Td (seen) Tj 3 Tr ( hidden) Tj ET", "seen\n"},
  };
  for (const auto& c : cases) {
    const std::string found = text(c.drawing, PAGE);
    // Compares up to the first empty line and keeps one line break. Without an empty line npos + 1
    // is 0 and the result is empty, which fails too.
    EXPECT_EQ(found.substr(0, found.find("\n\n") + 1), c.text) << c.what;
  }
}

TEST_F(PdfFileTest, FontsMayHideWhatTheirCodesMean) {
  // Gives each letter the character the file claims for it and the code it has in its font, and
  // returns the text after mending. `known` and `codes` go in step, so `known` must not be the
  // shorter one.
  const auto mended = [](std::u32string_view known, std::string_view codes, bool is_drawing) {
    std::vector<PDF_LETTER> letters;
    std::vector<LETTER_SOURCE> sources;
    for (std::size_t i = 0; i < codes.size(); ++i) {
      // Letters start every 10 units and leave gaps of 1.5 and 0 by turns. Compared with the
      // stated size of 0.1 even the small gap would be huge.
      const f32 x = 10 * static_cast<f32>(i), width = i % 2 ? 10 : 8.5f;
      letters.push_back({.x = x, .next_x = x + width, .size = 0.1f, .code = known[i]});
      sources.push_back({.font = 1, .code = static_cast<u8>(codes[i]), .is_drawing = is_drawing});
    }
    // The two lists go together by index: the source at i describes the letter at i.
    mend_letters(letters, sources);
    std::u32string text;
    for (const PDF_LETTER& letter : letters) text += static_cast<char32_t>(letter.code);
    // The factor is a bool: drawn letters must end up larger than 10 despite the 0.1 they came
    // with, all others merely above 0.
    EXPECT_GT(letters.front().size, 10 * is_drawing) << "the unit of drawn letters says nothing";
    return text;
  };
  // One unknown code becomes the two letters "fi", so 11 codes give 12 characters. The code that
  // stands for them also tells the encoding of the whole font, in which the backslash and the
  // straight quote are curly quotes.
  EXPECT_EQ(mended(U"de\uFFFDned\\all\"",
                   "de\x0C"
                   "ned\\all\"",
                   true),
            U"defined\u201Call\u201D");
  // With the ligature at 0x1C instead, the encoding is one in which the backslash means itself and
  // must be left alone.
  EXPECT_EQ(mended(U"de\uFFFDned\\all",
                   "de\x1C"
                   "ned\\all",
                   true),
            U"defined\\all")
      << "another encoding of TeX";
  // The same codes in a font that is not drawn are no evidence, so the unknown letter stays
  // unknown.
  EXPECT_EQ(mended(U"de\uFFFDned",
                   "de\x0C"
                   "ned",
                   false),
            U"de\uFFFDned");
  // Cyrillic letters of Windows-1251 taken for Latin ones: each is 0x350 too low, as 0xEA for
  // 0x43A. The codes are all alike, so only the characters themselves can give this away.
  EXPECT_EQ(
      mended(U"\u00EA\u00EE\u00F0\u00EE\u00E2\u00E0\u00E8\u00EC\u00EE\u00EB\u00EE\u00EA\u00EE", "kkkkkkkkkkkkk", false),
      U"\u043A\u043E\u0440\u043E\u0432\u0430\u0438\u043C\u043E\u043B\u043E\u043A\u043E");
}

TEST_F(PdfFileTest, FontsMayTellNothingButTheirGlyphs) {
  std::vector<PDF_LETTER> letters;
  std::vector<LETTER_SOURCE> sources;
  // Glyph numbers that lie 29 below ASCII: Q is 81, and 81 + 29 = 110 is n. Number 3 becomes 32,
  // the space.
  for (const char code : std::string_view("QH\x03SDV\x03UHPSOLU")) {
    letters.push_back({.size = 10, .code = code == 3 ? UNKNOWN_LETTER : static_cast<u32>(code)});
    sources.push_back({.code = static_cast<u32>(code), .is_glyph = true});
  }
  mend_letters(letters, sources);
  std::string text;
  for (const PDF_LETTER& letter : letters) {
    // The glyph of a space is not kept as a letter; it leaves a mark on the letter that follows.
    if (letter.behind_space) text += ' ';
    text += static_cast<char>(letter.code);
  }
  EXPECT_EQ(text, "ne pas remplir");
}

TEST_F(PdfFileTest, TextOutsideTheZonesIsNotLost) {
  // The baselines lie 30 and 150 points below the top, at pixels 125 and 625. The zone ends at
  // 250, so the second line is in none and has to get a place of its own after the first.
  const std::string drawing = "BT /F 12 Tf 20 170 Td (inside) Tj 0 -120 Td (left over) Tj ET";
  EXPECT_EQ(text(drawing, {0, 0, 1250, 250}), "inside\n\nleft over\n\n");
}

TEST_F(PdfFileTest, TheUsersZonesKeepTextOut) {
  const auto zone = [](i32 type, tagRECT area) {
    CZone result;
    result.type = type;
    result.AddRect(area.left, area.top, area.right, area.bottom);
    return result;
  };
  constexpr tagRECT PAGE{0, 0, 1250, 833};
  // The last one runs through the lower line: the middle of its small letters lies in it, that of its tall ones does
  // not.
  constexpr tagRECT LOWER{0, 370, 1250, 833}, THROUGH_LINE{0, 402, 1250, 833};
  // The baselines are at pixels 250 and 417 from the top, so LOWER, which starts at 370, takes in
  // the whole second line and nothing of the first.
  const char* const lines = "BT /F 12 Tf 20 140 Td (one two) Tj 0 -40 Td (play along) Tj ET";
  // A zone of the user's that is ignored or a picture takes text away, but a text zone on top of a
  // picture gives it back. A line goes by where most of it lies. In the last case the descriptor
  // turns this round: what lies in no user zone is left out.
  const struct {
    const char* what;
    std::vector<CZone> zones;
    const char* text;
    bool reads_them_alone = false;
  } cases[] = {
      {"ignored", {zone(WT_IGNORE, LOWER)}, "one two\n"},
      {"a picture", {zone(WT_GRAPHIC, LOWER)}, "one two\n"},
      {"text", {zone(WT_FLOW, LOWER)}, "one two\nplay along\n"},
      {"less than half of a line", {zone(WT_IGNORE, THROUGH_LINE)}, "one two\nplay along\n"},
      {"text on a picture", {zone(WT_GRAPHIC, PAGE), zone(WT_FLOW, LOWER)}, "play along\n"},
      {"nothing else", {zone(WT_AUTO, LOWER)}, "play along\n", true},
  };
  for (const auto& c : cases) {
    const std::string found = text(lines, PAGE, c.zones, c.reads_them_alone);
    EXPECT_EQ(found.substr(0, found.find("\n\n") + 1), c.text) << c.what;
  }
}

TEST_F(PdfFileTest, TextThatRunsToTheLeftIsReadSo) {
  // The line is given as the eye meets it from left to right, so its first word to be read stands
  // at the end.
  const std::u16string line = u"2 \u05D3\u05D2 \u05D1\u05D0";  // as it stands
  std::u16string text;
  // The result holds places in the line, in the order of reading, and not characters. It is empty
  // when the line can stay as it is.
  for (const i32 place : order_as_read(line)) text += line[static_cast<std::size_t>(place)];
  EXPECT_EQ(text, u"\u05D0\u05D1 \u05D2\u05D3 2");
  EXPECT_TRUE(order_as_read(u"from left to right").empty());
}

TEST_F(PdfFileTest, LinesThatTheFileSetsInOneGoStayWhole) {
  // All cases have text at the same two places and differ in how the file sets it. Where it goes
  // from the left part straight to the right one, the row is one line; where it finishes the left
  // column first, the columns stay apart.
  const struct {
    const char *what, *drawing, *text;
  } cases[] = {
      {"entries and their numbers",
       "BT /F 10 Tf 20 170 Td (A river) Tj ( . . . . .) Tj 200 0 Td (7) Tj -200 -20 Td (A bridge) Tj 200 0 Td (12) Tj "
       "ET",
       "A river . . . . . 7\nA bridge 12\n\n"},
      {"dots that lead to more than a number",
       "BT /F 10 Tf 20 170 Td (A river) Tj ( . . . . .) Tj 200 0 Td (and all its arms) Tj ET",
       "A river . . . . . and all its arms\n\n"},
      {"columns",
       "BT /F 10 Tf 20 170 Td (A river) Tj 0 -20 Td (A bridge) Tj 200 20 Td (A mill) Tj 0 -20 Td (A boat) Tj ET",
       "A river\nA bridge\n\nA mill\nA boat\n\n"},
      {"a line below two columns",
       "BT /F 10 Tf 20 170 Td (A river) Tj 200 0 Td (A mill) Tj -200 -20 Td (Below both of them there is one long line "
       "of "
       "text) Tj ET",
       "A river A mill\nBelow both of them there is one long line of text\n\n"},
  };
  for (const auto& c : cases) {
    PDF_FILE file(write(pdf_of({c.drawing})));
    std::unique_ptr<CPage> page;
    ASSERT_EQ(file.load_page(0, {}, page), ERR_OK);
    // Text at 20 points starts at pixel 83 and text at 220 points at 917, so each row begins in
    // one zone and goes on in the other. The zones alone would always split it.
    for (const tagRECT rect : {tagRECT{60, 80, 300, 250}, {900, 80, 1100, 250}}) {
      CZone zone;
      zone.SetRects({&rect, 1});
      page->InsertOCRZone(page->OCRZoneCount(), zone);
    }
    put_pdf_text(*page);
    EXPECT_EQ(page->GetLetters().Text(), c.text) << c.what;
  }
}

TEST_F(PdfFileTest, ThePageKeepsWhatTheFileSays) {
  // The matrix 0 1 -1 0 turns the last letter by a quarter to the left. Of the three drawings, the
  // stroke and the bar 2 points high count as rules, and the box 20 points high does not.
  PDF_FILE file(
      write(pdf_of({"BT /F 12 Tf 20 100 Td (ab) Tj ET BT /F 12 Tf 0 1 -1 0 280 20 Tm (c) Tj ET "
                    "1 w 20 95 m 120 95 l S 20 50 100 2 re f 20 10 100 20 re f"})));
  std::unique_ptr<CPage> page;
  ASSERT_EQ(file.load_page(0, {}, page), ERR_OK);
  ASSERT_TRUE(page->isTextualPdf());
  EXPECT_EQ(page->GetPdfGraphicsMode(), 0);
  const std::vector<LETTER>& letters = page->GetPdfLetters()->letters();
  ASSERT_EQ(letters.size(), 3u);
  EXPECT_EQ(letters[0].code, 'a');
  // Only one letter of three is turned, so the page stays upright and the turn is a mark on that
  // letter.
  EXPECT_EQ(letters[0].marks & MARK_DIRECTION, 0);
  EXPECT_EQ(letters[2].marks & MARK_DIRECTION, MARK_TURNED_LEFT);
  // The integer division gives 83 for 83.3, which the tolerance takes in along with the room at
  // the letter's side.
  EXPECT_NEAR(letters[0].left, 20 * 300 / 72, 5);
  EXPECT_EQ(page->GetPdfInfo()->rules.size(), 2u) << "a line and a thin bar, and no box";
  // A page that came from no PDF file answers -1 for its mode, not the 0 of a page that did.
  EXPECT_FALSE(CPage().isTextualPdf());
  EXPECT_EQ(CPage().GetPdfGraphicsMode(), -1);
}

TEST_F(PdfFileTest, TurnsPagesWhoseLinesRunUp) {
  // Here all the text runs up the page, so the page itself is turned.
  PDF_FILE file(write(pdf_of({"BT /F 12 Tf 0 1 -1 0 100 20 Tm (upwards) Tj ET"})));
  std::unique_ptr<CPage> page;
  ASSERT_EQ(file.load_page(0, {}, page), ERR_OK);
  ASSERT_TRUE(page->isTextualPdf());
  const PDF_LETTER &first = page->GetPdfInfo()->letters.front(), &last = page->GetPdfInfo()->letters.back();
  // After the turn the letters follow each other to the right on one baseline.
  EXPECT_GT(last.x, first.x);
  EXPECT_FLOAT_EQ(last.y, first.y);
}

TEST_F(PdfFileTest, AScanComesWithItsOwnPixels) {
  // One byte for each gray pixel makes 240000, the length given in the image below.
  const std::string pixels(600 * 400, '\xF0');
  const std::string image =
      "4 0 obj <</Type/XObject/Subtype/Image/Width 600/Height 400/ColorSpace/DeviceGray"
      "/BitsPerComponent 8/Length 240000>> stream\n" +
      pixels + "\nendstream endobj\n";
  // The image fills the whole page, and mode 3 draws the text without ink. Such text must not make
  // the page a textual one.
  PDF_FILE file(write(pdf_of({"q 300 0 0 200 0 0 cm /I Do Q BT /F 12 Tf 3 Tr 20 100 Td (hidden) Tj ET"}, image)));
  std::unique_ptr<CPage> page;
  ASSERT_EQ(file.load_page(0, {}, page), ERR_OK);
  EXPECT_FALSE(page->isTextualPdf());
  // The size is that of the image, 600 x 400, not the 1250 x 833 that the page would have at 300
  // dpi.
  EXPECT_EQ(page->original_size.cx, 600);
  EXPECT_EQ(page->original_size.cy, 400);
  CImage scan;
  EXPECT_EQ(file.load_scan(0, scan), ERR_OK);
  ASSERT_EQ(scan.width, 600);
  // The last pixel of the last row is right only if all rows were read at their full length.
  EXPECT_EQ(scan.GetPixel(599, 399), 0xF0u);
}

TEST_F(PdfFileTest, DamagedFilesEndWithAReason) {
  const std::string whole = pdf_of({"BT /F 12 Tf 20 100 Td (text) Tj ET", "BT ET"});
  EXPECT_EQ(PDF_FILE(write(whole)).pages(), 2);
  // The first has nothing but its header. The second breaks off after the catalog, within the list
  // of pages. The third has lost its beginning, and with it the catalog that its trailer still
  // names.
  for (const std::string& bytes : {std::string("%PDF-1.4\n"), whole.substr(0, 60), whole.substr(400)}) {
    const PDF_FILE file(write(bytes));
    EXPECT_EQ(file.pages(), 0);
    EXPECT_FALSE(file.problem().empty());
  }
  EXPECT_EQ(PDF_FILE(folder_.file("missing.pdf")).pages(), 0);

  // Drawing all rows of the picture would take a minute, and all tiles of the pattern a day.
  const std::string endless =
      "4 0 obj <</Type/XObject/Subtype/Image/ImageMask true/Width 31/Height 2147483647"
      "/BitsPerComponent 1/Length 4>> stream\nrows\nendstream endobj\n";
  std::string short_picture = endless;
  // The 1 is filled up with spaces to ten characters, and the file keeps its length.
  short_picture.replace(short_picture.find("2147483647"), 10, "1         ");
  // The first picture has over two billion rows to be drawn on 60 points. The second has a single
  // row, but its matrix slants it so steeply that it spans as many points.
  const struct {
    std::string matrix, image;
  } pictures[] = {{"60 0 0 60", endless}, {"60 2147483647 0 60", short_picture}};
  for (const auto& [matrix, image] : pictures) {
    const std::string drawing =
        "q " + matrix + " 20 20 cm /I Do Q /Pattern cs /P scn 0 0 90 90 re f BT /F 12 Tf 20 100 Td (text) Tj ET";
    PDF_FILE file(write(pdf_of({drawing}, image)));
    std::unique_ptr<CPage> page;
    // The load has to come back, and without an error; what is drawn does not matter.
    EXPECT_EQ(file.load_page(0, {}, page), ERR_OK) << matrix;
  }
}

TEST_F(PdfFileTest, TellsOfDamagedPages) {
  const std::string text = "BT /F 12 Tf 20 100 Td (text) Tj ET";
  // The eight bytes of "no codes" agree with the stated length, so the object itself is sound and
  // only the fax decoder can fail.
  const std::string bad_fax =
      "4 0 obj <</Type/XObject/Subtype/Image/Width 600/Height 400/ColorSpace/DeviceGray/BitsPerComponent 1"
      "/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns 600/Rows 400>>/Length 8>> stream\nno codes\nendstream "
      "endobj\n";
  std::string without_contents = pdf_of({text});
  // The new name is as long as the old one, and the page is a proper object that has no contents.
  without_contents.replace(without_contents.find("/Contents"), 9, "/Kontents");
  std::string many_states;
  for (int i = 0; i < 20'000; ++i) many_states += "q ";
  const std::string photo = jpeg_of_dots(600, 400);
  const std::string half_photo = photo.substr(0, photo.size() / 2);
  // At the full height of 180 the scan leaves a margin of 10 points all round, at 60 it covers
  // only the lower part of the page. The length given is that of the bytes passed in, so half a
  // photo is still a proper stream and only its decoder can miss the rest.
  const auto page_of_scan = [](const std::string& jpeg, const std::string& rest, int height = 180) {
    return pdf_of({"q 280 0 0 " + std::to_string(height) + " 10 10 cm /I Do Q " + rest},
                  "4 0 obj <</Type/XObject/Subtype/Image/Width 600/Height 400/ColorSpace/DeviceGray/BitsPerComponent 8"
                  "/Filter/DCTDecode/Length " +
                      std::to_string(jpeg.size()) + ">> stream\n" + jpeg + "\nendstream endobj\n");
  };
  const struct {
    const char* what;
    std::string file;
    bool is_damaged;
  } cases[] = {
      {"a photographed page with a margin", page_of_scan(photo, ""), false},
      {"half of one", page_of_scan(half_photo, ""), true},
      {"half of one, with a stamp", page_of_scan(half_photo, text), true},
      {"half of one on a part of the page", page_of_scan(half_photo, "", 60), true},
      {"the same whole", page_of_scan(photo, "", 60), false},
      {"a sound page", pdf_of({text}), false},
      {"a blank page", pdf_of({""}), false},
      {"pixels that cannot be unpacked", pdf_of({"q 300 0 0 200 0 0 cm /I Do Q"}, bad_fax), true},
      {"operators that are none", pdf_of({text + " (te) Tx"}), true},
      {"a page whose contents are lost", without_contents, true},
      {"states that are saved and never restored", pdf_of({text + many_states}), true},
  };
  for (const auto& c : cases) {
    PDF_FILE file(write(c.file));
    std::unique_ptr<CPage> page;
    LoadReport report;
    // Damage is no error of the load: the page comes back with what could be read, and the report
    // tells of the rest.
    ASSERT_EQ(file.load_page(0, {}, page, &report), ERR_OK) << c.what;
    EXPECT_EQ(report.codec_errors > 0, c.is_damaged) << c.what;
  }
}

TEST_F(PdfFileTest, PagesThatTakeTooLongToDrawKeepTheirText) {
  // The setting outlives the page and the file, so the destructor sets it to 10 again however the
  // test ends. Otherwise later tests would draw without time as well.
  struct NO_TIME {
    NO_TIME() { set_value("pdf_drawing_seconds", "0"); }
    ~NO_TIME() { set_value("pdf_drawing_seconds", "10"); }
  } no_time;
  const std::string area = "0 0 300 90 re f ";
  EXPECT_EQ(text(area + "BT /F 12 Tf 20 100 Td (text) Tj ET", {0, 0, 1250, 833}), "text\n\n");

  const struct {
    std::string drawing;
    // Text makes up for drawings that were not finished in time. A page with nothing but drawings
    // has nothing to show, so the load fails.
    RECERR error;
  } cases[] = {{area + "BT /F 12 Tf 20 100 Td (text) Tj ET", ERR_OK}, {area, ERR_TIMEOUT}};
  for (const auto& c : cases) {
    PDF_FILE file(write(pdf_of({c.drawing})));
    std::unique_ptr<CPage> page;
    LoadReport report;
    EXPECT_EQ(file.load_page(0, {}, page, &report), c.error) << c.drawing;
    // Lacking drawings are reported only for a page that was delivered, not along with the
    // timeout.
    EXPECT_EQ(report.lacks_drawings, c.error == ERR_OK) << c.drawing;
  }
}

}  // namespace
}  // namespace zenk
