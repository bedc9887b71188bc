// Tunable values of the comparison with a ground truth.
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// How two texts are matched.
extern INT_THRESHOLD diffstr_beamsize;             // matches of each line that the search keeps
extern DOUBLE_THRESHOLD diffstr_width_threshold;   // nothing reads it: matches are chosen by their scores
extern DOUBLE_THRESHOLD diffstr_yfilter_fraction;  // a line drops matches that score below this share of its best
extern DOUBLE_THRESHOLD diffstr_linematch_limit;   // mean number of matches to a line that calls for the dense search
extern INT_THRESHOLD diffstr_cfs_enabled;   // longest text, in characters, tried with a mapping of its letters too
extern INT_THRESHOLD diffstr_refine_noise;  // marks noise and refines the match even without such a file

// What it writes.
extern ARRAY_THRESHOLD _arg_gt;      // file for the outlines of the rebuilt page; empty: none
extern INT_THRESHOLD teeout_cheats;  // box files of the page as it was read and as it could have been read
extern INT_THRESHOLD teeout_txt;     // a text file beside each of these box files

// Nothing reads this; stored settings may still name it.
extern FLOAT_THRESHOLD nnword_threshold;  // score of a word

}  // namespace zenk
