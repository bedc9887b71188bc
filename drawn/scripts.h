// The alphabets that letters are drawn of: a network is trained on one of them.
#pragma once

#include <string_view>

#include "host/base/types.h"

namespace zenk::drawn {

enum class Script : u8 { LATIN, GREEK, CYRILLIC, VIETNAMESE };

// Every character of a script that letters are drawn of: ASCII, the letters of all its languages that recognition
// serves, and the signs of ordinary print.
std::u16string_view letter_alphabet(Script script = Script::LATIN);

// Drawn for the Latin letter network alone: classifiers that keep a few shapes of each letter would take it for ¼ and
// %.
inline constexpr std::u16string_view RARE_FRACTION = u"¾";

}  // namespace zenk::drawn
