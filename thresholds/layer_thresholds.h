// Tunable values of pages that come from PDF, of colour layers and of the vote on rule lines.
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// A box on a PDF page becomes a picture when both hold.
extern DOUBLE_THRESHOLD pparse_PDF_grtextratioinbox;  // pictures in it, times this, exceed its text
extern DOUBLE_THRESHOLD pparse_PDF_grratioinbox;      // and cover more than this share of it

// How the layers are made. The first three hold while the host allows the newer way.
extern INT_THRESHOLD
    mrc_selector_new_THR;               // selector, else 3: from 2 on by the results of recognition, if there are any
extern INT_THRESHOLD mrc_fg_new_THR;    // foreground, else 3: from 4 on by the host's operations, below 3 without rows
extern INT_THRESHOLD mrc_bg_new_THR;    // background, else 2: from 3 on by the host's operations
extern INT_THRESHOLD mrc_fg_new_layer;  // 1 a mask for each colour, 0 or 2 one for all, 3 one colour for a whole row
extern INT_THRESHOLD mrc_bilateral;     // smooths the background and keeps its edges; 0 blurs all
extern INT_THRESHOLD mrc_erozdilwithoutnoise;  // closes small holes before outlines are judged

// Colours of the layers.
extern INT_THRESHOLD mrc_consolidate_rate;        // part of a background region that must agree, percent
extern INT_THRESHOLD mrc_consolidate_rate_white;  // the same on a white background
extern INT_THRESHOLD cpparse_colorconsmax1step;   // farthest that colours move in one step
extern INT_THRESHOLD cpparse_colorpairdistance;   // farthest that the colours of a pair may lie apart

// Objects of the layers.
extern INT_THRESHOLD
    imf_MRC_dropoutsmallobject;               // what leaves the selector: 1 stains, frames and shades, 2 specks, too
extern INT_THRESHOLD imf_MRC_thickcharwidth;  // depth from which strokes show their own colour in their middle, pixels
extern INT_THRESHOLD mrc_fg_kusz;             // no stroke counts as less than 2 deep
extern INT_THRESHOLD outline_letter_area_rate;  // fullest box that can still hold letters, percent

// The vote on rule lines. Shorter lines than these take no part.
extern INT_THRESHOLD postprocess_Lines_LineVoting;   // holds the vote
extern INT_THRESHOLD postprocess_Lines_UseBWtoChop;  // looks at the image before it cuts the end of a line
extern FLOAT_THRESHOLD postprocess_Lines_MinLengths_Solid_Horizontal;   // inches
extern FLOAT_THRESHOLD postprocess_Lines_MinLengths_Solid_Vertical;     // inches
extern FLOAT_THRESHOLD postprocess_Lines_MinLengths_Dashed_Horizontal;  // inches
extern FLOAT_THRESHOLD postprocess_Lines_MinLengths_Dashed_Vertical;    // inches
extern FLOAT_THRESHOLD postprocess_Lines_MinLengths_Dotted_Horizontal;  // inches
extern FLOAT_THRESHOLD postprocess_Lines_MinLengths_Dotted_Vertical;    // inches

// Results that the host reads by name, milliseconds.
extern INT_THRESHOLD _Bw_generation_time;        // making the black and white image
extern INT_THRESHOLD _Selector_generation_time;  // making the selector

// Files of the layers. Those with a name are written to it, the others to the debug folder.
extern ARRAY_THRESHOLD _save_selector;              // selector
extern ARRAY_THRESHOLD _save_MRCBW;                 // black and white image
extern INT_THRESHOLD imf_MRC_savelayers;            // images between the steps
extern INT_THRESHOLD imf_MRC_savedroptobg;          // boxes of what drops into the background
extern INT_THRESHOLD mrc_savexor, mrc_savegrzones;  // ink that the selector leaves out
extern INT_THRESHOLD mrc_memsavelayer;              // a page that was composed of layers in memory

// Files of rule lines.
extern INT_THRESHOLD save_lines_flag;    // which lines: 1 of the image, 2 of the engine, 4 after the vote
extern ARRAY_THRESHOLD save_lines_dir;   // folder for these files
extern ARRAY_THRESHOLD save_lines_img;   // name for lines of the image; also asks for the file
extern ARRAY_THRESHOLD save_lines_orv;   // name for lines of the engine, likewise
extern ARRAY_THRESHOLD save_lines_vote;  // name for lines after the vote, likewise
extern ARRAY_THRESHOLD _save_linesthr;   // lines once double ones are joined

// Windows.
extern INT_THRESHOLD pparse_PDF_displayimg;                   // image of a PDF page
extern INT_THRESHOLD pparse_PDF_displaymaps;                  // maps and colours of a PDF page
extern INT_THRESHOLD pparse_PDF_displayDecompPdfZones;        // zones of a PDF page
extern INT_THRESHOLD pparse_PDF_tagged_debugdetailwin;        // zones from the tags of a PDF page, step by step
extern INT_THRESHOLD pparse_PDF_tagged_debugresultwin;        // zones from the tags of a PDF page
extern INT_THRESHOLD mrc_showsteps;                           // steps of the layers; also saves their images
extern INT_THRESHOLD mrc_display_graphics;                    // blocks of text and pictures
extern INT_THRESHOLD mrc_showimagette;                        // each small image of a layer
extern INT_THRESHOLD postprocess_display_linevoting;          // lines before and after the vote
extern INT_THRESHOLD postprocess_displaylines_ImgVsOrvel;     // lines of the image against those of the engine
extern INT_THRESHOLD postprocess_displaylines_BeforeVsAfter;  // what the vote changed

// Nothing reads these; stored settings may still name them.
extern INT_THRESHOLD mrc_mem_only_one_layer;          // a single layer in memory
extern INT_THRESHOLD mrc_enable_fast_bin;             // quick way to black and white
extern INT_THRESHOLD mrc_outline_min_non_noise_area;  // smallest outline that is no noise
extern INT_THRESHOLD mrc_setjapanlanguage;            // Japanese for the selector: it goes by ink, not by language

}  // namespace zenk
