/*
 * Sets up the tunable values of the colour page parse and of letter colours, each with the default
 * it holds until something changes it. The quoted name is the key by which stored settings and the
 * host find a value, so it has to stay the same even if the variable is renamed. Including the
 * header lets the compiler reject a definition whose type differs from its declaration.
 */
#include "thresholds/colour_thresholds.h"

namespace zenk {

INT_THRESHOLD cpparse_runfitrect2{"cpparse_runfitrect2", 1};
// Works the other way round from its neighbour: 1 leaves the stripes alone.
INT_THRESHOLD cpparse_ZQ15_line{"cpparse_ZQ15_line", 0};

INT_THRESHOLD foreground_bestcolor{"foreground_bestcolor", 1};
INT_THRESHOLD foreground_thickness{"foreground_thickness", 1};
// Relies on what foreground_thickness measures, so change the two together.
INT_THRESHOLD foreground_correctcolor{"foreground_correctcolor", 1};

// These five carry results out and switch nothing on; 0 only means that no time is stored yet.
INT_THRESHOLD cpparse_time_downsampleimage{"cpparse_time_downsampleimage", 0};
INT_THRESHOLD cpparse_time_colorindexedimage{"cpparse_time_colorindexedimage", 0};
INT_THRESHOLD cpparse_time_colorconsolidateimage{"cpparse_time_colorconsolidateimage", 0};
INT_THRESHOLD cpparse_time_makeedgeimage{"cpparse_time_makeedgeimage", 0};
INT_THRESHOLD cpparse_time_colorfilterbackground{"cpparse_time_colorfilterbackground", 0};

INT_THRESHOLD cpparse_saveedgeimage{"cpparse_saveedgeimage", 0};
INT_THRESHOLD cpparse_savepalettaimage{"cpparse_savepalettaimage", 0};
// A failed write turns this back off, so it has to be set again before another try.
INT_THRESHOLD cpparse_writeoutlinetree{"cpparse_writeoutlinetree", 0};
INT_THRESHOLD foreground_savepaletteimage{"foreground_savepaletteimage", 0};

INT_THRESHOLD cpparse_displaysteps{"cpparse_displaysteps", 0};
INT_THRESHOLD cpparse_displaypalettaimage{"cpparse_displaypalettaimage", 0};
INT_THRESHOLD cpparse_drawcolorregions{"cpparse_drawcolorregions", 0};
INT_THRESHOLD cpparse_drawfailedregions{"cpparse_drawfailedregions", 0};
INT_THRESHOLD cpparse_drawtrimmedregions{"cpparse_drawtrimmedregions", 0};
INT_THRESHOLD cpparse_drawoutlines{"cpparse_drawoutlines", 0};
INT_THRESHOLD cpparse_drawlastoutline{"cpparse_drawlastoutline", 0};
INT_THRESHOLD cpparse_drawrectoutline{"cpparse_drawrectoutline", 0};
INT_THRESHOLD cpparse_display_fitrect2{"cpparse_display_fitrect2", 0};
INT_THRESHOLD foreground_display_lettercolors{"foreground_display_lettercolors", 0};
INT_THRESHOLD foreground_display_cellcolors{"foreground_display_cellcolors", 0};

INT_THRESHOLD cpparse_colordistanceparamsmall{"cpparse_colordistanceparamsmall", 4000};
INT_THRESHOLD cpparse_usecontrastimage{"cpparse_usecontrastimage", 0};
INT_THRESHOLD cpparse_2raster{"cpparse_2raster", 1};
INT_THRESHOLD cpparse_2rastertime{"cpparse_2rastertime", 0};
INT_THRESHOLD cpparse_display_rect3{"cpparse_display_rect3", 0};

}  // namespace zenk
