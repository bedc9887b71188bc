/*
 * Gives the values that steer a whole job their defaults, from zone location to the transfer of
 * results. Three kinds stand side by side: switches and limits that the job reads, results that it
 * leaves for the host, and names or flags that ask for dumps and windows. As they start, no dump
 * is written and no window opens, so an untouched job yields just its normal result.
 */
#include "thresholds/job_thresholds.h"

namespace zenk {

// Has no effect by itself: without DecompForTitle from the host no titles are looked for.
INT_THRESHOLD title_on{"title_on", 1};
INT_THRESHOLD cpparse_onlycpparse{"cpparse_onlycpparse", 0};
INT_THRESHOLD cpparse_createedgemap{"cpparse_createedgemap", 1};
// A page of 1000 by 1000 pixels counts as scanned above 100,000 changes, since 100,001 times 10
// exceeds the area. A larger factor makes more pages count as scanned.
INT_THRESHOLD cpparse_scannedimage{"cpparse_scannedimage", 10};
INT_THRESHOLD pparse_procpaletteimg{"pparse_procpaletteimg", 0};
INT_THRESHOLD orv_vie_disables_eng{"orv_vie_disables_eng", 0};
INT_THRESHOLD orvelcore_fpmultifix{"orvelcore_fpmultifix", 1};
// With 60, strokes from 30 up are taken as lines.
INT_THRESHOLD mrc_signaturelininess{"mrc_signaturelininess", 60};
INT_THRESHOLD zconv_rendering_method{"zconv_rendering_method", 1};
// Despite its name this changes the result, and it is on by default.
INT_THRESHOLD zconv_debug_bullets{"zconv_debug_bullets", 1};
INT_THRESHOLD zenk_watch_page{"zenk_watch_page", 0};

INT_THRESHOLD ignoreFlatChars{"ignoreFlatChars", 0};
// The noise must lie below this, so at 0.0 even a page without noise does not qualify.
DOUBLE_THRESHOLD noise_limit_for_isolated_chars{"noise_limit_for_isolated_chars", 0.0};
INT_THRESHOLD orvel_mark_confident{"orvel_mark_confident", 1};

INT_THRESHOLD pparse_speckle_despeckleneededretcnt{"pparse_speckle_despeckleneededretcnt", 0};
INT_THRESHOLD _page_slope{"_page_slope", 0};
// Stays "X" until a comparison stores its summary, which tells the host that none has run.
ARRAY_THRESHOLD _Info_diffstr_output_ov{"_Info_diffstr_output_ov", "X", 1024};

INT_THRESHOLD teeout_bk{"teeout_bk", 0};
INT_THRESHOLD teeout_pp{"teeout_pp", 0};
INT_THRESHOLD teeout_co{"teeout_co", 0};

ARRAY_THRESHOLD _save_preprocessedimg{"_save_preprocessedimg", nullptr, 260};
ARRAY_THRESHOLD cpparse_savecolorimage{"cpparse_savecolorimage", nullptr, 260};
ARRAY_THRESHOLD save_bwimage{"save_bwimage", nullptr, 260};
ARRAY_THRESHOLD _save_pparseinputtiff{"_save_pparseinputtiff", nullptr, 260};
ARRAY_THRESHOLD _save_noisemap{"_save_noisemap", nullptr, 260};
ARRAY_THRESHOLD _save_image_file_in_cot{"_save_image_file_in_cot", nullptr, 260};
ARRAY_THRESHOLD _save_pdfauto_tiff{"_save_pdfauto_tiff", nullptr, 260};

ARRAY_THRESHOLD _save_outline_tree{"_save_outline_tree", nullptr, 260};
ARRAY_THRESHOLD _save_outline_tree_before_text_decomp{"_save_outline_tree_before_text_decomp", nullptr, 260};
ARRAY_THRESHOLD _save_outline_tree_after_text_decomp{"_save_outline_tree_after_text_decomp", nullptr, 260};
ARRAY_THRESHOLD _save_outline_tree_after_blocking{"_save_outline_tree_after_blocking", nullptr, 260};
ARRAY_THRESHOLD pparse_save_baseline{"pparse_save_baseline", nullptr, 260};
ARRAY_THRESHOLD _save_pdfauto_zone{"_save_pdfauto_zone", nullptr, 260};
ARRAY_THRESHOLD _save_aftertablebinzone{"_save_aftertablebinzone", nullptr, 260};
ARRAY_THRESHOLD _save_postprocbinzone{"_save_postprocbinzone", nullptr, 260};

// Set several of these and compare neighbours to find the step that changed the text. S and U are
// taken after the same step.
ARRAY_THRESHOLD _save_txtA{"_save_txtA", nullptr, 260};
ARRAY_THRESHOLD _save_txtN{"_save_txtN", nullptr, 260};
ARRAY_THRESHOLD _save_txtC{"_save_txtC", nullptr, 260};
ARRAY_THRESHOLD _save_txtL{"_save_txtL", nullptr, 260};
ARRAY_THRESHOLD _save_txtS{"_save_txtS", nullptr, 260};
ARRAY_THRESHOLD _save_txtU{"_save_txtU", nullptr, 260};

INT_THRESHOLD zconv_debug_displayUserZones{"zconv_debug_displayUserZones", 0};
INT_THRESHOLD zconv_debug_displayAllZones{"zconv_debug_displayAllZones", 0};
INT_THRESHOLD zconv_debug_displayzones{"zconv_debug_displayzones", 0};
INT_THRESHOLD cpparse_displaycolorregions{"cpparse_displaycolorregions", 0};
INT_THRESHOLD pparse_PDF_displaybitmaps{"pparse_PDF_displaybitmaps", 0};
INT_THRESHOLD pparse_PDF_displaypageimage{"pparse_PDF_displaypageimage", 0};
INT_THRESHOLD pparse_PDF_displaycrossinglines{"pparse_PDF_displaycrossinglines", 0};

INT_THRESHOLD pparse_processtextintables{"pparse_processtextintables", 1};
INT_THRESHOLD img_linesforce{"img_linesforce", 0};
INT_THRESHOLD pparse_PDF_tagged_enable{"pparse_PDF_tagged_enable", 1};
INT_THRESHOLD zconv_donotdeleteorveldata{"zconv_donotdeleteorveldata", 0};

}  // namespace zenk
