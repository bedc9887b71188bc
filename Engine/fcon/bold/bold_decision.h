// Which words of a page are bold, and which are upright.
#pragma once

#include "Engine/fcon/records/font_record.h"

namespace zenk {

class CPage;

// Marks the letters of the galley. Needs the fonts of the page; pages below 200 or from 600 dpi on stay as they are.
void fcon_bold_decide(GALLEY& galley, FCON_PAGE_CTX& page, const CPage& page_handle);

}  // namespace zenk
