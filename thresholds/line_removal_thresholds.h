// Tunable values of line removal: rule lines, underlines and the characters that touch them.
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// What counts as a line.
extern INT_THRESHOLD touchline_aspectratiothreshold;           // a line is longer than its width times this
extern INT_THRESHOLD zero_out_ptrs_to_outlines_to_be_deleted;  // forgets outlines before they are deleted

// Repair of characters that touch a line; lengths in pixels.
extern INT_THRESHOLD touchline_touchchar_ImproveTouchingCharacters;  // runs the repair
extern INT_THRESHOLD touchline_touchchar_DistanceFromGap;            // nothing reads it: the whole edge is looked at
extern INT_THRESHOLD touchline_touchchar_MeanCalculatingLength;      // edge beside the gap that shows how the line runs
extern INT_THRESHOLD touchline_touchchar_MinHupSize;    // nothing reads it: the wear of the edge tells what stands out
extern INT_THRESHOLD touchline_touchchar_MaxTruncSize;  // most steps by which a piece of edge is cut back, at 300 dpi
extern INT_THRESHOLD touchline_touchchar_MaxConnectLength;  // closer pieces of edge are joined, steps

// Windows.
extern INT_THRESHOLD touchline_display_outlines;              // outlines in the search for lines
extern INT_THRESHOLD touchline_display_lists;                 // lists of lines
extern INT_THRESHOLD touchline_display_roughlyequaloutlines;  // outlines that are nearly the same
extern INT_THRESHOLD touchline_DisplayLineconnections;        // where lines meet
extern INT_THRESHOLD touchline_DisplayUnderlinesOutline;      // outlines of underlines
extern INT_THRESHOLD touchline_setunderline;                  // lines that are refused as underlines
extern INT_THRESHOLD touchline_display_chars;                 // characters on lines
extern INT_THRESHOLD touchline_touchchar_DisplayDebugWin;     // repair of touching characters
extern INT_THRESHOLD touchline_display_chopped;               // chopped characters; 1, 2 and 4 choose which kinds
extern INT_THRESHOLD touchline_display_combs;                 // combs of form fields
extern INT_THRESHOLD touchline_display_cells;                 // table cells
extern INT_THRESHOLD touchline_display_tabletype1;            // tables of the first kind
extern INT_THRESHOLD touchline_displaylineremovalfailure;     // lines that could not be removed

// Nothing reads these; stored settings may still name them.
extern INT_THRESHOLD touchline_touchchar_MaxStretchSize;  // most steps by which a piece of edge is drawn out
extern INT_THRESHOLD touchline_display_outlines_x;        // outlines that lie flat
extern INT_THRESHOLD touchline_display_outlines_y;        // upright outlines

}  // namespace zenk
