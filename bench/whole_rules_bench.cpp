// What it costs to find the whole rules of a page, measured against Leptonica's boxes of its connected components, and
// how well they are found.
//
//   whole_rules_bench [IMAGE...]
//
// Without images it draws its pages. It may take half as long as pixConnCompBB at 150 dpi, and a third from 300 dpi on.
#include <cmath>

#include "bench/measuring.h"
#include "drawn/sample_pages.h"
#include "host/decomposition/whole_rules.h"

namespace zenk {
namespace {

void measure(const std::string& name, const CImage& page) {
  const PixPtr pix = to_pix(page);
  const f64 unit = median_ms([&] {
    BOXA* boxes = pixConnCompBB(pix.get(), 8);
    boxaDestroy(&boxes);
  });
  std::size_t rules = 0;
  const f64 time = median_ms([&] { rules = FindWholeRules(page).size(); });
  std::printf("%-32s %10.2f ms %9.2f ms %7.2f %7zu", name.c_str(), unit, time, time / unit, rules);
}

// How many of the drawn rules are missing, and how far the others are off in pixels: their ends, and their middle.
void print_errors(const drawn::Drawing& page) {
  const std::vector<WholeRule> found = FindWholeRules(page.bw);
  i32 missing = 0;
  f64 worst_end = 0, worst_middle = 0;
  for (const drawn::DrawnRule& rule : page.rule_lines) {
    const bool is_row = rule.box.width() > rule.box.height();
    const f64 length = is_row ? rule.box.width() : rule.box.height();
    f64 end = length / 2, middle = 0;
    for (const WholeRule& f : found) {
      const f64 x = std::max(std::abs(f.from.x - rule.from.x), std::abs(f.to.x - rule.to.x));
      const f64 y = std::max(std::abs(f.from.y - rule.from.y), std::abs(f.to.y - rule.to.y));
      const f64 along = is_row ? x : y, across = is_row ? y : x;
      if (f.is_row == is_row && across <= rule.width / 2 + 1 && along < end) end = along, middle = across;
    }
    if (end >= length / 2) {
      ++missing;
    } else {
      worst_end = std::max(worst_end, end), worst_middle = std::max(worst_middle, middle);
    }
  }
  std::printf(" %5d of %4zu %7.1f %7.2f", missing, page.rule_lines.size(), worst_end, worst_middle);
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  std::printf("%-32s %13s %12s %7s %7s %13s %7s %7s\n", "page", "pixConnCompBB", "search", "ratio", "rules", "missing",
              "ends", "middle");
  const drawn::Stroke worn{.width = 0.75, .broken = 0.05, .rough = 0.3}, thick{.width = 2};
  const BENCH_PAGE pages[] = {
      {"letter", drawn::letter_page()},
      {"three columns", drawn::columns_page(3)},
      {"newspaper", drawn::news_page()},
      {"table, 150 dpi, turned", drawn::table_page({.broken = 0.05}, 4.8), {.dpi = 150, .skew = 1}},
      {"table", drawn::table_page()},
      {"table, letters across the rules", drawn::table_page(thick, 6.5), {.skew = 1}},
      {"table, worn rules, 600 dpi", drawn::table_page(worn, 4.8), {.dpi = 600, .skew = 2}},
      {"form", drawn::form_page(), {.skew = 0.5}},
  };
  return measure_and_judge(argc, argv, pages, measure, print_errors) ? 0 : 1;
}
