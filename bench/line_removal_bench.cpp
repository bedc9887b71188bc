// What it costs to take the lines out of a page, measured against Leptonica's boxes of its connected components, and
// what it does to letters and rules.
//
//   line_removal_bench [IMAGE...]
//
// Without images it draws its pages. It may take four times as long as of pixConnCompBB. Of the letters beside the
// rules 1 in 1000 may be damaged, of those that touch one 3 in 100, and a hundredth of the rules may be left to
// letters.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <string>

#include "bench/measuring.h"
#include "drawn/sample_pages.h"
#include "tests/pparse/removed_lines.h"

namespace zenk {
namespace {

template <class WORK>
f64 milliseconds(WORK&& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<f64, std::milli>(std::chrono::steady_clock::now() - start).count();
}

void measure(const std::string& name, CImage& page) {
  constexpr int ROUNDS = 15;
  const PixPtr pix = to_pix(page);
  const PIXELS image(page);
  f64 unit = INFINITY, time = INFINITY;  // the best of all rounds
  for (int round = 0; round < ROUNDS; ++round) {
    unit = std::min(unit, milliseconds([&] {
                      BOXA* boxes = pixConnCompBB(pix.get(), 8);
                      boxaDestroy(&boxes);
                    }));
    POLY_LIST tree;
    LINE_LISTS edges;
    POLY_REGN& root = region_from_box(page.width, page.height, tree);
    load_outlines_into_tree(image, tree, false);
    set_outline_heights(root);
    time = std::min(time, milliseconds([&] { analyse_lines(image, root.children, 0, &edges); }));
  }
  std::printf("%-32s %10.2f ms %9.2f ms %7.2f", name.c_str(), unit, time, time / unit);
}

void print_damage(drawn::Drawing& page) {
  const LineDamage d = count_damage(page, RemovedLines(page.bw).rest);
  std::printf("   %4d of %5d  %4d of %5d %9.2f %%", d.clear_damaged, d.clear, d.touched_damaged, d.touched,
              d.rule_pixels == 0 ? 0 : 100.0 * static_cast<f64>(d.left_on_rules) / static_cast<f64>(d.rule_pixels));
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  std::printf("%-32s %13s %12s %7s   %13s  %13s %11s\n", "page", "pixConnCompBB", "lines", "ratio", "clear letters",
              "on the rules", "rules left");
  const drawn::Stroke worn{.width = 0.75, .broken = 0.05, .rough = 0.3}, thick{.width = 2};
  const BENCH_PAGE pages[] = {
      {"letter", drawn::letter_page()},
      {"three columns", drawn::columns_page(3)},
      {"table", drawn::table_page()},
      {"table, 150 dpi", drawn::table_page(), {.dpi = 150}},
      {"table, 600 dpi", drawn::table_page(), {.dpi = 600}},
      {"table, turned by 1 degree", drawn::table_page(), {.skew = 1}},
      {"table, letters on the rules", drawn::table_page({}, 4.8)},
      {"table, letters across the rules", drawn::table_page({}, 6.5)},
      {"table, thick rules", drawn::table_page(thick, 4)},
      {"table, worn rules", drawn::table_page(worn, 4.8), {.skew = 0.5, .specks = 0.0005}},
      {"form", drawn::form_page()},
      {"form, worn rules, turned", drawn::form_page(worn), {.skew = 2}},
  };
  return measure_and_judge(argc, argv, pages, measure, print_damage) ? 0 : 1;
}
