/*
 * Estimates the printed colour and the ground of each connected piece of ink, and draws chosen
 * pieces into layer images. The constructor numbers the pieces without gaps; measure sorts their
 * runs by piece, then sums page pixels by grey and samples the paper. draw walks the same runs
 * through the same index, so its layers follow the order of pieces(). remove_solid_pieces stands
 * apart and deletes whole pieces whose cores survive erosion.
 */
#include "host/image/ink_colours.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "host/image/image_ops.h"
#include "host/image/ink_labels.h"

namespace zenk {

namespace {

struct Run {
  i32 y, from, to;
};

struct ColourSum {
  std::array<i64, 3> channels{};
  u32 count = 0;

  void add(RGB8 c) { channels[0] += c.r, channels[1] += c.g, channels[2] += c.b, ++count; }
  ColourSum& operator+=(const ColourSum& other) {
    for (int c = 0; c < 3; ++c) channels[c] += other.channels[c];
    count += other.count;
    return *this;
  }
  RGB8 mean() const {
    // Rounds to nearest: a sum of 10 over 4 pixels gives (10 + 2) / 4 = 3. An empty sum gives
    // black.
    const auto channel = [this](int c) { return static_cast<u8>((channels[c] + count / 2) / std::max(count, 1u)); };
    return {channel(0), channel(1), channel(2)};
  }
};

RGB8 pixel(const CImage& image, i32 x, i32 y) {
  const u8* const at = image.row(y) + x * image.bpp / 8;
  return image.bpp == 8 ? RGB8{at[0], at[0], at[0]} : RGB8{at[0], at[1], at[2]};
}

// measure picks one of 32 steps by this value / 8, so the weights may add up to 256 at most: 255 *
// 256 >> 8 is 255.
int grey_of(RGB8 c) {
  int r, g, b;
  GetRGB(r, g, b);
  return (r * c.r + g * c.g + b * c.b) >> 8;
}

// The third of the pixels that is darkest, or lightest on dark ground.
RGB8 colour_apart(std::span<const ColourSum> by_grey, const ColourSum& all, RGB8 ground) {
  constexpr u32 SHARE = 3;
  const bool is_dark = grey_of(all.mean()) <= grey_of(ground);
  ColourSum apart;
  // Takes whole steps: with 20 and 15 of 90 pixels in the first two, 20 * 3 falls short and 35 * 3
  // does not, so 35 are averaged.
  for (std::size_t i = 0; i < by_grey.size() && apart.count * SHARE < all.count; ++i)
    apart += by_grey[is_dark ? i : by_grey.size() - 1 - i];
  return apart.mean();
}

// Adds up a piece with the pixels that touch it. Its runs come row by row.
ColourSum with_edge(std::span<const Run> runs, const CImage& page) {
  ColourSum sum;
  std::array<std::span<const Run>, 3> rows;  // the ones above, in and below the row
  const auto row_at = [&runs](i32 y) {
    const auto from = std::ranges::lower_bound(runs, y, {}, &Run::y);
    return std::span(from, std::ranges::upper_bound(from, runs.end(), y, {}, &Run::y));
  };
  const i32 top = runs.front().y, bottom = runs.back().y;
  rows[2] = row_at(top);
  for (i32 y = top - 1; y <= bottom + 1; ++y) {
    std::array<std::span<const Run>, 3> left = rows;
    // Merges the three rows by where their runs start, each run widened by a pixel on both sides.
    // Runs [4, 7) and [8, 10) add pixels 3 to 7, then 8 to 10: `done` keeps 7 from counting twice.
    for (i32 done = 0; y >= 0 && y < page.height;) {  // the pixels before `done` are counted
      std::span<const Run>* next = nullptr;
      for (std::span<const Run>& row : left)
        if (!row.empty() && (!next || row.front().from < next->front().from)) next = &row;
      if (!next) break;
      const Run run = next->front();
      *next = next->subspan(1);
      for (i32 x = std::max(done, run.from - 1), end = std::min(run.to + 1, page.width); x < end; ++x)
        sum.add(pixel(page, x, y));
      done = std::max(done, run.to + 1);
    }
    rows = {rows[1], rows[2], row_at(y + 2)};
  }
  return sum;
}

// The colour that makes the piece as dark from afar as it was printed: what its edge has taken from the ground belongs
// to the ink. Never more than its pixels show, so that specks do not turn black.
RGB8 printed_colour(const ColourSum& all, const ColourSum& edged, RGB8 ground, RGB8 apart) {
  const std::array<i64, 3> grounds{ground.r, ground.g, ground.b}, limits{apart.r, apart.g, apart.b};
  std::array<u8, 3> colour{};
  for (int c = 0; c < 3; ++c) {
    // 100 ink pixels of mean 80 and 80 edge pixels of mean 185 add up to 22800, where ground 200
    // would give 36000. The missing 13200 is 132 for each ink pixel, so the colour is 68 if the
    // limits allow it.
    const i64 taken = edged.count * grounds[c] - edged.channels[c], mean = all.channels[c] / all.count;
    colour[c] = static_cast<u8>(
        std::clamp(grounds[c] - taken / all.count, std::min(mean, limits[c]), std::max(mean, limits[c])));
  }
  return {colour[0], colour[1], colour[2]};
}

}  // namespace

INK_COLOURS::INK_COLOURS(const CImage& ink, const CImage& page, const CImage& paper)
    : labels_(std::make_unique<INK_LABELS>(ink)), index_(labels_->piece_limit()) {
  // A label joined to a lower one has an empty box and gets no piece; its index stays 0 and must
  // not be used.
  for (u32 label = 0; label < labels_->piece_limit(); ++label) {
    if (labels_->box(label).is_empty()) continue;
    index_[label] = static_cast<u32>(pieces_.size());
    pieces_.push_back({.box = labels_->box(label)});
  }
  measure(page, paper);
}

INK_COLOURS::~INK_COLOURS() = default;

void INK_COLOURS::measure(const CImage& page, const CImage& paper) {
  // A counting sort: 3 and 2 runs are counted as 0, 3, 2 and summed to the beginnings 0, 3, 5;
  // placing the runs moves these on to the ends 3, 5, 5. The order of the visit survives within a
  // piece, and with_edge needs it row by row.
  std::vector<u32> ends(pieces_.size() + 1);  // of a piece's runs, while they are sorted
  labels_->visit_runs([&](i32, i32, i32, u32 label) { ++ends[index_[label] + 1]; });
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  std::vector<Run> runs(ends.back());
  labels_->visit_runs([&](i32 y, i32 from, i32 to, u32 label) { runs[ends[index_[label]]++] = {y, from, to}; });

  constexpr int GREYS_IN_STEP = 8;
  constexpr u32 SPECK = 64;  // pixels; the ground around it tells more of its noise than of its colour
  u32 first = 0;
  for (std::size_t i = 0; i < pieces_.size(); first = ends[i++]) {
    std::array<ColourSum, 256 / GREYS_IN_STEP> by_grey{};
    ColourSum all, ground;
    for (const Run& run : std::span(runs).subspan(first, ends[i] - first)) {
      for (i32 x = run.from; x < run.to; ++x) {
        const RGB8 colour = pixel(page, x, run.y);
        by_grey[grey_of(colour) / GREYS_IN_STEP].add(colour);
      }
      // One sample for each run, scaled to the paper: column 500 of 1000 reads column 125 of a
      // paper 250 wide.
      const i32 middle = (run.from + run.to) / 2;
      ground.add(pixel(paper, static_cast<i32>(i64{middle} * paper.width / page.width),
                       static_cast<i32>(i64{run.y} * paper.height / page.height)));
    }
    for (const ColourSum& step : by_grey) all += step;
    INK_PIECE& piece = pieces_[i];
    piece.pixels = all.count;
    piece.ground = ground.mean();
    piece.colour = colour_apart(by_grey, all, piece.ground);
    if (piece.pixels < SPECK) continue;
    const ColourSum edged = with_edge(std::span(runs).subspan(first, ends[i] - first), page);
    piece.colour = printed_colour(all, edged, piece.ground, piece.colour);
  }
}

void INK_COLOURS::draw(std::span<const i32> layers, std::span<CImage> images) const {
  labels_->visit_runs([&](i32 y, i32 from, i32 to, u32 label) {
    const i32 layer = layers[index_[label]];
    if (layer < 0) return;
    u8* const row = images[layer].row(y);
    const i32 first = from / 8, last = (to - 1) / 8;
    const u8 head = static_cast<u8>(0xff >> from % 8), tail = static_cast<u8>(0xff << (7 - (to - 1) % 8));
    // A run from 3 to 6 stays in one byte: 0x1f & 0xfc is 0x1c, pixels 3 to 5.
    if (first == last) {
      row[first] |= head & tail;
      return;
    }
    row[first] |= head, row[last] |= tail;
    std::fill(row + first + 1, row + last, u8{0xff});
  });
}

RECERR remove_solid_pieces(CImage& ink, i32 thickness) {
  CImage cores = ink, solid;
  for (i32 i = 0; i < thickness / 2; ++i)
    if (const RECERR code = ImgErosion8(cores)) return code;
  if (IsImgEmpty(cores)) return ERR_OK;
  // Pieces that hold a core are drawn whole from the ink, so XOR clears exactly their pixels and
  // sets none.
  return INK_LABELS(ink, &cores).draw(solid) ? XorImgs(ink, solid) : GetImgErrorCode();
}

}  // namespace zenk
