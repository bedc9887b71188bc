// What a page's outline tree costs, measured against Leptonica's boxes of the same connected components.
//
//   outline_tree_bench [IMAGE...]
//
// Without images it draws its pages. Each column shows the median time as a multiple of pixConnCompBB's. Tracing, with
// nesting, may take 1.5 times as long; taking the tree apart and nesting it again, copying and measuring all of it, and
// drawing it into a bitmap stay in the same order. What is drawn must be the page again.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "bench/measuring.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

constexpr int ROUNDS = 15;  // after two to warm up

enum STEP { COMPONENTS, TRACING, NESTING, COPYING, MEASURING, FILLING, STEPS };

class STOPWATCH {
 public:
  template <class WORK>
  void time(STEP step, WORK&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<f64, std::milli> passed = std::chrono::steady_clock::now() - start;
    times_[step].push_back(passed.count());
  }
  void forget() {
    for (auto& times : times_) times.clear();
  }
  f64 median(STEP step) {
    std::vector<f64>& times = times_[step];
    std::ranges::sort(times);
    return times[times.size() / 2];
  }

 private:
  std::vector<f64> times_[STEPS];
};

// Each node's children leave it and are sorted into it again.
void nest_again(std::vector<POLY_BASE*>& containers) {
  for (POLY_BASE* node : containers) {
    POLY_LIST loose;
    loose.append_list(node->children);
    outline_tree_nest(*node, loose, node->children, nullptr);
    node->children.append_list(loose);
  }
}

i64 measure(const std::vector<POLY_STEP*>& outlines, std::vector<i32>& rows) {
  i64 sum = 0;
  for (const POLY_STEP* outline : outlines) {
    sum += poly_area_with_children(*outline);
    sum += static_cast<i64>(outline_perimeter_measure(*outline, 3));
    sum += outline_diagonal_extremes(*outline)[0].x;
    outline_row_ink(*outline, 0, false, rows);
  }
  return sum;
}

bool same_pixels(const PIXELS& a, const PIXELS& b) {
  const std::size_t bytes = static_cast<std::size_t>(a.x_size() + 7) / 8;
  for (i32 y = 0; y < a.y_size(); ++y)
    if (std::memcmp(a.image_data(0, y), b.image_data(0, y), bytes) != 0) return false;
  return true;
}

// False when the drawn tree is not the page.
bool run(const std::string& name, CImage& image) {
  const PIXELS page(image);
  const PixPtr pix = to_pix(image);
  STOPWATCH watch;
  bool right = true;
  std::size_t count = 0;
  i64 sum = 0;
  PIXELS drawn;
  drawn.allocate(page.x_size(), page.y_size(), 1, 300, 300);
  std::vector<i32> rows(static_cast<std::size_t>(page.y_size()));
  for (int round = -2; round < ROUNDS; ++round) {
    if (round == 0) watch.forget();
    watch.time(COMPONENTS, [&] {
      BOXA* boxes = pixConnCompBB(pix.get(), 8);
      boxaDestroy(&boxes);
    });
    POLY_LIST tree, copies;
    POLY_REGN& root = region_from_box(page.x_size(), page.y_size(), tree);
    watch.time(TRACING, [&] { load_outlines_into_tree(page, tree, false); });

    std::vector<POLY_BASE*> containers;
    std::vector<POLY_STEP*> outlines;
    i64 area = 0;
    poly_tree_visit(root, [&](POLY_BASE& node) {
      if (!node.children.empty()) containers.push_back(&node);
      if (POLY_STEP* outline = as_outline(&node)) outlines.push_back(outline), area += outline->area;
    });
    count = outlines.size();
    watch.time(NESTING, [&] { nest_again(containers); });
    watch.time(COPYING, [&] {
      for (POLY_BASE* node : root.children) copies.append_at_end(outline_copy(*as_outline(node)).release());
    });
    watch.time(MEASURING, [&] { sum += measure(outlines, rows); });
    std::memset(drawn.image_data(), 0, static_cast<std::size_t>(drawn.bytes_per_line()) * drawn.y_size());
    watch.time(FILLING, [&] {
      outline_xor_into_pixels(root, {0, 0}, drawn);
      pixels_parity_fill(drawn);
    });
    l_int32 ink = 0;
    pixCountPixels(pix.get(), &ink, nullptr);
    right = right && area == ink && same_pixels(drawn, page);
  }
  const f64 unit = watch.median(COMPONENTS);
  std::printf("%-24s %9zu %10.2f ms", name.c_str(), count, unit);
  for (const STEP step : {TRACING, NESTING, COPYING, MEASURING, FILLING})
    std::printf(" %9.2f", watch.median(step) / unit);
  std::printf("%s\n", right ? "" : "  NOT THE PAGE AGAIN");
  return right && sum != 0;
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  std::printf("%-24s %9s %13s %9s %9s %9s %9s %9s\n", "page", "outlines", "pixConnCompBB", "tracing", "nesting",
              "copying", "measuring", "filling");
  const BENCH_PAGE pages[] = {
      {"letter", drawn::letter_page()},
      {"three columns", drawn::columns_page(3)},
      {"newspaper", drawn::news_page()},
      {"halftone picture", drawn::halftone_page()},
  };
  return !run_on_pages(argc, argv, pages, run);
}
