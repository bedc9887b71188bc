// Which way vertical text runs.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;

enum class VERTICAL_DIRECTION : u8 {
  UP,       // letters lie on their left side, the next line is on the right
  DOWN,     // on their right side; the next line is on the left
  STACKED,  // letters stand upright, one below the other; the next line is on the left
};

// Letters tell by the edges that they share. Where all are equally high, as capitals are, the sides tell on which they
// have their stems; without any, text runs up, as most labels do.
VERTICAL_DIRECTION vertical_text_direction(const POLY_REGN& region);
// Whether its letters say so: columns of text whose letters tell nothing are read from the right.
bool vertical_text_runs_up(const POLY_REGN& region);

}  // namespace zenk
