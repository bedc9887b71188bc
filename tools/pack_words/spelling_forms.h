// The forms of all words that a spelling dictionary knows, as Hunspell keeps them: stems in one file, endings and
// prefixes in the other.
#pragma once

#include <string>

namespace zenk {

// Adds the forms to `lines`, one a line, in UTF-8; `path` is without the ending. False when there is no such
// dictionary. Endings may take one more ending; words that only compounds have, and compounds, are left out.
bool add_spelling_forms(const std::string& path, std::string& lines);

}  // namespace zenk
