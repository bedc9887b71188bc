// Full stops and the dots of letters are struck or printed as dark as letters are, and small ones darker still. Dirt of
// their size hardly ever is.
#include "host/scan/pale_specks.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

#include "host/image/ink_bricks.h"
#include "host/image/ink_labels.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

// The greys of a piece of ink.
struct SHADE {
  i32 runs = 0, sum = 0;  // of the darkest of each run
  u8 darkest = 255;

  f32 usual() const { return static_cast<f32>(sum) / static_cast<f32>(std::max(runs, 1)); }
};

// For each number whether it is a piece with such a box.
template <class TEST>
std::vector<bool> select(const INK_LABELS& pieces, TEST test) {
  std::vector<bool> selected(pieces.piece_limit());
  for (u32 piece = 0; piece < pieces.piece_limit(); ++piece)
    selected[piece] = pieces.is_piece(piece) && test(pieces.box(piece));
  return selected;
}

// Of the pieces that are wanted.
std::vector<SHADE> shades_of(const INK_LABELS& pieces, const CImage& grey, const std::vector<bool>& wanted) {
  std::vector<SHADE> shades(pieces.piece_limit());
  pieces.visit_runs([&](i32 y, i32 from, i32 to, u32 piece) {
    if (!wanted[piece]) return;
    u8 darkest = 255;
    for (const u8* pixel = grey.row(y) + from; pixel < grey.row(y) + to; ++pixel) darkest = std::min(darkest, *pixel);
    SHADE& shade = shades[piece];
    ++shade.runs, shade.sum += darkest, shade.darkest = std::min(shade.darkest, darkest);
  });
  return shades;
}

// Pieces of ink in squares, which are wider than a few letters.
class PLACES {
 public:
  struct PIECE {
    tagRECT box;
    f32 depth;  // by which share of the paper's grey it is darker
  };

  PLACES(const CImage& page, i32 resolution)
      : side_(std::max(resolution / 3, 16)),
        columns_(page.width / side_ + 1),
        rows_(page.height / side_ + 1),
        squares_(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(rows_)) {}

  i32 side() const { return side_; }
  void add(const PIECE& piece) { squares_[square_of(piece.box)].push_back(piece); }
  std::size_t count() const { return squares_.size(); }
  std::size_t square_of(const tagRECT& box) const {
    return static_cast<std::size_t>((box.top + box.bottom) / 2 / side_ * columns_ + (box.left + box.right) / 2 / side_);
  }
  // Those of the square and the eight around it.
  template <class VISIT>
  void visit_around(std::size_t square, VISIT visit) const {
    const i32 column = static_cast<i32>(square) % columns_, row = static_cast<i32>(square) / columns_;
    for (i32 y = std::max(row - 1, 0); y <= std::min(row + 1, rows_ - 1); ++y)
      for (i32 x = std::max(column - 1, 0); x <= std::min(column + 1, columns_ - 1); ++x)
        for (const PIECE& piece : squares_[static_cast<std::size_t>(y * columns_ + x)]) visit(piece);
  }

 private:
  i32 side_, columns_, rows_;
  std::vector<std::vector<PIECE>> squares_;
};

// The grey of the paper in each square.
std::vector<u8> find_papers(const PLACES& places, const CImage& grey) {
  constexpr i32 SAMPLING = 4;
  constexpr std::size_t PART_LIGHTER = 8;
  std::vector<u8> papers(places.count());
  const i32 side = places.side();
  std::size_t square = 0;
  for (i32 top = 0; top <= grey.height; top += side)
    for (i32 left = 0; left <= grey.width; left += side, ++square) {
      std::array<std::size_t, 256> counts{};
      std::size_t all = 0;
      for (i32 y = top; y < std::min(top + side, grey.height); y += SAMPLING)
        for (i32 x = left; x < std::min(left + side, grey.width); x += SAMPLING, ++all) ++counts[grey.row(y)[x]];
      if (all == 0) continue;
      std::size_t paper = 255;
      for (std::size_t lighter = counts[paper]; lighter <= all / PART_LIGHTER;) lighter += counts[--paper];
      papers[square] = static_cast<u8>(paper);
    }
  return papers;
}

// For each square, the depth that nearly all letters around it have; 0 where there are few.
std::vector<f32> palest_letters(const PLACES& letters) {
  constexpr std::size_t ENOUGH = 10, PART_PALER = 10;
  std::vector<f32> palest(letters.count()), depths;
  for (std::size_t square = 0; square < palest.size(); ++square) {
    depths.clear();
    letters.visit_around(square, [&](const PLACES::PIECE& letter) { depths.push_back(letter.depth); });
    if (depths.size() < ENOUGH) continue;
    const auto at = depths.begin() + std::ssize(depths) / static_cast<std::ptrdiff_t>(PART_PALER);
    std::ranges::nth_element(depths, at);
    palest[square] = *at;
  }
  return palest;
}

// Whether it stands where a full stop does: close behind a letter, and on its line.
bool ends_word(const tagRECT& box, const PLACES& letters) {
  bool ends = false;
  letters.visit_around(letters.square_of(box), [&](const PLACES::PIECE& letter) {
    const i32 height = letter.box.height(), gap = box.left - letter.box.right;
    ends |= gap >= 0 && 2 * gap <= height && 10 * std::abs(box.bottom - letter.box.bottom) <= height;
  });
  return ends;
}

// Whether another one stands level beside it, or straight above or below: so do dashes in a row and the dots of a
// colon.
bool is_in_row(const tagRECT& box, const PLACES& marks, i32 resolution) {
  const i32 off = std::max(resolution / 150, 1), far = resolution / 12;
  bool is_in = false;
  marks.visit_around(marks.square_of(box), [&](const PLACES::PIECE& mark) {
    const tagRECT& other = mark.box;
    const i32 beside = std::max(other.left - box.right, box.left - other.right),
              above = std::max(other.top - box.bottom, box.top - other.bottom);
    const bool is_level = std::abs(other.top - box.top) <= off && std::abs(other.bottom - box.bottom) <= off;
    const bool is_upright = std::abs(other.left - box.left) <= off && std::abs(other.right - box.right) <= off;
    is_in |= (is_level && beside > 0 && beside <= far) || (is_upright && above > 0 && above <= far);
  });
  return is_in;
}

}  // namespace

bool remove_pale_specks(const CImage& grey, i32 resolution, CImage& bw) {
  constexpr f32 PALE = 0.9f;       // of the depth of letters
  constexpr i32 PART_AT_ENDS = 8;  // of the specks may look like full stops; where more do, these are pale
  const i32 least_letter = resolution / 25, largest_letter = resolution / 4, largest_speck = resolution / 18;
  const i32 near = std::max(resolution / 150, 1);  // between pieces of one letter
  PLACES letters(bw, resolution), marks(bw, resolution);
  const std::vector<u8> papers = find_papers(letters, grey);
  const auto depth = [&](const tagRECT& box, f32 darkest) {
    return 1 - darkest / std::max<f32>(papers[letters.square_of(box)], 1);
  };
  {
    const INK_LABELS pieces(bw);
    const std::vector<bool> are_letters = select(pieces, [&](const tagRECT& box) {
      return box.height() >= least_letter && std::max(box.height(), box.width()) <= largest_letter;
    });
    const std::vector<SHADE> shades = shades_of(pieces, grey, are_letters);
    for (u32 piece = 0; piece < pieces.piece_limit(); ++piece)
      if (are_letters[piece]) letters.add({pieces.box(piece), depth(pieces.box(piece), shades[piece].usual())});
  }
  const std::vector<f32> palest = palest_letters(letters);

  // Pieces of broken letters lie so close together that they make one.
  const PixPtr ink = to_pix(bw), wide(ink ? grow_ink(ink.get(), 2 * near + 1, 2 * near + 1) : nullptr);
  CImage joined;
  if (!wide || !from_pix(wide.get(), joined)) return false;
  const INK_LABELS groups(joined);
  const std::vector<bool> are_small = select(
      groups, [&](const tagRECT& box) { return std::max(box.width(), box.height()) <= largest_speck + 2 * near; });
  const std::vector<SHADE> shades = shades_of(groups, grey, are_small);
  for (u32 group = 0; group < groups.piece_limit(); ++group)
    if (are_small[group]) marks.add({groups.box(group), 0});
  std::vector<bool> goes(groups.piece_limit());
  i32 count = 0, at_ends = 0;
  for (u32 group = 0; group < groups.piece_limit(); ++group) {
    if (!are_small[group]) continue;
    const tagRECT& box = groups.box(group);
    if (depth(box, shades[group].darkest) >= PALE * palest[letters.square_of(box)]) continue;
    const tagRECT speck{box.left + near, box.top + near, box.right - near, box.bottom - near};
    ++count, at_ends += ends_word(speck, letters);
    goes[group] = !is_in_row(box, marks, resolution);
  }
  if (PART_AT_ENDS * at_ends > count) return true;
  groups.visit_runs([&](i32 y, i32 from, i32 to, u32 group) {
    if (!goes[group]) return;
    for (i32 x = from; x < to; ++x) bw.row(y)[x / 8] &= static_cast<u8>(~(0x80 >> x % 8));
  });
  return true;
}

}  // namespace zenk
