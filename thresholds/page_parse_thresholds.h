// Tunable values of page parse: speckles, clumps, neighbours, text lines, column cuts and region types.
//
// Values in pairs: the one that ends in _Chinese holds for East Asian text, the one in _Latin for all other. Windows
// open when their switch is not 0.
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// Specks: a page with too many long outlines, or too many single pixels, is despeckled and parsed again.
extern DOUBLE_THRESHOLD pparse_speckle_minperimeter_thrratio;  // long: this share of width plus height
extern INT_THRESHOLD pparse_speckle_minperimeter_thrlimit;     // but no more than this, pixels
extern DOUBLE_THRESHOLD pparse_speckle_minperimeter_cntratio;  // too many: this share of the shorter side
extern INT_THRESHOLD pparse_speckle_minperimeter_cntlimit;     // but no more than this
extern DOUBLE_THRESHOLD pparse_speckle_area1_arearatio;        // or single pixels that make up this share of the page
extern INT_THRESHOLD pparse_noise_MarkLinePartClumps;          // pieces of rule lines count as noise

extern INT_THRESHOLD pparse_time_limit;  // of the parse, and again of blocking, milliseconds; 0 none

// Regions.
extern INT_THRESHOLD pparse_boxtext_threshold;      // a box with less text than this may be a picture
extern INT_THRESHOLD pparse_minclumps_threshold;    // and takes in text of fewer clumps than this
extern INT_THRESHOLD pparse_retypeboxregn_old;      // keeps both limits where text and pictures lie side by side
extern DOUBLE_THRESHOLD pparse_rectnewdecratio;     // a rectangle that covers more of the page than this is its frame
extern INT_THRESHOLD pparse_consolidateregionsthr;  // a picture with more pieces of text than this takes them in
extern INT_THRESHOLD pparse_fixpitch_run;           // nothing reads it: pitch is found later, line by line

// Neighbours: how far a clump looks for others, measured in clumps.
extern DOUBLE_THRESHOLD edges_neighbour_search_Latin_x;         // along the line
extern DOUBLE_THRESHOLD edges_neighbour_search_Chinese_x;       // the same, East Asian
extern DOUBLE_THRESHOLD edges_neighbour_search_Latin_y;         // across it
extern DOUBLE_THRESHOLD edges_neighbour_search_Chinese_y;       // the same, East Asian
extern DOUBLE_THRESHOLD edges_neighbour_search_narrow_Latin;    // across it for narrow clumps
extern DOUBLE_THRESHOLD edges_neighbour_search_narrow_Chinese;  // the same, East Asian
extern DOUBLE_THRESHOLD edges_neighbour_greenbelt_Latin;        // strip beside a line that has to be free
extern DOUBLE_THRESHOLD edges_neighbour_greenbelt_Chinese;      // the same, East Asian
extern INT_THRESHOLD edges_repeats_minwidth;                    // shortest run of marks that repeat, pixels at 300 dpi

// Text lines.
extern INT_THRESHOLD clumpline_linesize_div;  // sizes differ when they are further apart than the size over this
extern INT_THRESHOLD clumpline_linesize_thr;  // and by more than this, pixels
extern INT_THRESHOLD _makeline_fix_29;        // a clump keeps its own height as that of its letters

// Column cuts.
extern DOUBLE_THRESHOLD colcuts_hcut_fraction_Latin;      // cuts across: depth of a valley between rows of text
extern DOUBLE_THRESHOLD colcuts_hcut_fraction_Chinese;    // the same, East Asian
extern DOUBLE_THRESHOLD colcuts_vcut_fraction_Latin;      // cuts down: depth of a valley between columns
extern DOUBLE_THRESHOLD colcuts_vcut_fraction_Chinese;    // the same, East Asian
extern DOUBLE_THRESHOLD colcuts_vblank_minwidth_Latin;    // narrowest gap between columns, in text sizes
extern DOUBLE_THRESHOLD colcuts_vblank_minwidth_Chinese;  // the same, East Asian
extern INT_THRESHOLD extra_colcutstest;                   // drops a cut where there is one already

// Results that the host reads by name: the size of the page's outline tree.
extern INT_THRESHOLD _Info_total_area;     // pixels inside outlines
extern INT_THRESHOLD _Info_total_inverse;  // holes
extern INT_THRESHOLD _Info_total_nodes;    // outlines
extern INT_THRESHOLD _Info_total_steps;    // steps of all outlines
extern INT_THRESHOLD _Info_total_leaves;   // outlines with nothing inside
extern INT_THRESHOLD _Info_total_parents;  // outlines with others inside

// Dumps; empty: none.
extern ARRAY_THRESHOLD _save_outline_tree_in_decomp_image;  // outlines of the image that is split up
extern ARRAY_THRESHOLD _save_tiffclump;                     // images of the clumps

// Windows of the page.
extern INT_THRESHOLD pparse_display_clumps;         // clumps: 1 all, 3 also each one, above 8 in every case
extern INT_THRESHOLD pparse_display_clumpdirs;      // directions of the clumps, in three levels
extern INT_THRESHOLD pparse_display_olmetric;       // measures of the outlines
extern INT_THRESHOLD pparse_display_smoothness;     // smoothness of the outlines
extern ARRAY_THRESHOLD pparse_smoothness_marks;     // file that says which turns are smooth
extern INT_THRESHOLD pparse_display_maybes;         // cells of the map that are not decided yet
extern INT_THRESHOLD pparse_display_colcuts;        // column cuts
extern INT_THRESHOLD pparse_display_cuts;           // cuts after regions in the shape of a U were mended
extern INT_THRESHOLD pparse_strikethrough_display;  // words that may be struck through
extern INT_THRESHOLD pparse_PDF_displayletters;     // letters of a PDF page: 1 and 2 choose the view
extern INT_THRESHOLD edges_show_repeats;            // patterns that repeat
extern INT_THRESHOLD colcuts_debug_level;           // how columns are cut, from 2 on

// Windows of the text lines, in the order of the steps.
extern INT_THRESHOLD clumpline_display_chars;                  // characters
extern INT_THRESHOLD clumpline_display_lines;                  // lines; 2 draws more
extern INT_THRESHOLD clumpline_display_blocks;                 // blocks; 2 and 4 draw more
extern INT_THRESHOLD clumpline_check_blocks;                   // no window: checks lines and blocks after each step
extern INT_THRESHOLD clumpline_display_baselines;              // baselines
extern INT_THRESHOLD clumpline_display_processlines;           // lines while they are made
extern INT_THRESHOLD clumpline_display_merge_miscchars;        // loose characters join lines
extern INT_THRESHOLD clumpline_display_merge_aftermiscchars;   // lines once loose characters have joined
extern INT_THRESHOLD clumpline_display_merge_smalllines;       // small lines join larger ones; 2 in a second colour
extern INT_THRESHOLD clumpline_display_merge_baselines;        // lines with one baseline join
extern INT_THRESHOLD clumpline_display_merge_lines_leftright;  // lines join to the left and right
extern INT_THRESHOLD clumpline_display_merge_blocks;           // blocks join
extern INT_THRESHOLD clumpline_display_merge_2blocks;          // the two blocks of each such step
extern INT_THRESHOLD clumpline_display_merge_justified;        // justified lines join
extern INT_THRESHOLD clumpline_display_merge_justified_last;   // last line of a justified block
extern INT_THRESHOLD clumpline_display_merge_accents;          // accents join their line
extern INT_THRESHOLD clumpline_display_merge_smallblocks;      // small blocks join
extern INT_THRESHOLD clumpline_display_3lines;                 // lines in groups of three
extern INT_THRESHOLD clumpline_display_merge3lines;            // these groups join
extern INT_THRESHOLD clumpline_display_mergebullets;           // bullets join their line
extern INT_THRESHOLD clline_display_createblocks;              // blocks while they are made

// Nothing reads this; stored settings may still name it.
extern INT_THRESHOLD pparse_PDF_displaylines;  // lines of a PDF page

}  // namespace zenk
