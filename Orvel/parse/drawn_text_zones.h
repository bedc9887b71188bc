// The zones of a PDF page's text, beside what the file says of that text.
#pragma once

#include <vector>

#include "host/page/page.h"

namespace zenk {

// Puts the zones of the text on the page, in place of those that are there. Tables, which the page has already, are cut
// out of them. Gives the lines of text that have a drawn rule in them.
std::vector<tagRECT> put_text_zones(CPage& page, const std::vector<CZone>& zones);

// Whether the zones found on a page of pictures hold the text that the file has for it, and stand.
bool save_pdf_contracted_zone(CPage& page);

}  // namespace zenk
