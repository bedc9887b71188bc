// Reads the pages of TIFF files. Only image_files includes it.
#pragma once

#include <cstdio>

#include "host/loading/image_files.h"

namespace zenk {

// 0 when there is none. The last one cannot be read where the file is cut off: how many came behind it nobody knows.
// The places of the last file's pages are remembered: each page names only the next.
int count_tiff_pages(std::FILE* file);
// Page `page`, upright, in the depth of the file. `path` names the same file.
RECERR read_tiff_page(std::FILE* file, const char* path, int page, READ_PICTURE& out);

}  // namespace zenk
