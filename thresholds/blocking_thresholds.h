// Tunable values of blocking and of region tidying.
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// The outline chopper, which cuts characters that touch.
extern INT_THRESHOLD blocking_run_vectchop;               // runs it
extern INT_THRESHOLD blocking_run_vectchop_in_orvelcore;  // 1 in the core stage, 0 in blocking, else nowhere
extern INT_THRESHOLD blocking_run_preprechop;             // also cuts wide clumps before any are recognised

// Lines.
extern INT_THRESHOLD makeline_gap_multiple;  // widest gap inside a line, in letter sizes
extern INT_THRESHOLD subline_size_split;     // splits lines where the size changes: 0 never, 1 if allowed, 2 always
extern ARRAY_THRESHOLD _save_sizeofheights;  // file that collects the heights of lines; empty: none

// Regions.
extern INT_THRESHOLD regntidy_runs;                   // joins and cuts them by their lines; 0 leaves page parse its way
extern INT_THRESHOLD regntidy_column_heightdiff;      // a column is split where the line height changes by more, pixels
extern DOUBLE_THRESHOLD regntidy_column_heightratio;  // or by more than this ratio
extern INT_THRESHOLD regntidy_stop_split_arabic;      // does not split Arabic text by its line spacing
extern INT_THRESHOLD regntidy_display_layers;         // windows of the lines and layers
extern INT_THRESHOLD polyvect_fix_subboxtbchop;       // second way to trim regions at the top and bottom of a box

// Level of a debug window that the store does not know; 2 and more show it.
extern INT_THRESHOLD fpdetect_debug_level;  // fixed pitch

// Results that the host may read by name. They stay 0: noise is told line by line, and no piece of it gets a score.
extern FLOAT_THRESHOLD _Info_mean_text_tlm;   // mean score of the text
extern FLOAT_THRESHOLD _Info_mean_noise_tlm;  // mean score of the noise
extern INT_THRESHOLD _Info_text_tlmge2;       // text with a score of 2 and more
extern INT_THRESHOLD _Info_text_tlm1_2;       // text with 1
extern INT_THRESHOLD _Info_text_tlm0_1;       // text with 0
extern INT_THRESHOLD _Info_text_tlmlt0;       // text below 0
extern INT_THRESHOLD _Info_noise_tlmge2;      // noise with a score of 2 and more
extern INT_THRESHOLD _Info_noise_tlm1_2;      // noise with 1
extern INT_THRESHOLD _Info_noise_tlm0_1;      // noise with 0
extern INT_THRESHOLD _Info_noise_tlmlt0;      // noise below 0

// Nothing reads this; stored settings may still name it.
extern INT_THRESHOLD brindle_test_choppers;  // test of the choppers

}  // namespace zenk
