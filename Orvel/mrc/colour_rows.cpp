#include "Orvel/mrc/colour_rows.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

// A colour that comes later takes the place of a known one that is less than `limit` away, or of the nearest one when
// there is no room.
i32 place_of(RGB8 colour, i32 limit, std::vector<RGB8>& palette) {
  constexpr std::size_t MOST_COLOURS = 256;
  i32 nearest = NO_INK, least = limit;
  const bool is_full = palette.size() >= MOST_COLOURS;
  for (std::size_t i = 0; i < palette.size(); ++i)
    if (const i32 distance = color_distance(palette[i], colour); distance < least || (is_full && nearest < 0))
      nearest = static_cast<i32>(i), least = distance;
  if (nearest != NO_INK) return nearest;
  palette.push_back(colour);
  return static_cast<i32>(palette.size()) - 1;
}

// The larger pieces come first and choose the colours.
ROW_COLOURS gather_colours(std::span<const INK_PIECE> pieces) {
  constexpr i32 SAME = 600, LEAST_CONTRAST = 3000;
  std::vector<u32> order(pieces.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), [&](u32 i) { return pieces[i].pixels; });
  ROW_COLOURS found{{}, std::vector<i32>(pieces.size(), NO_INK)};
  for (const u32 i : order)
    if (color_distance(pieces[i].colour, pieces[i].ground) >= LEAST_CONTRAST)
      found.colours[i] = place_of(pieces[i].colour, SAME, found.palette);
  return found;
}

// Each piece with the next one to the right in its row; -1 at the end of one.
std::vector<i32> link_rows(std::span<const INK_PIECE> pieces, i32 resolution) {
  struct Place {
    i32 x, y, width, height;
    i32 piece;
  };
  std::vector<Place> places;
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const tagRECT& box = pieces[i].box;
    places.push_back(
        {(box.left + box.right) / 2, (box.top + box.bottom) / 2, box.width(), box.height(), static_cast<i32>(i)});
  }
  std::ranges::sort(places, {}, [](const Place& p) { return std::array{p.x, p.y, p.piece}; });
  std::vector<i32> next(pieces.size(), -1);
  std::vector<bool> has_previous(pieces.size());
  const i32 speck = resolution / 30;
  for (std::size_t i = 0; i < places.size(); ++i) {
    const Place& a = places[i];
    if (a.height < speck || a.height > resolution) continue;
    for (std::size_t j = i + 1; j < places.size(); ++j) {
      const Place& b = places[j];
      if (b.x - a.x > a.width / 2 + 4 * a.height) break;  // wider letters than that stand in no row
      const bool is_level =
          std::abs(b.y - a.y) <= b.height / 2 && std::max(a.height, b.height) <= 3 * std::min(a.height, b.height);
      const bool is_near = (b.x - b.width / 2) - (a.x + a.width / 2) <= 4 * a.height / 3;
      if (!is_level || !is_near || b.height < speck || has_previous[b.piece]) continue;
      next[a.piece] = b.piece, has_previous[b.piece] = true;
      break;
    }
  }
  return next;
}

// A row takes its most frequent colour where all of them are close. One with a word in another colour keeps both.
void settle_rows(const std::vector<i32>& next, std::span<const RGB8> palette, std::vector<i32>& colours) {
  std::vector<bool> is_first(next.size(), true);
  for (const i32 i : next)
    if (i >= 0) is_first[i] = false;
  std::vector<i32> row;
  std::vector<i32> counts(palette.size());
  for (std::size_t first = 0; first < next.size(); ++first) {
    if (!is_first[first] || next[first] < 0) continue;
    row.clear(), std::ranges::fill(counts, 0);
    for (i32 i = static_cast<i32>(first); i >= 0; i = next[i])
      if (colours[i] != NO_INK) row.push_back(i), ++counts[colours[i]];
    const i32 main = static_cast<i32>(std::ranges::max_element(counts) - counts.begin());
    for (const i32 i : row)
      if (color_distance_perceptual(palette[colours[i]], palette[main]) < cpparse_colorpairdistance) colours[i] = main;
  }
}

// Shades of one ink become one colour, that of most of its pixels. What little is left in colours of its own, specks
// above all, takes the nearest.
void merge_shades(std::span<const INK_PIECE> pieces, ROW_COLOURS& rows) {
  constexpr i32 SHADES = 2500, FAR = 40000;
  constexpr u64 FEW = 500;  // in so many pixels of ink
  std::vector<u64> pixels(rows.palette.size());
  for (std::size_t i = 0; i < pieces.size(); ++i)
    if (rows.colours[i] != NO_INK) pixels[rows.colours[i]] += pieces[i].pixels;
  const u64 all = std::accumulate(pixels.begin(), pixels.end(), u64{0});
  std::vector<i32> order(pixels.size()), place(pixels.size(), NO_INK);
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), [&](i32 i) { return pixels[i]; });
  std::vector<RGB8> merged;
  for (const i32 i : order)
    if (pixels[i] > 0) place[i] = place_of(rows.palette[i], pixels[i] * FEW < all ? FAR : SHADES, merged);
  for (i32& colour : rows.colours)
    if (colour != NO_INK) colour = place[colour];
  rows.palette = std::move(merged);
}

}  // namespace

ROW_COLOURS mrc_row_colours(std::span<const INK_PIECE> pieces, i32 resolution) {
  ROW_COLOURS found = gather_colours(pieces);
  if (found.palette.empty()) return found;
  settle_rows(link_rows(pieces, resolution), found.palette, found.colours);
  merge_shades(pieces, found);
  return found;
}

}  // namespace zenk
