// Regions that are no content of the page: dirt beside it, corners that no scanner saw, strips, specks in frames.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/noise/content_box.h"
#include "Engine/blocking/noise/edge_noise.h"
#include "Engine/blocking/noise/line_noise.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/small_graphics.h"
#include "host/page/page.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

constexpr i32 WIDTH = 2500, HEIGHT = 3500;

// A sheet whose regions are placed by hand, so that each step of noise removal can run without
// parsing an image. The tests run the step on its lists and then look at the types of the regions
// and at what the lists still hold.
class LaidOutPage {
 public:
  // The root is made inside the tree, so the tree has to be declared before root_: members are
  // built in the order of their declaration.
  LaidOutPage() : root_(region_from_box(WIDTH, HEIGHT, tree)) { image.allocate(WIDTH, HEIGHT, 1, 300, 300); }

  // Hangs the region below the root, or below `around` when one is given, and also lists it as
  // text or as other content. The steps under test take both the tree and these lists.
  POLY_REGN& add(REGION_TYPE type, const I2BOX& box, POLY_REGN* around = nullptr) {
    auto* region = new POLY_REGN;
    region->type = type;
    vect_set_box(*region, box);
    poly_add_child(around ? *around : root_, region);
    (type == TEXT_REGN ? texts : others).push_back(region);
    return *region;
  }
  // A line for every 50 pixels, with a letter of 20 x 30 pixels for every 25.
  POLY_REGN& add_text(const I2BOX& box, i32 score) {
    POLY_REGN& region = add(TEXT_REGN, box);
    region.textline = score;
    make_blocking_record(region).med_size = 30;
    // Only lines that fit whole are made: a box from 600 to 2600 gets 40 of them, the last one at
    // 2550, and a box 30 pixels high gets one.
    for (i32 y = box.y0; y + 30 <= box.y1; y += 50) {
      LINE_REC* const line = make_text_line(&region).release();
      line->box = I2BOX(box.x0, y, box.x1, y + 30);
      region.lines.append_at_end(line);
      for (i32 x = box.x0; x + 20 <= box.x1; x += 25) {
        auto* clump = new CLUMP;
        clump->box = I2BOX(x, y, x + 20, y + 30);
        // The letters lie in the list of the region and only point to their line; the line's own
        // list of clumps stays empty.
        clump->line_link = &blocking_of(*line);
        region.clumps.append_at_end(clump);
      }
    }
    return region;
  }
  // The job works on the lists of this page, not on copies, so the tests can read the outcome from
  // `columns` and `texts`.
  BlockingJob job() {
    return {.image = image, .tree = tree, .text_regions = texts, .nontext_regions = others, .columns = columns};
  }

  PIXELS image;
  POLY_LIST tree, columns;
  std::vector<POLY_REGN*> texts, others;

 private:
  POLY_REGN& root_;
};

// The one column takes its sides from the body text, its top from the heading at 300 and its
// bottom from the page number at 3030. The dirt and the edge of the scanner lie outside it and do
// not widen it, and of four texts three stay listed.
TEST(NoiseRegions, ContentEndsWhereTextAndPicturesEnd) {
  LaidOutPage page;
  page.add_text({300, 600, 2200, 2600}, 20000);
  const struct {
    const char* what;
    const POLY_REGN& region;
    u32 type;
  } cases[] = {
      {"page number", page.add_text({1230, 3000, 1275, 3030}, 10), TEXT_REGN},
      {"heading", page.add_text({300, 300, 900, 330}, 300), TEXT_REGN},
      {"dirt in a corner", page.add_text({2480, 60, 2500, 110}, 0), NOISE_REGN},
      {"picture below the text", page.add(PICTURE_REGN, {600, 2650, 1800, 2950}), PICTURE_REGN},
      {"edge of the scanner", page.add(GRAPHIC_REGN, {2440, 0, 2500, 300}), NOISE_REGN},
  };
  BlockingJob job = page.job();
  reconcile_regions(job);
  for (const auto& test : cases) EXPECT_EQ(test.region.type, test.type) << test.what;
  ASSERT_EQ(page.columns.size(), 1);
  EXPECT_EQ(page.columns.front()->box, I2BOX(300, 300, 2200, 3030));
  EXPECT_EQ(page.texts.size(), 3);
  for (const POLY_REGN* region : page.texts) EXPECT_FALSE(region->clumps.empty());  // the letters are back
}

// The text reaches far to the right, so the middle of the sheet is not its own.
TEST(NoiseRegions, NumberInTheMiddleOfTheSheet) {
  // Number and dirt are both one letter of the same size with a score of 0, so only their places
  // tell them apart. The number is centred on 1250, half the width of the sheet, while the text is
  // centred on 1500.
  LaidOutPage page;
  page.add_text({600, 600, 2400, 2600}, 20000);
  const POLY_REGN& number = page.add_text({1240, 3000, 1260, 3030}, 0);
  const POLY_REGN& dirt = page.add_text({1000, 60, 1020, 90}, 0);
  BlockingJob job = page.job();
  reconcile_regions(job);
  EXPECT_EQ(number.type, TEXT_REGN);
  EXPECT_EQ(dirt.type, NOISE_REGN);
}

// Without any content there is still one column, and it covers the whole sheet, so later steps
// need not deal with an empty list.
TEST(NoiseRegions, NothingOnThePage) {
  LaidOutPage page;
  BlockingJob job = page.job();
  reconcile_regions(job);
  ASSERT_EQ(page.columns.size(), 1);
  EXPECT_EQ(page.columns.front()->box, I2BOX(0, 0, WIDTH, HEIGHT));
}

TEST(NoiseRegions, BeyondTheScan) {
  CPage host;
  for (const int index : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}) {
    // The host takes over each image, hence the release.
    auto scan = std::make_unique<CImage>();
    scan->Create(WIDTH, HEIGHT, 1);
    host.Attach(index, scan.release());
  }
  host.transform[7] = 200;  // the scan begins 200 pixels down
  host.original_size = {WIDTH, HEIGHT};
  LaidOutPage page;
  const PIXELS image(*host.GetImage(IMAGE_PAGE_PARSE));
  // Its 20 lines begin at 170, 220 and so on. The first ends at 200, just where the scan begins,
  // so it goes and 19 stay.
  const POLY_REGN& cut = page.add_text({300, 170, 900, 1170}, 500);
  // Three lines, at 100, 150 and 200. The last lies within the scan, but it does not save the
  // region.
  const POLY_REGN& gone = page.add_text({1000, 100, 1400, 250}, 50);
  // Pictures have no lines to lose, so one that reaches over the edge goes as a whole.
  const POLY_REGN& picture = page.add(PICTURE_REGN, {1500, 150, 1900, 400});
  const POLY_REGN& inside = page.add(PICTURE_REGN, {1500, 450, 1900, 700});
  // The box of a line that slopes has corners beyond the scan, its letters have none.
  POLY_REGN& sloping = page.add(TEXT_REGN, {2000, 190, 2400, 250});
  sloping.lines.append_at_end(make_text_line(&sloping).release());
  sloping.lines.front()->box = sloping.box;
  for (i32 i = 0; i < 16; ++i) {
    auto letter = std::make_unique<CLUMP>();
    // Each letter stands two pixels lower than the one before, from 190 to 220 for the first down
    // to 220 to 250 for the last, so together they span the box of the line from corner to corner.
    letter->box = I2BOX(2000 + 25 * i, 190 + 2 * i, 2020 + 25 * i, 220 + 2 * i);
    bk_line_add_clump(blocking_of(*sloping.lines.front()), std::move(letter));
  }
  EdgeNoise(image, page.texts, page.others);
  EXPECT_EQ(sloping.type, TEXT_REGN);
  EXPECT_EQ(cut.lines.size(), 19);
  EXPECT_EQ(gone.type, NOISE_REGN);
  EXPECT_EQ(picture.type, NOISE_REGN);
  EXPECT_EQ(inside.type, PICTURE_REGN);
  EXPECT_EQ(page.texts.size(), 2u);
}

// The same specks are looked at twice, so the first call must leave them as they are. Only once
// the frame is flagged as rounded does the speck five pixels inside its corner become noise; the
// one 200 pixels further down its side stays in both cases.
TEST(NoiseRegions, SpecksInRoundCorners) {
  LaidOutPage page;
  POLY_REGN& frame = page.add(BOX_REGN, {500, 500, 1500, 1000});
  const POLY_REGN& corner = page.add(TEXT_REGN, {505, 505, 515, 515}, &frame);
  const POLY_REGN& side = page.add(GRAPHIC_REGN, {505, 700, 515, 710}, &frame);
  clean_box_corners({300, 300}, page.tree, page.texts, page.others);
  EXPECT_EQ(corner.type, TEXT_REGN);  // its corners are sharp
  poly_set_flag(frame, POLY_MAY_BE_ROUNDING);
  clean_box_corners({300, 300}, page.tree, page.texts, page.others);
  EXPECT_EQ(corner.type, NOISE_REGN);
  EXPECT_EQ(side.type, GRAPHIC_REGN);
}

// The strip is 4 pixels wide and 15 high. The first call must keep it, since the second one works
// on the same list and drops it without the option.
TEST(NoiseRegions, StripsAreNoText) {
  LaidOutPage page;
  page.add_text({300, 600, 2200, 2600}, 20000);
  page.add(TEXT_REGN, {100, 100, 104, 115});
  region_clean_step(page.texts, page.others, 300, 300, {.legal_pleading = true});
  EXPECT_EQ(page.texts.size(), 2u);
  region_clean_step(page.texts, page.others, 300, 300, {});
  EXPECT_EQ(page.texts.size(), 1u);
}

// The initial rises 10 pixels above its text, so it becomes a child of the text and the box of the
// text grows from 600 up to 590. The other graphic reaches 50 pixels into each of two texts,
// belongs to neither and stays in the list.
TEST(NoiseRegions, SmallGraphicsGoIntoTheTextAroundThem) {
  LaidOutPage page;
  POLY_REGN& text = page.add_text({300, 600, 1200, 900}, 5000);
  page.add_text({300, 1000, 1200, 1200}, 5000);
  const POLY_REGN& initial = page.add(GRAPHIC_REGN, {300, 590, 400, 690});
  page.add(GRAPHIC_REGN, {700, 850, 800, 1050});  // between two texts
  absorb_small_graphics(page.texts, page.others, 300, 300);
  EXPECT_EQ(initial.parent, &text);
  EXPECT_EQ(text.box, I2BOX(300, 590, 1200, 900));
  EXPECT_EQ(page.others.size(), 1u);
}

// All three texts lack lines, and each ends differently: the one in a picture turns into a
// graphic, the one on the bare page leaves the list, and the one whose text_state is STATE_YES
// stays.
TEST(NoiseRegions, TextsWithoutLinesEnd) {
  LaidOutPage page;
  POLY_REGN& picture = page.add(PICTURE_REGN, {100, 100, 900, 900});
  const POLY_REGN& part = page.add(TEXT_REGN, {200, 200, 210, 210}, &picture);
  page.add(TEXT_REGN, {1200, 200, 1210, 210});
  POLY_REGN& of_user = page.add(TEXT_REGN, {1400, 200, 1410, 210});
  of_user.text_state = STATE_YES;
  RemoveNoise(page.texts);
  EXPECT_EQ(page.texts, std::vector<POLY_REGN*>{&of_user});
  EXPECT_EQ(part.type, GRAPHIC_REGN);
}

// Blackens the box, without its right column and bottom row. A byte holds eight pixels with the
// leftmost in the highest bit: x = 10 falls into byte 1 as 0x80 >> 2, which is 0x20.
void paint(CImage& image, const tagRECT& box) {
  for (i32 y = box.top; y < box.bottom; ++y)
    for (i32 x = box.left; x < box.right; ++x) image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
}

TEST(NoiseRegions, MarksAreToldFromLettersThatStandAlone) {
  using drawn::mm;
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = std::string(PROSE) + PROSE}},
                       .columns = {{25 * mm, 60 * mm, 150 * mm, 90 * mm}}});
  page.add(drawn::Text{.paragraphs = {{.text = "7"}}, .columns = {{100 * mm, 250 * mm, 10 * mm, 10 * mm}}});
  page.add(drawn::Text{.paragraphs = {{.text = "19"}}, .columns = {{40 * mm, 200 * mm, 10 * mm, 10 * mm}}});
  drawn::Drawing drawing = drawn::draw(page, {.dpi = 300});
  // Sizes in pixels: the blot is 24 x 24, the stroke 100 x 3 and the crumb 12 x 9.
  const tagRECT blot{1500, 2500, 1524, 2524}, stroke{700, 2700, 800, 2703}, crumb{1800, 500, 1812, 509};
  // The marks go into the image alone and not into drawing.letters, so the first loop below asks
  // only for real letters. They must be painted before the page is read.
  for (const tagRECT& mark : {blot, stroke, crumb}) paint(drawing.bw, mark);
  const ReadPage read(drawing.bw);
  for (const drawn::Letter& letter : drawing.letters)
    EXPECT_TRUE(read.letter_at(letter.box)) << static_cast<char>(letter.character);
  for (const tagRECT& mark : {blot, stroke, crumb}) EXPECT_FALSE(read.letter_at(mark)) << mark.left;
}

}  // namespace
}  // namespace zenk
