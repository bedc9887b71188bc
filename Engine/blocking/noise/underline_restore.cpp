/*
 * Settles, line by line down the region, the pieces that were set apart, then parts letters that
 * run from one line into another. A piece is judged by the nearest letter with levels: it returns,
 * becomes an underline, founds a new line or is dropped. After that, clumps that reach too far
 * down or up are cut. The order matters, as the lower half of a cut letter is put among the
 * waiting pieces of a line further down and settled in that line's turn, while an upper half goes
 * straight into a line that is done.
 */
#include "Engine/blocking/noise/underline_restore.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/blocking/lines/clump_joining.h"
#include "Engine/blocking/lines/line_band_search.h"
#include "Engine/blocking/lines/line_baseboxes.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/noise/line_noise.h"
#include "host/text/characters.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

namespace {

// FLAT also serves as a share of a box's width: for the height of pieces below the baseline, and
// for how far neighbours may overlap.
constexpr f64 LONG = 1.5, FLAT = 0.1;  // in x-heights

// The letter of the line that stands nearest to the clump and has levels; null without any.
const CLUMP* letter_at(const BK_LINE& line, const CLUMP& clump) {
  const LineGapRecord* const basebox = bk_line_piece_for_clump(line, clump);
  return basebox && basebox->clump->baseline != NOT_SET ? basebox->clump : nullptr;
}

// The lower edge must lie below the baseline. A long, thin rule may begin above it, so an
// underline that touches the letters passes; other pieces must lie wholly below. With an x-height
// of 30, a piece 50 wide and 3 high is a rule, one 40 wide and 4 high counts only when it begins
// under the baseline.
bool is_underline(const CLUMP& clump, const CLUMP& letter) {
  const I2BOX& box = clump.box;
  const i32 x_height = letter.baseline - letter.x_line;
  if (box.y1 <= letter.baseline) return false;
  const bool is_rule = box.width() > LONG * x_height && box.height() <= FLAT * x_height;
  return is_rule || (box.y0 > letter.baseline && box.height() <= FLAT * box.width());
}

// Around several letters: a frame, or a stroke of a pen.
bool encloses_letters(const CLUMP& clump, const BK_LINE& line, i32 size) {
  constexpr f64 TALL = 3.5, LEAST_LETTER = 0.4;
  constexpr int MOST_INSIDE = 2;
  if (clump.box.height() <= TALL * size) return false;
  return std::ranges::count_if(line.clumps, [&](const CLUMP* letter) {
           return letter->box.height() > LEAST_LETTER * size && clump.box.contains(letter->box);
         }) > MOST_INSIDE;
}

// The dot of a light i is as flat as a rule. Smaller ones cannot be told from dirt.
bool is_dot_above(const I2BOX& box, const CLUMP& letter) {
  constexpr i32 LEAST_HEIGHT = 4;  // pixels
  return box.height() >= LEAST_HEIGHT && box.width() <= 2 * box.height() && box.y1 <= letter.box.y0 &&
         box.y1 > letter.cap_line && 2 * letter.box.h_overlap(box) >= box.width();
}

// The bar over an "ā", where the page's languages have such letters. Nothing else is so flat and so close to its
// letter.
bool is_macron_above(const I2BOX& box, const CLUMP& letter) {
  constexpr f64 NEAR = 0.5, WIDEST = 0.8;  // x-heights
  // One letter stands for the others: a language counts as having macrons when ū is among its
  // letters.
  const auto has_macrons = [](u32 language) { return ChrIsLetterOfLanguage(static_cast<i32>(language), u'ū'); };
  const I2BOX& body = letter.box;
  const i32 gap = body.y0 - box.y1, x_height = letter.baseline - letter.x_line;
  return gap >= 0 && gap < NEAR * x_height && box.height() < box.width() && box.width() <= WIDEST * x_height &&
         2 * body.h_overlap(box) >= std::min(box.width(), body.width()) &&  // in italics it stands to the right
         std::ranges::any_of(engine_state().lang_list, has_macrons);
}

bool is_of_line(const CLUMP& clump, const CLUMP& letter, const BK_LINE& line, i32 size) {
  // Dots and bars are asked for first, since they may end above the x-line and would then fail the
  // test of the body.
  if (is_dot_above(clump.box, letter) || is_macron_above(clump.box, letter)) return true;
  const bool reaches_into_body = clump.box.y0 < letter.descender_line && clump.box.y1 > letter.x_line;
  return reaches_into_body && !encloses_letters(clump, line, size);
}

// Close to the letters on both sides, and below neither: the underscore of a name. `letter` is the nearest one.
bool is_underscore(const I2BOX& box, const CLUMP& letter, const BK_LINE& line) {
  constexpr f64 REACH = 0.5;  // x-heights
  // The other neighbour is taken from the far side of the box, so that the box has to stand
  // between two letters. At the end of a line there is none, and the answer is no.
  const CLUMP* const other = letter.box.x0 < box.x0 ? line.clumps.get_next(&letter) : line.clumps.get_prev(&letter);
  const auto is_beside = [&](const CLUMP& neighbour) {
    // The overlap is negative where boxes stand apart, so its negation is the gap. A box 30 wide
    // may share less than 3 columns with a neighbour.
    const i32 gap = -neighbour.box.h_overlap(box);
    return gap > -FLAT * box.width() && gap <= REACH * (letter.baseline - letter.x_line);
  };
  return other && is_beside(letter) && is_beside(*other);
}

// A comma or the like that hangs low.
bool is_mark(const CLUMP& piece, const BK_LINE& line) {
  constexpr i32 LONGEST = 12;       // heights
  constexpr f64 WHOLE_CELL = 1.75;  // x-heights; underscores fill theirs
  const CLUMP* const letter = letter_at(line, piece);
  const I2BOX& box = piece.box;
  if (!letter || piece.letters.empty() || letter->box.h_overlap(box) >= FLAT * box.width()) return false;
  const i32 x_height = letter->baseline - letter->x_line;
  // At an x-height of 20 a piece 24 wide and 2 high still passes, being within 30 and within 12
  // heights; one 34 wide passes only between two close letters.
  return (box.width() <= LONG * x_height && box.width() <= LONGEST * box.height()) ||
         (box.width() <= WHOLE_CELL * x_height && is_underscore(box, *letter, line));
}

// A piece of an underline that leaves gaps around the tails of letters: others go on at its level.
bool is_of_underline(const CLUMP& piece, const BK_LINE& line, const POLY_REGN& region) {
  constexpr i32 LEAST_RATIO = 3, REACH = 2;  // width in heights; x-heights to the next piece
  const CLUMP* const letter = letter_at(line, piece);
  const I2BOX& box = piece.box;
  if (!letter || box.width() < LEAST_RATIO * box.height() || box.y0 < letter->baseline) return false;
  const i32 reach = REACH * (letter->baseline - letter->x_line);
  const auto goes_on = [&](const I2BOX& other) {
    // The piece is itself in the list of underlines. Its gap to itself is negative, so the test
    // for more than 0 keeps it from being its own continuation.
    const i32 gap = -other.h_overlap(box);
    return gap > 0 && gap <= reach && 2 * other.v_overlap(box) >= box.height();
  };
  return std::ranges::any_of(line.underlines, [&](const CLUMP* other) { return goes_on(other->box); }) ||
         std::ranges::any_of(region.rule_parts, [&](const ZONE_PART* rule) { return goes_on(rule->box); });
}

void take_levels(CLUMP& clump, const CLUMP& letter) {
  clump_set_ranges(clump, letter.baseline, letter.x_line, letter.cap_line, letter.descender_line);
}

// --- Letters that reach into another line ---

class LineBorders {
 public:
  LineBorders(const BlockingJob& job, POLY_REGN& region)
      : job_(job), region_(region), reach_(makeline_gap_multiple * blocking_of(region)->med_size) {}

  void cut(LINE_REC& record) const {
    BK_LINE& line = blocking_of(record);
    // A cut leaves the clump in the list with the part that belongs to this line, so the walk can
    // go on from it.
    for (CLUMP* clump = line.clumps.front(); clump; clump = line.clumps.get_next(clump)) {
      if (clump->baseline == NOT_SET)
        if (const CLUMP* const letter = letter_at(line, *clump)) take_levels(*clump, *letter);
      if (clump->baseline == NOT_SET) continue;
      // Twice the depth of a descender below the baseline: with the baseline at 100 and descenders
      // to 108 it is 116. A clump that passes both this and the cap line is left whole.
      const i32 lowest = clump->descender_line + (clump->descender_line - clump->baseline);
      if (clump->box.y1 > lowest && clump->box.y0 >= clump->cap_line)
        cut_lower_part(record, *clump);
      else if (clump->box.y1 <= lowest && clump->box.y0 < clump->cap_line)
        cut_upper_part(record, *clump);
    }
  }

 private:
  bool covers(const BK_LINE& line, const I2BOX& box) const {
    return line.left - reach_ <= box.x0 && line.right + reach_ >= box.x1;
  }

  // It waits beside the next line, whose turn comes.
  void cut_lower_part(LINE_REC& record, CLUMP& clump) const {
    LINE_REC* below = region_.lines.get_next(&record);
    while (below && !covers(blocking_of(*below), clump.box)) below = region_.lines.get_next(below);
    const CLUMP* const letter = below ? letter_at(blocking_of(*below), clump) : nullptr;
    const i32 end = clump.box.y1;
    // The foot must lie below the cap line of the lower letter, but above the same limit of twice
    // the descender that cut() sets for its own line.
    if (!letter || end <= letter->cap_line || end >= 2 * letter->descender_line - letter->baseline) return;
    // The cut runs midway between this line's descenders and the x-line below: with 108 and 120,
    // at 114.
    const i32 y = (letter->x_line + clump.descender_line) / 2;
    if (!are_letters(clump.box, y, clump, *letter) || is_initial(clump, blocking_of(record), blocking_of(*below)))
      return;
    if (std::unique_ptr<CLUMP> piece = cut_at(record, clump, y)) {
      take_levels(*piece, *letter);
      clump_adjust_baseline(*piece, *below);
      read_anew(*piece, *below);
      blocking_of(*below).set_apart.append_at_end(piece.release());
    }
  }

  void cut_upper_part(LINE_REC& record, CLUMP& clump) const {
    LINE_REC* above = region_.lines.get_prev(&record);
    while (above && !covers(blocking_of(*above), clump.box)) above = region_.lines.get_prev(above);
    const CLUMP* const letter = above ? letter_at(blocking_of(*above), clump) : nullptr;
    if (!letter || clump.box.y0 >= letter->baseline || clump.box.y0 <= letter->cap_line) return;
    const i32 y = (letter->descender_line + clump.x_line) / 2;
    if (!are_letters(clump.box, y, *letter, clump)) return;
    if (std::unique_ptr<CLUMP> piece = cut_at(record, clump, y)) {
      // The cut leaves the upper part where it was: the two change places.
      std::swap(clump.outlines, piece->outlines);
      std::swap(clump.box, piece->box);
      // Outlines and box were exchanged, so what was computed from them is stale. cut_at() has
      // read the clump while it still held the upper part, which is why it is read once more
      // below.
      clump_reset_caches(clump);
      clump_reset_caches(*piece);
      take_levels(*piece, *letter);
      clump_adjust_baseline(*piece, *above);
      read_anew(clump, record);
      read_anew(*piece, *above);
      bk_line_add_clump(blocking_of(*above), std::move(piece));
    }
  }

  // Both lines give way to it.
  static bool is_initial(const CLUMP& clump, const BK_LINE& line, const BK_LINE& below) {
    constexpr i32 PART = 8;  // of its width may lie over the text
    const CLUMP* const first = below.clumps.front();
    return line.clumps.front() == &clump && first && first->box.x0 >= clump.box.x1 - clump.box.width() / PART;
  }

  // What only stands a little off its line would lose an edge.
  static bool are_letters(const I2BOX& box, i32 y, const CLUMP& upper, const CLUMP& lower) {
    constexpr f64 LEAST = 0.6;  // x-heights
    // Both parts must have the height of a letter: with x-heights of 20, at least 12 above the cut
    // and 12 below.
    return y - box.y0 >= LEAST * (upper.baseline - upper.x_line) &&
           box.y1 - y >= LEAST * (lower.baseline - lower.x_line);
  }

  // The part below y, in no list; null when the clump cannot be cut there.
  std::unique_ptr<CLUMP> cut_at(LINE_REC& record, CLUMP& clump, i32 y) const {
    const I2BOX box = clump.box;
    if (y <= box.y0 || y >= box.y1 ||
        std::ranges::any_of(clump.outlines, [](const POLY_STEP* outline) { return !outline->parent; }))
      return nullptr;
    BK_LINE& line = blocking_of(record);
    CLUMP* const lower = clump_split(clump, {box.x0, clamp_i16(y)}, {clamp_i16(box.width()), 0}, line.clumps);
    if (!lower) return nullptr;
    // The split enters the new half into the line's clumps. It must leave that list before the
    // unique_ptr takes it, or it would have two owners.
    line.clumps.unlink(lower);
    read_anew(clump, record);
    return std::unique_ptr<CLUMP>(lower);
  }

  void read_anew(CLUMP& clump, LINE_REC& record) const {
    BK_LINE& line = blocking_of(record);
    clump.letters.delete_all();
    LETTER_REC& letter = *letter_for_clump(clump, nullptr);
    if (job_.reader) job_.reader(letter, line.clumps, &region_);
    // The base box follows the new shape, but only if it is the clump's own: for a piece that is
    // not in the line yet, the box found here is a neighbour's.
    LineGapRecord* const basebox = bk_line_piece_for_clump(line, clump);
    if (basebox && basebox->clump == &clump && !gap_test_flags(*basebox, LineGapRecord::OF_CUT_CLUMP))
      basebox->box = clump.box;
  }

  const BlockingJob& job_;
  POLY_REGN& region_;
  const i32 reach_;
};

// --- One line ---

class LineRestoration {
 public:
  LineRestoration(const BlockingJob& job, POLY_REGN& region, LINE_REC& record)
      : job_(job), region_(region), record_(record), line_(blocking_of(record)), size_(blocking_of(region)->med_size) {}

  void restore() {
    while (CLUMP* clump = line_.set_apart.pop_front()) settle(std::unique_ptr<CLUMP>(clump));
    // Pieces that settle() has just put here are judged as well, now that the others they may
    // continue are in the list. One that goes back to the letters no longer counts as a
    // continuation for those behind it.
    for (DLIST_ITERATOR piece(line_.underlines); *piece;) {
      if (is_mark(**piece, line_) && !is_of_underline(**piece, line_, region_))
        returning_.emplace_back(piece.remove());
      else
        ++piece;
    }
    // Added only at the end, so that the tests above see the line's own letters and not the pieces
    // that return.
    for (std::unique_ptr<CLUMP>& clump : returning_) bk_line_add_clump(line_, std::move(clump));
  }

 private:
  void settle(std::unique_ptr<CLUMP> clump) {
    // The order of the tests decides. A piece without a letter to measure by skips them and
    // returns without levels. Underlines are taken out before is_of_line(), which would drop those
    // that lie below the descenders. Giants are looked for only among what reaches into the line.
    const CLUMP* const letter = letter_at(line_, *clump);
    if (letter && is_underline(*clump, *letter)) {
      line_.underlines.append_at_end(clump.release());
    } else if (letter && !is_of_line(*clump, *letter, line_, size_)) {
      drop(std::move(clump));
    } else if (letter && is_giant(*clump) && !is_initial(*clump)) {
      if (clump_fits_line(*clump, region_.lines, nullptr) && clump->box.height() <= 2 * job_.image.y_resolution())
        make_line_of(std::move(clump), *letter);
      else
        drop(std::move(clump));
    } else {
      if (letter) take_levels(*clump, *letter);
      returning_.push_back(std::move(clump));
    }
  }

  bool is_giant(const CLUMP& clump) const {
    constexpr f64 TALL = 3.5;
    // Both the region's letter size and the line's mean height count, so large type is no giant
    // among its like: with 20 and 24 the clump has to be higher than 84.
    return clump.box.height() > TALL * size_ && clump.box.height() > TALL * line_.mean_height;
  }

  // It is read with the word that it begins.
  bool is_initial(const CLUMP& clump) const {
    const CLUMP* const first = line_.clumps.front();
    // With a size of 20 and the first letter at 100, the clump must end between 81 and 105.
    return first && clump.box.x1 <= first->box.x0 + size_ / 4 && first->box.x0 - clump.box.x1 < size_;
  }

  void drop(std::unique_ptr<CLUMP> clump) {
    count_removed(region_.removed_restored, *clump);
    region_.reference_clumps.append_at_end(clump.release());
  }

  // Ahead of this one.
  void make_line_of(std::unique_ptr<CLUMP> clump, const CLUMP& letter) {
    take_levels(*clump, letter);
    const I2BOX box = clump->box;
    std::unique_ptr<LINE_REC> record = make_text_line(&region_);
    record->box = box;
    record->base_curve = record_.base_curve;
    line_set_flags(*record, LINE_REC::KEEP);
    BK_LINE& line = blocking_of(*record);
    bk_line_add_clump(line, std::move(clump));
    line.left = box.x0, line.right = box.x1;
    line.top = line.top_offset = box.y0, line.bottom = line.bottom_offset = box.y1;
    line.slope = 0;
    if (const XheightRecord* size = line_.text_sizes.front())
      line.text_sizes.append_at_end(xheight_copy(*size).release());
    bk_line_build_baseboxes(line);
    // Placed ahead, the new line is not visited by the loop in restore_underlines(), which goes on
    // behind the current one. cut_upper_part() does meet it as a line above.
    region_.lines.insert_before(&record_, record.release());
  }

  const BlockingJob& job_;
  POLY_REGN& region_;
  LINE_REC& record_;
  BK_LINE& line_;
  const i32 size_;
  std::vector<std::unique_ptr<CLUMP>> returning_;
};

void restore_line_underlines(const BlockingJob& job, POLY_REGN& region, LINE_REC& line) {
  LineRestoration(job, region, line).restore();
}

}  // namespace

void restore_underlines(const BlockingJob& job, std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) {
    const LineBorders borders(job, *region);
    for (LINE_REC *line = region->lines.front(), *next; line; line = next) {
      restore_line_underlines(job, *region, *line);
      borders.cut(*line);
      join_line_clumps(blocking_of(*line), blocking_of(*region)->med_size, job);
      // Fetched only now, but before the line may be deleted.
      next = region->lines.get_next(line);
      if (blocking_of(*line).clumps.empty()) region_delete_line(*region, *line);
    }
  }
}

}  // namespace zenk
