// What happens to words right after they have been made: columns of a table show in spaces that stand one below the
// other, rows of dots get one code, and raised or lowered figures part from their word.
#pragma once

#include <span>

#include "Core/ocrclass/records/region.h"

namespace zenk {

struct CLASSIFIER_SET;
struct LangPack;

// Marks wide spaces that go on in the lines above and below (CLUMP::TAB).
void mark_column_spaces(std::span<POLY_REGN* const> regions);
// Words of equal marks in a row read as the most frequent of them, and are settled (WORD_ALT::EXCLUDED).
void uniform_code_words(std::span<POLY_REGN* const> regions, const LangPack& pack, CLASSIFIER_SET& classifiers);
// Parts words where the letters begin to stand higher or lower, and behind dashes. No space is printed there.
void split_words_at_hyphens_and_flag_changes(std::span<POLY_REGN* const> regions);

}  // namespace zenk
