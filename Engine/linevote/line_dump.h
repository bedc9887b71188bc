// What the page's lines are, for developers: as a picture, as text, and as a page of XML.
#pragma once

#include <string>

#include "host/page/page.h"

namespace zenk {

// Upright lines first, in 300ths of an inch; a scan that came in 1 bit keeps its pixels.
void write_rulerline_xml(const char* path, const CPage& page);
void display_lines(const CPage& page, const char* title);
// A line of text for each line of the page.
void save_lines(const std::string& path, const CPage& page);
// A short label: 39 bytes at most.
[[gnu::format(printf, 1, 2)]] std::string format_short(const char* format, ...);

}  // namespace zenk
