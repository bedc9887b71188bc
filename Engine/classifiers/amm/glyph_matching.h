// Finds the characters whose prototypes a letter looks like.
//
// On the way the letter's other candidates learn how far it is from the forms that their characters have on this page:
// that goes into their AMA, in the same unit as amm's own scores.
#pragma once

#include "Core/ocrclass/records/candidate.h"
#include "Engine/classifiers/amm/glyph_sample.h"
#include "Engine/classifiers/amm/prototype_set.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr i8 AMM_NOT_COMPARED = 125;  // an AMA

i32 amm_score_of(f32 distance);  // 0 to 63, or 126 beyond

// Adds up to five candidates to `found`, and scores those of `existing`. How many it has found.
i32 amm_classify_glyph(AMM_MODEL& model, const AMM_GLYPH& glyph, CHOICE_LIST& existing, CHOICE_LIST& found);
void amm_score_candidate(AMM_MODEL& model, const AMM_GLYPH& glyph, CHOICE& candidate);

}  // namespace zenk
