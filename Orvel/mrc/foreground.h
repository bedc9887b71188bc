// The foreground: in which colours the text was printed.
#pragma once

#include "Orvel/mrc/colour_rows.h"
#include "Orvel/mrc/layer_state.h"

namespace zenk {

// The pieces of the selector with their colours, those of a row in one.
struct PRINT {
  INK_COLOURS ink;
  ROW_COLOURS rows;

  PRINT(const LAYER_STATE& state, const CImage& paper);  // the page without its text
  bool has_one_colour() const;                           // as text does, while the edges in a photograph have many
  bool is_faint() const;                                 // as the grain of wood or cloth is
};

// A mask in one colour for all text of that colour. Shades of the paper leave the selector.
RECERR mrc_row_layers(LAYER_STATE& state, const PRINT& print);

// One mask for all text, with its colours as a small picture.
RECERR mrc_make_foreground(LAYER_STATE& state, tagSIZE size);

// Grows a mask by so many pixels, at the corners, too.
RECERR grow(CImage& mask, i32 pixels);

}  // namespace zenk
