/*
 * Turns dashed rules into lines of text when their dashes fit the cells of nearby typewriting. For
 * each candidate, put looks for the nearest text line above and below, compares the step of the
 * dashes with the pitch of the letters around that line, and makes room in its zone. It then
 * inserts dashes and spaces into the page's letters and marks the rule as a leader. Inserting
 * moves the letters behind, so the lines are found anew for each rule.
 */
#include "Orvel/finish/typed_rows.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

namespace zenk {

namespace {

struct TEXT_LINE {
  // Indices into the page's letters, both inclusive; they hold until a letter is inserted.
  i32 first, last;  // letters
  tagRECT box;
};

std::vector<TEXT_LINE> lines_of(const std::vector<LETTER>& letters) {
  std::vector<TEXT_LINE> lines;
  i32 first = 0;
  for (i32 i = 0; i < static_cast<i32>(letters.size()); ++i) {
    // A line also ends where the next letter has another zone, and at the last letter even without
    // a mark.
    if (!ends_line(letters[i]) && i + 1 < static_cast<i32>(letters.size()) && letters[i].zone == letters[i + 1].zone)
      continue;
    tagRECT box = rect_of(letters[first]);
    for (i32 k = first + 1; k <= i; ++k) {
      const tagRECT r = rect_of(letters[k]);
      box = {std::min(box.left, r.left), std::min(box.top, r.top), std::max(box.right, r.right),
             std::max(box.bottom, r.bottom)};
    }
    lines.push_back({first, i, box});
    first = i + 1;
  }
  return lines;
}

// The width of a cell; 0 where letters follow each other at any distance, or are too few to tell.
f64 pitch_of(std::span<const LETTER> letters) {
  constexpr std::size_t FEWEST = 20;
  constexpr f64 SAME = 0.12, REGULAR = 0.75;
  std::vector<f64> steps;
  for (std::size_t i = 1; i < letters.size(); ++i) {
    const LETTER &a = letters[i - 1], &b = letters[i];
    // Steps run from centre to centre, since narrow and wide letters both stand in the middle of
    // their cells. Steps to or from a space and across line ends are left out.
    if (a.code != SPACE_CODE && b.code != SPACE_CODE && !ends_line(a))
      steps.push_back(b.left + b.width / 2. - a.left - a.width / 2.);
  }
  if (steps.size() < FEWEST) return 0;
  const auto middle = steps.begin() + static_cast<std::ptrdiff_t>(steps.size() / 2);
  std::ranges::nth_element(steps, middle);
  // The median, which a few odd steps do not shift as they would a mean.
  const f64 usual = *middle;
  f64 sum = 0;
  std::size_t regular = 0;
  for (const f64 step : steps)
    if (std::abs(step - usual) <= SAME * usual) sum += step, ++regular;
  // With 24 steps around 30, those from 26.4 to 33.6 are regular, and 18 of them are needed. The
  // result is the mean of the regular ones, of which there are then at least 15, so the division
  // is sound.
  return static_cast<f64>(regular) >= REGULAR * static_cast<f64>(steps.size()) ? sum / static_cast<f64>(regular) : 0;
}

class TypedRows {
 public:
  explicit TypedRows(CPage& page) : page_(page), letters_(page.GetLetters()) {}

  void put(LEADER_RULE& rule, LEADER_RULES& rules) {
    const std::vector<TEXT_LINE> lines = lines_of(letters_.letters());
    const i32 y = (rule.y1 + rule.y2) / 2;
    const TEXT_LINE *above = nullptr, *below = nullptr;
    for (const TEXT_LINE& line : lines) {
      // Text already stands at this height across the rule, so nothing is put there.
      if (line.box.top <= y && y < line.box.bottom && line.box.left < rule.x2 && rule.x1 < line.box.right) return;
      if (line.box.right <= rule.x1 || line.box.left >= rule.x2) continue;
      if (line.box.bottom <= y && (!above || line.box.bottom > above->box.bottom)) above = &line;
      if (line.box.top > y && (!below || line.box.top < below->box.top)) below = &line;
    }
    // The line above has the first say. The one below is tried if that is missing or does not fit.
    for (const TEXT_LINE* line : {above, below}) {
      // make_room comes last because it changes the zone, which must not happen for a line that
      // fails the other test.
      if (!line || !stands_in_cells(rule, *line) || !make_room(rule, *line)) continue;
      insert(rule, *line, line == above);
      return rules.add_role(rule, RULE_IS_LEADER);
    }
  }

 private:
  // From the middle of one dash to that of the next.
  static f64 step_of(const LEADER_RULE& rule) {
    // Needs at least two strokes. From 100 to 520 with 11 strokes of 20 pixels, the step is (420 -
    // 20) / 10 = 40.
    return static_cast<f64>(rule.x2 - rule.x1 - rule.stroke_size) / (rule.stroke_count - 1);
  }

  // Whether a dash stands in every second cell of that text.
  bool stands_in_cells(const LEADER_RULE& rule, const TEXT_LINE& line) const {
    // One line may have too few letters to show a pitch, so its neighbours in the text are
    // measured with it.
    constexpr i32 AROUND = 150;  // letters
    constexpr f64 SAME = 0.05;
    const std::span<const LETTER> letters = letters_.letters();
    const i32 from = std::max(line.first - AROUND, 0), to = std::min(line.last + AROUND, letters_.Count());
    const f64 pitch = pitch_of(letters.subspan(from, to - from));
    // At a pitch of 20, steps from 38 to 42 will do.
    return pitch > 0 && std::abs(step_of(rule) - 2 * pitch) <= SAME * 2 * pitch;
  }

  // The zone of the line grows by the row, where no other one is.
  bool make_room(const LEADER_RULE& rule, const TEXT_LINE& line) {
    const i32 zone = letters_.letters()[line.first].zone;
    if (zone >= page_.OCRZoneCount() || page_.OCRZone(zone).type != WT_FLOW) return false;
    const tagRECT row = box_of(rule);
    return page_.OCRZone(zone).RectInZone(row) || page_.AddOCRZoneRect(zone, row);
  }

  static tagRECT box_of(const LEADER_RULE& rule) {
    constexpr i32 HALF = 3;  // pixels, of the thickness
    return {rule.x1, std::min(rule.y1, rule.y2) - HALF, rule.x2, std::max(rule.y1, rule.y2) + HALF};
  }

  void insert(const LEADER_RULE& rule, const TEXT_LINE& line, bool is_behind) {
    const tagRECT box = box_of(rule);
    // A copy, which gives the dash the zone and looks of its line; what belongs to the single
    // letter is set anew below.
    LETTER dash = letters_.letters()[line.first];
    dash.top = static_cast<u16>(std::max(box.top, 0)), dash.height = static_cast<u16>(box.height());
    dash.width = rule.stroke_size;
    // A dash stands above the baseline, so the baseline is put a quarter of the size below the
    // rule.
    dash.baseline = static_cast<i16>((rule.y1 + rule.y2) / 2 + dash.size / 4);
    dash.code = '-', dash.alternatives = 0, dash.marks = dash.marks & MARK_DIRECTION, dash.line_start = 0;
    std::vector<LETTER> row;
    for (i32 i = 0; i < rule.stroke_count; ++i) {
      if (i > 0) {
        row.back().marks |= MARK_WORD_END;
        LETTER space = dash;
        space.code = SPACE_CODE, space.spaces = 1;
        space.left = static_cast<u16>(right_of(row.back())), space.width = rule.stroke_gap;
        row.push_back(space);
      }
      // Reckoned from the start of the rule each time, so that rounding errors do not add up along
      // the row.
      dash.left = static_cast<u16>(rule.x1 + std::lround(i * step_of(rule)));
      row.push_back(dash);
    }
    row.front().line_start = 1;
    row.back().marks |= MARK_LINE_END | MARK_WORD_END;
    if (is_behind) {
      // The row becomes the end of what this line ended, so the end marks move to its last dash,
      // and the line keeps those of a plain line end. This must be done before the inserting,
      // which moves letters.
      LETTER& before = letters_.letters()[line.last];
      row.back().marks |= before.marks & MARK_ENDS;
      before.marks = static_cast<u16>((before.marks & ~MARK_ENDS) | MARK_LINE_END | MARK_WORD_END);
    }
    i32 at = is_behind ? line.last + 1 : line.first;
    for (const LETTER& letter : row) letters_.InsertLetter(at++, letter);
  }

  CPage& page_;
  CLetterCont& letters_;
};

}  // namespace

void put_typed_rows(CPage& page, LEADER_RULES& rules) {
  // Also keeps the divisor in step_of above zero.
  constexpr i32 FEWEST = 5;
  TypedRows rows(page);
  for (LEADER_RULE& rule : rules.all)
    if (rule.style == RULE_DASHED && !rule.role && rule.stroke_count >= FEWEST) rows.put(rule, rules);
}

}  // namespace zenk
