// The foreground: in which colours the text was printed.
#pragma once

#include "Orvel/mrc/colour_rows.h"
#include "Orvel/mrc/layer_state.h"
#include "Orvel/mrc/object_tree.h"

namespace zenk {

// The objects of a selector with their colours, those of a row in one.
struct PRINT {
  POLY_LIST outlineTree;
  std::vector<MRC_OBJECT> objects;
  std::vector<u32> inked;  // those that belong to no paper: the entries of the rows
  COLOUR_ROWS rows;

  bool is_text() const;   // of one colour, or in words of nearly one; the edges in a photograph have many
  bool is_faint() const;  // as the grain of wood or cloth is
};
RECERR mrc_foreground_rows(const LAYER_STATE& state, PRINT& print);

// Masks in one colour for all rows of that colour that stand near each other. What belongs to the paper leaves the
// selector.
RECERR mrc_row_layers(LAYER_STATE& state, const PRINT& print);

// One mask for all text, with its colours as a small picture: those of the print where there is one, else as the scan
// shows them.
RECERR mrc_make_foreground(LAYER_STATE& state, tagSIZE size, const PRINT* print = nullptr);

// Grows a mask by so many pixels, at the corners, too.
RECERR grow(CImage& mask, i32 pixels);

}  // namespace zenk
