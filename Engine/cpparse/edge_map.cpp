#include "Engine/cpparse/edge_map.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/records/vector_polygon.h"
#include "host/image/image_ops.h"
#include "thresholds/colour_thresholds.h"

namespace zenk {

namespace {

// --- Lines in maps ---

// Rows of bytes: an image's or a cell map's.
struct ByteMap {
  u8* bytes;
  i32 width, height;
  std::ptrdiff_t stride;

  void clear(i32 x, i32 y) const {
    if (x >= 0 && y >= 0 && x < width && y < height) bytes[y * stride + x] &= static_cast<u8>(~EDGE_BIT);
  }
};

// A straight line of cells. Its thickness grows to the left, or upwards when it does not run down the map.
void clear_map_line(const ByteMap& map, i32 x0, i32 y0, i32 x1, i32 y1, i32 thickness, bool runs_down) {
  const i32 dx = std::abs(x1 - x0), dy = std::abs(y1 - y0), longer = std::max(dx, dy);
  const i32 step_x = x1 < x0 ? -1 : 1, step_y = y1 < y0 ? -1 : 1;
  for (i32 i = 0, error = longer / 2, x = std::max(x0, 0), y = std::max(y0, 0); i <= longer; ++i) {
    map.clear(x, y);
    for (i32 t = 1; t < thickness; ++t) {
      // At the map's edge it grows the other way.
      const i32 away = (runs_down ? x : y) >= t ? -t : t;
      map.clear(runs_down ? x + away : x, runs_down ? y : y + away);
    }
    error -= std::min(dx, dy);
    const bool steps_aside = error < 0;
    if (steps_aside) error += longer;
    if (dx >= dy || steps_aside) x += step_x;
    if (dx < dy || steps_aside) y += step_y;
  }
}

// --- Stripes ---

// Where two lines of pixels, `between` others apart, have one colour over at least `least` pixels, those between take
// it. `along` and `across` are the distances to the next pixel in bytes.
void fill_between(u8* first, i32 length, std::ptrdiff_t along, std::ptrdiff_t across, i32 between, i32 least) {
  const std::ptrdiff_t far = across * (between + 1);
  for (i32 i = 0; i < length;) {
    const u8 colour = first[i * along];
    i32 end = i;
    while (end < length && first[end * along] == colour && first[end * along + far] == colour) ++end;
    if (end - i >= least)
      for (i32 line = 1; line <= between; ++line)
        for (i32 k = i; k < end; ++k) first[k * along + line * across] = colour;
    i = std::max(end, i + 1);
  }
}

}  // namespace

void fill_thin_stripes(CImage& indexed) {
  constexpr i32 LEAST_SIDE = 6;
  const i32 w = indexed.width, h = indexed.height;
  if (std::min(w, h) < LEAST_SIDE) return;
  for (const i32 between : {2, 3})
    for (i32 y = 0; y + between + 1 < h; ++y) fill_between(indexed.row(y), w, 1, indexed.stride, between, 3 * between);
  for (const i32 between : {2, 3})
    for (i32 x = 0; x + between + 1 < w; ++x)
      fill_between(indexed.data + x, h, indexed.stride, 1, between, 3 * between);
}

void majority_filter_3x3(CImage& indexed) {
  constexpr i32 LEAST_SIDE = 4, MAJORITY = 5;
  const i32 w = indexed.width, h = indexed.height;
  if (std::min(w, h) < LEAST_SIDE) return;
  std::vector<u8> above(static_cast<std::size_t>(w)), own(above), like_middle(above);
  for (int pass = 0; pass < 2; ++pass) {
    std::copy_n(indexed.row(0), w, above.begin());
    for (i32 y = 1; y + 1 < h; ++y) {
      u8* row = indexed.row(y);
      std::copy_n(row, w, own.begin());
      const u8* rows[] = {above.data(), own.data(), indexed.row(y + 1)};
      for (i32 x = 1; x + 1 < w; ++x) {
        u8 count = 0;
        for (const u8* r : rows)
          for (i32 k = -1; k <= 1; ++k) count = static_cast<u8>(count + (r[x + k] == rows[1][x]));
        like_middle[x] = count;
      }
      for (i32 x = 1; x + 1 < w; ++x) {
        if (like_middle[x] >= MAJORITY) continue;
        // What outnumbers all others together is left over when each is struck off against another.
        u8 candidate = 0;
        i32 lead = 0, count = 0;
        for (const u8* r : rows)
          for (i32 k = -1; k <= 1; ++k) {
            if (lead == 0) candidate = r[x + k];
            lead += r[x + k] == candidate ? 1 : -1;
          }
        for (const u8* r : rows)
          for (i32 k = -1; k <= 1; ++k) count += r[x + k] == candidate;
        if (count >= MAJORITY) row[x] = candidate;
      }
      above.swap(own);
    }
  }
}

RECERR edge_pixels(const CImage& indexed, CImage& edges) {
  const i32 w = indexed.width, h = indexed.height;
  if (!edges.Create(w, h, indexed.x_res, indexed.y_res, 8)) return GetImgErrorCode();
  for (i32 y = 1; y + 1 < h; ++y) {
    const u8 *above = indexed.row(y - 1), *row = indexed.row(y), *below = indexed.row(y + 1);
    u8* to = edges.row(y);
    for (i32 x = 1; x + 1 < w; ++x) {
      const u8 own = row[x];
      const int differs = (above[x - 1] ^ own) | (above[x] ^ own) | (above[x + 1] ^ own) | (row[x - 1] ^ own) |
                          (row[x + 1] ^ own) | (below[x - 1] ^ own) | (below[x] ^ own) | (below[x + 1] ^ own);
      to[x] = differs ? EDGE_PIXEL : 0;
    }
  }
  return ERR_OK;
}

RECERR make_edge_image(CImage& indexed, CImage* edges) {
  if (!cpparse_ZQ15_line) fill_thin_stripes(indexed);
  majority_filter_3x3(indexed);
  if (!edges) return ERR_OK;
  const RECERR code = edge_pixels(indexed, *edges);
  if (cpparse_saveedgeimage && code == ERR_OK) edges->Save("c:\\temp\\edgeimage8.tif");
  return code;
}

void clear_outline_in_map(const POLY_VECT& polygon, CImage& edges) {
  constexpr i32 THICKNESS = 2;
  const ByteMap map{edges.data, edges.width, edges.height, edges.stride};
  for_each_vector(polygon, [&map](i32 x, i32 y, I2COORD v) {
    clear_map_line(map, x, y, x + v.x, y + v.y, THICKNESS, std::abs(v.x) <= std::abs(v.y));
  });
}

// --- The page's cells ---

void edge_image(const CImage& edges, CellMap& map) {
  const tagSIZE cells{map.width() - 2, map.height() - 2};
  if (edges.empty() || std::min(cells.cx, cells.cy) < 1) return;
  // Where two pixels make a cell, a few that are left over at the end must not shift the others.
  const auto whole_cells = [](i32 pixels, i32 count) {
    return pixels > 2 * count && pixels < 2.01 * count ? 2 * count : pixels;
  };
  const tagRECT area{0, 0, whole_cells(edges.width, cells.cx), whole_cells(edges.height, cells.cy)};
  CImage reduced;
  if (!edges.GetImageArea(reduced, &area, &cells, 0)) return;
  for (i32 y = 0; y < reduced.height; ++y)
    for (i32 x = 0; x < reduced.width; ++x)
      if (reduced.row(y)[x] == EDGE_PIXEL) map.add(x, y, EDGE_BIT);
}

void remove_lines_from_edge_map(CellMap& map, tagSIZE resolution) {
  constexpr i32 ANY_LENGTH = 0, WHOLE = 100;
  CImage cells;
  if (map.empty() || !cells.Create(map.width(), map.height(), resolution.cx, resolution.cy, 1)) return;
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x)
      if (map.row(y)[x] & EDGE_BIT) cells.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);

  const ByteMap bytes{map.row(0), map.width(), map.height(), map.width()};
  for (const bool runs_down : {true, false}) {
    const i32 least = std::max((runs_down ? resolution.cy : resolution.cx) / 5, 1);
    const i32 widest = std::max((runs_down ? resolution.cx : resolution.cy) / 5, 1);
    std::vector<RECLINE> lines;
    if (ImgSearchLine(cells, runs_down, nullptr, lines, least, ANY_LENGTH, widest, WHOLE)) return;
    for (RECLINE line : lines) {
      // The line runs along the middle of its cells, which one more on either side makes sure to cover.
      const i32 width = line.width + 1;
      i32 &from = runs_down ? line.x1 : line.y1, &to = runs_down ? line.x2 : line.y2;
      const i32 last = (runs_down ? map.width() : map.height()) - 1;
      from = std::min(from + width / 2, last), to = std::min(to + width / 2, last);
      clear_map_line(bytes, line.x1, line.y1, line.x2, line.y2, width, runs_down);
    }
  }
}

}  // namespace zenk
