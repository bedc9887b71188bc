/*
 * Finds a line that parts a letter's outlines into two groups, and moves or copies the outlines on
 * either side into two clumps. The search projects the outlines along a slope and gathers their
 * extents into one span with a gap. The line then travels as a CHOP_CUT, whose doubled middle and
 * slope decide the side of an outline. The answer is kept in a flag of the letter and, for a
 * letter of one clump, in the clump too.
 */
#include "Engine/chop/separation_chopper.h"

#include <algorithm>
#include <cassert>
#include <memory>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/outlines/chop_lists.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/outline_measures.h"

namespace zenk {

namespace {

constexpr i32 ITALIC = 4, UPRIGHT = 1;  // slopes of the division

// Where the outline lies across the division.
EXTENT place_of(const POLY_STEP& outline, i32 slope) {
  if (slope == UPRIGHT) return {outline.box.x0, outline.box.x1};
  return outline_project_extent(outline, {-1, static_cast<i16>(slope)});
}

bool lies_beyond(const POLY_STEP& outline, const CHOP_CUT& cut) {
  const EXTENT place = place_of(outline, cut.division_slope);
  // Both sides are doubled middles, so no half gets lost: an outline from 10 to 21 gives 31 and
  // lies beyond a division of 30.
  return static_cast<i64>(place.lo) + place.hi > cut.division;
}

// Two groups may reach into each other by less than half of either.
bool is_divided(const GAPPED_SPAN& span) {
  // Groups from 0 to 40 and from 36 to 80 overlap by 4, which is less than 44 / 2 and 40 / 2, so
  // they count as divided. A negative value is a true gap.
  const i32 overlap = span.gap_start - span.gap_end;
  return overlap < 0 || (overlap < (span.end - span.gap_end) / 2 && overlap < (span.gap_start - span.start) / 2);
}

std::optional<CHOP_CUT> divide(const LETTER_REC& letter, const DLIST<CLUMP>& clumps, i32 slope) {
  std::optional<GAPPED_SPAN> span;
  const CLUMP* last = letter.first_clump;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps)) {
    last = clump;
    for (const POLY_STEP* outline : clump->outlines) {
      const EXTENT place = place_of(*outline, slope);
      if (span)
        extend_span(*span, place.lo, place.hi);
      else
        span = GAPPED_SPAN{place.lo, place.hi};
    }
  }
  if (!span || !is_divided(*span)) return {};
  CHOP_CUT cut;
  cut.division = span->gap_start + span->gap_end;
  cut.division_slope = slope;
  const i32 top = last->box.y0, bottom = last->box.y1;
  const f32 middle = static_cast<f32>(cut.division) * 0.5f;
  // The point is where slope * x + y = middle meets the bottom: division 1000 and bottom 100 give
  // (500 - 100) / 4 = 100. With a height of 40, dx is 42 / 4 = 10, and 4 * 10 - 40 = 0 keeps the
  // vector on the line.
  const i32 x = slope == UPRIGHT
                    ? cut.division / 2
                    : static_cast<i32>((middle - static_cast<f32>(bottom)) / static_cast<f32>(slope) + 0.5f);
  const i32 dx = slope == UPRIGHT ? 0 : (slope / 2 + bottom - top) / slope;
  cut.point = {clamp_i16(x), clamp_i16(bottom)};
  cut.vector = {clamp_i16(dx), clamp_i16(top - bottom)};
  return cut;
}

}  // namespace

std::optional<CHOP_CUT> sepchop_find(LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  const CLUMP* first = letter.first_clump;
  if (!first || clump_space_kind(*first) || (letter.clump_count <= 1 && first->outlines.size() < 2)) return {};
  std::optional<CHOP_CUT> cut = divide(letter, clumps, ITALIC);
  if (!cut) cut = divide(letter, clumps, UPRIGHT);
  letter_set_flags(letter, LETTER_REC::SEPARATED, cut.has_value());
  if (letter.clump_count <= 1) letter.first_clump->division = cut ? CLUMP::DIVIDED : CLUMP::WHOLE;
  return cut;
}

// Asked whenever a letter is scored, so the clump keeps the answer.
bool try_sepchop(LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  if (letter.chopper_index == STAGE_PCHOP) {
    // The clump's note can answer for a letter of one clump; with more clumps the search runs each
    // time. At other stages the flag answers as it stands.
    if (letter.clump_count <= 1 && letter.first_clump && letter.first_clump->division != CLUMP::NOT_TRIED)
      letter_set_flags(letter, LETTER_REC::SEPARATED, letter.first_clump->division == CLUMP::DIVIDED);
    else
      sepchop_find(letter, clumps);
  }
  return letter_test_flags(letter, LETTER_REC::SEPARATED);
}

CLUMP* sepchop_apply(CLUMP& clump, CHOP_CUT cut, DLIST<CLUMP>& clumps) {
  if (clump.outlines.size() < 2) return nullptr;
  std::vector<POLY_STEP*> left, right;
  for (POLY_STEP* outline : clump.outlines) (lies_beyond(*outline, cut) ? right : left).push_back(outline);
  if (left.empty() || right.empty()) return nullptr;
  std::unique_ptr<CLUMP> piece = clump_copy(clump);
  clump.outlines.clear();
  clump_add_outlines(clump, left);
  clump_add_outlines(*piece, right);
  clump_reset_caches(*piece);
  // Taken before the move below, which leaves `piece` null.
  CLUMP* beyond = piece.get();
  clump_register_split(clump, std::move(piece), clumps);
  return beyond;
}

std::optional<PIECE_PAIR> sepchop_split_copy(const CLUMP& clump, const CHOP_CUT& cut, const DLIST<CLUMP>& clumps,
                                             TRIAL_PIECES& pieces) {
  assert(clumps.get_next(&clump));
  // Counting first turns a one-sided clump away before any outline is copied or unlinked.
  const auto beyond = std::ranges::count_if(clump.outlines, [&](POLY_STEP* o) { return lies_beyond(*o, cut); });
  if (beyond == 0 || beyond == std::ssize(clump.outlines)) return {};
  POLY_LIST left, right;
  for (POLY_STEP* outline : clump.outlines) {
    std::unique_ptr<POLY_STEP> copy = outline_copy(*outline);
    outline_chops_unlink(*outline);
    copy->parent = nullptr;
    (lies_beyond(*outline, cut) ? right : left).append_at_end(copy.release());
  }
  return clump_rebuild_from_pieces(clump, left, right, clumps, pieces);
}

}  // namespace zenk
