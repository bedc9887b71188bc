// Signs at the start of lines that are the bullets of a list.
//
// To be written; until then they stay the letters that they were taken for.
#pragma once

#include <span>

#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

i32 signbullets(std::span<POLY_REGN* const> text_blocks, CPage& page);  // how many there are

}  // namespace zenk
