// The WORD window: what the engine thinks of the word in the developer's focus.
//
// The picture has a bar for each reading of each place of the word, above its ink: what it says, where it comes from,
// and whether the word is spelled with it. The text has the word's readings, and on a click the candidates of a letter.
// Nothing is shown while `word_debug_control` is below CDM_DISPLAY.
#pragma once

#include <span>
#include <string_view>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

class MANWIN;

// Tells more of a candidate, as lp_debug_report does.
using CANDIDATE_REPORT = void (*)(MANWIN& text, const CHOICE& choice, LETTER_REC& letter, const WORD_ALT* word,
                                  const POLY_REGN& region);
using CHOICE_CALL = void (*)(LETTER_REC& letter, POLY_REGN& region);  // of a letter that was clicked on
struct WORD_REPORTS {
  CANDIDATE_REPORT candidate = nullptr;
  CHOICE_CALL clicked = nullptr;
};

// Puts the developer's focus on the box, or on the word that holds it when no whole letter lies inside. False: neither.
bool word_debug_focus(const I2BOX& box, std::span<POLY_REGN* const> regions);

// Shows the words in the focus: of those that start at one place the largest that fits.
void word_debug_show_lines(std::span<POLY_REGN* const> regions, const WORD_REPORTS& reports);
void word_debug_show(WORD_ALT& word, POLY_REGN& region, const WORD_REPORTS& reports);
void word_debug_print(std::u16string_view text);
void word_debug_reset();
void word_debug_let_go();  // what it shows stays, but the words may change: clicks on them end

}  // namespace zenk
