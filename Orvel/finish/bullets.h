// Signs at the start of lines that are the bullets of a list. Recognition knows few of them: the others come as
// letters, or not at all.
#pragma once

#include <span>

#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

// Writes the bullets into the page's letters, each with what it was read as behind it, and marks them (STATUS_BULLET).
// The number of marked letters; 0 for a page without an image, which stays as it is.
i32 signbullets(std::span<POLY_REGN* const> text_blocks, CPage& page);

}  // namespace zenk
