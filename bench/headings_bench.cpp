// How many letters of headings are lost: twenty faces, light ones among them, from 14 to 90 points, in three
// resolutions. Each heading stands above lines of small text.
//
//   headings_bench [FACE]
//
// With a face, each lost letter is named, and the pages are left in the current folder as pictures.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <string>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Orvel/locate_zones.h"
#include "Orvel/recognize.h"
#include "Orvel/records/page_context.h"
#include "drawn/drawn_page.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// An argument has to match one of these names in full. A run over the whole list makes 540 pages:
// twenty faces, nine sizes, three resolutions.
constexpr const char* FACES[] = {
    "Liberation Serif",
    "Liberation Sans",
    "Liberation Mono",
    "DejaVu Sans Semi-Condensed",
    "DejaVu Serif",
    "Lato Light",
    "Lato",
    "Lato Black",
    "Roboto Light",
    "Open Sans Light",
    "URW Gothic",
    "URW Bookman",
    "Nimbus Sans Narrow Semi-Condensed",
    "C059",
    "Old Standard TT",
    "GFS Didot",
    "Linux Libertine O",
    "Open Sans Condensed Light Condensed",
    "Roboto Slab",
    "PT Serif",
};
constexpr f64 SIZES[] = {14, 18, 24, 30, 36, 48, 60, 72, 90};
constexpr i32 RESOLUTIONS[] = {150, 300, 600};

// Two headings with small text between them, moved down by the height of the first: at 90 points
// that is 117, so the text begins at 177 and the second heading at 257. The words are full of
// single strokes such as l, i and I.
drawn::Page heading_page(const char* face, f64 size) {
  drawn::Page page;
  const f64 height = size * 1.3;
  page.add(drawn::Text{
      .paragraphs = {{.text = "deals Illness", .font = {.family = face, .size = size}, .align = drawn::Align::left}},
      .columns = {{30, 50, 540, height}}});
  // Set without a font of its own, so it does not follow the face or size under test. Its letters
  // are judged like those of the headings.
  page.add(drawn::Text{.paragraphs = {{.text = "The council will hold its hall until all bills are paid, and "
                                               "the mill by the hill is still idle. Little else was told of it."}},
                       .columns = {{30, 60 + height, 400, 60}}});
  page.add(drawn::Text{
      .paragraphs = {{.text = "Hillside Filth", .font = {.family = face, .size = size}, .align = drawn::Align::left}},
      .columns = {{30, 140 + height, 540, height}}});
  return page;
}

// One for a stroke that looks the same in many faces, else the character itself.
char32_t shape_of(char32_t c) { return c == 'I' || c == '1' || c == '|' ? U'l' : c; }

// The letters that stand in `truth`, but not in `read`, of the longest text that both hold.
std::string missing_letters(const std::u32string& truth, const std::u32string& read) {
  const std::size_t rows = truth.size(), columns = read.size();
  // `at(r, c)` is the length of the longest common text of `truth` from r on and `read` from c on.
  // The extra row and column stay zero and stand for an end that is reached, which is why the
  // table is filled backwards.
  std::vector<i32> common((rows + 1) * (columns + 1));
  const auto at = [&](std::size_t r, std::size_t c) -> i32& { return common[r * (columns + 1) + c]; };
  for (std::size_t r = rows; r-- > 0;)
    for (std::size_t c = columns; c-- > 0;)
      at(r, c) = truth[r] == read[c] ? at(r + 1, c + 1) + 1 : std::max(at(r + 1, c), at(r, c + 1));
  std::string missing;
  for (std::size_t r = 0, c = 0; r < rows;) {
    // Walks forward along one longest match. A read letter is passed over when that costs no
    // match; otherwise the true letter is missing. With "hill" read as "hll", h matches, passing
    // over an l would lower the rest from 2 to 1, and so i is reported.
    if (c < columns && truth[r] == read[c]) {
      ++r, ++c;
    } else if (c < columns && at(r, c + 1) == at(r, c)) {
      ++c;
    } else {
      missing += static_cast<char>(truth[r++]);
    }
  }
  return missing;
}

struct Losses {
  std::string located;  // no clump of a text region holds most of it; '/' where a line falls apart
  std::string read;     // no longer in the text
};

// Judges the clumps as locate_zones leaves them, before recognition runs, and then compares the
// recognized text with the drawn letters.
Losses losses(const drawn::Drawing& drawing) {
  std::unique_ptr<CPage> page;
  if (LoadPage(drawing.bw, {}, page) != ERR_OK || locate_zones(*page, 0x40404, 0, nullptr, nullptr) != ERR_OK)
    return {"failed", ""};
  struct Place {
    I2BOX box;
    // Belongs to the page and is only compared by address, to tell whether letters of a line share
    // a region.
    const POLY_REGN* region;
  };
  std::vector<Place> clumps;
  for (const POLY_REGN* region : page->engine_ctx->text_blocks)
    for (const CLUMP* clump : region->clumps)
      if (!clump->outlines.empty()) clumps.push_back({clump->box, region});
  Losses lost;
  std::map<i32, const POLY_REGN*> region_of_line;
  std::u32string truth, read;
  constexpr i32 ROUNDING = 2;
  const auto& m = page->transform;
  for (const drawn::Letter& letter : drawing.letters) {
    truth += shape_of(letter.character);
    // Three quarters down the box the point meets the stem of an i, even if its dot is a clump of
    // its own.
    const f64 x = (letter.box.left + letter.box.right) / 2.0, y = letter.box.top + letter.box.height() * 0.75;
    const I2COORD middle{clamp_i16(static_cast<i32>(x * m[0] + y * m[3] + m[6])),
                         clamp_i16(static_cast<i32>(x * m[1] + y * m[4] + m[7]))};
    const auto found = std::ranges::find_if(clumps, [&](const Place& clump) {
      // Negative inside the box, else the distance to its nearer side. With a box from 100 to 120,
      // a point at 122 still belongs to it and one at 123 does not.
      return std::max(clump.box.x0 - middle.x, middle.x - clump.box.x1) <= ROUNDING &&
             std::max(clump.box.y0 - middle.y, middle.y - clump.box.y1) <= ROUNDING;
    });
    if (found == clumps.end()) {
      lost.located += static_cast<char>(letter.character);
    } else if (region_of_line.try_emplace(letter.line, found->region).first->second != found->region) {
      lost.located += '/';
      region_of_line[letter.line] = found->region;
    }
  }
  if (__OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0) != ERR_OK) return {"failed", ""};
  i32 count = 0;
  const LETTER* letters = page->GetText(count);
  for (i32 i = 0; i < count; ++i)
    if (letters[i].code != ' ') read += shape_of(letters[i].code);
  lost.read = missing_letters(truth, read);
  release_page_context(*page);
  return lost;
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  Losses all;
  for (const char* face : FACES) {
    if (argc > 1 && std::string(face) != argv[1]) continue;
    std::printf("%s\n", face);
    for (const i32 dpi : RESOLUTIONS)
      for (const f64 size : SIZES) {
        const drawn::Drawing drawing = drawn::draw(heading_page(face, size), {.dpi = dpi});
        const Losses lost = losses(drawing);
        all.located += lost.located, all.read += lost.read;
        // Pages without a loss print nothing and leave no picture.
        if (lost.located.empty() && lost.read.empty()) continue;
        std::printf("  %3d dpi %2g points: %s lost, %s unread\n", dpi, size, lost.located.c_str(), lost.read.c_str());
        std::fflush(stdout);
        // The face is not part of the name; pictures are saved only when a single face was asked
        // for.
        const std::string picture = "heading-" + std::to_string(dpi) + "-" + std::to_string(static_cast<i32>(size));
        if (argc > 1) drawing.bw.Save((picture + ".png").c_str());
      }
  }
  std::printf("%zu lost, %zu unread\n", all.located.size(), all.read.size());
}
