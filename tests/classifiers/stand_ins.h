// Classifiers that say what a test tells them to, and a letter to read.
#pragma once

#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/slot/classifier_module.h"
#include "host/base/strings.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {

struct ANSWER {
  u16 code;
  i32 score = 10;
};

struct STAND_IN {
  std::vector<ANSWER> answers;
  int calls = 0;
  std::vector<std::u16string> learned;
  const PIXELS* image = nullptr;  // the last one that it was shown

  CLASSIFIER_ENTRIES entries(int source) {
    return {.control = [source](const CLASSIFIER_SETTINGS&) { return static_cast<u32>(source); },
            .classify_word_image =
                [this](const LETTER_TO_READ&, const CHOICE& taught) {
                  learned.push_back(choice_codes_string(taught));
                  return 1;
                },
            .classify_image =
                [this, source](const LETTER_TO_READ&, const PIXELS& shown, CHOICE_LIST& found) {
                  ++calls;
                  image = &shown;
                  for (const auto& [code, score] : answers) choice_list_add(found, choice_init(source, score, code));
                  return static_cast<i32>(answers.size());
                }};
  }
};

// Letters on a line with the cap line at 100, the x-line at 110, the baseline at 130 and the descender line at 140.
struct LINE_OF_LETTERS : BOXED_CLUMPS {
  explicit LINE_OF_LETTERS(const std::vector<I2BOX>& boxes) : BOXED_CLUMPS(boxes, 3000, 3000) {
    for (CLUMP* clump : clumps) {
      clump_set_ranges(*clump, 130, 110, 100, 140);
      letter_for_clump(*clump, region.clumps.get_next(clump));
    }
  }
  LETTER_REC& operator[](std::size_t i) { return *clumps[i]->letters.front(); }
};

// The candidates as "a10/0 b20/1": code, score and rank.
inline std::string candidates_of(const LETTER_REC& letter) {
  std::string text;
  for (const CHOICE* choice : letter.candidates)
    text += (text.empty() ? "" : " ") + utf8(choice_code_label(*choice)) + std::to_string(choice->score) + "/" +
            std::to_string(choice->rank);
  return text;
}

}  // namespace zenk
