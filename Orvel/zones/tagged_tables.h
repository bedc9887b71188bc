// Tables that the tags of a PDF page name, as zones with cells.
#pragma once

#include <memory>
#include <span>

#include "host/base/geometry.h"
#include "host/page/page.h"

namespace zenk {

struct TaggedPdfParse;

// The grid that the texts of a table's cells stand in. Places without text get cells of their own; one cell may lie in
// several rows and columns. `area` holds them all.
std::shared_ptr<CTable> grid_of_cells(const tagRECT& area, std::span<const tagRECT> cells);

// Makes one zone of each table's cells. Its drawn rules tell its cells, or where it has too few, its texts. The page
// has its rules and its letters by now.
void add_tagged_tables(const TaggedPdfParse& parse, CPage& page);

}  // namespace zenk
