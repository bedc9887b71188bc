// Sheets with many columns, as newspapers and magazines print them. Their texts tell which story they belong to:
// stories that stand side by side may be read in any order, but each of them in one go.
#pragma once

#include "drawn/drawn_page.h"

namespace zenk::drawn {

// Three to eight narrow columns of an old newspaper. Its stories follow each other from column to column, past a framed
// advertisement with texts of its own and a photograph with its caption.
Page narrow_columns_page(i32 columns, u32 seed = 1);
// Three to eight columns in which each story has a heading across its own ones: a large one with a photograph set into
// it, short ones beside it, and a row of others below.
Page stories_page(i32 columns, u32 seed = 1);

}  // namespace zenk::drawn
