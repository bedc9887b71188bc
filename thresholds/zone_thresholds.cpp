/*
 * Gives a set of tunables their names and starting values. Numbers and switches are INT_THRESHOLD,
 * fractions DOUBLE_THRESHOLD and text ARRAY_THRESHOLD, so a new entry needs the type that suits
 * its default. No entry refers to another, so their order carries no meaning.
 */
#include "thresholds/zone_thresholds.h"

namespace zenk {

INT_THRESHOLD zone_NewCon{"zone_NewCon", 1};
DOUBLE_THRESHOLD zone_minrulelength{"zone_minrulelength", 0.25};
INT_THRESHOLD zconv_retainrulelines{"zconv_retainrulelines", 1};
INT_THRESHOLD cpparse_frameequalrate{"cpparse_frameequalrate", 80};
INT_THRESHOLD cpparse_debuglikezq{"cpparse_debuglikezq", 0};
DOUBLE_THRESHOLD postprocess_bullets_similarity{"postprocess_bullets_similarity", 0.15};

INT_THRESHOLD _Disable_TextZoneConv{"_Disable_TextZoneConv", 0};
INT_THRESHOLD zconv_convertinframes{"zconv_convertinframes", 1};
INT_THRESHOLD zconv_debug_PDF{"zconv_debug_PDF", 0};

// Text entries start as nullptr, that is, with no text given.
ARRAY_THRESHOLD pattern_file{"pattern_file", nullptr, 260};
INT_THRESHOLD pattern_file_changed{"pattern_file_changed", 0};
ARRAY_THRESHOLD pattern_file_train{"pattern_file_train", nullptr, 260};
// The choices stand in the entry itself instead of a shared type. Counted from 0, the default is
// tarsel and 1 is patch.
INT_THRESHOLD pattern_file_mode{"pattern_file_mode", 0, "enum: tarsel,patch"};

ARRAY_THRESHOLD page_saveall{"page_saveall", nullptr, 260};
ARRAY_THRESHOLD page_saveallruntest{"page_saveallruntest", nullptr, 260};
ARRAY_THRESHOLD _LatinAsianMergeLCS{"_LatinAsianMergeLCS", nullptr, 260};
INT_THRESHOLD title_debug_log{"title_debug_log", 0};

INT_THRESHOLD zone_Display{"zone_Display", 0};
INT_THRESHOLD zconv_debug_displaypcon{"zconv_debug_displaypcon", 0};
INT_THRESHOLD zconv_debug_displaytempimage{"zconv_debug_displaytempimage", 0};
INT_THRESHOLD cpparse_display_frames{"cpparse_display_frames", 0};
INT_THRESHOLD title_displayrect{"title_displayrect", 0};
INT_THRESHOLD leader_window{"leader_window", 0};
INT_THRESHOLD underline_display_fakerules{"underline_display_fakerules", 0};
INT_THRESHOLD underline_display_classifyrules{"underline_display_classifyrules", 0};
INT_THRESHOLD postprocess_display_bullets{"postprocess_display_bullets", 0};

// Starts at 1, unlike the display values before it, so keep it apart when those are changed as a
// group.
INT_THRESHOLD zone_framenew{"zone_framenew", 1};

}  // namespace zenk
