// Word breaks by letters that the caller has known in advance: their text says where words end.
#pragma once

#include <span>

#include "Core/ocrclass/places/box_grid.h"
#include "host/page/known_letters.h"

namespace zenk {

struct POLY_REGN;

// A space that the known text does not have becomes a weak one, and a word gets a space where a known word begins.
// `store` holds the boxes of the letters.
void words_from_known_text(std::span<POLY_REGN* const> regions, const BOX_GRID<const KNOWN_LETTER_BOX>& store,
                           const KNOWN_LETTERS& letters);

}  // namespace zenk
