// From the galley back to the page's letters.
#pragma once

#include "Engine/fcon/records/font_record.h"

namespace zenk {

class CPage;

// Writes the attributes that the mask (FONT_ATTRIBUTE) selects. Letters whose attributes are fixed keep them.
void galley_sync(CPage& page, const GALLEY& galley, const FCON_PAGE_CTX& fonts, u8 mask);

}  // namespace zenk
