// Pictures of the search for columns, for the developer. Each does nothing unless regntidy_display_layers is set.
#pragma once

#include <span>

#include "Engine/blocking/tidy/columns/column_merge.h"

namespace zenk {

// Each line with its letters' box, and with the band that its fits give it.
void show_column_lines(std::span<LINE_REC* const> lines);
// The candidates before they are merged: red, blue and cyan; green what parts them.
void show_column_layers(const COLUMN_LIST& regular, const COLUMN_LIST& stray, const COLUMN_LIST& others,
                        const COLUMN_LIST& obstacles);
// Columns once they are cut and merged: red, blue, green.
void show_column_lists(const COLUMN_LIST& first, const COLUMN_LIST& second, const COLUMN_LIST& third);

}  // namespace zenk
