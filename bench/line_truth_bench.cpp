// Whether text lines come out whole, where they are, and how tall their letters.
//
//   line_truth_bench [PART OF A PAGE'S NAME [FOLDER FOR PICTURES]]
//
// A line for each kind of page, over resolutions, skews and dirt: lines, how many of them are broken or mixed with
// others, lost letters, and how far off baselines and x-heights (median and 99 of 100, in pixels at 300 dpi) and the
// skew are (degrees, the worst page). With a name, each fault is listed, too.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <numbers>
#include <set>
#include <string>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Orvel/locate_zones.h"
#include "Orvel/records/page_context.h"
#include "drawn/sample_pages.h"
#include "drawn/sample_text.h"
#include "host/image/leptonica_bridge.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// Running text in one face, with superscripts, capitals and small print.
drawn::Page face_page(const char* family, bool italic, u64 seed) {
  drawn::Writer writer(seed);
  drawn::Text text{.columns = {{60, 50, 460, 740}}};
  // Bold marks a headline: it's set to the left, while other text is justified.
  const auto add = [&](std::string content, f64 size, bool bold) {
    text.paragraphs.push_back({.text = std::move(content),
                               .font = {.family = family, .size = size, .bold = bold, .italic = italic},
                               .align = bold ? drawn::Align::left : drawn::Align::justified,
                               .space_above = size});
  };
  add(writer.headline(), 22, true);
  add(writer.paragraph(6), 11, false);
  // Capitals only, so these lines are judged for breaks, mixing and lost letters but yield no
  // baseline or x-height, which are measured at the small letters of FLAT.
  add("THE COUNCIL OF THE TOWN HAS DECIDED THAT NO BOAT MAY LIE AT THE QUAY AFTER DARK, AND THAT THE MILL MUST CLOSE.",
      10, false);
  add(writer.paragraph(4) + " As was shown<sup>12</sup> before, 10 m<sup>2</sup> will do.", 10, false);
  add(writer.paragraph(8), 8, false);
  add(writer.headline(), 14, true);
  add(writer.paragraph(6), 12, false);
  drawn::Page page;
  page.add(text);
  return page;
}

// One kind of page. The seed varies its content, and for "columns" also their number: seed 5 gives
// 2 + 5 % 3 = 4. With sinks at 0 the page stays flat.
struct KIND {
  std::string name;
  drawn::Page (*make)(u32 seed);
  f64 sinks = 0;  // points, at the inner margin
};
const KIND KINDS[] = {
    {"serif", [](u32 seed) { return face_page("Liberation Serif", false, seed); }},
    {"sans", [](u32 seed) { return face_page("DejaVu Sans", false, seed); }},
    {"mono", [](u32 seed) { return face_page("Liberation Mono", false, seed); }},
    {"italic", [](u32 seed) { return face_page("Liberation Serif", true, seed); }},
    {"bookman", [](u32 seed) { return face_page("C059", false, seed); }},
    {"bent", [](u32 seed) { return face_page("Liberation Serif", false, seed); }, 12},
    {"bent more", [](u32 seed) { return face_page("C059", false, seed); }, 25},
    {"columns", [](u32 seed) { return drawn::columns_page(2 + static_cast<i32>(seed % 3), seed); }},
    {"lists", [](u32 seed) { return drawn::list_page(seed); }},
    {"table", [](u32 seed) { return drawn::table_page({}, 0, seed); }},
    {"tight", [](u32 seed) { return drawn::table_page({}, 3, seed); }},
    {"on rules", [](u32 seed) { return drawn::table_page({}, 5, seed); }},
    {"form", [](u32 seed) { return drawn::form_page({}, seed); }},
    {"tints", [](u32 seed) { return drawn::tints_page(0.2, 85, seed); }},
    {"manuscript", [](u32 seed) { return drawn::manuscript_page(2, seed); }},
};
// The inner margin of a thick book: its left tenth sinks, by so many points at the edge of the page.
void bend(drawn::Drawing& drawing, i32 dpi, f64 depth) {
  CImage bent;
  bent.Create(drawing.bw.width, drawing.bw.height, 1);
  bent.x_res = bent.y_res = dpi;
  const f64 unit = dpi / 72.0;
  // How many pixels a column moves down, fading by a factor of e every 60 points. At 300 dpi a
  // depth of 12 points is 50 pixels at the edge and 18 at x = 250.
  const auto sinks = [&](f64 x) { return static_cast<i32>(std::lround(depth * unit * std::exp(-x / (60 * unit)))); };
  for (i32 x = 0; x < bent.width; ++x)
    for (i32 y = 0, down = sinks(x); y + down < bent.height; ++y)
      if (drawing.bw.row(y)[x / 8] << x % 8 & 0x80) bent.row(y + down)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  drawing.bw = std::move(bent);
  // The truth must sink with the ink. Each box moves as a whole, by the drop at its middle. The
  // ends of the drawn lines stay as they were: they are only compared with each other at the same
  // x, where all sink alike.
  for (drawn::Letter& letter : drawing.letters) {
    const i32 down = sinks((letter.box.left + letter.box.right) / 2.0);
    letter.box.top += down, letter.box.bottom += down;
  }
}

constexpr i32 RESOLUTIONS[] = {150, 200, 300, 400, 600};
constexpr f64 SKEWS[] = {0, 0.4, -1.1, 1.9};

// The tally of a page, a kind or the whole run. baselines and x_heights hold one error for each
// line that had enough letters to measure.
struct COUNTS {
  int lines = 0, broken = 0, mixed = 0, letters = 0, lost = 0;
  std::vector<f64> baselines, x_heights;
  f64 skew = 0;
  std::string worst_skew;

  void operator+=(const COUNTS& o) {
    lines += o.lines, broken += o.broken, mixed += o.mixed, letters += o.letters, lost += o.lost;
    baselines.insert(baselines.end(), o.baselines.begin(), o.baselines.end());
    x_heights.insert(x_heights.end(), o.x_heights.begin(), o.x_heights.end());
    // The skew is the worst of all pages, not a sum, and keeps the name of its page.
    if (o.skew > skew) skew = o.skew, worst_skew = o.worst_skew;
  }
  // The value at a given share of the sorted order, or 0 if there are none. Of 200 values, 0.99
  // takes the one at index 197. This reorders the vector, so nothing may rely on the order of the
  // errors.
  static f64 share(std::vector<f64>& values, f64 at) {
    if (values.empty()) return 0;
    const auto place = values.begin() + static_cast<std::ptrdiff_t>(at * static_cast<f64>(values.size() - 1));
    std::ranges::nth_element(values, place);
    return *place;
  }
  void print(const char* name) {
    std::printf(
        "%-12s %6d lines %4d broken %4d mixed %6d letters %5d lost  baseline %.2f %.2f  x-height %.2f %.2f  skew %.3f "
        "%s\n",
        name, lines, broken, mixed, letters, lost, share(baselines, 0.5), share(baselines, 0.99), share(x_heights, 0.5),
        share(x_heights, 0.99), skew, worst_skew.c_str());
    std::fflush(stdout);
  }
};

// Letters without ascender or descender: the bottom of the box is the baseline, and its height the
// x-height.
constexpr std::u32string_view FLAT = U"xzvwrnmu";

// Compares the lines found on one drawn page with the truth. Use one object for one page and call
// run once, since its lists and counts only grow. The drawing and the scan are held by reference
// and must outlive it.
class JUDGE {
 public:
  JUDGE(const drawn::Drawing& drawing, const drawn::Scan& scan, bool lists)
      : drawing_(drawing), scan_(scan), lists_(lists) {}

  COUNTS run(const std::string& name) {
    // Deskewing is off, so that the skew of the drawing is still there to be measured. On failure
    // the counts stay at zero.
    if (LoadPage(drawing_.bw, {.deskew = false}, page_) != ERR_OK ||
        locate_zones(*page_, 0x40404, 0, nullptr, nullptr) != ERR_OK)
      return counts_;
    for (const POLY_REGN* region : page_->engine_ctx->text_blocks)
      for (const CLUMP* clump : region->clumps)
        if (clump->line_link && !clump->outlines.empty()) clumps_.push_back(clump);
    // clump_at stops early and relies on this order.
    std::ranges::sort(clumps_, {}, [](const CLUMP* clump) { return clump->box.y0; });
    for (const drawn::Line& line : drawing_.lines)
      if (drawing_.zones[line.zone].direction == drawn::Direction::across) find_letters(line);
    // Only after all lines have gone through find_letters: whether a line is mixed depends on
    // drawn_lines_ being complete.
    for (const FOUND& found : found_) judge(found);
    // Pages with three lines or fewer are left out of the skew. A gradient of 0.0192 is 1.1
    // degrees.
    if (counts_.lines > 3) {
      const f64 skew = std::atan(page_->engine_ctx->page_gradient) * 180 / std::numbers::pi;
      counts_.skew = std::abs(skew - scan_.skew);
      counts_.worst_skew = name;
    }
    release_page_context(*page_);
    return counts_;
  }

 private:
  struct FOUND {
    const drawn::Line* line;
    std::vector<std::pair<const drawn::Letter*, const CLUMP*>> letters;
  };

  // From pixels of the drawing to the coordinates of the loaded page, in which the clumps lie.
  drawn::Point in_page(f64 x, f64 y) const {
    const auto& m = page_->transform;
    return {x * m[0] + y * m[3] + m[6], x * m[1] + y * m[4] + m[7]};
  }

  // The first clump, from the top, whose box holds the point, with one unit of tolerance on each
  // side; null if there is none. Once a box begins below the point, so do all that follow.
  const CLUMP* clump_at(drawn::Point p) const {
    for (const CLUMP* clump : clumps_) {
      if (clump->box.y0 > p.y + 1) break;
      if (clump->box.y1 > p.y - 1 && clump->box.x0 <= p.x + 1 && clump->box.x1 >= p.x - 1) return clump;
    }
    return nullptr;
  }

  void find_letters(const drawn::Line& line) {
    FOUND found{&line, {}};
    const drawn::Word &first = drawing_.words[line.first_word],
                      &last = drawing_.words[line.first_word + line.words - 1];
    for (i32 i = first.first_letter; i < last.first_letter + last.letters; ++i) {
      const drawn::Letter& letter = drawing_.letters[i];
      if (letter.light) continue;
      // Looks at the middle of the width and 0.7 of the way down: for a box from 100 to 140, at y
      // = 128.
      const CLUMP* const clump =
          clump_at(in_page((letter.box.left + letter.box.right) / 2.0, letter.box.top + letter.box.height() * 0.7));
      // Missed dots, commas and hyphens count as letters but not as lost ones.
      ++counts_.letters;
      if (clump)
        found.letters.push_back({&letter, clump}), drawn_lines_[clump->line_link].insert(&line);
      else if (letter.character != '.' && letter.character != ',' && letter.character != '-')
        ++counts_.lost, lost_ += static_cast<char>(letter.character);
    }
    // A line without a single letter found isn't judged and doesn't count among the lines; its
    // letters still count as lost.
    if (!found.letters.empty()) found_.push_back(std::move(found));
  }

  // The height of the drawn baseline at x: from (100, 200) to (500, 210) it is 205 at x = 300. A
  // line without width would divide by zero.
  f64 baseline_at(const drawn::Line& line, f64 x) const {
    const f64 width = line.to.x - line.from.x;
    return width == 0 ? line.from.y : line.from.y + (line.to.y - line.from.y) * (x - line.from.x) / width;
  }

  void judge(const FOUND& found) {
    ++counts_.lines;
    std::set<const BK_LINE*> parts;
    std::vector<f64> baselines, x_heights;
    // Brings errors to 300 dpi: 4 pixels at 600 dpi count as 2.
    const f64 unit = 300.0 / scan_.dpi;
    for (const auto& [letter, clump] : found.letters) {
      parts.insert(clump->line_link);
      // Such a letter still tells which found line it went to, but can't be measured.
      if (clump->baseline == NOT_SET || FLAT.find(letter->character) == std::u32string_view::npos) continue;
      const f64 x = (letter->box.left + letter->box.right) / 2.0;
      // Page units for each pixel of the drawing; dividing by it takes the errors back to the
      // drawing's pixels.
      const f64 scale = in_page(0, 1).y - in_page(0, 0).y;
      baselines.push_back(std::abs(clump->baseline - in_page(x, letter->box.bottom).y) / scale * unit);
      x_heights.push_back(std::abs((clump->baseline - clump->x_line) / scale - letter->box.height()) * unit);
    }
    // At least three letters are needed, and their median stands for the line, so that one bad
    // clump doesn't spoil it and long lines weigh no more than short ones.
    if (baselines.size() > 2) {
      counts_.baselines.push_back(COUNTS::share(baselines, 0.5));
      counts_.x_heights.push_back(COUNTS::share(x_heights, 0.5));
    }
    const bool is_broken = parts.size() > 1;
    // Mixed means that a found line also took letters from a drawn line at another height, over
    // 0.4 of the letter size away: 16 for size 40. Drawn lines side by side at one height, such as
    // cells of a table row, may share a found line.
    const bool is_mixed = std::ranges::any_of(parts, [&](const BK_LINE* part) {
      return std::ranges::any_of(drawn_lines_[part], [&](const drawn::Line* other) {
        const f64 x = (found.line->from.x + found.line->to.x) / 2;
        return std::abs(baseline_at(*other, x) - baseline_at(*found.line, x)) > 0.4 * found.line->size;
      });
    });
    counts_.broken += is_broken, counts_.mixed += is_mixed;
    if (!lists_ || (!is_broken && !is_mixed)) return;
    std::printf("  %5d %5d %s%s", found.line->box.left, found.line->box.top, is_broken ? "broken " : "",
                is_mixed ? "mixed " : "");
    // Prints the letters that were found, with a bar wherever the next belongs to another found
    // line, as in "bro|ken".
    const BK_LINE* part = nullptr;
    for (const auto& [letter, clump] : found.letters) {
      if (part && clump->line_link != part) std::printf("|");
      part = clump->line_link;
      std::printf("%c", letter->character < 127 ? static_cast<char>(letter->character) : '?');
    }
    std::printf("\n");
  }

 public:
  std::string lost_;

 private:
  const drawn::Drawing& drawing_;
  const drawn::Scan& scan_;
  const bool lists_;
  std::unique_ptr<CPage> page_;
  std::vector<const CLUMP*> clumps_;
  // For each found line, the drawn lines that it took letters from.
  std::map<const BK_LINE*, std::set<const drawn::Line*>> drawn_lines_;
  std::vector<FOUND> found_;
  COUNTS counts_;
};

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  COUNTS all;
  for (const KIND& kind : KINDS) {
    COUNTS counts;
    u32 seed = 1;
    for (const i32 dpi : RESOLUTIONS)
      for (const f64 skew : SKEWS) {
        const std::string name = kind.name + " " + std::to_string(dpi) + " " + std::to_string(skew).substr(0, 4);
        // Before the filter, so that a page keeps its seed, and with it its content and specks,
        // when it's picked out by name.
        ++seed;
        if (argc > 1 && name.find(argv[1]) == std::string::npos) continue;
        // Every third seed is dirty. Seeds start at 2 for each kind, so the first page with specks
        // is the second, at 150 dpi and 0.4 degrees.
        const drawn::Scan scan{.dpi = dpi, .skew = skew, .specks = seed % 3 == 0 ? 0.0005 : 0};
        drawn::Drawing drawing = drawn::draw(kind.make(seed), scan);
        // Before the picture is written and the page judged, so that both show it bent.
        if (kind.sinks > 0) bend(drawing, dpi, kind.sinks);
        if (argc > 2) pixWrite((argv[2] + ("/" + name) + ".png").c_str(), to_pix(drawing.bw).get(), IFF_PNG);
        JUDGE judge(drawing, scan, argc > 1);
        COUNTS page = judge.run(name);
        if (argc > 1) page.print(name.c_str()), std::printf("  lost: %s\n", judge.lost_.c_str());
        counts += page;
      }
    // Kinds that the name filter left out have no lines and aren't printed.
    if (counts.lines > 0) counts.print(kind.name.c_str());
    all += counts;
  }
  all.print("all");
}
