/*
 * Sets how line removal tells a rule line from other outlines and how far it may go in mending
 * characters that the line touched. The aspect ratio decides first what is a line; the touchchar
 * limits then bound the repair of the edges beside the gap. The display values only open windows
 * and start at 0.
 */
#include "thresholds/line_removal_thresholds.h"

namespace zenk {

// An outline 4 pixels wide has to be longer than 72 pixels to be a line.
INT_THRESHOLD touchline_aspectratiothreshold{"touchline_aspectratiothreshold", 18};
INT_THRESHOLD zero_out_ptrs_to_outlines_to_be_deleted{"zero_out_ptrs_to_outlines_to_be_deleted", 0};

// At 0 the repair does not run, and its limits below have no effect.
INT_THRESHOLD touchline_touchchar_ImproveTouchingCharacters{"touchline_touchchar_ImproveTouchingCharacters", 1};
INT_THRESHOLD touchline_touchchar_DistanceFromGap{"touchline_touchchar_DistanceFromGap", 5};
INT_THRESHOLD touchline_touchchar_MeanCalculatingLength{"touchline_touchchar_MeanCalculatingLength", 25};
INT_THRESHOLD touchline_touchchar_MinHupSize{"touchline_touchchar_MinHupSize", 5};
INT_THRESHOLD touchline_touchchar_MaxTruncSize{"touchline_touchchar_MaxTruncSize", 15};
INT_THRESHOLD touchline_touchchar_MaxStretchSize{"touchline_touchchar_MaxStretchSize", 15};
// Pieces 9 steps apart are joined, pieces 10 apart are not.
INT_THRESHOLD touchline_touchchar_MaxConnectLength{"touchline_touchchar_MaxConnectLength", 10};

INT_THRESHOLD touchline_display_outlines{"touchline_display_outlines", 0};
INT_THRESHOLD touchline_display_lists{"touchline_display_lists", 0};
INT_THRESHOLD touchline_display_roughlyequaloutlines{"touchline_display_roughlyequaloutlines", 0};
INT_THRESHOLD touchline_DisplayLineconnections{"touchline_DisplayLineconnections", 0};
INT_THRESHOLD touchline_DisplayUnderlinesOutline{"touchline_DisplayUnderlinesOutline", 0};
// Only shows refused lines; it marks nothing as underlined.
INT_THRESHOLD touchline_setunderline{"touchline_setunderline", 0};
INT_THRESHOLD touchline_display_chars{"touchline_display_chars", 0};
INT_THRESHOLD touchline_touchchar_DisplayDebugWin{"touchline_touchchar_DisplayDebugWin", 0};
// More than an on and off switch, as its value picks the kinds shown.
INT_THRESHOLD touchline_display_chopped{"touchline_display_chopped", 0};
INT_THRESHOLD touchline_display_combs{"touchline_display_combs", 0};
INT_THRESHOLD touchline_display_cells{"touchline_display_cells", 0};
INT_THRESHOLD touchline_display_tabletype1{"touchline_display_tabletype1", 0};
INT_THRESHOLD touchline_displaylineremovalfailure{"touchline_displaylineremovalfailure", 0};

INT_THRESHOLD touchline_display_outlines_x{"touchline_display_outlines_x", 0};
INT_THRESHOLD touchline_display_outlines_y{"touchline_display_outlines_y", 0};

}  // namespace zenk
