// Fits the shapes that csel knows to drawn letters.
//
// Each class gets some clusters, each with mean and spread of every feature (csel_sharpen moves them until they tell
// the classes apart). Classes that are often close to each other get a linear test between them (csel_pair_tests). The
// same samples give the same shapes, whatever the number of threads and machine.
#pragma once

#include <string_view>
#include <vector>

#include "Engine/classifiers/csel/shape_library.h"
#include "drawn/crew.h"

namespace zenk::train {

// The class code that stands for a character in csel, 0 for one that it does not know. Characters that only context
// tells apart share one, and so do a letter's accents, which csel tells apart by looking at the mark.
u16 csel_shape_code(std::u16string_view text);

struct ShapeSamples {
  struct Class {
    u16 code = 0;
    std::size_t seen = 0;  // how often letters of it were offered
    std::vector<GLYPH_FEATURES> glyphs;

    // By which the glyphs count as often as letters of the class were offered.
    f32 weight() const { return static_cast<f32>(seen) / static_cast<f32>(glyphs.size()); }
  };
  std::vector<Class> classes;            // by rising code
  std::vector<GLYPH_FEATURES> touching;  // letters, which should be far from all classes

  // False when the class has enough already.
  bool add(u16 code, const GLYPH_FEATURES& glyph);
};

// All but the limits of the distances.
SHAPE_TABLES fit_csel_shapes(const ShapeSamples& samples, drawn::Crew& crew);
// From the distances of letters that were not fitted.
void set_csel_limits(const std::vector<GLYPH_FEATURES>& letters, SHAPE_TABLES& shapes);

}  // namespace zenk::train
