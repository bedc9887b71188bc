// Three small questions that the shape in the grid cannot answer: has the bar a dot, is the dot a comma, is it this
// digit.
#pragma once

#include "Engine/classifiers/zlv/records/glyph_context.h"
#include "Engine/classifiers/zlv/records/zlv_state.h"

namespace zenk {

// Whether a tall narrow glyph has a gap near the mean line and a dot above it.
bool zlv_i_dot_test(const ZLV_GLYPH_CONTEXT& glyph, const ZLV_LINES& lines);

// Tells "." from "," by how tall the glyph is for its stroke. Answers the best score as it was before.
i32 zlv_comma_period_check(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph);

// Asks the network of digits, which may put another code on top.
void zlv_digit_check(ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph);

}  // namespace zenk
