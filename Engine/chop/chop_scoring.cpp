/*
 * Measures chop points and the cuts between them, and turns the measures into costs, values and
 * model scores. chop_pt_tangents has to run first, as turns, depths, the shape feature and the
 * quality factor all read the arriving and leaving vectors it fills. Chains are followed over
 * partner and next_chop in turn, so these links must stand before scoring, and next_cost too where
 * no overhang is passed in. chop_pt_score looks the shape up in the process-wide model or, without
 * one, multiplies direction cost by quality. Chain and path costs also sum the partner costs kept
 * in the points.
 */
#include "Engine/chop/chop_scoring.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

constexpr int MAX_CUTS = 1000;  // chains that run in a circle end here

// The casts come before the products, so that these are formed in 64 bits.
constexpr i64 dot(I2COORD a, I2COORD b) { return static_cast<i64>(a.x) * b.x + static_cast<i64>(a.y) * b.y; }
// With y growing downwards, a positive result means that b turns to the right of a.
constexpr i64 cross(I2COORD a, I2COORD b) { return static_cast<i64>(a.x) * b.y - static_cast<i64>(a.y) * b.x; }

// To the nearest integer, held within 32 bits.
i32 rounded(f32 value) {
  // Held as f64 because f32 cannot represent this limit: it would round up to 2^31, and a value
  // clamped to that would overflow in the cast.
  constexpr f64 MOST = std::numeric_limits<i32>::max();
  return static_cast<i32>(std::clamp(static_cast<f64>(value) + 0.5, -MOST, MOST));
}

f32 corner_turn(const CHOP_PT& chop) { return turn_measure(chop.arriving, chop.leaving); }

// How deep the corner cuts into the ink, in pixels of the shorter side.
i32 corner_depth(const CHOP_PT& chop) {
  // y grows downwards, so for direction -1 the outline should come up to the point and go down
  // from it. Arriving (0,-6) and leaving (1,4) give min(6,4) = 4. An arm that runs the other way
  // makes the depth negative.
  return chop.direction == -1 ? std::min<i32>(-chop.arriving.y, chop.leaving.y)
                              : std::min<i32>(chop.arriving.y, -chop.leaving.y);
}

// A cut edge that turns back into the ink it comes from would leave a spike.
constexpr f32 SHARP = 0.989f;
// The measure is the squared sine up to a right angle, so this begins at about 84 degrees to the
// left.
bool is_sharp(f32 turn) { return turn + SHARP < 0; }

// --- Tangents ---

// Adds up the steps on one side of a chop point, as long as they belong to the same corner.
class TANGENT {
 public:
  // `beyond`: the step on the point's other side.
  TANGENT(int direction, bool backwards, int beyond)
      : direction_(direction), against_(backwards ? -direction : direction), beyond_(beyond) {}

  // False when the corner ends before the step.
  bool take(int code) {
    // Once a level run of this length has been seen, a vertical run against the corner's own way
    // may add only this many steps before the corner ends. Shorter jogs are taken as roughness of
    // the outline.
    constexpr i32 LONG = 3;
    const I2COORD step = step_vector(code);
    if (code != code_) {
      // Tested only when the code changes, which includes the first step, as code_ starts at -1. A
      // refused step has already altered code_ and run_, so callers must stop at the first false.
      if (direction_ != 0 && step.x == direction_) return false;  // the way bends back over the cut
      code_ = code;
      run_ = 0;
    } else if (direction_ != 0 && longest_level_ >= LONG && run_ >= LONG && step.y == against_) {
      return false;
    }
    if (step.y != 0) {
      // The first vertical step fixes up or down for this side; an opposite one belongs to the
      // next corner.
      if (vertical_ != 0 && step.y != vertical_) return false;
      vertical_ = step.y;
    }
    ++run_;
    ++steps_;
    // While the first run lasts, a level stretch that goes on across the point counts one longer.
    // Two level steps with the same code beyond the point make 3 and so reach LONG.
    if (step.x != 0) longest_level_ = std::max(longest_level_, run_ + (run_ == steps_ && code == beyond_));
    sum_ += step;
    return true;
  }
  I2COORD sum() const { return sum_; }

 private:
  int direction_, against_, beyond_;
  int code_ = -1, vertical_ = 0;
  i32 run_ = 0, steps_ = 0, longest_level_ = 0;
  I2COORD sum_;
};

// --- Overhang ---

// The arcs of outline that bound the piece on one side of the cuts: along the outline to the next cut, across it, and
// on until the first one is reached again.
template <class VISIT>
void visit_arcs(std::span<const CUT_ENDS> path, VISIT&& visit) {
  const auto across = [path](const CHOP_PT* chop) -> const CHOP_PT* {
    for (const CUT_ENDS& cut : path) {
      if (chop == cut.start) return cut.end;
      if (chop == cut.end) return cut.start;
    }
    return nullptr;
  };
  const CHOP_PT* from = path.front().start;
  // Two cuts S1-E1 and S2-E2 that pass a hole: the first arc runs from S1 to E2 on the outline,
  // the cut leads to S2, the second arc runs from S2 to E1 on the hole, and the cut leads back to
  // S1. Each cut end is left at most once, hence the limit of two arcs a cut.
  for (std::size_t arcs = 0; arcs < 2 * path.size(); ++arcs) {
    const DLIST<CHOP_PT>& ring = from->outline->chops;
    const CHOP_PT *to = from, *end = nullptr;
    do to = to == ring.back() ? ring.front() : ring.get_next(to);
    while (!(end = across(to)) && to != from);
    visit(*from, *to);
    if (!end || end == path.front().start) return;
    from = end;
  }
}

// Stops at the first point without a partner, so a chain that breaks off yields the cuts before
// the break, where chop_chain_end yields null. The path is empty when the start has no partner;
// callers that read front() rely on there being one.
std::vector<CUT_ENDS> path_of_chain(const CHOP_PT& start) {
  std::vector<CUT_ENDS> path;
  for (CHOP_PT* at = const_cast<CHOP_PT*>(&start); at && at->partner && path.size() < MAX_CUTS;) {
    path.push_back({at, at->partner});
    at = at->partner->next_chop;
  }
  return path;
}

CHAIN_COST cost_of_cuts(std::span<const CUT_ENDS> path, const CUT_SCALE& scale, const CHOP_PT* near_start,
                        const CHOP_PT* near_end) {
  CHAIN_COST result;
  // Widened before the addition, since the partner costs of a long chain may exceed 32 bits.
  for (const CUT_ENDS& cut : path) result.links += static_cast<i64>(cut.start->partner_cost) + cut.end->partner_cost;
  const CHOP_PT &first = *path.front().start, &last = *path.back().end;
  // Judged on the straight line from the first point to the last. When that line is impossible,
  // cost stays NO_CUT and the chain sorts behind all that have a cost.
  const i32 cost = chop_dir_cost(last.position - first.position, first.direction, scale);
  if (cost >= 0)
    result.cost = rounded(static_cast<f32>(cost) *
                          chop_quality(first, scale.unit, &last, path_overhang(path), near_start, near_end));
  return result;
}

ProcessObject<CHOP_MODEL> process_model;

}  // namespace

// --- The trained model ---

CHOP_MODEL& chop_model() { return process_model.get(); }

void chop_model_free(CHOP_MODEL& model) {
  dtable_clear(model.table);
  classind_clear(model.classes);
  model.loaded = false;
}

i32 chop_model_lookup(const CHOP_MODEL& model, i32 letter_class, i32 feature) {
  return dtable_lookup(model.table, letter_class, static_cast<u32>(feature));
}

int chop_model_read(CHOP_MODEL& model, BIT_SERIAL& stream) {
  // Classes come before the table, in the order chop_model_write puts them. A failure in either
  // clears both, so no half-read model remains.
  if (classind_deserialize(model.classes, stream) != 0 || dtable_deserialize(model.table, stream) != 0) {
    chop_model_free(model);
    return -1;
  }
  // Keeps the tree count from exceeding the number of classes that were read.
  model.table.tree_count = std::min(model.table.tree_count, model.classes.count());
  model.loaded = true;
  return 0;
}

int chop_model_write(const CHOP_MODEL& model, BIT_SERIAL& stream) {
  return classind_serialize(model.classes, stream) == 0 && dtable_serialize(model.table, stream) == 0 ? 0 : -1;
}

// --- Geometry ---

f32 turn_measure(I2COORD u, I2COORD v) {
  // At 45 degrees c and s are equal in size, which gives 0.5; at 135 degrees it is 1.5. An exact
  // reversal has c == 0 and comes out as 2. A zero vector gives 0, like straight on.
  const auto c = static_cast<f32>(-cross(u, v)), s = static_cast<f32>(dot(u, v));
  const f32 all = c * c + s * s;
  if (all == 0) return 0;
  f32 turn = c * c / all;
  if (s < 0) turn = 2 - turn;
  return c > 0 ? -turn : turn;
}

i32 chop_dir_cost(I2COORD d, int direction, const CUT_SCALE& scale) {
  constexpr f32 LENGTH_WEIGHT = 40, LEAST = 2;
  // along and aside both carry the slant's length as a factor, which the division at the end takes
  // out again. With unit 20, slant (0,-1), direction -1 and d = (3,-10), along is 10, aside 3 and
  // the weight 40 * 109 / 400 = 10.9, so the cost is 10.9 * 9 + 100, rounded to 198.
  const i64 along = direction == 1 ? -dot(d, scale.slant) : dot(d, scale.slant);
  const i64 aside = std::abs(cross(d, scale.slant));
  if (along < 0 || aside > along) return -1;
  const f32 unit2 = static_cast<f32>(scale.unit) * static_cast<f32>(scale.unit);
  const f32 weight = std::max(LENGTH_WEIGHT * static_cast<f32>(dot(d, d)) / unit2, LEAST);
  const auto a = static_cast<f32>(aside), l = static_cast<f32>(along);
  return rounded((weight * a * a + l * l) / static_cast<f32>(dot(scale.slant, scale.slant)));
}

void chop_pt_tangents(CHOP_PT& chop, i32 unit) {
  constexpr f32 REACH = 0.3f;
  const POLY_STEP& outline = *chop.outline;
  // Never more than one round of the outline, so that step_at needs to wrap only once. A unit of
  // 20 gives 6 steps.
  const i32 steps = std::min(static_cast<i32>(static_cast<f32>(unit) * REACH + 0.5f), outline.count);
  const auto step_at = [&](i32 i) {
    i += i < 0 ? outline.count : 0;
    return step_code_at(outline, i >= outline.count ? i - outline.count : i);
  };
  // The arriving side is walked backwards from the point, but its steps are summed as they stand,
  // so both vectors point the way the outline runs.
  TANGENT arriving(chop.direction, true, step_at(chop.index));
  TANGENT leaving(chop.direction, false, step_at(chop.index - 1));
  for (i32 i = 1; i <= steps && arriving.take(step_at(chop.index - i)); ++i) {
  }
  for (i32 i = 0; i < steps && leaving.take(step_at(chop.index + i)); ++i) {
  }
  chop.arriving = arriving.sum();
  chop.leaving = leaving.sum();
}

i32 chain_overhang(const CHOP_PT& a, const CHOP_PT* e) {
  if (!e || e->outline != a.outline) return 0;
  // A single cut needs no walk along the chain. The const_cast only fits the pointer into
  // CUT_ENDS; the path is just read.
  if (e == a.partner) return path_overhang(std::array{CUT_ENDS{const_cast<CHOP_PT*>(&a), a.partner}});
  return path_overhang(path_of_chain(a));
}

i32 path_overhang(std::span<const CUT_ENDS> path) {
  const CHOP_PT& first = *path.front().start;
  // Between two different outlines the cuts close off no piece, so nothing can reach beyond them.
  if (path.back().end->outline != first.outline) return 0;
  i32 least = first.position.x, most = least;
  for (const CUT_ENDS& cut : path)
    for (const CHOP_PT* end : {cut.start, cut.end}) {
      least = std::min<i32>(least, end->position.x);
      most = std::max<i32>(most, end->position.x);
    }
  // The ink side depends on both the cut's direction and whether the outline is inverse. A piece
  // on the left is measured by its rightmost reach: with cut ends up to x = 40 and outline up to
  // 46, the overhang is 6.
  const bool piece_lies_left = poly_test_flag(*first.outline, POLY_INVERSE) == (first.direction == -1);
  i32 reach = piece_lies_left ? most : least;
  visit_arcs(path, [&](const CHOP_PT& from, const CHOP_PT& to) {
    reach = piece_lies_left ? chop_max_x_between(from, to, reach) : chop_min_x_between(from, to, reach);
  });
  return piece_lies_left ? reach - most : least - reach;
}

// --- Scores ---

CHOP_PT* chop_chain_end(const CHOP_PT& start) {
  CHOP_PT* end = start.partner;
  for (int cuts = 0; end && end->next_chop && cuts < MAX_CUTS; ++cuts) end = end->next_chop->partner;
  return end;
}

i32 chop_pt_feature(CHOP_PT& chop, i32 unit) {
  constexpr f32 EDGE_REACH = 0.125f;
  constexpr i32 PERCENT_STEP = 25, LONG_OVERHANG = 2, MOST_LINKS = 3, DEEPEST = 4;
  const CHOP_PT* end = chop_chain_end(chop);
  if (!end) return 0;

  // Whether the chain passes its holes on their left or right edge.
  const i32 reach = static_cast<i32>(static_cast<f32>(unit) * EDGE_REACH + 0.5f);
  // edge holds two bits: 2 stays while every joint is near its outline's right edge, 1 while every
  // joint is near the left one. 4 stands for a chain without joints.
  i32 links = 0, edge = 3, level_cuts = 0;
  for (const CUT_ENDS& cut : path_of_chain(chop)) {
    level_cuts += cut.start->position == cut.end->position;
    if (!cut.end->next_chop) break;
    ++links;
    for (const CHOP_PT* joint : {cut.end, cut.end->next_chop}) {
      const I2BOX& box = joint->outline->box;
      if (box.x1 - joint->position.x > reach) edge &= ~2;
      if (joint->position.x - box.x0 > reach) edge &= ~1;
    }
  }
  if (links == 0) edge = 4;

  const auto turn_class = [](const CHOP_PT& c) {
    const f32 turn = corner_turn(c);
    return turn <= 0 ? 0 : turn < 0.25f ? 1 : 2;
  };
  const auto depth_class = [&](const CHOP_PT& c) {
    // One step is 4 percent of the unit. With unit 20, depth 0 gives class 1, depth 1 gives 25 /
    // 20 + 1 = 2, and depth -1 gives 0.
    return std::clamp(corner_depth(c) * PERCENT_STEP / unit + 1, 0, DEEPEST);
  };
  const bool upwards = chop.direction == -1;
  const CHOP_PT &upper = upwards ? *end : chop, &lower = upwards ? chop : *end;
  const I2COORD d = end->position - chop.position;
  const bool sharp[] = {is_sharp(turn_measure(chop.arriving, d)), is_sharp(turn_measure(d, end->leaving)),
                        is_sharp(turn_measure(end->arriving, -d)), is_sharp(turn_measure(-d, chop.leaving))};
  // Brings the four flags into one order whichever way the cut runs: upper point leaving, upper
  // arriving, lower arriving, lower leaving.
  constexpr int ORDER[2][4] = {{3, 0, 2, 1}, {1, 2, 0, 3}};

  // Digits of mixed radix, so each must stay below its factor; the result lies below 576000. The
  // model's table is keyed by this number, so changing the order, a factor or a class limit would
  // make it read other entries. The 0 returned without a chain end is not shared with any chain,
  // since edge and links are never both 0.
  i32 feature = depth_class(upper) * 5 + depth_class(lower);
  feature = (feature * 3 + turn_class(upper)) * 3 + turn_class(lower);
  feature = (feature * 5 + edge) * 4 + std::min(links, MOST_LINKS);
  feature = feature * 2 + ((end->next_cost + chop.next_cost) * PERCENT_STEP / unit > LONG_OVERHANG);
  feature = feature * 2 + (level_cuts > 0);
  feature = feature * 2 + chop_pt_test_flag(chop, CHOP_PT::AVOIDED);
  for (const int i : ORDER[upwards]) feature = feature * 2 + sharp[i];
  return chop.feature = feature;
}

f32 chop_quality(const CHOP_PT& a, i32 unit, const CHOP_PT* end, std::optional<i32> overhang, const CHOP_PT* near_start,
                 const CHOP_PT* near_end) {
  constexpr f32 TURN_WEIGHT_UP = 0.2f, TURN_WEIGHT_DOWN = 0.4f, DEPTH_WEIGHT = 2, SHARP_SLOPE = 5, NO_WAY = 0.8f,
                OVERHANG_WEIGHT = 8, IN_HOLE = 2, NOT_AVOIDED = 0.75f;
  const auto height = static_cast<f32>(unit);
  int kind = 0;
  if (!end) {
    kind = chop_pt_pair_kind(a);
    // Only a cut whose end is not given is judged by its kind. The factor is 1 + kind, so a
    // negative kind makes it 6.
    if (kind < 0) kind = 5;
    end = chop_chain_end(a);
    if (!end) return 1;
  }
  f32 quality = 1;
  for (const CHOP_PT* c : {&a, end})
    quality *= 1 - corner_turn(*c) * (c->direction == -1 ? TURN_WEIGHT_UP : TURN_WEIGHT_DOWN);
  // The shallower corner decides: depth 4 at unit 20 gives 0.6. A negative depth raises the factor
  // above 1.
  quality *= 1 - DEPTH_WEIGHT * static_cast<f32>(std::min(corner_depth(a), corner_depth(*end))) / height;

  const auto judge_turn = [&](I2COORD u, I2COORD v, const CHOP_PT& other) {
    f32 turn = turn_measure(u, v);
    if (!is_sharp(turn)) {
      if (u == I2COORD{} || v == I2COORD{}) quality *= NO_WAY;
      return;
    }
    // For a preferred point an inward turn at the other corner may make up for the spike, hence
    // the second test. A turn of -1.2 multiplies the quality by 1 + 0.211 * 5, about 2.06.
    if (chop_pt_test_flag(a, CHOP_PT::PREFERRED)) turn += corner_turn(other);
    if (is_sharp(turn)) quality *= 1 - (turn + SHARP) * SHARP_SLOPE;
  };
  const I2COORD out = (near_start ? near_start : end)->position - a.position;
  // Without near_end this is the way out of a, so the near points should be given both or not at
  // all.
  const I2COORD in = near_end ? end->position - near_end->position : out;
  const I2COORD back = near_start ? a.position - near_start->position : -in;
  judge_turn(a.arriving, out, *end);
  judge_turn(in, end->leaving, a);
  judge_turn(end->arriving, -in, a);
  judge_turn(back, a.leaving, *end);

  quality *= 1 + static_cast<f32>(kind);
  const i32 beyond = overhang.value_or(end->next_cost + a.next_cost);
  if (beyond >= 1) quality *= 1 + OVERHANG_WEIGHT * static_cast<f32>(beyond) / height;
  if (as_outline(a.outline->parent) || as_outline(end->outline->parent)) quality *= IN_HOLE;
  if (!chop_pt_test_flag(a, CHOP_PT::AVOIDED)) quality *= NOT_AVOIDED;
  return quality;
}

void chop_pt_score(CHOP_PT& chop, const CHOICE& top_candidate, const CUT_SCALE& scale) {
  CHOP_MODEL& model = chop_model();
  if (!chop_model_loaded(model)) return chop_pt_score_geometry(chop, scale);
  const i32 letter_class = classind_index_of(model.classes, top_candidate);
  // This branch leaves value and partner_cost as they were.
  chop.model_score = chop_model_lookup(model, letter_class, chop_pt_feature(chop, scale.unit));
}

void chop_pt_score_geometry(CHOP_PT& chop, const CUT_SCALE& scale) {
  constexpr f32 BEST = 64;
  constexpr i32 MOST = 32767;
  // Cleared first, so a point without a chain end does not keep an old value.
  chop.value = 0;
  const CHOP_PT* end = chop_chain_end(chop);
  if (!end) return;
  const bool is_chain = end != chop.partner;
  const f32 quality =
      is_chain ? chop_quality(chop, scale.unit, end, {}, chop.partner, end->partner) : chop_quality(chop, scale.unit);
  // An impossible direction keeps the earlier partner cost, while the value is still set from the
  // quality.
  if (const i32 cost = chop_dir_cost(end->position - chop.position, chop.direction, scale); cost >= 0)
    chop.partner_cost = rounded(static_cast<f32>(cost) * quality);
  // Quality 2 gives 32 and 0.8 gives 80. The test bounds the result to 16 bits and catches a
  // quality of zero or less before the division.
  chop.value = static_cast<i16>(quality <= BEST / MOST ? MOST : static_cast<i32>(BEST / quality));
}

// --- Costs ---

i32 chop_pair_cost(const CHOP_PT& a, const CUT_SCALE& scale, const CHOP_PT* partner) {
  const CHOP_PT* end = partner ? partner : a.partner;
  const i32 cost = chop_dir_cost(end->position - a.position, a.direction, scale);
  // Hands on partner rather than end: null makes chop_quality judge a's own chain with its pair
  // kind, which a named point skips.
  return cost < 0 ? -1 : rounded(static_cast<f32>(cost) * chop_quality(a, scale.unit, partner));
}

CHAIN_COST chop_chain_cost(const CHOP_PT& a, const CUT_SCALE& scale) {
  return cost_of_cuts(path_of_chain(a), scale, nullptr, nullptr);
}

CHAIN_COST chop_path_cost(std::span<const CUT_ENDS> path, const CUT_SCALE& scale) {
  // The turns at both ends are judged along the first and last cut, not along the line between the
  // far ends as in chop_chain_cost. For a single cut the two agree.
  return cost_of_cuts(path, scale, path.front().end, path.back().start);
}

}  // namespace zenk
