// Counts which characters follow each other, and makes the engine's trigram scores of that.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "Engine/words/search/trigram_table.h"

namespace zenk {

// Of all languages with frequencies. Words for which `left_out` is true are not counted, so that a check can use them.
TRIGRAM_SCORES count_trigrams(bool (*left_out)(const std::u16string& word) = nullptr);
// Of these languages, which share another script; a tenth is English.
TRIGRAM_SCORES count_trigrams(std::span<const i32> languages);

// The share of words that were not counted and that score higher than with one letter exchanged for a look-alike.
f64 check_trigrams();

}  // namespace zenk
