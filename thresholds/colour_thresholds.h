// Tunable values of the colour page parse and of the colours of letters.
#pragma once

#include "host/base/threshold.h"

namespace zenk {

// What the colour parse does.
extern INT_THRESHOLD cpparse_runfitrect2;  // fits rectangles a second time where the images have one size
extern INT_THRESHOLD cpparse_ZQ15_line;    // leaves stripes in the image as they are

// Colours of letters.
extern INT_THRESHOLD foreground_bestcolor;     // takes the nearest colour of the palette or the nearest grey
extern INT_THRESHOLD foreground_thickness;     // measures the thickness of strokes
extern INT_THRESHOLD foreground_correctcolor;  // corrects the colour of thin strokes with it

// Results that the host reads by name: time of each step.
extern INT_THRESHOLD cpparse_time_downsampleimage;        // making the image smaller
extern INT_THRESHOLD cpparse_time_colorindexedimage;      // reducing its colours
extern INT_THRESHOLD cpparse_time_colorconsolidateimage;  // joining colours that are alike
extern INT_THRESHOLD cpparse_time_makeedgeimage;          // finding the edges
extern INT_THRESHOLD cpparse_time_colorfilterbackground;  // filtering the background

// Files with fixed names in the debug folder.
extern INT_THRESHOLD cpparse_saveedgeimage;     // edges and what is made from them
extern INT_THRESHOLD cpparse_savepalettaimage;  // border and table of the palette
extern INT_THRESHOLD cpparse_writeoutlinetree;  // outlines and frames; switched off when the file fails

// Windows.
extern INT_THRESHOLD cpparse_displaysteps;             // outlines of colours after each of the steps that follow
extern INT_THRESHOLD cpparse_displaypalettaimage;      // table of the palette
extern INT_THRESHOLD cpparse_drawcolorregions;         // colour regions over the page
extern INT_THRESHOLD cpparse_drawtrimmedregions;       // with the rectangles among them
extern INT_THRESHOLD cpparse_drawoutlines;             // outlines over the page
extern INT_THRESHOLD cpparse_drawlastoutline;          // as they are handed on
extern INT_THRESHOLD cpparse_drawrectoutline;          // as they are found
extern INT_THRESHOLD foreground_display_lettercolors;  // colours of letters
extern INT_THRESHOLD foreground_display_cellcolors;    // colours of table cells

// Nothing reads these; stored settings may still name them.
extern INT_THRESHOLD cpparse_colordistanceparamsmall;  // distance of colours in small regions
extern INT_THRESHOLD cpparse_usecontrastimage;         // image with more contrast
extern INT_THRESHOLD cpparse_2raster;                  // conversion to a raster
extern INT_THRESHOLD cpparse_2rastertime;              // time of the conversion to a raster
extern INT_THRESHOLD cpparse_display_rect3;            // third fit of rectangles
extern INT_THRESHOLD
    foreground_savepaletteimage;  // image with its palette: words take their colours from the page itself
extern INT_THRESHOLD cpparse_drawfailedregions;  // regions that failed: none are kept
extern INT_THRESHOLD cpparse_display_fitrect2;   // second fit of rectangles

}  // namespace zenk
