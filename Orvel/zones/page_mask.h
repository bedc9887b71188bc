// What the user's zones leave of a page for its parse and for the search for rule lines.
#pragma once

#include <span>

#include "host/page/page.h"

namespace zenk {

struct PageMask {
  CImage lines;  // where rules may be; empty: everywhere
  bool searches_lines = true;
};

// Erases from the page image what nobody wants parsed. False when the page has nothing to parse.
bool prepare_pageparse_mask(CImage& image, CPage& page, u32 descriptor, u32 flags, PageMask& mask);

// Whether a zone lies on the page, and is not empty.
bool is_usable(const CZone& zone, const tagRECT& page_bounds);
// The zone's rectangles up to the first one that reaches out of its box.
std::span<const tagRECT> sound_rects(const CZone& zone);

}  // namespace zenk
