// Letters of a chosen reading that turn out to say something else.
#pragma once

#include <cstddef>
#include <string_view>

#include "Core/ocrclass/records/word_reading.h"
#include "host/base/types.h"

namespace zenk {

// Lets the entry's letter say `code`, as surely as it said the other. Its candidate is taken where it has one.
void read_letter_as(WORD_CHOICE& reading, std::size_t entry, u16 code);
void read_letter_as(WORD_CHOICE& reading, std::size_t entry, std::u16string_view codes);  // of letters that touch

}  // namespace zenk
