/*
 * Finds one place to cut a glyph of several characters, by one of five strategies. Two of them
 * walk along the ink from above and from below, look for a short way between the two contours, and
 * accept it only when vp_trace_pieces finds two characters after that way is cleared. The other
 * three measure ink column by column and cut upright, without such a test. A packed record is
 * first spread to a byte for each pixel and then treated like any other glyph. An empty result
 * means that the strategy found no cut.
 */
#include "Engine/chop/glyph_split.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <limits>
#include <span>

namespace zenk {

namespace {

constexpr i32 MOST_COLUMNS = 724;        // what lies further right is not looked at
constexpr i64 MOST_PIXELS = 16'000'000;  // no letter is that large

// --- Contours ---

// The deepest paper that can be reached along the ink from above, and from below, for each column.
struct CONTOURS {
  // Rows of paper next to the ink. Ink in rows 3 to 5 gives upper 2 and lower 6, so their
  // difference is one more than the rows between.
  std::vector<i32> upper, lower;
};

// Walks on paper along the ink, which stays on its right hand.
class FOLLOWER {
 public:
  FOLLOWER(const SPLIT_GLYPH& glyph, CONTOURS& contours) : glyph_(glyph), contours_(contours) {}

  // From a pixel above the ink to the right, or from below it to the left, until it leaves the glyph at a side. Where
  // it ends; nothing when it does not.
  std::optional<I2COORD> walk(i32 x, i32 y, bool above) {
    int way = above ? 0 : 2;
    // A place can be passed in four directions, so a walk of this many steps repeats itself and
    // would not end.
    const i64 most = 8 * static_cast<i64>(glyph_.width + 2) * (glyph_.height + 2);
    for (i64 steps = 0; steps < most; ++steps) {
      if (x < 0 || x >= glyph_.width) return I2COORD{clamp_i16(x), clamp_i16(y)};
      if (static_cast<std::size_t>(x) < contours_.upper.size()) {
        const auto column = static_cast<std::size_t>(x);
        // Only steps to the right above the ink, or to the left below it, are recorded, so the
        // undersides of overhangs leave no mark.
        if (above && way == 0) contours_.upper[column] = std::max(contours_.upper[column], y);
        if (!above && way == 2) contours_.lower[column] = std::min(contours_.lower[column], y);
      }
      // Right, down, left, up; the ink lies a quarter turn on.
      constexpr i32 DX[] = {1, 0, -1, 0}, DY[] = {0, 1, 0, -1};
      const i32 ahead_x = x + DX[way], ahead_y = y + DY[way], side = (way + 1) & 3;
      if (glyph_.at(ahead_x, ahead_y)) {
        way = (way + 3) & 3;
      } else if (glyph_.at(ahead_x + DX[side], ahead_y + DY[side])) {
        x = ahead_x, y = ahead_y;
      } else {
        // The ink ends here, so the walk goes round its corner and turns right to keep it at hand.
        // The place ahead is known to be paper, so it does not slip between pixels that touch
        // corner to corner.
        x = ahead_x + DX[side], y = ahead_y + DY[side];
        way = side;
      }
    }
    return {};
  }

 private:
  const SPLIT_GLYPH& glyph_;
  CONTOURS& contours_;
};

std::optional<CONTOURS> trace_contours(const SPLIT_GLYPH& glyph) {
  const auto columns = static_cast<std::size_t>(std::min(glyph.width, MOST_COLUMNS));
  // Columns that no walk marks keep the largest distance, height + 1, and so do not look thin. Ink
  // in the top row also gives 0, though the walk above it runs in row -1.
  CONTOURS contours{std::vector<i32>(columns, 0), std::vector<i32>(columns, glyph.height + 1)};
  FOLLOWER follower(glyph, contours);
  // What only touches the side where the walk begins is gone round, and the next ink below, or above, it tried.
  const auto cross = [&](bool above) {
    const i32 x = above ? 0 : glyph.width - 1, way = above ? 1 : -1;
    for (i32 y = above ? 0 : glyph.height - 1; y >= 0 && y < glyph.height; y += way) {
      if (!glyph.at(x, y)) continue;
      const std::optional<I2COORD> end = follower.walk(x, y - way, above);
      if (!end) return false;
      if (above ? end->x >= glyph.width : end->x < 0) return true;
      // The walk came out where it began. The search goes on beyond that row, and max or min keeps
      // it from turning back, so the loop ends.
      y = above ? std::max<i32>(y, end->y) : std::min<i32>(y, end->y);
    }
    return false;
  };
  // Both walks get across only along connected ink that reaches from one side of the glyph to the
  // other.
  if (!cross(true) || !cross(false)) return {};
  return contours;
}

// --- Slanted cuts ---

// The shortest way from the lower contour to the upper one; of equals the one nearest to a column.
class CLOSEST_PAIR {
 public:
  // The length and offset given here are bounds that the first pair must beat; until then the
  // given columns stand.
  CLOSEST_PAIR(const CONTOURS& contours, i32 lower, i32 upper, i64 length2, i32 offset)
      : lower(lower), upper(upper), contours_(contours), length2_(length2), offset_(offset) {}
  i32 lower, upper;

  // From a column of the upper contour to those of the lower one; `twice` is the wanted column, doubled.
  void vp_search_around(i32 from, i32 lo, i32 hi, i32 twice, bool with_self) {
    lo = std::max(lo, 0);
    hi = std::min(hi, columns() - 1);
    if (from < 0 || from >= columns()) return;
    if (with_self && from >= lo && from <= hi) consider(from, from, twice);
    // Columns i apart are at least i away from each other, so farther ones cannot win once i * i
    // exceeds the best square. That square shrinks during the search and ends it sooner.
    for (i32 i = 1; static_cast<i64>(i) * i <= length2_ && (from - i >= lo || from + i <= hi); ++i) {
      if (from - i >= lo) consider(from, from - i, twice);
      if (from + i <= hi) consider(from, from + i, twice);
    }
  }

 private:
  i32 columns() const { return static_cast<i32>(contours_.upper.size()); }
  void consider(i32 u, i32 l, i32 twice) {
    const i32 top = contours_.upper[u], bottom = contours_.lower[l];
    if (top >= bottom) return;
    const i64 dx = u - l, dy = bottom - top, length2 = dx * dx + dy * dy;
    // The sum of both columns is twice the middle of the way, so halves need no rounding.
    const i32 offset = std::abs(u + l - twice);
    // Each change makes the way shorter, or equally long and nearer to the wanted column. That is
    // why repeated searches come to rest.
    if (length2 > length2_ || (length2 == length2_ && offset >= offset_)) return;
    lower = l, upper = u;
    length2_ = length2, offset_ = offset;
  }
  const CONTOURS& contours_;
  i64 length2_;
  i32 offset_;
};

// Clears the pixels on the way of the cut, without a gap that ink could pass through corner to corner.
void clear_line(SPLIT_GLYPH& glyph, I2COORD start, I2COORD vector) {
  const i32 width = std::abs(vector.x), height = std::abs(vector.y);
  i32 x = start.x, y = start.y, lag = height - width;
  // A step changes x or y, not both, so width + height steps lead to the end. The vector 2, -3
  // starts with lag 1 and goes up, right, up, right, up.
  for (i32 left = width + height;; --left) {
    // The ends of the cut lie on paper and may be outside the glyph, as in row `height`.
    if (x >= 0 && y >= 0 && x < glyph.width && y < glyph.height) glyph.ink[glyph.place(x, y)] = 0;
    if (left == 0) return;
    if (lag < 0)
      x += vector.x < 0 ? -1 : 1, lag += 2 * height;
    else
      y += vector.y < 0 ? -1 : 1, lag -= 2 * width;
  }
}

std::optional<GLYPH_CUT> slanted_cut(const SPLIT_GLYPH& glyph, const CONTOURS& contours, const CLOSEST_PAIR& pair) {
  const i32 bottom = contours.lower[pair.lower];
  const i32 top = contours.upper[pair.upper];
  const GLYPH_CUT cut{{clamp_i16(pair.lower), clamp_i16(bottom)},
                      {clamp_i16(pair.upper - pair.lower), clamp_i16(top - bottom)}};
  // The trial is made on a copy, as the caller's glyph must stay whole. A short way that leaves
  // the ink connected elsewhere is dropped here.
  SPLIT_GLYPH copy = glyph;
  clear_line(copy, cut.start, cut.vector);
  if (!vp_trace_pieces(copy)) return {};
  return cut;
}

std::optional<GLYPH_CUT> split_near(const SPLIT_GLYPH& glyph, i32 characters) {
  constexpr i32 LEAST_WIDTH = 5, REACH = 2, QUIET_ROUNDS = 2;
  const i32 w = glyph.width;
  if (w < LEAST_WIDTH) return {};
  const std::optional<CONTOURS> contours = trace_contours(glyph);
  if (!contours) return {};
  // Both divisions round. Width 30 and 3 characters give twice = 60 / 3 = 20 and start = 30 / 3 =
  // 10, so an upright way at column 10 has offset 0.
  const i32 twice = (2 * w - 1 + characters / 2) / characters;
  const i32 start = std::clamp((w - 1 + characters / 2) / characters, 0, static_cast<i32>(contours->upper.size()) - 1);
  // No upright way is longer than this, so longer slanted ones are refused from the beginning.
  const i64 all = glyph.height + 1;
  CLOSEST_PAIR best(*contours, start, start, all * all, w);
  best.vp_search_around(start, start - REACH, start + REACH, twice, true);
  // Each round searches around the ends of the best pair, which can thus wander from the start a
  // few columns at a time.
  for (i32 quiet = 0; quiet < QUIET_ROUNDS;) {
    const i32 lower = best.lower, upper = best.upper;
    best.vp_search_around(upper, upper - REACH, upper + REACH, twice, true);
    for (i32 u = lower - REACH; u <= lower + REACH; ++u)
      best.vp_search_around(u, lower - REACH, lower + REACH, twice, true);
    quiet = best.lower == lower && best.upper == upper ? quiet + 1 : 0;
    // A pair that drifts to a side would cut off a sliver. Width 30 allows columns 2 to 27.
    if (std::min(best.lower, best.upper) < REACH || std::max(best.lower, best.upper) > w - 1 - REACH) return {};
  }
  return slanted_cut(glyph, *contours, best);
}

std::optional<GLYPH_CUT> split_window(const SPLIT_GLYPH& glyph, i32 characters) {
  constexpr i32 LEAST_WIDTH = 5;
  const i32 w = glyph.width, pitch = w / characters;
  if (w < LEAST_WIDTH) return {};
  const std::optional<CONTOURS> contours = trace_contours(glyph);
  if (!contours) return {};
  // Width 40 and 2 characters give pitch 20, lo 10 and hi 30, so columns 10 to 29 are tried.
  const i32 lo = pitch < 4 ? 2 : pitch / 2;
  const i32 hi = std::min({pitch + pitch / 2, w - 2, static_cast<i32>(contours->upper.size())});
  if (lo >= hi) return {};
  i32 thinnest = lo, least = std::numeric_limits<i32>::max();
  // The same measure as in CLOSEST_PAIR with w - 1 as the doubled column, so ties are broken alike
  // in both searches.
  const auto offset = [w](i32 c) { return std::abs(2 * c - (w - 1)); };
  for (i32 c = lo; c < hi; ++c) {
    const auto column = static_cast<std::size_t>(c);
    const i32 thickness = contours->lower[column] - contours->upper[column];
    if (thickness > least || (thickness == least && offset(c) >= offset(thinnest))) continue;
    thinnest = c, least = thickness;
  }
  CLOSEST_PAIR best(*contours, thinnest, thinnest, static_cast<i64>(least) * least, offset(thinnest));
  // Upright ways were compared above, so only slanted ones are left to try.
  for (i32 c = lo; c < hi; ++c) best.vp_search_around(c, lo, hi - 1, w - 1, false);
  // At the window's edge the ink may go on thinning outside, so an upright way there is no proof
  // of a joint.
  if (best.lower == best.upper && (best.lower == lo || best.lower == hi - 1)) return {};
  return slanted_cut(glyph, *contours, best);
}

// --- Upright cuts ---

struct COLUMN_INK {
  i32 first = -1, last = -1;  // rows
  i32 count = 0;
  // Gaps count too: ink in rows 2, 3 and 9 has count 3 but span 8.
  i32 span() const { return count ? last - first + 1 : 0; }
};
COLUMN_INK ink_of_column(const SPLIT_GLYPH& glyph, i32 x) {
  COLUMN_INK ink;
  for (i32 y = 0; y < glyph.height; ++y) {
    if (!glyph.ink[glyph.place(x, y)]) continue;
    if (!ink.count++) ink.first = y;
    ink.last = y;
  }
  return ink;
}

GLYPH_CUT upright_cut(const SPLIT_GLYPH& glyph, i32 column) {
  return {{clamp_i16(column), clamp_i16(glyph.height)}, {0, clamp_i16(-glyph.height)}};
}

struct WINDOW {
  i32 start, end;
};
// Around the place where the first character should end.
WINDOW first_pitch(const SPLIT_GLYPH& glyph, i32 characters) {
  constexpr i32 MARGIN = 3;
  const i32 pitch = glyph.width / characters, start = std::max(pitch / 2, MARGIN);
  // The end is excluded. Width 40 and 2 characters give columns 10 to 29; a narrow glyph can give
  // an empty window, with start at or beyond end.
  return {start, std::min({start + pitch, glyph.width - MARGIN, MOST_COLUMNS - 1})};
}

std::optional<GLYPH_CUT> split_least_span(const SPLIT_GLYPH& glyph, i32 characters) {
  const WINDOW window = first_pitch(glyph, characters);
  if (window.start >= window.end) return {};
  std::vector<i32> spans;
  for (i32 x = window.start; x < window.end; ++x) spans.push_back(ink_of_column(glyph, x).span());
  const i32 least = *std::ranges::min_element(spans);
  // More than 13/16 of the height is no joint: at height 32 a span of 26 passes and 27 does not.
  if (16 * least > 13 * glyph.height) return {};
  // Of the runs of such columns the one that ends nearest to the expected place, as long as they come nearer.
  const i32 pitch = glyph.width / characters;
  i32 best = -1;
  for (std::size_t i = 0; i < spans.size(); ++i) {
    if (spans[i] != least || (i + 1 < spans.size() && spans[i + 1] == least)) continue;
    const i32 column = window.start + static_cast<i32>(i);
    // Columns only grow, so once the distance stops falling no later run is nearer. With pitch 20
    // and runs ending at 14, 18 and 25, column 18 wins.
    if (best >= 0 && std::abs(column - pitch) >= std::abs(best - pitch)) break;
    best = column;
  }
  return upright_cut(glyph, best);
}

std::optional<GLYPH_CUT> split_least_ink(const SPLIT_GLYPH& glyph, i32 characters) {
  const WINDOW window = first_pitch(glyph, characters);
  i32 best = -1, least = std::numeric_limits<i32>::max();
  for (i32 x = window.start; x < window.end; ++x) {
    const i32 count = ink_of_column(glyph, x).count;
    // Takes the last column of the first run with the least ink: counts 4, 1, 1, 3, 1 give the
    // third column.
    if (count < least || (count == least && best == x - 1)) least = count, best = x;
  }
  // The joint must have less than a tenth of the height in ink; an empty window ends here as well.
  if (best < 0 || 10 * least >= glyph.height) return {};
  return upright_cut(glyph, best);
}

std::optional<GLYPH_CUT> split_bridge(const SPLIT_GLYPH& glyph, i32 characters) {
  if (characters != 2) return {};
  const i32 w = std::min(glyph.width, MOST_COLUMNS), h = glyph.height;
  const auto bridges = [&](i32 x) {
    const COLUMN_INK ink = ink_of_column(glyph, x);
    // The ink must begin in the top 5/32 and end in the bottom 5/32: at height 32, first is at
    // most 4 and last at least 27.
    return ink.count && 32 * ink.first < 5 * h && 32 * ink.last >= 27 * h;
  };
  i32 run = 0, before = 0;
  for (i32 x = 0; x < w; ++x) {
    if (bridges(x)) {
      ++run;
      continue;
    }
    if (8 * run > 5 * w) break;
    run = 0;
    ++before;
  }
  if (8 * run <= 5 * w) return {};
  const i32 margin = std::max(h / 4, 3), start = std::max(margin, before);
  // Takes off what the margin cuts from the run, so that start + run still is its end. With before
  // 4, margin 8 and run 30, run becomes 26 and the end stays 34.
  if (before < margin) run += before - margin;
  const i32 end = std::min({start + run, glyph.width - margin, MOST_COLUMNS - 1});
  i32 best = -1, least = std::numeric_limits<i32>::max();
  for (i32 x = start; x < end; ++x)
    if (const i32 count = ink_of_column(glyph, x).count; count <= least) least = count, best = x;
  if (best < 0 || 2 * least >= h) return {};
  return upright_cut(glyph, best);
}

// The record's glyph, when its sizes agree with each other.
std::optional<SPLIT_GLYPH> glyph_of(const GLYPH_RECORD& record) {
  const i64 bits = record.left_pad + static_cast<i64>(record.width) + record.right_pad;
  const i64 rows = record.top_pad + static_cast<i64>(record.height) + record.bottom_pad;
  // Rows must fill whole 32-bit words and fit into the record's bytes. The limit on pixels is
  // tested before memory is taken for them.
  if (record.width < 1 || record.height < 1 || !record.rows || bits % 32 != 0 || bits / 8 * rows > record.size ||
      static_cast<i64>(record.width) * record.height > MOST_PIXELS)
    return {};
  SPLIT_GLYPH glyph(record.width, record.height);
  for (i32 y = 0; y < glyph.height; ++y) {
    const u32* row = record.rows + (record.top_pad + y) * (bits / 32);
    for (i32 x = 0; x < glyph.width; ++x) {
      const i32 bit = record.left_pad + x;
      // The highest bit of a word is its leftmost pixel: bit 35 is in word 1, shifted down by 28.
      glyph.ink[glyph.place(x, y)] = row[bit / 32] >> (31 - bit % 32) & 1;
    }
  }
  return glyph;
}

}  // namespace

std::optional<GLYPH_CUT> split_glyph(const SPLIT_GLYPH& glyph, i32 characters, u8 strategy) {
  const i64 ink = std::ranges::count(glyph.ink, 1);
  // Zero characters would divide by zero further on. A glyph with more than five sixths of ink is
  // refused: of 600 pixels, 500 may be ink.
  if (characters < 1 || 6 * ink > 5 * static_cast<i64>(glyph.ink.size())) return {};
  switch (strategy) {
    case SPLIT_LEAST_SPAN:
      return split_least_span(glyph, characters);
    case SPLIT_NEAR:
      return split_near(glyph, characters);
    case SPLIT_WINDOW:
      return split_window(glyph, characters);
    case SPLIT_LEAST_INK:
      return split_least_ink(glyph, characters);
    case SPLIT_BRIDGE:
      return split_bridge(glyph, characters);
    default:
      return {};
  }
}

i32 split_glyph(const GLYPH_RECORD& record, i32 characters, u8 strategy, i32 cut[4]) {
  const std::optional<SPLIT_GLYPH> glyph = glyph_of(record);
  // The contours run through the paper around the glyph.
  const bool framed = record.left_pad && record.right_pad && record.top_pad && record.bottom_pad;
  // From here on -1 leaves `cut` as it was.
  if (!glyph || (!framed && (strategy == SPLIT_NEAR || strategy == SPLIT_WINDOW))) return -1;
  const std::optional<GLYPH_CUT> found = split_glyph(*glyph, characters, strategy);
  if (!found) return -1;
  cut[0] = found->start.x, cut[1] = found->start.y;
  cut[2] = found->vector.x, cut[3] = found->vector.y;
  return 1;
}

}  // namespace zenk
