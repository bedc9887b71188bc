// Numbers: letters in them that are digits, and the marks that part their decimals.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

void settle_figures(std::span<POLY_REGN* const> regions);

}  // namespace zenk
