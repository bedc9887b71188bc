// The order in which the letters of a ruled table are put out as plain text.
#pragma once

#include <span>
#include <vector>

#include "host/page/letters.h"

namespace zenk {

// `row` holds the cells of one row, from the left, each up to its MARK_CELL_END. Many tables have rules between their
// columns only: their cells hold a line for each entry. The lines side by side then make one row of the result. Empty
// when the cells are to be read one after the other.
std::vector<std::vector<std::span<const LETTER>>> rows_of_entries(std::span<const LETTER> row);

}  // namespace zenk
