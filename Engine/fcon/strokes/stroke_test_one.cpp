// The stroke test of 1, I and l: a stem, and the arms at its four ends.
//
// Which arms there are tells a bare stem from one with serifs and from a one with its flag; how long they are tells a
// slanted stem's end from an arm.
#include "Engine/fcon/strokes/stroke_tests.h"

namespace zenk {
namespace {

using OUT = SHAPE_TEST_OUT;

enum ARM : i32 { TOP_LEFT, BOTTOM_LEFT, TOP_RIGHT, BOTTOM_RIGHT, ARMS };

struct STEM {
  i32 top = 0, bottom = 0;  // rows
  i32 width = 0;
};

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
  while (stem.top < bottom && span_of(glyph, stem.top) != stem.width) ++stem.top;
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
  if (code != 01 && code != 012 && code != 0121) return {};
  ENDS ends{.has_head = code == 0121 && runs.pos[2] < 51, .top = glyph.rows(19), .bottom = glyph.rows(109)};
  ends.has_foot = code != 01 && !ends.has_head;
  i32 parted = 0;  // rows with two strokes
  for (i32 row = 0; row < glyph.height(); ++row) {
    if (runs.runs[row] == 2 && ++parted == 3 && ends.has_foot) ends.bottom = std::max(row - 5, 0);
    if (runs.runs[row] == 1 && parted >= 3 && ends.has_head) {
      ends.top = row;
      break;
    }
    if (runs.runs[row] == 1 && parted < 3) parted = 0;
  }
  return ends;
}

bool are_alike(i32 a, i32 b) {
  const i32 apart = std::abs(a - b);
  return apart < 3 || (apart <= 3 && a <= 2 * b && b <= 2 * a);
}

}  // namespace

bool stroke_test_one(const GLYPH_VIEWS& original, OUT& out) {
  out.slant = 0;
  auto ends = ends_of(original);
  if (!ends || ends->top > ends->bottom) return false;
  auto stem = stem_between(original, ends->top, ends->bottom);
  if (!stem || stem->bottom - stem->top < original.rows(26)) return false;
  const i32 slant = -int_atan_deg(stem->bottom - stem->top, original.left()[stem->bottom] - original.left()[stem->top]);
  if (slant >= 26 || slant <= -10) return false;

  GLYPH_VIEWS straight;
  const GLYPH_VIEWS* at = &original;
  const i32 half = original.height() / 2;
  const bool has_flag = range_min(original.left().sample, 0, half) <= 2 &&
                        range_max(original.right().sample, 0, half) > original.columns(45);
  const bool is_straightened = slant > 3 && !has_flag;
  if (is_straightened) {
    out.slant = slant;
    straight = straightened(original, slant);
    const i32 halvings = straight.upright.level - original.upright.level, last = straight.height() - 1;
    stem = stem_between(straight, std::min(stem->top >> halvings, last), std::min(stem->bottom >> halvings, last));
    if (!stem) return false;
    at = &straight;
  }
  const GLYPH_VIEWS& glyph = *at;
  const i32 width = glyph.width(), height = glyph.height(), w = stem->width;

  i32 sum = 0, rows = 0;
  for (i32 row = stem->top; row <= stem->bottom; ++row)
    if (span_of(glyph, row) == w) sum += glyph.left()[row], ++rows;
  const i32 left = div_round(sum, rows), right = left + w - 1;
  i32 flag_row = glyph.rows(51);
  if (ends->has_head && left > 0) {
    flag_row = bitmap_edge_trace(glyph.upright, {glyph.rows(77), left - 1}, WAY_UP::up).row;
    if (percent_of(flag_row, height) > glyph.upright.runs.pos[2]) return false;
  }

  // Columns that the arms reach beyond the stem.
  const auto first_column = [&](const EDGE_PROFILE& side, i32 most) {
    const i32 column = first_index_at_most(side.sample, 0, width - 1, most);
    return column < 0 ? left : column;
  };
  const auto last_column = [&](const EDGE_PROFILE& side, i32 most) {
    const i32 column = last_index_at_most(side.sample, 0, width - 1, most);
    return column < 0 ? right : column;
  };
  const std::array<i32, ARMS> arms = {left - first_column(glyph.top(), flag_row),
                                      left - first_column(glyph.bottom(), glyph.rows(26)),
                                      last_column(glyph.top(), glyph.rows(26)) - right,
                                      last_column(glyph.bottom(), glyph.rows(ends->has_foot ? 38 : 26)) - right};
  const i32 longest = range_argmax(arms, 0, ARMS - 1), shortest = range_argmin(arms, 0, ARMS - 1);
  const i32 big = arms[longest], small = std::max(arms[shortest], 0);
  if (arms[shortest] < -2) return false;
  const i32 tl = arms[TOP_LEFT], bl = arms[BOTTOM_LEFT], tr = arms[TOP_RIGHT], br = arms[BOTTOM_RIGHT];

  i32 code = big - small >= 3 || small < 3 ? 0 : 15;
  if (big - small >= 3) {
    const i32 least = std::min({glyph.rows(19), GLYPH_VIEWS::part_of(w, 38), glyph.columns(38)});
    for (i32 arm = 0; arm < ARMS; ++arm)
      if (arms[arm] >= 2 && arms[arm] > least && arms[arm] >= GLYPH_VIEWS::part_of(big, 45)) code |= 1 << arm;
  }

  // The flag of a one falls to the left.
  const POINT_CHAIN& top = glyph.top().fit;
  bool flag_falls = false;
  if (height <= 3 * width) {
    const i32 from = first_index_at_most(top.y, 0, top.segs(), height / 2);
    const i32 to = last_index_at_most(top.y, 0, top.segs(), glyph.rows(26));
    flag_falls = from >= 0 && from < to && chain_mean_angle(top, from, to) < -14;
  }
  // A full row below the top is the bar of another letter.
  const i32 fullest = range_argmax(glyph.upright.ink.sample, 0, height / 2), ink = glyph.upright.ink.sample[fullest];
  const bool has_bar = fullest > glyph.rows(13) && fullest < glyph.rows(51) && height < 6 * ink && 7 * ink > 9 * w &&
                       (fullest >= glyph.rows(26) || bl <= 0 || tr >= 2);

  const auto bare = [&] {
    if (std::ranges::count_if(arms, [](i32 arm) { return arm >= 2; }) < 2) out.style = OUT::SANS;
    return true;
  };
  const auto with_flag = [&] {
    if (!ends->has_foot && !ends->has_head) return false;
    if (big <= 2) return bare();
    if (!flag_falls) out.style = OUT::SANS;
    return true;
  };
  const auto sans_unless_long = [&](i32 most) {
    if (big > most) return false;
    out.style = OUT::SANS;
    return true;
  };
  switch (code) {
    case 0:
      return bare();
    case 1:
      return with_flag();
    case 2:
    case 4:
      return sans_unless_long(w / 2);
    case 3:
      if (tl > 2 * bl) return with_flag();
      if (longest != BOTTOM_LEFT || are_alike(tl, bl)) return tr >= 0 || br >= 0;
      return br >= 0 || sans_unless_long(w / 2);
    case 8:
    case 9:
      if (code == 8 && has_bar) return false;
      if (code == 9 && tl > 2 * br) return with_flag();
      if (std::max(tl, br) > (height + 2) / 4) return false;
      if (is_straightened) out.style = OUT::ITALIC;
      return code == 9 || is_straightened || big <= w;
    case 10:
    case 11:
      if (bl >= 3 && br >= 3) out.style = OUT::SERIF;
      return true;
    case 12:
      return true;
    case 13:
      if (has_bar) return false;
      if (longest == BOTTOM_RIGHT && is_straightened && big <= glyph.columns(77)) out.style = OUT::ITALIC;
      return longest == BOTTOM_RIGHT || (tl > tr + 1 && tl >= 2 * tr) || are_alike(tl, br) || br < 3 * tl ||
             tr - br >= 2;
    case 15:
      if (big < 3) return true;
      out.style = is_straightened ? OUT::ITALIC : OUT::SERIF;
      return true;
    default:
      return false;
  }
}

}  // namespace zenk
