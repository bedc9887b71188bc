// What the host framework finds on a page by itself: rule lines, gridded tables, filling methods.
#pragma once

#include <span>
#include <vector>

#include "host/page/page.h"

namespace zenk {

// Finds the rules of image 3 and appends them to the page's lines. Strokes of letters and underlines of pictures are
// none; pieces of one rule are joined. Only inside `area` (null: the whole page). `stopped` is asked on the way; after
// a yes some are missing.
RECERR DecompSearchLines(CPage& page, int, const tagRECT* area, bool (*stopped)() = nullptr);
RECERR DecompSearchLinesEx(CPage& page, CImage& mask);  // the same inside the mask's ink
// Shorter and paler rules too; the results go to `out`.
RECERR DecompSearchLinesForce(CPage& page, bool, void*, CPage& out);
// All of a, and those of b that no line of a covers. Horizontal lines by y, then vertical ones by x.
int MergeLines(std::span<const RLINE> a, std::span<const RLINE> b, std::vector<RLINE>& out);

// Inserts a table zone for every closed grid of at least two cells among the page's lines.
RECERR FindGriddedTables(CPage& page, u32 descriptor, bool);
// Gives each table zone that has none its grid, from the lines inside it.
RECERR TableParse(CPage& page, bool);
// Puts the letters of each table cell together, in the order of the cells, and marks where cells and rows end.
RECERR SortLettersByCells(CPage& page);
// Makes tables of the text zones whose lines stand in columns, when the text is there.
RECERR FindNonGriddedTables(CPage& page, u32 descriptor);

// Large lines of text on a small picture of a page (images 2 and 3), each with its box; `more` has those that are less
// sure. This layer has no such search of its own: a host may bring one. Null: no page has titles.
using TITLE_SEARCH = RECERR (*)(CPage& page, u32 descriptor, std::vector<tagRECT>& titles, std::vector<tagRECT>& more);
extern TITLE_SEARCH DecompForTitle;

// Two questions about a page that has only the image, asked on another thread while rules are sought, and only when
// the setting Kernel.OcrMgr.DetectFillingMethod is on. This layer answers that all went well, and that print is
// ordinary. A host that knows the print of a dot matrix may look for it in the first, and answers `method` 2 in the
// second (CZone::filling_method), so that page parse takes dots for parts of letters. Nobody keeps the zones or reads
// `value`.
RECERR DecompLocateFast(CPage& page, int, int, int);
RECERR DotTypeDetection(CPage& page, int& method, int& value);

}  // namespace zenk
