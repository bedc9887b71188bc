// Mixed-raster layers of a page: a selector, a foreground and a background that compress well each by itself.
#pragma once

#include "host/page/layers.h"
#include "host/page/page.h"

namespace zenk {

// Finds the zones of a page that nobody has parsed for its layers.
using PARSE_FOR_LAYERS = RECERR (*)(CPage& page);

// `area` lies in image 2; null: the whole page. `request` says which layers. Uses the page's context where it was made
// for layers, and leaves it there; one that was not is released, and a page of its own is parsed.
RECERR get_mrc_layers(CPage& page, u16 request, const tagRECT* area, PARSE_FOR_LAYERS parse, MrcLayerSet*& layers);
RECERR delete_mrc_layers(MrcLayerSet& layers);
// Flattens the main colours of a background into single ones, in a new image. `mode` 1 takes one that has nearly all
// pixels, and white; 2 also two that share the page; 3 always takes white where dark boxes lie on it. `max_step` is the
// most merges of one pass over the colours.
RECERR consolidate_background(i32 mode, const CImage& image, i32 max_step, CImage*& result);
// Composes a page from layers that are image files in memory: image 2 shows it, image 3 is its ink. A set without
// layers gives none.
RECERR load_memory_layers(const MrcMemLayerSet& layers, CPage*& page);
// Ends a set that was made with malloc, as were its entries and their data.
RECERR delete_memory_layers(MrcMemLayerSet& layers);

}  // namespace zenk
