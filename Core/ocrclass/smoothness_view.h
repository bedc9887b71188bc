// A debug view of how smooth outlines run: every eight turns in a row form a window, a table says which are smooth.
#pragma once

#include <span>

#include "host/lists.h"
#include "host/types.h"

namespace zenk {

class MANWIN;
class PIXELS;
struct POLY_BASE;

inline constexpr i32 TURN_WINDOWS = 6561;  // 3 to the 8th

struct WINDOW_VOTES {
  i32 marked = 0, unmarked = 0;
};
// Adds the windows of a chain-coded outline; false when it has fewer than 32 steps or is none.
bool outline_turn_window_votes(const POLY_BASE& node, std::span<const u8> marks, WINDOW_VOTES& votes,
                               bool with_children);
// Draws every outline below the list in a colour by its smoothness.
void outlines_show_smoothness(const DLIST<POLY_BASE>& nodes, std::span<const u8> marks, MANWIN& window);
// Shows the page so, with the marks of the file that the threshold names. Nothing without a window.
void clumps_debug_from_file(const DLIST<POLY_BASE>& nodes, PIXELS& image);

}  // namespace zenk
