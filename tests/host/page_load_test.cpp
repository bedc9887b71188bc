// Loads drawn pages as files of every kind, and damaged copies of them.
#include "host/loading/page_load.h"
#include "drawn/drawn_page.h"

#include <gtest/gtest.h>
#include <leptonica/allheaders.h>
#include <sys/resource.h>
#include <tiffio.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <random>

#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"
#include "host/scan/rough_edges.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

// pixDestroy clears the pointer whose address it gets, here the parameter, and drops one
// reference, so a clone may share its pixels with another Pix.
struct PixDeleter {
  void operator()(PIX* pix) const { pixDestroy(&pix); }
};
using Pix = std::unique_ptr<PIX, PixDeleter>;

void fill(PIX* pix, i32 left, i32 top, i32 width, i32 height) {
  pixRasterop(pix, left, top, width, height, PIX_SET, nullptr, 0, 0);
}

// Four squares near the corners, larger than anything else on the page: the places that the tests follow.
constexpr f64 MARK_INCHES = 0.4;

// A page of 4 by 5 inches with lines of letter-like strokes, at any resolution. 1 bit.
Pix drawn_page(i32 dpi) {
  // Everything is placed in inches and rounded to pixels here, so the page looks alike at each
  // resolution: a mark of 0.4 inch is 120 pixels at 300 dpi and 30 at 75.
  const auto dots = [dpi](f64 inches) { return static_cast<i32>(std::lround(inches * dpi)); };
  Pix pix(pixCreate(dots(4), dots(5), 1));
  pixSetResolution(pix.get(), dpi, dpi);
  for (f64 x : {0.3, 3.3})
    for (f64 y : {0.2, 4.3}) fill(pix.get(), dots(x), dots(y), dots(MARK_INCHES), dots(MARK_INCHES));
  // The standard fixes what this generator yields, so the seed draws the same letters on each run.
  std::minstd_rand random(7);
  for (f64 y = 0.8; y < 4.1; y += 0.17)
    for (f64 x = 0.4; x < 3.6; x += 0.07) {
      // The remainders choose the shape: 0 of 6 is a gap, 3 of 6 a stem that rises by 0.03 inch,
      // and an odd number adds a second stem on the right. So 9 draws a tall letter with two
      // stems, and 4 a short one with one.
      const u32 letter = static_cast<u32>(random()) >> 4;
      if (letter % 6 == 0) continue;  // the space between words
      const f64 top = letter % 3 == 0 ? y - 0.03 : y;
      fill(pix.get(), dots(x), dots(top), dots(0.015), dots(y + 0.07 - top));
      fill(pix.get(), dots(x), dots(y + 0.055), dots(0.05), dots(0.015));
      if (letter % 2) fill(pix.get(), dots(x + 0.035), dots(y), dots(0.015), dots(0.07));
    }
  return pix;
}

// Grey paper that darkens from one corner to the other, under grey ink.
Pix on_uneven_paper(const Pix& bw) {
  Pix grey(pixConvert1To8(nullptr, bw.get(), 255, 0));
  for (i32 y = 0; y < pixGetHeight(grey.get()); ++y)
    for (i32 x = 0; x < pixGetWidth(grey.get()); ++x) {
      l_uint32 value = 0;
      pixGetPixel(grey.get(), x, y, &value);
      // The paper falls from 235 at the top left to about 165 at the bottom right, and ink is a
      // quarter of it, from 58 to 41. The lightest ink is thus far darker than the darkest paper.
      const i32 paper = 235 - 70 * (x + y) / (pixGetWidth(grey.get()) + pixGetHeight(grey.get()));
      pixSetPixel(grey.get(), x, y, static_cast<u32>(value ? paper : paper / 4));
    }
  pixCopyResolution(grey.get(), bw.get());
  return grey;
}

Pix turned(const Pix& pix, f64 degrees) {
  Pix result(pixRotate(pix.get(), static_cast<f32>(degrees * M_PI / 180), L_ROTATE_AREA_MAP, L_BRING_IN_WHITE, 0, 0));
  pixCopyResolution(result.get(), pix.get());
  return result;
}

struct Point {
  f64 x, y;
};
// The middles of the four marks, left before right and top before bottom.
std::vector<Point> marks(const std::vector<tagRECT>& boxes, f64 dpi) {
  // A mark is told by its size alone: at 300 dpi its box must be over 108 pixels in both
  // directions and under 144. A letter is at most 30 high, and the upper bound leaves room for the
  // larger box of a tilted mark.
  std::vector<Point> found;
  for (const tagRECT& box : boxes)
    if (std::min(box.width(), box.height()) > 0.9 * MARK_INCHES * dpi &&
        std::max(box.width(), box.height()) < 1.2 * MARK_INCHES * dpi)
      found.push_back({(box.left + box.right) / 2.0, (box.top + box.bottom) / 2.0});
  // Two marks more than an inch apart sideways are ordered by x, others by y. The columns of marks
  // are 3 inches apart, and a slight tilt shifts a column by far less than an inch, so this is a
  // proper order: top left, bottom left, top right, bottom right.
  std::sort(found.begin(), found.end(),
            [dpi](Point a, Point b) { return std::abs(a.x - b.x) > dpi ? a.x < b.x : a.y < b.y; });
  return found;
}
std::vector<tagRECT> component_boxes(PIX* bw) {
  std::vector<tagRECT> result;
  BOXA* boxes = pixConnComp(bw, nullptr, 8);
  for (i32 i = 0; i < boxaGetCount(boxes); ++i) {
    i32 x = 0, y = 0, width = 0, height = 0;
    boxaGetBoxGeometry(boxes, i, &x, &y, &width, &height);
    result.push_back({x, y, x + width, y + height});
  }
  boxaDestroy(&boxes);
  return result;
}

// Tests run side by side.
std::string temporary(const std::string& name) {
  return testing::TempDir() + "page_load_" + std::to_string(::getpid()) + "_" + name;
}

// Each row draws a page, changes it, writes it and loads it again. The marks must then form an
// upright rectangle in the loaded image, and TransPre2Or must lead each of them back to its place
// in the scan. So turning and scaling may move the page only in ways that the transform records.
TEST(PageLoadTest, PagesComeUprightAndDarkOnLight) {
  struct Row {
    const char* name;
    i32 format, dpi;
    bool inverted, colour;
    std::function<Pix(Pix)> change;
  };
  const auto uneven = [](Pix pix) { return turned(on_uneven_paper(pix), 1.5); };
  // The first flag tells whether the ink is lighter than its ground. The share of black does not
  // decide it: the lid around lid.tif makes over two thirds of its 2200 by 2500 pixels black, yet
  // the sheet itself is not inverted.
  const Row rows[] = {
      {"fax.tif", IFF_TIFF_G4, 300, false, false, [](Pix pix) { return turned(pix, -1.5); }},
      {"grey.png", IFF_PNG, 300, false, false, uneven},
      {"dark.tif", IFF_TIFF_LZW, 300, true, false,
       [](Pix pix) { return Pix(pixInvert(nullptr, turned(on_uneven_paper(pix), 1.5).get())); }},
      {"inverted.png", IFF_PNG, 300, true, false, [](Pix pix) { return Pix(pixInvert(nullptr, pix.get())); }},
      {"negative.png", IFF_PNG, 300, true, false,  // of a sheet of grey paper
       [](Pix pix) { return Pix(pixConvert1To8(nullptr, pix.get(), 130, 235)); }},
      {"lid.tif", IFF_TIFF_G4, 300, false, false,
       [](Pix pix) { return Pix(pixAddBorder(pix.get(), 500, 1)); }},  // a sheet on the scanner's black lid
      {"small.png", IFF_PNG, 150, false, false, uneven},
      {"tiny.png", IFF_PNG, 100, false, false, uneven},
      {"coarse.tif", IFF_TIFF_G4, 150, false, false, [](Pix pix) { return turned(pix, 2); }},
      {"fine.tif", IFF_TIFF_G4, 600, false, false, [](Pix pix) { return turned(pix, 1); }},
      {"colour.jpg", IFF_JFIF_JPEG, 300, false, true,
       [&](Pix pix) { return Pix(pixConvert8To32(uneven(std::move(pix)).get())); }},
      {"colour.pnm", IFF_PNM, 300, false, false,
       [&](Pix pix) { return Pix(pixConvert8To32(uneven(std::move(pix)).get())); }},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(row.name);
    const Pix source = row.change(drawn_page(row.dpi));
    pixSetResolution(source.get(), row.dpi, row.dpi);
    const std::string path = temporary(row.name);
    ASSERT_EQ(pixWrite(path.c_str(), source.get(), row.format), 0);
    LoadOptions options;
    options.colour = row.colour;
    // PNM files have no place for a resolution, so the caller must tell it; 0 leaves it to the
    // file.
    options.dpi = row.format == IFF_PNM ? row.dpi : 0;
    std::unique_ptr<CPage> page;
    LoadReport report;
    ASSERT_EQ(LoadPage(path.c_str(), 0, options, page, &report), ERR_OK);
    EXPECT_EQ(CountPages(path.c_str()), 1);
    std::filesystem::remove(path);

    EXPECT_EQ(report.dpi, row.dpi);
    EXPECT_FALSE(report.dpi_assumed);
    EXPECT_EQ(page->GetInversion(), row.inverted);
    EXPECT_EQ(page->GetImage(IMAGE_PDF_INPUT), nullptr);
    const CImage* bw = page->GetImage(IMAGE_OCR);
    ASSERT_NE(bw, nullptr);
    EXPECT_NEAR(bw->x_res, 300, 2);
    EXPECT_EQ(page->GetImgSize(IMAGE_PAGE_PARSE), page->GetImgSize(IMAGE_OCR));
    EXPECT_EQ(page->GetImgSize(IMAGE_PREPROCESSED), page->GetImgSize(IMAGE_OCR));
    // A black and white scan stays at 1 bit. A colour file keeps its 24 bits when the options ask
    // for colour; colour.pnm does not ask and comes out grey.
    EXPECT_EQ(page->GetImage(IMAGE_PREPROCESSED)->bpp, pixGetDepth(source.get()) == 1 ? 1 : row.colour ? 24 : 8);

    const std::vector<Point> on_page = marks(ImageSegmentation(*bw, nullptr), bw->x_res);
    // The left and right marks are 900 pixels apart, so the 3 pixels allowed below are about 0.2
    // degrees; a tilt of 1.5 degrees left in the page would make 24.
    ASSERT_EQ(on_page.size(), 4u);
    EXPECT_NEAR(on_page[0].y, on_page[2].y, 3);  // upright
    EXPECT_NEAR(on_page[0].x, on_page[1].x, 3);
    // The marks of the scan itself, found without the loader.
    Pix scan(pixConvertTo8(source.get(), 0));
    if (row.inverted) scan.reset(pixInvert(nullptr, scan.get()));
    // 110 parts ink from paper in all rows: ink is at most 58, and the darkest paper is the 125 of
    // negative.png once it is inverted.
    scan.reset(pixThresholdToBinary(scan.get(), 110));
    const std::vector<Point> in_scan = marks(component_boxes(scan.get()), row.dpi);
    ASSERT_EQ(in_scan.size(), 4u);
    for (int i = 0; i < 4; ++i) {
      Point back = on_page[i];
      page->TransPre2Or(back.x, back.y);
      EXPECT_NEAR(back.x, in_scan[i].x, 1.5);
      EXPECT_NEAR(back.y, in_scan[i].y, 1.5);
    }
  }
}

// Programs that make a grey scan black and white leave its paper full of dots.
TEST(PageLoadTest, DotsBecomeTheGreyThatTheyStandFor) {
  // Paper of grey 150 out of 255 becomes about two black dots in five, and ink of 80 about two in
  // three, so letters differ from their ground only by how dense the dots are.
  const Pix drawn = drawn_page(300), grey(pixConvert1To8(nullptr, drawn.get(), 150, 80));
  const Pix dotted(pixDitherToBinary(grey.get()));
  pixSetResolution(dotted.get(), 300, 300);
  const std::string path = temporary("dotted.tif");
  ASSERT_EQ(pixWrite(path.c_str(), dotted.get(), IFF_TIFF_G4), 0);
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(path.c_str(), 0, {}, page), ERR_OK);
  std::filesystem::remove(path);
  // At 300 dpi letters are 21 pixels high or more, so leftover dots do not add to this count,
  // while letters that broke up or ran together would change it.
  const auto count_letters = [](const auto& boxes) {
    return static_cast<f64>(std::ranges::count_if(boxes, [](const tagRECT& box) { return box.height() >= 15; }));
  };
  const f64 letters = count_letters(component_boxes(drawn.get()));
  EXPECT_NEAR(count_letters(ImageSegmentation(*page->GetImage(IMAGE_OCR), nullptr)), letters, 0.05 * letters);
}

// Files that were compressed much are even where nothing is printed.
TEST(PageLoadTest, NoiseAroundSmallLettersLeavesNoSpecks) {
  constexpr i32 DPI = 75;
  // The mask of letters grows by 6 pixels each way, and the noise is copied only where it reaches.
  // The added border of 2 inches stays perfectly even.
  const Pix drawn(pixAddBorder(drawn_page(DPI).get(), 2 * DPI, 0)),
      around(pixDilateBrick(nullptr, drawn.get(), 13, 13));
  const Pix grey(pixConvert1To8(nullptr, drawn.get(), 200, 60)), noisy(pixAddGaussianNoise(grey.get(), 25));
  pixCombineMasked(grey.get(), noisy.get(), around.get());
  CImage scan;
  ASSERT_TRUE(from_pix(grey.get(), scan));
  scan.x_res = scan.y_res = DPI;
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(scan, {}, page), ERR_OK);
  const auto boxes = ImageSegmentation(*page->GetImage(IMAGE_OCR), nullptr);
  const auto specks = std::ranges::count_if(boxes, [](const tagRECT& box) { return box.height() <= 8; });
  EXPECT_LT(specks, static_cast<i64>(boxes.size()) / 10);
}

// Words of black strokes, each with a small mark: grey ones between the lines are dirt, black ones are print; and where
// the grey ones stand on the line, close behind words, they are the page's full stops.
TEST(PageLoadTest, GreySpecksAreDirtUnlessTheyEndWords) {
  // Draws cells of 90 by 60 pixels, each with a word of five strokes in rows 0 to 23 and an 8 by 8
  // mark from column 64. The mark starts at row 16 + below: 0 sets its foot on the line, and 22
  // puts it in rows 38 to 45, midway to the next line. The result is the share of the marks'
  // pixels that came out as ink.
  const auto share_of_ink = [](u8 mark, i32 below) {
    constexpr i32 WORD = 90, LINE = 60, LETTERS = 60, HEIGHT = 24, LEFT = 64, SIDE = 8;
    CImage grey;
    EXPECT_TRUE(grey.Create(900, 600, 300, 300, 8));
    const auto is_mark = [&](i32 x, i32 y) {
      const i32 row = y % LINE - (HEIGHT - SIDE) - below;
      return x % WORD >= LEFT && x % WORD < LEFT + SIDE && row >= 0 && row < SIDE;
    };
    for (i32 y = 0; y < grey.height; ++y)
      for (i32 x = 0; x < grey.width; ++x) {
        const bool is_stroke = y % LINE < HEIGHT && x % WORD < LETTERS && x % 12 < 5;
        grey.row(y)[x] = is_stroke ? 40 : is_mark(x, y) ? mark : 220;
      }
    LoadOptions options;
    // With no turning, and a scan already at 300 dpi, pixel x, y of the result is pixel x, y of
    // the scan, so is_mark can be asked of both.
    options.deskew = options.auto_turn = false;
    std::unique_ptr<CPage> page;
    EXPECT_EQ(LoadPage(grey, options, page), ERR_OK);
    const CImage& bw = *page->GetImage(IMAGE_OCR);
    i32 all = 0, ink = 0;
    for (i32 y = 0; y < grey.height; ++y)
      for (i32 x = 0; x < grey.width; ++x)
        if (is_mark(x, y)) ++all, ink += static_cast<i32>(bw.GetPixel(x, y));
    return static_cast<f64>(ink) / all;
  };
  // PALE is closer to the strokes at 40 than to the paper at 220, so a single threshold halfway,
  // at 130, would keep these marks wherever they stand. Their place beside the words has to
  // decide.
  constexpr u8 PALE = 95, BLACK = 40;
  constexpr i32 BETWEEN_LINES = 22;
  EXPECT_LT(share_of_ink(PALE, BETWEEN_LINES), 0.05);
  EXPECT_GT(share_of_ink(BLACK, BETWEEN_LINES), 0.95);
  EXPECT_GT(share_of_ink(PALE, 0), 0.95);
}

// Scanners that cut the greys of a page, with their noise, leave letters with ragged edges.
TEST(PageLoadTest, RaggedLettersGetEvenEdges) {
  // Blurring over 3 by 3 pixels makes grey edges, the noise shifts them at random, and the cut at
  // 128 turns that into ragged outlines.
  const Pix drawn = drawn_page(300), grey(pixConvert1To8(nullptr, drawn.get(), 255, 0));
  const Pix soft(pixBlockconvGray(grey.get(), nullptr, 1, 1)), noisy(pixAddGaussianNoise(soft.get(), 30));
  const Pix ragged(pixThresholdToBinary(noisy.get(), 128));
  CImage scan;
  ASSERT_TRUE(from_pix(ragged.get(), scan));
  scan.x_res = scan.y_res = 300;
  EXPECT_GT(edge_roughness(scan), 0.1);
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(scan, {}, page), ERR_OK);
  EXPECT_LT(edge_roughness(*page->GetImage(IMAGE_OCR)), 0.05);
  EXPECT_EQ(page->GetImage(IMAGE_PREPROCESSED)->bpp, 1);
}

// Some programs write any resolution into a file. At this one the letters would be those of a microfilm.
TEST(PageLoadTest, LettersCorrectAResolutionThatCannotBeTrue) {
  const Pix source = drawn_page(300);
  const std::string path = temporary("resolution.tif");
  // The pixels stay the same while file and caller say different things. What the caller tells is
  // reported as it is. A file that says 1200, with no word from the caller, is overruled by 300,
  // and that case alone counts as assumed. At 1200 dpi, letters of 21 pixels would be little more
  // than a point high.
  for (const i32 dpi : {300, 1200}) {
    pixSetResolution(source.get(), dpi, dpi);
    ASSERT_EQ(pixWrite(path.c_str(), source.get(), IFF_TIFF_G4), 0);
    for (const i32 told : {0, 1200}) {
      LoadOptions options;
      options.dpi = told;
      std::unique_ptr<CPage> page;
      LoadReport report;
      ASSERT_EQ(LoadPage(path.c_str(), 0, options, page, &report), ERR_OK);
      EXPECT_EQ(report.dpi, told ? told : 300);
      EXPECT_EQ(report.dpi_assumed, told == 0 && dpi != 300);
      EXPECT_LT(report.way.read_as, 600);  // whatever was said, it is read by its letters
    }
  }
  std::filesystem::remove(path);
}

// Pages on their side: the marks map back through the quarter turn too.
TEST(PageLoadTest, PagesOnTheirSideAreTurned) {
  const Pix upright = turned(drawn_page(300), 1);
  const Pix source(pixRotateOrth(upright.get(), 3));
  const std::string path = temporary("side.tif");
  ASSERT_EQ(pixWrite(path.c_str(), source.get(), IFF_TIFF_G4), 0);
  LoadOptions options;
  options.auto_turn = true;
  options.dpi = 300;
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(path.c_str(), 0, options, page), ERR_OK);
  std::filesystem::remove(path);
  // Rotations count from 1, for upright, to 4, so an even number is a quarter turn to one side or
  // the other. The drawn strokes are no real letters, and both are accepted.
  EXPECT_EQ(page->GetRotation() % 2, 0);
  EXPECT_EQ(page->original_size, (tagSIZE{1500, 1200}));
  const CImage* bw = page->GetImage(IMAGE_OCR);
  EXPECT_LT(bw->width, bw->height);
  std::vector<Point> back = marks(ImageSegmentation(*bw, nullptr), 300);
  const std::vector<Point> in_scan = marks(component_boxes(source.get()), 300);
  ASSERT_EQ(back.size(), 4u);
  for (Point& mark : back) {
    page->TransPre2Or(mark.x, mark.y);
    // The page may have come out on its head, which changes the order of the marks, so each one
    // looks for any partner instead of the one with its index.
    const bool found = std::any_of(in_scan.begin(), in_scan.end(), [mark](Point other) {
      return std::hypot(mark.x - other.x, mark.y - other.y) < 1.5;
    });
    EXPECT_TRUE(found) << mark.x << ", " << mark.y;
  }
}

// In a timetable no letter rises above the others, and none hangs below them.
TEST(PageLoadTest, PagesAreTurnedFromEachSide) {
  drawn::Table table{.area = {30, 30, 240, 140}, .font = {.family = "Liberation Serif", .size = 9}};
  for (i32 row = 0; row < 10; ++row) {
    table.rows.emplace_back();
    // Makes times of five characters, since the minutes run from 12 to 59. Row 9, column 4 gives
    // 107 % 48 = 11 and so "19:23".
    for (i32 column = 0; column < 5; ++column)
      table.rows.back().push_back(std::to_string(10 + row) + ":" + std::to_string(12 + (7 * row + 11 * column) % 48));
  }
  drawn::Page sheet{.width = 300, .height = 200};
  sheet.add(table);
  const CImage upright = drawn::draw(sheet, {}).bw;
  for (const i32 quarters : {0, 1, 2, 3}) {
    CImage turned;
    ASSERT_TRUE(upright.RotateImageArea(turned, nullptr, 1 + quarters));
    std::unique_ptr<CPage> page;
    ASSERT_EQ(LoadPage(turned, {.auto_turn = true}, page), ERR_OK);
    // The rotation found has to undo the one applied: 1 quarter gives 4, 2 give 3, 3 give 2, and
    // none gives 1.
    EXPECT_EQ(page->GetRotation(), 1 + (4 - quarters) % 4);
  }
}

// Latin letters rise where Cyrillic ones hang.
TEST(PageLoadTest, TextInTwoAlphabetsIsSetUpright) {
  drawn::Page text{.width = 400, .height = 200};
  text.add(drawn::Text{
      .paragraphs = {{.text = "Море волнуется раз, море волнуется два. The same page goes on in English, and "
                              "then back again: рыба любит воду, а птица небо.",
                      .font = {.family = "Liberation Serif", .size = 12}}},
      .columns = {{30, 30, 340, 140}}});
  const drawn::Drawing drawing = drawn::draw(text, {});
  CImage turned;
  // Builds the page turned by 180 degrees, taking pixel x, y from the opposite corner. Bits count
  // from the top of a byte, so from = 10 is byte 1 shifted left by 2. Only ink is written, so the
  // new image has to start out white.
  turned.Create(drawing.bw.width, drawing.bw.height, drawing.bw.x_res, drawing.bw.y_res, 1);
  for (i32 y = 0; y < turned.height; ++y)
    for (i32 x = 0; x < turned.width; ++x)
      if (const i32 from = turned.width - 1 - x; drawing.bw.row(turned.height - 1 - y)[from / 8] << from % 8 & 0x80)
        turned.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  const LoadOptions options{.auto_turn = true, .languages = {LANG_ENGLISH, LANG_RUSSIAN}};
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(drawing.bw, options, page), ERR_OK);
  EXPECT_EQ(page->GetRotation(), 1);
  ASSERT_EQ(LoadPage(turned, options, page), ERR_OK);
  EXPECT_EQ(page->GetRotation(), 3);
}

// More letters hang below the line than rise above it.
TEST(PageLoadTest, TablesOfShortWordsStayUpright) {
  const char* const words[] = {"open", "yes", "none", "new", "part", "no", "gone", "any"};
  drawn::Table table{.area = {30, 30, 440, 240}, .font = {.family = "Liberation Sans", .size = 9}};
  for (std::size_t row = 0; row < 15; ++row) {
    table.rows.emplace_back();
    // 5 and 8 have no common factor, so each row holds all eight words once, in an order that
    // shifts from row to row. Five of them have a p, y or g below the line, while only the t of
    // "part" rises.
    for (std::size_t column = 0; column < 8; ++column) table.rows.back().push_back(words[(3 * row + 5 * column) % 8]);
  }
  drawn::Page sheet{.width = 500, .height = 300};
  sheet.add(table);
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(drawn::draw(sheet, {}).bw, {.auto_turn = true, .languages = {LANG_ENGLISH}}, page), ERR_OK);
  EXPECT_EQ(page->GetRotation(), 1);
}

// The screen of a dark ground may leave hundreds of marks that look like one letter on its head.
TEST(PageLoadTest, MarksThatAreAllAlikeDoNotTurnThePage) {
  drawn::Page sheet{.width = 400, .height = 200};
  sheet.add(drawn::Text{.paragraphs = {{.text = "They are guessing the flowers of an early farm",
                                        .font = {.family = "Liberation Serif", .size = 12}}},
                        .columns = {{30, 30, 340, 40}}});
  CImage scan = drawn::draw(sheet, {}).bw;
  for (i32 y = scan.height / 2; y < scan.height - 60; y += 50)
    for (i32 x = 100; x < scan.width - 100; x += 40) {
      // Stem and bar overlap at the foot, so each mark is one component, a T on its head, with the
      // same shape as the others. Their number must not outweigh the real letters above.
      const tagRECT stem{x + 10, y, x + 14, y + 30}, bar{x, y + 26, x + 24, y + 30};
      scan.SetRect(&stem), scan.SetRect(&bar);
    }
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(scan, {.auto_turn = true, .languages = {LANG_ENGLISH}}, page), ERR_OK);
  EXPECT_EQ(page->GetRotation(), 1);
}

// A sheet that curls: its lines come out straight, and places still lead back to the scan.
TEST(PageLoadTest, BentLinesAreSetStraight) {
  constexpr i32 DPI = 300, MOST = 40;  // pixels, at the sides
  const Pix flat = drawn_page(DPI);
  const i32 width = pixGetWidth(flat.get()), height = pixGetHeight(flat.get());
  const Pix bent(pixCreateTemplate(flat.get()));
  for (i32 x = 0; x < width; ++x) {
    // place runs from -1 at the left edge to 1 at the right, so columns sink by 40 pixels at the
    // sides and by none in the middle. A mark's box grows from 120 to about 132 pixels in height,
    // still within the 144 that marks() allows.
    const f64 place = 2.0 * x / width - 1;
    pixRasterop(bent.get(), x, static_cast<i32>(std::lround(MOST * place * place)), 1, height, PIX_SRC, flat.get(), x,
                0);
  }
  for (const bool grey : {false, true}) {
    const Pix source = grey ? on_uneven_paper(bent) : Pix(pixClone(bent.get()));
    const std::string path = temporary("bent.tif");
    ASSERT_EQ(pixWrite(path.c_str(), source.get(), IFF_TIFF_LZW), 0);
    std::unique_ptr<CPage> page, again;
    LoadReport report;
    ASSERT_EQ(LoadPage(path.c_str(), 0, {}, page, &report), ERR_OK);
    // The lay that the first load found, handed back as an option, has to give the same pixels
    // again.
    ASSERT_EQ(LoadPage(path.c_str(), 0, {.lay = report.lay}, again), ERR_OK);
    std::filesystem::remove(path);
    const CImage& bw = *page->GetImage(IMAGE_OCR);
    for (i32 y = 0; y < bw.height; ++y)
      ASSERT_TRUE(std::equal(bw.row(y), bw.row(y) + bw.stride, again->GetImage(IMAGE_OCR)->row(y)));
    // Lines are 51 pixels apart with letters up to 30 high, which leaves about 21 blank rows
    // between them. The bend lowers the ends of a line by some 26 pixels, so hardly a row would be
    // blank if it stayed. The bound asks for a quarter of the rows looked at.
    i32 blank_rows = 0;  // between the lines
    for (i32 y = bw.height / 4; y < 3 * bw.height / 4; ++y)
      blank_rows += std::all_of(bw.row(y), bw.row(y) + bw.stride, [](u8 byte) { return byte == 0; });
    EXPECT_GT(blank_rows, bw.height / 8);
    std::vector<Point> back = marks(ImageSegmentation(bw, nullptr), DPI);
    const std::vector<Point> in_scan = marks(component_boxes(bent.get()), DPI);
    ASSERT_EQ(back.size(), 4u);
    ASSERT_EQ(in_scan.size(), 4u);
    for (std::size_t i = 0; i < back.size(); ++i) {
      page->TransPre2Or(back[i].x, back[i].y);
      EXPECT_LT(std::hypot(back[i].x - in_scan[i].x, back[i].y - in_scan[i].y), 4);
    }
  }
}

using Bytes = std::vector<u8>;

Bytes file_bytes(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// The code of loading these bytes as a file; a page that loads must have its images.
RECERR load_bytes(std::string_view bytes) {
  const std::string path = temporary("bytes");
  std::ofstream(path, std::ios::binary) << bytes;
  std::unique_ptr<CPage> page;
  const RECERR result = LoadPage(path.c_str(), 0, {}, page);
  // Holds for damaged input as well: a page comes back exactly when the code is ERR_OK.
  EXPECT_EQ(page != nullptr, result == ERR_OK);
  EXPECT_TRUE(!page || page->GetImage(IMAGE_OCR));
  CountPages(path.c_str());
  std::filesystem::remove(path);
  return result;
}
RECERR load_bytes(const Bytes& bytes) {
  return load_bytes(std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
}

// How the pixels are cut into pieces: strips of 20 rows, tiles of 64 by 48, or one tile that
// covers the whole page. The kinds with planes store red, green and blue apart instead of side by
// side in each pixel.
enum class Layout { strips, tiles, one_tile, planes, tiled_planes };
struct Tiff {
  Layout layout = Layout::strips;
  u16 photometric = PHOTOMETRIC_MINISBLACK, orientation = ORIENTATION_TOPLEFT;
};

// Writes 1, 8 or 32 bits a pixel as they stand in the image's memory. Other programs than ours like these layouts.
void write_tiff(const std::string& path, const Pix& pix, const Tiff& kind) {
  const std::unique_ptr<TIFF, decltype(&TIFFClose)> tiff(TIFFOpen(path.c_str(), "w"), TIFFClose);
  ASSERT_TRUE(tiff);
  const u32 width = static_cast<u32>(pixGetWidth(pix.get())), height = static_cast<u32>(pixGetHeight(pix.get()));
  const i32 depth = pixGetDepth(pix.get()), samples = depth == 32 ? 3 : 1, bits = std::min(depth, 8);
  const bool planes = kind.layout == Layout::planes || kind.layout == Layout::tiled_planes;
  const bool tiles = kind.layout != Layout::strips && kind.layout != Layout::planes;
  // TIFF tiles must measure a multiple of 16 each way: 3000 rows become 3008, and the surplus is
  // padded with zeros.
  const auto whole_tile = [](u32 size) { return (size + 15) / 16 * 16; };
  const bool one_tile = kind.layout == Layout::one_tile;
  const u32 cell_width = one_tile ? whole_tile(width) : tiles ? 64 : width;
  const u32 cell_height = one_tile ? whole_tile(height) : tiles ? 48 : 20;
  TIFFSetField(tiff.get(), TIFFTAG_IMAGEWIDTH, width);
  TIFFSetField(tiff.get(), TIFFTAG_IMAGELENGTH, height);
  TIFFSetField(tiff.get(), TIFFTAG_BITSPERSAMPLE, bits);
  TIFFSetField(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, samples);
  TIFFSetField(tiff.get(), TIFFTAG_PHOTOMETRIC, kind.photometric);
  TIFFSetField(tiff.get(), TIFFTAG_ORIENTATION, kind.orientation);
  TIFFSetField(tiff.get(), TIFFTAG_PLANARCONFIG, planes ? PLANARCONFIG_SEPARATE : PLANARCONFIG_CONTIG);
  TIFFSetField(tiff.get(), TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  // Per centimetre these are 300 and 150 dpi, so each file from this writer also has another unit
  // and pixels that are not square.
  TIFFSetField(tiff.get(), TIFFTAG_XRESOLUTION, 118.11);
  TIFFSetField(tiff.get(), TIFFTAG_YRESOLUTION, 59.055);
  TIFFSetField(tiff.get(), TIFFTAG_RESOLUTIONUNIT, RESUNIT_CENTIMETER);
  if (kind.photometric == PHOTOMETRIC_PALETTE) {
    u16 palette[3][256];
    // The map holds 16 bit values, and 257 * 255 is 65535. Entry i is grey i, so the palette image
    // uses the same bytes as the grey one.
    for (i32 i = 0; i < 256; ++i) palette[0][i] = palette[1][i] = palette[2][i] = static_cast<u16>(257 * i);
    TIFFSetField(tiff.get(), TIFFTAG_COLORMAP, palette[0], palette[1], palette[2]);
  }
  if (tiles) {
    TIFFSetField(tiff.get(), TIFFTAG_TILEWIDTH, cell_width);
    TIFFSetField(tiff.get(), TIFFTAG_TILELENGTH, cell_height);
  } else {
    TIFFSetField(tiff.get(), TIFFTAG_ROWSPERSTRIP, cell_height);
  }
  for (u16 plane = 0; plane < (planes ? samples : 1); ++plane)
    for (u32 y = 0; y < height; y += cell_height)
      for (u32 x = 0; x < width; x += cell_width) {
        std::vector<u8> cell;
        // Tiles are written whole, even past the foot of the page, while the last strip ends with
        // it: of 375 rows it holds 15.
        for (u32 row = y; row < y + (tiles ? cell_height : std::min(cell_height, height - y)); ++row) {
          const std::size_t row_end =
              cell.size() + static_cast<std::size_t>(((cell_width * bits + 7) / 8) * (planes ? 1 : samples));
          // The row ends when it has its bytes, not at a column. One step covers 8 pixels at 1 bit
          // and one pixel otherwise, with all three samples when the colours lie side by side.
          for (u32 column = x; cell.size() < row_end; column += depth == 1 ? 8 : 1) {
            const bool inside = row < height && column < width;
            const u32* words = pixGetData(pix.get()) + (inside ? row : 0) * pixGetWpl(pix.get());
            if (depth < 32) {
              cell.push_back(inside ? GET_DATA_BYTE(words, depth == 1 ? column / 8 : column) : 0);
            } else {
              for (i32 sample = planes ? plane : 0; sample < (planes ? plane + 1 : samples); ++sample)
                cell.push_back(inside ? static_cast<u8>(words[column] >> (24 - 8 * sample)) : 0);
            }
          }
        }
        const auto size = static_cast<tmsize_t>(cell.size());
        if (tiles)
          TIFFWriteTile(tiff.get(), cell.data(), x, y, 0, plane);
        else
          TIFFWriteEncodedStrip(tiff.get(), TIFFComputeStrip(tiff.get(), y, plane), cell.data(), size);
      }
}

// Every layout of the same page gives the same page, whichever way it lay on the scanner.
TEST(PageLoadTest, LayoutsOfATiff) {
  const Pix bw = drawn_page(75), white(pixInvert(nullptr, bw.get())), grey = on_uneven_paper(bw);
  const Pix negative(pixInvert(nullptr, grey.get())), colour(pixConvert8To32(grey.get()));
  const std::string path = temporary("layouts.tif");
  const auto load = [&path](const Pix& pix, const Tiff& kind) {
    write_tiff(path, pix, kind);
    std::unique_ptr<CPage> page;
    LoadOptions options;
    options.colour = true;
    EXPECT_EQ(LoadPage(path.c_str(), 0, options, page), ERR_OK);
    return page;
  };
  const struct {
    // The second image, written in plain strips, has to load as the same page as the first. For
    // example, white has the bits of bw inverted, and its photometric kind inverts their meaning
    // too.
    const Pix &pix, &same_in_strips;
    u16 photometric;
    std::vector<Layout> layouts;
  } rows[] = {
      {bw, bw, PHOTOMETRIC_MINISWHITE, {Layout::tiles}},
      {white, bw, PHOTOMETRIC_MINISBLACK, {Layout::tiles}},
      {negative, grey, PHOTOMETRIC_MINISWHITE, {Layout::tiles}},
      {grey, grey, PHOTOMETRIC_MINISBLACK, {Layout::tiles}},
      {grey, grey, PHOTOMETRIC_PALETTE, {Layout::tiles}},
      {colour, grey, PHOTOMETRIC_RGB, {Layout::strips, Layout::tiles, Layout::planes, Layout::tiled_planes}},
  };
  for (const auto& row : rows)
    for (u16 orientation = 1; orientation <= 8; ++orientation) {
      const u16 plain = pixGetDepth(row.pix.get()) == 1 ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK;
      // Written with the same orientation as the files compared with it, so within a pair only the
      // layout and the kind of pixel differ.
      const std::unique_ptr<CPage> expected = load(row.same_in_strips, {Layout::strips, plain, orientation});
      for (const Layout layout : row.layouts) {
        SCOPED_TRACE(testing::Message() << pixGetDepth(row.pix.get()) << " bits, kind " << row.photometric
                                        << ", orientation " << orientation << ", layout " << static_cast<int>(layout));
        const std::unique_ptr<CPage> page = load(row.pix, {layout, row.photometric, orientation});
        ASSERT_TRUE(page && expected);
        EXPECT_EQ(page->original_size, expected->original_size);
        const CImage &found = *page->GetImage(IMAGE_OCR), &wanted = *expected->GetImage(IMAGE_OCR);
        ASSERT_EQ(found.bounds(), wanted.bounds());
        EXPECT_EQ(found.x_res, wanted.x_res);
        EXPECT_TRUE(std::equal(found.data, found.data + found.stride * found.height, wanted.data));
      }
    }
  std::filesystem::remove(path);
}

// Small files of each kind and codec.
std::vector<std::pair<std::string, Bytes>> small_files() {
  const Pix page = drawn_page(50);
  const Pix bw(pixExpandReplicate(page.get(), 1)), grey = on_uneven_paper(page), colour(pixConvert8To32(grey.get()));
  const std::tuple<const char*, const Pix&, i32> kinds[] = {
      {"g4.tif", bw, IFF_TIFF_G4},       {"lzw.tif", grey, IFF_TIFF_LZW},
      {"zip.tif", colour, IFF_TIFF_ZIP}, {"packbits.tif", bw, IFF_TIFF_PACKBITS},
      {"bw.png", bw, IFF_PNG},           {"colour.png", colour, IFF_PNG},
      {"grey.jpg", grey, IFF_JFIF_JPEG}, {"colour.jpg", colour, IFF_JFIF_JPEG},
      {"bw.pbm", bw, IFF_PNM},           {"colour.ppm", colour, IFF_PNM}};
  std::vector<std::pair<std::string, Bytes>> files;
  for (const auto& [name, pix, format] : kinds) {
    const std::string path = temporary(name);
    EXPECT_EQ(pixWrite(path.c_str(), pix.get(), format), 0);
    files.emplace_back(name, file_bytes(path));
    std::filesystem::remove(path);
  }
  const std::string path = temporary("layout.tif");
  write_tiff(path, bw, {Layout::tiles});
  files.emplace_back("tiles.tif", file_bytes(path));
  write_tiff(path, colour, {Layout::tiled_planes, PHOTOMETRIC_RGB});
  files.emplace_back("planes.tif", file_bytes(path));
  std::filesystem::remove(path);
  return files;
}

TEST(PageLoadTest, DamagedFilesGiveACode) {
  std::minstd_rand random(11);
  for (const auto& [name, bytes] : small_files()) {
    SCOPED_TRACE(name);
    EXPECT_EQ(load_bytes(bytes), ERR_OK);
    // A file cut short must not load, not even with 80 percent of its bytes; 0 percent is an empty
    // file.
    for (int percent : {0, 1, 10, 50, 80})
      EXPECT_NE(load_bytes(Bytes(bytes.begin(), bytes.begin() + bytes.size() * percent / 100)), ERR_OK) << percent;
    for (int round = 0; round < 25; ++round) {
      // Three flipped bits may leave a readable file, so the code is not compared here. What
      // load_bytes checks still holds: either a code and no page, or a page with its image. The
      // seed is fixed, so each run flips the same bits.
      Bytes flipped = bytes;
      for (int bits = 0; bits < 3; ++bits) {
        // Every other round hits the header, where the sizes stand.
        const std::size_t range = round % 2 ? flipped.size() : std::min<std::size_t>(flipped.size(), 64);
        flipped[random() % range] ^= static_cast<u8>(1 << random() % 8);
      }
      load_bytes(flipped);
    }
  }
}

// The codec goes on, and fills what it has lost with white or grey.
TEST(PageLoadTest, DamagedPixelsAreReported) {
  const Pix page = drawn_page(100);
  const std::string path = temporary("damaged");
  const auto errors_of = [&path](const Bytes& bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    std::unique_ptr<CPage> loaded;
    LoadReport report;
    EXPECT_EQ(LoadPage(path.c_str(), 0, {}, loaded, &report), ERR_OK);
    return report.codec_errors;
  };
  ASSERT_EQ(pixWrite(path.c_str(), page.get(), IFF_TIFF_G4), 0);
  Bytes fax = file_bytes(path);
  EXPECT_EQ(errors_of(fax), 0);
  // In Group 4 fax a row is coded by its difference from the row above, so one changed bit in the
  // middle can spoil more than its own row.
  fax[fax.size() / 2] ^= 0x10;
  EXPECT_GT(errors_of(fax), 0);

  ASSERT_EQ(pixWriteJpeg(path.c_str(), on_uneven_paper(page).get(), 75, 0), 0);
  Bytes photograph = file_bytes(path);
  EXPECT_EQ(errors_of(photograph), 0);
  // The last two bytes stay while the rest of the second half goes: of 10000 bytes, 5000 to 9997
  // are erased. The file still ends with its proper mark, so the loss shows only when the pixels
  // are decoded.
  constexpr std::ptrdiff_t END_MARK = 2;
  photograph.erase(photograph.end() - static_cast<std::ptrdiff_t>(photograph.size() / 2), photograph.end() - END_MARK);
  EXPECT_GT(errors_of(photograph), 0);

  // A scan of a progressive file that ends early was read out of step. A few bytes behind it are none of its pixels.
  ASSERT_EQ(pixWriteJpeg(path.c_str(), on_uneven_paper(page).get(), 75, 1), 0);
  const Bytes in_scans = file_bytes(path);
  const auto marker = [&in_scans](Bytes::const_iterator from, u8 kind) {
    const u8 bytes[] = {0xff, kind};
    return std::search(from, in_scans.end(), std::begin(bytes), std::end(bytes));
  };
  constexpr u8 SCAN = 0xda, TABLE = 0xc4;
  // The first table behind the first scan marks where that scan's data ends, and the extra bytes
  // go in right there. In coded pixels 0xff is followed by 0 or a restart mark, so the search does
  // not stop inside them.
  const auto second_scan = marker(marker(in_scans.begin(), SCAN), TABLE);
  ASSERT_NE(second_scan, in_scans.end());
  for (const auto& [bytes, is_damage] : {std::pair{3, false}, {3000, true}}) {
    Bytes longer = in_scans;
    longer.insert(longer.begin() + (second_scan - in_scans.begin()), static_cast<std::size_t>(bytes), 1);
    EXPECT_EQ(errors_of(longer) > 0, is_damage) << bytes;
  }
  std::filesystem::remove(path);
}

#ifndef __SANITIZE_ADDRESS__  // takes more addresses than there are
TEST(PageLoadTest, LittleMemoryGivesACode) {
  const Pix colour(pixConvert1To32(nullptr, drawn_page(200).get(), 0xffffff80, 0));
  pixSetSpp(colour.get(), 4);
  const std::string png = temporary("transparent.png"), tiff = temporary("one-tile.tif");
  ASSERT_EQ(pixWrite(png.c_str(), colour.get(), IFF_PNG), 0);
  write_tiff(tiff, drawn_page(600), {Layout::one_tile});
  // Runs in the child process of EXPECT_EXIT, so the limit does not stay on the other tests, and
  // ends there with _Exit. The limit is what the process has mapped already plus the given
  // megabytes: with 1000 pages and 2 megabytes, 4096000 + 2097152 bytes.
  const auto load = [](const std::string& path, rlim_t megabytes) {
    std::size_t in_use = 0;  // pages of 4 KB
    std::ifstream("/proc/self/statm") >> in_use;
    const rlim_t most = in_use * 4096 + (megabytes << 20);
    const rlimit limit{most, most};
    setrlimit(RLIMIT_AS, &limit);
    std::unique_ptr<CPage> page;
    const RECERR code = LoadPage(path.c_str(), 0, {}, page);
    std::_Exit(code == ERR_OK || code == ERR_NO_MEMORY ? EXIT_SUCCESS : EXIT_FAILURE);
  };
  for (const std::string& path : {png, tiff})
    for (const rlim_t megabytes : {1, 2, 3, 4, 6, 8, 12, 16, 24, 32, 48})
      EXPECT_EXIT(load(path, megabytes), testing::ExitedWithCode(EXIT_SUCCESS), "") << path << ", " << megabytes;
  std::filesystem::remove(png);
  std::filesystem::remove(tiff);
}
#endif

TEST(PageLoadTest, SizesAreCheckedBeforePixelsAreMade) {
  // The header promises 390 million bytes and three follow. The next two are refused for their
  // size: a side of 40000, and 1024 million pixels in all.
  EXPECT_EQ(load_bytes("P5\n30000 13000\n255\nabc"), ERR_FILE);
  EXPECT_EQ(load_bytes("P4\n40000 100\nabc"), ERR_IMAGE_SIZE);
  EXPECT_EQ(load_bytes("P4\n32000 32000\nabc"), ERR_IMAGE_SIZE);
  for (auto& [name, bytes] : small_files()) {
    if (name != "colour.jpg") continue;
    constexpr u8 FRAME_HEADER[] = {0xff, 0xc0};
    const auto frame = std::search(bytes.begin(), bytes.end(), std::begin(FRAME_HEADER), std::end(FRAME_HEADER));
    // The size stands 5 bytes in: two for the marker, two for the length and one for the sample
    // depth come first. Height and width take two each, which makes the 9 bytes that must be
    // there.
    ASSERT_LT(frame, bytes.end() - 9);
    const u8 size[] = {0x40, 0, 0x40, 0};  // 16384 x 16384
    std::copy(std::begin(size), std::end(size), frame + 5);
    EXPECT_EQ(load_bytes(bytes), ERR_FILE);
  }
}

TEST(PageLoadTest, OnlyImageFilesAreRead) {
  std::unique_ptr<CPage> page;
  // /dev/zero has no end, so the loader must turn it away instead of reading until one comes; /tmp
  // exists but is a directory.
  for (const char* path : {"/no/such/file.tif", "/tmp", "/dev/zero", ""}) {
    EXPECT_EQ(LoadPage(path, 0, {}, page), ERR_FILE) << path;
    EXPECT_EQ(CountPages(path), 0) << path;
  }
  EXPECT_EQ(LoadPage(nullptr, 0, {}, page), ERR_FILE);
  EXPECT_EQ(load_bytes("Dear reader, this is no picture."), ERR_FILE);
}

TEST(PageLoadTest, PagesOfATiff) {
  const std::string path = temporary("pages.tif");
  for (i32 dpi : {100, 200, 300}) {
    const Pix pix = drawn_page(dpi);
    ASSERT_EQ(pixWriteTiff(path.c_str(), pix.get(), IFF_TIFF_G4, dpi == 100 ? "w" : "a"), 0);
  }
  EXPECT_EQ(CountPages(path.c_str()), 3);
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(path.c_str(), 1, {}, page), ERR_OK);
  EXPECT_EQ(page->original_size, (tagSIZE{800, 1000}));
  EXPECT_EQ(page->GetPage(), 1);
  EXPECT_STREQ(page->GetPathName(), path.c_str());
  EXPECT_EQ(LoadPage(path.c_str(), 3, {}, page), ERR_FILE);
  // A load that fails also clears the page left by the load before.
  EXPECT_EQ(page, nullptr);
  ASSERT_EQ(pixWriteTiff(path.c_str(), drawn_page(150).get(), IFF_TIFF_G4, "a"), 0);  // the file has grown since
  ASSERT_EQ(LoadPage(path.c_str(), 3, {}, page), ERR_OK);
  EXPECT_EQ(page->original_size, (tagSIZE{600, 750}));

  // A file that is cut off, or leads back, has lost pages behind those that can be read.
  Bytes whole = file_bytes(path);
  constexpr std::size_t FIRST_PAGE = 4;
  const auto number_at = [&whole](std::size_t at) {
    u32 number;
    std::memcpy(&number, &whole[at], sizeof number);
    return number;
  };
  // A directory is a count of 2 bytes, 12 bytes for each entry, and then the place of the next
  // directory: with 15 entries at 1000, that place stands at 1182. The mask takes the count out of
  // four bytes read at once, low bytes first.
  const auto next_page = [&](std::size_t at) { return at + 2 + 12 * (number_at(at) & 0xffff); };
  const u32 first = number_at(FIRST_PAGE), second = number_at(next_page(first));
  Bytes leads_back = whole;
  std::memcpy(&leads_back[next_page(second)], &first, sizeof first);
  // The first copy ends where the third directory would start; in the other, the second directory
  // points back to the first. Two pages can still be read, and the count of 3 adds one for
  // whatever is lost behind them, so the loss comes to light when index 2 is asked for.
  for (const Bytes& damaged : {Bytes(whole.begin(), whole.begin() + number_at(next_page(second))), leads_back}) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(damaged.data()), static_cast<std::streamsize>(damaged.size()));
    EXPECT_EQ(CountPages(path.c_str()), 3);
    EXPECT_EQ(LoadPage(path.c_str(), 1, {}, page), ERR_OK);
    EXPECT_EQ(LoadPage(path.c_str(), 2, {}, page), ERR_FILE);
  }
  std::filesystem::remove(path);
}

// Cameras store pictures as the sensor lay, and note which way is up.
TEST(PageLoadTest, TurnedPhotographsComeUpright) {
  const Pix upright = on_uneven_paper(drawn_page(100)), stored(pixRotateOrth(upright.get(), 3));
  const std::string path = temporary("photo.jpg");
  std::unique_ptr<CPage> expected, page;
  ASSERT_EQ(pixWriteJpeg(path.c_str(), upright.get(), 95, 0), 0);
  ASSERT_EQ(LoadPage(path.c_str(), 0, {}, expected), ERR_OK);
  ASSERT_EQ(pixWriteJpeg(path.c_str(), stored.get(), 95, 0), 0);
  Bytes bytes = file_bytes(path);
  constexpr u8 QUARTER_TURN_RIGHT[] = {0xff, 0xe1, 0, 34,   'E', 'x', 'i', 'f', 0, 0, 'M', 'M', 0, 42, 0, 0, 0, 8,
                                       0,    1,    1, 0x12, 0,   3,   0,   0,   0, 1, 0,   6,   0, 0,  0, 0, 0, 0};
  // The note goes right behind the two bytes that start a JPEG. The picture was stored after three
  // quarter turns to the right, so one more sets it upright.
  bytes.insert(bytes.begin() + 2, std::begin(QUARTER_TURN_RIGHT), std::end(QUARTER_TURN_RIGHT));
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  ASSERT_EQ(LoadPage(path.c_str(), 0, {}, page), ERR_OK);
  std::filesystem::remove(path);
  EXPECT_EQ(page->original_size, expected->original_size);
  CImage difference = *page->GetImage(IMAGE_OCR);
  u32 ink[2] = {}, differing[2] = {};
  // The ink is counted first, since XorImgs then overwrites this image with the pixels that
  // differ. JPEG changes the two pictures in different ways, so a little less than a tenth of the
  // ink may differ.
  ASSERT_EQ(ImageHistogram(difference, nullptr, ink), ERR_OK);
  ASSERT_EQ(XorImgs(difference, *expected->GetImage(IMAGE_OCR)), ERR_OK);
  ASSERT_EQ(ImageHistogram(difference, nullptr, differing), ERR_OK);
  EXPECT_LT(differing[1], ink[1] / 10);
}

TEST(PageLoadTest, ImagesInMemoryMakePagesToo) {
  for (i32 bits : {1, 8, 24}) {
    for (tagSIZE size : {tagSIZE{1, 1}, tagSIZE{3, 900}, tagSIZE{640, 480}}) {
      CImage image;
      ASSERT_TRUE(image.Create(size.cx, size.cy, 150, 150, bits));
      // Zeros are white at 1 bit but black in grey and colour, so these images are filled to make
      // blank paper.
      if (bits > 1) image.SetRect(nullptr);
      std::unique_ptr<CPage> page;
      ASSERT_EQ(LoadPage(image, {}, page), ERR_OK);
      // 150 dpi is brought to 300, hence twice the size, even for a single pixel.
      EXPECT_EQ(page->GetImgSize(IMAGE_OCR), (tagSIZE{2 * size.cx, 2 * size.cy}));
      EXPECT_TRUE(IsImgEmpty(*page->GetImage(IMAGE_OCR)));
      EXPECT_EQ(page->GetPathName(), nullptr);
    }
  }
  std::unique_ptr<CPage> page;
  EXPECT_EQ(LoadPage(CImage(), {}, page), ERR_NO_IMAGE);
}

// Each of its scans goes over the whole picture and takes a few bytes.
TEST(PageLoadTest, JpegOfThousandsOfScans) {
  const std::string path = temporary("scans.jpg");
  constexpr i32 QUALITY = 75, PROGRESSIVE = 1;
  ASSERT_EQ(pixWriteJpeg(path.c_str(), on_uneven_paper(drawn_page(75)).get(), QUALITY, PROGRESSIVE), 0);
  const Bytes file = file_bytes(path);
  std::filesystem::remove(path);
  EXPECT_EQ(load_bytes(file), ERR_OK);

  constexpr u8 START_OF_SCAN[] = {0xff, 0xda};
  // The last scan runs from its marker to the two bytes that end the file. It is repeated 5000
  // times before them, so the file still has a proper end. The unchanged file loads, so it is the
  // number of scans that gets this one refused. scan points into file, which does not change, so
  // it stays valid while busy grows.
  const auto scan = std::find_end(file.begin(), file.end(), std::begin(START_OF_SCAN), std::end(START_OF_SCAN));
  Bytes busy(file.begin(), file.end() - 2);
  for (i32 i = 0; i < 5000; ++i) busy.insert(busy.end(), scan, file.end() - 2);
  busy.insert(busy.end(), file.end() - 2, file.end());
  EXPECT_EQ(load_bytes(busy), ERR_FILE);
}

TEST(PageLoadTest, EndsAtEveryStepWhenItIsStopped) {
  static i32 questions, patience;
  LoadOptions options;
  options.auto_turn = true;
  // Answers no as often as patience says and yes from then on: with patience 0 the first question
  // stops the load.
  options.stopped = [] { return ++questions > patience; };
  const std::string path = temporary("stopped.jpg");
  ASSERT_EQ(pixWrite(path.c_str(), turned(on_uneven_paper(drawn_page(100)), 1.5).get(), IFF_JFIF_JPEG), 0);
  std::unique_ptr<CPage> page;
  patience = 1'000'000, questions = 0;
  EXPECT_EQ(LoadPage(path.c_str(), 0, options, page), ERR_OK);
  const i32 all = questions;
  EXPECT_GT(all, 50);
  for (patience = 0; patience < all; patience += 1 + all / 20) {
    questions = 0;
    EXPECT_EQ(LoadPage(path.c_str(), 0, options, page), ERR_CANCELLED) << patience << " of " << all;
    // The first yes comes at question patience + 1; one further question is tolerated while the
    // load winds up.
    EXPECT_LE(questions, patience + 2);
    EXPECT_EQ(page, nullptr);
  }
  std::filesystem::remove(path);
}

i64 count_ink(const CImage& bw) {
  i64 count = 0;
  for (i32 y = 0; y < bw.height; ++y)
    for (i32 x = 0; x < bw.width; ++x) count += bw.GetPixel(x, y);
  return count;
}

TEST(PageLoad, CutsOtherInkFromTheGreysThatItHasKept) {
  const Pix scan = on_uneven_paper(drawn_page(300));
  CImage image;
  ASSERT_TRUE(from_pix(scan.get(), image));
  PAGE_READING reading;
  // Makes the load hand its greys back in the report. With the same reading, cut_ink_again must
  // get from them the same ink and the same transform as the load did.
  reading.how.keeps_greys = true;
  std::unique_ptr<CPage> page, again;
  LoadReport report;
  ASSERT_EQ(LoadPage(image, reading.how, page, &report), ERR_OK);
  ASSERT_NE(report.greys, nullptr);
  const CImage ink = *page->GetImage(IMAGE_OCR);
  const std::array<f64, 9> transform = page->transform;
  page.reset();  // shows the same pixels
  ASSERT_EQ(cut_ink_again(*report.greys, reading, again), ERR_OK);
  const CImage& same = *again->GetImage(IMAGE_OCR);
  ASSERT_EQ(same.bounds(), ink.bounds());
  for (i32 y = 0; y < ink.height; ++y) ASSERT_TRUE(std::equal(ink.row(y), ink.row(y) + ink.stride, same.row(y))) << y;
  EXPECT_EQ(again->transform, transform);

  // The page is printed evenly, so its top half holds about half of the ink. The bounds of a third
  // and two thirds leave room for chance, but not for the ink of the whole page.
  const tagRECT top_half{0, 0, ink.width, ink.height / 2};
  reading.wanted = {top_half};
  ASSERT_EQ(cut_ink_again(*report.greys, reading, again), ERR_OK);
  const i64 of_half = count_ink(*again->GetImage(IMAGE_OCR));
  EXPECT_GT(of_half, count_ink(ink) / 3);
  EXPECT_LT(of_half, count_ink(ink) * 2 / 3);
}

}  // namespace
}  // namespace zenk
