/*
 * Asks a small built-in network for a second opinion when the best answer is one of three Cyrillic
 * letters, small or capital. The glyph is set upright, reduced to a grid of ink densities and run
 * through the network. Where the network disagrees with the top of the list, its outputs are mixed
 * into the scores of the single codes, and its own letter is added if the list lacks it. Where it
 * agrees, the list stays untouched.
 */
#include "Engine/classifiers/zlv/checks/cyrillic_check.h"

#include <algorithm>
#include <cstdlib>

#include "Engine/classifiers/zlv/checks/candidate_list.h"
#include "Engine/classifiers/zlv/checks/cyrillic_network.h"
#include "Engine/classifiers/zlv/shapes/network_files.h"

namespace zenk {

namespace {

// The network's outputs, and the small letter that each stands for in the Cyrillic code page. The capital has the same
// shape; its code lacks one bit.
enum OUTPUTS : std::size_t { I, N, P, LATIN_U, LATIN_N, OTHER };
// In the order of the first three outputs, so that one index serves both.
constexpr std::array<u8, 3> CODES{232, 237, 239};
constexpr u8 SMALL = 0x20;

// Answers CODES.size() for any other code. That number is also LATIN_U, but the winners passed on
// below are either real indices of CODES or OTHER, so the two do not meet.
std::size_t output_of(const ZLV_TEXT& codes) {
  return static_cast<std::size_t>(std::ranges::find(CODES, codes[0] | SMALL) - CODES.begin());
}

// Adds up, over some rows, the paper at the left and at the right edge.
struct MARGINS {
  i32 left = 0, right = 0;

  MARGINS(const ZLV_IMAGE& image, i32 begin, i32 end) {
    // Each side is searched in its own half; a row without ink in that half adds nothing to that
    // side.
    const i32 middle = image.width / 2;
    for (i32 y = begin; y < end; ++y) {
      const u8* row = image.row(y);
      i32 first = 0, last = image.width - 1;
      while (first < middle && row[first] == 0) ++first;
      while (last >= middle && row[last] == 0) --last;
      if (first < middle) left += first;
      if (last >= middle) right += image.width - 1 - last;
    }
  }
};

// Moves the upper rows of an italic letter back to the left.
void zlv_deslant_glyph_image(ZLV_IMAGE& image) {
  const i32 w = image.width, h = image.height, quarter = h / 4;
  if (quarter == 0) return;
  const MARGINS top(image, 0, quarter), bottom(image, h - quarter, h);
  // The middles of the top and bottom quarters lie three quarters of the height apart, hence the
  // 4/3. With 40 rows and a left margin that is 9 columns wider at the top on average, the sums
  // differ by 90 and the lean is 90 * 4 / 30 = 12 columns.
  const i32 on_left = (top.left - bottom.left) * 4 / (3 * quarter);
  const i32 on_right = (bottom.right - top.right) * 4 / (3 * quarter);
  constexpr i32 LEAST = 3;
  // Both edges must lean alike; a letter that merely narrows towards one end is no italic. The
  // least lean of 3 also keeps the division below from meeting 0.
  if (std::min(on_left, on_right) < LEAST || std::abs(on_left - on_right) > std::max((w + 4) / 8, 1)) return;
  // For 40 rows and a lean of 12 the period is 3: rows 0 to 2 move by 12, rows 3 to 5 by 11, and
  // so on. A lean above the height gives a period of 0, and the shift then drops after each row.
  const i32 period = h / on_left;
  i32 shift = on_left, countdown = period;
  for (i32 y = 0; y < h && shift > 0; ++y) {
    u8* row = image.row(y);
    const i32 moved = std::min(shift, w);
    std::copy(row + moved, row + w, row);
    std::fill(row + w - moved, row + w, u8{0});
    if (--countdown <= 0) {
      countdown = period;
      --shift;
    }
  }
  i32 first_row = 0, first_column = 0;
  zlv_image_crop_to_ink(image, first_row, first_column);
}

// An output as a score that others can be mixed with.
i32 score_of(i32 output) { return output < 0 ? (output + 500) * 250 / 500 : output * 750 / 500 + 250; }

// 15 less, so that the small letter stays ahead of a capital of the same shape. Below 16 nothing
// is left, which keeps the unsigned score from wrapping.
u16 as_capital(i32 score) { return static_cast<u16>(score < 16 ? 0 : score - 15); }

// Every single code gets half of what the network says to it.
void zlv_apply_cyrillic_decision(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, std::span<const i32> outputs,
                                 std::size_t winner) {
  constexpr u16 SOURCES = ZLV_CANDIDATE::TEMPLATES | ZLV_CANDIDATE::NETWORK;
  bool has_winner = false;
  for (ZLV_CANDIDATE& candidate : glyph.candidates) {
    if (candidate.codes.size() != 1) continue;
    const std::size_t output = output_of(candidate.codes);
    has_winner |= output == winner;
    // Codes outside the three letters are judged by OTHER. An output of 500 is worth 1000 and
    // lifts a candidate of 600 to 800; an output of -500 is worth 0 and lowers it to 300.
    const i32 score = std::max((score_of(outputs[output < CODES.size() ? output : OTHER]) + candidate.score) / 2, 0);
    candidate.score = candidate.codes[0] & SMALL ? static_cast<u16>(score) : as_capital(score);
    candidate.sources |= ZLV_CANDIDATE::NETWORK;
  }
  // Of equals the one behind is better now.
  std::ranges::reverse(glyph.candidates);
  zlv_sort_candidates(glyph);
  // A winner already listed, in either case, got its share above. OTHER names no letter that could
  // be added.
  if (has_winner || winner >= CODES.size()) return;
  const i32 score = std::max(score_of(outputs[winner]), 0);
  const std::array<u8, 2> attributes = glyph.candidates.front().attributes;
  zlv_add_candidate(engine, glyph,
                    {.score = static_cast<u16>(score),
                     .sources = SOURCES,
                     .attributes = attributes,
                     .codes = ZLV_TEXT(CODES[winner])});
  zlv_add_candidate(engine, glyph,
                    {.score = as_capital(score),
                     .sources = SOURCES,
                     .attributes = attributes,
                     .codes = ZLV_TEXT(u32{CODES[winner]} - SMALL)});
}

}  // namespace

CYRILLIC_CELLS zlv_cyrillic_cells(ZLV_IMAGE image) {
  constexpr i32 SIDE = 9, FRACTION = 14, WHOLE = 512;  // bits behind the point; a cell full of ink
  zlv_deslant_glyph_image(image);
  // Rounded down, so the last column and row still fall into cell 8: at a width of 20 the step is
  // 7372, and 19 * 7372 >> 14 is 8.
  const i32 column_step = (SIDE << FRACTION) / image.width, row_step = (SIDE << FRACTION) / image.height;
  std::array<i32, SIDE * SIDE> ink{}, all{};
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) {
      const i32 cell = (x * column_step >> FRACTION) + SIDE * (y * row_step >> FRACTION);
      ++all[cell];
      ink[cell] += image.row(y)[x] != 0;
    }
  // A side shorter than 9 leaves cells without a pixel. Their ink is 0 too, so the test also
  // avoids dividing by 0.
  for (std::size_t i = 0; i < ink.size(); ++i)
    if (ink[i] != 0) ink[i] = ink[i] * WHOLE / all[i];
  CYRILLIC_CELLS cells{};
  if (const i32 most = std::ranges::max(ink); most > 0)
    std::ranges::transform(ink, cells.begin(), [&](i32 density) { return static_cast<i16>(density * WHOLE / most); });
  return cells;
}

void zlv_cyrillic_check(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph) {
  if (glyph.candidates.empty()) return;
  const ZLV_TEXT top = glyph.candidates.front().codes;
  if (top.size() != 1 || output_of(top) == CODES.size()) return;
  CIoObj stream(CYRILLIC_NETWORK);
  ZLV_NETWORK network = zlv_read_network(stream);
  if (zlv_network_forward(zlv_cyrillic_cells(glyph.image), network) != ZLV_OK) return;
  const std::span<const i32> outputs = network.activations;
  const auto best = std::ranges::max_element(outputs.first(OTHER));
  const auto winner = static_cast<std::size_t>(best - outputs.begin());
  // OTHER has to beat all five letters. When a Latin letter wins instead, nothing is changed.
  if (*best < outputs[OTHER])
    zlv_apply_cyrillic_decision(engine, glyph, outputs, OTHER);
  else if (winner < CODES.size() && CODES[winner] != (top[0] | SMALL))
    zlv_apply_cyrillic_decision(engine, glyph, outputs, winner);
}

}  // namespace zenk
