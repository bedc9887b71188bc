// Tunable values of recognition: chopping, classifiers, words, spacing and font attributes.
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// Debug controls. From 2 a window shows, from 3 it waits at each letter, at 4 the letter can be edited.
extern THRESHOLD_TYPE debug_controls;        // names of the levels
extern INT_THRESHOLD word_debug_control;     // the words of a line
extern INT_THRESHOLD word_debug_classifier;  // source whose candidates that window shows, the lowest bit counts
extern INT_THRESHOLD word_debug_letters;     // it lists the letters of each reading, too
extern INT_THRESHOLD word_debug_choose;      // a click there also calls the reader of the letter
extern ARRAY_THRESHOLD debug_focus;          // "left top right bottom" in the OCR image: what debug windows are about
extern ARRAY_THRESHOLD page_views;           // what the view of the page shows: DISPLAY_CONTROLS
extern INT_THRESHOLD pdf_debug_control;      // letters that come with a PDF page, two windows

// Controls of the classifiers: one with 0 is left out of recognition.
extern INT_THRESHOLD csel_debug_control;    // follows the outline of a glyph by rules
extern INT_THRESHOLD pcc_debug_control;     // compares shapes with trained ones
extern INT_THRESHOLD zlv_debug_control;     // one trained model to a group of languages
extern INT_THRESHOLD amm_debug_control;     // learns the shapes of the page as it goes
extern INT_THRESHOLD pclass_debug_control;  // knows the answer from a box file; for tests
extern INT_THRESHOLD sisits_debug_control;  // features, then a check made for each character
extern INT_THRESHOLD stpm_debug_control;    // lays templates over the glyph

// The same levels for windows that the store does not know. A chopper whose level is 0 is left out.
extern INT_THRESHOLD pchop_debug_level;       // cuts found in the image
extern INT_THRESHOLD vpchop_debug_level;      // cuts where columns hold little ink
extern INT_THRESHOLD sepchop_debug_level;     // cuts between outlines
extern INT_THRESHOLD vecchop_debug_level;     // cuts at chop points
extern INT_THRESHOLD vectchop_debug_level;    // outlines turned into strokes
extern INT_THRESHOLD prechop_debug_level;     // cuts made before letters are read
extern INT_THRESHOLD vp_join_debug_level;     // pieces that are joined to letters
extern INT_THRESHOLD makewords_debug_level;   // gaps that part words
extern INT_THRESHOLD dictionary_debug_level;  // search in the dictionaries
extern INT_THRESHOLD watch_debug_level;       // what is tried on each word
extern INT_THRESHOLD langpack_debug_level;    // scores that the language gives

// Classifiers.
extern INT_THRESHOLD orvel_uses_pcc;            // uses the pcc classifier, for joined letters too
extern INT_THRESHOLD orvel_uses_zlv;            // uses the zlv classifier: slower, and no page reads better yet
extern INT_THRESHOLD pcc_skip_uncertain;        // takes only its first answer when it is sure
extern INT_THRESHOLD pparse_zlv_nonlatin;       // nothing reads it: page parse asks no classifier
extern INT_THRESHOLD zlv_vie_disables_eng;      // Vietnamese switches English off in zlv
extern INT_THRESHOLD _zlv_classify_usevietbls;  // nothing reads it: zlv has one table for Vietnamese
extern INT_THRESHOLD csel_num1_fix;             // drops a "1" that is not one stroke
extern INT_THRESHOLD csel_letterl_fix;          // 1 checks the shape of an "l"

// Chopping and noise.
extern INT_THRESHOLD _polychop_check_fixcross;  // mends outlines that a connection of cut pieces crosses; 0 drops them
extern INT_THRESHOLD blocking_run_specklenoiseremoval;  // bit 0 removes specks before words are read

// Words.
extern INT_THRESHOLD word_break_mode;           // 0: words end where the reference boxes say so, else where gaps do
extern INT_THRESHOLD teeout_discard_junk;       // marks words with a hopeless score as junk
extern INT_THRESHOLD watch_use_ambigs;          // tries letters that look alike: 0 never, 1 at first, 2 also later
extern INT_THRESHOLD watch_ambig_precore;       // also for words that are not settled yet
extern INT_THRESHOLD watch_last_pass;           // after so many, up to 5, an undecided word is given up
extern INT_THRESHOLD runCheckLegalParentheses;  // checks that parentheses match
extern INT_THRESHOLD runSetSmallcaps;           // looks for small capitals
extern INT_THRESHOLD coretest_postcore_test;    // reads the weak letters of words once more

// Passes over the words after the first reading.
extern INT_THRESHOLD paws_max_iterations;  // how many there may be
extern INT_THRESHOLD paws_fix_spacing;     // mends the spaces
extern INT_THRESHOLD paws_fix_compounds;   // mends compounds
extern INT_THRESHOLD paws_reclassify;      // reads all letters again with what was learned
extern INT_THRESHOLD amm_remove_ambigs;    // forgets learned shapes that are mistaken for others

// Repair of spaces.
extern INT_THRESHOLD font_gap_level;  // gaps of fonts: 0 not measured, from 3 on all that repairs spaces goes by them
extern INT_THRESHOLD spacing_leader_fix;  // closes narrow gaps beside leaders
extern INT_THRESHOLD spacing_punc_fix;    // punctuation between digits: 0 off, 1 by its gaps, 2 by the pitch of digits
extern INT_THRESHOLD spacing_compound_fix;   // joints of compounds
extern INT_THRESHOLD spacing_multiword_fix;  // names that ran together

// Font attributes.
extern INT_THRESHOLD fcon_attrib_flag;     // attributes to find, one a bit, when this engine read letters of the page
extern INT_THRESHOLD fcon_bold_new;        // tests the strokes of each letter: 0 never, 1 always, 2 in clean print
extern INT_THRESHOLD fcon_bold_linewidth;  // also compares the height of letters with their strokes
extern INT_THRESHOLD zconv_debug_italic;   // tells italic from upright

// Files and windows. A file that is named here is written, the others have fixed names.
extern ARRAY_THRESHOLD debugLogFname;        // log of all stages
extern ARRAY_THRESHOLD _fcon_fontstat_dump;  // statistics of the fonts on a page
extern INT_THRESHOLD fontmgr_debug_bold;     // features of each word that tell bold
extern INT_THRESHOLD fcon_bold_dump;         // how bold was told
extern INT_THRESHOLD fcon_bold_display;      // window that shows how bold was told

// Nothing reads these; stored settings may still name them.
extern INT_THRESHOLD fcon_bold_regpercent;   // share of regular letters
extern INT_THRESHOLD fcon_bold_boldpercent;  // share of bold letters

}  // namespace zenk
