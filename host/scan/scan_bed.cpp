// Print has few pieces of ink that are smaller than letters: dots, commas, and what breaks off. The mottled bed has
// nearly nothing else, packed closely and all along the sheet.
#include "host/scan/scan_bed.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "host/image/ink_labels.h"

namespace zenk {
namespace {

// Parts of an inch.
constexpr i32 CELL = 16;         // in which ink is looked for
constexpr i32 SPECK = 35;        // smaller than the letters of the smallest print
constexpr i32 LARGEST_MARK = 4;  // what is larger is no mark of the bed

// A strip of the page along one of its sides, in pixels across it.
struct BAND {
  bool is_upright = true;  // along the left or right side
  i32 from = 0, to = 0;
  i32 all_from = 0, all_to = 0;  // with what lies beyond it, and the loose specks beside it
  bool has_lumps = false;        // many specks run together: what looks like letters is none
};

i32 middle_across(const tagRECT& box, bool is_upright) {
  return (is_upright ? box.left + box.right : box.top + box.bottom) / 2;
}

// Cells of the page, and whether they have ink.
class INK_CELLS {
 public:
  INK_CELLS(const CImage& bw, i32 resolution)
      : size_(std::max(resolution / CELL, 8)),
        columns_((bw.width + size_ - 1) / size_),
        rows_((bw.height + size_ - 1) / size_),
        is_inked_(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(rows_)) {
    std::vector<u8> inked(static_cast<std::size_t>(bw.stride));  // the bytes of a row of cells, laid over each other
    for (i32 row = 0; row < rows_; ++row) {
      std::ranges::fill(inked, u8{0});
      for (i32 y = row * size_; y < std::min((row + 1) * size_, bw.height); ++y)
        std::transform(inked.begin(), inked.end(), bw.row(y), inked.begin(), std::bit_or<u8>());
      for (i32 x = 0; x < bw.width; x += 8)
        if (inked[static_cast<std::size_t>(x / 8)]) is_inked_[index(x / size_, row)] = true;
    }
  }

  // The first strip with ink, seen from a side, when clean paper parts it from the rest of the page.
  BAND outermost(bool is_upright, bool from_far_side) const {
    constexpr i32 WIDEST = 5;  // a part of the page
    constexpr i32 LOOSE = 2;   // cells
    const i32 depth = is_upright ? columns_ : rows_;
    const auto place = [&](i32 step) { return from_far_side ? depth - 1 - step : step; };
    i32 from = 0;
    while (from < depth && is_clean(is_upright, place(from))) ++from;
    i32 to = from;
    while (to < depth && !is_clean(is_upright, place(to))) ++to;
    if (to * WIDEST > depth) return {};
    i32 loose = to;
    while (loose < std::min(to + LOOSE, depth) && is_clean(is_upright, place(loose))) ++loose;
    return from_far_side
               ? BAND{is_upright, (depth - to) * size_, (depth - from) * size_, (depth - loose) * size_, depth * size_}
               : BAND{is_upright, from * size_, to * size_, 0, loose * size_};
  }

 private:
  std::size_t index(i32 column, i32 row) const {
    return static_cast<std::size_t>(row) * static_cast<std::size_t>(columns_) + static_cast<std::size_t>(column);
  }
  // Whether a row or column of cells has little ink. At its ends stand the bands of the other sides.
  bool is_clean(bool is_upright, i32 place) const {
    constexpr i32 END = 10, LITTLE = 15;  // a part of the length; percent
    const i32 length = is_upright ? rows_ : columns_, end = length / END;
    i32 inked = 0;
    for (i32 i = end; i < length - end; ++i) inked += is_inked_[is_upright ? index(place, i) : index(i, place)];
    return 100 * inked < LITTLE * (length - 2 * end);
  }

  i32 size_, columns_, rows_;
  std::vector<bool> is_inked_;
};

// Letters stand in lines: many end at the same height, and few right above or below. Lumps of dirt end anywhere.
class LINES {
 public:
  LINES(i32 height, i32 resolution)
      : step_(std::max(resolution / STEP, 1)), ends_(static_cast<std::size_t>(height / step_ + 2)) {}

  void add(const tagRECT& letter) { ++ends_[static_cast<std::size_t>(letter.bottom / step_)]; }
  bool are_there() const {
    constexpr f32 CLEARLY = 1.5f;  // times the change from one height to the next that chance makes
    f32 change = 0, by_chance = 0;
    for (std::size_t i = 0; i + 1 < ends_.size(); ++i) {
      const f32 difference = static_cast<f32>(ends_[i + 1] - ends_[i]);
      change += difference * difference, by_chance += 2 * static_cast<f32>(ends_[i]);
    }
    return change > CLEARLY * by_chance;
  }

 private:
  static constexpr i32 STEP = 100;  // a part of an inch

  i32 step_;
  std::vector<i32> ends_;
};

struct COUNT {
  i32 specks = 0, letters = 0;  // what has the size of letters
  bool is_mottled(f32 least_specks, f32 for_each_letter) const {
    return static_cast<f32>(specks) >= std::max(least_specks, for_each_letter * static_cast<f32>(letters));
  }
};

// Whether the pieces of a band are those of a mottled bed, from one end of the page to the other.
bool is_mottled(const CImage& bw, i32 resolution, BAND& band) {
  constexpr i32 NARROWEST = 6;    // a part of an inch: less may be a line that the edge of the page cuts
  constexpr f32 PACKED = 100;     // specks on a square inch
  constexpr i32 STRETCH = 3;      // a part of an inch
  constexpr i32 NEARLY_ALL = 80;  // percent of the stretches
  constexpr i32 FEW_LETTERS = 4;  // a part of the specks
  // So many specks come on each letter: fewer in some stretches, where they run together.
  constexpr f32 OF_ALL = 0.75f, OF_STRETCH = 0.5f;
  const i32 width = band.to - band.from, length = band.is_upright ? bw.height : bw.width;
  const tagRECT area =
      band.is_upright ? tagRECT{band.from, 0, band.to, length} : tagRECT{0, band.from, length, band.to};
  CImage alone;
  if (width * NARROWEST < resolution || !bw.GetImageArea(alone, &area, nullptr, 0)) return false;
  const i32 stretch = std::max(resolution / STRETCH, 1);
  std::vector<COUNT> stretches(static_cast<std::size_t>(length / stretch + 1));
  COUNT all;
  LINES lines(alone.height, resolution);
  for (const tagRECT& box : INK_LABELS::boxes_of(alone)) {
    const i32 size = std::max(box.width(), box.height());
    if (size * LARGEST_MARK > resolution) continue;
    COUNT& here = stretches[static_cast<std::size_t>(middle_across(box, !band.is_upright) / stretch)];
    const bool is_speck = size * SPECK < resolution;
    ++(is_speck ? here.specks : here.letters), ++(is_speck ? all.specks : all.letters);
    if (!is_speck) lines.add(box);
  }
  const f32 inch = static_cast<f32>(resolution),
            packed = PACKED * static_cast<f32>(width) / inch;  // on an inch's length
  const auto mottled = std::ranges::count_if(
      stretches, [&](const COUNT& here) { return here.is_mottled(packed / STRETCH / 4, OF_STRETCH); });
  band.has_lumps = all.letters * FEW_LETTERS > all.specks;
  if (band.has_lumps && lines.are_there()) return false;
  return all.is_mottled(packed * static_cast<f32>(length) / inch, OF_ALL) &&
         100 * mottled >= NEARLY_ALL * std::ssize(stretches);
}

// Whether a piece goes with the band. Letters may stand among specks, as long as these are no lumps themselves.
bool is_part(const tagRECT& box, const BAND& band, i32 resolution) {
  const i32 across = middle_across(box, band.is_upright);
  if (across < band.all_from || across >= band.all_to) return false;
  const bool is_within = across >= band.from && across < band.to;
  return std::max(box.width(), box.height()) * SPECK < resolution || (band.has_lumps && is_within);
}

}  // namespace

void remove_scan_bed(CImage& bw, i32 resolution) {
  const INK_CELLS cells(bw, resolution);
  std::vector<BAND> bands;
  for (const bool is_upright : {true, false})
    for (const bool from_far_side : {false, true})
      if (BAND band = cells.outermost(is_upright, from_far_side); is_mottled(bw, resolution, band))
        bands.push_back(band);
  if (bands.empty()) return;
  const CImage whole = bw;
  const INK_LABELS pieces(whole);
  std::vector<bool> goes(pieces.piece_limit());
  for (u32 piece = 0; piece < pieces.piece_limit(); ++piece)
    goes[piece] = pieces.is_piece(piece) && std::ranges::any_of(bands, [&](const BAND& band) {
                    return is_part(pieces.box(piece), band, resolution);
                  });
  pieces.visit_runs([&](i32 y, i32 from, i32 to, u32 piece) {
    const tagRECT run{from, y, to, y + 1};
    if (goes[piece]) bw.ClearRect(&run);
  });
}

}  // namespace zenk
