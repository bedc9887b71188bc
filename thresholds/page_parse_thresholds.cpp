/*
 * Defines the page parse tunables that the header declares extern, so that each exists once in the
 * program. An entry hands its constructor its name as text and a starting value. The text is how
 * the value is found from outside, by stored settings or by the host, so it has to match the
 * variable and must not change on its own. Limits that steer the parse come first, then results
 * and dump names, then windows, whose starting levels keep them closed.
 */
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

// Width 2480 and height 3508 give 0.2 * 5988 = 1197.6, so the limit of 1024 applies; it takes over
// once the sum passes 5120.
DOUBLE_THRESHOLD pparse_speckle_minperimeter_thrratio{"pparse_speckle_minperimeter_thrratio", 0.2};
INT_THRESHOLD pparse_speckle_minperimeter_thrlimit{"pparse_speckle_minperimeter_thrlimit", 1024};
// On the same page 0.1 * 2480 allows 248 long outlines; the cap of 512 matters only when the
// shorter side passes 5120.
DOUBLE_THRESHOLD pparse_speckle_minperimeter_cntratio{"pparse_speckle_minperimeter_cntratio", 0.1};
INT_THRESHOLD pparse_speckle_minperimeter_cntlimit{"pparse_speckle_minperimeter_cntlimit", 512};
// A second way to the same result: on a page of 8,000,000 pixels it takes 160,000 single ones.
DOUBLE_THRESHOLD pparse_speckle_area1_arearatio{"pparse_speckle_area1_arearatio", 0.02};
INT_THRESHOLD pparse_noise_MarkLinePartClumps{"pparse_noise_MarkLinePartClumps", 1};

INT_THRESHOLD pparse_time_limit{"pparse_time_limit", 0};

// The comparison is strict: 999 falls below this limit, 1000 does not.
INT_THRESHOLD pparse_boxtext_threshold{"pparse_boxtext_threshold", 1000};
INT_THRESHOLD pparse_minclumps_threshold{"pparse_minclumps_threshold", 30};
INT_THRESHOLD pparse_retypeboxregn_old{"pparse_retypeboxregn_old", 0};
// A share of the page, so it has to stay below 1, or no rectangle on the page could count as its
// frame.
DOUBLE_THRESHOLD pparse_rectnewdecratio{"pparse_rectnewdecratio", 0.95};
INT_THRESHOLD pparse_consolidateregionsthr{"pparse_consolidateregionsthr", 400};
INT_THRESHOLD pparse_fixpitch_run{"pparse_fixpitch_run", 1};

// Factors of the clump's size, not pixels: a clump of 20 looks 50 pixels along the line in Latin
// text, but 28 in East Asian.
DOUBLE_THRESHOLD edges_neighbour_search_Latin_x{"edges_neighbour_search_Latin_x", 2.5};
DOUBLE_THRESHOLD edges_neighbour_search_Chinese_x{"edges_neighbour_search_Chinese_x", 1.4};
DOUBLE_THRESHOLD edges_neighbour_search_Latin_y{"edges_neighbour_search_Latin_y", 2.5};
DOUBLE_THRESHOLD edges_neighbour_search_Chinese_y{"edges_neighbour_search_Chinese_y", 1.4};
DOUBLE_THRESHOLD edges_neighbour_search_narrow_Latin{"edges_neighbour_search_narrow_Latin", 1.7};
DOUBLE_THRESHOLD edges_neighbour_search_narrow_Chinese{"edges_neighbour_search_narrow_Chinese", 1.3};
// Here the East Asian factor is the larger one, unlike in the search pairs above.
DOUBLE_THRESHOLD edges_neighbour_greenbelt_Latin{"edges_neighbour_greenbelt_Latin", 0.5};
DOUBLE_THRESHOLD edges_neighbour_greenbelt_Chinese{"edges_neighbour_greenbelt_Chinese", 0.7};
// 24 pixels at 300 dpi are 0.08 inch; at another resolution that length is another number of
// pixels.
INT_THRESHOLD edges_repeats_minwidth{"edges_repeats_minwidth", 24};

// A divisor, so it must not be 0. Size 40 tolerates 40 / 5 = 8 pixels; below size 10 the 2 pixels
// of the next value are the wider tolerance and decide.
INT_THRESHOLD clumpline_linesize_div{"clumpline_linesize_div", 5};
INT_THRESHOLD clumpline_linesize_thr{"clumpline_linesize_thr", 2};
INT_THRESHOLD _makeline_fix_29{"_makeline_fix_29", 0};

DOUBLE_THRESHOLD colcuts_hcut_fraction_Latin{"colcuts_hcut_fraction_Latin", 0.2};
DOUBLE_THRESHOLD colcuts_hcut_fraction_Chinese{"colcuts_hcut_fraction_Chinese", 0.15};
DOUBLE_THRESHOLD colcuts_vcut_fraction_Latin{"colcuts_vcut_fraction_Latin", 0.2};
DOUBLE_THRESHOLD colcuts_vcut_fraction_Chinese{"colcuts_vcut_fraction_Chinese", 0.15};
// With a text size of 30 pixels a gap has to reach 19.8 pixels.
DOUBLE_THRESHOLD colcuts_vblank_minwidth_Latin{"colcuts_vblank_minwidth_Latin", 0.66};
// East Asian characters stand so close that a gap of 0.15 could part columns. But such pages hold Latin words and
// stops, too, and the gaps beside these lie in a column on many of them.
DOUBLE_THRESHOLD colcuts_vblank_minwidth_Chinese{"colcuts_vblank_minwidth_Chinese", 0.66};
INT_THRESHOLD extra_colcutstest{"extra_colcutstest", 1};

// These six are outputs, not settings: 0 is only what they hold before a page has been measured.
INT_THRESHOLD _Info_total_area{"_Info_total_area", 0};
INT_THRESHOLD _Info_total_inverse{"_Info_total_inverse", 0};
INT_THRESHOLD _Info_total_nodes{"_Info_total_nodes", 0};
INT_THRESHOLD _Info_total_steps{"_Info_total_steps", 0};
INT_THRESHOLD _Info_total_leaves{"_Info_total_leaves", 0};
INT_THRESHOLD _Info_total_parents{"_Info_total_parents", 0};

// With nullptr there is no file name, which leaves both dumps off.
ARRAY_THRESHOLD _save_outline_tree_in_decomp_image{"_save_outline_tree_in_decomp_image", nullptr, 260};
ARRAY_THRESHOLD _save_tiffclump{"_save_tiffclump", nullptr, 260};

INT_THRESHOLD pparse_display_clumps{"pparse_display_clumps", 0};
INT_THRESHOLD pparse_display_clumpdirs{"pparse_display_clumpdirs", 0};
INT_THRESHOLD pparse_display_olmetric{"pparse_display_olmetric", 0};
INT_THRESHOLD pparse_display_smoothness{"pparse_display_smoothness", 0};
// Names a file that is read, unlike the two dumps above.
ARRAY_THRESHOLD pparse_smoothness_marks{"pparse_smoothness_marks", nullptr, 260};
INT_THRESHOLD pparse_display_maybes{"pparse_display_maybes", 0};
INT_THRESHOLD pparse_display_colcuts{"pparse_display_colcuts", 0};
INT_THRESHOLD pparse_display_cuts{"pparse_display_cuts", 0};
INT_THRESHOLD pparse_strikethrough_display{"pparse_strikethrough_display", 0};
INT_THRESHOLD pparse_PDF_displayletters{"pparse_PDF_displayletters", 0};
INT_THRESHOLD edges_show_repeats{"edges_show_repeats", 0};
// Starts at 1 and still shows nothing, since output begins at 2.
INT_THRESHOLD colcuts_debug_level{"colcuts_debug_level", 1};

INT_THRESHOLD clumpline_display_chars{"clumpline_display_chars", 0};
INT_THRESHOLD clumpline_display_lines{"clumpline_display_lines", 0};
INT_THRESHOLD clumpline_display_blocks{"clumpline_display_blocks", 0};
INT_THRESHOLD clumpline_check_blocks{"clumpline_check_blocks", 0};
INT_THRESHOLD clumpline_display_baselines{"clumpline_display_baselines", 0};
INT_THRESHOLD clumpline_display_processlines{"clumpline_display_processlines", 0};
INT_THRESHOLD clumpline_display_merge_miscchars{"clumpline_display_merge_miscchars", 0};
INT_THRESHOLD clumpline_display_merge_aftermiscchars{"clumpline_display_merge_aftermiscchars", 0};
INT_THRESHOLD clumpline_display_merge_smalllines{"clumpline_display_merge_smalllines", 0};
INT_THRESHOLD clumpline_display_merge_baselines{"clumpline_display_merge_baselines", 0};
INT_THRESHOLD clumpline_display_merge_lines_leftright{"clumpline_display_merge_lines_leftright", 0};
INT_THRESHOLD clumpline_display_merge_blocks{"clumpline_display_merge_blocks", 0};
INT_THRESHOLD clumpline_display_merge_2blocks{"clumpline_display_merge_2blocks", 0};
INT_THRESHOLD clumpline_display_merge_justified{"clumpline_display_merge_justified", 0};
INT_THRESHOLD clumpline_display_merge_justified_last{"clumpline_display_merge_justified_last", 0};
INT_THRESHOLD clumpline_display_merge_accents{"clumpline_display_merge_accents", 0};
INT_THRESHOLD clumpline_display_merge_smallblocks{"clumpline_display_merge_smallblocks", 0};
INT_THRESHOLD clumpline_display_3lines{"clumpline_display_3lines", 0};
INT_THRESHOLD clumpline_display_merge3lines{"clumpline_display_merge3lines", 0};
INT_THRESHOLD clumpline_display_mergebullets{"clumpline_display_mergebullets", 0};
INT_THRESHOLD clline_display_createblocks{"clline_display_createblocks", 0};

INT_THRESHOLD pparse_PDF_displaylines{"pparse_PDF_displaylines", 0};

}  // namespace zenk
