// Signs of addresses, paths and commands that pass for letters: slashes, underscores and the sign of mail addresses.
//
// No dictionary has such words, and the letters around these signs tell nothing. Their shapes are plain, though: a
// slash is a straight slanted stroke, and an underscore lies flat on the line. It is worth most on listings of
// programs.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

void settle_address_signs(std::span<POLY_REGN* const> regions);

}  // namespace zenk
