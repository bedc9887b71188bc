// Commas and full stops, told apart by those of the same page.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

void settle_commas(std::span<POLY_REGN* const> regions);

}  // namespace zenk
