/*
 * Joins the pieces of broken letters within one text line, in two passes. The first sorts clumps
 * and base boxes along a slant, pairs a short piece with the end of a tall narrow stroke, and then
 * restores the order from left to right. The second needs that order: it joins clumps that overlap
 * in width, first with their next neighbour, then with earlier ones. Both use the same joining
 * step, which keeps one clump and gives up the other, so callers must go on from the pointer it
 * returns. A flag set by the first pass makes the second one stricter.
 */
#include "Engine/blocking/lines/clump_joining.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <vector>

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/lines/line_baseboxes.h"

namespace zenk {

namespace {

// --- Joining two ---

// The clump's own base box, not one that it shares a column with.
LineGapRecord* own_basebox(const BK_LINE& line, const CLUMP& clump) {
  LineGapRecord* basebox = line.baseboxes.empty() ? nullptr : bk_line_piece_for_clump(line, clump);
  // The lookup can return a box that belongs to another clump. Comparing the owner keeps a join
  // from deleting or relabelling a neighbour's box.
  return basebox && basebox->clump == &clump ? basebox : nullptr;
}

// Must run before the clump is absorbed, because the boxes point at it. Removing moves the
// iterator on, so only the branch that keeps a box advances it.
void delete_baseboxes_of(BK_LINE& line, const CLUMP& clump) {
  for (DLIST_ITERATOR basebox(line.baseboxes); *basebox;) {
    if (basebox->clump == &clump)
      delete basebox.remove();
    else
      ++basebox;
  }
}

void absorb(BK_LINE& line, CLUMP& clump, CLUMP& absorbed, const BlockingJob& job) {
  // The list lets go first, since a unique_ptr takes the clump over on the next line and the
  // reader below must see the line without it.
  line.clumps.unlink(&absorbed);
  clump_absorb(clump, std::unique_ptr<CLUMP>(&absorbed));
  LETTER_REC& letter = *letter_for_clump(clump, nullptr);
  if (job.reader) job.reader(letter, line.clumps, line.owner->region);
}

// The joined clump, or null when the two must stay apart: a clump that was cut into letters takes others in, but never
// another one that was cut, and goes into none. With `keep_first` the second one may only go into the first.
CLUMP* join_two_clumps(BK_LINE& line, CLUMP& a, CLUMP& b, bool keep_first, const BlockingJob& job) {
  LineGapRecord *a_box = own_basebox(line, a), *b_box = own_basebox(line, b);
  if (b_box && gap_test_flags(*b_box, LineGapRecord::OF_CUT_CLUMP)) {
    // A cut second clump can only survive, never be absorbed, so it takes the first one in. That
    // is refused when the caller needs the first to stay, or when both are cut.
    if (keep_first || (a_box && gap_test_flags(*a_box, LineGapRecord::OF_CUT_CLUMP))) return nullptr;
    delete_baseboxes_of(line, a);
    absorb(line, b, a, job);
    return &b;
  }
  // One base box is left for the joined clump: the first one's own if it has one, else the
  // second's, which is pointed at the first before its clump goes.
  if (a_box || !b_box) {
    delete_baseboxes_of(line, b);
  } else {
    b_box->clump = &a;
    a_box = b_box;
  }
  absorb(line, a, b, job);
  // The box was classed before the outlines grew, so it is scanned again; one that was cut into
  // letters is left as it is.
  if (a_box && !gap_test_flags(*a_box, LineGapRecord::OF_CUT_CLUMP)) letter_char_class_scan(*a_box, a);
  return &a;
}

// --- A short piece at the end of a stroke ---

constexpr i32 SLANT = 4;  // rows down for one to the right

// Points on one slanting line get the same number: (10, 20) and (9, 24) both give 60. Start is
// taken at the top left corner and end at the bottom right, so a box from (10, 20) to (12, 40)
// runs from 60 to 88.
i32 slanted_start(const I2BOX& box) { return SLANT * box.x0 + box.y0; }
i32 slanted_end(const I2BOX& box) { return SLANT * box.x1 + box.y1; }

// The later comparisons only break ties, and the result is 0 only for equal boxes.
i32 clump_slant_order(const CLUMP& a, const CLUMP& b) {
  if (const i32 order = slanted_start(a.box) - slanted_start(b.box)) return order;
  if (const i32 order = slanted_end(a.box) - slanted_end(b.box)) return order;
  if (const i32 order = a.box.y1 - b.box.y1) return order;
  return a.box.y0 - b.box.y0;
}
i32 basebox_slant_order(const LineGapRecord& a, const LineGapRecord& b) {
  return clump_slant_order(*a.clump, *b.clump);
}
i32 basebox_clump_order(const LineGapRecord& a, const LineGapRecord& b) {
  // Several boxes of one clump keep their own order from left to right; otherwise the clumps
  // decide.
  return a.clump == b.clump ? a.box.x0 - b.box.x0 : clump_left_order(*a.clump, *b.clump);
}

class EndPieces {
 public:
  EndPieces(BK_LINE& line, i32 size, const BlockingJob& job) : line_(line), size_(size), job_(job) {}

  void join() {
    line_.clumps.sort(clump_slant_order);
    line_.baseboxes.sort(basebox_slant_order);
    for (CLUMP* clump = line_.clumps.front(); clump; clump = line_.clumps.get_next(clump)) {
      // A joined clump is tried again with its new neighbour, so a stroke can take in several
      // pieces. Either of the two may have survived, hence the new pointer.
      while (CLUMP* next = line_.clumps.get_next(clump)) {
        CLUMP* const joined = join_if_pair(*clump, *next, false);
        if (!joined) break;
        clump = joined;
      }
      join_beyond_next(*clump);
    }
    // The slanting order serves this pass alone; the overlap pass stops its searches by left edges
    // and would miss partners without this sort.
    line_.clumps.sort(clump_left_order);
    line_.baseboxes.sort(basebox_clump_order);
  }

 private:
  // Another piece may stand between the two. The line's last clump is left alone.
  void join_beyond_next(CLUMP& clump) {
    CLUMP* const next = line_.clumps.get_next(&clump);
    CLUMP* piece = next ? line_.clumps.get_next(next) : nullptr;
    while (piece && piece != line_.clumps.back()) {
      // Fetched before the join, which takes the piece out of the list.
      CLUMP* const following = line_.clumps.get_next(piece);
      // Keeping the first makes sure that `clump` outlives the join, here and in the caller's
      // loop. The first piece that does not fit ends the search.
      if (!join_if_pair(clump, *piece, true)) return;
      piece = following;
    }
  }

  CLUMP* join_if_pair(CLUMP& a, CLUMP& b, bool keep_first) {
    if (!are_stroke_and_end(a, b)) return nullptr;
    CLUMP* const joined = join_two_clumps(line_, a, b, keep_first, job_);
    // Read by the overlap pass, which then asks more of this clump.
    if (joined) clump_set_flags(*joined, CLUMP::JOINED);
    return joined;
  }

  bool are_stroke_and_end(const CLUMP& a, const CLUMP& b) const {
    constexpr f64 SHORT = 0.6, LEAST_STROKE_RATIO = 2;
    const f32 least = dblmuldbl(SHORT, size_);
    // Exactly one of the two must be short: with a size of 20, one is under 12 rows high and the
    // other is not.
    if ((a.box.height() < least) == (b.box.height() < least)) return false;
    const i32 common =
        std::min(slanted_end(a.box), slanted_end(b.box)) - std::max(slanted_start(a.box), slanted_start(b.box));
    const auto length = [](const I2BOX& box) { return slanted_end(box) - slanted_start(box); };
    // Along the slant they must share at least half the length of one of them.
    if (common <= 0 || (2 * common < length(a.box) && 2 * common < length(b.box))) return false;
    const bool a_is_short = a.box.height() < b.box.height();
    const CLUMP &piece = a_is_short ? a : b, &stroke = a_is_short ? b : a;
    const I2BOX &small = piece.box, &tall = stroke.box;
    const i32 height = small.height();
    if (dblmuldbl(LEAST_STROKE_RATIO, tall.width()) >= static_cast<f32>(tall.height())) return false;
    if (2 * tall.v_overlap(small) < height) return false;
    // The piece must be near an end of the stroke, not well inside it. For a stroke in rows 10 to
    // 40 and a piece 4 high, rows 14 to 18 are refused, but 13 to 17 pass.
    if (small.y0 - height >= tall.y0 && small.y1 + height <= tall.y1) return false;
    return end_piece_position_ok(stroke, piece) && end_piece_near_outline(stroke, piece);
  }

  bool end_piece_position_ok(const CLUMP& stroke, const CLUMP& piece) const {
    const I2BOX& box = piece.box;
    const i32 baseline = piece.baseline != NOT_SET ? piece.baseline : static_cast<i32>(line_.bottom_at(box.x0) + 0.5);
    const i32 middle = (box.y0 + box.y1) / 2;
    // Rows count downwards. With the baseline at 100, a size of 20 and a piece 4 high, a middle
    // below row 104 passes at once, one above 80 needs a piece at least as wide as high, and 91 to
    // 104 is refused. Only 80 to 90 goes on to the tests below.
    if (middle > baseline + box.height()) return true;
    if (middle < baseline - size_) return box.width() >= box.height();
    if (middle > baseline - size_ / 2) return false;
    if (box.height() > box.width() && box.h_overlap(stroke.box) < 1) return false;
    return std::ranges::none_of(line_.clumps, [&](const CLUMP* other) {
      if (other == &piece || other == &stroke) return false;
      // Doubled, so that a third clump sharing half of its own width or of the piece's rules the
      // pair out.
      const i32 common = 2 * other->box.h_overlap(box);
      return common > 0 && (common >= box.width() || common >= other->box.width());
    });
  }

  bool end_piece_near_outline(const CLUMP& stroke, const CLUMP& piece) const {
    const I2BOX& box = piece.box;
    const I2COORD centre{clamp_i16((box.x0 + box.x1) / 2), clamp_i16((box.y0 + box.y1) / 2)};
    i32 factor = 2, reach = box.width();
    if (centre.y < line_.bottom_at(box.x0) - size_) {  // a dot or an accent
      // A 5 by 5 dot may be 2 pixels from the stroke, a 3 by 3 one 4, and an accent 8 wide and 4
      // high 6. The stroke's width caps them all.
      reach = box.width() - box.height() + 2;
      if (box.height() > 3 || box.width() > 3) factor = 1;
    }
    const i32 most = std::min(factor * std::max(reach, 2), stroke.box.width());
    return std::ranges::any_of(stroke.outlines, [&](const POLY_STEP* outline) {
      return outline_nearest_point(*outline, centre).distance2 <= most * most;
    });
  }

  BK_LINE& line_;
  const i32 size_;
  const BlockingJob& job_;
};

void join_end_pieces(BK_LINE& line, i32 size, const BlockingJob& job) { EndPieces(line, size, job).join(); }

// --- What overlaps ---

class OverlappingClumps {
 public:
  OverlappingClumps(BK_LINE& line, i32 size, const BlockingJob& job)
      : line_(line),
        job_(job),
        size_(static_cast<f32>(size)),
        least_gap_(dblmuldbl(0.4, size)),
        most_height_(dblmuldbl(1.5, size)) {}

  void join() {
    // The first pass looks only at direct neighbours, the second also reaches back past clumps in
    // between. After a join the survivor is tried again, as its box has grown.
    for (CLUMP* clump = line_.clumps.front(); clump; clump = line_.clumps.get_next(clump))
      while (CLUMP* joined = join_next(*clump)) clump = joined;
    for (CLUMP* clump = line_.clumps.front(); clump; clump = line_.clumps.get_next(clump))
      while (CLUMP* joined = join_before(*clump)) clump = joined;
  }

 private:
  CLUMP* join_next(CLUMP& clump) {
    CLUMP* const next = line_.clumps.get_next(&clump);
    if (!next || next->box.x0 >= clump.box.x1) return nullptr;
    const CLUMP* const after = line_.clumps.get_next(next);
    const i32 common = common_width(clump, *next);
    // The next clump is left for the one after it when those two overlap more.
    if (after && common < 2 * next->box.h_overlap(after->box)) return nullptr;
    return covers_one(common, clump, *next) ? join_two_clumps(line_, clump, *next, false, job_) : nullptr;
  }

  // With a clump further ahead, when none in between overlaps more.
  CLUMP* join_before(CLUMP& clump) {
    i32 most_between = 0;
    for (CLUMP* before = line_.clumps.get_prev(&clump); before && before->box.x1 > clump.box.x0;
         before = line_.clumps.get_prev(before)) {
      const i32 common = common_width(*before, clump);
      if (common >= most_between && covers_one(common, *before, clump))
        return join_two_clumps(line_, *before, clump, false, job_);
      // Widest overlap passed so far, doubled like `common`; a clump further back must match it to
      // be joined.
      most_between = std::max(most_between, 2 * before->box.h_overlap(clump.box));
    }
    return nullptr;
  }

  static bool covers_one(i32 common, const CLUMP& a, const CLUMP& b) {
    // `common` is doubled: an overlap of 5 gives 10, which covers half of a clump 10 wide, even if
    // the other is 30 wide.
    return common > 0 && (common >= a.box.width() || common >= b.box.width());
  }
  // Doubled; 0 for what cannot be one letter.
  i32 common_width(const CLUMP& a, const CLUMP& b) const {
    return clumps_stack_compatibly(a, b) ? std::max(0, 2 * a.box.h_overlap(b.box)) : 0;
  }

  bool clumps_stack_compatibly(const CLUMP& a, const CLUMP& b) const {
    const auto stands_off = [this](const I2BOX& lower, const I2BOX& upper) {
      // Both must hold: with a size of 20, a gap of more than 8 rows and a total height of more
      // than 30. Either alone still allows a join.
      return static_cast<f32>(lower.y0 - upper.y1) > least_gap_ && static_cast<f32>(lower.y1 - upper.y0) > most_height_;
    };
    if (stands_off(a.box, b.box) || stands_off(b.box, a.box)) return false;
    if (is_stop_below(a, b) || is_stop_below(b, a)) return false;
    if (are_side_by_side(a, b) || are_side_by_side(b, a)) return false;
    // Of a clump that took another one in, one of its pieces alone must stand over the other clump.
    const auto stands_over = [](const CLUMP& joined, const CLUMP& other) {
      return !clump_test_flags(joined, CLUMP::JOINED) ||
             std::ranges::any_of(joined.outlines, [&other](const POLY_STEP* outline) {
               return 2 * outline->box.h_overlap(other.box) >= other.box.width();
             });
    };
    return stands_over(a, b) && stands_over(b, a);
  }

  // Two whole letters, as "dj" in italics, of which only the tail of the second reaches below the first. The halves of
  // a broken "h" end on one line.
  bool are_side_by_side(const CLUMP& first, const CLUMP& second) const {
    constexpr f32 TALL = 0.6f, TAIL = 0.2f;
    const i32 top = std::max(first.box.y0, second.box.y0), rows = first.box.v_overlap(second.box);
    // With a size of 20 they need 12 common rows, and the second must reach 4 rows lower. For a
    // positive size this also keeps the row count below from being negative.
    if (static_cast<f32>(rows) < TALL * size_ || static_cast<f32>(second.box.y1 - first.box.y1) < TAIL * size_)
      return false;
    // The extreme start values let a row that one of the clumps does not reach pass the
    // comparison.
    std::vector<i32> ends(static_cast<std::size_t>(rows), std::numeric_limits<i32>::min());
    std::vector<i32> starts(static_cast<std::size_t>(rows), std::numeric_limits<i32>::max());
    for (const POLY_STEP* outline : first.outlines) outline_row_max_x(*outline, top, ends);
    for (const POLY_STEP* outline : second.outlines) outline_row_min_x(*outline, top, starts);
    return std::ranges::equal(ends, starts, std::ranges::less_equal());  // row by row: they may slant
  }

  // A full stop or comma that stands under the arm of an "r", an "f" or a "T".
  bool is_stop_below(const CLUMP& letter, const CLUMP& mark) const {
    constexpr f32 SMALL = 0.4f, TAIL = 0.3f, LEAST_GAP = 0.28f, TOP_PIECE = 0.8f, WORD_GAP = 0.35f, ON_LINE = 0.2f,
                  QUOTE_GAP = 0.1f;
    const I2BOX &box = letter.box, &small = mark.box;
    // The tail of a comma hangs below the line.
    const auto is_small = [&](const I2BOX& b) {
      const f64 above_line = std::min<f64>(b.y1, line_.bottom_at(b.x0)) - b.y0;
      // With a size of 20: up to 8 wide, 8 rows above the line and 14 rows in all.
      return std::max<f64>(b.width(), above_line) <= SMALL * size_ && b.height() <= (SMALL + TAIL) * size_;
    };
    const f64 baseline = line_.bottom_at(small.x0);
    // A stop has its foot near or below the baseline and its middle to the right of the letter's.
    if (!is_small(small) || small.y1 < baseline - ON_LINE * size_ || small.x0 + small.x1 <= box.x0 + box.x1)
      return false;
    // The two dots of a colon belong together.
    if (is_small(box) && box.y1 > baseline - TOP_PIECE * size_) return false;
    // Starts inside out, so that any outline found sets it. If the letter has nothing over these
    // columns, the gap below comes out huge and passes.
    I2BOX above{small.x0, std::numeric_limits<i16>::max(), small.x1, std::numeric_limits<i16>::min()};
    for (const POLY_STEP* outline : letter.outlines) outline_y_extent_in_xrange(*outline, small.x0, small.x1, above);
    if (static_cast<f32>(small.y0 - above.y1) < LEAST_GAP * size_) return false;
    // It ends a word, but for closing quotes; a foot that has broken off does not.
    return std::ranges::none_of(line_.clumps, [&](const CLUMP* other) {
      // A clump that reaches further right and starts within 0.35 of the size means that the word
      // goes on, unless it ends clearly above the mark, as a quote does.
      const bool is_quote = static_cast<f32>(small.y0 - other->box.y1) > QUOTE_GAP * size_;
      return other != &letter && other != &mark && other->box.x1 > small.x1 && !is_quote &&
             static_cast<f32>(other->box.x0 - small.x1) < WORD_GAP * size_;
    });
  }

  BK_LINE& line_;
  const BlockingJob& job_;
  const f32 size_, least_gap_, most_height_;
};

}  // namespace

void join_line_clumps(BK_LINE& line, i32 size, const BlockingJob& job) {
  // Has to come first: it sets the flag and leaves the order that the overlap pass depends on.
  join_end_pieces(line, size, job);
  OverlappingClumps(line, size, job).join();
}

}  // namespace zenk
