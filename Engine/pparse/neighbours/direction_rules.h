// Rules that tell from a clump's neighbours whether its text runs across or down.
//
// Letters stand closer to those of their own line than to the next line. That settles most clumps; the rules after it
// let neighbours outvote the rest and take back what nothing around a clump supports.
#pragma once

#include <span>

#include "Engine/pparse/neighbours/neighbour_grid.h"

namespace zenk {

// The links that lead along the lines of one direction, and the kind of clumps in them.
struct RUN_LINKS {
  Axis axis;
  NHOOD_LINK *NHOOD_LINK::*before, *NHOOD_LINK::*after;
  NHOOD_LINK::KIND kind;
};
inline constexpr RUN_LINKS ROW_LINKS{Axis::X, &NHOOD_LINK::left, &NHOOD_LINK::right, NHOOD_LINK::HORIZONTAL};
inline constexpr RUN_LINKS COLUMN_LINKS{Axis::Y, &NHOOD_LINK::up, &NHOOD_LINK::down, NHOOD_LINK::VERTICAL};

inline bool is_kind(const NHOOD_LINK* link, NHOOD_LINK::KIND kind) { return link && link->kind == kind; }
inline void set_direction(NHOOD_LINK& link, NHOOD_LINK::KIND kind, i32 strength) {
  link.kind = kind;
  link.strength = static_cast<u16>(strength);
}

struct DIRECTION_COUNTS {
  i32 horizontal = 0, vertical = 0, undecided = 0;
};
DIRECTION_COUNTS count_directions(std::span<NHOOD_LINK* const> links);

// Sets kind and strength of all links; neighbours and free boxes must be there. The clumps of a small table cell all
// get one direction. O(links).
void classify_directions(std::span<NHOOD_LINK* const> links, bool small_cell);

}  // namespace zenk
