// How tall the letters of a word are, and whether these heights are those of a font.
//
// The levels that a word got from its line may be wrong, in a word of capitals or of another size. So the heights that
// its letters themselves suggest are tried as well, and those win under which most letters stand where they should.
#pragma once

#include <vector>

#include "Engine/words/fonts/font_record.h"

namespace zenk {

struct MEASURED_WORD {
  TEXT_HEIGHTS heights;
  i32 cost = 0;  // of letters that stand where they should not; 0: none does
};

// A word with its letters, for the many questions that fonts ask of it.
class WORD_HEIGHTS {
 public:
  WORD_HEIGHTS(const WORD_REC& word, const LangPack& pack, const POLY_REGN& region);

  bool is_skipped() const;  // no letter or digit
  MEASURED_WORD measure();
  // What the letters cost under these heights. `base`: of the line, or each letter's own.
  i32 cost(i32 x, i32 size, i32 descender);
  // Corrects the case of its candidates where only one fits.
  void repair_case(const TEXT_HEIGHTS& heights);
  const std::vector<WORD_LETTER>& letters() const { return letters_; }

 private:
  struct HYPOTHESIS {
    i32 x = 0, size = 0, descender = 0;
    i32 cost = 0;
    u32 evidence = 0;   // EVIDENCE
    i32 direction = 0;  // above 0: letters rise higher than they should
  };
  const HYPOTHESIS& test(i32 x, i32 size, i32 descender);
  HYPOTHESIS compute(i32 x, i32 size, i32 descender) const;

  const LangPack& pack_;
  const POLY_REGN& region_;
  const std::vector<WORD_LETTER> letters_;
  std::vector<i32> confidences_;  // of each letter's top candidate
  std::vector<HYPOTHESIS> tested_;
};

// Whether the word does not have the font's rounded heights.
bool fontmgr_word_misfits_font(WORD_HEIGHTS& word, const MEASURED_WORD& measured, const FONTSTAT& font);
// Whether it fits its statistics.
bool fontmgr_word_fits_font_stats(WORD_HEIGHTS& word, const MEASURED_WORD& measured, const FONTSTAT& font);

// How far heights may lie apart and still be one.
struct HEIGHT_TOLERANCE {
  i32 x = 0, size = 0;
};
HEIGHT_TOLERANCE height_tolerance(const TEXT_HEIGHTS& font, const TEXT_HEIGHTS& word);

}  // namespace zenk
