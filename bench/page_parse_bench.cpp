// What page parse costs, measured against Leptonica's boxes of the same connected components.
//
//   page_parse_bench [IMAGE...]
//
// Without images it draws its pages. On printed pages the median may be 6 times that of pixConnCompBB, without line
// removal; and the time for each outline must not grow with their number, as the halftone pictures show.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string>
#include <vector>

#include "Engine/pparse/parse_entry.h"
#include "bench/measuring.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

bool run(const std::string& name, CImage& image) {
  const PIXELS page(image);
  const PixPtr pix = to_pix(image);
  i32 components = 0;
  const f64 unit = median_ms([&] {
    BOXA* boxes = pixConnCompBB(pix.get(), 8);
    components = boxaGetCount(boxes);
    boxaDestroy(&boxes);
  });
  std::size_t texts = 0;
  bool right = true;
  const f64 parse = median_ms([&] {
    POLY_LIST tree;
    ParseJob job{.image = page, .tree = tree};
    right = text_decomp_image(job) == ERR_OK && right;
    texts = job.text_regions.size();
  });
  std::printf("%-24s %10d %10.2f ms %10.2f ms %7.2f %9.2f us %7zu\n", name.c_str(), components, unit, parse,
              parse / unit, 1000 * parse / std::max(components, 1), texts);
  return right;
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  std::printf("%-24s %10s %13s %13s %7s %12s %7s\n", "page", "components", "pixConnCompBB", "parse", "times", "each",
              "texts");
  const BENCH_PAGE pages[] = {
      {"letter", drawn::letter_page()},
      {"three columns", drawn::columns_page(3)},
      {"newspaper", drawn::news_page()},
      {"25,000 halftone dots", drawn::halftone_page(25000)},
      {"100,000 halftone dots", drawn::halftone_page(100000)},
      {"400,000 halftone dots", drawn::halftone_page(400000)},
  };
  return !run_on_pages(argc, argv, pages, run);
}
