// A file as it comes, and its sections without the check sum, which random bytes hardly ever pass.
#include <algorithm>

#include "Engine/classifiers/csel/csel_files.h"
#include "Engine/classifiers/csel/shape_library.h"

using namespace zenk;

// First tries the input as a whole file, then as three bare sections cut by lengths at its start.
// What was read must give matches within bounds and survive being written and read again.
extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  const std::span<const u8> file(bytes, size);
  SHAPE_TABLES tables;
  if (!read_shapes(csel_file_sections(file, CSEL_SHAPES), tables)) {
    if (size < 4) return 0;
    // Two lengths, low byte first, each cut to what is left: size 10 with bytes 4 0 9 0 gives
    // first 4 and second min(9, 2) = 2, so the third section is empty.
    const std::size_t first = std::min<std::size_t>(bytes[0] | bytes[1] << 8, size - 4);
    const std::size_t second = std::min<std::size_t>(bytes[2] | bytes[3] << 8, size - 4 - first);
    const std::span<const u8> sections[] = {file.subspan(4, first), file.subspan(4 + first, second),
                                            file.subspan(4 + first + second)};
    if (!read_shapes(sections, tables)) return 0;
  }
  const SHAPE_LIBRARY library(tables);
  GLYPH_FEATURES glyph{.holes = 1, .width = 20, .height = 30};
  for (std::size_t i = 0; i < glyph.values.size(); ++i) glyph.values[i] = bytes[i % size];
  std::array<SHAPE_MATCH, 10> matches;
  for (const bool has_lines : {false, true}) {
    glyph.has_lines = has_lines;
    const std::size_t found = library.find(glyph, library.select(SHAPE_CLASS_MASK().set()), matches);
    if (found > matches.size()) __builtin_trap();
    // Only the first `found` entries were filled. The cast turns a negative class into a huge
    // number, so one test covers both ends.
    for (std::size_t i = 0; i < found; ++i)
      if (static_cast<std::size_t>(matches[i].shape_class) >= tables.classes.size()) __builtin_trap();
  }
  SHAPE_TABLES again;
  std::vector<std::vector<u8>> sections = shape_sections(tables);
  // The views borrow from `sections`, which must outlive them.
  const std::vector<std::span<const u8>> views(sections.begin(), sections.end());
  if (!read_shapes(views, again) || again.clusters.size() != tables.clusters.size()) __builtin_trap();
  return 0;
}
