// Puts the letters of a PDF page into the zones that were found on it: nothing is read.
#pragma once

#include "host/page/page.h"
#include "host/page/pdf_info.h"

namespace zenk {

// Fills the page's letters: words as the file sets them, in lines, in the reading order of the zones.
// Text that stands in no zone, or in one for a picture, gets zones of its own, so that none is lost.
void put_pdf_text(const PDF_INFO& info, CPage& page);

}  // namespace zenk
