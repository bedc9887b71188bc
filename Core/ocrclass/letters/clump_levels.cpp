// A clump's levels in its text line.
#include "Core/ocrclass/records/baseline_curve.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"

namespace zenk {

bool clump_set_ranges(CLUMP& clump, i32 baseline, i32 x_line, i32 cap_line, i32 descender_line) {
  // Clamped before the comparison, so that a level beyond the range, once stored, compares as
  // equal the next time and does not count as a change.
  const i16 base = clamp_i16(baseline), x = clamp_i16(x_line), cap = clamp_i16(cap_line),
            descender = clamp_i16(descender_line);
  if (clump.baseline == base && clump.x_line == x && clump.cap_line == cap && clump.descender_line == descender)
    return false;
  clump.baseline = base;
  clump.x_line = x;
  clump.cap_line = cap;
  clump.descender_line = descender;
  // The slant was made for the old levels and has to be made anew.
  clump.slant = SLANT_NOT_MADE;
  return true;
}

bool clump_adjust_baseline(CLUMP& clump, const LINE_REC& line) {
  // The curve is read at the left edge of the box, and all four levels move by the same amount.
  const auto shift = static_cast<i32>(base_curve_y_at(line.base_curve, clump.box.x0) - clump.baseline + 0.5);
  return shift != 0 && clump_set_ranges(clump, clump.baseline + shift, clump.x_line + shift, clump.cap_line + shift,
                                        clump.descender_line + shift);
}

}  // namespace zenk
