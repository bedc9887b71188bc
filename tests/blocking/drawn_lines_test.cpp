// Text lines of drawn pages, as they come from the host: each is whole, holds no letter of another one, and its
// baseline runs under its letters.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "Core/ocrclass/records/clump.h"
#include "Engine/blocking/blocking.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/text_lines.h"
#include "Engine/pparse/parse_entry.h"
#include "drawn/sample_pages.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// A page after blocking.
class ReadPage {
 public:
  explicit ReadPage(const CImage& scan) {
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
    BlockingPipeline(job);
    PolygonPipeline(job);
    make_text_lines(job);
    skew = job.gradient;
    for (const POLY_REGN* region : job.text_regions)
      for (const CLUMP* clump : region->clumps)
        if (clump->line_link) clumps_.push_back(clump);
    std::ranges::sort(clumps_, {}, [](const CLUMP* clump) { return clump->box.x0; });
  }

  // The engine may see the page turned and in another resolution.
  drawn::Point seen(drawn::Point p) const {
    const auto& m = page_->transform;
    return {p.x * m[0] + p.y * m[3] + m[6], p.x * m[1] + p.y * m[4] + m[7]};
  }
  // The smallest clump around the middle of a drawn letter; null when no line holds one.
  const CLUMP* letter_at(const tagRECT& box) const {
    const drawn::Point middle = seen({(box.left + box.right) / 2.0, (box.top + box.bottom) / 2.0});
    const I2COORD point{clamp_i16(static_cast<i32>(middle.x)), clamp_i16(static_cast<i32>(middle.y))};
    const CLUMP* found = nullptr;
    for (const CLUMP* clump : clumps_) {
      if (clump->box.x0 > point.x) break;
      if (clump->box.contains(point) && (!found || clump->box.height() < found->box.height())) found = clump;
    }
    return found;
  }

  f64 skew = 0;

 private:
  std::unique_ptr<CPage> page_;
  POLY_LIST tree_, columns_;
  std::vector<const CLUMP*> clumps_;
};

struct LINE_SCORES {
  std::size_t lines = 0, broken = 0;
  std::vector<f64> baselines;  // how far each letter's lies from the true one
};

void add_scores(const drawn::Page& drawn_page, const drawn::Scan& scan, LINE_SCORES& scores) {
  const drawn::Drawing drawing = drawn::draw(drawn_page, scan);
  const ReadPage page(drawing.bw);
  std::vector<std::set<const BK_LINE*>> found(drawing.lines.size());
  std::map<const BK_LINE*, std::vector<f64>> rows;  // baselines of what was drawn
  for (const drawn::Letter& letter : drawing.letters) {
    const CLUMP* const clump = page.letter_at(letter.box);
    if (!clump) continue;
    const drawn::Line& line = drawing.lines[static_cast<std::size_t>(letter.line)];
    const drawn::Point from = page.seen(line.from), to = page.seen(line.to);
    const f64 x = (clump->box.x0 + clump->box.x1) / 2.0, slope = (to.y - from.y) / std::max(1.0, to.x - from.x);
    found[static_cast<std::size_t>(letter.line)].insert(clump->line_link);
    rows[clump->line_link].push_back(from.y - slope * from.x);
    scores.baselines.push_back(std::abs(clump->baseline - (from.y + slope * (x - from.x))));
  }
  scores.lines += found.size();
  for (const auto& lines : found) {
    constexpr f64 ONE_ROW = 10;  // pixels: entries of a table may stand in one line
    const bool is_whole = lines.size() == 1;
    const bool is_alone =
        is_whole && std::ranges::max(rows[*lines.begin()]) - std::ranges::min(rows[*lines.begin()]) < ONE_ROW;
    scores.broken += !is_alone;
  }
}

TEST(DrawnLines, AreWholeAndApart) {
  constexpr drawn::Scan CLEAN{.dpi = 300}, DIRTY{.dpi = 300, .skew = 2, .specks = 0.01}, SMALL{.dpi = 150, .skew = -2};
  LINE_SCORES scores;
  for (const drawn::Scan& scan : {CLEAN, DIRTY, SMALL}) {
    add_scores(drawn::columns_page(3), scan, scores);
    add_scores(drawn::letter_page(), scan, scores);
    add_scores(drawn::news_page(), scan, scores);
  }
  EXPECT_LE(scores.broken, scores.lines / 300);
  std::ranges::sort(scores.baselines);
  EXPECT_LT(scores.baselines[scores.baselines.size() / 2], 2);
}

}  // namespace
}  // namespace zenk
