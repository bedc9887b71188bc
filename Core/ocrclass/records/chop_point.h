// Chop points: places on an outline where a cut may start or end.
//
// A cut runs from a point to its partner across a stroke, and goes on from the partner's next chop when it has to cross
// several strokes; a whole cut is such a chain. Every chain-coded outline owns the list of its points.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_STEP;

inline constexpr i32 NO_CHOP_SCORE = -300000;
inline constexpr int STRONG_CHOP = 50;  // from this value on a chop point counts as strong

struct CHOP_PT : DLIST_PTR {
  enum FLAG : u32 {
    RUN_END = 0x1,          // stands at the end of a level run of steps; otherwise at its start, or alone
    SELECTED = 0x2,         // of the cut that was chosen for its place
    DROPPED = 0x4,          // no longer valid; removed by the next outline_tree_drop_chops
    EXTENDED = 0x8,         // the second half of the record is filled; never on a copy
    PREFERRED = 0x10,       // cuts a bridge between two strokes
    ACCEPTED = 0x20,        // cut that choppers may use
    ACCEPTED_CHAIN = 0x40,  // the same of a chain, on all its points
    AVOIDED = 0x80,         // passed over for the cut of a bridge
    SURE = 0x100,           // sure enough to cut there before anything is read
  };

  I2COORD position;
  CHOP_PT* partner = nullptr;    // other end of the cut; a whole link is mutual
  CHOP_PT* next_chop = nullptr;  // on the partner's outline: where the chain's next cut starts
  CHOP_PT* copy = nullptr;       // the copy made last; valid until outline_chops_unlink
  POLY_STEP* outline = nullptr;  // the outline it lies on
  i32 index = 0;                 // the outline's point where it lies
  i32 feature = 0;               // shape feature, kept by scoring
  i32 model_score = NO_CHOP_SCORE;
  i16 value = 0;     // higher is a better place; also the order number during a cut
  i8 direction = 0;  // +1 down, -1 up: how the outline arrives; 0 none. A chain starts at -1 without next chop
  i8 type = 0;       // index into "XMVP"
  u32 flags = 0;     // FLAG

  // Filled when EXTENDED is set.
  I2BOX box;  // of the stroke at the point
  i32 group = -1;
  i32 partner_cost = 0;
  i32 next_cost = 0;
  i32 incoming = 0;           // how many points have this one as their next chop
  I2COORD arriving, leaving;  // tangents of the outline
};

inline bool chop_pt_test_flag(const CHOP_PT& chop, u32 mask) { return (chop.flags & mask) != 0; }
inline void chop_pt_set_flag(CHOP_PT& chop, u32 mask, bool on = true) {
  chop.flags = on ? chop.flags | mask : chop.flags & ~mask;
}

// Appends a new extended point on the outline to the list, which owns it; an index outside wraps around once.
CHOP_PT& chop_pt_create(I2COORD position, int direction, bool run_end, POLY_STEP& outline, i32 index,
                        DLIST<CHOP_PT>& list);
// Copies the first half of the record and leaves source.copy on the copy.
void chop_pt_copy(CHOP_PT& dest, CHOP_PT& source);
void chop_list_copy(const DLIST<CHOP_PT>& source, DLIST<CHOP_PT>& dest);  // appends copies
// Turns the links of a copy to the copies of their targets. The first, for a point whose partner may not have been
// copied, makes the old partner's partner point here instead.
void chop_pt_relink(CHOP_PT& chop);
void chop_list_relink(DLIST<CHOP_PT>& list);

// b answers the link only when it has none yet or when the new one is cheaper. b may be null.
void chop_pt_set_partner(CHOP_PT& a, CHOP_PT* b, i32 cost);
void chop_pt_set_next(CHOP_PT& a, CHOP_PT* b, i32 cost);
// How a and its partner p belong together: -1 not at all, 0 mutual, 1 mutual with p dropped, 2 p is paired with another
// point of a's group, 3 p prefers another point but not by half the cost, 4 p has no partner.
int chop_pt_pair_kind(const CHOP_PT& a);
bool chop_pt_better(const CHOP_PT& a, const CHOP_PT& b);
// Whether a cut that leaves the point along `vector` stays on the outline's `sign` side between arriving and leaving
// edge.
bool chop_pt_cut_inside(const CHOP_PT& a, bool sign, I2COORD vector);
i64 chop_chain_length2(const CHOP_PT* a);  // squared lengths of the chain's cuts, summed; 0 for none
// Smallest or largest x of the strokes from a to b along their common outline, folded into `acc`; on different outlines
// that of the two points.
i32 chop_min_x_between(const CHOP_PT& a, const CHOP_PT& b, i32 acc);
i32 chop_max_x_between(const CHOP_PT& a, const CHOP_PT& b, i32 acc);

// Orders for DLIST::sort.
inline i32 compare_chop_pts(const CHOP_PT& a, const CHOP_PT& b) { return b.value - a.value; }  // best first
inline i32 compare_chop_pts_rising(const CHOP_PT& a, const CHOP_PT& b) { return a.value - b.value; }
inline i32 compare_chop_x(const CHOP_PT& a, const CHOP_PT& b) { return a.position.x - b.position.x; }
i32 compare_chop_dir_x(const CHOP_PT& a, const CHOP_PT& b);  // direction as a byte: 0, 1, then -1
i32 compare_chop_group_x(const CHOP_PT& a, const CHOP_PT& b);
i32 compare_chop_index(const CHOP_PT& a, const CHOP_PT& b);
// By outline, then by index: list.sort(compare_chop_outline_index(list)). Outlines stand in the order in which the list
// first names them, so that nothing depends on addresses.
class compare_chop_outline_index {
 public:
  explicit compare_chop_outline_index(const DLIST<CHOP_PT>& list);
  i32 operator()(const CHOP_PT& a, const CHOP_PT& b) const;

 private:
  std::vector<std::pair<const POLY_STEP*, i32>> places_;  // sorted by address, for look-up only
};

std::string chop_pt_string(const CHOP_PT& chop);  // for debug output

}  // namespace zenk
