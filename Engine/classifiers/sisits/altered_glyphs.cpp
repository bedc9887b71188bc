/*
 * Changes a letter's picture in several ways and asks `knows` about each result, until one is
 * recognised. Every attempt works on its own copy, so a failed one leaves nothing behind for the
 * next. Changes end up in the upright bits, from which build_altered renews the rest before the
 * question is asked. Erosion and the removal of spurs go on to closing gaps when their own result
 * is not known.
 */
#include "Engine/classifiers/sisits/altered_glyphs.h"

namespace zenk {
namespace {

using KNOWS = std::function<bool(const GLYPH_VIEWS& altered)>;
using BITS = std::array<u64, GLYPH_SIDE>;

// Builds the profiles anew. False: too little is left to tell anything.
bool build_altered(GLYPH_VIEWS& altered) {
  // The sizes are read after the views are built. A rest of 2 by 2 pixels is refused, one of 2 by
  // 3 is enough.
  return glyph_views_build(altered) && altered.height() >= 2 && altered.width() >= 2 &&
         altered.height() + altered.width() > 4;
}

void close_gaps_of(GLYPH_PROFILES& glyph, bool& first, bool& second) {
  first |= glyph_close_gaps(glyph, GLYPH_SIDE_OF::left, false);
  second |= glyph_close_gaps(glyph, GLYPH_SIDE_OF::right, false);
}

bool sisits_retry_bridges(const GLYPH_VIEWS& glyph, const KNOWS& knows) {
  GLYPH_VIEWS altered = glyph;
  bool left = false, right = false, top = false, bottom = false;
  close_gaps_of(altered.upright, left, right);
  close_gaps_of(altered.across, top, bottom);
  if (!left && !right && !top && !bottom) return false;
  const GLYPH_PROFILES turned = glyph_transpose(altered.across);
  // Gaps were closed separately in the upright and the turned picture; joining both by "or" keeps
  // the ink added in either.
  for (i32 row = 0; row < altered.height(); ++row) altered.upright.bits[row] |= turned.bits[row];
  // A gap closed on the left counts as a change but is not recorded in the views.
  altered.right_gap_closed |= right, altered.top_gap_closed |= top, altered.bottom_gap_closed |= bottom;
  return build_altered(altered) && knows(altered);
}

// Only pixels stay whose four neighbours are ink.
bool sisits_retry_eroded(const GLYPH_VIEWS& glyph, const KNOWS& knows) {
  GLYPH_VIEWS altered = glyph;
  const BITS& bits = glyph.upright.bits;
  const i32 last = glyph.height() - 1;
  for (i32 row = 0; row <= last; ++row) {
    const u64 above = row > 0 ? bits[row - 1] : 0, below = row < last ? bits[row + 1] : 0;
    // Reads the untouched bits, so that a row already thinned does not eat into the next. Beyond
    // the edges lies paper: the outermost rows vanish, and a stroke three pixels wide keeps one.
    altered.upright.bits[row] = bits[row] & bits[row] << 1 & bits[row] >> 1 & above & below;
  }
  // Points into the caller's glyph, which must outlive the copy.
  altered.before_erosion = &glyph.upright;
  return build_altered(altered) && (knows(altered) || sisits_retry_bridges(altered, knows));
}

// Takes off what stands out from a side by up to three pixels, in up to three rows, down to the body of the letter.
bool side_spur_remove(GLYPH_PROFILES& glyph, GLYPH_SIDE_OF side) {
  constexpr i32 MOST_ROWS = 3, MOST_PIXELS = 3;
  const EDGE_PROFILE& profile = side == GLYPH_SIDE_OF::left ? glyph.left : glyph.right;
  if (profile.fit.count < 3) return false;
  const auto pixels = [&](i32 from, i32 to) {
    // Columns are counted from the side in question: on the right of a letter 20 wide, 0 to 2
    // begins at column 18.
    const i32 first = side == GLYPH_SIDE_OF::left ? from : glyph.width - to;
    return ~u64{0} >> first & ~u64{0} << (GLYPH_SIDE - first - (to - from));
  };
  // Rows beyond the ends count as deepest, so that at the top or bottom the one real neighbour
  // decides where the body begins.
  const auto depth = [&](i32 row) { return row >= 0 && row < profile.count ? profile[row] : profile.range; };
  bool is_changed = false;
  for (i32 row = 0; row < profile.count; ++row) {
    for (i32 rows = 1; rows <= std::min(MOST_ROWS, profile.count - row); ++rows) {
      const i32 body = std::min(depth(row - 1), depth(row + rows));
      const auto [tip, root] = std::minmax_element(&profile.sample[row], &profile.sample[row] + rows);
      // All rows must stand out beyond the neighbours above and below. With depths 5, 3, 3, 5 one
      // row fails, as its neighbour is just as far out; two rows have their body at 5 and lose two
      // pixels each, provided the range is above 5.
      if (*root >= body || body - *tip > MOST_PIXELS || body >= profile.range) continue;
      const auto is_full = [&](i32 i) { return (glyph.bits[i] & pixels(depth(i), body)) == pixels(depth(i), body); };
      i32 full = row;
      while (full < row + rows && is_full(full)) ++full;
      if (full < row + rows) continue;
      for (i32 i = row; i < row + rows; ++i) glyph.bits[i] &= ~pixels(depth(i), body);
      // The profile still shows the old outline, so the search resumes behind the row that follows
      // the spur.
      is_changed = true, row += rows;
      break;
    }
  }
  return is_changed;
}

bool remove_spurs(GLYPH_PROFILES& glyph) {
  // Called on its own line, so that a success on one side does not keep the other from being
  // worked on.
  const bool right = side_spur_remove(glyph, GLYPH_SIDE_OF::right);
  return side_spur_remove(glyph, GLYPH_SIDE_OF::left) || right;
}

bool sisits_retry_spurs(const GLYPH_VIEWS& glyph, const KNOWS& knows) {
  GLYPH_VIEWS altered = glyph;
  GLYPH_PROFILES &upright = altered.upright, &across = altered.across;
  const bool at_sides = remove_spurs(upright);
  if (at_sides) {  // only these profiles are needed to go on
    if (!glyph_crop(upright)) return false;
    // The ends must be judged on the picture without its side spurs, and side_spur_remove reads
    // the edge profiles, so both are renewed.
    across = glyph_transpose(upright);
    edge_profile_left(across), edge_profile_right(across);
  }
  const bool at_ends = remove_spurs(across);
  if (at_ends) upright = glyph_transpose(across);
  // If nothing was taken off, `knows` is not asked about the same picture again.
  return (at_sides || at_ends) && build_altered(altered) && (knows(altered) || sisits_retry_bridges(altered, knows));
}

// Each pixel of ink blackens its eight neighbours.
bool retry_dilated(const GLYPH_VIEWS& glyph, const KNOWS& knows) {
  GLYPH_VIEWS altered = glyph;
  GLYPH_PROFILES& grown = altered.upright;
  // Leaves room for the row and column that the letter gains on each side.
  if (!glyph_reduce_to_fit(grown, GLYPH_SIDE - 2, GLYPH_SIDE - 2)) return false;
  const BITS bits = grown.bits;
  const i32 height = grown.height;
  const auto wide = [&](i32 row) {
    // Ink spreads to the right and, below, downwards by up to two pixels. In a frame two larger
    // this equals one pixel in every direction, with the letter moved by one.
    return row >= 0 && row < height ? bits[row] | bits[row] >> 1 | bits[row] >> 2 : u64{0};
  };
  grown.height += 2, grown.width += 2;
  for (i32 row = 0; row < grown.height; ++row) grown.bits[row] = wide(row - 2) | wide(row - 1) | wide(row);
  return build_altered(altered) && knows(altered);
}

}  // namespace

bool try_altered_glyphs(const GLYPH_VIEWS& glyph, LETTER_ORIGIN origin, const KNOWS& knows) {
  constexpr i32 HEAVY = 56, FULL = 86, NARROW = 8;  // percent of ink, columns
  const i32 ink = glyph.upright.ink_percent;
  const bool is_heavy = ink >= HEAVY && glyph.width() >= NARROW;
  // Heavy print is thinned first, as its strokes may have run together. A piece that is not heavy
  // gets its erosion after spurs and gaps, so no letter is eroded twice from here. Nearly full
  // boxes skip the direct closing of gaps, and only joined letters are thickened.
  return (is_heavy && sisits_retry_eroded(glyph, knows)) || sisits_retry_spurs(glyph, knows) ||
         (ink < FULL && sisits_retry_bridges(glyph, knows)) ||
         (origin.is_piece && !is_heavy && sisits_retry_eroded(glyph, knows)) ||
         (origin.is_joined && retry_dilated(glyph, knows));
}

}  // namespace zenk
