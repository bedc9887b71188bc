#include "Engine/blocking/baselines/baseline_refit.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/baselines/baseline_fit.h"
#include "Engine/blocking/baselines/letter_levels.h"
#include "Engine/blocking/baselines/subline_groups.h"
#include "Engine/blocking/baselines/xheights.h"

namespace zenk {
namespace {

constexpr f64 GOOD_BASELINE = 0.5;  // pixels that letters may stand off a neighbour's baseline
constexpr f64 ONE_HEIGHT = 0.6;     // of a line's height; a lone "p" hangs a third below the others
constexpr f64 OVERLAP = 0.75;       // of the widths of lines above each other
constexpr f64 NEAR = 3.5;           // line distances, to lines of other regions
constexpr f64 FAR = 15;             // heights, to what stands in the row of a lone letter
constexpr i32 NO_LIMIT = 32767;
constexpr u32 ENOUGH_READINGS = 3;

bool at_one_height(const BK_LINE& line, const BK_LINE& other) {
  const f64 shared = std::min(other.bottom_offset, line.bottom_offset) - std::max(other.top_offset, line.top_offset);
  return shared > ONE_HEIGHT * line.height();
}
bool above_each_other(const BK_LINE& line, const BK_LINE& other) {
  return std::min(line.right, other.right) - std::max(line.left, other.left) > OVERLAP * line.width();
}

// --- Votes ---

// What the readings of a letter say to its place: above 0 most fit there.
f64 vote_of_letter(const LETTER_REC& letter, const REFERENCE_LINES& lines) {
  const bool is_within = lines.descender >= letter.box.y1 && lines.cap <= letter.box.y0;
  if (is_within && static_cast<u32>(letter.candidates.size()) > ENOUGH_READINGS) return 0;
  f64 vote = 0;
  for (const CHOICE* choice : letter.candidates) {
    if (choice->test(CHOICE::Rej | CHOICE::Dup)) continue;
    const i32 weight = std::max(2 - choice->rank, 1);
    vote += choice_position_misfit(*choice, letter, true, lines) ? -weight : weight;
  }
  return vote;
}

i32 baseline_votes(const BK_LINE& line, const BASE_CURVE& curve) {
  i32 votes = 0;
  for (const LineGapRecord* piece : line.baseboxes) {
    const CLUMP& clump = *piece->clump;
    const LETTER_REC* letter = letter_first_main(clump.letters);
    if (!letter) continue;
    const i32 base = rounded(base_curve_y_at(curve, (letter->box.x0 + letter->box.x1) / 2));
    const i32 shift = base - clump.baseline;
    const f64 vote =
        vote_of_letter(*letter, {clump.cap_line + shift, clump.x_line + shift, base, clump.descender_line + shift});
    votes += vote > 0 ? 1 : vote < 0 ? -1 : 0;
  }
  return votes;
}

// --- Partners ---

struct LINE_PLACE {
  LINE_REC* record = nullptr;
  const POLY_REGN* region = nullptr;
};

std::optional<f64> offset_by_partner(const LINE_PLACE& place, const LINE_PLACE& partner) {
  const BK_LINE &line = blocking_of(*place.record), &other = blocking_of(*partner.record);
  const BASE_CURVE& curve = partner.record->base_curve;
  if (at_one_height(line, other)) {
    const i32 x = other.left > line.right ? other.left : other.right;
    return base_curve_y_at(curve, x) - x * line.slope;
  }
  const i32 middle = (line.left + line.right) / 2;
  const f64 offset = base_curve_y_at(curve, middle) - middle * line.slope;
  const POLY_REGN& with_spacing = place.region->lines.size() < 2 ? *partner.region : *place.region;
  const f64 spacing = blocking_of(with_spacing)->spacing;
  if (spacing <= 0) return {};
  return offset - std::round((offset - line.bottom_offset) / spacing) * spacing;
}

// The offset that the line would have with the other one's baseline; nothing where the distance of lines is unknown, or
// where it would leave the line's letters: in a table with empty cells lines may be two rows apart.
std::optional<f64> offset_from(const LINE_PLACE& place, const LINE_PLACE& partner) {
  const BK_LINE& line = blocking_of(*place.record);
  const std::optional<f64> offset = offset_by_partner(place, partner);
  return offset && 2 * std::abs(*offset - line.bottom_offset) <= line.height() ? offset : std::nullopt;
}

BASE_CURVE straight_curve(const BK_LINE& line, f64 offset) {
  BASE_CURVE curve;
  base_curve_set_single(curve, line.right, line.right * line.slope, offset);
  return curve;
}

// The mean distance from the baseline of the letters that should stand on it: what hangs below it, as a "g", says
// nothing against it.
f64 baseline_error(const LINE_REC& record) {
  f64 sum = 0;
  i32 standing = 0;
  for (const LineGapRecord* letter : blocking_of(record).baseboxes)
    if (letter->piece_state == ON_BASELINE) sum += std::abs(letter->residual), ++standing;
  return standing ? sum / standing : record.base_curve.curve_value;
}

// Lines whose baselines can be taken, by their height on the page. Built once: a refitted line never becomes one.
class GOOD_LINES {
 public:
  void add(LINE_REC& record, const POLY_REGN& region) {
    if (!line_test_flags(record, LINE_REC::REFIT)) add_if_level(record, region);
  }
  void add_if_level(LINE_REC& record, const POLY_REGN& region) {
    if (baseline_error(record) >= GOOD_BASELINE) return;
    places_.push_back({&record, &region});
    tallest_ = std::max(tallest_, blocking_of(record).height());
  }
  void sort() { std::ranges::stable_sort(places_, {}, bottom_of); }

  // The nearest one at the line's height, less than `limit` pixels beside it.
  LINE_PLACE beside(const BK_LINE& line, f64 limit) const {
    LINE_PLACE found;
    f64 nearest = limit;
    for (auto at = std::ranges::lower_bound(places_, line.top_offset, {}, bottom_of);
         at != places_.end() && bottom_of(*at) <= line.bottom_offset + tallest_; ++at) {
      const BK_LINE& other = blocking_of(*at->record);
      const f64 gap = other.left >= line.right ? other.left - line.right : line.left - other.right;
      if (gap < nearest && at_one_height(line, other)) nearest = gap, found = *at;
    }
    return found;
  }
  // The nearest one above or below it, less than `limit` pixels away.
  LINE_PLACE above_or_below(const BK_LINE& line, f64 limit) const {
    auto down = std::ranges::lower_bound(places_, line.bottom_offset, {}, bottom_of), up = down;
    for (;;) {
      const f64 to_lower = down == places_.end() ? limit : bottom_of(*down) - line.bottom_offset;
      const f64 to_upper = up == places_.begin() ? limit : line.bottom_offset - bottom_of(up[-1]);
      const bool any_left = std::min(to_lower, to_upper) < limit;  // none for a line whose fit is no number
      if (!any_left) return {};
      const LINE_PLACE& next = to_lower < to_upper ? *down++ : *--up;
      if (above_each_other(line, blocking_of(*next.record))) return next;
    }
  }

 private:
  static f64 bottom_of(const LINE_PLACE& place) { return blocking_of(*place.record).bottom_offset; }

  std::vector<LINE_PLACE> places_;
  f64 tallest_ = 0;
};

struct LINES_AROUND {
  const GOOD_LINES &of_region, &of_page;
  const GOOD_LINES& of_longer_regions;  // with more than one line
  const GOOD_LINES& short_words;        // whose lines are not trusted by themselves
};

// How well the partner's baseline would suit the line; nothing where it cannot be told.
std::optional<i32> partner_score(const LINE_PLACE& place, const LINE_PLACE& partner) {
  const std::optional<f64> offset = partner.record ? offset_from(place, partner) : std::nullopt;
  if (!offset) return {};
  const BK_LINE& line = blocking_of(*place.record);
  return baseline_votes(line, straight_curve(line, *offset));
}

LINE_PLACE find_partner_line(const LINE_PLACE& place, const LINES_AROUND& lines) {
  const BK_LINE& line = blocking_of(*place.record);
  LINE_PLACE chosen;
  i32 score = baseline_votes(line, place.record->base_curve);
  // What has no say either way is only worth taking from beside the line.
  const auto look_at = [&](const LINE_PLACE& partner, i32 least_equal) {
    const std::optional<i32> votes = partner_score(place, partner);
    if (!votes || *votes < score || (*votes == score && (score < least_equal || chosen.record))) return;
    chosen = partner;
    score = *votes;
  };
  look_at(lines.of_region.beside(line, NO_LIMIT), 0);
  look_at(lines.of_region.above_or_below(line, NO_LIMIT), 1);
  const f64 near = NEAR * blocking_of(*place.region)->spacing;
  // A lone letter, as the "g" of a weight, cannot tell whether it hangs below its line. In a table it may have nothing
  // but figures beside it.
  const bool is_alone = line.baseboxes.size() == 1;
  look_at(lines.of_longer_regions.beside(line, near), is_alone ? 0 : 1);
  look_at(lines.of_page.above_or_below(line, near), 1);
  if (!chosen.record && is_alone) look_at(lines.short_words.beside(line, FAR * line.height()), 0);
  return chosen;
}

}  // namespace

void refit_flagged_lines(std::span<POLY_REGN* const> regions) {
  GOOD_LINES of_page, of_longer_regions, short_words;
  for (const POLY_REGN* region : regions)
    for (LINE_REC* line : region->lines) {
      of_page.add(*line, *region);
      if (region->lines.size() > 1) of_longer_regions.add(*line, *region);
      const bool is_word = blocking_of(*line).baseboxes.size() > 1;
      if (is_word && line_test_flags(*line, LINE_REC::REFIT)) short_words.add_if_level(*line, *region);
    }
  of_page.sort();
  of_longer_regions.sort();
  short_words.sort();

  for (const POLY_REGN* region : regions) {
    GOOD_LINES of_region;
    for (LINE_REC* line : region->lines) of_region.add(*line, *region);
    of_region.sort();
    for (LINE_REC* record : region->lines) {
      if (!line_test_flags(*record, LINE_REC::REFIT)) continue;
      const LINE_PLACE place{record, region},
          partner = find_partner_line(place, {of_region, of_page, of_longer_regions, short_words});
      if (!partner.record) continue;
      BK_LINE& line = blocking_of(*record);
      line.bottom_offset = *offset_from(place, partner);
      record->base_curve = straight_curve(line, line.bottom_offset);
      baseline_residual_mean(*record);
      apply_line_positions_to_line(*record);
    }
  }
}

void refit_region_sublines(POLY_REGN& region) {
  constexpr int ENOUGH_LETTERS = 8;
  const BK_REGN& text = *blocking_of(region);
  for (LINE_REC* line = region.lines.front(); line; line = region.lines.get_next(line)) {
    if (blocking_of(*line).baseboxes.size() < ENOUGH_LETTERS) continue;
    fit_line_sublines(*line, text);
    apply_line_positions_to_line(*line);
  }
}

}  // namespace zenk
