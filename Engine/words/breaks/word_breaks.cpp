/*
 * Moves the clumps of the lines from their blocking records into the region's list, puts space
 * clumps where words end, and then builds the words and ties them to their lines. Both ways of
 * finding breaks, by gap strategy and by reference boxes, are handed to make_words, which does the
 * rest alike. The strategy way first learns cell pitches from the lines of all given regions,
 * because breaking a line empties its blocking record and needs the settled pitches.
 */
#include "Engine/words/breaks/word_breaks.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/blocking/records/line_blocking.h"
#include "Engine/words/breaks/cell_runs.h"
#include "Engine/words/breaks/gap_strategies.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr i32 FEWEST_SPACED = 4;  // single letters in a row, for a word set wide

bool is_alphabetic(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* top = letter ? letter_top_choice(*letter) : nullptr;
  return top && ChrUIsAlpha(choice_code(*top, 0));
}
bool is_piece(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  return letter && letter_test_flags(*letter, LETTER_REC::OF_PIECE);
}

// Looks for words of one letter each, one after the other.
class SPACED_RUNS {
 public:
  // Gets the clumps behind a word's first one. Pieces leave the word a single letter; another
  // clump makes it an ordinary word.
  void word_goes_on(const CLUMP& clump) { is_single_ &= is_piece(clump); }
  // `last` ends a word, `next` begins another one; null at the end of the line.
  void word_ends(const CLUMP& last, const CLUMP* next) {
    // An ordinary word ends the row. A single one before something neither alphabetic nor a piece
    // leaves the row as it is, neither longer nor broken.
    if (!is_single_) {
      run_ = 0;
    } else if (!next || is_alphabetic(*next) || is_piece(*next)) {
      // The first letter of a row is not measured: four in a row give longest_ 4, but count_ 3 and
      // the widths of the last three.
      if (run_ >= 1) {
        ++count_;
        width_sum_ += last.box.width();
      }
      longest_ = std::max(longest_, ++run_);
    }
    is_single_ = true;
  }
  bool found() const { return longest_ >= FEWEST_SPACED && count_ > 0; }
  f64 width_sum() const { return width_sum_; }
  i32 count() const { return count_; }

 private:
  bool is_single_ = true;
  i32 run_ = 0, longest_ = 0, count_ = 0;
  f64 width_sum_ = 0;
};

// The list takes the space over from the unique_ptr. `right` is null behind the last line of a
// region.
void append_space(const CLUMP& left, CLUMP* right, int kind, u32 flags, DLIST<CLUMP>& clumps) {
  std::unique_ptr<CLUMP> space = space_clump_make(left, right, kind);
  clump_set_flags(*space, flags);
  clumps.append_at_end(space.release());
}

// Takes the line's clumps over, with spaces between its words.
void break_by_gaps(POLY_REGN& region, LINE_REC& line, BK_LINE& bk_line, const CELL_PITCHES& pitches,
                   std::vector<f64>& gap_buffer) {
  // The strategy keeps a reference to these statistics, so they must outlive it. The typed words
  // are found and left out before the strategy is made, and before the loop below empties the list
  // they are found in.
  LINE_GAP_STATS stats = line_gap_stats_init(region, line, gap_buffer);
  const CELL_RUNS typed = stats.fixed_pitch ? CELL_RUNS() : CELL_RUNS(bk_line.clumps, pitches);
  leave_out_typed_words(stats, typed);
  const std::unique_ptr<LINE_STRATEGY> strategy = make_line_strategy(stats);
  DLIST<CLUMP>& clumps = region.clumps;
  // The list must not be empty here; make_words passes over lines without clumps.
  CLUMP* left = line.first_clump = bk_line.clumps.pop_front();
  clumps.append_at_end(left);

  SPACED_RUNS spaced;
  CLUMP* last = left;
  // Places count clumps and not the spaces put between them, so they match the order in the
  // blocking record.
  i32 left_index = 0, index = 0;
  const auto mark_typed = [&](CLUMP& clump) {
    if (typed.contains(index)) clump_set_flags(clump, CLUMP::IN_CELL);
  };
  mark_typed(*left);
  while (CLUMP* clump = bk_line.clumps.pop_front()) {
    ++index;
    // The gap is measured from the clump that reaches farthest right so far. If one ends at 100
    // and the next, inside it, at 90, the following gap still starts at 100.
    const GAP_CLASS by_gap = gap_class_between(*strategy, left_index, *left, index, *clump);
    // GAP_NONE is 0, so any other class makes a space, and the class becomes its kind.
    if (const GAP_CLASS gap = typed.gap_class(left_index, index, by_gap)) {
      append_space(*left, clump, gap, 0, clumps);
      spaced.word_ends(*last, clump);
    } else {
      spaced.word_goes_on(*clump);
    }
    mark_typed(*clump);
    clumps.append_at_end(clump);
    last = clump;
    // What stands inside a wider neighbour does not replace it.
    if (clump->box.x1 > left->box.x1) left = clump, left_index = index;
  }
  spaced.word_ends(*last, nullptr);
  // This line is still the last in the region's list and has no closing space yet, so the walk
  // from its first clump to the end of the list stays within it.
  if (spaced.found())
    join_letter_spaced_runs(spaced.width_sum(), spaced.count(), *line.first_clump, clumps,
                            stats.fixed_pitch ? stats.pitch : 0);
}

// The same where it is known of each letter what stands before it.
class REFERENCE_BREAKS {
 public:
  void operator()(POLY_REGN& region, LINE_REC& line, BK_LINE& bk_line) {
    while (CLUMP* clump = bk_line.clumps.pop_front()) {
      // Clumps that share a reference box are not parted, as the box's spacing counts only for the
      // first of them. A clump without a box gets no space before it.
      const XY_BOX* box = grid_neighbours(reference_grid(), clump->box).first;
      const bool is_first = !line.first_clump;
      if (is_first)
        line.first_clump = clump;
      else if (box && box != before_ && box->spacing & BEFORE)
        append_space(*region.clumps.back(), clump, GAP_SURE, FLAGS[box->spacing & BEFORE], region.clumps);
      region.clumps.append_at_end(clump);
      before_ = box;
    }
  }

 private:
  static constexpr u16 BEFORE = 3;  // a space, a tab or a new line
  // Indexed by the two low bits of the spacing: 1 gives a plain space, 2 a tab, 3 a line end.
  static constexpr u32 FLAGS[]{0, 0, CLUMP::TAB, CLUMP::LINE_END};
  const XY_BOX* before_ = nullptr;
};

// Looks at all candidates and not just the first, since a hyphen is easily read as something else.
bool reads_hyphen(const CLUMP& clump) {
  for (const LETTER_REC* letter : clump.letters)
    for (const CHOICE* choice : letter->candidates) {
      const u16 code = choice_code(*choice, choice->count - 1);
      if (code == '-' || code == '_') return true;
    }
  return false;
}

// Must be asked before the line gets its closing space, which would otherwise count as a break
// between words.
bool has_several_words(const LINE_REC& line, const DLIST<CLUMP>& clumps) {
  for (const CLUMP* clump = line.first_clump; clump; clump = clumps.get_next(clump))
    if (clump_space_kind(*clump)) return true;
  return false;
}

// A word may go on in the next line behind a hyphen.
void end_line(POLY_REGN& region, LINE_REC& line, CLUMP* next) {
  CLUMP& last = *region.clumps.back();
  if (!next) {
    append_space(last, nullptr, GAP_SURE, CLUMP::LINE_END, region.clumps);
  } else {
    // Text that starts at or before the right edge of the last clump lies below it. If that edge
    // is at 500 and the next clump starts at 520, it stands beside, unless its x-line is at or
    // below the last baseline.
    const bool starts_left = next->box.x0 <= last.box.x1;
    const bool goes_on = starts_left && reads_hyphen(last) && has_several_words(line, region.clumps);
    const bool is_below = starts_left || last.baseline <= next->x_line;
    append_space(last, next, goes_on ? GAP_WEAK : GAP_SURE, is_below ? CLUMP::LINE_END : CLUMP::TAB, region.clumps);
  }
  // The line's last clump is its closing space. connect_lines_and_words knows by it which word
  // ends the line.
  line.last_clump = region.clumps.back();
}

// Walks lines and words once, side by side. The word whose end clump closes the line is the line's
// last, and the next line starts with the word after it. The empty word at the end has no end
// clump and stops the walk.
void connect_lines_and_words(POLY_REGN& region) {
  WORD_REC* word = region.words.front();
  for (LINE_REC* line : region.lines) {
    line->first_word = word;
    for (; word && word->end_clump; word = region.words.get_next(word)) {
      word->line = line;
      line->last_word = word;
      if (word->end_clump == line->last_clump) {
        word = region.words.get_next(word);
        break;
      }
    }
  }
}

// Makes the region's words, with what parts its lines: `break_line`(region, line, blocking's line).
template <class F>
void make_words(POLY_REGN& region, F break_line) {
  // The list must start empty: the lines are appended one after the other, and its last clump is
  // taken for the end of the current line.
  region.clumps.delete_all();
  region.words.delete_all();
  for (LINE_REC* line : region.lines) {
    BK_LINE& bk_line = blocking_of(*line);
    if (bk_line.clumps.empty()) continue;
    // REFERENCE_BREAKS knows by the null that a clump is the line's first.
    line->first_clump = nullptr;
    break_line(region, *line, bk_line);
    // The lines below are not broken yet, so their first clumps still lie in their blocking
    // records.
    const LINE_REC* below = region.lines.get_next(line);
    while (below && blocking_of(*below).clumps.empty()) below = region.lines.get_next(below);
    end_line(region, *line, below ? blocking_of(*below).clumps.front() : nullptr);
  }
  // Waits until all lines are done: joining spaced letters deletes spaces, and a letter must not
  // end at a deleted one.
  for (CLUMP* clump : region.clumps) {
    CLUMP* next = region.clumps.get_next(clump);
    for (LETTER_REC* letter : clump->letters) letter_set_end_clump(*letter, next);
  }
  words_from_spaces(region);
  connect_lines_and_words(region);
}

}  // namespace

void word_breaks_by_strategy(std::span<POLY_REGN* const> regions) {
  std::vector<f64> gap_buffer;
  CELL_PITCHES pitches;
  for (POLY_REGN* region : regions)
    for (const LINE_REC* line : region->lines)
      if (!line_test_flags(*line, LINE_REC::FIXED_PITCH) && !blocking_of(*line).clumps.empty())
        pitches.learn(blocking_of(*line).clumps, line_gap_stats_init(*region, *line, gap_buffer).xh);
  pitches.settle();
  for (POLY_REGN* region : regions)
    make_words(*region, [&](POLY_REGN& of, LINE_REC& line, BK_LINE& bk_line) {
      break_by_gaps(of, line, bk_line, pitches, gap_buffer);
    });
}

// Here the pitches are learned from this region's lines alone.
void region_word_breaks(POLY_REGN& region) {
  POLY_REGN* const regions[] = {&region};
  word_breaks_by_strategy(regions);
}

void word_breaks_from_reference(std::span<POLY_REGN* const> regions) {
  // A new REFERENCE_BREAKS for each region, so that no box is carried over from the one before.
  for (POLY_REGN* region : regions) make_words(*region, REFERENCE_BREAKS());
}

// Keeps one word open; a space closes it and opens the next. "the cat" with its closing space
// gives "the", "cat" and an empty word. The space belongs to no word's box, unless it follows
// another space and so starts a word itself.
void words_from_spaces(POLY_REGN& region) {
  WORD_REC* word = new WORD_REC;
  region.words.append_at_end(word);
  for (CLUMP* clump : region.clumps) {
    if (!word->first_clump) {
      word->first_clump = clump;
      word->box = clump->box;
    }
    if (!clump_space_kind(*clump)) {
      word->box |= clump->box;
      continue;
    }
    word->end_clump = clump;
    word->kind = clump_space_kind(*clump);
    word_count_letters(*word, region.clumps);
    // The next word is made first because the alternative of the closed word leads to it.
    WORD_REC* next = new WORD_REC;
    region.words.append_at_end(next);
    word_add_alternative(*word, *word, next, word->box, 1);
    word = next;
  }
}

void join_letter_spaced_runs(f64 width_sum, i32 count, CLUMP& first, DLIST<CLUMP>& clumps, i32 pitch) {
  // `count` must not be 0. Three letters of 60 pixels together give 300 / 12 = 25, which is 1.25
  // times their mean of 20.
  const f32 widest = static_cast<f32>(5 * width_sum / (4 * count));
  const auto is_space = [](const CLUMP* clump) { return !clump || clump_space_kind(*clump); };
  // "a" before an ordinary word keeps its space: both sides must be single letters.
  const auto ends_single = [&](const CLUMP& clump) {
    return is_space(clumps.get_next(&clump)) && is_alphabetic(clump);
  };
  // Typed letters stand in each second cell, and narrow ones leave more room beside them than others.
  if (pitch > 0 && 2 * pitch - width_sum / count > widest) return;
  const auto is_near = [&](const CLUMP& a, const CLUMP& space, const CLUMP& b) {
    // Twice the distance between the middles of both letters, which needs no halves. With a pitch
    // of 20 the limit is 100: letters two cells apart give 80 and are near, three cells apart 120
    // and are not.
    const i32 twice_step = b.box.x0 + b.box.x1 - a.box.x0 - a.box.x1;
    return pitch > 0 ? twice_step < 5 * pitch : space.box.width() <= widest;
  };
  bool goes_on = true;  // whether a single letter, or such a run, may stand before the next space
  for (CLUMP* clump = &first; clump;) {
    CLUMP* next = clumps.get_next(clump);
    CLUMP* after = next ? clumps.get_next(next) : nullptr;
    // ends_single also holds at the end of the line, hence the test for `next`. In "a cat" the "c"
    // is followed by a letter, so the space stays.
    const bool is_no_space = goes_on && ends_single(*clump) && next && !is_space(after) &&
                             is_near(*clump, *next, *after) && ends_single(*after);
    if (is_no_space) {
      for (CLUMP* letter_clump : {clump, after})
        if (LETTER_REC* letter = letter_clump->letters.front()) letter_set_flags(*letter, LETTER_REC::SPACED);
      clumps.unlink(next);
      delete next;
      // goes_on stays true, so the joined letter can take the next one: "T H E" loses its first
      // space at the "T" and its second at the "H".
      clump = after;
    } else {
      // Only behind a space may a single letter begin; the last letter of an ordinary word is thus
      // never joined to what follows.
      goes_on = is_space(clump);
      clump = next;
    }
  }
}

}  // namespace zenk
