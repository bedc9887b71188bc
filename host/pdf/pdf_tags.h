// What a tagged PDF file says of a page: which paragraph, table or figure its letters belong to.
#pragma once

#include <array>

#include "host/page/pdf_info.h"
#include "host/pdf/marked_content.h"

class PDFDoc;

namespace zenk {

// Fills the tags of `info`, whose letters have the places of their marked content for tags, and puts the letters into
// the order of the tags: that in which the file wants to be read. What a file only decorates its pages with, such as
// page numbers and the dots of leaders, goes with the letters beside it, or becomes a paragraph of its own. A file
// without usable structure leaves no tags. `to_page` leads from the units of the file to the pixels of the letters.
void read_tags(PDFDoc& document, const MARKED_CONTENTS& contents, const std::array<f64, 6>& to_page, PDF_INFO& info);

// The key of the page in the file's table of parents; -1 without one.
int parents_of_page(PDFDoc& document, int page_number);

}  // namespace zenk
