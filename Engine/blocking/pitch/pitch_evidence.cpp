#include "Engine/blocking/pitch/pitch_evidence.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <span>
#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/pitch/pitch_profile.h"
#include "Engine/chop/chop_point_finder.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// Ink that stands together in a line: a letter with its dots, or several that touch.
struct LETTER_SPAN {
  i32 left = 0, right = 0;

  f64 middle() const { return (left + right) * 0.5; }
  i32 width() const { return right - left; }
  i32 cells(f64 pitch) const { return cells_in(width() / pitch); }
  static i32 cells_in(f64 length) { return std::max(1, static_cast<i32>(length + 0.45)); }
};
using LETTER_SPANS = std::vector<LETTER_SPAN>;

LETTER_SPANS letter_spans(const BK_LINE& line) {
  constexpr f64 LEAST_SIZE = 0.15;  // of the line's height; smaller clumps are dirt
  LETTER_SPANS spans;
  for (const CLUMP* clump : line.clumps) {
    const I2BOX& box = clump->box;
    const bool is_speck = std::max(box.width(), box.height()) < LEAST_SIZE * line.mean_height;
    if (clump_test_flags(*clump, CLUMP::ROW_RUN) || is_speck) continue;
    if (!spans.empty() && box.x0 < spans.back().right)
      spans.back().right = std::max<i32>(spans.back().right, box.x1);
    else
      spans.push_back({box.x0, box.x1});
  }
  return spans;
}

// Letters stand a cell apart. What is nearer, and fits into one cell together, is a broken letter.
LETTER_SPANS join_parts(const LETTER_SPANS& parts, f64 pitch) {
  constexpr f64 NEAR = 0.7, WIDEST = 1.05;  // cells
  LETTER_SPANS letters;
  for (const LETTER_SPAN& part : parts) {
    if (!letters.empty() && part.middle() - letters.back().middle() < NEAR * pitch &&
        part.right - letters.back().left < WIDEST * pitch)
      letters.back().right = part.right;
    else
      letters.push_back(part);
  }
  return letters;
}

// Lines may be a little stretched, so each run of letters has a comb of its own.
constexpr std::size_t LONGEST_RUN = 24;

// Where in their cells the letters stand, as sum of points on a circle that is one cell around. Its length is the
// number of letters when all stand at one place.
struct COMB_SUM {
  f64 x = 0, y = 0;

  f64 length() const { return std::sqrt(x * x + y * y); }
};
// Points of the circle. Some hundred pitches are tried on all letters, and letters are not placed more exactly than
// this.
constexpr std::size_t POINTS = 4096;
const std::array<COMB_SUM, POINTS>& circle() {
  static const auto points = [] {
    std::array<COMB_SUM, POINTS> all;
    for (std::size_t i = 0; i < POINTS; ++i) {
      const f64 angle = 2 * std::numbers::pi * static_cast<f64>(i) / POINTS;
      all[i] = {std::cos(angle), std::sin(angle)};
    }
    return all;
  }();
  return points;
}

COMB_SUM lay_comb(std::span<const LETTER_SPAN> run, f64 pitch) {
  const std::array<COMB_SUM, POINTS>& points = circle();
  const f64 cells_a_pixel = 1 / pitch;
  COMB_SUM sum;
  for (const LETTER_SPAN& letter : run) {
    const i32 cells = LETTER_SPAN::cells_in(letter.width() * cells_a_pixel);
    const f64 half_cell = cells % 2 == 0 ? 0.5 : 0;  // touching letters meet in the middle
    const f64 place = (letter.middle() * cells_a_pixel + half_cell) * POINTS + 0.5;
    const COMB_SUM& point = points[static_cast<std::size_t>(static_cast<i64>(place)) % POINTS];
    sum.x += point.x, sum.y += point.y;
  }
  return sum;
}

template <class VISIT>
void for_each_run(const std::vector<LETTER_SPANS>& lines, VISIT visit) {
  constexpr std::size_t SHORTEST_RUN = 4;  // fewer letters fit any comb
  for (const LETTER_SPANS& line : lines) {
    const std::size_t runs = (line.size() + LONGEST_RUN - 1) / LONGEST_RUN;
    for (std::size_t i = 0; i < runs; ++i) {
      const std::size_t from = line.size() * i / runs, to = line.size() * (i + 1) / runs;
      if (to - from >= SHORTEST_RUN) visit(std::span(line).subspan(from, to - from));
    }
  }
}

// The usual distance of letters from their places, in hundredths of a cell; that of letters thrown at random is
// near 25.
f64 deviation(const std::vector<LETTER_SPANS>& lines, f64 pitch) {
  f64 aligned = 0, all = 0;
  for_each_run(lines, [&](std::span<const LETTER_SPAN> run) {
    aligned += lay_comb(run, pitch).length();
    all += static_cast<f64>(run.size());
  });
  if (all == 0) return -1;
  return 100 * std::sqrt(2 * std::max(0.0, 1 - aligned / all)) / (2 * std::numbers::pi);
}

std::vector<LETTER_SPANS> spans_of(const POLY_REGN& region, int most_lines) {
  std::vector<LETTER_SPANS> lines;
  const int step = std::max(1, region.lines.size() / most_lines);
  int number = 0;
  for (const LINE_REC* line : region.lines)
    if (number++ % step == 0) lines.push_back(letter_spans(blocking_of(*line)));
  return lines;
}

}  // namespace

void measure_pitch_gaps(POLY_REGN& region) {
  constexpr int ENOUGH_LINES = 16;
  BK_REGN& text = *blocking_of(region);
  text.fixed_pitch = 0;
  const std::vector<LETTER_SPANS> lines = spans_of(region, ENOUGH_LINES);
  struct TRIAL {
    f64 pitch, distance;
  };
  std::vector<TRIAL> trials;
  // Gaps between thin letters, or columns, may have misled the bounds.
  constexpr f64 NARROWEST = 0.6, WIDEST = 2;
  const f64 narrowest = std::min(text.min_pitch, NARROWEST * text.med_size);
  const f64 widest_trial = std::max(text.max_pitch, WIDEST * text.med_size);
  for (f64 pitch = narrowest; pitch <= widest_trial; pitch += pitch / (8 * LONGEST_RUN))
    if (const f64 distance = deviation(lines, pitch); distance >= 0) trials.push_back({pitch, distance});
  if (trials.empty()) return;
  // Half a pitch fits as well as the pitch does: of good ones the widest counts.
  constexpr f64 AS_GOOD = 1.15, MARGIN = 0.5, ONE_PLACE = 1.2;
  const f64 least = std::ranges::min(trials, {}, &TRIAL::distance).distance;
  const auto widest = std::ranges::find_if(trials.rbegin(), trials.rend(), [least](const TRIAL& trial) {
    return trial.distance <= AS_GOOD * least + MARGIN;
  });
  const f64 from = widest->pitch / ONE_PLACE;
  TRIAL best = *widest;
  for (const TRIAL& trial : trials)
    if (trial.pitch >= from && trial.pitch <= widest->pitch && trial.distance < best.distance) best = trial;
  text.fixed_pitch = best.pitch;
}

void fixed_pitch_metric(POLY_REGN& region) {
  constexpr f64 ENOUGH_LETTERS = 60, MARGIN = 0.15;
  BK_REGN& text = *blocking_of(region);
  const f64 pitch = text.fixed_pitch;
  text.FP_metric = -1;
  text.chop_good = text.chop_good2 = text.fp_ev = text.fixed_good = 0;
  if (pitch <= 0) return;
  std::vector<LETTER_SPANS> lines = spans_of(region, region.lines.size() + 1);
  // In wider cells whole letters of small print would join.
  constexpr f64 WIDEST = 1.5;  // letter heights
  if (pitch < WIDEST * text.med_size)
    for (LETTER_SPANS& line : lines) line = join_parts(line, pitch);
  i32 letters = 0, cut = 0;
  for_each_run(lines, [&](std::span<const LETTER_SPAN> run) {
    const COMB_SUM comb = lay_comb(run, pitch);
    const f64 phase = std::atan2(comb.y, comb.x) / (2 * std::numbers::pi);
    for (const LETTER_SPAN& letter : run) {
      ++letters;
      if (letter.cells(pitch) > 1) continue;
      const f64 place = letter.middle() / pitch - phase, offset = std::abs(place - std::round(place));
      cut += letter.width() / pitch / 2 + offset > 0.5 + MARGIN;
    }
  });
  if (letters == 0) return;
  text.FP_metric = deviation(lines, pitch);
  text.chop_good = static_cast<f64>(cut) / letters;
  text.fixed_good = 1 - text.chop_good;
  text.fp_ev = letters / ENOUGH_LETTERS;
}

BLANK_COUNT count_good_blanks(const POLY_REGN& region) {
  constexpr f64 LEAST_BLANK = 1.5, MARGIN = 0.2;  // from letter to letter, in cells
  const f64 pitch = blocking_of(region)->fixed_pitch;
  BLANK_COUNT blanks;
  if (pitch <= 0) return blanks;
  for (const LINE_REC* record : region.lines) {
    const LETTER_SPANS spans = letter_spans(blocking_of(*record));
    for (std::size_t i = 1; i < spans.size(); ++i) {
      const f64 cells = (spans[i].middle() - spans[i - 1].middle()) / pitch -
                        (spans[i].cells(pitch) + spans[i - 1].cells(pitch) - 2) * 0.5;
      if (cells < LEAST_BLANK) continue;
      ++blanks.all;
      blanks.good += std::abs(cells - std::round(cells)) < MARGIN;
    }
  }
  return blanks;
}

f64 digit_fraction(const POLY_REGN& region) {
  i32 all = 0, digits = 0, marks = 0;
  for (const LINE_REC* record : region.lines)
    for (const CLUMP* clump : blocking_of(*record).clumps) {
      ++all;
      const LETTER_REC* const letter = clump->letters.front();
      if (!letter) continue;
      const auto may_be = [letter](auto test) {
        for (const CHOICE* reading : letter->candidates)
          if (test(choice_code(*reading, 0))) return true;
        return false;
      };
      digits += may_be([](u16 code) { return ChrUIsDigit(code) || code == 'o' || code == 'l'; });
      marks += may_be([](u16 code) { return code == ':' || code == ',' || code == '.' || code == ';' || code == '!'; });
    }
  return all > 0 ? static_cast<f64>(digits - marks) / all : 0;
}

// --- Cells ---

namespace {

class CellCutter {
 public:
  CellCutter(BK_LINE& line, f64 pitch) : line_(line), pitch_(pitch) {}

  void cut() {
    line_.cell_cuts.clear();
    const LETTER_SPANS spans = join_parts(letter_spans(line_), pitch_);
    mark_cuts();
    for (std::size_t i = 0; i < spans.size(); ++i) {
      if (i > 0) cut_between(spans[i - 1], spans[i]);
      cut_letters(spans[i]);
    }
  }

 private:
  void add(f64 x, CELL_CUT kind) {
    const auto position = static_cast<u16>(std::clamp<i32>(static_cast<i32>(x + 0.5), 0, 32767));
    if (line_.cell_cuts.empty() || line_.cell_cuts.back().position < position)
      line_.cell_cuts.push_back({position, kind});
  }
  f64 half_width(const LETTER_SPAN& span) const { return span.cells(pitch_) * pitch_ * 0.5; }

  // Few clumps are wider than a cell, and only these are cut.
  void mark_cuts() const {
    bool any = false;
    for (CLUMP* clump : line_.clumps) {
      if (LETTER_SPAN{clump->box.x0, clump->box.x1}.cells(pitch_) == 1) continue;
      find_postponed_cuts(*clump);
      any = true;
    }
    if (any) bk_line_mark_chop_columns(line_);
  }

  // One cut, or one on both sides of each empty cell.
  void cut_between(const LETTER_SPAN& left, const LETTER_SPAN& right) {
    const f64 from = std::clamp<f64>(left.middle() + half_width(left), left.right, right.left);
    const f64 to = std::clamp<f64>(right.middle() - half_width(right), left.right, right.left);
    const i32 blanks = std::max(0, static_cast<i32>((to - from) / pitch_ + 0.5));
    if (blanks == 0) return add((from + to) / 2, right.left - left.right > 1 ? CUT_IN_GAP : CUT_AT_CLUMP_END);
    add(from, CUT_IN_GAP);
    for (i32 i = 1; i <= blanks; ++i) add(from + (to - from) * i / blanks, CUT_BEHIND_BLANK);
  }

  // Letters that touch: near the end of each cell, at a chop point or where there is least ink.
  void cut_letters(const LETTER_SPAN& span) {
    constexpr f64 REACH = 0.2;
    const i32 cells = span.cells(pitch_), reach = static_cast<i32>(REACH * pitch_);
    for (i32 i = 1; i < cells; ++i) {
      const i32 place = static_cast<i32>(span.left + static_cast<f64>(span.width()) * i / cells + 0.5);
      if (const CLUMP* letter = clump_that_ends_near(place)) {
        add(letter->box.x1, CUT_AT_CLUMP_END);
        continue;
      }
      i32 best = place;
      for (i32 x = place - reach; x <= place + reach; ++x)
        if (is_better(x, best, place)) best = x;
      add(best, column(best).cut > 0 ? CUT_AT_CHOP_POINT : CUT_IN_INK);
    }
  }
  // Letters may reach over each other without touching, as a "w" and an "h" do: then no ink is to be cut. Null when it
  // is.
  const CLUMP* clump_that_ends_near(i32 place) const {
    constexpr f64 REACH = 0.2, DEEPEST = 0.25;
    const CLUMP* nearest = nullptr;
    for (const CLUMP* clump : line_.clumps) {
      const CLUMP* const next = line_.clumps.get_next(clump);
      const i32 overlap = next ? clump->box.x1 - next->box.x0 : -1;
      if (overlap < 0 || overlap > DEEPEST * pitch_ || next->box.x1 <= clump->box.x1) continue;
      const i32 distance = std::abs(clump->box.x1 - place);
      if (distance <= REACH * pitch_ && (!nearest || distance < std::abs(nearest->box.x1 - place))) nearest = clump;
    }
    return nearest;
  }
  bool is_better(i32 x, i32 best, i32 place) const {
    const auto &a = column(x), &b = column(best);
    if (a.cut != b.cut) return a.cut > b.cut;
    return a.ink != b.ink ? a.ink < b.ink : std::abs(x - place) < std::abs(best - place);
  }
  const BK_LINE::COLUMN_PROFILE& column(i32 x) const {
    static constexpr BK_LINE::COLUMN_PROFILE OUTSIDE;
    const i32 index = x - line_.left;
    return index >= 0 && index < std::ssize(line_.profile) ? line_.profile[index] : OUTSIDE;
  }

  BK_LINE& line_;
  const f64 pitch_;
};

}  // namespace

void make_cell_cuts(BK_LINE& line, f64 pitch) { CellCutter(line, pitch).cut(); }

}  // namespace zenk
