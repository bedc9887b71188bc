/*
 * Sets the defaults for matching recognised text with a ground truth and for the files this
 * writes.
 */
#include "thresholds/comparison_thresholds.h"

namespace zenk {

INT_THRESHOLD diffstr_beamsize{"diffstr_beamsize", 30};
DOUBLE_THRESHOLD diffstr_width_threshold{"diffstr_width_threshold", 1.5};
// If the best match of a line scores 100, those below 70 are dropped.
DOUBLE_THRESHOLD diffstr_yfilter_fraction{"diffstr_yfilter_fraction", 0.7};
DOUBLE_THRESHOLD diffstr_linematch_limit{"diffstr_linematch_limit", 1.75};
INT_THRESHOLD diffstr_cfs_enabled{"diffstr_cfs_enabled", 0};
INT_THRESHOLD diffstr_refine_noise{"diffstr_refine_noise", 0};

ARRAY_THRESHOLD _arg_gt{"_arg_gt", nullptr, 260};
INT_THRESHOLD teeout_cheats{"teeout_cheats", 0};
INT_THRESHOLD teeout_txt{"teeout_txt", 0};

FLOAT_THRESHOLD nnword_threshold{"nnword_threshold", 0.75f};

}  // namespace zenk
