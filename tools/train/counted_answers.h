// Confidences are counts of how often a classifier was right. They are worth nothing once it answers differently.
#pragma once

#include <string_view>

#include "tools/train/step.h"

namespace zenk::train {

// Notes in manifest.txt what the classifiers answer now: on that `step` has counted its confidences.
void note_counted_answers(const TrainingJob& job, std::string_view step);

}  // namespace zenk::train
