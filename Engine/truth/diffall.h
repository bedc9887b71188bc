// Compares what was read with the true text that a developer names for the page.
#pragma once

#include <span>

#include "Engine/truth/texts/gt_page.h"

namespace zenk {

class ARRAY_THRESHOLD;
class CPage;

// Writes one line of counters to STEM.gt.ndo and, without its first tab, to `result`; the report for people goes to
// STEM.gt.txt, and what is doubtful in a marked-up text to STEM.gt.doubts. An empty stem writes no file. With debug
// windows on, pictures of what was misread are left in the debug folder. Places are told in pixels of the page's file.
// Of a page that several readings have voted on, the text that was printed is compared. A true text that cannot be read
// is all that the report tells then.
//
// When `_arg_gt` names a file, or `diffstr_refine_noise` is set, the page is rebuilt around the truth afterwards, and
// its outline tree is written to that file.
void diffall_run(const DLIST<POLY_BASE>& outline_tree, std::span<POLY_REGN* const> regions, const CPage& page,
                 const char* truth, const char* stem, ARRAY_THRESHOLD& result);
// The same for a text that somebody holds as letters of the host; it writes no file.
void diffall_run_lcs(std::span<const LCS_RECORD> letters, const char* truth, ARRAY_THRESHOLD& result);

}  // namespace zenk
