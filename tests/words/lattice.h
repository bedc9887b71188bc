// A word laid out by hand: clumps in a row, and letters over them that say what a test wants.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"

namespace zenk {

struct LATTICE {
  struct SAYS {
    std::u16string_view text;
    i32 score = -10;
    int source = CHOICE::RCOMB;
  };

  POLY_REGN region;
  std::vector<CLUMP*> clumps;  // the last one is the space that ends the word

  explicit LATTICE(int count) {
    for (int i = 0; i <= count; ++i) {
      auto* clump = new CLUMP;
      clump->box = {static_cast<i16>(20 * i), 10, static_cast<i16>(20 * i + 16), 40};
      region.clumps.append_at_end(clump);
      clumps.push_back(clump);
    }
    clump_set_space_kind(*clumps.back(), 3);
  }
  // A clump for each character, with a letter that says it.
  explicit LATTICE(std::u16string_view text) : LATTICE(static_cast<int>(text.size())) {
    for (std::size_t i = 0; i < text.size(); ++i)
      letter(static_cast<int>(i), static_cast<int>(i) + 1, {{text.substr(i, 1)}});
  }

  // The first letter of each clump, as it is chosen.
  std::unique_ptr<WORD_CHOICE> reading() const {
    std::vector<WORD_ENTRY> entries;
    for (const CLUMP* clump : clumps)
      if (LETTER_REC* first = clump->letters.front()) entries.push_back({first, first->chosen});
    auto made = std::make_unique<WORD_CHOICE>();
    word_choice_resize(*made, entries);
    return made;
  }

  CLUMP& start() { return *clumps.front(); }
  CLUMP& end() { return *clumps.back(); }
  LETTER_REC& letter(int first, int last, const std::vector<SAYS>& readings, i32 outline_length = 50) {
    CLUMP& from = *clumps[first];
    CLUMP& to = *clumps[last];
    I2BOX box = from.box;
    box.x1 = clumps[static_cast<std::size_t>(last) - 1]->box.x1;
    auto letter = letter_init(&from, &to, box, last - first, outline_length);
    letter->own_confidence = letter->next_confidence = letter->confidence = 0;
    for (const SAYS& reading : readings) {
      const std::vector<u16> codes(reading.text.begin(), reading.text.end());
      CHOICE choice = choice_init_combined(0, reading.source, reading.score);
      choice_set_codes(choice, codes);
      choice_list_add(letter->candidates, choice);
    }
    letter->chosen = letter->candidates.front();
    LETTER_REC& entered = *letter;
    letter_enter(std::move(letter));
    return entered;
  }
};

// A region whose words are chosen, each laid out by itself.
struct CHOSEN_WORDS {
  struct WORD {
    LATTICE letters;
    WORD_ALT alternative;

    explicit WORD(std::u16string_view text) : letters(text) {}
  };
  POLY_REGN region;
  std::vector<std::unique_ptr<WORD>> words;

  // `prepare`(letters) may change them before they are read.
  template <class PREPARE>
  WORD& add(std::u16string_view text, PREPARE prepare) {
    WORD& word = *words.emplace_back(std::make_unique<WORD>(text));
    prepare(word.letters);
    word.alternative.readings.push_front(word.letters.reading().release());
    region.chosen_words.push_back({&word.alternative, word.alternative.readings.front()});
    return word;
  }
  // After a step over the region.
  template <class STEP>
  std::string text_after(STEP step) {
    POLY_REGN* const regions[] = {&region};
    step(std::span<POLY_REGN* const>(regions));
    std::string text;
    for (const REGION_WORD& word : region.chosen_words) text += utf8(word.reading->text) + ' ';
    return text;
  }
};

}  // namespace zenk
