// A scan as a PDF file of mixed-raster layers, which every viewer opens.
#pragma once

#include <string>

#include "host/page/page.h"

namespace readpage {

// Wants the page in colour, and best with the zones in which it was read. Fills `pdf` with the bytes of a file of one
// page, as large as the scan: `true_resolution` is in parts of the one that the page was read as.
zenk::RECERR layered_pdf(zenk::CPage& page, zenk::f64 true_resolution, std::string& pdf);

}  // namespace readpage
