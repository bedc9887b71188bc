// The rule sets of letters and digits, in the order in which they are asked.
#pragma once

#include "Engine/classifiers/sisits/records/verdict.h"

namespace zenk {

// Declares the letter rules behind one signature: each takes the prepared views of a glyph by
// const reference and returns a verdict. The rules for n and for the ligatures refuse at the first
// test that fails, so a glyph is accepted only after it has passed their chain of tests. Since the
// declarations follow the order of asking, a new rule set belongs at its place in that order, not
// at the end.
VERDICT verify_e(const GLYPH_VIEWS& glyph);
VERDICT verify_t(const GLYPH_VIEWS& glyph);
VERDICT verify_a(const GLYPH_VIEWS& glyph);
VERDICT verify_9b(const GLYPH_VIEWS& glyph);  // a, of one storey
VERDICT verify_o(const GLYPH_VIEWS& glyph);   // o O 0
VERDICT verify_n(const GLYPH_VIEWS& glyph);
VERDICT verify_ij(const GLYPH_VIEWS& glyph);
VERDICT verify_r(const GLYPH_VIEWS& glyph);
VERDICT verify_s(const GLYPH_VIEWS& glyph);
VERDICT verify_h(const GLYPH_VIEWS& glyph);
VERDICT verify_l(const GLYPH_VIEWS& glyph);  // l I 1
VERDICT verify_d(const GLYPH_VIEWS& glyph);
VERDICT verify_c(const GLYPH_VIEWS& glyph);
VERDICT verify_u(const GLYPH_VIEWS& glyph);
VERDICT verify_m(const GLYPH_VIEWS& glyph);
VERDICT verify_p(const GLYPH_VIEWS& glyph);
VERDICT verify_f(const GLYPH_VIEWS& glyph);
VERDICT verify_y(const GLYPH_VIEWS& glyph);
VERDICT verify_b(const GLYPH_VIEWS& glyph);
VERDICT verify_w(const GLYPH_VIEWS& glyph);
VERDICT verify_g(const GLYPH_VIEWS& glyph);
VERDICT verify_9c(const GLYPH_VIEWS& glyph);  // g, of one storey
VERDICT verify_v(const GLYPH_VIEWS& glyph);
VERDICT verify_k(const GLYPH_VIEWS& glyph);
VERDICT verify_x(const GLYPH_VIEWS& glyph);
VERDICT verify_q(const GLYPH_VIEWS& glyph);
VERDICT verify_z(const GLYPH_VIEWS& glyph);
// The suffix is the answer in hexadecimal: this set accepts the code 0x86.
VERDICT verify_86(const GLYPH_VIEWS& glyph);  // fi
// Gives two answers, 0x88 for ffl and 0x90 for ffi, told apart by what lies above the crossbar.
VERDICT verify_88(const GLYPH_VIEWS& glyph);  // ffl ffi
VERDICT verify_89(const GLYPH_VIEWS& glyph);  // ff
VERDICT verify_87(const GLYPH_VIEWS& glyph);  // fl
// The digits have sets from 2 to 9; by the notes above, 0 is asked with o and 1 with l.
VERDICT verify_2(const GLYPH_VIEWS& glyph);
VERDICT verify_3(const GLYPH_VIEWS& glyph);
VERDICT verify_4(const GLYPH_VIEWS& glyph);
VERDICT verify_5(const GLYPH_VIEWS& glyph);
VERDICT verify_6(const GLYPH_VIEWS& glyph);
VERDICT verify_7(const GLYPH_VIEWS& glyph);
VERDICT verify_8(const GLYPH_VIEWS& glyph);
VERDICT verify_9(const GLYPH_VIEWS& glyph);
// Where a capital has a set of its own, cap keeps it apart from the small letter: verify_t and
// verify_cap_t are separate.
VERDICT verify_cap_t(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_a(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_e(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_n(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_r(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_h(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_l(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_d(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_m(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_f(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_b(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_g(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_k(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_q(const GLYPH_VIEWS& glyph);
VERDICT verify_cap_j(const GLYPH_VIEWS& glyph);

}  // namespace zenk
