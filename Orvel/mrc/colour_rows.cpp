#include "Orvel/mrc/colour_rows.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>
#include <utility>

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

// --- Rows ---

struct MRC_ROW_OBJECT {
  i32 x, y, width, height;  // of the middle, and of the box
  u32 piece;
  i32 next = -1;  // in its row
  bool has_previous = false;
};

struct MRC_ROW {
  std::vector<u32> pieces;  // from left to right, then those that came to the row
  std::size_t letters = 0;  // how many were linked
  tagRECT box;
};

std::vector<MRC_ROW_OBJECT> mrc_row_objects(std::span<const INK_PIECE> pieces) {
  std::vector<MRC_ROW_OBJECT> objects;
  for (u32 i = 0; i < pieces.size(); ++i) {
    const tagRECT& box = pieces[i].box;
    objects.push_back({(box.left + box.right) / 2, (box.top + box.bottom) / 2, box.width(), box.height(), i});
  }
  std::ranges::sort(objects, {}, [](const MRC_ROW_OBJECT& o) {
    return std::array{o.x, o.y, static_cast<i32>(o.piece)};
  });
  return objects;
}

// Links each object with the next one to the right in its row.
void link_rows(std::vector<MRC_ROW_OBJECT>& objects, i32 resolution) {
  const i32 speck = resolution / 30;
  for (std::size_t i = 0; i < objects.size(); ++i) {
    MRC_ROW_OBJECT& a = objects[i];
    if (a.height < speck || a.height > resolution) continue;
    for (std::size_t j = i + 1; j < objects.size(); ++j) {
      MRC_ROW_OBJECT& b = objects[j];
      if (b.x - a.x > a.width / 2 + 4 * a.height) break;  // wider letters than that stand in no row
      const bool is_level =
          std::abs(b.y - a.y) <= b.height / 2 && std::max(a.height, b.height) <= 3 * std::min(a.height, b.height);
      const bool is_near = (b.x - b.width / 2) - (a.x + a.width / 2) <= 4 * a.height / 3;
      if (!is_level || !is_near || b.height < speck || b.has_previous) continue;
      a.next = static_cast<i32>(j), b.has_previous = true;
      break;
    }
  }
}

// Rows of text by their height on the page, to find the one that a full stop or an accent belongs to.
class ROWS_NEAR {
 public:
  ROWS_NEAR(const std::vector<MRC_ROW>& rows, i32 resolution) : rows_(rows), resolution_(std::max(resolution, 1)) {
    for (std::size_t i = 0; i < rows.size(); ++i) {
      if (rows[i].pieces.size() < 2) continue;
      const tagRECT& box = rows[i].box;
      for (i32 band = band_of(box.top - reach()); band <= band_of(box.bottom + reach()); ++band) {
        if (bands_.size() <= static_cast<std::size_t>(band)) bands_.resize(static_cast<std::size_t>(band) + 1);
        bands_[band].push_back(static_cast<i32>(i));
      }
    }
  }

  // The nearest row of several pieces; -1 where none is near.
  i32 find(const tagRECT& box) const {
    const std::size_t band = static_cast<std::size_t>(band_of((box.top + box.bottom) / 2));
    i32 nearest = -1, least = reach();
    if (band >= bands_.size()) return nearest;
    for (const i32 row : bands_[band])
      if (const i32 away = distance(rows_[row].box, box); away < least) nearest = row, least = away;
    return nearest;
  }

 private:
  i32 reach() const { return resolution_ / 37; }
  i32 band_of(i32 y) const { return std::max(y, 0) / std::max(resolution_ / 8, 1); }
  static i32 distance(const tagRECT& row, const tagRECT& box) {
    const i32 across = std::max({row.left - box.right, box.left - row.right, 0});
    const i32 down = std::max({row.top - box.bottom, box.top - row.bottom, 0});
    return std::max(across, down);
  }

  const std::vector<MRC_ROW>& rows_;
  const i32 resolution_;
  std::vector<std::vector<i32>> bands_;
};

// Letters in a row, with the small pieces that are too low to be linked.
std::vector<MRC_ROW> mrc_rows_build(std::span<const INK_PIECE> pieces, i32 resolution) {
  std::vector<MRC_ROW_OBJECT> objects = mrc_row_objects(pieces);
  link_rows(objects, resolution);
  std::vector<MRC_ROW> rows;
  for (const MRC_ROW_OBJECT& first : objects) {
    if (first.has_previous) continue;
    MRC_ROW& row = rows.emplace_back();
    row.box = pieces[first.piece].box;
    for (const MRC_ROW_OBJECT* object = &first; object; object = object->next < 0 ? nullptr : &objects[object->next])
      row.pieces.push_back(object->piece), row.box = united(row.box, pieces[object->piece].box);
    row.letters = row.pieces.size();
  }
  const ROWS_NEAR near(rows, resolution);
  std::vector<std::pair<i32, u32>> joining;  // a row, and the piece that comes to it
  for (MRC_ROW& row : rows) {
    if (row.pieces.size() != 1) continue;
    const i32 home = near.find(row.box);
    if (home >= 0) joining.emplace_back(home, row.pieces[0]), row.pieces.clear();
  }
  for (const auto& [row, piece] : joining) rows[row].pieces.push_back(piece);
  std::erase_if(rows, [](const MRC_ROW& row) { return row.pieces.empty(); });
  return rows;
}

// Whether a piece may be of a row's ink: faint marks beside it are of another.
bool is_as_strong(const INK_PIECE& piece, RGB8 ink) {
  const i32 ground = luminance(piece.ground);
  return 3 * std::abs(ground - luminance(piece.colour)) >= 2 * std::abs(ground - luminance(ink));
}

// That of most ink.
RGB8 main_colour(std::span<const INK_PIECE> pieces, std::span<const i32> colours, std::span<const RGB8> palette) {
  std::vector<u64> pixels(palette.size());
  for (std::size_t i = 0; i < pieces.size(); ++i)
    if (colours[i] != NO_INK) pixels[colours[i]] += pieces[i].pixels;
  return palette[static_cast<std::size_t>(std::ranges::max_element(pixels) - pixels.begin())];
}

// A row takes its most frequent colour where all of them are close. One with a word in another colour keeps both.
void settle_rows(std::span<const INK_PIECE> pieces, const std::vector<MRC_ROW>& rows, std::span<const RGB8> palette,
                 std::vector<i32>& colours) {
  std::vector<i32> counts(palette.size());
  for (const MRC_ROW& row : rows) {
    if (row.pieces.size() < 2) continue;
    for (const u32 piece : row.pieces)
      if (colours[piece] != NO_INK) ++counts[colours[piece]];
    const i32 main = static_cast<i32>(std::ranges::max_element(counts) - counts.begin());
    for (const u32 piece : row.pieces) {
      i32& colour = colours[piece];
      if (colour == NO_INK) continue;
      counts[colour] = 0;
      const bool is_close = color_distance_perceptual(palette[colour], palette[main]) < cpparse_colorpairdistance;
      if (is_close && is_as_strong(pieces[piece], palette[main])) colour = main;
    }
  }
}

// What is paper to those who read it: folds and scratches, which are threads fainter than the text beside them, and
// what is large and pale, such as stains and shadows. Specks stay: in small or worn print they are pieces of letters.
void mrc_small_object_dropout(std::span<const INK_PIECE> pieces, const std::vector<MRC_ROW>& rows, i32 resolution,
                              std::vector<i32>& colours, std::span<const RGB8> palette) {
  if (!imf_MRC_dropoutsmallobject) return;
  constexpr i32 PALE = 6701, THREAD = 4;  // times as long as wide
  const i32 small = resolution / 4, large = resolution / 7;
  const RGB8 main = main_colour(pieces, colours, palette);
  for (const MRC_ROW& row : rows) {
    const bool is_alone = row.pieces.size() == 1;
    const RGB8 text = is_alone ? main : pieces[row.pieces[0]].colour;
    for (std::size_t i = 0; i < row.pieces.size(); ++i) {
      const INK_PIECE& piece = pieces[row.pieces[i]];
      const i32 width = piece.box.width(), height = piece.box.height(), side = std::max(width, height);
      const bool is_thread = side < small && side > THREAD * std::min(width, height) && (is_alone || i >= row.letters);
      const bool is_pale = side >= large && color_distance(piece.colour, piece.ground) < PALE;
      if (is_pale || (is_thread && !is_as_strong(piece, text))) colours[row.pieces[i]] = NO_INK;
    }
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
  const std::vector<MRC_ROW> rows = mrc_rows_build(pieces, resolution);
  mrc_small_object_dropout(pieces, rows, resolution, found.colours, found.palette);
  settle_rows(pieces, rows, found.palette, found.colours);
  merge_shades(pieces, found);
  return found;
}

}  // namespace zenk
