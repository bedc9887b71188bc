// The words of a page as text that lies over its picture without being seen: viewers find, mark and copy it.
#pragma once

#include "host/page/letters.h"
#include "tools/readpage/pdf_writer.h"

namespace readpage {

// From pixels, which grow downwards, to the points of a PDF page.
struct PageScale {
  double x, y;    // points of a pixel
  double height;  // points
};

struct HiddenText {
  std::string drawing;  // for the page's content
  std::string fonts;    // for its resources
};
HiddenText add_hidden_text(PdfWriter& file, const zenk::CLetterCont& letters, const PageScale& scale);

}  // namespace readpage
