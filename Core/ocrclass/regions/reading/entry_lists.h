// Glossaries, lists of abbreviations and the like: columns of entries, each a term with its explanation beside it.
//
// The lines of a term and its explanation begin at one height, those of the next list at heights of their own. That
// tells such lists from a table, whose rows run on over all columns, and from running text.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"

namespace zenk {

struct LINE_REC;
struct POLY_REGN;

struct ENTRY_LIST {
  I2BOX box;
  std::vector<POLY_REGN*> terms, explanations;
};

// From left to right; none unless all texts that have others beside them belong to such lists. A single list needs
// clearer signs than several.
std::vector<ENTRY_LIST> find_entry_lists(std::span<POLY_REGN* const> texts);

// Whether two lines side by side have one baseline.
bool are_level(const LINE_REC& left, const LINE_REC& right);

}  // namespace zenk
