// The rule sets of signs and foreign letters, in the order in which they are asked.
#pragma once

#include "Engine/classifiers/sisits/records/verdict.h"

namespace zenk {

// Declares free functions that share one form: each takes the views of one glyph as const and
// gives back a verdict, so what a rule set knows of the letter comes in through its argument. The
// sequence of the declarations mirrors the order of asking, with rules for distinct shapes ahead
// of those for bare dots and strokes. A new rule set belongs where the ones before it can't claim
// its character first.
VERDICT verify_exclam(const GLYPH_VIEWS& glyph);
VERDICT verify_dollar(const GLYPH_VIEWS& glyph);
VERDICT verify_paren_open(const GLYPH_VIEWS& glyph);
VERDICT verify_paren_close(const GLYPH_VIEWS& glyph);
VERDICT verify_slash(const GLYPH_VIEWS& glyph);  // and backslash
VERDICT verify_colon(const GLYPH_VIEWS& glyph);  // : ;
VERDICT verify_question(const GLYPH_VIEWS& glyph);
VERDICT verify_hash(const GLYPH_VIEWS& glyph);
VERDICT verify_equals(const GLYPH_VIEWS& glyph);
VERDICT verify_percent(const GLYPH_VIEWS& glyph);
VERDICT verify_star(const GLYPH_VIEWS& glyph);
VERDICT verify_angle(const GLYPH_VIEWS& glyph);  // < >
VERDICT verify_at(const GLYPH_VIEWS& glyph);
VERDICT verify_plus(const GLYPH_VIEWS& glyph);
VERDICT verify_brace_open(const GLYPH_VIEWS& glyph);
VERDICT verify_brace_close(const GLYPH_VIEWS& glyph);
VERDICT verify_bracket_open(const GLYPH_VIEWS& glyph);
VERDICT verify_bracket_close(const GLYPH_VIEWS& glyph);
VERDICT verify_ampersand(const GLYPH_VIEWS& glyph);
// From here on a name carries the character's code in hexadecimal. The sequence isn't sorted by
// code, c7 stands behind f8, so sorting it would lose the order of asking.
VERDICT verify_code_8c(const GLYPH_VIEWS& glyph);      // £
VERDICT verify_code_8d(const GLYPH_VIEWS& glyph);      // æ
VERDICT verify_code_8e(const GLYPH_VIEWS& glyph);      // Æ
VERDICT verify_code_8f(const GLYPH_VIEWS& glyph);      // œ
VERDICT verify_code_91(const GLYPH_VIEWS& glyph);      // ¢
VERDICT verify_code_94(const GLYPH_VIEWS& glyph);      // ø Ø, 0 with a stroke
VERDICT verify_code_95(const GLYPH_VIEWS& glyph);      // Œ
VERDICT verify_code_96(const GLYPH_VIEWS& glyph);      // ß
VERDICT verify_code_98(const GLYPH_VIEWS& glyph);      // « »
VERDICT verify_code_9a(const GLYPH_VIEWS& glyph);      // ¿
VERDICT verify_code_9d(const GLYPH_VIEWS& glyph);      // ç Ç
VERDICT verify_code_af(const GLYPH_VIEWS& glyph);      // §
VERDICT verify_code_f2(const GLYPH_VIEWS& glyph);      // ¤
VERDICT verify_code_f8(const GLYPH_VIEWS& glyph);      // ¥
VERDICT verify_code_c7(const GLYPH_VIEWS& glyph);      // ı
// May accept a group of look-alikes instead of one character, so a caller must be ready for a
// verdict that leaves the choice open.
VERDICT verify_small_marks(const GLYPH_VIEWS& glyph);  // ' , . - _ ` and their like

}  // namespace zenk
