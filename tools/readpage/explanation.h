// What the engine thinks of one word of a page, for whoever wonders about its text.
#pragma once

#include <string>
#include <vector>

#include "host/page/page.h"

namespace readpage {

// Before the page is read: has the engine's debug windows write about that pixel of the file, into a folder of their
// own unless ZENK_DEBUG_DIR names one.
void begin_explanation(const zenk::CPage& page, const std::vector<int>& point);
// Afterwards: the text of the word's window, and the names of all files.
std::string explanation();

}  // namespace readpage
