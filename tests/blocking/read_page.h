// A drawn page as blocking leaves it: letters in their lines, with baselines and text sizes.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Engine/blocking/blocking.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/text_lines.h"
#include "Engine/pparse/parse_entry.h"
#include "drawn/drawn_page.h"
#include "host/loading/page_load.h"

namespace zenk {

// Ends with a blank, so that copies can be joined into a longer paragraph.
inline constexpr const char* PROSE =
    "The committee met twice in the spring and once more before the summer came. Its members had read the report with "
    "care, and most of them agreed that the bridge would have to wait for another year, since nobody could say where "
    "the money was to come from. Two engineers were asked to look at the pillars again, and to tell the council what "
    "they had found before the end of September. ";

// What else a page may be than a scan.
struct PAGE_KIND {
  bool one_line_regions = false, textual_pdf = false;
  LETTER_GLIMPSE glimpse = {};
};

// Takes a scan through loading, parsing, blocking, polygons and text lines, and then answers which
// clump stands where a letter was drawn. The regions live in the trees of this object, so the
// pointers in `texts` and those from letter_at are good only as long as it is.
class ReadPage {
 public:
  explicit ReadPage(const CImage& scan, PAGE_KIND kind = {}) {
    EXPECT_EQ(LoadPage(scan, {}, page_), ERR_OK);
    const PIXELS image(*page_->GetImage(IMAGE_PAGE_PARSE));
    engine_state().allow();
    ParseJob parse{.image = image, .tree = tree_};
    EXPECT_EQ(text_decomp_image(parse), ERR_OK);
    BlockingJob job{.image = image,
                    .tree = tree_,
                    .text_regions = parse.text_regions,
                    .nontext_regions = parse.nontext_regions,
                    .columns = columns_};
    // Set before the pipelines run, as they read the job.
    job.one_line_regions = kind.one_line_regions, job.textual_pdf = kind.textual_pdf;
    job.glimpse = kind.glimpse;
    BlockingPipeline(job);
    PolygonPipeline(job);
    make_text_lines(job);
    skew = job.gradient;
    texts = job.text_regions;
    // Comes after the lines are made, and leaves out clumps without a line. That is why letter_at
    // finds nothing for specks that no line has taken.
    for (const POLY_REGN* region : texts)
      for (CLUMP* clump : region->clumps)
        if (clump->line_link) clumps_.push_back(clump);
    std::ranges::sort(clumps_, {}, [](const CLUMP* clump) { return clump->box.x0; });
  }

  // The engine may see the page turned and in another resolution.
  drawn::Point seen(drawn::Point p) const {
    // Each point is a row times a 3 x 3 matrix, with the shift in m[6] and m[7]. With no turn or
    // scaling and m[7] = 200, the point 10,10 is seen at 10,210.
    const auto& m = page_->transform;
    return {p.x * m[0] + p.y * m[3] + m[6], p.x * m[1] + p.y * m[4] + m[7]};
  }
  // The smallest clump around the middle of a drawn letter; null when no line holds one.
  CLUMP* letter_at(const tagRECT& box) const {
    const drawn::Point middle = seen({(box.left + box.right) / 2.0, (box.top + box.bottom) / 2.0});
    const I2COORD point{clamp_i16(static_cast<i32>(middle.x)), clamp_i16(static_cast<i32>(middle.y))};
    CLUMP* found = nullptr;
    for (CLUMP* clump : clumps_) {
      // The clumps are sorted by their left sides, so from here on none can hold the point.
      if (clump->box.x0 > point.x) break;
      if (clump->box.contains(point) && (!found || clump->box.height() < found->box.height())) found = clump;
    }
    return found;
  }

  f64 skew = 0;
  std::vector<POLY_REGN*> texts;

 private:
  std::unique_ptr<CPage> page_;
  POLY_LIST tree_, columns_;
  std::vector<CLUMP*> clumps_;
};

}  // namespace zenk
