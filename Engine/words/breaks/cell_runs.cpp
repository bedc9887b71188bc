#include "Engine/words/breaks/cell_runs.h"

#include <algorithm>
#include <cmath>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

// Ink in one or more cells: a letter with its marks, the two strokes of a quote, or letters that touch.
struct CELL_INK {
  i32 left = 0, right = 0;
  i32 first_clump = 0, end_clump = 0;  // places in the line
  u16 code = 0;                        // as which it was read; 0 when it is several clumps
  i32 cells = 1;
  f64 fit = 0;  // how much better than by chance it keeps its cell

  f64 middle() const { return (left + right) * 0.5; }
  i32 width() const { return right - left; }
};
using CELL_INKS = std::vector<CELL_INK>;

CELL_INKS ink_of(const DLIST<CLUMP>& line) {
  CELL_INKS ink;
  for (const CLUMP* clump : line) {
    const i32 at = static_cast<i32>(ink.size());
    const LETTER_REC* letter = clump->letters.front();
    const CHOICE* choice = letter ? letter->candidates.front() : nullptr;
    ink.push_back({clump->box.x0, clump->box.x1, at, at + 1, choice ? choice_code(*choice, 0) : u16{0}});
  }
  return ink;
}

struct CELL_RUN {
  std::size_t begin = 0, end = 0;  // of the ink
  f64 fit = 0;                     // of all its letters
};

// The letters of a line at one pitch.
class LETTER_CELLS {
 public:
  LETTER_CELLS(const CELL_INKS& clumps, f64 pitch) : pitch_(pitch) {
    ink_.reserve(clumps.size());
    for (const CELL_INK& clump : clumps) {
      if (!ink_.empty() && shares_cell(ink_.back(), clump)) {
        ink_.back().right = std::max(ink_.back().right, clump.right);
        ink_.back().end_clump = clump.end_clump;
        ink_.back().code = 0;
      } else {
        ink_.push_back(clump);
      }
    }
    for (CELL_INK& ink : ink_) ink.cells = std::max(1, static_cast<i32>(in_cells(ink.width()) + 0.4));
    find_runs();
  }

  const CELL_INKS& ink() const { return ink_; }
  const std::vector<CELL_RUN>& runs() const { return runs_; }
  f64 in_cells(i32 pixels) const { return pixels / pitch_; }

  // Cells from the letter before, 1 for neighbours.
  f64 step(std::size_t i) const {
    return (ink_[i].middle() - ink_[i - 1].middle()) / pitch_ - (ink_[i].cells + ink_[i - 1].cells - 2) * 0.5;
  }
  // To the letter before. The arm of an "f" reaches into the space behind it.
  f64 room(std::size_t i) const {
    return i == 0 || ink_[i - 1].code == 'f' ? 1 : in_cells(ink_[i].left - ink_[i - 1].right);
  }

  // How much more even the distances of a run's letters are than their gaps.
  f64 evenness(const CELL_RUN& run) const {
    constexpr i32 FEWEST_PAIRS = 3;
    i32 count = 0;
    f64 gaps = 0, gap_squares = 0, steps = 0, step_squares = 0;
    for (std::size_t i = run.begin + 1; i < run.end; ++i) {
      const f64 distance = step(i), gap = in_cells(ink_[i].left - ink_[i - 1].right);
      if (std::round(distance) != 1) continue;
      ++count, gaps += gap, gap_squares += gap * gap, steps += distance, step_squares += distance * distance;
    }
    if (count < FEWEST_PAIRS) return 0;
    return ((gap_squares - gaps * gaps / count) - (step_squares - steps * steps / count)) / (2 * SPREAD * SPREAD);
  }

  // Typewriter faces give their slim letters wide feet: how many more of a run have them than have not.
  i32 feet(const CELL_RUN& run) const {
    constexpr f64 WITH_FEET = 0.55;
    i32 feet = 0;
    for (std::size_t i = run.begin; i < run.end; ++i)
      if (is_one_of(ink_[i].code, u"il1I")) feet += in_cells(ink_[i].width()) >= WITH_FEET ? 1 : -1;
    return feet;
  }
  // Figures stand in cells in nearly all print.
  bool is_number(const CELL_RUN& run) const {
    const auto is_like_figure = [](const CELL_INK& ink) {
      return ChrUIsDigit(ink.code) || is_one_of(ink.code, u"lIO");
    };
    const auto first = ink_.begin() + static_cast<std::ptrdiff_t>(run.begin);
    const auto size = static_cast<std::ptrdiff_t>(run.end - run.begin);
    return 2 * std::count_if(first, first + size, is_like_figure) > size;
  }
  bool may_be_typed(const CELL_RUN& run) const { return feet(run) >= 0 && !is_number(run); }

 private:
  static constexpr std::size_t FEWEST = 4;
  static constexpr f64 SPREAD = 0.07;  // of letters in their cells

  bool shares_cell(const CELL_INK& before, const CELL_INK& clump) const {
    if (clump.left < before.right) return true;
    return clump.middle() - before.middle() < 0.6 * pitch_ && clump.right - before.left < pitch_;
  }
  bool is_step(std::size_t i) const {
    constexpr f64 LEAST = 0.7, MOST = 3.4, TOLERANCE = 0.3;
    const f64 cells = step(i);
    return cells > LEAST && cells < MOST && std::abs(cells - std::round(cells)) < TOLERANCE;
  }

  // Letter by letter: each run goes on as long as that makes it more likely.
  void find_runs() {
    constexpr f64 LEAST_FIT = 5, WORST = -3;
    constexpr f64 BEST = 1.74;     // ln(1 / (SPREAD sqrt(2 pi)))
    constexpr f64 SLOWEST = 0.25;  // lines may be a little stretched
    for (std::size_t begin = 0; begin + 1 < ink_.size();) {
      CELL_RUN best{begin, begin + 1, 0};
      f64 place = 0, fit = 0;  // of the letter in its cell
      for (std::size_t i = begin + 1; i < ink_.size() && is_step(i); ++i) {
        const f64 cells = step(i);
        place += cells - std::round(cells);
        ink_[i].fit = std::max(BEST - place * place / (2 * SPREAD * SPREAD), WORST);
        if (i == begin + 1) ink_[begin].fit = ink_[i].fit;
        fit += ink_[i].fit;
        if (fit <= 0) break;
        place -= place * std::max(1.0 / static_cast<f64>(i - begin + 1), SLOWEST);
        if (fit > best.fit) best = {begin, i + 1, fit};
      }
      const bool is_run = best.fit >= LEAST_FIT && best.end - begin >= FEWEST;
      if (is_run)
        if (const CELL_RUN words = whole_words(best); words.fit >= LEAST_FIT && words.end - words.begin >= FEWEST)
          runs_.push_back(words);
      begin = is_run ? best.end : begin + 1;
    }
  }

  // Whether there is a space before the ink at `i`, or at the end of a word behind it, but for brackets and marks.
  bool is_space(std::size_t i) const {
    constexpr f64 LEAST_SPACE = 0.35;
    return i == 0 || i == ink_.size() || in_cells(ink_[i].left - ink_[i - 1].right) >= LEAST_SPACE;
  }
  bool is_mark(std::size_t i) const {
    constexpr f64 WIDEST_MARK = 0.4;
    return in_cells(ink_[i].width()) < WIDEST_MARK;
  }
  bool begins_word(std::size_t i) const {
    while (!is_space(i) && is_mark(i - 1)) --i;
    return is_space(i);
  }
  bool ends_word(std::size_t i) const {
    while (!is_space(i) && is_mark(i)) ++i;
    return is_space(i);
  }

  // Leaves whole words of a run. Other print has letters of one width in a row, but seldom from end to end, and the
  // letter beside a typed word may keep a cell by chance.
  CELL_RUN whole_words(CELL_RUN run) const {
    const auto is_blank_before = [&](std::size_t i) { return std::round(step(i)) > 1; };
    while (run.begin < run.end && !begins_word(run.begin))
      for (++run.begin; run.begin < run.end && !is_blank_before(run.begin);) ++run.begin;
    while (run.begin < run.end && !ends_word(run.end))
      for (--run.end; run.end > run.begin && !is_blank_before(run.end);) --run.end;
    run.fit = 0;
    for (std::size_t i = run.begin + 1; i < run.end; ++i) run.fit += ink_[i].fit;
    return run;
  }

  const f64 pitch_;
  CELL_INKS ink_;
  std::vector<CELL_RUN> runs_;
};

}  // namespace

// --- The pitches of the page ---

void CELL_PITCHES::learn(const DLIST<CLUMP>& line, f64 x_height) {
  constexpr f64 NARROWEST = 0.92, WIDEST = 1.7, STEP = 1.01;  // x-heights
  constexpr f64 SURE_FIT = 8, UNEVEN = 1, WITHOUT_FEET = 0.3;
  const CELL_INKS ink = ink_of(line);
  VOTE best;
  f64 best_fit = 0;
  for (f64 pitch = NARROWEST * x_height; pitch < WIDEST * x_height; pitch *= STEP) {
    const LETTER_CELLS cells(ink, pitch);
    f64 fit = 0, weight = 0;
    for (const CELL_RUN& run : cells.runs()) {
      const f64 evenness = run.fit < SURE_FIT || !cells.may_be_typed(run) ? 0 : cells.evenness(run);
      if (evenness < UNEVEN) continue;
      fit += run.fit;
      const i32 feet = cells.feet(run);
      weight += feet > 1 ? run.fit : (feet > 0 ? 1 : WITHOUT_FEET) * std::min(run.fit, evenness);
    }
    if (fit > best_fit) best_fit = fit, best = {pitch, weight};
  }
  if (best.weight > 0) votes_.push_back(best);
}

// The heaviest votes that agree make a pitch, then those that are left. Short words of other print keep cells by
// chance: many lines of an index agree, but none of them is sure.
void CELL_PITCHES::settle() {
  constexpr f64 SAME = 1.04, ENOUGH = 14, SURE_LINE = 12;
  std::ranges::sort(votes_, {}, &VOTE::pitch);
  while (!votes_.empty()) {
    auto first = votes_.begin(), last = first;
    f64 most = 0;
    for (auto from = votes_.begin(); from != votes_.end(); ++from) {
      f64 weight = 0;
      auto to = from;
      for (; to != votes_.end() && to->pitch <= SAME * from->pitch; ++to) weight += to->weight;
      if (weight > most) most = weight, first = from, last = to;
    }
    if (most < ENOUGH) return;
    f64 sum = 0, surest = 0;
    for (auto vote = first; vote != last; ++vote) {
      sum += vote->pitch * vote->weight;
      surest = std::max(surest, vote->weight);
    }
    if (surest >= SURE_LINE) pitches_.push_back(sum / most);
    votes_.erase(first, last);
  }
}

// --- The runs of a line ---

CELL_RUNS::CELL_RUNS(const DLIST<CLUMP>& line, const CELL_PITCHES& pitches) {
  constexpr f64 SPREAD = 0.0175, STEP = 0.0025;
  if (pitches.pitches().empty()) return;
  const CELL_INKS ink = ink_of(line);
  f64 best_fit = 0, best_pitch = 0;
  for (const f64 pitch : pitches.pitches())
    for (f64 part = 1 - SPREAD; part <= 1 + SPREAD; part += STEP) {
      const LETTER_CELLS cells(ink, part * pitch);
      f64 fit = 0;
      for (const CELL_RUN& run : cells.runs())
        if (cells.may_be_typed(run)) fit += run.fit;
      if (fit > best_fit) best_fit = fit, best_pitch = part * pitch;
    }
  if (best_fit == 0) return;

  places_.resize(ink.size());
  const LETTER_CELLS cells(ink, best_pitch);
  i32 number = 0;
  for (const CELL_RUN& run : cells.runs()) {
    if (!cells.may_be_typed(run)) continue;
    ++number;
    i32 cell = 0;
    for (std::size_t i = run.begin; i < run.end; ++i) {
      const CELL_INK& letter = cells.ink()[i];
      if (i > run.begin) cell += static_cast<i32>(std::lround(cells.step(i)));
      const i32 last = cell + letter.cells - 1;
      for (i32 k = letter.first_clump; k < letter.end_clump; ++k)
        places_[static_cast<std::size_t>(k)] = {
            number, cell, last, letter.fit, run.fit, cells.in_cells(letter.width()), cells.room(i)};
      cell = last;
    }
  }
}

// Other print may keep the cells by chance: a gap counts by them where the letters on both sides of it keep them well.
// Only marks leave much room in their cells, which tells among few letters.
GAP_CLASS CELL_RUNS::gap_class(i32 left, i32 right, GAP_CLASS by_gap) const {
  constexpr f64 WELL = 0.7, LONG_RUN = 12, WIDEST_MARK = 0.4, NARROW = 0.42;
  if (!are_together(left, right)) return by_gap;
  const PLACE &a = place(left), &b = place(right);
  const GAP_CLASS by_cells = b.first - a.last <= 1 ? GAP_NONE : GAP_SURE;
  const bool is_likely =
      by_cells != GAP_NONE || a.run_fit >= LONG_RUN || std::min(a.width, b.width) < WIDEST_MARK || b.room < NARROW;
  return is_likely && fit_near(left, -1) >= WELL && fit_near(right, 1) >= WELL ? by_cells : by_gap;
}

// The mean of a few letters of the run, from one on in a direction.
f64 CELL_RUNS::fit_near(i32 i, i32 direction) const {
  constexpr i32 LETTERS = 3;
  const i32 run = place(i).run;
  f64 sum = 0;
  i32 count = 0;
  for (; count < LETTERS && i >= 0 && i < std::ssize(places_) && place(i).run == run; i += direction, ++count)
    sum += place(i).fit;
  return sum / count;
}

}  // namespace zenk
