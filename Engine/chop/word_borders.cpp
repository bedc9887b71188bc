/*
 * Proposes places where a word may be cut and carves out the ink between two of them. The
 * constructor packs the ink into bits, has a network judge the columns, keeps the best ones that
 * stand apart, adds the known places and traces a seam for each. The borders are stored by rising
 * column, with the word's edges as first and last, and a piece is then copied from the packed bits
 * between two seams.
 */
#include "Engine/chop/word_borders.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "Engine/chop/cut_network.h"
#include "Engine/chop/ink_seams.h"

namespace zenk {

namespace {

// The logarithm of the odds of each column.
std::vector<f32> judge_columns(const UPRIGHT_INK& ink, const CUT_VIEW& view) {
  constexpr i32 WIDTH = CUT_VIEW::STRIP_WIDTH, AT_ONCE = CUT_NETWORK::AT_ONCE;
  // Columns are judged four at a time, so a group that starts at the last column writes past it.
  // The spare room takes that and is cut off at the end.
  std::vector<f32> odds(static_cast<std::size_t>(ink.width) + WIDTH);
  CUT_VIEW::STRIP strip;
  for (i32 from = 0; from <= ink.width; from += WIDTH) {
    view.look(from, strip);
    for (i32 i = 0; i < WIDTH && from + i <= ink.width; i += AT_ONCE) {
      const auto found = word_cut_network().judge(strip, {i, i + 1, i + 2, i + 3});
      std::ranges::copy(found, odds.begin() + from + i);
    }
  }
  odds.resize(static_cast<std::size_t>(ink.width) + 1);
  return odds;
}

}  // namespace

WORD_BORDERS::WORD_BORDERS(std::span<POLY_STEP* const> rims, const I2BOX& box, const WORD_LEVELS& levels,
                           std::span<const i32> known)
    : ink_(rims, box, levels.slant),
      box_(box),
      middle_(std::clamp(ink_.row_of(levels.baseline - levels.unit / 2), 0, ink_.height - 1)),
      stride_((box.width() + 7) / 8) {
  lay_out_ink();
  constexpr f32 LEAST_ODDS = -4;
  constexpr i32 APART = 8;  // parts of an x-height
  const std::vector<f32> odds = judge_columns(ink_, CUT_VIEW(ink_, ink_.row_of(levels.baseline), levels.unit));
  std::vector<i32> columns;
  for (i32 u = 1; u < ink_.width; ++u)
    if (odds[u] > LEAST_ODDS) columns.push_back(u);
  std::ranges::stable_sort(columns, [&](i32 a, i32 b) { return odds[a] > odds[b]; });
  std::vector<i32> chosen;
  // Best first, so a weaker column yields to a stronger neighbour. With a unit of 40, a distance
  // of 4 gives 32 and is too close, while 5 gives 40 and passes.
  for (const i32 u : columns)
    if (std::ranges::none_of(chosen, [&](i32 other) { return std::abs(other - u) * APART < levels.unit; }))
      chosen.push_back(u);
  // Known places need no minimum odds, but one close to a chosen column is left out.
  for (const i32 x : known) {
    const i32 u = std::clamp(ink_.column_of(x, ink_.y_of(middle_)), 1, std::max(1, ink_.width - 1));
    if (std::ranges::none_of(chosen, [&](i32 other) { return std::abs(other - u) * APART < levels.unit; }))
      chosen.push_back(u);
  }
  std::ranges::sort(chosen);

  const DOUBLE_STROKES doubles(ink_, levels.unit);
  const SEAM_WAY way{std::max(1, levels.unit / 6)};
  const std::size_t rows = static_cast<std::size_t>(ink_.height);
  add_border(0, 0, std::vector<i32>(rows, 0));
  for (const i32 u : chosen) add_border(u, odds[u], find_seam(ink_, doubles, u, way));
  add_border(ink_.width, 0, std::vector<i32>(rows, ink_.width));
}

void WORD_BORDERS::lay_out_ink() {
  rows_.assign(static_cast<std::size_t>(stride_) * static_cast<std::size_t>(ink_.height), 0);
  for (i32 y = 0; y < ink_.height; ++y) {
    u8* const row = rows_.data() + static_cast<std::ptrdiff_t>(y) * stride_;
    // Shifted so that index x counts from the left edge of the box. With 31 rows and a lean of one
    // column in 3 rows, the upright image begins 10 columns before the box: the bottom row is read
    // from its column 10, the top row from 0.
    const u8* const ink = ink_.row(y).data() - (ink_.x_of(0, y) - box_.x0);
    for (i32 x = 0; x < box_.width(); ++x) row[x / 8] |= static_cast<u8>(ink[x] << (7 - x % 8));
  }
}

// `seam`: columns of the upright ink.
void WORD_BORDERS::add_border(i32 column, f32 odds, std::vector<i32> seam) {
  // From here on the seam is in columns of the box, while `column` stays in those of the upright
  // ink.
  for (i32 y = 0; y < ink_.height; ++y) seam[y] = std::clamp(ink_.x_of(seam[y], y) - box_.x0, 0, box_.width());
  borders_.push_back({column, odds, std::move(seam)});
}

i32 WORD_BORDERS::x_of(std::size_t border) const {
  return box_.x0 + borders_[border].seam[static_cast<std::size_t>(middle_)];
}

std::size_t WORD_BORDERS::nearest(i32 x) const {
  const i32 u = ink_.column_of(x, ink_.y_of(middle_));
  const auto distance = [u](const BORDER& border) { return std::abs(border.column - u); };
  return static_cast<std::size_t>(std::ranges::min_element(borders_, {}, distance) - borders_.begin());
}

WORD_PIECE WORD_BORDERS::piece(std::size_t from, std::size_t to) const {
  const std::vector<i32>&first = borders_[from].seam, &last = borders_[to].seam;
  const i32 begin = std::ranges::min(first) / 8, end = (std::ranges::max(last) + 7) / 8;  // bytes
  WORD_PIECE piece{.x = box_.x0 + 8 * begin, .y = box_.y0, .height = ink_.height, .stride = std::max(0, end - begin)};
  piece.width = 8 * piece.stride;
  piece.rows.assign(static_cast<std::size_t>(piece.stride) * static_cast<std::size_t>(piece.height), 0);
  for (i32 y = 0; y < ink_.height; ++y) {
    const i32 x0 = first[y], x1 = last[y];
    // Where the seams meet or cross, the row stays blank.
    if (x0 >= x1) continue;
    const i32 first_byte = x0 / 8, last_byte = (x1 - 1) / 8;
    // Stepped back by `begin`, so that byte numbers of the whole word also index the row of the
    // piece.
    u8* const row = piece.rows.data() + static_cast<std::ptrdiff_t>(y) * piece.stride - begin;
    std::copy_n(rows_.data() + static_cast<std::ptrdiff_t>(y) * stride_ + first_byte, last_byte + 1 - first_byte,
                row + first_byte);
    // The outer bytes may hold pixels from across the seams. With x0 = 10, 0xff >> 2 clears pixels
    // 8 and 9; with x1 = 21, 0xff << 3 keeps 16 to 20.
    row[first_byte] &= static_cast<u8>(0xff >> x0 % 8);
    row[last_byte] &= static_cast<u8>(0xff << (7 - (x1 - 1) % 8));
  }
  return piece;
}

}  // namespace zenk
