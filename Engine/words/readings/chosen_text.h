// The text as it was chosen, for the last steps over it: its words in their order, and letters that turn out to say
// something else.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/types.h"
#include "host/text/letter_shapes.h"

namespace zenk {

struct CHOSEN_WORD {
  POLY_REGN& region;
  std::size_t at;  // in the region's chosen words
  WORD_ALT& alternative;
  WORD_CHOICE& reading;
};

// Rows of marks are settled, and left out. What is visited may say something else then, but stays a word. Ends early
// when the host has cancelled.
template <class VISIT>
void for_chosen_words(std::span<POLY_REGN* const> regions, VISIT visit) {
  for (POLY_REGN* region : regions)
    for (std::size_t at = 0; at < region->chosen_words.size(); ++at)
      if (const auto& [alternative, reading] = region->chosen_words[at];
          reading && !word_alt_test_flag(*alternative, WORD_ALT::EXCLUDED)) {
        if (engine_state().cancelled()) return;
        visit(CHOSEN_WORD{*region, at, *alternative, *reading});
      }
}

// What a letter says; 0 when it says several characters, or nothing.
inline u16 code_of(const WORD_ENTRY& entry) {
  return entry.letter && entry.choice && entry.choice->count == 1 ? choice_code(*entry.choice, 0) : u16{0};
}

// What each entry says, one character for each; empty when one says more, or nothing.
std::u16string codes_of(const WORD_CHOICE& reading);

// Whether it stands in a line of typewriting.
bool is_typed(const WORD_ALT& word);

// Lets the entry's letter say `code`, as surely as it said the other. Its candidate is taken where it has one, and
// notes that a step has chosen it.
void read_letter_as(WORD_CHOICE& reading, std::size_t entry, u16 code);
// The same with several characters, of letters that touch.
void read_letter_as(WORD_CHOICE& reading, std::size_t entry, std::u16string_view codes);

}  // namespace zenk
