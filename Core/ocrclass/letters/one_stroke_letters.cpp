/*
 * Judges letters that consist of a single stroke, by their slant and by the shape of their top.
 * One entry point compares the slant of a clump with the lean of its font and then rewrites, drops
 * or adds slash and stroke candidates, source by source. The other changes nothing: it turns the
 * outlines into rows along the stroke, takes the stroke's width from the rows below the top and
 * measures how far the top's corners reach beyond it. On request it first cuts the letter along a
 * diagonal, and goes by the overhang only if that cut decides nothing. Positions across a
 * direction are scaled by that direction's length and must be divided by it to give pixels.
 */
#include "Core/ocrclass/letters/one_stroke_letters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <vector>

#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/outline_measures.h"
#include "host/base/log.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

// --- Slash or one ---

constexpr int SOURCES = 8;  // those of single classifiers

bool is_slash(u16 code) { return code == '/'; }
bool is_stroke(u16 code) { return code == '1' || code == 'I' || code == 'l'; }

// The first candidates of one source that read as a slash and as an upright stroke.
struct READINGS {
  // Both point into the candidate list and are null when the source has no such reading.
  CHOICE* slash = nullptr;
  CHOICE* stroke = nullptr;
};

std::array<READINGS, SOURCES> find_readings(const CHOICE_LIST& list) {
  std::array<READINGS, SOURCES> readings;
  for (CHOICE* choice : list) {
    // The source is used as an index below, so combined or other high-numbered sources must be
    // skipped. A candidate of several codes is not a single stroke.
    if (choice->source >= SOURCES || choice->count != 1) continue;
    auto& [slash, stroke] = readings[choice->source];
    if (is_slash(choice->codes[0]) && !slash) slash = choice;
    if (is_stroke(choice->codes[0]) && !stroke) stroke = choice;
  }
  return readings;
}

// Removes the source's candidates of one kind and ranks the others anew. Csel's best becomes the chosen one.
void drop_readings(int source, bool (*is_dropped)(u16), LETTER_REC& letter, CHOICE_LIST& list) {
  // For these two sources a misplaced candidate (BadSL) ranks behind a well-placed one of the same
  // score. Scores 2, 2, 3 give ranks 0, 0, 1, but 0, 1, 2 when the second one is misplaced.
  const bool misplaced_rank_lower = source == CHOICE::CSEL || source == CHOICE::ZLV;
  // Set again below to the first candidate of Csel that stays; null if none does.
  if (source == CHOICE::CSEL) letter.chosen = nullptr;
  const CHOICE* previous = nullptr;
  int rank = -1;
  for (SLIST_ITERATOR<CHOICE> at(list); *at;) {
    if (at->source != source) {
      ++at;
      continue;
    }
    if (is_dropped(choice_code(**at, 0))) {
      // The candidate is freed at the end of this block, so the letter's pointers to it are
      // cleared first. The iterator is not advanced, as the removal has already brought it to the
      // next candidate.
      const std::unique_ptr<CHOICE> dropped(at.remove());
      if (letter.chosen == dropped.get()) letter.chosen = nullptr;
      if (letter.second_choice == dropped.get()) letter.second_choice = nullptr;
      continue;
    }
    const bool starts_rank = !previous || at->score != previous->score ||
                             (misplaced_rank_lower && at->test(CHOICE::BadSL) && !previous->test(CHOICE::BadSL));
    rank += starts_rank;
    at->rank = static_cast<i8>(rank);
    if (source == CHOICE::CSEL && !previous) letter.chosen = *at;
    previous = *at;
    ++at;
  }
}

// Only prepares the source for drop_readings, which then removes its strokes; the stroke must not
// be null. With a stroke of score 2 and a slash of score 5, the stroke becomes '/' and the slash
// 'l', so that the slash with the better score is the one that survives. A slash that is at least
// as good stays, and nothing is exchanged.
void read_as_slash(const READINGS& readings) {
  const auto& [slash, stroke] = readings;
  if (slash && stroke->score >= slash->score) return;
  choice_set_code(*stroke, '/');
  if (slash) choice_set_code(*slash, 'l');
}

// The slash becomes 'l', with the other strokes behind it.
void read_as_strokes(CHOICE& slash, CHOICE_LIST& list) {
  choice_set_code(slash, 'l');
  // The slash must be in the list, as the search has no other end.
  SLIST_ITERATOR<CHOICE> at(list);
  while (*at != &slash) ++at;
  for (const u16 code : {u16{'I'}, u16{'1'}}) {
    auto* stroke = new CHOICE(choice_init(slash.source, slash.score, code));
    // The new strokes share the slash's score and so its rank too; the source need not be ranked
    // anew.
    stroke->rank = slash.rank;
    at.append(stroke);
  }
}

// --- The top of the stroke ---

enum STROKE_TOP : u32 { NOTHING_MEASURED = 0, SERIFS = 2, LEFT_FLAG = 5, NO_DECISION = 7, NO_DIAGONAL = 8 };

// The letter's extent across a direction, row by row along it. A row without points has a negative width.
struct PROFILE {
  std::vector<i32> lo, hi;

  // Row 0 passes through `origin`. The direction must go down.
  PROFILE(const std::vector<const POLY_STEP*>& outlines, I2COORD direction, I2COORD origin, i32 rows)
      : lo(static_cast<std::size_t>(rows), 32767), hi(static_cast<std::size_t>(rows), -32767) {
    // At right angles to the direction, and the same measure as place_across, so that rows and
    // corners can be compared. For an upright direction (0, 1) it is x itself.
    const I2COORD across{direction.y, static_cast<i16>(-direction.x)};
    // Cancels the origin's own place along the direction, which makes it row 0.
    const i32 base = -direction.x * origin.x - direction.y * origin.y;
    for (const POLY_STEP* outline : outlines) outline_slanted_profile(*outline, across, base, lo, hi);
  }
  // Rows are not checked: callers keep them from 0 to below the number of rows.
  i32 low(i32 row) const { return lo[row]; }
  i32 high(i32 row) const { return hi[row]; }
  i32 width(i32 row) const { return high(row) - low(row); }
};

f64 length(I2COORD v) { return std::hypot(v.x, v.y); }
// Grows to the right when the direction points down. For the direction (3, 5), the point (10, 0)
// lies at 50, which is 50 / 5.83 or about 8.6 pixels.
i32 place_across(I2COORD p, I2COORD direction) { return p.x * direction.y - p.y * direction.x; }

// The tallest clump's slant, pointing down. The font's when only one of the two is upright.
I2COORD stroke_direction(const LETTER_REC& letter, I2COORD font_slant, const DLIST<CLUMP>& clumps) {
  CLUMP* tallest = nullptr;
  for (CLUMP* clump : LETTER_CLUMPS(letter, clumps))
    if (!tallest || clump->box.height() > tallest->box.height()) tallest = clump;
  const I2COORD slant = tallest ? clump_slant(*tallest) : font_slant;
  // Slants point up, with a negative y, hence the minus. A clump slant of (1, -8) in a font of (0,
  // -1) is passed over for the font's, and the result is (0, 1).
  return -((slant.x == 0) == (font_slant.x == 0) ? slant : font_slant);
}

// The letter's outlines; false, with an entry in the log, when boxes do not nest.
bool collect_outlines(const LETTER_REC& letter, const DLIST<CLUMP>& clumps, std::vector<const POLY_STEP*>& outlines) {
  constexpr int CLUMP_OUTSIDE = 1512, OUTLINE_OUTSIDE = 1523;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps)) {
    // The comma runs the logging and then yields false. The list may be partly filled by then and
    // is not to be used.
    if (!letter.box.contains(clump->box)) return global_log.log_action(0, 2, nullptr, CLUMP_OUTSIDE), false;
    for (const POLY_STEP* outline : clump->outlines) {
      if (!clump->box.contains(outline->box)) return global_log.log_action(0, 2, nullptr, OUTLINE_OUTSIDE), false;
      outlines.push_back(outline);
    }
  }
  return true;
}

// The outermost points of the letter's top.
UPPER_CORNERS upper_corners(const std::vector<const POLY_STEP*>& outlines) {
  // One pixel sideways weighs as much as two in height. The point (11, 1) with -23 beats (10, 4)
  // with -24: it lies further right, but three pixels higher.
  const auto leftness = [](I2COORD p) { return -2 * p.x - p.y; };
  const auto rightness = [](I2COORD p) { return 2 * p.x - p.y; };
  // Needs at least one outline; the caller has returned before this when there is none.
  UPPER_CORNERS corners = outline_upper_corners(*outlines.front());
  for (const POLY_STEP* outline : outlines) {
    const UPPER_CORNERS own = outline_upper_corners(*outline);
    if (leftness(own.left) > leftness(corners.left)) corners.left = own.left;
    if (rightness(own.right) > rightness(corners.right)) corners.right = own.right;
  }
  return corners;
}

// Smallest and largest of the values given.
struct MIDDLE {
  // The middle of the extremes, not a mean, so many equal rows do not pull it. With no value
  // added, get() is not a number.
  f64 lo = INFINITY, hi = -INFINITY;
  void add(f64 value) { lo = std::min(lo, value), hi = std::max(hi, value); }
  f64 get() const { return (lo + hi) / 2; }
};

// How much a side of the stroke sticks out, and at which mean row.
struct BULGE {
  // Only rows that stick out count. An excess of 2 in row 10 and of 6 in row 14 give 104 / 8, a
  // mean row of 13.
  f64 sum = 0, weighted = 0;
  void add(i32 row, f64 excess) {
    if (excess > 0) sum += excess, weighted += row * excess;
  }
  f64 mean_row() const { return sum > 0 ? weighted / sum : 0; }
};

// Cuts the letter along a steep falling diagonal, where a flag at the top and a foot on the other side make wide rows.
// NO_DECISION, NO_DIAGONAL or 0.
u32 letter_stroke_diagonal_test(const LETTER_REC& letter, const std::vector<const POLY_STEP*>& outlines, i32 start_row,
                                I2COORD stroke, i32 right_corner) {
  constexpr I2COORD DIAGONAL{3, 5};
  const f64 unit = length(DIAGONAL);
  const i32 height = letter.box.height(), centre = (letter.box.x0 + letter.box.x1) / 2;
  const PROFILE profile(outlines, DIAGONAL, {static_cast<i16>(centre), letter.box.y0}, height);

  // A corner right of the centre lies further down the diagonal, so the rows start later, rounded
  // up: 10 pixels give 34 / 5, or 6 rows.
  if (right_corner > centre) start_row += (DIAGONAL.x * (right_corner - centre) + 4) / DIAGONAL.y;
  // Half the letter's height is searched, but nothing in its last quarter. At height 40 a start at
  // 6 gives rows 6 to 25.
  const i32 begin = std::min(start_row, 3 * height / 4), end = std::min(start_row + height / 2, 3 * height / 4);
  HISTOGRAM widths;
  widths.set_min_max(0, static_cast<i32>(letter.box.width() * unit + 1.5 * unit) + 1);
  for (i32 row = begin; row < end; ++row) widths.add(profile.width(row));
  const f64 widest = widths.fractile(1), median = widths.median();
  // Widths are in units of 5.83 to the pixel. A median of 10 asks for 20, one of 40 for about
  // 54.6, and one of 100 for 125: twice the median for thin strokes, 2.5 pixels more for middling
  // ones, a quarter more for thick ones.
  f64 limit = std::max(1.25 * median, std::min(2 * median, median + 2.5 * unit));
  // The widest row must also be no narrower than those above the searched range.
  for (i32 row = 0; row < begin; ++row) limit = std::max<f64>(limit, profile.width(row));
  if (widest < limit) return NO_DECISION;

  // The sides of the stroke drift along the diagonal's rows when the stroke has another slant.
  const f64 across = DIAGONAL.y * stroke.x - DIAGONAL.x * stroke.y,
            along = DIAGONAL.x * stroke.x + DIAGONAL.y * stroke.y;
  // An upright stroke (0, 1) has -3 across and 5 along, which makes a drift of 3 per row. Its
  // sides move left from row to row, and adding row * drift counters that.
  const f64 drift = DIAGONAL.y * std::abs(across / along);
  // The range is tested first, so the neighbours asked for below, row - 1 and row + 1, never read
  // outside the profile.
  const auto is_wide = [&](i32 row) { return row >= begin && row < end && profile.width(row) >= widest - 1.5 * unit; };
  MIDDLE left, right;
  for (i32 row = begin; row < end; ++row) {
    // Neighbours of wide rows are taken in as well, so that the middle lies between the bulge and
    // the plain stroke beside it.
    if (profile.width(row) < 0 || !(is_wide(row - 1) || is_wide(row) || is_wide(row + 1))) continue;
    left.add(profile.low(row) + row * drift);
    right.add(profile.high(row) + row * drift);
  }
  BULGE to_left, to_right;
  for (i32 row = begin; row < end; ++row) {
    if (!is_wide(row)) continue;
    to_left.add(row, left.get() - (profile.low(row) + row * drift));
    to_right.add(row, profile.high(row) + row * drift - right.get());
  }
  // The right side must bulge, and further down than the left by median * 4.5 / 34 rows, about 5.3
  // for a median of 40. A left side without a bulge counts as row 0.
  const bool falls = to_right.sum > 0 && to_right.mean_row() - to_left.mean_row() > median * 1.5 * 3 / (unit * unit);
  return falls ? NOTHING_MEASURED : NO_DIAGONAL;
}

// How far the top reaches beyond the stroke below it, in pixels.
struct OVERHANG {
  f64 left = 0, right = 0;
};

STROKE_TOP judge_overhang(const OVERHANG& top, const UPPER_CORNERS& corners, i32 height) {
  // A sixteenth of the height: 3 pixels for a letter of 48.
  const f64 least = dblmuldbl(0.0625, height);
  // True when the top rises to the right by at least one pixel in seven: 14 wide with the right
  // corner 2 higher just does. A flag on such a top needs one pixel less of overhang.
  const bool is_steep = corners.right.x - corners.left.x <= -7 * (corners.right.y - corners.left.y);
  const bool is_flag =
      top.left >= 2 && top.left >= least && top.right <= 1 && top.left >= top.right + (is_steep ? 3 : 4);
  if (is_flag) return LEFT_FLAG;
  const bool are_serifs = !is_steep && top.left >= 2 && top.left >= least && top.right >= 2 && top.right >= least &&
                          top.right * 1.5 >= top.left;
  return are_serifs ? SERIFS : NO_DECISION;
}

}  // namespace

void letter_slash_or_one(const FONT_LEAN& font, CLUMP& clump, LETTER_REC& letter, CHOICE_LIST& list) {
  constexpr i32 SLASH_STEEPNESS = 6;     // an upright font's strokes are steeper
  constexpr i32 LEAST_STEEPNESS = 3;     // of an italic font's strokes
  constexpr f32 STEEPNESS_MARGIN = 1.5;  // below the font's mean
  // Each return from here to the loops leaves the list untouched.
  if (font.italic_vote == 0) return;
  // Found for all sources before anything changes. The pointers last, since drop_readings removes
  // candidates of its own source only.
  const std::array<READINGS, SOURCES> readings = find_readings(list);
  if (std::ranges::none_of(readings, [](const READINGS& r) { return r.slash || r.stroke; })) return;
  const I2COORD slant = clump_slant(clump);
  const i32 steepness = -slant.y;
  if (slant.x <= 0) return;

  if (font.italic_vote < 0) {
    if (steepness >= SLASH_STEEPNESS) return;
    for (int source = 0; source < SOURCES; ++source) {
      const READINGS& own = readings[source];
      if (!own.stroke) continue;
      read_as_slash(own);
      drop_readings(source, is_stroke, letter, list);
    }
  } else {
    // With a mean of 5 the limit is 3.5: a steepness of 3 is left alone, while 4 counts as a
    // stroke of the font.
    if (steepness < LEAST_STEEPNESS || font.steepness - STEEPNESS_MARGIN >= static_cast<f32>(steepness)) return;
    for (int source = 0; source < SOURCES; ++source) {
      const READINGS& own = readings[source];
      if (!own.slash) continue;
      // A source that has a stroke just loses its slash. One that has only the slash would be left
      // with nothing, so the slash is turned into strokes.
      own.stroke ? drop_readings(source, is_slash, letter, list) : read_as_strokes(*own.slash, list);
    }
  }
  // Codes have changed, so candidates may now agree that differed before.
  choice_list_mark_duplicates(list);
}

u32 letter_stroke_top_class(const LETTER_REC& letter, I2COORD slant, bool diagonal_test, const DLIST<CLUMP>& clumps) {
  std::vector<const POLY_STEP*> outlines;
  if (!collect_outlines(letter, clumps, outlines)) return NO_DECISION;
  const I2COORD stroke = stroke_direction(letter, slant, clumps);
  const i32 height = letter.box.height();
  // PROFILE needs a direction that goes down; this also keeps the divisor unit above 0.
  if (outlines.empty() || stroke.y <= 0 || height <= 0) return NOTHING_MEASURED;

  const f64 unit = length(stroke);
  const I2COORD top{static_cast<i16>((letter.box.x0 + letter.box.x1) / 2), letter.box.y0};
  const PROFILE profile(outlines, stroke, top, height);
  const UPPER_CORNERS corners = upper_corners(outlines);
  const i32 along = (corners.left.x - top.x) * stroke.x + (corners.left.y - top.y) * stroke.y;
  // The row of the left corner, rounded to the nearest and not above the box.
  const i32 top_row = std::max(static_cast<i32>(along / unit + 0.5), 0);

  HISTOGRAM widths;
  widths.set_min_max(0, static_cast<i32>(letter.box.width() * unit + 1.5));
  for (i32 row = top_row + 1; row < std::min(top_row + height / 2, height - 1); ++row)
    if (profile.width(row) > 0) widths.add(profile.width(row));
  if (widths.total_count() == 0) return NOTHING_MEASURED;
  // The lower quartile, so that rows widened by serifs or a flag do not count as the stroke's
  // width.
  const f64 stroke_width = widths.fractile(0.25);

  // The rows right below the top, without those that are as wide as the top itself.
  const i32 left_corner = place_across(corners.left, stroke), right_corner = place_across(corners.right, stroke);
  // Halfway between the stroke and the top, which is taken as at least 3 pixels wider than the
  // stroke. For an upright unit of 1, a stroke of 6 and a top of 14 give 10; a top of 7 gives 7.5.
  const f64 limit = (std::max<f64>(3 * unit + stroke_width, right_corner - left_corner) + stroke_width) / 2;
  const i32 enough = std::max(3, height / 8), last_row = std::min(top_row + 1 + height / 4, height - 1);
  i32 count = 0, first_row = top_row + 1;
  i64 left = 0, right = 0;
  // Until a first narrow row turns up the search may go down the whole letter; after that it stops
  // at last_row or when there are enough.
  for (i32 row = top_row + 1; row < height && count < enough && (count == 0 || row <= last_row); ++row) {
    if (profile.width(row) <= 0 || profile.width(row) >= limit) continue;
    if (count++ == 0) first_row = row;
    left += profile.low(row);
    right += profile.high(row);
  }
  OVERHANG overhang;
  // Without a narrow row both overhangs stay 0, which judge_overhang answers with NO_DECISION.
  if (count > 0) {
    overhang.left = (static_cast<f64>(left) / count - left_corner) / unit;
    overhang.right = (right_corner - static_cast<f64>(right) / count) / unit;
  }
  if (diagonal_test) {
    const u32 answer = letter_stroke_diagonal_test(letter, outlines, first_row, stroke, corners.right.x);
    if (answer != NO_DECISION) return answer;
  }
  return judge_overhang(overhang, corners, height);
}

}  // namespace zenk
