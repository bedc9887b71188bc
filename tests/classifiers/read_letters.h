// A line of letters with the answers that classifiers gave for them, laid out by hand.
#pragma once

#include <string_view>
#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {

// One classifier's answers for a letter, best first; a '?' is a reject.
struct ANSWERS {
  int source;
  std::u16string_view codes;
  i32 step = 10;  // from the raw score of one answer to that of the next
};

// Boxes of letters 20 wide and high on the baseline 120, with 5 pixels between them.
struct READ_LETTERS : BOXED_CLUMPS {
  explicit READ_LETTERS(int count) : BOXED_CLUMPS(boxes(count)) {
    lp_read(pack, "");
    region.x_height = 20;
    region.median_measure = 5;
    for (std::size_t i = 0; i < clumps.size(); ++i) {
      CLUMP* next = i + 1 < clumps.size() ? clumps[i + 1] : nullptr;
      clump_set_ranges(*clumps[i], 120, 100, 90, 128);
      letters.push_back(letter_for_clump(*clumps[i], next));
    }
  }

  LETTER_REC& answer(std::size_t letter, const std::vector<ANSWERS>& all) {
    LETTER_REC& at = *letters[letter];
    for (const auto& [source, codes, step] : all)
      for (std::size_t rank = 0; rank < codes.size(); ++rank) {
        const u16 code = codes[rank] == '?' ? u16{CODE_REJECT} : codes[rank];
        CHOICE choice = choice_init(source, static_cast<i32>(rank) * step, code);
        choice.rank = static_cast<i8>(rank);
        const CHOICE& added = choice_list_add(at.candidates, choice);
        if (source == CHOICE::CSEL && rank == 0) at.chosen = const_cast<CHOICE*>(&added);
      }
    return at;
  }

  static std::vector<I2BOX> boxes(int count) {
    std::vector<I2BOX> all;
    for (int i = 0; i < count; ++i) all.emplace_back(100 + 25 * i, 100, 120 + 25 * i, 120);
    return all;
  }

  LangPack pack;
  std::vector<LETTER_REC*> letters;
};

// The combined candidates in their order; hopeless ones behind a bar.
inline std::u16string combined_text(const LETTER_REC& letter) {
  std::u16string text;
  bool hopeless = false;
  for (const CHOICE* choice : letter.candidates) {
    if (!choice->is_combined()) break;
    if (!hopeless && choice->confidence <= NO_CONFIDENCE / 10) text += u'|', hopeless = true;
    text += choice_codes_string(*choice);
  }
  return text;
}

}  // namespace zenk
