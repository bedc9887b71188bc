/*
 * Measures a letter that is one upright stroke. ends_of sets the rows between head and foot,
 * stem_between finds the commonest width in them, and the drift of the left edge gives the slant.
 * A slanted letter is sheared upright and its stem sought again, after which all columns and arms
 * are measured on that copy. A step that finds another shape ends the search with an empty result.
 */
#include "Engine/classifiers/glyphs/upright_stroke.h"

namespace zenk {
namespace {

struct STEM {
  i32 top = 0, bottom = 0;  // rows
  i32 width = 0;
};

// From the first ink of a row to its last, gaps included; hence stem_between takes only rows of a
// single run.
i32 span_of(const GLYPH_VIEWS& glyph, i32 row) { return glyph.width() - glyph.left()[row] - glyph.right()[row]; }

// The width that most rows have, and the rows from the first to the last of them.
std::optional<STEM> stem_between(const GLYPH_VIEWS& glyph, i32 top, i32 bottom) {
  std::array<i32, GLYPH_SIDE + 1> rows{};
  for (i32 row = top; row <= bottom; ++row) {
    if (glyph.upright.runs.runs[row] != 1) continue;
    if (span_of(glyph, row) < 1) return {};
    ++rows[span_of(glyph, row)];
  }
  STEM stem{top, bottom, range_argmax(rows, 1, GLYPH_SIDE)};
  // At least 19/128 of the height must share this width: 6 rows of 40.
  if (rows[stem.width] < glyph.rows(19)) return {};
  while (stem.top < bottom && span_of(glyph, stem.top) != stem.width) ++stem.top;
  // A stem that begins in the lower half has its end sought from the third last row, even beyond
  // the `bottom` passed in.
  if (stem.top > glyph.height() / 2) stem.bottom = glyph.height() - 3;
  while (stem.bottom > stem.top && span_of(glyph, stem.bottom) != stem.width) --stem.bottom;
  return stem;
}

// The rows between a head and a foot.
struct ENDS {
  bool has_head = false, has_foot = false;
  i32 top = 0, bottom = 0;
};
std::optional<ENDS> ends_of(const GLYPH_VIEWS& glyph) {
  const RUN_PROFILE& runs = glyph.upright.runs;
  const i32 code = run_sequence_code(std::span(runs.runs).first(runs.count), 2);
  // Octal, a digit for each stretch from the top down: 012 is one stroke that parts into two, 0121
  // one that parts and joins again.
  if (code != 01 && code != 012 && code != 0121) return {};
  ENDS ends{.has_head = code == 0121 && runs.pos[2] < 51, .top = glyph.rows(19), .bottom = glyph.rows(109)};
  ends.has_foot = code != 01 && !ends.has_head;
  i32 parted = 0;  // rows with two strokes
  for (i32 row = 0; row < glyph.height(); ++row) {
    // The third two-stroke row settles it: with rows 30 to 32 parted, the stem may reach down to
    // row 27.
    if (runs.runs[row] == 2 && ++parted == 3 && ends.has_foot) ends.bottom = std::max(row - 5, 0);
    if (runs.runs[row] == 1 && parted >= 3 && ends.has_head) {
      ends.top = row;
      break;
    }
    // Fewer than three parted rows are forgotten when a single stroke follows.
    if (runs.runs[row] == 1 && parted < 3) parted = 0;
  }
  return ends;
}

}  // namespace

std::optional<UPRIGHT_STROKE> upright_stroke_of(const GLYPH_VIEWS& original) {
  using enum UPRIGHT_STROKE::ARM;
  auto ends = ends_of(original);
  if (!ends || ends->top > ends->bottom) return {};
  auto stem = stem_between(original, ends->top, ends->bottom);
  if (!stem || stem->bottom - stem->top < original.rows(26)) return {};
  // A left margin that shrinks downwards means a lean to the right: from 10 to 4 over 30 rows
  // gives about 11 degrees.
  const i32 slant = -int_atan_deg(stem->bottom - stem->top, original.left()[stem->bottom] - original.left()[stem->top]);
  if (slant >= 26 || slant <= -10) return {};

  UPRIGHT_STROKE stroke{.has_head = ends->has_head, .has_foot = ends->has_foot};
  const i32 half = original.height() / 2;
  const bool has_flag = range_min(original.left().sample, 0, half) <= 2 &&
                        range_max(original.right().sample, 0, half) > original.columns(45);
  if (slant > 3 && !has_flag) {
    stroke.slant = slant;
    const GLYPH_VIEWS& straight = stroke.straightened.emplace(straightened(original, slant));
    // Each level halves the bitmap, so row 90 of the original is row 45 one level on.
    const i32 halvings = straight.upright.level - original.upright.level, last = straight.height() - 1;
    stem = stem_between(straight, std::min(stem->top >> halvings, last), std::min(stem->bottom >> halvings, last));
    if (!stem) return {};
  }
  const GLYPH_VIEWS& glyph = stroke.glyph(original);
  const i32 width = glyph.width(), height = glyph.height();

  i32 sum = 0, rows = 0;
  for (i32 row = stem->top; row <= stem->bottom; ++row)
    if (span_of(glyph, row) == stem->width) sum += glyph.left()[row], ++rows;
  // The mean over rows of exactly the stem's width, so serifs do not shift it. `right` is the
  // stem's last column, not the one after it.
  const i32 left = div_round(sum, rows), right = left + stem->width - 1;
  stroke.width = stem->width, stroke.left = left, stroke.right = right;
  i32 flag_row = glyph.rows(51);
  if (ends->has_head && left > 0) {
    flag_row = bitmap_edge_trace(glyph.upright, {glyph.rows(77), left - 1}, WAY_UP::up).row;
    if (percent_of(flag_row, height) > glyph.upright.runs.pos[2]) return {};
  }

  const auto first_column = [&](const EDGE_PROFILE& side, i32 most) {
    // The outermost column with ink within `most` rows of that side; if there is none, the arm has
    // length 0.
    const i32 column = first_index_at_most(side.sample, 0, width - 1, most);
    return column < 0 ? left : column;
  };
  const auto last_column = [&](const EDGE_PROFILE& side, i32 most) {
    const i32 column = last_index_at_most(side.sample, 0, width - 1, most);
    return column < 0 ? right : column;
  };
  const std::array<i32, ARMS>& arms =
      stroke.arms = {left - first_column(glyph.top(), flag_row), left - first_column(glyph.bottom(), glyph.rows(26)),
                     last_column(glyph.top(), glyph.rows(26)) - right,
                     last_column(glyph.bottom(), glyph.rows(ends->has_foot ? 38 : 26)) - right};
  // Indices into `arms`, not lengths.
  stroke.longest = range_argmax(arms, 0, ARMS - 1), stroke.shortest = range_argmin(arms, 0, ARMS - 1);
  const i32 big = arms[stroke.longest], small = std::max(arms[stroke.shortest], 0);
  if (arms[stroke.shortest] < -2) return {};

  // Arms of nearly one length count together: 4, 5, 4, 5 gives 15, but 1, 2, 1, 0 gives 0.
  stroke.pattern = big - small >= 3 || small < 3 ? 0 : 15;
  if (big - small >= 3) {
    // For height 40, width 20 and stem 6 this is 2; arms 6, 3, 1, 0 then set the bits of the first
    // two, pattern 3.
    const i32 least = std::min({glyph.rows(19), GLYPH_VIEWS::part_of(stem->width, 38), glyph.columns(38)});
    for (i32 arm = 0; arm < ARMS; ++arm)
      if (arms[arm] >= 2 && arms[arm] > least && arms[arm] >= GLYPH_VIEWS::part_of(big, 45)) stroke.pattern |= 1 << arm;
  }

  const POINT_CHAIN& top = glyph.top().fit;
  if (height <= 3 * width) {
    const i32 from = first_index_at_most(top.y, 0, top.segs(), height / 2);
    const i32 to = last_index_at_most(top.y, 0, top.segs(), glyph.rows(26));
    stroke.flag_falls = from >= 0 && from < to && chain_mean_angle(top, from, to) < -14;
  }
  return stroke;
}

bool arms_are_alike(i32 a, i32 b) {
  const i32 apart = std::abs(a - b);
  if (apart < 3) return true;
  // 3 and 6 are alike, 2 and 5 are not. Larger gaps allow a factor of about 1.6: 10 and 16 pass,
  // 10 and 17 do not.
  if (apart == 3) return a <= 2 * b && b <= 2 * a;
  return a <= GLYPH_VIEWS::part_of(b, 205) && b <= GLYPH_VIEWS::part_of(a, 205);
}

}  // namespace zenk
