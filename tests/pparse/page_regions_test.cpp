// Whole drawn pages: where their letters ended up.
#include <gtest/gtest.h>

#include "Core/ocrclass/outlines/polygon_points.h"
#include "Engine/pparse/parse_entry.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

struct LAYOUT {
  i32 columns;
  i32 dpi;
  f64 skew;
};

void PrintTo(const LAYOUT& layout, std::ostream* out) {
  *out << layout.columns << " columns at " << layout.dpi << " dpi, " << layout.skew << " degrees";
}

class ColumnsPage : public testing::TestWithParam<LAYOUT> {};

// Headings across, a picture with text around it and a caption, a table, side notes and a page number.
TEST_P(ColumnsPage, EachTextRegionKeepsToOneColumn) {
  engine_state().allow();
  const LAYOUT& layout = GetParam();
  drawn::Drawing page = drawn::draw(drawn::columns_page(layout.columns), {.dpi = layout.dpi, .skew = layout.skew});
  const PIXELS image(page.bw);
  POLY_LIST tree;
  ParseJob job{.image = image, .tree = tree};
  ASSERT_EQ(text_decomp_image(job), ERR_OK);

  // -1 stands for a letter that no region holds. A letter inside two regions keeps the later
  // index, which is enough for the final count.
  std::vector<i32> regions_of_letters(page.letters.size(), -1);
  for (std::size_t r = 0; r < job.text_regions.size(); ++r) {
    const POLY_REGN& region = *job.text_regions[r];
    // Counted afresh for each region, because the check below asks which zones share this one
    // region.
    std::vector<i32> letters_of_zones(page.zones.size());
    for (std::size_t i = 0; i < page.letters.size(); ++i) {
      const drawn::Letter& letter = page.letters[i];
      const tagRECT& box = letter.box;
      // The middle decides, so a letter whose edge sticks out of a region still belongs to it:
      // left 100 and right 121 give x = 110.
      const I2COORD middle{static_cast<i16>((box.left + box.right) / 2), static_cast<i16>((box.top + box.bottom) / 2)};
      // The box is a quick first test. The outline has the last word, since a region's box can
      // cover ground that its polygon leaves out.
      if (!region.box.contains(middle) || vect_point_inside(region, middle) == 0) continue;
      regions_of_letters[i] = static_cast<i32>(r);
      ++letters_of_zones[letter.zone];
    }
    // With b below a, each pair of zones is compared once and no zone with itself.
    for (std::size_t a = 0; a < page.zones.size(); ++a)
      for (std::size_t b = 0; b < a; ++b) {
        // Zones that share no columns of pixels stand beside each other. Zones that overlap
        // sideways, such as a heading above a column, may share a region.
        const bool side_by_side = to_box(page.zones[a].box).h_overlap(to_box(page.zones[b].box)) <= 0;
        EXPECT_FALSE(side_by_side && letters_of_zones[a] > 0 && letters_of_zones[b] > 0)
            << "region " << r << " holds text of the zones " << b << " and " << a;
      }
  }
  EXPECT_EQ(std::ranges::count(regions_of_letters, -1), 0) << "letters are in no text region";
}

INSTANTIATE_TEST_SUITE_P(Scans, ColumnsPage,
                         testing::Values(LAYOUT{1, 300, 0}, LAYOUT{2, 300, 2}, LAYOUT{3, 150, 0}, LAYOUT{4, 300, -2},
                                         LAYOUT{4, 600, 0}));

}  // namespace
}  // namespace zenk
