// A scan as a PDF file of mixed-raster layers, which every viewer opens.
#pragma once

#include <string>

#include "host/page/page.h"

namespace readpage {

// Wants the page with its zones, before image 2 is dropped. Fills `pdf` with the bytes of a file of one page, as large
// as the scan.
zenk::RECERR layered_pdf(zenk::CPage& page, std::string& pdf);

}  // namespace readpage
