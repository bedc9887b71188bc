/*
 * Gives each link a kind by looking at its neighbours along the row and along the column. Gaps
 * make the first guess, votes spread and correct it, checks take back what has no support, and the
 * last rules deal with characters in several parts and with small cells. The rules work in place
 * on the links, so a link sees what its predecessors in the list have just become, and the order
 * of the rules matters. work_box keeps each clump's single box, while joining stacked pairs
 * enlarges the clump's own.
 */
#include "Engine/pparse/neighbours/direction_rules.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <unordered_map>

#include "Engine/pparse/clumps/clump_classify.h"
#include "Engine/pparse/neighbours/neighbour_views.h"

namespace zenk {

namespace {

constexpr i32 SMALL = 50;  // pixels

// What takes the place of a strength says how a direction was found.
constexpr i32 FROM_BOTH_SIDES = 50, FROM_ONE_SIDE = 25, FROM_VOTE = 20, FROM_FLIP = 10;

// The run that crosses the given one: columns for rows, rows for columns.
constexpr const RUN_LINKS& other_run(const RUN_LINKS& run) { return run.axis == Axis::X ? COLUMN_LINKS : ROW_LINKS; }

// --- Gaps ---

// The gaps to the next two neighbours on either side.
struct GAPS {
  // Only neighbours whose gap was measured are counted, so the extents are those of count + 1
  // clumps.
  i32 count = 0;
  i32 gaps = 0, offsets = 0;  // sums; an offset is by how much a neighbour stands out of line
  i32 extents = 0;            // of the clump and its neighbours, along the run,
  i32 extents_across = 0;     // and across it

  // A gap weighs twice as much as standing out of line: gaps of 10 and offsets of 4 over two
  // neighbours give 12. The count must not be 0; callers ask for two at least.
  f64 mean() const { return static_cast<f64>(2 * gaps + offsets) / count; }
  // Figures and words whose letters have grown together: wider than high, and as far apart as lines.
  bool is_pile_of_lines() const {
    constexpr f64 FLAT = 1.5, LINE_GAP = 0.3;
    // The second test is a mean gap above 0.3 of the mean extent, multiplied out. Three clumps of
    // 20 with gaps of 16 in all pass: 16 * 3 = 48 is more than 0.3 * 60 * 2 = 36.
    return extents_across > FLAT * extents && gaps * (count + 1) > LINE_GAP * extents * count;
  }
  // Whether they speak for a run when there is none to compare it with.
  bool is_dense_run(i32 gaps_across) const {
    const f64 extent = static_cast<f64>(extents) / (count + 1);
    const f64 gap = static_cast<f64>(gaps) / count, offset = static_cast<f64>(offsets) / count;
    // A gap may come up to a whole extent if this run has at least three neighbours more than the
    // one across, such as 4 against 1; with 3 against 1 it must stay below three quarters.
    return gap < (count > gaps_across + 2 ? extent : 0.75 * extent) && offset < 0.5 * extent;
  }
};

// Sides that have room for the neighbour's do not count: letters differ in height.
i32 offset_across(const NHOOD_LINK& link, const NHOOD_LINK& from, const NHOOD_LINK& neighbour, Axis side) {
  const I2BOX &own = link.clump->box, &other = neighbour.clump->box;
  const i32 lo = box_lo(own, side), hi = box_hi(own, side), other_lo = box_lo(other, side),
            other_hi = box_hi(other, side);
  // An edge counts only where the shorter clump had no room to reach the other's. Own rows 20 to
  // 40 beside 10 to 40 differ by 10 at the top; if the free box begins at 5, nothing kept the
  // clump from being as high, and the offset is 0.
  const bool lo_counts =
      lo >= other_lo ? box_lo(from.free_box, side) >= other_lo : lo <= box_lo(neighbour.free_box, side);
  const bool hi_counts =
      hi <= other_hi ? box_hi(from.free_box, side) <= other_hi : hi >= box_hi(neighbour.free_box, side);
  return (lo_counts ? std::abs(lo - other_lo) : 0) + (hi_counts ? std::abs(hi - other_hi) : 0);
}

GAPS gaps_along(const NHOOD_LINK& link, const RUN_LINKS& run) {
  GAPS found{.extents = box_extent(link.work_box, run.axis),
             .extents_across = box_extent(link.work_box, across(run.axis))};
  for (const auto side : {run.before, run.after}) {
    // Each gap is measured from the link before it in the walk, not always from the clump itself.
    const NHOOD_LINK* from = &link;
    for (i32 i = 0; i < 2 && from->*side; ++i, from = from->*side) {
      const NHOOD_LINK& next = *(from->*side);
      const i32 gap = side == run.before ? box_lo(from->work_box, run.axis) - box_hi(next.work_box, run.axis)
                                         : box_lo(next.work_box, run.axis) - box_hi(from->work_box, run.axis);
      // With an extent of 20 an overlap of 5 still counts, as a gap of 0, while one of 6 is left
      // out. The walk goes on past it to the next neighbour.
      if (4 * -gap > box_extent(next.work_box, run.axis)) continue;  // boxes that overlap tell nothing
      ++found.count;
      found.gaps += std::max(gap, 0);
      found.offsets += offset_across(link, *from, next, across(run.axis));
      found.extents += box_extent(next.work_box, run.axis);
      found.extents_across += box_extent(next.work_box, across(run.axis));
    }
  }
  return found;
}

void direction_from_gaps(NHOOD_LINK& link) {
  constexpr i32 ENOUGH = 2;
  const GAPS row = gaps_along(link, ROW_LINKS), column = gaps_along(link, COLUMN_LINKS);
  // With two gaps each way the tighter run wins, and a tie goes to horizontal. With two in one
  // direction only, that run must be dense by itself, and a column must not look like lines lying
  // under each other.
  if (row.count >= ENOUGH && column.count >= ENOUGH) {
    set_direction(link, column.mean() >= row.mean() ? NHOOD_LINK::HORIZONTAL : NHOOD_LINK::VERTICAL, FROM_BOTH_SIDES);
  } else if (row.count >= ENOUGH && row.is_dense_run(column.count)) {
    set_direction(link, NHOOD_LINK::HORIZONTAL, FROM_ONE_SIDE);
  } else if (column.count >= ENOUGH && column.is_dense_run(row.count) && !column.is_pile_of_lines()) {
    set_direction(link, NHOOD_LINK::VERTICAL, FROM_ONE_SIDE);
  } else {
    set_direction(link, NHOOD_LINK::UNDECIDED, 0);
  }
}

// --- Votes ---

struct VOTES {
  i32 count = 0, horizontal = 0, vertical = 0;
};

// The next two neighbours on either side vote; who is no peer of the clump ends its side. is_peer(neighbour, gap,
// extent) gets the gap along the run, and the clump's extent.
template <class PEER>
VOTES votes_along(const NHOOD_LINK& link, const RUN_LINKS& run, PEER&& is_peer) {
  // Undecided peers raise the count but neither sum, so a side can have voters and still no votes.
  VOTES votes;
  const i32 extent = box_extent(link.work_box, run.axis);
  for (const auto side : {run.before, run.after}) {
    // Moves along with the walk, so that the gap of the second neighbour starts at the first.
    I2BOX from = link.work_box;
    const NHOOD_LINK* next = link.*side;
    for (i32 i = 0; i < 2 && next; ++i, next = next->*side) {
      // The clump's own box is taken here, which covers both parts once a stacked pair has been
      // joined.
      const I2BOX& box = next->clump->box;
      const i32 gap = side == run.before ? box_lo(from, run.axis) - box_hi(box, run.axis)
                                         : box_lo(box, run.axis) - box_hi(from, run.axis);
      if (!is_peer(*next, gap, extent)) break;
      ++votes.count;
      votes.horizontal += next->kind == NHOOD_LINK::HORIZONTAL;
      votes.vertical += next->kind == NHOOD_LINK::VERTICAL;
      from = box;
    }
  }
  return votes;
}

// A decided clump changes sides when nothing speaks for it, or its own line speaks against it.
bool is_outvoted(const NHOOD_LINK& link, const VOTES& row, const VOTES& column) {
  constexpr i32 MANY = 3;
  // At most eight links vote. A horizontal one turns with no vote for it and four against, or when
  // its row has three vertical and no horizontal votes and the total agrees: row 0 to 3 and column
  // 2 to 1 make 2 against 4.
  const i32 horizontal = row.horizontal + column.horizontal, vertical = row.vertical + column.vertical;
  if (link.kind == NHOOD_LINK::HORIZONTAL)
    return (horizontal == 0 && vertical > MANY) ||
           (row.horizontal == 0 && row.vertical >= MANY && horizontal < vertical);
  return (vertical == 0 && horizontal > MANY) ||
         (column.vertical == 0 && column.horizontal >= MANY && vertical < horizontal);
}

// `share`: of the other side's votes, in quarters, that a side must exceed when rows and columns have voted.
void decide_by_votes(NHOOD_LINK& link, const VOTES& row, const VOTES& column, bool allow_flip, i32 share) {
  if (link.kind != NHOOD_LINK::UNDECIDED) {
    if (!allow_flip || !is_outvoted(link, row, column)) return;
    const bool was_horizontal = link.kind == NHOOD_LINK::HORIZONTAL;
    return set_direction(link, was_horizontal ? NHOOD_LINK::VERTICAL : NHOOD_LINK::HORIZONTAL, FROM_FLIP);
  }
  const i32 horizontal = row.horizontal + column.horizontal, vertical = row.vertical + column.vertical;
  // If only one of the runs has voters, its direction needs a plain majority. If both have, the
  // share decides: with 3 quarters, 2 against 2 is enough, as 3 * 2 / 4 = 1, and rows win as they
  // are asked first; with 4 quarters a tie leaves the link undecided.
  const bool both = row.count > 0 && column.count > 0;
  if (row.count > 0 && horizontal > (both ? share * vertical / 4 : vertical)) {
    set_direction(link, NHOOD_LINK::HORIZONTAL, FROM_VOTE);
  } else if (column.count > 0 && vertical > (both ? share * horizontal / 4 : horizontal)) {
    set_direction(link, NHOOD_LINK::VERTICAL, FROM_VOTE);
  }
}

void direction_vote_by_size(NHOOD_LINK& link, bool allow_flip) {
  constexpr i32 TOLERANCE = 2;
  // Peers are of like letter size, however far apart; a heading does not vote on the small print
  // beside it.
  const auto is_peer = [&link](const NHOOD_LINK& other, i32, i32) {
    return std::abs(link.clump->quarter_height - other.clump->quarter_height) <= TOLERANCE;
  };
  decide_by_votes(link, votes_along(link, ROW_LINKS, is_peer), votes_along(link, COLUMN_LINKS, is_peer), allow_flip, 4);
}

void direction_vote_by_proximity(NHOOD_LINK& link) {
  // Peers are those nearer than the clump is long in that direction, whatever their size.
  const auto is_peer = [](const NHOOD_LINK&, i32 gap, i32 extent) { return gap < extent; };
  decide_by_votes(link, votes_along(link, ROW_LINKS, is_peer), votes_along(link, COLUMN_LINKS, is_peer), true, 3);
}

// --- Directions that nothing supports ---

// The gap to the nearest neighbour that stands in line; a dot between two letters is looked past.
i32 aligned_gap(const NHOOD_LINK& link, const RUN_LINKS& run) {
  // Returns the largest i32 when nothing stands in line, so a missing neighbour loses against any
  // real gap.
  constexpr i32 SAME_EDGE = 6;  // pixels
  const Axis axis = run.axis, side = across(axis);
  const I2BOX& own = link.work_box;
  const i32 tolerance = box_extent(own, side) / 4;
  const auto in_line = [&](const I2BOX& box) {
    return std::abs(box_lo(box, side) - box_lo(own, side)) < tolerance &&
           std::abs(box_hi(box, side) - box_hi(own, side)) < tolerance;
  };
  const NHOOD_LINK *before = link.*run.before, *after = link.*run.after;
  // A hyphen or comma is not in line with the letters beside it. If those two agree with each
  // other and reach past it on both sides, they count all the same.
  const bool between_equals = before && after &&
                              std::abs(box_lo(before->work_box, side) - box_lo(after->work_box, side)) < SAME_EDGE &&
                              std::abs(box_hi(before->work_box, side) - box_hi(after->work_box, side)) < SAME_EDGE;
  const auto spans_own = [&](const I2BOX& box) {
    return between_equals && box_lo(box, side) <= box_lo(own, side) && box_hi(box, side) >= box_hi(own, side);
  };

  i32 nearest = std::numeric_limits<i32>::max();
  for (const auto next : {run.before, run.after}) {
    const NHOOD_LINK* neighbour = link.*next;
    if (!neighbour) continue;
    const bool is_before = next == run.before;
    // Boxes that overlap give a negative gap and so count as nearest of all.
    const auto gap_to = [&](const I2BOX& box) { return -box_overlap(own, box, axis); };
    const I2BOX& box = neighbour->clump->box;
    if (in_line(box) || spans_own(box)) nearest = std::min(nearest, gap_to(box));
    const NHOOD_LINK* second = neighbour->*next;
    if (!second || !looks_like_dot(*neighbour->clump) || !in_line(second->clump->box)) continue;
    // Takes a mean letter out of the distance and halves the rest, as if a letter stood in place
    // of the dot: 30 pixels between two letters of 20 give (30 - 20) / 2 = 5.
    const i32 extents = box_extent(second->work_box, axis) + box_extent(own, axis);
    const i32 gap = (gap_to(second->clump->box) - extents / 2) / 2;
    if (gap > 0) nearest = is_before ? gap : std::min(nearest, gap);
  }
  return nearest;
}

void direction_gap_check(NHOOD_LINK& link) {
  // A kind is dropped when the nearest aligned neighbour is across its line. Equal gaps, or none
  // either way, leave it alone.
  const i32 sideways = aligned_gap(link, ROW_LINKS), up_down = aligned_gap(link, COLUMN_LINKS);
  if ((link.kind == NHOOD_LINK::HORIZONTAL && sideways > up_down) ||
      (link.kind == NHOOD_LINK::VERTICAL && sideways < up_down))
    link.kind = NHOOD_LINK::UNDECIDED;
}

const RUN_LINKS& own_run(const NHOOD_LINK& link) {
  return link.kind == NHOOD_LINK::VERTICAL ? COLUMN_LINKS : ROW_LINKS;
}

// Asks only the direct neighbours along the link's own run; one of the same kind is enough to keep
// it.
void direction_reset_isolated(NHOOD_LINK& link) {
  const RUN_LINKS& run = own_run(link);
  if (!is_kind(link.*run.before, run.kind) && !is_kind(link.*run.after, run.kind)) link.kind = NHOOD_LINK::UNDECIDED;
}

void direction_reset_without_run(NHOOD_LINK& link) {
  if (link.kind == NHOOD_LINK::UNDECIDED) return;
  const RUN_LINKS& run = own_run(link);
  for (const auto side : {run.before, run.after}) {
    // More patient than direction_reset_isolated(): one link of another kind may stand between
    // this one and the next of its own.
    const NHOOD_LINK* next = link.*side;
    if (is_kind(next, run.kind) || (next && is_kind(next->*side, run.kind))) return;
  }
  set_direction(link, NHOOD_LINK::UNDECIDED, 0);
}

void direction_enclosed(NHOOD_LINK& link) {
  // All four neighbours must be there and agree; at the edge of a text this rule does nothing.
  const auto all_around = [&link](NHOOD_LINK::KIND kind) {
    return is_kind(link.left, kind) && is_kind(link.right, kind) && is_kind(link.up, kind) && is_kind(link.down, kind);
  };
  if (link.kind != NHOOD_LINK::HORIZONTAL) return;
  if (all_around(NHOOD_LINK::VERTICAL)) {
    set_direction(link, NHOOD_LINK::VERTICAL, 0);
  } else if (all_around(NHOOD_LINK::HORIZONTAL)) {
    link.strength = 0;
  }
}

// --- Characters of several parts ---

// Parts that lie one behind the other along `pile` are no line but a character, when letters of its size stand beside
// it in lines of the other direction. A row of parts may be as high as it likes, a column only SMALL wide.
void small_pile_to_line(NHOOD_LINK& link, const RUN_LINKS& pile) {
  constexpr i32 LETTERS_A_SIDE = 3, ENOUGH_LETTERS = 3;
  const RUN_LINKS& line = other_run(pile);
  const Axis axis = pile.axis;
  // Collects the parts on both sides of the link into one box. The size is tested before a part is
  // added, so the last one may push the box over SMALL; the check below then gives up.
  I2BOX character = link.clump->box;
  for (const auto side : {pile.before, pile.after}) {
    const NHOOD_LINK* part = link.*side;
    for (; part && part->kind != line.kind && box_extent(character, axis) <= SMALL; part = part->*side)
      character |= part->work_box;
  }
  if (box_extent(character, axis) > SMALL || (axis == Axis::Y && character.width() > SMALL)) return;

  // Letters may be a third larger than the character: for one of 30 pixels, up to 40. The limit
  // holds for each letter and again for all of them together with the character, so letters on a
  // slant or from another line fail.
  const i32 limit = 4 * box_extent(character, axis) / 3;
  I2BOX letters = character;
  i32 count = 0;
  for (const auto side : {line.before, line.after}) {
    const NHOOD_LINK* letter = link.*side;
    for (i32 i = 0; i < LETTERS_A_SIDE && is_kind(letter, line.kind); ++i, letter = letter->*side) {
      if (box_extent(letter->work_box, axis) > limit) break;
      letters |= letter->work_box;
      ++count;
    }
  }
  if (count < ENOUGH_LETTERS || box_extent(letters, axis) > limit) return;
  link.kind = line.kind;
  // The parts within the character turn with it, or they would go on as a line of their own.
  for (const auto side : {pile.before, pile.after})
    for (NHOOD_LINK* part = link.*side; part && character.contains(part->work_box); part = part->*side)
      part->kind = line.kind;
}
void small_column_to_horizontal(NHOOD_LINK& link) { small_pile_to_line(link, COLUMN_LINKS); }
void small_row_to_vertical(NHOOD_LINK& link) { small_pile_to_line(link, ROW_LINKS); }

// A colon's dots and the strokes of "=" stand one above the other, between the same two letters. The lower one takes
// the place of both in all links.
class STACKED_PAIRS {
 public:
  explicit STACKED_PAIRS(std::span<NHOOD_LINK* const> links) : links_(links) {}

  // All pairs are judged first and the links redirected afterwards, since judging needs to see who
  // stood above whom.
  void join() {
    for (NHOOD_LINK* link : links_)
      if (link->kind == NHOOD_LINK::VERTICAL) judge(*link);
    if (joined_.empty()) return;
    for (NHOOD_LINK* link : links_)
      for (const auto side : {&NHOOD_LINK::left, &NHOOD_LINK::right, &NHOOD_LINK::up, &NHOOD_LINK::down})
        if (NHOOD_LINK* now = current(link->*side); now != link) link->*side = now;
  }

 private:
  // One step is enough: what has been joined runs across, and is not joined again.
  NHOOD_LINK* current(NHOOD_LINK* link) const {
    const auto found = joined_.find(link);
    return found == joined_.end() ? link : found->second;
  }

  void judge(NHOOD_LINK& link) {
    const auto is_vertical = [](const NHOOD_LINK* other) { return is_kind(other, NHOOD_LINK::VERTICAL); };
    NHOOD_LINK* upper = link.up;
    // Just two vertical links in a column are a candidate. A third one above or below makes it a
    // real column, and it stays.
    if (is_vertical(upper) && !is_vertical(link.down) && !is_vertical(upper->up)) {
      if (!is_one_character(link, *upper)) return;
      link.clump->box |= upper->clump->box;
      link.up = nullptr;
      joined_[upper] = &link;
      link.kind = upper->kind = NHOOD_LINK::HORIZONTAL;
    } else if (!is_vertical(upper) && !is_vertical(link.down) && !is_vertical(link.left) && !is_vertical(link.right)) {
      link.kind = NHOOD_LINK::HORIZONTAL;
    }
  }

  bool is_one_character(const NHOOD_LINK& link, const NHOOD_LINK& upper) const {
    constexpr i32 SPECK = 8, TOLERANCE = 5;  // pixels
    // Neighbours may have been joined already, so both parts are asked for the link that now
    // stands for each side.
    const NHOOD_LINK *left = current(link.left), *right = current(link.right);
    if (left != current(upper.left) || right != current(upper.right)) return false;
    // Leaves room for the tolerance to be added without overflow.
    constexpr i32 NONE = std::numeric_limits<i32>::max() - TOLERANCE;
    i32 width = NONE, height = NONE;
    for (const NHOOD_LINK* beside : {left, right}) {
      // Specks say nothing about the size of letters. If neither side has a larger clump, the
      // width stays NONE and the pair is not joined.
      if (!beside || beside->work_box.width() <= SPECK || beside->work_box.height() <= SPECK) continue;
      width = std::min(width, beside->work_box.width());
      height = std::min(height, beside->work_box.height());
    }
    I2BOX whole = link.clump->box;
    whole |= upper.clump->box;
    // The pair has to fit the smaller measure of each: neighbours of 18 by 30 and 22 by 28 allow
    // 23 by 33.
    return width != NONE && whole.width() <= width + TOLERANCE && whole.height() <= height + TOLERANCE;
  }

  std::span<NHOOD_LINK* const> links_;
  std::unordered_map<const NHOOD_LINK*, NHOOD_LINK*> joined_;
};
void join_stacked_pairs(std::span<NHOOD_LINK* const> links) { STACKED_PAIRS(links).join(); }

// --- Small cells ---

// All clumps of a cell run the way of most.
void cell_majority_direction(std::span<NHOOD_LINK* const> links) {
  // There and back through a line: its length, and where it begins.
  const auto line_length = [&links](const NHOOD_LINK*& at, NHOOD_LINK* NHOOD_LINK::*first,
                                    NHOOD_LINK* NHOOD_LINK::*second) {
    std::size_t steps = 0;
    // Steps are counted both ways: from the middle of five it is 2 there and 4 back, 6 in all. The
    // limit ends the walk even if links should form a ring.
    for (const auto side : {first, second})
      for (std::size_t i = 0; at->*side && i < links.size(); ++i, ++steps) at = at->*side;
    return steps;
  };
  for (NHOOD_LINK* link : links) {
    if (link->kind != NHOOD_LINK::UNDECIDED) continue;
    const NHOOD_LINK* at = link;
    const std::size_t row = line_length(at, &NHOOD_LINK::right, &NHOOD_LINK::left);
    // Starts where the walk along the row has ended, at its left end.
    const std::size_t column = line_length(at, &NHOOD_LINK::up, &NHOOD_LINK::down);
    if (row != column) link->kind = row > column ? NHOOD_LINK::HORIZONTAL : NHOOD_LINK::VERTICAL;
  }
  const auto [horizontal, vertical, undecided] = count_directions(links);
  // Equal counts make every link of the cell undecided, which also keeps the division below from a
  // total of 0. clump_directions() then settles them by its own votes and the majority.
  const NHOOD_LINK::KIND kind = horizontal > vertical   ? NHOOD_LINK::HORIZONTAL
                                : horizontal < vertical ? NHOOD_LINK::VERTICAL
                                                        : NHOOD_LINK::UNDECIDED;
  const i32 strength = kind == NHOOD_LINK::UNDECIDED ? 0 : 100 * horizontal / (horizontal + vertical + undecided);
  for (NHOOD_LINK* link : links) set_direction(*link, kind, vertical == 0 && horizontal > 0 ? 100 : strength);
}

}  // namespace

DIRECTION_COUNTS count_directions(std::span<NHOOD_LINK* const> links) {
  DIRECTION_COUNTS counts;
  for (const NHOOD_LINK* link : links)
    ++(link->kind == NHOOD_LINK::HORIZONTAL ? counts.horizontal
       : link->kind == NHOOD_LINK::VERTICAL ? counts.vertical
                                            : counts.undecided);
  return counts;
}

void classify_directions(std::span<NHOOD_LINK* const> links, bool small_cell) {
  // Each rule sees what the one before has made of all clumps.
  const auto for_all = [&links](auto&& rule) {
    for (NHOOD_LINK* link : links) rule(*link);
  };
  // Must come first, as the gaps are measured on work_box.
  for_all([](NHOOD_LINK& link) { link.work_box = link.clump->box; });
  for_all(direction_from_gaps);
  show_directions_window("directions by gaps", links);

  for_all([](NHOOD_LINK& link) { direction_vote_by_size(link, true); });
  for_all(direction_vote_by_proximity);
  // The two checks take back kinds that the votes have spread too far.
  for_all(direction_gap_check);
  for_all(direction_reset_isolated);
  show_directions_window("directions with support", links);
  // No flips this time: the links just reset are filled in again, while those that passed the
  // checks keep their kind.
  for_all([](NHOOD_LINK& link) { direction_vote_by_size(link, false); });
  // Needs the vertical kinds settled so far. It changes kinds and neighbours, so both votes are
  // repeated after it.
  join_stacked_pairs(links);

  for_all([](NHOOD_LINK& link) { direction_vote_by_size(link, true); });
  for_all(direction_vote_by_proximity);
  show_directions_window("directions by votes", links);

  // Here the rules run one after the other on each link before the next link has its turn, so
  // later ones see finished neighbours.
  for_all([](NHOOD_LINK& link) {
    direction_reset_without_run(link);
    direction_enclosed(link);
    const I2BOX& box = link.clump->box;
    if (box.width() > SMALL || box.height() > SMALL) return;
    // An undecided link may go through both rules.
    if (link.kind != NHOOD_LINK::HORIZONTAL) small_column_to_horizontal(link);
    if (link.kind != NHOOD_LINK::VERTICAL) small_row_to_vertical(link);
  });
  // Comes after all other rules because it replaces the kind of every link in the cell.
  if (small_cell) cell_majority_direction(links);
  show_directions_window("directions by rules", links);
}

}  // namespace zenk
