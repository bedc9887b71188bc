#include "Engine/words/word_stages.h"

namespace zenk {

RECERR run_word_pipeline(std::span<POLY_REGN* const>, KNOWN_LETTERS*) { return ERR_NOT_BUILT; }

void paws_prerecognize(std::span<POLY_REGN* const>, i32) {}
void paws_precore_classify(std::span<POLY_REGN* const>, i32) {}
void paws_run(std::span<POLY_REGN* const>, i32) {}
bool SetupFonts(std::span<POLY_REGN* const>, i32) { return true; }
void setup_char_sizes(std::span<POLY_REGN* const>) {}


}  // namespace zenk
