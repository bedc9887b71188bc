// Pattern files and the names of their sections. CHPATTERN::load reads them.
//
// A ".pat" file is a row of records, each behind its length in 16 bits: a header and a picture of whole bytes a row. A
// record of 2 bytes, "P2" or "P3", tells the form of the headers behind it; one of length 0 is skipped.
#pragma once

#include <string>

#include "Orvel/display/patterns/pattern_store.h"

namespace zenk {

// Empties the collection and loads it anew.
bool pattern_store_reload(CHPATTERN& store, const std::string& name);
// Names of sections, a line each; what is none is reported and passed over.
void read_pattern_sections(CHPATTERN& store, const std::string& path);
// The master collection; loaded first when it is empty.
CHPATTERN& pattern_master();

// Writes the patterns that belong to the file. A pattern without a file gets that of the one before it, or the store's
// first. False, with the old file as it was, when it cannot be written or a pattern is too large for it.
bool pattern_store_save_file(CHPATTERN& store, const std::string& file);
// All files of the store; false when it has none or one could not be saved.
bool pattern_store_save_all(CHPATTERN& store);
// Between two stages: offers to save a master collection that has changed, with what it is made for, and closes its
// windows.
void pattern_files_check_saved();

}  // namespace zenk
