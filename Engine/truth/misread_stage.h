// At which step of recognition a misread word went wrong.
#pragma once

#include <string>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

enum class MISREAD_STAGE {
  UNKNOWN,  // it has no letters of the engine
  CUTTING,  // letters were put together or divided wrongly: with other cuts the classifiers read it
  READING,  // no classifier says what it is
  SEARCH,   // its letters say it, and another reading was chosen
};
const char* misread_stage_name(MISREAD_STAGE stage);

// `truth` and `read` with plain quotes and dashes. Reference boxes tell for certain whether the cuts were right.
// Without them texts of up to `diffstr_cfs_enabled` characters are cut on trial, and for longer ones the letters that
// differ must do. The page stays as it is.
MISREAD_STAGE misread_stage(const std::u16string& truth, const std::u16string& read, const WORD_ALT& word,
                            POLY_REGN& region);

}  // namespace zenk
