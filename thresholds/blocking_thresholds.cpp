/*
 * Defines the values that steer how a page is parted into regions and lines, with their defaults.
 * Unlike those of amm, each is registered under a name that repeats its variable, so the two must
 * be changed together.
 */
#include "thresholds/blocking_thresholds.h"

namespace zenk {

INT_THRESHOLD blocking_run_vectchop{"blocking_run_vectchop", 1};
INT_THRESHOLD blocking_run_vectchop_in_orvelcore{"blocking_run_vectchop_in_orvelcore", 1};
INT_THRESHOLD blocking_run_preprechop{"blocking_run_preprechop", 1};

INT_THRESHOLD makeline_gap_multiple{"makeline_gap_multiple", 4};
INT_THRESHOLD subline_size_split{"subline_size_split", 1};
// Begins with a null pointer beside its 260, so there is no array to read until one has been set.
ARRAY_THRESHOLD _save_sizeofheights{"_save_sizeofheights", nullptr, 260};

INT_THRESHOLD regntidy_runs{"regntidy_runs", 1};
INT_THRESHOLD regntidy_column_heightdiff{"regntidy_column_heightdiff", 20};
DOUBLE_THRESHOLD regntidy_column_heightratio{"regntidy_column_heightratio", 3.0};
INT_THRESHOLD regntidy_stop_split_arabic{"regntidy_stop_split_arabic", 1};
INT_THRESHOLD regntidy_display_layers{"regntidy_display_layers", 0};
INT_THRESHOLD polyvect_fix_subboxtbchop{"polyvect_fix_subboxtbchop", 0};

// Begins at 1, while regntidy_display_layers above begins at 0.
INT_THRESHOLD fpdetect_debug_level{"fpdetect_debug_level", 1};

// These ten begin at zero: a mean and four whole numbers for text, and the same again for noise. A
// new one for text needs its counterpart for noise to keep the two sets alike.
FLOAT_THRESHOLD _Info_mean_text_tlm{"_Info_mean_text_tlm", 0.0f};
FLOAT_THRESHOLD _Info_mean_noise_tlm{"_Info_mean_noise_tlm", 0.0f};
INT_THRESHOLD _Info_text_tlmge2{"_Info_text_tlmge2", 0};
INT_THRESHOLD _Info_text_tlm1_2{"_Info_text_tlm1_2", 0};
INT_THRESHOLD _Info_text_tlm0_1{"_Info_text_tlm0_1", 0};
INT_THRESHOLD _Info_text_tlmlt0{"_Info_text_tlmlt0", 0};
INT_THRESHOLD _Info_noise_tlmge2{"_Info_noise_tlmge2", 0};
INT_THRESHOLD _Info_noise_tlm1_2{"_Info_noise_tlm1_2", 0};
INT_THRESHOLD _Info_noise_tlm0_1{"_Info_noise_tlm0_1", 0};
INT_THRESHOLD _Info_noise_tlmlt0{"_Info_noise_tlmlt0", 0};

INT_THRESHOLD brindle_test_choppers{"brindle_test_choppers", 0};

}  // namespace zenk
