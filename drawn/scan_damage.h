// What printing, copying and scanning do to letters: from ink as it was drawn to black and white pixels.
#pragma once

#include <vector>

#include "drawn/dice.h"

namespace zenk::drawn {

struct GreyStrip {
  i32 width = 0, height = 0;
  std::vector<f32> ink;  // row by row, 0 paper to 1 full ink

  f32* row(i32 y) { return ink.data() + static_cast<size_t>(y) * static_cast<size_t>(width); }
  const f32* row(i32 y) const { return ink.data() + static_cast<size_t>(y) * static_cast<size_t>(width); }
};

constexpr f64 USUALLY_WORN = 0.05;  // share of print from worn type, and of print with too much ink

// What happened to a strip, in this order. Lengths are pixels of the scan; what is 0 did not happen.
struct ScanDamage {
  struct Spots {  // with less ink
    f64 depth = 0, size = 0;
    u32 seed = 0;
  };
  struct Grain {
    f64 amount = 0;
    bool smooth = false;
    u32 seed = 0;
  };
  f64 dot = 0, dot_size = 1;     // from dot to dot of a printer that prints with dots, and their size in parts of that
  bool coarse = false;           // scanned at half the resolution, and enlarged again as loading does
  f64 spread = 0, flow = 1;      // how far too much ink ran, and how much too much it was
  f64 clog_reach = 0, clog = 0;  // how wide the eyes are that dirt fills, and how much of them
  Spots uneven, worn;
  f64 fur = 0;  // how far from its strokes a carbon copy has ink
  Grain fibres;
  f64 blur = 0;
  f64 smear = 0;  // more blur, in one direction
  bool smeared_down = false;
  Grain grain;
  bool grey = false;    // a grey scan, which the engine's own binariser made black and white
  i32 cell = 0;         // the size of its cells
  f64 threshold = 0.5;  // of full ink; in a grey scan of the darkest ink nearby
  bool enlarged_as_bits = false;
  f64 copy_blur = 0, copy_threshold = 0.5;  // a copy of the copy
  f64 flipped = 0;                          // share of the pixels
  u32 flip_seed = 0;
};
// For a strip of letters with so many pixels to the em. `worn` is the share of print from worn type.
ScanDamage any_damage(f64 em, bool coarse, Dice& dice, f64 worn = USUALLY_WORN);
// As photographs and grey scans of typewriting and old print have it: carbon copies, ribbons, small blurred pictures.
// `clogged`: some from type full of dirt, too, or from paper that moved.
ScanDamage any_grey_damage(f64 em, bool coarse, Dice& dice, bool clogged = false);
// Printers that print with dots: needles, and the heated dots of tills.
void choose_dots(f64 em, Dice& dice, ScanDamage& damage);

// What happens to the ink before it is cut into black and white.
void age_ink(GreyStrip& strip, const ScanDamage& damage);
// The greys of a scan: half as large where it is coarse.
GreyStrip greys_of(GreyStrip strip, const ScanDamage& damage);
// Black pixels (1) of a strip of letters. In a coarse scan width and height must be even.
std::vector<u8> scanned(GreyStrip strip, const ScanDamage& damage);
// The same without damage.
std::vector<u8> printed(const GreyStrip& strip);

}  // namespace zenk::drawn
