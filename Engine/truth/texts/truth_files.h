// Reads the true text of a page. The file's ending, in small letters, tells its form: ".cg" and ".pcg" are page files
// of the engine, ".xy" and ".pxy" boxes, ".lcs" the host's letters, ".gtxt" marked-up text; anything else is plain
// text. Texts are in UTF-8, UTF-16 or an 8-bit code page.
#pragma once

#include <span>
#include <string>

#include "Engine/truth/texts/gt_page.h"

namespace zenk {

// 0, or -1 when the file is no true text. `problem` then says why, and in which line or record. `doubts` takes what the
// writer of a marked-up text should look at, a line for each.
i32 load_gt_file(DIFF_PAGE& page, const char* path, std::string& problem, std::string* doubts = nullptr);

// Makes the readings and the text of regions whose letters and words are known, as those of a page file.
void prepare_gt_regions(std::span<POLY_REGN* const> regions);

}  // namespace zenk
