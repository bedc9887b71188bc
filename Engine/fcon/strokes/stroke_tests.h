// What the strokes of a single letter say about its font: whether they have serifs, and how far they lean.
//
// There is a test for each family of characters, since each shows it at another place. A test first makes sure that the
// letter has the shape of its character; one that does not says nothing.
#pragma once

#include "Engine/fcon/strokes/stroke_glyph.h"

namespace zenk {

// Runs the test of the letter's character, and sets its slant and style; 0 where they remain unknown.
void stroke_test_dispatch(GALLEY_LETTER& letter, const PIXELS& image);

// A test; false: the letter has another shape.
using STROKE_TEST = bool (*)(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);

bool stroke_test_b(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_c(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_d(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_e(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_f(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_h(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_i(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_k(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_m(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_n(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_o(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_one(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_p(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_q(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_r(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_s(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_t(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_u(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_w(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);
bool stroke_test_y(const GLYPH_VIEWS& glyph, SHAPE_TEST_OUT& out);

}  // namespace zenk
