// The flags word that the host gives to zone location. Page parse gets it as it is.
#pragma once

#include "host/base/types.h"

namespace zenk {

enum DECOMP_FLAG : u32 {
  DECOMP_ZONE_MARKS = 0x1,      // the enclosing map holds the host's pictures, which count before text is looked for
  DECOMP_EAST_ASIAN = 0xc,      // either bit: limits for such text, and blocks of text lines
  DECOMP_VERTICAL = 0x1e,       // any bit: text may run downwards, and large characters are told from frames
  DECOMP_WHOLE_LETTERS = 0x20,  // letters keep the lines that touch them, and their pieces are joined
  DECOMP_NO_TURNED_SEARCH = 0x40,
  DECOMP_NO_TITLES = 0x200,
  DECOMP_NO_COLOUR_PARSE = 0x400,
  DECOMP_NO_FAST_LOCATION = 0x800,
  DECOMP_OWN_TABLES = 0x1000,  // the search for gridded tables leaves the host's alone
  DECOMP_NO_PROGRESS = 0x4000,
  DECOMP_LINES_FROM_BINARY = 0x30000,  // any bit: rule lines are never sought in the grey image
  DECOMP_TREE_READY = 0x40000,         // the outline tree comes with its clumps
  DECOMP_TABLES = 0x80000,
  DECOMP_LENIENT = 0x300000,  // any bit: the noise map is not used, and doubtful pieces stay text
  DECOMP_LAYERS = 0x400000,   // for mixed-raster layers: pictures of the enclosing map count before text spreads
};

}  // namespace zenk
