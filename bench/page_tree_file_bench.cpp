// What reading a page's outline tree from a file costs, measured against tracing it from the page's image.
//
//   page_tree_file_bench [IMAGE...]
//
// Without images it draws its pages. Reading may take as long as tracing. What was read must give the same file again.
#include <leptonica/allheaders.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/page_tree_file.h"
#include "bench/measuring.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

std::string content(const std::string& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

void trace(CImage& image, POLY_LIST& tree) {
  const PIXELS page(image);
  region_from_box(page.x_size(), page.y_size(), tree).type = TEXT_REGN;
  load_outlines_into_tree(page, tree, false);
}

// False when the file cannot be read, or holds something else.
bool run(const std::string& name, CImage& image) {
  const std::string folder = std::filesystem::temp_directory_path() / ("page_tree." + std::to_string(::getpid()));
  const std::string file = folder + "/page.cg", again = folder + "/again.cg";
  std::filesystem::create_directories(folder);
  POLY_LIST tree;
  const FONTSTAT_TABLE fonts;
  const f64 tracing = median_ms([&] {
    POLY_LIST traced;
    trace(image, traced);
    tree = std::move(traced);
  });
  bool right = true;
  const f64 writing = median_ms([&] { right = save_outline_tree(file.c_str(), tree, fonts) == 0 && right; });
  const f64 reading = median_ms([&] {
    POLY_LIST read;
    right = load_outline_tree(file.c_str(), read, nullptr) == 0 && right;
    tree = std::move(read);
  });
  right = save_outline_tree(again.c_str(), tree, fonts) == 0 && content(file) == content(again) && right;
  std::printf("%-24s %9ju %10.2f ms %10.2f ms %10.2f ms %7.2f%s\n", name.c_str(),
              static_cast<std::uintmax_t>(std::filesystem::file_size(file)), tracing, writing, reading,
              reading / tracing, right ? "" : "  NOT THE SAME AGAIN");
  std::filesystem::remove_all(folder);
  return right;
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  std::printf("%-24s %9s %13s %13s %13s %7s\n", "page", "bytes", "tracing", "writing", "reading", "times");
  const BENCH_PAGE pages[] = {
      {"letter", drawn::letter_page()},
      {"three columns", drawn::columns_page(3)},
      {"newspaper", drawn::news_page()},
      {"halftone picture", drawn::halftone_page()},
  };
  return !run_on_pages(argc, argv, pages, run);
}
