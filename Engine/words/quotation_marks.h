// Quotation marks in the text that was chosen: two marks become one, and where the host wants directed ones, they get
// their direction from their heavy ends, from each other and from their places.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

void fix_chosen_quotes(std::span<POLY_REGN* const> regions);

}  // namespace zenk
