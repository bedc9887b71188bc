// Tunable values of the job: zone location, the core stage, post-processing and the transfer of results.
//
// A dump is written to the file that its threshold names; the empty name, the default, writes none.
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// What the job does.
extern INT_THRESHOLD title_on;                // looks for titles, where a host has given DecompForTitle
extern INT_THRESHOLD cpparse_onlycpparse;     // 2 ends zone location after the colour parse
extern INT_THRESHOLD cpparse_createedgemap;   // finds the edges of the page as well
extern INT_THRESHOLD cpparse_scannedimage;    // scanned: changes along the rows, times this, exceed the area
extern INT_THRESHOLD pparse_procpaletteimg;   // parses the palette image in place of the 1-bit one
extern INT_THRESHOLD orv_vie_disables_eng;    // Vietnamese switches English off
extern INT_THRESHOLD orvelcore_fpmultifix;    // finds the pitch of each text size by itself; 0: one for a whole region
extern INT_THRESHOLD mrc_signaturelininess;   // strokes at least half as line-like as this are lines, no signature
extern INT_THRESHOLD zconv_rendering_method;  // draws the outlines inside zones; 0 the clumps of each region
extern INT_THRESHOLD zconv_debug_bullets;     // turns signs at the start of lines into bullets

extern INT_THRESHOLD zenk_watch_page;  // stops where zenk_show_page says, for a developer with a browser

// What the result carries.
extern INT_THRESHOLD ignoreFlatChars;                    // leaves flat characters out
extern DOUBLE_THRESHOLD noise_limit_for_isolated_chars;  // keeps doubtful single characters on pages with less noise
extern INT_THRESHOLD orvel_mark_confident;               // marks the letters that recognition is sure of

// Results that the host reads by name.
extern INT_THRESHOLD pparse_speckle_despeckleneededretcnt;  // how often the page was despeckled and tried again
extern INT_THRESHOLD _page_slope;                           // skew of the page, thousandths
extern ARRAY_THRESHOLD _Info_diffstr_output_ov;             // summary of the last comparison with a ground truth

// Box and outline files beside the test output that arg_o names.
extern INT_THRESHOLD teeout_bk;  // boxes after blocking, ".bk.xy"; "~" where nobody has read
extern INT_THRESHOLD teeout_pp;  // the same after page parse, ".pp.xy"
extern INT_THRESHOLD teeout_co;  // outlines after the core stage, ".co.cg"

// Dumps of images.
extern ARRAY_THRESHOLD _save_preprocessedimg;    // page as it comes in, colour or grey
extern ARRAY_THRESHOLD cpparse_savecolorimage;   // image that the colour parse takes
extern ARRAY_THRESHOLD save_bwimage;             // page in black and white
extern ARRAY_THRESHOLD _save_pparseinputtiff;    // image that page parse takes
extern ARRAY_THRESHOLD _save_noisemap;           // noise map
extern ARRAY_THRESHOLD _save_image_file_in_cot;  // image of each component while outlines are followed
extern ARRAY_THRESHOLD _save_pdfauto_tiff;       // image 3 of a PDF page of pictures: PDF_INFO::graphics_mode above 0

// Dumps of outlines, lines and zones.
extern ARRAY_THRESHOLD _save_outline_tree;                     // tree of a region
extern ARRAY_THRESHOLD _save_outline_tree_before_text_decomp;  // page before its text is found
extern ARRAY_THRESHOLD _save_outline_tree_after_text_decomp;   // page after its text is found
extern ARRAY_THRESHOLD _save_outline_tree_after_blocking;      // page after blocking
extern ARRAY_THRESHOLD pparse_save_baseline;                   // baselines
extern ARRAY_THRESHOLD _save_pdfauto_zone;                     // its zones
extern ARRAY_THRESHOLD _save_aftertablebinzone;                // zones once the letters lie in their table cells
extern ARRAY_THRESHOLD _save_postprocbinzone;                  // zones at the end of post-processing

// Dumps of the text, from one step of post-processing to the next.
extern ARRAY_THRESHOLD _save_txtA;  // after the tables were parsed
extern ARRAY_THRESHOLD _save_txtN;  // after the letters were sorted into table cells
extern ARRAY_THRESHOLD _save_txtC;  // after the page was consolidated
extern ARRAY_THRESHOLD _save_txtL;  // after the leaders
extern ARRAY_THRESHOLD _save_txtS;  // after the bullets
extern ARRAY_THRESHOLD _save_txtU;  // after the bullets, a second copy

// Windows.
extern INT_THRESHOLD zconv_debug_displayUserZones;     // zones of the user while the page is parsed
extern INT_THRESHOLD zconv_debug_displayAllZones;      // all zones after page parse and at the end
extern INT_THRESHOLD zconv_debug_displayzones;         // zones and clumps while zones are converted
extern INT_THRESHOLD cpparse_displaycolorregions;      // colour regions with the colours of the tables
extern INT_THRESHOLD pparse_PDF_displaybitmaps;        // bitmaps of a PDF page
extern INT_THRESHOLD pparse_PDF_displaypageimage;      // image made from a PDF page
extern INT_THRESHOLD pparse_PDF_displaycrossinglines;  // straight edges that a PDF page kept

// Nothing reads these; stored settings may still name them.
extern INT_THRESHOLD pparse_processtextintables;  // text inside tables
extern INT_THRESHOLD img_linesforce;              // search for lines in any case
extern INT_THRESHOLD pparse_PDF_tagged_enable;    // zones from the tags of a PDF page
extern INT_THRESHOLD zconv_donotdeleteorveldata;  // data of the page after the zones are converted

}  // namespace zenk
