// A debug view of how smooth outlines run: every eight turns in a row form a window, a table says which are smooth.
//
// A window's number takes in one turn after the other: 3 w + turn, modulo TURN_WINDOWS. A turn is the difference of two
// step codes: 0 straight on, 1 to the left, 3 to the right.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_BASE;
struct POLY_STEP;

inline constexpr i32 TURN_WINDOWS = 6561;  // 3 to the 8th

struct WINDOW_VOTES {
  i32 marked = 0, unmarked = 0;
};
// Adds the windows of a chain-coded outline, one for each step; false when it has fewer than 32 steps or is none.
bool outline_turn_window_votes(const POLY_BASE& node, std::span<const u8> marks, WINDOW_VOTES& votes,
                               bool with_children);

enum class SMOOTHNESS { ROUGH, SMOOTH, NOT_JUDGED };
using DRAW_SMOOTHNESS = std::function<void(const POLY_STEP&, SMOOTHNESS)>;
// Draws the topmost outlines of letter and word size below the list; those inside them take part in the judgement.
void outlines_show_smoothness(const DLIST<POLY_BASE>& nodes, std::span<const u8> marks, const DRAW_SMOOTHNESS& draw);

// Lines of 50 digits with a character between them, 0 for a window that is not smooth. What the file lacks is 0.
std::vector<u8> read_turn_window_marks(const char* path);
// Draws by the marks of the file that `pparse_smoothness_marks` names.
void clumps_debug_from_file(const DLIST<POLY_BASE>& nodes, const DRAW_SMOOTHNESS& draw);

}  // namespace zenk
