// What a picture of a word most likely says, among the words that a word machine accepts.
#pragma once

#include <string>
#include <vector>

#include "host/text/word_machines.h"
#include "host/text/word_network.h"

namespace zenk {

struct WordGuess {
  std::u16string text;
  f32 chance = 0;  // logarithm of how likely the picture shows it
};

// The likeliest first; none where the picture shows no such word. Several words are parted by spaces. Without a machine
// any text without a space will do.
std::vector<WordGuess> guess_words(const WordView& view, const PFSM* machine, std::size_t count);

}  // namespace zenk
