/*
 * Finds cuts in the bitmap of a letter by trying several ways to split it and keeping the cut that
 * goes through the least. shortest_cut unpacks the bitmap, takes the likely numbers of characters
 * from vp_estimate_counts, and runs every split strategy for each number. The two finders differ
 * only in the test that a cut's ends must pass: vpchop_find wants them within one clump,
 * vp_find_in_range between two columns of the page.
 */
#include "Engine/chop/column_chopper.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/chop/glyph_split.h"

namespace zenk {

namespace {

// Without the pixel of paper around it.
SPLIT_GLYPH glyph_of(const PIXELS& bitmap) {
  SPLIT_GLYPH glyph(std::max(0, bitmap.x_size() - 2), std::max(0, bitmap.y_size() - 2));
  for (i32 y = 0; y < glyph.height; ++y)
    for (i32 x = 0; x < glyph.width; ++x)
      glyph.ink[glyph.place(x, y)] = *bitmap.image_data(x + 1, y + 1) >> (7 - (x + 1) % 8) & 1;
  return glyph;
}

bool lies_in_one_clump(const LETTER_REC& letter, const DLIST<CLUMP>& clumps, I2COORD start, I2COORD end) {
  // The same margin that chopper_set.cpp uses for choppers without NO_MARGIN; the two should
  // change together. Here it applies to the columns only.
  const i32 margin = std::max((letter.box.height() - 20) / 10, 0) + 2;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps)) {
    const I2BOX& box = clump->box;
    if (box.contains(start) && box.contains(end) && std::min(start.x, end.x) > box.x0 + margin &&
        std::max(start.x, end.x) < box.x1 - margin)
      return true;
  }
  return false;
}

// Squared length of what the cut goes through.
i32 length2(const SPLIT_GLYPH& glyph, const GLYPH_CUT& cut) {
  // An upright cut over the full height counts just the rows with ink on both sides of it, so
  // paper costs nothing. With 4 such rows it gives 16 and beats a slanting cut by (3, -4), which
  // gives 25.
  if (cut.vector.x != 0 || cut.vector.y != -glyph.height) {
    const i32 dx = cut.vector.x, dy = cut.vector.y;
    return dx * dx + dy * dy;
  }
  i32 rows = 0;
  for (i32 y = 0; y < glyph.height; ++y) rows += glyph.at(cut.start.x, y) && glyph.at(cut.start.x + 1, y);
  return rows * rows;
}

// The shortest of the cuts that all ways to split the bitmap find, among those that `is_allowed` between its two ends.
template <class ALLOWED>
std::optional<CHOP_CUT> shortest_cut(const LETTER_REC& letter, const PIXELS& bitmap, ALLOWED&& is_allowed) {
  const SPLIT_GLYPH glyph = glyph_of(bitmap);
  if (glyph.ink.empty() || !letter.first_clump) return {};
  std::optional<CHOP_CUT> best;
  i32 least = 0;
  for (const i32 characters : vp_estimate_counts(*letter.first_clump, letter.box.width()))
    for (u8 strategy = 0; strategy < SPLIT_STRATEGIES; ++strategy) {
      const std::optional<GLYPH_CUT> cut = split_glyph(glyph, characters, strategy);
      if (!cut) continue;
      // The glyph's start names the column left of the cut; one further right is the border
      // between the two columns, in page coordinates.
      const I2COORD start = letter.box.top_left() + cut->start + I2COORD{1, 0};
      if (!is_allowed(start, start + cut->vector)) continue;
      const i32 length = length2(glyph, *cut);
      // On a tie the earlier cut stays, which favours the likelier number of characters, as the
      // counts come in that order.
      if (best && length >= least) continue;
      best.emplace();
      best->value = -length;
      best->point = start;
      best->vector = cut->vector;
      least = length;
    }
  return best;
}

}  // namespace

std::optional<CHOP_CUT> vpchop_find(LETTER_REC& letter, const PIXELS& bitmap, const DLIST<CLUMP>& clumps,
                                    const POLY_REGN&) {
  return shortest_cut(letter, bitmap, [&](I2COORD start, I2COORD end) {
    return letter.clump_count <= 1 || lies_in_one_clump(letter, clumps, start, end);
  });
}

std::optional<CHOP_CUT> vp_find_in_range(const LETTER_REC& letter, const PIXELS& bitmap, i32 from, i32 to) {
  return shortest_cut(letter, bitmap, [&](I2COORD start, I2COORD end) {
    return from <= std::min(start.x, end.x) && std::max(start.x, end.x) <= to;
  });
}

std::array<i32, 3> vp_estimate_counts(const CLUMP& clump, i32 width) {
  struct VOTE {
    i32 count, weight;
  };
  std::vector<VOTE> votes;
  const auto vote = [&votes](i32 count, i32 weight) {
    const auto known = std::ranges::find(votes, count, &VOTE::count);
    if (known != votes.end())
      known->weight += weight;
    else
      votes.push_back({count, weight});
  };
  // The width in 256ths of a height: of two characters, and of half a character more. A vote by the letter's own height
  // changes no word of 180 scanned pages.
  const auto vote_by_height = [&](i32 height, i32 two, i32 half) {
    // The caller's test that the upper line lies above the baseline keeps the height positive, so
    // this does not divide by zero. For a width of 60 and a small-letter height of 20 the ratio is
    // 768, halves is 6, and the votes go to 3, 2 and 4. At a width of 70 the ratio is 896, halves
    // is 7, and 4 comes before 2.
    const i32 ratio = width * 256 / height;
    const i32 halves = ratio < two ? 5 : (ratio - two) / half + 6;
    const i32 count = halves / 2, more = halves % 2 ? 1 : -1;
    if (ratio < two)
      vote(2, 3), vote(3, 2), vote(4, 1);
    else
      vote(count, 3), vote(count + more, 2), vote(count - more, 1);
  };
  if (clump.baseline != NOT_SET && clump.x_line != NOT_SET && clump.x_line < clump.baseline)
    vote_by_height(clump.baseline - clump.x_line, 653, 128);
  if (clump.baseline != NOT_SET && clump.cap_line != NOT_SET && clump.cap_line < clump.baseline)
    vote_by_height(clump.baseline - clump.cap_line, 484, 91);
  if (votes.empty()) return {2, 3, 4};
  // One call of vote_by_height already votes for three different counts, so three entries exist
  // here. The sort must be stable: if small letters vote 3, 2, 4 and capitals 2, 3, 4, both 3 and
  // 2 weigh 5, and 3 stays first because it was voted for first.
  std::ranges::stable_sort(votes, std::greater<>(), &VOTE::weight);
  return {votes[0].count, votes[1].count, votes[2].count};
}

}  // namespace zenk
