// Reads words anew whose letters were cut or joined in the wrong places.
//
// Where letters touch or fall apart, the pieces of one are often letters, too: "mm" reads as "nnn", "hm" as "lnn".
// Here a word is read along all borders that its letters may have, and the dictionary is followed along what lies
// between them.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "host/text/word_machines.h"

namespace zenk {

struct LETTER_REC;
struct POLY_REGN;

void mend_touching_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

// What tells whether another word stands there than was read. `script/train touching-odds` counts what each is worth.
enum TOUCHING_SIGN : u8 { ALWAYS, COST_SAVED, SPELLING_SAVED, DOUBT, COST_OF_LETTER, WAS_KNOWN, LEAD, TOUCHING_SIGNS };
using TOUCHING_EVIDENCE = std::array<f32, TOUCHING_SIGNS>;

struct TOUCHING_FIND {
  const LETTER_REC* first_letter;
  std::u16string was, found;  // without the marks beside them
  TOUCHING_EVIDENCE evidence;
};
// For training: for each word that is worth a look the likeliest other one, however unlikely.
std::vector<TOUCHING_FIND> find_touching_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

}  // namespace zenk
