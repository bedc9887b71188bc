// Tells accents by their ink: one part or two, its slope, whether it is wider at its top or at its bottom, its middle.
#pragma once

#include "Core/ocrclass/letters/glyph_bits.h"
#include "Engine/classifiers/csel/glyph_features.h"

namespace zenk {

enum MARK_BITS : u8 {
  MARK_ACUTE = 0x01,
  MARK_GRAVE = 0x02,
  MARK_CIRCUMFLEX = 0x04,
  MARK_DIAERESIS = 0x08,
  MARK_RING = 0x10,
  MARK_TILDE = 0x20,
  MARK_DOT = 0x40,
  MARK_BREVE = 0x80,
};

// The mark above the letter, one of `allowed`; 0 when there is none. Where only one is possible, it is not looked at.
u8 csel_measure_marks(const GLYPH_BITS& glyph, const GLYPH_FEATURES& features, u8 allowed);

}  // namespace zenk
