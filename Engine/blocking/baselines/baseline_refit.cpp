#include "Engine/blocking/baselines/baseline_refit.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/baselines/baseline_fit.h"
#include "Engine/blocking/baselines/xheights.h"

namespace zenk {
namespace {

constexpr f64 GOOD_BASELINE = 0.5;  // pixels that letters may stand off a neighbour's baseline
constexpr f64 OVERLAP = 0.75;       // of lines at one height, and of lines above each other
constexpr f64 NEAR = 3.5;           // line distances, to lines of other regions
constexpr i32 NO_LIMIT = 32767;
constexpr u32 ENOUGH_READINGS = 3;

i32 rounded(f64 value) { return static_cast<i32>(value + 0.5); }

bool at_one_height(const BK_LINE& line, const BK_LINE& other) {
  const f64 shared = std::min(other.bottom_offset, line.bottom_offset) - std::max(other.top_offset, line.top_offset);
  return shared > OVERLAP * line.height();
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
    const i32 weight = std::max(2 - choice->R, 1);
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

// The offset that the line would have with the other one's baseline; nothing where the distance of lines is unknown.
std::optional<f64> offset_from(const LINE_PLACE& place, const LINE_PLACE& partner) {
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

BASE_CURVE straight_curve(const BK_LINE& line, f64 offset) {
  BASE_CURVE curve;
  base_curve_set_single(curve, line.right, line.right * line.slope, offset);
  return curve;
}

struct PARTNER {
  LINE_PLACE place;
  i32 score = 0;
};

// Looks for the nearest good line among some, and says how well its baseline would suit.
class PARTNER_SEARCH {
 public:
  PARTNER_SEARCH(const LINE_PLACE& place, bool beside, i32 limit)
      : place_(place), line_(blocking_of(*place.record)), beside_(beside), nearest_(limit) {}

  void look_at(const POLY_REGN& region) {
    for (LINE_REC* record : region.lines) {
      const bool is_good = record->base_curve.curve_value < GOOD_BASELINE && !line_test_flags(*record, LINE_REC::REFIT);
      if (record == place_.record || !is_good) continue;
      const BK_LINE& other = blocking_of(*record);
      if (beside_ ? !at_one_height(line_, other) : !above_each_other(line_, other)) continue;
      const f64 distance = beside_ ? gap_to(other) : std::abs(other.bottom_offset - line_.bottom_offset);
      if (distance >= nearest_) continue;
      nearest_ = distance;
      found_ = {record, &region};
    }
  }
  std::optional<PARTNER> found() const {
    if (!found_.record) return {};
    const std::optional<f64> offset = offset_from(place_, found_);
    if (!offset) return {};
    return PARTNER{found_, baseline_votes(line_, straight_curve(line_, *offset))};
  }

 private:
  f64 gap_to(const BK_LINE& other) const {
    const i32 gap = other.left - line_.right;
    return gap >= 0 ? gap : line_.left - other.right;
  }

  const LINE_PLACE& place_;
  const BK_LINE& line_;
  const bool beside_;
  f64 nearest_;
  LINE_PLACE found_;
};

LINE_PLACE find_partner_line(const LINE_PLACE& place, std::span<POLY_REGN* const> regions) {
  const i32 own_score = baseline_votes(blocking_of(*place.record), place.record->base_curve);
  const i32 near = static_cast<i32>(NEAR * blocking_of(*place.region)->spacing);
  LINE_PLACE chosen;
  i32 score = own_score;
  // What has no say either way is only worth taking from beside the line.
  const auto take = [&](const PARTNER_SEARCH& search, i32 least_equal) {
    const std::optional<PARTNER> partner = search.found();
    if (!partner) return;
    if (partner->score > score || (partner->score == score && score >= least_equal && !chosen.record)) {
      chosen = partner->place;
      score = partner->score;
    }
  };

  PARTNER_SEARCH beside(place, true, NO_LIMIT), above(place, false, NO_LIMIT);
  beside.look_at(*place.region);
  take(beside, 0);
  above.look_at(*place.region);
  take(above, 1);
  PARTNER_SEARCH far_beside(place, true, near), far_above(place, false, near);
  for (const POLY_REGN* region : regions) {
    if (region->lines.size() > 1) far_beside.look_at(*region);
    far_above.look_at(*region);
  }
  take(far_beside, 1);
  take(far_above, 1);
  return chosen;
}

}  // namespace

void refit_flagged_lines(std::span<POLY_REGN* const> regions) {
  for (const POLY_REGN* region : regions)
    for (LINE_REC* record : region->lines) {
      if (!line_test_flags(*record, LINE_REC::REFIT)) continue;
      const LINE_PLACE place{record, region}, partner = find_partner_line(place, regions);
      if (!partner.record) continue;
      BK_LINE& line = blocking_of(*record);
      line.bottom_offset = *offset_from(place, partner);
      record->base_curve = straight_curve(line, line.bottom_offset);
      baseline_residual_mean(*record);
      apply_line_positions_to_line(*record);
    }
}

void refit_region_sublines(POLY_REGN& region, std::span<POLY_REGN* const> regions) {
  const BK_REGN& text = *blocking_of(region);
  for (LINE_REC* line = region.lines.front(); line; line = region.lines.get_next(line))
    if (!blocking_of(*line).baseboxes.empty()) fit_line_sublines(*line, text);
  refit_flagged_lines(regions);
}

}  // namespace zenk
