// Small letters that were read as capitals of the same shape, told by the small letters beside them.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

void settle_case(std::span<POLY_REGN* const> regions);

}  // namespace zenk
