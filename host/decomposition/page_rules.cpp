// The rule lines of a page, out of its 1-bit image: whole rules, and for pale pages what a search by force finds.
//
// The latter takes anything long and thin; what follows here keeps the rules among it. Strokes of letters and pieces of
// pictures go, pieces of one rule become one line. Lines stand at the middle of their ink.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>

#include "host/base/log.h"
#include "host/decomposition/decomposition.h"
#include "host/decomposition/whole_rules.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

constexpr i32 MAX_LINE_OFFSET = 3;  // pixels across, between two lines that are one

constexpr f64 MIN_INCHES = 1.0 / 6, MIN_VERTICAL_INCHES = 1.0 / 3;  // letters stand upright
constexpr i32 FILL_PERCENT = 70;
constexpr f64 MAX_WIDTH_INCHES = 1.0 / 20, MAX_GAP_INCHES = 1.0 / 10;
constexpr i32 MIN_MAX_WIDTH = 3;
constexpr i32 MIN_SLENDERNESS = 9;  // length by thickness; stems of headlines are stouter

// A line with the axis taken out: it runs from `from` to `to`, and stands at `at_from` and `at_to` there.
struct PageStroke {
  i32 from, at_from, to, at_to, width;
  i32 at(i32 place) const {
    if (to == from) return at_from;
    return at_from + static_cast<i32>(static_cast<i64>(at_to - at_from) * (place - from) / (to - from));
  }
};
template <bool VERTICAL, class LINE>
PageStroke stroke_of(const LINE& line) {
  if (VERTICAL) return {line.y1, line.x1, line.y2, line.x2, line.width};
  return {line.x1, line.y1, line.x2, line.y2, line.width};
}
template <bool VERTICAL>
RLINE line_of(const PageStroke& stroke) {
  RLINE line;
  line.x1 = VERTICAL ? stroke.at_from : stroke.from, line.y1 = VERTICAL ? stroke.from : stroke.at_from;
  line.x2 = VERTICAL ? stroke.at_to : stroke.to, line.y2 = VERTICAL ? stroke.to : stroke.at_to;
  line.width = static_cast<u16>(std::clamp(stroke.width, 1, 0xffff));
  line.flags = VERTICAL ? RLINE_VERTICAL : RLINE_HORIZONTAL;
  return line;
}

// Beyond the image is paper.
template <bool VERTICAL>
bool has_ink(const CImage& bw, i32 place, i32 at) {
  const i32 x = VERTICAL ? at : place, y = VERTICAL ? place : at;
  return x >= 0 && y >= 0 && x < bw.width && y < bw.height && bw.row(y)[x / 8] << x % 8 & 0x80;
}

// Whether there is ink within `reach` across the line.
template <bool VERTICAL>
bool ink_near(const CImage& bw, i32 place, i32 at, i32 reach) {
  for (i32 near = at - reach; near <= at + reach; ++near)
    if (has_ink<VERTICAL>(bw, place, near)) return true;
  return false;
}

// Whether the stroke is a row of small pieces, as the feet of letters make along a line of text, or their stems from
// line to line. A worn rule has a long piece somewhere.
template <bool VERTICAL>
bool is_all_in_pieces(const CImage& bw, const PageStroke& stroke, i32 dpi) {
  constexpr i32 SOLID_DIVISOR = 4, SOLID_PERCENT = 70;
  const i32 length = stroke.to - stroke.from, reach = 2 + length / 200;  // paper bends
  const i32 enough = std::min(dpi / SOLID_DIVISOR, length * SOLID_PERCENT / 100);
  i32 piece = 0;
  for (i32 place = stroke.from; place < stroke.to && piece < enough; ++place)
    piece = ink_near<VERTICAL>(bw, place, stroke.at(place), reach) ? piece + 1 : 0;
  return piece < enough;
}

// Whether ink goes on beyond the stroke on both sides for more than a third of its length: then it is a piece of a
// picture or of a letter. An underline has its letters on one side only.
template <bool VERTICAL>
bool lies_in_ink(const CImage& bw, const PageStroke& stroke) {
  const i32 beside = stroke.width / 2 + 2;  // one pixel for the stroke's rough edge, one beyond
  const i32 length = stroke.to - stroke.from;
  i32 inside = 0;
  for (i32 place = stroke.from; place < stroke.to && 3 * (inside + stroke.to - place) > length; ++place) {
    const i32 at = stroke.at(place);
    inside += has_ink<VERTICAL>(bw, place, at - beside) && has_ink<VERTICAL>(bw, place, at + beside);
  }
  return 3 * inside > length;
}

// Puts pieces together that follow each other along one line. Strokes are taken by their start; each row of buckets
// holds the strokes that a later one could continue.
std::vector<PageStroke> joined(std::vector<PageStroke> pieces, i32 max_gap) {
  constexpr i32 BUCKET = 4 * MAX_LINE_OFFSET;
  std::stable_sort(pieces.begin(), pieces.end(),
                   [](const PageStroke& a, const PageStroke& b) { return a.from < b.from; });
  std::vector<PageStroke> result;
  std::map<i32, std::vector<std::size_t>> open;  // by the place of their end; values are places in `result`
  for (const PageStroke& piece : pieces) {
    std::size_t before = result.size();
    for (i32 bucket = (piece.at_from - MAX_LINE_OFFSET) / BUCKET; bucket <= (piece.at_from + MAX_LINE_OFFSET) / BUCKET;
         ++bucket) {
      std::vector<std::size_t>& ends = open[bucket];
      std::erase_if(ends, [&](std::size_t i) { return result[i].to < piece.from - max_gap; });
      for (std::size_t i : ends)
        if (std::abs(result[i].at_to - piece.at_from) <= MAX_LINE_OFFSET && (before == result.size() || i < before))
          before = i;
    }
    if (before == result.size()) {
      result.push_back(piece);
    } else {
      PageStroke& line = result[before];
      std::erase(open[line.at_to / BUCKET], before);
      const i32 length = std::max(line.to - line.from, 1), added = std::max(piece.to - piece.from, 1);
      line.width = static_cast<i32>((static_cast<i64>(line.width) * length + static_cast<i64>(piece.width) * added) /
                                    (length + added));
      if (piece.to > line.to) line.to = piece.to, line.at_to = piece.at_to;
    }
    open[result[before].at_to / BUCKET].push_back(before);
  }
  return result;
}

template <bool VERTICAL>
RECERR search_by_force(const CImage& bw, std::vector<RLINE>& lines) {
  const i32 dpi = VERTICAL ? bw.y_res : bw.x_res;
  const i32 min_length = std::max(static_cast<i32>(dpi * (VERTICAL ? MIN_VERTICAL_INCHES : MIN_INCHES)), 1);
  const i32 max_width = std::max(static_cast<i32>(dpi * MAX_WIDTH_INCHES), MIN_MAX_WIDTH);
  std::vector<RECLINE> found;
  if (const RECERR error = ImgSearchLine(bw, VERTICAL, nullptr, found, min_length, 0, max_width, FILL_PERCENT))
    return error;
  std::vector<PageStroke> pieces;
  for (const RECLINE& line : found) {
    const PageStroke stroke = stroke_of<VERTICAL>(line);
    const bool is_rule = stroke.to - stroke.from >= MIN_SLENDERNESS * stroke.width &&
                         !is_all_in_pieces<VERTICAL>(bw, stroke, dpi) && !lies_in_ink<VERTICAL>(bw, stroke);
    if (is_rule) pieces.push_back(stroke);
  }
  for (const PageStroke& line : joined(std::move(pieces), static_cast<i32>(dpi * MAX_GAP_INCHES)))
    lines.push_back(line_of<VERTICAL>(line));
  return ERR_OK;
}

RLINE line_of(const WholeRule& rule, I2COORD origin) {
  const auto pixel = [](f32 x) { return static_cast<i32>(std::floor(x)); };
  RLINE line;
  line.x1 = origin.x + pixel(rule.from.x), line.y1 = origin.y + pixel(rule.from.y);
  line.x2 = origin.x + pixel(rule.to.x), line.y2 = origin.y + pixel(rule.to.y);
  line.width = static_cast<u16>(std::max(1l, std::lround(rule.thickness)));
  line.flags = rule.is_row ? RLINE_HORIZONTAL : RLINE_VERTICAL;
  return line;
}

RECERR search_whole_rules(const CImage& bw, const tagRECT* area, std::vector<RLINE>& lines,
                          bool (*stopped)() = nullptr) {
  CImage part;
  if (area && !bw.GetImageArea(part, area, nullptr, 0)) return GetImgErrorCode();
  const CImage& searched = area ? part : bw;
  if (searched.empty() || searched.bpp != 1) return SetImgErrorCode(ERR_NO_IMAGE);
  const tagRECT cut = area ? intersection(*area, bw.bounds()) : bw.bounds();
  const I2COORD origin{static_cast<i16>(cut.left), static_cast<i16>(cut.top)};
  for (const WholeRule& rule : WholeRulesOf(searched, stopped)) lines.push_back(line_of(rule, origin));
  return ERR_OK;
}

// Answers for all searches that a page asks for.
template <class F>
RECERR insert_lines(const CImage* bw, CPage& page, F search) {
  if (!bw) return zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__, "no image for the line search");
  std::vector<RLINE> lines;
  if (const RECERR error = search(*bw, lines)) return error;
  for (const RLINE& line : lines) page.InsertLine(-1, line);
  return ERR_OK;
}
RECERR insert_whole_rules(const CImage* bw, const tagRECT* area, CPage& page, bool (*stopped)() = nullptr) {
  return insert_lines(
      bw, page, [=](const CImage& image, auto& lines) { return search_whole_rules(image, area, lines, stopped); });
}

// --- Merging two searches ---

template <bool VERTICAL>
void merge_direction(std::span<const RLINE> a, std::span<const RLINE> b, std::vector<RLINE>& out) {
  constexpr i32 COVERED_PERCENT = 80, BUCKET = 64;
  constexpr u16 DIRECTION = VERTICAL ? RLINE_VERTICAL : RLINE_HORIZONTAL;
  const auto of_direction = [](const RLINE& line) { return (line.flags & RLINE_DIRECTION) == DIRECTION; };
  const auto for_buckets = [](const PageStroke& stroke, auto&& visit) {
    const auto [low, high] = std::minmax(stroke.at_from, stroke.at_to);
    for (i32 bucket = (low - MAX_LINE_OFFSET) / BUCKET; bucket <= (high + MAX_LINE_OFFSET) / BUCKET; ++bucket)
      visit(bucket);
  };
  const std::size_t first = out.size();
  std::map<i32, std::vector<PageStroke>> known;  // by where they stand, in rows of buckets
  for (const RLINE& line : a) {
    if (!of_direction(line)) continue;
    out.push_back(line);
    const PageStroke stroke = stroke_of<VERTICAL>(line);
    for_buckets(stroke, [&](i32 bucket) { known[bucket].push_back(stroke); });
  }
  for (const RLINE& line : b) {
    if (!of_direction(line)) continue;
    const PageStroke stroke = stroke_of<VERTICAL>(line);
    bool covered = false;
    const auto covers = [&](const PageStroke& other) {
      const i32 from = std::max(stroke.from, other.from), to = std::min(stroke.to, other.to), middle = (from + to) / 2;
      return 100 * (to - from) >= COVERED_PERCENT * (stroke.to - stroke.from) &&
             std::abs(stroke.at(middle) - other.at(middle)) <= MAX_LINE_OFFSET;
    };
    for_buckets(stroke, [&](i32 bucket) {
      const auto row = known.find(bucket);
      covered = covered || (row != known.end() && std::any_of(row->second.begin(), row->second.end(), covers));
    });
    if (!covered) out.push_back(line);
  }
  std::stable_sort(out.begin() + static_cast<std::ptrdiff_t>(first), out.end(), [](const RLINE& l, const RLINE& r) {
    return stroke_of<VERTICAL>(l).at_from < stroke_of<VERTICAL>(r).at_from;
  });
}

}  // namespace

RECERR DecompSearchLines(CPage& page, int, const tagRECT* area, bool (*stopped)()) {
  return insert_whole_rules(page.CreateImage(IMAGE_PAGE_PARSE), area, page, stopped);
}

RECERR DecompSearchLinesEx(CPage& page, CImage& mask) {
  const CImage* image = page.CreateImage(IMAGE_PAGE_PARSE);
  if (!image || mask.empty()) return insert_whole_rules(image, nullptr, page);
  CImage inside = *image;
  if (const RECERR error = AndImgs(inside, mask)) return error;
  return insert_whole_rules(&inside, nullptr, page);
}

RECERR DecompSearchLinesForce(CPage& page, bool, void*, CPage& out) {
  return insert_lines(page.CreateImage(IMAGE_PAGE_PARSE), out, [](const CImage& bw, std::vector<RLINE>& lines) {
    const RECERR error = search_by_force<false>(bw, lines);
    return error ? error : search_by_force<true>(bw, lines);
  });
}

int MergeLines(std::span<const RLINE> a, std::span<const RLINE> b, std::vector<RLINE>& out) {
  out.clear();
  merge_direction<false>(a, b, out);
  merge_direction<true>(a, b, out);
  return static_cast<int>(out.size());
}

}  // namespace zenk
