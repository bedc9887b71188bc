// Letters whose case their shape does not tell: small ones that were read as capitals are told by those beside them, a
// capital "I" that was read as "l" by what follows.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

void settle_case(std::span<POLY_REGN* const> regions);

}  // namespace zenk
