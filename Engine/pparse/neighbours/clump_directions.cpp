/*
 * Settles for the clumps of a region whether their lines run across or down, and finds what stands
 * beside a clump in its line. classify_directions() gives the links a first kind; then bands of
 * marks, runs, the ink around, near neighbours and at last the majority change it or fill it in.
 * The steps share kind and strength through the links: a link that is SURE is left alone by the
 * area vote. The kinds reach the clumps only at the end, since the votes still read what the
 * search has left in clump and twin.
 */
#include "Engine/pparse/neighbours/clump_directions.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/neighbours/direction_rules.h"
#include "Engine/pparse/neighbours/neighbour_views.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

using LINKS = std::vector<NHOOD_LINK*>;

constexpr i32 SURE = 100;          // strength that no vote changes
constexpr i32 BESIDE_A_BAND = 80;  // strength of clumps near a band
constexpr i32 FILLED_IN = 10;      // of those that only follow the others

struct BAND {
  i32 top = 0, bottom = 0;
};
// The rows of a clump and of its line.
BAND band_of(const NHOOD_ENTRY& entry) {
  const CLUMP& clump = *entry.clump;
  // An empty band says nothing, so the box stands alone. Otherwise the two are joined: band 10 to
  // 30 and box 12 to 35 give 10 to 35.
  if (clump.band_top >= clump.band_bottom) return {entry.box.y0, entry.box.y1};
  return {std::min(clump.band_top, entry.box.y0), std::max(clump.band_bottom, entry.box.y1)};
}

// Bands of marks that are about as long as thick, such as rows of "=": what stands near them runs along with them.
class BANDS {
 public:
  BANDS(const NHOOD_GRAPH& graph, const LINKS& links) : graph_(graph), dpi_(graph.dpi) {
    // They lie in the region that holds the clumps' outlines.
    if (links.empty() || links.front()->clump->outlines.empty()) return;
    // Climbs from the first outline to the region above it. Without links or outlines region_
    // stays null; of_kind() then returns no parts and nothing is forced.
    const POLY_BASE* node = links.front()->clump->outlines.front()->parent;
    while (node && node->kind != POLYT_REGN) node = node->parent;
    region_ = as_region(node);
  }

  // Takes three rows, two of them with right ends less than dpi / 6 from the margin, 50 pixels at
  // 300 dpi. Then the clumps around all the rows are forced, also around those that end elsewhere.
  void force_horizontal_near_rows() const {
    constexpr std::size_t ENOUGH = 3;
    constexpr i32 ENOUGH_FLUSH = 2;
    const std::vector<const ZONE_PART*> rows = of_kind(PART_HORIZONTAL);
    if (rows.size() < ENOUGH) return;
    CMeanf right_ends;
    for (const ZONE_PART* row : rows) right_ends.Add(row->p2.x);
    const f32 margin = right_ends.Get(10, 2);
    const i64 flush = std::ranges::count_if(
        rows, [&](const ZONE_PART* row) { return std::abs(static_cast<f64>(row->p2.x) - margin) < dpi_ / 6; });
    if (flush >= ENOUGH_FLUSH) force(rows, dpi_ / 6, dpi_ / 20, NHOOD_LINK::HORIZONTAL);
  }

  // Sorted by x, neighbours in the list are enough to find two columns less than dpi / 4 apart
  // that share rows. One such pair forces the clumps near every column. The margins are those of
  // rows turned round: at 300 dpi 15 pixels sideways, 50 up and down.
  void force_vertical_near_columns() const {
    constexpr std::size_t ENOUGH = 3;
    std::vector<const ZONE_PART*> columns = of_kind(PART_VERTICAL);
    if (columns.size() < ENOUGH) return;
    std::ranges::stable_sort(columns, {}, [](const ZONE_PART* column) { return column->p1.x; });
    const auto stand_together = [this](const ZONE_PART* a, const ZONE_PART* b) {
      return b->p1.x - a->p1.x < static_cast<f32>(dpi_ / 4) && b->p2.y > a->p1.y && a->p2.y > b->p1.y;
    };
    if (std::ranges::adjacent_find(columns, stand_together) != columns.end())
      force(columns, dpi_ / 20, dpi_ / 6, NHOOD_LINK::VERTICAL);
  }

 private:
  std::vector<const ZONE_PART*> of_kind(ZONE_PART_KIND kind) const {
    constexpr i32 SHORT_PIECES = 2;
    std::vector<const ZONE_PART*> parts;
    if (!region_) return parts;
    for (const ZONE_PART* part : region_->rule_parts)
      if (part->kind == kind && part->style == SHORT_PIECES) parts.push_back(part);
    return parts;
  }

  // Overrides whatever kind the rules gave. It must come before direction_run_strength(), which
  // counts runs by kind and has to see the forced ones.
  void force(const std::vector<const ZONE_PART*>& parts, i32 dx, i32 dy, NHOOD_LINK::KIND kind) const {
    for (const ZONE_PART* part : parts) {
      I2BOX around = part->box;
      around.outset(dx, dy);
      for_each_clump(graph_, nhood_search_window(graph_, around, 0, 0),
                     [kind](const CLUMP& clump) { set_direction(*clump_link(clump), kind, BESIDE_A_BAND); });
    }
  }

  const NHOOD_GRAPH& graph_;
  const i32 dpi_;
  const POLY_REGN* region_ = nullptr;
};

// Sure is who stands in a long run of its kind, in line and of one size.
void direction_run_strength(NHOOD_LINK& link) {
  // Looks at up to six links on each side. Undecided ones are stepped over without adding to the
  // run; the first of the other direction ends its side.
  constexpr i32 REACH = 6, FULL_RUN = 6, LEAST_RUN = 2, LEAST_LEAD = 30;
  if (link.kind == NHOOD_LINK::UNDECIDED) return;
  const bool vertical = link.kind == NHOOD_LINK::VERTICAL;
  const RUN_LINKS& run = vertical ? COLUMN_LINKS : ROW_LINKS;
  const Axis axis = run.axis, side = across(axis);
  const I2BOX& box = link.clump->box;
  const i32 thickness = box_extent(box, side), length = box_extent(box, axis);
  i32 same = 0, aligned = 0, similar = 0, lead = 0;
  for (const auto next : {run.before, run.after}) {
    const NHOOD_LINK* other = link.*next;
    for (i32 i = 0; i < REACH && other; ++i, other = other->*next) {
      if (other->kind != run.kind && other->kind != NHOOD_LINK::UNDECIDED) break;
      same += other->kind == run.kind;
      // Both edges must agree to less than a sixth of the thickness: 5 pixels for a clump of 30.
      // Below 6 pixels the division gives 0 and nothing counts as aligned.
      aligned += std::abs(box_lo(other->work_box, side) - box_lo(box, side)) < thickness / 6 &&
                 std::abs(box_hi(other->work_box, side) - box_hi(box, side)) < thickness / 6;
      similar += std::abs(box_extent(other->work_box, axis) - length) < length / 5;
      lead += other->twin->line_score - other->clump->line_score;
    }
  }
  i32 strength = same;
  // Short runs earn no bonus. Four of the kind, all aligned, make 4 + 2 = 6, a full run; three
  // with one aligned but three similar make 3 + 1 = 4.
  if (same > LEAST_RUN) {
    const bool in_line = aligned > same - 2;
    if (in_line) strength += aligned / 2;
    if (similar > strength - 2) strength += similar / 2;
  }
  // Scales the run to 100: two links give 33, four give 66, six or more give SURE. A full column
  // whose twins do not lead by 30 in line score gets 99, so that the ink may still outvote it.
  strength = std::min(strength, FULL_RUN) * SURE / FULL_RUN;
  // Columns come about by chance, too, where lines of text have letters of one width.
  if (vertical && strength == SURE && lead < LEAST_LEAD) strength = SURE - 1;
  link.strength = static_cast<u16>(strength);
}

// The ink around a clump may outvote it. It looks past its own rows and columns only where lines like its own follow.
// Whether its direction has changed.
bool direction_area_vote(const NHOOD_GRAPH& graph, const NHOOD_ENTRY& entry, bool small_cell) {
  constexpr i32 SPECK = 8, LEAST_WINDOW = 30;  // pixels
  NHOOD_LINK& link = *clump_link(*entry.clump);
  if (link.strength == SURE) return false;
  const I2BOX& box = entry.box;
  // Specks and clumps of small cells have too little of a line around them to go by, so they look
  // in all directions.
  const bool all_open = small_cell || (box.width() < SPECK && box.height() < SPECK);
  const auto is_open = [all_open](const CLUMP& clump, CLUMP::FLAG like_line) {
    return all_open || clump_test_flags(clump, like_line);
  };
  // The twin belongs to the turned search: its lines above and below are what lies left and right
  // of the clump here.
  const bool top = is_open(*link.clump, CLUMP::LIKE_LINE_ABOVE), bottom = is_open(*link.clump, CLUMP::LIKE_LINE_BELOW);
  const bool left = is_open(*link.twin, CLUMP::LIKE_LINE_ABOVE), right = is_open(*link.twin, CLUMP::LIKE_LINE_BELOW);
  // Small boxes get a window of about 30 pixels: one 10 wide grows by 10 on each side.
  I2BOX around = box;
  around.outset(std::max(0, (LEAST_WINDOW - box.width()) / 2), std::max(0, (LEAST_WINDOW - box.height()) / 2));

  i64 areas[3] = {};  // by kind
  for_each_entry(graph, nhood_search_window(graph, around, 2.0, 2.0), [&](const NHOOD_ENTRY& other) {
    const I2BOX& b = other.box;
    // A box wholly beyond one edge counts only if that side is open; one beyond a corner needs
    // both of its sides open.
    const bool counts = ((b.x1 >= box.x0 || left) && (b.x0 <= box.x1 || right) && (b.y1 >= box.y0 || top) &&
                         (b.y0 <= box.y1 || bottom)) ||
                        box.contains(b);
    if (counts) areas[clump_link(*other.clump)->kind] += i64{b.width()} * b.height();
  });
  const i64 horizontal = areas[NHOOD_LINK::HORIZONTAL], vertical = areas[NHOOD_LINK::VERTICAL];
  // The stronger the link, the more ink it takes to turn it. At strength 33 the factor is 3: 4000
  // of vertical ink beat 1000 horizontal and 300 undecided, as 1300 * 3 = 3900. An undecided link
  // follows the larger area, and a tie leaves it undecided.
  const i32 factor = link.strength >= 50 ? 5 : link.strength >= 30 ? 3 : 2;
  const auto outweighs = [&](i64 area) { return area > (horizontal + vertical + areas[0] - area) * factor; };
  const bool undecided = link.kind == NHOOD_LINK::UNDECIDED;
  if (link.kind != NHOOD_LINK::HORIZONTAL && (undecided ? horizontal > vertical : outweighs(horizontal))) {
    set_direction(link, NHOOD_LINK::HORIZONTAL, FILLED_IN);
  } else if (link.kind != NHOOD_LINK::VERTICAL && (undecided ? vertical > horizontal : outweighs(vertical))) {
    set_direction(link, NHOOD_LINK::VERTICAL, FILLED_IN);
  } else {
    return false;
  }
  return true;
}

// Turns a handful of clumps that run the other way than nearly all, where their own line does not hold them.
void flip_minority(const LINKS& links, i32 budget, const RUN_LINKS& run) {
  const NHOOD_LINK::KIND other = run.kind == NHOOD_LINK::HORIZONTAL ? NHOOD_LINK::VERTICAL : NHOOD_LINK::HORIZONTAL;
  // Two neighbours of the minority in one line hold each other, so only single ones turn.
  const auto lets_go = [other](const NHOOD_LINK* next) { return !next || next->kind == other; };
  for (NHOOD_LINK* link : links) {
    if (budget == 0) return;
    if (link->kind != run.kind || !lets_go(link->*run.before) || !lets_go(link->*run.after)) continue;
    set_direction(*link, other, FILLED_IN);
    --budget;
  }
}

// The nearest neighbour whose direction is known and that is no further away than it is large; null: there is none.
const NHOOD_LINK* decided_neighbour(const NHOOD_LINK& link) {
  const I2BOX& box = link.clump->box;
  const NHOOD_LINK* nearest = nullptr;
  i32 least = 0;
  for (const NHOOD_LINK* other : {link.left, link.right, link.up, link.down}) {
    if (!other || other->kind == NHOOD_LINK::UNDECIDED) continue;
    const I2BOX& b = other->clump->box;
    // The larger of the distances along x and y, or 0 for boxes that meet. A neighbour of 30 by 40
    // is heard up to 40 pixels away; of equally near ones the first in the list stays.
    const i32 gap = std::max({-box.h_overlap(b), -box.v_overlap(b), 0});
    if (gap > std::max(b.width(), b.height()) || (nearest && gap >= least)) continue;
    nearest = other, least = gap;
  }
  return nearest;
}

// First letters of a word and their dots have few neighbours, but near ones.
void follow_the_neighbours(const LINKS& links) {
  constexpr i32 ROUNDS = 3;
  // Kinds are set in place, so a direction can run through many links in one round when the list
  // goes its way; against the order of the list it needs further rounds.
  for (i32 i = 0; i < ROUNDS; ++i)
    for (NHOOD_LINK* link : links)
      if (link->kind == NHOOD_LINK::UNDECIDED)
        if (const NHOOD_LINK* other = decided_neighbour(*link))
          set_direction(*link, static_cast<NHOOD_LINK::KIND>(other->kind), FILLED_IN);
}

// Leaves no link undecided; a tie goes to horizontal. The minority is turned only if it is tiny
// after the filling in: 7 vertical against 200 horizontal qualify, as 200 / 25 = 8, but 4 against
// 100 do not.
void follow_the_majority(const LINKS& links) {
  constexpr i32 HANDFUL = 7, NEARLY_ALL = 25;
  auto [horizontal, vertical, undecided] = count_directions(links);
  if (undecided > 0) {
    const bool mostly_horizontal = horizontal >= vertical;
    for (NHOOD_LINK* link : links)
      if (link->kind == NHOOD_LINK::UNDECIDED)
        set_direction(*link, mostly_horizontal ? NHOOD_LINK::HORIZONTAL : NHOOD_LINK::VERTICAL, FILLED_IN);
    (mostly_horizontal ? horizontal : vertical) += undecided;
  }
  if (horizontal <= HANDFUL && horizontal < vertical / NEARLY_ALL) {
    flip_minority(links, horizontal, ROW_LINKS);
  } else if (vertical <= HANDFUL && vertical < horizontal / NEARLY_ALL) {
    flip_minority(links, vertical, COLUMN_LINKS);
  }
}

}  // namespace

void clump_directions(POLY_REGN& region, NHOOD_GRAPH& graph) {
  constexpr i64 SMALL_CELL = 6;  // square inches
  constexpr i32 MOST_VOTES = 2;
  // The area is taken in 64 bits. At 300 dpi the limit is 540000 pixels, so a cell of 900 by 500
  // is small.
  const bool small_cell =
      region.type == CELL_REGN && i64{region.box.width()} * region.box.height() < SMALL_CELL * graph.dpi * graph.dpi;
  LINKS links;
  for_each_clump(graph, [&links](const CLUMP& clump) { links.push_back(clump_link(clump)); });
  classify_directions(links, small_cell);
  // The rules judge a colon's dots as one; each keeps its own box.
  for (const NHOOD_ENTRY& entry : graph.entries)
    if (entry.clump) entry.clump->box = entry.box;

  const BANDS bands(graph, links);
  bands.force_horizontal_near_rows();
  bands.force_vertical_near_columns();
  // Strengths have to be complete before the first vote, which measures the ink needed by them.
  for (NHOOD_LINK* link : links) direction_run_strength(*link);
  // The second round runs only if the first has turned something. Within a round later entries
  // already see the new kinds.
  for (i32 i = 0, changed = 1; i < MOST_VOTES && changed > 0; ++i) {
    changed = 0;
    for (const NHOOD_ENTRY& entry : graph.entries)
      if (entry.clump) changed += direction_area_vote(graph, entry, small_cell);
  }
  // Near neighbours go first, because the majority takes all that is still undecided.
  follow_the_neighbours(links);
  follow_the_majority(links);
  show_directions_window("directions", links);
  // This comes last: mark_vertical() overwrites the clump's flags and line score with the twin's,
  // and the area vote and the run strength need the two apart.
  for (const NHOOD_LINK* link : links) {
    if (link->kind == NHOOD_LINK::VERTICAL) {
      mark_vertical(*link);
    } else {
      clump_set_flags(*link->clump, CLUMP::VERTICAL, false);
    }
  }
}

void mark_vertical(const NHOOD_LINK& link) {
  constexpr u32 FOUND_BY_SEARCH = CLUMP::LIKE_LINE_ABOVE | CLUMP::LIKE_LINE_FAR_ABOVE | CLUMP::LIKE_LINE_BELOW |
                                  CLUMP::LIKE_LINE_FAR_BELOW | CLUMP::LETTER_LIKE;
  CLUMP& clump = *link.clump;
  const CLUMP& twin = *link.twin;
  // Only the flags of the search are exchanged; the clump's others stay.
  clump.flags = (clump.flags & ~FOUND_BY_SEARCH) | (twin.flags & FOUND_BY_SEARCH) | CLUMP::VERTICAL;
  clump.line_score = twin.line_score;
  clump.quarter_height = twin.quarter_height;
  clump.band_top = twin.band_top;
  clump.band_bottom = twin.band_bottom;
}

SIDE_NEIGHBOURS nhood_side_neighbours(const NHOOD_GRAPH& graph, const CLUMP& clump) {
  constexpr f64 LEAST_SHARED = 0.3;                 // of the line's height
  constexpr i32 LEAST_OVERLAP = 4, LEAST_SIZE = 3;  // pixels
  const NHOOD_ENTRY own{clump.box, const_cast<CLUMP*>(&clump)};
  const I2BOX& box = own.box;
  const BAND band = band_of(own);
  // A neighbour must share more than this: with a band of 40 rows, 13 or more. The 4 pixels guard
  // lines so low that 0.3 of them is next to nothing.
  const i32 need = std::max(static_cast<i32>((band.bottom - band.top) * LEAST_SHARED), LEAST_OVERLAP);
  I2BOX around = box;
  if (box.height() > 4 * box.width()) around.outset(box.width() / 2, 0);

  SIDE_NEIGHBOURS found;
  i32 left_overlap = 0, right_overlap = 0;
  for_each_entry(graph, nhood_search_window(graph, around, 1.0, 0.0), [&](const NHOOD_ENTRY& other) {
    if (other.clump == &clump) return;
    const I2BOX& b = other.box;
    // The free span is bounded by anything in the box's own rows, even by specks that are too
    // small to be neighbours. Boxes that touch or overlap in x bound nothing.
    if (b.v_overlap(box) > 0) {
      if (b.x1 < box.x0) {
        found.lo = std::max<i32>(found.lo, b.x1);
      } else if (b.x0 > box.x1) {
        found.hi = std::min<i32>(found.hi, b.x0);
      }
    }
    if (b.width() < LEAST_SIZE || b.height() < LEAST_SIZE) return;
    // Bands are compared, not boxes, so a low mark can still meet the letters of its line.
    const BAND rows = band_of(other);
    const i32 overlap = std::min(rows.bottom, band.bottom) - std::max(rows.top, band.top);
    if (overlap <= need) return;
    // Of equally near ones the one that shares more rows.
    if (b.x0 < box.x0 && b.x1 < box.x1) {
      if (found.left && (b.x1 < found.left->box.x1 || (b.x1 == found.left->box.x1 && overlap <= left_overlap))) return;
      found.left = other.clump;
      left_overlap = overlap;
    } else if (b.x0 > box.x0 && b.x1 > box.x1) {
      if (found.right && (b.x0 > found.right->box.x0 || (b.x0 == found.right->box.x0 && overlap <= right_overlap)))
        return;
      found.right = other.clump;
      right_overlap = overlap;
    }
  });
  return found;
}

}  // namespace zenk
