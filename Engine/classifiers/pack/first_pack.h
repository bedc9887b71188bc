// The language pack before anything was counted: every table answers by rules of thumb.
//
// It is the copy that is built into the program, and what the first counts start from. Widths and gaps say nothing.
#pragma once

#include "Engine/chop/chop_scoring.h"
#include "Engine/classifiers/pack/language_pack.h"

namespace zenk {

LP_TABLES first_pack();
CHOP_MODEL first_chop_model();  // refuses all cuts

}  // namespace zenk
