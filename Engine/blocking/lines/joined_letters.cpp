/*
 * Judges from proportions, stroke thickness and strokes crossed on three rows whether one clump
 * could be a whole word.
 */
#include "Engine/blocking/lines/joined_letters.h"

#include <algorithm>
#include <array>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/outlines/outline_crossings.h"

namespace zenk {

bool may_be_joined_letters(const CLUMP& clump) {
  constexpr f64 NARROWEST = 1.3, WIDEST = 8;             // heights
  constexpr f64 THINNEST = 0.08, THICKEST = 0.35;        // the strokes: of the height
  constexpr f64 LEAST_STROKES = 0.8, USUAL_STROKES = 1;  // in each height of the width
  constexpr std::array SIXTHS = {2, 3, 4};               // of the height, where they are counted
  const i32 width = clump.box.width(), height = clump.box.height();
  const f64 stroke = clump_thickness(clump);
  // Written with a negation so that a thickness that is not a number is refused too.
  if (width < NARROWEST * height || width > WIDEST * height || !(stroke >= THINNEST * height) ||
      stroke > THICKEST * height)
    return false;
  ROW_CROSSINGS rows;
  rows.build(clump.outlines, clump.box.y0, clump.box.y1);
  f64 fewest = WIDEST, sum = 0;
  for (const i32 part : SIXTHS) {
    // Two crossings make a stroke: 6 crossings in a clump 60 wide and 20 high give 3 * 20 / 60 =
    // 1. Each row needs 0.8, and their average 1.
    const f64 strokes = static_cast<f64>(rows.line(clump.box.y0 + height * part / 6).size()) / 2 * height / width;
    fewest = std::min(fewest, strokes), sum += strokes;
  }
  return fewest >= LEAST_STROKES && sum >= USUAL_STROKES * SIXTHS.size();
}

}  // namespace zenk
