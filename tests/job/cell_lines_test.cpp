// Lines of a located page: those of cells that stand half a line apart.
#include <gtest/gtest.h>

#include <map>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Orvel/locate_zones.h"
#include "Orvel/records/page_context.h"
#include "drawn/sample_pages.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// The table's figures are broken over two lines each, and those beside them are not.
TEST(CellLines, KeepTheirLettersApart) {
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(drawn::draw(drawn::columns_page(4, 14), {.dpi = 400}).bw, {.deskew = false}, page), ERR_OK);
  ASSERT_EQ(locate_zones(*page, 0x40404, 0, nullptr, nullptr), ERR_OK);
  std::map<const BK_LINE*, I2BOX> digits;  // the first tall one of each line
  i32 strangers = 0;
  for (const POLY_REGN* region : page->engine_ctx->text_blocks)
    for (const CLUMP* clump : region->clumps) {
      const I2BOX& box = clump->box;
      if (!clump->line_link || box.height() < 20) continue;
      const I2BOX& first = digits.try_emplace(clump->line_link, box).first->second;
      strangers += 2 * first.v_overlap(box) < std::min(first.height(), box.height());
    }
  EXPECT_GT(digits.size(), 200u);
  EXPECT_LT(strangers, 5);
}

}  // namespace
}  // namespace zenk
