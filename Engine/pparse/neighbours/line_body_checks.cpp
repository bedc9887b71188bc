/*
 * Judges the body band of a clump by the clumps around it. A first pass over the grid lets
 * neighbours in the same rows vote, a second scores each body against what stands just above and
 * below it, and a strong vote then replaces that score. Both passes work on the rows from band_top
 * to band_bottom, which must be set beforehand; equal values mean that there is no body to judge.
 * Tiny dots borrow a body within the second pass, before they are scored. Dashes come last,
 * because they trust a neighbour by its finished line score.
 */
#include "Engine/pparse/neighbours/line_body_checks.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/neighbours/neighbour_views.h"
#include "Engine/pparse/records/parse_views.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

// Heights are alike up to the first ratio, near up to the second, and may be those of capitals up to the third.
constexpr f64 LIKE = 1.2, NEAR = 1.75, CAPITAL = 2.0;
constexpr i32 STRONG_VOTE = 6;  // stands above the line score

// The values index the two-element arrays of per-side totals, so LEFT must stay 0 and RIGHT 1.
enum SIDE { LEFT, RIGHT };

// The clump's own columns with the rows of its band. The height is 0 for a clump without a body.
I2BOX body_box(const CLUMP& clump) { return {clump.box.x0, clump.band_top, clump.box.x1, clump.band_bottom}; }
i32 body_height(const CLUMP& clump) { return clump.band_bottom - clump.band_top; }
i32 middle_x(const I2BOX& box) { return (box.x0 + box.x1) / 2; }
i32 middle_y(const I2BOX& box) { return (box.y0 + box.y1) / 2; }

// Where a clump stands: its centre, or the edge that reaches into the window.
i32 position_in(const NHOOD_WINDOW& window, const I2BOX& box) {
  // With a window from 100 to 200, a box from 40 to 120 has its centre at 80 and is placed at 120,
  // inside. A long clump thus still counts when just its end reaches in.
  const i32 centre = middle_x(box);
  if (centre < window.left) return box.x1;
  return centre > window.right ? box.x0 : centre;
}
bool lies_in(const NHOOD_WINDOW& window, i32 x) { return window.left <= x && x <= window.right; }

// Heights that differ from a body's by at most the ratio.
struct Heights {
  // Both bounds are rounded inwards, so that no height beyond the ratio gets in. A body of 21 with
  // ratio 1.2 gives 17.5 and 25.2, hence 18 to 25.
  i32 least, most;

  Heights(i32 body, f64 ratio)
      : least(static_cast<i32>(std::ceil(static_cast<f32>(body / ratio)))),
        most(static_cast<i32>(std::floor(dblmuldbl(body, ratio)))) {}
  bool has(i32 height) const { return least <= height && height <= most; }
};

// The mean body height of all that agree, by four; unknown for one alone.
struct MeanBody {
  // The count starts at one for the clump itself, so the sum must be started with that clump's own
  // body height.
  i32 sum, count = 1;

  void add(const CLUMP& clump) { sum += body_height(clump), ++count; }
  // Bodies of 20, 22 and 24 sum to 66 and give 66 / 12 = 5. Zero stands for unknown.
  i16 quarter() const { return count > 1 ? clamp_i16(sum / (4 * count)) : i16{0}; }
};

// --- The neighbours' vote ---

enum class Kind { like, taller, much_taller, beyond, inside, touching };
struct Vote {
  Kind kind;
  // Positive speaks for the body, negative against it, and 0 leaves the votes as they are.
  i32 value;
  bool half_size = true;  // at least half as high as the body
};

// A clump whose body is on trial.
class Candidate {
 public:
  // The body height is taken here once, while ask() reads the band's edges from the clump itself,
  // so the band must not change while a candidate is in use. The slack grows with both letter size
  // and resolution: a body of 50 at 300 dpi gets 2 + 3.6 = 5.6 pixels.
  Candidate(CLUMP& clump, i32 dpi)
      : clump_(clump),
        body_(body_height(clump)),
        slack_(dblmuldbl(body_, 0.04) + dblmuldbl(dpi, 0.012)),
        like_(body_, LIKE),
        capital_(body_, CAPITAL) {}

  // What a clump in the same rows says to it.
  Vote ask(const NHOOD_ENTRY& other) const {
    const I2BOX &box = other.box, &own = clump_.box;
    const i32 height = box.height();
    // Tops agree when the other's top is close to the band's or to the clump's own, since the band
    // may start elsewhere than the clump.
    const bool top_differs = far(box.y0 - clump_.band_top) && far(box.y0 - own.y0);
    const bool bottom_differs = far(box.y1 - own.y1);
    if (like_.has(height)) {
      // A clump of like height objects only if top, bottom and baseline all disagree. One
      // agreement is enough for the full 3 in favour.
      const bool differs = top_differs && bottom_differs && static_cast<f32>(baseline_distance(*other.clump)) >= slack_;
      return {Kind::like, differs ? -3 : 3};
    }
    // Clumps of another height may also agree with the lower edge of the band, not just with the
    // clump's own bottom.
    const bool all_differs = top_differs && bottom_differs && far(box.y1 - clump_.band_bottom);
    if (height > body_) {
      // For a body of 20, heights from 17 to 24 are alike, up to 40 may be capitals, and from 41
      // on they speak against it.
      if (height > capital_.most) return {Kind::much_taller, -1};
      return {Kind::taller, all_differs ? -2 : 2};
    }
    const bool half_size = 2 * height >= body_;
    // From here on the other is lower than the body. This is how far it sticks out of the band,
    // above or below, whichever is more.
    const i32 beyond = std::max(box.y1 - clump_.band_bottom, clump_.band_top - box.y0);
    if (static_cast<f32>(beyond) > slack_) return {Kind::beyond, -1, half_size};
    if (!all_differs) return {Kind::touching, half_size ? 2 : 1, half_size};
    // Against a body of 120, a height of 8 gives 15 * 8 = 120 and is neutral, while 7 gives 105
    // and counts as dirt. From 20 pixels on a fortieth of the body is enough.
    const i32 least_share = height < 20 ? 15 : 40;  // lower ones are dirt
    return {Kind::inside, least_share * height >= body_ ? 0 : -1, half_size};
  }

 private:
  bool far(i32 distance) const { return static_cast<f32>(std::abs(distance)) >= slack_; }
  // How far the lower one's baseline lies below the other's bottom. What passed for a letter may have a descender.
  i32 baseline_distance(CLUMP& other) const {
    // Rows count downwards, so the larger y1 is the lower one; on a tie it is the clump on trial.
    // The result may be negative, which stays below the slack and so counts as agreement.
    const bool own_is_lower = other.box.y1 <= clump_.box.y1;
    CLUMP &lower = own_is_lower ? clump_ : other, &upper = own_is_lower ? other : clump_;
    return clump_test_flags(lower, CLUMP::LETTER_LIKE) ? 0 : clump_robust_bottom(lower) - upper.box.y1;
  }

  CLUMP& clump_;
  i32 body_;
  f32 slack_;  // pixels
  Heights like_, capital_;
};

// A kind has two colours where ask() can give it two different values; the others have one fixed
// direction.
ViewColour colour_of(const Vote& vote) {
  switch (vote.kind) {
    case Kind::like:
      return vote.value > 0 ? ViewColour::green : ViewColour::red;
    case Kind::taller:
      return vote.value > 0 ? ViewColour::cyan : ViewColour::pink;
    case Kind::much_taller:
      return ViewColour::violet;
    case Kind::beyond:
      return ViewColour::orange;
    case Kind::inside:
      return vote.value < 0 ? ViewColour::brown : ViewColour::yellow;
    case Kind::touching:
      return ViewColour::blue;
  }
  return ViewColour::none;
}

// Two tests for a body with many small clumps beside it: whether they are letters of its own line after all.

constexpr f64 LARGEST_INCHES = 3.0;
// At 300 dpi this means a longer side of more than 900 pixels. Both tests below turn such clumps
// down at once.
bool is_large(const CLUMP& clump, i32 dpi) {
  return static_cast<f32>(std::max(clump.box.width(), clump.box.height())) > dblmuldbl(dpi, LARGEST_INCHES);
}

// An initial: small letters, of `inner_height`, follow on its right, and next to none precede it.
bool small_run_on_right(const NHOOD_GRAPH& graph, const CLUMP& clump, i32 inner_height) {
  // Nearness is weighed in units of the small letters' height, so the result does not depend on
  // the size of the initial.
  if (is_large(clump, graph.dpi)) return false;
  const I2BOX body = body_box(clump);
  const NHOOD_WINDOW window = nhood_search_window(graph, body, graph.search_x, 0);
  i32 near[2] = {};
  for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
    const I2BOX& box = other.box;
    const i32 x = position_in(window, box);
    if (box.y0 >= body.y1 || box.y1 <= body.y0 || !lies_in(window, x) || other.clump == &clump) return;
    const SIDE side = x < middle_x(body) ? LEFT : RIGHT;
    const i32 gap = side == LEFT ? body.x0 - box.x1 : box.x0 - body.x1;
    // A clump within one inner height counts twice, within two once. With 12 pixels, a gap of 10
    // adds 2, one of 20 adds 1 and one of 30 nothing. Overlapping clumps have a negative gap and
    // count twice.
    near[side] += (gap <= 2 * inner_height) + (gap <= inner_height);
  });
  // One point on the left needs at least six on the right. The right must also weigh enough for
  // the clump's size: with small letters of 12 beside a clump 100 high, two points give 24, not
  // above 25, and three give 36.
  return static_cast<f32>(near[LEFT]) < dblmuldbl(near[RIGHT], 0.2) &&
         static_cast<f32>(near[RIGHT] * inner_height) > dblmuldbl(clump.box.height(), 0.25);
}

// Several clumps fill exactly the same rows.
bool body_row_aligned(const NHOOD_GRAPH& graph, const CLUMP& clump) {
  if (is_large(clump, graph.dpi)) return false;
  constexpr f64 REACH = 6.0;
  constexpr i32 ENOUGH = 5;
  const I2BOX body = body_box(clump);
  // A body of 80 allows 10 pixels at top and bottom alike. Below 8 pixels the slack is 0 and the
  // rows must match exactly.
  const i32 slack = body.height() / 8;
  i32 count = 0;
  for_each_entry(graph, nhood_search_window(graph, body, REACH, 0), [&](const NHOOD_ENTRY& other) {
    count +=
        std::abs(other.box.y0 - body.y0) <= slack && std::abs(other.box.y1 - body.y1) <= slack && other.clump != &clump;
    // The sixth match settles the answer, so there is nothing more to count.
    return count <= ENOUGH;
  });
  return count > ENOUGH;
}

// --- Dots ---

bool is_bare_dot(const CLUMP& clump) {
  constexpr i32 LEAST = 2, LARGEST = 6;  // pixels
  const i32 width = clump.box.width(), height = clump.box.height();
  // Without a body of its own, and neither a speck nor a stroke: 3 by 5 pixels passes, 1 by 4 does
  // not.
  return clump.band_top == clump.band_bottom && std::min(width, height) >= LEAST && std::max(width, height) <= LARGEST;
}

// A dot on the baseline between two letters takes the body of the one on its right.
void dot_body_from_neighbours(const NHOOD_GRAPH& graph, CLUMP& dot) {
  // Distances here are fractions of an inch, and the clamp keeps them usable at odd resolutions.
  // At 300 dpi bottoms must agree within 2 pixels, and the left letter must be 21 to 36 high and 4
  // to 24 wide.
  const i32 inch = std::clamp(graph.dpi, 200, 600);
  const I2BOX& box = dot.box;
  const i32 top = box.y0 - inch / 6, bottom = box.y1 + inch / 6;
  const auto level = [inch](const I2BOX& a, const I2BOX& b) { return std::abs(a.y1 - b.y1) < inch / 100; };

  const NHOOD_ENTRY own = entry_of(dot);
  const NHOOD_ENTRY* left = nhood_nearest_sideways(graph, own, true, box.x0 - inch / 5, box.x0, top, bottom);
  if (!left || !level(left->box, box)) return;
  const i32 height = left->box.height(), width = left->box.width();
  const bool letter_size = inch / 15 < height && height < inch / 8 && inch / 100 < width && width < inch / 12;
  if (!letter_size) return;

  const NHOOD_ENTRY* next = nhood_nearest_sideways(graph, own, true, box.x1, box.x1 + inch / 2, top, bottom);
  if (!next || !level(left->box, next->box) || std::abs(height - next->box.height()) >= inch / 60) return;
  const CLUMP* right = next->clump;
  // A neighbour without a body has none to lend, and the dot stays as it was.
  if (body_height(*right) == 0) return;
  dot.band_top = right->band_top;
  dot.band_bottom = right->band_bottom;
  dot.quarter_height = right->quarter_height;
}

// --- Dashes ---

bool may_be_dash(const I2BOX& box, i32 dpi) {
  // At 300 dpi a stroke of 30 by 10 passes, one of 30 by 11 is too thick, and one wider than 150
  // is too long.
  constexpr i32 FLAT = 3, LONGEST = 2;  // half an inch
  return box.width() >= FLAT * box.height() && LONGEST * box.width() <= dpi;
}

// A stroke half-way up between two letters belongs to their line. It may be a whole character, too.
void dash_from_neighbours(const NHOOD_GRAPH& graph, CLUMP& dash) {
  constexpr i32 LEAST_SCORE = 2;  // of text
  const I2BOX& box = dash.box;
  // One and a half widths, used both sideways and up and down from the stroke's middle. A stroke
  // 30 wide looks 45 pixels each way.
  const i32 reach = 3 * box.width() / 2, middle = middle_y(box);
  const auto find_letter = [&](i32 from, i32 to) -> const CLUMP* {
    const NHOOD_ENTRY* letter =
        nhood_nearest_sideways(graph, entry_of(dash), true, from, to, middle - reach, middle + reach);
    if (!letter || letter->clump->line_score < LEAST_SCORE) return nullptr;
    const i32 margin = letter->box.height() / 5;
    // The stroke must lie clear of the letter's upper and lower fifth. Beside a letter from 100 to
    // 150 its top must be below 110 and its bottom above 140, which keeps out underlines and
    // accents.
    return letter->box.y0 + margin < box.y0 && box.y1 < letter->box.y1 - margin ? letter->clump : nullptr;
  };
  const CLUMP* left = find_letter(box.x0, box.x0 - reach);
  const CLUMP* right = left ? find_letter(box.x1, box.x1 + reach) : nullptr;
  if (!right) return;
  // The sum of both heights less the lower one is the higher one.
  const i32 lower = std::min(left->box.height(), right->box.height()),
            higher = left->box.height() + right->box.height() - lower;
  // Letters of 20 and 30 are close enough, as 40 is not less than 30, and they allow a stroke of
  // up to 60 pixels.
  if (2 * lower < higher || box.width() > 2 * higher) return;
  dash.band_top = left->band_top;
  dash.band_bottom = left->band_bottom;
  dash.quarter_height = left->quarter_height;
  // The weaker of the two scores, so that the dash is not surer of its line than either letter.
  dash.line_score = std::min(left->line_score, right->line_score);
  clump_set_class(dash, 1);  // as clear as a letter
}

// --- Lines above and below ---

// Whether a line of like clumps stands on one side of the body. Something larger there rules it out.
struct OtherLine {
  bool near = false, far = false, blocked = false;

  // Evaluated after the whole walk, so a large clump blocks the side no matter when it was met.
  // The far flag comes only together with the near one.
  u32 flags(u32 near_flag, u32 far_flag) const {
    if (blocked || !near) return 0;
    return far ? near_flag | far_flag : near_flag;
  }
};

}  // namespace

void nhood_check_lines(NHOOD_GRAPH& graph) {
  for_each_clump(graph, [&graph](CLUMP& clump) {
    line_vote_neighbours(graph, clump);
    return !engine_state().cancelled();
  });
  for_each_clump(graph, [&graph](CLUMP& clump) {
    // Must come before the check, which passes over clumps without a body: the borrowed one lets
    // the dot be scored.
    if (is_bare_dot(clump)) dot_body_from_neighbours(graph, clump);
    line_greenbelt_check(graph, clump);
    // A vote of -7 overrides a score of 4, whereas a vote of 5 leaves it alone.
    if (std::abs(clump.line_vote) >= STRONG_VOTE) clump.line_score = clump.line_vote;
    return !engine_state().cancelled();
  });
  // Runs after the loop above, as a dash needs the line scores of the letters on both its sides,
  // whatever their place in the grid.
  for (const NHOOD_ENTRY& entry : graph.entries)
    if (entry.clump && may_be_dash(entry.box, graph.dpi)) dash_from_neighbours(graph, *entry.clump);
}

void line_vote_neighbours(const NHOOD_GRAPH& graph, CLUMP& clump, ParseView* view) {
  const I2BOX body = body_box(clump);
  const i32 height = body.height();
  // Without a body there is nothing to vote on. The vote is cleared so that no older one can pass
  // for strong later.
  if (height == 0) {
    clump.line_vote = 0;
    return;
  }
  struct {
    i32 votes = 0, penalty = 0, inner = 0;
  } sides[2];
  i32 small = 0;  // balance of low clumps against letters
  i32 inner_height = 0;
  bool like_ones = false;
  MeanBody mean{.sum = height};

  const Candidate candidate(clump, graph.dpi);
  const i32 middle = middle_x(clump.box);
  const i32 margin = static_cast<i32>(dblmuldbl(height, 0.25));
  const f32 most_of_body = dblmuldbl(static_cast<f64>(height) * body.width(), 0.8);
  // A clump over four fifths of the body's area lies on it, not beside it, and gets no vote. The
  // product is formed in 64 bits because large boxes could overflow 32.
  const auto covers_body = [&](const I2BOX& box) {
    return static_cast<f32>(i64{body.h_overlap(box)} * body.v_overlap(box)) >= most_of_body && body.overlaps(box);
  };
  const NHOOD_WINDOW window = nhood_search_window(graph, body, graph.search_x, 0);
  for_each_entry(graph, window, [&](const NHOOD_ENTRY& other) {
    const I2BOX& box = other.box;
    const i32 x = position_in(window, box);
    auto& side = sides[x > middle ? RIGHT : LEFT];
    const i32 y = middle_y(box);
    // Centres just outside the body suggest that its edges cut through other things. For a body
    // from 100 to 140 these are 90 to 99 and 141 to 150.
    const bool at_edge = (body.y0 - margin <= y && y < body.y0) || (body.y1 < y && y <= body.y1 + margin);
    // Noted before the filter below, so clumps without a vote add to it as well. It takes effect
    // only if small clumps prevail.
    if (at_edge) side.penalty -= 5;

    if (box.y0 >= body.y1 || box.y1 <= body.y0 || !lies_in(window, x) || covers_body(box) || other.clump == &clump)
      return show(view, other, at_edge ? ViewColour::black : ViewColour::grey);
    const Vote vote = candidate.ask(other);
    show(view, other, at_edge ? ViewColour::black : colour_of(vote));
    side.votes += vote.value;
    if (vote.value > 0) mean.add(*other.clump);
    switch (vote.kind) {
      case Kind::like:
        like_ones = true;
        small -= 2;
        break;
      case Kind::taller:
        like_ones = true;
        small -= 3;
        break;
      case Kind::much_taller:
        break;
      case Kind::inside:
        // Counted by side, with the heights summed over both, to get the mean height of what lies
        // inside the body.
        ++side.inner;
        inner_height += box.height();
        [[fallthrough]];
      case Kind::beyond:
      case Kind::touching:
        if (vote.half_size) {
          like_ones = true;
          // Takes off one for a touching clump and nothing for the other two kinds.
          small -= vote.kind == Kind::touching;
        } else {
          ++small;
        }
    }
  });

  i32 left = sides[LEFT].votes, right = sides[RIGHT].votes;
  // Five low clumps and one like letter give 5 - 2 = 3, just enough; a second letter would bring
  // it down to 1.
  if (small >= 3) {
    // Mostly small things beside it, as in pictures: they speak against it, unless they are the letters of its line.
    const i32 inner_left = sides[LEFT].inner, inner_right = sides[RIGHT].inner;
    // With nothing inside the mean is 0, which passes for dirt below and spares the two costlier
    // tests.
    const i32 mean_inner = inner_left + inner_right > 0 ? inner_height / (inner_left + inner_right) : 0;
    const bool more_on_right = right > left || inner_right > inner_left;
    const bool dirt = mean_inner <= 10;
    if (!dirt && ((!like_ones && more_on_right && small_run_on_right(graph, clump, mean_inner)) ||
                  (height > graph.dpi / 6 && body_row_aligned(graph, clump)))) {
      // The small letters now count for the body, credited to the opposite side, and the penalty,
      // which is never positive, is turned into a gain. A left vote of 0 with penalty -5 and four
      // inner clumps on the right becomes 0 + 4 + 5 = 9.
      left += inner_right - sides[LEFT].penalty;
      right += inner_left - sides[RIGHT].penalty;
    } else {
      left += sides[LEFT].penalty - (dirt ? 0 : inner_left);
      right += sides[RIGHT].penalty - (dirt ? 0 : inner_right);
    }
  }
  // One side's no leaves it to the other, and so does its silence, which makes the other count for both.
  i32 vote = left + right;
  // Sides of -3 and 5 give 5, -3 and 0 give 0, -3 and -2 give -5, and 0 and 4 give 8.
  if (left < 0 && right >= 0) vote = right;
  if (right < 0 && left >= 0) vote = left;
  if (left >= 0 && right >= 0 && (left == 0 || right == 0)) vote *= 2;
  clump.line_vote = clamp_i16(vote);
  clump.quarter_height = mean.quarter();
}

void line_greenbelt_check(const NHOOD_GRAPH& graph, CLUMP& clump, ParseView* view) {
  const I2BOX body = body_box(clump);
  const i32 height = body.height();
  if (height == 0) return;
  const NHOOD_WINDOW window = nhood_search_window(graph, body, graph.search_x, graph.search_y);
  const Heights like_heights(height, LIKE), near_heights(height, NEAR);
  // The belt is a share of the window's height, whereas the two limits below follow the height of
  // the body.
  const f32 belt = dblmuldbl(window.window_height, graph.greenbelt);
  const f32 well_apart = dblmuldbl(height, graph.search_narrow), centred = dblmuldbl(LIKE - 1.0, height);
  const i32 middle = middle_x(clump.box), body_middle = middle_y(body);
  i32 scores[2] = {};
  MeanBody mean{.sum = height};
  OtherLine above, below;
  const NHOOD_WINDOW rows = nhood_narrowed(graph, window, Axis::Y, window.top, window.bottom);
  for_each_entry(graph, rows, [&](const NHOOD_ENTRY& other) {
    const I2BOX& box = other.box;
    const i32 x = position_in(window, box), y = middle_y(box);
    if (!lies_in(window, x) || y < window.top || y > window.bottom || other.clump == &clump)
      return show(view, other, ViewColour::grey);
    i32& score = scores[x > middle ? RIGHT : LEFT];
    const bool like = like_heights.has(box.height());
    // Measured from the other's centre: for a body from 100 to 140, centres at 90 and 150 are both
    // 10 away, and one at 120 is at 0.
    const i32 distance = y < body.y0 ? body.y0 - y : std::max(y - body.y1, 0);  // from the body
    // Clumps centred within the body land in `below` too, but leave no trace there, as its fields
    // change only at a distance above 0.
    OtherLine& line = y < body.y0 ? above : below;
    ViewColour colour = ViewColour::orange;
    // The belt around a true body should be empty. A clump of like height there weighs most, since
    // it hints that the band misses its real line.
    if (distance > 0 && static_cast<f32>(distance) < belt) {
      score -= like ? 3 : 1;
      colour = ViewColour::red;
    } else if (near_heights.has(box.height())) {
      const bool in_line = like && static_cast<f32>(std::abs(body_middle - y)) < centred;
      score += in_line ? 2 : 1;
      colour = in_line ? ViewColour::green : ViewColour::cyan;
      if (distance == 0) {
        // Only clumps centred in the body's rows shape the mean; those of other lines may have
        // another size.
        mean.add(*other.clump);
      } else {
        line.near = true;
        line.far |= like && static_cast<f32>(distance) > well_apart;
      }
    }
    if (box.height() > near_heights.most) {
      // Comes on top of the belt's deduction, so a tall clump centred in the belt costs 2 and one
      // elsewhere costs 1.
      --score;
      line.blocked |= distance > 0;
      colour = ViewColour::violet;
    }
    show(view, other, colour);
  });
  const i32 left = scores[LEFT], right = scores[RIGHT];
  // Sides of one sign add up, with 0 taken as positive; otherwise the better one stands, as at a
  // line's end. So -4 and -1 give -5, while -4 and 3 give 3.
  clump.line_score = clamp_i16((left < 0) == (right < 0) ? left + right : std::max(left, right));
  clump_set_flags(clump, above.flags(CLUMP::LIKE_LINE_ABOVE, CLUMP::LIKE_LINE_FAR_ABOVE) |
                             below.flags(CLUMP::LIKE_LINE_BELOW, CLUMP::LIKE_LINE_FAR_BELOW));
  // Replaces the mean from the neighbours' vote, so this check has to run after it.
  clump.quarter_height = mean.quarter();
}

}  // namespace zenk
