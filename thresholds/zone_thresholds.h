// Tunable values of zone building and conversion, and of the page view.
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// Zones and frames.
extern INT_THRESHOLD zone_NewCon;                        // simplifies picture zones
extern DOUBLE_THRESHOLD zone_minrulelength;              // shortest rule line, inches
extern INT_THRESHOLD zconv_retainrulelines;              // keeps rule lines in the image that zones are made from
extern INT_THRESHOLD cpparse_frameequalrate;             // frames that share more of their area are one, percent
extern INT_THRESHOLD cpparse_debuglikezq;                // frames may be white; shows the zones at the end
extern DOUBLE_THRESHOLD postprocess_bullets_similarity;  // signs that differ less in blackness are one bullet, squared

// Conversion of zones once their text is read.
extern INT_THRESHOLD _Disable_TextZoneConv;  // leaves text zones as they are
extern INT_THRESHOLD zconv_convertinframes;  // makes pictures of noise in frames with hardly any text
extern INT_THRESHOLD zconv_debug_PDF;        // treats every page like one that comes from PDF

// The file of character patterns.
extern ARRAY_THRESHOLD pattern_file;  // its name; empty for the default, ".pat" for the one that comes with the module
extern INT_THRESHOLD pattern_file_changed;  // 1 while the patterns are not saved
extern ARRAY_THRESHOLD pattern_file_train;  // written with the patterns, to learn from them; empty: not
extern INT_THRESHOLD pattern_file_mode;     // what training writes: 0 letters for `script/train`, 1 a table of shapes

// Dumps of the page view and of the steps; empty: none.
extern ARRAY_THRESHOLD page_saveall;         // folder for the text of the pages, one file an image
extern ARRAY_THRESHOLD page_saveallruntest;  // one file for the text of all pages
extern ARRAY_THRESHOLD _LatinAsianMergeLCS;  // base name for lines of Latin and Asian text that were joined
extern INT_THRESHOLD title_debug_log;        // not 0: log of the search for titles (title_on), in the debug folder

// Windows.
extern INT_THRESHOLD zone_Display;                     // zones before and after they are simplified
extern INT_THRESHOLD zconv_debug_displaypcon;          // zones after their conversion
extern INT_THRESHOLD zconv_debug_displaytempimage;     // images that zones and titles are made from
extern INT_THRESHOLD cpparse_display_frames;           // frames
extern INT_THRESHOLD title_displayrect;                // titles, where they are looked for (title_on)
extern INT_THRESHOLD leader_window;                    // leaders and underlines
extern INT_THRESHOLD underline_display_fakerules;      // lines that are no underlines
extern INT_THRESHOLD underline_display_classifyrules;  // kinds of rule lines
extern INT_THRESHOLD postprocess_display_bullets;      // bullets

// Nothing reads this; stored settings may still name it.
extern INT_THRESHOLD zone_framenew;  // newer way to treat frames

}  // namespace zenk
