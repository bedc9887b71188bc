/*
 * Holds the defaults for splitting a page into selector, foreground and background, for judging
 * boxes on PDF pages and for the vote on rule lines. The limits work in different units, among
 * them percent, pixels, inches and plain ratios, so a value can't be carried over from one to
 * another. Both generation times are outputs, while the file and window settings only make the
 * work visible.
 */
#include "thresholds/layer_thresholds.h"

namespace zenk {

// Take a box with pictures on 30 percent of it and text on 10: 30 times 0.4 is 12, more than 10,
// and 30 is above 20, so it becomes a picture. With text on 15 percent the first test fails and it
// does not.
DOUBLE_THRESHOLD pparse_PDF_grtextratioinbox{"pparse_PDF_grtextratioinbox", 0.4};
DOUBLE_THRESHOLD pparse_PDF_grratioinbox{"pparse_PDF_grratioinbox", 0.2};

// At 4 the host's operations decide; where the host does not allow the newer way, this counts as
// 3.
INT_THRESHOLD mrc_fg_new_THR{"mrc_fg_new_THR", 4};
INT_THRESHOLD mrc_bg_new_THR{"mrc_bg_new_THR", 3};
// Equals its own fallback of 3, so with this default the selector gets the same value whether or
// not the host allows the newer way.
INT_THRESHOLD mrc_selector_new_THR{"mrc_selector_new_THR", 3};
INT_THRESHOLD mrc_fg_new_layer{"mrc_fg_new_layer", 1};
INT_THRESHOLD mrc_fg_kusz{"mrc_fg_kusz", 0};
INT_THRESHOLD mrc_bilateral{"mrc_bilateral", 1};
INT_THRESHOLD mrc_setjapanlanguage{"mrc_setjapanlanguage", 1};
INT_THRESHOLD mrc_erozdilwithoutnoise{"mrc_erozdilwithoutnoise", 0};

// Of 200 pixels in a region, 180 must agree, but only 150 on white.
INT_THRESHOLD mrc_consolidate_rate{"mrc_consolidate_rate", 90};
INT_THRESHOLD mrc_consolidate_rate_white{"mrc_consolidate_rate_white", 75};
INT_THRESHOLD cpparse_colorconsmax1step{"cpparse_colorconsmax1step", 20};
INT_THRESHOLD cpparse_colorpairdistance{"cpparse_colorpairdistance", 15000};

INT_THRESHOLD imf_MRC_dropoutsmallobject{"imf_MRC_dropoutsmallobject", 1};
INT_THRESHOLD imf_MRC_thickcharwidth{"imf_MRC_thickcharwidth", 6};
// A box of 10 by 10 pixels may be filled up to 70 of its 100 and still hold letters.
INT_THRESHOLD outline_letter_area_rate{"outline_letter_area_rate", 70};

INT_THRESHOLD postprocess_Lines_LineVoting{"postprocess_Lines_LineVoting", 1};
INT_THRESHOLD postprocess_Lines_UseBWtoChop{"postprocess_Lines_UseBWtoChop", 0};
// Being in inches, these follow the resolution: at 300 dpi 0.2 is 60 pixels and the 0.15 for solid
// upright lines is 45.
FLOAT_THRESHOLD postprocess_Lines_MinLengths_Solid_Horizontal{"postprocess_Lines_MinLengths_Solid_Horizontal", 0.2f};
FLOAT_THRESHOLD postprocess_Lines_MinLengths_Solid_Vertical{"postprocess_Lines_MinLengths_Solid_Vertical", 0.15f};
FLOAT_THRESHOLD postprocess_Lines_MinLengths_Dashed_Horizontal{"postprocess_Lines_MinLengths_Dashed_Horizontal", 0.2f};
FLOAT_THRESHOLD postprocess_Lines_MinLengths_Dashed_Vertical{"postprocess_Lines_MinLengths_Dashed_Vertical", 0.2f};
FLOAT_THRESHOLD postprocess_Lines_MinLengths_Dotted_Horizontal{"postprocess_Lines_MinLengths_Dotted_Horizontal", 0.2f};
FLOAT_THRESHOLD postprocess_Lines_MinLengths_Dotted_Vertical{"postprocess_Lines_MinLengths_Dotted_Vertical", 0.2f};

INT_THRESHOLD _Bw_generation_time{"_Bw_generation_time", 0};
INT_THRESHOLD _Selector_generation_time{"_Selector_generation_time", 0};

ARRAY_THRESHOLD _save_selector{"_save_selector", nullptr, 260};
ARRAY_THRESHOLD _save_MRCBW{"_save_MRCBW", nullptr, 260};
INT_THRESHOLD mrc_memsavelayer{"mrc_memsavelayer", 0};
INT_THRESHOLD imf_MRC_savelayers{"imf_MRC_savelayers", 0};
INT_THRESHOLD imf_MRC_savedroptobg{"imf_MRC_savedroptobg", 0};
INT_THRESHOLD mrc_savegrzones{"mrc_savegrzones", 0};
INT_THRESHOLD mrc_savexor{"mrc_savexor", 0};

// The values add up: 5 asks for the lines of the image and those after the vote. A name in
// save_lines_img, save_lines_orv or save_lines_vote asks for its file even while this is 0.
INT_THRESHOLD save_lines_flag{"save_lines_flag", 0};
ARRAY_THRESHOLD save_lines_dir{"save_lines_dir", nullptr, 260};
ARRAY_THRESHOLD save_lines_img{"save_lines_img", nullptr, 260};
ARRAY_THRESHOLD save_lines_orv{"save_lines_orv", nullptr, 260};
ARRAY_THRESHOLD save_lines_vote{"save_lines_vote", nullptr, 260};
ARRAY_THRESHOLD _save_linesthr{"_save_linesthr", nullptr, 260};

INT_THRESHOLD pparse_PDF_displayimg{"pparse_PDF_displayimg", 0};
INT_THRESHOLD pparse_PDF_displaymaps{"pparse_PDF_displaymaps", 0};
INT_THRESHOLD pparse_PDF_displayDecompPdfZones{"pparse_PDF_displayDecompPdfZones", 0};
INT_THRESHOLD pparse_PDF_tagged_debugdetailwin{"pparse_PDF_tagged_debugdetailwin", 0};
INT_THRESHOLD pparse_PDF_tagged_debugresultwin{"pparse_PDF_tagged_debugresultwin", 0};
INT_THRESHOLD mrc_showsteps{"mrc_showsteps", 0};
INT_THRESHOLD mrc_showimagette{"mrc_showimagette", 0};
INT_THRESHOLD mrc_display_graphics{"mrc_display_graphics", 0};
INT_THRESHOLD postprocess_display_linevoting{"postprocess_display_linevoting", 0};
INT_THRESHOLD postprocess_displaylines_ImgVsOrvel{"postprocess_displaylines_ImgVsOrvel", 0};
INT_THRESHOLD postprocess_displaylines_BeforeVsAfter{"postprocess_displaylines_BeforeVsAfter", 0};

INT_THRESHOLD mrc_mem_only_one_layer{"mrc_mem_only_one_layer", 0};
INT_THRESHOLD mrc_enable_fast_bin{"mrc_enable_fast_bin", 0};
INT_THRESHOLD mrc_outline_min_non_noise_area{"mrc_outline_min_non_noise_area", 2};

}  // namespace zenk
