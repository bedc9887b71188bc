// A scan as a PDF file of mixed-raster layers, which every viewer opens, with its text to search and to copy.
#pragma once

#include <span>
#include <string>

#include "host/page/layers.h"
#include "host/page/page.h"
#include "tools/readpage/hidden_text.h"
#include "tools/readpage/pdf_writer.h"

namespace readpage {

class LayeredPdf {
 public:
  // Wants the page with its zones, before image 2 is dropped. The file's page is as large as the scan:
  // `true_resolution` is in parts of the one that the page was read as.
  zenk::RECERR make(zenk::CPage& page, zenk::f64 true_resolution);
  // The bytes of the file, with what was read meanwhile. None without layers.
  std::string finish(const zenk::CLetterCont& letters);

 private:
  zenk::RECERR add_layers(std::span<const zenk::MrcLayer> layers, const zenk::CPage& page, zenk::f64 true_resolution);

  PdfWriter file_;
  PageScale scale_{};
  double width_ = 0;             // of the page, in points
  std::string drawing_, names_;  // what the page paints, and what it calls its pictures
};

}  // namespace readpage
