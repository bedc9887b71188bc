// Letters that a developer has collected on real pages, and that `--letters FILE` names.
#pragma once

#include <vector>

#include "host/text/letter_examples.h"
#include "tools/train/letter_classes.h"
#include "tools/train/step.h"

namespace zenk::train {

struct PageLetter {
  LETTER_EXAMPLE letter;
  i32 wanted = 0;  // the class
};

// None without a file. Letters that no class stands for are left out, and said to be.
std::vector<PageLetter> page_letters(const TrainingJob& job, const LetterClasses& classes);

}  // namespace zenk::train
