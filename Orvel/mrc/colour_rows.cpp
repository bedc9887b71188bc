#include "Orvel/mrc/colour_rows.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <cstdlib>
#include <functional>
#include <numeric>
#include <utility>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

// --- Rows ---

struct MRC_ROW_OBJECT {
  i32 x, y, width, height;  // of the middle, and of the box
  u32 entry;
  i32 next = -1;  // in its row
  bool has_previous = false;
};

std::vector<MRC_ROW_OBJECT> mrc_row_objects(std::span<const MRC_COLOUR_ENTRY> entries) {
  std::vector<MRC_ROW_OBJECT> objects;
  for (u32 i = 0; i < entries.size(); ++i) {
    const tagRECT& box = entries[i].box;
    if (entries[i].is_rule) continue;
    objects.push_back({(box.left + box.right) / 2, (box.top + box.bottom) / 2, box.width(), box.height(), i});
  }
  std::ranges::sort(objects, {}, [](const MRC_ROW_OBJECT& o) {
    return std::array{o.x, o.y, static_cast<i32>(o.entry)};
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
      if (rows[i].entries.size() < 2) continue;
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

// Rules make rows of their own.
void mrc_row_objects_second(std::span<const MRC_COLOUR_ENTRY> entries, std::vector<MRC_ROW>& rows) {
  for (u32 i = 0; i < entries.size(); ++i)
    if (entries[i].is_rule) rows.push_back({{i}, entries[i].box});
}

// Letters in a row, with the small pieces that are too low to be linked.
std::vector<MRC_ROW> mrc_rows_build(std::span<const MRC_COLOUR_ENTRY> entries, i32 resolution) {
  std::vector<MRC_ROW_OBJECT> objects = mrc_row_objects(entries);
  link_rows(objects, resolution);
  std::vector<MRC_ROW> rows;
  for (const MRC_ROW_OBJECT& first : objects) {
    if (first.has_previous) continue;
    MRC_ROW& row = rows.emplace_back();
    row.box = entries[first.entry].box;
    for (const MRC_ROW_OBJECT* object = &first; object; object = object->next < 0 ? nullptr : &objects[object->next])
      row.entries.push_back(object->entry), row.box = united(row.box, entries[object->entry].box);
  }
  const ROWS_NEAR near(rows, resolution);
  std::vector<std::pair<i32, u32>> joining;  // a row, and the piece that comes to it
  for (MRC_ROW& row : rows) {
    if (row.entries.size() != 1) continue;
    const i32 home = near.find(row.box);
    if (home >= 0) joining.emplace_back(home, row.entries[0]), row.entries.clear();
  }
  for (const auto& [home, entry] : joining) rows[home].entries.push_back(entry);
  std::erase_if(rows, [&](const MRC_ROW& row) {
    return std::ranges::all_of(row.entries, [&](u32 i) { return entries[i].is_faint; });
  });
  for (MRC_ROW& row : rows)
    std::ranges::sort(row.entries, {}, [&](u32 i) { return entries[i].box.left + entries[i].box.right; });
  mrc_row_objects_second(entries, rows);
  return rows;
}

// --- Colours ---

// Greys lie half as far apart as other colours: worn or thin print has many of them.
i32 ink_distance(RGB8 a, RGB8 b) {
  constexpr i32 TOLERANCE = 15;
  const bool are_greys = is_neutral_color(a, TOLERANCE) && is_neutral_color(b, TOLERANCE);
  return color_distance(a, b) / (are_greys ? 2 : 1);
}

// The place of a colour among others: that of the nearest one that is less than `limit` away, or of any when there is
// no room, else a new one.
i32 place_of(RGB8 colour, i32 limit, std::vector<RGB8>& palette) {
  constexpr std::size_t MOST_COLOURS = 256;
  const auto away = [colour](RGB8 other) { return ink_distance(colour, other); };
  const auto nearest = std::ranges::min_element(palette, {}, away);
  const bool is_known = nearest != palette.end() && (away(*nearest) < limit || palette.size() == MOST_COLOURS);
  const i32 place = static_cast<i32>(is_known ? nearest - palette.begin() : std::ssize(palette));
  if (!is_known) palette.push_back(colour);
  return place;
}

// The colours of the entries as few: `places` has that of each. The larger entries choose them. What tells greys from
// black is kept: captions are often grey.
std::vector<RGB8> mrc_colour_entries(std::span<const MRC_COLOUR_ENTRY> entries, std::vector<i32>& places) {
  constexpr i32 SAME = 600;
  std::vector<u32> order(entries.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), [&](u32 i) { return entries[i].has_colour ? entries[i].size : 0; });
  std::vector<RGB8> palette;
  places.resize(entries.size());
  for (const u32 i : order) places[i] = place_of(entries[i].colour, SAME, palette);
  return palette;
}

// A bit for each two places in the palette.
using COLOUR_PAIRS = std::bitset<256 * 256>;

COLOUR_PAIRS close_colours(std::span<const RGB8> palette) {
  COLOUR_PAIRS colourTable;
  for (std::size_t i = 0; i < palette.size(); ++i)
    for (std::size_t j = 0; j < palette.size(); ++j)
      colourTable[i * palette.size() + j] = palette_colors_close_perceptual(palette, i, j, cpparse_colorpairdistance);
  return colourTable;
}

// Gives rows their colours. A row with a word in another colour becomes several.
class ROW_PAINTER {
 public:
  ROW_PAINTER(std::span<const MRC_COLOUR_ENTRY> entries, std::span<const i32> colours, std::span<const RGB8> palette,
              i32 resolution)
      : entries_(entries),
        colours_(colours),
        small_(resolution / 40),
        counts_(palette.size()),
        colourTable_(close_colours(palette)) {}

  void paint(MRC_ROW row, std::vector<MRC_ROW>& painted) {
    std::size_t begin = 0;
    i32 last = NONE;
    const bool is_cut = mrc_fg_new_layer < ONE_COLOUR_FOR_ROW && !is_of_one_colour(row);
    for (std::size_t i = 0; is_cut && i < row.entries.size(); ++i) {
      if (!counts(row.entries[i])) continue;
      const i32 colour = colours_[row.entries[i]];
      if (last != NONE && !is_close(last, colour)) painted.push_back(part(row, begin, i)), begin = i;
      last = colour;
    }
    painted.push_back(part(row, begin, row.entries.size()));
  }

 private:
  enum { NONE = -1, ONE_COLOUR_FOR_ROW = 3 };

  bool is_close(i32 a, i32 b) const { return colourTable_[static_cast<std::size_t>(a) * counts_.size() + b]; }
  i32 most_frequent() const { return static_cast<i32>(std::ranges::max_element(counts_) - counts_.begin()); }
  // Small pieces say little of a row's colour.
  bool counts(u32 entry) const {
    const tagRECT& box = entries_[entry].box;
    return entries_[entry].has_colour && std::max(box.width(), box.height()) > small_;
  }

  bool is_of_one_colour(const MRC_ROW& row) const {
    std::vector<i32> found;
    for (const u32 entry : row.entries) {
      if (!counts(entry) || std::ranges::find(found, colours_[entry]) != found.end()) continue;
      for (const i32 other : found)
        if (!is_close(other, colours_[entry])) return false;
      found.push_back(colours_[entry]);
    }
    return true;
  }

  MRC_ROW part(const MRC_ROW& row, std::size_t begin, std::size_t end) {
    MRC_ROW made{{row.entries.begin() + static_cast<i64>(begin), row.entries.begin() + static_cast<i64>(end)}, {}};
    made.box = entries_[made.entries[0]].box;
    bool any = false;
    for (const u32 entry : made.entries) {
      made.box = united(made.box, entries_[entry].box);
      if (counts(entry)) ++counts_[colours_[entry]], any = true;
    }
    if (!any)
      for (const u32 entry : made.entries) counts_[colours_[entry]] += entries_[entry].has_colour;
    made.colour = most_frequent();
    for (const u32 entry : made.entries) counts_[colours_[entry]] = 0;
    return made;
  }

  const std::span<const MRC_COLOUR_ENTRY> entries_;
  const std::span<const i32> colours_;
  const i32 small_;                 // pixels
  std::vector<i32> counts_;         // of each colour, in the row that is painted
  const COLOUR_PAIRS colourTable_;  // which colours are close
};

// Shades of one ink become that of most of its pixels. What little is left in colours of its own, specks above all,
// takes the nearest.
void merge_shades(std::span<const MRC_COLOUR_ENTRY> entries, COLOUR_ROWS& rows) {
  constexpr i32 SHADES = 2500, FAR = 40000;
  constexpr u64 FEW = 500;  // in so many pixels of ink
  constexpr std::size_t WORD = 4;
  std::vector<u64> pixels(rows.palette.size());
  std::vector<bool> has_word(rows.palette.size());
  for (const MRC_ROW& row : rows.rows) {
    for (const u32 entry : row.entries) pixels[row.colour] += entries[entry].size;
    if (row.entries.size() >= WORD) has_word[row.colour] = true;
  }
  const u64 all = std::accumulate(pixels.begin(), pixels.end(), u64{0});
  std::vector<i32> order(pixels.size()), place(pixels.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), [&](i32 i) { return pixels[i]; });
  std::vector<RGB8> merged;
  for (const i32 i : order) {
    if (pixels[i] == 0) break;
    place[i] = place_of(rows.palette[i], pixels[i] * FEW < all && !has_word[i] ? FAR : SHADES, merged);
  }
  for (MRC_ROW& row : rows.rows) row.colour = place[row.colour];
  rows.palette = std::move(merged);
}

}  // namespace

COLOUR_ROWS mrc_row_colours(std::span<const MRC_COLOUR_ENTRY> entries, i32 resolution) {
  COLOUR_ROWS found;
  if (entries.empty()) return found;
  std::vector<i32> colours;
  found.palette = mrc_colour_entries(entries, colours);
  ROW_PAINTER painter(entries, colours, found.palette, resolution);
  for (MRC_ROW& row : mrc_rows_build(entries, resolution)) painter.paint(std::move(row), found.rows);
  merge_shades(entries, found);
  std::ranges::stable_sort(found.rows, {}, [](const MRC_ROW& row) { return std::pair(row.box.top, row.box.left); });
  return found;
}

void mrc_small_object_dropout(COLOUR_ROWS& rows) {
  constexpr i32 SPECK = 4;  // pixels
  std::erase_if(rows.rows, [](const MRC_ROW& row) { return std::max(row.box.width(), row.box.height()) < SPECK; });
}

}  // namespace zenk
