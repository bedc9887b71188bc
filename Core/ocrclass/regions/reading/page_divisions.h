// The rules by which a level is divided into parts that are read one after the other.
//
// Each looks at the blocks and either finds parts, numbered in the order in which they are read, or a single one.
#pragma once

#include "Core/ocrclass/regions/reading/reading_blocks.h"

namespace zenk {

// A block and two neighbours that it reaches over must come into different parts when they stand in different rows. The
// line is drawn right beside the block; the closest ones first, since a line may part others as well.
PARTS above_and_below(const PLACES& places, const BLOCKS& text, const BLOCKS& inserts, const std::vector<REACH>& over);

// Columns with a rule between them from top to bottom. Whatever gaps they have at one height is chance.
PARTS parted_by_rules(const PLACES& places, const BLOCKS& text, const std::vector<I2BOX>& upright_rules);

// Lists of entries side by side, such as a glossary, with what stands above and below all of them.
PARTS lists_of(const BLOCKS& text);

// Stories one below the other, whose headings reach over their first column only.
PARTS stories_of(const PLACES& places, const BLOCKS& text);

// What stands in one column above or below all the others, such as the sender of a letter above two addresses, or a
// note below an article. The first such part, and the rest.
PARTS apart_from_columns(const PLACES& places, const BLOCKS& text);

// Takes the first or last row away when it is a running line: one line high, and off a taller row.
BLOCKS take_running_line(const PLACES& places, BLOCKS& text, bool last);

// A rule along the edge of the text parts nothing, and the columns beside it need not belong together.
void drop_idle_rules(const PLACES& places, BLOCKS& text);

// The block that has the fewest others above it and on its left.
std::size_t first_of(const PLACES& places, const BLOCKS& blocks);

}  // namespace zenk
