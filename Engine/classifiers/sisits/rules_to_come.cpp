// Characters whose rules are not written yet: they refuse every letter.
//
// Who writes one removes its line here, and leaves the lines between.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
//
VERDICT verify_cap_h(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_cap_l(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_cap_d(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_cap_m(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_cap_f(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_cap_b(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_cap_g(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_cap_k(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_cap_q(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_cap_j(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_exclam(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_dollar(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_paren_open(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_paren_close(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_slash(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_colon(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_question(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_hash(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_equals(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_percent(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_star(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_angle(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_at(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_plus(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_brace_open(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_brace_close(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_bracket_open(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_bracket_close(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_ampersand(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_8c(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_8d(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_8e(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_8f(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_91(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_94(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_95(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_96(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_98(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_9a(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_9d(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_af(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_f2(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_f8(const GLYPH_VIEWS&) { return refuse(); }
//
VERDICT verify_code_c7(const GLYPH_VIEWS&) { return refuse(); }
//
//
}  // namespace zenk
