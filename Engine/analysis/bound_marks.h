// Commas and full stops that stand between spaces, but close behind a word: they belong to it, and in a number also to
// what follows.
#pragma once

#include <cstddef>
#include <span>

#include "Core/ocrclass/records/region.h"

namespace zenk {

// Whether the word at `i` is such a mark.
bool follows_closely(std::span<const REGION_WORD> words, std::size_t i);
// Whether it goes on behind such a mark, as the cents of an amount do.
bool goes_on_behind_mark(std::span<const REGION_WORD> words, std::size_t i);

}  // namespace zenk
