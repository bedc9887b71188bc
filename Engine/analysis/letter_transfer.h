// Hands the letters of a recognised page to the host.
//
// The chosen words of the text regions become the host's letters, in order, with the spaces and line ends between them,
// other readings of a letter, and marks at the ends of words. Words that are surely none are left out.
#pragma once

#include <span>

#include "host/base/types.h"
#include "host/page/letters.h"

namespace zenk {

class CPage;
struct CHOICE;
struct CLUMP;
struct FONTSTAT;
struct FONTSTAT_TABLE;
struct LETTER_REC;
struct POLY_REGN;
struct WORD_ALT;

// Above 0: the word is italic, below 0 upright, 0 undecided.
using ITALIC_VOTE = i32 (*)(const WORD_ALT&, const POLY_REGN&);

struct RECOGNISED_TEXT {
  std::span<POLY_REGN* const> regions;  // in reading order
  const FONTSTAT_TABLE& fonts;
  ITALIC_VOTE italic_vote;
};

// Appends the text to the container; null: nothing happens. The page tells the zone of each region.
void result_to_letter_container(const RECOGNISED_TEXT& text, const CPage& page, CLetterCont* letters);
// The same into a letter file. 0 on success.
int result_write_lcs(const char* path, const RECOGNISED_TEXT& text, const CPage& page);

// Whether text has a space there. Words also end where none shows, as behind a hyphen.
bool shows_space(const CLUMP& space);

// What a word's letters have in common.
struct WORD_STYLE {
  const FONTSTAT* font = nullptr;  // may be null
  i32 serif_vote = 0;              // above 0: with serifs, below 0 without
  i32 italic_vote = 0;
};
// The host's record of one code of a candidate, but for zone and dictionary. Candidate and letter may be null.
LETTER result_host_letter(const CHOICE* choice, int code, const CLUMP& clump, const LETTER_REC* letter,
                          const WORD_STYLE& style);

}  // namespace zenk
