/*
 * Turns a pattern store into one output file, in a form that `pattern_file_mode` picks. In one
 * form SHAPE_SOURCE builds a whole C++ source text in its constructor; in the other,
 * `write_examples` trains the letter recognizer with the store's bitmaps and gathers what it
 * learned as records. Both collect their result in memory and hand it to `write_output` last, so
 * an error while collecting comes before the file is touched.
 */
#include "Orvel/display/patterns/pattern_training.h"

#include <cstdio>
#include <cstring>
#include <filesystem>

#include "Orvel/display/patterns/formatted_text.h"
#include "host/base/strings.h"
#include "host/image/cell_grid.h"
#include "host/text/letter_examples.h"
#include "host/text/pcc.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {
namespace {

bool write_output(const std::string& path, const void* bytes, std::size_t size) {
  const bool written = replace_file(local_path(path.c_str()), bytes, size);
  if (!written) std::printf("Could not open %s\n", path.c_str());
  return written;
}

// --- Letters to learn from ---

void train_patterns(const CHPATTERN& store) {
  const std::size_t count = store.patterns.size();
  for (std::size_t i = 0; i < count; ++i) {
    const PATTERN_REC& pattern = *store.patterns[i];
    const PIXELS& bitmap = pattern.bitmap;
    const int id = static_cast<int>(pattern.header.id);
    // Runs inside the loop, so an empty store never divides by zero; with 200 patterns the 50th
    // prints 25%.
    std::printf("%zu/%zu = %zu%%\r", i + 1, count, 100 * (i + 1) / count);
    if (pattern.header.flags & PATTERN_HEADER::IGNORED) continue;
    if (pattern.header.is_unicode()) {
      std::printf("\nID=%d has the Unicode code %04x, and is skipped\n", id, pattern.header.code1);
      continue;
    }
    if (!_pcc_set_bitmap(0, 0, bitmap.image_data(), bitmap.x_size(), bitmap.y_size(), bitmap.bytes_per_line()))
      std::printf("\nID=%d bitmap error\n", id);
    if (const i32 error = _pcc_train_pattern(&pattern.header)) std::printf("\nID=%d training error %d\n", id, error);
  }
  std::printf("\n");
}

// The pieces of a branch, without what stands between them in memory.
std::vector<u8> payload_of(const u8* branch) {
  u16 count = 0;
  std::memcpy(&count, branch + LETTER_BRANCHES::COUNT_AT, sizeof count);
  std::vector<u8> payload(branch + LETTER_BRANCHES::COUNT_AT, branch + LETTER_BRANCHES::HEAD);
  const u8* piece = branch + LETTER_BRANCHES::HEAD;
  // Only the count ends the walk, so the branch must hold that many whole pieces.
  for (; count > 0; --count) {
    piece += LETTER_BRANCHES::PIECE_HEAD;
    // The first byte of a piece is its length and counts itself, so the copy includes it.
    payload.insert(payload.end(), piece, piece + *piece);
    // The step is rounded up to four bytes, the copy is not: a length of 5 moves on by 8, and so
    // does 8.
    piece += (*piece + 3) / 4 * 4;
  }
  return payload;
}

bool write_examples(const CHPATTERN& store, const std::string& path) {
  constexpr std::size_t NEARLY_FULL = 58000;
  const PCC_VISIT visit;
  _pcc_set_path(nullptr, 300, nullptr, 0);
  if (_pcc_init() != 0) {
    std::printf("%s\n", _pcc_error_text());
    return false;
  }
  _pcc_page_init();
  std::printf("--------------------------------\nTraining\n");
  train_patterns(store);
  std::vector<u8> file;
  bool fits = true;
  i32 branches = 0;
  const u32* const handles = _pcc_get_info(branches);
  for (i32 i = 0; i < branches; ++i) {
    const u8* const branch = handles[i] ? _pcc_get_addr(handles[i]) : nullptr;
    if (!branch) continue;
    const std::vector<u8> payload = payload_of(branch);
    if (payload.size() > LETTER_RECORD::LONGEST) {
      std::printf("ERROR: branch %d is too large (%zu)\n", 2 * i, payload.size());
      // The loop goes on so that each branch that is too large is reported, but nothing is written
      // in the end.
      fits = false;
      continue;
    }
    if (payload.size() > NEARLY_FULL)
      std::printf("WARNING: branch %d is getting close to 64k (%zu)\n", 2 * i, payload.size());
    file.insert(file.end(), std::begin(LETTER_RECORD::SIGN), std::end(LETTER_RECORD::SIGN));
    // After the sign come twice the index and the length, low byte first: branch 3 with 1000 bytes
    // gives 6, 0xE8, 0x03. The cast keeps the low eight bits of each number.
    for (const std::size_t byte : {2 * static_cast<std::size_t>(i), payload.size(), payload.size() >> 8})
      file.push_back(static_cast<u8>(byte));
    file.insert(file.end(), payload.begin(), payload.end());
  }
  _pcc_page_end();
  _pcc_end();
  return fits && write_output(path, file.data(), file.size());
}

// --- Shapes ---

class SHAPE_SOURCE : public FORMATTED_TEXT {
 public:
  explicit SHAPE_SOURCE(const CHPATTERN& store) {
    for (const auto& pattern : store.patterns) {
      // A copy, so that converting its codes leaves the store as it was.
      PATTERN_HEADER header = pattern->header;
      pattern_codes_to_unicode(header);
      CELL_GRID grid;
      // Only a change of section starts an array, so the patterns of a section must stand
      // together, or its array would be opened twice under one name.
      const bool begins = header.ref_tag == PATTERN_HEADER::SECTION && header.ref != section_;
      if (begins) begin(store, header.ref);
      if (get_normalized_buffer(pattern->bitmap, grid)) add_shape(header, grid);
    }
    end();
  }

 private:
  void begin(const CHPATTERN& store, u16 section) {
    if (section_ >= 0) end(), add("\n");
    section_ = section;
    const std::string& name = pattern_section_name(store, section);
    add("PATCHSHAPE patchshapes_%s[] = {\n", name.empty() ? std::to_string(section).c_str() : name.c_str());
  }
  void end() { add("\t{{{ 0}, 0}, 0, 0},\n};\n"); }

  // Its cells in three groups of four rows.
  void add_shape(const PATTERN_HEADER& header, const CELL_GRID& grid) {
    // Rows 0, 4 and 8 open a macro call, and rows 4 and 8 first close the one before; the text
    // after the loop closes the last.
    for (std::size_t y = 0; y < CELL_GRID::SIDE; ++y) {
      if (y % 4 == 0)
        add("%s\t%s\tNORM2PIXM_INL(\t", y == 0 ? "" : "),\n", y == 0 ? "{{{" : "");
      else
        add(",\n\t\t\t\t\t\t");
      for (std::size_t x = 0; x < CELL_GRID::SIDE; ++x) add("%s%d", x == 0 ? "" : ",", grid.rows[y][x]);
    }
    // A line that ends in "\" would go on in the next one.
    const std::string shown = header.code1 < ' ' ? "" : utf8(std::u16string(1, static_cast<char16_t>(header.code1)));
    // Codes below the space show as nothing, since a line feed would break the `//` comment in
    // two.
    add(")}, WIDTH_HEIGHT_DEVIATION(%d, %d, %d)}, %#x, %d},\t// '%s'\n\n", header.width, header.height,
        header.deviation, header.code1, header.curves, shown.c_str());
  }

  // Holds a u16 once an array is open, so -1 can only mean that none is.
  i32 section_ = -1;
};

}  // namespace

bool pattern_train_output(const CHPATTERN& store, const std::string& path) {
  constexpr i32 SHAPES = 1;
  if (pattern_file_mode != SHAPES) return write_examples(store, path);
  const SHAPE_SOURCE source(store);
  return write_output(path, source.text().data(), source.text().size());
}

}  // namespace zenk
