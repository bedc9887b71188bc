// Whether typewriting and dot-matrix print are told from proportional type.
//
//   pitch_bench [PAGE...]
//
// A line for each page: the share of its letters in lines of fixed pitch. Without pages, drawn ones in twenty faces:
// all of the first group should be 100 %, none of the second.
#include <algorithm>
#include <cstdio>
#include <span>
#include <stdexcept>
#include <string>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Orvel/locate_zones.h"
#include "Orvel/recognize.h"
#include "Orvel/records/page_context.h"
#include "drawn/dot_matrix.h"
#include "drawn/drawn_page.h"
#include "drawn/sample_text.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

constexpr const char* FIXED[] = {"Liberation Mono", "DejaVu Sans Mono", "Courier 10 Pitch", "Courier Prime",
                                 "FreeMono",        "Go Mono",          "GNUTypewriter",    "Nimbus Mono PS"};
constexpr const char* PROPORTIONAL[] = {
    "Liberation Serif", "Liberation Sans", "DejaVu Sans",   "DejaVu Serif", "C059",        "P052",
    "PT Serif",         "Carlito",         "Gentium Basic", "URW Gothic",   "Roboto Slab", "Old Standard TT"};
constexpr i32 RESOLUTIONS[] = {150, 200, 300};
constexpr f64 SIZES[] = {8, 10, 12};

// Four paragraphs in one face and size, set left: justified setting would stretch the spaces and
// take even a fixed-pitch face off its grid.
drawn::Page text_page(const char* family, f64 size, u64 seed) {
  drawn::Writer writer(seed);
  drawn::Text text{.columns = {{60, 50, 440, 500}}};
  for (int i = 0; i < 4; ++i)
    text.paragraphs.push_back({.text = writer.paragraph(5),
                               .font = {.family = family, .size = size},
                               .align = drawn::Align::left,
                               .space_above = size});
  drawn::Page page;
  page.add(text);
  return page;
}

// Percentages of a page's letters, from 0 to 100.
struct SHARES {
  f64 fixed = 0, dots = 0;
};

// Counts letters, not lines, so a long line weighs more than a short one. A page on which either
// step fails gives 0 and 0, the same as one without fixed pitch.
SHARES shares(CPage& page) {
  if (locate_zones(page, 0x40404, 0, nullptr, nullptr) != ERR_OK ||
      __OrvelRecognize(page, nullptr, nullptr, nullptr, page.GetLetters(), 0) != ERR_OK)
    return {};
  i32 letters = 0, fixed = 0, dots = 0;
  for (const POLY_REGN* region : page.engine_ctx->text_blocks)
    for (const LINE_REC* line : region->lines)
      for (const CLUMP* clump = line->first_clump; clump && clump != line->last_clump;
           clump = region->clumps.get_next(clump)) {
        // Clumps of a space kind above 0 stay out of both the count and the total.
        if (clump_space_kind(*clump) > 0) continue;
        ++letters;
        // Pitch is a verdict on the whole line, and each letter carries that of its line: 40
        // letters in a fixed line and 10 in another give 80 %.
        fixed += line_test_flags(*line, LINE_REC::FIXED_PITCH);
        dots += region_test_flags(*region, POLY_REGN::DOT_MATRIX);
      }
  // Must come after the walk, which reaches regions, lines and clumps through engine_ctx.
  release_page_context(page);
  // The lower limit of 1 makes a page without letters 0 % instead of a division by zero.
  return {100.0 * fixed / std::max(letters, 1), 100.0 * dots / std::max(letters, 1)};
}

void print(const std::string& name, const SHARES& found) {
  std::printf("%-44s %5.1f %% fixed  %5.1f %% dots\n", name.c_str(), found.fixed, found.dots);
  std::fflush(stdout);
}

// An image that cannot be loaded also counts as 0 and 0.
SHARES shares(const CImage& image) {
  std::unique_ptr<CPage> page;
  return LoadPage(image, {}, page) == ERR_OK ? shares(*page) : SHARES{};
}

// Each face is drawn on nine pages, three sizes at three resolutions. The line gives the plain
// mean of their shares, whatever their numbers of letters, then the lowest and the highest. An
// exception ends only its own face, and the next one follows.
void print_group(std::span<const char* const> families) {
  for (const char* family : families) try {
      // These start at the opposite ends of the range, so that the first page sets both: a share
      // of 60 makes least and most 60.
      f64 least = 100, most = 0, sum = 0;
      i32 count = 0;
      for (const i32 dpi : RESOLUTIONS)
        for (const f64 size : SIZES) {
          // The resolution is also the seed, so the three sizes at one resolution start from the
          // same seed.
          const f64 share = shares(drawn::draw(text_page(family, size, static_cast<u64>(dpi)), {.dpi = dpi}).bw).fixed;
          least = std::min(least, share), most = std::max(most, share), sum += share, ++count;
        }
      std::printf("%-24s %5.1f %% fixed  (%.1f to %.1f)\n", family, sum / count, least, most);
      std::fflush(stdout);
    } catch (const std::runtime_error& error) {
      std::printf("%s\n", error.what());  // a font that is not installed
    }
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  for (int i = 1; i < argc; ++i) {
    std::unique_ptr<CPage> page;
    const std::string path = argv[i];
    // A path without a slash stays whole, because npos + 1 wraps around to 0. A page that fails to
    // load gets no line.
    if (LoadPage(argv[i], 0, {}, page) == ERR_OK) print(path.substr(path.rfind('/') + 1), shares(*page));
  }
  if (argc > 1) return 0;
  print_group(FIXED);
  // One face of each kind, in dots: 48 pages, all from seed 1, so that they differ only in face,
  // resolution, dot and size.
  for (const char* family : {"Liberation Mono", "Liberation Sans"})
    for (const i32 dpi : RESOLUTIONS)
      for (const f64 dot : {0.65, 0.75, 0.95, 1.2})
        for (const f64 size : {10, 12}) {
          // The longest name, such as "Liberation Mono 12, dots of 0.65 at 300 dpi", has 43
          // characters and fits the 44 columns that print gives it.
          char name[64];
          std::snprintf(name, sizeof name, "%s %.0f, dots of %.2f at %d dpi", family, size, dot, dpi);
          print(name, shares(drawn::dot_matrix(text_page(family, size, 1), dot, dpi)));
        }
  print_group(PROPORTIONAL);
}
