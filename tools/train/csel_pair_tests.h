// Tests between classes of csel's shapes that are often close to each other.
//
// For each letter, those of its nearest classes that have a test vote on which comes first. All tests are fitted
// together, on how the votes come out: a test learns what the distances and the other tests leave open.
#pragma once

#include "drawn/crew.h"
#include "tools/train/csel_shapes.h"

namespace zenk::train {

std::vector<SHAPE_PAIR_TEST> fit_pair_tests(const ShapeSamples& samples, const SHAPE_LIBRARY& library,
                                            drawn::Crew& crew);

}  // namespace zenk::train
