/*
 * Defines the recognition tunables with their names and starting values. Beyond name and default,
 * an entry may carry a description of its values: the name of a shared type, a list of bits or
 * plain text. Several of the debug levels double as switches, so setting one to 0 takes a
 * classifier or chopper out of recognition instead of just closing its window.
 */
#include "thresholds/recognition_thresholds.h"

namespace zenk {

// The names count from 0, so CDM_DISABLE is 0, CDM_DISPLAY 2 and CDM_DOCTOR 4; their order must
// follow the levels. Entries below refer to this type by its text, and objects of one file are
// initialised from top to bottom, so it stays above them.
THRESHOLD_TYPE debug_controls{"debug_controls", "enum:CDM_DISABLE,CDM_ENABLED,CDM_DISPLAY,CDM_PAUSE,CDM_DOCTOR"};
INT_THRESHOLD word_debug_control{"word_debug_control", 1, "debug_controls"};
// A set of bits from the lowest up: CSEL is 1, PCC 2, SISITS 4. With 6 both PCC and SISITS are
// set, and the lower one, PCC, is shown.
INT_THRESHOLD word_debug_classifier{
    "word_debug_classifier", 0,
    "bits:CSEL,PCC,SISITS,ZLV,STPM,AMM,OLC,SYSTEM,WILDCARD,AMBI,GROUNDTRUTH,UNKNOWN,RCOMB,RCOMBA,PDF,ARABIC,COUNT"};
INT_THRESHOLD word_debug_letters{"word_debug_letters", 0};
INT_THRESHOLD word_debug_choose{"word_debug_choose", 0};
// Text with four numbers: "100 200 400 260" is an area 300 wide and 60 high.
ARRAY_THRESHOLD debug_focus{"debug_focus", nullptr, 64};
ARRAY_THRESHOLD page_views{"page_views", nullptr, 256};
INT_THRESHOLD pdf_debug_control{"pdf_debug_control", 1, "debug_controls"};

INT_THRESHOLD csel_debug_control{"csel_debug_control", 1, "debug_controls"};
INT_THRESHOLD pcc_debug_control{"pcc_debug_control", 1, "debug_controls"};
INT_THRESHOLD zlv_debug_control{"zlv_debug_control", 1, "debug_controls"};
INT_THRESHOLD amm_debug_control{"amm_debug_control", 1, "debug_controls"};
// At 0 these three classifiers take no part, while the four above run at 1 without a window.
INT_THRESHOLD pclass_debug_control{"pclass_debug_control", 0, "debug_controls"};
INT_THRESHOLD sisits_debug_control{"sisits_debug_control", 0, "debug_controls"};
INT_THRESHOLD stpm_debug_control{"stpm_debug_control", 0, "debug_controls"};

// Both choppers are out by default; sepchop and vecchop below run at 1.
INT_THRESHOLD pchop_debug_level{"pchop_debug_level", 0};
INT_THRESHOLD vpchop_debug_level{"vpchop_debug_level", 0};
INT_THRESHOLD sepchop_debug_level{"sepchop_debug_level", 1};
INT_THRESHOLD vecchop_debug_level{"vecchop_debug_level", 1};
INT_THRESHOLD vectchop_debug_level{"vectchop_debug_level", 1};
INT_THRESHOLD prechop_debug_level{"prechop_debug_level", 1};
INT_THRESHOLD vp_join_debug_level{"vp_join_debug_level", 1};
INT_THRESHOLD makewords_debug_level{"makewords_debug_level", 0};
INT_THRESHOLD dictionary_debug_level{"dictionary_debug_level", 1};
INT_THRESHOLD watch_debug_level{"watch_debug_level", 1};
INT_THRESHOLD langpack_debug_level{"langpack_debug_level", 1};

INT_THRESHOLD orvel_uses_pcc{"orvel_uses_pcc", 1};
INT_THRESHOLD orvel_uses_zlv{"orvel_uses_zlv", 0};
INT_THRESHOLD pcc_skip_uncertain{"pcc_skip_uncertain", 1};
INT_THRESHOLD pparse_zlv_nonlatin{"pparse_zlv_nonlatin", 0};
INT_THRESHOLD zlv_vie_disables_eng{"zlv_vie_disables_eng", 0};
INT_THRESHOLD _zlv_classify_usevietbls{"_zlv_classify_usevietbls", 1};
INT_THRESHOLD csel_num1_fix{"csel_num1_fix", 1};
INT_THRESHOLD csel_letterl_fix{"csel_letterl_fix", 1};

INT_THRESHOLD _polychop_check_fixcross{"_polychop_check_fixcross", 1};
// Only bit 0 counts for the specks: 1 and 3 remove them, 0 and 2 do not.
INT_THRESHOLD blocking_run_specklenoiseremoval{"blocking_run_specklenoiseremoval", 1};

// Any value but 0 ends words by their gaps.
INT_THRESHOLD word_break_mode{"word_break_mode", 2};
INT_THRESHOLD teeout_discard_junk{"teeout_discard_junk", 1};
INT_THRESHOLD watch_use_ambigs{"watch_use_ambigs", 1};
INT_THRESHOLD watch_ambig_precore{"watch_ambig_precore", 0};
INT_THRESHOLD watch_last_pass{"watch_last_pass", 4};
INT_THRESHOLD runCheckLegalParentheses{"runCheckLegalParentheses", 1};
INT_THRESHOLD runSetSmallcaps{"runSetSmallcaps", 0};
INT_THRESHOLD coretest_postcore_test{"coretest_postcore_test", 0};

INT_THRESHOLD paws_max_iterations{"paws_max_iterations", 10};
INT_THRESHOLD paws_fix_spacing{"paws_fix_spacing", 1};
INT_THRESHOLD paws_fix_compounds{"paws_fix_compounds", 0};
INT_THRESHOLD paws_reclassify{"paws_reclassify", 0};
INT_THRESHOLD amm_remove_ambigs{"amm_remove_ambigs", 0};

// 4 lies above the step at 3, so all repair of spaces goes by the measured gaps.
INT_THRESHOLD font_gap_level{"font_gap_level", 4};
INT_THRESHOLD spacing_leader_fix{"spacing_leader_fix", 0};
INT_THRESHOLD spacing_punc_fix{"spacing_punc_fix", 2};
INT_THRESHOLD spacing_compound_fix{"spacing_compound_fix", 1};
INT_THRESHOLD spacing_multiword_fix{"spacing_multiword_fix", 1};

// 53 is 32 + 16 + 4 + 1, so four attributes are looked for. To drop one, clear its bit: without
// the 4 the value is 49.
INT_THRESHOLD fcon_attrib_flag{"fcon_attrib_flag", 53};
INT_THRESHOLD fcon_bold_new{"fcon_bold_new", 2};
INT_THRESHOLD fcon_bold_linewidth{"fcon_bold_linewidth", 0};
// Despite its name this is no debug output: 0 stops italic from being told apart.
INT_THRESHOLD zconv_debug_italic{"zconv_debug_italic", 1};

ARRAY_THRESHOLD debugLogFname{"debugLogFname", nullptr, 260, "debug log filename"};
ARRAY_THRESHOLD _fcon_fontstat_dump{"_fcon_fontstat_dump", nullptr, 260};
INT_THRESHOLD fontmgr_debug_bold{"fontmgr_debug_bold", 0};
INT_THRESHOLD fcon_bold_dump{"fcon_bold_dump", 0};
INT_THRESHOLD fcon_bold_display{"fcon_bold_display", 0};

INT_THRESHOLD fcon_bold_regpercent{"fcon_bold_regpercent", 0};
INT_THRESHOLD fcon_bold_boldpercent{"fcon_bold_boldpercent", 0};

}  // namespace zenk
