// Marks that were read piece by piece, or for something else: quotation marks, guillemets, bullets, fractions.
#pragma once

#include "Core/ocrclass/records/candidate.h"

namespace zenk {

struct CLUMP;
struct POLY_REGN;

void fix_quotes(POLY_REGN& region);  // and fractions
void fix_yeru(POLY_REGN& region);    // Cyrillic: the letter of a soft sign and a stroke
void fix_bullets(POLY_REGN& region);
void fix_fractions(POLY_REGN& region);

// A part of what may be a mark of several.
struct MARK_PART {
  const CLUMP* clump = nullptr;
  const CHOICE* choice = nullptr;  // how it is read

  u16 code() const { return choice ? choice_code(*choice, 0) : u16{0}; }
  bool is_single() const { return choice && choice->count == 1; }
  bool is_clean() const { return is_single() && !choice->test(CHOICE::BadSL); }  // and stands where it should
};
// The mark that two parts make together: U+0022, U+00AB, U+00BB or U+201E; 0 none. `next` stands behind them, and may
// belong to the second one.
u16 quote_pair_code(const MARK_PART& first, const MARK_PART& second, const MARK_PART& next);

}  // namespace zenk
