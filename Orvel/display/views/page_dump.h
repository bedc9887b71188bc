// The page in words: a line for each zone, cell, frame and rule.
#pragma once

#include <string>

#include "host/page/page.h"

namespace zenk {

std::string page_dump_text(const CPage& page, const char* title);
// Into the file, or into the log without one.
void page_dump(const CPage& page, const char* title, std::FILE* file);
// Into the files that `page_saveall` (a folder) and `page_saveallruntest` name. Pages after the first go to the end.
void page_dump_files(const CPage& page);

}  // namespace zenk
