// Step `zlv-builtin`: the templates that zlv brings along. They show letters of small print, whose bars and counters
// run together on the grid.
#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "Engine/classifiers/zlv/records/language_charsets.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "Engine/classifiers/zlv/shapes/match_sample.h"
#include "drawn/drawn_page.h"
#include "host/base/strings.h"
#include "tools/train/step.h"
#include "tools/train/zlv/zlv_samples.h"

namespace zenk::train {
namespace {

// Both are needed: letters are drawn and found again by their Unicode character, but stored under
// the engine's code, which may differ.
struct Wanted {
  u8 code;
  char16_t character;
};

struct Table {
  const char* name;
  // An exact number: `draw_rows` stops when it is reached and throws if the fonts give fewer.
  size_t rows;
  i32 limit;  // the distance that letters keep from their template
  std::vector<Wanted> letters;
};

// With 14 letters for 14 rows, the first font alone fills the common table if each letter gives a
// sample. The section sign needs 19 different looks of one letter, so it goes through many fonts.
std::vector<Table> tables() {
  std::vector<Wanted> common, vietnamese;
  for (const char letter : std::string_view("HU#nt0NMWhmw8&"))
    common.push_back({static_cast<u8>(letter), static_cast<char16_t>(letter)});
  ZLV_CHARSET letters;
  zlv_add_vietnamese_letters(letters);
  for (u16 code = 0; code < 256; ++code)
    if (const ZLV_CHAR_INFO* info = letters.info(code)) vietnamese.push_back({static_cast<u8>(code), info->unicode});
  constexpr i32 CLOSE = 40, USUAL = 72;  // trained templates cover what is further from the common ones
  return {{"ZLV_BUILTIN_TEMPLATES", 14, CLOSE, common},
          {"ZLV_VIETNAMESE_TEMPLATES", 77, USUAL, vietnamese},
          {"ZLV_SECTION_SIGN_TEMPLATES", 19, CLOSE, {{0xA7, u'§'}}}};
}

// The order decides which rows a table gets, as `draw_rows` stops when it is full. The family
// changes fastest and the size slowest: the first four fonts are the upright, regular ones at 9
// points. There are 3 * 2 * 2 * 4 = 48 in all.
std::vector<drawn::Font> fonts() {
  std::vector<drawn::Font> all;
  for (const f64 size : {9., 7., 12.})
    for (const bool is_italic : {false, true})
      for (const bool is_bold : {false, true})
        for (const char* family : {"Liberation Serif", "Liberation Sans", "DejaVu Serif", "DejaVu Sans"})
          all.push_back({.family = family, .size = size, .bold = is_bold, .italic = is_italic});
  return all;
}

struct Row {
  u8 code;
  i32 height, width;
  // One byte per pixel, row after row. `source_of` joins them as single bits, so each must be 0 or
  // 1.
  std::array<u8, ZLV_GRID_PIXELS> grid;
};

// Each letter in the first font, then in the next one, until the table is full. What looks like an earlier row is left
// out.
std::vector<Row> draw_rows(const Table& table) {
  constexpr i32 DPI = 200;
  ZLV_ENGINE engine;
  // The same as the drawing below is made with, so that the engine measures the letters at their
  // true size.
  engine.x_resolution = engine.y_resolution = DPI;
  std::vector<Row> rows;
  for (const drawn::Font& font : fonts()) {
    std::u16string text;
    // The spaces keep neighbours apart, so that each letter stands alone in its image.
    for (const Wanted& wanted : table.letters) text += {wanted.character, u' '};
    std::string markup = utf8(text);
    // The text is read as markup, where a bare '&' would begin an entity. Replacing one is enough,
    // since no table has the letter twice.
    if (const size_t place = markup.find('&'); place != markup.npos) markup.replace(place, 1, "&amp;");
    drawn::Page page;
    page.add(drawn::Text{.paragraphs = {{.text = markup, .font = font}}, .columns = {{40, 40, 500, 740}}});
    const drawn::Drawing drawing = drawn::draw(page, {.dpi = DPI});
    for (const drawn::Letter& letter : drawing.letters) {
      // Found by character and not by position, so anything drawn that the table does not ask for
      // is passed over.
      const auto wanted = std::ranges::find(table.letters, letter.character, &Wanted::character);
      const ZLV_IMAGE image = zlv_image_of(drawing.letter_image(letter));
      ZLV_SAMPLE sample;
      if (wanted == table.letters.end() || !zlv_make_sample(engine, image, false, sample)) continue;
      Row row{.code = wanted->code, .height = image.height, .width = image.width, .grid = {}};
      zlv_unpack_bitmap(sample.entry, row.grid);
      // Height and width are not compared: a larger print of the same letter that gives the same
      // grid adds nothing and is left out.
      const auto is_same = [&](const Row& other) { return other.code == row.code && other.grid == row.grid; };
      if (std::ranges::any_of(rows, is_same)) continue;
      rows.push_back(row);
      if (rows.size() == table.rows) return rows;
    }
  }
  // Thrown before `make_templates` writes anything, so the source from an earlier run stays whole.
  throw std::runtime_error(std::string("too few letters for ") + table.name);
}

// One grid row becomes one number, with the leftmost pixel as the highest bit: a row that is empty
// but for 1, 0, 1 at its right end gives 0x005.
std::string source_of(const Row& row, i32 limit) {
  std::string text = "    {{";
  for (size_t y = 0; y < ZLV_GRID; ++y) {
    u32 bits = 0;
    for (size_t x = 0; x < ZLV_GRID; ++x) bits = bits << 1 | row.grid[y * ZLV_GRID + x];
    // Room for "0x", five hexadecimal digits and the closing zero.
    char number[8];
    text.append(number, static_cast<size_t>(std::snprintf(number, sizeof number, "0x%03x", bits)));
    text += y + 1 < ZLV_GRID ? ", " : "}, ";
  }
  return text + std::to_string(row.code) + ", " + std::to_string(row.height) + ", " + std::to_string(row.width) + ", " +
         std::to_string(limit) + "},\n";
}

void make_templates(const TrainingJob& job) {
  std::string text =
      "// Written by `train zlv-builtin`.\n#include \"Engine/classifiers/zlv/shapes/builtin_templates.h\"\n\n"
      "namespace zenk {\n\nnamespace {\n\n// clang-format off\n";
  // Collected apart, because the arrays go into the unnamed namespace of the written source and
  // the spans that show them to others must follow after its end.
  std::string spans;
  for (const Table& table : tables()) {
    const std::string rows = std::string(table.name) + "_ROWS";
    text += "constexpr BUILTIN_TEMPLATE " + rows + "[] = {\n";
    for (const Row& row : draw_rows(table)) text += source_of(row, table.limit);
    text += "};\n";
    spans += std::string("const std::span<const BUILTIN_TEMPLATE> ") + table.name + " = " + rows + ";\n";
  }
  text += "// clang-format on\n\n}  // namespace\n\n" + spans + "\n}  // namespace zenk\n";
  // The path leads out of the folder for trained files into the source tree. The running program
  // keeps its old templates until it is built again.
  job.write("../Engine/classifiers/zlv/shapes/builtin_templates.cpp",
            {reinterpret_cast<const u8*>(text.data()), text.size()});
}

const Step step{"zlv-builtin", 16, "zlv's built-in templates (a source: build again)", make_templates, true};

}  // namespace
}  // namespace zenk::train
