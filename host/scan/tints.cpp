// Tints: even grey that was printed, or scanned, as a field of dots with text on it.
//
// What tells dots from print is their number: thousands to the square inch, where small print has hundreds of letters
// at most. So dots are counted first, and pages without any cost no more. Then the print in each area of dots is told
// from them; when what is left of the dots is as dense all over the area, it was a tint, and goes. In a photograph it
// is not. Letters of a matrix printer may be dots and nothing else: these become strokes instead.
#include <algorithm>
#include <new>
#include <optional>
#include <utility>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/image/image_depth.h"
#include "host/image/image_ops.h"
#include "host/image/ink_bricks.h"
#include "host/image/leptonica_bridge.h"
#include "host/scan/print_on_dots.h"
#include "host/scan/printed_dots.h"

namespace zenk {
namespace {

constexpr i32 CELL_DPI = 300;        // at which a cell has 8 pixels
constexpr i32 LEAST_DOTS = 33 * 33;  // to the square inch; the finest print has 30 times 30
constexpr i32 WINDOW = 3;            // cells on each side of the squares that are compared
constexpr std::size_t LEAST_WINDOWS = 8;

struct Scan {
  CImage& bw;
  const CImage* grey;        // what it was made of, in 8 bits; may be null
  i32 resolution;            // dots to the inch
  bool (*stopped)();         // may be null
  i32 pixel_size = 1;        // of the pixels that were scanned
  bool is_negative = false;  // while light letters are looked for: they are ink then

  bool is_stopped() const { return stopped && stopped(); }
};

// --- Counting dots ---

// How many pieces of ink less holes each cell holds, pieces held together by edges alone; or the same of paper.
struct DotCells {
  i32 size = 8;   // pixels, a multiple of 8
  i32 reach = 1;  // cells around one that are counted with it
  i32 width = 0, height = 0;
  std::vector<i16> dots;

  i32 at(i32 x, i32 y) const {
    return dots[static_cast<std::size_t>(y) * static_cast<std::size_t>(width) + static_cast<std::size_t>(x)];
  }
  // Within reach of a cell.
  i32 around(i32 x, i32 y) const {
    i32 sum = 0;
    for (i32 r = std::max(y - reach, 0); r <= std::min(y + reach, height - 1); ++r)
      for (i32 c = std::max(x - reach, 0); c <= std::min(x + reach, width - 1); ++c) sum += at(c, r);
    return sum;
  }
};

// The set bits of each byte.
constexpr u64 count_in_bytes(u64 word) {
  word -= word >> 1 & 0x5555555555555555;
  word = (word & 0x3333333333333333) + (word >> 2 & 0x3333333333333333);
  return (word + (word >> 4)) & 0x0f0f0f0f0f0f0f0f;
}

// Where a letter fills all that is counted, it looks as dense as dots.
constexpr i32 MOST_WINDOWS_PER_INCH = 14;

// Counts of the rows that are being read, a byte for eight pixels.
class RowCounts {
 public:
  explicit RowCounts(i32 words) : sums_(static_cast<std::size_t>(words), ZERO) {}
  // What count_in_bytes() says; `more` first, since no byte may fall below zero.
  void add(i32 word, u64 more, u64 less) {
    sums_[word] += more;
    sums_[word] -= less;
  }
  // Moves them to the cells that the rows lie in.
  void pour_into(i16* row, i32 cells, i32 bytes_a_cell) {
    for (u64& sum : sums_) {
      if (sum == ZERO) continue;
      const i32 first = static_cast<i32>(&sum - sums_.data()) * 8;
      for (i32 k = 0; k < 8; ++k)
        if (const i32 cell = (first + k) / bytes_a_cell; cell < cells)
          row[cell] = static_cast<i16>(row[cell] + static_cast<i32>(sum >> (56 - 8 * k) & 255) - 128);
      sum = ZERO;
    }
  }

 private:
  static constexpr u64 ZERO = 0x8080808080808080;  // of each byte, since the counts of a row may be negative
  std::vector<u64> sums_;
};

struct PageDots {
  DotCells dark, light;
};

// Pieces less holes are pixels less their common edges plus their common corners: the runs of each row, less those
// that a row has in common with the one above. For paper it is the opposite, but that ink which meets at a corner
// keeps pieces of paper apart no longer.
PageDots count_dots(const CImage& image, i32 resolution) {
  DotCells cells;
  cells.size = 8 * std::max((resolution + CELL_DPI / 2) / CELL_DPI, 1);
  cells.reach = MOST_WINDOWS_PER_INCH * WINDOW * cells.size < resolution ? 2 : 1;
  cells.width = (image.width + cells.size - 1) / cells.size;
  cells.height = (image.height + cells.size - 1) / cells.size;
  cells.dots.resize(static_cast<std::size_t>(cells.width) * static_cast<std::size_t>(cells.height));
  PageDots dots{cells, cells};

  const i32 words = words_for(image.width);
  std::vector<u64> rows[2];
  for (std::vector<u64>& row : rows) row.resize(static_cast<std::size_t>(words));
  RowCounts dark(words), light(words);
  constexpr i32 ROWS_AT_ONCE = 8;  // of four runs a byte each
  for (i32 y = 0; y < image.height; ++y) {
    std::vector<u64>&row = rows[y & 1], &above = rows[~y & 1];
    read_bits(image.row(y), 0, image.width, row.data());
    u64 last = 0, last_above = 0;
    for (i32 i = 0; i < words; ++i) {
      const u64 ink = row[i], up = above[i];
      if (ink) {
        const u64 left = ink >> 1 | last << 63, up_left = up >> 1 | last_above << 63;
        const u64 runs = count_in_bytes(ink & ~left), common_runs = count_in_bytes(ink & up & ~(left & up_left));
        const u64 corners = count_in_bytes((ink & up_left & ~left & ~up) | (left & up & ~ink & ~up_left));
        dark.add(i, runs, common_runs);
        light.add(i, common_runs + corners, runs);
      }
      last = ink, last_above = up;
    }
    if ((y + 1) % ROWS_AT_ONCE != 0 && y + 1 < image.height) continue;
    const std::ptrdiff_t first = static_cast<std::ptrdiff_t>(y / cells.size) * cells.width;
    dark.pour_into(dots.dark.dots.data() + first, cells.width, cells.size / 8);
    light.pour_into(dots.light.dots.data() + first, cells.width, cells.size / 8);
  }
  return dots;
}

// The cells whose surroundings hold as many dots as a screen, as an image of a pixel a cell. Null when there are none.
PixPtr screened_cells(const DotCells& cells, i32 least) {
  PixPtr map;
  const i32 reach = cells.reach;
  std::vector<i32> columns(static_cast<std::size_t>(cells.width));
  const auto add_row = [&](i32 y, i32 sign) {
    if (y < 0 || y >= cells.height) return;
    for (i32 x = 0; x < cells.width; ++x) columns[x] += sign * cells.at(x, y);
  };
  for (i32 y = 0; y < reach; ++y) add_row(y, 1);
  for (i32 y = 0; y < cells.height; ++y) {
    add_row(y + reach, 1);
    add_row(y - reach - 1, -1);
    i32 around = 0;
    for (i32 x = -reach; x < cells.width; ++x) {
      if (x + reach < cells.width) around += columns[x + reach];
      if (x - reach - 1 >= 0) around -= columns[x - reach - 1];
      if (x < 0 || around < least) continue;
      if (!map) map.reset(pixCreate(cells.width, cells.height, 1));
      if (!map) return map;
      pixSetPixel(map.get(), x, y, 1);
    }
  }
  return map;
}

// --- Areas ---

bool is_set(PIX* map, i32 x, i32 y) {
  l_uint32 value = 0;
  return !pixGetPixel(map, x, y, &value) && value;
}

constexpr i32 LETTER = 5;  // cells that a heavy stroke may cover
constexpr i32 MARGIN = 4;  // cells around an area

// A connected part of the screened cells. Its maps begin at the upper left corner of `cells`, which leave room for the
// surroundings and may reach out of the page.
struct Area {
  tagRECT cells;
  PixPtr all, inner;    // with the cells that it touches, and without them
  PixPtr surroundings;  // a strip around it, beyond its frame
};

// The cells of a map that lie in the area by half or more: windows that merely touch a dense screen hold many dots,
// too.
PixPtr cells_inside(const DotCells& cells, PIX* map, i32 left, i32 top) {
  const i32 width = pixGetWidth(map), height = pixGetHeight(map);
  struct Cell {
    i32 x, y, dots;
  };
  std::vector<Cell> found;
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x)
      if (is_set(map, x, y)) found.push_back({x, y, cells.around(left + x, top + y)});
  const auto many = found.begin() + static_cast<std::ptrdiff_t>(found.size() * 3 / 4);
  std::ranges::nth_element(found, many, {}, &Cell::dots);
  const i32 least = many->dots / 2;
  const PixPtr inside = checked(pixCreate(width, height, 1));
  for (const Cell& cell : found)
    if (cell.dots >= least) pixSetPixel(inside.get(), cell.x, cell.y, 1);
  return close_ink(inside.get(), LETTER, LETTER);
}

// The cells without ink, as a map. Null for an image that is smaller than a few.
PixPtr bare_cells(const CImage& image, i32 cell_size) {
  if (std::min(image.width, image.height) < 2 * cell_size) return nullptr;
  PixPtr inked = to_pix(image);
  for (i32 size = 1; size < cell_size && inked; size *= 2) inked.reset(pixReduceRankBinary2(inked.get(), 1, nullptr));
  return checked(pixInvert(nullptr, checked(inked.release()).get()));
}

// Parts tints that lie close together: each has dots of its own. Paper runs between them from side to side.
void part_at_paper(PIX* map, PIX* bare) {
  constexpr i32 EDGE = LETTER;  // cells; windows reach beyond the dots that they count
  BOXA* boxes = pixConnCompBB(map, 4);
  if (!boxes) throw std::bad_alloc();
  for (i32 i = 0; i < boxaGetCount(boxes); ++i) {
    i32 left = 0, top = 0, width = 0, height = 0;
    boxaGetBoxGeometry(boxes, i, &left, &top, &width, &height);
    const auto is_bare = [&](i32 x, i32 y, i32 x_step, i32 y_step, i32 count) {
      while (count > 0 && is_set(bare, x, y)) x += x_step, y += y_step, --count;
      return count == 0;
    };
    for (i32 y = top + EDGE; y < top + height - EDGE; ++y)
      if (is_bare(left, y, 1, 0, width)) pixRasterop(map, left, y, width, 1, PIX_CLR, nullptr, 0, 0);
    for (i32 x = left + EDGE; x < left + width - EDGE; ++x)
      if (is_bare(x, top, 0, 1, height)) pixRasterop(map, x, top, 1, height, PIX_CLR, nullptr, 0, 0);
  }
  boxaDestroy(&boxes);
}

// With the holes that large letters leave in a map of dots. What is higher is a picture.
PixPtr with_letters(PIX* map) {
  constexpr i32 HIGHEST = 18;  // cells
  const PixPtr holes = checked(pixHolesByFilling(map, 4));
  PixPtr whole = checked(pixSelectBySize(holes.get(), 0, HIGHEST, 4, L_SELECT_HEIGHT, L_SELECT_IF_LTE, nullptr));
  pixOr(whole.get(), whole.get(), map);
  return whole;
}

std::vector<Area> areas_of(const DotCells& cells, PIX* map, PIX* bare) {
  constexpr i32 LEAST_CELLS = 100;
  constexpr i32 LEAST_SHARE = 5;  // one 5th of its box: thin areas may lie one in the other by the hundred
  const PixPtr closed = close_ink(map, LETTER, LETTER);
  part_at_paper(closed.get(), bare);
  PIXA* maps = nullptr;
  BOXA* boxes = pixConnComp(closed.get(), &maps, 4);
  if (!boxes) throw std::bad_alloc();
  std::vector<Area> areas;
  for (i32 i = 0; i < boxaGetCount(boxes); ++i) {
    i32 x = 0, y = 0, width = 0, height = 0;
    boxaGetBoxGeometry(boxes, i, &x, &y, &width, &height);
    if (width * height < LEAST_CELLS) continue;
    const PixPtr tight(pixaGetPix(maps, i, L_CLONE));
    l_int32 count = 0;
    pixCountPixels(tight.get(), &count, nullptr);
    if (count < width * height / LEAST_SHARE) continue;
    const PixPtr area = checked(pixAddBorder(cells_inside(cells, tight.get(), x, y).get(), MARGIN, 0));
    const PixPtr frame = checked(pixDilateBrick(nullptr, area.get(), 5, 5));
    areas.push_back({.cells = {x - MARGIN, y - MARGIN, x + width + MARGIN, y + height + MARGIN},
                     .all = with_letters(checked(pixDilateBrick(nullptr, area.get(), 3, 3)).get()),
                     .inner = checked(pixErodeBrick(nullptr, area.get(), 3, 3)),
                     .surroundings = checked(pixDilateBrick(nullptr, area.get(), 2 * MARGIN + 1, 2 * MARGIN + 1))});
    pixSubtract(areas.back().surroundings.get(), areas.back().surroundings.get(), frame.get());
  }
  boxaDestroy(&boxes);
  pixaDestroy(&maps);
  return areas;
}

// --- One area ---

i32 ink_in(const CImage& image, const tagRECT& box) {
  u64 bits[MAX_ROW_WORDS];
  i32 ink = 0;
  for (i32 y = box.top; y < box.bottom; ++y) {
    read_bits(image.row(y), box.left, box.width(), bits);
    for (i32 i = 0; i < words_for(box.width()); ++i) ink += count_ink(bits[i]);
  }
  return ink;
}

// Whether it ends at paper, though something else may stand close by. A part of a photograph that happens to be even
// ends at other parts.
bool lies_on_paper(const Scan& scan, i32 cell_size, const Area& area) {
  const CImage& image = scan.bw;
  const auto is_inky = [&](i32 x, i32 y) {
    const i32 left = (area.cells.left + x) * cell_size, top = (area.cells.top + y) * cell_size;
    const tagRECT box = intersection({left, top, left + cell_size, top + cell_size}, image.bounds());
    const i32 size = std::max(box.width(), 0) * std::max(box.height(), 0), ink = size > 0 ? ink_in(image, box) : 0;
    return scan.is_negative ? ink < size * 3 / 4 : ink > size / 4;
  };
  const PixPtr around = checked(pixDilateBrick(nullptr, area.all.get(), 2 * MARGIN + 1, 2 * MARGIN + 1));
  const PixPtr inky(pixCopy(nullptr, area.all.get()));
  for (i32 y = 0; y < area.cells.height(); ++y)
    for (i32 x = 0; x < area.cells.width(); ++x)
      if (is_set(around.get(), x, y) && !is_set(inky.get(), x, y) && is_inky(x, y)) pixSetPixel(inky.get(), x, y, 1);
  const PixPtr reached = checked(pixSeedfillBinary(nullptr, area.all.get(), inky.get(), 4));
  l_int32 cells = 0, touching = 0;
  pixCountPixels(area.surroundings.get(), &cells, nullptr);
  pixCountPixels(checked(pixAnd(nullptr, area.surroundings.get(), reached.get())).get(), &touching, nullptr);
  return touching <= (scan.is_negative ? cells / 5 : cells / 2);
}

// The squares of WINDOW cells inside the area, as boxes in pixels of the page.
std::vector<tagRECT> windows_in(const Area& area, i32 cell_size, const tagRECT& bounds) {
  std::vector<tagRECT> windows;
  const auto is_inside = [&](i32 left, i32 top) {
    for (i32 y = top; y < top + WINDOW; ++y)
      for (i32 x = left; x < left + WINDOW; ++x)
        if (!is_set(area.inner.get(), x, y)) return false;
    return true;
  };
  for (i32 y = MARGIN + 1; y + WINDOW <= area.cells.height(); y += WINDOW)
    for (i32 x = MARGIN + 1; x + WINDOW <= area.cells.width(); x += WINDOW) {
      if (!is_inside(x, y)) continue;
      const i32 left = (area.cells.left + x) * cell_size, top = (area.cells.top + y) * cell_size;
      const tagRECT box{left, top, left + WINDOW * cell_size, top + WINDOW * cell_size};
      if (intersection(box, bounds) == box) windows.push_back(box);
    }
  return windows;
}

// A grey that many windows have, from the palest to the darkest of them.
struct Tone {
  f32 from = 0, to = 0;
  std::size_t windows = 0;

  bool holds(f32 grey) const { return grey >= from && grey <= to; }
};

// The most common one of greys that are in order.
Tone common_tone(const std::vector<f32>& greys) {
  constexpr f32 SPREAD = 1.2f, LEAST_SPREAD = 0.02f;
  Tone best;
  std::size_t end = 0;
  for (std::size_t i = 0; i < greys.size(); ++i) {
    const f32 darkest = SPREAD * greys[i] + LEAST_SPREAD;
    while (end < greys.size() && greys[end] <= darkest) ++end;
    if (end - i > best.windows) best = {greys[i], darkest, end - i};
  }
  return best;
}

// What an area is tinted with. The rows of a table may be of two tones by turns, and its head of another one.
struct Tones {
  Tone first, second;
  bool by_turns = false;

  bool holds(f32 grey) const { return first.holds(grey) || second.holds(grey); }
};

// None for photographs, whose dots have all sizes, for greys on which no dark letter could be read, and for paper with
// print so fine that it was taken for dots.
std::optional<Tones> find_tones(std::vector<f32> greys, bool is_negative) {
  constexpr f32 PALEST = 0.015f;
  const f32 darkest = is_negative ? 0.45f : 0.55f;  // what is between is no ground for light letters
  std::ranges::sort(greys);
  const std::size_t count = greys.size();
  if (count == 0 || greys[count / 2] < PALEST) return {};
  Tones tones{common_tone(greys)};
  tones.by_turns = tones.first.windows < count / 2;
  std::erase_if(greys, [&tones](f32 grey) { return tones.first.holds(grey); });
  const Tone other = common_tone(greys);
  if (tones.by_turns && tones.first.windows + other.windows < count * 3 / 4) return {};
  const bool is_head = other.from <= darkest && other.windows >= std::max(LEAST_WINDOWS, greys.size() * 3 / 4);
  if (tones.by_turns || is_head) tones.second = other;
  if (std::max(tones.first.from, tones.second.from) > darkest) return {};
  return tones;
}

// Those with hardly any print, and dots of the most common size: print covers dots, and makes more or less ink of them.
// None for most photographs.
std::vector<tagRECT> bare_windows(const Scan& scan, const DotCells& cells, const std::vector<tagRECT>& windows) {
  struct Window {
    tagRECT box;
    i32 dots = 0, ink = 0;
  };
  std::vector<Window> found;
  for (const tagRECT& box : windows) {
    i32 dots = 0;
    for (i32 y = box.top / cells.size; y < box.bottom / cells.size; ++y)
      for (i32 x = box.left / cells.size; x < box.right / cells.size; ++x) dots += cells.at(x, y);
    found.push_back({box, dots});
  }
  const auto many = found.begin() + static_cast<std::ptrdiff_t>(found.size() * 3 / 4);
  std::ranges::nth_element(found, many, {}, &Window::dots);
  const i32 least = many->dots * 9 / 10;
  std::erase_if(found, [least](const Window& window) { return window.dots < least; });
  for (Window& window : found) window.ink = ink_in(scan.bw, window.box);
  std::ranges::stable_sort(found, {}, &Window::ink);
  std::vector<f32> greys;
  for (const Window& window : found)
    greys.push_back(static_cast<f32>(window.ink) / static_cast<f32>(window.box.width() * window.box.height()));
  constexpr std::size_t LEAST_ALIKE = 35;  // percent
  if (100 * common_tone(greys).windows < LEAST_ALIKE * found.size()) return {};
  const std::size_t quarter = (found.size() + 3) / 4;
  std::size_t best = 0;
  for (std::size_t i = 0; i + quarter <= found.size(); ++i)
    if (found[i + quarter - 1].ink - found[i].ink < found[best + quarter - 1].ink - found[best].ink) best = i;
  std::vector<tagRECT> bare;
  for (std::size_t i = 0; i < quarter; ++i) bare.push_back(found[best + i].box);
  return bare;
}

// --- Tones ---

// The darkness of the pixels that are set in `free`, counted in black ones.
i32 darkness_in(const CImage& grey, const CImage& free, const tagRECT& box) {
  i32 darkness = 0;
  for (i32 y = box.top; y < box.bottom; ++y)
    for (i32 x = box.left; x < box.right; ++x)
      if (free.row(y)[x / 8] << x % 8 & 0x80) darkness += 255 - grey.row(y)[x];
  return darkness / 255;
}

constexpr f32 UNKNOWN = -1;  // grey

// How grey the windows are where they are `free` of print. Those of a grey scan are binarised according to what stands
// beside them, so there the scan itself tells.
std::vector<f32> greys_of(const Scan& scan, const CImage& dots, const CImage& free, const std::vector<tagRECT>& windows,
                          const tagRECT& area) {
  struct Counts {
    i32 room = 0, ink = 0;  // the ink that lies in the room
  };
  std::vector<Counts> counts;
  CImage grey;
  if (scan.grey && !scan.grey->GetImageArea(grey, &area, nullptr, 0)) throw std::bad_alloc();
  for (const tagRECT& w : windows) {
    const tagRECT box{w.left - area.left, w.top - area.top, w.right - area.left, w.bottom - area.top};
    const i32 room = ink_in(free, box), darkness = scan.grey ? darkness_in(grey, free, box) : ink_in(dots, box);
    counts.push_back({room, scan.grey && scan.is_negative ? room - darkness : darkness});
  }
  // A few dots more or less are much to a single window, above all in coarse scans, so each is taken together with
  // those beside it.
  const std::size_t beside = scan.pixel_size > 1 ? 4 : 1;
  const i32 enough = windows[0].width() * windows[0].height() / 3;
  std::vector<f32> greys(windows.size(), UNKNOWN);
  for (std::size_t i = 0; i < windows.size(); ++i) {
    if (counts[i].room < enough) continue;
    Counts sum;
    for (std::size_t k = i - std::min(i, beside); k < std::min(i + beside + 1, windows.size()); ++k)
      if (windows[k].top == windows[i].top) sum.room += counts[k].room, sum.ink += counts[k].ink;
    greys[i] = static_cast<f32>(sum.ink) / static_cast<f32>(sum.room);
  }
  return greys;
}

struct Tint {
  PixPtr cells;                  // of the area; null when there is no tint
  bool beside_pictures = false;  // which are the rest of the area
};

// Parts an area into its tint and the pictures that stand on it or beside it.
Tint find_tint(const Scan& scan, const std::vector<f32>& greys, const std::vector<tagRECT>& windows, const Area& area,
               i32 cell_size) {
  std::vector<f32> known = greys;
  std::erase(known, UNKNOWN);
  const std::optional<Tones> tones = find_tones(known, scan.is_negative);
  if (!tones || known.size() < windows.size() / 3) return {};
  const auto for_each_window = [&](auto use) {
    for (std::size_t i = 0; i < windows.size(); ++i)
      if (greys[i] != UNKNOWN)
        use(windows[i].left / cell_size - area.cells.left, windows[i].top / cell_size - area.cells.top,
            tones->holds(greys[i]));
  };

  const PixPtr others = checked(pixCreateTemplate(area.all.get()));
  for_each_window([&](i32 x, i32 y, bool is_tinted) {
    if (!is_tinted) pixRasterop(others.get(), x, y, WINDOW, WINDOW, PIX_SET, nullptr, 0, 0);
  });
  // Single windows lie at an edge, or hold a stroke that was taken for dots.
  constexpr i32 LONE = WINDOW + 1, GAP = 4 * WINDOW, FRAME = 3;
  const PixPtr groups = checked(pixOpenBrick(nullptr, others.get(), LONE, LONE));
  const PixPtr whole = checked(pixCloseSafeBrick(nullptr, groups.get(), GAP, GAP));
  const PixPtr pictures = checked(pixDilateBrick(nullptr, whole.get(), FRAME, FRAME));
  l_int32 has_none = 1;
  pixZero(pictures.get(), &has_none);
  Tint tint{checked(pixSubtract(nullptr, area.all.get(), pictures.get())), !has_none};

  // Drawings are uneven all over.
  std::size_t even = 0, uneven = 0;
  for_each_window([&](i32 x, i32 y, bool is_tinted) {
    if (is_set(tint.cells.get(), x + WINDOW / 2, y + WINDOW / 2)) ++(is_tinted ? even : uneven);
  });
  if (even < LEAST_WINDOWS || even < (tones->by_turns ? 5 : 20) * uneven) return {};
  return tint;
}

// What stands on the dots, once they are gone.
struct Pieces {
  i32 letters = 0, others = 0;  // by their sizes; specks count for nothing
};

Pieces count_pieces(const Scan& scan, const CImage& print) {
  const i32 least = std::max(print.y_res / 50, 3), speck = print.y_res / 100;
  Pieces pieces;
  for (const tagRECT& box : ImageSegmentation(print, nullptr, scan.stopped)) {
    if (std::max(box.width(), box.height()) <= speck) continue;
    const bool is_letter = box.height() >= least && box.height() <= print.y_res && box.width() <= print.x_res;
    ++(is_letter ? pieces.letters : pieces.others);
  }
  return pieces;
}

// Whether there are letters. A bar of a chart is as even as a tint, but there is nothing on it. Where there are
// pictures as well, the even part may belong to them: what is left of its dots is mostly smaller than letters.
bool are_text(const Pieces& pieces, bool is_negative, bool beside_pictures) {
  constexpr i32 MANY = 10, CRUMBS_A_LETTER = 3;
  if (beside_pictures && pieces.letters < MANY) return false;
  return (beside_pictures || is_negative ? 1 : CRUMBS_A_LETTER) * pieces.letters > pieces.others;
}

// The cells of one of the area's maps as pixels, in `box`.
CImage mask_of(const Area& area, const PixPtr& map, i32 cell_size, const tagRECT& box) {
  CImage mask;
  if (!mask.Create(box.width(), box.height(), 1)) throw std::bad_alloc();
  for (i32 y = 0; y < mask.height; ++y) {
    u8* const row = mask.row(y);
    if (y % cell_size) {
      std::copy_n(mask.row(y - 1), mask.stride, row);
      continue;
    }
    for (i32 x = 0; x < mask.width; x += 8)
      if (is_set(map.get(), (box.left + x) / cell_size - area.cells.left, (box.top + y) / cell_size - area.cells.top))
        row[x / 8] = 0xff;
    if (mask.width % 8) row[mask.width / 8] &= static_cast<u8>(0xff00 >> mask.width % 8);
  }
  return mask;
}

// `a` less `b`, of the same size.
CImage without(const CImage& a, const CImage& b) {
  CImage rest = a;
  for (i32 y = 0; y < a.height; ++y)
    for (i32 i = 0; i < (a.width + 7) / 8; ++i) rest.row(y)[i] &= static_cast<u8>(~b.row(y)[i]);
  return rest;
}

// One area on its way: what lies on its dots, and the places of these.
struct AreaWork {
  const DotCells& cells;
  const Area& area;
  const std::vector<tagRECT>& windows;
  tagRECT box;           // on the page
  CImage mask, on_dots;  // what may be cleaned, and the ink there
};

// The print that a way to tell it from the dots has found, and where dots are to go.
struct Found {
  CImage print, cleaned;
  Pieces pieces;

  bool is_clean() const { return pieces.letters > pieces.others; }
};

// Nothing when there is no tint, or no text on it.
std::optional<Found> look_for_text(const Scan& scan, const AreaWork& work, CImage print) {
  CImage covered = print;
  ImgDilatation8(covered);
  if (scan.is_stopped()) return {};
  const CImage dots = without(work.on_dots, covered), places = without(work.mask, covered);
  if (scan.is_stopped()) return {};
  const std::vector<f32> greys = greys_of(scan, dots, places, work.windows, work.box);
  const Tint tint = find_tint(scan, greys, work.windows, work.area, work.cells.size);
  if (!tint.cells) return {};
  Found found{std::move(print), mask_of(work.area, tint.cells, work.cells.size, work.box), {}};
  AndImgs(found.print, found.cleaned);
  if (scan.is_stopped()) return {};
  found.pieces = count_pieces(scan, found.print);
  if (scan.is_stopped() || !are_text(found.pieces, scan.is_negative, tint.beside_pictures)) return {};
  return found;
}

// Where the scan itself tells: its dots are so fine that they are one grey to the eye.
std::optional<Found> text_on_even_grey(const Scan& scan, const AreaWork& work, const std::vector<tagRECT>& bare) {
  if (!scan.grey) return {};
  CImage grey, print;
  if (!scan.grey->GetImageArea(grey, &work.box, nullptr, 0)) throw std::bad_alloc();
  if (scan.is_negative) ImageInvert(grey);
  std::vector<tagRECT> samples;
  for (const tagRECT& w : bare)
    samples.push_back({w.left - work.box.left, w.top - work.box.top, w.right - work.box.left, w.bottom - work.box.top});
  if (!cut_print_on_even_grey(std::move(grey), samples, print)) return {};
  print.x_res = print.y_res = scan.resolution;
  AndImgs(print, work.mask);
  std::optional<Found> text = look_for_text(scan, work, std::move(print));
  return text && text->is_clean() ? std::move(text) : std::nullopt;
}

// `steps` are those of the area before, and become this one's.
std::optional<Found> text_on_screen(const Scan& scan, const AreaWork& work, const std::vector<tagRECT>& bare,
                                    std::vector<ScreenStep>& steps) {
  std::vector<ScreenStep> found = find_screen_steps(scan.bw, bare, steps);
  if (found.empty()) return {};
  CImage print = work.on_dots;
  keep_print_on_screen(print, mask_of(work.area, work.area.inner, work.cells.size, work.box), found,
                       measure_dot_length(scan.bw, bare), scan.stopped);
  if (scan.is_stopped()) return {};
  std::optional<Found> text = look_for_text(scan, work, std::move(print));
  if (text) steps = std::move(found);
  return text;
}

std::optional<Found> text_on_dither(const Scan& scan, const AreaWork& work, const std::vector<tagRECT>& bare) {
  CImage print = work.on_dots;
  keep_print_on_dither(print, scan.bw, bare, scan.stopped);
  return scan.is_stopped() ? std::nullopt : look_for_text(scan, work, std::move(print));
}

void clean_area(const Scan& scan, const DotCells& cells, const Area& area, std::vector<ScreenStep>& steps) {
  const CImage& image = scan.bw;
  const std::vector<tagRECT> windows = windows_in(area, cells.size, image.bounds());
  l_int32 cell_count = 0;
  pixCountPixels(area.inner.get(), &cell_count, nullptr);
  const bool is_ragged = windows.size() * WINDOW * WINDOW < static_cast<std::size_t>(cell_count) / 3;
  if (windows.size() < LEAST_WINDOWS || is_ragged || scan.is_stopped() || !lies_on_paper(scan, cells.size, area))
    return;
  const std::vector<tagRECT> bare = bare_windows(scan, cells, windows);
  if (bare.empty() || scan.is_stopped()) return;

  const tagRECT& at = area.cells;
  const tagRECT box = intersection(
      {at.left * cells.size, at.top * cells.size, at.right * cells.size, at.bottom * cells.size}, image.bounds());
  AreaWork work{cells, area, windows, box, mask_of(area, area.all, cells.size, box), {}};
  if (!image.GetImageArea(work.on_dots, &box, nullptr, 0)) throw std::bad_alloc();
  work.on_dots.x_res = work.on_dots.y_res = scan.resolution;
  AndImgs(work.on_dots, work.mask);
  // Light letters leave most of their dark ground. Between dark letters the paper is in pieces, too, but there is more
  // of it.
  if (scan.is_negative && 2 * ink_in(work.on_dots, work.on_dots.bounds()) > ink_in(work.mask, work.mask.bounds()))
    return;
  std::optional<Found> text = text_on_even_grey(scan, work, bare);
  if (!text && !scan.is_stopped()) text = text_on_screen(scan, work, bare, steps);
  // The dots of a coarse scan that was enlarged seem to lie on a screen, and change their shapes from one to the next.
  if ((!text || !text->is_clean()) && !scan.is_stopped()) {
    std::optional<Found> other = text_on_dither(scan, work, bare);
    if (other && (!text || other->is_clean())) text = std::move(other);
  }
  if (!text || scan.is_stopped()) return;
  CImage all;
  if (!image.GetImageArea(all, &box, nullptr, 0)) throw std::bad_alloc();
  all = without(all, text->cleaned);
  OrImgs(all, text->print);
  scan.bw.CopyRect(all, nullptr, {clamp_i16(box.left), clamp_i16(box.top)});
}

void clean_areas(const Scan& scan, const DotCells& cells, const std::vector<Area>& areas) {
  std::vector<ScreenStep> steps;
  for (const Area& area : areas) {
    if (scan.is_stopped()) return;
    clean_area(scan, cells, area, steps);
  }
}

// Turns ink into paper and back.
class Negative {
 public:
  explicit Negative(CImage& image) : image_(image) { ImageInvert(image_); }
  ~Negative() { ImageInvert(image_); }
  Negative(const Negative&) = delete;
  Negative& operator=(const Negative&) = delete;

 private:
  CImage& image_;
};

void clean_scan(Scan scan) {
  const PageDots dots = count_dots(scan.bw, scan.resolution);
  const i64 side = (2 * dots.dark.reach + 1) * dots.dark.size;
  const i32 least = static_cast<i32>(LEAST_DOTS * side * side / (i64{scan.resolution} * scan.resolution));
  const PixPtr dark = screened_cells(dots.dark, least), light = screened_cells(dots.light, least);
  if (!dark && !light) return;
  if (dark && scan.pixel_size == 1 && join_printed_dots(scan.bw, scan.resolution)) return;

  const PixPtr bare = bare_cells(scan.bw, dots.dark.size);
  if (!bare) return;  // no room for a tint

  // Cells of eight pixels must be smaller than the gaps between lines of text.
  constexpr i32 LEAST_DPI = 250;
  const tagSIZE twice{2 * scan.bw.width, 2 * scan.bw.height};
  if (scan.resolution < LEAST_DPI && std::max(twice.cx, twice.cy) <= MAX_IMAGE_SIDE) {
    CImage bw, grey, cleaned;
    if (!from_pix(checked(pixExpandReplicate(to_pix(scan.bw).get(), 2)).get(), bw) ||
        (scan.grey && !scan.grey->GetImageArea(grey, nullptr, &twice, 0)))
      throw std::bad_alloc();
    clean_scan({bw, scan.grey ? &grey : nullptr, 2 * scan.resolution, scan.stopped, 2 * scan.pixel_size});
    if (!from_pix(checked(pixReduceRankBinary2(to_pix(bw).get(), 2, nullptr)).get(), cleaned)) throw std::bad_alloc();
    scan.bw.CopyRect(cleaned, nullptr, {});
    return;
  }

  if (dark) clean_areas(scan, dots.dark, areas_of(dots.dark, dark.get(), bare.get()));
  const std::vector<Area> light_areas = light ? areas_of(dots.light, light.get(), bare.get()) : std::vector<Area>();
  constexpr i32 COARSEST = 2;  // pixels of the scan; in larger ones dark parts of photographs look like light letters
  if (light_areas.empty() || scan.pixel_size > COARSEST || scan.is_stopped()) return;
  // Light letters stand on dark paper once its light dots are gone.
  const Negative negative(scan.bw);
  scan.is_negative = true;
  clean_areas(scan, dots.light, light_areas);
}

}  // namespace

RECERR RemoveTints(CImage& image, const CImage* scanned, bool (*stopped)()) {
  constexpr i32 UNKNOWN_DPI = 300, LOWEST_DPI = 72, HIGHEST_DPI = 2400;
  if (image.empty() || image.bpp != 1) return SetImgErrorCode(ERR_NO_IMAGE);
  try {
    CImage made;
    const bool has_grey =
        scanned && scanned->bpp > 1 && scanned->width == image.width && scanned->height == image.height;
    const CImage* const grey = has_grey ? grey_pixels(*scanned, made) : nullptr;
    if (has_grey && !grey) return GetImgErrorCode();
    clean_scan({.bw = image,
                .grey = grey,
                .resolution = image.x_res > 0 ? std::clamp(image.x_res, LOWEST_DPI, HIGHEST_DPI) : UNKNOWN_DPI,
                .stopped = stopped});
    return ERR_OK;
  } catch (const std::bad_alloc&) {
    return SetImgErrorCode(ERR_NO_MEMORY);
  }
}

}  // namespace zenk
