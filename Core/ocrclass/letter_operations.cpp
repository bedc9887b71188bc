/*
 * Sums up the chop points on a letter's first clump in two byte-sized numbers; without a first
 * clump both become 0.
 */
#include "Core/ocrclass/letter_operations.h"

#include <algorithm>

#include "Core/ocrclass/chain_outline.h"
#include "Core/ocrclass/clump.h"

namespace zenk {

void letter_chop_stats(LETTER_REC& letter) {
  i32 strong = 0, strongest = 0;
  if (letter.first_clump)
    for (const POLY_STEP* outline : letter.first_clump->outlines)
      for (const CHOP_PT* chop : outline->chops) {
        if (chop->direction != -1 || chop->next_chop) continue;  // only where a cut starts
        strong += chop->value >= STRONG_CHOP;
        strongest = std::max<i32>(strongest, chop->value);
      }
  // Both values stop at 255: 300 strong chops are kept as 255, where a bare cast would leave 44.
  letter.strong_chops = static_cast<u8>(std::min(strong, 255));
  letter.max_chop_strength = static_cast<u8>(std::min(strongest, 255));
}

}  // namespace zenk
