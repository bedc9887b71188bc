/*
 * Gives the tunable values of amm their defaults, in the groups of the header. The first member is
 * null in each, as none of them has a name.
 */
#include "thresholds/amm_thresholds.h"

namespace zenk {

// By default letters are compared by their place on the line and not by centre of gravity alone.
INT_THRESHOLD amm_learn_bl{nullptr, 1};
INT_THRESHOLD amm_learn_cog{nullptr, 0};
INT_THRESHOLD amm_max_rows{nullptr, 64};
INT_THRESHOLD amm_bl_at_centroid{nullptr, 1};
INT_THRESHOLD amm_cog_at_centroid{nullptr, 1};
INT_THRESHOLD amm_tag_test{nullptr, 1};
FLOAT_THRESHOLD amm_width_tolerance{nullptr, 0.25f};
FLOAT_THRESHOLD amm_height_tolerance{nullptr, 0.25f};
// A quarter of the width comes to 1.5 pixels at a width of 6, so this slack matters for the
// smallest letters.
FLOAT_THRESHOLD amm_size_slack{nullptr, 1.5f};

INT_THRESHOLD amm_four_alignments{nullptr, 1};
INT_THRESHOLD amm_quick_alignment{nullptr, 0};
INT_THRESHOLD amm_phase_bitmaps{nullptr, 1};

FLOAT_THRESHOLD amm_ink_area_factor{nullptr, 1};
FLOAT_THRESHOLD amm_weight_count_cap{nullptr, 10};
FLOAT_THRESHOLD amm_score_scale{nullptr, 0.25f};
FLOAT_THRESHOLD amm_match_limit{nullptr, 5};
FLOAT_THRESHOLD amm_match_margin{nullptr, 0.3f};
FLOAT_THRESHOLD amm_match_narrow_limit{nullptr, 0.5f};
INT_THRESHOLD amm_score_by_samples{nullptr, 1};

FLOAT_THRESHOLD amm_learn_limit{nullptr, 1};
FLOAT_THRESHOLD amm_uncertain_ratio{nullptr, 1};
INT_THRESHOLD amm_active_count{nullptr, 1};
// One sixteenth: for 160 pixels of ink, a difference of 10.
DOUBLE_THRESHOLD amm_keep_sample_factor{nullptr, 0.0625};

// For a prototype with 90 pixels of ink, a third is 30.
INT_THRESHOLD amm_confusion_divisor{nullptr, 3};
INT_THRESHOLD amm_use_tree{nullptr, 0};
INT_THRESHOLD amm_tree_node_size{nullptr, 8};

INT_THRESHOLD amm_show_proto{nullptr, 0};
INT_THRESHOLD amm_trace_proto{nullptr, 0};
INT_THRESHOLD amm_trace_learning{nullptr, 0};
INT_THRESHOLD amm_trace_learn_class{nullptr, 0};
INT_THRESHOLD amm_trace_match_class{nullptr, 0};

}  // namespace zenk
