// Puts the letters of a PDF page into the zones that were found on it: nothing is read.
#pragma once

#include "host/page/page.h"

namespace zenk {

// Fills the letters of a page that has a file's own (`isTextualPdf`): words as the file sets them, in lines, in the
// reading order of the zones. Text that stands in no zone, or in one for a picture, gets zones of its own, so that none
// is lost but where the user's zones keep it out.
void put_pdf_text(CPage& page);

}  // namespace zenk
