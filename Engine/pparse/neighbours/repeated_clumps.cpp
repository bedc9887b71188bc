#include "Engine/pparse/neighbours/repeated_clumps.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/neighbours/neighbour_views.h"
#include "Engine/pparse/records/parse_views.h"
#include "host/base/statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 SCALE_DPI = 300;
// Pixels, from 300 dpi on. In lower resolutions they shrink with the letters, or columns of them would pass for rules.
constexpr i32 THICKEST = 16;    // across the run
constexpr i32 LEAST_SIZE = 20;  // smaller clumps search and are kept clear as if they had it
i32 at_low_resolution(i32 pixels, const NHOOD_GRAPH& graph) {
  return pixels * std::min(graph.dpi, SCALE_DPI) / SCALE_DPI;
}

constexpr std::size_t SURE_RUN = 7;    // members that confirm a run
constexpr f64 RUN_REACH = 15.0;        // how far they are sought, in clump sizes
constexpr f64 OTHER_LANE_SHARE = 0.5;  // of the search across lines

struct Spread {
  i32 least = 2147483647, most = 0;

  void add(i32 value) { least = std::min(least, value), most = std::max(most, value); }
  bool wider(i32 difference, f64 ratio) const {
    return most - least > difference || static_cast<f32>(most) > dblmuldbl(least, ratio);
  }
};

// Five alike at an even pitch, from the left or from the top.
struct FIVE {
  static constexpr std::size_t SEED = 2;
  std::array<const NHOOD_ENTRY*, 5> members{};
  i32 half_pitch = 0;  // half the greatest distance between centres
};

// Two on either side of the seed, each within reach of the one before. Most searches end with the first that differs.
std::optional<FIVE> find_five(const NHOOD_GRAPH& graph, Axis axis, const NHOOD_ENTRY& seed, i32 reach) {
  const Axis side = across(axis);
  Spread lengths, thicknesses, pitches;  // pitches are doubled
  const auto is_alike = [&](const I2BOX& box) {
    lengths.add(box_extent(box, axis));
    thicknesses.add(box_extent(box, side));
    const bool uneven =
        pitches.most - pitches.least > 2 && static_cast<f32>(pitches.most) > dblmuldbl(pitches.least, 1.25);
    return !uneven && !lengths.wider(4, 3.0) && !thicknesses.wider(4, 3.0) && thicknesses.most <= pitches.least;
  };
  FIVE five;
  five.members[FIVE::SEED] = &seed;
  is_alike(seed.box);
  constexpr struct { std::size_t from, to; } STEPS[] = {{2, 1}, {2, 3}, {1, 0}, {3, 4}};
  for (const auto& [from, to] : STEPS) {
    const I2BOX& box = five.members[from]->box;
    const i32 step = to < from ? -1 : 1, start = step < 0 ? box_lo(box, axis) : box_hi(box, axis);
    const NHOOD_ENTRY* next = nhood_nearest(graph, axis, *five.members[from], true, start, start + step * reach,
                                            box_lo(box, side), box_hi(box, side));
    if (!next) return std::nullopt;
    pitches.add((box_lo(next->box, axis) + box_hi(next->box, axis) - box_lo(box, axis) - box_hi(box, axis)) * step);
    if (!is_alike(next->box)) return std::nullopt;
    five.members[to] = next;
  }
  five.half_pitch = pitches.most / 2;
  const i32 length = box_hi(five.members.back()->box, axis) - box_lo(five.members.front()->box, axis);
  if (length < graph.dpi * edges_repeats_minwidth / SCALE_DPI) return std::nullopt;
  return five;
}

// Letters have others above or below them; leaders, dotted rules and hatched bars stand clear. Dashes may stand closer.
bool stands_clear(const NHOOD_GRAPH& graph, const FIVE& five, Axis axis) {
  const Axis side = across(axis);
  const i32 least_size = at_low_resolution(LEAST_SIZE, graph);
  const auto close = [side, least_size](const NHOOD_ENTRY& other, i32 gap, f64 share) {
    return static_cast<f32>(gap) < dblmuldbl(std::max(box_extent(other.box, side), least_size), share);
  };
  const auto is_dash = [axis, side](const NHOOD_ENTRY* e) {
    return box_extent(e->box, axis) >= 4 * box_extent(e->box, side);
  };
  i32 allowed = std::all_of(&five.members[1], &five.members[4], is_dash) ? 4 : 2;
  for (std::size_t i = 0; i + 1 < five.members.size() && allowed >= 0; ++i) {
    const NHOOD_ENTRY& nearer = *five.members[i < FIVE::SEED ? i + 1 : i];
    const I2BOX &first = five.members[i]->box, &second = five.members[i + 1]->box;
    // Beside rows only what stands over a gap counts.
    const i32 lo = axis == Axis::X ? box_hi(first, axis) : box_lo(first, axis);
    const i32 hi = axis == Axis::X ? box_lo(second, axis) : box_hi(second, axis);
    const i32 top = box_lo(nearer.box, side), bottom = box_hi(nearer.box, side);
    const NHOOD_ENTRY* above = nhood_nearest(graph, side, nearer, false, top, top - five.half_pitch, lo, hi);
    const NHOOD_ENTRY* below = nhood_nearest(graph, side, nearer, false, bottom, bottom + five.half_pitch, lo, hi);
    allowed -= above && close(*above, top - box_hi(above->box, side), 1.0);
    allowed -= below && close(*below, box_lo(below->box, side) - bottom, 0.5);
  }
  return allowed >= 0;
}

// All members of the runs in the window that stand in line with the five; none when there are too few for a sure run.
std::vector<CLUMP*> sure_members(const NHOOD_GRAPH& graph, const FIVE& five, Axis axis, const NHOOD_WINDOW& window,
                                 u32 flag) {
  I2BOX all;
  for (const NHOOD_ENTRY* member : five.members) all |= member->box;
  const Axis side = across(axis);
  std::vector<CLUMP*> members;
  const NHOOD_WINDOW lanes = nhood_narrowed(graph, window, side, box_lo(all, side), box_hi(all, side));
  for_each_entry(graph, lanes, [&](const NHOOD_ENTRY& entry) {
    const i32 lane = (box_lo(entry.box, side) + box_hi(entry.box, side)) / 2;
    if (box_lo(all, side) <= lane && lane <= box_hi(all, side) && clump_test_flags(*entry.clump, flag))
      members.push_back(entry.clump);
  });
  if (members.size() < SURE_RUN) members.clear();
  return members;
}

bool all_may_be(const FIVE& five, bool (*test)(const CLUMP&)) {
  return std::all_of(five.members.begin(), five.members.end(),
                     [test](const NHOOD_ENTRY* member) { return test(*member->clump); });
}

// --- Rows ---

bool has_saved_body(const CLUMP& clump) { return clump.body_top_saved != clump.body_bottom_saved; }

bool may_be_in_row(const CLUMP& clump) {
  const auto width = static_cast<f32>(clump.box.width()), height = static_cast<f32>(clump.box.height());
  return width >= dblmuldbl(height, 0.35) && clump_shape_factor(clump) <= width / height + 1.5F;
}

// As high as the run's marks stand apart.
void run_body(const CLUMP& seed, i32 half_pitch, i32& top, i32& bottom) {
  top = seed.body_top_saved;
  bottom = seed.body_bottom_saved;
  const i32 height = seed.box.height();
  if (height >= half_pitch) return;
  if (seed.box.width() <= 2 * height) {
    top = seed.box.y1 - half_pitch;  // dots stand on the baseline
  } else {
    const i32 more = (half_pitch - height) / 2;
    top = seed.box.y0 - more;
    bottom += more;
  }
}

// Members of a sure run that had no body join `bodies_made`: only now can they be searched from.
void find_row_run(const NHOOD_GRAPH& graph, CLUMP& clump, ParseView* view, std::vector<CLUMP*>& bodies_made) {
  const NHOOD_ENTRY seed = entry_of(clump);
  if (!has_saved_body(clump)) return show(view, seed, ViewColour::red);
  if (clump.box.height() > at_low_resolution(THICKEST, graph)) return show(view, seed, ViewColour::green);
  if (!may_be_in_row(clump)) return show(view, seed, ViewColour::blue);

  const i32 body = std::max(clump.body_bottom_saved - clump.body_top_saved, at_low_resolution(LEAST_SIZE, graph));
  const i32 size = clump.box.width() / 2 < body ? body : clump.box.width();
  const std::optional<FIVE> five = find_five(graph, Axis::X, seed, static_cast<i32>(dblmuldbl(size, 7.5) / 2));
  if (!five) return show(view, seed, ViewColour::orange);
  if (!all_may_be(*five, may_be_in_row)) return show(view, seed, ViewColour::blue);
  if (!stands_clear(graph, *five, Axis::X)) return show(view, seed, ViewColour::violet);
  for (const NHOOD_ENTRY* member : five->members) clump_set_flags(*member->clump, CLUMP::ROW_RUN);

  const I2BOX band(clump.box.x0, clump.body_top_saved, clump.box.x1, clump.body_bottom_saved);
  const NHOOD_WINDOW window = nhood_search_window(graph, band, RUN_REACH, graph.search_y * OTHER_LANE_SHARE);
  i32 top = 0, bottom = 0;
  run_body(clump, five->half_pitch, top, bottom);
  for (CLUMP* member : sure_members(graph, *five, Axis::X, window, CLUMP::ROW_RUN)) {
    clump_set_flags(*member, CLUMP::ROW_RUN_SURE);
    member->band_top = clamp_i16(top);
    member->band_bottom = clamp_i16(bottom);
    if (has_saved_body(*member)) continue;
    member->body_top_saved = member->band_top;
    member->body_bottom_saved = member->band_bottom;
    if (has_saved_body(*member)) bodies_made.push_back(member);
  }
}

// --- Columns ---

// Its left and right edges run straight down, and it has no large hole.
bool outline_straight_sides(const CLUMP& clump) {
  if (clump.outlines.empty()) return false;
  const POLY_STEP& outline = *clump.outlines.front();
  const f32 largest_hole = dblmuldbl(std::abs(outline.area), 0.3);
  for (const POLY_BASE* hole : outline.children)
    if (static_cast<f32>(std::abs(hole->area)) > largest_hole) return false;
  constexpr i32 SLACK = 2;
  if (outline.box.width() <= 2 * SLACK + 1) return outline.count > 0;
  const i32 left = outline.box.x0 + SLACK, right = outline.box.x1 - SLACK;
  i32 vertical = 0, at_sides = 0;
  for_each_step(outline, [&](i32 x, i32, int code) {
    if (code % 2 == 0) return;
    ++vertical;
    at_sides += x <= left || x >= right;
  });
  return static_cast<f32>(at_sides) > dblmuldbl(vertical, 0.75);
}

bool may_be_in_column(const CLUMP& clump) {
  return clump.box.height() >= 3 * clump.box.width() || outline_straight_sides(clump);
}

}  // namespace

void find_bucket_repeats(NHOOD_GRAPH& graph) {
  ParseView* view = edges_show_repeats ? show_parse_image_window("find_bucket_repeats") : nullptr;
  for_each_clump(graph, [&](CLUMP& clump) {
    find_row_repeats(graph, clump, view);
    find_column_repeats(graph, clump, view);
    return !engine_state().cancelled();
  });
}

void find_row_repeats(const NHOOD_GRAPH& graph, CLUMP& clump, ParseView* view) {
  std::vector<CLUMP*> seeds{&clump};
  for (std::size_t i = 0; i < seeds.size(); ++i) find_row_run(graph, *seeds[i], view, seeds);
}

void find_column_repeats(const NHOOD_GRAPH& graph, CLUMP& clump, ParseView* view) {
  const NHOOD_ENTRY seed = entry_of(clump);
  if (clump.box.width() > at_low_resolution(THICKEST, graph)) return show(view, seed, ViewColour::green);
  // To the middle of the next one. Dashes stand closer than the letters of two lines.
  const i32 reach = clump.box.height() + clump.box.height() / 5;
  const std::optional<FIVE> five =
      find_five(graph, Axis::Y, seed, std::max(reach, at_low_resolution(LEAST_SIZE, graph)));
  if (!five) return show(view, seed, ViewColour::orange);
  if (!outline_straight_sides(clump) || !all_may_be(*five, may_be_in_column)) return show(view, seed, ViewColour::blue);
  if (!stands_clear(graph, *five, Axis::Y)) return show(view, seed, ViewColour::violet);
  for (const NHOOD_ENTRY* member : five->members) clump_set_flags(*member->clump, CLUMP::COLUMN_RUN);

  const NHOOD_WINDOW window = nhood_search_window(graph, clump.box, graph.search_y * OTHER_LANE_SHARE, RUN_REACH);
  for (CLUMP* member : sure_members(graph, *five, Axis::Y, window, CLUMP::COLUMN_RUN))
    clump_set_flags(*member, CLUMP::COLUMN_RUN_SURE);
}

}  // namespace zenk
