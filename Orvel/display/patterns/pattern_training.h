// What a collection of patterns is made for: letters to learn from, or a source with shapes to compare with.
#pragma once

#include <string>

#include "Orvel/display/patterns/pattern_store.h"

namespace zenk {

// Writes what the threshold `pattern_file_mode` says. False when the file cannot be written, or has no room for what
// was learned; then there is none.
bool pattern_train_output(const CHPATTERN& store, const std::string& path);

}  // namespace zenk
