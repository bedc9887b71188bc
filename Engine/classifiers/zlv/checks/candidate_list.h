// The answers on a glyph, best first.
//
// All steps of the recognition report into one list. What is reported twice becomes one candidate, and two different
// sources make it surer than either of them.
#pragma once

#include "Engine/classifiers/zlv/records/glyph_context.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"

namespace zenk {

// Takes a report in. A single code that the language has not is left out; one that is drawn in several parts, as an
// "i", gains when the glyph has them. Scores above 1000 count as 1000.
void zlv_add_candidate(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, ZLV_CANDIDATE report);

// The same as it is, for candidates that were in the list before.
void zlv_merge_candidate(ZLV_GLYPH_CONTEXT& glyph, const ZLV_CANDIDATE& report);

// After scores were changed. Of equals the earlier one stays first.
void zlv_sort_candidates(ZLV_GLYPH_CONTEXT& glyph);

// The best candidate that stands for this one code; null without any.
ZLV_CANDIDATE* zlv_find_candidate(ZLV_GLYPH_CONTEXT& glyph, u32 code);

inline i32 zlv_top_score(const ZLV_GLYPH_CONTEXT& glyph) {
  return glyph.candidates.empty() ? 0 : glyph.candidates.front().score;
}

}  // namespace zenk
