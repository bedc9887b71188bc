// What a host may ask about a page between zone location and the release of its context.
#include "Orvel/services/page_services.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/region.h"
#include "Orvel/locate_zones.h"
#include "Orvel/records/page_context.h"
#include "drawn/drawn_page.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// The reference lets a test put further regions beneath the new one through its `children`.
POLY_REGN& add_region(POLY_LIST& list, REGION_TYPE type, const I2BOX& box) {
  POLY_REGN& region = region_from_rect(box, list);
  region.type = type;
  return region;
}

// Regions of other types are ignored, and the margins exist only while exactly one NOISE_REGN is
// among the columns. With none or with two the answer is ERR_NO_CONTEXT.
TEST(PageServices, MarginsAreThoseOfOneRegion) {
  CPage page;
  LocateOrvelCtx context(page, 0, 0);
  i32 box[4] = {};
  EXPECT_EQ(page_margins(context, box), ERR_NO_CONTEXT);
  add_region(context.columns, CONT_COL_REGN, {0, 0, 10, 10});
  add_region(context.columns, NOISE_REGN, {1, 2, 30, 40});
  EXPECT_EQ(page_margins(context, box), ERR_OK);
  EXPECT_EQ(std::vector(box, box + 4), (std::vector{1, 2, 30, 40}));
  add_region(context.columns, NOISE_REGN, {5, 6, 7, 8});
  EXPECT_EQ(page_margins(context, box), ERR_NO_CONTEXT);
}

// A box inside another box is left out, but one inside a text region is reported, so the search
// goes down through regions that are not boxes. A box with left equal to right is skipped.
TEST(PageServices, FramesAreReportedWithoutThoseInside) {
  CPage page;
  LocateOrvelCtx context(page, 0, 0);
  POLY_REGN& root = add_region(context.outline_tree, CONT_REGN, {0, 0, 900, 900});
  POLY_REGN& frame = add_region(root.children, BOX_REGN, {10, 10, 200, 200});
  add_region(frame.children, BOX_REGN, {20, 20, 100, 100});
  POLY_REGN& text = add_region(root.children, TEXT_REGN, {300, 10, 600, 200});
  add_region(text.children, BOX_REGN, {310, 20, 400, 100});
  add_region(root.children, BOX_REGN, {700, 10, 700, 200});  // no width
  std::vector<tagRECT> frames;
  // The lambda captures nothing so that it can become a plain function pointer; the vector reaches
  // it through the `void*` argument.
  const FRAME_CALLBACK add = [](const CELL_INFO* f, void* list) {
    static_cast<std::vector<tagRECT>*>(list)->push_back(f->rect);
  };
  EXPECT_EQ(report_frames(context, add, &frames), ERR_OK);
  EXPECT_EQ(frames, (std::vector<tagRECT>{{10, 10, 200, 200}, {310, 20, 400, 100}}));
}

TEST(PageServices, SignatureComesAsAnImage) {
  drawn::Page sheet{.width = 200, .height = 100};
  sheet.add(drawn::Text{.paragraphs = {{.text = "Obadiah B. Pegg", .font = {.size = 20, .italic = true}}},
                        .columns = {{20, 20, 170, 60}}});
  const CImage ink = drawn::draw(sheet).bw;
  CPage page;
  page.Attach(IMAGE_PAGE_PARSE, ink.Clone());
  LocateOrvelCtx context(page, 0, 0);
  // Smaller than the sheet, so the image has to be cut to the region's box: 540 x 190 pixels.
  const I2BOX area(60, 60, 600, 250);
  POLY_REGN& signature = add_region(context.signatures, SIGN_REGN, {0, 0, ink.width, ink.height});
  // The outlines are loaded from a copy, so `ink` stays as it was drawn for the comparison at the
  // end.
  CImage view = ink;
  load_outlines_into_tree(PIXELS(view), context.signatures, false);
  // The box is narrowed only after the outlines are loaded, which leaves outlines of the full
  // sheet in a region that shows just a part of it.
  vect_set_box(signature, area);
  ASSERT_EQ(signature_count(context), 1);

  CPage* made = nullptr;
  // Starts with values that cannot be the answer, so the check below proves that the call wrote
  // it.
  tagRECT rect{1, 2, 3, 4};
  ASSERT_EQ(signature_image(context, 0, made, rect), ERR_OK);
  // The caller owns the page that was made and has to delete it.
  const std::unique_ptr<CPage> result(made);
  EXPECT_EQ(rect, to_rect(area));
  const CImage& image = *result->GetImage(IMAGE_PREPROCESSED);
  ASSERT_EQ(image.bounds(), (tagRECT{0, 0, area.width(), area.height()}));
  int different = 0, black = 0;
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) {
      // Pixel (0, 0) of the result lies at (60, 60) of the sheet, hence the shift by the corner of
      // `area`.
      different += image.GetPixel(x, y) != ink.GetPixel(area.x0 + x, area.y0 + y);
      black += image.GetPixel(x, y) != 0;
    }
  EXPECT_EQ(different, 0);
  // Two blank images would also show no difference, so there must be a fair amount of ink.
  EXPECT_GT(black, 1000);
}

TEST(PageServices, LettersAreFoundBeforeTheyAreRead) {
  drawn::Page sheet;
  sheet.add(
      drawn::Text{.paragraphs = {{.text = "What was seen once more near our own shore"}, {.text = "no man knows."}},
                  .columns = {{60, 100, 400, 200}}});
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(drawn::draw(sheet).bw, {}, page), ERR_OK);
  ASSERT_EQ(locate_zones(*page, 0x40404, 0, nullptr, nullptr), ERR_OK);
  CLetterCont* found = nullptr;
  ASSERT_EQ(page_parse_letters(*page->engine_ctx, found), ERR_OK);
  // The container belongs to the caller, like the page of a signature.
  const std::unique_ptr<CLetterCont> letters(found);
  const std::string text = letters->Text();
  // Nothing has been recognized yet, so each letter appears as '~', and the two paragraphs give
  // two line ends.
  EXPECT_EQ(std::ranges::count(text, '\n'), 2);
  // The first paragraph has 34 letters, the second 11 with its full stop, together 45.
  EXPECT_NEAR(static_cast<f64>(std::ranges::count(text, '~')), 45, 2) << "wide letters may count as two";
}

}  // namespace
}  // namespace zenk
