// Moves csel's shapes until letters lie nearest to their own class.
//
// Clusters that describe each class well are not yet those that tell it best from others: an 'i' whose dot has gone
// should lie near 'l' in what both share, and far in what tells them apart. From the clusters on, each pass over the
// letters moves means, spreads and constants a little towards fewer mistakes. The form of the shapes stays.
#pragma once

#include "drawn/crew.h"
#include "tools/train/csel_shapes.h"

namespace zenk::train {

void sharpen_shapes(const ShapeSamples& samples, SHAPE_TABLES& shapes, drawn::Crew& crew);

}  // namespace zenk::train
