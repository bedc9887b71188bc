// Tunable values of amm, the classifier that learns the letters of a page.
//
// They were chosen together, so none has a name under which a host could change it. What amm does as a whole is
// switched by `amm_debug_control` and `amm_remove_ambigs` (recognition_thresholds.h).
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// What is compared.
extern INT_THRESHOLD amm_learn_bl;            // letters by their place on the line
extern INT_THRESHOLD amm_learn_cog;           // letters by their centre of gravity alone
extern INT_THRESHOLD amm_max_rows;            // higher letters are left alone; headlines repeat too few
extern INT_THRESHOLD amm_bl_at_centroid;      // anchors the first kind at the column of its centroid; 0: of its middle
extern INT_THRESHOLD amm_cog_at_centroid;     // anchors the second kind at its centroid; 0: at its middle
extern INT_THRESHOLD amm_tag_test;            // letters of different fonts never match
extern FLOAT_THRESHOLD amm_width_tolerance;   // share of a prototype's width by which a letter may differ
extern FLOAT_THRESHOLD amm_height_tolerance;  // the same of its height
extern FLOAT_THRESHOLD amm_size_slack;        // pixels by which both may differ in any case

// How letters are laid on each other.
extern INT_THRESHOLD amm_four_alignments;  // tries the next best column and row, too
extern INT_THRESHOLD amm_quick_alignment;  // learns at the place that the means say, without trying any
extern INT_THRESHOLD amm_phase_bitmaps;    // learns at the best place; 0: always as the letter was cut out

// Distances and scores.
extern FLOAT_THRESHOLD amm_ink_area_factor;     // a prototype's size by the ink of its first letter
extern FLOAT_THRESHOLD amm_weight_count_cap;    // more samples do not make an uncertain pixel count more
extern FLOAT_THRESHOLD amm_score_scale;         // the distance that is 3 in scores
extern FLOAT_THRESHOLD amm_match_limit;         // farthest match, in that unit
extern FLOAT_THRESHOLD amm_match_margin;        // matches this much farther away than the best one are wanted, too
extern FLOAT_THRESHOLD amm_match_narrow_limit;  // from here on only characters are tried that another classifier named
extern INT_THRESHOLD amm_score_by_samples;      // scores come from the nearest print of the letter, not from its planes

// Learning.
extern FLOAT_THRESHOLD amm_learn_limit;          // a letter that is this far from all prototypes starts a new one
extern FLOAT_THRESHOLD amm_uncertain_ratio;      // share of uncertain pixels from which on a prototype learns no more
extern INT_THRESHOLD amm_active_count;           // samples from which on a prototype is matched
extern DOUBLE_THRESHOLD amm_keep_sample_factor;  // share of its ink by which a sample must differ from all to be kept

// Passes over all prototypes of the page.
extern INT_THRESHOLD amm_confusion_divisor;  // part of a prototype's ink below which another character's is too near
extern INT_THRESHOLD amm_use_tree;           // makes a tree of them when the words have been read
extern INT_THRESHOLD amm_tree_node_size;     // most of them in one node

// Windows. A class is its code; one of two codes has the second in its upper half.
extern INT_THRESHOLD amm_show_proto;         // number of the prototype to show
extern INT_THRESHOLD amm_trace_proto;        // number of one whose changes are logged
extern INT_THRESHOLD amm_trace_learning;     // shows what the traced class learns
extern INT_THRESHOLD amm_trace_learn_class;  // that class
extern INT_THRESHOLD amm_trace_match_class;  // class whose comparisons are shown

}  // namespace zenk
