/*
 * Leaves the text blocks as they are: sizing characters does nothing.
 */
#include "Engine/words/word_stages.h"
namespace zenk {
void setup_char_sizes(std::span<POLY_REGN* const>) {}
}  // namespace zenk
